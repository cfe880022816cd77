// Transforms of 2 to 16 points on numbers in registers: every lane is a transform of its own. They serve the passes of
// the mixed-radix plans and the straight-line kernels of short lengths, in both precisions and directions.
#pragma once

#include "kpx/radix/odd.h"

namespace zelk {

// Where a scaled transform multiplies by its factor: every value passes that point once. `sums` are the sums and
// differences of the first butterflies; the second stage is that of composite lengths.
enum class scale_at { nowhere, input, sums, second_input, second_sums, output };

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

// (cos - i sin) * x forward, (cos + i sin) * x inverse.
template <kpx_dir dir, class C> ZELK_INLINE C rotate(root w, C x) {
  using T = constant_of<C>;
  return fma(T(w.cosine), x, T(w.sine) * turn<dir>(x));
}

template <class T> inline constexpr T root_half = T(detail::quarter_of_64[8]);

template <int n, kpx_dir dir, scale_at at = scale_at::nowhere, class C>
ZELK_INLINE void transform(C (&x)[n], constant_of<C> factor = {});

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
ZELK_INLINE void transform_composite(C (&x)[n], constant_of<C> factor) {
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
ZELK_INLINE void transform(C (&x)[n], [[maybe_unused]] constant_of<C> factor) {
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
    butterfly8<dir, eighths::fused_results, at == scale_at::sums>(x, root_half<constant_of<C>>, factor);
  } else if constexpr (n == 3 || n == 5 || n == 7 || n == 11 || n == 13) {
    transform_odd<dir, at == scale_at::sums>(x, fixed_roots<n>(), factor);
  } else if constexpr (n > 1) {
    transform_composite<n, dir, at>(x, factor);
  }
  if constexpr (at == scale_at::output || (at == scale_at::sums && n <= 2)) scale_all();
}

} // namespace zelk
