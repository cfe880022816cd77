// Transposition of small square tiles in registers.
#pragma once

#include <utility>

#include "simd/reg.h"

namespace zelk {

namespace detail {

// Exchanges lanes between two registers: `low` keeps the lanes whose index lacks the bit `distance` and gets those of
// `high` in the others' place; `high` the other way round.
template <int distance, class V, int... lane>
ZELK_INLINE void exchange_lanes(V &low, V &high, std::integer_sequence<int, lane...>) {
  constexpr int n = sizeof...(lane);
  const V a = low, b = high;
  low = __builtin_shufflevector(a, b, (lane & distance ? n + lane - distance : lane)...);
  high = __builtin_shufflevector(a, b, (lane & distance ? n + lane : lane + distance)...);
}

template <int unit, int distance, class V, int n> ZELK_INLINE void transpose_from(V (&rows)[n]) {
#pragma GCC unroll 8
  for (int i = 0; i < n; ++i) {
    if (!(i & distance))
      exchange_lanes<distance * unit>(rows[i], rows[i + distance], std::make_integer_sequence<int, lanes<V>>{});
  }
  if constexpr (distance > 1) transpose_from<unit, distance / 2>(rows);
}

} // namespace detail

// As many registers as each has elements of `unit` lanes: element j of register i goes to element i of register j.
template <int unit = 1, class V, int n> ZELK_INLINE void transpose(V (&rows)[n]) {
  static_assert(n * unit == lanes<V>);
  detail::transpose_from<unit, n / 2>(rows);
}

} // namespace zelk
