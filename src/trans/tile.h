// A square tile of a matrix in registers: a register holds as many elements as the tile has rows. Transposing happens
// on the way in.
#pragma once

#include "simd/transpose.h"

namespace zelk::trans {

template <class T> inline constexpr int tile_width = 32 / sizeof(T);

template <class T, int rows> struct tile { reg<real_of<T>> row[rows]; };

// `rows` lines as they lie.
template <int rows, class T> ZELK_INLINE tile<T, rows> load_along(const T *p, int64_t ld) {
  tile<T, rows> t;
#pragma GCC unroll 8
  for (int i = 0; i < rows; ++i) t.row[i] = load<reg<real_of<T>>>(p + i * ld);
  return t;
}

// Row i of the result holds element i of every line. A register is loaded from two lines that lie half a tile apart,
// so that all the rest happens within its halves.
template <class T> ZELK_INLINE tile<T, tile_width<T>> load_across(const T *p, int64_t ld) {
  using V = reg<real_of<T>>;
  constexpr int w = tile_width<T>, half = w / 2;
  tile<T, w> t;
#pragma GCC unroll 8
  for (int i = 0; i < w; ++i) {
    const T *low = p + i % half * ld + i / half * half;
    const __m128i first = load<__m128i>(low), second = load<__m128i>(low + half * ld);
    t.row[i] = V(_mm256_inserti128_si256(_mm256_castsi128_si256(first), second, 1));
  }
  transpose_in_halves<parts<T>>(t.row);
  return t;
}

} // namespace zelk::trans
