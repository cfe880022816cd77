// How the results of integer products are rounded and scaled.
#pragma once

#include "simd/reg.h"

namespace zelk {

using four_words = reg<int32_t, 4>;
using four_doubles = reg<double, 4>;

// Up to four integers of a column: `count` is a constant wherever all four are there.
ZELK_INLINE four_words load_some(const int32_t *p, int64_t count) {
  return count == 4 ? load<four_words>(p) : load_part<four_words>(p, count);
}
ZELK_INLINE void store_some(int32_t *p, four_words x, int64_t count) {
  count == 4 ? store(p, x) : store_part(p, x, count);
}

// Calls body(i, count) for fours of n elements, and for the rest.
template <class Body> ZELK_INLINE void in_fours(int64_t n, const Body &body) {
  int64_t i = 0;
  for (; n - i >= 4; i += 4) body(i, 4);
  if (i < n) body(i, n - i);
}

ZELK_INLINE four_doubles to_doubles(four_words x) { return four_doubles(_mm256_cvtepi32_pd(__m128i(x))); }

// Wraps, which plain operators leave undefined.
ZELK_INLINE four_words wrapped_sum(four_words a, four_words b) {
  return four_words(_mm_add_epi32(__m128i(a), __m128i(b)));
}

// To the nearest integer, halves away from 0, saturated; -2^31 for a NaN. What lies just below a half becomes 1: its
// sum with a half is rounded, too. A NaN is kept as the second operand of a minimum.
ZELK_INLINE four_words rounded(four_doubles x) {
  const auto all = [](double value) { return __m256d(broadcast<four_doubles>(value)); };
  const __m256d moved = __m256d(x + flip_signs(broadcast<four_doubles>(0.5), x));
  return four_words(_mm256_cvttpd_epi32(_mm256_max_pd(all(-0x1p31), _mm256_min_pd(all(0x1p31 - 1), moved))));
}

// alpha * sum + beta * old, the latter fused. beta = 0 doesn't look at the old value.
struct integer_scaling {
  double alpha, beta;

  ZELK_INLINE four_doubles operator()(four_doubles sum, const int32_t *old, int64_t count) const {
    sum = broadcast<four_doubles>(alpha) * sum;
    if (beta == 0) return sum;
    return fma(broadcast<four_doubles>(beta), to_doubles(load_some(old, count)), sum);
  }
};

} // namespace zelk
