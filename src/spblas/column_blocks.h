// A sparse matrix transposed piece by piece: its columns are taken in blocks, from the first to the last, and a cursor
// a row remembers where the block before ended. So every entry is met once, and no transposed copy is made.
//
// Matrices have one-based columns and positions; `ends` are the row pointers behind the first. Rows are sorted by
// column. Entries that lie before their block, in rows that aren't, are passed over.
#pragma once

#include "simd/element.h"
#include "simd/reg.h"
#include "simd/width.h"

namespace zelk::ZELK_WIDTH {

// The columns `first` to `last`, one-based.
struct column_block {
  index_t first, last;
};

// visit(i, p, j) for every entry of the block, row after row: row i and column j of the block, both from 0, and the
// entry's position p, from 0. The cursors move behind the block.
template <class Visit> ZELK_INLINE void walk_columns(column_block block, index_t rows, const index_t *columns,
                                                     const index_t *pointers, index_t *cursors, const Visit &visit) {
  const auto *column = anywhere(columns), *ends = anywhere(pointers) + 1;
  for (index_t i = 0; i < rows; ++i) {
    index_t p = cursors[i];
    for (; p < ends[i] && column[p - 1] <= block.last; ++p) {
      if (column[p - 1] >= block.first) visit(i, p - 1, column[p - 1] - block.first);
    }
    cursors[i] = p;
  }
}

// The block's columns as lists of one-based rows and, unless `positions` is null, of one-based positions. Item k of
// block column j lies at k * stride + j; counts[j] items are written.
inline void list_columns(column_block block, index_t rows, const index_t *columns, const index_t *pointers,
                         index_t *cursors, int64_t stride, index_t *counts, index_t *row_numbers, index_t *positions) {
  for (index_t j = 0; j <= block.last - block.first; ++j) counts[j] = 0;
  walk_columns(block, rows, columns, pointers, cursors, [=](index_t i, index_t p, index_t j) {
    const int64_t item = counts[j]++ * stride + j;
    row_numbers[item] = i + 1;
    if (positions) positions[item] = p + 1;
  });
}

// sum + a * b. The two complex types round differently.
template <class T> ZELK_INLINE T times_onto(T a, T b, T sum) {
  if constexpr (!is_complex<T>)
    return fma(a, b, sum);
  else if constexpr (sizeof(T) == 8)
    return {fma(-a.im, b.im, fma(b.re, a.re, sum.re)), fma(a.re, b.im, fma(a.im, b.re, sum.im))};
  else
    return {fma(a.re, b.re, sum.re) - a.im * b.im, fma(a.im, b.re, sum.im) + a.re * b.im};
}

// The rows `block` of transpose(A) * B, added into a dense block, column-major with `stride` rows.
template <class T, bool conjugated = false>
void add_transposed_product(column_block block, index_t rows, const T *a, const index_t *ja, const index_t *ia,
                            const T *b, const index_t *jb, const index_t *ib, index_t *cursors, int64_t stride,
                            T *dense) {
  const auto *start = anywhere(ib), *column = anywhere(jb);
  walk_columns(block, rows, ja, ia, cursors, [=](index_t i, index_t p, index_t j) {
    T value = anywhere(a)[p];
    if constexpr (conjugated) value.im = -value.im;
    for (index_t q = start[i] - 1; q < start[i + 1] - 1; ++q) {
      T &sum = dense[(column[q] - 1) * stride + j];
      sum = times_onto(value, T(anywhere(b)[q]), sum);
    }
  });
}

// The pattern of the same: 1 where an entry arises. Nothing else is written, no value is read.
inline void mark_transposed_product(column_block block, index_t rows, const index_t *ja, const index_t *ia,
                                    const index_t *jb, const index_t *ib, index_t *cursors, int64_t stride,
                                    index_t *marks) {
  const auto *start = anywhere(ib), *column = anywhere(jb);
  walk_columns(block, rows, ja, ia, cursors, [=](index_t i, index_t, index_t j) {
    for (index_t q = start[i] - 1; q < start[i + 1] - 1; ++q) marks[(column[q] - 1) * stride + j] = 1;
  });
}

} // namespace zelk::ZELK_WIDTH
