// Complex numbers with their parts in registers of their own, or in scalars.
#pragma once

#include "simd/reg.h"

namespace zelk {

template <class V> struct split { V re, im; };
template <class V> ZELK_INLINE split<V> operator+(split<V> x, split<V> y) { return {x.re + y.re, x.im + y.im}; }

// Full registers keep their elements in an order of their own, the same for all: lane i holds element
// parts_order<V>(i). in_order() gives the lanes the order of memory.
template <class V> ZELK_INLINE split<V> load_split(const void *p) {
  if constexpr (lanes<V> == 1) {
    const auto x = load<complex_of<V>>(p);
    return {x.re, x.im};
  } else {
    const V low = load<V>(p), high = load<V>(static_cast<const V *>(p) + 1);
    return {real_parts(low, high), imaginary_parts(low, high)};
  }
}
template <class V> ZELK_INLINE void store_split(void *p, split<V> x) {
  if constexpr (lanes<V> == 1) {
    store(p, complex_of<V>{x.re, x.im});
  } else {
    store(p, alternate_low(x.re, x.im));
    store(static_cast<V *>(p) + 1, alternate_high(x.re, x.im));
  }
}
template <class V> ZELK_INLINE V in_order(V v) { return pick_lanes<lanes<V>, parts_order<V>>(v, v); }

} // namespace zelk
