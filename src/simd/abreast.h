// Several sums that run abreast over the same rows, each in a register of its own: reg<abreast<float, 2>, 8> is
// abreast<reg<float, 8>, 2>.
#pragma once

#include "simd/split.h"

namespace zelk {

// Bundles n independent sums so that generic kernels can treat them as one value. The traits make
// reg<> push the lane count into each member, operator+ adds member by member, and adding
// low_half() to high_half() folds all n at once: eight lanes become four, then two, then one.
template <class V, int n> struct abreast { V of[n]; };

// The general 32 / sizeof(T) would count the whole bundle: 4 instead of 8 for abreast<float, 2>.
template <class T, int count> inline constexpr int full_lanes<abreast<T, count>> = full_lanes<T>;

namespace detail {
template <class T, int count, int n> struct register_of<abreast<T, count>, n> {
  using type = abreast<reg<T, n>, count>;
};
// Settles the tie for n = 1, where the specialization above and the general one for single lanes
// match equally well.
template <class T, int count> struct register_of<abreast<T, count>, 1> { using type = abreast<T, count>; };
template <class V, int n> struct register_traits<abreast<V, n>> {
  using real = abreast<typename register_traits<V>::real, n>;
  static constexpr int lanes = register_traits<V>::lanes;
};
} // namespace detail

// What of(i) gives for each of them.
template <class V, int n, class Of> ZELK_INLINE abreast<V, n> each_abreast(const Of &of) {
  abreast<V, n> all;
#pragma GCC unroll 4
  for (int i = 0; i < n; ++i) all.of[i] = of(i);
  return all;
}

template <class V, int n> ZELK_INLINE abreast<V, n> operator+(abreast<V, n> x, const abreast<V, n> &y) {
#pragma GCC unroll 8
  for (int i = 0; i < n; ++i) x.of[i] = x.of[i] + y.of[i];
  return x;
}
template <class V, int n> ZELK_INLINE auto low_half(const abreast<V, n> &v) {
  // Only the lanes are halved, not n: abreast<reg<float, 8>, 2> gives abreast<reg<float, 4>, 2>.
  abreast<decltype(low_half(v.of[0])), n> half;
#pragma GCC unroll 4
  for (int i = 0; i < n; ++i) half.of[i] = low_half(v.of[i]);
  return half;
}
template <class V, int n> ZELK_INLINE auto high_half(const abreast<V, n> &v) {
  abreast<decltype(high_half(v.of[0])), n> half;
#pragma GCC unroll 4
  for (int i = 0; i < n; ++i) half.of[i] = high_half(v.of[i]);
  return half;
}

} // namespace zelk
