// Plane rotations.
#pragma once

#include "simd/reg.h"

namespace zelk {

// x := c·x + s·y and y := c·y - s·x, for numbers, or for registers of them. x fuses the product with y onto its own, or
// the other way round; y always fuses its own.
template <bool fuses_own = false, class V> ZELK_INLINE void rotate(V &x, V &y, V c, V s) {
  const V old = x;
  x = fuses_own ? fma(c, old, s * y) : fma(s, y, c * old);
  y = fma(c, y, -(s * old));
}

} // namespace zelk
