// Dot products, norms and sums of magnitudes, to the last bit against the scalar model of their orders.
#include <cmath>

#include "tests/blas/level1/vectors.h"
#include "tests/support/sums.h"

namespace zelk::test {

// Calls check(n, x, incx, y, incy, logical x, logical y) for all sizes and placements.
template <class T, class Check> void for_vectors(Check check) {
  for (placement p : placements) {
    for (int64_t n : sizes) {
      // Storage is as long as the increment demands, and x and y use different seeds, so that
      // mixed-up operands show.
      guarded<T> x(rough_numbers<T>(elements_needed(n, p.incx), 3), p.odd_bytes);
      guarded<T> y(rough_numbers<T>(elements_needed(n, p.incy), 4), p.odd_bytes);
      std::vector<T> lx(n), ly(n), all_x = x.values(), all_y = y.values();
      for (int64_t i = 0; i < n; ++i) {
        // lx and ly are the elements in logical order, whatever the sign of the increment, so the
        // models below need no address arithmetic.
        lx[i] = all_x[at(i, n, p.incx)];
        ly[i] = all_y[at(i, n, p.incy)];
      }
      SCOPED_TRACE(testing::Message() << "n=" << n << " incx=" << p.incx << " incy=" << p.incy);
      check(n, x.data(), p.incx, y.data(), p.incy, lx, ly);
      // EXPECT failures don't stop a check, so leave after the first bad case. HasFailure covers
      // the whole running test: after one failure, later checks in the same test stop after their
      // first case too.
      if (testing::Test::HasFailure()) return;
    }
  }
}

template <class T> void check_dot(T(*dot) ZELK_DOT_ARGS(T)) {
  for_vectors<T>([&](int64_t n, T *x, int64_t incx, T *y, int64_t incy, auto &lx, auto &ly) {
    // Each step is fused, so the product isn't rounded by itself.
    auto add = [&](T &sum, int64_t i) { sum = std::fma(lx[i], ly[i], sum); };
    // Floating-point addition isn't associative, so an exact match needs the same partial sums.
    // Unit increments use one per element of a 32-byte register: 8 for float, 4 for double.
    T want = incx == 1 && incy == 1 ? sum_in_runs<T>(32 / sizeof(T), n, add) : sum_in_halves<T>(4, 1, n, add)[0];
    EXPECT_EQ(dot(&n, x, &incx, y, &incy), want);
  });
}

TEST(sums, real_dot_products) {
  check_dot<float>(zelk_blas_avx2_xsdot);
  check_dot<double>(zelk_blas_avx2_xddot);

  for_vectors<float>([](int64_t n, float *x, int64_t incx, float *y, int64_t incy, auto lx, auto ly) {
    const bool unit = incx == 1 && incy == 1;
    // start is the term that sdsdot adds to the product; the + 1 in the expected value must match
    // it. The sum stays in double and is rounded to float once, after that addition.
    const float start = 1;
    // A product of two floats has at most 48 significant bits and is exact in double, so it makes
    // no difference here whether the kernel fuses.
    auto add = [&](double &sum, int64_t i) { sum += double(lx[i]) * ly[i]; };
    EXPECT_EQ(zelk_blas_avx2_xsdsdot(&n, &start, x, &incx, y, &incy),
              float(sum_in_runs<double>(unit ? 4 : 1, n, add) + 1));
    // Reversing both vectors keeps the pairs together and changes only the order of the sum. It
    // comes after the sdsdot check, which expects logical order. lx and ly are taken by value so
    // that they can be reversed.
    if (incx < 0 && incy < 0) { // walked forward, in the order of unit increments
      std::reverse(lx.begin(), lx.end());
      std::reverse(ly.begin(), ly.end());
    }
    // True for increments 1, 1 and -1, -1. Mixed signs such as 1, -1 can't be walked forward in
    // both vectors and count as strided.
    const bool forward_unit = std::abs(incx) == 1 && incx == incy;
    EXPECT_EQ(zelk_blas_avx2_xdsdot(&n, x, &incx, y, &incy), sum_in_halves<double>(forward_unit ? 8 : 2, 1, n, add)[0]);
  });
}

template <class T> void check_complex_dot(void(*dotc) ZELK_COMPLEX_DOT_ARGS(T), void(*dotu) ZELK_COMPLEX_DOT_ARGS(T)) {
  using R = real_of<T>;
  // The four sums travel as one value, so all kinds of product go through the same order of
  // additions.
  struct four { // re·re, im·im, re·im, im·re
    R s[4];
    four operator+(const four &o) const { return {{s[0] + o.s[0], s[1] + o.s[1], s[2] + o.s[2], s[3] + o.s[3]}}; }
  };
  for_vectors<T>([&](int64_t n, T *x, int64_t incx, T *y, int64_t incy, auto lx, auto ly) {
    if (incx < 0 && incy < 0) {
      std::reverse(lx.begin(), lx.end());
      std::reverse(ly.begin(), ly.end());
    }
    auto add = [&](four &sum, int64_t i) {
      // For x = 1 + 2i and y = 3 + 4i the four sums become 3, 8, 6 and 4.
      sum.s[0] = std::fma(ly[i].re, lx[i].re, sum.s[0]);
      sum.s[1] = std::fma(ly[i].im, lx[i].im, sum.s[1]);
      sum.s[2] = std::fma(ly[i].re, lx[i].im, sum.s[2]);
      sum.s[3] = std::fma(ly[i].im, lx[i].re, sum.s[3]);
    };
    const bool unit = std::abs(incx) == 1 && incx == incy;
    // Two 32-byte registers of elements: 8 partial sums for complex float, 4 for complex double.
    const four total = sum_in_halves<four>(unit ? 2 * 32 / sizeof(T) : 2, 1, n, add)[0];
    const R *sum = total.s;
    // The results start as NaN, which equals nothing, so a kernel that returned without writing at
    // n = 0 would fail.
    T c = nans<T>(1)[0], u = c;
    dotc(&c, &n, x, &incx, y, &incy);
    dotu(&u, &n, x, &incx, y, &incy);
    // Both products come from the same four sums and differ only in signs. With 3, 8, 6 and 4,
    // dotc is 11 - 2i, which is conj(x) y, and dotu is -5 + 10i.
    EXPECT_EQ(c.re, sum[0] + sum[1]);
    EXPECT_EQ(c.im, sum[3] - sum[2]);
    EXPECT_EQ(u.re, sum[0] - sum[1]);
    EXPECT_EQ(u.im, sum[2] + sum[3]);
  });
}

TEST(sums, complex_dot_products) {
  check_complex_dot<zelk_complex_float>(zelk_blas_avx2_xcdotc, zelk_blas_avx2_xcdotu);
  check_complex_dot<zelk_complex_double>(zelk_blas_avx2_xzdotc, zelk_blas_avx2_xzdotu);
}

// The real numbers of a vector in order.
template <class T> std::vector<real_of<T>> real_numbers(const std::vector<T> &x) {
  std::vector<real_of<T>> all(x.size() * parts<T>);
  // An empty vector may have a null data(), which memcpy must not be given even for a size of 0.
  if (!x.empty()) std::memcpy(all.data(), x.data(), x.size() * sizeof(T));
  return all;
}

// `row` partial sums of type Wide for increments 1 and -1; one for real and one for imaginary parts otherwise.
template <class Wide, class T> void check_norm(real_of<T>(*norm) ZELK_NORM_ARGS(T), int row) {
  using R = real_of<T>;
  for_vectors<T>([&](int64_t n, T *x, int64_t incx, T *, int64_t, auto lx, auto &) {
    // Unlike the dot products, this depends on incx alone, as there is no second vector to keep in
    // step.
    if (incx < 0) std::reverse(lx.begin(), lx.end()); // norms walk forward
    auto r = real_numbers(lx);
    // Squares of floats are exact in double. Squares of doubles may be rounded even in long
    // double, so there the type of the product matters as well as the order.
    auto add = [&](Wide &sum, int64_t i) { sum += Wide(r[i]) * r[i]; };
    const Wide sum = sum_in_halves<Wide>(std::abs(incx) == 1 ? row : parts<T>, 1, r.size(), add)[0];
    // The root is taken in the wide type, and the result is rounded to R once, at the end.
    EXPECT_EQ(norm(&n, x, &incx), R(std::sqrt(sum)));
  });
}

template <class T> void check_asum(real_of<T>(*asum) ZELK_NORM_ARGS(T)) {
  using R = real_of<T>;
  for_vectors<T>([&](int64_t n, T *x, int64_t incx, T *, int64_t, auto &lx, auto &) {
    auto r = real_numbers(lx);
    R want = 0;
    if (incx == 1) {
      want = sum_in_runs<R>(32 / sizeof(R), r.size(), [&](R &sum, int64_t i) { sum += std::abs(r[i]); });
    } else if constexpr (is_complex<T>) {
      // Strided complex elements go to four lanes in turn, real part first, then imaginary part,
      // each addition rounded.
      R lane[4] = {};
      int64_t i = 0;
      for (; i < n / 4 * 4; ++i) lane[i % 4] = (std::abs(lx[i].re) + lane[i % 4]) + std::abs(lx[i].im);
      want = (lane[0] + lane[2]) + (lane[1] + lane[3]);
      // The rest is added to the joined total and not to the lanes: with n = 7, elements 0 to 3
      // fill the lanes and 4 to 6 follow here.
      for (; i < n; ++i) want = (std::abs(lx[i].re) + want) + std::abs(lx[i].im);
    } else {
      // Strided real elements are summed in blocks of 8. Each block is added up by halves on its
      // own before it joins the total.
      for (int64_t b = 0; b < n / 8; ++b) {
        R a[8];
        for (int j = 0; j < 8; ++j) a[j] = std::abs(lx[8 * b + j]);
        want += ((a[0] + a[4]) + (a[2] + a[6])) + ((a[1] + a[5]) + (a[3] + a[7]));
      }
      // The rest is taken from the end: with n = 11, the block of 0 to 7 is followed by 10, 9 and
      // 8.
      for (int64_t i = n - 1; i >= n / 8 * 8; --i) want += std::abs(lx[i]);
    }
    EXPECT_EQ(asum(&n, x, &incx), want);
  });
}

TEST(sums, norms_and_magnitudes) {
  check_norm<double, float>(zelk_blas_avx2_xsnrm2, 16);
  check_norm<double, zelk_complex_float>(zelk_blas_avx2_xscnrm2, 16);
  // Double needs a type with more range and precision than its own, hence long double and fewer
  // partial sums.
  check_norm<long double, double>(zelk_blas_avx2_xdnrm2, 4);
  check_norm<long double, zelk_complex_double>(zelk_blas_avx2_xdznrm2, 4);
  check_asum<float>(zelk_blas_avx2_xsasum);
  check_asum<double>(zelk_blas_avx2_xdasum);
  check_asum<zelk_complex_float>(zelk_blas_avx2_xscasum);
  check_asum<zelk_complex_double>(zelk_blas_avx2_xdzasum);
}

TEST(sums, norms_keep_to_the_whole_range) {
  const int64_t two = 2, one = 1;
  // In double, the squares of 1e300 overflow and those of 1e-300 vanish. The least subnormal
  // squares to 2^-2148, which the x87 format still holds, so its norm must come back exactly.
  const double large[] = {1e300, 1e300}, small[] = {1e-300, 1e-300}, least = 0x1p-1074;
  EXPECT_DOUBLE_EQ(zelk_blas_avx2_xdnrm2(&two, large, &one), std::sqrt(2) * 1e300);
  EXPECT_DOUBLE_EQ(zelk_blas_avx2_xdnrm2(&two, small, &one), std::sqrt(2) * 1e-300);
  EXPECT_EQ(zelk_blas_avx2_xdnrm2(&one, &least, &one), least);
  // 9e60 and 16e60 are far beyond float but fit in double; the root of their sum is 5e30.
  const float beyond[] = {3e30f, 4e30f};
  EXPECT_FLOAT_EQ(zelk_blas_avx2_xsnrm2(&two, beyond, &one), 5e30f);

  // A caller that computes with short x87 significands keeps its setting and gets the full norm all the same.
  const std::vector<double> x = rough_numbers<double>(41);
  const int64_t n = x.size();
  const double want = zelk_blas_avx2_xdnrm2(&n, x.data(), &one);
  uint16_t usual, narrow, after;
  asm volatile("fnstcw %0" : "=m"(usual));
  // Bits 8 and 9 of the x87 control word set the precision; both clear means 24-bit significands.
  narrow = usual & ~0x300;
  asm volatile("fldcw %0" : : "m"(narrow));
  const double got = zelk_blas_avx2_xdnrm2(&n, x.data(), &one);
  asm volatile("fnstcw %0" : "=m"(after));
  // Restore the setting before the assertions, so that later long double arithmetic in this
  // process isn't cut short.
  asm volatile("fldcw %0" : : "m"(usual));
  EXPECT_EQ(got, want);
  // The kernel may change the control word while it works but has to put back the one it found.
  EXPECT_EQ(after, narrow);
}

} // namespace zelk::test
