// Complex cubes and squares of a short edge, unscaled: the rows, from the input to the output, then the columns there.
#include <cstring>

#include "dft/backends.h"
#include "dft/install.h"
#include "dft/share.h"
#include "dft/small/columns.h"

namespace zelk::dft {

// Rows that lie a multiple of 4 KiB apart crowd into a part of the first cache. They are copied aside, some columns at
// a time.
template <class T>
static void run_far_columns(column_transform<T> *kernel, int64_t n, T *data, int64_t stride, int64_t columns) {
  // A batch is 256 bytes of each row, 32 columns of float or 16 of double, so even 32 rows fill
  // only 8 KiB of the copy.
  constexpr int64_t some = 128 / sizeof(T);
  // Strides count complex numbers, hence the factor of two. Planes of 32 by 32 complex floats
  // without gaps lie 1024 * 8 = 8192 bytes apart and are copied; those of 16 by 16 lie 2048 bytes
  // apart and are not.
  if (n >= 16 && stride * int64_t(2 * sizeof(T)) % 4096 == 0) {
    alignas(64) T aside[2 * some * 32];
    for (; columns >= some; columns -= some, data += 2 * some) {
      for (int64_t k = 0; k < n; ++k) std::memcpy(aside + 2 * some * k, data + 2 * stride * k, 2 * some * sizeof(T));
      kernel(aside, some, aside, some, some);
      for (int64_t k = 0; k < n; ++k) std::memcpy(data + 2 * stride * k, aside + 2 * some * k, 2 * some * sizeof(T));
    }
  }
  // Takes all columns when the rows aren't far, otherwise those that don't fill a batch. That may
  // be none: 1024 columns of float make 32 full batches, and the kernel is called with a count of
  // 0.
  kernel(data, stride, data, stride, columns);
}

// Entry 0 of dims runs along a row, entry 1 from row to row, entry 2 from plane to plane. Only the
// row kernel reads the input; each later step works in place on the output, so x and y may be the
// same memory.
template <class T, int rank, kpx_dir dir> static void transform(const dfti_dim *dims, const T *in, T *out) {
  const int64_t n = dims[0].length, planes = rank == 3 ? n : 1;
  kpx_small_c<T> *const row = row_kernel<T>(n, dir);
  column_transform<T> *const columns = column_kernel<T>(n, dir);
  for (int64_t i = 0; i < planes; ++i) {
    const T *const x = rank == 3 ? in + 2 * dims[2].input_stride * i : in;
    T *const y = rank == 3 ? out + 2 * dims[2].output_stride * i : out;
    for (int64_t j = 0; j < n; ++j) row(x + 2 * dims[1].input_stride * j, y + 2 * dims[1].output_stride * j, T(1));
    columns(y, dims[1].output_stride, y, dims[1].output_stride, n);
  }
  if constexpr (rank == 3) {
    const int64_t stride = dims[2].output_stride;
    // Rows that touch make a plane one run of n * n columns, which a single call can take. With
    // gaps each row of the planes gets its own call, so that what lies between rows isn't touched.
    const bool without_gaps = dims[1].output_stride == n;
    for (int64_t j = 0; j < (without_gaps ? 1 : n); ++j)
      run_far_columns(columns, n, out + 2 * dims[1].output_stride * j, stride, without_gaps ? n * n : n);
  }
}

template <class T, int rank, kpx_dir dir>
static int32_t compute(dfti_node *node, void *input, void *output, void *, void *, dfti_bump_state *) {
  const T *const x = static_cast<const T *>(input) + 2 * node->input_offset;
  // In place the input's offset serves both sides, and neither output nor output_offset is read.
  T *const y =
      node->placement == DFT_IN_PLACE ? const_cast<T *>(x) : static_cast<T *>(output) + 2 * node->output_offset;
  const auto run = [=](int64_t first, int64_t end) {
    for (int64_t i = first; i < end; ++i)
      transform<T, rank, dir>(node->idims.entries, x + 2 * node->input_distance * i, y + 2 * node->output_distance * i);
  };
  // The unit of sharing is a whole transform, so no two threads work on the same one, and the
  // status of share_out becomes the result.
  if (node->threads > 1) return share_out(node, node->threads, node->n_transforms, 1, run);
  run(0, node->n_transforms);
  return DFT_OK;
}

template <class T, int rank> static int32_t commit(const dfti_bkd *record, dfti_node *node) {
  // Everything that can decline is tested before take_over, so a declined node is left as it was.
  if (node->domain != DFT_COMPLEX || node->complex_storage != DFT_PAIRS || !is_small_cube(node, rank))
    return DFT_DECLINED;
  take_over(record, node);
  // An element is a complex number, two of T. The count is stored in the node because compute
  // reads it there to choose between sharing and a plain loop.
  node->threads = threads_for_cubes(node, rank, 2 * sizeof(T));
  install(node, compute<T, rank, kpx_dir::fwd>, compute<T, rank, kpx_dir::inv>);
  return DFT_OK;
}

template <class T> const dfti_bkd backends<T>::cmd_cube3 = {commit<T, 3>, let_go, nullptr};
template <class T> const dfti_bkd backends<T>::cmd_square2 = {commit<T, 2>, let_go, nullptr};
#define RECORDS(T)                                                                                                     \
  template const dfti_bkd backends<T>::cmd_cube3;                                                                      \
  template const dfti_bkd backends<T>::cmd_square2;
RECORDS(float)
RECORDS(double)

} // namespace zelk::dft
