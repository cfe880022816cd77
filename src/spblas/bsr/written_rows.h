// The block rows of C that a product writes. One that goes through a buffer puts back no others: calls may share C if
// they write different elements.
#pragma once

#include <algorithm>

#include "frame/work.h"
#include "storage/diagonals.h"

namespace zelk {

struct written_rows {
  int64_t first, end, size;
  work<bool> marks; // null if there is no memory

  written_rows(int64_t first, int64_t end, int64_t size)
      : first(first), end(end), size(size), marks(obtain<bool>(end - first)) {
    if (marks) std::fill_n(marks.get(), end - first, false);
  }
  void add(int64_t row) { marks[row - first] = true; }

  // Calls work(rows) for those that follow each other, counted in elements.
  template <class Work> void operator()(const Work &work) const {
    const auto next = [this](int64_t row, bool marked) {
      return std::find(marks.get() + (row - first), marks.get() + (end - first), marked) - marks.get() + first;
    };
    for (int64_t i = next(first, true); i < end;) {
      const int64_t behind = next(i, false);
      work(index_range{i * size, behind * size});
      i = next(behind, true);
    }
  }
};

} // namespace zelk
