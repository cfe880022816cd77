// Transposition of small square tiles in registers.
#pragma once

#include "simd/reg.h"

namespace zelk {

namespace detail {
template <int bytes> using element_of =
    std::conditional_t<bytes == 1, int8_t,
                       std::conditional_t<bytes == 2, int16_t, std::conditional_t<bytes == 4, float, double>>>;
} // namespace detail

// Transposes within the halves of 16 bytes: as many registers at a time as a half has elements of `unit` lanes.
template <int unit = 1, class V, int n> ZELK_INLINE void transpose_in_halves(V (&rows)[n]) {
  constexpr int bytes = unit * sizeof(lane_type<V>), side = (sizeof(V) < 16 ? sizeof(V) : 16) / bytes;
  static_assert(n % side == 0);
  if constexpr (side > 1) {
    // Where an element lies is a number: its row, then its place there. Every round moves the digits of all numbers on
    // by one, until rows and places have changed sides.
    using E = reg<detail::element_of<bytes>, sizeof(V) / bytes>;
#pragma GCC unroll 4
    for (int round = 1; round < side; round *= 2) {
      V mixed[n];
#pragma GCC unroll 16
      for (int i = 0; i < n; i += 2) {
        const int first = i / side * side + i % side / 2;
        const E a = E(rows[first]), b = E(rows[first + side / 2]);
        mixed[i] = V(alternate_low(a, b));
        mixed[i + 1] = V(alternate_high(a, b));
      }
#pragma GCC unroll 32
      for (int i = 0; i < n; ++i) rows[i] = mixed[i];
    }
  }
}

// As many registers as each has elements of `unit` lanes, or a multiple of that many: element j of register i goes to
// element i of register j.
template <int unit = 1, class V, int n> ZELK_INLINE void transpose(V (&rows)[n]) {
  constexpr int side = lanes<V> / unit, half = side / 2;
  static_assert(n % side == 0);
  if constexpr (sizeof(V) == 32) {
#pragma GCC unroll 16
    for (int i = 0; i < n / 2; ++i) {
      V &upper = rows[i / half * side + i % half], &lower = rows[i / half * side + i % half + half];
      const V low = low_halves(upper, lower);
      lower = high_halves(upper, lower);
      upper = low;
    }
  }
  transpose_in_halves<unit>(rows);
}

} // namespace zelk
