// Transforms of p * q points, without a common factor: p points in each of q groups, then q points across them. Groups
// and outputs are picked so that there are no twiddles.
#pragma once

#include "dft/butterflies/powers.h"
#include "kpx/radix/transform.h"

namespace zelk::dft {

template <int p, int q, kpx_dir dir, class X, class Y> ZELK_INLINE void transform_product(const X &x, const Y &y) {
  using C = number_of<X>;
  constexpr int n = p * q;
  C group[p][q];
#pragma GCC unroll 16
  for (int j = 0; j < q; ++j) {
    const auto put = ZELK_EACH(int k, auto value) { group[k][j] = {value}; };
    butterfly(
        of<p, dir>(), ZELK_EACH(int m) { return x((p * j + q * m) % n); },
        ZELK_EACH(int k, auto... value) { put_outputs<p>(put, k, value...); });
  }
#pragma GCC unroll 16
  for (int k = 0; k < p; ++k) {
    const auto put = ZELK_EACH(int l, auto value) { y((k * one_modulo(p, q) + l * one_modulo(q, p)) % n, C{value}); };
    butterfly(
        of<q, dir>(), ZELK_EACH(int j) { return group[k][j]; },
        ZELK_EACH(int l, auto... value) { put_outputs<q>(put, l, value...); });
  }
}

} // namespace zelk::dft

// The functions of a length, for first passes.
#define ZELK_PRODUCT(p, q)                                                                                             \
  namespace dft {                                                                                                      \
  ZELK_BUTTERFLY(p *q, transform_product<p, q, dir>(x, y))                                                             \
  }                                                                                                                    \
  ZELK_BUTTERFLIES(p *q, false)
