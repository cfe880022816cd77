// Factors Q·R.
#include <algorithm>

#include "tests/compact/factors.h"

namespace zelk::test {

template <class T> using compact_qr = each_type<T>;
TYPED_TEST_SUITE(compact_qr, element_types);

// The root of re² + im² + below². The native way squares directly; the generic one first divides
// by the largest part, which keeps the squares in range. For re = 3 and below = 4, q is 0.75 and
// the length 4 * 1.25 = 5. The parts must not all be 0, which factor() checks before it calls.
template <class R> static R length_of(R re, R im, R below, bool complex, const way &at) {
  if (at.native && complex) return std::sqrt(std::fma(below, below, std::fma(re, re, im * im)));
  if (at.native) return std::sqrt(std::fma(re, re, below * below));
  if (!complex) {
    const R most = std::max(std::fabs(re), below), least = std::min(std::fabs(re), below), q = least / most;
    return most * std::sqrt(std::fma(q, q, R(1)));
  }
  const R most = std::max({std::fabs(re), std::fabs(im), below}), t = 1 / most;
  // Floats are scaled by a rounded reciprocal and doubles are divided, which can differ in the
  // last bit.
  const auto part = [&](R x) { return sizeof(R) == 4 ? std::fabs(x) * t : std::fabs(x) / most; };
  const R a = part(re), b = part(below), c = part(im);
  if (sizeof(R) == 4 && at.format == 183) return std::sqrt(std::fma(b, b, std::fma(a, a, c * c))) * most;
  return std::sqrt(std::fma(c, c, a * a) + b * b) * most;
}

template <class T> static std::vector<T> factor(dense<T> &a, const way &at) {
  using R = real_of<T>;
  const int64_t m = a.rows, n = a.columns;
  // Doubles in groups of 512 bits round each square before adding it. For complex ones the last
  // row is still fused when the number of rows below the diagonal is odd, as with the 17 rows
  // below the first pivot of 18.
  const bool apart = at.format == 183 && sizeof(R) == 8;
  std::vector<T> taus;
  for (int64_t j = 0; j < std::min(m, n); ++j) {
    const T alpha = a(j, j);
    R re, im = 0, squares = 0;
    if constexpr (is_complex<T>) {
      re = alpha.re;
      im = alpha.im;
    } else {
      re = alpha;
    }
    for (int64_t i = j + 1; i < m; ++i) {
      const T x = a(i, j);
      if constexpr (!is_complex<T>)
        squares = apart ? squares + x * x : std::fma(x, x, squares);
      else if (at.native)
        squares = squares + std::fma(x.re, x.re, x.im * x.im);
      else if (apart && !((m - j - 1) % 2 && i == m - 1))
        squares = (squares + x.re * x.re) + x.im * x.im;
      else
        squares = std::fma(x.im, x.im, std::fma(x.re, x.re, squares));
    }
    T tau = {}, diagonal = alpha;
    // A column that is already zero below a real diagonal keeps its diagonal and gets a tau of 0,
    // so nothing is divided by a length of 0.
    if (squares != 0 || im != 0) {
      const R size = length_of<R>(re, im, std::sqrt(squares), is_complex<T>, at);
      // The ways differ for a diagonal of -0: the native one takes it as negative, the generic one
      // doesn't, and beta gets the opposite sign.
      const bool negative = at.native ? std::signbit(re) : re < 0;
      // With its sign opposite to that of re, beta can't cancel in re - beta. For re = -3 and a
      // length of 5, beta is 5 and tau is (5 + 3) / 5 = 1.6.
      const R beta = negative ? size : -size;
      diagonal = number<T>(beta);
      if constexpr (is_complex<T>) {
        tau = {(beta - re) / beta, -im / beta};
        // Complex columns are multiplied by one reciprocal, real ones divided element by element;
        // the two round differently.
        const T r = inverse_of(T{re - beta, im}, at.native, false);
        for (int64_t i = j + 1; i < m; ++i) a(i, j) = complex_product(a(i, j), r, true, true);
      } else {
        tau = (beta - re) / beta;
        for (int64_t i = j + 1; i < m; ++i) a(i, j) = a(i, j) / (re - beta);
      }
    }
    taus.push_back(tau);
    // The vector of the reflection has a 1 on the diagonal while it is applied to the columns to
    // the right. The entry of R waits in diagonal and is put back afterwards.
    a(j, j) = number<T>(1);
    for (int64_t q = j + 1; q < n; ++q) {
      // For complex types w is the conjugate of v^H·x, as the sign of its imaginary part shows.
      // The steps for z undo this: z is minus the conjugate of tau·w, and v·z is then added to the
      // column.
      T w = {};
      for (int64_t i = j; i < m; ++i) {
        const T x = a(i, q), v = a(i, j);
        if constexpr (!is_complex<T>)
          w = std::fma(v, x, w);
        else
          w = {at.native ? w.re + std::fma(x.re, v.re, v.im * x.im) : std::fma(x.im, v.im, std::fma(v.re, x.re, w.re)),
               w.im + std::fma(x.re, v.im, -(v.re * x.im))};
      }
      T z;
      if constexpr (!is_complex<T>) {
        z = -tau * w;
      } else {
        // Native 2 x 2 matrices fuse the other product of the real part, so only the last bit is
        // at stake.
        z.re = at.native && m == 2 && n == 2 ? std::fma(w.im, tau.im, -(tau.re * w.re))
                                             : std::fma(w.re, -tau.re, tau.im * w.im);
        z.im = at.native ? std::fma(w.re, tau.im, tau.re * w.im) : std::fma(-w.im, -tau.re, tau.im * w.re);
      }
      for (int64_t i = j; i < m; ++i) {
        const T v = a(i, j);
        if (is_complex<T> && at.native)
          a(i, q) = sum_of(a(i, q), complex_product(v, z, true, true));
        else
          a(i, q) = add_fused(a(i, q), v, z);
      }
    }
    a(j, j) = diagonal;
  }
  return taus;
}

template <class T> static void factor(compact_batch<T> &a, compact_batch<T> &tau, int64_t count, int64_t lwork = 0) {
  // Starts at a value other than 0, so a routine that never writes info is noticed.
  int64_t info = 7;
  guarded<real_of<T>> work(1); // the rest isn't touched
  functions<T>::geqrf(&a.layout, &a.rows, &a.columns, a.numbers, &a.ld, tau.numbers, work, &lwork, &info, &a.format,
                      &count);
  EXPECT_EQ(info, 0);
  EXPECT_EQ(work[0], a.columns * a.width * parts<T>);
}

// With columns that are zero below the diagonal, and a diagonal of -0, in some of the lanes.
TYPED_TEST(compact_qr, factors) {
  using T = TypeParam;
  const int64_t shapes[][2] = {{1, 1}, {2, 2}, {3, 3}, {4, 4}, {5, 5},  {6, 6},
                               {9, 9}, {3, 5}, {5, 3}, {2, 1}, {18, 4}, {16, 16}};
  for (const way &x : ways) {
    const on_processor processor(x);
    for (int32_t layout : {102, 101, 0}) {
      for (const auto &[m, n] : shapes) {
        const int64_t count = 2 * width_of<T>(x.format) + 1;
        compact_batch<T> got(layout, x.format, m, n, 1, count), want = got;
        // Always by columns, whatever the layout of the matrices: tau j of matrix t is element (j,
        // 0).
        compact_batch<T> got_tau(102, x.format, std::min(m, n), 1, 0, count, 7), want_tau = got_tau;
        for (int64_t t = 0; t < want.matrices(); ++t) {
          // A first column of -3 and zeros must come back unchanged with a tau of 0, next to lanes
          // that do need a reflection.
          if (t % 4 == 1) {
            for (int64_t i = 0; i < m; ++i) got.set(t, i, 0, number<T>(i == 0 ? -3 : 0));
          }
          if (t % 4 == 2) got.set(t, 0, 0, number<T>(-0.0));
        }
        // The unused lanes of the last group are factored as well, so the model runs over all
        // matrices and not just count.
        for (int64_t t = 0; t < want.matrices(); ++t) {
          dense<T> a = matrix_of(got, t);
          const std::vector<T> taus = factor(a, x);
          put_back(want, t, a);
          for (size_t j = 0; j < taus.size(); ++j) want_tau.set(t, j, 0, taus[j]);
        }
        {
          // Lives only for the call, so that the model may divide as it likes. Inside, a lane with
          // a zero column must not raise an invalid operation or a division by 0.
          const exceptions_unmasked while_it_factors;
          factor(got, got_tau, count);
        }
        ASSERT_TRUE(got == want) << name(x) << told(layout, m, n);
        ASSERT_TRUE(got_tau == want_tau) << name(x) << told(layout, m, n);
      }
    }
  }
}

// R has the lengths of the columns, whatever the way.
TYPED_TEST(compact_qr, known_factors) {
  using T = TypeParam;
  for (const way &x : ways) {
    const on_processor processor(x);
    compact_batch<T> a(101, x.format, 2, 1, 0, 1), tau(102, x.format, 1, 1, 0, 1);
    for (int64_t t = 0; t < a.width; ++t) {
      a.set(t, 0, 0, number<T>(t ? 3 : -3));
      a.set(t, 1, 0, is_complex<T> ? number<T>(0, 4) : number<T>(4));
    }
    // A work size of -1 only asks for the size and must leave the matrix alone.
    factor(a, tau, 1, -1);
    EXPECT_TRUE(same_bits(a.get(0, 0, 0), number<T>(-3)));
    factor(a, tau, 1);
    EXPECT_TRUE(same_bits(a.get(0, 0, 0), number<T>(5)));
    // Column (3, 4) gives beta = -5 and tau = (-5 - 3) / -5 = 1.6, the same tau as for -3.
    EXPECT_TRUE(same_bits(a.get(1, 0, 0), number<T>(-5)));
    T got = tau.get(1, 0, 0);
    // Reads the real part of either kind of element, as it comes first in a complex one.
    EXPECT_FLOAT_EQ(*reinterpret_cast<real_of<T> *>(&got), 1.6);
  }
}

} // namespace zelk::test
