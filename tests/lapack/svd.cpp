// Singular values: of small matrices, rebuilt from their parts; roots against bisection in a wider type; joined halves
// against full products.
#include <gtest/gtest.h>

#include <functional>
#include <string>

#include "core/zelk_core_settings.h"
#include "tests/lapack/wide.h"
#include "tests/support/elements.h"
#include "tests/support/guarded.h"
#include "tests/support/matrix.h"
#include "zelk_avx2/lapack_svd.h"

using namespace zelk;
using namespace zelk::test;

namespace {

// What one run leaves behind: `a` is the copy handed to the routine, `u` is m by m, `vt` is n by n
// and `s` holds min(m, n) values. `info` starts at 5 rather than 0, so a routine that does not set
// it fails the check in decompose.
template <class T> struct decomposition {
  guarded<T> a, u, vt;
  guarded<real_of<T>> s;
  int64_t info = 5;
};

// U and VT begin with `before` where the letter says so, else with NaN.
template <class T> decomposition<T> decompose(char job, int64_t m, int64_t n, const std::vector<T> &a, int64_t lda,
                                              const std::vector<T> &before = {}) {
  // With 'Y' a NaN that is not overwritten spoils the later checks, and with 'N' the NaNs must
  // still be there afterwards. `before` fills both U and VT, so it may be given only when m equals
  // n.
  const auto start = [&](int64_t order) { return before.empty() ? nans<T>(order * order) : before; };
  decomposition<T> r = {a, start(m), start(n), guarded<real_of<T>>(std::min(m, n))};
  const int64_t *lwork = nullptr;
  T *work = nullptr;
  // The complex routines take one more pointer, rwork, between lwork and info; for real types the
  // pack is empty. The work pointers are null in both cases.
  const auto run = [&](auto svd, auto... more) {
    svd(&job, &job, &m, &n, r.a, &lda, r.s, &m, r.u, &m, &n, r.vt, &n, work, lwork, more..., &r.info);
  };
  real_of<T> *rwork = nullptr;
  if constexpr (std::is_same_v<T, float>) run(zelk_lapack_ps_avx2_sgesvd_square_small);
  if constexpr (std::is_same_v<T, double>) run(zelk_lapack_ps_avx2_dgesvd_square_small);
  if constexpr (std::is_same_v<T, zelk_complex_float>) run(zelk_lapack_ps_avx2_cgesvd_square_small, rwork);
  if constexpr (std::is_same_v<T, zelk_complex_double>) run(zelk_lapack_ps_avx2_zgesvd_square_small, rwork);
  EXPECT_EQ(r.info, 0);
  return r;
}

// How far the columns of x are from being orthogonal and of length 1.
template <class T> double skew(int64_t n, const T *x) {
  // Compares x^H * x, computed in the wider type, with the identity. x is n by n with stride n.
  // For VT this looks at the columns as well, which is enough: a square matrix with orthonormal
  // columns has orthonormal rows too.
  wide_matrix products(n), identity(n);
  for (int64_t i = 0; i < n; ++i) {
    identity(i, i) = 1;
    for (int64_t j = 0; j < n; ++j) {
      for (int64_t l = 0; l < n; ++l) products(i, j) += std::conj(wide_of(x[l + i * n])) * wide_of(x[l + j * n]);
    }
  }
  return products.distance(identity);
}

} // namespace

