// Rank-1 and rank-2 updates, to the last bit; columns whose multipliers are 0 stay as they are.
#include "tests/blas/level2/model.h"

namespace zelk::test {

// a * b, the products with b.im fused onto the others.
template <class T> static T coefficient(T a, T b) {
  if constexpr (is_complex<T>)
    return {std::fma(-a.im, b.im, a.re * b.re), std::fma(a.re, b.im, a.im * b.re)};
  else
    return a * b;
}

// Vectors with zeros here and there, and where the other one has them.
template <class T> static std::vector<T> with_zeros(int64_t n, int seed) {
  auto x = rough_numbers<T>(n, seed);
  // Seeds 2 and 3 both put zeros at 1, 6, 11 and so on, but only seed 2 has one at 2 and only seed
  // 3 at 3. Columns thus occur with both multipliers zero, with one and with none. The zeros are
  // negative in the real part, so the sign has to be ignored.
  for (int64_t i = 0; i < n; ++i)
    if (i % 5 == 1 || i % 7 == seed) x[i] = number<T>(-0.0, 0);
  return x;
}

// `conjugates` has to match the member: it decides whether the model takes y[j] or its conjugate.
template <class T> static void check_general(bool conjugates, void(*update) ZELK_GER_ARGS(T)) {
  const T alpha = number<T>(0.7, -0.4);
  for (int64_t m : {1, 2, 5, 16, 31, 140, 1100}) {
    for (int64_t n : {1, 2, 3, 4, 9, 14}) {
      // Two unused elements behind each column show writes beyond row m - 1.
      const auto position = [=](int64_t i, int64_t j) { return i + j * (m + 2); };
      auto a = make_matrix<T>(
          m, n, position, [](int64_t, int64_t) { return true; }, rough_numbers<T>(m * n, 1));
      auto x = rough_numbers<T>(m, 2);
      const auto y = with_zeros<T>(n, 3);
      // The loop below turns `a` into the wanted result, so the starting matrix is kept for the
      // members.
      const std::vector<T> before = a.data;
      for (int64_t j = 0; j < n; ++j) {
        // Only y[j] decides. Skipping isn't the same as adding zeros: that could make +0 of a
        // stored -0, and NaN of an element whose x[i] is NaN.
        if (same_bits(sum_of(y[j], T{}), T{})) continue;
        // Conjugation comes before the product with alpha, so alpha itself isn't conjugated. The
        // coefficient is rounded once per column and shared by its rows.
        const T t = coefficient(conjugates ? conjugate(y[j]) : y[j], alpha);
        for (int64_t i = 0; i < m; ++i) a(i, j) = add_fused(a(i, j), x[i], t);
      }
      const int64_t lda = m + 2;
      // Strides change where elements lie and not how they are rounded, so one wanted matrix
      // serves all three. y runs the opposite way to x, which shows a mix-up of the two strides.
      for (int64_t inc : {1, 2, -1}) {
        guarded<T> got(before);
        const int64_t incy = -inc;
        update(&m, &n, &alpha, guarded<T>(spread(x, inc)), &inc, guarded<T>(spread(y, incy), 1), &incy, got, &lda);
        ASSERT_TRUE(same_bits(got.values(), a.data)) << m << " x " << n << " inc " << inc;
      }
    }
  }
}

TEST(level2, rank_1_updates) {
  check_general<float>(false, zelk_blas_avx2_xsger);
  check_general<double>(false, zelk_blas_avx2_xdger);
  check_general<zelk_complex_float>(false, zelk_blas_avx2_xcgeru);
  check_general<zelk_complex_double>(false, zelk_blas_avx2_xzgeru);
  check_general<zelk_complex_float>(true, zelk_blas_avx2_xcgerc);
  check_general<zelk_complex_double>(true, zelk_blas_avx2_xzgerc);
}

// Rank-1 members come first, then rank-2 ones, each as full, packed, full share and packed share.
// Only rank 1 takes its factor as a real number.
template <class T> struct members {
  using R = real_of<T>;
  void(*full_1) ZELK_SYR_ARGS(R, T);
  void(*packed_1) ZELK_SPR_ARGS(R, T);
  void(*full_share_1) ZELK_SYR_KERNEL_ARGS(R, T);
  void(*packed_share_1) ZELK_SPR_KERNEL_ARGS(R, T);
  void(*full_2) ZELK_SYR2_ARGS(T);
  void(*packed_2) ZELK_SPR2_ARGS(T);
  void(*full_share_2) ZELK_SYR2_KERNEL_ARGS(T);
  void(*packed_share_2) ZELK_SPR2_KERNEL_ARGS(T);
};

// The columns offset to offset + n - 1 of a triangle of order m; y is null for rank 1.
template <class T> static std::vector<T> updated(bool upper, int64_t m, int64_t n, int64_t offset, T alpha,
                                                 const std::vector<T> &x, const std::type_identity_t<std::vector<T>> *y,
                                                 stored_matrix<T> a) {
  // Adding +0 makes zeros of both signs equal before the bits are compared; for a complex number
  // both parts have to be 0.
  const auto is_zero = [](T v) { return same_bits(sum_of(v, T{}), T{}); };
  for (int64_t j = offset; j < offset + n; ++j) {
    // Rank 2 leaves a column alone only if both multipliers are 0. With the vectors of `check`,
    // column 1 is skipped, while column 2, where only x is 0, is still updated.
    const bool skips = is_zero(x[j]) && (!y || is_zero((*y)[j]));
    // Holds alpha * x[j]. Real rank-1 updates use it as it is, and rank 2 conjugates it for the
    // part with y.
    const T by_x = product_of(x[j], alpha);
    for (int64_t i = upper ? 0 : j; !skips && i < (upper ? j + 1 : m); ++i) {
      T &element = a(i, j);
      if (y) {
        // Two separate steps, x before y: each addition rounds, so exchanging them could change
        // the last bit.
        element = add_fused(element, x[i], product_of(conjugate((*y)[j]), alpha));
        element = add_fused(element, (*y)[i], conjugate(by_x));
      } else if constexpr (is_complex<T>) {
        // The factor of a Hermitian rank-1 update is real, so only alpha.re enters, and the
        // multiplier is alpha * conj(x[j]) with one rounding in each part.
        element = add_fused(element, x[i], {x[j].re * alpha.re, -(x[j].im * alpha.re)});
      } else {
        element = add_fused(element, x[i], by_x);
      }
    }
    // Stands outside the row loop on purpose: the imaginary part on the diagonal is cleared in
    // skipped columns, too, though not in columns outside the share.
    if constexpr (is_complex<T>) a(j, j).im = 0;
  }
  // The triangle came by value, so the caller's copy still holds the starting numbers for the next
  // comparison.
  return a.data;
}

template <class T> static void check(const members<T> &call) {
  using R = real_of<T>;
  const R factor = R(0.7);
  // The model takes its factor as an element. Making it from `factor`, already rounded to R, gives
  // both sides the same bits.
  const T one_factor = number<T>(factor), alpha = number<T>(0.7, -0.4);
  for (int64_t n : {1, 2, 3, 4, 5, 8, 13, 38, 70, 130}) {
    const auto x = with_zeros<T>(n, 2), y = with_zeros<T>(n, 3), values = rough_numbers<T>(n * n, 1);
    for (char uplo : {'U', 'u', 'L', 'X'}) {
      const bool upper = uplo == 'U' || uplo == 'u';
      const auto full = make_triangle(upper, false, n, values), packed = make_triangle(upper, true, n, values);
      const int64_t lda = n + 3, offset = n / 3, count = n - offset - n / 4;
      // Each update gets a fresh copy of the triangle, so the order of the checks below doesn't
      // matter.
      const auto run = [&](const stored_matrix<T> &a, const auto &update) {
        guarded<T> got(a.data, 1);
        update(got.data());
        return got.values();
      };
      for (int64_t inc : {1, 2, -1}) {
        SCOPED_TRACE(testing::Message() << uplo << " n=" << n << " inc=" << inc);
        const int64_t incy = -inc;
        const guarded<T> vx(spread(x, inc)), vy(spread(y, incy));
        // Here and below, the model gets the same storage form as the member, since whole arrays
        // are compared, with the elements outside the triangle in full storage.
        ASSERT_TRUE(same_bits(run(full, [&](T *a) { call.full_1(&uplo, &n, &factor, vx, &inc, a, &lda); }),
                              updated(upper, n, n, 0, one_factor, x, nullptr, full)));
        ASSERT_TRUE(same_bits(run(packed, [&](T *a) { call.packed_1(&uplo, &n, &factor, vx, &inc, a); }),
                              updated(upper, n, n, 0, one_factor, x, nullptr, packed)));
        ASSERT_TRUE(same_bits(run(full, [&](T *a) { call.full_2(&uplo, &n, &alpha, vx, &inc, vy, &incy, a, &lda); }),
                              updated(upper, n, n, 0, alpha, x, &y, full)));
        ASSERT_TRUE(same_bits(run(packed, [&](T *a) { call.packed_2(&uplo, &n, &alpha, vx, &inc, vy, &incy, a); }),
                              updated(upper, n, n, 0, alpha, x, &y, packed)));
      }
      // Shares take no strides, so the vectors are passed contiguous. Columns outside the share
      // have to keep their bits.
      const guarded<T> vx(x), vy(y);
      ASSERT_TRUE(
          same_bits(run(full, [&](T *a) { call.full_share_1(&uplo, &n, &count, &offset, &factor, vx, a, &lda); }),
                    updated(upper, n, count, offset, one_factor, x, nullptr, full)));
      ASSERT_TRUE(same_bits(run(packed, [&](T *a) { call.packed_share_1(&uplo, &n, &count, &offset, &factor, vx, a); }),
                            updated(upper, n, count, offset, one_factor, x, nullptr, packed)));
      ASSERT_TRUE(
          same_bits(run(full, [&](T *a) { call.full_share_2(&uplo, &n, &count, &offset, &alpha, vx, vy, a, &lda); }),
                    updated(upper, n, count, offset, alpha, x, &y, full)));
      ASSERT_TRUE(
          same_bits(run(packed, [&](T *a) { call.packed_share_2(&uplo, &n, &count, &offset, &alpha, vx, vy, a); }),
                    updated(upper, n, count, offset, alpha, x, &y, packed)));
    }
  }
}

// `full` and `packed` are names such as syr and spr. Pasting 2 or 2_kernel behind them gives the
// rank-2 members and their shares.
#define MEMBERS(t, full, packed)                                                                                       \
  {                                                                                                                    \
    zelk_blas_avx2_x##t##full, zelk_blas_avx2_x##t##packed, zelk_blas_avx2_x##t##full##_kernel,                        \
        zelk_blas_avx2_x##t##packed##_kernel, zelk_blas_avx2_x##t##full##2, zelk_blas_avx2_x##t##packed##2,            \
        zelk_blas_avx2_x##t##full##2_kernel, zelk_blas_avx2_x##t##packed##2_kernel                                     \
  }

TEST(level2, updates_of_triangles) {
  check<float>(MEMBERS(s, syr, spr));
  check<double>(MEMBERS(d, syr, spr));
  check<zelk_complex_float>(MEMBERS(c, her, hpr));
  check<zelk_complex_double>(MEMBERS(z, her, hpr));
}

// A zero multiplier leaves its column alone although x holds NaN; a NaN multiplier doesn't.
TEST(level2, updates_skip_columns_by_their_multiplier) {
  // Every x is NaN, so a column that is touched at all shows it: y[0] = 0 has to keep 1 and 2, and
  // y[1] = 2 has to spoil 3 and 4.
  const double nan = std::numeric_limits<double>::quiet_NaN(), alpha = 1, x[] = {nan, nan}, y[] = {0, 2};
  const int64_t two = 2, unit = 1;
  double a[] = {1, 2, 3, 4};
  zelk_blas_avx2_xdger(&two, &two, &alpha, x, &unit, y, &unit, a, &two);
  EXPECT_TRUE(a[0] == 1 && a[1] == 2 && std::isnan(a[2]) && std::isnan(a[3]));

  // Here x supplies the multipliers: v[0] = 0 skips column 0, and the NaN in v[1] reaches both
  // stored elements of column 1, even row 0, as 0 * NaN is NaN.
  const zelk_complex_double v[] = {{0, 0}, {nan, 0}};
  zelk_complex_double h[] = {{1, 5}, {9, 9}, {2, 3}, {4, 5}};
  zelk_blas_avx2_xzher("U", &two, &alpha, v, &unit, h, &two);
  // The diagonal loses its 5i although column 0 is skipped. h[1] lies below the diagonal, outside
  // the upper triangle, and keeps its 9.
  EXPECT_TRUE(same_bits(h[0], {1, 0}) && h[1].re == 9 && std::isnan(h[2].re) && std::isnan(h[3].re) && h[3].im == 0);
}

} // namespace zelk::test
