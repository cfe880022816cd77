// A square tile of a matrix in registers: a register holds as many elements as the tile has rows. Transposing happens
// on the way in.
#pragma once

#include "simd/transpose.h"

namespace zelk {

template <class T> inline constexpr int tile_width = 32 / sizeof(T);

template <class T, int rows> struct tile { reg<real_of<T>> row[rows]; };

// The element so many bytes further on.
template <class T> ZELK_INLINE T *behind(T *p, int64_t bytes) { return (T *)((char *)p + bytes); }

// `rows` lines as they lie, `line` bytes apart.
template <int rows, class T> ZELK_INLINE tile<T, rows> load_along(const T *p, int64_t line) {
  tile<T, rows> t;
#pragma GCC unroll 8
  for (int i = 0; i < rows; ++i) t.row[i] = load<reg<real_of<T>>>(behind(p, i * line));
  return t;
}

// Row i of the result holds element i of every line. A register is loaded from two lines that lie half a tile apart,
// so that all the rest happens within its halves.
template <class T> ZELK_INLINE tile<T, tile_width<T>> load_across(const T *p, int64_t line) {
  using V = reg<real_of<T>>;
  constexpr int w = tile_width<T>, half = w / 2;
  tile<T, w> t;
#pragma GCC unroll 8
  for (int i = 0; i < w; ++i) {
    const T *low = behind(p, i % half * line) + i / half * half;
    const __m128i first = load<__m128i>(low), second = load<__m128i>(behind(low, half * line));
    t.row[i] = V(_mm256_inserti128_si256(_mm256_castsi128_si256(first), second, 1));
  }
  transpose_in_halves<parts<T>>(t.row);
  return t;
}

// Back to where load_across() found them.
template <class T> ZELK_INLINE void store_across(T *p, int64_t line, tile<T, tile_width<T>> t) {
  constexpr int w = tile_width<T>, half = w / 2;
  transpose_in_halves<parts<T>>(t.row);
#pragma GCC unroll 8
  for (int i = 0; i < w; ++i) {
    T *low = behind(p, i % half * line) + i / half * half;
    store(low, low_half(t.row[i]));
    store(behind(low, half * line), high_half(t.row[i]));
  }
}

} // namespace zelk
