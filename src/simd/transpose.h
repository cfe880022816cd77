// Transposition of small square tiles in registers.
#pragma once

#include <utility>

#include "simd/reg.h"

namespace zelk {

namespace detail {
// Elements of so many bytes: a gets the first ones of each half of both registers, b the last ones.
template <int bytes, class V> ZELK_INLINE void interleave(V &a, V &b) {
  using E = reg<std::conditional_t<bytes == 4, float, double>, sizeof(V) / bytes>;
  const E x = E(a), y = E(b);
  a = V(alternate_low(x, y));
  b = V(alternate_high(x, y));
}
} // namespace detail

// Transposes within the halves of 16 bytes: as many registers at a time as a half has elements of `unit` lanes.
template <int unit = 1, class V, int n> ZELK_INLINE void transpose_in_halves(V (&rows)[n]) {
  constexpr int bytes = unit * sizeof(lane_type<V>), side = (sizeof(V) < 16 ? sizeof(V) : 16) / bytes;
  static_assert(n % side == 0);
  if constexpr (side == 2) {
#pragma GCC unroll 8
    for (int i = 0; i < n; i += 2) detail::interleave<bytes>(rows[i], rows[i + 1]);
  } else if constexpr (side == 4) {
#pragma GCC unroll 8
    for (int i = 0; i < n; i += 4) {
      detail::interleave<bytes>(rows[i], rows[i + 1]);
      detail::interleave<bytes>(rows[i + 2], rows[i + 3]);
      detail::interleave<2 * bytes>(rows[i], rows[i + 2]);
      detail::interleave<2 * bytes>(rows[i + 1], rows[i + 3]);
      std::swap(rows[i + 1], rows[i + 2]);
    }
  }
}

// As many registers as each has elements of `unit` lanes, or a multiple of that many: element j of register i goes to
// element i of register j.
template <int unit = 1, class V, int n> ZELK_INLINE void transpose(V (&rows)[n]) {
  constexpr int side = lanes<V> / unit, half = side / 2;
  static_assert(n % side == 0);
  if constexpr (sizeof(V) == 32) {
#pragma GCC unroll 8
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
