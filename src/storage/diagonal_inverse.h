// The reciprocals of a matrix's diagonal that solves read.
#pragma once

#include "rounding/quotients.h"
#include "simd/width.h"

namespace zelk::ZELK_WIDTH {

template <class T> T diagonal_inverse(T value) {
  // Single complex ones are formed in double with 64-bit indices only.
  using wide = std::conditional_t<wide_index && sizeof(T) == 8, double, long double>;
  return reciprocal<T, wide>(value);
}

} // namespace zelk::ZELK_WIDTH
