// Real cubes and squares of a short edge, unscaled, whose spectrum is complex: rows of n numbers, and of n/2 + 1
// complex ones. Forward the rows come first, backward last.
#include <algorithm>
#include <cstring>

#include "dft/backends.h"
#include "dft/install.h"
#include "dft/share.h"
#include "dft/small/columns.h"
#include "dft/spectrum.h"
#include "frame/work.h"
#include "simd/reg.h"

namespace zelk::dft {

// The engine's spectra have n numbers: X(n/2) comes second for even n, and the others lie one place lower for odd n.
template <class T> static void row_forward(kpx_small_c<T> *row, int64_t n, const T *in, T *out) {
  if (n % 2) {
    row(in, out + 1, T(1));
    store(out, load<T>(out + 1));
  } else {
    row(in, out, T(1));
    store(out + n, load<T>(out + 1));
    store(out + n + 1, T(0));
  }
  store(out + 1, T(0));
}
template <class T> static void row_backward(kpx_small_c<T> *row, int64_t n, T *in, T *out) {
  store(in + 1, load<T>(n % 2 ? in : in + n));
  row(in + n % 2, out, T(1));
}

// Strides of the second and third dimension, of which a square has none.
struct strides {
  int64_t row, plane;
};

template <class T, int rank> static void forward(int64_t n, const T *in, strides from, T *out, strides to) {
  const int64_t half = n / 2 + 1, planes = rank == 3 ? n : 1;
  kpx_small_c<T> *const row = real_row_kernel<T>(n, kpx_dir::fwd);
  column_transform<T> *const columns = column_kernel<T>(n, kpx_dir::fwd);
  for (int64_t i = 0; i < planes; ++i) {
    T *const plane = out + 2 * to.plane * i;
    for (int64_t j = 0; j < n; ++j) row_forward(row, n, in + from.plane * i + from.row * j, plane + 2 * to.row * j);
    columns(plane, to.row, plane, to.row, half);
  }
  for (int64_t j = 0; j < n && rank == 3; ++j) {
    T *const y = out + 2 * to.row * j;
    columns(y, to.plane, y, to.plane, half);
  }
}

// Where rows keep their places, work lies over the output.
template <class T, int rank>
static void backward(int64_t n, const T *in, strides from, T *work, strides at, T *out, strides to) {
  const int64_t half = n / 2 + 1, planes = rank == 3 ? n : 1;
  kpx_small_c<T> *const row = real_row_kernel<T>(n, kpx_dir::inv);
  column_transform<T> *const columns = column_kernel<T>(n, kpx_dir::inv);
  for (int64_t j = 0; j < n; ++j) {
    const T *const x = in + 2 * from.row * j;
    T *const y = work + 2 * at.row * j;
    if (rank == 3)
      columns(x, from.plane, y, at.plane, half);
    else if (x != y)
      std::memcpy(y, x, 2 * half * sizeof(T));
  }
  for (int64_t i = 0; i < planes; ++i) {
    T *const plane = work + 2 * at.plane * i;
    complete_columns(plane, 2 * at.row, n, n);
    columns(plane, at.row, plane, at.row, half);
    for (int64_t j = 0; j < n; ++j) row_backward(row, n, plane + 2 * at.row * j, out + to.plane * i + to.row * j);
  }
}

template <class T, int rank, kpx_dir dir>
static int32_t compute(dfti_node *node, void *input, void *output, void *, void *, dfti_bump_state *) {
  constexpr int in_unit = dir == kpx_dir::fwd ? 1 : 2, out_unit = 3 - in_unit;
  const int64_t n = node->length, planes = rank == 3 ? n : 1;
  const bool in_place = node->placement == DFT_IN_PLACE;
  const T *x = static_cast<const T *>(input) + in_unit * node->input_offset;
  T *const y = static_cast<T *>(in_place ? input : output) + out_unit * node->output_offset;
  const dfti_dim *const dims = node->idims.entries, &last = dims[rank - 1];
  strides from = {dims[1].input_stride, rank == 3 ? last.input_stride : 0};
  const strides to = {dims[1].output_stride, rank == 3 ? last.output_stride : 0};
  int64_t distance = node->input_distance;

  // In place a layout has one direction in which rows keep their places. In the other one they would be written over
  // rows that are still to be read, so these are copied first.
  const bool rows_stay = in_place && in_unit * from.row == out_unit * to.row;
  work<T> copy;
  if (in_place && !rows_stay) {
    const int64_t row = dir == kpx_dir::fwd ? n : n / 2 + 1, numbers = in_unit * row;
    copy = obtain<T>(node->n_transforms * planes * n * numbers);
    if (!copy) return DFT_NO_MEMORY;
    T *next = copy.get();
    for (int64_t t = 0; t < node->n_transforms; ++t)
      for (int64_t i = 0; i < planes; ++i)
        for (int64_t j = 0; j < n; ++j, next += numbers)
          std::memcpy(next, x + in_unit * (distance * t + from.plane * i + from.row * j), numbers * sizeof(T));
    x = copy.get();
    from = {row, row * n};
    distance = row * n * planes;
  }

  const auto run = [=](int64_t first, int64_t end) {
    alignas(64) T memory[dir == kpx_dir::fwd ? 1 : (rank == 3 ? 32 : 1) * 32 * 17 * 2];
    for (int64_t i = first; i < end; ++i) {
      const T *const in = x + in_unit * distance * i;
      T *const out = y + out_unit * node->output_distance * i;
      if constexpr (dir == kpx_dir::fwd)
        forward<T, rank>(n, in, from, out, to);
      else if (rows_stay)
        backward<T, rank>(n, in, from, out, {to.row / 2, to.plane / 2}, out, to);
      else
        backward<T, rank>(n, in, from, memory, {n / 2 + 1, (n / 2 + 1) * n}, out, to);
    }
  };
  if (node->threads > 1) return share_out(node, node->threads, node->n_transforms, 1, run);
  run(0, node->n_transforms);
  return DFT_OK;
}

template <class T, int rank> static int32_t commit(const dfti_bkd *record, dfti_node *node) {
  if (node->domain != DFT_REAL || node->conj_even_storage != DFT_PAIRS || !is_small_cube(node, rank))
    return DFT_DECLINED;
  take_over(record, node);
  node->threads = threads_for_cubes(node, rank, sizeof(T));
  install(node, compute<T, rank, kpx_dir::fwd>, compute<T, rank, kpx_dir::inv>);
  return DFT_OK;
}

template <class T> const dfti_bkd backends<T>::rmd_cube3 = {commit<T, 3>, let_go, nullptr};
template <class T> const dfti_bkd backends<T>::rmd_square2 = {commit<T, 2>, let_go, nullptr};
#define RECORDS(T)                                                                                                     \
  template const dfti_bkd backends<T>::rmd_cube3;                                                                      \
  template const dfti_bkd backends<T>::rmd_square2;
RECORDS(float)
RECORDS(double)

} // namespace zelk::dft
