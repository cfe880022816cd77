// Rows of a product side by side in registers: what the layouts that keep several rows together have in common.
#pragma once

#include <algorithm>

#include "rounding/steps.h"
#include "rounding/vector_sum.h"
#include "simd/width.h"
#include "storage/row_terms.h"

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

// All elements of a register added, the upper half onto the lower half until one is left.
template <class T, class V> ZELK_INLINE T fold_all(V v) {
  if constexpr (lanes<V> == parts<T>)
    return std::bit_cast<T>(v);
  else
    return fold_all<T>(fold(v));
}

// The same for the rows of a whole slice. Four single numbers meet as neighbours.
template <class T, class V, int count> ZELK_INLINE T fold_rows(const V (&rows)[count]) {
  V sums[count];
#pragma GCC unroll 4
  for (int r = 0; r < count; ++r) sums[r] = rows[r];
#pragma GCC unroll 2
  for (int half = count / 2; half > 0; half /= 2) {
#pragma GCC unroll 2
    for (int r = 0; r < half; ++r) sums[r] += sums[r + half];
  }
  if constexpr (std::is_same_v<T, float> && lanes<V> == 8)
    return fold_neighbours(fold(sums[0]));
  else if constexpr (std::is_same_v<T, float>)
    return fold_neighbours(sums[0]);
  else
    return fold_all<T>(sums[0]);
}

} // namespace zelk

namespace zelk::ZELK_WIDTH {

// The elements of x that one column step needs.
template <bool partial, class V, class T> ZELK_INLINE V gather_rows(const T *x, const index_t *columns, int64_t rows) {
  constexpr int width = sizeof(V) / sizeof(T);
  if constexpr (partial) {
    T elements[width] = {};
    for (int r = 0; r < std::min<int64_t>(rows, width); ++r) elements[r] = load<T>(x + load<index_t>(columns + r));
    return load<V>(elements);
  } else {
    return gather<part::all, V>(anywhere(x), anywhere(columns), 0);
  }
}

} // namespace zelk::ZELK_WIDTH
