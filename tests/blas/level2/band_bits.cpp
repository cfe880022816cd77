// Band routines to the last bit: the order of every sum and what is rounded, told one row at a time.
#include <gtest/gtest.h>

#include "tests/blas/level1/vectors.h"
#include "tests/support/elements.h"
#include "zelk_avx2/level2.h"

namespace zelk::test {
namespace {

using std::fma;

// A vector's logical elements.
template <class T> struct elements_of {
  // The vector is held by reference, so a copy captured in a lambda still reads and writes the
  // same storage; the solves below rely on that to see elements already solved. Indices are
  // logical, and at() turns them into positions for the length and increment.
  std::vector<T> &all;
  int64_t n, inc;
  T &operator[](int64_t i) const { return all[at(i, n, inc)]; }
};

// Band matrix stored by columns of lda entries, with the diagonal at position ku of its column.
// With kl = 1, ku = 2 and lda = 4, element (1, 3) is a[2 + 1 - 3 + 12] = a[12], the top of column
// 3. Indices are not checked: an (i, j) off the band can land in a neighbouring column, so the
// models guard k = 0 before reading an off-diagonal element.
template <class T> struct band_model {
  std::vector<T> a;
  int64_t m, n, kl, ku, lda;
  T operator()(int64_t i, int64_t j) const { return a[ku + i - j + j * lda]; }
  // The range is empty when first exceeds last: for m = 33, kl = ku = 0 and column 40, first is 40
  // and last is 32. That is why the general models clamp their row counts at 0.
  int64_t first(int64_t j) const { return std::max<int64_t>(0, j - ku); }
  int64_t last(int64_t j) const { return std::min(m - 1, j + kl); }
};

// ---- real sums ----

enum class columns_at_once { one, two };

// start + the sum of products(r) = {a, x} for r < n.
template <class R, class Products>
R lane_sum(columns_at_once columns, int64_t n, const Products &products, R start, R sign = 1) {
  const bool one = columns == columns_at_once::one, is_double = sizeof(R) == 8;
  // Rows per round of the fused stage; 0 skips it. For n = 39 a single column takes rows 0 to 31
  // there, rows 32 to 35 in the four lanes and rows 36 to 38 one at a time. A double column of a
  // pair takes rows 0 to 35 in the lanes instead.
  const int wide = one ? (is_double ? 16 : 32) : is_double ? 0 : 16;
  int64_t r = 0;
  std::vector<R> lane(4, 0);
  if (wide && n >= wide) {
    std::vector<R> sums(wide, 0);
    for (; r < n / wide * wide; ++r) {
      const auto [a, x] = products(r);
      // One rounding per row here, whereas the two later loops round the product and then the sum.
      // The sign is put on a factor or on a finished product, where it is exact, so it does not
      // alter the rounding of the product.
      sums[r % wide] = fma(sign * a, x, sums[r % wide]);
    }
    // The sums are folded in parts of w neighbours: float goes to eight and then to four, double
    // straight to four. Floating-point addition is not associative, so these brackets are part of
    // the expected result.
    const int parts = one ? 4 : 2, w = wide / parts;
    std::vector<R> met(w);
    for (int l = 0; l < w; ++l)
      met[l] = one ? (sums[l] + sums[w + l]) + (sums[2 * w + l] + sums[3 * w + l]) : sums[l] + sums[w + l];
    for (int l = 0; l < 4; ++l) lane[l] = w == 8 ? met[l] + met[l + 4] : met[l];
  }
  // Skipped below four rows so that start stays untouched: adding empty lanes, which total +0,
  // would turn a start of -0 into +0.
  if (n >= 4) {
    for (; r < n / 4 * 4; ++r) {
      const auto [a, x] = products(r);
      lane[r % 4] = lane[r % 4] + sign * (a * x);
    }
    start = start + ((lane[0] + lane[2]) + (lane[1] + lane[3]));
  }
  for (; r < n; ++r) {
    const auto [a, x] = products(r);
    start = start + sign * (a * x);
  }
  return start;
}

// Strided vectors: blocks of eight upwards, or eight sums downwards.
template <class R, class Products> R blocks_up(int64_t n, const Products &products, R t, R sign = 1) {
  int64_t r = 0;
  // Each block is added to t before the next one begins. For n = 19 two blocks cover rows 0 to 15,
  // then rows 18, 17 and 16 follow in that order, each fused onto t.
  for (; r + 8 <= n; r += 8) {
    R v[4];
    for (int l = 0; l < 4; ++l) {
      const auto [a, x] = products(r + l);
      const auto [b, y] = products(r + l + 4);
      v[l] = sizeof(R) == 8 ? fma(a, x, b * y) : a * x + b * y;
    }
    // The sign goes on the finished block, not on its products. With sign = -1 and a block that
    // sums to +0, a t of -0 stays -0, while negated products gathered in lanes begun at +0 would
    // turn it into +0.
    t = t + sign * ((v[0] + v[2]) + (v[1] + v[3]));
  }
  for (int64_t back = n - 1; back >= r; --back) {
    const auto [a, x] = products(back);
    t = fma(sign * a, x, t);
  }
  return t;
}
// Unlike blocks_up, this keeps eight running sums over all whole blocks and joins them to t once.
// For n = 19 the sums take rows 18 down to 3, then rows 2, 1 and 0 are added to t singly.
template <class R, class Products> R sums_down(int64_t n, const Products &products, R t, R sign = 1) {
  R p[8] = {};
  int64_t r = 0; // 0 is the last row
  for (; r < n / 8 * 8; ++r) {
    const auto [a, x] = products(n - 1 - r);
    p[r % 8] = p[r % 8] + sign * (a * x);
  }
  if (n >= 8) t = t + (((p[0] + p[4]) + (p[2] + p[6])) + ((p[1] + p[5]) + (p[3] + p[7])));
  for (; r < n; ++r) {
    const auto [a, x] = products(n - 1 - r);
    t = t + sign * (a * x);
  }
  return t;
}

// ---- symmetric and Hermitian products ----

template <class R> struct pair_of { R a, x; };

// Adds alpha * A * x to y from one stored triangle, so an off-diagonal element serves twice: times
// t(j) into y[i], and times x[i] into the sum for y[j]. Contiguous vectors take columns in pairs
// where they can, strided ones a column at a time. y is not scaled here, so the routine under test
// must be called with beta = 1.
template <class R>
void symmetric_model(const band_model<R> &a, bool upper, int64_t k, R alpha, elements_of<R> x, elements_of<R> y) {
  const int64_t n = a.n;
  const bool contiguous = x.inc == 1 && y.inc == 1;
  const auto t = [&](int64_t j) { return alpha * x[j]; };
  const auto update = [&](int64_t i, int64_t j) { y[i] = fma(a(i, j), t(j), y[i]); };
  const auto rows_times_x = [&](int64_t j, int64_t from) {
    return [&a, x, j, from](int64_t r) { return pair_of<R>{a(from + r, j), x[from + r]}; };
  };
  const auto one = [&](int64_t j, bool diagonal_first) {
    const int64_t from = upper ? a.first(j) : j + 1, count = (upper ? j - 1 : a.last(j)) - from + 1;
    const R own = t(j);
    // Whether the diagonal term or the row sum reaches y[j] first changes the rounding, so the
    // caller picks the order.
    if (diagonal_first) y[j] = fma(own, a(j, j), y[j]);
    for (int64_t i = from; i < from + count; ++i) update(i, j);
    R s = 0;
    if (contiguous) {
      s = lane_sum<R>(columns_at_once::one, count, rows_times_x(j, from), 0);
    } else {
      for (int64_t i = from; i < from + count; ++i) s = s + a(i, j) * x[i];
    }
    y[j] = fma(alpha, s, y[j]);
    if (!diagonal_first) y[j] = fma(own, a(j, j), y[j]);
  };
  if (!contiguous) {
    for (int64_t j = 0; j < n; ++j) one(j, !upper);
    return;
  }
  const auto shared = [&](int64_t j, int64_t from, int64_t count, R &s0, R &s1) {
    for (int64_t i = from; i < from + count; ++i) {
      update(i, j);
      update(i, j + 1);
    }
    s0 = lane_sum(columns_at_once::two, count, rows_times_x(j, from), s0);
    s1 = lane_sum(columns_at_once::two, count, rows_times_x(j + 1, from), s1);
  };
  int64_t j = 0;
  if (upper) {
    const int64_t m = std::min(k, n);
    // These columns all start at row 0, so a pair shares rows 0 to j - 1 and differs above the
    // diagonals only by c. For k = 5 and a larger n, the pairs are 0-1 and 2-3, and column 4
    // follows alone.
    for (; j < m / 2 * 2; j += 2) {
      const R c = a(j, j + 1), t0 = t(j), t1 = t(j + 1);
      R s0 = c * x[j + 1], s1 = 0;
      shared(j, 0, j, s0, s1);
      // Double rounds the sum's contribution before adding it to y, while float fuses it straight
      // into y.
      if (sizeof(R) == 8) {
        y[j] = fma(t0, a(j, j), y[j] + alpha * s0);
        y[j + 1] = fma(t1, a(j + 1, j + 1), y[j + 1] + fma(alpha, s1, c * t0));
      } else {
        y[j] = fma(t0, a(j, j), fma(alpha, s0, y[j]));
        y[j + 1] = fma(t1, a(j + 1, j + 1), fma(alpha, s1, fma(c, t0, y[j + 1])));
      }
    }
    if (m % 2) one(j++, false);
    for (; j + 1 < n; j += 2) {
      R s0 = 0, s1 = 0;
      // From column k on, row f belongs to column j alone and rows f + 1 to j - 1 to both. With k
      // = 0 there is no such row, and c would be read from outside its column.
      const int64_t f = j - k;
      if (k >= 1) {
        const R c = a(j, j + 1);
        s0 = fma(c, x[j + 1], a(f, j) * x[f]);
        s1 = c * x[j];
        update(f, j);
      }
      shared(j, f + 1, std::max<int64_t>(0, k - 1), s0, s1);
      y[j] = fma(t(j), a(j, j), fma(alpha, s0, y[j]));
      y[j + 1] = fma(t(j + 1), a(j + 1, j + 1), fma(alpha, s1, y[j + 1]));
    }
    if (j < n) one(j, true);
  } else {
    // Pairs only columns that hold all k elements below the diagonal, which keeps row e below n.
    // For n = 41 and k = 4 that gives 18 pairs, columns 0 to 35; columns 36 to 40 go singly.
    for (int64_t p = 0; n >= k + 2 && p < (n - k) / 2; ++p, j += 2) {
      const R d0 = fma(t(j), a(j, j), y[j]), d1 = fma(t(j + 1), a(j + 1, j + 1), y[j + 1]);
      R s0 = 0, s1 = 0;
      if (k >= 1) {
        const int64_t e = j + 1 + k;
        const R c = a(j + 1, j);
        s0 = c * x[j + 1];
        s1 = fma(a(e, j + 1), x[e], c * x[j]);
        update(e, j + 1);
      }
      shared(j, j + 2, std::max<int64_t>(0, k - 1), s0, s1);
      y[j] = fma(alpha, s0, d0);
      y[j + 1] = fma(alpha, s1, d1);
    }
    for (; j < n; ++j) one(j, true);
  }
}

// Hermitian product, one column at a time even for contiguous vectors. The four rules all compute
// v + p * t and differ only in which products are fused and which are rounded by themselves; join
// adds conj(p) * e for the element mirrored across the diagonal. In exact arithmetic the rules
// would agree, so they cannot be merged without losing the bit-for-bit match.
template <class T>
requires is_complex<T>
void symmetric_model(const band_model<T> &a, bool upper, int64_t k, T alpha, elements_of<T> x, elements_of<T> y) {
  using R = real_of<T>;
  const bool contiguous = x.inc == 1 && y.inc == 1, is_double = sizeof(R) == 8;
  const R ar = alpha.re, ai = alpha.im;
  const auto rule_1 = [](T &v, T p, T t) {
    v = {fma(-t.im, p.im, fma(p.re, t.re, v.re)), fma(p.im, t.re, fma(p.re, t.im, v.im))};
  };
  const auto rule_2 = [](T &v, T p, T t) {
    v = {fma(p.re, t.re, v.re) - p.im * t.im, fma(p.re, t.im, v.im) + p.im * t.re};
  };
  const auto rule_3 = [](T &v, T p, T t) {
    v = {v.re + fma(p.re, t.re, -(p.im * t.im)), fma(t.re, p.im, fma(t.im, p.re, v.im))};
  };
  const auto rule_4 = [](T &v, T p, T t) {
    v = {v.re + fma(t.re, p.re, -(t.im * p.im)), v.im + fma(t.re, p.im, t.im * p.re)};
  };
  for (int64_t j = 0; j < a.n; ++j) {
    const T v = x[j];
    // Chooses between two separately rounded products and one fused with the other. In float the
    // choice depends on k too: a contiguous upper band with k = 0 takes the fused form.
    const bool plain = is_double ? upper : upper && contiguous && k >= 1;
    const T t = plain ? T{v.re * ar - v.im * ai, v.re * ai + v.im * ar}
                      : T{fma(v.re, ar, -(v.im * ai)), fma(ar, v.im, v.re * ai)};
    const int64_t from = upper ? a.first(j) : j + 1, count = (upper ? j - 1 : a.last(j)) - from + 1;
    // Only the real part of the diagonal is read, as a Hermitian diagonal is real, so a stored
    // imaginary part has no effect.
    const R d = a(j, j).re;
    T u = y[j];
    if (!upper) u = {fma(d, t.re, u.re), fma(d, t.im, u.im)};
    const int w = !contiguous ? 1 : is_double ? 4 : 8;
    std::vector<T> lane(w, T{});
    const auto join = [&](T &s, int64_t i) {
      const T p = a(i, j), e = x[i];
      s = {(s.re + p.re * e.re) + p.im * e.im, s.im + fma(e.im, p.re, -(e.re * p.im))};
    };
    int64_t r = 0;
    if (w > 1) {
      for (; r < count / w * w; ++r) {
        const int64_t i = from + r;
        (is_double ? rule_3(y[i], a(i, j), t) : rule_1(y[i], a(i, j), t));
        join(lane[r % w], i);
      }
    }
    // Adds the upper half of the lanes to the lower until one is left: eight, four, two, one. With
    // w = 1 the loop does not run and s starts from zero.
    for (int half = w / 2; half > 0; half /= 2) {
      for (int l = 0; l < half; ++l) lane[l] = sum_of(lane[l], lane[l + half]);
    }
    T s = lane[0];
    for (; r < count; ++r) {
      const int64_t i = from + r;
      // Leftover rows, and all rows of strided vectors, use rules of their own. A strided float
      // upper band changes rule at column k: with k = 4, columns 0 to 3 use rule_1 and later ones
      // rule_2.
      if (is_double && contiguous)
        rule_4(y[i], a(i, j), t);
      else if (upper && (is_double || contiguous || j >= k))
        rule_2(y[i], a(i, j), t);
      else
        rule_1(y[i], a(i, j), t);
      join(s, i);
    }
    if (is_double && (contiguous || !upper))
      u = {fma(ar, s.re, u.re) - ai * s.im, fma(ai, s.re, ar * s.im) + u.im};
    else
      u = {fma(-ai, s.im, fma(s.re, ar, u.re)), fma(ar, s.im, fma(ai, s.re, u.im))};
    if (upper) u = {fma(t.re, d, u.re), fma(t.im, d, u.im)};
    y[j] = u;
  }
}

// ---- general products ----

template <class R> void general_model(const band_model<R> &a, char trans, R alpha, elements_of<R> x, elements_of<R> y) {
  // Splits the columns into those before ku, which begin at row 0, those with the whole band of kl
  // + ku + 1 rows, and the rest, cut at the bottom. For m = 40, n = 41, kl = 4 and ku = 2 the
  // ranges end at 2, 36 and 41. The max keeps the ends in order when no column is whole.
  const int64_t m = a.m, n = a.n, c1 = std::min(a.ku, n), c2 = std::max(c1, std::min(m, n) - a.kl);
  const bool contiguous = x.inc == 1 && y.inc == 1, plain = trans == 'N';
  const auto column = [&](int64_t j, int64_t from) {
    return [&a, x, j, from](int64_t r) { return pair_of<R>{a(from + r, j), x[from + r]}; };
  };
  const auto one = [&](int64_t j, bool whole) {
    const int64_t from = a.first(j), count = std::max<int64_t>(0, a.last(j) - from + 1);
    const auto terms = column(j, from);
    R s = 0;
    if (plain) {
      for (int64_t i = from; i < from + count; ++i) y[i] = fma(alpha * x[j], a(i, j), y[i]);
      return;
    } else if (contiguous) {
      s = lane_sum<R>(columns_at_once::one, count, terms, 0);
    } else if (!whole) {
      s = blocks_up<R>(count, terms, 0);
    } else {
      // Strided whole columns are summed by pairs of neighbouring rows. For 39 rows in float there
      // are 19 pairs: 16 go to the wide sums, 3 are added to s in turn, and row 38 is fused on
      // last.
      const int64_t pairs = count / 2;
      const auto join = [&](R &sum, int64_t q) {
        const auto [a0, x0] = terms(2 * q);
        const auto [a1, x1] = terms(2 * q + 1);
        sum = (sum + a0 * x0) + a1 * x1;
      };
      std::vector<R> lane(4, 0);
      int64_t q = 0;
      if (sizeof(R) == 4 && pairs >= 16) {
        R wide[16] = {};
        for (; q < pairs / 16 * 16; ++q) join(wide[q % 16], q);
        for (int l = 0; l < 4; ++l) lane[l] = (wide[l] + wide[l + 8]) + (wide[l + 4] + wide[l + 12]);
      }
      for (; q < pairs / 4 * 4; ++q) join(lane[q % 4], q);
      s = (lane[0] + lane[2]) + (lane[1] + lane[3]);
      for (; q < pairs; ++q) join(s, q);
      if (count % 2) s = fma(terms(count - 1).x, terms(count - 1).a, s);
    }
    y[j] = fma(alpha, s, y[j]);
  };
  const auto two = [&](int64_t j) {
    // The rows both columns hold are taken together; column j may have one more at the top and
    // column j + 1 one more at the bottom. In the first range both begin at row 0, so top is false
    // there.
    const bool top = a.first(j) != a.first(j + 1) && a.first(j) < m, bottom = j + 1 + a.kl <= m - 1;
    const int64_t f = a.first(j), from = a.first(j + 1), count = std::max<int64_t>(0, a.last(j) - from + 1);
    const int64_t e = a.last(j + 1);
    if (plain) {
      const R t0 = alpha * x[j], t1 = alpha * x[j + 1];
      if (top) y[f] = fma(t0, a(f, j), y[f]);
      for (int64_t r = 0, i = from; r < count; ++r, ++i) {
        // In double the last count % 4 rows round each product and each sum, rows 4 to 6 for a
        // count of 7; float fuses those too.
        if (sizeof(R) == 8 && r >= count / 4 * 4)
          y[i] = (y[i] + t0 * a(i, j)) + t1 * a(i, j + 1);
        else
          y[i] = fma(t1, a(i, j + 1), fma(t0, a(i, j), y[i]));
      }
      if (bottom) y[e] = fma(t1, a(e, j + 1), y[e]);
    } else {
      const R s0 = lane_sum(columns_at_once::two, count, column(j, from), top ? a(f, j) * x[f] : R(0));
      R s1 = lane_sum<R>(columns_at_once::two, count, column(j + 1, from), 0);
      if (bottom) s1 = fma(x[e], a(e, j + 1), s1);
      y[j] = fma(alpha, s0, y[j]);
      y[j + 1] = fma(alpha, s1, y[j + 1]);
    }
  };
  const int64_t ends[] = {c1, c2, n};
  int64_t j = 0;
  // A pair stays within one range, so an odd range ends with a single column. With ends 1, 36 and
  // 41, column 0 goes alone, 1 to 34 in pairs, 35 alone, 36 to 39 in pairs and 40 alone.
  for (int range = 0; range < 3; ++range) {
    for (; contiguous && j + 1 < ends[range]; j += 2) two(j);
    for (; j < ends[range]; ++j) one(j, range == 1);
  }
}

template <class T>
requires is_complex<T>
void general_model(const band_model<T> &a, char trans, T alpha, elements_of<T> x, elements_of<T> y) {
  using R = real_of<T>;
  const int64_t m = a.m, n = a.n, c1 = std::min(a.ku, n), c2 = std::max(c1, std::min(m, n) - a.kl);
  const bool contiguous = x.inc == 1 && y.inc == 1, plain = trans == 'N', conj = trans == 'C',
             is_double = sizeof(R) == 8;
  const R ar = alpha.re, ai = alpha.im;
  const auto scaled = [&](T v) { return T{v.re * ar - v.im * ai, v.re * ai + v.im * ar}; };
  const auto split_form = [](T &v, T p, T t) {
    v = {fma(p.re, t.re, v.re) - t.im * p.im, fma(p.re, t.im, v.im) + t.re * p.im};
  };
  const auto chained = [](T &v, T p, T t) {
    v = {fma(-t.im, p.im, fma(p.re, t.re, v.re)), fma(t.re, p.im, fma(t.im, p.re, v.im))};
  };
  // Adds p * v, or conj(p) * v for 'C'. For the second column of a pair without conjugation, the
  // products swap places in the rounding order; the conjugated form ignores the flag.
  const auto join = [&](T &s, T p, T v, bool second) {
    if (conj)
      s = {(s.re + p.re * v.re) + p.im * v.im, s.im + fma(v.im, p.re, -(v.re * p.im))};
    else if (second)
      s = {s.re + fma(p.re, v.re, -(p.im * v.im)), (s.im + p.re * v.im) + p.im * v.re};
    else
      s = {s.re + fma(v.re, p.re, -(v.im * p.im)), (s.im + p.im * v.re) + p.re * v.im};
  };
  const auto join_last = [&](T &s, T p, T v) {
    if (conj) {
      // Carries the imaginary part negated through the first fused step and turns it back in the
      // second; negation is exact, so it adds no rounding.
      const R u = fma(p.im, v.re, -s.im);
      s = {fma(v.im, p.im, fma(v.re, p.re, s.re)), fma(v.im, p.re, -u)};
    } else {
      s = {fma(-p.im, v.im, fma(v.re, p.re, s.re)), fma(v.im, p.re, fma(v.re, p.im, s.im))};
    }
  };
  // Blocks of four rows, for contiguous single precision after blocks of sixteen.
  const auto sum = [&](int64_t j, int64_t from, int64_t count, T start, bool second) {
    std::vector<T> lane(4, T{});
    int64_t r = 0;
    if (!is_double && contiguous && count >= 16) {
      std::vector<T> wide(16, T{});
      for (; r < count / 16 * 16; ++r) join(wide[r % 16], a(from + r, j), x[from + r], second);
      for (int l = 0; l < 4; ++l) lane[l] = sum_of(sum_of(wide[l], wide[l + 8]), sum_of(wide[l + 4], wide[l + 12]));
    }
    for (; r < count / 4 * 4; ++r) join(lane[r % 4], a(from + r, j), x[from + r], second);
    start = sum_of(start, sum_of(sum_of(lane[0], lane[2]), sum_of(lane[1], lane[3])));
    for (; r < count; ++r) join(start, a(from + r, j), x[from + r], second);
    return start;
  };
  const auto one = [&](int64_t j, bool whole) {
    const int64_t from = a.first(j), count = std::max<int64_t>(0, a.last(j) - from + 1);
    if (plain) {
      const T t = scaled(x[j]);
      for (int64_t r = 0, i = from; r < count; ++r, ++i) {
        // Strided whole columns go by pairs of rows, the first split and the second chained, with
        // an odd last row chained too. For a count of 5, rows 0 and 2 are split and rows 1, 3 and
        // 4 chained.
        const bool fused = contiguous ? r < count / 4 * 4 : whole && (r % 2 == 1 || r == count - 1);
        fused ? chained(y[i], a(i, j), t) : split_form(y[i], a(i, j), t);
      }
      return;
    }
    T s{};
    if (contiguous || !whole) {
      s = sum(j, from, count, s, false);
    } else {
      const auto two_rows = [&](T &v, int64_t q) {
        const int64_t i = from + 2 * q;
        const T A1 = a(i, j), A2 = a(i + 1, j), x1 = x[i], x2 = x[i + 1];
        if (conj)
          v = {(((v.re + A1.re * x1.re) + A1.im * x1.im) + x2.re * A2.re) + x2.im * A2.im,
               fma(x2.im, A2.re, -(x2.re * A2.im)) + (A1.re * x1.im - (x1.re * A1.im - v.im))};
        else
          v = {fma(x2.re, A2.re, -(x2.im * A2.im)) + ((v.re + A1.re * x1.re) - x1.im * A1.im),
               (((v.im + A1.im * x1.re) + A1.re * x1.im) + A2.im * x2.re) + x2.im * A2.re};
      };
      const int64_t pairs = count / 2;
      int64_t q = 0;
      // Double spreads the row pairs over four sums; float adds them to s one after another.
      if (is_double) {
        std::vector<T> lane(4, T{});
        for (; q < pairs / 4 * 4; ++q) two_rows(lane[q % 4], q);
        s = sum_of(sum_of(lane[0], lane[2]), sum_of(lane[1], lane[3]));
      }
      for (; q < pairs; ++q) two_rows(s, q);
      if (count % 2) join_last(s, a(from + count - 1, j), x[from + count - 1]);
    }
    y[j] = {fma(ar, s.re, y[j].re) - ai * s.im, fma(ai, s.re, ar * s.im) + y[j].im};
  };
  const auto two = [&](int64_t j, int range) {
    const bool top = range > 0 && j - a.ku <= m - 1, bottom = j + 1 + a.kl <= m - 1;
    const int64_t f = a.first(j), from = a.first(j + 1), count = std::max<int64_t>(0, a.last(j) - from + 1);
    const int64_t e = a.last(j + 1);
    if (plain) {
      const T t1 = range == 0 ? T{fma(x[j].re, ar, -(ai * x[j].im)), fma(ar, x[j].im, ai * x[j].re)} : scaled(x[j]);
      const T t2 = scaled(x[j + 1]);
      if (top) split_form(y[f], a(f, j), t1);
      const int w = is_double ? 4 : 8;
      for (int64_t r = 0, i = from; r < count; ++r, ++i) {
        const T A1 = a(i, j), A2 = a(i, j + 1), v = y[i];
        const R re = fma(A2.re, t2.re, fma(A1.re, t1.re, v.re)) - fma(A2.im, t2.im, A1.im * t1.im);
        // The real part is the same for all shared rows; only the imaginary part depends on the
        // block and the range. For a count of 10 in float, rows 0 to 7 take the fully chained form
        // and rows 8 and 9 a tail form.
        if (r < count / w * w)
          y[i] = {re, fma(t2.re, A2.im, fma(t2.im, A2.re, fma(t1.re, A1.im, fma(t1.im, A1.re, v.im))))};
        else if (range == 0)
          y[i] = {re, fma(t2.im, A2.re, fma(t1.re, A1.im, fma(t1.im, A1.re, v.im))) + A2.im * t2.re};
        else
          y[i] = {re, fma(t2.im, A2.re, fma(t1.re, A1.im, v.im + A1.re * t1.im)) + A2.im * t2.re};
      }
      if (bottom) split_form(y[e], a(e, j + 1), t2);
      return;
    }
    T s1{};
    // The top row's product is the start to which the first column's lanes are added, whereas the
    // bottom row joins the second column's sum after it is complete.
    if (top) {
      const T p = a(f, j), v = x[f];
      s1 = conj ? T{fma(v.im, p.im, v.re * p.re), fma(v.im, p.re, -(v.re * p.im))}
                : T{fma(v.re, p.re, -(v.im * p.im)), fma(v.im, p.re, v.re * p.im)};
    }
    s1 = sum(j, from, count, s1, false);
    T s2 = sum(j + 1, from, count, T{}, true);
    if (bottom) join_last(s2, a(e, j + 1), x[e]);
    for (int c = 0; c < 2; ++c) {
      const T s = c ? s2 : s1;
      T &v = y[j + c];
      v = {v.re + fma(s.re, ar, -(ai * s.im)), v.im + fma(s.re, ai, ar * s.im)};
    }
  };
  const int64_t ends[] = {c1, c2, n};
  int64_t j = 0;
  for (int range = 0; range < 3; ++range) {
    for (; contiguous && j + 1 < ends[range]; j += 2) two(j, range);
    for (; j < ends[range]; ++j) one(j, range == 1);
  }
}

// ---- real triangles ----

template <class R> void product_model(const band_model<R> &a, bool upper, bool plain, bool stored, elements_of<R> x) {
  // One of kl and ku is 0 for a triangle, so the sum is the number of off-diagonals whichever side
  // is stored.
  const int64_t n = a.n, k = a.kl + a.ku;
  const auto own = [&](int64_t j) { return stored ? a(j, j) * x[j] : x[j]; };
  const auto inner = [&](int64_t j) { return upper ? a.first(j) : j + 1; };
  const auto count = [&](int64_t j) { return upper ? std::min(j, k) : std::min(n - 1 - j, k); };
  const auto terms = [&](int64_t j) {
    return [&a, x, j, from = inner(j)](int64_t r) { return pair_of<R>{a(from + r, j), x[from + r]}; };
  };
  const auto full = [&](int64_t j) { return count(j) == k; };
  if (plain) {
    // The rows below overwrite x, so each must read the original values from this copy.
    const std::vector<R> old = [&] {
      std::vector<R> all;
      for (int64_t i = 0; i < n; ++i) all.push_back(x[i]);
      return all;
    }();
    // Every row: its own term, then the others, the nearest column first; within a pair of whole lower columns the
    // lower one comes first.
    for (int64_t i = 0; i < n; ++i) {
      std::vector<int64_t> order;
      if (upper) {
        for (int64_t j = i + 1; j <= std::min(n - 1, i + k); ++j) order.push_back(j);
      } else {
        for (int64_t j = i - 1; j >= std::max<int64_t>(0, i - k); --j) order.push_back(j);
        if (x.inc == 1) {
          for (size_t p = 0; p + 1 < order.size(); ++p) {
            const int64_t hi = order[p];
            // Whole lower columns are paired from the last one, n - k - 1, downwards. For n = 41
            // and k = 4 the pairs are 36-35, 34-33 and so on, so row 38 changes its order from 37,
            // 36, 35, 34 to 37, 35, 36, 34. The extra step of p keeps a swapped column from being
            // swapped again.
            const bool begins_pair = full(hi) && (n - k - 1 - hi) % 2 == 0;
            if (begins_pair) std::swap(order[p], order[p + 1]), ++p;
          }
        }
      }
      R sum = stored ? a(i, i) * old[i] : old[i];
      for (int64_t j : order) sum = fma(a(i, j), old[j], sum);
      x[i] = sum;
    }
    return;
  }
  const auto one = [&](int64_t j) {
    if (x.inc == 1)
      x[j] = lane_sum(columns_at_once::one, count(j), terms(j), own(j));
    else
      x[j] = upper ? sums_down(count(j), terms(j), own(j)) : blocks_up(count(j), terms(j), own(j));
  };
  const int64_t pairs = x.inc == 1 && n - k >= 2 ? (n - k) / 2 : 0;
  for (int64_t p = 0; p < pairs; ++p) {
    // An element depends on rows above it in an upper triangle and below it in a lower one, so
    // going from the end, or from the start, leaves the inputs still needed unchanged.
    const int64_t lo = upper ? n - 2 - 2 * p : 2 * p;
    const R t = lane_sum(columns_at_once::two, k, terms(lo), own(lo));
    const R u = lane_sum(columns_at_once::two, k, terms(lo + 1), own(lo + 1));
    // Both sums must be ready before either is stored: in an upper triangle the column lo + 1
    // reads the old x[lo].
    x[lo] = t;
    x[lo + 1] = u;
  }
  for (int64_t done = 2 * pairs; done < n; ++done) one(upper ? n - 1 - done : done);
}

template <class R> void solve_model(const band_model<R> &a, bool upper, bool plain, bool stored, elements_of<R> x) {
  const int64_t n = a.n, k = a.kl + a.ku;
  const auto divided = [&](int64_t j, R v) { return stored ? v / a(j, j) : v; };
  const auto terms = [&](int64_t j, int64_t from) {
    return [&a, x, j, from](int64_t r) { return pair_of<R>{a(from + r, j), x[from + r]}; };
  };
  if (plain) {
    const int64_t step = upper ? -1 : 1;
    const auto element = [&](int64_t done) { return upper ? n - 1 - done : done; };
    // Contiguous vectors solve two unknowns per pass and then subtract both from the remaining
    // rows together; strided ones subtract each unknown at once.
    for (int64_t done = 0; done < n; done += x.inc == 1 ? 2 : 1) {
      const int64_t p = element(done), q = p + step;
      const R t = x[p] = divided(p, x[p]);
      if (x.inc != 1) {
        for (int64_t d = 1; d <= k && p + d * step >= 0 && p + d * step < n; ++d)
          x[p + d * step] = fma(-t, a(p + d * step, p), x[p + d * step]);
        continue;
      }
      if (done + 1 == n) break;
      if (k > 0) x[q] = fma(-t, a(q, p), x[q]);
      const R u = x[q] = divided(q, x[q]);
      for (int64_t d = 2; d <= k; ++d) {
        const int64_t i = p + d * step;
        if (i >= 0 && i < n) x[i] = x[i] + fma(-a(i, q), u, -(t * a(i, p)));
      }
      // This row is reached by column q alone. With k = 0 it would be q itself, and the solved
      // value would be subtracted from itself, hence the guard.
      const int64_t i = q + k * step;
      if (k > 0 && i >= 0 && i < n) x[i] = fma(-a(i, q), u, x[i]);
    }
    return;
  }
  const auto one = [&](int64_t j) {
    const int64_t from = upper ? a.first(j) : j + 1, count = upper ? std::min(j, k) : std::min(n - 1 - j, k);
    R t = x[j];
    if (x.inc == 1)
      t = lane_sum(columns_at_once::one, count, terms(j, from), t, R(-1));
    else
      t = upper ? blocks_up(count, terms(j, from), t, R(-1)) : sums_down(count, terms(j, from), t, R(-1));
    x[j] = divided(j, t);
  };
  const auto element = [&](int64_t done) { return upper ? done : n - 1 - done; };
  int64_t done = 0;
  // With contiguous x the short columns go singly before pairs begin. For an upper triangle with n
  // = 41 and k = 4 these are 0 to 3; the pairs are 4-5 to 38-39, and column 40 is left for the
  // end.
  for (; done < (x.inc == 1 ? std::min(n, k) : n); ++done) one(element(done));
  for (; done + 1 < n; done += 2) {
    const int64_t p = element(done), q = element(done + 1), from = upper ? p + 1 - k : p + 1;
    R t = x[p], u = x[q];
    // Column p reaches one row further out than the k - 1 rows it shares with q. A lower triangle
    // subtracts that row before the shared ones, an upper one after them.
    if (k > 0 && !upper) t = fma(-x[p + k], a(p + k, p), t);
    const int64_t count = std::max<int64_t>(0, k - 1);
    t = lane_sum(columns_at_once::two, count, terms(p, from), t, R(-1));
    u = lane_sum(columns_at_once::two, count, terms(q, from), u, R(-1));
    if (k > 0 && upper) t = fma(-x[p - k], a(p - k, p), t);
    x[p] = t = divided(p, t);
    // q depends on p, so this waits until t has been divided.
    if (k > 0) u = fma(-t, a(p, q), u);
    x[q] = divided(q, u);
  }
  if (done < n) one(element(done));
}

// ---- the cases: rows around the blocks of all sums ----

static const int64_t widths[] = {0, 1, 2, 3, 4, 5, 8, 9, 15, 16, 17, 18, 31, 32, 33, 34, 39, 40, 43};
struct steps {
  int64_t x, y;
};

// lda is the exact band height, so columns follow each other without a gap.
template <class T> band_model<T> rough_band(int64_t m, int64_t n, int64_t kl, int64_t ku) {
  return {rough_numbers<T>(n * (kl + ku + 1), 7), m, n, kl, ku, kl + ku + 1};
}

template <class T> void check_general(void(*gbmv) ZELK_GBMV_ARGS(T)) {
  const T alpha = number<T>(0.7, -0.6), beta = number<T>(1);
  for (int64_t m : {40, 47, 33}) {
    for (int64_t kl : widths) {
      for (int64_t ku : {int64_t(0), int64_t(1), kl / 2, int64_t(19), int64_t(37)}) {
        for (char trans : {'N', 'T', 'C'}) {
          for (steps inc : {steps{1, 1}, steps{-2, 1}}) {
            const int64_t n = 41, length_x = trans == 'N' ? n : m, length_y = trans == 'N' ? m : n;
            const auto a = rough_band<T>(m, n, kl, ku);
            // The model overwrites y, so got takes its copy first. The model has no beta step,
            // which is why beta is 1 in this test.
            auto x = rough_numbers<T>(elements_needed(length_x, inc.x), 8), y = rough_numbers<T>(length_y, 9);
            guarded<T> got(y);
            gbmv(&trans, &m, &n, &kl, &ku, &alpha, a.a.data(), &a.lda, x.data(), &inc.x, &beta, got, &inc.y);
            general_model<T>(a, trans, alpha, {x, length_x, inc.x}, {y, length_y, inc.y});
            ASSERT_TRUE(same_bits(got.values(), y))
                << "m=" << m << " kl=" << kl << " ku=" << ku << ' ' << trans << " incx=" << inc.x;
          }
        }
      }
    }
  }
}

template <class T> void check_symmetric(void(*sbmv) ZELK_SBMV_ARGS(T)) {
  const T alpha = number<T>(0.7, -0.6), beta = number<T>(1);
  for (int64_t n : {40, 41}) {
    for (int64_t k : widths) {
      for (char uplo : {'U', 'L'}) {
        for (steps inc : {steps{1, 1}, steps{-2, 1}}) {
          const bool upper = uplo == 'U';
          const auto a = rough_band<T>(n, n, upper ? 0 : k, upper ? k : 0);
          auto x = rough_numbers<T>(elements_needed(n, inc.x), 8), y = rough_numbers<T>(n, 9);
          guarded<T> got(y);
          sbmv(&uplo, &n, &k, &alpha, a.a.data(), &a.lda, x.data(), &inc.x, &beta, got, &inc.y);
          symmetric_model<T>(a, upper, k, alpha, {x, n, inc.x}, {y, n, inc.y});
          ASSERT_TRUE(same_bits(got.values(), y)) << "n=" << n << " k=" << k << ' ' << uplo << " incx=" << inc.x;
        }
      }
    }
  }
}

template <class R> void check_triangular(void(*tbmv) ZELK_TBMV_ARGS(R), void(*tbsv) ZELK_TBMV_ARGS(R)) {
  for (int64_t n : {40, 41}) {
    for (int64_t k : widths) {
      for (const char *letters : {"UNN", "UTN", "LNN", "LTN", "UNU", "LTU"}) {
        for (int64_t inc : {1, -2}) {
          const bool upper = letters[0] == 'U', plain = letters[1] == 'N', stored = letters[2] == 'N';
          auto a = rough_band<R>(n, n, upper ? 0 : k, upper ? k : 0);
          for (R &v : a.a) v = v / 4;
          // Position ku of each column is the diagonal, so after all entries are quartered only
          // the diagonal is raised by 2.
          for (int64_t j = 0; j < n; ++j) a.a[a.ku + j * a.lda] += 2;
          const auto check = [&](auto routine, auto model, const char *name) {
            auto x = rough_numbers<R>(elements_needed(n, inc), 8);
            guarded<R> got(x);
            routine(letters, letters + 1, letters + 2, &n, &k, a.a.data(), &a.lda, got, &inc);
            model(a, upper, plain, stored, elements_of<R>{x, n, inc});
            ASSERT_TRUE(same_bits(got.values(), x))
                << name << " n=" << n << " k=" << k << ' ' << letters << " inc=" << inc;
          };
          // An ASSERT inside the lambda returns from the lambda alone; this wrapper makes a
          // failure end the whole test.
          ASSERT_NO_FATAL_FAILURE(check(tbmv, product_model<R>, "product"));
          ASSERT_NO_FATAL_FAILURE(check(tbsv, solve_model<R>, "solve"));
        }
      }
    }
  }
}

// Eight products that add up to 0, taken from -0.
template <class R> void check_zeros(void(*tbsv) ZELK_TBMV_ARGS(R)) {
  const int64_t n = 9, k = 8, inc = 2;
  const auto a = rough_band<R>(n, n, 0, k);
  std::vector<R> x(elements_needed(n, inc), R(-0.0));
  guarded<R> got(x);
  tbsv("U", "T", "U", &n, &k, a.a.data(), &a.lda, got, &inc);
  solve_model(a, true, false, false, elements_of<R>{x, n, inc});
  EXPECT_TRUE(same_bits(got.values(), x));
}

TEST(band_bits, general_s) { check_general(zelk_blas_avx2_sgbmv); }
TEST(band_bits, general_d) { check_general(zelk_blas_avx2_dgbmv); }
TEST(band_bits, general_c) { check_general(zelk_blas_avx2_cgbmv); }
TEST(band_bits, general_z) { check_general(zelk_blas_avx2_zgbmv); }
TEST(band_bits, symmetric_s) { check_symmetric(zelk_blas_avx2_ssbmv); }
TEST(band_bits, symmetric_d) { check_symmetric(zelk_blas_avx2_dsbmv); }
TEST(band_bits, symmetric_c) { check_symmetric(zelk_blas_avx2_chbmv); }
TEST(band_bits, symmetric_z) { check_symmetric(zelk_blas_avx2_zhbmv); }
TEST(band_bits, triangular_s) { check_triangular(zelk_blas_avx2_stbmv, zelk_blas_avx2_stbsv); }
TEST(band_bits, triangular_d) { check_triangular(zelk_blas_avx2_dtbmv, zelk_blas_avx2_dtbsv); }
TEST(band_bits, solves_of_zeros) {
  check_zeros(zelk_blas_avx2_stbsv);
  check_zeros(zelk_blas_avx2_dtbsv);
}

} // namespace
} // namespace zelk::test
