// Transforms of 13 points: a network over the cosets of the cube roots of one modulo 13, after Rader.
#pragma once

#include "dft/butterflies/small.h"

namespace zelk::dft {

namespace thirteen {
// Computes 13 points by splitting the twelve nonzero indices into the cosets of {1, 3, 9} modulo
// 13. The constants are worked out in long double at compile time from cosines and sines of
// thirteenths of a turn, and rounded to the element type last. transform13 reads all inputs into
// sums and differences over the cosets, then runs two independent chains of fused steps: cosines
// give the first part of each output pair, sines the second. Six calls of y join them.
constexpr long double c(int k) { return cosine(k, 13); }
constexpr long double s(int k) { return sine(k, 13); }
constexpr long double root3 = 2 * sine_third, root13 = 3.605551275463989293119221267470495946L;
// Sums and differences of cosines over the cosets, and what the sines leave beside their means.
constexpr long double t1 = c(3) + c(2), t2 = c(9) + c(6), t0 = c(1) + c(5);
constexpr long double g0 = c(1) - c(5), g1 = c(3) - c(2), g2 = c(9) - c(6);
constexpr long double mean1 = (s(1) + s(3) + s(9)) / 3, mean2 = (s(5) + s(2) + s(6)) / 3;
constexpr long double alpha1 = s(5) - mean2, beta1 = (s(3) - s(9)) / root3;
constexpr long double alpha2 = s(1) - mean1, beta2 = (s(2) - s(6)) / root3;
constexpr long double factor1 = (alpha1 + beta1) / 2, factor2 = mean2, quotient = factor2 / factor1;
// Divided by quotient because outputs 2, 6, 10 and 4 are scaled by factor2, which is quotient *
// factor1. The division cancels there, so these weights end up relative to factor1 like those of
// outputs 12 and 5.
constexpr long double gamma1 = (s(2) - mean2) / quotient, gamma2 = (s(5) - s(6)) / (root3 * quotient);
constexpr long double norm = alpha1 * alpha1 + beta2 * beta2;
} // namespace thirteen

template <class X, class Y> ZELK_INLINE void transform13(const X &x, const Y &y) {
  using namespace thirteen;
  using C = number_of<X>;
  using T = constant_of<C>;
  constexpr T half = T(0.5), h = T(sine_third);
  // sa takes inputs 1, 3, 9 and sb their negatives 12, 10, 4; r and b take the other six. So even
  // sums the squares modulo 13 and odd the non-squares.
  const C x0 = x(0), x3 = x(3), x9 = x(9), a1 = x3 + x9, e2 = x9 - x3, x10 = x(10), x4 = x(4), a2 = x10 + x4;
  const C e1 = x10 - x4, x1 = x(1), x12 = x(12), sa = x1 + a1, sb = a2 + x12;
  const C l1 = fused(x1, -half, a1), l2 = fused(C{-x12.v}, half, a2);
  const C x11 = x(11), x6 = x(6), b1 = x11 + x6, f1 = x11 - x6, x2 = x(2), x7 = x(7), b2 = x2 + x7, f2 = x7 - x2;
  const C x8 = x(8), x5 = x(5), r = x8 + x5, h8 = x8 - x5, b = b1 + b2;
  const C even = sa + sb, odd = r + b, total = even + odd;
  y(0, total + x0);

  // cosines
  const C u = even - odd, l = l1 - l2, g = fused(r, -half, b), gp = l + g, gm = l - g;
  const C a = e1 - e2, f = f1 - f2, w = a + f, v = a - f;
  constexpr long double k3 = 2 * (g2 - g1) / (2 * g0 - g1 - g2), k1 = (2 * t0 + 1 / 3.0L) / (t1 - t2);
  constexpr T k5 = T((2 * g0 - g1 - g2) / (2 * (t1 - t2))), k8 = T((t1 - t2) / 4), k11 = T(root13 / 12);
  // Paired with the factor of u in q2: k10 * root13 / (6 * g0 - root13) = root13 / 12, the same
  // weight that k11 gives u in q12 and q13.
  constexpr T k10 = T(g0 / 2 - root13 / 12);
  const C q1 = fused(gm, -T(0.75L * k3), v), q2 = fused(q1, T(root13 / (6 * g0 - root13)), u);
  // The twelve cosines sum to -1, so their mean is -1/12: q4 is x0 plus that mean share of all
  // other inputs, and the later steps add the deviations from it.
  const C q3 = fused(w, T(k1), gp), q4 = fused(x0, -T(1 / 12.0L), total), q5 = fused(q4, k8, q3);
  const C q6 = fused(v, T(k3), gm), q7 = fused(gp, -T(0.75L * k1), w);
  const C q8 = fused(q7, k5, q6), q9 = fused(q7, -k5, q6);
  const C q10 = fused(u, T(0.5L - 3 * g0 / root13), q1), q11 = fused(q4, -T((t1 - t2) / 8), q3);
  const C q12 = fused(q11, -k11, q10), q13 = fused(q11, k11, q10);

  // sines
  const C ed = sa - sb, od = (f1 + f2) + h8, hl = l1 + l2, z = b1 - b2, e = e1 + e2, m = fused(h8, -half, f1 + f2);
  constexpr T m1 = T(mean1 / mean2), m2 = T((beta2 - alpha2) / (alpha1 + beta1));
  constexpr T m3 = T((beta2 + alpha2) / (beta1 - alpha1)), m4 = T((beta1 - alpha1) / (beta1 + alpha1));
  constexpr T m5 = T(quotient), m6 = T((gamma2 * beta2 - gamma1 * alpha1) / norm);
  constexpr T m7 = T((gamma1 * beta2 + gamma2 * alpha1) / norm);
  const C z1 = fused(od, -m1, ed), z2 = fused(ed, m1, od);
  const C z3 = fused(hl, -h, z), z4 = fused(hl, h, z), z5 = fused(m, -h, e), z6 = fused(m, h, e);
  const C z7 = fused(z5, m3, z3), z8 = fused(z3, -m3, z5), z9 = fused(z6, m2, z4), z10 = fused(z4, -m2, z6);
  const C z11 = fused(z9, -m4, z7), z12 = fused(z9, m4, z7), z13 = fused(z10, -m4, z8), z14 = fused(z10, m4, z8);
  const C z15 = fused(z2, -m6, z13), z16 = fused(z1, -m6, z11);

  constexpr T first = T(factor1), second = T(factor2);
  y(12, fused(q5, k10, q2), first * fused(z11, m5, z1));
  // With their negatives, the pairs 12, 5, 2, 6, 10 and 4 cover outputs 1 to 12 once each.
  y(5, fused(q5, -k10, q2), first * fused(z13, m5, z2));
  y(2, fused(q12, k8, q8), second * fused(z15, m7, z12));
  y(6, fused(q12, -k8, q8), second * fused(z15, -m7, z12));
  y(10, fused(q13, k8, q9), second * fused(z16, -m7, z14));
  y(4, fused(q13, -k8, q9), second * fused(z16, m7, z14));
}

ZELK_BUTTERFLY(13, transform13(x, y))

} // namespace zelk::dft
