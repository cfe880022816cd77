// Products of general matrices and of rectangles in packed triangles, and two products in one pass, to the last bit.
#include "tests/blas/level2/model.h"

namespace zelk::test {

template <class A, class T> static std::vector<T> product(char trans, int64_t m, int64_t n, T alpha,
                                                          const stored_matrix<A> &a, const std::vector<T> &x,
                                                          std::vector<T> y) {
  if (trans == 'N' || trans == 'n') {
    // Columns are taken four at a time, and a row's products from one group are summed before they
    // meet y[i]. For n = 7 the groups have 4 and 3 columns. The factors x * alpha are rounded
    // first, once per column.
    for (int64_t j = 0; j < n; j += 4) {
      const int count = std::min<int64_t>(n - j, 4);
      std::vector<T> f(count);
      for (int k = 0; k < count; ++k) f[k] = product_of(x[j + k], alpha);
      for (int64_t i = 0; i < m; ++i)
        y[i] = sum_of(y[i], row_sum<A>(
                                count, true, [&](int k) { return a(i, j + k); }, f));
    }
  } else {
    for (int64_t j = 0; j < n; ++j) {
      const auto sum = dot<A, T>(
          m, [&](int64_t i) { return a(i, j); }, [&](int64_t i) { return x[i]; });
      // Any letter other than N, n, C and c means transposed without conjugation, which is how 'X'
      // in the test below is expected to behave.
      y[j] = add_scaled(y[j], alpha, sum.total(trans == 'C' || trans == 'c'));
    }
  }
  return y;
}

struct shape {
  int64_t m, n;
};
static const shape shapes[] = {{1, 1},  {3, 2},   {5, 3},   {8, 4},   {7, 5},    {16, 7},
                               {31, 8}, {33, 12}, {45, 15}, {140, 9}, {500, 13}, {16390, 1}};
static const shape increments[] = {{1, 1}, {2, 1}, {1, -3}, {-1, 2}}; // of x and y

// The routines for one pair of matrix and vector types. The mixed pairs, real matrix with complex
// vectors, have no kernel or packed routine and leave those null.
template <class A, class T> struct members {
  void(*gemv) ZELK_GEMV_ARGS(A, T);
  void(*kernel) ZELK_GEMV_KERNEL_ARGS(T);
  void(*packed) ZELK_GPMV_ARGS(T);
};

template <class A, class T> static void check(const members<A, T> &call) {
  const T alpha = number<T>(0.7, -0.4), beta = number<T>(1.3, 0.2), one = number<T>(1);
  for (shape s : shapes) {
    const int64_t m = s.m, n = s.n;
    for (char storage : {'F', 'U', 'L'}) {
      if (storage != 'F' && !call.packed) continue;
      const int64_t ld = storage == 'F' ? m + 2 : storage == 'U' ? m + 1 : m + n;
      // In a packed triangle the distance between columns changes by one each time. For m = 5 and
      // n = 3, 'U' has ld = 6 and columns starting at 0, 7 and 15, while 'L' has ld = 8 and
      // columns at 0, 7 and 13. Five rows fit before the next column in both.
      const int64_t growth = storage == 'F' ? 0 : storage == 'U' ? 1 : -1;
      const auto a = make_matrix<A>(
          m, n, [=](int64_t i, int64_t j) { return i + j * ld + growth * j * (j + 1) / 2; },
          [](int64_t, int64_t) { return true; }, rough_numbers<A>(m * n, 1));
      const guarded<A> stored(a.data, 1);
      for (char trans : {'N', 'T', 'C', 'n', 'c', 'X'}) {
        const bool plain = trans == 'N' || trans == 'n';
        const int64_t x_length = plain ? n : m, y_length = plain ? m : n;
        const auto x = rough_numbers<T>(x_length, 2), y = rough_numbers<T>(y_length, 3);
        std::vector<T> scaled = y;
        for (T &v : scaled) v = product_of(v, beta);
        // The kernel takes no beta, so it is compared with a product added to the unscaled y.
        const auto want = product(trans, m, n, alpha, a, x, scaled), want_added = product(trans, m, n, alpha, a, x, y);
        for (shape inc : increments) {
          SCOPED_TRACE(testing::Message() << storage << trans << " " << m << " x " << n << " inc " << inc.m << inc.n);
          const guarded<T> from(spread(x, inc.m));
          guarded<T> to(spread(y, inc.n), 3);
          // The packed routine and the kernel take matrix and vectors of one type, so for mixed
          // types these calls must not even be compiled.
          if constexpr (std::is_same_v<A, T>) {
            if (storage != 'F')
              call.packed(&storage, &trans, &m, &n, &alpha, stored, &ld, from, &inc.m, &beta, to, &inc.n);
          }
          if (storage == 'F') call.gemv(&trans, &m, &n, &alpha, stored, &ld, from, &inc.m, &beta, to, &inc.n);
          ASSERT_TRUE(same_bits(to.values(), spread(want, inc.n)));
          if constexpr (std::is_same_v<A, T>) {
            if (storage != 'F') continue;
            // Vectors by their first elements; up to 4 columns need no work memory.
            guarded<T> added(spread(y, inc.n)), work(m);
            call.kernel(&trans, &m, &n, &alpha, stored, &ld, from + at(0, x_length, inc.m), &inc.m,
                        added + at(0, y_length, inc.n), &inc.n, n > 4 ? work.data() : nullptr);
            ASSERT_TRUE(same_bits(added.values(), spread(want_added, inc.n)));
            // A transposed product with a strided x and more than four columns is expected to
            // leave x, gathered without gaps, in the work memory.
            if (!plain && n > 4 && inc.m != 1) {
              ASSERT_TRUE(same_bits(work.values(), x));
            }
          }
        }
        // Neither matrix nor x is read, nor an old y.
        const T zero{};
        const int64_t unit = 1;
        // With alpha and beta both zero the result must be zeros, although y begins as NaN:
        // multiplying the old y by beta would keep the NaN.
        guarded<T> cleared(nans<T>(y_length));
        call.gemv(&trans, &m, &n, &zero, nullptr, &ld, nullptr, &unit, &zero, cleared, &unit);
        ASSERT_TRUE(same_bits(cleared.values(), std::vector<T>(y_length)));
        const int64_t none = 0;
        // With m = 0 a transposed y still has n elements, yet its pointer is null, so the routine
        // has to return without clearing it.
        call.gemv(&trans, &none, &n, &one, nullptr, &ld, nullptr, &unit, &zero, nullptr, &unit);
      }
    }
  }
}

TEST(level2, general_products) {
  check<float, float>({zelk_blas_avx2_xsgemv, zelk_blas_avx2_xsgemv_kernel, zelk_blas_avx2_xsgpmv});
  check<double, double>({zelk_blas_avx2_xdgemv, zelk_blas_avx2_xdgemv_kernel, zelk_blas_avx2_xdgpmv});
  check<zelk_complex_float, zelk_complex_float>(
      {zelk_blas_avx2_xcgemv, zelk_blas_avx2_xcgemv_kernel, zelk_blas_avx2_xcgpmv});
  check<zelk_complex_double, zelk_complex_double>(
      {zelk_blas_avx2_xzgemv, zelk_blas_avx2_xzgemv_kernel, zelk_blas_avx2_xzgpmv});
  check<float, zelk_complex_float>({zelk_blas_avx2_xscgemv, nullptr, nullptr});
  check<double, zelk_complex_double>({zelk_blas_avx2_xdzgemv, nullptr, nullptr});
}

// ---- two products in one pass ----

template <class T> static void check_both(void(*multiply) ZELK_GEM2V_ARGS(T)) {
  const T alpha = number<T>(0.7, -0.4), beta = number<T>(1.3, 0.2);
  for (shape s : shapes) {
    const int64_t m = s.m, n = s.n, lda = m + 2;
    const auto a = make_matrix<T>(
        m, n, [=](int64_t i, int64_t j) { return i + j * lda; }, [](int64_t, int64_t) { return true; },
        rough_numbers<T>(m * n, 1));
    const auto x1 = rough_numbers<T>(n, 2), x2 = rough_numbers<T>(m, 3);
    const auto y1 = rough_numbers<T>(m, 4), y2 = rough_numbers<T>(n, 5);
    std::vector<T> want1 = y1, want2 = y2;
    for (T &y : want1) y = product_of(y, beta);
    for (int64_t j = 0; j < n; ++j) {
      const T f = product_of(x1[j], alpha);
      for (int64_t i = 0; i < m; ++i) want1[i] = add_fused(want1[i], a(i, j), f);
      const auto sum = dot<T, T>(
          m, [&](int64_t i) { return a(i, j); }, [&](int64_t i) { return x2[i]; });
      want2[j] = add_scaled(product_of(want2[j], beta), alpha, sum.total(true));
    }
    const guarded<T> stored(a.data);
    for (shape inc : increments) {
      // x1 and y2 have n elements and share one increment, x2 and y1 have m and share the other,
      // so the call also mixes unit and strided vectors.
      const guarded<T> from1(spread(x1, inc.m)), from2(spread(x2, inc.n));
      guarded<T> to1(spread(y1, inc.n)), to2(spread(y2, inc.m));
      multiply(&m, &n, &alpha, stored, &lda, from1, &inc.m, from2, &inc.n, &beta, to1, &inc.n, to2, &inc.m);
      ASSERT_TRUE(both(same_bits(to1.values(), spread(want1, inc.n)), same_bits(to2.values(), spread(want2, inc.m))))
          << m << " x " << n << " inc " << inc.m << inc.n;
    }
  }
}

TEST(level2, two_products_in_one_pass) {
  check_both(zelk_blas_avx2_xsgem2vu);
  check_both(zelk_blas_avx2_xdgem2vu);
  check_both(zelk_blas_avx2_xcgem2vc);
  check_both(zelk_blas_avx2_xzgem2vc);
}

} // namespace zelk::test
