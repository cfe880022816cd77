// The direct transform of odd lengths, for complex and for real numbers: the inputs are folded into sums and
// differences of the pairs k, n - k, and these give the outputs q, n - q. Every lane is a transform of its own.
//
// Last bits are part of the contract. A weighted sum is a chain: its first product is rounded, each further one fused.
#pragma once

#include "kpx/butterfly.h"

namespace zelk {

// ---- the weights: cos and -sin of 2 pi e / n, for any e from 1 to n - 1 ----

// Of the primes with code of their own. Some values lie a few units in the last place from the exact ones.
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
  static constexpr int pairs = n / 2, most_pairs = pairs, length = n;
  template <class T> static constexpr T cosine(int e) {
    return T(detail::roots_of_prime<n>::cosine[(2 * e < n ? e : n - e) - 1]);
  }
  template <class T> static constexpr T minus_sine(int e) {
    return T(2 * e < n ? -detail::roots_of_prime<n>::sine[e - 1] : detail::roots_of_prime<n>::sine[n - e - 1]);
  }
};

// Of any odd length up to 149, from a table of (cos, -sin).
template <class R> struct table_roots {
  static constexpr int most_pairs = 74;
  int length, pairs;
  const R *table;
  table_roots(int n, const void *direct_table) : length(n), pairs(n / 2), table(static_cast<const R *>(direct_table)) {}
  template <class T> T cosine(int64_t e) const { return table[2 * e]; }
  template <class T> T minus_sine(int64_t e) const { return table[2 * e + 1]; }
};

// The body of a loop that the compiler must inline wherever it goes.
#define ZELK_EACH(k) [&](int k) __attribute__((always_inline))

// f(0), f(1) ... for all pairs. With the roots of a fixed length the loop is unrolled.
template <int n, class F> ZELK_INLINE void for_pairs(fixed_roots<n>, const F &f) {
#pragma GCC unroll 16
  for (int k = 0; k < n / 2; ++k) f(k);
}
template <class R, class F> ZELK_INLINE void for_pairs(const table_roots<R> &roots, const F &f) {
  int k = 0;
  do f(k); // there is one at least
  while (++k < roots.pairs);
}

// f(q, count) for the output pairs from 1 on, `count` of them together. The long chains of tables go four abreast.
template <int n, class F> ZELK_INLINE void for_outputs(fixed_roots<n>, const F &f) {
#pragma GCC unroll 16
  for (int q = 1; q <= n / 2; ++q) f(q, std::integral_constant<int, 1>());
}
template <class R, class F> ZELK_INLINE void for_outputs(const table_roots<R> &roots, const F &f) {
  int q = 1;
  for (; q + 3 <= roots.pairs; q += 4) f(q, std::integral_constant<int, 4>());
  for (; q <= roots.pairs; ++q) f(q, std::integral_constant<int, 1>());
}

// ---- the order of the chains ----

// In which order a chain takes its terms depends on the registers: bit q - 1 says that the chain of output pair q runs
// over pairs 2, 1, 3 ... instead of 1, 2, 3 ...
struct chain_order {
  int cosines, sines;
  // The i-th pair of a chain, from 0.
  static constexpr int pair(int swapped, int q, int i) {
    return i < 2 && swapped && (swapped >> (q - 1) & 1) ? 1 - i : i;
  }
};

enum number_shape { wide_pairs, narrow_pairs, wide_parts, narrow_parts };
template <class C> inline constexpr number_shape shape_of = narrow_parts;
template <class V> inline constexpr number_shape shape_of<inum<V>> = sizeof(V) == 32 || sizeof(lane_type<V>) == 8
                                                                         ? wide_pairs
                                                                         : narrow_pairs;
template <class V> inline constexpr number_shape shape_of<cnum<V>> = sizeof(V) == 32 || sizeof(lane_type<V>) == 8
                                                                         ? wide_parts
                                                                         : narrow_parts;

