// Power-of-two transforms: the spec that any-length specs and convolutions build on. Sizes, flags, buffers and statuses
// are as for kpx_dft_spec.
#pragma once

#include "kpx/kpx.h"

namespace zelk {

template <class T, kpx_data data>
kpx_status kpx_fft_get_size(int32_t order, int32_t flag, int32_t hint, int32_t *spec, int32_t *init, int32_t *work);
// The spec lies at the first 64-byte boundary of `memory`. `init` may be null where its size is 0.
template <class T, kpx_data data>
kpx_status kpx_fft_init(kpx_fft_spec<T> **spec, int32_t order, int32_t flag, int32_t hint, void *memory, void *init);
template <class T, kpx_data data> kpx_status kpx_fft_get_buf_size(const kpx_fft_spec<T> *spec, int32_t *bytes);

// Real data only: other specs live in memory of their callers.
template <class T> kpx_status kpx_fft_create_r(kpx_fft_spec<T> **spec, int32_t order, int32_t flag, int32_t hint);
template <class T> kpx_status kpx_fft_free_r(kpx_fft_spec<T> *spec);

template <class T, kpx_dir dir> kpx_status kpx_fft_c(const T *src, T *dst, const kpx_fft_spec<T> *spec, void *work);
template <class T, kpx_dir dir> kpx_status kpx_fft_split(const T *src_re, const T *src_im, T *dst_re, T *dst_im,
                                                         const kpx_fft_spec<T> *spec, void *work);
// To the paired layout; back from `paired` or `half`.
template <class T> kpx_status kpx_fft_fwd_r(const T *src, T *dst, const kpx_fft_spec<T> *spec, void *work);
template <class T, kpx_spectrum from>
kpx_status kpx_fft_inv_r(const T *src, T *dst, const kpx_fft_spec<T> *spec, void *work);

// The checks of every compute call, in their order.
template <class Spec, class... T> kpx_status kpx_check(const Spec *spec, int32_t kind, const T *...data) {
  if (!spec) return KPX_NULL_POINTER;
  if (spec->kind != kind) return KPX_WRONG_KIND;
  return (data && ...) ? KPX_OK : KPX_NULL_POINTER;
}

// Reads a normalisation flag for a transform of n points; false unless it is exactly one of the four.
template <class Spec> bool kpx_set_scale(Spec *spec, int32_t flag, int32_t n) {
  using T = decltype(spec->scale);
  if (flag != KPX_SCALE_FWD && flag != KPX_SCALE_INV && flag != KPX_SCALE_BOTH && flag != KPX_SCALE_NONE) return false;
  spec->fwd_scaled = flag == KPX_SCALE_FWD || flag == KPX_SCALE_BOTH;
  spec->inv_scaled = flag == KPX_SCALE_INV || flag == KPX_SCALE_BOTH;
  spec->scale = flag == KPX_SCALE_NONE ? 0 : flag == KPX_SCALE_BOTH ? T(1 / __builtin_sqrt(double(n))) : 1 / T(n);
  return true;
}

// Whether the spec scales in this direction.
template <kpx_dir dir, class Spec> bool kpx_scales(const Spec *spec) {
  return dir == kpx_dir::fwd ? spec->fwd_scaled : spec->inv_scaled;
}

} // namespace zelk
