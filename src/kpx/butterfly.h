// Complex numbers in registers, and the butterflies that all transforms share.
//
// A butterfly is a template over its number type C, which adds and subtracts, is multiplied by a real constant (R * C)
// or fused with one, fma(R, C, C), and is turned by a quarter. cnum<V> keeps real and imaginary parts in registers of
// their own. Other types, such as interleaved pairs in one register, serve as well.
#pragma once

#include "kpx/kpx.h"
#include "simd/reg.h"

namespace zelk {

template <class V> struct cnum {
  using real = lane_type<V>;
  V re, im;
};

template <class V> ZELK_INLINE cnum<V> operator+(cnum<V> a, cnum<V> b) { return {a.re + b.re, a.im + b.im}; }
template <class V> ZELK_INLINE cnum<V> operator-(cnum<V> a, cnum<V> b) { return {a.re - b.re, a.im - b.im}; }
template <class V> ZELK_INLINE cnum<V> operator*(lane_type<V> s, cnum<V> a) {
  return {broadcast<V>(s) * a.re, broadcast<V>(s) * a.im};
}
// s * a + b, fused.
template <class V> ZELK_INLINE cnum<V> fma(lane_type<V> s, cnum<V> a, cnum<V> b) {
  return {fma(broadcast<V>(s), a.re, b.re), fma(broadcast<V>(s), a.im, b.im)};
}

// A quarter turn in the transform's direction: times -i forward, +i inverse.
template <kpx_dir dir, class V> ZELK_INLINE cnum<V> turn(cnum<V> a) {
  if constexpr (dir == kpx_dir::fwd)
    return {a.im, -a.re};
  else
    return {-a.im, a.re};
}

// w * a forward, conj(w) * a inverse, fused.
template <kpx_dir dir, class V> ZELK_INLINE cnum<V> twiddle(cnum<V> w, cnum<V> a) {
  if constexpr (dir == kpx_dir::fwd)
    return {fma(w.re, a.re, -(w.im * a.im)), fma(w.re, a.im, w.im * a.re)};
  else
    return {fma(w.re, a.re, w.im * a.im), fma(w.re, a.im, -(w.im * a.re))};
}

// Interleaved complex numbers, as they lie in memory: (re, im) pairs in one register.
template <class V> struct inum {
  using real = lane_type<V>;
  V v;
};

namespace detail {
template <class V> struct bits_of { typedef std::conditional_t<sizeof(lane_type<V>) == 8, int64_t, int32_t> word; };
} // namespace detail

// The sign of every real part, or of every imaginary part, flipped.
template <class V> ZELK_INLINE V negate_real_parts(V v) {
  typedef typename detail::bits_of<V>::word words __attribute__((vector_size(sizeof(V))));
  return V(words(v) ^ words(broadcast_pair<V>(-0.0, 0.0)));
}
template <class V> ZELK_INLINE V negate_imaginary_parts(V v) {
  typedef typename detail::bits_of<V>::word words __attribute__((vector_size(sizeof(V))));
  return V(words(v) ^ words(broadcast_pair<V>(0.0, -0.0)));
}

template <class V> ZELK_INLINE inum<V> operator+(inum<V> a, inum<V> b) { return {a.v + b.v}; }
template <class V> ZELK_INLINE inum<V> operator-(inum<V> a, inum<V> b) { return {a.v - b.v}; }
template <class V> ZELK_INLINE inum<V> operator*(lane_type<V> s, inum<V> a) { return {broadcast<V>(s) * a.v}; }
template <class V> ZELK_INLINE inum<V> fma(lane_type<V> s, inum<V> a, inum<V> b) {
  return {fma(broadcast<V>(s), a.v, b.v)};
}
template <kpx_dir dir, class V> ZELK_INLINE inum<V> turn(inum<V> a) {
  if constexpr (dir == kpx_dir::fwd)
    return {negate_imaginary_parts(swap_pairs(a.v))};
  else
    return {negate_real_parts(swap_pairs(a.v))};
}
// a * b with c subtracted in the real parts and added in the imaginary ones (forward), or the other way round.
template <kpx_dir dir, class V> ZELK_INLINE V fma_alternating(V a, V b, V c) {
  constexpr bool forward = dir == kpx_dir::fwd;
  if constexpr (sizeof(V) == 8) {
    return fma(a, b, forward ? negate_real_parts(c) : negate_imaginary_parts(c));
  } else if constexpr (sizeof(V) == 32 && lanes<V> == 4) {
    return forward ? V(_mm256_fmaddsub_pd(__m256d(a), __m256d(b), __m256d(c)))
                   : V(_mm256_fmsubadd_pd(__m256d(a), __m256d(b), __m256d(c)));
  } else if constexpr (sizeof(V) == 32) {
    return forward ? V(_mm256_fmaddsub_ps(__m256(a), __m256(b), __m256(c)))
                   : V(_mm256_fmsubadd_ps(__m256(a), __m256(b), __m256(c)));
  } else if constexpr (lanes<V> == 2) {
    return forward ? V(_mm_fmaddsub_pd(__m128d(a), __m128d(b), __m128d(c)))
                   : V(_mm_fmsubadd_pd(__m128d(a), __m128d(b), __m128d(c)));
  } else {
    return forward ? V(_mm_fmaddsub_ps(__m128(a), __m128(b), __m128(c)))
                   : V(_mm_fmsubadd_ps(__m128(a), __m128(b), __m128(c)));
  }
}

template <kpx_dir dir, class V> ZELK_INLINE inum<V> twiddle(inum<V> w, inum<V> a) {
  return {fma_alternating<dir>(real_parts(w.v), a.v, imaginary_parts(w.v) * swap_pairs(a.v))};
}

// ---- butterflies: in place, inputs and outputs in natural order ----

template <kpx_dir dir, class C> ZELK_INLINE void butterfly2(C &x0, C &x1) {
  C sum = x0 + x1;
  x1 = x0 - x1;
  x0 = sum;
}

// With `scaled` the first sums and differences are multiplied by `factor`.
template <kpx_dir dir, bool scaled = false, class C>
ZELK_INLINE void butterfly4(C &x0, C &x1, C &x2, C &x3, [[maybe_unused]] typename C::real factor = {}) {
  C a = x0 + x2, b = x0 - x2, c = x1 + x3, d = x1 - x3;
  if constexpr (scaled) a = factor * a, b = factor * b, c = factor * c, d = factor * d;
  d = turn<dir>(d);
  x0 = a + c;
  x1 = b + d;
  x2 = a - c;
  x3 = b - d;
}

// root_half: sqrt(1/2), in the rounding that the caller's family fixes.
template <kpx_dir dir, class C>
ZELK_INLINE void butterfly8(C &x0, C &x1, C &x2, C &x3, C &x4, C &x5, C &x6, C &x7, typename C::real root_half) {
  C a0 = x0 + x4, a1 = x1 + x5, a2 = x2 + x6, a3 = x3 + x7;
  C b0 = x0 - x4, b1 = x1 - x5, b2 = turn<dir>(x2 - x6), b3 = x3 - x7;
  butterfly4<dir>(a0, a1, a2, a3); // the even outputs
  C u = b1 - b3, v = turn<dir>(b1 + b3);
  C c0 = b0 + b2, c1 = u + v, c2 = b0 - b2, c3 = v - u;
  x0 = a0;
  x2 = a1;
  x4 = a2;
  x6 = a3;
  x1 = fma(root_half, c1, c0);
  x5 = fma(-root_half, c1, c0);
  x3 = fma(root_half, c3, c2);
  x7 = fma(-root_half, c3, c2);
}

} // namespace zelk
