// How much of a dense matrix a sparse one asks for.
#pragma once

#include <limits>

#include "storage/csr.h"

namespace zelk::ZELK_WIDTH {

// All entries of some rows lie in the columns `begin` to `end` - 1, as they are stored.
struct extent {
  int64_t entries, begin, end;
};

// Of the rows first to last - 1. Without entries, the columns are none from the matrix's first on.
template <class T> extent extent_of(const csr_matrix<T> &a, int64_t first, int64_t last) {
  using I = reg<index_t>;
  int64_t entries = 0;
  I least = I{} + std::numeric_limits<index_t>::max(), most = I{} + std::numeric_limits<index_t>::min();
  const auto look = [&](I columns) {
    least = columns < least ? columns : least;
    most = columns > most ? columns : most;
  };
  for (int64_t i = first; i < last;) {
    int64_t p = a.begins[i], end = std::max<int64_t>(a.ends[i], p);
    while (++i < last && a.begins[i] == end) end = std::max<int64_t>(a.ends[i], end); // most rows follow each other
    entries += end - p;
    for (; p <= end - lanes<I>; p += lanes<I>) look(load<I>(a.columns + p));
    for (; p < end; ++p) look(I{} + index_t(a.columns[p]));
  }
  if (entries == 0) return {0, a.first_column, a.first_column};
  index_t begin = least[0], end = most[0];
  for (int l = 1; l < lanes<I>; ++l) {
    begin = std::min<index_t>(begin, least[l]);
    end = std::max<index_t>(end, most[l]);
  }
  return {entries, begin, int64_t(end) + 1};
}

} // namespace zelk::ZELK_WIDTH
