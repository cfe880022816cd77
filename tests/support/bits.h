// Comparisons to the last bit that name what differs. NaNs are equal to each other only with the same bits.
#pragma once

#include <gtest/gtest.h>

#include <cstring>
#include <iomanip>
#include <sstream>
#include <vector>

#include "simd/element.h"

namespace zelk::test {

// The words of an element in hexadecimal, and what they mean.
template <class T> std::string in_hex(const T &x) {
  using R = real_of<T>;
  std::ostringstream text;
  for (int part = 0; part < parts<T>; ++part) {
    R value;
    uint64_t word = 0;
    std::memcpy(&value, reinterpret_cast<const char *>(&x) + part * sizeof(R), sizeof(R));
    std::memcpy(&word, &value, std::min(sizeof(R), sizeof word));
    text << (part ? ", " : "") << "0x" << std::hex << std::setfill('0') << std::setw(2 * sizeof(R)) << word << std::dec
         << " (" << std::setprecision(17) << +value << ")";
  }
  return text.str();
}

// Two elements. What EXPECT_TRUE says of them is put together only if they differ.
template <class T> struct compared_bits {
  T got, want;
  operator bool() const { return std::memcmp(&got, &want, sizeof(T)) == 0; }
  operator testing::AssertionResult() const {
    if (*this) return testing::AssertionSuccess();
    return testing::AssertionFailure() << in_hex(got) << " is not " << in_hex(want);
  }
};
template <class T> compared_bits<T> same_bits(const T &got, const T &want) { return {got, want}; }

// n elements at any addresses.
template <class T> testing::AssertionResult same_bits(const T *got, const T *want, size_t n) {
  if (n == 0 || std::memcmp(got, want, n * sizeof(T)) == 0) return testing::AssertionSuccess();
  for (size_t i = 0;; ++i) {
    T x, y;
    std::memcpy(&x, reinterpret_cast<const char *>(got) + i * sizeof(T), sizeof(T));
    std::memcpy(&y, reinterpret_cast<const char *>(want) + i * sizeof(T), sizeof(T));
    if (!same_bits(x, y))
      return testing::AssertionFailure() << "element " << i << " of " << n << ": " << in_hex(x) << " is not "
                                         << in_hex(y);
  }
}
template <class T> testing::AssertionResult same_bits(const std::vector<T> &got, const std::vector<T> &want) {
  if (got.size() == want.size()) return same_bits(got.data(), want.data(), got.size());
  return testing::AssertionFailure() << got.size() << " elements instead of " << want.size();
}

// The first of two comparisons that failed.
inline testing::AssertionResult both(const testing::AssertionResult &a, const testing::AssertionResult &b) {
  return a ? b : a;
}

} // namespace zelk::test
