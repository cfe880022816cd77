// Factors L·U and the solves with them.
#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "tests/support/elements.h"
#include "tests/support/guarded.h"
#include "tests/support/matrix.h"
#include "zelk_avx2/lapack_lu.h"

using namespace zelk;
using namespace zelk::test;

// Tests the small-order LU routines: factors with and without row exchanges, the solves that use
// them, and inverses. The wrappers lead from an element type to its routine, so that one generic
// body serves several types. A matrix passes through getrf or getrfnp, which leave the factors in
// its place, and these go on to getrs or invert. Real factors must match those of plain_factor bit
// for bit, solutions are held against a known x, and inverses are multiplied by the matrix.
// Storage runs column by column, and pivot numbers start at 1.
static void getrf ZELK_GETRF_ARGS(float) { zelk_lapack_ps_avx2_sgetrf_small(m, n, a, lda, ipiv, info); }
static void getrf ZELK_GETRF_ARGS(double) { zelk_lapack_ps_avx2_dgetrf_small(m, n, a, lda, ipiv, info); }
static void getrf ZELK_GETRF_ARGS(zelk_complex_float) { zelk_lapack_ps_avx2_cgetrf_small(m, n, a, lda, ipiv, info); }
static void getrf ZELK_GETRF_ARGS(zelk_complex_double) { zelk_lapack_ps_avx2_zgetrf_small(m, n, a, lda, ipiv, info); }
// Callers name T themselves: a guarded<T> argument turns into a pointer only by conversion, which
// template deduction doesn't look at. The getrf overloads above need no such help, because
// overload resolution does.
template <class T> static void getrfnp ZELK_GETRFNP_ARGS(T) {
  if constexpr (std::is_same_v<T, float>) zelk_lapack_ps_avx2_sgetrfnp_small(m, n, a, lda, info);
  if constexpr (std::is_same_v<T, double>) zelk_lapack_ps_avx2_dgetrfnp_small(m, n, a, lda, info);
  if constexpr (std::is_same_v<T, zelk_complex_float>) zelk_lapack_ps_avx2_cgetrfnp_small(m, n, a, lda, info);
  if constexpr (std::is_same_v<T, zelk_complex_double>) zelk_lapack_ps_avx2_zgetrfnp_small(m, n, a, lda, info);
}
// Without exchanges where ipiv is null.
template <class T> static void invert ZELK_GETRI_ARGS(T) {
#define INVERT(E, t)                                                                                                   \
  if constexpr (std::is_same_v<T, E>) {                                                                                \
    if (ipiv)                                                                                                          \
      zelk_lapack_ps_avx2_##t##getri_small(n, a, lda, ipiv, work, lwork, info);                                        \
    else                                                                                                               \
      zelk_lapack_ps_avx2_##t##getrinp_small(n, a, lda, work, lwork, info);                                            \
  }
  INVERT(float, s)
  INVERT(double, d)
  INVERT(zelk_complex_float, c)
  INVERT(zelk_complex_double, z)
}
#define FORWARD trans, n, nrhs, a, lda, ipiv, b, ldb, info
static void getrs ZELK_GETRS_ARGS(float) { zelk_lapack_ps_avx2_sgetrs_small(FORWARD); }
static void getrs ZELK_GETRS_ARGS(double) { zelk_lapack_ps_avx2_dgetrs_small(FORWARD); }
static void getrs ZELK_GETRS_ARGS(zelk_complex_float) { zelk_lapack_ps_avx2_cgetrs_small(FORWARD); }
static void getrs ZELK_GETRS_ARGS(zelk_complex_double) { zelk_lapack_ps_avx2_zgetrs_small(FORWARD); }