TEST(svd, parts_multiply_to_the_matrix) {
  using entry = std::function<double(int64_t i, int64_t j, double rough)>;
  // Each kind makes element (i, j) from its position and a rough number. "one column permuted"
  // puts i - 1.5 into column (i + 1) % 3: order 3 has the magnitudes 1.5, 0.5, 0.5, two of them
  // equal, and larger orders have zero columns from the fourth on. "graded" scales the last
  // element of order 20 by 2^-190, which is below the range of float, and "large" brings squares
  // near 2^200, which is above it.
  const std::pair<const char *, entry> kinds[] = {
      {"rough", [](auto, auto, double x) { return x; }},
      {"zero", [](auto, auto, auto) { return 0; }},
      {"one column permuted", [](int64_t i, int64_t j, auto) { return j == (i + 1) % 3 ? i - 1.5 : 0; }},
      {"rank 1", [](int64_t i, int64_t j, auto) { return (i + 1) * (j - 1.5); }},
      {"zero diagonal", [](int64_t i, int64_t j, double x) { return i == j ? 0 : x; }},
      {"graded", [](int64_t i, int64_t j, double x) { return std::ldexp(x, int(-5 * (i + j))); }},
      {"large", [](auto, auto, double x) { return std::ldexp(x, 100); }},
  };
  for_each_type([&](auto type) {
    using T = decltype(type);
    for (const auto &[name, value] : kinds) {
      for (const auto &[m, n] : std::initializer_list<std::pair<int64_t, int64_t>>{
               {0, 0}, {1, 1}, {2, 2}, {3, 3}, {4, 4}, {5, 5}, {9, 9}, {20, 20}, {3, 2}, {1, 4}, {5, 7}}) {
        // A 3 by 2 case has k = 2: its third row stays NaN and must not be read, yet U must still
        // come out as a full orthogonal matrix of order 3.
        const int64_t k = std::min(m, n), lda = m + 1;
        std::vector<T> before = nans<T>(lda * n); // only the leading block takes part
        random_source random(m + 3 * n);
        double largest = 0;
        for (int64_t j = 0; j < k; ++j) {
          for (int64_t i = 0; i < k; ++i) {
            T &x = before[i + j * lda];
            x = make<T>([&] { return value(i, j, random.rough()); });
            // Errors are measured against the largest element. For the zero matrix this stays 0,
            // so the rebuilt elements must then be exactly 0.
            largest = std::max(largest, double(std::abs(wide_of(x))));
          }
        }
        auto r = decompose<T>('Y', m, n, before, lda);
        // The allowance grows with the order: 60 times the precision for k = 2, 420 times for k =
        // 20.
        const double bound = 20 * (k + 1) * precision<T>();
        EXPECT_LE(skew<T>(m, r.u), bound) << name << m << n;
        EXPECT_LE(skew<T>(n, r.vt), bound) << name << m << n;
        for (int64_t i = 0; i < k; ++i) {
          // The values must descend, and the last is compared with 0, so a negative value or a NaN
          // fails.
          EXPECT_GE(r.s[i], i + 1 < k ? r.s[i + 1] : 0) << name << m << n;
          for (int64_t j = 0; j < k; ++j) {
            wide sum = 0;
            for (int64_t l = 0; l < k; ++l)
              sum += wide_of(r.u[i + l * m]) * (long double)r.s[l] * wide_of(r.vt[l + j * n]);
            EXPECT_LE(std::abs(sum - wide_of(before[i + j * lda])), bound * largest) << name << m << n;
          }
        }
        // Leaving out the vectors must not change a single bit of the values, and U must not be
        // written.
        const auto without = decompose<T>('N', m, n, before, lda);
        EXPECT_TRUE(same_bits(without.s.values(), r.s.values()));
        EXPECT_TRUE(same_bits(without.u.values(), nans<T>(m * m)));
      }
    }
  });
}

TEST(svd, equal_values_keep_their_order) {
  for_each_type([](auto type) {
    using T = decltype(type);
    const auto matrix = [](std::initializer_list<double> values) {
      std::vector<T> all;
      for (const double x : values) all.push_back(zelk::test::number<T>(x));
      return all;
    };
    // The diagonal is 1, -1, 2. Exchanging the 2 with the first value gives the order 3, 2, 1, and
    // the two equal values that remain are not exchanged again. The minus sign goes into U, whose
    // second column is (0, -1, 0), while VT stays free of signs.
    const auto r = decompose<T>('Y', 3, 3, matrix({1, 0, 0, 0, -1, 0, 0, 0, 2}), 3);
    EXPECT_EQ(r.s.values(), (std::vector<real_of<T>>{2, 1, 1}));
    EXPECT_EQ(distance_of(r.u.values(), matrix({0, 0, 1, 0, -1, 0, 1, 0, 0})), 0);
    EXPECT_EQ(distance_of(r.vt.values(), matrix({0, 0, 1, 0, 1, 0, 1, 0, 0})), 0);
  });
}

