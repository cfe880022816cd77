// The direct transforms of whole arrays. See radix/tabled.h for the sums.
#include "kpx/direct.h"

#include "kpx/radix/tabled.h"

namespace zelk {

template <class T, kpx_dir dir>
void kpx_dft_direct_c(const T *src, T *dst, int64_t n, const void *direct_table, void *work) {
  using V = reg<T, 2>;
  // The sums see the data only through these two functions. Both count in complex numbers, hence
  // the factor 2: element 3 lies at src + 6 and is loaded with both its parts in one register.
  transform_tabled_complex<dir>(
      root_table<T>(n, direct_table), work, [=](int64_t k) { return inum<V>{load<V>(src + 2 * k)}; },
      [=](int64_t j, inum<V> y) { store(dst + 2 * j, y.v); });
}

template <class T, kpx_dir dir> void kpx_dft_direct_split(const T *src_re, const T *src_im, T *dst_re, T *dst_im,
                                                          int64_t n, const void *direct_table, void *work) {
  using V = reg<T, 2>;
  transform_tabled_complex<dir>(
      root_table<T>(n, direct_table), work,
      [=](int64_t k) {
        // Joins the parts into the register that interleaved data would give, real part in lane 0,
        // so the same sums serve both layouts.
        return inum<V>{V{load<T>(src_re + k), load<T>(src_im + k)}};
      },
      [=](int64_t j, inum<V> y) {
        // Takes the lanes apart again, in the order in which they were joined.
        store(dst_re + j, T(y.v[0]));
        store(dst_im + j, T(y.v[1]));
      });
}

template <class T, kpx_dir dir>
void kpx_dft_direct_r(const T *src, T *dst, int64_t n, const void *direct_table, void *work) {
  // Indices count single reals here, in the signal and in the paired spectrum alike, so one pair
  // of functions serves both directions.
  transform_tabled_real<dir, 2>(
      root_table<T>(n, direct_table), work, [=](int64_t k) { return load<T>(src + k); },
      [=](int64_t j, T y) { store(dst + j, y); });
}

#define KERNELS(T, dir)                                                                                                \
  template void kpx_dft_direct_c<T, dir>(const T *, T *, int64_t, const void *, void *);                               \
  template void kpx_dft_direct_split<T, dir>(const T *, const T *, T *, T *, int64_t, const void *, void *);           \
  template void kpx_dft_direct_r<T, dir>(const T *, T *, int64_t, const void *, void *);
// Both precisions in both directions: four sets of three kernels.
KERNELS(float, kpx_dir::fwd)
KERNELS(float, kpx_dir::inv)
KERNELS(double, kpx_dir::fwd)
KERNELS(double, kpx_dir::inv)

} // namespace zelk
