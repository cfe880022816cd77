// Norms, sums of triangles and the steps of the tridiagonal reduction against plain loops.
#include <gtest/gtest.h>

#include <functional>
#include <limits>
#include <tuple>

#include "lapack/scalars.h"
#include "tests/lapack/wide.h"
#include "tests/support/elements.h"
#include "tests/support/guarded.h"
#include "tests/support/matrix.h"
#include "zelk_avx2/lapack_norms.h"
#include "zelk_avx2/lapack_reduction.h"

using namespace zelk;
using namespace zelk::test;

namespace {

// Compares routines that work on whole or half-stored matrices with sums written out element by
// element. norms_of and steps_of lead from an element type to its routines, which lets one body
// run for real and complex types. Expected norms come from norm_of in long double and allow a
// relative error, while the sums and updates use whole numbers and must agree exactly. In several
// tests, places that a routine mustn't read are filled with NaN, so that a stray read spoils the
// result. The last test checks helpers for single numbers.
template <class T> struct norms_of;
// HERMITIAN is lansy again for the real types, where a Hermitian matrix is a symmetric one; t is
// the letter pasted into the routine names.
#define NORMS(R, T, t, HERMITIAN)                                                                                      \
  template <> struct norms_of<T> {                                                                                     \
    static constexpr auto general = zelk_lapack_ps_avx2_x##t##lange;                                                   \
    static constexpr auto symmetric = zelk_lapack_ps_avx2_x##t##lansy;                                                 \
    static constexpr auto hermitian = zelk_lapack_ps_avx2_x##t##HERMITIAN;                                             \
    static constexpr auto add = zelk_lapack_ps_avx2_##t##lacpy2;                                                       \
    static constexpr auto add_packed = zelk_lapack_ps_avx2_##t##lacpy3;                                                \
  };
NORMS(float, float, s, lansy)
NORMS(double, double, d, lansy)
NORMS(float, zelk_complex_float, c, lanhe)
NORMS(double, zelk_complex_double, z, lanhe)

long double norm_of(char norm, int64_t m, int64_t n, const std::function<long double(int64_t, int64_t)> &size) {
  long double most = 0, squares = 0;
  for (int64_t j = 0; j < (norm == 'I' ? m : n); ++j) {
    long double sum = 0;
    for (int64_t i = 0; i < (norm == 'I' ? n : m); ++i) {
      const long double x = norm == 'I' ? size(j, i) : size(i, j);
      sum += x;
      squares += x * x;
      if (norm == 'M') most = std::max(most, x);
    }
    if (norm == 'O' || norm == 'I') most = std::max(most, sum);
  }
  return norm == 'F' ? std::sqrt(squares) : most;
}

} // namespace

TEST(norms, every_kind) {
  for_each_type([](auto type) {
    using T = decltype(type);
    using R = real_of<T>;
    const R huge = std::sqrt(std::numeric_limits<R>::max()) * 4; // its square is infinite, that of 1 / huge vanishes
    const std::tuple<int64_t, int64_t, R> cases[] = {{1, 1, 1},   {3, 2, 1},     {9, 5, 1},
                                                     {33, 3, 1},  {70, 7, 1},    {0, 2, 1},
                                                     {40, 40, 1}, {17, 3, huge}, {17, 3, 1 / huge}};
    for (const auto &[m, n, scale] : cases) {
      const int64_t lda = m + 1;
      std::vector<T> a = rough_numbers<T>(lda * n, m);
      for (T &x : a) x = product_of(x, zelk::test::number<T>(scale));
      for (const char norm : {'M', 'O', 'I', 'F', '?'}) {
        const guarded<T> stored(a);
        guarded<R> work(m);
        // The tolerance is relative, so where 0 is wanted, for an unknown letter or no rows, the
        // result must be exactly 0.
        const long double want =
            norm == '?' ? 0
                        : norm_of(norm, m, n, [&](int64_t i, int64_t j) { return std::abs(wide_of(a[i + j * lda])); });
        EXPECT_NEAR(norms_of<T>::general(&norm, &m, &n, stored, &lda, work), want, want * 20 * precision<T>())
            << norm << m;
        if (m == 0 || norm == '?') continue;
        std::vector<T> bad = a;
        // The NaN sits in the last row of column 0. A maximum taken by plain comparison could drop
        // it, yet it must reach the result of each norm.
        bad[m - 1] = nans<T>(1)[0];
        EXPECT_TRUE(std::isnan(norms_of<T>::general(&norm, &m, &n, guarded<T>(bad), &lda, work))) << norm << m;
      }
    }
    for (const int64_t n : {0, 1, 2, 5, 18, 41}) {
      const int64_t lda = n + 1;
      const std::vector<T> a = rough_numbers<T>(lda * n, n);
      for (const bool hermitian : {false, true}) {
        for (const char uplo : {'u', 'L'}) {
          std::vector<T> half = a;
          for (int64_t at = 0; at < lda * n; ++at) {
            const int64_t i = at % lda, j = at / lda;
            // The other triangle and the gap row turn into NaN, so a read outside the stored
            // triangle shows.
            if (i >= n || (uplo == 'u' ? i > j : i < j)) half[at] = nans<T>(1)[0];
            if constexpr (is_complex<T>) {
              // The diagonal of a Hermitian matrix is real by definition, so its imaginary parts
              // must be ignored, whatever they hold.
              if (hermitian && i == j) half[at].im = NAN;
            }
          }
          for (const char norm : {'M', 'O', 'I', 'F', '1'}) {
            const long double want = norm_of(norm == '1' ? 'O' : norm, n, n, [&](int64_t i, int64_t j) {
              const bool stored = uplo == 'u' ? i <= j : i >= j;
              // An element outside the stored triangle is found at its mirror image. Conjugating
              // it is needless, since only its modulus counts.
              const wide x = wide_of(stored ? a[i + j * lda] : a[j + i * lda]);
              return i == j && hermitian ? std::abs(x.real()) : std::abs(x);
            });
            guarded<R> work(n);
            const R got = (hermitian ? norms_of<T>::hermitian : norms_of<T>::symmetric)(&norm, &uplo, &n,
                                                                                        guarded<T>(half), &lda, work);
            EXPECT_NEAR(got, want, want * 20 * precision<T>()) << norm << uplo << n << hermitian;
          }
        }
      }
    }
  });
}