// With a small letter the rotations are added to what is there.
TEST(svd, continues_given_vectors) {
  for_each_type([](auto type) {
    using T = decltype(type);
    const int64_t n = 4;
    const std::vector<T> a = rough_numbers<T>(n * n, 2), given = rough_numbers<T>(n * n, 3);
    // The run with 'Y' gives the plain factors, the run with 'y' starts from `given`. The
    // rotations reach U from the right and VT from the left, so the second run must give given * U
    // and VT * given. `given` need not be orthogonal for this.
    const auto r = decompose<T>('Y', n, n, a, n), on = decompose<T>('y', n, n, a, n, given);
    for (int64_t i = 0; i < n; ++i) {
      for (int64_t j = 0; j < n; ++j) {
        wide u = 0, vt = 0;
        for (int64_t l = 0; l < n; ++l) {
          u += wide_of(given[i + l * n]) * wide_of(r.u[l + j * n]);
          vt += wide_of(r.vt[i + l * n]) * wide_of(given[l + j * n]);
        }
        EXPECT_LE(std::abs(u - wide_of(on.u[i + j * n])), 100 * precision<T>());
        EXPECT_LE(std::abs(vt - wide_of(on.vt[i + j * n])), 100 * precision<T>());
      }
    }
  });
}

// Columns that begin with two subnormal numbers, and elements whose sums are out of range.
TEST(svd, ends_of_the_range) {
  using z = zelk_complex_double;
  // `tiny` lies below 2^-1022, the smallest normal double, and `most` just below the upper end of
  // the range.
  const double tiny = 0x1p-1060, most = 0x1.fp1023;
  // Elements are stored by columns, and `largest` is the greater singular value. In the first case
  // the tiny column does not count, leaving the length of (3, -4i), which is 5. In the third the
  // first row holds everything: 0.25 + 0.36 + 0.09 = 0.7, hence sqrt(0.7) * most, although 0.5 *
  // most + 0.6 * most already overflows.
  const struct {
    std::vector<z> a;
    double largest;
  } cases[] = {{{{tiny, tiny}, {-tiny, 0}, {3, 0}, {0, -4}}, 5},
               {{{0, 0}, {0, 0}, {most / 2, most / 2}, {0, 0}}, std::sqrt(0.5) * most},
               {{{0.5 * most, 0.6 * most}, {0, 0}, {0.3 * most, 0}, {0, 0}}, std::sqrt(0.7) * most}};
  for (const auto &[a, largest] : cases) {
    const auto r = decompose<z>('Y', 2, 2, a, 2);
    EXPECT_LE(std::max(skew<z>(2, r.u), skew<z>(2, r.vt)), 1e-14);
    EXPECT_NEAR(r.s[0] / largest, 1, 1e-14);
  }
  // This is `most` times a rotation, as 0.36 + 0.64 = 1, so both singular values equal `most`.
  // Checking the smaller one is the stricter test.
  const auto r = decompose<double>('Y', 2, 2, {0.6 * most, -0.8 * most, 0.8 * most, 0.6 * most}, 2);
  EXPECT_LE(std::max(skew<double>(2, r.u), skew<double>(2, r.vt)), 1e-14);
  EXPECT_NEAR(r.s[1] / most, 1, 1e-14);
}

