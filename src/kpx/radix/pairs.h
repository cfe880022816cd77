// Complex numbers side by side in one register, (re, im), (re, im) ..., as they lie in interleaved arrays. The
// operations are those of cnum (see kpx/butterfly.h), so every butterfly takes either type.
#pragma once

#include "kpx/butterfly.h"

namespace zelk {

template <class V> struct cpairs {
  using real = lane_type<V>;
  V v;
};

namespace detail {
// Flips the signs of the real or of the imaginary parts.
template <bool imaginary, class V> ZELK_INLINE V flip(V v) {
  using word = std::conditional_t<sizeof(lane_type<V>) == 8, int64_t, int32_t>;
  typedef word words __attribute__((vector_size(sizeof(V))));
  const V signs = imaginary ? broadcast_pair<V>(0, -lane_type<V>(0)) : broadcast_pair<V>(-lane_type<V>(0), 0);
  return V(words(v) ^ words(signs));
}

// a * b, with c subtracted in the real lanes and added in the imaginary ones, or the other way round.
template <bool subtract_real, class V> ZELK_INLINE V fma_alternating(V a, V b, V c) {
  if constexpr (sizeof(V) == 8) {
    return fma(a, b, flip<!subtract_real>(c));
  } else if constexpr (sizeof(V) == 32 && lanes<V> == 4) {
    return subtract_real ? V(_mm256_fmaddsub_pd(__m256d(a), __m256d(b), __m256d(c)))
                         : V(_mm256_fmsubadd_pd(__m256d(a), __m256d(b), __m256d(c)));
  } else if constexpr (sizeof(V) == 32) {
    return subtract_real ? V(_mm256_fmaddsub_ps(__m256(a), __m256(b), __m256(c)))
                         : V(_mm256_fmsubadd_ps(__m256(a), __m256(b), __m256(c)));
  } else if constexpr (lanes<V> == 2) {
    return subtract_real ? V(_mm_fmaddsub_pd(__m128d(a), __m128d(b), __m128d(c)))
                         : V(_mm_fmsubadd_pd(__m128d(a), __m128d(b), __m128d(c)));
  } else {
    return subtract_real ? V(_mm_fmaddsub_ps(__m128(a), __m128(b), __m128(c)))
                         : V(_mm_fmsubadd_ps(__m128(a), __m128(b), __m128(c)));
  }
}
} // namespace detail

template <class V> ZELK_INLINE cpairs<V> operator+(cpairs<V> a, cpairs<V> b) { return {a.v + b.v}; }
template <class V> ZELK_INLINE cpairs<V> operator-(cpairs<V> a, cpairs<V> b) { return {a.v - b.v}; }
template <class V> ZELK_INLINE cpairs<V> operator*(lane_type<V> s, cpairs<V> a) { return {broadcast<V>(s) * a.v}; }
template <class V> ZELK_INLINE cpairs<V> fma(lane_type<V> s, cpairs<V> a, cpairs<V> b) {
  return {fma(broadcast<V>(s), a.v, b.v)};
}

template <kpx_dir dir, class V> ZELK_INLINE cpairs<V> turn(cpairs<V> a) {
  return {detail::flip<dir == kpx_dir::fwd>(swap_pairs(a.v))};
}

template <kpx_dir dir, class V> ZELK_INLINE cpairs<V> twiddle(cpairs<V> w, cpairs<V> a) {
  return {detail::fma_alternating<dir == kpx_dir::fwd>(a.v, real_parts(w.v), swap_pairs(a.v) * imaginary_parts(w.v))};
}

} // namespace zelk