TEST(norms, infinities) {
  for_each_type([](auto type) {
    using T = decltype(type);
    using R = real_of<T>;
    const int64_t n = 3;
    std::vector<T> a(n * n, zelk::test::number<T>(1));
    // Places 0, 3, 4 and 6 of the 3 x 3 matrix are (0,0), (0,1), (1,1) and (0,2), all in the upper
    // triangle that the symmetric call reads. Earlier infinities stay in, so by the end there are
    // four.
    for (const int64_t at : {0, 3, 4, 6}) {
      // Parts of opposite sign: added without taking magnitudes they'd give NaN, and so would
      // infinity over infinity in a scaled sum of squares.
      a[at] = zelk::test::number<T>(-std::numeric_limits<R>::infinity(), std::numeric_limits<R>::infinity());
      for (const char norm : {'M', 'O', 'I', 'F'}) {
        guarded<R> work(n);
        const guarded<T> stored(a);
        EXPECT_TRUE(std::isinf(norms_of<T>::general(&norm, &n, &n, stored, &n, work))) << norm << at;
        EXPECT_TRUE(std::isinf(norms_of<T>::symmetric(&norm, "U", &n, stored, &n, work))) << norm << at;
      }
    }
  });
}

TEST(norms, triangles_are_added) {
  for_each_type([](auto type) {
    using T = decltype(type);
    const T alpha = zelk::test::number<T>(2, 1), beta = zelk::test::number<T>(-1, 3);
    for (const auto &[m, n] :
         std::initializer_list<std::pair<int64_t, int64_t>>{{1, 1}, {5, 9}, {9, 5}, {20, 20}, {0, 3}}) {
      for (const char uplo : {'U', 'l', '?'}) {
        const int64_t lda = m + 2, ldb = m + 1;
        const std::vector<T> a = whole_numbers<T>(lda * n, 1), b = whole_numbers<T>(ldb * n, 2);
        std::vector<T> want = b, packed_before, packed_want;
        for (int64_t j = 0; j < n; ++j) {
          for (int64_t i = 0; i < m; ++i) {
            if (uplo == '?' || (uplo == 'U' ? i > j : i < j)) continue;
            T &to = want[i + j * ldb];
            // The packed form takes the elements column by column without gaps, and the old value
            // must be kept before it is overwritten. For 5 x 9 the upper part has 15 + 4 · 5 = 35
            // elements, the lower one 15.
            packed_before.push_back(to);
            to = sum_of(product_of(alpha, a[i + j * lda]), product_of(beta, to));
            packed_want.push_back(to);
          }
        }
        guarded<T> whole(b), packed(packed_before);
        norms_of<T>::add(&uplo, &m, &n, guarded<T>(a), &lda, &alpha, whole, &ldb, &beta);
        norms_of<T>::add_packed(&uplo, &m, &n, guarded<T>(a), &lda, &alpha, packed, &beta);
        EXPECT_EQ(distance_of(whole.values(), want), 0) << uplo << m;
        EXPECT_EQ(distance_of(packed.values(), packed_want), 0) << uplo << m;
      }
    }
  });
}

