// Products, a matrix at a time: to the last bit where the order of a sum is fixed.
#include "tests/compact/batches.h"

namespace zelk::test {

template <class T> using compact_products = each_type<T>;
TYPED_TEST_SUITE(compact_products, element_types);

// Every other code counts as not transposed, which the test with codes 110 and 114 relies on.
static bool turns(int32_t code) { return code == 112 || code == 113; }

// op(X) of matrix t, as the sums see it: with rows side by side the transposed product is computed.
template <class T> struct operand {
  // Only refers to the batch, which must outlive the operand.
  const compact_batch<T> &stored;
  int32_t code;
  bool exchanged;
  T operator()(int64_t t, int64_t i, int64_t j) const {
    // Either reason alone swaps the indices, and both together cancel. With rows side by side and
    // code 112, element (i, j) is read just where it is stored. Conjugation depends on the code
    // alone.
    if (exchanged != turns(code)) std::swap(i, j);
    const T x = stored.get(t, i, j);
    return code == 113 ? conjugate(x) : x;
  }
};

// sum + alpha·P, each part in two steps, fused or rounded: the products with first.re, then those with first.im.
template <class T> T in_steps(T sum, T first, T second, bool fused) {
  // The order of the two steps shows in the last bit, so callers choose which factor goes first:
  // alpha in the fused sums over whole vectors, the term in most of the others.
  const auto step = [&](auto s, auto x, auto y) { return fused ? std::fma(x, y, s) : s + x * y; };
  return {step(step(sum.re, first.re, second.re), -first.im, second.im),
          step(step(sum.im, first.re, second.im), first.im, second.re)};
}

// c + alpha * the sum of a(p)·b(p). Double complex sums are free: the caller's numbers are whole.
template <class T, class A, class B>
T model(T c, int64_t k, T alpha, const A &a, const B &b, bool vectors, int32_t transa, int32_t transb) {
  // With vectors, alpha is first multiplied into b and the rest is fused. Otherwise whole eights
  // go forward with every operation rounded, and what is left goes backward and fused: for k = 15
  // terms 0 to 7 come first, then 14 down to 8.
  if constexpr (!is_complex<T>) {
    if (vectors) {
      for (int64_t p = 0; p < k; ++p) c = std::fma(a(p), alpha * b(p), c);
      return c;
    }
    const int64_t rounded = k / 8 * 8;
    for (int64_t p = 0; p < rounded; ++p) c = c + alpha * a(p) * b(p);
    for (int64_t p = k - 1; p >= rounded; --p) c = std::fma(alpha * a(p), b(p), c);
    return c;
  } else {
    const auto term = [&](int64_t p) { return half_fused_product(a(p), b(p)); };
    int64_t p = 0;
    // Among the complex types only the double one has 16 bytes. Its numbers are whole, so one
    // order can stand for all.
    if (vectors || sizeof(T) == 16) {
      for (; p < k; ++p) c = in_steps(c, alpha, term(p), true);
      return c;
    }
    // Two conjugated operands use four running sums, each taking every fourth term. For k = 15
    // they take 12 terms, and the last 3 are added to c one by one after the sums are joined.
    if (transa == 113 && transb == 113) {
      T s[4] = {};
      for (; p + 4 <= k; p += 4) {
        for (int h = 0; h < 4; ++h) s[h] = in_steps(s[h], term(p + h), alpha, false);
      }
      // Skipped when no four was complete, since adding a sum of +0 would turn a c of -0 into +0.
      if (p) c = sum_of(c, sum_of(sum_of(s[0], s[2]), sum_of(s[1], s[3])));
    } else if (turns(transa) && !turns(transb)) {
      T s[2] = {};
      for (; p + 2 <= k; p += 2) {
        for (int h = 0; h < 2; ++h) s[h] = in_steps(s[h], term(p + h), alpha, false);
      }
      if (p) c = sum_of(c, sum_of(s[0], s[1]));
    } else {
      // Pairs go straight into c. The real part adds P.im and Q.im before it multiplies by
      // alpha.im, while the imaginary part adds its four products one after another. An odd last
      // term is fused, unlike the leftovers of the two branches above.
      for (; p + 2 <= k; p += 2) {
        const T P = term(p), Q = term(p + 1);
        c.re = ((c.re + alpha.re * P.re) + alpha.re * Q.re) - alpha.im * (P.im + Q.im);
        c.im = (((c.im + alpha.im * P.re) + alpha.re * P.im) + alpha.im * Q.re) + alpha.re * Q.im;
      }
      if (p < k) c = in_steps(c, term(p), alpha, true);
      return c;
    }
    for (; p < k; ++p) c = in_steps(c, term(p), alpha, false);
    return c;
  }
}

struct shape {
  int64_t m, n, k;
};

template <class T>
static void check(int32_t layout, int32_t format, int32_t transa, int32_t transb, shape x, T alpha, T beta) {
  // Two whole groups and, where a group has more than one matrix, a single matrix in a third.
  const int64_t width = width_of<T>(format), count = 2 * width + (width > 1), whole = sizeof(T) == 16 ? 4 : 0;
  const compact_batch<T> a(layout, format, turns(transa) ? x.k : x.m, turns(transa) ? x.m : x.k, 1, count, 1, whole),
      b(layout, format, turns(transb) ? x.n : x.k, turns(transb) ? x.k : x.n, 2, count, 2, whole);
  compact_batch<T> got(layout, format, x.m, x.n, 1, count, 3, whole);
  const real_of<T> nan = NAN;
  // NaNs in the last column of the second group's first matrix would survive any product that
  // reads c when beta is 0.
  if (same_bits(beta, number<T>(0))) { // isn't read
    for (int64_t i = 0; i < x.m; ++i) got.set(width, i, x.n - 1, number<T>(nan, nan));
  }
  // Copied after the NaNs are set, so that both batches start with the same bits. The loop below
  // changes only the whole groups, and the third must come back as it was.
  compact_batch<T> want = got;
  const bool exchanged = layout == ZELK_COMPACT_ROWS;
  // With rows side by side the model computes the transpose of op(A)·op(B), which is the transpose
  // of op(B) times that of op(A). So the operands trade places, and row and column do too. The
  // codes travel with their operands, because model() chooses its kind of sum by them.
  const operand<T> op_a{exchanged ? b : a, exchanged ? transb : transa, exchanged},
      op_b{exchanged ? a : b, exchanged ? transa : transb, exchanged};
  for (int64_t t = 0; t < 2 * width; ++t) {
    for (int64_t i = 0; i < x.m; ++i) {
      for (int64_t j = 0; j < x.n; ++j) {
        const int64_t row = exchanged ? j : i, column = exchanged ? i : j;
        T c = {};
        if (same_bits(beta, number<T>(1)))
          c = want.get(t, i, j);
        else if (!same_bits(beta, number<T>(0)))
          c = half_fused_product(beta, want.get(t, i, j));
        want.set(t, i, j,
                 model(
                     c, x.k, alpha, [&](int64_t p) { return op_a(t, row, p); },
                     [&](int64_t p) { return op_b(t, p, column); }, format == 182 || format == 183, op_a.code,
                     op_b.code));
      }
    }
  }
  const int32_t code = exchanged || x.k % 2 ? layout : 0; // all but rows are columns
  functions<T>::gemm(code, transa, transb, x.m, x.n, x.k, alpha, a.numbers, a.ld, b.numbers, b.ld, beta, got.numbers,
                     got.ld, format, count);
  ASSERT_TRUE(got == want) << told(layout, format, transa, transb, x.m, x.n, x.k);
}

// Every kind of sum: whole and partial eights, pairs and fours, and more terms than a panel holds.
TYPED_TEST(compact_products, every_format_layout_and_operation) {
  using T = TypeParam;
  // Whole alpha, beta and elements leave nothing to round in the double complex sums, so their
  // order can't show.
  const bool whole = sizeof(T) == 16;
  const T alpha = whole ? number<T>(2, 1) : number<T>(0.7, -1.3), beta = whole ? number<T>(-1, 2) : number<T>(0.3, 0.9);
  for (int32_t format : {0, 181, 182, 183}) {
    for (int32_t layout : layouts) {
      for (int32_t transa : {111, 112, 113}) {
        for (int32_t transb : {111, 112, 113}) {
          for (const shape &x : {shape{1, 1, 1}, {3, 5, 5}, {7, 4, 8}, {2, 3, 9}, {4, 6, 15}})
            check(layout, format, transa, transb, x, alpha, beta);
        }
      }
      check(layout, format, 111, 112, {5, 4, 101}, alpha, number<T>(0));
      check(layout, format, 110, 114, {2, 2, 3}, alpha, number<T>(1));
      // Without any terms only the scaling by beta is left.
      check(layout, format, 111, 111, {3, 2, 0}, alpha, beta);
    }
  }
}

// Neither a product nor beta reaches a group that isn't whole, and NaNs stay in their lane.
TYPED_TEST(compact_products, lanes_are_apart) {
  using T = TypeParam;
  const compact_batch<T> b(102, 182, 3, 3, 0, 8, 2);
  compact_batch<T> a(102, 182, 3, 3, 0, 8, 1), c(102, 182, 3, 3, 0, 8, 3);
  const compact_batch<T> before = c;
  const auto multiply = [&](compact_batch<T> &to, T alpha, int64_t count) {
    functions<T>::gemm(102, 111, 111, 3, 3, 3, alpha, a.numbers, 3, b.numbers, 3, number<T>(0), to.numbers, 3, 182,
                       count);
  };
  // One matrix short of a group is no work at all, not even the zeros that beta = 0 would bring.
  multiply(c, number<T>(1), c.width - 1);
  EXPECT_TRUE(c == before);
  compact_batch<T> clean = c;
  multiply(clean, number<T>(0), c.width);
  // Infinity times an alpha of 0 is NaN, so the first row of matrix 1 must become NaN. A routine
  // that returned early for alpha = 0 would fail here.
  a.set(1, 0, 0, number<T>(INFINITY));
  multiply(c, number<T>(0), c.width);
  for (int64_t j = 0; j < 3; ++j) {
    const T x = c.get(1, 0, j);
    if constexpr (is_complex<T>)
      EXPECT_TRUE(std::isnan(x.re));
    else
      EXPECT_TRUE(std::isnan(x));
    // The NaNs are copied into the clean result, since their bits aren't fixed. The comparison
    // then covers all other elements and lanes bit by bit.
    clean.set(1, 0, j, x);
  }
  EXPECT_TRUE(c == clean);
}

} // namespace zelk::test
