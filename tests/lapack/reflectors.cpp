// Factors Q·R and the reflectors behind them, against plain products in a wider type.
#include <gtest/gtest.h>
#include <immintrin.h>

#include "tests/lapack/wide.h"
#include "tests/support/elements.h"
#include "tests/support/guarded.h"
#include "tests/support/matrix.h"
#include "zelk_avx2/lapack_qr.h"

using namespace zelk;
using namespace zelk::test;

namespace {

// Checks QR factors and single or paired reflectors by redoing them slowly in complex numbers of
// type wide. reflect_rows and reflect_columns apply I - tau·v·v' to a matrix without gaps, and
// distance then measures the error against the other matrix. For the factors the way runs
// backwards: the reflectors are applied to the triangle until the original matrix returns. Other
// tests fix exact bits, a result in a processor mode that flushes tiny numbers, and the path of a
// NaN.
template <class T> void factor ZELK_GEQRF_ARGS(T) {
  if constexpr (std::is_same_v<T, float>) zelk_lapack_ps_avx2_sgeqrf_small(m, n, a, lda, tau, work, lwork, info);
  if constexpr (std::is_same_v<T, double>) zelk_lapack_ps_avx2_dgeqrf_small(m, n, a, lda, tau, work, lwork, info);
  if constexpr (std::is_same_v<T, zelk_complex_float>)
    zelk_lapack_ps_avx2_cgeqrf_small(m, n, a, lda, tau, work, lwork, info);
  if constexpr (std::is_same_v<T, zelk_complex_double>)
    zelk_lapack_ps_avx2_zgeqrf_small(m, n, a, lda, tau, work, lwork, info);
}

// C := (I - tau·v·v')·C for a matrix of `rows` rows and `cols` columns.
void reflect_rows(std::vector<wide> &c, int64_t rows, int64_t cols, const std::vector<wide> &v, wide tau) {
  // v'·c must be summed over the whole column before any of its elements changes, as the sum needs
  // the old ones.
  for (int64_t j = 0; j < cols; ++j) {
    wide sum = 0;
    for (int64_t i = 0; i < rows; ++i) sum += std::conj(v[i]) * c[i + j * rows];
    for (int64_t i = 0; i < rows; ++i) c[i + j * rows] -= tau * v[i] * sum;
  }
}
// C := C·(I - tau·v·v').
void reflect_columns(std::vector<wide> &c, int64_t rows, int64_t cols, const std::vector<wide> &v, wide tau) {
  for (int64_t i = 0; i < rows; ++i) {
    wide sum = 0;
    for (int64_t j = 0; j < cols; ++j) sum += c[i + j * rows] * v[j];
    for (int64_t j = 0; j < cols; ++j) c[i + j * rows] -= tau * sum * std::conj(v[j]);
  }
}

template <class T> double distance(const std::vector<wide> &want, const T *got, int64_t rows, int64_t ld) {
  long double most = 0;
  for (size_t at = 0; at < want.size(); ++at) {
    // want has no gaps while got has ld elements from column to column, so the position is split
    // into row and column. With rows = 0 want is empty and the division never happens.
    const long double d = std::abs(want[at] - wide_of(got[at % rows + at / rows * ld]));
    if (!(d <= most)) most = d;
  }
  return most;
}

} // namespace

