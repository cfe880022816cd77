// Rows of a product side by side in registers: what the layouts that keep several rows together have in common.
#pragma once

#include <algorithm>

#include "rounding/steps.h"
#include "simd/width.h"

namespace zelk {

// `height` neighbouring rows of elements of T.
template <class T, int height> struct row_registers {
  static constexpr int width = std::min<int>(height, 32 / sizeof(T)); // rows in a register
  static constexpr int count = height / width;
  using V = reg<real_of<T>, width * parts<T>>;
};

// Asks for what `count` elements will follow some steps later. Hardware does it too, but falls behind with two arrays.
// They pass the caches by, which leaves room for x.
template <int count, class T> ZELK_INLINE void prefetch_ahead(const T *p) {
  constexpr int distance = 256;
#pragma GCC unroll 2
  for (int byte = 0; byte < count * int(sizeof(T)); byte += 64)
    __builtin_prefetch(reinterpret_cast<const char *>(p) + distance + byte, 0, 0);
}

// Elements for the first `rows` rows of a register, all of them unless it's `partial`: zeros in the others, and nothing
// behind them is touched.
template <bool partial, class V, class T> ZELK_INLINE V load_rows(const T *p, int64_t rows) {
  constexpr int64_t width = sizeof(V) / sizeof(T);
  return partial ? load_part<V>(p, std::clamp<int64_t>(rows, 0, width) * parts<T>) : load<V>(p);
}
template <bool partial, class V, class T> ZELK_INLINE void store_rows(T *p, V v, int64_t rows) {
  if (!partial || rows >= int64_t(sizeof(V) / sizeof(T)))
    store(p, v);
  else if (rows > 0)
    store_part(p, v, rows * parts<T>);
}

} // namespace zelk
