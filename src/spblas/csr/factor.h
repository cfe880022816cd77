// An entry on its way into a product with x: times alpha.
#pragma once

#include "rounding/scaling.h"

namespace zelk {

// alpha·a, or alpha·conj(a): fused, or every product rounded.
template <bool conjugates, class T> ZELK_INLINE element_register<T> factor(T alpha, element_register<T> a, bool fused) {
  return fused ? scaled<T, conjugates>{alpha}(a) : scaled<T, conjugates, rounding::apart>{alpha}(a);
}

} // namespace zelk