// Rotations that make elements beside the diagonal equal but for some rounding errors: their difference is so small
// that a quotient by it overflows.
TEST(svd, elements_that_differ_by_next_to_nothing) {
  using c = zelk_complex_float;
  // By columns, a[3] is row 3 of column 0 and a[4] is row 0 of column 1. The third column stays
  // zero, so the matrix is singular and U and VT still have to be complete.
  std::vector<c> a(16);
  a[0] = {0, 62};
  a[3] = a[4] = {0, -62};
  a[7] = {124, 0};
  a[13] = {-124, 0};
  a[14] = {0, -124};
  const auto r = decompose<c>('Y', 4, 4, a, 4);
  double squares = 0;
  // The squares of the singular values add up to the squares of the elements: three of size 62 and
  // three of size 124, together 57660.
  for (const float s : r.s.values()) squares += double(s) * s;
  EXPECT_NEAR(squares, 3 * 62 * 62 + 3 * 124 * 124, 0.1);
  EXPECT_LE(std::max(skew<c>(4, r.u), skew<c>(4, r.vt)), 1e-5);
}

// Beside the diagonal of a matrix that is diagonal otherwise a NaN could pass for a small element.
TEST(svd, a_nan_shows) {
  for_each_type([](auto type) {
    using T = decltype(type);
    for (const int64_t n : {2, 3, 5}) {
      for (const double diagonal : {0, 1}) {
        for (const int64_t at : {int64_t(1), n}) { // below the diagonal, above it
          std::vector<T> a(n * n);
          for (int64_t i = 0; i < n; ++i) a[i + i * n] = zelk::test::number<T>(diagonal);
          // Index 1 is row 1 of column 0, index n is row 0 of column 1. The rest beside the
          // diagonal is zero, so this one element is the sole sign that something is wrong.
          a[at] = nans<T>(1)[0];
          const auto r = decompose<T>('N', n, n, a, n);
          EXPECT_TRUE(std::isnan(r.s[0]) || std::isnan(r.s[1])) << n << " " << diagonal << " " << at;
        }
      }
    }
  });
}

// ---- roots ----

