// Products without packing: each element against the order of its sum, said one by one.
#include <cfenv>
#include <cmath>
#include <functional>

#include "blas/gemm/small/small.h"
#include "tests/blas/gemm/gemm_tests.h"

namespace zelk::test {

// Element (i, j) of op(A) * op(B): its factors by depth, and where it lies in C.
template <class T> struct element_case {
  gemm_operation op_a, op_b;
  // The sizes of the whole product come along because rounding depends on where i and j lie: rows
  // and columns behind the last whole group are summed in another order.
  int64_t m, n, k, i, j;
  T alpha, beta, c;
  // Both take a depth l from 0 to k - 1: a(l) is op(A)(i, l) and b(l) is op(B)(l, j), with any
  // conjugation already applied.
  std::function<T(int64_t)> a, b;
};

// The upper half onto the lower one until a single sum is left.
template <class R> R folded(std::vector<R> x) {
  // The size must be a power of two and not 0. Eight lanes give ((x0 + x4) + (x2 + x6)) + ((x1 +
  // x5) + (x3 + x7)); another pairing could change the last bit.
  for (size_t half = x.size() / 2; half > 0; half /= 2) {
    for (size_t r = 0; r < half; ++r) x[r] = x[r] + x[r + half];
  }
  return x[0];
}

// ---- real ----

template <class R> R update_element(const element_case<R> &x) {
  R c = x.beta == 0 ? 0 : x.beta == 1 ? x.c : x.beta * x.c;
  const auto p = [&](int64_t l) { return x.a(l) * x.b(l); };
  const auto chain = [&](int64_t l) {
    return std::fma(x.a(l + 3), x.b(l + 3), std::fma(x.a(l + 2), x.b(l + 2), std::fma(x.a(l + 1), x.b(l + 1), p(l))));
  };
  // Double precision has an order of its own for the last rows of the last, odd column.
  const bool last = std::is_same_v<R, double> && x.n % 2 == 1 && x.j == x.n - 1 && x.i >= x.m / 4 * 4;
  int64_t l = 0;
  // 32 terms at a time in four sums: u[0] joins depths 0 to 3 with 16 to 19, u[1] joins 4 to 7
  // with 20 to 23. The later chain times alpha is rounded before the earlier one is fused onto it.
  for (; last && l + 32 <= x.k; l += 32) {
    std::vector<R> u(4);
    for (int q = 0; q < 4; ++q) u[q] = std::fma(x.alpha, chain(l + 4 * q), x.alpha * chain(l + 16 + 4 * q));
    c = c + folded(u);
  }
  // For k = 39 an element with `last` set starts here at depth 32: one group of four, then 36 to
  // 38 singly. Elsewhere there are nine groups and the same three single terms.
  for (; l + 4 <= x.k; l += 4) {
    const bool crosswise = last && x.op_b == gemm_operation::plain;
    c = std::fma(crosswise ? folded<R>({p(l), p(l + 1), p(l + 2), p(l + 3)}) : chain(l), x.alpha, c);
  }
  for (; l < x.k; ++l) c = std::fma(x.a(l), x.alpha * x.b(l), c);
  return c;
}

// Terms from depth `l` to `end`, one by one.
template <class R> R one_by_one(const element_case<R> &x, R s, int64_t l, int64_t end, bool fused = false) {
  for (; l < end; ++l) s = fused ? std::fma(x.a(l), x.b(l), s) : s + x.a(l) * x.b(l);
  return s;
}
template <class R> R backwards(const element_case<R> &x, R s, int64_t begin, int64_t end) {
  for (int64_t l = end - 1; l >= begin; --l) s = std::fma(x.a(l), x.b(l), s);
  return s;
}

template <class R> R dot_with_column(const element_case<R> &x) {
  const int w = 32 / sizeof(R);
  const bool in_pair = x.j < x.n / 2 * 2;
  std::vector<R> lanes(w);
  // One register of lanes serves whole pairs of columns, with rounded products, and whole fours of
  // rows in an odd last column, with fused ones. What is left over in depth follows the same
  // rounding.
  if (in_pair || x.i < x.m / 4 * 4) {
    int64_t l = 0;
    for (; l < x.k / w * w; ++l) lanes[l % w] = one_by_one(x, lanes[l % w], l, l + 1, !in_pair);
    return one_by_one(x, folded(lanes), l, x.k, !in_pair);
  }
  // The corner behind both keeps four registers of sums. Doubles at k = 23 put 16 terms there,
  // depths 16 to 19 into `four`, and add 20 to 22 one by one.
  std::vector<R> sum(4 * w), four(4);
  int64_t l = 0;
  for (; l < x.k / (4 * w) * (4 * w); ++l) sum[l % (4 * w)] = one_by_one(x, sum[l % (4 * w)], l, l + 1, true);
  for (int q = 0; q < w; ++q) lanes[q] = (sum[q] + sum[w + q]) + (sum[2 * w + q] + sum[3 * w + q]);
  for (int q = 0; q < 4; ++q) four[q] = w == 4 ? lanes[q] : lanes[q] + lanes[(q + 4) % w];
  for (; l < x.k / 4 * 4; ++l) four[l % 4] = one_by_one(x, four[l % 4], l, l + 1);
  return one_by_one(x, folded(four), l, x.k);
}

// Each sum takes four neighbouring depths at a time, and the sums take turns. `sums` must be 2 or
// 4: it picks the way the rest is added, and `folded` needs a power of two.
template <class R> R groups(const element_case<R> &x, int sums, bool fused) {
  std::vector<R> lanes(sums);
  // For k = 15 and two sums, two groups cover depths 0 to 7 and `whole` is 12. Depths 8 to 11 then
  // follow one by one, 12 and 13 as a pair, and 14 last.
  const int64_t groups = x.k / 4 / sums * sums, whole = x.k / 4 * 4;
  for (int64_t g = 0; g < groups; ++g) lanes[g % sums] = one_by_one(x, lanes[g % sums], 4 * g, 4 * g + 4, fused);
  const R s = folded(lanes);
  if (sums == 4) return one_by_one(x, s, 4 * groups, x.k);
  R rest = one_by_one(x, s, 4 * groups, whole);
  if (x.k % 4 >= 2) rest = (x.a(whole) * x.b(whole) + x.a(whole + 1) * x.b(whole + 1)) + rest;
  return x.k % 2 == 1 ? one_by_one(x, rest, x.k - 1, x.k) : rest;
}

template <class R> R dot_with_row(const element_case<R> &x) {
  const int64_t whole = x.k / 4 * 4;
  const auto in = [](int64_t unit, int64_t i, int64_t n) { return i < n / unit * unit; };
  if (!in(2, x.j, x.n)) {
    R s = 0;
    int64_t l = 0;
    // Both precisions pair depth r with r + 4 and fold alike; doubles fuse the first product of
    // the pair, floats round both.
    for (; l + 8 <= x.k; l += 8) {
      const auto p = [&](int64_t r) { return x.a(l + r) * x.b(l + r); };
      const auto q = [&](int64_t r) { return std::fma(x.a(l + r), x.b(l + r), p(r + 4)); };
      s = s + (std::is_same_v<R, double> ? folded<R>({q(0), q(1), q(2), q(3)})
                                         : folded<R>({p(0), p(1), p(2), p(3), p(4), p(5), p(6), p(7)}));
    }
    // For k = 15 this adds depths 11 down to 8 and then 14 down to 12, so the two calls cannot be
    // merged into one.
    return backwards(x, backwards(x, s, l, whole), whole, x.k);
  }
  if (x.k >= 4 && x.beta != 0) return groups(x, 4, in(2, x.i, x.m));
  if (x.k >= 4) {
    // Beta is 0 here. Columns behind whole fours round into four sums, whole pairs of rows fuse
    // into two, and an odd last row rounds up to `whole` and goes backwards over the rest.
    if (!in(4, x.j, x.n)) return groups(x, 4, false);
    return in(2, x.i, x.m) ? groups(x, 2, true) : backwards(x, one_by_one<R>(x, 0, 0, whole), whole, x.k);
  }
  if (!in(x.beta == 0 ? 8 : 4, x.j, x.n)) return one_by_one<R>(x, 0, 0, x.k);
  if (in(4, x.i, x.m)) return one_by_one<R>(x, 0, 0, x.k, true);
  return x.beta == 0 ? one_by_one<R>(x, 0, 0, x.k) : backwards<R>(x, 0, 0, x.k);
}

// With a plain A the scaled terms go straight into c; otherwise a finished dot product is scaled
// once and beta * c is fused onto it. Complex types take the constrained overload below.
template <class R> R small_element(const element_case<R> &x) {
  if (x.op_a == gemm_operation::plain) return update_element(x);
  const R product = x.alpha * (x.op_b == gemm_operation::plain ? dot_with_column(x) : dot_with_row(x));
  return x.beta == 0 ? product : std::fma(x.beta, x.c, product);
}

// ---- complex ----

template <class T> T small_element(const element_case<T> &x) requires is_complex<T> {
  using R = real_of<T>;
  const bool single = std::is_same_v<R, float>, clears = x.beta.re == 0 && x.beta.im == 0;
  const T alpha = x.alpha, beta = x.beta;
  const auto fma = [](R a, R b, R c) { return std::fma(a, b, c); };
  const bool conjugates_b = x.op_b == gemm_operation::conjugated;

  if (x.op_a == gemm_operation::plain || (x.op_a == gemm_operation::transposed && conjugates_b)) {
    const bool plain = x.op_a == gemm_operation::plain;
    const int group = plain ? 4 : 8;
    // A beta of exactly 1 leaves c alone: multiplying by 1 + 0i could flip the sign of a zero or
    // turn an infinity into NaN.
    T c = clears ? T{} : x.c;
    if (!clears && !(beta.re == 1 && beta.im == 0))
      c = {fma(c.re, beta.re, -(c.im * beta.im)), fma(beta.re, c.im, c.re * beta.im)};
    const auto factor = [&](int64_t l, bool fused) -> T {
      const T b = x.b(l);
      if (fused) return {fma(-alpha.im, b.im, alpha.re * b.re), fma(alpha.im, b.re, alpha.re * b.im)};
      return {alpha.re * b.re - alpha.im * b.im, alpha.re * b.im + alpha.im * b.re};
    };
    const int width = single ? 8 : 4;
    // Single precision with m = 13 has last_rows from row 8 and last_four from row 12; in double
    // precision both begin at the same row.
    const bool last_rows = plain && x.i >= x.m / width * width, last_four = plain && x.i >= x.m / 4 * 4;
    int64_t l = 0;
    for (; l + group <= x.k; l += group) {
      // The products of imaginary parts gather here over the whole group and leave c.re in one
      // subtraction; the other products go into c at once.
      R minus = 0;
      for (int q = 0; q < group; ++q) {
        const T t = factor(l + q, !plain || q < 3), a = x.a(l + q);
        c.re = fma(t.re, a.re, c.re);
        minus = q == 0 ? t.im * a.im : fma(t.im, a.im, minus);
        c.im = fma(t.im, a.re, c.im);
        c.im = last_rows && q == group - 1 ? c.im + t.re * a.im : fma(t.re, a.im, c.im);
      }
      c.re = c.re - minus;
    }
    for (; l < x.k; ++l) {
      const T t = factor(l, conjugates_b), a = x.a(l);
      c = {fma(a.re, t.re, c.re), fma(t.im, a.re, c.im)};
      if (last_four)
        c = {c.re - t.im * a.im, c.im + t.re * a.im};
      else
        c = {fma(-t.im, a.im, c.re), fma(t.re, a.im, c.im)};
    }
    return c;
  }

  // Dot products. The factors come conjugated; the terms are told by the elements as they are stored.
  const bool conjugates_a = x.op_a == gemm_operation::conjugated;
  const int sums = single && (x.op_b == gemm_operation::plain || conjugates_b) ? 8 : 4;
  std::vector<R> re(sums), im(sums);
  // Conjugating a factor again brings back the stored value, so the signs can be placed by hand. A
  // conjugated B implies a conjugated A here, since the transposed A went the other way above; the
  // imaginary part is then subtracted as a whole.
  const auto add = [&](R &sre, R &sim, int64_t l) {
    const T a = conjugates_a ? conjugate(x.a(l)) : x.a(l), b = conjugates_b ? conjugate(x.b(l)) : x.b(l);
    if (conjugates_a && !conjugates_b) {
      sre = (sre + a.re * b.re) + a.im * b.im;
      sim = sim + fma(a.re, b.im, -(a.im * b.re));
    } else {
      sre = sre + fma(a.re, b.re, -(a.im * b.im));
      sim = conjugates_b ? sim + -fma(a.im, b.re, a.re * b.im) : (sim + a.im * b.re) + a.re * b.im;
    }
  };
  int64_t l = 0;
  for (; l < x.k / sums * sums; ++l) add(re[l % sums], im[l % sums], l);
  R sre = folded(re), sim = folded(im);
  for (; l < x.k; ++l) add(sre, sim, l);
  const T u = {fma(alpha.re, sre, -(alpha.im * sim)), fma(alpha.im, sre, alpha.re * sim)};
  if (clears) return u;
  const T half = {fma(beta.re, x.c.re, u.re), fma(beta.im, x.c.re, u.im)};
  const bool in_pair = x.op_b == gemm_operation::plain && x.i < x.m / 2 * 2;
  if (in_pair || !single) return {half.re - x.c.im * beta.im, half.im + x.c.im * beta.re};
  return {fma(-beta.im, x.c.im, half.re), fma(beta.re, x.c.im, half.im)};
}

// Tiny complex products, added to C: which of the four products of a term belong to a part, in their order, and which
// of them are subtracted.
template <class T> T tiny_element(const element_case<T> &x) {
  using R = real_of<T>;
  const bool conjugates_a = x.op_a == gemm_operation::conjugated, conjugates_b = x.op_b == gemm_operation::conjugated;
  const bool as_is = x.alpha.re == 1 && x.alpha.im == 0, both = conjugates_a && conjugates_b;
  struct factors {
    R a, b;
    bool minus;
  };
  // Positive and negative products run in separate sums. With alpha 1 the old value starts the
  // positive sum, and the result is plus - minus.
  const auto part = [&](R old, bool imaginary) {
    R plus = as_is ? old : 0, minus = 0, mixed = 0;
    std::vector<factors> terms;
    for (int64_t l = 0; l < x.k; ++l) {
      const T a = conjugates_a ? conjugate(x.a(l)) : x.a(l), b = conjugates_b ? conjugate(x.b(l)) : x.b(l); // as stored
      if (imaginary) {
        terms.push_back({a.im, b.re, conjugates_a});
        terms.push_back({a.re, b.im, conjugates_b});
      } else {
        terms.push_back({a.re, b.re, false});
        // The product of imaginary parts is subtracted when both factors or neither are
        // conjugated: conj(a) * b has the real part a.re * b.re + a.im * b.im.
        terms.push_back({a.im, b.im, conjugates_a == conjugates_b});
      }
    }
    // Swaps the two products of the last depth. It needs a k of at least 1, or the indices would
    // lie before the vector.
    if (imaginary && both && !as_is) std::swap(terms[2 * x.k - 2], terms[2 * x.k - 1]);
    for (const factors &t : terms) (t.minus ? minus : plus) = std::fma(t.a, t.b, t.minus ? minus : plus);
    if (as_is) return plus - minus;
    mixed = -minus;
    for (const factors &t : terms) mixed = t.minus ? mixed : std::fma(t.a, t.b, mixed);
    return mixed;
  };
  const T s = {part(x.c.re, false), part(x.c.im, true)}, alpha = x.alpha;
  // The old C is already in s when alpha is 1 and must not be added twice.
  if (as_is) return s;
  return {std::fma(alpha.re, s.re, std::fma(-alpha.im, s.im, x.c.re)),
          std::fma(alpha.im, s.re, std::fma(alpha.re, s.im, x.c.im))};
}

// ---- all sizes and operations ----

template <class T> class small_products : public testing::Test {};
TYPED_TEST_SUITE(small_products, element_types);

// Runs `multiply` and holds every element against `element`.
template <class T, class Multiply, class Element>
static void check_elements(operands<T> x, T alpha, T beta, const Multiply &multiply, const Element &element) {
  const std::vector<T> a = x.a.values(), b = x.b.values();
  const matrix_view<T> va{a.data(), x.lda, x.transa}, vb{b.data(), x.ldb, x.transb};
  const gemm_operation op_a = gemm_operation_of<T>(x.transa), op_b = gemm_operation_of<T>(x.transb);
  // Starts as a copy of all of C, gaps between columns included, so a write outside the m by n
  // elements shows in the comparison.
  std::vector<T> want = x.c.values();
  for (int64_t j = 0; j < x.n; ++j) {
    for (int64_t i = 0; i < x.m; ++i) {
      T &c = want[i + j * x.ldc];
      c = element({op_a, op_b, x.m, x.n, x.k, i, j, alpha, beta, c, [&](int64_t l) { return va(i, l); },
                   [&](int64_t l) { return vb(l, j); }});
    }
  }
  multiply(x, op_a, op_b);
  EXPECT_TRUE(same_bits(x.c.values(), want)) << x.transa << x.transb << " " << x.m << " " << x.n << " " << x.k;
}

template <class T> static void check(const char *letters, int64_t m, int64_t n, int64_t k, T alpha, T beta) {
  const auto multiply = [&](operands<T> &x, gemm_operation op_a, gemm_operation op_b) {
    gemm_small<T>(op_a, op_b, m, n, k, alpha, x.a, x.lda, x.b, x.ldb, beta, x.c, x.ldc);
  };
  check_elements<T>({letters, m, n, k, roughs<T>(), 1}, alpha, beta, multiply, small_element<T>);
}

TYPED_TEST(small_products, bits_of_every_element) {
  using T = TypeParam;
  const T alpha = number<T>(0.7, -0.4), betas[] = {number<T>(0), number<T>(1), number<T>(1.3, 0.6)};
  for (const char *letters : {"NN", "NT", "NC", "TN", "TT", "TC", "CN", "CT", "CC"}) {
    for (const auto &[m, n] : {std::pair{1, 1}, {7, 1}, {3, 2}, {4, 3}, {5, 5}, {13, 7}, {9, 12}, {18, 19}}) {
      // Depth 0 leaves just beta * C; 70 can pass twice through the loop of 32, once through a
      // group of four, and end with two single terms.
      for (int64_t k : {0, 1, 2, 3, 4, 6, 8, 9, 15, 19, 31, 36, 70}) {
        for (const T &beta : betas) check<T>(letters, m, n, k, alpha, beta);
      }
    }
  }
}

// Through the entry, which sends these sizes there when beta is 1.
template <class T> static void check_tiny() {
  const T one = number<T>(1);
  const auto check = [&](const char *letters, int64_t m, int64_t n, int64_t k, T alpha) {
    const auto multiply = [&](operands<T> &x, gemm_operation, gemm_operation) { x.multiply(alpha, one); };
    check_elements<T>({letters, m, n, k, roughs<T>(), 1}, alpha, one, multiply, tiny_element<T>);
  };
  for (const char *letters : {"NN", "NT", "NC", "TN", "TT", "TC", "CN", "CT", "CC"}) {
    // n needs no loop of its own and still stays within 3 to 10: m = 3 with k = 1 gives 7, m = 10
    // with k = 6 gives 3.
    for (int64_t m = 3; m <= 10; ++m) {
      for (int64_t k = 1; k <= 10; ++k) {
        check(letters, m, 3 + (m + k) % 8, k, one);
        check(letters, m, 3 + (m + k) % 8, k, number<T>(0.7, -0.4));
      }
    }
  }
}
TEST(tiny_products, bits_of_every_element) {
  check_tiny<zelk_complex_float>();
  check_tiny<zelk_complex_double>();
}

// Lanes behind the last row compute nothing of their own: an infinity in B times a zero there would be invalid.
TEST(tiny_products, exceptions_come_from_the_data) {
  using T = zelk_complex_double;
  for (const char *letters : {"NN", "CT"}) {
    operands<T> x(letters, 3, 5, 4, [](size_t n, uint64_t) { return std::vector<T>(n, {1, 1}); });
    // One infinite part among ones: the true sums reach an infinity but never inf - inf.
    // Multiplying out an alpha of 1 + 0i would already form 0 * inf.
    x.b[0] = {INFINITY, 1};
    std::feclearexcept(FE_ALL_EXCEPT);
    x.multiply({1, 0}, {1, 0});
    EXPECT_FALSE(std::fetestexcept(FE_INVALID));
  }
}

// A 6 by 6 matrix in registers: columns in groups of four keep one sum, the others two.
template <class R> static void check_six() {
  const R alpha = 0.7, beta = 1.3;
  for (int64_t n = 1; n <= 7; ++n) {
    for (const R &factor : {R(0), beta}) {
      operands<R> x("NN", 6, n, 6, roughs<R>(), 1);
      const std::vector<R> a = x.a.values(), b = x.b.values(), old = x.c.values();
      std::vector<R> want = old;
      for (int64_t j = 0; j < n; ++j) {
        for (int64_t i = 0; i < 6; ++i) {
          R sum[2] = {};
          for (int64_t p = 0; p < 6; ++p) {
            // For n = 7, columns 0 to 3 sum all six depths in sum[0]; columns 4 to 6 put even
            // depths in sum[0] and odd ones in sum[1].
            R &s = sum[j < n / 4 * 4 ? 0 : p % 2];
            s = std::fma(a[i + p * x.lda], b[p + j * x.ldb], s);
          }
          R &c = want[i + j * x.ldc];
          c = factor == 0 ? alpha * (sum[0] + sum[1]) : std::fma(alpha, sum[0] + sum[1], factor * c);
        }
      }
      x.multiply(alpha, factor);
      EXPECT_TRUE(same_bits(x.c.values(), want)) << n;
    }
  }
}
TEST(six_by_six, bits) {
  check_six<float>();
  check_six<double>();
}

// Scalars of 0 hide C, but neither A nor B.
TYPED_TEST(small_products, not_a_number) {
  using T = TypeParam;
  const T zero = number<T>(0), one = number<T>(1);
  for (const gemm_operation op_a : {gemm_operation::plain, gemm_operation::transposed}) {
    for (const gemm_operation op_b : {gemm_operation::plain, gemm_operation::transposed}) {
      const int64_t n = 5;
      std::vector<T> a(n * n, one), c = nans<T>(n * n);
      // Beta is a negative zero, which must count as 0 too. C starts as NaN, and each element must
      // become the sum of five products of 1.
      gemm_small<T>(op_a, op_b, n, n, n, one, a.data(), n, a.data(), n, number<T>(-0.0), c.data(), n);
      EXPECT_TRUE(same_numbers(c, std::vector<T>(n * n, number<T>(5))));
      a[0] = nans<T>(1)[0];
      // The NaN must get through an alpha of 0, although C holds plain fives by now. A NaN does
      // not equal itself, so comparing c with itself finds it.
      gemm_small<T>(op_a, op_b, n, n, n, zero, a.data(), n, a.data(), n, one, c.data(), n);
      EXPECT_FALSE(same_numbers(c, c));
    }
  }
}

} // namespace zelk::test