// The elimination step after step, for real types.
template <class T>
static int64_t plain_factor(int64_t m, int64_t n, std::vector<T> &a, int64_t lda, std::vector<int64_t> &ipiv) {
  int64_t info = 0;
  for (int64_t j = 0; j < std::min(m, n); ++j) {
    int64_t p = j;
    for (int64_t i = j + 1; i < m; ++i) {
      // Strictly greater, so the first of equal magnitudes stays the pivot. A comparison with NaN
      // is false: a NaN further down is passed over, and one on the diagonal stays.
      if (std::fabs(a[i + j * lda]) > std::fabs(a[p + j * lda])) p = i;
    }
    ipiv[j] = p + 1;
    const T d = a[p + j * lda];
    if (d == 0) {
      // Only the first zero pivot is reported, counted from 1, and elimination goes on behind it.
      if (!info) info = j + 1;
    } else {
      // Whole rows change places, the columns left of j included, so that the multipliers stored
      // there move with their rows.
      for (int64_t k = 0; k < n; ++k) std::swap(a[j + k * lda], a[p + k * lda]);
      // Division and multiplication by the reciprocal round differently, and the factors are
      // compared in bits, so the choice has to be that of the routine. Pivots up to the smallest
      // normal number divide, since the reciprocal of a subnormal one can overflow. So does the
      // last multiplier of a square matrix up to order 4: with n = 4 that is step j = 2, where
      // only row 3 is left below.
      const bool divides = !(std::fabs(d) > std::numeric_limits<T>::min()) || (m == n && n <= 4 && j == n - 2);
      for (int64_t i = j + 1; i < m; ++i) a[i + j * lda] = divides ? a[i + j * lda] / d : a[i + j * lda] * (1 / d);
    }
    for (int64_t k = j + 1; k < n; ++k) {
      // Fused, with one rounding for product and sum; two roundings could change the last bits.
      // Column j must already hold the multipliers here.
      for (int64_t i = j + 1; i < m; ++i) a[i + k * lda] = std::fma(-a[i + j * lda], a[j + k * lda], a[i + k * lda]);
    }
  }
  return info;
}

TEST(lu, real_factors_are_those_of_plain_elimination) {
  const auto check = [](auto type) {
    using T = decltype(type);
    struct {
      int64_t m, n;
    } shapes[] = {{1, 1}, {2, 2}, {3, 3},   {4, 4},   {5, 5},   {7, 7},     {8, 8},    {9, 3},
                  {3, 9}, {0, 5}, {31, 17}, {64, 64}, {65, 80}, {100, 100}, {131, 70}, {2, 4}};
    for (const auto [m, n] : shapes) {
      for (bool singular : {false, true}) {
        const int64_t lda = m + 3;
        // Without the gap behind the last column.
        std::vector<T> a = rough_numbers<T>(n ? lda * (n - 1) + m : 0, m + 7 * n);
        if (singular) // two equal rows, a column of zeros and a negligible pivot
          for (int64_t j = 0; j < n; ++j) {
            // Column 1 stays zero through step 0, so step 1 finds no pivot and info becomes 2
            // unless step 0 failed already. Column 3 shrinks towards the smallest normal number,
            // at and below which plain_factor divides.
            for (int64_t i = 0; i < m; ++i) {
              if (j == 1) a[i + j * lda] = 0;
              if (j == 3) a[i + j * lda] *= std::numeric_limits<T>::min() / 4;
            }
            if (m > 2) a[m - 1 + j * lda] = a[j * lda];
          }
        guarded<T> got(a, 3);
        guarded<int64_t> ipiv(std::min(m, n));
        int64_t info = 5;
        getrf(&m, &n, got, &lda, ipiv, &info);
        std::vector<int64_t> expected(std::min(m, n));
        EXPECT_EQ(info, plain_factor(m, n, a, lda, expected));
        EXPECT_EQ(ipiv.values(), expected);
        // The three gap rows between the columns are part of the comparison, so a write into them
        // shows.
        EXPECT_TRUE(same_bits(got.values(), a)) << m << " x " << n;
      }
    }
  };
  check(float{});
  check(double{});
}

TEST(lu, solves_with_every_form) {
  for_each_type([](auto type) {
    using T = decltype(type);
    for (int64_t n : {1, 2, 3, 4, 5, 6, 7, 8, 9, 16, 33, 70}) {
      for (int64_t nrhs : {1, 3, 4, 5, 21, 66}) {
        if (n > 9 && nrhs > 21) continue;
        const int64_t lda = n + 1, ldb = n + 2;
        std::vector<T> a = rough_numbers<T>(lda * (n - 1) + n, n);
        // The row is (5i + 2) mod n: for n = 4, columns 0 to 3 get the element in rows 2, 3, 0 and
        // 1.
        for (int64_t i = 0; i < n; ++i) a[(i * 5 + 2) % n + i * lda] = number<T>(n, 2); // off the diagonal: rows change
        guarded<T> factors(a);
        guarded<int64_t> ipiv(n);
        int64_t info = 5;
        getrf(&n, &n, factors, &lda, ipiv, &info);
        ASSERT_EQ(info, 0);
        for (char letter : {'N', 't', 'C'}) {
          const std::vector<T> x = whole_numbers<T>(ldb * (nrhs - 1) + n, 3);
          const std::vector<T> b =
              multiplied<T>(n, nrhs, n, number<T>(1), {a.data(), lda, letter}, {x.data(), ldb}, number<T>(0), x, ldb);
          guarded<T> solved(b);
          getrs(&letter, &n, &nrhs, factors, &lda, ipiv, solved, &ldb, &info);
          EXPECT_EQ(info, 0);
          const std::vector<T> got = solved.values();
          double worst = 0;
          // Runs over the two gap rows between the columns too, where solved must hold the
          // elements of x as well.
          for (size_t i = 0; i < got.size(); ++i) {
            const T difference = sum_of(got[i], product_of(x[i], number<T>(-1)));
            for (int p = 0; p < parts<T>; ++p)
              worst = std::max(worst, std::fabs(double(reinterpret_cast<const real_of<T> *>(&difference)[p])));
          }
          EXPECT_LT(worst, 100 * n * std::numeric_limits<real_of<T>>::epsilon()) << letter << n << " " << nrhs;
          if (n < 8) continue;
          const int64_t one = 1; // from order 8 on, a column doesn't depend on the others
          guarded<T> alone(std::vector<T>(b.begin(), b.begin() + n));
          getrs(&letter, &n, &one, factors, &lda, ipiv, alone, &ldb, &info);
          EXPECT_TRUE(same_bits(alone.values(), std::vector<T>(got.begin(), got.begin() + n))) << letter << n;
        }
      }
    }
  });
}