namespace {

// sigma - d(origin), by halving.
template <class R>
long double distance_from_pole(const std::vector<R> &d, const std::vector<R> &z, R rho, int64_t i, int64_t origin) {
  // Solves 1 / rho + sum of z[j]^2 / (d[j]^2 - sigma^2) = 0 for sigma = from + x. Working with the
  // distance x from a nearby pole keeps digits that would be lost in sigma itself when the root
  // almost touches the pole.
  const int64_t n = d.size();
  const long double from = d[origin];
  long double low = d[i] - from, high;
  if (i + 1 < n) {
    high = d[i + 1] - from;
  } else {
    // The last root has no pole above it, but its square is at most d^2 + rho * |z|^2 for the
    // largest pole d. This needs `origin` to be the last pole, and the small factor keeps rounding
    // from putting the end below the root.
    long double squares = 0;
    for (const R x : z) squares += (long double)x * x;
    high = std::sqrt(from * from + rho * squares) - from;
    high *= 1.0001L;
  }
  // 130 halvings are far more than the digits of a long double, because a root very close to the
  // pole needs a small error relative to x and not to the interval.
  for (int step = 0; step < 130; ++step) {
    const long double x = (low + high) / 2;
    long double f = 1 / (long double)rho;
    // The denominator is d[j]^2 - sigma^2 split into (d[j] - sigma) * (d[j] + sigma), with `from`
    // subtracted before x. Between two poles f rises from minus to plus infinity, so a negative f
    // means that the root lies above x.
    for (int64_t j = 0; j < n; ++j)
      f += (long double)z[j] * z[j] / (((d[j] - from) - x) * ((long double)d[j] + from + x));
    (f < 0 ? low : high) = x;
  }
  return low;
}

// A secular equation: poles `d` in ascending order, weights `z` and a positive factor `rho`.
// distance_from_pole relies on the order and the sign.
template <class R> struct root_case {
  std::vector<R> d, z;
  R rho;
};

template <class R> void check_roots(void(*solve) ZELK_LASD4_ARGS(R), const root_case<R> &c, const std::string &name) {
  const int64_t n = c.d.size();
  // i counts from 1 as the routine expects, so root i lies between d[i - 1] and d[i], and the last
  // one above d[n - 1].
  for (int64_t i = 1; i <= n; ++i) {
    const std::string where = name + ", root " + std::to_string(i) + " of " + std::to_string(n);
    guarded<R> d(c.d), z(c.z), delta(n), work(n), sigma(1);
    int64_t info = 5;
    solve(&n, &i, d, z, delta, &c.rho, sigma, work, &info);
    ASSERT_EQ(info, 0) << where;
    // With one pole the root has a closed form, and the routine sets both delta and work to 1
    // instead of the differences and sums.
    if (n == 1) {
      EXPECT_NEAR(sigma[0], std::sqrt(d[0] * d[0] + c.rho * z[0] * z[0]), 4 * precision<R>());
      EXPECT_TRUE(delta[0] == 1 && work[0] == 1);
      continue;
    }
    // delta[j] stands for d[j] - sigma: negative at the pole left of the root, positive at the
    // right one. The nearer pole becomes the origin, so that the wanted distance is as small and
    // as exact as possible. The last root has no right pole.
    const bool right = i < n && -delta[i - 1] > delta[i];
    const int64_t near = right ? i : i - 1;
    const long double want = distance_from_pole(c.d, c.z, c.rho, i - 1, near);
    long double error = std::fabs(sigma[0] / (d[near] + want) - 1);
    for (int64_t j = 0; j < n; ++j) {
      // Expected d[j] - sigma and d[j] + sigma, put together from the pole and the distance.
      // Taking them from a rounded sigma would cancel the digits under test. The errors are
      // relative, so the tiny difference at the nearest pole has to be accurate too.
      const long double minus = d[j] - (long double)d[near] - want, plus = d[j] + (long double)d[near] + want;
      for (const long double e : {std::fabs(delta[j] / minus - 1), std::fabs(work[j] / plus - 1)}) {
        if (!(e <= error)) error = e;
      }
    }
    EXPECT_LE(error, 300 * precision<R>()) << where;
  }
}

template <class R> void check_roots(void(*solve) ZELK_LASD4_ARGS(R)) {
  random_source random(7);
  // About 5.4e-6 for float and 2^-32 for double.
  const R tiny = std::sqrt(std::numeric_limits<R>::epsilon()) / 64;
  for (const int64_t n : {1, 2, 3, 4, 5, 9, 17, 40}) {
    for (const std::string kind :
         {"even", "tiny first pole", "tiny weights", "narrow gaps", "small rho", "large rho"}) {
      root_case<R> c = {std::vector<R>(n), std::vector<R>(n), R(0.7)};
      if (kind == "small rho") c.rho = R(1e-3);
      if (kind == "large rho") c.rho = R(1e4);
      R pole = kind == "tiny first pole" ? tiny / 8 : 0, squares = 0;
      for (int64_t j = 0; j < n; ++j) {
        c.d[j] = pole;
        // Gaps follow the pole they are added to: after poles 1 and 2 they are narrow, after pole
        // 3 wide, so poles 1, 2, 3 form one cluster and 4, 5, 6 the next. The factor 1 + pole
        // keeps a narrow gap above the rounding of the pole itself. The 0.01 in the other gaps
        // keeps the poles strictly ascending.
        const bool is_narrow = kind == "narrow gaps" && j % 3; // the narrowest that are worth solving
        const double gap = kind == "even" ? 1 : std::fabs(random.rough()) + 0.01;
        pole += R(is_narrow ? 20 * (1 + pole) * precision<R>() : gap);
        c.z[j] = R(random.rough() + (kind == "even" ? 2 : 0));
        if ((kind == "tiny weights" && j % 2) || (kind == "tiny first pole" && j == 0)) c.z[j] *= tiny;
        squares += c.z[j] * c.z[j];
      }
      // Scales z to length 1, so that rho alone sets how far the last root can move.
      for (R &x : c.z) x /= std::sqrt(squares);
      check_roots(solve, c, kind);
    }
  }
}

} // namespace