template <class C> constexpr chain_order order_of_chains(int n) {
  constexpr chain_order five[] = {{1, 2}, {0, 2}, {1, 3}, {1, 3}};
  constexpr chain_order seven[] = {{1, 6}, {0, 6}, {3, 7}, {7, 7}};
  constexpr chain_order thirteen[] = {{6, 56}, {0, 56}, {15, 63}, {63, 63}};
  constexpr number_shape shape = shape_of<C>;
  return n == 5 ? five[shape] : n == 7 ? seven[shape] : n == 13 ? thirteen[shape] : chain_order{0, 0};
}
template <class Roots, class C> inline constexpr chain_order chain_order_for = chain_order{0, 0};
template <int n, class C> inline constexpr chain_order chain_order_for<fixed_roots<n>, C> = order_of_chains<C>(n);

// ---- complex numbers ----

// Directions differ only in which of two outputs is which. A scaled transform multiplies the sums and differences.
template <kpx_dir dir, bool scaled = false, class Roots, class C>
ZELK_INLINE void transform_odd(C *x, const Roots &roots, [[maybe_unused]] typename C::real factor = {}) {
  using T = typename C::real;
  constexpr bool three = std::is_same_v<Roots, fixed_roots<3>>;
  constexpr bool tabled = std::is_same_v<Roots, table_roots<T>>; // all products rounded
  // Cosine chains of scalars and of tables begin with x[0]; those in registers have it added at the end.
  constexpr bool x0_first = three || tabled || std::is_same_v<C, cnum<T>>;
  constexpr chain_order order = chain_order_for<Roots, C>;
  const int n = roots.length;
  const C x0 = scaled ? factor * x[0] : x[0];
  C sum[Roots::most_pairs], turned[Roots::most_pairs], total = x0;
  const auto fold = ZELK_EACH(k) {
    sum[k] = x[k + 1] + x[n - 1 - k];
    turned[k] = turn<kpx_dir::inv>(x[k + 1] - x[n - 1 - k]);
    if constexpr (scaled) {
      sum[k] = factor * sum[k];
      if constexpr (!three) turned[k] = factor * turned[k];
    }
    total = k == 0 && !tabled ? sum[0] : total + sum[k];
  };
  for_pairs(roots, fold);
  x[0] = tabled ? total : x0 + total;

  const auto outputs = [&]<int count>(int q, std::integral_constant<int, count>) __attribute__((always_inline)) {
    C even[count]{}, odd[count]{};
    int64_t e[count] = {}; // (i + 1) * q modulo n
    const auto add = ZELK_EACH(i) {
#pragma GCC unroll 4
      for (int o = 0; o < count; ++o) {
        const int k = chain_order::pair(order.cosines, q, i), l = chain_order::pair(order.sines, q, i);
        e[o] += q + o;
        e[o] = e[o] < n ? e[o] : e[o] - n;
        const T cosine = roots.template cosine<T>(k == i ? e[o] : (k + 1) * q % n);
        T sine = roots.template minus_sine<T>(l == i ? e[o] : (l + 1) * q % n);
        if constexpr (three && scaled) sine = factor * sine; // one rounded constant
        if constexpr (tabled) {
          even[o] = (i == 0 ? x0 : even[o]) + cosine * sum[k];
          odd[o] = i == 0 ? sine * turned[l] : odd[o] + sine * turned[l];
        } else {
          even[o] = i > 0 ? fma(cosine, sum[k], even[o]) : x0_first ? fma(cosine, sum[k], x0) : cosine * sum[k];
          odd[o] = i > 0 ? fma(sine, turned[l], odd[o]) : sine * turned[l];
        }
      }
    };
    for_pairs(roots, add);
#pragma GCC unroll 4
    for (int o = 0; o < count; ++o) {
      if constexpr (!x0_first) even[o] = x0 + even[o];
      x[dir == kpx_dir::fwd ? q + o : n - q - o] = even[o] + odd[o];
      x[dir == kpx_dir::fwd ? n - q - o : q + o] = even[o] - odd[o];
    }
  };
  for_outputs(roots, outputs);
}

// ---- real numbers; see real.h for the order of the spectrum ----

