// Transforms of 2 to 8, 10 to 12, 14, 15 and 22 points, as networks over complex numbers with real factors.
//
// A network reads input k as x(k), each once and all before its first result. Results come alone, y(k, a), or in
// pairs that differ in the sign of i only: y(k, a, b) is a - ib at k and a + ib at -k. The inverse transform exchanges
// the two, so that one network serves both directions.
//
// The order of all sums, and what is fused, is part of the contract in single precision.
#pragma once

#include <algorithm>

#include "kpx/butterfly.h"
#include "simd/unrolled.h"

namespace zelk::dft {

// The cosine, the sine and the tangent of k / n of a turn, for constants: rounded last, as a product or quotient of
// several.
constexpr long double full_turn = 6.283185307179586476925286766559005768L;
constexpr long double cosine(int k, int n) { return __builtin_cosl(full_turn * k / n); }
constexpr long double sine(int k, int n) { return __builtin_sinl(full_turn * k / n); }
constexpr long double tangent(int k, int n) { return sine(k, n) / cosine(k, n); }

// a + c * b, fused. One stored constant serves both signs.
template <class V> ZELK_INLINE inum<V> fused(inum<V> a, lane_type<V> c, inum<V> b) {
  if constexpr (lanes<V> == 4 && sizeof(V) == 32)
    return {c < 0 ? V(_mm256_fnmadd_pd(broadcast<V>(-c), b.v, a.v)) : V(_mm256_fmadd_pd(broadcast<V>(c), b.v, a.v))};
  else
    return {c < 0 ? V(_mm256_fnmadd_ps(broadcast<V>(-c), b.v, a.v)) : V(_mm256_fmadd_ps(broadcast<V>(c), b.v, a.v))};
}

template <class X> using number_of = decltype(std::declval<X>()(0));

// ---- 2, 3, 4, 5 and 8 points ----

template <class X, class Y> ZELK_INLINE void transform2(const X &x, const Y &y) {
  const auto a = x(0), b = x(1);
  y(0, a + b);
  y(1, a - b);
}

// What is common to the outputs of three points: 0 is `sum`, the others are half -+ i sqrt(3/4) * difference.
template <class C> struct thirds {
  C sum, half, difference;
  ZELK_INLINE thirds(C a, C b, C c) {
    const C s = b + c;
    sum = a + s;
    half = fused(a, -0.5, s);
    difference = b - c;
  }
};
constexpr long double sine_third = sine(1, 3);

template <class X, class Y> ZELK_INLINE void transform3(const X &x, const Y &y) {
  using C = number_of<X>;
  using T = constant_of<C>;
  const thirds<C> t(x(0), x(1), x(2));
  y(0, t.sum);
  y(1, t.half, T(sine_third) * t.difference);
}

template <class X, class Y> ZELK_INLINE void transform4(const X &x, const Y &y) {
  using C = number_of<X>;
  const C x0 = x(0), x2 = x(2), a = x0 + x2, b = x0 - x2;
  const C x1 = x(1), x3 = x(3), c = x1 + x3, d = x1 - x3;
  y(0, a + c);
  y(2, a - c);
  y(1, b, d);
}

// The same for five points: output k is ck -+ i sine(1, 5) * sk, for 1 and 4 and for 2 and 3.
template <class C> struct fifths {
  C sum, c1, s1, c2, s2;
  ZELK_INLINE fifths(C x0, C x1, C x2, C x3, C x4) {
    using T = constant_of<C>;
    constexpr T root5 = T((cosine(1, 5) - cosine(2, 5)) / 2), ratio = T(sine(2, 5) / sine(1, 5));
    const C a1 = x1 + x4, b1 = x1 - x4, a2 = x2 + x3, b2 = x2 - x3, a = a1 + a2, d = a1 - a2;
    sum = x0 + a;
    const C m = fused(x0, -0.25, a);
    c1 = fused(m, root5, d);
    c2 = fused(m, -root5, d);
    s1 = fused(b1, ratio, b2);
    s2 = fused(C{-b2.v}, ratio, b1);
  }
};

template <class X, class Y> ZELK_INLINE void transform5(const X &x, const Y &y) {
  using C = number_of<X>;
  constexpr auto s = constant_of<C>(sine(1, 5));
  const fifths<C> f(x(0), x(1), x(2), x(3), x(4));
  y(0, f.sum);
  y(1, f.c1, s * f.s1);
  y(2, f.c2, s * f.s2);
}

template <class X, class Y> ZELK_INLINE void transform8(const X &x, const Y &y) {
  using C = number_of<X>;
  constexpr auto root_half = constant_of<C>(cosine(1, 8));
  C a[4], b[4];
#pragma GCC unroll 4
  for (int m = 0; m < 4; ++m) {
    const C first = x(m), second = x(m + 4);
    a[m] = first + second;
    b[m] = first - second;
  }
  const C even = a[0] + a[2], odd = a[1] + a[3];
  y(0, even + odd);
  y(4, even - odd);
  y(2, a[0] - a[2], a[1] - a[3]);
  const C u = b[1] - b[3], v = b[1] + b[3];
  y(1, fused(b[0], root_half, u), fused(b[2], root_half, v));
  y(5, fused(b[0], -root_half, u), fused(b[2], -root_half, v));
}

// ---- odd primes: sums and differences of pairs, in chains that multiply by ratios of cosines or of sines ----

// The harmonics 1 to (n - 1) / 2 in ascending order of their cosines' and of their sines' magnitude.
template <int n> struct chain_order;
template <> struct chain_order<7> { static constexpr int cosines[] = {2, 1, 3}, sines[] = {3, 1, 2}; };
template <> struct chain_order<11> { static constexpr int cosines[] = {3, 2, 4, 1, 5}, sines[] = {5, 1, 4, 2, 3}; };

// For each output j and harmonic h the pair k whose angle that is, up to its sign: jk = h or jk = -h modulo n. From
// pair `turned` on, differences are negated themselves.
template <int n> struct chain_terms {
  int pair[n / 2 + 1][n / 2 + 1];
  bool negated[n / 2 + 1][n / 2 + 1];
  constexpr explicit chain_terms(int turned) : pair(), negated() {
    for (int j = 1; j <= n / 2; ++j) {
      for (int k = 1; k <= n / 2; ++k) {
        const int angle = j * k % n;
        negated[j][std::min(angle, n - angle)] = (angle > n / 2) != (k >= turned);
        pair[j][std::min(angle, n - angle)] = k;
      }
    }
  }
};

// What differs between the users of a chain: the output pair that groups the first three terms of its sine chain in
// another way; whether output 0 is summed from left to right; and the first pair whose difference is taken the other
// way round, which shows in the signs of zeros.
struct chain_form {
  int spread = 0;
  bool from_left = false;
  int turned = 99;
};

constexpr chain_form eleven(kpx_dir dir, bool sums_of_22 = false) {
  const bool inverse = dir == kpx_dir::inv;
  return {sums_of_22 ? 3 : 4, inverse, !inverse ? 1 : sums_of_22 ? 3 : 99};
}

template <int n, chain_form form = chain_form{}, class X, class Y>
ZELK_INLINE void transform_chained(const X &x, const Y &y) {
  using C = number_of<X>;
  using T = constant_of<C>;
  using order = chain_order<n>;
  static constexpr chain_terms<n> terms(form.turned);
  constexpr int pairs = n / 2;
  const C x0 = x(0);
  C sums[pairs + 1], differences[pairs + 1];
#pragma GCC unroll 8
  for (int k = 1; k <= pairs; ++k) {
    const C first = x(k), last = x(n - k);
    sums[k] = first + last;
    differences[k] = k < form.turned ? first - last : last - first;
  }
  if constexpr (form.from_left) {
    C sum = x0;
#pragma GCC unroll 8
    for (int k = 1; k <= pairs; ++k) sum = sum + sums[k];
    y(0, sum);
  } else {
    C sum = sums[pairs];
#pragma GCC unroll 8
    for (int k = pairs - 1; k > 0; --k) sum = sums[k] + sum;
    y(0, x0 + sum);
  }
  unrolled<pairs>([&]<int before>() __attribute__((always_inline)) {
    constexpr int j = before + 1;
    constexpr auto cosine_ratio = [](int i) {
      return T(cosine(order::cosines[i - 1], n) / cosine(order::cosines[i], n));
    };
    C c = sums[terms.pair[j][order::cosines[0]]];
#pragma GCC unroll 8
    for (int i = 1; i < pairs; ++i) c = fused(sums[terms.pair[j][order::cosines[i]]], cosine_ratio(i), c);
    c = fused(x0, T(cosine(order::cosines[pairs - 1], n)), c);

    constexpr auto ratio = [](int i, int k) { // of term i to term k, with the sign between them
      const T r = T(sine(order::sines[i], n) / sine(order::sines[k], n));
      return terms.negated[j][order::sines[i]] == terms.negated[j][order::sines[k]] ? r : -r;
    };
    const auto term = ZELK_EACH(int i) { return differences[terms.pair[j][order::sines[i]]]; };
    C s = term(0);
    if constexpr (j == form.spread)
      s = fused(fused(term(2), ratio(1, 2), term(1)), ratio(0, 2), s);
    else
      s = fused(term(2), ratio(1, 2), fused(term(1), ratio(0, 1), s));
#pragma GCC unroll 8
    for (int i = 3; i < pairs; ++i) s = fused(term(i), ratio(i - 1, i), s);
    constexpr int last = order::sines[pairs - 1];
    y(terms.negated[j][last] ? n - j : j, c, T(sine(last, n)) * s);
  });
}

// ---- twice an odd number: sums and differences of inputs half apart, then a network for each, without twiddles ----

// network(x, y, which): which is 0 for the sums, 1 for the differences.
template <int n, class X, class Y, class Network>
ZELK_INLINE void transform_doubled(const X &x, const Y &y, const Network &network) {
  using C = number_of<X>;
  constexpr int half = n / 2;
  C parts[2][half];
#pragma GCC unroll 11
  for (int m = 0; m < half; ++m) {
    const C even = x(2 * m), odd = x((2 * m + half) % n);
    parts[0][m] = even + odd;
    parts[1][m] = even - odd;
  }
  const auto run = [&]<int which>(std::integral_constant<int, which> w) __attribute__((always_inline)) {
    network(
        ZELK_EACH(int k) { return parts[which][k]; },
        ZELK_EACH(int k, auto... value) { y((which * half + (half + 1) * k) % n, value...); }, w);
  };
  run(std::integral_constant<int, 0>());
  run(std::integral_constant<int, 1>());
}

// ---- a multiple of three: the sine of a third goes into the constants of the second step ----

template <class X, class Y> ZELK_INLINE void transform12(const X &x, const Y &y) {
  using C = number_of<X>;
  constexpr auto s = constant_of<C>(sine_third);
  C sums[4], half[4], difference[4];
#pragma GCC unroll 4
  for (int a = 0; a < 4; ++a) {
    const thirds<C> t(x(9 * a % 12), x((9 * a + 4) % 12), x((9 * a + 8) % 12));
    sums[a] = t.sum, half[a] = t.half, difference[a] = t.difference;
  }
  transform4(
      ZELK_EACH(int a) { return sums[a]; }, ZELK_EACH(int k, auto... value) { y(3 * k, value...); });
  const C half02 = half[0] + half[2], half13 = half[1] + half[3];
  const C difference02 = difference[0] + difference[2], difference13 = difference[1] + difference[3];
  y(4, half02 + half13, s * (difference02 + difference13));
  y(10, half02 - half13, s * (difference02 - difference13));
  const C p = half[0] - half[2], q = half[1] - half[3], e = difference[1] - difference[3];
  const C f = difference[0] - difference[2];
  y(11, fused(p, s, e), fused(q, -s, f));
  y(7, fused(p, -s, e), fused(q, s, f));
}

template <class X, class Y> ZELK_INLINE void transform15(const X &x, const Y &y) {
  using C = number_of<X>;
  using T = constant_of<C>;
  constexpr T third = T(sine_third), fifth = T(sine(1, 5));
  constexpr T both = T(sine_third * sine(1, 5)), ratio = T(sine_third / sine(1, 5));
  C sums[5], half[5], difference[5];
#pragma GCC unroll 5
  for (int a = 0; a < 5; ++a) {
    const thirds<C> t(x(6 * a % 15), x((6 * a + 10) % 15), x((6 * a + 5) % 15));
    sums[a] = t.sum, half[a] = t.half, difference[a] = t.difference;
  }
  transform5(
      ZELK_EACH(int a) { return sums[a]; }, ZELK_EACH(int k, auto... value) { y(3 * k, value...); });
  const fifths<C> h(half[0], half[1], half[2], half[3], half[4]);
  const fifths<C> d(difference[0], difference[1], difference[2], difference[3], difference[4]);
  y(5, h.sum, third * d.sum);
  y(8, fused(h.c1, -both, d.s1), fifth * fused(h.s1, ratio, d.c1));
  y(13, fused(h.c1, both, d.s1), fifth * fused(h.s1, -ratio, d.c1));
  y(1, fused(h.c2, both, d.s2), fifth * fused(h.s2, -ratio, d.c2));
  y(11, fused(h.c2, -both, d.s2), fifth * fused(h.s2, ratio, d.c2));
}

// ---- outputs ----

// put(k, value) for an output or a pair.
template <int radix, class Put, class C, class... B> ZELK_INLINE void put_outputs(const Put &put, int k, C a, B... b) {
  if constexpr (sizeof...(b) == 0) {
    put(k, a.v);
  } else {
    const auto turned = swap_pairs((b.v, ...));
    put(k, fma_alternating<kpx_dir::inv>(a.v, broadcast<decltype(a.v)>(1), turned)); // one step for a - ib
    put(radix - k, add_alternating(a.v, turned));
  }
}

// ---- the butterflies: butterfly(of<radix, direction>(), x, y) ----

template <int radix, kpx_dir dir> struct of {};

// Whether the two directions add up some outputs in different orders.
template <class T, int radix> inline constexpr bool knows_direction = radix == 11 || radix == 22 ||
                                                                      (sizeof(T) == 4 && (radix == 27 || radix == 32));

#define ZELK_BUTTERFLY(radix, ...)                                                                                     \
  template <kpx_dir dir, class X, class Y> ZELK_INLINE void butterfly(of<radix, dir>, const X &x, const Y &y) {        \
    __VA_ARGS__;                                                                                                       \
  }
#define ZELK_DOUBLED(radix, ...)                                                                                       \
  ZELK_BUTTERFLY(radix, transform_doubled<radix>(                                                                      \
                            x, y, [](auto x, auto y, [[maybe_unused]] auto which) __attribute__((always_inline)) {     \
                              __VA_ARGS__;                                                                             \
                            }))

ZELK_BUTTERFLY(2, transform2(x, y))
ZELK_BUTTERFLY(3, transform3(x, y))
ZELK_BUTTERFLY(4, transform4(x, y))
ZELK_BUTTERFLY(5, transform5(x, y))
ZELK_DOUBLED(6, transform3(x, y))
ZELK_BUTTERFLY(7, transform_chained<7>(x, y))
ZELK_BUTTERFLY(8, transform8(x, y))
ZELK_DOUBLED(10, transform5(x, y))
ZELK_BUTTERFLY(11, transform_chained<11, eleven(dir)>(x, y))
ZELK_BUTTERFLY(12, transform12(x, y))
ZELK_DOUBLED(14, transform_chained<7>(x, y))
ZELK_BUTTERFLY(15, transform15(x, y))
ZELK_DOUBLED(22, transform_chained<11, eleven(dir, which == 0)>(x, y))

} // namespace zelk::dft