// Beside the generated cases stand single ones written with nine digits or in hexadecimal, which
// give back the exact floats. Rounding these numbers further could lose the behaviour they are
// here for.
TEST(secular, roots) {
  check_roots<float>(zelk_lapack_ps_avx2_slasd4);
  check_roots<double>(zelk_lapack_ps_avx2_dlasd4);
  // Near the second root the far poles' constant is lost beside the slopes.
  check_roots<float>(zelk_lapack_ps_avx2_slasd4,
                     {{0.897721708f, 0.897782981f, 0.908921123f, 0.908962488f, 0.911693096f},
                      {-0.143048838f, -0.00116671703f, -0.989700735f, 0.0052653458f, 0.00040795331f},
                      8.7768383f},
                     "large slopes");
  // At the first guess the slope is infinite.
  check_roots<float>(zelk_lapack_ps_avx2_slasd4,
                     {{4.84392156e-14f, 0.623988152f, 1.08726919f, 1.90976548f, 2.81945777f},
                      {0.000183656666f, -0.0017834605f, 0.999950826f, -0.00249014329f, -0.00942943431f},
                      0.114664592f},
                     "tiny pole");
  // Steps go to and fro between two numbers beside the second root.
  check_roots<float>(zelk_lapack_ps_avx2_slasd4,
                     {{0, 0x1.5d23ep-7, 0x1.4d8f16p-2, 0x1.001cd2p0},
                      {0x1.3d39bp-4, 0x1.d76092p-1, -0x1.7cea4cp-2, 0x1.6eb256p-4},
                      0x1.74ae82p-6},
                     "to and fro");
}

// ---- joined halves ----

