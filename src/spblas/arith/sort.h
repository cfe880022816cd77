// Sorts the entries of a row by column.
#pragma once

#include "storage/compressed.h"

namespace zelk::ZELK_WIDTH {

// Entries lo to hi, from 0. Which of several equal columns comes first is part of the contract, so the steps are fixed:
// the middle entry divides, and equal ones are exchanged too.
template <class T> void sort_entries(unaligned<index_t> *columns, unaligned<T> *values, int64_t lo, int64_t hi) {
  while (lo < hi) {
    const index_t pivot = columns[lo + (hi - lo) / 2];
    int64_t i = lo, j = hi;
    for (;; ++i, --j) {
      while (columns[i] < pivot) ++i;
      while (columns[j] > pivot) --j;
      if (i >= j) break;
      const index_t column = columns[i];
      const T value = values[i];
      columns[i] = columns[j];
      values[i] = values[j];
      columns[j] = column;
      values[j] = value;
    }
    if (i - lo < hi - j) { // the smaller side by recursion bounds its depth
      sort_entries(columns, values, lo, i - 1);
      lo = j + 1;
    } else {
      sort_entries(columns, values, j + 1, hi);
      hi = i - 1;
    }
  }
}

// Rows `first` to `last` - 1, from 0.
template <class T>
void sort_rows(int64_t first, int64_t last, const index_t *starts, index_t *columns, T *values, index_t base) {
  const auto *start = anywhere(starts);
  for (int64_t i = first; i < last; ++i) {
    sort_entries(anywhere(columns), anywhere(values), int64_t(start[i]) - base, int64_t(start[i + 1]) - base - 1);
  }
}

} // namespace zelk::ZELK_WIDTH
