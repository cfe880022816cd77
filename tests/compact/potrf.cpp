// Cholesky factors.
#include "tests/compact/factors.h"

namespace zelk::test {

// Checks batched Cholesky factorization bit for bit against a scalar model that handles one matrix
// at a time. The model finishes row k of U before row k + 1: it takes the squares of the finished
// numbers off the pivot, draws the root, then updates the rest of the row and scales it by a
// reciprocal. The way under test selects the order and the fusing of these sums, so a change in
// rounding alone fails the comparison. A second test uses whole numbers with exact factors, and
// pivots that are zero or negative.
template <class T> using compact_cholesky = each_type<T>;
TYPED_TEST_SUITE(compact_cholesky, element_types);

// The real type's pivot: x(p) are the finished numbers of its line.
template <class R, class X> static R pivot_of(R d, int64_t k, const X &x, const way &at) {
  int64_t p = 0;
  if (at.format == 183 && sizeof(R) == 8) {
    R s = 0;
    for (; p < k; ++p) s = s + x(p) * x(p);
    return d - s;
  }
  // A block collects its squares in s, from element 1 first to element 7 last, before d changes
  // once. With k = 11, one block takes 0 to 7 and the loop below takes 8 to 10 singly; a native
  // way leaves all of them to that loop.
  for (; !at.native && p + 8 <= k; p += 8) {
    R s = x(p + 1) * x(p + 1);
    for (int q : {0, 2, 3, 4, 5, 6}) s = std::fma(x(p + q), x(p + q), s);
    d = d + -std::fma(x(p + 7), x(p + 7), s);
  }
  for (; p < k; ++p) d = std::fma(-x(p), x(p), d);
  return d;
}
template <class R, class X> static R complex_pivot_of(R d, int64_t k, const X &x, const way &at) {
  int64_t p = 0;
  if (at.format == 183 && sizeof(R) == 8) {
    R s = 0;
    // With k = 5, elements 0 to 3 go through here and the odd last one, 4, through the two fma
    // below.
    for (; p < k / 2 * 2; ++p) s = (s + x(p).re * x(p).re) + x(p).im * x(p).im;
    if (p < k) s = std::fma(x(p).im, x(p).im, std::fma(x(p).re, x(p).re, s));
    return d - s;
  }
  for (; !at.native && p + 8 <= k; p += 8) {
    R s = x(p).re * x(p).re;
    for (int q = 0; q < 8; ++q) {
      if (q) s = std::fma(x(p + q).re, x(p + q).re, s);
      s = std::fma(x(p + q).im, x(p + q).im, s);
    }
    d = d - s;
  }
  for (; p < k; ++p) {
    const R re = x(p).re, im = x(p).im;
    d = d - (at.native ? std::fma(re, re, im * im) : std::fma(im, im, re * re));
  }
  return d;
}

// x(p, q), p <= q, is U, or L with rows and columns exchanged.
template <class T> static void factor(dense<T> &a, bool upper, const way &at) {
  using R = real_of<T>;
  const int64_t n = a.rows;
  const auto x = [&](int64_t p, int64_t q) -> T & { return upper ? a(p, q) : a(q, p); };
  for (int64_t k = 0; k < n; ++k) {
    const auto line = [&](int64_t p) { return x(p, k); };
    R d, root;
    T r;
    if constexpr (is_complex<T>) {
      d = complex_pivot_of(x(k, k).re, k, line, at);
      root = std::sqrt(d);
      // The pivot was computed from the real part alone, so whatever the imaginary part held is
      // dropped here.
      x(k, k) = {root, 0};
      r = at.native ? T{root / (root * root), 0} : T{1 / root, R(-0.0)};
    } else {
      d = pivot_of(x(k, k), k, line, at);
      root = x(k, k) = std::sqrt(d);
      r = 1 / root;
      // One Newton step for 1 / sqrt(d), r * (3 - d * r * r) / 2. With d = 4 and r = 0.5 it is
      // -0.25 * (2 * 0.5 - 3) = 0.5, but for other numbers its roundings can move the last bit.
      if (!at.native && sizeof(R) == 4) r = R(r * R(-0.5)) * std::fma(R(d * r), r, R(-3));
    }
    for (int64_t j = k + 1; j < n; ++j) {
      T t = x(k, j);
      for (int64_t p = 0; p < k; ++p) {
        // Subtracting conj(f) * v serves both triangles: U needs conj(U(p, k)) * U(p, j), and L
        // needs L(j, p) * conj(L(k, p)).
        const T f = x(p, k), v = x(p, j);
        if constexpr (!is_complex<T>) {
          const bool rounded = at.format == 183 && sizeof(R) == 8 && upper && p < k / 2 * 2;
          t = rounded ? t - f * v : std::fma(-f, v, t);
        } else if (at.native) {
          t.re = t.re - std::fma(v.re, f.re, v.im * f.im);
          t.im = t.im - (upper || n < 6 ? std::fma(v.im, f.re, -(v.re * f.im)) : std::fma(-f.im, v.re, f.re * v.im));
        } else {
          t.re = t.re - std::fma(f.im, v.im, f.re * v.re);
          t.im = t.im + std::fma(f.im, v.re, -(f.re * v.im));
        }
      }
      x(k, j) = complex_product(t, r, true, true);
    }
  }
}

template <class T> static void factor(compact_batch<T> &a, int32_t uplo, int64_t count) {
  // Starts at something other than 0, so that the expectation holds only if the call writes info.
  int64_t info = 7;
  functions<T>::potrf(&a.layout, &uplo, &a.rows, a.numbers, &a.ld, &info, &a.format, &count);
  EXPECT_EQ(info, 0);
}

// Positive definite, with NaNs in the triangle that isn't read, and something in the imaginary parts of the diagonal.
template <class T> static compact_batch<T> definite(int32_t layout, int32_t format, int64_t n, bool upper) {
  compact_batch<T> a(layout, format, n, n, 1, width_of<T>(format) + 1);
  for (int64_t t = 0; t < a.matrices(); ++t) {
    for (int64_t i = 0; i < n; ++i) {
      for (int64_t j = 0; j < n; ++j) {
        if (i == j)
          a.set(t, i, i, number<T>(1.7 * n + t % 3, 0.25));
        else if ((i < j) != upper)
          a.set(t, i, j, number<T>(NAN, NAN));
      }
    }
  }
  return a;
}

TYPED_TEST(compact_cholesky, factors) {
  using T = TypeParam;
  for (const way &x : ways) {
    const on_processor processor(x);
    for (int32_t layout : {102, 101, 0}) {
      for (int32_t uplo : {121, 122, 0}) {
        // With n = 9 the last pivot has 8 squares and can fill one block; with 18 it has 17, two
        // blocks and a single. 5 and 6 lie on either side of the change in the native imaginary
        // part.
        for (int64_t n : {1, 2, 3, 4, 5, 6, 7, 9, 18}) {
          compact_batch<T> got = definite<T>(layout, x.format, n, uplo == 121), want = got;
          for (int64_t t = 0; t < want.matrices(); ++t) {
            dense<T> a = matrix_of(want, t);
            factor(a, uplo == 121, x);
            put_back(want, t, a);
          }
          factor(got, uplo, got.width + 1);
          ASSERT_TRUE(got == want) << name(x) << told(layout, uplo, n);
        }
      }
    }
  }
}

// A = U^H·U with whole numbers; in one lane there is no such U, and the last pivot may be 0.
TYPED_TEST(compact_cholesky, exact_factors_and_indefinite_matrices) {
  using T = TypeParam;
  for (const way &x : ways) {
    if (sizeof(real_of<T>) == 4 && !is_complex<T> && !x.native) continue; // an estimated reciprocal
    const on_processor processor(x);
    compact_batch<T> a(102, x.format, 2, 2, 0, 1), want = a;
    const double size = is_complex<T> ? 2 : 1; // of 1 + i, squared
    for (int64_t t = 0; t < a.width; ++t) {
      a.set(t, 0, 0, number<T>(4));
      a.set(t, 0, 1, number<T>(2, 2));
      // For complex numbers the corner is 2 + 4 = 6, so the last pivot is 6 - 2 = 4 and its root
      // 2; in lane 0 it is 2 - 2 = 0.
      a.set(t, 1, 1, number<T>(size + (t == 0 ? 0 : 4)));
      want.set(t, 0, 0, number<T>(2));
      want.set(t, 0, 1, number<T>(1, 1));
      want.set(t, 1, 1, number<T>(t == 0 ? 0 : 2));
    }
    compact_batch<T> indefinite = a;
    {
      const exceptions_unmasked while_it_factors;
      factor(a, 121, 1);
    }
    EXPECT_TRUE(a == want) << name(x);
    indefinite.set(1, 1, 1, number<T>(-1));
    factor(indefinite, 121, 1);
    T last = indefinite.get(1, 1, 1);
    EXPECT_TRUE(std::isnan(*reinterpret_cast<real_of<T> *>(&last)));
    // Replaces the NaN by the expected 2, so that the comparison shows whether the negative pivot
    // of matrix 1 disturbed its neighbours.
    indefinite.set(1, 1, 1, number<T>(2));
    EXPECT_TRUE(indefinite == want) << name(x);
  }
}

} // namespace zelk::test
