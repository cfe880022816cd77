// Small level-3 operations on rough numbers: every element against its sum, said one by one.
#include "blas/gemm/small/level3.h"
#include "rounding/orders.h"
#include "tests/blas/gemm/gemm_tests.h"
#include "tests/support/sums.h"

namespace zelk::test {

namespace {

using C = zelk_complex_float; // double complex ones have no fixed rounding

float fma(float a, float b, float c) { return std::fma(a, b, c); }
double fma(double a, double b, double c) { return std::fma(a, b, c); }

// A matrix by columns, NaN in its gaps and wherever `reads` says no.
template <class T> struct matrix {
  // Two rows of gap lie between columns. `ld` must stay declared before `at`, whose size is
  // computed from it, because members are initialized in the order of declaration.
  int64_t rows, cols, ld = rows + 2;
  guarded<T> at;

  template <class Reads> matrix(int64_t rows, int64_t cols, uint64_t seed, const Reads &reads)
      : rows(rows), cols(cols), at(nans<T>(operands<T>::size(ld, rows, cols))) {
    // The values come densely packed and are spread over ld. What `reads` refuses stays NaN, so a
    // routine that computes with it shows in the result.
    const std::vector<T> values = rough_numbers<T>(rows * cols, seed);
    for (int64_t j = 0; j < cols; ++j)
      for (int64_t i = 0; i < rows; ++i)
        if (reads(i, j)) at[i + j * ld] = values[i + j * rows];
  }
  matrix(int64_t rows, int64_t cols, uint64_t seed) : matrix(rows, cols, seed, [](int64_t, int64_t) { return true; }) {}
  const T &operator()(int64_t i, int64_t j) const { return at.data()[i + j * ld]; }
  T &operator()(int64_t i, int64_t j) { return at.data()[i + j * ld]; }
};

auto triangle(bool upper) {
  return [upper](int64_t i, int64_t j) { return upper ? i <= j : i >= j; };
}

// ---- an element takes columns x(l) times alpha·f(l), eight at once ----

// `last`: its row lies behind the whole registers, or fours of complex rows.
template <class R, class F, class X>
R take_columns(R c, int64_t count, R alpha, const F &f, const X &x, bool last, bool /*conjugates*/) {
  int64_t l = 0;
  for (; l + 8 <= count; l += 8) {
    const auto t = [&](int q) { return alpha * f(l + q); };
    // Doubles in the last rows join term q with term q + 4, then add (0 + 2) + (1 + 3) to c; other
    // elements fuse the eight terms into c in order.
    if (last && sizeof(R) == 8) {
      R pair[4];
      for (int q = 0; q < 4; ++q) pair[q] = fma(t(q), x(l + q), t(q + 4) * x(l + q + 4));
      c = c + ((pair[0] + pair[2]) + (pair[1] + pair[3]));
    } else {
      for (int q = 0; q < 8; ++q) c = fma(t(q), x(l + q), c);
    }
  }
  for (; l < count; ++l) c = fma(alpha * f(l), x(l), c);
  return c;
}
template <class F, class X>
C take_columns(C c, int64_t count, C alpha, const F &f, const X &x, bool last, bool conjugates) {
  // alpha times f(l), where f gives the element as stored: conjugation happens here through the
  // signs, and its rounding is the same inside and outside groups.
  const auto factor = [&](int64_t l, bool grouped) -> C {
    const C e = f(l);
    if (conjugates) return {fma(e.im, alpha.im, alpha.re * e.re), fma(alpha.im, e.re, -(alpha.re * e.im))};
    if (grouped) return {fma(e.re, alpha.re, -(alpha.im * e.im)), fma(alpha.re, e.im, alpha.im * e.re)};
    return {alpha.re * e.re - alpha.im * e.im, alpha.re * e.im + alpha.im * e.re};
  };
  int64_t l = 0;
  for (; l + 8 <= count; l += 8) {
    // The products of imaginary parts start with the second term, rounded, then take terms 0 and 2
    // to 7 fused. Their sum leaves c.re in one subtraction after the eight.
    float minus = factor(l + 1, true).im * x(l + 1).im;
    for (int q = 0; q < 8; ++q) {
      const C t = factor(l + q, true), v = x(l + q);
      c = {fma(v.re, t.re, c.re), fma(v.im, t.re, fma(v.re, t.im, c.im))};
      if (q != 1) minus = fma(v.im, t.im, minus);
    }
    c.re = c.re - minus;
  }
  for (; l < count; ++l) {
    const C t = factor(l, false), v = x(l);
    c = {fma(v.re, t.re, c.re), fma(v.re, t.im, c.im)};
    c = last && !conjugates ? C{c.re - v.im * t.im, c.im + v.im * t.re}
                            : C{fma(-v.im, t.im, c.re), fma(v.im, t.re, c.im)};
  }
  return c;
}

// Not symmetric in rounding: a.im * b.re is rounded before a.re * b.im is fused onto it, so
// swapping the arguments may change the last bit of the imaginary part.
C scaled(C a, C b) { return {fma(a.re, b.re, -(a.im * b.im)), fma(a.re, b.im, a.im * b.re)}; }
template <class R> R scaled(R a, R b) { return a * b; }

// ---- dot products ----

template <class T> constexpr int width = 32 / sizeof(real_of<T>);
template <class T> constexpr row_sum in_lanes{{{width<T>, width<T>}}};
template <class R> constexpr row_sum in_quarters = sizeof(R) == 4 ? quarters_32_4 : quarters_16_4;

// add_up decides which sum a term enters and passes `rounded`, which says whether the product is
// rounded before it is added.
template <class R, class A, class B> R dot(row_sum order, int64_t k, const A &a, const B &b) {
  return add_up<R>(order, k,
                   [&](R &s, int64_t l, bool rounded) { s = rounded ? s + a(l) * b(l) : fma(a(l), b(l), s); });
}

// op(A) * op(B) where op(A) is a transpose. Blocks of eight rows fuse what single ones round.
template <class R, class A, class B>
R gemmt_dot(const char *op, int64_t k, const A &a, const B &b, bool in_block, bool stores) {
  if (in_block) return dot<R>(row_sum{{in_lanes<R>.stages[0]}, stores ? sum_rest{} : rounded_rest}, k, a, b);
  return dot<R>(op[1] == 'N' ? in_quarters<R> : folded_blocks<R>, k, a, b);
}
template <class T, class A, class B>
requires is_complex<T> T gemmt_dot(const char *op, int64_t k, const A &a, const B &b, bool in_block, bool /*stores*/) {
  const bool left = op[0] == 'C', right = op[1] == 'C';
  const int sums = in_block || op[1] == 'N' || (left && right) ? 8 : 4;
  return add_up<C>({{{sums, sums}}, rounded_rest}, k, [&](C &s, int64_t l, bool rest) {
    const C x = a(l), y = b(l);
    const bool fuses = in_block && !rest;
    // Exactly one factor is conjugated, so the real part adds both products and the imaginary part
    // is a difference whose sign depends on the side. x and y are taken as stored.
    if (left != right) {
      s.im = s.im + (left ? fma(y.im, x.re, -(y.re * x.im)) : fma(y.re, x.im, -(y.im * x.re)));
      s.re = fuses ? fma(y.im, x.im, fma(y.re, x.re, s.re)) : (s.re + x.re * y.re) + x.im * y.im;
    } else {
      s.re = s.re + fma(y.re, x.re, -(y.im * x.im));
      if (left)
        s.im = s.im + fma(-y.re, x.im, -(y.im * x.re));
      else
        s.im = fuses ? fma(y.im, x.re, fma(y.re, x.im, s.im)) : (s.im + x.im * y.re) + x.re * y.im;
    }
  });
}

template <class R> R finished(R alpha, R sum, R beta, R c, bool) {
  return beta == 0 ? alpha * sum : fma(beta, c, alpha * sum);
}
C finished(C alpha, C sum, C beta, C c, bool in_block) {
  if (is_zero(beta)) {
    // In a block the other product of the imaginary part is the one rounded first: alpha.re *
    // sum.im instead of alpha.im * sum.re.
    const C x = scaled(alpha, sum);
    return {x.re, in_block ? fma(alpha.im, sum.re, alpha.re * sum.im) : x.im};
  }
  // The order differs by part: the real one ends with alpha.re * sum.re, the imaginary one with
  // beta.re * c.im.
  const float re = fma(beta.re, c.re, fma(-alpha.im, sum.im, -(beta.im * c.im)));
  const float im = fma(beta.im, c.re, fma(alpha.re, sum.im, alpha.im * sum.re));
  return {fma(alpha.re, sum.re, re), fma(beta.re, c.im, im)};
}

// ---- symmetric and Hermitian matrices on the left ----

template <class R> void multiply_column(const small_symmetric<R> &x, const matrix<R> &s, const R *b, R *c, int64_t j) {
  // Each step uses column i of the stored triangle twice: a dot product with b gives the mirrored
  // half of row i, and t times the column updates the rows already begun. An upper triangle goes
  // from the top down and a lower one from the bottom up, so that those rows lie on the stored
  // side.
  for (int64_t step = 0; step < x.m; ++step) {
    // For m = 3 the last step has i = 2 and from = 0 with an upper triangle, i = 0 and from = 1
    // with a lower one.
    const int64_t i = x.upper ? step : x.m - 1 - step, from = x.upper ? 0 : i + 1;
    const R t = x.alpha * b[i];
    const R sum = dot<R>(
        j < x.n / 8 * 8 ? in_lanes<R> : in_quarters<R>, step, [&](int64_t k) { return s(from + k, i); },
        [&](int64_t k) { return b[from + k]; });
    for (int64_t k = from; k < from + step; ++k) c[k] = fma(s(k, i), t, c[k]);
    // c[i] takes beta here, on its own step and before any later step adds to it; with a beta of 0
    // the old value is not read.
    c[i] = x.beta == 0 ? fma(t, s(i, i), x.alpha * sum) : fma(x.alpha, sum, fma(x.beta, c[i], t * s(i, i)));
  }
}
void multiply_column(const small_symmetric<C> &x, const matrix<C> &s, const C *b, C *c, int64_t j) {
  const C alpha = x.alpha, beta = x.beta;
  const bool stores = is_zero(beta);
  const int64_t group = x.hermitian || x.upper || stores ? 4 : 2;
  // With n = 11 and groups of four, columns 8 to 10 are alone, and 0 and 4 go plainly as the first
  // of their groups.
  const bool alone = j >= x.n / group * group, plainly = alone || j % group == 0;
  for (int64_t step = 0; step < x.m; ++step) {
    const int64_t i = x.upper ? step : x.m - 1 - step, from = x.upper ? 0 : i + 1;
    const C t = plainly ? rounded_product(b[i], alpha) : scaled(alpha, b[i]);
    const C d = add_up<C>(in_lanes<C>, step, [&](C &sum, int64_t k, bool) {
      const C a = s(from + k, i), y = b[from + k];
      // The stored column holds the conjugates of the row that is needed, so this sums conj(a) *
      // y.
      if (x.hermitian) {
        sum.re = alone ? (sum.re + a.re * y.re) + a.im * y.im : fma(a.im, y.im, fma(a.re, y.re, sum.re));
        sum.im = sum.im + fma(y.im, a.re, -(y.re * a.im));
      } else {
        sum.re = sum.re + fma(y.re, a.re, -(a.im * y.im));
        sum.im = alone || group == 2 ? (sum.im + a.im * y.re) + a.re * y.im : fma(a.re, y.im, fma(a.im, y.re, sum.im));
      }
    });
    for (int64_t k = 0; k < step; ++k) {
      const C a = s(from + k, i);
      C &to = c[from + k];
      to = {fma(a.re, t.re, to.re), fma(a.re, t.im, to.im)};
      // Rows behind the whole eights of this step round their last products, but just in columns
      // that go plainly.
      to = plainly && k >= step / 8 * 8 ? C{to.re - a.im * t.im, to.im + a.im * t.re}
                                        : C{fma(-a.im, t.im, to.re), fma(a.im, t.re, to.im)};
    }
    const C a = s(i, i), rest = scaled(alpha, d);
    C sum = {fma(a.re, t.re, -(a.im * t.im)) + rest.re,
             fma(a.im, t.re, fma(a.re, t.im, fma(alpha.re, d.im, alpha.im * d.re)))};
    // The diagonal of a Hermitian matrix counts as real; its stored imaginary part is not used.
    if (x.hermitian)
      sum = {fma(t.re, a.re, rest.re), fma(t.im, a.re, rest.im)};
    else if (alone && stores)
      sum.im = fma(a.im, t.re, a.re * t.im) + fma(alpha.im, d.re, d.im * alpha.re);
    // beta * C comes last and is skipped for a beta of 0, where c[i] may be NaN.
    if (!stores)
      sum = {fma(-beta.im, c[i].im, fma(c[i].re, beta.re, sum.re)),
             fma(beta.re, c[i].im, fma(beta.im, c[i].re, sum.im))};
    c[i] = sum;
  }
}

// The first term of an element of alpha * B * S + beta * C.
template <class R> R begun(R t, R b, R beta, R c) { return beta == 0 ? t * b : fma(t, b, beta * c); }
C begun(C t, C b, C beta, C c) {
  if (is_zero(beta)) return scaled(t, b);
  return {fma(b.re, t.re, fma(beta.re, c.re, fma(-b.im, t.im, -(beta.im * c.im)))),
          fma(t.re, b.im, fma(t.im, b.re, fma(beta.re, c.im, beta.im * c.re)))};
}

template <class T> constexpr int row_group = is_complex<T> ? 4 : width<T>;
template <class T> std::vector<T> betas() { return {T{}, number<T>(1), number<T>(1.3, 0.6)}; }

} // namespace

template <class T> class small_level3 : public testing::Test {};
using rounded_types = testing::Types<float, double, C>;
TYPED_TEST_SUITE(small_level3, rounded_types);

TYPED_TEST(small_level3, symmetric_matrices) {
  using T = TypeParam;
  const T alpha = number<T>(0.7, -0.4);
  const auto check = [&](bool left, bool upper, bool hermitian, int64_t m, int64_t n, T beta) {
    const int64_t order = left ? m : n;
    const matrix<T> s(order, order, 1, triangle(upper)), b(m, n, 2);
    // With a beta of 0, C starts as all NaN, so using it would show. `want` is copied before the
    // routine writes to `got`.
    matrix<T> got(m, n, 3, [&](int64_t, int64_t) { return !is_zero(beta); }), want = got;
    const small_symmetric<T> x{left, upper, hermitian, m, n, alpha, s.at, s.ld, b.at, b.ld, beta, got.at, got.ld};
    symmetric_small(x);
    for (int64_t j = 0; j < n && left; ++j) multiply_column(x, s, &b(0, j), &want(0, j), j);
    for (int64_t j = 0; j < n && !left; ++j) {
      T own = scaled(alpha, s(j, j));
      if constexpr (is_complex<T>) {
        if (hermitian) own = {alpha.re * s(j, j).re, alpha.im * s(j, j).re};
      }
      for (int64_t i = 0; i < m; ++i) {
        T c = begun(own, b(i, j), beta, want(i, j));
        for (const auto &[from, to] : {std::pair<int64_t, int64_t>{0, j}, {j + 1, n}}) {
          // Whether the range lies in the stored part of column j; otherwise row j is read
          // instead. For an upper triangle with n = 3 and j = 1, column 0 of b meets s(0, 1) and
          // column 2 meets s(1, 2).
          const bool stored = upper == (from == 0);
          c = take_columns(
              c, to - from, alpha, [&](int64_t l) { return stored ? s(from + l, j) : s(j, from + l); },
              [&](int64_t l) { return b(i, from + l); }, i >= m / row_group<T> * row_group<T>, hermitian && !stored);
        }
        want(i, j) = c;
      }
    }
    EXPECT_TRUE(same_bits(got.at.values(), want.at.values()))
        << (left ? 'L' : 'R') << (upper ? 'U' : 'L') << hermitian << ' ' << m << ' ' << n;
  };
  // The bits of `form` choose the side, the triangle and, for complex types, the Hermitian kind: 5
  // is a lower Hermitian matrix on the left.
  for (const auto &[m, n] : {std::pair<int64_t, int64_t>{1, 1}, {3, 10}, {8, 5}, {9, 11}, {13, 7}, {21, 19}, {38, 3}})
    for (const T &beta : betas<T>())
      for (int form = 0; form < (is_complex<T> ? 8 : 4); ++form) check(form & 1, form & 2, form & 4, m, n, beta);
}

TYPED_TEST(small_level3, triangles) {
  using T = TypeParam;
  const T alpha = number<T>(0.7, -0.4);
  const auto check = [&](const char *op, bool upper, int64_t n, int64_t k, T beta) {
    const bool a_plain = op[0] == 'N', b_plain = op[1] == 'N';
    const matrix<T> a(a_plain ? n : k, a_plain ? k : n, 1), b(b_plain ? k : n, b_plain ? n : k, 2);
    // The other triangle of C is NaN as well, and the comparison covers it, so it must come back
    // as it was.
    matrix<T> got(n, n, 3, [&](int64_t i, int64_t j) { return !is_zero(beta) && triangle(upper)(i, j); }), want = got;
    gemmt_small<T>(gemm_operation_of<T>(op[0]), gemm_operation_of<T>(op[1]),
                   {upper, n, k, alpha, a.at, a.ld, b.at, b.ld, beta, got.at, got.ld});
    // Nothing is computed for k = 0 with a beta of 1: C must keep its bits, while adding a zero
    // could turn -0 into +0.
    for (int64_t j = 0; j < n && !(k == 0 && equals(beta, 1)); ++j) {
      // Groups of rows are counted from the first row of the triangle in this column. With n = 21
      // and j = 5, an upper column has 6 rows and a lower one 16.
      const int64_t first = upper ? 0 : j, rows = upper ? j + 1 : n - j;
      for (int64_t row = 0; row < rows; ++row) {
        const int64_t i = first + row;
        const auto left = [&](int64_t l) { return a_plain ? a(i, l) : a(l, i); };
        const auto right = [&](int64_t l) { return b_plain ? b(l, j) : b(j, l); };
        T &c = want(i, j);
        if (a_plain) {
          c = is_zero(beta) ? T{} : equals(beta, 1) ? c : scaled(beta, c);
          c = take_columns(c, k, alpha, right, left, row >= rows / row_group<T> * row_group<T>, op[1] == 'C');
        } else {
          // Complex rows go in blocks just when C is replaced; real ones do so for any beta.
          const bool in_block = row < rows / 8 * 8 && (!is_complex<T> || is_zero(beta));
          c = finished(alpha, gemmt_dot<T>(op, k, left, right, in_block, is_zero(beta)), beta, c, in_block);
        }
      }
    }
    EXPECT_TRUE(same_bits(got.at.values(), want.at.values())) << op << upper << ' ' << n << ' ' << k;
  };
  for (const char *op : {"NN", "NT", "TN", "TT", "NC", "CN", "CT", "TC", "CC"}) {
    if (!is_complex<T> && std::string(op).find('C') != std::string::npos) continue;
    for (const int64_t n : {1, 6, 21})
      for (const int64_t k : {0, 3, 13, 39})
        for (const T &beta : betas<T>())
          for (const bool upper : {false, true}) check(op, upper, n, k, beta);
  }
}

} // namespace zelk::test