template <class R> static void check_merge(void(*merge) ZELK_LASD3_ARGS(R)) {
  // `kinds` counts the columns after the first: those with elements in the upper half, in the
  // lower half, and in both. They add up to k - 1, as 0 + 2 + 3 = 5 for k = 6, and k is at most nl
  // + nr + 1.
  struct {
    int64_t nl, nr, sqre, k, kinds[3];
  } const cases[] = {{1, 1, 0, 1, {0, 0, 0}},     {3, 2, 1, 1, {0, 0, 0}},  {3, 2, 0, 2, {1, 0, 0}},
                     {3, 2, 1, 2, {0, 0, 1}},     {4, 5, 1, 6, {0, 2, 3}},  {4, 5, 0, 7, {2, 0, 4}},
                     {4, 5, 1, 8, {3, 4, 0}},     {4, 5, 0, 5, {4, 0, 0}},  {4, 5, 1, 5, {0, 4, 0}},
                     {4, 5, 1, 5, {0, 0, 4}},     {4, 5, 1, 10, {4, 5, 0}}, {20, 23, 1, 40, {12, 13, 14}},
                     {20, 23, 0, 44, {20, 23, 0}}};
  for (const auto &[nl, nr, sqre, k, kinds] : cases) {
    // The strides exceed the sizes by different amounts, so a mix-up of strides or sizes is likely
    // to show.
    const int64_t rows = nl + nr + 1, cols = rows + sqre, ldq = k + 1, ldu = rows + 2, ldvt = cols + 1;
    random_source random(k);
    // With enough columns of only one half, u2 and vt2 are made of unit vectors.
    const bool is_unit = kinds[2] == 0 && kinds[0] <= nl && kinds[1] <= nr;
    std::vector<R> u2(ldu * rows), vt2(ldvt * cols), z(k), d(k);
    // The first column of u2 is the unit vector of the middle row, which belongs to neither half;
    // the columns after it are zero in that row.
    u2[nl] = 1;
    for (int64_t j = 0; j < cols; ++j) vt2[j * ldvt] = is_unit ? j == nl : R(random.rough());
    for (int64_t j = 1; j < k; ++j) {
      const bool upper = j <= kinds[0] || j > kinds[0] + kinds[1], lower = j > kinds[0];
      // Row of the single 1 in unit column j. With nl = 4 and kinds 3, 4, 0, columns 1 to 3 get
      // rows 0 to 2, and column 4 gets row 4 + 4 - 3 = 5, the first below the middle row 4.
      const int64_t one = j <= kinds[0] ? j - 1 : nl + j - kinds[0];
      for (int64_t i = 0; i < cols; ++i) {
        const bool has = i < nl ? upper : i > nl && lower;
        const R left = is_unit ? i == one : R(random.rough()), right = is_unit ? i == one : R(random.rough());
        if (has && i < rows) u2[i + j * ldu] = left;
        // vt2 differs from u2 in two ways: it has a further column when sqre is 1, and its column
        // nl belongs to the upper half.
        if (has || (i == nl && upper)) vt2[j + i * ldvt] = is_unit && i == nl ? 0 : right;
      }
    }
    for (int64_t j = 0; j < k; ++j) {
      z[j] = R(random.rough() * 3);
      // Ascending from 0 with a close pair at each fourth step: 0, 0.3, 0.6, 0.601, 0.901.
      d[j] = j == 0 ? 0 : d[j - 1] + R(j % 4 == 3 ? 1e-3 : 0.3);
    }
    std::vector<int64_t> order(rows);
    for (int64_t j = 0; j < rows; ++j) order[j] = j + 1;
    // The first entry stays 1, because the exchanges begin at index 1, and entries from k on keep
    // their places. With k = 1 the loop does not run, so `below` is not asked for a number out of
    // nothing.
    for (int64_t j = 1; j < k; ++j) std::swap(order[j], order[1 + random.below(k - 1)]);

    // u2 · (z at the top, d on the diagonal) · vt2
    std::vector<long double> want(rows * cols);
    for (int64_t p = 0; p < k; ++p) {
      for (int64_t q = 0; q < k; ++q) {
        // `order` counts from 1 and tells which row and column of the middle matrix belong to
        // column p of u2 and row q of vt2. As order[0] is 1, the row of z belongs to the first
        // column of u2.
        const int64_t from_row = order[p] - 1, from_col = order[q] - 1;
        const long double x = from_row == 0 ? z[from_col] : p == q ? d[from_row] : 0;
        for (int64_t j = 0; j < cols && x != 0; ++j) {
          for (int64_t i = 0; i < rows; ++i) want[i + j * rows] += u2[i + p * ldu] * x * vt2[q + j * ldvt];
        }
      }
    }
    // The sum of the squares in the middle matrix. It sets the scale of the error and must equal
    // the sum of the squared singular values.
    long double squares = 0;
    for (int64_t j = 0; j < k; ++j) squares += (long double)z[j] * z[j] + (long double)d[j] * d[j];

    // The outputs `space`, `u` and `vt` begin as NaN, so elements left unset and then used show up
    // in the product. The inputs are copies, and `want` is ready by now, so the routine may
    // overwrite them.
    guarded<R> values(k), space(nans<R>(ldq * k)), poles(d), u(nans<R>(ldu * rows)), left(u2), vt(nans<R>(ldvt * cols)),
        right(vt2), row(z);
    guarded<int64_t> permutation(order), counts(std::vector<int64_t>{kinds[0], kinds[1], kinds[2], 0});
    int64_t info = 5;
    merge(&nl, &nr, &sqre, &k, values, space, &ldq, poles, u, &ldu, left, &ldu, vt, &ldvt, right, &ldvt, permutation,
          counts, row, &info);
    ASSERT_EQ(info, 0);
    const double bound = 40 * k * precision<R>();
    long double error = 0, found = 0;
    for (int64_t j = 0; j < cols; ++j) {
      for (int64_t i = 0; i < rows; ++i) {
        long double sum = 0;
        for (int64_t l = 0; l < k; ++l) sum += (long double)u[i + l * ldu] * values[l] * vt[l + j * ldvt];
        const long double e = std::fabs(sum - want[i + j * rows]);
        if (!(e <= error)) error = e;
      }
    }
    EXPECT_LE(error, bound * std::sqrt(squares)) << nl << " " << k << " " << kinds[0] << kinds[1] << kinds[2];
    for (int64_t l = 0; l < k; ++l) found += (long double)values[l] * values[l];
    EXPECT_LE(std::fabs(found / squares - 1), bound);
    // Only with unit vectors are u2 and vt2 orthonormal, and only then must u and vt be so. Random
    // factors test the product alone. Starting from -1 on the diagonal leaves the deviation from
    // the identity.
    for (int64_t p = 0; p < k && is_unit; ++p) {
      for (int64_t q = 0; q < k; ++q) {
        long double in_u = -(p == q), in_vt = -(p == q);
        for (int64_t i = 0; i < rows; ++i) in_u += (long double)u[i + p * ldu] * u[i + q * ldu];
        for (int64_t j = 0; j < cols; ++j) in_vt += (long double)vt[p + j * ldvt] * vt[q + j * ldvt];
        EXPECT_LE(std::max(std::fabs(in_u), std::fabs(in_vt)), bound);
      }
    }
  }
}

