// Whole power-of-two transforms, unscaled, on the tables of a spec. The order is given apart: the complex part of a
// real transform has one less than its spec. Work buffers lie at 32-byte boundaries, data anywhere.
#pragma once

#include "kpx/fft.h"
#include "kpx/fft_passes.h"

namespace zelk {

// Orders 7 to last_medium_order. `work` holds 2^order complex numbers. The destination may be the source.
template <class T, kpx_dir dir>
void kpx_fft_medium_c(const kpx_fft_spec<T> *spec, const T *src, T *dst, int order, T *work);
template <class T, kpx_dir dir> void kpx_fft_medium_split(const kpx_fft_spec<T> *spec, const T *src_re, const T *src_im,
                                                          T *dst_re, T *dst_im, int order, T *work);

// The rows of a large transform: the input is in reverse bit order already. Interleaved ones end in the working layout.
template <class T, kpx_dir dir> void kpx_fft_large_leaf_c(const kpx_fft_spec<T> *spec, T *row, int order, T *work);
template <class T, kpx_dir dir>
void kpx_fft_large_leaf_split(const kpx_fft_spec<T> *spec, T *row_re, T *row_im, int order, T *work);

// Orders above last_medium_order. These scale as the spec says.
template <class T, kpx_dir dir>
void kpx_fft_large_c(const kpx_fft_spec<T> *spec, const T *src, T *dst, int order, T *work);
template <class T, kpx_dir dir> void kpx_fft_large_split(const kpx_fft_spec<T> *spec, const T *src_re, const T *src_im,
                                                         T *dst_re, T *dst_im, int order, T *work);

} // namespace zelk
