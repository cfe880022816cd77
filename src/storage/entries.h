// Sparse matrices by coordinates: every entry has its row and its column, and they lie in any order.
#pragma once

#include <algorithm>

#include "simd/element_register.h"
#include "storage/parts.h"

namespace zelk::ZELK_WIDTH {

// Three arrays of one length. Rows and columns count from `base`. They may repeat: then the values add up.
template <class T> struct coordinates {
  const T *values;
  const unaligned<index_t> *rows, *columns;
  index_t base;

  coordinates(const T *values, const index_t *rows, const index_t *columns, index_t base)
      : values(values), rows(anywhere(rows)), columns(anywhere(columns)), base(base) {}

  // The same entries with rows and columns exchanged.
  coordinates transposed() const {
    coordinates other = *this;
    std::swap(other.rows, other.columns);
    return other;
  }
};

// What an entry does to an element of y is a rule: rule(y, value, x) gives the new one. All are element_registers of T;
// whatever else a rule computes in is its own affair. Have it inlined. no_image stands for a rule where none applies.
struct no_image {};

namespace detail {

// Whether a row lasts for ten entries or more, on average.
ZELK_INLINE bool rows_are_long(const unaligned<index_t> *rows, int64_t count) {
  using I = reg<index_t>;
  I changes{}; // counted downwards
  int64_t p = 0;
  for (; p + lanes<I> < count; p += lanes<I>) changes += I(load<I>(rows + p) != load<I>(rows + p + 1));
  int64_t sum = 0;
  for (int i = 0; i < lanes<I>; ++i) sum -= changes[i];
  return sum * 10 <= p;
}

// `holds`: the row's element of y stays in a register until another row comes.
template <bool holds, part used, class T, class Entry, class Image, class Diagonal>
ZELK_INLINE void walk_entries(const coordinates<T> &a, int64_t begin, int64_t end, const T *x, T *y, const Entry &entry,
                              const Image &image, const Diagonal &diagonal) {
  using S = element_register<T>;
  constexpr bool has_images = !std::is_same_v<Image, no_image>;
  T nowhere{};
  T *held = &nowhere;
  S sum{};
  for (int64_t p = begin; p < end; ++p) {
    const index_t row = a.rows[p], column = a.columns[p];
    if constexpr (used != part::all) {
      if (!lies_in<used>(column, row)) continue;
    }
    const int64_t i = int64_t(row) - a.base, j = int64_t(column) - a.base;
    const S value = load<S>(a.values + p);
    if (!holds) {
      sum = load<S>(y + i);
    } else if (y + i != held) {
      store(held, sum);
      held = y + i;
      sum = load<S>(held);
    }
    if constexpr (std::is_same_v<Entry, Diagonal>)
      sum = entry(sum, value, load<S>(x + j));
    else
      sum = row == column ? diagonal(sum, value, load<S>(x + j)) : entry(sum, value, load<S>(x + j));
    if (!holds) store(y + i, sum);
    if constexpr (has_images) {
      if (row != column) store(y + j, image(load<S>(y + j), value, load<S>(x + i)));
    }
  }
  if (holds) store(held, sum);
}

} // namespace detail

// Entries `begin` to `end` - 1, one after another, as far as they lie in the part that is used. Of all others only the
// indices are read.
//   entry      the rule for y of the entry's row, with x of its column
//   image      the one for y of its column, with x of its row, off the diagonal; no_image if there is none
//   diagonal   the one that takes the place of `entry` on the diagonal
template <part used, class T, class Entry, class Image, class Diagonal>
static void add_entries(const coordinates<T> &a, int64_t begin, int64_t end, const T *x, T *y, const Entry &entry,
                        const Image &image, const Diagonal &diagonal) {
  constexpr int64_t piece = 512;
  for (int64_t p = begin, next; p < end; p = next) {
    next = std::min(p + piece, end);
    if (detail::rows_are_long(a.rows + p, next - p))
      detail::walk_entries<true, used>(a, p, next, x, y, entry, image, diagonal);
    else
      detail::walk_entries<false, used>(a, p, next, x, y, entry, image, diagonal);
  }
}
template <part used, class T, class Entry>
static void add_entries(const coordinates<T> &a, int64_t begin, int64_t end, const T *x, T *y, const Entry &entry) {
  add_entries<used>(a, begin, end, x, y, entry, no_image{}, entry);
}

} // namespace zelk::ZELK_WIDTH
