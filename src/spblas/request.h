// A sparse result is built in one pass (request 0), or counted (1) and then filled (2): what such kernels share.
#pragma once

#include <cstdint>

#include "simd/width.h"

namespace zelk::ZELK_WIDTH {

// What info says when memory is refused.
struct refused {
  static constexpr index_t work = -1, values = -3;
};

// The entries that a result has room for. Only request 0 minds it; a null nzmax is 0.
inline int64_t capacity(index_t request, const index_t *nzmax) { return request != 0 ? INT64_MAX : nzmax ? *nzmax : 0; }

} // namespace zelk::ZELK_WIDTH
