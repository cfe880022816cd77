// Transforms of 16, 32 and 64 points. Turns by other angles than eighths multiply by the tangent first, and by the
// cosine where the result joins a sum.
#pragma once

#include "dft/butterflies/small.h"

namespace zelk::dft {

template <class X, class Y> ZELK_INLINE void transform16(const X &x, const Y &y) {
  using C = number_of<X>;
  using T = typename C::real;
  constexpr T h = T(cosine(1, 8)), t = T(sine(1, 16) / cosine(1, 16)), c = T(cosine(1, 16));
  C d[8];
  const auto sums = ZELK_EACH(int k) {
    const C first = x(k), second = x(k + 8);
    d[k] = first - second;
    return first + second;
  };
  transform8(
      sums, ZELK_EACH(int k, auto... value) { y(2 * k, value...); });
  const C e = d[2] - d[6], f = d[2] + d[6];
  const C g_plus = fused(d[0], h, e), g_minus = fused(d[0], -h, e);
  const C h_plus = fused(d[4], h, f), h_minus = fused(d[4], -h, f);
  const C a1 = fused(d[1], -t, d[5]), b1 = fused(d[5], t, d[1]);
  const C a3 = fused(C{-d[7].v}, t, d[3]), b3 = fused(d[3], t, d[7]);
  const C u = a1 + a3, v = b1 + b3, u2 = a1 - a3, v2 = b1 - b3;
  y(1, fused(g_plus, c, u), fused(h_plus, c, v));
  y(9, fused(g_plus, -c, u), fused(h_plus, -c, v));
  y(13, fused(g_minus, c, v2), fused(h_minus, -c, u2));
  y(5, fused(g_minus, -c, v2), fused(h_minus, c, u2));
}

ZELK_BUTTERFLY(16, transform16(x, y))

} // namespace zelk::dft
