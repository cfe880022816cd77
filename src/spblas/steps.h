// How a product joins a sum. Which products are rounded before they are added, and in which order the four of a complex
// product come, is part of a kernel's contract.
//
// Step::add<T, rounded>(sum, a, x) adds a·x, real or complex elements of T, as many as the registers hold.
#pragma once

#include "simd/reg.h"

namespace zelk {

// A register that holds one element of T.
template <class T> using element_register = reg<real_of<T>, parts<T>>;

// Its element, and back. Lane by lane: a cast would send a sum through memory, in the middle of its loop, too.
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

// For complex elements: the sign of the real parts, or of the imaginary ones.
template <class V> ZELK_INLINE V negate_real(V v) { return flip_signs(v, broadcast_pair<V>(-0.0, 0.0)); }
template <class V> ZELK_INLINE V negate_imaginary(V v) { return flip_signs(v, broadcast_pair<V>(0.0, -0.0)); }

struct plain_step {
  template <class T, bool rounded, class V> static ZELK_INLINE V add(V sum, V a, V x) {
    if constexpr (!is_complex<T>)
      return rounded ? sum + a * x : fma(a, x, sum);
    else if constexpr (sizeof(V) == 8)
      return narrow(add<T, rounded>(widen(sum), widen(a), widen(x)));
    else if constexpr (rounded)
      return add_alternating(sum + real_parts(x) * a, imaginary_parts(x) * swap_pairs(a));
    else
      return fma(negate_real(imaginary_parts(x)), swap_pairs(a), fma(real_parts(x), a, sum));
  }
};

// Adds conj(a)·x. Single precision computes in double and rounds once, the real type as well.
struct conjugated_step {
  template <class T, bool rounded, class V> static ZELK_INLINE V add(V sum, V a, V x) {
    if constexpr (std::is_same_v<T, double>) {
      return plain_step::add<T, rounded>(sum, a, x);
    } else if constexpr (std::is_same_v<T, zelk_complex_double>) {
      return plain_step::add<T, rounded>(sum, negate_imaginary(a), x);
    } else if constexpr (std::is_same_v<T, float>) {
      static_assert(lanes<V> == 1);
      return float(fma<double>(a, x, sum));
    } else if constexpr (lanes<V> == 8) {
      return join(add<T, rounded>(low_half(sum), low_half(a), low_half(x)),
                  add<T, rounded>(high_half(sum), high_half(a), high_half(x)));
    } else {
      using D = reg<double, lanes<V>>;
      const D wide_a = convert<D>(a), wide_x = convert<D>(x);
      const D product = fma(imaginary_parts(wide_x), swap_pairs(wide_a), negate_imaginary(real_parts(wide_x) * wide_a));
      return convert<V>(convert<D>(sum) + product);
    }
  }
};

// Adds p·q, rounded before it is added if it is complex: its products with the real part of p are fused onto the
// others.
template <class T, class V> ZELK_INLINE V add_whole_product(V sum, V p, V q) {
  if constexpr (!is_complex<T>)
    return fma(p, q, sum);
  else if constexpr (sizeof(V) == 8)
    return narrow(add_whole_product<T>(widen(sum), widen(p), widen(q)));
  else
    return sum + fma(real_parts(p), q, negate_real(imaginary_parts(p) * swap_pairs(q)));
}

// Adds p·q, of which the products with the real part of p are fused, the others rounded.
template <class V> ZELK_INLINE V add_half_fused(V sum, V p, V q) {
  return add_alternating(fma(real_parts(p), q, sum), imaginary_parts(p) * swap_pairs(q));
}

} // namespace zelk
