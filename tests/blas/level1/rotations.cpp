// Plane rotations, modified rotations and their generators.
#include <limits>

#include "simd/reg.h"
#include "tests/blas/level1/vectors.h"

namespace zelk::test {

// The model computes x' = c x + s y and y' = c y - s x. Results are compared bit for bit, so which
// product is rounded before the fused step is part of the expectation, not just the formula.
template <class R, class T> void check_real_rotation(void(*rot) ZELK_ROT_ARGS(R, R, T)) {
  const R c = R(0.6), s = R(-0.8);
  // Both new values need the old x, so it is saved before x is overwritten. The pair (1, 2) goes
  // to 0.6 - 1.6 = -1 and 1.2 + 0.8 = 2.
  auto rotate = [=](R &x, R &y) {
    const R old = x;
    x = std::fma(s, y, c * old);
    y = std::fma(c, y, -s * old);
  };
  expect_elementwise<T>(
      "rot", [&](auto n, auto x, auto incx, auto y, auto incy) { rot(n, x, incx, y, incy, &c, &s); },
      [&](T &x, T &y) {
        // Real c and s don't mix the parts of a complex element, so its real and imaginary parts
        // turn as two separate real pairs.
        if constexpr (is_complex<T>) {
          rotate(x.re, y.re);
          rotate(x.im, y.im);
        } else {
          rotate(x, y);
        }
      });
}

template <class T, class R = real_of<T>> void check_complex_sine(void(*rot) ZELK_ROT_ARGS(R, T, T)) {
  const R c = R(0.6);
  // 0.36 + 0.2304 + 0.4096 = 1, so c and s still make a proper rotation.
  const T s = {R(0.48), R(-0.64)};
  expect_elementwise<T>(
      "rot", [&](auto n, auto x, auto incx, auto y, auto incy) { rot(n, x, incx, y, incy, &c, &s); },
      [&](T &x, T &y) {
        const T a = x, b = y;
        x.re = std::fma(-s.im, b.im, std::fma(s.re, b.re, c * a.re));
        x.im = std::fma(s.re, b.im, std::fma(s.im, b.re, c * a.im));
        // y' = c y - conj(s) x. The product with conj(s) is finished first, with its s.re term
        // rounded and its s.im term fused on; c b is fused on last. Another order can change the
        // last bit.
        y.re = std::fma(c, b.re, -zelk::fma(s.im, a.im, s.re * a.re));
        y.im = std::fma(c, b.im, -zelk::fma(-s.im, a.re, s.re * a.im));
      });
}

// param holds a flag, then h11, h21, h12 and h22, column by column. The flag decides which entries
// count. Those that don't are NaN here, so a kernel that used one would spoil its results.
template <class T> void check_modified(void(*rotm) ZELK_ROTM_ARGS(T)) {
  const T nan = std::numeric_limits<T>::quiet_NaN();
  const T h11 = T(0.7), h21 = T(-1.1), h12 = T(0.3), h22 = T(1.9);
  struct {
    const char *name;
    T param[5];
    // A plain function pointer takes only lambdas without captures, so the formulas repeat the
    // factors as literals. Change them together with h11 to h22.
    void (*formula)(T &x, T &y);
  } static const cases[] = {
      {"identity", {-2, nan, nan, nan, nan}, [](T &, T &) {}},
      {"full",
       {-1, h11, h21, h12, h22},
       [](T &x, T &y) {
         const T old = x;
         x = std::fma(T(0.3), y, T(0.7) * old);
         y = std::fma(T(1.9), y, T(-1.1) * old);
       }},
      {"off the diagonal",
       {T(-0.0), nan, h21, h12, nan},
       [](T &x, T &y) {
         // Flag 0 implies h11 = h22 = 1. It is given as -0, so it has to be recognised by value
         // and not by its bits.
         const T old = x;
         x = std::fma(T(0.3), y, old);
         y = std::fma(T(-1.1), old, y);
       }},
      {"diagonal",
       {nan, h11, nan, nan, h22},
       [](T &x, T &y) {
         // Here h12 = 1 and h21 = -1 are implied. The flag is NaN, so a flag that equals none of
         // the known values must lead to this form too.
         const T old = x;
         x = std::fma(T(0.7), old, y);
         y = std::fma(T(1.9), y, -old);
       }},
  };
  for (const auto &c : cases) {
    expect_elementwise<T>(
        c.name, [&](auto n, auto x, auto incx, auto y, auto incy) { rotm(n, x, incx, y, incy, c.param); }, c.formula);
  }
}

TEST(rotations, of_vectors) {
  check_real_rotation<float, float>(zelk_blas_avx2_xsrot);
  check_real_rotation<double, double>(zelk_blas_avx2_xdrot);
  check_real_rotation<float, zelk_complex_float>(zelk_blas_avx2_xcsrot);
  check_real_rotation<double, zelk_complex_double>(zelk_blas_avx2_xzdrot);
  check_complex_sine<zelk_complex_float>(zelk_blas_avx2_xcrot);
  check_complex_sine<zelk_complex_double>(zelk_blas_avx2_xzrot);
  check_modified<float>(zelk_blas_avx2_xsrotm);
  check_modified<double>(zelk_blas_avx2_xdrotm);
}

template <class T> void check_generator(void (*rotg)(T *, T *, T *, T *)) {
  // a, b, then the signs of r, c and s, and what b becomes.
  struct {
    // z is s when |a| > |b|, otherwise 1 / c, or 1 when c is 0: (-4, 3) gives -0.6, (3, 4) gives 1
    // / 0.6 and (0, 2) gives 1. r takes the sign of the larger input, hence -5 for (-4, 3).
    double a, b, r, c, s, z;
  } const cases[] = {
      {0, 0, 0, 1, 0, 0}, {3, 4, 5, 0.6, 0.8, 1 / 0.6}, {-4, 3, -5, 0.8, -0.6, -0.6}, {0, 2, 2, 0, 1, 1}};
  for (const auto &k : cases) {
    T a = T(k.a), b = T(k.b), c, s;
    rotg(&a, &b, &c, &s);
    const T near = 4 * std::numeric_limits<T>::epsilon();
    // The bounds are absolute, so they grow with the value: r reaches 5 and z, in b, about 1.67.
    EXPECT_NEAR(a, k.r, 5 * near);
    EXPECT_NEAR(c, k.c, near);
    EXPECT_NEAR(s, k.s, near);
    EXPECT_NEAR(b, k.z, 2 * near);
  }
}

template <class T, class R = real_of<T>> void check_complex_generator(void (*rotg)(T *, const T *, R *, T *)) {
  T a = {1, 2}, s;
  const T b = {-3, 1};
  R c;
  rotg(&a, &b, &c, &s);
  // (c, s; -conj(s), c) takes (1 + 2i, b) to (a, 0).
  const R near = 16 * std::numeric_limits<R>::epsilon();
  // rotg has replaced a with the result, so the old a is written out as 1 and 2.
  EXPECT_NEAR(c * 1 + s.re * b.re - s.im * b.im, a.re, near);
  EXPECT_NEAR(c * 2 + s.re * b.im + s.im * b.re, a.im, near);
  EXPECT_NEAR(-(s.re * 1 + s.im * 2) + c * b.re, 0, near);
  EXPECT_NEAR(-(s.re * 2 - s.im * 1) + c * b.im, 0, near);
  // With a = 0, b moves over unchanged to the bit, with c = 0 and s = 1.
  T zero = {0, 0};
  rotg(&zero, &b, &c, &s);
  EXPECT_TRUE(same_bits(zero, b));
  EXPECT_EQ(c, 0);
  EXPECT_EQ(s.re, 1);
}

// H and the new scale factors must keep the weighted length and clear the second component.
template <class T> void check_modified_generator(void(*rotmg) ZELK_ROTMG_ARGS(T), T scaled_down) {
  struct {
    double d1, d2, x1, y1;
    int flag;
  } const cases[] = {{1, 2, 3, 1, 0},         {1, 2, 1, 3, 1},
                     {0x1p40, 1, 1, 0.5, -1}, {0x1p-40, 0x1p-41, 1, 0.5, -1},
                     {1, 0x1p-30, 2, 1, -1},  {2, 0x1p30, 1, 1, -1}};
  for (const auto &k : cases) {
    T d1 = T(k.d1), d2 = T(k.d2), x1 = T(k.x1), p[5] = {};
    const T y1 = T(k.y1);
    // d1, d2 and x1 are updated in place; k keeps the old values for the checks below.
    rotmg(&d1, &d2, &x1, &y1, p);
    EXPECT_EQ(p[0], k.flag);
    // Fill in what the flag leaves implied: a diagonal of ones for 0, h12 = 1 and h21 = -1 for 1.
    // With -1 all four come from p.
    const double h11 = p[0] == 0 ? 1 : p[1], h21 = p[0] == 1 ? -1 : p[2], h12 = p[0] == 1 ? 1 : p[3],
                 h22 = p[0] == 0 ? 1 : p[4];
    const double near = 128 * std::numeric_limits<T>::epsilon(); // the factor down is not quite a power of 2
    // For 1, 2, 3, 1 this is 9 + 2 = 11, and the larger first term goes with flag 0. For 1, 2, 1,
    // 3 it is 1 + 18, with flag 1.
    const double length = k.d1 * k.x1 * k.x1 + k.d2 * k.y1 * k.y1;
    EXPECT_NEAR((h11 * k.x1 + h12 * k.y1) / x1, 1, near);
    EXPECT_NEAR(d2 * std::pow(h21 * k.x1 + h22 * k.y1, 2) / length, 0, near);
    EXPECT_NEAR(d1 * double(x1) * x1 / length, 1, near);
    EXPECT_LE(d1, 0x1p24);
  }
  const T tiny = std::numeric_limits<T>::min();
  // The factors are taken by value, so the caller's literals can be passed. p starts as sevens,
  // which shows the entries that rotmg doesn't write.
  auto generate = [&](T d1, T d2, T x1, T y1, std::vector<T> want) {
    std::vector<T> p(5, 7);
    rotmg(&d1, &d2, &x1, &y1, p.data());
    EXPECT_EQ(p, want) << d1 << " " << d2;
  };
  // With y1 = 0 there is nothing to clear: the flag is -2 and the other entries stay as they were.
  generate(1, 1, 1, 0, {-2, 7, 7, 7, 7});
  // A negative d1, or a negative weighted length as in the next call (0 - 1), gives flag -1 and a
  // matrix of zeros.
  generate(-1, 1, 1, 1, {-1, 0, 0, 0, 0});
  generate(1, -1, 0, 1, {-1, 0, 0, 0, 0});
  // A negative factor that comes out of an underflow could be rescaled for ever.
  generate(1, -1, 0, tiny, {-1, 0, 0, 0, 0});

  T d1 = 0x1p30, d2 = 1, x1 = 1, p[5];
  // y1 is tiny but not 0, so this isn't the identity case above and d1 does get rescaled.
  const T y1 = tiny;
  rotmg(&d1, &d2, &x1, &y1, p);
  // The comparison is exact: 2^30 / 2^24 is 64 in float, while the factor for double is slightly
  // off and lands just below 64.
  EXPECT_EQ(d1, scaled_down);
}

TEST(rotations, generators) {
  check_generator<float>(zelk_blas_avx2_srotg);
  check_generator<double>(zelk_blas_avx2_drotg);
  check_complex_generator<zelk_complex_float>(zelk_blas_avx2_crotg);
  check_complex_generator<zelk_complex_double>(zelk_blas_avx2_zrotg);
  check_modified_generator<float>(zelk_blas_avx2_srotmg, 64);
  check_modified_generator<double>(zelk_blas_avx2_drotmg, 63.99999999999933);
}

} // namespace zelk::test
