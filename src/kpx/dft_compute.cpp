// Transforms of any length. Every path but the powers of two computes unscaled; the factor is applied behind it.
#include "kpx/direct.h"
#include "kpx/fft.h"
#include "kpx/plan.h"
#include "kpx/real_spectrum.h"

namespace zelk {

// `count` is in real numbers, so n complex ones need 2 * n. Call it only behind unscaled paths, or
// the factor is applied twice.
template <kpx_dir dir, class T> static void scale(const kpx_dft_spec<T> *spec, T *x, int64_t count) {
  if (kpx_scales<dir>(spec)) kpx_mul_const(spec->scale, x, count);
}

// The unscaled transform of n complex numbers by the spec's tables.
template <class T, kpx_dir dir>
static kpx_status transform(const kpx_dft_spec<T> *spec, const T *src, T *dst, int32_t n, void *work) {
  // kpx_dft_c handles short lengths itself, so this branch serves the halved length of an even
  // real transform. Index 1 picks the unscaled kernel, and n - 1 is used because the table starts
  // at length 1. For longer n the order of the tests matters: Bluestein's method is what remains
  // when the spec is neither mixed nor has direct twiddles, and it is the one path here that can
  // report a failure.
  if (n <= kpx_longest_small)
    kpx_small_kernels<T>::c[int(dir)][1][n - 1](src, dst, 1);
  else if (spec->is_mixed)
    kpx_dft_mixed_c<T, dir>(spec, src, dst, work);
  else if (spec->direct_twiddles)
    kpx_dft_direct_c<T, dir>(src, dst, n, spec->direct_twiddles, work);
  else
    return kpx_dft_bluestein_c<T, dir>(spec, src, dst, n, work);
  return KPX_OK;
}

template <class T, kpx_dir dir> kpx_status kpx_dft_c(const T *src, T *dst, const kpx_dft_spec<T> *spec, void *work) {
  if (kpx_status status = kpx_check(spec, kpx_dft_kind<T, kpx_data::interleaved>, src, dst)) return status;
  const int32_t n = spec->length;
  if (n <= kpx_longest_small) {
    // The middle index is 0 for the scaled kernel and 1 for the unscaled one, hence the negation.
    // The kernel applies the factor itself, so these lengths return before `scale` and need no
    // work buffer.
    kpx_small_kernels<T>::c[int(dir)][!kpx_scales<dir>(spec)][n - 1](src, dst, spec->scale);
    return KPX_OK;
  }
  const kpx_work buffer(work, spec->work_size);
  if (buffer.missing) return KPX_OUT_OF_MEMORY;
  // Returns at once, because this path deals with the factor itself and must not reach `scale`
  // below.
  if (spec->is_pow2) return kpx_fft_c<T, dir>(src, dst, spec->fft_spec, buffer.start);
  const kpx_status status = transform<T, dir>(spec, src, dst, n, buffer.start);
  // Widened before doubling: from n = 2^30 on, 2 * n no longer fits in 32 bits.
  if (!status) scale<dir>(spec, dst, 2 * int64_t(n));
  return status;
}

// Follows the same choice of paths as kpx_dft_c, but calls the routines for separate parts
// directly, since `transform` takes interleaved numbers only.
template <class T, kpx_dir dir> kpx_status kpx_dft_split(const T *src_re, const T *src_im, T *dst_re, T *dst_im,
                                                         const kpx_dft_spec<T> *spec, void *work) {
  if (kpx_status status = kpx_check(spec, kpx_dft_kind<T, kpx_data::split>, src_re, src_im, dst_re, dst_im))
    return status;
  const int32_t n = spec->length;
  if (n <= kpx_longest_small) {
    kpx_small_kernels<T>::split[int(dir)][!kpx_scales<dir>(spec)][n - 1](src_re, src_im, dst_re, dst_im, spec->scale);
    return KPX_OK;
  }
  const kpx_work buffer(work, spec->work_size);
  if (buffer.missing) return KPX_OUT_OF_MEMORY;
  if (spec->is_pow2) return kpx_fft_split<T, dir>(src_re, src_im, dst_re, dst_im, spec->fft_spec, buffer.start);
  kpx_status status = KPX_OK;
  // Only Bluestein's method sets the status; the other two return nothing, so it keeps its initial
  // KPX_OK for them.
  if (spec->is_mixed)
    kpx_dft_mixed_split<T, dir>(spec, src_re, src_im, dst_re, dst_im, buffer.start);
  else if (spec->direct_twiddles)
    kpx_dft_direct_split<T, dir>(src_re, src_im, dst_re, dst_im, n, spec->direct_twiddles, buffer.start);
  else
    status = kpx_dft_bluestein_split<T, dir>(spec, src_re, src_im, dst_re, dst_im, buffer.start);
  if (!status) {
    // Each part holds n real numbers, so the factor goes over both arrays, n at a time.
    scale<dir>(spec, dst_re, n);
    scale<dir>(spec, dst_im, n);
  }
  return status;
}

// ---- real data ----

// The unscaled transform of an odd number of real points, between the signal and its paired spectrum.
template <class T, kpx_dir dir>
static kpx_status transform_odd(const kpx_dft_spec<T> *spec, const T *src, T *dst, void *work) {
  // Tries the methods in the same order as `transform`. It has no branch for short lengths because
  // both callers finish those before they come here.
  if (spec->is_mixed)
    kpx_dft_mixed_r<T, dir>(spec, src, dst, work);
  else if (spec->direct_twiddles)
    kpx_dft_direct_r<T, dir>(src, dst, spec->length, spec->direct_twiddles, work);
  else
    return kpx_dft_bluestein_r<T, dir>(spec, src, dst, work);
  return KPX_OK;
}

// To the paired layout.
template <class T> static kpx_status forward(const kpx_dft_spec<T> *spec, const T *src, T *dst, void *work) {
  const int32_t n = spec->length;
  if (n <= kpx_longest_small) {
    kpx_small_kernels<T>::r[int(kpx_dir::fwd)][!spec->fwd_scaled][n - 1](src, dst, spec->scale);
    return KPX_OK;
  }
  const kpx_work buffer(work, spec->work_size);
  if (buffer.missing) return KPX_OUT_OF_MEMORY;
  if (spec->is_pow2) return kpx_fft_fwd_r(src, dst, spec->fft_spec, buffer.start);
  kpx_status status;
  // An odd length can't be folded into complex pairs, so it has routines of its own.
  if (n % 2) {
    status = transform_odd<T, kpx_dir::fwd>(spec, src, dst, buffer.start);
  } else {
    // Neighbouring reals are read as one complex number, so n reals become n / 2 points and cost a
    // transform of half the length. kpx_real_post then turns that result, in place, into the
    // spectrum of the real signal; it must not run on the output of a failed transform.
    status = transform<T, kpx_dir::fwd>(spec, src, dst, n / 2, buffer.start);
    if (!status) kpx_real_post(dst, n / 2, spec->real_fwd_twiddles, kpx_real_table::in_order);
  }
  // The paired spectrum takes n reals, as many as the signal. Scaling comes last, so one call
  // serves odd and even lengths.
  if (!status) scale<kpx_dir::fwd>(spec, dst, n);
  return status;
}

// `forward` produces the paired layout whatever `to` is, and kpx_paired_to rearranges it inside
// dst afterwards. A new layout therefore needs no change to the transforms themselves.
template <class T, kpx_spectrum to>
kpx_status kpx_dft_fwd_r(const T *src, T *dst, const kpx_dft_spec<T> *spec, void *work) {
  if (kpx_status status = kpx_check(spec, kpx_dft_kind<T, kpx_data::real>, src, dst)) return status;
  const kpx_status status = forward(spec, src, dst, work);
  if (!status) kpx_paired_to(to, dst, spec->length);
  return status;
}

template <class T, kpx_spectrum from>
kpx_status kpx_dft_inv_r(const T *src, T *dst, const kpx_dft_spec<T> *spec, void *work) {
  if (kpx_status status = kpx_check(spec, kpx_dft_kind<T, kpx_data::real>, src, dst)) return status;
  const int32_t n = spec->length;
  const kpx_work buffer(work, spec->work_size);
  if (buffer.missing) return KPX_OUT_OF_MEMORY;
  // The power of two transform is told the layout and reads src as it is, so it has to branch off
  // before the conversion below.
  if (spec->is_pow2) return kpx_fft_inv_r<T, from>(src, dst, spec->fft_spec, buffer.start);
  // Even lengths above the small ones read either layout.
  if (from == kpx_spectrum::half && (n % 2 || n <= kpx_longest_small)) src = kpx_half_to_paired(src, dst, n);
  // Has to follow the conversion: the kernels read the paired layout, and src may now be the
  // pointer that kpx_half_to_paired returned.
  if (n <= kpx_longest_small) {
    kpx_small_kernels<T>::r[int(kpx_dir::inv)][!spec->inv_scaled][n - 1](src, dst, spec->scale);
    return KPX_OK;
  }
  kpx_status status;
  if (n % 2) {
    status = transform_odd<T, kpx_dir::inv>(spec, src, dst, buffer.start);
  } else {
    // The mirror image of the forward path: kpx_real_pre first folds the spectrum into n / 2
    // complex numbers in dst, and the transform then runs in place there. It gets `from` because
    // src was not converted for these lengths.
    kpx_real_pre(src, dst, n / 2, spec->real_inv_twiddles, kpx_real_table::in_order, from);
    status = transform<T, kpx_dir::inv>(spec, dst, dst, n / 2, buffer.start);
  }
  if (!status) scale<kpx_dir::inv>(spec, dst, n);
  return status;
}

// The templates are defined in this source file, so callers elsewhere can link only to the
// combinations instantiated here.
#define COMPLEX(T, dir)                                                                                                \
  template kpx_status kpx_dft_c<T, dir>(const T *, T *, const kpx_dft_spec<T> *, void *);                              \
  template kpx_status kpx_dft_split<T, dir>(const T *, const T *, T *, T *, const kpx_dft_spec<T> *, void *);
#define REAL(function, T, layout)                                                                                      \
  template kpx_status function<T, layout>(const T *, T *, const kpx_dft_spec<T> *, void *);
// The forward transform comes in three layouts, the inverse in two: there is no instance that
// reads packed input.
#define EACH_TYPE(T)                                                                                                   \
  COMPLEX(T, kpx_dir::fwd)                                                                                             \
  COMPLEX(T, kpx_dir::inv)                                                                                             \
  REAL(kpx_dft_fwd_r, T, kpx_spectrum::paired)                                                                         \
  REAL(kpx_dft_fwd_r, T, kpx_spectrum::packed)                                                                         \
  REAL(kpx_dft_fwd_r, T, kpx_spectrum::half)                                                                           \
  REAL(kpx_dft_inv_r, T, kpx_spectrum::paired)                                                                         \
  REAL(kpx_dft_inv_r, T, kpx_spectrum::half)
EACH_TYPE(float)
EACH_TYPE(double)

} // namespace zelk
