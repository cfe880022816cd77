// An entry on its way into a product with x: times alpha.
#pragma once

#include "rounding/scaling.h"

namespace zelk {

// alpha·a, or alpha·conj(a): fused, or every product rounded.
template <bool conjugates, class T, class V> ZELK_INLINE V factor(T alpha, V a, bool fused) {
  return fused ? scaled<T, conjugates>{alpha}(a) : scaled<T, conjugates, rounding::apart>{alpha}(a);
}

} // namespace zelk
