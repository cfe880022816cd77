// A square tile of a matrix in registers: a register holds as many elements as the tile has rows. Transposing happens
// on the way in.
#pragma once

#include "simd/reg.h"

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

namespace detail {
template <class T, class V> ZELK_INLINE void interleave(V &a, V &b) {
  const V x = a, y = b;
  if constexpr (sizeof(T) == 4) {
    a = V(_mm256_unpacklo_ps(__m256(x), __m256(y)));
    b = V(_mm256_unpackhi_ps(__m256(x), __m256(y)));
  } else {
    a = V(_mm256_unpacklo_pd(__m256d(x), __m256d(y)));
    b = V(_mm256_unpackhi_pd(__m256d(x), __m256d(y)));
  }
}
} // namespace detail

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
  if constexpr (sizeof(T) == 8) {
    detail::interleave<T>(t.row[0], t.row[1]);
    detail::interleave<T>(t.row[2], t.row[3]);
  } else if constexpr (sizeof(T) == 4) {
#pragma GCC unroll 2
    for (int i = 0; i < w; i += half) {
      detail::interleave<T>(t.row[i], t.row[i + 1]);
      detail::interleave<T>(t.row[i + 2], t.row[i + 3]);
      detail::interleave<double>(t.row[i], t.row[i + 2]);
      detail::interleave<double>(t.row[i + 1], t.row[i + 3]);
      std::swap(t.row[i + 1], t.row[i + 2]);
    }
  }
  return t;
}

} // namespace zelk::trans
