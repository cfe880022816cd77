// Tables of the any-length transforms, and the mixed-radix plan. Everything is sampled from one base table of roots,
// which lives only while a spec is initialised.
#pragma once

#include "kpx/radix/factors.h"
#include "kpx/services.h"

namespace zelk {

// The n-th roots of unity: entry k holds cos(2 pi k/n) and -sin(2 pi k/n). Mirrored entries have the same bits.
template <class T> void kpx_dft_base_twiddles(int64_t n, T *table);

// The base table of `n` roots that a spec is built from. Null roots: measure only.
template <class T> struct kpx_roots {
  const T *roots;
  int64_t n;
};

// The direct table (see plan.cpp) of a length that divides the base table's.
template <class T> const void *kpx_dft_direct_table(int64_t length, kpx_roots<T> base, kpx_arena *tables);

// Puts the factors in the order of the stages, and makes their tables. Sets work_size.
template <class T> void kpx_dft_mixed_plan(kpx_dft_spec<T> *spec, int64_t n, kpx_roots<T> base, kpx_arena *tables);

// Specs whose length has neither a plan nor a direct table. `n` is the plan length: half that of even real data.
// `outputs` is how many numbers of a spectrum are needed: n / 2 + 1 of odd real data, n of others.
template <class T> kpx_status kpx_dft_bluestein_init(kpx_dft_spec<T> *spec, int64_t n, int64_t outputs,
                                                     kpx_roots<T> base, kpx_arena *tables, kpx_arena *init);

// Unscaled transforms by Bluestein's method. `work` lies at a 64-byte boundary.
template <class T, kpx_dir dir>
kpx_status kpx_dft_bluestein_c(const kpx_dft_spec<T> *spec, const T *src, T *dst, int64_t n, void *work);
template <class T, kpx_dir dir> kpx_status kpx_dft_bluestein_split(const kpx_dft_spec<T> *spec, const T *src_re,
                                                                   const T *src_im, T *dst_re, T *dst_im, void *work);
// Odd lengths: a real signal to its paired spectrum, or back.
template <class T, kpx_dir dir>
kpx_status kpx_dft_bluestein_r(const kpx_dft_spec<T> *spec, const T *src, T *dst, void *work);

} // namespace zelk
