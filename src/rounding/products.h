// Products of elements, real or complex. A complex product has four real ones, and which of them are rounded before
// they meet is part of a kernel's contract: the names tell.
//
// All of them take elements, or registers of elements, whose type is named then: times(a, b), times<T>(va, vb).
#pragma once

#include "simd/element_register.h"

namespace zelk {

// ---- elements alone ----

template <class T> ZELK_INLINE T number(real_of<T> value) {
  if constexpr (is_complex<T>)
    return {value, 0};
  else
    return value;
}

// Single precision, real or complex.
template <class T> inline constexpr bool is_single = std::is_same_v<real_of<T>, float>;

// A NaN equals nothing.
template <class T> ZELK_INLINE bool equals(const T &x, real_of<T> value) {
  if constexpr (is_complex<T>)
    return x.re == value && x.im == 0;
  else
    return x == value;
}
template <class T> ZELK_INLINE bool is_zero(const T &x) { return equals(x, 0); }

template <class T> ZELK_INLINE T plus(T a, T b) {
  if constexpr (is_complex<T>)
    return {a.re + b.re, a.im + b.im};
  else
    return a + b;
}

template <class T> ZELK_INLINE T negated(T x) {
  if constexpr (is_complex<T>)
    return {-x.re, -x.im};
  else
    return -x;
}

// An element in the precision of To.
template <class To, class From> ZELK_INLINE To as(From x) {
  if constexpr (is_complex<To>)
    return {real_of<To>(x.re), real_of<To>(x.im)};
  else
    return To(x);
}

// ---- elements and registers ----

template <element_type T> ZELK_INLINE T conjugate(T x) {
  if constexpr (is_complex<T>) x.im = -x.im;
  return x;
}
template <class T, register_type V> ZELK_INLINE V conjugate(V x) { return is_complex<T> ? negate_imaginary(x) : x; }

// The products with the real part of a are fused onto the others, which are rounded.
template <element_type T> ZELK_INLINE T times(T a, T b) {
  if constexpr (is_complex<T>)
    return {fma(a.re, b.re, -(a.im * b.im)), fma(a.re, b.im, a.im * b.re)};
  else
    return a * b;
}
template <class T, register_type V> ZELK_INLINE V times(V a, V b) {
  if constexpr (!is_complex<T>)
    return a * b;
  else if constexpr (sizeof(V) == 8)
    return narrow(times<T>(widen(a), widen(b)));
  else
    return fma(real_parts(a), b, negate_real(imaginary_parts(a)) * swap_pairs(b));
}

// The products with the imaginary part of b are fused onto the others, which are rounded.
template <element_type T> ZELK_INLINE T crossed(T a, T b) {
  if constexpr (is_complex<T>)
    return {fma(-a.im, b.im, a.re * b.re), fma(a.re, b.im, a.im * b.re)};
  else
    return a * b;
}
template <class T, register_type V> ZELK_INLINE V crossed(V a, V b) {
  if constexpr (!is_complex<T>)
    return a * b;
  else if constexpr (sizeof(V) == 8)
    return narrow(crossed<T>(widen(a), widen(b)));
  else
    return fma(negate_real(swap_pairs(a)), imaginary_parts(b), a * real_parts(b));
}

// Every product and every sum rounded. The second factor is an element in both forms.
template <element_type T> ZELK_INLINE T rounded_product(T x, const T &scale) {
  if constexpr (is_complex<T>)
    return {x.re * scale.re - x.im * scale.im, x.im * scale.re + x.re * scale.im};
  else
    return x * scale;
}
template <class T, register_type V> ZELK_INLINE V rounded_product(V x, const T &scale) {
  if constexpr (is_complex<T>)
    return x * broadcast<V>(scale.re) + swap_pairs(x) * broadcast_pair<V>(-scale.im, scale.im);
  else
    return x * broadcast<V>(scale);
}

// alpha·a, or alpha·conj(a): fused, or with every product rounded. Fused are the products with the real part of alpha,
// or for a conjugate those with its imaginary part. A register may also hold the parts of its elements apart.
template <bool conjugates = false, class T, class V> ZELK_INLINE V scaled_entry(T alpha, V a, bool fused = true) {
  if constexpr (!is_complex<T>) {
    return broadcast<V>(alpha) * a;
  } else if constexpr (element_type<V>) {
    using R = real_of<V>;
    const V by{broadcast<R>(alpha.re), broadcast<R>(alpha.im)}, entry = conjugates ? conjugate(a) : a;
    if (!fused) return rounded_product(entry, by);
    return conjugates ? crossed(entry, by) : times(by, entry);
  } else if constexpr (sizeof(V) == 8) {
    return narrow(scaled_entry<conjugates>(alpha, widen(a), fused));
  } else {
    const V turned = swap_pairs(a), other = conjugates ? broadcast_pair<V>(alpha.re, -alpha.re) * a
                                                       : broadcast_pair<V>(-alpha.im, alpha.im) * turned;
    const V by = broadcast<V>(conjugates ? alpha.im : alpha.re), meets = conjugates ? turned : a;
    return fused ? fma(by, meets, other) : by * meets + other;
  }
}

} // namespace zelk
