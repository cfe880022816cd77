// Runs a mixed-radix plan over complex data. Compiled once for each precision and direction.
#pragma once

#include "kpx/radix/passes.h"

namespace zelk {

// The radices that have passes of their own; all others go to the generic passes, block by block.
template <kpx_dir dir, class T, class Source> static auto first_pass_of(int32_t radix) {
  using pass = void(Source, int32_t, T *, int32_t, int32_t, const int32_t *);
  switch (radix) {
  case 2:
    return (pass *)first_pass<2, dir>;
  case 3:
    return (pass *)first_pass<3, dir>;
  case 4:
    return (pass *)first_pass<4, dir>;
  case 5:
    return (pass *)first_pass<5, dir>;
  case 6:
    return (pass *)first_pass<6, dir>;
  case 7:
    return (pass *)first_pass<7, dir>;
  case 8:
    return (pass *)first_pass<8, dir>;
  case 11:
    return (pass *)first_pass<11, dir>;
  case 13:
    return (pass *)first_pass<13, dir>;
  case 16:
    return (pass *)first_pass<16, dir>;
  }
  return (pass *)nullptr;
}

template <kpx_dir dir, class T, class Out> static auto twiddled_pass_of(int32_t radix) {
  using pass = void(const T *, Out, int32_t, int32_t, const T *);
  switch (radix) {
  case 2:
    return (pass *)twiddled_pass<2, dir>;
  case 3:
    return (pass *)twiddled_pass<3, dir>;
  case 4:
    return (pass *)twiddled_pass<4, dir>;
  case 5:
    return (pass *)twiddled_pass<5, dir>;
  case 7:
    return (pass *)twiddled_pass<7, dir>;
  case 11:
    return (pass *)twiddled_pass<11, dir>;
  case 13:
    return (pass *)twiddled_pass<13, dir>;
  }
  return (pass *)nullptr;
}

template <kpx_dir dir, class T> static void generic_first_pass(interleaved_source<T> src, int32_t stride, T *dst,
                                                               int32_t radix, int32_t count, const void *table,
                                                               void *scratch) {
  kpx_dft_generic_first_pass<T, dir>(src.p, src.p + 1, 2, stride, dst, radix, count, table, scratch);
}
template <kpx_dir dir, class T> static void generic_first_pass(split_source<T> src, int32_t stride, T *dst,
                                                               int32_t radix, int32_t count, const void *table,
                                                               void *scratch) {
  kpx_dft_generic_first_pass<T, dir>(src.re, src.im, 1, stride, dst, radix, count, table, scratch);
}

template <kpx_dir dir, class T, class Source>
static void run_first_pass(const kpx_dft_spec<T> &spec, Source src, T *dst, int32_t blocks, void *scratch) {
  const kpx_dft_factor &last = spec.factors[spec.factor_top];
  const int32_t radix = last.rest, count = last.radix;
  if (auto pass = first_pass_of<dir, T, Source>(radix)) {
    pass(src, last.stride, dst, count, blocks, spec.input_order);
  } else {
    for (int32_t b = 0; b < blocks; ++b) {
      generic_first_pass<dir>(src + spec.input_order[b], last.stride, dst + int64_t(b) * 2 * radix * count, radix,
                              count, spec.factors[spec.factor_top + 1].direct_table, scratch);
    }
  }
}

// From the grouped to the interleaved format, in place.
template <class T> static void interleave_groups(T *x, int64_t n) {
  using H = half_reg<T>;
  for (T *end = x + 2 * n; x != end; x += 2 * group<T>) store(x, alternate(load<H>(x), load<H>(x + group<T>)));
}

template <kpx_dir dir, class T, class Out> static void run_stage(const kpx_dft_spec<T> &spec, int32_t stage,
                                                                 const T *src, Out out, int32_t blocks, void *scratch) {
  const kpx_dft_factor &f = spec.factors[stage];
  if (auto pass = twiddled_pass_of<dir, T, Out>(f.radix)) {
    pass(src, out, f.rest, blocks, static_cast<const T *>(f.twiddles));
  } else if constexpr (std::is_same_v<Out, split_output<T>>) {
    kpx_dft_generic_pass_split<T, dir>(src, out.re, out.im, f.radix, f.rest, f.direct_table, f.twiddles, scratch);
  } else {
    const int64_t size = int64_t(f.radix) * f.rest;
    for (int32_t b = 0; b < blocks; ++b) {
      kpx_dft_generic_pass<T, dir>(src + 2 * b * size, out.to + 2 * b * size, f.radix, f.rest, f.direct_table,
                                   f.twiddles, scratch);
    }
    if constexpr (std::is_same_v<Out, natural_output<T>>) interleave_groups(out.to, blocks * size);
  }
}

// Leaves in dst, in the working format, the transforms that `stage` combines. What fits the cache is swept pass by
// pass; longer transforms are finished one after the other.
template <kpx_dir dir, class T, class Source>
static void prepare_stage(const kpx_dft_spec<T> &spec, int32_t stage, Source src, T *dst, void *scratch) {
  const kpx_dft_factor &f = spec.factors[stage];
  const int32_t top = spec.factor_top;
  if (stage == top) {
    run_first_pass<dir>(spec, src, dst, 1, scratch);
  } else if (int64_t(f.radix) * f.rest > kpx_limits<T>::sweep) {
    for (int32_t r = 0; r < f.radix; ++r) {
      T *row = dst + int64_t(r) * 2 * f.rest;
      prepare_stage<dir>(spec, stage + 1, src + int64_t(r) * f.stride, row, scratch);
      run_stage<dir>(spec, stage + 1, row, work_output<T>{row}, 1, scratch);
    }
  } else {
    run_first_pass<dir>(spec, src, dst, spec.factors[top].batch, scratch);
    for (int32_t k = top; k > stage; --k)
      run_stage<dir>(spec, k, dst, work_output<T>{dst}, spec.factors[k].batch, scratch);
  }
}

// Behind n complex numbers of the work buffer.
template <class T> static void *scratch_behind(void *work, int64_t n) {
  return static_cast<char *>(work) + (2 * n * sizeof(T) + 63) / 64 * 64;
}

template <class T, kpx_dir dir> void kpx_dft_mixed_c(const kpx_dft_spec<T> *spec, const T *src, T *dst, void *work) {
  const kpx_dft_factor &f = spec->factors[0];
  const bool in_place = src == dst;
  T *data = in_place ? static_cast<T *>(work) : dst;
  void *scratch = in_place ? scratch_behind<T>(work, int64_t(f.radix) * f.rest) : work;
  prepare_stage<dir>(*spec, 0, interleaved_source<T>{src}, data, scratch);
  if (kpx_grouped<T>(f.rest))
    run_stage<dir>(*spec, 0, data, natural_output<T>{dst}, 1, scratch);
  else
    run_stage<dir>(*spec, 0, data, work_output<T>{dst}, 1, scratch);
}

template <class T, kpx_dir dir> void kpx_dft_mixed_split(const kpx_dft_spec<T> *spec, const T *src_re, const T *src_im,
                                                         T *dst_re, T *dst_im, void *work) {
  const kpx_dft_factor &f = spec->factors[0];
  void *scratch = scratch_behind<T>(work, int64_t(f.radix) * f.rest);
  prepare_stage<dir>(*spec, 0, split_source<T>{src_re, src_im}, static_cast<T *>(work), scratch);
  run_stage<dir>(*spec, 0, static_cast<const T *>(work), split_output<T>{dst_re, dst_im}, 1, scratch);
}

#define ZELK_KPX_COMPLEX_PLANS(T, dir)                                                                                 \
  template void kpx_dft_mixed_c<T, kpx_dir::dir>(const kpx_dft_spec<T> *, const T *, T *, void *);                     \
  template void kpx_dft_mixed_split<T, kpx_dir::dir>(const kpx_dft_spec<T> *, const T *, const T *, T *, T *, void *);

} // namespace zelk
