// Complex numbers in registers, and the butterflies that all transforms share.
//
// A butterfly is a template over its number type C, which adds and subtracts, is multiplied by a real constant (R * C)
// or fused with one, fma(R, C, C), and is turned by a quarter. split<V> keeps real and imaginary parts in registers of
// their own, inum<V> has them in pairs, as they lie in memory.
#pragma once

#include "kpx/kpx.h"
#include "simd/element_register.h"
#include "simd/split.h"

// The body of a loop, with its parameters, that the compiler must inline wherever it goes.
#define ZELK_EACH(...) [&](__VA_ARGS__) __attribute__((always_inline))

namespace zelk {

template <class V> struct inum { V v; };

// The type of the real constants that numbers are multiplied by.
template <class C> struct constant_of_number;
template <class V> struct constant_of_number<split<V>> { using type = lane_type<V>; };
template <class V> struct constant_of_number<inum<V>> { using type = lane_type<V>; };
template <class C> using constant_of = typename constant_of_number<C>::type;

// Keeps a value in its registers: the compiler would load it again for every use.
template <class V> ZELK_INLINE void keep(V &v) { asm("" : "+x"(v)); }
template <class V> ZELK_INLINE void keep(split<V> &x) { keep(x.re), keep(x.im); }

template <class V> ZELK_INLINE V load_once(const void *p) {
  V v = load<V>(p);
  keep(v);
  return v;
}
// A register of real parts, and the one of imaginary parts behind it.
template <class V> ZELK_INLINE split<V> load_parts(const lane_type<V> *p) {
  return {load_once<V>(p), load_once<V>(p + lanes<V>)};
}

template <class V> ZELK_INLINE split<V> operator-(split<V> a, split<V> b) { return {a.re - b.re, a.im - b.im}; }
template <class V> ZELK_INLINE split<V> operator*(lane_type<V> s, split<V> a) {
  return {broadcast<V>(s) * a.re, broadcast<V>(s) * a.im};
}
// s * a + b, fused.
template <class V> ZELK_INLINE split<V> fma(lane_type<V> s, split<V> a, split<V> b) {
  return {fma(broadcast<V>(s), a.re, b.re), fma(broadcast<V>(s), a.im, b.im)};
}

// A quarter turn in the transform's direction: times -i forward, +i inverse.
template <kpx_dir dir, class V> ZELK_INLINE split<V> turn(split<V> a) {
  if constexpr (dir == kpx_dir::fwd)
    return {a.im, -a.re};
  else
    return {-a.im, a.re};
}

// w * a forward, conj(w) * a inverse, fused.
template <kpx_dir dir, class V> ZELK_INLINE split<V> twiddle(split<V> w, split<V> a) {
  if constexpr (dir == kpx_dir::fwd)
    return {fma(w.re, a.re, -(w.im * a.im)), fma(w.re, a.im, w.im * a.re)};
  else
    return {fma(w.re, a.re, w.im * a.im), fma(w.re, a.im, -(w.im * a.re))};
}

template <class V> ZELK_INLINE inum<V> operator+(inum<V> a, inum<V> b) { return {a.v + b.v}; }
template <class V> ZELK_INLINE inum<V> operator-(inum<V> a, inum<V> b) { return {a.v - b.v}; }
template <class V> ZELK_INLINE inum<V> operator*(lane_type<V> s, inum<V> a) { return {broadcast<V>(s) * a.v}; }
template <class V> ZELK_INLINE inum<V> fma(lane_type<V> s, inum<V> a, inum<V> b) {
  return {fma(broadcast<V>(s), a.v, b.v)};
}
template <kpx_dir dir, class V> ZELK_INLINE inum<V> turn(inum<V> a) {
  if constexpr (dir == kpx_dir::fwd)
    return {negate_imaginary(swap_pairs(a.v))};
  else
    return {negate_real(swap_pairs(a.v))};
}
// a * b with c subtracted in the real parts and added in the imaginary ones (forward), or the other way round.
template <kpx_dir dir, class V> ZELK_INLINE V fma_alternating(V a, V b, V c) {
  return fma_alternating<dir == kpx_dir::fwd>(a, b, c);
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
ZELK_INLINE void butterfly4(C &x0, C &x1, C &x2, C &x3, [[maybe_unused]] constant_of<C> factor = {}) {
  C a = x0 + x2, b = x0 - x2, c = x1 + x3, d = x1 - x3;
  if constexpr (scaled) a = factor * a, b = factor * b, c = factor * c, d = factor * d;
  d = turn<dir>(d);
  x0 = a + c;
  x1 = b + d;
  x2 = a - c;
  x3 = b - d;
}

// Where the odd outputs of eight points are multiplied by sqrt(1/2) differs between the families: the first
// differences, each rounded; the odd inputs' results before or after their parts are added, each rounded, or in one
// fused step; the last sums, fused.
enum class eighths { differences, parts, results, fused_results, fused_sums };

// root_half: sqrt(1/2), in the rounding that the family fixes.
template <kpx_dir dir, eighths form, bool scaled = false, class C>
ZELK_INLINE void butterfly8(C *x, constant_of<C> root_half, [[maybe_unused]] constant_of<C> factor = {}) {
  C a[4], b[4];
#pragma GCC unroll 4
  for (int m = 0; m < 4; ++m) {
    a[m] = x[m] + x[m + 4];
    b[m] = x[m] - x[m + 4];
    if (form == eighths::differences && m % 2) b[m] = root_half * b[m];
    if constexpr (scaled) a[m] = factor * a[m], b[m] = factor * b[m];
  }
  butterfly4<dir>(a[0], a[1], a[2], a[3]);
#pragma GCC unroll 4
  for (int m = 0; m < 4; ++m) x[2 * m] = a[m];
  if constexpr (form == eighths::differences) {
    const C u = b[1] - b[3], v = b[1] + b[3];
    const C c1 = b[0] + u, c3 = b[0] - u, d1 = turn<dir>(b[2] + v), d3 = turn<dir>(b[2] - v);
    x[1] = c1 + d1;
    x[7] = c1 - d1;
    x[5] = c3 + d3;
    x[3] = c3 - d3;
    return;
  }
  const C t2 = turn<dir>(b[2]), c1 = b[0] + t2, c3 = b[0] - t2;
  if constexpr (form == eighths::fused_sums) {
    const C u = b[1] - b[3], v = turn<dir>(b[1] + b[3]), d1 = u + v, d3 = v - u;
    x[1] = fma(root_half, d1, c1);
    x[5] = fma(-root_half, d1, c1);
    x[3] = fma(root_half, d3, c3);
    x[7] = fma(-root_half, d3, c3);
  } else {
    const C t3 = turn<dir>(b[3]);
    C d1 = b[1] + t3, d3 = b[1] - t3;
    if constexpr (form == eighths::parts) {
      d1 = root_half * d1;
      d3 = -root_half * d3;
      d1 = d1 + turn<dir>(d1);
      d3 = d3 - turn<dir>(d3);
    } else if constexpr (form == eighths::fused_results) {
      d1 = fma(root_half, d1, root_half * turn<dir>(d1));
      d3 = fma(-root_half, d3, root_half * turn<dir>(d3));
    } else {
      d1 = root_half * (d1 + turn<dir>(d1));
      d3 = -root_half * (d3 - turn<dir>(d3));
    }
    x[1] = c1 + d1;
    x[5] = c1 - d1;
    x[3] = c3 + d3;
    x[7] = c3 - d3;
  }
}

} // namespace zelk
