// Factors of symmetric matrices, and with complete pivoting: multiplied out again they are the matrix.
#include <gtest/gtest.h>

#include <cfenv>
#include <cmath>
#include <limits>

#include "tests/lapack/wide.h"
#include "tests/support/elements.h"
#include "tests/support/guarded.h"
#include "tests/support/matrix.h"
#include "zelk_avx2/lapack.h"

using namespace zelk;
using namespace zelk::test;

namespace {

// Factors matrices and multiplies the factors out again in long double to compare them with the
// matrix. The Cholesky test builds its matrix from a known L; the others take rough numbers and
// undo the recorded exchanges too. half_of hands a routine one triangle and fills the rest with
// NaN, so that a read of a wrong element spoils the product. Bounds grow with n and the type's
// epsilon. Small matrices with results worked out beforehand fix the pivots and info, where a
// product would say too little.
template <class T> using potrf_function = void ZELK_POTRF_ARGS(T);
template <class T> struct potrf_of;
// small is called for both triangles with the letter to tell them apart, lower and upper for one
// each.
#define POTRF(T, t)                                                                                                    \
  template <> struct potrf_of<T> {                                                                                     \
    static constexpr potrf_function<T> *small = zelk_lapack_ps_avx2_##t##potrf_small,                                  \
                                       *lower = zelk_lapack_ps_avx2_##t##potrf_l_small,                                \
                                       *upper = zelk_lapack_ps_avx2_##t##potrf_u_small;                                \
  };
POTRF(float, s)
POTRF(double, d)
POTRF(zelk_complex_float, c)
POTRF(zelk_complex_double, z)

// One triangle of a matrix, NaN in all else that must not be read.
template <class T> std::vector<T> half_of(wide_matrix &whole, bool upper, int64_t lda, bool hermitian) {
  std::vector<T> a = nans<T>(lda * whole.n);
  for (int64_t j = 0; j < whole.n; ++j) {
    for (int64_t i = upper ? 0 : j; i < (upper ? j + 1 : whole.n); ++i) {
      a[i + j * lda] = zelk::test::number<T>(double(whole(i, j).real()), double(whole(i, j).imag()));
      if constexpr (is_complex<T>) {
        // A Hermitian diagonal is real, so its imaginary parts count as unreadable too. The
        // product takes the factor's diagonal whole, so the routine has to replace this NaN.
        if (hermitian && i == j) a[i + j * lda].im = NAN;
      }
    }
  }
  return a;
}

} // namespace

