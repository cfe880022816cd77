// Loops whose index the compiler knows in every step, and tables that it fills.
#pragma once

#include <array>
#include <utility>

#include "simd/reg.h"

namespace zelk {

// Calls work.operator()<i>() for 0 to n - 1.
template <int n, class Work> ZELK_INLINE void unrolled(const Work &work) {
  [&]<int... i>(std::integer_sequence<int, i...>) __attribute__((always_inline)) {
    (work.template operator()<i>(), ...);
  }
  (std::make_integer_sequence<int, n>{});
}

// What of.operator()<i>() gives for 0 to n - 1: functions, of which a number then picks one.
template <int n, class Of> constexpr auto table_of(const Of &of) {
  return [&]<int... i>(std::integer_sequence<int, i...>) { return std::array{of.template operator()<i>()...}; }
  (std::make_integer_sequence<int, n>{});
}

} // namespace zelk