// Solves with a diagonal matrix and all right-hand sides equal.
template <class T>
static std::vector<T> solve_diagonal(std::vector<T> d, std::vector<T> column, int64_t nrhs, char letter = 'N') {
  const int64_t n = d.size();
  std::vector<T> a(n * n), b;
  std::vector<int64_t> ipiv(n);
  for (int64_t i = 0; i < n; ++i) {
    a[i + i * n] = d[i];
    ipiv[i] = i + 1;
  }
  for (int64_t j = 0; j < nrhs; ++j) b.insert(b.end(), column.begin(), column.end());
  int64_t info = 5;
  getrs(&letter, &n, &nrhs, a.data(), &n, ipiv.data(), b.data(), &n, &info);
  return b;
}

TEST(lu, quotients_follow_order_and_place) {
  // 5 / 3 rounds to 1.6666666666666667, while 1 / 3 is rounded down first and five times that
  // gives 1.6666666666666665. The two must differ, or the checks below couldn't tell which way was
  // taken.
  const double by_reciprocal = 5 * (1 / 3.0), divided = 5 / 3.0;
  ASSERT_NE(by_reciprocal, divided);
  for (char letter : {'N', 'T'}) {
    EXPECT_EQ(solve_diagonal<double>({3}, {5}, 1, letter)[0], by_reciprocal);
    // The solutions lie one behind another, three elements each, so 0, 3 and 6 are the first
    // elements of three equal systems. The first two multiply by the reciprocal and the third
    // divides.
    const auto three = solve_diagonal<double>({3, 1, 1}, {5, 0, 0}, 3, letter);
    EXPECT_EQ(three[0], by_reciprocal);
    EXPECT_EQ(three[3], by_reciprocal);
    EXPECT_EQ(three[6], divided);
  }
  const auto eight = solve_diagonal<double>({3, 1, 1, 1, 1, 1, 1, 3}, {5, 0, 0, 0, 0, 0, 0, 5}, 1);
  EXPECT_EQ(eight[0], divided);
  EXPECT_EQ(eight[7], by_reciprocal);

  // 25 / (3 + 4i) is exactly 3 - 4i; the expected real part is the next double above 3, so the
  // rounding on the routine's own way is pinned as well.
  const auto complex = solve_diagonal<zelk_complex_double>({{3, 4}}, {{25, 0}}, 1);
  EXPECT_EQ(complex[0].re, 3.0000000000000004);
  EXPECT_EQ(complex[0].im, -4);
}

TEST(lu, pivots_at_the_ends_of_the_range) {
  // 2^-1030 has no finite reciprocal, and the squares of the others leave the range.
  for (int64_t nrhs : {1, 2, 3}) {
    // Quotients of subnormal numbers, here 2^-1040 / 2^-1030 = 2^-10. A detour over the reciprocal
    // 2^1030 would end in infinity, as double stops short of 2^1024.
    EXPECT_EQ(solve_diagonal<double>({0x1p-1030, 1}, {0x1p-1040, 1}, nrhs)[0], 0x1p-10);
    EXPECT_EQ(solve_diagonal<float>({0x1p-130f}, {0x1p-132f}, nrhs)[0], 0.25f);
    for (double size : {0x1.8p1023, 0x1p-1030}) {
      const auto x = solve_diagonal<zelk_complex_double>({{size, size}}, {{size, 0}}, nrhs, 'T')[0];
      EXPECT_NEAR(x.re, 0.5, 1e-15);
      EXPECT_NEAR(x.im, -0.5, 1e-15);
    }
  }
  const int64_t m = 2, n = 1;
  int64_t ipiv, info;
  // With s for size, the pivot stays in the first row, because |re| + |im| is 2s there against s
  // below. For 1.2e308 that sum is infinite already. The multiplier is s / (s + si) = 1 / (1 + i)
  // = 0.5 - 0.5i.
  for (double size : {1.2e308, 0x1p-1070}) {
    zelk_complex_double a[] = {{size, size}, {size, 0}};
    zelk_lapack_ps_avx2_zgetrf_small(&m, &n, a, &m, &ipiv, &info);
    EXPECT_EQ(a[1].re, 0.5);
    EXPECT_EQ(a[1].im, -0.5);
  }
}

