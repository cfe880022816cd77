// The micro-kernels of integer products. They see bytes: a packed panel of 16-bit numbers, k deep, is one of 8-bit
// numbers with twice the depth.
//
// A panel is cut into strips of lines (rows of op(A), or columns of op(B)) as for_strips() does it. A strip holds the
// first 4 bytes of each of its lines, then the next 4 of each, and so on, at the end 2 and then 1, as the depth has
// them. Nothing is filled up: the strip that begins at line i begins at byte i * depth.
//
// This header is compiled for processors with and without AVX-VNNI. What doesn't depend on a type of its own in each
// file must be inlined always, or the linker would keep one copy for both.
#pragma once

#include "blas/gemm/traits.h"

namespace zelk {

// A block of C: m rows, n columns.
struct integer_block {
  int64_t m, n;
  int32_t *c;
  int64_t ldc;
};

// C := A * B + rows + cols, or with `adds` C := C + that: rows[i] belongs to all of row i, cols[j] to column j. All
// sums wrap. `depth` counts bytes.
#define ZELK_INTEGER_KERNEL_ARGS                                                                                       \
  (const integer_block &to, int64_t depth, const char *a, const char *b, const int32_t *rows, const int32_t *cols,     \
   bool adds)
using integer_kernel = void ZELK_INTEGER_KERNEL_ARGS;

inline constexpr int integer_strip = 16, integer_strip_vnni = 24, integer_cols = 4;

// The first two are for strips of 16 rows, the others for 24.
integer_kernel multiply_s16, multiply_s8u8, multiply_s16_vnni, multiply_s8u8_vnni;

namespace detail {

// ---- registers of 4-byte words, some of them for strips of fewer lines than the smallest has ----

template <int rows> ZELK_INLINE auto no_words() {
  if constexpr (rows >= 8)
    return __m256i{};
  else
    return __m128i{};
}

ZELK_INLINE __m256i integer_sum(__m256i a, __m256i b) { return _mm256_add_epi32(a, b); }
ZELK_INLINE __m128i integer_sum(__m128i a, __m128i b) { return _mm_add_epi32(a, b); }
template <class V> ZELK_INLINE V all_words(int32_t x) {
  if constexpr (sizeof(V) == 32)
    return _mm256_set1_epi32(x);
  else
    return _mm_set1_epi32(x);
}

// `count` words, each from `bytes` bytes of memory with zeros above them.
template <int count, int bytes> ZELK_INLINE auto load_words(const char *p) {
  if constexpr (count == 8) {
    if constexpr (bytes == 4)
      return load<__m256i>(p);
    else if constexpr (bytes == 2)
      return _mm256_cvtepu16_epi32(load<__m128i>(p));
    else
      return _mm256_cvtepu8_epi32(_mm_cvtsi64_si128(load<int64_t>(p)));
  } else {
    __m128i x;
    if constexpr (count * bytes == 16)
      x = load<__m128i>(p);
    else if constexpr (count * bytes == 8)
      x = _mm_cvtsi64_si128(load<int64_t>(p));
    else if constexpr (count * bytes == 4)
      x = _mm_cvtsi32_si128(load<int32_t>(p));
    else if constexpr (count * bytes == 2)
      x = _mm_cvtsi32_si128(load<uint16_t>(p));
    else
      x = _mm_cvtsi32_si128(load<uint8_t>(p));
    return bytes == 4 ? x : bytes == 2 ? _mm_cvtepu16_epi32(x) : _mm_cvtepu8_epi32(x);
  }
}

template <int count, class V> ZELK_INLINE void store_words(int32_t *p, V x) {
  if constexpr (count * 4 == sizeof(V))
    store(p, x);
  else if constexpr (count == 2)
    store<int64_t>(p, _mm_cvtsi128_si64(x));
  else
    store<int32_t>(p, _mm_cvtsi128_si32(x));
}

template <int bytes> ZELK_INLINE int32_t load_word(const char *p) {
  if constexpr (bytes == 4)
    return load<int32_t>(p);
  else if constexpr (bytes == 2)
    return load<uint16_t>(p);
  else
    return load<uint8_t>(p);
}

// ---- one tile ----

template <class Dot, int rows, int cols> struct integer_tile {
  using V = decltype(no_words<rows>());
  static constexpr int width = rows < 8 ? rows : 8, registers = rows / width;

  V sum[cols][registers];

  // One word of every line, of which the panels have so many bytes.
  template <int bytes> ZELK_INLINE void add(const Dot &dot, const char *a, const char *b) {
    V from_a[registers];
#pragma GCC unroll 3
    for (int i = 0; i < registers; ++i) from_a[i] = load_words<width, bytes>(a + i * width * bytes);
#pragma GCC unroll 4
    for (int j = 0; j < cols; ++j) {
      const V from_b = all_words<V>(load_word<bytes>(b + j * bytes));
#pragma GCC unroll 3
      for (int i = 0; i < registers; ++i) sum[j][i] = dot(sum[j][i], from_a[i], from_b);
    }
  }

  ZELK_INLINE void multiply(int64_t depth, const char *a, const char *b) {
    const Dot dot;
#pragma GCC unroll 4
    for (int j = 0; j < cols; ++j) {
#pragma GCC unroll 3
      for (int i = 0; i < registers; ++i) sum[j][i] = V{};
    }
#pragma GCC unroll 4
    for (int64_t words = depth / 4; words > 0; --words, a += 4 * rows, b += 4 * cols) add<4>(dot, a, b);
    if (depth & 2) {
      add<2>(dot, a, b);
      a += 2 * rows;
      b += 2 * cols;
    }
    if (depth & 1) add<1>(dot, a, b);
  }

  ZELK_INLINE void finish(int32_t *c, int64_t ldc, const int32_t *of_rows, const int32_t *of_cols, bool adds) {
#pragma GCC unroll 4
    for (int j = 0; j < cols; ++j) {
      const V of_column = all_words<V>(of_cols[j]);
#pragma GCC unroll 3
      for (int i = 0; i < registers; ++i) {
        const auto words_at = [i](const int32_t *p) {
          return load_words<width, 4>(reinterpret_cast<const char *>(p + i * width));
        };
        V x = integer_sum(integer_sum(sum[j][i], of_column), words_at(of_rows));
        if (adds) x = integer_sum(x, words_at(c + j * ldc));
        store_words<width>(c + j * ldc + i * width, x);
      }
    }
  }
};

} // namespace detail

template <class Dot, int height, int width>
[[gnu::noinline]] void multiply_tile(int64_t depth, const char *a, const char *b, int32_t *c, int64_t ldc,
                                     const int32_t *rows, const int32_t *cols, bool adds) {
  detail::integer_tile<Dot, height, width> tile;
  tile.multiply(depth, a, b);
  tile.finish(c, ldc, rows, cols, adds);
}

// The whole kernel. Dot, a type that no other file knows, says how the products of the bytes in a word join its sum:
// dot(sum, words of A, words of B).
template <class Dot, int strip> void multiply_integers ZELK_INTEGER_KERNEL_ARGS {
  for_strips<strip>(to.m, [&](int64_t i, auto height) {
    for_strips<integer_cols>(to.n, [&](int64_t j, auto width) {
      multiply_tile<Dot, height, width>(depth, a + i * depth, b + j * depth, to.c + i + j * to.ldc, to.ldc, rows + i,
                                        cols + j, adds);
    });
  });
}

} // namespace zelk
