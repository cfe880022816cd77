// A product of a block matrix with a vector, as every walk over its rows gets it.
#pragma once

#include "rounding/scaling.h"
#include "sparse/handle.h"
#include "storage/blocks.h"
#include "storage/mv_cases.h"

namespace zelk::ZELK_WIDTH {

// What a row's diagonal block counts as.
enum class diagonal_block { whole, identity, triangle, triangle_with_ones };

template <class T> struct block_mv_job {
  index_t begin, end;
  block_matrix<T> a;
  mv_case me;
  diagonal_block diagonal;
  T alpha, beta;
  const T *x;
  T *y;
  T *sums; // of one row, where rows finish their own elements

  // Whether only a triangle of diagonal blocks counts.
  bool has_triangles() const { return diagonal > diagonal_block::identity; }
  // Whether a block counts, by its column.
  bool uses(int64_t row, int64_t column) const {
    if (column == row) return diagonal != diagonal_block::identity;
    return me.side == mv_side::whole || (me.side == mv_side::lower) == (column < row);
  }
};

constexpr diagonal_block find_diagonal_block(const mv_case &me, int32_t type) {
  if (me.side == mv_side::whole || type == sparse_block_triangular)
    return me.unit ? diagonal_block::identity : diagonal_block::whole;
  return me.unit ? diagonal_block::triangle_with_ones : diagonal_block::triangle;
}

// For block sizes 2 and 3, but not for diagonal matrices.
template <class T> void multiply_small_real(const block_mv_job<T> &job);
template <class T> void multiply_small_complex(const block_mv_job<T> &job);

} // namespace zelk::ZELK_WIDTH
