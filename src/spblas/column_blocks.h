// A sparse matrix transposed piece by piece: its columns are taken in blocks, from the first to the last, and a cursor
// a row remembers where the block before ended. So every entry is met once, and no transposed copy of the whole is
// made. Matrices are one-based.
#pragma once

#include <algorithm>

#include "frame/work.h"
#include "spblas/request.h"
#include "storage/compressed.h"

namespace zelk::ZELK_WIDTH {

// Columns first to last - 1, from 0.
struct column_block {
  int64_t first, last;
};

// The number of columns to take at a time: what the caller asks for, within reason. The cursors need rows that ascend;
// where one doesn't, a single block takes all entries in any order. Rows that will be sorted before the walk needn't be
// looked at.
template <class T>
int64_t block_width(index_t asked, int64_t columns, int64_t rows, const compressed<T> &a, bool will_ascend) {
  for (int64_t i = 0; i < rows && !will_ascend; ++i) {
    for (int64_t p = a.begin(i) + 1; p < a.end(i); ++p) {
      if (a.indices[p] < a.indices[p - 1]) return std::max<int64_t>(columns, 1);
    }
  }
  return std::clamp<int64_t>(asked, 1, std::max<int64_t>(columns, 1));
}

// A cursor a row, at the row's first entry. Null when memory is refused.
template <class T> work<index_t> cursors_of(int64_t rows, const compressed<T> &a) {
  work<index_t> cursors = obtain<index_t>(rows);
  if (cursors) std::copy_n(a.starts, std::max<int64_t>(rows, 0), cursors.get());
  return cursors;
}

// visit(j, i, p) for every entry of the block, row after row: column j of the block, row i and position p, from 0. The
// cursors move behind the block.
template <class T, class Visit> ZELK_INLINE void walk_columns(column_block block, int64_t rows, const compressed<T> &a,
                                                              index_t *cursors, const Visit &visit) {
  for (int64_t i = 0; i < rows; ++i) {
    int64_t p = int64_t(cursors[i]) - 1;
    const int64_t end = a.end(i);
    for (; p < end && a.index(p) < block.last; ++p) visit(a.index(p) - block.first, i, p);
    cursors[i] = index_t(p + 1);
  }
}

// The columns of a block as the rows of a matrix of their own, each sorted.
template <class T> struct transposed_block {
  work<index_t> cursors;
  work<index_t> counts; // entries in each column of the whole matrix
  work<index_t> starts, columns;
  work<T> values; // null when they aren't wanted

  compressed<T> rows() const { return {values.get(), columns.get(), starts.get()}; }
};

// Obtains all memory that blocks of `width` columns take. Returns 0 or what was refused. The rows may be sorted between
// this and the first block.
template <class T> index_t start_transposing(transposed_block<T> &to, int64_t width, int64_t columns, int64_t rows,
                                             const compressed<T> &a, bool with_values) {
  columns = std::max<int64_t>(columns, 0);
  to.cursors = cursors_of(rows, a);
  if (to.cursors) to.counts = obtain<index_t>(columns);
  if (to.counts) to.starts = obtain<index_t>(width + 1);
  if (!to.starts) return refused::work;

  index_t *counts = to.counts.get();
  std::fill_n(counts, columns, 0);
  for (int64_t i = 0; i < rows; ++i) {
    for (int64_t p = a.begin(i); p < a.end(i); ++p) {
      if (const int64_t j = a.index(p); j < columns) ++counts[j];
    }
  }
  int64_t room = 0;
  for (int64_t first = 0; first < columns; first += width) {
    int64_t count = 0;
    for (int64_t j = first; j < std::min(first + width, columns); ++j) count += counts[j];
    room = std::max(room, count);
  }
  if (!(to.columns = obtain<index_t>(room))) return refused::work;
  return with_values && !(to.values = obtain<T>(room)) ? refused::values : 0;
}

// The next block.
template <class T> void transpose(transposed_block<T> &to, column_block block, int64_t rows, const compressed<T> &a,
                                  [[maybe_unused]] bool conjugated) {
  const int64_t width = block.last - block.first;
  index_t *starts = to.starts.get(), *columns = to.columns.get();
  T *values = to.values.get();
  starts[0] = 1;
  for (int64_t j = 0; j < width; ++j) starts[j + 1] = starts[j] + to.counts[block.first + j];
  place_by_line(
      width, 1, anywhere(starts), [&](const auto &visit) { walk_columns(block, rows, a, to.cursors.get(), visit); },
      [=](int64_t at, int64_t i, int64_t p) {
        columns[at] = index_t(i + 1);
        if (values) values[at] = a.value(p);
      });
  if constexpr (is_complex<T>) {
    if (values && conjugated) {
      for (int64_t p = 0; p < starts[width] - 1; ++p) values[p].im = -values[p].im;
    }
  }
}

} // namespace zelk::ZELK_WIDTH
