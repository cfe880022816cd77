// The low-precision formats: how their codes become single-precision numbers, all of which is exact, and how halves
// come back, always rounded to nearest.
#pragma once

#include "simd/reg.h"
#include "zelk_avx2/gemm_low.h"

namespace zelk {

using eight_floats = reg<float>;

// Each format widens eight codes, which lie in the low end of the register.

struct half_format {
  using code = zelk_half;
  static ZELK_INLINE eight_floats widen(__m128i codes) { return eight_floats(_mm256_cvtph_ps(codes)); }
};

struct bfloat16_format {
  using code = zelk_bfloat16;
  static ZELK_INLINE eight_floats widen(__m128i codes) {
    return eight_floats(_mm256_slli_epi32(_mm256_cvtepu16_epi32(codes), 16));
  }
};

// The upper byte of a half. The instruction makes signalling NaNs quiet, as every product would.
struct e5m2_format {
  using code = zelk_e5m2;
  static ZELK_INLINE eight_floats widen(__m128i codes) {
    return half_format::widen(_mm_slli_epi16(_mm_cvtepu8_epi16(codes), 8));
  }
};

// Seven bits further up and behind its sign, a code is a half that is 256 times too small. The largest one, 480, would
// be the NaN.
struct e4m3_format {
  using code = zelk_e4m3;
  static ZELK_INLINE eight_floats widen(__m128i codes) {
    const __m128i moved = _mm_slli_epi16(_mm_cvtepi8_epi16(codes), 7);
    const eight_floats x = 256 * half_format::widen(_mm_and_si128(moved, _mm_set1_epi16(int16_t(0xBF80))));
    const __m256 is_nan = _mm256_cmp_ps(__m256(abs(x)), _mm256_set1_ps(480), _CMP_EQ_OQ);
    const __m256 nan = _mm256_castsi256_ps(_mm256_set1_epi32(0x7FF00000));
    return eight_floats(_mm256_or_ps(__m256(x), _mm256_and_ps(is_nan, nan)));
  }
};

ZELK_INLINE __m128i to_halves(eight_floats x) { return _mm256_cvtps_ph(__m256(x), _MM_FROUND_TO_NEAREST_INT); }

// Up to eight elements, with zeros behind them. `count` is a constant wherever all eight are there.
template <class Format> ZELK_INLINE eight_floats load_widened(const typename Format::code *p, int64_t count = 8) {
  __m128i codes{};
  std::memcpy(&codes, p, count * sizeof(*p));
  return Format::widen(codes);
}
ZELK_INLINE void store_halves(zelk_half *p, eight_floats x, int64_t count) {
  const __m128i halves = to_halves(x);
  std::memcpy(p, &halves, count * sizeof(*p));
}

template <class Format> ZELK_INLINE float as_float(const typename Format::code *p) {
  return load_widened<Format>(p, 1)[0];
}
ZELK_INLINE void store_half(zelk_half *p, float x) { store_halves(p, broadcast<eight_floats>(x), 1); }

// Calls body(i, count) for eights of n elements, and for the rest.
template <class Body> ZELK_INLINE void in_eights(int64_t n, const Body &body) {
  int64_t i = 0;
  for (; n - i >= 8; i += 8) body(i, 8);
  if (i < n) body(i, n - i);
}

} // namespace zelk