TEST(qr, factors_multiply_to_the_matrix) {
  for_each_type([](auto type) {
    using T = decltype(type);
    const int smallest = std::numeric_limits<real_of<T>>::min_exponent;
    for (const auto &[m, n] : std::initializer_list<std::pair<int64_t, int64_t>>{{0, 0},
                                                                                 {1, 1},
                                                                                 {2, 2},
                                                                                 {3, 3},
                                                                                 {4, 4},
                                                                                 {5, 5},
                                                                                 {6, 6},
                                                                                 {1, 4},
                                                                                 {4, 1},
                                                                                 {7, 3},
                                                                                 {3, 7},
                                                                                 {0, 2},
                                                                                 {33, 20},
                                                                                 {20, 33},
                                                                                 {40, 40}}) {
      for (const double scale : {1.0, std::ldexp(1.0, smallest - 2)}) { // the smallest ones are subnormal
        const int64_t lda = m + 2, steps = std::min(m, n), lwork = 0;
        std::vector<T> before = rough_numbers<T>(lda * n, m + n);
        for (T &x : before) x = product_of(x, zelk::test::number<T>(scale));
        for (int64_t i = 0; i < m && n > 2; ++i) before[i + lda] = {}; // no reflector here
        guarded<T> a(before), tau(steps), work(std::max<int64_t>(1, n));
        int64_t info = 5;
        factor<T>(&m, &n, a, &lda, tau, work, &lwork, &info);
        EXPECT_EQ(info, 0);
        if (m > 0) {
          EXPECT_EQ(wide_of(T(work[0])), wide(std::max<int64_t>(1, n)));
        }
        std::vector<wide> product(m * n), want(m * n);
        for (int64_t j = 0; j < n; ++j) {
          for (int64_t i = 0; i < m; ++i) {
            // The part on and above the diagonal is R; what lies below belongs to the reflectors
            // and starts as zero here.
            if (i <= j) product[i + j * m] = wide_of(T(a[i + j * lda]));
            want[i + j * m] = wide_of(before[i + j * lda]);
          }
        }
        // The matrix is H(0)·H(1)···R, so the last reflector goes first. Its leading 1 isn't
        // stored, because that place holds the diagonal of R.
        for (int64_t k = steps; k-- > 0;) {
          std::vector<wide> v(m);
          v[k] = 1;
          for (int64_t i = k + 1; i < m; ++i) v[i] = wide_of(T(a[i + k * lda]));
          reflect_rows(product, m, n, v, wide_of(T(tau[k])));
          EXPECT_EQ(wide_of(T(a[k + k * lda])).imag(), 0);
        }
        const double error = distance(product, before.data(), m, lda) / scale;
        // Subnormal numbers keep fewer bits, hence the much wider bound for the small scale.
        EXPECT_LE(error, scale == 1 ? 30 * (m + 1) * precision<T>() : 0.2 * (m + 1)) << m << " " << n << " " << scale;
        if (m > 0) {
          const int64_t query = -1;
          guarded<T> asked(1);
          // A query with lwork = -1 must manage without matrix and tau, and answers in the first
          // element of work.
          factor<T>(&m, &n, nullptr, &lda, nullptr, asked, &query, &info);
          EXPECT_EQ(wide_of(T(asked[0])), wide(std::max<int64_t>(1, n)));
        }
      }
    }
  });
}

// Complex vectors are multiplied by one reciprocal, whose products with the elements' real parts are fused.
TEST(qr, complex_vectors_in_bits) {
  for_each_type([](auto type) {
    using T = decltype(type);
    if constexpr (is_complex<T>) {
      const int64_t m = 20, n = 1, lwork = 0;
      const std::vector<T> before = rough_numbers<T>(m, 3);
      guarded<T> a(before), tau(1), work(1);
      int64_t info = 0;
      factor<T>(&m, &n, a, &m, tau, work, &lwork, &info);
      // a[0] holds the new diagonal and before[0] the old one, so c + di is their difference, by
      // whose reciprocal the vector is multiplied.
      const auto c = before[0].re - a[0].re, d = before[0].im;
      ASSERT_GE(std::fabs(c), std::fabs(d)); // as the diagonal has the other sign
      // Reciprocal without squares of c and d: for 4 + 3i, r = 0.75, re = 1 / (2.25 + 4) = 0.16
      // and im = -0.12, which is (4 - 3i) / 25. With |d| no larger than |c|, r stays within 1.
      const auto r = d / c, re = 1 / std::fma(r, d, c), im = -r * re;
      for (int64_t i = 1; i < m; ++i) {
        const T x = before[i];
        EXPECT_EQ(a[i].re, std::fma(re, x.re, -(im * x.im)));
        EXPECT_EQ(a[i].im, std::fma(im, x.re, re * x.im));
      }
    }
  });
}

