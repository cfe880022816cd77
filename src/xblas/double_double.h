// Numbers of some 106 bits, each the unevaluated sum of two doubles: the head is the sum rounded, the tail what
// remains. The order of the operations fixes the bits of every sum. Where a number or a sum is infinite, the result is
// a NaN.
#pragma once

#include "simd/split.h"

namespace zelk {

template <class V> struct double_double { V head, tail; };

// Exact sums and products of two doubles.
template <class V> ZELK_INLINE double_double<V> dd_two_sum(V a, V b) {
  const V sum = a + b, from_b = sum - a;
  return {sum, (b - from_b) + (a - (sum - from_b))};
}
// For |a| >= |b|.
template <class V> ZELK_INLINE double_double<V> dd_fast_two_sum(V a, V b) {
  const V sum = a + b;
  return {sum, b - (sum - a)};
}
template <class V> ZELK_INLINE double_double<V> dd_two_prod(V a, V b) {
  const V product = a * b;
  return {product, fma(a, b, -product)};
}

template <class V> ZELK_INLINE double_double<V> dd_add(double_double<V> a, double_double<V> b) {
  const auto heads = dd_two_sum(a.head, b.head), tails = dd_two_sum(a.tail, b.tail);
  const auto sum = dd_fast_two_sum(heads.head, heads.tail + tails.head);
  return dd_fast_two_sum(sum.head, sum.tail + tails.tail);
}
template <class V> ZELK_INLINE double_double<V> dd_mul_d(double_double<V> a, V b) {
  const auto head = dd_two_prod(a.head, b);
  const auto sum = dd_fast_two_sum(head.head, a.tail * b);
  return dd_fast_two_sum(sum.head, head.tail + sum.tail);
}

template <class V> ZELK_INLINE double_double<V> operator+(double_double<V> a, double_double<V> b) {
  return dd_add(a, b);
}
// A number without a tail takes half the operations, and gives the same bits.
template <class V> ZELK_INLINE double_double<V> operator+(double_double<V> a, V b) {
  const auto heads = dd_two_sum(a.head, b);
  return dd_fast_two_sum(heads.head, heads.tail + a.tail);
}
template <class V> ZELK_INLINE double_double<V> operator-(double_double<V> a) { return {-a.head, -a.tail}; }

} // namespace zelk
