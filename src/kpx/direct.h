// Direct transforms of odd lengths, for primes that are too short for Bluestein's method. The tables come from plan.h,
// the work buffer lies at a 32-byte boundary, and the destination may be the source.
#pragma once

#include "kpx/kpx.h"

namespace zelk {

template <class T, kpx_dir dir>
void kpx_dft_direct_c(const T *src, T *dst, int64_t n, const void *direct_table, void *work);
template <class T, kpx_dir dir> void kpx_dft_direct_split(const T *src_re, const T *src_im, T *dst_re, T *dst_im,
                                                          int64_t n, const void *direct_table, void *work);
// A real signal to its paired spectrum, or back.
template <class T, kpx_dir dir>
void kpx_dft_direct_r(const T *src, T *dst, int64_t n, const void *direct_table, void *work);

} // namespace zelk
