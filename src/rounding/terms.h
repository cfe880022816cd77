// Products of two vectors as terms of a row_sum. Each factor lies in a row, at equal distances, or where positions say.
#pragma once

#include "rounding/row_sum.h"
#include "rounding/steps.h"

namespace zelk {

// Where the factors lie: take<V>(i) gives elements i, i + 1 ..., as many as V holds.
template <class T> struct in_a_row {
  using element = T;
  const T *at;
  template <class V> ZELK_INLINE V take(int64_t i) const { return load<V>(at + i); }
};
template <class T> struct at_steps {
  using element = T;
  const T *at;
  int64_t step;
  template <class V> ZELK_INLINE V take(int64_t i) const {
    return from_elements<V, T>([=, this](int l) { return load<element_register<T>>(at + (i + l) * step); });
  }
};
template <class T, class I> struct at_positions {
  using element = T;
  const T *at; // of position 0
  const unaligned<I> *positions;
  template <class V> ZELK_INLINE V take(int64_t i) const {
    return from_elements<V, T>([=, this](int l) { return load<element_register<T>>(at + I(positions[i + l])); });
  }
};

// a times x, by a step of rounding/steps.h.
template <class A, class X, class Step = plain_step> struct product_terms {
  using T = typename A::element;
  using S = element_register<T>;
  static constexpr bool packed = true;
  A a;
  X x;

  template <bool rounded, class V> ZELK_INLINE void add(V &sum, int64_t i) const {
    sum = Step::template add<T, rounded>(sum, a.template take<V>(i), x.template take<V>(i));
  }
};
template <class Step = plain_step, class A, class X> ZELK_INLINE product_terms<A, X, Step> products_of(A a, X x) {
  return {a, x};
}

// The same terms and sums, each in a register of its own.
template <class Terms> struct unpacked : Terms { static constexpr bool packed = false; };
template <class Terms> unpacked(Terms) -> unpacked<Terms>;

// Takes the products of elements i to end - 1 from a sum, for real types: a number, or a register with a sum in every
// lane. Fours make a chain of their own, which begins with the second product. The others go one by one, the last
// first.
template <class V, class A, class X>
ZELK_INLINE V subtract_fours(V sum, int64_t i, int64_t end, const A &a, const X &x) {
  const auto value = [=](int64_t k) { return a.template take<V>(k); };
  const auto other = [=](int64_t k) { return x.template take<V>(k); };
  for (; i <= end - 4; i += 4) {
    V chain = fma(value(i), other(i), value(i + 1) * other(i + 1));
    chain = fma(value(i + 2), other(i + 2), chain);
    sum += fma(-value(i + 3), other(i + 3), -chain);
  }
  for (int64_t k = end - 1; k >= i; --k) sum = fma(-value(k), other(k), sum);
  return sum;
}

// Terms of any kind, one at a time: add(sum, i, rounded) adds term i to an S.
template <class Sum, class Add> struct single_terms {
  using S = Sum;
  static constexpr bool packed = false;
  Add add_term;

  template <bool rounded> ZELK_INLINE void add(S &sum, int64_t i) const { add_term(sum, i, rounded); }
};
template <class S, class Add> ZELK_INLINE single_terms<S, Add> one_at_a_time(const Add &add) { return {add}; }

} // namespace zelk