namespace {
template <class T> struct steps_of;
// For complex types the routines are the Hermitian ones, so the expected values are built with
// conjugates; k is pasted behind syr2 to name the update by whole matrices.
#define STEPS(T, symv, syr2)                                                                                           \
  template <> struct steps_of<T> {                                                                                     \
    static constexpr auto multiply = zelk_lapack_ps_avx2_##symv##_nb;                                                  \
    static constexpr auto update = zelk_lapack_ps_avx2_##syr2##_nb;                                                    \
    static constexpr auto update_by_products = zelk_lapack_ps_avx2_##syr2##k_nb;                                       \
  };
STEPS(float, ssymv, ssyr2)
STEPS(double, dsymv, dsyr2)
STEPS(zelk_complex_float, chemv, cher2)
STEPS(zelk_complex_double, zhemv, zher2)
} // namespace

// In whole numbers, so that every order gives the same.
TEST(reduction, panels) {
  for_each_type([](auto type) {
    using T = decltype(type);
    const auto conjugated = [](T x) { return zelk::test::conjugate(x); };
    for (const auto &[n, nb] : std::initializer_list<std::pair<int64_t, int64_t>>{
             {1, 1}, {5, 2}, {9, 9}, {20, 3}, {37, 36}, {4, 0}, {3, 5}}) {
      for (const char uplo : {'u', 'L'}) {
        const bool upper = uplo == 'u';
        const int64_t lda = n + 1, one = 1, k = 13;
        // Only nb columns take part: the last ones for the upper triangle, the first ones for the
        // lower. With n = 5 and nb = 2, upper means columns 3 and 4 with 4 + 5 elements, lower
        // means columns 0 and 1 with 5 + 4. Where nb exceeds n, that is the whole triangle.
        const auto inside = [&](int64_t i, int64_t j) {
          return i < n && (upper ? i <= j && j >= n - nb : i >= j && j < nb);
        };
        std::vector<T> a = whole_numbers<T>(lda * n, n, 2), seen = a;
        for (int64_t at = 0; at < lda * n; ++at) {
          if (!inside(at % lda, at / lda)) seen[at] = nans<T>(1)[0];
          // Clears the diagonal's imaginary parts in a alone; seen was copied before and keeps its
          // own, so multiply must leave them out.
          if constexpr (is_complex<T>) {
            if (at % lda == at / lda) a[at].im = 0;
          }
        }
        const std::vector<T> x = whole_numbers<T>(n, 3, 2), y = whole_numbers<T>(n, 4, 2);
        const T alpha = zelk::test::number<T>(2, -1), beta = zelk::test::number<T>(1, 2), zero{};
        for (const T &scale : {beta, zero}) {
          std::vector<T> want(n);
          for (int64_t i = 0; i < n; ++i) {
            T sum{};
            for (int64_t j = 0; j < n; ++j) {
              // An element off the diagonal counts twice, in its own place and conjugated in the
              // mirrored one; one on the diagonal takes the first branch only. In the lower case
              // a[3] adds a(3,0)·x[0] to row 3 and its conjugate times x[3] to row 0.
              if (inside(i, j))
                sum = sum_of(sum, product_of(a[i + j * lda], x[j]));
              else if (inside(j, i))
                sum = sum_of(sum, product_of(conjugated(a[j + i * lda]), x[j]));
            }
            want[i] = sum_of(product_of(alpha, sum), product_of(scale, y[i]));
          }
          // With a scale of 0 the old content is NaN, and it must be overwritten rather than
          // multiplied, as 0 · NaN is NaN.
          guarded<T> result(same_bits(scale, zero) ? nans<T>(n) : y);
          // Without columns the call must not even apply scale, and the NaNs left in place can be
          // compared only by their bits.
          if (nb == 0) want = result.values();
          steps_of<T>::multiply(&uplo, &n, &nb, &alpha, guarded<T>(seen), &lda, guarded<T>(x), &one, &scale, result);
          if (nb > 0) {
            EXPECT_EQ(distance_of(result.values(), want), 0) << uplo << n << " " << nb;
          } else {
            EXPECT_TRUE(same_bits(result.values(), want));
          }
        }

        const std::vector<T> p = whole_numbers<T>(lda * k, 5, 2), q = whole_numbers<T>(lda * k, 6, 2);
        std::vector<T> by_vectors = a, by_products = a;
        for (int64_t j = 0; j < n; ++j) {
          for (int64_t i = 0; i < n; ++i) {
            if (!inside(i, j)) continue;
            T &v = by_vectors[i + j * lda], &w = by_products[i + j * lda];
            // On the diagonal the two products are conjugates of each other, so their sum is real.
            v = sum_of(v, sum_of(product_of(alpha, product_of(x[i], conjugated(y[j]))),
                                 product_of(conjugated(alpha), product_of(y[i], conjugated(x[j])))));
            for (int64_t l = 0; l < k; ++l)
              w = sum_of(w, negated(sum_of(product_of(p[i + l * lda], conjugated(q[j + l * lda])),
                                           product_of(q[i + l * lda], conjugated(p[j + l * lda])))));
          }
        }
        guarded<T> c(a), d(a);
        steps_of<T>::update(&uplo, &n, &nb, &alpha, guarded<T>(x), &one, guarded<T>(y), &one, c, &lda);
        EXPECT_EQ(distance_of(c.values(), by_vectors), 0) << uplo << n << " " << nb;
        // The products are subtracted unscaled, so no factors are passed, and the null arguments
        // must not be read.
        steps_of<T>::update_by_products(&uplo, nullptr, &n, &k, &nb, nullptr, guarded<T>(p), &lda, guarded<T>(q), &lda,
                                        nullptr, d, &lda);
        EXPECT_EQ(distance_of(d.values(), by_products), 0) << uplo << n << " " << nb;
      }
    }
  });
}

