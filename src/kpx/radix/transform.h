// Transforms of 2 to 16 points on numbers in registers: every lane is a transform of its own. They serve the passes of
// the mixed-radix plans and the straight-line kernels of short lengths, in both precisions and directions.
//
// Last bits are part of the contract. A weighted sum is a chain: its first product is rounded, each further one fused.
#pragma once

#include "kpx/radix/pairs.h"

namespace zelk {

// Where a scaled transform multiplies by its factor: every value passes that point once. `sums` are the sums and
// differences of the first butterflies; the second stage is that of composite lengths.
enum class scale_at { nowhere, input, sums, second_input, second_sums, output };

// cos and sin of 2 pi k / n for k = 1 .. n / 2. Some lie a few units in the last place from the exact value.
template <int n> struct odd_roots;
template <> struct odd_roots<3> { static constexpr double cosine[] = {-0.5}, sine[] = {0.8660254037844386}; };
template <> struct odd_roots<5> {
  static constexpr double cosine[] = {0.30901699437494745, -0.8090169943749473};
  static constexpr double sine[] = {0.9510565162951535, 0.5877852522924732};
};
template <> struct odd_roots<7> {
  static constexpr double cosine[] = {0.6234898018587336, -0.22252093395631434, -0.900968867902419};
  static constexpr double sine[] = {0.7818314824680298, 0.9749279121818236, 0.43388373911755823};
};
template <> struct odd_roots<11> {
  static constexpr double cosine[] = {0.8412535328311812, 0.41541501300188644, -0.142314838273285, -0.654860733945285,
                                      -0.9594929736144974};
  static constexpr double sine[] = {0.5406408174555976, 0.9096319953545183, 0.9898214418809328, 0.7557495743542583,
                                    0.28173255684142967};
};
template <> struct odd_roots<13> {
  static constexpr double cosine[] = {0.8854560256532099,   0.5680647467311559,  0.120536680255323,
                                      -0.35460488704253545, -0.7485107481711012, -0.970941817426052};
  static constexpr double sine[] = {0.4647231720437685, 0.8229838658936564, 0.992708874098054,
                                    0.9350162426854148, 0.6631226582407952, 0.23931566428755768};
};

// The weight of pair k in output q, for any product kq.
template <int n, class T> constexpr T odd_cosine(int kq) {
  const int r = kq % n;
  return T(odd_roots<n>::cosine[(r <= n / 2 ? r : n - r) - 1]);
}
template <int n, class T> constexpr T odd_sine(int kq) {
  const int r = kq % n;
  return T(r <= n / 2 ? odd_roots<n>::sine[r - 1] : -odd_roots<n>::sine[n - r - 1]);
}

// cos and sin of 2 pi e / n where n divides 64, and for n = 9.
struct root {
  double cosine, sine;
};
namespace detail {
inline constexpr double quarter_of_64[] = {1,
                                           0.9951847266721969,
                                           0.9807852804032304,
                                           0.9569403357322088,
                                           0.9238795325112867,
                                           0.881921264348355,
                                           0.8314696123025452,
                                           0.773010453362737,
                                           0.7071067811865476,
                                           0.6343932841636455,
                                           0.5555702330196022,
                                           0.47139673682599764,
                                           0.3826834323650898,
                                           0.29028467725446233,
                                           0.19509032201612825,
                                           0.0980171403295606,
                                           0};
inline constexpr root ninths[] = {{1, 0},
                                  {0.766044443118978, 0.6427876096865394},
                                  {0.17364817766693036, 0.984807753012208},
                                  {-0.5, 0.8660254037844386},
                                  {-0.9396926207859084, 0.3420201433256687}};
} // namespace detail
constexpr root root_of(int n, int e) {
  using detail::quarter_of_64;
  if (n == 9) return detail::ninths[e];
  e = e * (64 / n) % 64;
  if (e <= 16) return {quarter_of_64[e], quarter_of_64[16 - e]};
  if (e <= 32) return {-quarter_of_64[32 - e], quarter_of_64[e - 16]};
  if (e <= 48) return {-quarter_of_64[e - 32], -quarter_of_64[48 - e]};
  return {quarter_of_64[64 - e], -quarter_of_64[e - 48]};
}

// In which order a chain takes its terms depends on the registers: bit q - 1 says that the chain of output pair q runs
// over pairs 2, 1, 3 ... instead of 1, 2, 3 ...
struct chain_order {
  int cosines, sines;
};
enum number_shape { wide_pairs, narrow_pairs, wide_parts, narrow_parts };
template <class C> inline constexpr number_shape shape_of = narrow_parts;
template <class V> inline constexpr number_shape shape_of<cpairs<V>> = sizeof(V) == 32 || sizeof(lane_type<V>) == 8
                                                                           ? wide_pairs
                                                                           : narrow_pairs;
template <class V> inline constexpr number_shape shape_of<cnum<V>> = sizeof(V) == 32 || sizeof(lane_type<V>) == 8
                                                                         ? wide_parts
                                                                         : narrow_parts;

constexpr chain_order order_of_chains(int radix, number_shape shape) {
  constexpr chain_order five[] = {{1, 2}, {0, 2}, {1, 3}, {1, 3}};
  constexpr chain_order seven[] = {{1, 6}, {0, 6}, {3, 7}, {7, 7}};
  constexpr chain_order thirteen[] = {{6, 56}, {0, 56}, {15, 63}, {63, 63}};
  return radix == 5 ? five[shape] : radix == 7 ? seven[shape] : radix == 13 ? thirteen[shape] : chain_order{0, 0};
}

// (cos - i sin) * x forward, (cos + i sin) * x inverse.
template <kpx_dir dir, class C> ZELK_INLINE C rotate(root w, C x) {
  using T = typename C::real;
  return fma(T(w.cosine), x, T(w.sine) * turn<dir>(x));
}

// Odd primes, directly: the inputs are folded into sums and differences of the pairs k, n - k, which make the outputs
// q, n - q. Directions differ only in which of the two is which.
template <int n, kpx_dir dir, scale_at at, class C> ZELK_INLINE void transform_odd(C (&x)[n], typename C::real factor) {
  using T = typename C::real;
  constexpr int h = n / 2;
  constexpr bool scaled = at == scale_at::sums;
  // Numbers in scalars begin their cosine chains with x[0]; registers add it at the end.
  constexpr bool x0_first = std::is_same_v<C, cnum<T>>;
  constexpr chain_order order = order_of_chains(n, shape_of<C>);
  C sum[h], turned[h];
#pragma GCC unroll 16
  for (int k = 0; k < h; ++k) {
    sum[k] = x[k + 1] + x[n - 1 - k];
    turned[k] = turn<kpx_dir::fwd>(x[k + 1] - x[n - 1 - k]);
    if constexpr (scaled) {
      sum[k] = factor * sum[k];
      if constexpr (n > 3) turned[k] = factor * turned[k];
    }
  }
  const C x0 = scaled ? factor * x[0] : x[0];
  C total = sum[0];
#pragma GCC unroll 16
  for (int k = 1; k < h; ++k) total = total + sum[k];
  x[0] = x0 + total;
#pragma GCC unroll 16
  for (int q = 1; q <= h; ++q) {
    const int c = order.cosines >> (q - 1) & 1, s = order.sines >> (q - 1) & 1; // the pair to begin with, from 0
    C even, odd;
    if constexpr (n == 3) { // a scaled sine weight is one rounded constant
      even = fma(odd_cosine<n, T>(1), sum[0], x0);
      odd = (scaled ? factor * odd_sine<n, T>(1) : odd_sine<n, T>(1)) * turned[0];
    } else {
      even = x0_first ? fma(odd_cosine<n, T>((c + 1) * q), sum[c], x0) : odd_cosine<n, T>((c + 1) * q) * sum[c];
      odd = odd_sine<n, T>((s + 1) * q) * turned[s];
      even = fma(odd_cosine<n, T>((2 - c) * q), sum[1 - c], even);
      odd = fma(odd_sine<n, T>((2 - s) * q), turned[1 - s], odd);
#pragma GCC unroll 16
      for (int k = 2; k < h; ++k) {
        even = fma(odd_cosine<n, T>((k + 1) * q), sum[k], even);
        odd = fma(odd_sine<n, T>((k + 1) * q), turned[k], odd);
      }
      if constexpr (!x0_first) even = x0 + even;
    }
    x[dir == kpx_dir::fwd ? q : n - q] = even + odd;
    x[dir == kpx_dir::fwd ? n - q : q] = even - odd;
  }
}

// Eight points. The odd outputs need sqrt(1/2), whose place differs between the families: in fused products with the
// sums of the odd inputs, in plain ones, or in plain products with the first differences.
enum class eighths { fused, plain, early };

template <kpx_dir dir, eighths form, scale_at at = scale_at::nowhere, class C>
ZELK_INLINE void transform_8(C (&x)[8], typename C::real factor = {}) {
  using T = typename C::real;
  constexpr T r = T(detail::quarter_of_64[8]);
  C a[4], b[4];
#pragma GCC unroll 4
  for (int m = 0; m < 4; ++m) {
    a[m] = x[m] + x[m + 4];
    b[m] = x[m] - x[m + 4];
    if (form == eighths::early && m % 2) b[m] = r * b[m];
    if constexpr (at == scale_at::sums) a[m] = factor * a[m], b[m] = factor * b[m];
  }
  butterfly4<dir>(a[0], a[1], a[2], a[3]);
#pragma GCC unroll 4
  for (int m = 0; m < 4; ++m) x[2 * m] = a[m];
  if constexpr (form == eighths::early) {
    const C u = b[1] - b[3], v = b[1] + b[3];
    const C g0 = b[0] + u, g1 = b[0] - u, h0 = turn<dir>(b[2] + v), h1 = turn<dir>(b[2] - v);
    x[1] = g0 + h0;
    x[7] = g0 - h0;
    x[5] = g1 + h1;
    x[3] = g1 - h1;
  } else {
    const C t2 = turn<dir>(b[2]), t3 = turn<dir>(b[3]);
    const C even1 = b[0] + t2, even3 = b[0] - t2;
    C odd1 = b[1] + t3, odd3 = b[1] - t3;
    if constexpr (form == eighths::fused) {
      odd1 = rotate<dir>(root_of(8, 1), odd1);
      odd3 = rotate<dir>(root_of(8, 3), odd3);
    } else {
      odd1 = r * (odd1 + turn<dir>(odd1));
      odd3 = -r * (odd3 - turn<dir>(odd3));
    }
    x[1] = even1 + odd1;
    x[5] = even1 - odd1;
    x[3] = even3 + odd3;
    x[7] = even3 - odd3;
  }
}

template <int n, kpx_dir dir, scale_at at = scale_at::nowhere, class C>
ZELK_INLINE void transform(C (&x)[n], typename C::real factor = {});

// How a composite length splits into p * q points.
constexpr int first_factor(int n) { return n % 3 ? n % 5 ? n % 7 ? 4 : 7 : 5 : n == 15 ? 5 : 3; }
constexpr bool coprime(int p, int q) { return q == 0 ? p == 1 : coprime(q, p % q); }
// The multiple of q that is 1 modulo p.
constexpr int one_modulo(int p, int q) {
  int e = q;
  while (e % p != 1) e += q;
  return e;
}

// n = p * q: first p points over the inputs j, j + q ..., then q points across these groups. Coprime factors need no
// twiddles: the groups and the outputs are picked so that all of them are 1.
template <int n, kpx_dir dir, scale_at at, class C>
ZELK_INLINE void transform_composite(C (&x)[n], typename C::real factor) {
  constexpr int p = first_factor(n), q = n / p;
  constexpr bool twiddles = !coprime(p, q);
  constexpr scale_at first = at == scale_at::sums ? at : scale_at::nowhere;
  constexpr scale_at second = at == scale_at::second_input  ? scale_at::input
                              : at == scale_at::second_sums ? scale_at::sums
                                                            : scale_at::nowhere;
  C group[q][p];
#pragma GCC unroll 16
  for (int j = 0; j < q; ++j) {
#pragma GCC unroll 16
    for (int m = 0; m < p; ++m) group[j][m] = x[twiddles ? j + q * m : (p * j + q * m) % n];
    transform<p, dir, first>(group[j], factor);
  }
#pragma GCC unroll 16
  for (int k = 0; k < p; ++k) {
    C across[q];
#pragma GCC unroll 16
    for (int j = 0; j < q; ++j) {
      if (!twiddles || j * k == 0)
        across[j] = group[j][k];
      else if (4 * j * k == n)
        across[j] = turn<dir>(group[j][k]);
      else
        across[j] = rotate<dir>(root_of(n, j * k), group[j][k]);
    }
    transform<q, dir, second>(across, factor);
#pragma GCC unroll 16
    for (int l = 0; l < q; ++l) {
      if constexpr (twiddles)
        x[k + p * l] = across[l];
      else // the output that is k modulo p and l modulo q
        x[(k * one_modulo(p, q) + l * one_modulo(q, p)) % n] = across[l];
    }
  }
}

template <int n, kpx_dir dir, scale_at at, class C>
ZELK_INLINE void transform(C (&x)[n], [[maybe_unused]] typename C::real factor) {
  const auto scale_all = [&] {
#pragma GCC unroll 16
    for (int i = 0; i < n; ++i) x[i] = factor * x[i];
  };
  if constexpr (at == scale_at::input) scale_all();
  if constexpr (n == 2) {
    butterfly2<dir>(x[0], x[1]);
  } else if constexpr (n == 4) {
    butterfly4<dir, at == scale_at::sums>(x[0], x[1], x[2], x[3], factor);
  } else if constexpr (n == 8) {
    transform_8<dir, eighths::fused, at>(x, factor);
  } else if constexpr (n == 3 || n == 5 || n == 7 || n == 11 || n == 13) {
    transform_odd<n, dir, at>(x, factor);
  } else if constexpr (n > 1) {
    transform_composite<n, dir, at>(x, factor);
  }
  if constexpr (at == scale_at::output) scale_all();
}

} // namespace zelk
