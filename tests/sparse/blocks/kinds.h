// Block matrices of every type: what of them counts, and which matrix they stand for.
#pragma once

#include "tests/sparse/matrices.h"

namespace zelk::test::ZELK_WIDTH {

struct matrix_kind {
  sparse_descr descr;
  index_t size; // of a block's edge

  bool unit() const { return descr.type != sparse_general && descr.diag != sparse_non_unit; }
  bool symmetric() const { return descr.type == sparse_symmetric || descr.type == sparse_hermitian; }
  // One triangle stands for both.
  bool mirrored() const { return symmetric() && descr.fill != sparse_full; }
  // Diagonal blocks count by elements, not as a whole.
  bool by_elements() const { return descr.type == sparse_triangular || descr.type == sparse_diagonal || mirrored(); }

  // Whether element (i, j) is read where it is stored.
  bool reads(index_t i, index_t j) const {
    if (!by_elements()) i /= size, j /= size;
    if (i == j) return !unit();
    if (descr.type == sparse_diagonal || descr.type == sparse_block_diagonal) return false;
    if (descr.type == sparse_general || (symmetric() && !mirrored())) return true;
    return descr.fill == sparse_lower ? j < i : j > i;
  }
  // Element (i, j) of the matrix that `a` stands for.
  template <class T> T meant(const dense_matrix<T> &a, index_t i, index_t j) const {
    if (unit() && (by_elements() ? i == j : i / size == j / size)) return number<T>(i == j);
    const bool conjugates = mirrored() && descr.type == sparse_hermitian;
    if constexpr (is_complex<T>) {
      if (conjugates && i == j) return {a(i, i).re, 0};
    }
    if (reads(i, j)) return a(i, j);
    return !mirrored() ? T{} : conjugates ? conjugate(a(j, i)) : a(j, i);
  }
};

// Calls test(kind) for all types, fills and diagonals.
template <class Test> void for_each_kind(index_t size, const Test &test) {
  for (int32_t type = sparse_general; type <= sparse_block_diagonal; ++type) {
    for (int32_t fill = sparse_lower; fill <= sparse_full; ++fill) {
      for (int32_t diag = sparse_non_unit; diag <= sparse_unit; ++diag) {
        SCOPED_TRACE(testing::Message() << "type " << type << " fill " << fill << " diagonal " << diag << " size "
                                        << size);
        test(matrix_kind{{type, fill, diag}, size});
      }
    }
  }
}

// Rows of many lengths, some without a diagonal block, one empty.
inline bool has_block(index_t row, index_t column) {
  return row != 5 && column != 5 && (row * column + row + column) % 3 != 1 && (row != column || row % 3 != 1);
}

// A matrix with the blocks for which stores(row, column) holds. What isn't read is NaN. What is symmetric and stored
// whole has symmetric numbers.
template <class T, class Stores> dense_matrix<T> fill_blocks(const matrix_kind &me, index_t rows, index_t columns,
                                                             const std::vector<T> &numbers, const Stores &stores) {
  dense_matrix<T> a(rows * me.size, columns * me.size);
  const T nan = nans<T>(1)[0];
  for (index_t i = 0; i < a.rows; ++i) {
    for (index_t j = 0; j < a.cols; ++j) {
      if (!stores(i / me.size, j / me.size)) continue;
      const bool turns = me.symmetric() && j < i, hermitian = me.descr.type == sparse_hermitian;
      T x = numbers[turns ? size_t(j) * a.cols + i : size_t(i) * a.cols + j];
      if (turns && hermitian) x = conjugate(x);
      if constexpr (is_complex<T>) {
        if (i == j && hermitian) x.im = me.mirrored() ? nan.im : 0;
      }
      a(i, j) = me.reads(i, j) ? x : nan;
    }
  }
  return a;
}

// Four rows of rough numbers. The second lacks its diagonal block, the last is empty.
template <class T> dense_matrix<T> fill_four_rows(const matrix_kind &me) {
  return fill_blocks(me, 4, 4, rough_numbers<T>(size_t(16) * me.size * me.size, me.size),
                     [](index_t row, index_t column) { return row < 3 && (row != 1 || column != 1); });
}

} // namespace zelk::test::ZELK_WIDTH
