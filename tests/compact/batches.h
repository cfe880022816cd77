// Batches in groups, read and written matrix by matrix.
#pragma once

#include <gtest/gtest.h>

#include <cmath>

#include "tests/compact/functions.h"
#include "tests/support/elements.h"
#include "tests/support/fill.h"
#include "tests/support/guarded.h"

namespace zelk::test {

// Holds no state. An alias of it in a test file gives a suite its own name, and the suite then
// runs once for each type in element_types.
template <class T> class each_type : public testing::Test {};
using element_types = testing::Types<float, double, zelk_complex_float, zelk_complex_double>;

inline const int32_t layouts[] = {ZELK_COMPACT_ROWS, ZELK_COMPACT_COLUMNS};
inline const int32_t formats[] = {ZELK_COMPACT_128, ZELK_COMPACT_256, ZELK_COMPACT_512};

template <class T> struct compact_batch {
  using R = real_of<T>;
  int32_t layout, format;
  // Lines are columns for ZELK_COMPACT_COLUMNS and rows for all other layouts, 0 included. The
  // constructor fills the members in this order, and numbers must stay last because its size comes
  // from size(), which reads ld, width and groups.
  int64_t rows, columns, ld, width, groups;
  guarded<R> numbers;

  // `gap` elements between the lines, and a whole number of groups.
  compact_batch(int32_t layout, int32_t format, int64_t rows, int64_t columns, int64_t gap, int64_t count,
                uint64_t seed = 1, int whole = 0)
      : layout(layout), format(format), rows(rows), columns(columns),
        ld((layout == ZELK_COMPACT_COLUMNS ? rows : columns) + gap), width(width_of<T>(format)),
        groups((count + width - 1) / width),
        numbers(whole ? whole_numbers<R>(size(), seed, whole) : rough_numbers<R>(size(), seed), 1) {}

  size_t size() const { return groups * group_size(); }
  int64_t group_size() const { return ld * (layout == ZELK_COMPACT_COLUMNS ? columns : rows) * width * parts<T>; }
  int64_t matrices() const { return groups * width; }
  // The real part of element (i, j) of matrix t.
  int64_t place(int64_t t, int64_t i, int64_t j) const {
    // A group stores one element of all its matrices side by side, real parts before imaginary
    // ones. For doubles with width 4, 3 x 3 by columns and ld 4, element (1, 2) of matrix 5 has
    // position 1 + 2 * 4 = 9 and lies at 1 * 48 + 9 * 4 + 1 = 85.
    const int64_t position = layout == ZELK_COMPACT_COLUMNS ? i + j * ld : j + i * ld;
    return t / width * group_size() + position * width * parts<T> + t % width;
  }
  T get(int64_t t, int64_t i, int64_t j) const {
    const auto from = anywhere(numbers.data()) + place(t, i, j);
    if constexpr (is_complex<T>)
      return {from[0], from[width]};
    else
      return from[0];
  }
  void set(int64_t t, int64_t i, int64_t j, T x) {
    const auto to = anywhere(numbers.data()) + place(t, i, j);
    if constexpr (is_complex<T>) {
      to[0] = x.re;
      to[width] = x.im;
    } else {
      to[0] = x;
    }
  }
  testing::AssertionResult operator==(const compact_batch &other) const {
    // Gaps and unused lanes are compared too, so a stray write there makes a test fail.
    return same_bits(numbers.data(), other.numbers.data(), numbers.size());
  }
};

// What all tests of a routine say where they fail.
template <class... Part> std::string told(const Part &...part) {
  std::ostringstream text;
  ((text << part << ' '), ...);
  return text.str();
}

} // namespace zelk::test
