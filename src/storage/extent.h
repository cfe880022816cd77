// Which columns some rows of a sparse matrix reach.
#pragma once

#include <limits>

#include "storage/csr.h"

namespace zelk::ZELK_WIDTH {

// Columns count as they are stored, or from 0: first > last without entries.
struct extent {
  int64_t entries;
  index_t first, last;

  int64_t columns() const { return int64_t(last) - first + 1; }
};

// The entries of row i lie from begins[i] to ends[i] - 1.
inline extent extent_of(const unaligned<index_t> *columns, const unaligned<index_t> *begins,
                        const unaligned<index_t> *ends, int64_t begin, int64_t end) {
  using I = reg<index_t>;
  constexpr index_t most = std::numeric_limits<index_t>::max(), least = std::numeric_limits<index_t>::min();
  extent all = {0, most, least};
  I first = I{} + most, last = I{} + least;
  const auto look = [&](I some) {
    first = some < first ? some : first;
    last = some > last ? some : last;
  };
  for (int64_t i = begin; i < end;) {
    int64_t p = begins[i], behind = std::max<int64_t>(ends[i], p);
    while (++i < end && begins[i] == behind) behind = std::max<int64_t>(ends[i], behind); // most rows follow each other
    all.entries += behind - p;
    for (; p <= behind - lanes<I>; p += lanes<I>) look(load<I>(columns + p));
    for (; p < behind; ++p) look(I{} + index_t(columns[p]));
  }
  for (int l = 0; l < lanes<I>; ++l)
    all.first = std::min<index_t>(all.first, first[l]), all.last = std::max<index_t>(all.last, last[l]);
  return all;
}

template <class T> extent extent_of(const csr_matrix<T> &a, int64_t begin, int64_t end) {
  return extent_of(a.columns, a.begins, a.ends, begin, end);
}

} // namespace zelk::ZELK_WIDTH
