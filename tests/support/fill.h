// Test data. Small whole numbers make sums exact, so that every order of adding gives the same bits; rough numbers
// show the order and the rounding.
#pragma once

#include <cstdint>
#include <limits>
#include <vector>

#include "simd/element.h"
#include "tests/support/bits.h"

namespace zelk::test {

// A small generator of its own: the same data on every machine.
struct random_source {
  uint64_t state;
  explicit random_source(uint64_t seed = 1) : state(seed * 0x9E3779B97F4A7C15u + 1) {}
  uint64_t next() {
    state ^= state << 13;
    state ^= state >> 7;
    state ^= state << 17;
    return state;
  }
  // 0 to n - 1.
  int64_t below(int64_t n) { return static_cast<int64_t>(next() >> 11) % n; }
  // Between -1 and 1, with all bits of the mantissa in use.
  double rough() { return static_cast<double>(static_cast<int64_t>(next()) >> 10) * 0x1p-53; }
};

template <class T, class Value> T make(Value &&value) {
  using R = real_of<T>;
  if constexpr (is_complex<T>) {
    R re = static_cast<R>(value());
    return {re, static_cast<R>(value())};
  } else {
    return static_cast<T>(value());
  }
}

// Whole numbers from -limit to limit, 0 seldom.
template <class T> std::vector<T> whole_numbers(size_t n, uint64_t seed = 1, int limit = 4) {
  random_source random(seed);
  std::vector<T> all(n);
  for (T &x : all) x = make<T>([&] { return double(random.below(2 * limit + 1) - limit); });
  return all;
}

template <class T> std::vector<T> rough_numbers(size_t n, uint64_t seed = 1) {
  random_source random(seed);
  std::vector<T> all(n);
  for (T &x : all) x = make<T>([&] { return random.rough(); });
  return all;
}

// For what must not be read.
template <class T> std::vector<T> nans(size_t n) {
  return std::vector<T>(n, make<T>([] { return std::numeric_limits<real_of<T>>::quiet_NaN(); }));
}

} // namespace zelk::test
