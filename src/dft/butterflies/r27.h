// Transforms of 27 points: three by three by three. All twiddles are part of the constants, quotients that scale the
// smaller term of each sum to the larger one.
#pragma once

#include "dft/butterflies/small.h"

namespace zelk::dft {

namespace twentysevenths { // of a turn
// Splits 27 elements into nine `thirds` by their index modulo 9 and joins these into 27 outputs.
// The sums of the thirds go through nine points for the outputs that are multiples of 3. The
// halves and differences are turned by their twiddles, gathered in three groups by index modulo 3,
// and joined for the other outputs in three families: 1, 2 and 4 modulo 9, each with its mirror
// images. Apart from output 0, each call of y brings a cosine part and a sine part for an output k
// and 27 - k. The constants come from c and s, evaluated while compiling.
consteval long double c(int k) { return cosine(k, 27); }
consteval long double s(int k) { return sine(k, 27); }
} // namespace twentysevenths

// `forward` negates some terms: that shows in the signs of zeros only.
template <bool forward, class X, class Y> ZELK_INLINE void transform27(const X &x, const Y &y) {
  using namespace twentysevenths;
  using C = number_of<X>;
  using T = constant_of<C>;
  // Goes with terms that are themselves negated when `forward`. Where both meet, the signs cancel
  // and the value is the same; where only the leading term is negated, the whole sine part changes
  // sign.
  constexpr T flip = forward ? -1 : 1;
  // Cosines from c(7) = -0.058 on are negative. Constants with an odd number of them carry a
  // minus, so every constant is positive and the signs of the terms stand in the code below.
  constexpr T k1 = T(s(9) * s(1) / c(1)), k2 = T(s(1) / (c(1) * s(9))), k3 = T(s(9) * s(2) / c(2)),
              k4 = T(s(2) / (c(2) * s(9))), k5 = T(c(4) / (s(9) * s(4))), k6 = T(c(4) * s(9) / s(4)),
              k7 = T(s(9) * s(3) / c(3)), k8 = T(s(3) / (s(9) * c(3))), k9 = T(-c(8) / (s(9) * s(8))),
              k10 = T(-c(8) * s(9) / s(8)), k11 = T(c(5) / (s(9) * s(5))), k12 = T(c(5) * s(9) / s(5)),
              k13 = T(-s(9) * s(10) / c(10)), k14 = T(-c(10) * s(9) / s(10)), k15 = T(c(6) / (s(9) * s(6))),
              k16 = T(c(6) * s(9) / s(6)), k17 = T(-c(7) / (s(9) * s(7))), k18 = T(-c(7) * s(9) / s(7)),
              k19 = T(-s(9) * s(13) / c(13)), k20 = T(-s(13) / (c(13) * s(9))), k21 = T(-s(9) * s(11) / c(11)),
              k22 = T(-s(11) / (c(11) * s(9))), k23 = T(0.5L), k24 = T(c(6) / (s(9) * s(12))),
              k25 = T(c(6) * s(9) / s(12)), k26 = T(c(6) / (s(3) * s(3))), k27 = T(-c(12) * s(9) / s(6)),
              k28 = T(c(3) * s(9) / s(6)), k29 = T(2 * c(6)), k30 = T(-s(9) * s(6) / c(12)),
              k31 = T(c(3) / (s(9) * s(6))), k32 = T(s(9) / s(6)), k33 = T(2.0L / 3), k34 = T(-c(12)),
              k35 = T(s(9) * s(6)), k36 = T(-c(13) * s(9) / s(8)), k37 = T(-s(9) * s(8) / c(13)),
              k38 = T(-c(13) / (2 * c(2))), k39 = T(s(9) * s(8) / c(2)), k40 = T(s(8) / (2 * s(9) * c(2))),
              k41 = T(-c(2) / c(13)), k42 = T(s(4) / s(7)), k43 = T(c(2) * s(9) / s(8)), k44 = T(c(1) * s(9) / s(7)),
              k45 = T(s(9) * s(7) / (2 * c(1))), k46 = T(s(9) * s(7) / c(1)), k47 = T(s(7) / (2 * s(9) * c(1))),
              k48 = T(c(10) / c(11)), k49 = T(-c(11) * c(4) / (s(9) * s(8))), k50 = T(-s(9) * s(4) / c(11)),
              k51 = T(s(5) / s(8)), k52 = T(2 * c(4) * s(9) * s(2)), k53 = T(-c(11) * s(9) / s(10)),
              k54 = T(s(10) / s(4)), k55 = T(c(4) * s(10) / s(8)), k56 = T(-c(11) * s(9) / s(4)), k57 = T(s(8) / s(7)),
              k58 = T(c(2) / c(1)), k59 = T(-c(13) * c(4) / (s(6) * s(8))), k60 = T(-s(9) * s(12) / c(12)),
              k61 = T(-c(12) * c(6) / (s(2) * s(3))), k62 = T(-c(12) * c(6) / (s(1) * s(5))),
              k63 = T(c(1) * s(1) / (c(3) * s(12))), k64 = T(c(1) * s(9) / s(6)), k65 = T(s(6) / s(7)), k66 = T(c(2)),
              k67 = T(c(1) * c(6) / (c(2) * s(9) * s(12))), k68 = T(2 * c(2) * c(6) / c(1)),
              k69 = T(c(1) * c(6) * s(9) / (c(2) * s(12))), k70 = T(c(11) / c(13)), k71 = T(1 / (2 * c(4))),
              k72 = T(-c(1) * s(9) * s(6) / (c(12) * c(2))), k73 = T(c(13) * c(8) / (s(9) * s(11))), k74 = T(-c(13)),
              k75 = T(s(9) * s(8)), k76 = T(-c(12) * c(2)), k77 = T(-c(12) * c(2) * s(9) / (c(1) * s(6))),
              k78 = T(-c(1) * c(7) / (s(9) * s(13))), k79 = T(s(9) * s(7)), k80 = T(-c(13) * s(9) * s(6)),
              k81 = T(c(1)), k82 = T(-c(4) * s(4) / (c(13) * s(9))), k83 = T(s(8) / s(6)),
              k84 = T(-c(13) * s(9) / s(6)), k85 = T(c(1) * c(3) * s(9) / (c(2) * s(6))),
              k86 = T(c(1) * c(3) / (c(2) * s(9) * s(6))), k87 = T(c(2) * s(9) * s(6)),
              k88 = T(-c(6) * s(4) / (c(13) * s(3))), k89 = T(-c(13) * s(9) * s(3) / (c(2) * c(3))),
              k90 = T(c(1) * c(6) / (s(10) * s(8))), k91 = T(c(12) * c(2) / (c(13) * s(6) * s(6))),
              k92 = T(c(10) * c(8) / (s(1) * s(6))), k93 = T(c(11) * c(8) / (s(10) * s(12))),
              k94 = T(s(9) / (c(2) * s(6))), k95 = T(s(4) * s(6));

  // Read ahead because their order in t0 depends on `forward`. Exchanging them changes nothing but
  // the sign of t0.difference.
  const C x9 = x(9), x18 = x(18);
  const thirds<C> t0(x(0), forward ? x18 : x9, forward ? x9 : x18), t1(x(1), x(10), x(19)), t2(x(2), x(11), x(20));
  // From t5 to t8 the last two elements are exchanged, which negates the difference. So u15 below
  // adds its terms where u14 subtracts them. After these reads no element is needed again, and
  // outputs may be stored over the inputs.
  const thirds<C> t3(x(3), x(12), x(21)), t4(x(4), x(13), x(22)), t5(x(5), x(23), x(14)), t6(x(6), x(24), x(15));
  const thirds<C> t7(x(7), x(25), x(16)), t8(x(8), x(26), x(17));

  // The terms of each third, turned.
  const C u11 = fused(t1.half, -k1, t1.difference), v11 = fused(t1.difference, k2, t1.half),
          u21 = fused(t1.half, k3, t1.difference), v21 = fused(t1.difference, -k4, t1.half),
          u12 = fused(t2.half, -k3, t2.difference), v12 = fused(t2.difference, k4, t2.half),
          u22 = fused(t2.difference, k5, t2.half), v22 = fused(t2.half, -k6, t2.difference);
  // u is the cosine part and v the sine part; the first digit is the output, 1 or 2, the second
  // the element. The larger term leads: at 4/27 of a turn the sine is larger, so u14 starts with
  // the difference, and k5 = 0.597 / (0.866 * 0.802) = 0.86 scales the half.
  const C u13 = fused(t3.half, -k7, t3.difference), v13 = fused(t3.difference, k8, t3.half),
          u14 = fused(t4.difference, -k5, t4.half), v14 = fused(t4.half, k6, t4.difference),
          u24 = fused(t4.difference, -k9, t4.half), v24 = fused(t4.half, k10, t4.difference),
          u15 = fused(t5.difference, k11, t5.half), v15 = fused(t5.half, -k12, t5.difference);
  const C u25 = fused(t5.half, k13, t5.difference), v25 = fused(t5.half, -k14, t5.difference),
          u16 = fused(t6.difference, k15, t6.half), v16 = fused(t6.half, -k16, t6.difference),
          u17 = fused(t7.difference, -k17, t7.half), v17 = fused(t7.half, k18, t7.difference),
          u27 = fused(t7.half, -k19, t7.difference), v27 = fused(t7.difference, k20, t7.half);
  const C u18 = fused(t8.difference, -k9, t8.half), v18 = fused(t8.half, k10, t8.difference),
          u28 = fused(t8.half, -k21, t8.difference), v28 = fused(t8.difference, k22, t8.half);

  // Outputs 0, 3, 6 ...: nine points.
  const C z1 = t8.sum + t5.sum, z2 = t8.sum - t5.sum, z3 = t7.sum + t4.sum, z4 = t4.sum - t7.sum,
          z5 = fused(t2.sum, -k23, z1), z6 = fused(t1.sum, -k23, z3), z7 = fused(z2, -k24, z6),
          z8 = fused(z5, -k25, z4);
  // Twiddles of the nine points are in the constants too, so these are scaled combinations, not
  // plain outputs of three points.
  const C z9 = fused(z2, -k26, z8), z10 = fused(z6, -k27, z9), z11 = fused(z5, -k16, z2), z12 = fused(z6, -k7, z4),
          z13 = fused(z4, k8, z6), z14 = fused(z11, -k28, z13), z15 = fused(z11, k28, z13), z16 = fused(z4, -k29, z7);
  const C z17 = fused(z5, -k30, z16), z18 = fused(z2, k15, z5), z19 = fused(z18, k31, z12), z20 = fused(z18, -k31, z12),
          z21 = t2.sum + z1, z22 = z3 + t1.sum, z23 = t3.sum + t6.sum, z24 = fused(t0.sum, -k23, z23);
  // The elements 0, 3, 6 ... summed, those of the other two groups summed, and everything, which
  // is output 0.
  const C z25 = t0.sum + z23, z26 = z21 + z22, z27 = z25 + z26;
  y(0, z27);
  // z28 is the cosine part of a three-point sum: the first term less half of the other two.
  const C z28 = fused(z25, -k23, z26), z29 = fused(z14, -k23, z19), z30 = forward ? t6.sum - t3.sum : t3.sum - t6.sum,
          z31 = fused(z10, -flip * k32, z30), z32 = fused(z20, k33, z15), z33 = fused(z15, flip * k32, z30),
          z34 = forward ? z21 - z22 : z22 - z21;
  // When `forward`, z34 has the opposite sign. A negated sine part belongs to the mirror image, so
  // the index changes from 9 to 27 - 9 = 18 and each output keeps its value. Index and sign must
  // change together.
  y(forward ? 18 : 9, z28, T(s(9)) * z34);
  const C z35 = fused(z24, -k34, z17);
  // s(6) * k32 = s(9), the factor that z30 still lacked. No index changes here, as flip cancels
  // the sign of z30.
  y(6, z35, T(s(6)) * z31);
  const C z36 = fused(z24, k35, z19);
  y(3, z36, T(s(6)) * z33);
  const C z37 = fused(z24, k35, z29), z38 = fused(z30, -flip * k35, z32);
  // z38 starts with z30 and is negated with it, so 12 becomes 15.
  y(forward ? 15 : 12, z37, T(s(9)) * z38);

  // Elements 1, 4, 7 ...
  const C e1 = fused(v24, -k36, v27), e2 = fused(v24, k36, v27), e3 = fused(u27, -k37, u24), e4 = fused(u21, k38, e3),
          e5 = fused(e4, k39, e2), e6 = fused(e4, -k39, e2), e7 = fused(u27, k37, u24), e8 = fused(v21, k40, e1);
  // u14 lacks the factor -s(9) * s(4) and u17 lacks s(9) * s(7). So e12, with a minus and k42 =
  // s(4) / s(7) = 0.80, is their sum, and e13 their difference.
  const C e9 = fused(e7, k41, e8), e10 = fused(e7, -k41, e8), e11 = fused(e3, -k41, u21), e12 = fused(u17, -k42, u14),
          e13 = fused(u17, k42, u14), e14 = fused(v17, k42, v14), e15 = fused(v17, -k42, v14),
          e16 = fused(e1, -k43, v21);
  // k45 is half of k46: e18 is the first term less half of the other two, while e19 is the sum of
  // all three. Both lack c(1).
  const C e17 = fused(e14, k44, v11), e18 = fused(u11, -k45, e12), e19 = fused(u11, k46, e12),
          e20 = fused(v11, -k47, e14), e21 = fused(e20, -k46, e13), e22 = fused(e20, k46, e13),
          e23 = fused(e18, -k46, e15), e24 = fused(e18, k46, e15);
  // A further turn by 3/27, with s(9) moved between the parts: k7 = s(9) * tangent, k8 = tangent /
  // s(9). Only the outputs 4, 13 and 22 use it.
  const C e25 = fused(e21, k8, e24), e26 = fused(e24, -k7, e21);

  // Elements 2, 5, 8 ...
  const C e27 = fused(u28, k48, u25), e28 = fused(u28, -k48, u25), e29 = fused(u22, k49, e27),
          e30 = fused(e27, -k50, u22), e31 = fused(v18, k51, v15), e32 = fused(v18, -k51, v15),
          e33 = fused(u18, k51, u15), e34 = fused(u18, -k51, u15);
  // k52 is again the half: s(8) = 2 * s(4) * c(4) and s(4) = 2 * s(2) * c(2) make it s(9) * s(8) /
  // (2 * c(2)), or half of k39.
  const C e35 = fused(u12, -k52, e33), e36 = fused(e35, -k39, e32), e37 = fused(e35, k39, e32),
          e38 = fused(v12, -k40, e31), e39 = fused(e38, -k39, e34), e40 = fused(e38, k39, e34),
          e41 = fused(u12, k39, e33), e42 = fused(v25, -k53, v28);
  const C e43 = fused(v25, k53, v28), e44 = fused(e29, -k54, e43), e45 = fused(e29, k54, e43),
          e46 = fused(v22, k54, e42), e47 = fused(v22, -k55, e42), e48 = fused(e31, k43, v12),
          e49 = fused(e47, k56, e28), e50 = fused(e47, -k56, e28);
  // The turn for elements 2, 5, 8 ... is twice as wide, 6/27 or 80 degrees. There the cosine is
  // the small one, so k15 and k16 hold the cotangent, 0.176.
  const C e51 = fused(e37, k16, e39), e52 = fused(e39, -k15, e37);

  // Elements 0, 3, 6 ...
  const C e53 = fused(t6.difference, -k24, t3.half), e54 = fused(t6.half, -k25, t3.difference),
          e55 = fused(t6.difference, -k26, e54), e56 = fused(v16, k28, v13), e57 = fused(v16, -k28, v13),
          e58 = fused(t3.difference, -k29, e53), e59 = fused(u16, -k31, u13), e60 = fused(u16, k31, u13);
  // e65 and e61 serve the outputs 1, 10 and 19; e64 and e66 the outputs 2, 11 and 20. In e61 and
  // e66 flip cancels the sign of t0.difference.
  const C e61 = fused(e56, flip * k32, t0.difference), e62 = fused(t6.half, -k30, e58), e63 = fused(t3.half, -k27, e55),
          e64 = fused(t0.half, -k34, e62), e65 = fused(t0.half, k35, e60), e66 = fused(e63, -flip * k32, t0.difference),
          e67 = fused(e57, -k23, e60), e68 = fused(t0.half, k35, e67);
  // For outputs 4, 13 and 22. e70 begins with t0.difference itself, so its sign depends on
  // `forward`.
  const C e69 = fused(e59, k33, e56), e70 = fused(t0.difference, -flip * k35, e69);

  // All of them.
  const C e71 = fused(e17, -k57, e48), e72 = fused(e17, k57, e48), e73 = fused(e19, k58, e41),
          e74 = fused(e19, -k58, e41), e75 = fused(e45, -k59, e9), e76 = fused(e50, -k60, e75),
          e77 = fused(e50, -k61, e5), e78 = fused(e45, k26, e77);
  const C e79 = fused(e9, -k62, e78), e80 = fused(e5, -k63, e76), e81 = fused(e74, -k47, e72),
          e82 = fused(e61, k64, e81), e83 = fused(e72, k65, e61), e84 = fused(e61, -k66, e80),
          e85 = fused(e40, -k67, e23), e86 = fused(e22, k68, e85);
  const C e87 = fused(e36, k69, e22), e88 = fused(e40, -k26, e87), e89 = fused(e11, k70, e30),
          e90 = fused(e11, -k70, e30), e91 = fused(e16, k71, e46), e92 = fused(e16, -k71, e46),
          e93 = fused(e36, k72, e86), e94 = fused(e92, -k73, e89);
  const C e95 = fused(e64, -k74, e89), e96 = fused(e64, -k75, e94), e97 = fused(e64, -k76, e93),
          e98 = fused(e23, -k77, e88), e99 = fused(e71, k78, e73), e100 = fused(e65, -k79, e99);
  // s(6) * k32 = 0.985 * 0.879 = 0.866 = s(9), which t0.difference lacked until now.
  y(10, e100, T(s(6)) * e82);
  const C e101 = fused(e65, k80, e79);
  y(19, e101, T(s(6)) * e84);
  const C e102 = fused(e65, k81, e73);
  // Here e83 was scaled to s(7), the factor left out of e17, and e61 was brought to it by k65 =
  // s(6) / s(7).
  y(1, e102, T(s(7)) * e83);
  const C e103 = fused(e90, k82, e91), e104 = fused(e66, k83, e91);
  y(2, e95, T(s(6)) * e104);
  const C e105 = fused(e66, -k84, e103);
  y(11, e96, T(s(6)) * e105);
  const C e106 = fused(e66, -k81, e98);
  y(20, e97, T(s(6)) * e106);
  // The groups of elements 1, 4, 7 ... and 2, 5, 8 ... meet, both already turned: e108 and e115 go
  // straight into output 4, and e110 and e119 mix them for the next one.
  const C e107 = fused(e51, -k85, e25), e108 = fused(e52, -k86, e26), e109 = fused(e68, -k87, e108),
          e110 = fused(e107, k23, e108), e111 = fused(e10, -k88, e44), e112 = fused(e6, -k89, e111),
          e113 = fused(e6, k90, e49), e114 = fused(e10, k91, e113);
  const C e115 = fused(e51, k85, e25), e116 = fused(e52, k86, e26), e117 = fused(e49, -k92, e112),
          e118 = fused(e44, k93, e114), e119 = fused(e116, -k33, e115), e120 = fused(e115, flip * k94, e70);
  // c(2) * s(6) * k94 = s(9) again, and flip undoes the sign of e70.
  y(4, e109, T(c(2) * s(6)) * e120);
  const C e121 = fused(e68, k87, e110), e122 = fused(e70, flip * k87, e119);
  // e122 and e124 lead with e70 and are negated with it, so here 13 becomes 14, and below 22
  // becomes 5.
  y(forward ? 14 : 13, e121, T(s(9)) * e122);
  const C e123 = fused(e68, -k95, e117), e124 = fused(e70, -flip * k95, e118);
  y(forward ? 5 : 22, e123, T(s(9)) * e124);
}

// True for the forward transform in single precision alone. Double precision takes the other order
// of terms in both directions.
ZELK_BUTTERFLY(27, transform27<sizeof(constant_of<number_of<X>>) == 4 && dir == kpx_dir::fwd>(x, y))

} // namespace zelk::dft