// In five points the chains of the first output begin with the second pair.
template <class Roots> inline constexpr int real_order = std::is_same_v<Roots, fixed_roots<5>> ? 1 : 0;

template <bool scaled = false, class Roots, class V>
ZELK_INLINE void real_odd_forward(V *x, const Roots &roots, [[maybe_unused]] lane_type<V> factor = {}) {
  using T = lane_type<V>;
  const int n = roots.length;
  const V x0 = scaled ? factor * x[0] : x[0];
  V sum[Roots::most_pairs], difference[Roots::most_pairs], total{};
  const auto fold = ZELK_EACH(k) {
    sum[k] = x[k + 1] + x[n - 1 - k];
    difference[k] = x[k + 1] - x[n - 1 - k];
    if constexpr (scaled) sum[k] = factor * sum[k], difference[k] = factor * difference[k];
    total = k == 0 ? sum[0] : total + sum[k];
  };
  for_pairs(roots, fold);
  x[0] = x0 + total;

  const auto outputs = [&]<int count>(int q, std::integral_constant<int, count>) __attribute__((always_inline)) {
    V re[count]{}, im[count]{};
    int64_t e[count] = {};
    const auto add = ZELK_EACH(i) {
#pragma GCC unroll 4
      for (int o = 0; o < count; ++o) {
        const int l = chain_order::pair(real_order<Roots>, q, i);
        e[o] += q + o;
        e[o] = e[o] < n ? e[o] : e[o] - n;
        const V cosine = broadcast<V>(roots.template cosine<T>(e[o]));
        const V sine = broadcast<V>(roots.template minus_sine<T>(l == i ? e[o] : (l + 1) * q % n));
        re[o] = fma(cosine, sum[i], i == 0 ? x0 : re[o]);
        im[o] = i == 0 ? sine * difference[l] : fma(sine, difference[l], im[o]);
      }
    };
    for_pairs(roots, add);
#pragma GCC unroll 4
    for (int o = 0; o < count; ++o) {
      x[2 * (q + o) - 1] = re[o];
      x[2 * (q + o)] = im[o];
    }
  };
  for_outputs(roots, outputs);
}

// From the spectrum, times n.
template <class Roots, class V> ZELK_INLINE void real_odd_inverse(V *x, const Roots &roots) {
  using T = lane_type<V>;
  const int n = roots.length;
  const V x0 = x[0];
  V re[Roots::most_pairs], im[Roots::most_pairs], total{};
  const auto take = ZELK_EACH(k) {
    re[k] = x[2 * k + 1];
    im[k] = x[2 * k + 2];
    total = k == 0 ? re[0] : total + re[k];
  };
  for_pairs(roots, take);
  x[0] = fma(broadcast<V>(2), total, x0);

  const auto outputs = [&]<int count>(int q, std::integral_constant<int, count>) __attribute__((always_inline)) {
    V even[count]{}, odd[count]{};
    int64_t e[count] = {};
    const auto add = ZELK_EACH(i) {
#pragma GCC unroll 4
      for (int o = 0; o < count; ++o) {
        const int k = chain_order::pair(real_order<Roots>, q, i);
        e[o] += q + o;
        e[o] = e[o] < n ? e[o] : e[o] - n;
        const int at = k == i ? e[o] : (k + 1) * q % n;
        const V cosine = broadcast<V>(2 * roots.template cosine<T>(at));
        const V sine = broadcast<V>(2 * roots.template minus_sine<T>(at));
        even[o] = i == 0 ? cosine * re[k] : fma(cosine, re[k], even[o]);
        odd[o] = i == 0 ? sine * im[k] : fma(sine, im[k], odd[o]);
      }
    };
    for_pairs(roots, add);
#pragma GCC unroll 4
    for (int o = 0; o < count; ++o) {
      even[o] = even[o] + x0;
      x[q + o] = even[o] + odd[o];
      x[n - q - o] = even[o] - odd[o];
    }
  };
  for_outputs(roots, outputs);
}

} // namespace zelk
