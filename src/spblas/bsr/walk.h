// Classic block matrices as their arrays come, and the walk over the blocks of one triangle.
#pragma once

#include "storage/blocks.h"
#include "storage/member.h"

namespace zelk::ZELK_WIDTH {

// Positions count from that of the first row. With base 0 blocks are row-major and `shift` is subtracted from their
// columns; with base 1 they are column-major and it is added.
template <class T> ZELK_INLINE block_matrix<T> classic_blocks(const T *val, const index_t *indx, const index_t *pntrb,
                                                              const index_t *pntre, int64_t size, int base,
                                                              index_t shift = 0) {
  return {val,  anywhere(indx), anywhere(pntrb), anywhere(pntre), anywhere(pntrb)[0], base ? 1 - shift : shift,
          size, base == 1};
}

// Calls work(block, column) for the blocks of a row, as they are stored.
template <class T, class Work> ZELK_INLINE void for_blocks(const block_matrix<T> &a, int64_t row, const Work &work) {
  const int64_t elements = a.size * a.size;
  for (int64_t p = a.begin(row), end = a.end(row); p < end; ++p) {
    const T *const block = a.block(p);
    prefetch_behind(block, elements);
    work(block, a.column(p));
  }
}

// The same for the blocks of one triangle, the diagonal ones included.
template <class T, class Work>
ZELK_INLINE void for_triangle(const block_matrix<T> &a, bool is_lower, int64_t row, const Work &work) {
  for (int64_t p = a.begin(row), end = a.end(row); p < end; ++p) {
    const int64_t column = a.column(p);
    if (column != row && (column < row) != is_lower) continue;
    const T *const block = a.block(p);
    prefetch_behind(block, a.size * a.size);
    work(block, column);
  }
}

// The same for those beside the diagonal together, as far as they follow each other: beside(begin, end) takes their
// positions. Diagonal blocks come singly.
template <class T, class Beside, class Diagonal> ZELK_INLINE void
for_runs(const block_matrix<T> &a, bool is_lower, int64_t row, const Beside &beside, const Diagonal &diagonal) {
  const auto lies_beside = [&](int64_t p) { return a.column(p) != row && (a.column(p) < row) == is_lower; };
  for (int64_t p = a.begin(row), end = a.end(row); p < end; ++p) {
    const int64_t first = p;
    for (; p < end && lies_beside(p); ++p) prefetch_behind(a.block(p), a.size * a.size);
    if (p > first) beside(first, p);
    if (p < end && a.column(p) == row) diagonal(a.block(p));
  }
}

} // namespace zelk::ZELK_WIDTH
