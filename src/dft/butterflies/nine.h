// Transforms of 9 and 18 points: three by three, with the twiddles between the steps in the constants.
#pragma once

#include "dft/butterflies/small.h"

namespace zelk::dft {

// The chains compute the same with other groupings: of nine points alone, and of the sums and the differences in 18.
enum class nine_chain { alone, sums, differences };

// Three transforms of 3 points come first; their sums give outputs 0, 3 and 6. The other six come
// in pairs k and 9 - k, which share a cosine part and a sine part, so one call of y with two
// values serves both.
template <nine_chain chain, class X, class Y> ZELK_INLINE void transform9(const X &x, const Y &y) {
  using C = number_of<X>;
  using T = constant_of<C>;
  // Constants are derived in long double and rounded to T once, at the end.
  constexpr long double s3 = sine_third, s9 = sine(2, 9), c18 = cosine(1, 18), c9 = cosine(2, 9);
  constexpr T product = T(s3 * s9), two_thirds = T(2.0L / 3);

  // All nine inputs are read here, before y is first called, which lets the transform work in
  // place.
  const thirds<C> t0(x(0), x(3), x(6)), t1(x(1), x(4), x(7)), t2(x(2), x(5), x(8));
  const C a0 = t0.half, a1 = t1.half, a2 = t2.half, q1 = t1.difference;
  // Two differences are negated and q1 is not; the signs of the constants below rely on this.
  const C q0{-t0.difference.v}, q2{-t2.difference.v};
  transform3(
      ZELK_EACH(int k) { return k == 0   ? t0.sum
                                : k == 1 ? t1.sum
                                         : t2.sum; },
      ZELK_EACH(int k, auto... value) { y(3 * k, value...); });

  // Twiddles are split into ratios so that each product merges into a fused addition. For a2 in
  // output 1, product * tan(10°) / s3 = 0.9848 * 0.1763 = 0.1736, which is cos(80°), its twiddle.
  const C e3 = fused(q2, T(tangent(1, 36) / s3), a2), e4 = fused(a2, -T(0.5L - 2 * c9), q2);
  const C e5 = fused(q1, T(tangent(1, 9) / s3), a1), e6 = fused(a1, -T(s3 * tangent(1, 9)), q1);
  constexpr T r8 = T(0.5L / (s3 * sine(1, 9))), r10 = T(0.5L + c9);
  const C e8 = fused(e3, -r8, e6), e9 = fused(e3, r8, e6), e11 = fused(e4, r10, e5);
  const C c1 = fused(a0, product, e9);
  constexpr T r15 = T(s3 * s9 / c18), r2 = T(tangent(1, 18) / s3), r7 = T(1 - c9), ratio = T(s3 / s9);

  if constexpr (chain == nine_chain::differences) {
    const C e10 = fused(e4, -r10, e5);
    y(1, c1, T(s9) * fused(e11, -ratio, q0));
    // The cosine parts of outputs 1, 2 and 5 add up to 3 * a0, so e9, already used for output 1,
    // returns here by half.
    y(2, fused(a0, -product, fused(e10, T(0.5), e9)), T(s3) * fused(q0, -product, fused(e8, -two_thirds, e11)));
    const C e17 = fused(a2, T(s3 * tangent(1, 18)), q2), e18 = fused(q1, T(tangent(1, 36) / s3), a1);
    const C e24 = fused(a1, -T(0.5L - 2 * c9), q1), e25 = fused(q2, -r2, a2), e19 = fused(e17, -r15, e18);
    const C e27 = fused(e24, r7, fused(e25, -two_thirds, e19)), e28 = fused(e24, -r7, e25);
    const C e30 = fused(e17, -r15, fused(C{-e18.v}, two_thirds, e28));
    y(5, fused(a0, -product, e27), T(s3) * fused(q0, T(c18), e30));
  } else {
    const C e1 = fused(a2, -T(c18 - 0.5L), q1), e7 = fused(a1, -r7, fused(q2, -r2, e1));
    const C f2 = fused(e7, ratio, q0), f4 = fused(q0, product, fused(e8, two_thirds, e11));
    if constexpr (chain == nine_chain::alone) {
      const C e10 = fused(e4, -r10, e5);
      y(1, c1, T(s9) * fused(e11, -ratio, q0));
      y(5, fused(a0, product, fused(e10, T(-0.5), e9)), T(s3) * f4);
      const C e14 = fused(q1, -T(2 * c9), fused(q2, -T(0.5L / (s3 * s9)), a1));
      y(2, fused(a0, -T(c18), fused(a2, -r15, e14)), T(s9) * f2);
    } else {
      // Folds the half of e9 into e5: r10 * sin(40°) / s3 = 0.6736 * 0.7422 = 0.5.
      const C e20 = fused(e5, T(sine(1, 9) / s3), e9);
      y(5, fused(a0, product, fused(e4, -r10, e20)), T(s3) * f4);
      const C e17 = fused(a2, T(s3 * tangent(1, 18)), q2), e18 = fused(q1, T(tangent(1, 36) / s3), a1);
      y(2, fused(a0, -T(c18), fused(e17, -r15, e18)), T(s9) * f2);
      const C e23 = fused(fused(e17, r15, e18), T(0.5L / (1 - c9)), e7);
      // The same pair as y(1, ...) in the other chains, named from its other end, so the sine part
      // has the opposite sign.
      y(8, c1, T(s3) * fused(q0, -T(c18), e23));
    }
  }
}

ZELK_BUTTERFLY(9, transform9<nine_chain::alone>(x, y))
ZELK_DOUBLED(18, transform9<which ? nine_chain::differences : nine_chain::sums>(x, y))

} // namespace zelk::dft
