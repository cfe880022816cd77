/*
 * Computes the full linear convolution of two real arrays, nx + nh - 1 outputs. kpx_conv_real
 * checks its arguments, takes the longer operand as x, and sends short work to the direct loops
 * and the rest to by_blocks, which multiplies spectra. While nx < 3 * nh one block covers
 * everything; otherwise x is cut into segments that share a single spectrum of h.
 */
#include "kpx/convolution.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "kpx/fft.h"
#include "kpx/services.h"

namespace zelk {

static void direct(const float *x, int32_t nx, const float *h, int32_t nh, float *dst) {
  kpx_conv_direct_s(x, nx, h, nh, dst);
}
static void direct(const double *x, int32_t nx, const double *h, int32_t nh, double *dst) {
  constexpr int32_t chunk = 4096; // of x, so that its outputs stay in the cache for all taps
  // The chunks accumulate, so their outputs must start at zero. Each chunk clears just its `count`
  // new places: the nh - 1 before them already hold sums from the chunk before.
  std::memset(dst, 0, (nh - 1) * sizeof(double));
  for (int64_t p = 0; p < nx; p += chunk) {
    const int32_t count = int32_t(std::min<int64_t>(chunk, nx - p));
    std::memset(dst + p + nh - 1, 0, count * sizeof(double));
    kpx_conv_direct_acc_d(x + p, count, h, nh, dst + p);
  }
}

// Block by block: each segment of x is multiplied by the spectrum of h. A segment begins with the nh - 1 numbers before
// its block, whose outputs wrap around and are dropped. One block may cover everything.
template <class T>
static kpx_status by_blocks(const T *x, int64_t nx, const T *h, int64_t nh, T *dst, int order, int64_t block) {
  kpx_fft_spec<T> *spec;
  kpx_status status = kpx_fft_create_r(&spec, order, KPX_SCALE_INV, 0);
  if (status) return status;
  const int64_t n = int64_t(1) << order, outputs = nx + nh - 1;
  int32_t work_bytes = 0;
  status = kpx_fft_get_buf_size<T, kpx_data::real>(spec, &work_bytes);
  T *a = status ? nullptr : kpx_malloc<T>(2 * n + kpx_round_up(work_bytes) / int64_t(sizeof(T)));
  if (!a) {
    kpx_fft_free_r(spec);
    return status ? status : KPX_OUT_OF_MEMORY;
  }
  T *b = a + n, *work = work_bytes ? b + n : nullptr;
  std::copy_n(h, nh, a);
  std::fill_n(a + nh, n - nh, T(0));
  status = kpx_fft_fwd_r(a, a, spec, work);
  for (int64_t first = 0; first < outputs && !status; first += block) {
    // With nh = 100, n = 512 and block = 413, the segment at first = 413 starts at x[314], and its
    // first 99 results are dropped. The first segment has no history; the zeros behind it take the
    // overhang.
    const int64_t history = first == 0 ? 0 : nh - 1;
    const int64_t count = std::min(history + block, nx - (first - history));
    std::copy_n(x + first - history, count, b);
    std::fill_n(b + count, n - count, T(0));
    status = kpx_fft_fwd_r(b, b, spec, work);
    if (status) break;
    kpx_mul_packed(a, b, int32_t(n));
    status = kpx_fft_inv_r<T, kpx_spectrum::paired>(b, b, spec, work);
    if (!status) std::copy_n(b + history, std::min(block, outputs - first), dst + first);
  }
  kpx_free(a);
  kpx_fft_free_r(spec);
  return status;
}

template <class T> kpx_status kpx_conv_real(const T *src1, int32_t len1, const T *src2, int32_t len2, T *dst) {
  if (!src1 || !src2 || !dst) return KPX_NULL_POINTER;
  if (len1 < 1 || len2 < 1) return KPX_BAD_SIZE;
  const bool swapped = len2 > len1;
  const T *x = swapped ? src2 : src1, *h = swapped ? src1 : src2;
  const int64_t nx = std::max(len1, len2), nh = std::min(len1, len2);
  // As nh <= nx, a sum of at most 512 keeps nh within the 256 taps that kpx_conv_direct_s accepts.
  if (nx + nh <= 512 || nh < 64) {
    direct(x, int32_t(nx), h, int32_t(nh), dst);
    return KPX_OK;
  }
  // The smallest order whose power of two holds n: 512 gives 9, 513 gives 10.
  auto order_for = [](int64_t n) { return int(std::bit_width(uint64_t(n - 1))); };
  if (nx < 3 * nh) {
    const int order = order_for(nx + nh - 1);
    return by_blocks(x, nx, h, nh, dst, order, int64_t(1) << order);
  }
  const int order = order_for(2 * nh) + 1;
  return by_blocks(x, nx, h, nh, dst, order, (int64_t(1) << order) - nh + 1);
}

template kpx_status kpx_conv_real(const float *, int32_t, const float *, int32_t, float *);
template kpx_status kpx_conv_real(const double *, int32_t, const double *, int32_t, double *);

} // namespace zelk
