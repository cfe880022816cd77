// Transforms of 16, 32 and 64 points. Turns by other angles than eighths multiply by the tangent first, and by the
// cosine where the result joins a sum.
#pragma once

#include "dft/butterflies/small.h"

namespace zelk::dft {

// The odd outputs of 16 points, from the differences of the elements half apart.
template <class C, class Y> ZELK_INLINE void odd_outputs_of_16(const C (&d)[8], const Y &y) {
  using T = constant_of<C>;
  constexpr T h = T(cosine(1, 8)), t = T(tangent(1, 16)), c = T(cosine(1, 16));
  const C e = d[2] - d[6], f = d[2] + d[6], a = fused(d[0], h, e), b = fused(d[0], -h, e);
  const C a2 = fused(d[4], h, f), b2 = fused(d[4], -h, f);
  const C r1 = fused(d[1], -t, d[5]), s1 = fused(d[5], t, d[1]);
  const C r3 = fused(C{-d[7].v}, t, d[3]), s3 = fused(d[3], t, d[7]);
  const C u = r1 + r3, v = s1 + s3, u2 = r1 - r3, v2 = s1 - s3;
  y(1, fused(a, c, u), fused(a2, c, v));
  y(9, fused(a, -c, u), fused(a2, -c, v));
  y(13, fused(b, c, v2), fused(b2, -c, u2));
  y(5, fused(b, -c, v2), fused(b2, c, u2));
}

template <class X, class Y> ZELK_INLINE void transform16(const X &x, const Y &y) {
  number_of<X> d[8];
  const auto sums = ZELK_EACH(int k) {
    const auto first = x(k), second = x(k + 8);
    d[k] = first - second;
    return first + second;
  };
  transform8(
      sums, ZELK_EACH(int k, auto... value) { y(2 * k, value...); });
  odd_outputs_of_16(d, y);
}

// The same steps for 32 points, written out: in single precision the order of each difference is part of the contract,
// and another one in each direction. It shows in the signs of zeros.
template <bool forward, class X, class Y> ZELK_INLINE void transform32(const X &x, const Y &y) {
  using C = number_of<X>;
  using T = constant_of<C>;
  constexpr T h = T(cosine(1, 8)), t1 = T(tangent(1, 32)), t2 = T(tangent(1, 16)), t3 = T(tangent(3, 32));
  constexpr T c1 = T(cosine(1, 32)), c2 = T(cosine(1, 16)), c3 = T(cosine(3, 32)), flip = forward ? 1 : -1;
  const auto turned = ZELK_EACH(C a, C b) { return forward ? b - a : a - b; };
  // Sums and differences of elements half apart; a bit for each difference that is taken the other way round.
  const auto halve = ZELK_EACH(int half, unsigned negated, const auto &from, C *sums, C *differences) {
#pragma GCC unroll 16
    for (int k = 0; k < half; ++k) {
      const C a = from(k), b = from(k + half);
      sums[k] = a + b;
      differences[k] = negated >> k & 1 ? b - a : a - b;
    }
  };
  C s[16], d[16], t[8], u[8], p[4], q[4];
  halve(16, 0xf8c0, x, s, d);
  halve(
      8, forward ? 0xd8 : 0xc8, ZELK_EACH(int k) { return s[k]; }, t, u);
  halve(
      4, forward ? 0xc : 0x8, ZELK_EACH(int k) { return t[k]; }, p, q);
  const auto put = ZELK_EACH(int k, auto... value) { y(forward ? 32 - k : k, value...); };

  const C e0 = p[0] + p[2], e2 = p[1] + p[3];
  y(0, e0 + e2);
  y(16, e0 - e2);
  put(8, p[0] - p[2], turned(p[1], p[3]));
  const C f0 = q[1] + q[3], f1 = turned(q[1], q[3]);
  put(4, fused(q[0], h, f0), fused(q[2], h, f1));
  put(20, fused(q[0], -h, f0), fused(q[2], -h, f1));

  // Outputs 2, 6, 10 ...
  const C g0 = u[2] + u[6], g1 = turned(u[2], u[6]);
  const C v0 = fused(u[0], h, g0), v1 = fused(u[0], -h, g0), v2 = fused(u[4], h, g1), v3 = fused(u[4], -h, g1);
  const C r1 = fused(u[1], -t2, u[5]), r5 = fused(u[5], t2, u[1]);
  const C r7 = fused(u[7], -t2, u[3]), r3 = fused(u[3], t2, u[7]);
  const C h0 = r3 + r5, h1 = turned(r5, r3), h2 = r7 + r1, h3 = turned(r1, r7);
  put(2, fused(v0, c2, h2), fused(v2, c2, h1));
  put(18, fused(v0, -c2, h2), fused(v2, -c2, h1));
  put(26, fused(v1, c2, h0), fused(v3, -c2, h3));
  put(10, fused(v1, -c2, h0), fused(v3, c2, h3));

  // Odd outputs: first the terms of even elements,
  const C n0 = d[4] + d[12], n1 = turned(d[4], d[12]), l0 = fused(d[0], h, n0), l1 = fused(d[0], -h, n0);
  const C l2 = fused(d[8], flip * h, n1), l3 = fused(d[8], -flip * h, n1);
  const C w2 = fused(d[2], -t2, d[10]), w10 = fused(d[10], t2, d[2]);
  const C w14 = fused(d[14], -t2, d[6]), w6 = fused(d[6], t2, d[14]);
  const C m0 = w10 + w6, m1 = w10 - w6, m2 = w14 + w2, m3 = turned(w2, w14);
  // then those of odd ones.
  const C n2 = d[5] + d[13], n3 = d[5] - d[13], n4 = d[11] + d[3], n5 = d[11] - d[3];
  const C l4 = fused(d[1], h, n2), l5 = fused(d[1], -h, n2), l6 = fused(d[9], h, n3), l7 = fused(d[9], -h, n3);
  const C l8 = fused(d[15], h, n4), l9 = fused(d[15], -h, n4), l10 = fused(d[7], h, n5), l11 = fused(d[7], -h, n5);
  const C z4 = fused(l4, -t1, l6), z5 = fused(l6, t1, l4), z6 = fused(l8, -t1, l10), z7 = fused(l10, t1, l8);
  const C j4 = z5 + z7, j5 = z5 - z7, j6 = z6 + z4, j7 = turned(z4, z6);
  const C k4 = fused(l0, c2, m2), k6 = fused(l3, c2, m1), k5 = fused(l0, -c2, m2), k7 = fused(l3, -c2, m1);
  y(1, fused(k4, c1, j6), fused(k6, c1, j5));
  y(17, fused(k4, -c1, j6), fused(k6, -c1, j5));
  y(25, fused(k5, c1, j4), fused(k7, flip * c1, j7));
  y(9, fused(k5, -c1, j4), fused(k7, -flip * c1, j7));
  const C z0 = fused(l7, -t3, l5), z1 = fused(l5, t3, l7), z2 = fused(l11, -t3, l9), z3 = fused(l9, t3, l11);
  const C j0 = z0 + z2, j1 = z0 - z2, j2 = z3 + z1, j3 = turned(z1, z3);
  const C k0 = fused(l1, c2, m0), k2 = fused(l2, flip * c2, m3), k1 = fused(l1, -c2, m0),
          k3 = fused(l2, -flip * c2, m3);
  y(29, fused(k0, c3, j2), fused(k2, c3, j1));
  y(13, fused(k0, -c3, j2), fused(k2, -c3, j1));
  y(21, fused(k1, c3, j0), fused(k3, flip * c3, j3));
  y(5, fused(k1, -c3, j0), fused(k3, -flip * c3, j3));
}

// ---- 64 points: eight by eight. The sums with cosines and with sines are turned as pairs ----

template <class C> struct turning {
  C c, s;
  // By the angle of this tangent; what is left out is the factor of its cosine.
  ZELK_INLINE turning by(constant_of<C> tangent) const { return {fused(c, -tangent, s), fused(s, tangent, c)}; }
  ZELK_INLINE turning quarter() const { return {C{-s.v}, c}; }
};
template <class C> ZELK_INLINE turning<C> operator+(turning<C> a, turning<C> b) { return {a.c + b.c, a.s + b.s}; }
template <class C> ZELK_INLINE turning<C> operator-(turning<C> a, turning<C> b) { return {a.c - b.c, a.s - b.s}; }
template <class C> ZELK_INLINE turning<C> fused(turning<C> a, constant_of<C> k, turning<C> b) {
  return {fused(a.c, k, b.c), fused(a.s, k, b.s)};
}
// a + k * b, b turned by a quarter.
template <class C> ZELK_INLINE turning<C> fused_quarter(turning<C> a, constant_of<C> k, turning<C> b) {
  return {fused(a.c, -k, b.s), fused(a.s, k, b.c)};
}

// Eight points of every eighth element, beginning with element r. Outputs 0 and 4 are whole; 1 to 3 are turned by as
// much of the twiddle's angle as costs least.
template <int r, class C> struct eighths_of_64 {
  C whole, alternating;
  turning<C> turned[3];
  template <class X> ZELK_INLINE explicit eighths_of_64(const X &x) {
    using T = constant_of<C>;
    constexpr T h = T(cosine(1, 8)), t = T(tangent(1, 16)), t1 = T(tangent(1, 32)), t3 = T(tangent(3, 32));
    C sums[4], d[4];
#pragma GCC unroll 4
    for (int m = 0; m < 4; ++m) {
      const C first = x(r + 8 * m), second = x(r + 8 * m + 32);
      sums[m] = first + second;
      d[m] = first - second;
    }
    const C e0 = sums[0] + sums[2], e1 = sums[1] + sums[3];
    whole = e0 + e1;
    alternating = e0 - e1;
    const turning<C> second{sums[0] - sums[2], sums[1] - sums[3]};
    if constexpr (r < 3) {
      const C a = d[1] - d[3], b = d[1] + d[3];
      const turning<C> first{fused(d[0], h, a), fused(d[2], h, b)};
      const turning<C> third{fused(d[0], -h, a), fused(C{-d[2].v}, h, b)};
      turned[0] = r < 2 ? first : first.by(t1);
      turned[1] = r < 2 ? second : second.by(t);
      turned[2] = r < 2 ? third : third.by(t3);
    } else if constexpr (r < 6) { // by an eighth of a turn, or by a quarter of that
      const C a0 = fused(d[0], -t, d[2]), a2 = fused(d[2], t, d[0]);
      const C a1 = fused(d[1], t, d[3]), a3 = fused(C{-d[3].v}, t, d[1]);
      turned[0] = {a0 + a3, a2 + a1};
      turned[1] = {second.c - second.s, second.c + second.s};
      turned[2] = {a2 - a1, a0 - a3};
    } else {
      const C a = d[0] - d[2], b = d[0] + d[2];
      const turning<C> first{fused(C{-d[3].v}, h, a), fused(d[1], h, b)};
      const turning<C> third{fused(C{-d[1].v}, h, b), fused(d[3], h, a)};
      turned[0] = r == 7 ? first : first.by(-t1);
      turned[1] = r == 7 ? second.quarter() : second.quarter().by(-t);
      turned[2] = r == 7 ? third.quarter() : third.by(-t3).quarter();
    }
  }
};

template <class X, class Y> ZELK_INLINE void transform64(const X &x, const Y &y) {
  using C = number_of<X>;
  using T = constant_of<C>;
  C whole[8], alternating[8];
  turning<C> turned[3][8];
  unrolled<8>([&]<int i>() __attribute__((always_inline)) {
    const eighths_of_64<i, C> e(x);
    whole[i] = e.whole, alternating[i] = e.alternating;
    turned[0][i] = e.turned[0], turned[1][i] = e.turned[1], turned[2][i] = e.turned[2];
  });
  transform8(
      ZELK_EACH(int k) { return whole[k]; }, ZELK_EACH(int k, auto... value) { y(8 * k, value...); });
  odd_outputs_of_16(
      alternating, ZELK_EACH(int k, auto... value) { y(4 * k, value...); });

  // Outputs q, q + 8 ... and their mirror images.
  const auto outputs = [&]<int q>(std::integral_constant<int, q>) __attribute__((always_inline)) {
    constexpr T left_out = T(cosine(q == 2 ? 8 : 4, 64)), c = T(cosine(q, 64)), c2 = T(cosine(2 * q, 64));
    constexpr T t = T(tangent(q, 64)), other_t = T(tangent(8 - q, 64)), other_c = T(cosine(8 - q, 64));
    const turning<C>(&r)[8] = turned[q - 1];
    const auto put = ZELK_EACH(int k, turning<C> value) { y(q + 8 * k, value.c, value.s); };

    const turning<C> e = fused(r[0], left_out, r[4]), f = r[2] + r[6];
    const turning<C> o = fused(r[1], left_out, r[5]).by(t), p = fused(r[7], left_out, r[3]).by(-t);
    const turning<C> b0 = fused(e, c2, f), b2 = fused(e, -c2, f), m0 = o + p, m2 = o - p;
    put(0, fused(b0, c, m0));
    put(4, fused(b0, -c, m0));
    put(2, fused_quarter(b2, c, m2));
    put(6, fused_quarter(b2, -c, m2));

    const turning<C> e2 = fused(r[0], -left_out, r[4]), f2 = r[2] - r[6];
    const turning<C> o2 = fused(r[1], -left_out, r[5]).by(-other_t), p2 = fused(r[7], -left_out, r[3]).by(other_t);
    const turning<C> b1 = fused_quarter(e2, c2, f2), b3 = fused_quarter(e2, -c2, f2), m1 = o2 - p2, m3 = o2 + p2;
    put(1, fused_quarter(b1, other_c, m1));
    put(5, fused_quarter(b1, -other_c, m1));
    put(3, fused(b3, -other_c, m3));
    put(7, fused(b3, other_c, m3));
  };
  outputs(std::integral_constant<int, 1>());
  outputs(std::integral_constant<int, 2>());
  outputs(std::integral_constant<int, 3>());
}

ZELK_BUTTERFLY(16, transform16(x, y))
ZELK_BUTTERFLY(32, transform32<sizeof(constant_of<number_of<X>>) == 8 || dir == kpx_dir::fwd>(x, y))
ZELK_BUTTERFLY(64, transform64(x, y))

// A transform where the order of sums is free: the inverse one has the same network, its outputs in reverse.
template <int radix, kpx_dir dir, class X, class Put> ZELK_INLINE void run_network(const X &x, const Put &put) {
  const auto in_order = ZELK_EACH(int k, auto value) { put(dir == kpx_dir::fwd ? k : (radix - k) % radix, value); };
  butterfly(
      of<radix, kpx_dir::fwd>(), x, ZELK_EACH(int k, auto... value) { put_outputs<radix>(in_order, k, value...); });
}

} // namespace zelk::dft