// The reciprocals of the largest numbers are subnormal.
TEST(qr, huge_numbers_where_tiny_ones_are_flushed) {
  using c = zelk_complex_float;
  const unsigned before = _mm_getcsr();
  for (const int64_t m : {1, 2}) {
    const int64_t n = 1, lwork = 0;
    // With s = 1e38 the column is (si, s) of length √2·s, and the diagonal becomes -√2·s. The
    // vector element is then s / (si + √2·s) = (√2 - i) / 3. A complex column of one element still
    // needs a reflector, which turns si into -s.
    c a[] = {{0, 1e38f}, {1e38f, 0}}, tau, work;
    int64_t info = 0;
    _mm_setcsr(0x9fc0);
    factor<c>(&m, &n, a, &m, &tau, &work, &lwork, &info);
    // The saved mode returns before the checks, so only the call runs under the changed one.
    _mm_setcsr(before);
    EXPECT_NEAR(a[0].re / 1e38f, -std::sqrt(float(m)), 1e-6);
    EXPECT_NEAR(tau.re, 1, 1e-6);
    if (m == 2) {
      EXPECT_NEAR(a[1].re, std::sqrt(2.f) / 3, 1e-6);
      EXPECT_NEAR(a[1].im, -1 / 3.f, 1e-6);
    }
  }
}

TEST(qr, a_nan_reaches_the_diagonal) {
  for_each_type([](auto type) {
    using T = decltype(type);
    const int64_t m = 4, n = 1, lwork = 0;
    for (int64_t place = 0; place < m; ++place) {
      std::vector<T> column = rough_numbers<T>(m, 3);
      column[place] = zelk::test::number<T>(NAN);
      guarded<T> a(column), tau(1), work(1);
      int64_t info = 0;
      factor<T>(&m, &n, a, &m, tau, work, &lwork, &info);
      // Searching for a largest element by comparison could lose the NaN, so each place is tried
      // in turn.
      EXPECT_TRUE(std::isnan(wide_of(T(a[0])).real())) << place;
    }
  });
}

TEST(qr, panels_with_w_and_y) {
  for (const bool right : {true, false}) {
    for (const auto &[m, n] : std::initializer_list<std::pair<int64_t, int64_t>>{
             {1, 1}, {5, 1}, {2, 2}, {7, 3}, {40, 32}, {50, 33}, {60, 60}, {0, 0}}) {
      const int64_t lda = m + 1, ldw = m + 2, ldy = m + 3;
      const std::vector<double> before = rough_numbers<double>(lda * n, n);
      // W and Y start as NaN and are read in full below, so the routine must write their zeros
      // too.
      guarded<double> a(before), w(nans<double>(ldw * n)), y(nans<double>(ldy * n));
      (right ? zelk_lapack_ps_avx2_dgeqrwy : zelk_lapack_ps_avx2_dgeqlwy)(m, n, a, lda, w, ldw, y, ldy);
      // (I - W·Y')·triangle
      std::vector<wide> product(m * n);
      for (int64_t j = 0; j < n; ++j) {
        std::vector<long double> column(m), sums(n);
        for (int64_t i = 0; i < m; ++i) {
          // The triangle is R at the top for the first routine and L at the bottom for the second:
          // with m = 7 and n = 3, column 0 of L begins in row 4 and column 2 in row 6.
          if (right ? i <= j : i >= m - n + j) column[i] = a[i + j * lda];
          for (int64_t k = 0; k < n; ++k) sums[k] += y[i + k * ldy] * column[i];
        }
        for (int64_t i = 0; i < m; ++i) {
          // Needs the finished sums of Y'·column, which is why it waits for a loop of its own.
          for (int64_t k = 0; k < n; ++k) column[i] -= w[i + k * ldw] * sums[k];
          product[i + j * m] = column[i];
        }
      }
      EXPECT_LE(distance(product, before.data(), m, lda), 1e-14 * (m + 1)) << right << m << " " << n;
    }
  }
}

