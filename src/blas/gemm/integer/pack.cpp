/*
 * Copies lines of integers into strips made of four-byte words: for each step along the depth, one
 * word from every line of the strip. Lines that are contiguous in memory move as whole words
 * through a transposition, while lines that lie side by side get their words woven from several
 * columns. Both ways end with a half word or a single byte per line where the depth demands it,
 * and add no padding. Sums are taken from the finished strips by the kernel's tile, with an
 * operator that adds elements in place of products.
 */
#include "blas/gemm/integer/pack.h"

#include <algorithm>

#include "blas/gemm/integer/kernel.h"
#include "simd/transpose.h"

namespace zelk {

namespace {

// Each element on its own, in place of a product.
template <class T> struct element_sum {
  ZELK_INLINE __m256i operator()(__m256i sum, __m256i x, __m256i) const {
    const __m256i ones = _mm256_set1_epi8(1);
    // maddubs takes its first operand as unsigned and its second as signed, so the ones change
    // sides with the type. Two bytes add up to at most 510, which can't saturate 16 bits.
    if (sizeof(T) == 1) x = std::is_signed_v<T> ? _mm256_maddubs_epi16(ones, x) : _mm256_maddubs_epi16(x, ones);
    return _mm256_add_epi32(sum, _mm256_madd_epi16(x, _mm256_set1_epi16(1)));
  }
  // The upper half is undefined after the casts, but these instructions never carry across the
  // halves, and only the lower one is returned.
  ZELK_INLINE __m128i operator()(__m128i sum, __m128i x, __m128i) const {
    return _mm256_castsi256_si128((*this)(_mm256_castsi128_si256(sum), _mm256_castsi128_si256(x), __m256i{}));
  }
};

} // namespace

// The sums of a strip that was packed just now.
template <class T, int width> static void add_up(int64_t depth, const T *strip, int32_t *sums) {
  detail::integer_tile<element_sum<T>, width, 1> tile;
  const char *bytes = reinterpret_cast<const char *>(strip);
  // The strip is passed as the second operand as well, since element_sum ignores that one.
  tile.multiply(depth * sizeof(T), bytes, bytes);
#pragma GCC unroll 3
  for (int i = 0; i < tile.registers; ++i) detail::store_words<tile.width>(sums + i * tile.width, tile.sum[0][i]);
}

// ---- lines that run along the depth: words lie whole in memory, and are transposed ----

template <int bytes, int width> ZELK_INLINE void gather(const char *from, int64_t line, char *to) {
  for (int i = 0; i < width; ++i) std::memcpy(to + i * bytes, from + i * line, bytes);
}

// Here depth and line count bytes, not elements, so one routine serves both element sizes. For
// width 8 and a depth of 42 bytes, the transposition covers 32, then two words and a half word
// follow.
template <int width> static void pack_along(int64_t depth, const char *from, int64_t line, char *to) {
  constexpr int side = width < 8 ? width : 8;
  int64_t p = 0;
  if constexpr (width == 1) {
    std::memcpy(to, from, depth);
    return;
  } else {
    using V = reg<float, side>; // their bits alone count
    const int64_t whole = depth / (4 * side) * (4 * side);
    for (int i = 0; i < width; i += side) {
      // Each pass leaves p at `whole`, which is where the tail below goes on.
      for (p = 0; p < whole; p += 4 * side) {
        V tile[side];
#pragma GCC unroll 8
        for (int j = 0; j < side; ++j) tile[j] = load<V>(from + p + (i + j) * line);
        transpose(tile);
#pragma GCC unroll 8
        // After the transposition, tile[j] holds word j of `side` lines. A step of 4 bytes in
        // depth takes 4 * width bytes of the strip, and line i starts 4 * i bytes into it.
        for (int j = 0; j < side; ++j) store(to + (p + 4 * j) * width + 4 * i, tile[j]);
      }
    }
  }
  for (; depth - p >= 4; p += 4) gather<4, width>(from + p, line, to + p * width);
  if (depth & 2) gather<2, width>(from + p, line, to + p * width);
  p += depth & 2;
  if (depth & 1) gather<1, width>(from + p, line, to + p * width);
}

// ---- lines that lie side by side: words are put together from several columns ----

// So many bytes of memory, a power of two up to 16, in the low end of a register.
template <int bytes> ZELK_INLINE __m128i load_low(const void *p) {
  if constexpr (bytes == 16) return load<__m128i>(p);
  if constexpr (bytes == 8) return _mm_cvtsi64_si128(load<int64_t>(p));
  if constexpr (bytes == 4) return _mm_cvtsi32_si128(load<int32_t>(p));
  if constexpr (bytes == 2) return _mm_cvtsi32_si128(load<uint16_t>(p));
  return _mm_cvtsi32_si128(load<uint8_t>(p));
}
template <int bytes> ZELK_INLINE void store_low(void *p, __m128i x) {
  if constexpr (bytes >= 16)
    store(p, x);
  else if constexpr (bytes == 8)
    store(p, _mm_cvtsi128_si64(x));
  else
    std::memcpy(p, &x, bytes);
}

// Calls body(start, size) for groups of at most `most` lines; sizes are powers of two.
template <int most, int width, class Body> ZELK_INLINE void in_groups(const Body &body, int start = 0) {
  // The largest power of two that still fits comes first and the recursion takes the rest: 6 lines
  // are split into 4 and 2.
  constexpr int size = std::min<int>(most, std::bit_floor(unsigned(width)));
  body(start, std::integral_constant<int, size>{});
  if constexpr (width > size) in_groups<most, width - size>(body, start + size);
}

// One element of each line from each of 1, 2 or 4 columns.
template <class T, int columns, int width> ZELK_INLINE void weave(const T *from, int64_t ld, T *to) {
  using E = reg<T, 16 / sizeof(T)>;
  in_groups<16 / sizeof(T), width>([=](int start, auto size) {
    constexpr int bytes = columns * size * sizeof(T);
    char *const at = reinterpret_cast<char *>(to + start * columns);
    __m128i x[columns];
#pragma GCC unroll 4
    for (int i = 0; i < columns; ++i) x[i] = load_low<size * sizeof(T)>(from + start + i * ld);
    if constexpr (columns == 1) {
      store_low<bytes>(at, x[0]);
      return;
    } else {
      const auto low = [](__m128i a, __m128i b) { return __m128i(alternate_low(E(a), E(b))); };
      const auto high = [](__m128i a, __m128i b) { return __m128i(alternate_high(E(a), E(b))); };
      if constexpr (columns == 2) {
        store_low<bytes>(at, low(x[0], x[1]));
        if constexpr (bytes > 16) store(at + 16, high(x[0], x[1]));
      } else {
        // Four columns occur only with single bytes. Bytes of columns 0 and 1 are paired, as are
        // those of 2 and 3, then the pairs are joined, so that each line gets its four bytes in
        // the order of the columns.
        const __m128i first = low(x[0], x[1]), second = low(x[2], x[3]);
        store_low<bytes>(at, _mm_unpacklo_epi16(first, second));
        if constexpr (bytes > 16) store(at + 16, _mm_unpackhi_epi16(first, second));
        if constexpr (bytes > 32) {
          const __m128i third = high(x[0], x[1]), fourth = high(x[2], x[3]);
          store(at + 32, _mm_unpacklo_epi16(third, fourth));
          store(at + 48, _mm_unpackhi_epi16(third, fourth));
        }
      }
    }
  });
}

template <class T, int width> static void pack_beside(int64_t depth, const T *from, int64_t ld, T *to) {
  constexpr int columns = 4 / sizeof(T);
  int64_t p = 0;
  // Bytes go four columns at a time and 16-bit elements two, which fills a word per line. A depth
  // of 7 bytes is taken as 4, 2 and 1 columns.
  for (; depth - p >= columns; p += columns) weave<T, columns, width>(from + p * ld, ld, to + p * width);
  if (columns > 2 && depth - p >= 2) {
    weave<T, 2, width>(from + p * ld, ld, to + p * width);
    p += 2;
  }
  if (p < depth) weave<T, 1, width>(from + p * ld, ld, to + p * width);
}

template <class T, lie how, int unit>
void pack_integers(int64_t depth, int64_t extent, const T *from, int64_t ld, T *to, int32_t *sums) {
  // Lines side by side share what the processor reads: all of them go through a few columns before the next ones.
  const int64_t step = how == lie::side_by_side && extent > unit ? 8 : depth;
  // Eight columns are two words of bytes or four of 16-bit elements, so only the last step can
  // meet a partial word, and the layout is the same as in a single pass. Contiguous lines are
  // packed in one step, because pack_along knows no starting depth.
  for (int64_t p = 0; p < depth; p += step) {
    for_strips<unit>(extent, [&](int64_t start, auto width) {
      T *const strip = to + start * depth;
      if constexpr (how == lie::side_by_side)
        pack_beside<T, width>(std::min(step, depth - p), from + start + p * ld, ld, strip + p * width);
      else
        pack_along<width>(depth * sizeof(T), reinterpret_cast<const char *>(from + start * ld), ld * sizeof(T),
                          reinterpret_cast<char *>(strip));
    });
  }
  // The sums read the packed strips, so they have to wait until every step is done.
  if (!sums) return;
  for_strips<unit>(extent,
                   [=](int64_t start, auto width) { add_up<T, width>(depth, to + start * depth, sums + start); });
}

#define PACK(T, unit)                                                                                                  \
  template void pack_integers<T, lie::side_by_side, unit>(int64_t, int64_t, const T *, int64_t, T *, int32_t *);       \
  template void pack_integers<T, lie::a_column_apart, unit>(int64_t, int64_t, const T *, int64_t, T *, int32_t *);
// The header only declares the template, so a new pair of element type and unit must be listed
// here.
PACK(int16_t, integer_strip)
PACK(int16_t, integer_strip_vnni)
PACK(int16_t, integer_cols)
PACK(int8_t, integer_strip)
PACK(int8_t, integer_strip_vnni)
PACK(uint8_t, integer_cols)

} // namespace zelk