TEST(lu, inverses_of_infinite_numbers) {
  const float inf = std::numeric_limits<float>::infinity();
  for_each_type([&](auto type) {
    using T = decltype(type);
    if constexpr (is_complex<T>) {
      // An infinite part makes the inverse zero, with either sign. Dividing the conjugate by the
      // squared modulus would give infinity over infinity, a NaN.
      for (const T x : {T{inf, 0}, T{-inf, 1}, T{1, inf}}) {
        const int64_t n = 1;
        int64_t ipiv = 1, info = 5;
        T a = x, work;
        invert<T>(&n, &a, &n, &ipiv, &work, &n, &info);
        EXPECT_EQ(info, 0);
        EXPECT_TRUE(a.re == 0 && a.im == 0) << x.re << " " << x.im;
      }
    }
  });
}

// A negative zero in the first pivot's reciprocal meets products that cancel each other.
TEST(lu, signs_of_exact_zeros_in_inverses) {
  for_each_type([](auto type) {
    using T = decltype(type);
    if constexpr (is_complex<T>) {
      const int64_t n = 7;
      // The arrays are factors already: the identity but for a pivot p, l below it and u = 2 - 2i
      // beside it. The first element of the inverse is (1 + u·l) / p. In the first case u·l = -4,
      // so it is -3 / -2 = 1.5; in the second u·l = 4, and 5 / 2i = -2.5i. The other part must be
      // a positive zero.
      const struct {
        bool exchanges;
        T pivot, l, result;
      } cases[] = {{true, {-2, 0}, {-1, -1}, {1.5, 0}}, {false, {-0., 2}, {1, 1}, {0, -2.5}}};
      for (const auto &one : cases) {
        std::vector<T> a(n * n), work(n);
        std::vector<int64_t> ipiv;
        for (int64_t i = 0; i < n; ++i) {
          a[i * (n + 1)] = {1, 0};
          ipiv.push_back(i + 1);
        }
        a[0] = one.pivot;
        a[1] = one.l;
        a[n] = {2, -2};
        int64_t info = 5;
        invert<T>(&n, a.data(), &n, one.exchanges ? ipiv.data() : nullptr, work.data(), &n, &info);
        EXPECT_TRUE(same_bits(a[0], one.result)) << one.exchanges;
      }
    }
  });
}

TEST(lu, nan_and_ties) {
  const double nan = std::numeric_limits<double>::quiet_NaN();
  const int64_t n = 3, one = 1;
  int64_t ipiv[3], info;
  const auto pivot_of = [&](std::vector<double> column) {
    zelk_lapack_ps_avx2_dgetrf_small(&n, &one, column.data(), &n, ipiv, &info);
    return ipiv[0];
  };
  EXPECT_EQ(pivot_of({1, -1, 1}), 1);
  EXPECT_EQ(pivot_of({1, 2, -2}), 2);
  EXPECT_EQ(pivot_of({1, nan, 2}), 3);
  EXPECT_EQ(pivot_of({nan, 5, 2}), 1);
  EXPECT_EQ(info, 0);
  // |re| + |im|, not the modulus.
  zelk_complex_double a[] = {{3, 0}, {2, 2}, {1, 0}};
  // The sums are 3, 4 and 1, so row 2 wins; by modulus, 3 would beat 2.83 and row 1 would.
  zelk_lapack_ps_avx2_zgetrf_small(&n, &one, a, &n, ipiv, &info);
  EXPECT_EQ(ipiv[0], 2);
}

