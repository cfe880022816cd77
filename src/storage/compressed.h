// Matrices in three arrays, compressed by rows or by columns, and what it takes to build one.
#pragma once

#include <algorithm>
#include <limits>

#include "rounding/products.h"
#include "storage/csr.h"

namespace zelk::ZELK_WIDTH {

// Line i (a row, or a column) holds the positions starts[i] to starts[i + 1] - 1. Positions and indices count from
// `base`, whatever the first position is.
template <class T> struct compressed {
  const T *values;
  const unaligned<index_t> *indices, *starts;
  index_t base;

  compressed(const T *values, const index_t *indices, const index_t *starts, index_t base = 1)
      : values(values), indices(anywhere(indices)), starts(anywhere(starts)), base(base) {}

  // Lines, positions and indices from 0. A line that ends before it begins is empty.
  ZELK_INLINE int64_t begin(int64_t line) const { return int64_t(starts[line]) - base; }
  ZELK_INLINE int64_t end(int64_t line) const { return int64_t(starts[line + 1]) - base; }
  ZELK_INLINE int64_t index(int64_t p) const { return int64_t(indices[p]) - base; }
  ZELK_INLINE T value(int64_t p) const { return anywhere(values)[p]; }
  ZELK_INLINE csr_row<T> line(int64_t i) const {
    const int64_t from = begin(i);
    return {from, std::max(from, end(i)), values, indices};
  }
  // The same matrix without its first `count` lines.
  compressed behind(int64_t count) const {
    compressed rest = *this;
    rest.starts += count;
    return rest;
  }
};

// Where a matrix goes that is built entry by entry. An array that isn't wanted is null.
template <class T> struct compressed_writer {
  unaligned<T> *values;
  unaligned<index_t> *indices, *starts;
  index_t base;
  int64_t count = 0;

  compressed_writer(T *values, index_t *indices, index_t *starts, index_t base)
      : values(anywhere(values)), indices(anywhere(indices)), starts(anywhere(starts)), base(base) {
    this->starts[0] = base;
  }
  // Whether the line's end would be beyond the integers with one more entry.
  ZELK_INLINE bool is_full() const { return count >= int64_t(std::numeric_limits<index_t>::max()) - base; }
  ZELK_INLINE void add(int64_t index, T value) {
    if (indices) indices[count] = index_t(index + base);
    if (values) values[count] = value;
    ++count;
  }
  ZELK_INLINE void end_line(int64_t line) { starts[line + 1] = index_t(base + count); }
};

// visit(i, value) for the elements `begin` to `end` - 1 of a dense line that aren't zero, until it returns false.
// Returns what the last visit did.
template <class T, class Visit>
ZELK_INLINE bool each_nonzero(const unaligned<T> *line, int64_t begin, int64_t end, const Visit &visit) {
  constexpr int64_t piece = 32 / sizeof(T);
  for (int64_t i = begin; i < end;) {
    const int64_t stop = std::min(i + piece, end);
    if (stop == i + piece) { // in a sparse matrix most pieces are blank
      const __m256i bits = load<__m256i>(line + i);
      if (_mm256_testz_si256(bits, bits)) i = stop;
    }
    for (; i < stop; ++i) {
      const T value = line[i];
      if (!is_zero(value) && !visit(i, value)) return false;
    }
  }
  return true;
}

// Adds a dense row, from column `begin` to `end` - 1, without its zeros. Returns whether there was room for it.
template <class T>
bool add_row(compressed_writer<T> &to, const unaligned<T> *row, int64_t begin, int64_t end, int64_t room) {
  return each_nonzero(row, begin, end, [&](int64_t j, T value) {
    if (to.count >= room) return false;
    to.add(j, value);
    return true;
  });
}

// A counting sort of entries by their line, with no memory but `starts`, in two steps. each_entry(visit) calls
// visit(line, ...) for every entry, both times in the same order. The first step leaves the finished starts.
template <class Entries>
ZELK_INLINE void count_by_line(int64_t lines, index_t base, unaligned<index_t> *starts, const Entries &each_entry) {
  for (int64_t i = 0; i <= lines; ++i) starts[i] = 0;
  each_entry([=](int64_t line, auto...) { starts[line] = starts[line] + 1; });
  index_t next = base;
  for (int64_t i = 0; i <= lines; ++i) {
    const index_t count = starts[i];
    starts[i] = next;
    next += count;
  }
}

// The second step: place(to, ...) gets each entry's place, from 0, and what each_entry passed behind the line. Entries
// of one line keep their order.
template <class Entries, class Place> ZELK_INLINE void
place_by_line(int64_t lines, index_t base, unaligned<index_t> *starts, const Entries &each_entry, const Place &place) {
  each_entry([=](int64_t line, auto... entry) {
    const index_t to = starts[line];
    starts[line] = to + 1;
    place(int64_t(to) - base, entry...);
  });
  for (int64_t i = lines; i > 0; --i) starts[i] = index_t(starts[i - 1]); // each had moved to the start of the next
  starts[0] = base;
}

} // namespace zelk::ZELK_WIDTH