TEST(cholesky, factors_multiply_to_the_matrix) {
  for_each_type([](auto type) {
    using T = decltype(type);
    for (const int64_t n : {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 17, 33, 39, 40, 49, 50, 51, 70}) {
      // L·L' with whole numbers, so that the matrix is exact.
      const std::vector<T> entries = whole_numbers<T>(n * n, n, 1);
      wide_matrix whole(n);
      for (int64_t j = 0; j < n; ++j) {
        for (int64_t i = 0; i < n; ++i) {
          for (int64_t k = 0; k <= std::min(i, j); ++k) {
            // Column k of L has 4 on the diagonal and whole numbers below. The sum ends at min(i,
            // j) because L is 0 above the diagonal.
            const auto l = [&](int64_t r) { return k == r ? wide(4) : wide_of(entries[r + k * n]); };
            whole(i, j) += l(i) * std::conj(l(j));
          }
        }
      }
      for (const bool upper : {false, true}) {
        // An x, too, has to select the lower triangle.
        const char letter = upper ? 'u' : 'x';
        for (auto *routine : {potrf_of<T>::small, upper ? potrf_of<T>::upper : potrf_of<T>::lower}) {
          const bool is_small = routine == potrf_of<T>::small;
          const int64_t lda = n + 2;
          const std::vector<T> before = half_of<T>(whole, upper, lda, true);
          guarded<T> a(before);
          int64_t info = 5;
          routine(&letter, &n, a, &lda, &info);
          // small clears info on success. The other two leave the 5 in place, so whoever calls
          // them sets info beforehand.
          ASSERT_EQ(info, is_small ? 0 : 5);
          wide_matrix product(n);
          for (int64_t j = 0; j < n; ++j) {
            for (int64_t i = 0; i < n; ++i) {
              for (int64_t k = 0; k <= std::min(i, j); ++k) {
                const auto l = [&](int64_t r) {
                  // The upper factor is L', so its element (k, r) conjugated is L's (r, k), and
                  // one sum serves both triangles.
                  return upper ? std::conj(wide_of(T(a[k + r * lda]))) : wide_of(T(a[r + k * lda]));
                };
                product(i, j) += l(i) * std::conj(l(j));
              }
            }
          }
          EXPECT_LE(product.distance(whole), 40 * (n + 16) * precision<T>()) << n << letter << is_small;
          for (int64_t at = 0; at < lda * n; ++at) {
            const int64_t i = at % lda, j = at / lda;
            // Padding rows and the other triangle keep their bits, NaNs included. With n = 3 and
            // lda = 5, place 8 is row 3 of column 1: padding.
            const bool untouched = i >= n || (upper ? i > j : i < j);
            EXPECT_TRUE(!untouched || same_bits(T(a[at]), before[at]));
          }

          if (n < 2) continue;
          // Both stay clear of the last column, so the pivot has a neighbour in its triangle: n =
          // 8 gives 2 and 6.
          for (const int64_t bad : {n / 3, n - 2}) { // a pivot that fails
            std::vector<T> broken = before;
            // Elimination can but take squares away from the -1, so the pivot arrives as -1 or
            // less.
            broken[bad + bad * lda] = zelk::test::number<T>(-1, NAN);
            guarded<T> b(broken);
            info = 0;
            // Quiet NaNs go through sums and products without raising this flag; the root of a
            // negative number raises it.
            std::feclearexcept(FE_ALL_EXCEPT);
            routine(&letter, &n, b, &lda, &info);
            EXPECT_FALSE(std::fetestexcept(FE_INVALID)) << n << letter << is_small; // its root is never taken
            EXPECT_EQ(info, bad + 1);
            EXPECT_LE(wide_of(T(b[bad + bad * lda])).real(), -1) << n << letter << is_small;
            EXPECT_EQ(wide_of(T(b[bad + bad * lda])).imag(), 0);
            if (is_small) {
              // The element next to the failed pivot: small has to stop before changing it.
              // Nothing is asked of the other two.
              const int64_t beside = upper ? bad + (bad + 1) * lda : bad + 1 + bad * lda;
              EXPECT_TRUE(same_bits(T(b[beside]), before[beside]));
            }
          }
        }
      }
    }
  });
}

// The matrix behind factors L·D·L'. Upper ones count rows and columns from the end.
template <class T>
static wide_matrix multiplied_out(int64_t n, bool upper, const T *a, int64_t lda, const std::vector<int64_t> &ipiv) {
  // Turned end for end, an upper factorisation reads like a lower one: with n = 5, step 0 is row
  // and column 4.
  const auto place = [&](int64_t k) { return upper ? n - 1 - k : k; };
  const auto at = [&](int64_t i, int64_t j) { return wide(a[place(i) + place(j) * lda]); };
  wide_matrix w(n);
  std::vector<int64_t> steps;
  // A negative entry marks a block of two columns. Blocks are found from the front and undone from
  // the back: {-3, -3, 3} gives steps 0 and 2.
  for (int64_t k = 0; k < n; k += ipiv[place(k)] < 0 ? 2 : 1) steps.push_back(k);
  for (; !steps.empty(); steps.pop_back()) {
    const int64_t k = steps.back(), order = ipiv[place(k)] < 0 ? 2 : 1, p = place(std::abs(ipiv[place(k)]) - 1);
    const auto d = [&](int64_t i, int64_t j) { return at(k + std::max(i, j), k + std::min(i, j)); };
    // Within the block's own rows L is the identity. It isn't stored, as D's elements are in its
    // place.
    const auto l = [&](int64_t i, int64_t j) { return i < k + order ? wide(i == k + j) : at(i, k + j); };
    for (int64_t i = k; i < n; ++i) {
      for (int64_t j = k; j < n; ++j) {
        // In a block of two, r runs through (0, 0), (0, 1), (1, 0) and (1, 1).
        for (int64_t r = 0; r < order * order; ++r)
          w(i, j) += l(i, r / order) * d(r / order, r % order) * l(j, r % order);
      }
    }
    // In a block of two the second column was the one exchanged. The factorisation exchanged
    // before it eliminated, so here the swap follows the product.
    const int64_t with = k + order - 1;
    for (int64_t i = k; i < n; ++i) std::swap(w(i, with), w(i, p));
    for (int64_t i = k; i < n; ++i) std::swap(w(with, i), w(p, i));
  }
  wide_matrix result(n);
  for (int64_t i = 0; i < n * n; ++i) result(place(i % n), place(i / n)) = w.x[i];
  return result;
}

