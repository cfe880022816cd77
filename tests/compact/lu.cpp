// Factors L·U and inverses from them.
#include "tests/compact/factors.h"

namespace zelk::test {

template <class T> using compact_lu = each_type<T>;
TYPED_TEST_SUITE(compact_lu, element_types);

template <class T> static void eliminate(dense<T> &a, bool native) {
  const int64_t m = a.rows, n = a.columns;
  // Native square matrices up to order 5 fuse their complex products differently in the first
  // step.
  const bool straight = native && m == n && n < 6;
  for (int64_t k = 0; k < std::min(m, n); ++k) {
    // The column below the pivot is multiplied by the rounded reciprocal and not divided by the
    // pivot, which can change the last bit. Nothing is exchanged, so the pivot is taken as it
    // stands.
    const T r = inverse_of(a(k, k), native);
    for (int64_t i = k + 1; i < m; ++i) a(i, k) = complex_product(a(i, k), r, true, true);
    for (int64_t j = k + 1; j < n; ++j) {
      for (int64_t i = k + 1; i < m; ++i) {
        if constexpr (!is_complex<T>) {
          a(i, j) = std::fma(-a(i, k), a(k, j), a(i, j));
        } else {
          // In the first step only the element in the last row and second column keeps the usual
          // choice of fused product.
          const bool exchanged = straight && k == 0 && !(i == n - 1 && j == 1);
          // The product is finished before it is subtracted, while the real case above fuses
          // product and difference into one rounding.
          a(i, j) = sum_of(a(i, j), negated(complex_product(a(i, k), a(k, j), native, !exchanged)));
        }
      }
    }
  }
}

template <class T> static void factor(compact_batch<T> &a, int64_t count) {
  int64_t info = 7;
  functions<T>::getrfnp(&a.layout, &a.rows, &a.columns, a.numbers, &a.ld, &info, &a.format, &count);
  EXPECT_EQ(info, 0);
}

TYPED_TEST(compact_lu, factors) {
  using T = TypeParam;
  const int64_t shapes[][2] = {{1, 1},   {2, 2}, {3, 3}, {4, 4}, {5, 5}, {6, 6}, {9, 9},
                               {18, 18}, {3, 5}, {5, 3}, {1, 4}, {4, 1}, {2, 7}, {8, 3}};
  for (const way &x : ways) {
    const on_processor processor(x);
    for (int32_t layout : {102, 101, 0}) {
      for (const auto &[m, n] : shapes) {
        // One matrix more than a group holds, so the second group has a single used lane. The
        // model still runs over all of its lanes, since the routine factors those too.
        const int64_t count = width_of<T>(x.format) + 1;
        compact_batch<T> got(layout, x.format, m, n, 1, count), want = got;
        for (int64_t t = 0; t < want.matrices(); ++t) {
          dense<T> a = matrix_of(want, t);
          eliminate(a, x.native);
          put_back(want, t, a);
        }
        factor(got, count);
        ASSERT_TRUE(got == want) << name(x) << told(layout, m, n);
      }
    }
  }
}

// The inverse of U column by column, then the columns of L from the last one back.
template <class T> static void invert(dense<T> &a, const way &x) {
  const int64_t n = a.rows;
  // The native way sums in one order up to order 6 and in another above it. Double complex numbers
  // in groups of 128 bits fuse only one product of each part and add the other one rounded.
  const bool small = x.native && n <= 6, large = x.native && !small, halves = x.format == 181 && sizeof(T) == 16;
  for (int64_t j = 0; j < n; ++j) {
    // The diagonal is inverted first, and columns to the left already hold the inverse. Entry i is
    // then minus the sum of inverse(i, p)·u[p], times r. For U with rows (2, 3) and (0, 4), the
    // second column gives r = 0.25, a sum of 0.5 * 3 = 1.5 and an entry of -0.375.
    const T r = a(j, j) = inverse_of(a(j, j), x.native);
    std::vector<T> u(j), sums(j);
    for (int64_t i = 0; i < j; ++i) u[i] = a(i, j);
    for (int64_t i = 0; i < j; ++i) {
      T sum = complex_product(u[i], a(i, i), true, !large);
      int64_t p = i + 1;
      if constexpr (!is_complex<T>) {
        // Small real matrices round the second product and fuse the first one onto it; the others
        // do the reverse.
        if (small && p < j) {
          sum = std::fma(a(i, i), u[i], a(i, p) * u[p]);
          ++p;
        }
      }
      for (; p < j; ++p) {
        if constexpr (!is_complex<T>)
          sum = std::fma(a(i, p), u[p], sum);
        else if (x.native)
          sum = sum_of(sum, complex_product(u[p], a(i, p), true, small));
        else if (halves)
          sum = {std::fma(u[p].re, a(i, p).re, sum.re) - u[p].im * a(i, p).im,
                 sum.im + std::fma(u[p].im, a(i, p).re, u[p].re * a(i, p).im)};
        else
          sum = add_fused(sum, u[p], a(i, p));
      }
      sums[i] = negated(complex_product(sum, r, !x.native, !x.native));
    }
    for (int64_t i = 0; i < j; ++i) a(i, j) = sums[i];
  }
  // Solves X·L = U^-1. The last column is finished already because L has ones on its diagonal, and
  // each earlier one needs only finished columns to its right, hence the way back.
  for (int64_t j = n - 2; j >= 0; --j) {
    std::vector<T> s(n);
    for (int64_t i = j + 1; i < n; ++i) {
      // The multipliers are saved with their sign turned before their places are cleared. The
      // entries of U^-1 below the diagonal are 0, so the sums there must start from 0.
      s[i] = negated(a(i, j));
      a(i, j) = T{};
    }
    for (int64_t p = j + 1; p < n; ++p) {
      for (int64_t i = 0; i < n; ++i) {
        T &y = a(i, j);
        if constexpr (!is_complex<T>)
          y = std::fma(a(i, p), s[p], y);
        else if (x.native)
          y = sum_of(y, complex_product(a(i, p), s[p], large, large));
        else if (halves)
          y = {std::fma(a(i, p).re, s[p].re, y.re) - a(i, p).im * s[p].im,
               y.im + std::fma(a(i, p).re, s[p].im, a(i, p).im * s[p].re)};
        else
          y = {std::fma(-a(i, p).im, s[p].im, std::fma(a(i, p).re, s[p].re, y.re)),
               std::fma(a(i, p).im, s[p].re, std::fma(a(i, p).re, s[p].im, y.im))};
      }
    }
  }
}

template <class T> static void invert(compact_batch<T> &a, real_of<T> *work, int64_t lwork, int64_t count) {
  int64_t info = 7;
  functions<T>::getrinp(&a.layout, &a.rows, a.numbers, &a.ld, work, &lwork, &info, &a.format, &count);
  EXPECT_EQ(info, 0);
}

TYPED_TEST(compact_lu, inverses) {
  using T = TypeParam;
  using R = real_of<T>;
  for (const way &x : ways) {
    const on_processor processor(x);
    for (int32_t layout : {102, 101, 0}) {
      for (int64_t n : {1, 2, 3, 4, 5, 6, 7, 8, 9, 18}) {
        const int64_t width = width_of<T>(x.format), size = n * width * parts<T>;
        // The numbers are taken as factors L and U that are already done, so this test doesn't
        // depend on getrfnp.
        compact_batch<T> got(layout, x.format, n, n, 1, width + 1), want = got;
        for (int64_t t = 0; t < want.matrices(); ++t) {
          dense<T> a = matrix_of(want, t);
          invert(a, x);
          put_back(want, t, a);
        }
        // Guards around a single number catch a small native order that uses more work than it
        // needs.
        guarded<R> work(x.native && n <= 6 ? 1 : size); // small orders leave the rest alone
        invert(got, work.data(), 0, width + 1);
        ASSERT_TRUE(got == want) << name(x) << told(layout, n);
        ASSERT_EQ(work[0], size);
      }
    }
  }
}

// Both together, for matrices that need no exchange: A·A^-1 is the identity.
TYPED_TEST(compact_lu, inverse_of_a_matrix) {
  using T = TypeParam;
  const int64_t n = 7, count = 3;
  compact_batch<T> a(101, 182, n, n, 0, count);
  for (int64_t t = 0; t < a.matrices(); ++t) {
    // A larger diagonal lets the elimination go without exchanges.
    for (int64_t i = 0; i < n; ++i) a.set(t, i, i, number<T>(5, 1));
  }
  compact_batch<T> inverse = a;
  std::vector<real_of<T>> work(n * a.width * parts<T>);
  factor(inverse, count);
  invert(inverse, work.data(), work.size(), count);
  for (int64_t i = 0; i < n; ++i) {
    for (int64_t j = 0; j < n; ++j) {
      // Starting from -1 on the diagonal leaves only the error in the sum, so one bound serves all
      // elements.
      T sum = number<T>(i == j ? -1 : 0);
      for (int64_t p = 0; p < n; ++p) sum = sum_of(sum, product_of(a.get(1, i, p), inverse.get(1, p, j)));
      // Both parts are folded into the real one, which is all that the comparison below reads.
      if constexpr (is_complex<T>) sum.re = std::fabs(sum.re) + std::fabs(sum.im);
      EXPECT_LT(std::fabs(*reinterpret_cast<real_of<T> *>(&sum)), sizeof(real_of<T>) == 4 ? 1e-5 : 1e-14);
    }
  }
}

// One bad matrix leaves the others alone. A last pivot of 0 divides nothing.
TYPED_TEST(compact_lu, bad_pivots) {
  using T = TypeParam;
  for (const way &x : ways) {
    const on_processor processor(x);
    compact_batch<T> a(102, x.format, 4, 4, 0, 1), clean = a;
    factor(clean, 1);
    for (double bad : {0.0, double(INFINITY), double(NAN)}) {
      compact_batch<T> got = a;
      // Only lane 1 gets the bad pivot. Its result is replaced by the good one before the
      // comparison, so any difference left lies in another lane.
      got.set(1, 0, 0, number<T>(bad));
      factor(got, 1);
      EXPECT_FALSE(got == clean);
      dense<T> good = matrix_of(clean, 1);
      put_back(got, 1, good);
      EXPECT_TRUE(got == clean) << name(x) << bad;
    }
    compact_batch<T> last(102, x.format, 2, 2, 0, 1);
    for (int64_t t = 0; t < last.width; ++t) {
      // All ones give a multiplier of 1 and a last pivot of 1 - 1 = 0. With exceptions unmasked, a
      // routine that took its reciprocal would end the program.
      for (int64_t e = 0; e < 4; ++e) last.set(t, e / 2, e % 2, number<T>(1));
    }
    const exceptions_unmasked while_it_factors;
    factor(last, 1);
    EXPECT_TRUE(same_bits(last.get(0, 1, 1), number<T>(0)));
  }
}

// The reciprocal of 3 + i tells the ways apart.
TEST(compact_lu, processors) {
  for (int code : {4, 5, 6, 0}) {
    const on_processor processor(code);
    compact_batch<zelk_complex_double> a(102, 182, 2, 1, 0, 1);
    a.set(0, 0, 0, {3, 1});
    // With a 1 below the pivot the multiplier is the reciprocal itself. Natively its imaginary
    // part is -1 / (9 + 1) = -0.1; the generic way goes through a rounded 1 / 3 and misses that by
    // a bit.
    a.set(0, 1, 0, {1, 0});
    factor(a, 1);
    EXPECT_EQ(a.get(0, 1, 0).im, code == 4 || code == 5 ? -0.1 : -0.09999999999999999);
  }
}

TYPED_TEST(compact_lu, sizes_and_nothing_to_do) {
  using T = TypeParam;
  using R = real_of<T>;
  compact_batch<T> a(102, 182, 3, 3, 0, 1), same = a;
  guarded<R> work(1);
  invert(a, work.data(), -1, 1);
  EXPECT_EQ(work[0], 3 * a.width * parts<T>);
  invert(a, work.data(), 0, 0);
  factor(a, 0);
  // An unknown format is answered by a negative size, here -3 or -6, and no number of the batch
  // may change. The batch keeps its old width, so its memory still matches.
  a.format = 180;
  invert(a, work.data(), 0, 1);
  EXPECT_EQ(work[0], -3 * parts<T>);
  factor(a, 5);
  EXPECT_TRUE(a == same);
}

} // namespace zelk::test
