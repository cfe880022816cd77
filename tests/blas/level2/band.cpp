// Band routines against products with full matrices, in whole numbers. What must not be read holds NaN: the corners of
// the band, diagonals of ones, imaginary parts of Hermitian ones.
#include <gtest/gtest.h>

#include <limits>

#include "tests/blas/level1/vectors.h"
#include "tests/support/matrix.h"
#include "zelk_avx2/level2.h"

namespace zelk::test {
namespace {

// 0 and -0 are equal, a NaN equals nothing.
template <class T> bool equal(const T &a, const T &b) {
  if constexpr (is_complex<T>)
    return a.re == b.re && a.im == b.im;
  else
    return a == b;
}

// An m by n matrix with kl diagonals below the main one and ku above it, in full and in band storage.
template <class T> struct band_pair {
  // full is column-major with zeros outside the band and feeds the model; band feeds the kernel
  // and is NaN wherever no element is stored.
  std::vector<T> full, band;
  int64_t m, n, kl, ku, lda;

  // The last column ends with its kl + ku + 1 band rows and isn't padded to lda, so band is no
  // longer than a caller has to provide.
  band_pair(int64_t m, int64_t n, int64_t kl, int64_t ku, int64_t lda)
      : full(m * n), band(nans<T>((n - 1) * lda + kl + ku + 1)), m(m), n(n), kl(kl), ku(ku), lda(lda) {
    // Small whole numbers keep sums and products exact, so results can be compared for equality
    // whatever order a kernel adds in.
    const std::vector<T> values = whole_numbers<T>(m * n, 3, 3);
    for (int64_t j = 0; j < n; ++j) {
      // The rows of column j that lie both in the band and in the matrix. With m = 5, kl = 1 and
      // ku = 2, column 3 has rows 1 to 4.
      for (int64_t i = std::max<int64_t>(0, j - ku); i < std::min(m, j + kl + 1); ++i) put(i, j, values[i + j * m]);
    }
  }
  // Writes both forms, so they can't drift apart. Code that wants them to differ goes to full or
  // stored() directly.
  void put(int64_t i, int64_t j, T value) { full[i + j * m] = stored(i, j) = value; }
  // Each column of the matrix is a column of the band with its diagonal element in row ku. With ku
  // = 2 and lda = 4, element (1, 3) is at 2 + 1 - 3 + 12 = 12 and the diagonal (3, 3) at 14. i and
  // j must lie in the band.
  T &stored(int64_t i, int64_t j) { return band[ku + i - j + j * lda]; }
  // Up to the last element that may be read.
  guarded<T> operand() const {
    // Drops the NaNs at the end, recognised by not being equal to themselves, so that the guarded
    // storage stops at the last real element.
    size_t size = band.size();
    while (size > 0 && !equal(band[size - 1], band[size - 1])) --size;
    return guarded<T>(std::vector<T>(band.begin(), band.begin() + size));
  }
};

// The gaps between elements are NaN, so a kernel that reads with a wrong step gets a NaN into its
// result.
template <class T> std::vector<T> spread_out(const std::vector<T> &x, int64_t inc) {
  const int64_t n = x.size();
  std::vector<T> all = nans<T>(elements_needed(n, inc));
  for (int64_t i = 0; i < n; ++i) all[at(i, n, inc)] = x[i];
  return all;
}

struct steps {
  int64_t x, y;
};
// The pairs cover two unit steps, one strided vector on either side, and negative steps.
// check_product also picks beta by them.
static const steps increments[] = {{1, 1}, {1, -2}, {3, 1}, {-1, -1}};
// 26 is wider than any matrix here, so the band also runs past all rows and columns.
static const int64_t orders[] = {1, 2, 3, 5, 8, 13}, widths[] = {0, 1, 2, 3, 5, 8, 26};

// y := alpha * op(A) * x + beta * y, with a NaN in the old y where beta is 0.
template <class T, class Call>
void check_product(const std::vector<T> &full, int64_t m, int64_t n, char letter, const Call &call) {
  // Clearing bit 0x20 makes the letter upper case, so 'n' and 'N' both count as plain.
  const bool plain = (letter & ~0x20) == 'N';
  // A transposed product takes x along the rows of A and gives y along its columns, so the lengths
  // change places.
  const int64_t length_x = plain ? n : m, length_y = plain ? m : n;
  const std::vector<T> x = whole_numbers<T>(length_x, 5), old = whole_numbers<T>(length_y, 6);
  for (steps inc : increments) {
    // Steps 3, 1 get beta = 0 and steps -1, -1 get beta = 1. The two pairs with inc.x = 1 get a
    // general beta.
    const T alpha = number<T>(2, 1), beta = inc.x == 1 ? number<T>(-1, 2) : number<T>(inc.y == 1 ? 0 : 1);
    const std::vector<T> want = multiplied<T>(length_y, 1, length_x, alpha, {full.data(), m, letter},
                                              {x.data(), length_x}, beta, old, length_y);
    const bool clears = same_bits(beta, T{});
    // With beta = 0 the old y is NaN, so that reading it would show in the result. The model still
    // gets the finite old values.
    guarded<T> vx(spread_out(x, inc.x)), vy(spread_out(clears ? nans<T>(length_y) : old, inc.y));
    call(&alpha, vx.data(), &inc.x, &beta, vy.data(), &inc.y);
    const std::vector<T> got = vy.values();
    for (int64_t i = 0; i < length_y; ++i) {
      // The ASSERT leaves only this function; callers wrap the call in ASSERT_NO_FATAL_FAILURE to
      // stop as well and to add their own parameters to the message.
      ASSERT_TRUE(equal(got[at(i, length_y, inc.y)], want[i]))
          << "increments " << inc.x << ' ' << inc.y << " row " << i;
    }
  }
}

template <class T> void check_general(void(*gbmv) ZELK_GBMV_ARGS(T)) {
  for (int64_t n : orders) {
    // Square, wide (from n = 3 on) and tall matrices: n = 8 gives m = 8, 5 and 14.
    for (int64_t m : {n, n / 2 + 1, n + 6}) {
      for (int64_t kl : widths) {
        for (int64_t ku : {kl, int64_t(3)}) {
          // Odd orders get one row of padding, so lda is tested both equal to and larger than the
          // height of the band.
          const band_pair<T> a(m, n, kl, ku, kl + ku + 1 + n % 2);
          const guarded<T> band = a.operand();
          for (char letter : {'n', 'T', 'C', 'x'}) {
            // A letter that is neither N nor T is expected to act as C. The kernel sees the letter
            // itself, the model its meaning.
            const char means = letter == 'x' ? 'C' : letter;
            const auto call = [&](const T *alpha, const T *x, const int64_t *incx, const T *beta, T *y,
                                  const int64_t *incy) {
              gbmv(&letter, &m, &n, &kl, &ku, alpha, band.data(), &a.lda, x, incx, beta, y, incy);
            };
            ASSERT_NO_FATAL_FAILURE(check_product(a.full, m, n, means, call))
                << "m=" << m << " n=" << n << " kl=" << kl << " ku=" << ku << ' ' << letter;
          }
        }
      }
    }
  }
}

template <class T> void check_symmetric(void(*sbmv) ZELK_SBMV_ARGS(T)) {
  for (int64_t n : orders) {
    for (int64_t k : widths) {
      for (char uplo : {'u', 'L'}) {
        const bool upper = uplo == 'u';
        // Only one triangle is stored: its k diagonals lie above the main one for 'u' and below it
        // for 'L'.
        band_pair<T> a(n, n, upper ? 0 : k, upper ? k : 0, k + 1 + n % 2);
        for (int64_t j = 0; j < n; ++j) {
          // Mirror the stored triangle into the other half of full, conjugated, so that the model
          // can use an ordinary product. band stays as it is.
          for (int64_t i = 0; i < j; ++i) {
            if (upper)
              a.full[j + i * n] = conjugate(a.full[i + j * n]);
            else
              a.full[i + j * n] = conjugate(a.full[j + i * n]);
          }
          if constexpr (is_complex<T>) {
            // The diagonal of a Hermitian matrix is real. full gets a zero imaginary part and band
            // a NaN, so a kernel that reads it fails.
            a.full[j + j * n].im = 0;
            a.stored(j, j).im = std::numeric_limits<real_of<T>>::quiet_NaN();
          }
        }
        // The whole band, not operand(): an element with a NaN imaginary part isn't equal to
        // itself, so operand() would cut off the last diagonal element although its real part is
        // needed.
        const guarded<T> band(a.band);
        ASSERT_NO_FATAL_FAILURE(check_product(
            a.full, n, n, 'N',
            [&](const T *alpha, const T *x, const int64_t *incx, const T *beta, T *y, const int64_t *incy) {
              sbmv(&uplo, &n, &k, alpha, band.data(), &a.lda, x, incx, beta, y, incy);
            }))
            << "n=" << n << " k=" << k << ' ' << uplo;
      }
    }
  }
}

// A product, and the solve that undoes it.
template <class T> void check_triangular(void(*tbmv) ZELK_TBMV_ARGS(T), void(*tbsv) ZELK_TBMV_ARGS(T)) {
  for (int64_t n : orders) {
    for (int64_t k : widths) {
      for (const char *uplo : {"U", "l"}) {
        for (const char *diag : {"n", "u", "x"}) {
          // Any diag other than 'n' is expected to mean a diagonal of ones, including the 'x'.
          const bool upper = *uplo == 'U', ones = *diag != 'n';
          band_pair<T> a(n, n, upper ? 0 : k, upper ? k : 0, k + 1 + n % 2);
          for (int64_t j = 0; j < n; ++j) {
            // The diagonal is small and never zero, so the solve can divide by it: 1, 2 + i, 3, 1
            // + i and so on for complex types, without the imaginary parts for real ones.
            a.put(j, j, ones ? number<T>(1) : number<T>(j % 3 + 1, j % 2));
            // An implied diagonal must not be read: full keeps the ones, and the stored elements
            // turn into NaN after put() has written both.
            if (ones) a.stored(j, j) = nans<T>(1)[0];
          }
          const guarded<T> band(a.band);
          for (char letter : {'N', 't', 'C', 'x'}) {
            const char means = letter == 'x' ? 'C' : letter;
            const std::vector<T> x = whole_numbers<T>(n, 5);
            // beta is zero, so the last x only fills the place of the old result.
            const std::vector<T> product =
                multiplied<T>(n, 1, n, number<T>(1), {a.full.data(), n, means}, {x.data(), n}, T{}, x, n);
            for (int64_t inc : {1, 2, -3}) {
              // Runs either routine in place on a fresh copy. Both have the same type, so
              // comparing the pointers is enough to name the one that failed.
              const auto check = [&](auto routine, const std::vector<T> &from, const std::vector<T> &to) {
                guarded<T> v(spread_out(from, inc));
                routine(uplo, &letter, diag, &n, &k, band.data(), &a.lda, v.data(), &inc);
                const std::vector<T> got = v.values();
                for (int64_t i = 0; i < n; ++i) {
                  ASSERT_TRUE(equal(got[at(i, n, inc)], to[i]))
                      << (routine == tbmv ? "product" : "solve") << " n=" << n << " k=" << k << ' ' << uplo << letter
                      << diag << " inc=" << inc << " element " << i;
                }
              };
              ASSERT_NO_FATAL_FAILURE(check(tbmv, x, product));
              // The solve starts from the model's product and not from what tbmv returned, so an
              // error in one can't hide an error in the other.
              ASSERT_NO_FATAL_FAILURE(check(tbsv, product, x));
            }
          }
        }
      }
    }
  }
}

// Complex triangles: which products are rounded with the diagonal, and quotients whose squares leave the range.
template <class T> void check_complex_diagonals(void(*tbmv) ZELK_TBMV_ARGS(T), void(*tbsv) ZELK_TBMV_ARGS(T)) {
  using R = real_of<T>;
  const int64_t n = 1, k = 0, unit = 1;
  // A matrix of order 1 is just its diagonal, which isolates a single complex product or quotient.
  // x is a copy that the routine overwrites and run returns.
  const auto run = [&](auto routine, char trans, T diagonal, T x) {
    routine("U", &trans, "N", &n, &k, &diagonal, &unit, &x, &unit);
    return x;
  };
  for (T a : rough_numbers<T>(20, 1)) {
    const T x = rough_numbers<T>(1, 2)[0];
    // The imaginary part rounds a.re * x.im and fuses a.im * x.re. The conjugated form below
    // rounds a.im * x.re instead, so it isn't the plain formula with a.im negated.
    const T plain = {std::fma(a.re, x.re, -(a.im * x.im)), std::fma(a.im, x.re, a.re * x.im)};
    const T conjugated = {std::fma(x.re, a.re, a.im * x.im), std::fma(x.im, a.re, -(a.im * x.re))};
    EXPECT_TRUE(equal(run(tbmv, 'N', a, x), plain) && equal(run(tbmv, 'T', a, x), plain));
    EXPECT_TRUE(equal(run(tbmv, 'C', a, x), conjugated));
  }
  // The square of 1e-30 vanishes in float and that of 1e200 overflows in double, so a quotient
  // that divides by |a|² directly would fail.
  const R size = sizeof(R) == 4 ? R(1e-30) : R(1e200);
  // Either part may be the larger one, or zero. A number divided by itself has to give exactly 1.
  for (T a : {T{3, 4}, T{4, 3}, T{3, -4}, T{size, 0}, T{0, size}}) {
    EXPECT_TRUE(equal(run(tbsv, 'N', a, a), T{1, 0}) && equal(run(tbsv, 'T', a, a), T{1, 0}));
    EXPECT_TRUE(equal(run(tbsv, 'C', a, conjugate(a)), T{1, 0})) << a.re << ' ' << a.im;
  }
}

// -0 stays where nothing is added. The complex transposed products add even an empty sum.
template <class T> void check_zero_signs(void(*tbmv) ZELK_TBMV_ARGS(T), void(*tbsv) ZELK_TBMV_ARGS(T)) {
  const T zero = make<T>([] { return -0.0; });
  const int64_t n = 1, k = 0, unit = 1;
  for (char trans : {'N', 'T'}) {
    T product = zero, solved = zero;
    // With ones on the diagonal and k = 0 there is no element to read, so the matrix may be null.
    tbmv("L", &trans, "U", &n, &k, nullptr, &unit, &product, &unit);
    tbsv("L", &trans, "U", &n, &k, nullptr, &unit, &solved, &unit);
    // Adding the empty sum, +0, to -0 gives +0. That is the expected result for the complex
    // transposed product; the other cases keep -0.
    EXPECT_TRUE(same_bits(product, is_complex<T> && trans == 'T' ? T{} : zero)) << trans;
    EXPECT_TRUE(same_bits(solved, zero)) << trans;
  }
}

// Neither matrix nor x is read with alpha 0; no rows, or alpha 0 with beta 1, leave y alone.
template <class T> void check_shortcuts(void(*gbmv) ZELK_GBMV_ARGS(T), void(*sbmv) ZELK_SBMV_ARGS(T)) {
  const T zero{}, one = number<T>(1), two = number<T>(2), nan = nans<T>(1)[0];
  // lda = 3 is the full height of the general band with one diagonal on each side; the symmetric
  // one needs only two rows.
  const int64_t none = 0, n = 15, k = 1, lda = 3, unit = 1;
  struct {
    int64_t n;
    T alpha, beta, before, after;
  } const cases[] = {
      {n, zero, one, nan, nan}, {n, zero, zero, nan, zero}, {n, zero, two, one, two}, {none, one, zero, one, one}};
  // The NaN that must survive beta = 1 is compared by its bits. With beta = 0 it has to become a
  // true zero, and with no rows y stays even though beta is 0.
  for (const auto &c : cases) {
    for (int64_t inc : {1, 2}) {
      guarded<T> general(std::vector<T>(n * inc, c.before)), symmetric(general);
      // Matrix and x are null, so an attempt to read either would crash.
      gbmv("T", &c.n, &c.n, &k, &k, &c.alpha, nullptr, &lda, nullptr, &unit, &c.beta, general, &inc);
      sbmv("L", &c.n, &k, &c.alpha, nullptr, &lda, nullptr, &unit, &c.beta, symmetric, &inc);
      for (const auto &y : {general.values(), symmetric.values()}) {
        // This n is the outer 15 and not c.n, so the case without rows also checks that all
        // elements were left alone.
        for (int64_t i = 0; i < n; ++i) EXPECT_TRUE(same_bits(y[i * inc], c.after)) << i;
      }
    }
  }
}

TEST(band, edges) {
  check_complex_diagonals(zelk_blas_avx2_ctbmv, zelk_blas_avx2_ctbsv);
  check_complex_diagonals(zelk_blas_avx2_ztbmv, zelk_blas_avx2_ztbsv);
  check_zero_signs(zelk_blas_avx2_stbmv, zelk_blas_avx2_stbsv);
  check_zero_signs(zelk_blas_avx2_dtbmv, zelk_blas_avx2_dtbsv);
  check_zero_signs(zelk_blas_avx2_ctbmv, zelk_blas_avx2_ctbsv);
  check_zero_signs(zelk_blas_avx2_ztbmv, zelk_blas_avx2_ztbsv);
  check_shortcuts(zelk_blas_avx2_sgbmv, zelk_blas_avx2_ssbmv);
  check_shortcuts(zelk_blas_avx2_dgbmv, zelk_blas_avx2_dsbmv);
  // For complex types the Hermitian routines take the place of the symmetric ones, with the same
  // arguments.
  check_shortcuts(zelk_blas_avx2_cgbmv, zelk_blas_avx2_chbmv);
  check_shortcuts(zelk_blas_avx2_zgbmv, zelk_blas_avx2_zhbmv);
}
TEST(band, products_with_general_matrices) {
  check_general(zelk_blas_avx2_sgbmv);
  check_general(zelk_blas_avx2_dgbmv);
  check_general(zelk_blas_avx2_cgbmv);
  check_general(zelk_blas_avx2_zgbmv);
}
TEST(band, products_with_symmetric_matrices) {
  check_symmetric(zelk_blas_avx2_ssbmv);
  check_symmetric(zelk_blas_avx2_dsbmv);
  check_symmetric(zelk_blas_avx2_chbmv);
  check_symmetric(zelk_blas_avx2_zhbmv);
}
TEST(band, triangular_products_and_solves) {
  check_triangular(zelk_blas_avx2_stbmv, zelk_blas_avx2_stbsv);
  check_triangular(zelk_blas_avx2_dtbmv, zelk_blas_avx2_dtbsv);
  check_triangular(zelk_blas_avx2_ctbmv, zelk_blas_avx2_ctbsv);
  check_triangular(zelk_blas_avx2_ztbmv, zelk_blas_avx2_ztbsv);
}

} // namespace
} // namespace zelk::test
