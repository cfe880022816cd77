// A product of a block matrix with a vector, as every walk over its rows gets it.
#pragma once

#include "rounding/scaling.h"
#include "sparse/handle.h"
#include "sparse/mv/cases.h"
#include "storage/blocks.h"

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

  // Whether a block counts, by its column.
  bool uses(int64_t row, int64_t column) const {
    return me.side == mv_side::whole || (me.side == mv_side::lower ? column <= row : column >= row);
  }
};

constexpr diagonal_block find_diagonal_block(const mv_case &me, int32_t type) {
  if (me.side == mv_side::whole || type == sparse_block_triangular)
    return me.unit ? diagonal_block::identity : diagonal_block::whole;
  return me.unit ? diagonal_block::triangle_with_ones : diagonal_block::triangle;
}

// Calls add(block, column) for the blocks of a row that count as a whole, and add_diagonal(block) for triangles. Ones
// that no diagonal block has brought come last: add_ones().
template <class T, class Add, class AddDiagonal, class AddOnes>
static ZELK_INLINE void walk_row(const block_mv_job<T> &job, const block_matrix<T> &a, int64_t i, const Add &add,
                                 const AddDiagonal &add_diagonal, const AddOnes &add_ones) {
  bool lacks_ones = job.me.unit;
  for (int64_t p = a.begin(i), end = a.end(i); p < end; ++p) {
    const int64_t column = a.column(p);
    if (!job.uses(i, column)) continue;
    a.prefetch_behind(a.block(p));
    if (column != i || job.diagonal == diagonal_block::whole) {
      add(a.block(p), column);
    } else if (job.diagonal != diagonal_block::identity) {
      add_diagonal(a.block(p));
      lacks_ones = false;
    }
  }
  if (lacks_ones) add_ones();
}

template <class T> static void add_vector(int64_t n, const T *x, T *y) {
  each_register<T>(0, n, [=]<class V>(V, int64_t i) { store(y + i, load<V>(y + i) + load<V>(x + i)); });
}

// For block sizes 2 and 3, but not for diagonal matrices.
template <class T> sparse_status multiply_small_real(const block_mv_job<T> &job);
template <class T> sparse_status multiply_small_complex(const block_mv_job<T> &job);

// y := alpha·sums + beta·y, for the elements of one block row
template <class T> static void put_row(int64_t n, T alpha, const T *sums, T beta, T *y) {
  if constexpr (is_complex<T>) {
    for (int64_t i = 0; i < n; ++i) put_sum<true>(alpha, load<T>(sums + i), beta, y + i);
  } else {
    each_register<T>(0, n, [=]<class V>(V, int64_t i) { put_sum<true>(alpha, load<V>(sums + i), beta, y + i); });
  }
}

} // namespace zelk::ZELK_WIDTH