// The distance is measured in units of scale. An empty diagonal offers no single element as first
// pivot, which brings in blocks of two.
template <class T> static void check_indefinite(double scale) {
  using function = void ZELK_SYTRF_ARGS(T);
  function *lower, *upper;
  if constexpr (std::is_same_v<T, float>)
    lower = zelk_lapack_ps_avx2_ssytrf_l_small, upper = zelk_lapack_ps_avx2_ssytrf_u_small;
  else
    lower = zelk_lapack_ps_avx2_dsytrf_l_small, upper = zelk_lapack_ps_avx2_dsytrf_u_small;
  for (const int64_t n : {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 17, 44, 45, 59, 60, 61}) {
    for (const bool is_upper : {false, true}) {
      for (const bool empty_diagonal : {false, true}) {
        const std::vector<double> entries = rough_numbers<double>(n * n, n + 1);
        wide_matrix whole(n);
        for (int64_t i = 0; i < n * n; ++i) {
          const int64_t r = std::max(i / n, i % n), c = std::min(i / n, i % n);
          whole(r, c) = whole(c, r) = r == c && empty_diagonal ? 0 : T(entries[r + c * n] * scale);
        }
        const int64_t lda = n + 1;
        guarded<T> a(half_of<T>(whole, is_upper, lda, false));
        std::vector<int64_t> ipiv(n);
        int64_t info = 0;
        (is_upper ? upper : lower)("?", &n, a, &lda, ipiv.data(), &info);
        // A single 0 is its own pivot, so info names column 1.
        EXPECT_EQ(info, n == 1 && empty_diagonal ? 1 : 0);
        EXPECT_LE(multiplied_out<T>(n, is_upper, a, lda, ipiv).distance(whole) / scale, 100 * (n + 1) * precision<T>())
            << n << is_upper << empty_diagonal << " " << scale;
      }
    }
  }
}

TEST(indefinite, factors_multiply_to_the_matrix) {
  check_indefinite<float>(1);
  check_indefinite<double>(1);
  // Products of two elements would leave the range.
  check_indefinite<float>(0x1p100);
  check_indefinite<float>(0x1p-100);
  // 2^900 squared is 2^1800, while double ends at 2^1024.
  check_indefinite<double>(0x1p900);
  check_indefinite<double>(0x1p-900);
}

TEST(indefinite, worked_cases) {
  const int64_t n = 3, two = 2, one = 1;
  int64_t ipiv[3], info = 0;
  // Column 0 has its largest element, 2, in row 2. The diagonal 1 there is too small beside the 3
  // in its row, so rows 1 and 2 trade places and {0 2; 2 1} becomes a block.
  double a[] = {0, 1, 2, NAN, 0, 3, NAN, NAN, 1};
  zelk_lapack_ps_avx2_dsytrf_l_small("L", &n, a, &n, ipiv, &info);
  // The row below the block is (1, 3) times the inverse {-1/4 1/2; 1/2 0}, which is 1.25 and 0.5.
  // There remains 0 - (1.25 · 1 + 0.5 · 3) = -2.75.
  const double want[] = {0, 2, 1.25, NAN, 1, 0.5, NAN, NAN, -2.75};
  for (int i : {0, 1, 2, 4, 5, 8}) EXPECT_EQ(a[i], want[i]);
  EXPECT_EQ(ipiv[0], -3);
  EXPECT_EQ(ipiv[1], -3);
  EXPECT_EQ(ipiv[2], 3);
  EXPECT_EQ(info, 0);

  // The 4 comes to the front, the multiplier is 2 / 4, and 1 - 0.5 · 2 = 0 is left as second
  // pivot.
  double b[] = {1, 2, NAN, 4};
  zelk_lapack_ps_avx2_dsytrf_l_small("L", &two, b, &two, ipiv, &info);
  EXPECT_EQ(b[0], 4);
  EXPECT_EQ(b[1], 0.5);
  EXPECT_EQ(b[3], 0);
  EXPECT_EQ(info, 2);
  info = 5; // stays
  // The element is the 0 left over above. An info that is set already isn't overwritten.
  zelk_lapack_ps_avx2_dsytrf_l_small("L", &one, b + 3, &two, ipiv, &info);
  EXPECT_EQ(info, 5);
}

