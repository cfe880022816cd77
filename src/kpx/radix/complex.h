// Runs a mixed-radix plan over complex data. Compiled once for each precision and direction.
#pragma once

#include "kpx/radix/passes.h"

namespace zelk {

template <kpx_dir dir, class T, class Source>
static void run_first_pass(const kpx_dft_spec<T> &spec, Source src, T *dst, int32_t blocks) {
  const kpx_dft_factor &last = spec.factors[spec.factor_top];
  const auto pass = [&](const auto &radix) {
    kpx_dft_first_pass<dir>(radix, src, last.stride, dst, last.radix, blocks, spec.input_order);
  };
  with_radix<T, 2, 3, 4, 5, 6, 7, 8, 11, 13, 16>(last.rest, spec.factors[spec.factor_top + 1].direct_table, pass);
}

template <kpx_dir dir, class T, class Out>
static void run_stage(const kpx_dft_spec<T> &spec, int32_t stage, const T *src, Out out, int32_t blocks) {
  const kpx_dft_factor &f = spec.factors[stage];
  const auto pass = [&](const auto &radix) {
    kpx_dft_pass<dir>(radix, src, out, f.rest, blocks, static_cast<const T *>(f.twiddles));
  };
  with_radix<T, 2, 3, 4, 5, 7, 11, 13>(f.radix, f.direct_table, pass);
}

// Leaves in dst, in the working format, the transforms that `stage` combines. What fits the cache is swept pass by
// pass; longer transforms are finished one after the other.
template <kpx_dir dir, class T, class Source>
static void kpx_dft_mixed_rec(const kpx_dft_spec<T> &spec, int32_t stage, Source src, T *dst) {
  const kpx_dft_factor &f = spec.factors[stage];
  const int32_t top = spec.factor_top;
  if (stage == top) {
    run_first_pass<dir>(spec, src, dst, 1);
  } else if (int64_t(f.radix) * f.rest > kpx_limits<T>::sweep) {
    for (int32_t r = 0; r < f.radix; ++r) {
      T *row = dst + int64_t(r) * 2 * f.rest;
      kpx_dft_mixed_rec<dir>(spec, stage + 1, src + int64_t(r) * f.stride, row);
      run_stage<dir>(spec, stage + 1, row, work_output<T>{row}, 1);
    }
  } else {
    run_first_pass<dir>(spec, src, dst, spec.factors[top].batch);
    for (int32_t k = top; k > stage; --k) run_stage<dir>(spec, k, dst, work_output<T>{dst}, spec.factors[k].batch);
  }
}

template <class T, kpx_dir dir> void kpx_dft_mixed_c(const kpx_dft_spec<T> *spec, const T *src, T *dst, void *work) {
  T *data = src == dst ? static_cast<T *>(work) : dst;
  kpx_dft_mixed_rec<dir>(*spec, 0, interleaved_source<T>{src}, data);
  if (kpx_grouped<T>(spec->factors[0].rest))
    run_stage<dir>(*spec, 0, data, natural_output<T>{dst}, 1);
  else
    run_stage<dir>(*spec, 0, data, work_output<T>{dst}, 1);
}

template <class T, kpx_dir dir> void kpx_dft_mixed_split(const kpx_dft_spec<T> *spec, const T *src_re, const T *src_im,
                                                         T *dst_re, T *dst_im, void *work) {
  T *data = static_cast<T *>(work);
  kpx_dft_mixed_rec<dir>(*spec, 0, split_source<T>{src_re, src_im}, data);
  run_stage<dir>(*spec, 0, data, split_output<T>{dst_re, dst_im}, 1);
}

#define ZELK_KPX_COMPLEX_PLANS(T, dir)                                                                                 \
  template void kpx_dft_mixed_c<T, kpx_dir::dir>(const kpx_dft_spec<T> *, const T *, T *, void *);                     \
  template void kpx_dft_mixed_split<T, kpx_dir::dir>(const kpx_dft_spec<T> *, const T *, const T *, T *, T *, void *);

} // namespace zelk
