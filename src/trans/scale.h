// What a copy does to its elements.
#pragma once

#include "rounding/scaling.h"

namespace zelk::trans {

struct moved {
  template <class V> ZELK_INLINE V operator()(V x) const { return x; }
};

// Only the sign bits of the imaginary parts change.
struct conjugated {
  template <class V> ZELK_INLINE V operator()(V x) const { return combine_parts(x, -x); }
};

} // namespace zelk::trans
