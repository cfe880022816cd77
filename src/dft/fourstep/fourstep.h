// Long transforms of complex data in one dimension, as two dimensions of shorter ones.
#pragma once

#include "kpx/kpx.h"
#include "simd/element.h"
#include "zelk_avx2/dft.h"

namespace zelk::dft {

// Elements of a cache line, and vectors that are moved together.
template <class T> inline constexpr int64_t four_step_group = 64 / sizeof(T);
template <class T> inline constexpr int64_t four_step_block = 4 * four_step_group<T>;

// c(m) = exp(-2 pi i m m / 4n) of a plan, from m = -four_step_group to len1 + len2 - 1. Twiddle factors are products of
// two: exp(-2 pi i jk / n) = c(j + k) conj(c(j - k)).
template <class T> const T *chirp_of(const dfti_4step_data &plan) {
  return static_cast<const T *>(plan.twiddles) + four_step_group<T>;
}

// The node's plan. DFT_NO_FACTORS for prime lengths, DFT_TOO_LONG for factors that no inner descriptor takes. On
// failure there is none.
template <class R> int32_t plan_four_steps(dfti_node *node);

// The node kernels that go with it.
template <class R, kpx_dir dir> int32_t four_steps(const void *input, void *output, dfti_node *node, void *);

} // namespace zelk::dft
