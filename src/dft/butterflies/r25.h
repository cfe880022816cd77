// Transforms of 25 points: five by five. The twiddles between the steps are turns of real and imaginary parts by
// tangents; the cosines left out go into the constants behind them.
#pragma once

#include "dft/butterflies/small.h"

namespace zelk::dft {

namespace fiftieths { // of a turn
// Splits 25 elements into five `fifths` by their index modulo 5 and joins these into 25 outputs.
// transform25 takes elements from x and hands results to y. The sums of the fifths make the
// outputs that are multiples of 5, c1 and s1 those one away from a multiple, c2 and s2 those two
// away. Outside the multiples of 5, each call of y brings a cosine part and a sine part, which
// serve an output k and its mirror image 25 - k. The constants come from c, s and t, evaluated
// while compiling.
consteval long double c(int k) { return cosine(k, 50); }
consteval long double s(int k) { return sine(k, 50); }
consteval long double t(int k) { return s(k) / c(k); }
// About 0.951, 0.559 and 0.618. The cosines of a five-point sum are -1/4 + root5 = 0.309 and -1/4
// - root5 = -0.809, so outputs can share the quarter. Also s5 * s5 * ratio = root5, which lets
// some chains below do without root5.
constexpr long double s5 = sine(1, 5), root5 = (cosine(1, 5) - cosine(2, 5)) / 2, ratio = sine(2, 5) / s5;
} // namespace fiftieths

// Names beginning with p and e are cosine parts, those with q and g sine parts, most of them short
// of a factor that a later constant restores. The s1 and s2 of the fifths lack s5.
template <class X, class Y> ZELK_INLINE void transform25(const X &x, const Y &y) {
  using namespace fiftieths;
  using C = number_of<X>;
  using T = constant_of<C>;
  // Worked out in long double and rounded once to T. Beyond an eighth of a turn the tangent
  // exceeds 1, so its reciprocal is used and the other term leads: t(8) = 1.576 gives k4 = 1 /
  // (1.576 * 0.951) = 0.667.
  constexpr T k1 = T(s5 * t(6)), k2 = T(s5 * t(4)), k3 = T(c(6) / c(4)), k4 = T(1 / (t(8) * s5)), k5 = T(s5 * t(2)),
              k6 = T(s5 * s(8) / c(2)), k7 = T(c(4) / c(2)), k8 = T(c(2)), k9 = T(t(6) / s5), k10 = T(t(4) / s5),
              k11 = T(s5 / t(8)), k12 = T(t(2) / s5), k13 = T(s(8) / (s5 * c(2))), k14 = T(ratio), k15 = T(c(2) / 4),
              k16 = T(s5 * s5 * c(2)), k17 = T(ratio * c(4) / c(2)), k18 = T(root5), k19 = T(ratio * c(2) / c(4)),
              k20 = T(s5 * s5 * c(4)), k21 = T(root5 * c(2) / c(4)), k22 = T(c(4)), k23 = T(1 / (t(7) * s5)),
              k24 = T(s(7) / s(8)), k25 = T(1 / (t(9) * s5)), k26 = T(s5 * t(1)), k27 = T(s5 * s(9) / c(1)),
              k28 = T(s5 * s(8) / c(1)), k29 = T(c(1)), k30 = T(s5 / t(7)), k31 = T(s5 / t(9)), k32 = T(t(1) / s5),
              k33 = T(s(9) / (s5 * c(1))), k34 = T(s(8) / (s5 * c(1))), k35 = T(s(8) / (2 * s5 * c(1))),
              k36 = T(2 * root5 * ratio), k37 = T(c(1) * c(5) / (s5 * s(8))), k38 = T(s5 * s(8)),
              k39 = T(2 * ratio * ratio), k40 = T(s5 * s(9) / c(4)), k41 = T(1 / (t(12) * s5)), k42 = T(s(8) / s(12)),
              k43 = T(c(4) / (s5 * s(12))), k44 = T(s5 * s(12)), k45 = T(s5 * c(4) / s(9)), k46 = T(s5 / t(12)),
              k47 = T(s(9) / s(12)), k48 = T(s5 / s(12)), k49 = T(s5 * s5), k50 = T(ratio * s(12) / s(9)),
              k51 = T(s5 * s(12) / 4), k52 = T(s5 * s(9)), k53 = T(s5 * ratio * s(12) / c(4)),
              k54 = T(s(12) / (4 * s5)), k55 = T(s5 * s5 * s(12) / s(9)), k56 = T(ratio * s(9) / s(12)),
              k57 = T(ratio * c(4) / (s5 * s(12))), k58 = T(s(7) / s(12)), k59 = T(c(6) / c(1)),
              k60 = T(s5 * s(12) / c(1)), k61 = T(s5 * c(1) / s(12)), k62 = T(c(1) / (2 * s5 * s(12))),
              k63 = T(c(5) * s(12) / (s5 * c(1))), k64 = T(s5 * s5 * c(1));

  // All elements are read here, before y is first called, so outputs may be stored over the
  // inputs.
  const fifths<C> f0(x(0), x(5), x(10), x(15), x(20)), f1(x(1), x(6), x(11), x(16), x(21));
  const fifths<C> f2(x(2), x(7), x(12), x(17), x(22)), f3(x(3), x(8), x(13), x(18), x(23));
  const fifths<C> f4(x(4), x(9), x(14), x(19), x(24));
  const C sums[] = {f0.sum, f1.sum, f2.sum, f3.sum, f4.sum};
  transform5(
      ZELK_EACH(int k) { return sums[k]; }, ZELK_EACH(int k, auto... value) { y(5 * k, value...); });

  // Outputs 1, 6, 11 and their mirror images.
  const C p13 = fused(f3.c1, -k1, f3.s1), p12 = fused(f2.c1, -k2, f2.s1), t8 = fused(p12, k3, p13),
          p14 = fused(f4.s1, -k4, f4.c1);
  // p11 lacks the factor c(2) and p14 lacks -s5 * s(8), so subtracting k6 = s5 * s(8) / c(2) times
  // p14 adds the two. k7 brings t8 from c(4) to c(2) likewise, and k8 pays c(2) back for all four
  // terms at once.
  const C p11 = fused(f1.c1, -k5, f1.s1), t9 = fused(p11, -k6, p14), t10 = fused(t9, k7, t8),
          e1 = fused(f0.c1, k8, t10);
  const C q13 = fused(f3.s1, k9, f3.c1), q12 = fused(f2.s1, k10, f2.c1), t11 = fused(q12, k3, q13),
          q14 = fused(f4.c1, k11, f4.s1);
  const C q11 = fused(f1.s1, k12, f1.c1), t12 = fused(q11, k13, q14), t13 = fused(t12, k7, t11),
          g1 = fused(f0.s1, k8, t13);
  // The q terms were divided by s5, so that f0.s1 could join without a factor. It is restored here
  // once.
  y(1, e1, T(s5) * g1);
  const C t14 = fused(q12, -k3, q13), t15 = fused(t9, -k7, t8), t16 = fused(t15, -k7, t14), t17 = fused(q11, -k13, q14);
  // t19 is f0.c1 less a quarter of the other four terms, shared with e11. In e6, k16 * k14 = s5 *
  // s5 * ratio * c(2) = root5 * c(2), the weight of the difference t15.
  const C t18 = fused(t17, -k14, t16), t19 = fused(f0.c1, -k15, t10), e6 = fused(t19, -k16, t18),
          t20 = fused(t12, -k7, t11);
  const C t21 = fused(p12, -k3, p13), t22 = fused(p11, k6, p14), t23 = fused(t22, k17, t21), t24 = fused(t23, k18, t20);
  // The quarter again, for the sine parts: t25 serves g6 and g11.
  const C t25 = fused(f0.s1, -k15, t13), g6 = fused(t25, k8, t24);
  y(6, e6, T(s5) * g6);
  const C t26 = t15 + t17, t27 = fused(t14, -k19, t26), e11 = fused(t19, k20, t27), t28 = fused(t21, -k19, t22);
  const C t29 = fused(t28, k21, t20), g11 = fused(t25, -k22, t29);
  y(11, e11, T(s5) * g11);
  // Outputs 4, 9 and their mirror images.
  const C p44 = fused(f4.s1, k23, f4.c1), p41 = fused(f1.s1, k4, f1.c1), t30 = fused(p41, -k24, p44),
          p42 = fused(f2.s1, -k25, f2.c1);
  // f3 leads, as its twiddle in output 21 is 3 * 21 = 63, or 13 of 25: the cosine is -c(1), the
  // largest here. Hence the minus before k29.
  const C p43 = fused(f3.c1, -k26, f3.s1), t31 = fused(p43, -k27, p42), t32 = fused(t31, -k28, t30),
          e4 = fused(f0.c1, -k29, t32);
  const C q44 = fused(f4.c1, -k30, f4.s1), q41 = fused(f1.c1, -k11, f1.s1), t33 = fused(q41, -k24, q44),
          q42 = fused(f2.c1, k31, f2.s1);
  const C q43 = fused(f3.s1, k32, f3.c1), t34 = fused(q43, k33, q42), t35 = fused(t34, k34, t33),
          g4 = fused(f0.s1, -k29, t35);
  // 21 is the mirror image of 4. It is one more than a multiple of 5, so f0.s1 enters with a plus,
  // as in output 1.
  y(21, e4, T(s5) * g4);
  const C t36 = fused(q43, -k33, q42), t37 = fused(t36, k35, t30), t38 = fused(t31, k36, t37),
          t39 = fused(q41, k24, q44);
  // No quarter is split off here: k37 * k38 = c(1) * c(5), where c(5) = 0.809 is the five-point
  // cosine without its sign.
  const C t40 = fused(t39, -k37, t38), e9 = fused(f0.c1, -k38, t40), t41 = fused(p43, k27, p42),
          t42 = fused(t41, k35, t33);
  const C t43 = fused(t34, -k39, t42), t44 = fused(p41, k24, p44), t45 = fused(t44, -k37, t43),
          g9 = fused(f0.s1, -k38, t45);
  y(16, e9, T(s5) * g9);
  // Outputs 2, 7, 12 and their mirror images.
  const C p24 = fused(f4.s2, k25, f4.c2), p21 = fused(f1.c2, -k2, f1.s2), t46 = fused(p21, -k40, p24),
          p22 = fused(f2.s2, -k4, f2.c2);
  const C p23 = fused(f3.s2, -k41, f3.c2), t47 = fused(p23, k42, p22), t48 = fused(t47, -k43, t46),
          e2 = fused(f0.c2, -k44, t48);
  const C q21 = fused(f1.s2, k10, f1.c2), q24 = fused(f4.c2, -k31, f4.s2), t49 = fused(q24, k45, q21),
          q22 = fused(f2.c2, k11, f2.s2);
  const C q23 = fused(f3.c2, k46, f3.s2), t50 = fused(q23, k42, q22), t51 = fused(t50, k47, t49),
          g2 = fused(t51, k48, f0.s2);
  // The factor left out is s(12) this time, from the f3 term. k48 = s5 / s(12) gives f0.s2 its own
  // s5.
  y(2, e2, T(s(12)) * g2);
  const C t52 = fused(t47, k43, t46), t53 = fused(q23, -k42, q22), t54 = fused(t53, k49, t52),
          t55 = fused(q24, -k45, q21);
  // k51 is added, though a quarter is to be taken away, because t48 stands for the sum of the four
  // terms with its sign reversed.
  const C t56 = fused(t55, k50, t54), t57 = fused(f0.c2, k51, t48), e7 = fused(t57, k52, t56),
          t58 = fused(t50, -k47, t49);
  const C t59 = fused(p23, -k42, p22), t60 = fused(p21, k40, p24), t61 = fused(t60, k53, t59),
          t62 = fused(t61, -k53, t58);
  const C t63 = fused(f0.s2, -k54, t51), g7 = fused(t63, k22, t62);
  y(7, e7, T(s5) * g7);
  const C t64 = fused(t55, -k55, t52), t65 = fused(t53, -k56, t64), e12 = fused(t57, -k44, t65),
          t66 = fused(t59, -k57, t60);
  const C t67 = fused(t66, -k14, t58), g12 = fused(t63, -k44, t67);
  y(12, e12, T(s5) * g12);
  // Outputs 3, 8 and their mirror images.
  const C p33 = fused(f3.s2, -k23, f3.c2), p32 = fused(f2.s2, k41, f2.c2), t68 = fused(p32, k58, p33),
          p31 = fused(f1.c2, k1, f1.s2);
  const C p34 = fused(f4.c2, -k26, f4.s2), t69 = fused(p34, -k59, p31), t70 = fused(t69, -k60, t68),
          e3 = fused(f0.c2, -k29, t70);
  const C q31 = fused(f1.s2, -k9, f1.c2), q34 = fused(f4.s2, k32, f4.c2), t71 = fused(q34, -k59, q31),
          q33 = fused(f3.c2, k30, f3.s2);
  const C q32 = fused(f2.c2, -k46, f2.s2), t72 = fused(q32, k58, q33), t73 = fused(t72, k61, t71),
          g3 = fused(t73, -k48, f0.s2);
  // 3 is two less than a multiple of 5, so f0.s2 was subtracted in g3. Naming the output 22
  // instead would need the sine part negated.
  y(3, e3, T(s(12)) * g3);
  const C t74 = fused(q32, -k58, q33), t75 = fused(t74, k62, t69), t76 = fused(t68, k39, t75),
          t77 = fused(q34, k59, q31);
  const C t78 = fused(t77, -k63, t76), e8 = fused(f0.c2, k64, t78), t79 = fused(p32, -k58, p33),
          t80 = fused(t79, k62, t71);
  const C t81 = fused(t72, -k36, t80), t82 = fused(p34, k59, p31), t83 = fused(t82, -k63, t81),
          g8 = fused(f0.s2, -k29, t83);
  // 17, the mirror image of 8, is two more than a multiple of 5: f0.s2 has a plus again.
  y(17, e8, T(s5) * g8);
}

// The network takes no direction. For the inverse, dft_butterflies has the pass store the outputs
// mirrored.
ZELK_BUTTERFLY(25, transform25(x, y))

} // namespace zelk::dft