TEST(reduction, packed_update) {
  using T = zelk_complex_float;
  const int64_t n = 7;
  for (const int64_t inc : {1, -2}) {
    for (const char uplo : {'U', 'x'}) {
      std::vector<T> x = whole_numbers<T>((n - 1) * std::abs(inc) + 1, 2), ap = whole_numbers<T>(n * (n + 1) / 2, 3),
                     want = ap;
      // With a negative increment the vector starts at the far end: for inc = -2, element 0 is
      // x[12] and element 6 is x[0].
      const auto at = [&](int64_t i) { return x[inc > 0 ? i * inc : (i - n + 1) * inc]; };
      const T alpha = {2, -3};
      int64_t place = 0;
      for (int64_t j = 0; j < n; ++j) {
        // The letter x selects the lower triangle here. Nothing is conjugated, although the type
        // is complex: the update is symmetric, not Hermitian.
        for (int64_t i = uplo == 'U' ? 0 : j; i < (uplo == 'U' ? j + 1 : n); ++i, ++place)
          want[place] = sum_of(want[place], product_of(alpha, product_of(at(i), at(j))));
      }
      guarded<T> result(ap);
      zelk_lapack_ps_avx2_cspr(&uplo, &n, &alpha, guarded<T>(x), &inc, result);
      EXPECT_EQ(distance_of(result.values(), want), 0) << uplo << inc;
    }
  }
}

TEST(scalars, special_values) {
  EXPECT_EQ(hypot_scaled(3, 4), 5);
  EXPECT_EQ(hypot_scaled(0, -5), 5);
  EXPECT_TRUE(std::isinf(hypot_scaled(NAN, -INFINITY)) && std::isinf(hypot_scaled(INFINITY, NAN)));
  EXPECT_TRUE(std::isnan(hypot_scaled(1, NAN)));
  random_source random(3);
  for (int i = 0; i < 1000; ++i) {
    const double x = std::ldexp(random.rough(), random.below(2000) - 1000);
    const double y = std::ldexp(x * random.rough(), random.below(8) - 4), want = std::hypot(x, y);
    EXPECT_NEAR(hypot_scaled(x, y), want, want * 0x1p-51);
  }
  // (1 - 2i)² = -3 - 4i; of the two roots the one with the positive real part is wanted.
  const auto root = complex_root(zelk_complex_double{-3, -4});
  EXPECT_EQ(root.re, 1);
  EXPECT_EQ(root.im, -2);
  EXPECT_EQ(cosine(0), 1);
  EXPECT_EQ(with_sign<double>(2, -5), -2);
  // Unlike with std::copysign, a sign of -0.0 counts as plus, and a value of -0.0 with a positive
  // sign keeps its own.
  EXPECT_EQ(with_sign<double>(-3, -0.0), 3);
  EXPECT_TRUE(std::signbit(with_sign<double>(-0.0, 1)));
}
