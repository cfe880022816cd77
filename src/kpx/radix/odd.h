// The direct transform of the odd lengths with code of their own, for complex and for real numbers: the inputs are
// folded into sums and differences of the pairs k, n - k, and these give the outputs q, n - q. Every lane is a
// transform of its own. See tabled.h for other lengths.
//
// Last bits are part of the contract. A weighted sum is a chain: its first product is rounded, each further one fused.
#pragma once

#include "kpx/butterfly.h"

namespace zelk {

// ---- the weights: cos and -sin of 2 pi e / n, for any e but multiples of n ----

// Some values lie a few units in the last place from the exact ones.
namespace detail {
template <int n> struct roots_of_prime;
template <> struct roots_of_prime<3> { static constexpr double cosine[] = {-0.5}, sine[] = {0.8660254037844386}; };
template <> struct roots_of_prime<5> {
  static constexpr double cosine[] = {0.30901699437494745, -0.8090169943749473};
  static constexpr double sine[] = {0.9510565162951535, 0.5877852522924732};
};
template <> struct roots_of_prime<7> {
  static constexpr double cosine[] = {0.6234898018587336, -0.22252093395631434, -0.900968867902419};
  static constexpr double sine[] = {0.7818314824680298, 0.9749279121818236, 0.43388373911755823};
};
template <> struct roots_of_prime<11> {
  static constexpr double cosine[] = {0.8412535328311812, 0.41541501300188644, -0.142314838273285, -0.654860733945285,
                                      -0.9594929736144974};
  static constexpr double sine[] = {0.5406408174555976, 0.9096319953545183, 0.9898214418809328, 0.7557495743542583,
                                    0.28173255684142967};
};
template <> struct roots_of_prime<13> {
  static constexpr double cosine[] = {0.8854560256532099,   0.5680647467311559,  0.120536680255323,
                                      -0.35460488704253545, -0.7485107481711012, -0.970941817426052};
  static constexpr double sine[] = {0.4647231720437685, 0.8229838658936564, 0.992708874098054,
                                    0.9350162426854148, 0.6631226582407952, 0.23931566428755768};
};
} // namespace detail

template <int n> struct fixed_roots {
  template <class T> static constexpr T cosine(int e) {
    e %= n;
    return T(detail::roots_of_prime<n>::cosine[(2 * e < n ? e : n - e) - 1]);
  }
  template <class T> static constexpr T minus_sine(int e) {
    e %= n;
    return T(2 * e < n ? -detail::roots_of_prime<n>::sine[e - 1] : detail::roots_of_prime<n>::sine[n - e - 1]);
  }
};

// ---- the order of the chains ----

// In which order a chain takes its terms depends on the registers: bit q - 1 says that the chain of output pair q runs
// over pairs 2, 1, 3 ... instead of 1, 2, 3 ...
struct chain_order {
  int cosines, sines;
  // The i-th pair of a chain, from 1.
  static constexpr int pair(int swapped, int q, int i) { return i < 3 && (swapped >> (q - 1) & 1) ? 3 - i : i; }
};

enum number_shape { wide_pairs, narrow_pairs, wide_parts, narrow_parts };
template <class C> inline constexpr number_shape shape_of = narrow_parts;
template <class V> inline constexpr number_shape shape_of<inum<V>> = sizeof(V) == 32 || sizeof(lane_type<V>) == 8
                                                                         ? wide_pairs
                                                                         : narrow_pairs;
template <class V> inline constexpr number_shape shape_of<split<V>> = sizeof(V) == 32 || sizeof(lane_type<V>) == 8
                                                                          ? wide_parts
                                                                          : narrow_parts;

constexpr chain_order order_of_chains(int n, number_shape shape) {
  constexpr chain_order five[] = {{1, 2}, {0, 2}, {1, 3}, {1, 3}};
  constexpr chain_order seven[] = {{1, 6}, {0, 6}, {3, 7}, {7, 7}};
  constexpr chain_order thirteen[] = {{6, 56}, {0, 56}, {15, 63}, {63, 63}};
  return n == 5 ? five[shape] : n == 7 ? seven[shape] : n == 13 ? thirteen[shape] : chain_order{0, 0};
}

// ---- complex numbers ----

// Directions differ only in which of two outputs is which. A scaled transform multiplies the sums and differences.
// `swapped_sines` adds sine chains that begin with the second pair.
template <kpx_dir dir, bool scaled = false, int swapped_sines = 0, int n, class C>
ZELK_INLINE void transform_odd(C *x, fixed_roots<n> roots, [[maybe_unused]] constant_of<C> factor = {}) {
  using T = constant_of<C>;
  // Cosine chains of scalars begin with x[0]; those in registers have it added at the end.
  constexpr bool x0_first = n == 3 || std::is_same_v<C, split<T>>;
  constexpr chain_order order = order_of_chains(n, shape_of<C>);
  constexpr int pairs = n / 2;
  const C x0 = scaled ? factor * x[0] : x[0];
  C sum[pairs + 1], turned[pairs + 1], total{};
#pragma GCC unroll 16
  for (int k = 1; k <= pairs; ++k) {
    sum[k] = x[k] + x[n - k];
    turned[k] = turn<kpx_dir::inv>(x[k] - x[n - k]);
    if constexpr (scaled) {
      sum[k] = factor * sum[k];
      if constexpr (n > 3) turned[k] = factor * turned[k];
    }
    total = k == 1 ? sum[1] : total + sum[k];
  }
  x[0] = x0 + total;
#pragma GCC unroll 16
  for (int q = 1; q <= pairs; ++q) {
    C even{}, odd{};
#pragma GCC unroll 16
    for (int i = 1; i <= pairs; ++i) {
      const int k = chain_order::pair(order.cosines, q, i), l = chain_order::pair(order.sines | swapped_sines, q, i);
      const T cosine = roots.template cosine<T>(k * q);
      T sine = roots.template minus_sine<T>(l * q);
      if constexpr (n == 3 && scaled) sine = factor * sine; // one rounded constant
      even = i > 1 ? fma(cosine, sum[k], even) : x0_first ? fma(cosine, sum[k], x0) : cosine * sum[k];
      odd = i > 1 ? fma(sine, turned[l], odd) : sine * turned[l];
    }
    if constexpr (!x0_first) even = x0 + even;
    x[dir == kpx_dir::fwd ? q : n - q] = even + odd;
    x[dir == kpx_dir::fwd ? n - q : q] = even - odd;
  }
}

// ---- real numbers; see real.h for the order of the spectrum ----

// In five points the chains of the first output begin with the second pair.
constexpr int real_order(int n) { return n == 5 ? 1 : 0; }

template <bool scaled = false, int n, class V>
ZELK_INLINE void real_odd_forward(V *x, fixed_roots<n> roots, [[maybe_unused]] lane_type<V> factor = {}) {
  using T = lane_type<V>;
  constexpr int pairs = n / 2;
  const V x0 = scaled ? factor * x[0] : x[0];
  V sum[pairs + 1], difference[pairs + 1], total{};
#pragma GCC unroll 16
  for (int k = 1; k <= pairs; ++k) {
    sum[k] = x[k] + x[n - k];
    difference[k] = x[k] - x[n - k];
    if constexpr (scaled) sum[k] = factor * sum[k], difference[k] = factor * difference[k];
    total = k == 1 ? sum[1] : total + sum[k];
  }
  x[0] = x0 + total;
#pragma GCC unroll 16
  for (int q = 1; q <= pairs; ++q) {
    V re = x0, im{};
#pragma GCC unroll 16
    for (int i = 1; i <= pairs; ++i) {
      const int l = chain_order::pair(real_order(n), q, i);
      const V cosine = broadcast<V>(roots.template cosine<T>(i * q));
      const V sine = broadcast<V>(roots.template minus_sine<T>(l * q));
      re = fma(cosine, sum[i], re);
      im = i == 1 ? sine * difference[l] : fma(sine, difference[l], im);
    }
    x[2 * q - 1] = re;
    x[2 * q] = im;
  }
}

// From the spectrum, times n.
template <int n, class V> ZELK_INLINE void real_odd_inverse(V *x, fixed_roots<n> roots) {
  using T = lane_type<V>;
  constexpr int pairs = n / 2;
  const V x0 = x[0];
  V re[pairs + 1], im[pairs + 1], total{};
#pragma GCC unroll 16
  for (int k = 1; k <= pairs; ++k) {
    re[k] = x[2 * k - 1];
    im[k] = x[2 * k];
    total = k == 1 ? re[1] : total + re[k];
  }
  x[0] = fma(broadcast<V>(2), total, x0);
#pragma GCC unroll 16
  for (int q = 1; q <= pairs; ++q) {
    V even{}, odd{};
#pragma GCC unroll 16
    for (int i = 1; i <= pairs; ++i) {
      const int k = chain_order::pair(real_order(n), q, i);
      const V cosine = broadcast<V>(2 * roots.template cosine<T>(k * q));
      const V sine = broadcast<V>(2 * roots.template minus_sine<T>(k * q));
      even = i == 1 ? cosine * re[k] : fma(cosine, re[k], even);
      odd = i == 1 ? sine * im[k] : fma(sine, im[k], odd);
    }
    even = even + x0;
    x[q] = even + odd;
    x[n - q] = even - odd;
  }
}

} // namespace zelk
