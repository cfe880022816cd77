// What the small level-3 operations share: columns of C that take multiples of other columns, and the terms of complex
// dot products.
#pragma once

#include "blas/gemm/small/level3.h"
#include "rounding/orders.h"
#include "rounding/terms.h"
#include "simd/split.h"

namespace zelk {

// Calls body(V{}, i) for whole registers of rows, body(T{}, i) for the rows behind them. Complex ones come one by one.
template <class T, class Body> ZELK_INLINE void each_rows(int64_t m, const Body &body) {
  if constexpr (!is_complex<T>)
    each_register<T>(0, m, body);
  else
    for (int64_t i = 0; i < m; ++i) body(T{}, i);
}

// column := beta * column. `real`: the imaginary part of beta doesn't count.
template <class T> void scale_column(int64_t m, const T &beta, T *column, bool real = false) {
  if (is_zero(beta)) {
    for (int64_t i = 0; i < m; ++i) store(column + i, T{});
  } else if (!equals(beta, 1)) {
    for (int64_t i = 0; i < m; ++i) {
      const T x = load<T>(column + i);
      if constexpr (is_complex<T>) {
        if (real) {
          store(column + i, T{beta.re * x.re, beta.re * x.im});
          continue;
        }
      }
      store(column + i, times(beta, x));
    }
  }
}

// The factors of some columns: alpha times elements that lie `step` apart.
template <class T> struct column_factors {
  T alpha;
  const T *elements;
  int64_t step;
  bool conjugated = false;

  // Of a group, or of a column that comes alone.
  ZELK_INLINE T at(int64_t l, bool in_group) const {
    const T x = load<T>(elements + l * step);
    if constexpr (is_complex<T>) {
      if (conjugated) return {fma(x.im, alpha.im, alpha.re * x.re), fma(alpha.im, x.re, -(alpha.re * x.im))};
      if (!in_group) return rounded_product(x, alpha);
    }
    return times(alpha, x);
  }
};

// Adds eight columns to an element of C, each times its factor.
template <class V, class Column, class T> ZELK_INLINE V add_eight(V c, const Column &column, const T (&factor)[8]) {
  if constexpr (is_complex<T>) {
    // What is subtracted is a sum of its own.
    V x = column(0);
    const V second = column(1);
    auto minus = fma(x.im, factor[0].im, second.im * factor[1].im);
#pragma GCC unroll 8
    for (int q = 0; q < 8; ++q) {
      x = column(q);
      c = {fma(x.re, factor[q].re, c.re), fma(factor[q].re, x.im, fma(factor[q].im, x.re, c.im))};
      if (q > 1) minus = fma(factor[q].im, x.im, minus);
    }
    c.re = c.re - minus;
    return c;
  } else {
#pragma GCC unroll 8
    for (int q = 0; q < 8; ++q) c = fma(column(q), broadcast<V>(factor[q]), c);
    return c;
  }
}

// c += the first `count` columns of A times their factors: eight at once, then one by one.
template <class T>
void add_columns(int64_t m, int64_t count, const T *a, int64_t lda, const column_factors<T> &factors, T *c) {
  int64_t l = 0;
  for (; count - l >= 8; l += 8) {
    T factor[8];
    for (int q = 0; q < 8; ++q) factor[q] = factors.at(l + q, true);
    each_rows<T>(m, [&]<class V>(V, int64_t i) {
      const auto column = [&](int q) { return load<V>(a + i + (l + q) * lda); };
      V sum = load<V>(c + i);
      if constexpr (std::is_same_v<V, double>) { // rows behind the whole registers: the terms meet first
        double t[4];
        for (int q = 0; q < 4; ++q) t[q] = fma(column(q), factor[q], column(4 + q) * factor[4 + q]);
        sum = sum + ((t[0] + t[2]) + (t[1] + t[3]));
      } else {
        sum = add_eight(sum, column, factor);
      }
      store(c + i, sum);
    });
  }
  for (; l < count; ++l) {
    const T factor = factors.at(l, false);
    each_rows<T>(m, [&]<class V>(V, int64_t i) {
      const V sum = load<V>(c + i), x = load<V>(a + i + l * lda);
      if constexpr (!is_complex<T>)
        store(c + i, fma(x, broadcast<V>(factor), sum));
      else if (std::is_same_v<T, zelk_complex_float> && !factors.conjugated && i >= m / 4 * 4)
        store(c + i, add_half_fused(sum, x, factor));
      else
        store(c + i, plain_step::add<T, false>(sum, factor, x));
    });
  }
}

// ---- dot products of complex columns ----

enum class conjugated_side { neither, left, right, both };

// Adds a * b, where one, both or neither is conjugated, in the way of difference_step.
template <conjugated_side which, bool rounded = true, class V>
ZELK_INLINE void add_term(split<V> &sum, split<V> a, split<V> b) {
  if constexpr (which == conjugated_side::right)
    sum = difference_step<true>::add<split<V>, rounded>(sum, b, a);
  else if constexpr (which == conjugated_side::both)
    sum = {sum.re + fma(a.re, b.re, -(a.im * b.im)), sum.im - fma(a.im, b.re, a.re * b.im)};
  else
    sum = difference_step<which == conjugated_side::left>::template add<split<V>, rounded>(sum, a, b);
}

// The sum of k terms of two complex columns, behind a start value if there is one. The order tells which are rounded.
template <conjugated_side which, row_sum order, class T, class... Start>
T complex_dot(int64_t k, const T *a, const T *b, int64_t step, Start... start) {
  using R = real_of<T>;
  const auto terms = one_at_a_time<split<R>>([=](split<R> &sum, int64_t l, bool rounds) {
    const split<R> x = load_split<R>(a + l), y = load_split<R>(b + l * step);
    rounds ? add_term<which, true>(sum, x, y) : add_term<which, false>(sum, x, y);
  });
  const split<R> total = sum_row<order>(0, k, terms, split<R>{start.re, start.im}...);
  return {total.re, total.im};
}

} // namespace zelk
