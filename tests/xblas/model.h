// The routines once more, element by element, on matrices that are whole. Double-double products are formed from halves
// of their factors, without a fused product of whole ones.
#pragma once

#include <array>

#include "tests/support/elements.h"
#include "tests/support/stored_matrix.h"
#include "tests/xblas/calls.h"

namespace zelk::test {

// The value is head + tail, kept apart because one double could not hold both.
struct exact {
  double head, tail;
};
// The tail is the rounding error of a + b, whichever of the two is greater. For a = 1 and b =
// 2^-60, s is 1, v is 0 and the tail is 2^-60. The brackets fix the order of steps; regrouped, the
// terms would cancel to zero.
inline exact two_sum(double a, double b) {
  const double s = a + b, v = s - a;
  return {s, (b - v) + (a - (s - v))};
}
// Cheaper than two_sum, but the tail is right only if a is not the smaller in magnitude, or is
// zero.
inline exact fast_two_sum(double a, double b) {
  const double s = a + b;
  return {s, b - (s - a)};
}
// The factor is 2^27 + 1, so each half is short enough that a product of two halves is exact in a
// double. The multiplication overflows for a near the top of the range.
inline exact halves(double a) {
  const double t = a * 134217729.0, high = t - (t - a);
  return {high, a - high};
}
// The greatest partial product goes first, since it cancels most of p; the smaller ones then join
// what is left.
inline exact two_prod(double a, double b) {
  const exact x = halves(a), y = halves(b);
  const double p = a * b;
  double rest = std::fma(x.head, y.head, -p);
  rest = std::fma(x.head, y.tail, rest);
  rest = std::fma(x.tail, y.head, rest);
  return {p, std::fma(x.tail, y.tail, rest)};
}
// Heads and tails are summed apart, then folded together in two steps, each restoring a head that
// dominates its tail.
inline exact add(exact a, exact b) {
  exact heads = two_sum(a.head, b.head), tails = two_sum(a.tail, b.tail);
  heads.tail += tails.head;
  heads = fast_two_sum(heads.head, heads.tail);
  return fast_two_sum(heads.head, tails.tail + heads.tail);
}
inline exact negative(exact a) { return {-a.head, -a.tail}; }
// The head's product keeps its error, while a.tail * b is rounded once. The last line recovers
// what the addition of that product lost.
inline exact times_double(exact a, double b) {
  const exact head = two_prod(a.head, b);
  const double tail = a.tail * b, sum = head.head + tail;
  return fast_two_sum(sum, head.tail + (tail - (sum - head.head)));
}

template <class T, class R> using widened_to = std::conditional_t<is_complex<T>, complex_of<R>, R>;
template <class W, class T> W widen_element(const T &x) {
  if constexpr (is_complex<T>)
    return {x.re, x.im};
  else
    return x;
}
template <class T, class W> T narrow_element(const W &x) {
  if constexpr (is_complex<T>)
    return {real_of<T>(x.re), real_of<T>(x.im)};
  else
    return T(x);
}

// Sums in R.
template <class T, class R> struct plain_model {
  using element = T;
  using W = widened_to<T, R>;
  using sum = W;
  static sum product(W a, W b) { return half_fused_product(a, b); }
  static sum scaled(sum s, W alpha) { return half_fused_product(s, alpha); }
  // The imaginary part of d is left out, because the whole matrix still has an arbitrary number
  // there on a Hermitian diagonal.
  static sum real_product(W d, W x) {
    if constexpr (is_complex<T>)
      return {d.re * x.re, d.re * x.im};
    else
      return d * x;
  }
  static sum plus(sum a, sum b) { return sum_of(a, b); }
  static T result(sum s) { return narrow_element<T>(s); }
};

// Double-double sums, a part after the other.
template <class T> struct extra_model {
  using element = T;
  using W = widened_to<T, double>;
  using sum = std::array<exact, parts<T>>;
  static sum product(W a, W b) {
    // For complex floats the products need at most 48 bits, so double holds them exactly and
    // two_sum has to catch only the error of adding them. Wider parts need two_prod.
    if constexpr (!is_complex<T>)
      return {two_prod(a, b)};
    else if constexpr (sizeof(T) == 8)
      return {two_sum(a.re * b.re, -(a.im * b.im)), two_sum(a.re * b.im, a.im * b.re)};
    else
      return {add(two_prod(a.re, b.re), negative(two_prod(a.im, b.im))),
              add(two_prod(a.re, b.im), two_prod(a.im, b.re))};
  }
  static sum scaled(const sum &s, W alpha) {
    if constexpr (!is_complex<T>)
      return {times_double(s[0], alpha)};
    else
      return {add(times_double(s[0], alpha.re), negative(times_double(s[1], alpha.im))),
              add(times_double(s[1], alpha.re), times_double(s[0], alpha.im))};
  }
  static sum real_product(W d, W x) {
    if constexpr (is_complex<T>)
      return {two_prod(d.re, x.re), two_prod(d.re, x.im)};
    else
      return {two_prod(d, x)};
  }
  static sum plus(sum a, const sum &b) {
    for (size_t i = 0; i < a.size(); ++i) a[i] = add(a[i], b[i]);
    return a;
  }
  // The head is already the sum rounded to double, so the tail is dropped. For float parts this
  // rounds a second time.
  static T result(const sum &s) {
    if constexpr (is_complex<T>)
      return {real_of<T>(s[0].head), real_of<T>(s[1].head)};
    else
      return T(s[0].head);
  }
};

// Compares with ==, so -0 counts as 0 and NaN equals nothing.
template <class T> bool is(const T &x, double value) {
  const T other = number<T>(value);
  if constexpr (is_complex<T>)
    return x.re == other.re && x.im == other.im;
  else
    return x == other;
}

// Element i of the result. a(j) is an element of the row, has(j) tells whether the matrix has it, real(j) whether it
// counts as real.
template <class M, class T, class Row, class Has, class Real>
T model_result(const xblas_call<T> &c, int64_t columns, const Row &a, const Has &has, const Real &real,
               const std::vector<T> &x, const std::vector<T> &tail, T y) {
  using W = typename M::W;
  const T alpha = c.p.alpha, beta = c.p.beta;
  const bool two = c.p.tail, band = c.name == routine::gbmv, general = c.name == routine::gemv;
  const bool zero = is(alpha, 0), one = is(alpha, 1), clears = is(beta, 0), always = band || (two && !general);
  // With alpha 0 the matrix and vectors are left unread, except by gbmv and the two-vector symv
  // and hemv, which sum regardless.
  const bool sums = always || !zero;
  // Multiplying by an alpha of 1 is still a step. One-vector gemv skips it only if beta is 0 too:
  // with alpha 1 and beta 0.3 it multiplies.
  const bool scales = always || (general && !two ? !(one && clears) : !one);

  const auto sum_with = [&](const std::vector<T> &by) {
    typename M::sum sum{};
    for (int64_t j = 0; j < columns; ++j) {
      // Absent elements are skipped, not added as zeros. The sum runs by rising j, and another
      // order would round differently.
      if (!has(j)) continue;
      const W element = widen_element<W>(a(j)), factor = widen_element<W>(by[j]);
      sum = M::plus(sum, real(j) ? M::real_product(element, factor)
                         : band  ? M::product(factor, element)
                                 : M::product(element, factor));
    }
    return sum;
  };
  const auto scaled = [&](const typename M::sum &s) { return scales ? M::scaled(s, widen_element<W>(alpha)) : s; };
  typename M::sum sum{};
  // With two vectors, gemv and gbmv scale each sum before adding them; symv and hemv add first and
  // scale once. The roundings differ, so the cases can't be merged.
  if (sums && !two)
    sum = scaled(sum_with(x));
  else if (sums && (general || band))
    sum = M::plus(scaled(sum_with(x)), scaled(sum_with(tail)));
  else if (sums)
    sum = scaled(M::plus(sum_with(x), sum_with(tail)));
  // With beta 0 the old y is not used, so a NaN in it does not reach the result.
  if (clears) return M::result(sum);
  const W old = widen_element<W>(y), by = widen_element<W>(beta);
  const typename M::sum kept = band ? M::product(by, old) : M::product(old, by);
  // Without sums, kept is returned alone, since adding a zero sum would turn -0 into +0.
  return M::result(sums ? M::plus(sum, kept) : kept);
}

// ZELK_BLAS_DOUBLE and ZELK_BLAS_INDIGENOUS both end in the last line, with sums in double.
template <class T, class... Arguments> T model_result_in(int32_t prec, const Arguments &...arguments) {
  if (prec == ZELK_BLAS_EXTRA) return model_result<extra_model<T>>(arguments...);
  if (prec == ZELK_BLAS_SINGLE) return model_result<plain_model<T, real_of<T>>>(arguments...);
  return model_result<plain_model<T, double>>(arguments...);
}

} // namespace zelk::test
