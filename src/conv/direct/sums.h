// The sums that direct convolutions consist of, each with the order that its place fixes: z = sum of a[m] * b[m] over a
// row of terms. Names of parameters: T elements, S sums, which can be more precise.
#pragma once

#include "rounding/orders.h"
#include "rounding/terms.h"
#include "simd/abreast.h"

namespace zelk {

// How operands are read: both without gaps, or one of them, or either, at steps.
enum class conv_rows { dense, b_at_steps, a_at_steps };

// Elements of T as elements of S, for terms of a sum.
template <class T, class S, bool dense> struct conv_row {
  using element = S;
  const T *at;
  int64_t step;

  template <class V> ZELK_INLINE V take(int64_t i) const {
    using R = real_of<T>;
    if constexpr (dense)
      return load_as<V>(reinterpret_cast<const R *>(at + i));
    else
      return from_elements<V, S>(
          [=, this](int l) { return load_as<element_register<S>>(reinterpret_cast<const R *>(at + (i + l) * step)); });
  }
  ZELK_INLINE S operator[](int64_t i) const { return to_element<S>(take<element_register<S>>(i)); }
  ZELK_INLINE conv_row from(int64_t i) const { return {at + i * step, step}; }
};
template <class T, class S, conv_rows how> using conv_a = conv_row<T, S, how != conv_rows::a_at_steps>;
template <class T, class S, conv_rows how> using conv_b = conv_row<T, S, how == conv_rows::dense>;

// ---- orders ----

// Terms that four neighbouring outputs have in common.
template <class T, class S, bool dense, bool convolves> constexpr row_sum joint_line_order() {
  if constexpr (!dense && std::is_same_v<T, S> && !is_complex<T>) return convolves ? by_4 : one_by_one;
  return by_lanes<real_of<S>>;
}
template <class T, class S, conv_rows how> constexpr row_sum joint_row_order() {
  constexpr bool is_widened_complex = is_complex<T> && !std::is_same_v<T, S>;
  return how == conv_rows::dense || is_widened_complex ? by_lanes<real_of<S>> : one_by_one;
}

// Five and more terms of one output.
template <class T, class S> constexpr row_sum dense_order() {
  constexpr bool widens = !std::is_same_v<T, S>, single = sizeof(real_of<S>) == 4;
  if constexpr (!is_complex<T>) return single ? quarters_32_8 : quarters_16_4;
  return widens ? by_4 : single ? rounded_by_16_4 : half_rounded_by_8;
}
template <class T, class S, bool convolves, bool at_edge> constexpr row_sum line_order_at_steps() {
  constexpr bool widens = !std::is_same_v<T, S>, single = sizeof(real_of<S>) == 4;
  if constexpr (is_complex<T>)
    return widens ? by_4 : !single ? half_rounded_by_8 : convolves ? rounded_by_8 : rounded_by_4;
  if constexpr (convolves) return folded_blocks<S>;
  return widens && !at_edge ? by_4 : running_eights;
}
template <class T, class S, conv_rows how> constexpr row_sum conv_row_order() {
  constexpr bool widens = !std::is_same_v<T, S>, single = sizeof(real_of<S>) == 4;
  if constexpr (how == conv_rows::dense) return dense_order<T, S>();
  if constexpr (is_complex<T>) return widens ? by_4 : single ? rounded_by_4 : half_rounded_by_8;
  if constexpr (widens) return by_4;
  return how == conv_rows::b_at_steps ? folded_blocks<S> : running_eights;
}

// ---- four outputs at once ----

// The same elements of a with four rows of b.
template <class A, class B> struct four_rows_of_terms {
  using element = typename A::element;
  using S = abreast<element_register<element>, 4>;
  static constexpr bool packed = true;
  A a;
  B b[4];

  template <bool rounded, class V> ZELK_INLINE void add(V &sum, int64_t i) const {
    using W = std::remove_cvref_t<decltype(sum.of[0])>;
    const W all = a.template take<W>(i);
#pragma GCC unroll 4
    for (int q = 0; q < 4; ++q) sum.of[q] = plain_step::add<element, rounded>(sum.of[q], all, b[q].template take<W>(i));
  }
};

// ---- complex products in groups, term(i) being a pair of elements ----

template <class S> struct conv_term { S a, b; };

// The imaginary parts' products of eight terms, to be subtracted.
template <class S, class Term> ZELK_INLINE real_of<S> seven_imaginary_products(const Term &term) {
  const auto [a, b] = term(1);
  real_of<S> sum = a.im * b.im;
  for (const int i : {0, 2, 3, 4, 5, 6}) sum = fma(term(i).a.im, term(i).b.im, sum);
  return sum;
}
template <class S, class Term> ZELK_INLINE S add_eight_terms(S sum, const Term &term) {
  const conv_term<S> last = term(7);
  real_of<S> re = sum.re;
  for (int i = 0; i < 8; ++i) {
    const auto [a, b] = term(i);
    re = fma(a.re, b.re, re);
    sum.im = (sum.im + a.im * b.re) + a.re * b.im;
  }
  return {re + fma(-last.a.im, last.b.im, -seven_imaginary_products<S>(term)), sum.im};
}
template <class S> ZELK_INLINE S add_two_terms(S sum, conv_term<S> s, conv_term<S> t) {
  return {((sum.re + s.a.re * s.b.re) + t.a.re * t.b.re) + fma(-s.a.im, s.b.im, -(t.a.im * t.b.im)),
          (((sum.im + s.a.im * s.b.re) + s.a.re * s.b.im) + t.a.im * t.b.re) + t.a.re * t.b.im};
}

// Partial sums that meet in halves.
template <class S, int count> ZELK_INLINE S folded(const S (&sums)[count]) {
  S half[count / 2];
  for (int i = 0; i < count / 2; ++i) half[i] = plus(sums[i], sums[i + count / 2]);
  if constexpr (count == 2)
    return half[0];
  else
    return folded(half);
}

} // namespace zelk
