// Kernels of cubes and squares whose edge is one of 17 lengths: 1 to 16, and 32.
#pragma once

#include "kpx/kpx.h"
#include "zelk_avx2/dft.h"

namespace zelk::dft {

// Whether a node is a cube or a square of such an edge, unscaled and with rows of unit stride. Large cubes are left to
// backends that compute one on several threads.
bool is_small_cube(const dfti_node *node, int rank);
// Each thread has whole transforms, of elements of this size.
int32_t threads_for_cubes(const dfti_node *node, int rank, int64_t size);

// Unscaled transforms along the columns of n rows of complex numbers, which lie side by side. Strides are those from
// row to row. A column's bits don't depend on where it lies. In place, or apart.
template <class T>
using column_transform = void(const T *in, int64_t in_stride, T *out, int64_t out_stride, int64_t columns);
template <class T> column_transform<T> *column_kernel(int64_t n, kpx_dir dir);

// And along a row, by the engine. Real ones give the paired spectrum.
template <class T> kpx_small_c<T> *row_kernel(int64_t n, kpx_dir dir) {
  using kernels = kpx_small_kernels<T>;
  return n == 32 ? kernels::order_c[int(dir)][1][5] : kernels::c[int(dir)][1][n - 1];
}
template <class T> kpx_small_c<T> *real_row_kernel(int64_t n, kpx_dir dir) {
  using kernels = kpx_small_kernels<T>;
  return n == 32 ? kernels::order_r[int(dir)][1][5] : kernels::r[int(dir)][1][n - 1];
}

} // namespace zelk::dft