TEST(merge, joins_halves) {
  check_merge<float>(zelk_lapack_ps_avx2_slasd3);
  check_merge<double>(zelk_lapack_ps_avx2_dlasd3);
}

TEST(merge, reports_bad_arguments) {
  // `position` is the number of the argument that must be reported. With nl = nr = 2, k may be at
  // most 5, ldu and ldu2 must be at least 5, and with sqre = 1 ldvt and ldvt2 at least 6. The
  // fourth case has both nl and k out of range and expects 4, so the finding on k replaces the one
  // on nl.
  struct {
    int64_t nl, nr, sqre, k, ldq, ldu, ldu2, ldvt, ldvt2, position;
  } const cases[] = {{0, 2, 0, 2, 9, 9, 9, 9, 9, 1},  {2, 0, 0, 2, 9, 9, 9, 9, 9, 2},  {2, 2, 2, 2, 9, 9, 9, 9, 9, 3},
                     {0, 2, 0, 0, 9, 9, 9, 9, 9, 4},  {2, 2, 0, 6, 9, 9, 9, 9, 9, 4},  {2, 2, 0, 5, 4, 9, 9, 9, 9, 7},
                     {2, 2, 0, 5, 5, 4, 9, 9, 9, 10}, {2, 2, 1, 5, 5, 5, 4, 9, 9, 12}, {2, 2, 1, 5, 5, 5, 5, 5, 9, 14},
                     {2, 2, 1, 5, 5, 5, 5, 6, 5, 16}};
  for (const auto &c : cases) {
    int64_t info = 5, position = 0;
    const int64_t errors = zelk_core_errors();
    // The arrays are null, so the arguments have to be checked before an element is touched.
    zelk_lapack_ps_avx2_dlasd3(&c.nl, &c.nr, &c.sqre, &c.k, nullptr, nullptr, &c.ldq, nullptr, nullptr, &c.ldu, nullptr,
                               &c.ldu2, nullptr, &c.ldvt, nullptr, &c.ldvt2, nullptr, nullptr, nullptr, &info);
    EXPECT_EQ(info, -c.position);
    EXPECT_STREQ(zelk_core_last_error(&position), "DLASD3");
    EXPECT_EQ(position, c.position);
    // One bad call counts as one error, even when two arguments are wrong.
    EXPECT_EQ(zelk_core_errors(), errors + 1);
  }
}