template <class T> static void check_reflector(void(*reflect) ZELK_LARFX_ARGS(T)) {
  for (const char side : {'l', 'R'}) {
    for (const int64_t order : {1, 2, 3, 8, 9, 10, 11, 30}) {
      for (const int64_t others : {0, 1, 5, 17}) {
        const int64_t m = side == 'l' ? order : others, n = side == 'l' ? others : order, ldc = m + 1;
        const std::vector<T> v = rough_numbers<T>(order, 3), before = rough_numbers<T>(ldc * n, order);
        const T tau = zelk::test::number<T>(0.7, 0.3), zero{};
        guarded<T> c(before), vector(v), work(others);
        // A tau of 0 means the identity: c keeps its bits, and work, here null, isn't needed.
        reflect(&side, &m, &n, vector, &zero, c, &ldc, nullptr);
        EXPECT_TRUE(same_bits(c.values(), before));
        reflect(&side, &m, &n, vector, &tau, c, &ldc, work);
        std::vector<wide> want(m * n), wide_v;
        // v counts as a whole, its first element included; no 1 is implied as in the factors.
        for (const T &x : v) wide_v.push_back(wide_of(x));
        for (int64_t at = 0; at < m * n; ++at) want[at] = wide_of(before[at % m + at / m * ldc]);
        side == 'l' ? reflect_rows(want, m, n, wide_v, wide_of(tau))
                    : reflect_columns(want, m, n, wide_v, wide_of(tau));
        EXPECT_LE(distance<T>(want, c, m, ldc), 40 * order * precision<T>()) << side << order << " " << others;
      }
    }
  }
}
TEST(reflectors, one) {
  check_reflector<double>(zelk_lapack_ps_avx2_dlarfx);
  check_reflector<zelk_complex_float>(zelk_lapack_ps_avx2_clarfx);
}

template <class T> static void check_two(void(*reflect) ZELK_APPLY_2HV_ARGS(T)) {
  for (const int64_t m : {2, 3, 6, 7, 30, 66, 67}) {
    for (const int64_t rows : {0, 1, 3, 4, 13, 23, 48}) {
      const int64_t ldc = rows + 1, ldv = m + 1;
      const std::vector<T> v = rough_numbers<T>(ldv + m, m), before = rough_numbers<T>(ldc * (m + 1), 5);
      guarded<T> c(before), vectors(v);
      reflect(c, vectors, &m, &rows, &ldc, &ldv);
      std::vector<wide> want(rows * (m + 1));
      for (size_t at = 0; at < want.size(); ++at) want[at] = wide_of(before[at % rows + at / rows * ldc]);
      for (const int which : {0, 1}) {
        std::vector<wide> u(m + 1);
        // Element 0 of a stored vector is its tau, and a 1 takes its place in u. The first vector
        // covers columns 1 to m and the second columns 0 to m - 1: with m = 3, u is (0, 1, v1, v2)
        // and then (1, v1, v2, 0), from two different v. They overlap, so the order of the two
        // passes matters.
        for (int64_t k = 0; k < m; ++k) u[k + 1 - which] = k == 0 ? 1 : wide_of(v[k + which * ldv]);
        // tau goes in conjugated, unlike in check_reflector.
        reflect_columns(want, rows, m + 1, u, std::conj(wide_of(v[which * ldv])));
      }
      EXPECT_LE(distance<T>(want, c, std::max<int64_t>(1, rows), ldc), 100 * m * m * precision<T>())
          << m << " " << rows;
    }
  }
}
TEST(reflectors, two_in_one_pass) {
  check_two<double>(zelk_lapack_ps_avx2_dapply_2hv);
  check_two<zelk_complex_double>(zelk_lapack_ps_avx2_zapply_2hv);
}