TEST(lu, wrong_arguments_are_reported) {
  // A negative info names the first wrong argument by its place: trans is 1, n 2, nrhs 3, lda 5
  // and ldb 8. So n = -1 with ldb = 0 gives -2, and lda must be at least 1 even where n is 0.
  struct {
    char trans;
    int64_t n, nrhs, lda, ldb, info;
  } cases[] = {{'X', 1, 1, 1, 1, -1}, {'N', -1, 1, 1, 0, -2}, {'N', 1, -1, 1, 1, -3}, {'N', 2, 1, 1, 2, -5},
               {'c', 0, 1, 0, 1, -5}, {'n', 2, 1, 2, 1, -8},  {'t', 0, 1, 1, 1, 0},   {'N', 1, 0, 1, 1, 0}};
  for (const auto &one : cases) {
    int64_t info = 5;
    zelk_lapack_ps_avx2_dgetrs_small(&one.trans, &one.n, &one.nrhs, nullptr, &one.lda, nullptr, nullptr, &one.ldb,
                                     &info);
    EXPECT_EQ(info, one.info);
  }
}

TEST(lu, inverses) {
  for_each_type([](auto type) {
    using T = decltype(type);
    for (int64_t n : {1, 2, 3, 4, 5, 6, 7, 8, 17, 40, 70}) {
      for (bool exchanges : {false, true}) {
        const int64_t lda = n + 2;
        std::vector<T> a = rough_numbers<T>(lda * (n - 1) + n, n);
        // The chosen elements stand on the diagonal for getrfnp, which makes no exchanges, and on
        // the other diagonal where exchanges must bring them up.
        for (int64_t i = 0; i < n; ++i) a[(exchanges ? n - 1 - i : i) + i * lda] = number<T>(n + 1, -n);
        guarded<T> inverse(a), work(n);
        guarded<int64_t> ipiv(n);
        // Starts at 0, as getrfnp keeps an earlier number when it reports nothing.
        int64_t info = 0;
        if (exchanges)
          getrf(&n, &n, inverse, &lda, ipiv, &info);
        else
          getrfnp<T>(&n, &n, inverse, &lda, &info);
        ASSERT_EQ(info, 0);
        info = 5;
        invert<T>(&n, inverse, &lda, exchanges ? ipiv.data() : nullptr, work, &n, &info);
        EXPECT_EQ(info, 0);
        EXPECT_TRUE(same_bits(work.values()[0], number<T>(n)));
        const auto product =
            multiplied<T>(n, n, n, number<T>(1), {a.data(), lda}, {inverse.values().data(), lda}, number<T>(0), a, lda);
        for (int64_t j = 0; j < n; ++j) {
          for (int64_t i = 0; i < n; ++i) {
            const T rest = sum_of(product[i + j * lda], number<T>(-(i == j)));
            for (int p = 0; p < parts<T>; ++p)
              ASSERT_NEAR((reinterpret_cast<const real_of<T> *>(&rest)[p]), 0,
                          30 * n * std::numeric_limits<real_of<T>>::epsilon())
                  << n << " " << i << " " << j << exchanges;
          }
        }
      }
    }
  });
}

TEST(lu, zero_pivots_and_sizes) {
  // Without exchanges info keeps an earlier number, but for a first pivot of 0 in small orders.
  for (int64_t n : {1, 2, 5, 6}) {
    std::vector<double> a(n * n, 1.0);
    a[0] = 0;
    int64_t info = 7;
    zelk_lapack_ps_avx2_dgetrfnp_small(&n, &n, a.data(), &n, &info);
    EXPECT_EQ(info, n == 6 ? 7 : 1);
    if (n == 2) {
      EXPECT_EQ(a, (std::vector<double>{0, 1, 1, 1}));
    }
  }
  const int64_t query = -1;
  for (int64_t n : {0, 1, 3, 9}) {
    std::vector<zelk_complex_float> a(n * n);
    // Only the last diagonal element is zero, so the inverse fails with info = n and a stays as it
    // was, down to its bits. With n = 0 nothing is reported.
    for (int64_t i = 0; i < n; ++i) a[i * (n + 1)] = {0, i == n - 1 ? 0.f : 2.f};
    const auto before = a;
    std::vector<zelk_complex_float> work(n + 1);
    int64_t info = 7;
    // A query with lwork = -1 gets no matrix and leaves info alone; the size comes back in work[0]
    // and is at least 1.
    zelk_lapack_ps_avx2_cgetri_small(&n, nullptr, &n, nullptr, work.data(), &query, &info);
    EXPECT_EQ(info, 7);
    EXPECT_EQ(work[0].re, std::max<int64_t>(n, 1));
    zelk_lapack_ps_avx2_cgetri_small(&n, a.data(), &n, nullptr, work.data(), &n, &info);
    EXPECT_EQ(info, n ? n : 7);
    EXPECT_TRUE(same_bits(a, before));
  }
}
