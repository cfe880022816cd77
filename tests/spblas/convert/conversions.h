// The conversions by element type.
#pragma once

#include <gtest/gtest.h>

#include "core/zelk_core_settings.h"
#include "tests/spblas/three_arrays.h"
#include "zelk_avx2/spblas_convert.h"

namespace zelk::ZELK_WIDTH::test {

template <class T> struct conversions {
  void(*dense) ZELK_SPBLAS_DENSE_ARGS(index_t, T);
  void(*coordinates) ZELK_SPBLAS_COORDINATES_ARGS(index_t, T);
  void(*columns) ZELK_SPBLAS_COLUMNS_ARGS(index_t, T);
  void(*diagonals) ZELK_SPBLAS_DIAGONALS_ARGS(index_t, T);
  void(*skyline) ZELK_SPBLAS_SKYLINE_ARGS(index_t, T);
  void(*blocks) ZELK_SPBLAS_BLOCKS_ARGS(index_t, T);
};
template <class T> const conversions<T> zelk;
#define CONVERSIONS(letter, T)                                                                                         \
  template <> inline const conversions<T> zelk<T> = {                                                                  \
      ZELK_SPBLAS(zelk_##letter##dnscsr),          ZELK_SPBLAS(zelk_internal_##letter##csrcoo),                        \
      ZELK_SPBLAS(zelk_internal_##letter##csrcsc), ZELK_SPBLAS(zelk_internal_##letter##csrdia),                        \
      ZELK_SPBLAS(zelk_internal_##letter##csrsky), ZELK_SPBLAS(zelk_internal_##letter##csrbsr)};
CONVERSIONS(s, float)
CONVERSIONS(d, double)
CONVERSIONS(c, zelk_complex_float)
CONVERSIONS(z, zelk_complex_double)

using elements = testing::Types<float, double, zelk_complex_float, zelk_complex_double>;

// For `info` and counts before a call.
constexpr index_t untouched = -55;

// Whether a place lies in the triangle that is asked for: 0 the lower one, 1 the upper one, 2 both.
inline bool in_part(index_t part, int64_t i, int64_t j) { return part == 2 || (part == 0 ? j <= i : j >= i); }

} // namespace zelk::ZELK_WIDTH::test
