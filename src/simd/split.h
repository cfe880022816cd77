// Complex numbers with their parts in registers of their own, or in scalars.
#pragma once

#include <algorithm>

#include "simd/reg.h"

namespace zelk {

template <class V> struct split { V re, im; };
template <class V> ZELK_INLINE split<V> operator+(split<V> x, split<V> y) { return {x.re + y.re, x.im + y.im}; }

// Formulas for complex elements take split registers, too, and reg<split<float>, 8> is split<reg<float, 8>>.
template <class V> struct element_traits<split<V>> {
  using real = V;
  static constexpr bool is_complex = true;
};
template <class T> inline constexpr int full_lanes<split<T>> = full_lanes<T>;

namespace detail {
template <class T, int n> struct register_of<split<T>, n> { using type = split<reg<T, n>>; };
template <class T> struct register_of<split<T>, 1> { using type = split<T>; };
template <class V> struct register_traits<split<V>> {
  using real = split<typename register_traits<V>::real>;
  static constexpr int lanes = register_traits<V>::lanes;
};
} // namespace detail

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

// A full register of elements from anywhere: place(i) points at element i.
template <class V, class Place> ZELK_INLINE split<V> gather_split(const Place &place) {
  const auto some = [&](int i) {
    if constexpr (sizeof(lane_type<V>) == 8)
      return join(load<reg<double, 2>>(place(i)), load<reg<double, 2>>(place(i + 1)));
    else // the elements move as numbers of eight bytes
      return V(reg<double>{load<double>(place(i)), load<double>(place(i + 1)), load<double>(place(i + 2)),
                           load<double>(place(i + 3))});
  };
  const V low = some(0), high = some(lanes<V> / 2);
  return {real_parts(low, high), imaginary_parts(low, high)};
}
// The first `count` elements, fewer than all, as a register of numbers takes them: zeros in the other lanes, and
// nothing behind them is touched.
template <class N>
requires is_complex<N> ZELK_INLINE N load_part(const void *p, int64_t count) {
  using V = real_of<N>;
  constexpr int64_t w = lanes<V>;
  const V low = load_part<V>(p, std::min(2 * count, w));
  const V high = load_part<V>(static_cast<const V *>(p) + 1, std::max<int64_t>(2 * count - w, 0));
  return {real_parts(low, high), imaginary_parts(low, high)};
}
template <class V> ZELK_INLINE void store_part(void *p, split<V> x, int64_t count) {
  constexpr int half = lanes<V> / 2;
  V last = alternate_low(x.re, x.im);
  if (count >= half) {
    store(p, last);
    p = static_cast<V *>(p) + 1;
    last = alternate_high(x.re, x.im);
    count -= half;
  }
  store_part(p, last, 2 * count);
}

template <class V> ZELK_INLINE V in_order(V v) { return pick_lanes<lanes<V>, parts_order<V>>(v, v); }

// Halves have their lanes in the order of memory.
template <class V> ZELK_INLINE auto low_half(const split<V> &v) {
  const V re = in_order(v.re), im = in_order(v.im);
  return split<decltype(low_half(re))>{low_half(re), low_half(im)};
}
template <class V> ZELK_INLINE auto high_half(const split<V> &v) {
  const V re = in_order(v.re), im = in_order(v.im);
  return split<decltype(high_half(re))>{high_half(re), high_half(im)};
}

} // namespace zelk