// The bound for the pivot vanishes: 0 isn't large enough all the same.
TEST(indefinite, no_pivot_of_zero_beside_a_tiny_column) {
  const int64_t n = 3;
  int64_t ipiv[3], info = 0;
  // The bound is about 2^-73 · 2^-73 / 2^50 = 2^-196, which is 0 in float, and 0 >= 0 would hold.
  float a[] = {0, 0, 0x1p-73f, NAN, 1, 0x1p50f, NAN, NAN, 0};
  zelk_lapack_ps_avx2_ssytrf_l_small("L", &n, a, &n, ipiv, &info);
  // With rows 1 and 2 exchanged, the multiplier is 2^50 / 2^-73 = 2^123, which still fits into a
  // float.
  const float want[] = {0, 0x1p-73f, 0x1p123f, NAN, 0, 0, NAN, NAN, 1};
  for (int i : {0, 1, 2, 4, 5, 8}) EXPECT_EQ(a[i], want[i]);
  EXPECT_EQ(ipiv[0], -3);
  EXPECT_EQ(ipiv[1], -3);
  EXPECT_EQ(ipiv[2], 3);
  EXPECT_EQ(info, 0);
}

TEST(complete_pivoting, factors_multiply_to_the_matrix) {
  for_each_type([](auto type) {
    using T = decltype(type);
    void(*factor) ZELK_GETC2_ARGS(T);
    if constexpr (std::is_same_v<T, float>) factor = zelk_lapack_ps_avx2_sgetc2;
    if constexpr (std::is_same_v<T, double>) factor = zelk_lapack_ps_avx2_dgetc2;
    if constexpr (std::is_same_v<T, zelk_complex_float>) factor = zelk_lapack_ps_avx2_cgetc2;
    if constexpr (std::is_same_v<T, zelk_complex_double>) factor = zelk_lapack_ps_avx2_zgetc2;
    const double least = std::numeric_limits<real_of<T>>::min() / precision<T>();
    for (const int64_t n : {0, 1, 2, 3, 8, 9, 20}) {
      const int64_t lda = n + 1;
      std::vector<T> before = rough_numbers<T>(lda * n, n);
      guarded<T> a(before);
      std::vector<int64_t> ipiv(n), jpiv(n);
      int64_t info = 5;
      factor(&n, a, &lda, ipiv.data(), jpiv.data(), &info);
      EXPECT_EQ(info, 0);
      wide_matrix whole(n), product(n);
      for (int64_t i = 0; i < n; ++i) {
        for (int64_t j = 0; j < n; ++j) {
          whole(i, j) = wide_of(before[i + j * lda]);
          for (int64_t k = 0; k <= std::min(i, j); ++k)
            product(i, j) += (k == i ? wide(1) : wide_of(T(a[i + k * lda]))) * wide_of(T(a[k + j * lda]));
        }
      }
      // The exchanges are replayed in the order of k, since each one refers to rows and columns as
      // the earlier ones left them.
      for (int64_t k = 0; k < n; ++k) {
        for (int64_t j = 0; j < n; ++j) std::swap(whole(k, j), whole(ipiv[k] - 1, j));
        for (int64_t i = 0; i < n; ++i) std::swap(whole(i, k), whole(i, jpiv[k] - 1));
      }
      EXPECT_LE(product.distance(whole), 20 * (n + 1) * precision<T>());

      if (n == 0) continue;
      guarded<T> zeros(std::vector<T>(lda * n));
      factor(&n, zeros, &lda, ipiv.data(), jpiv.data(), &info);
      // Among equal elements the last one is taken, so zeros send the pivots to row and column n.
      // Each pivot is then replaced by least.
      EXPECT_EQ(info, n);
      for (int64_t k = 0; k < n; ++k) {
        EXPECT_EQ(ipiv[k], n);
        EXPECT_EQ(jpiv[k], n);
        EXPECT_EQ(wide_of(T(zeros[k + k * lda])), wide(least));
      }
    }
    if constexpr (is_complex<T>) { // the sum of the first pivot's parts is infinite
      const real_of<T> most = std::numeric_limits<real_of<T>>::max();
      const int64_t two = 2;
      int64_t ipiv[2], jpiv[2], info = 5;
      // A smallest pivot derived from that infinite sum would be infinite too and would replace
      // the last one. Epsilon times most is far below most / 1024, so a[3] has to stay.
      guarded<T> a(std::vector<T>{{most, most}, {}, {}, {most / 1024, 0}});
      const T last = a[3];
      factor(&two, a, &two, ipiv, jpiv, &info);
      EXPECT_EQ(info, 0);
      EXPECT_EQ(wide_of(T(a[3])), wide_of(last));
    }
  });
}
