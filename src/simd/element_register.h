// Elements of any type in registers: complex ones lie there as in memory, real and imaginary parts in turn.
#pragma once

#include "simd/reg.h"

namespace zelk {

// What a formula is written over: an element, or a register of several numbers. A single real number is an element.
template <class T>
concept element_type = std::is_floating_point_v<T> || is_complex<T>;
template <class V>
concept register_type = requires(V v) {
  v[0];
};

// A register of `count` elements, and one that holds a single element.
template <class T, int count> using elements = reg<real_of<T>, count * parts<T>>;
template <class T> using element_register = elements<T, 1>;

// A single element, and back. Lane by lane: a cast would send a sum through memory, in the middle of its loop, too.
template <class T> ZELK_INLINE T to_element(element_register<T> v) {
  if constexpr (is_complex<T>)
    return {v[0], v[1]};
  else
    return v;
}
template <class T> ZELK_INLINE element_register<T> to_register(T x) {
  if constexpr (is_complex<T>)
    return element_register<T>{x.re, x.im};
  else
    return x;
}

// A single complex element in the low half of a register, where it takes fewer instructions, and back.
ZELK_INLINE reg<float, 4> widen(reg<float, 2> v) { return reg<float, 4>(_mm_set_sd(std::bit_cast<double>(v))); }
ZELK_INLINE reg<float, 2> narrow(reg<float, 4> v) { return std::bit_cast<reg<float, 2>>(reg<double, 2>(v)[0]); }

// The same element throughout a register.
template <class V, class T> ZELK_INLINE V broadcast_element(T x) {
  if constexpr (is_complex<T>)
    return broadcast_pair<V>(x.re, x.im);
  else
    return broadcast<V>(x);
}

// A register of elements that come one by one: element(i) gives the i-th. Complex ones move as a whole, single ones
// like doubles.
template <class V, class T, class Element> ZELK_INLINE V from_elements(const Element &element) {
  constexpr int count = lanes<V> / parts<T>;
  if constexpr (count == 1) {
    return element(0);
  } else if constexpr (std::is_same_v<T, zelk_complex_float>) {
    return V(from_elements<reg<double, count>, double>([=](int i) { return std::bit_cast<double>(element(i)); }));
  } else if constexpr (is_complex<T>) {
    return join(element(0), element(1));
  } else if constexpr (count == 8) {
    return V{element(0), element(1), element(2), element(3), element(4), element(5), element(6), element(7)};
  } else if constexpr (count == 4) {
    return V{element(0), element(1), element(2), element(3)};
  } else {
    return V{element(0), element(1)};
  }
}

// For complex elements: the sign of the real parts, or of the imaginary ones.
template <class V> ZELK_INLINE V negate_real(V v) { return flip_signs(v, broadcast_pair<V>(-0.0, 0.0)); }
template <class V> ZELK_INLINE V negate_imaginary(V v) { return flip_signs(v, broadcast_pair<V>(0.0, -0.0)); }

// Calls work(V{}, i) for elements i of T, as many as a register V holds: whole registers first, then single ones.
template <class T, class Work> ZELK_INLINE void each_register(int64_t begin, int64_t end, const Work &work) {
  using V = reg<real_of<T>>;
  constexpr int64_t step = 32 / sizeof(T);
  int64_t i = begin;
  for (; i + step <= end; i += step) work(V{}, i);
  for (; i < end; ++i) work(element_register<T>{}, i);
}

} // namespace zelk
