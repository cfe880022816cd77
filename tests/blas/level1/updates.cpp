// Vector updates: every element follows one formula, wherever it lies.
#include "tests/blas/level1/vectors.h"
#include "tests/support/steps.h"

namespace zelk::test {

template <class T> struct update_case {
  const char *name;
  void(*axpy) ZELK_AXPY_ARGS(T);
  void(*axpby) ZELK_AXPBY_ARGS(T);
  // Whether axpy with alpha = 0 returns without looking at x. If false, it must compute, and a NaN
  // in x reaches y.
  bool axpy_skips_zero;
};

template <class T> void check(const update_case<T> &c) {
  SCOPED_TRACE(c.name);
  const T alpha = number<T>(0.7, -1.3), beta = number<T>(-0.2, 0.4), zero = number<T>(0, 0), one = number<T>(1, 0);
  expect_elementwise<T>(
      "axpy", [&](auto n, auto x, auto incx, auto y, auto incy) { c.axpy(n, &alpha, x, incx, y, incy); },
      [&](T &x, T &y) { y = add_fused(y, x, alpha); });
  // beta y is rounded first and alpha x is then fused onto it. The bitwise comparison depends on
  // this order.
  expect_elementwise<T>(
      "axpby", [&](auto n, auto x, auto incx, auto y, auto incy) { c.axpby(n, &alpha, x, incx, &beta, y, incy); },
      [&](T &x, T &y) { y = add_fused(half_fused_product(beta, y), x, alpha); });

  // beta = 0 doesn't read y.
  const int64_t n = 21, unit = 1;
  const std::vector<T> x = rough_numbers<T>(n), not_a_number = nans<T>(n);
  // 0 * NaN is NaN, so a y full of NaN shows whether the kernel multiplies by beta = 0 or
  // overwrites. The expected value is the plain product, with no addition of zero.
  std::vector<T> y = not_a_number, want = x;
  for (T &v : want) v = half_fused_product(alpha, v);
  c.axpby(&n, &alpha, x.data(), &unit, &zero, y.data(), &unit);
  EXPECT_TRUE(same_bits(y, want));

  // alpha = 0: x isn't looked at, but where the contract says that it computes.
  y = x;
  c.axpby(&n, &zero, not_a_number.data(), &unit, &one, y.data(), &unit);
  EXPECT_TRUE(same_bits(y, x));
  c.axpy(&n, &zero, not_a_number.data(), &unit, y.data(), &unit);
  // This checks both directions: where the flag is false, y must really have changed.
  EXPECT_EQ(same_bits(y, x), c.axpy_skips_zero);
}

TEST(updates, axpy_and_axpby) {
  check<float>({"s", zelk_blas_avx2_xsaxpy, zelk_blas_avx2_xsaxpby, true});
  check<double>({"d", zelk_blas_avx2_xdaxpy, zelk_blas_avx2_xdaxpby, false});
  check<zelk_complex_float>({"c", zelk_blas_avx2_xcaxpy, zelk_blas_avx2_xcaxpby, true});
  check<zelk_complex_double>({"z", zelk_blas_avx2_xzaxpy, zelk_blas_avx2_xzaxpby, true});
}

template <class T> void check_moves(void(*copy) ZELK_COPY_ARGS(T), void(*swap) ZELK_SWAP_ARGS(T)) {
  // copy and swap already have the argument order of a kernel and need no wrapper. x is compared
  // as well, so copy must leave it alone.
  expect_elementwise<T>("copy", copy, [](T &x, T &y) { y = x; });
  expect_elementwise<T>("swap", swap, [](T &x, T &y) { std::swap(x, y); });
}

TEST(updates, copy_and_swap) {
  check_moves<float>(zelk_blas_avx2_xscopy, zelk_blas_avx2_xsswap);
  check_moves<double>(zelk_blas_avx2_xdcopy, zelk_blas_avx2_xdswap);
  check_moves<zelk_complex_float>(zelk_blas_avx2_xccopy, zelk_blas_avx2_xcswap);
  check_moves<zelk_complex_double>(zelk_blas_avx2_xzcopy, zelk_blas_avx2_xzswap);
}

// Vectors that don't fit the caches take ways of their own.
template <class T> void check_far(void(*copy) ZELK_COPY_ARGS(T), void(*axpy) ZELK_AXPY_ARGS(T)) {
  // 16 MiB of elements and an odd remainder, so that the tail after the main loop is covered too:
  // 4195381 floats or 1049653 complex doubles.
  const int64_t n = (16 << 20) / sizeof(T) + 1077, unit = 1;
  const T alpha = number<T>(0.7, -1.3);
  // An offset of one byte leaves the vectors unaligned even for their own element type, so no loop
  // can reach an aligned address by stepping over whole elements.
  for (size_t odd_bytes : {0, 1}) {
    guarded<T> x(rough_numbers<T>(n), odd_bytes), y(n, odd_bytes);
    copy(&n, x, &unit, y, &unit);
    ASSERT_TRUE(same_bits(x.values(), y.values()));
    // After the copy y equals x, so axpy should give v + alpha v, and one vector serves as both
    // operands of the model.
    std::vector<T> want = x.values();
    for (T &v : want) v = add_fused(v, v, alpha);
    // y is updated in place, so this step relies on the copy having passed; the ASSERT above ends
    // the function if it didn't.
    axpy(&n, &alpha, x, &unit, y, &unit);
    ASSERT_TRUE(same_bits(y.values(), want));
  }
}

TEST(updates, of_vectors_beyond_the_caches) {
  check_far<float>(zelk_blas_avx2_xscopy, zelk_blas_avx2_xsaxpy);
  check_far<zelk_complex_double>(zelk_blas_avx2_xzcopy, zelk_blas_avx2_xzaxpy);
}

template <class A, class T> void check_scal(void(*scal) ZELK_SCAL_ARGS(A, T)) {
  const A alpha = number<A>(0.7, -1.3);
  expect_elementwise<T>(
      "scal", [&](auto n, auto, auto, auto y, auto incy) { scal(n, &alpha, y, incy); },
      [&](T &, T &y) {
        // A real factor scales the two parts independently with one rounding each. Sending it
        // through a complex product would bring in terms with a zero imaginary part, which can
        // change signs of zeros or turn infinities into NaN.
        if constexpr (is_complex<T> && !is_complex<A>)
          y = {alpha * y.re, alpha * y.im};
        else
          y = half_fused_product(alpha, y);
      });
}

TEST(updates, scal) {
  check_scal<float, float>(zelk_blas_avx2_xsscal);
  check_scal<double, double>(zelk_blas_avx2_xdscal);
  check_scal<zelk_complex_float, zelk_complex_float>(zelk_blas_avx2_xcscal);
  check_scal<zelk_complex_double, zelk_complex_double>(zelk_blas_avx2_xzscal);
  check_scal<float, zelk_complex_float>(zelk_blas_avx2_xcsscal);
  check_scal<double, zelk_complex_double>(zelk_blas_avx2_xzdscal);
}

} // namespace zelk::test
