// Passes over real data and their spectra, from which drivers and bodies for several threads are made.
//
// A spectrum lies in complex storage, or packed. Rows are real transforms along the first dimension. Of their spectrum
// the columns X(0) and, for even lengths, X(n/2) are real numbers, all others pairs of them.
//
// Here all strides count real numbers, in complex storage as well.
#pragma once

#include <algorithm>
#include <cstring>

#include "dft/engine.h"
#include "dft/lines/lines.h"
#include "dft/node.h"
#include "dft/spectrum.h"

namespace zelk::dft {

// For nodes whose backward kernel reads another order than their format.
template <class R> int32_t backward_reordered(const void *input, void *output, dfti_node *node, void *work) {
  const int64_t n = node->length, even = n % 2 == 0;
  const auto *const x = anywhere(static_cast<const R *>(input));
  auto *const y = anywhere(static_cast<R *>(output));
  const R first = x[0], last = even ? x[n] : R(0);
  std::memmove(y + 1 + even, x + 2, (n - 1 - even) * sizeof(R));
  y[0] = first;
  if (even) y[1] = last;
  return real_kernel<R>(node, kpx_dir::inv)(y, y, node, work);
}
// Reads the node's format.
template <class R> dfti_kernel *backward_kernel(dfti_node *node) {
  return kernel_format(node) == format_of(node) ? real_kernel<R>(node, kpx_dir::inv) : backward_reordered<R>;
}

// ---- data ----

// Dimensions above the second are left out when their length is 1, so there can't be more.
inline constexpr int most_dimensions = 66;

template <class R> struct real_array {
  R *p;
  int64_t batch;
  int rank;                            // only so many strides are there, and copied, and a 0 behind them
  int64_t stride[most_dimensions + 1]; // in complex storage the first one goes from pair to pair

  real_array(R *p, int64_t batch, int rank) : p(p), batch(batch), rank(rank) { stride[rank] = 0; }
  real_array(const real_array &other) : p(other.p), batch(other.batch), rank(other.rank) {
    std::copy_n(other.stride, rank + 1, stride);
  }

  real_array from(int64_t reals) const {
    real_array other = *this;
    other.p += reals;
    return other;
  }
};

template <class R> struct real_passes {
  dfti_node *top;
  void *work;
  int64_t count; // transforms that are done together
  int rank = 0;
  dfti_node *node[most_dimensions];
  int64_t length[most_dimensions];       // or a thread's share of one
  line_buffer staging = {}, buffer = {}; // the largest is released last: it is the one that the core library keeps
  bool paired;                           // rows, which no threads share out one by one

  // `shared`, if given, is a dimension of which there are only `range` indices.
  real_passes(dfti_node *top, int64_t count, void *work, const dfti_node *shared = nullptr, int64_t range = 0)
      : top(top), work(work), count(count),
        paired(top->inner || (top->next && top->conj_even_storage == DFT_PAIRS &&
                              is_small(top, top->total_length * top->n_transforms * int64_t(sizeof(R))))) {
    for (dfti_node *next = top; next && rank < most_dimensions; next = next->next) {
      if (rank >= 2 && next->length == 1) continue;
      node[rank] = next;
      length[rank++] = next == shared ? range : next->length;
    }
  }

  bool packed() const { return top->conj_even_storage != DFT_PAIRS; }
  int64_t half() const { return top->length / 2 + 1; }

  // An array with the strides of the input or of the output, which count `unit` real numbers.
  real_array<R> input(const void *p, int unit) const {
    real_array<R> a(static_cast<R *>(const_cast<void *>(p)), unit * top->input_distance, rank);
    for (int k = 0; k < rank; ++k) a.stride[k] = unit * node[k]->input_stride;
    return a;
  }
  real_array<R> output(void *p, int unit) const {
    real_array<R> a(static_cast<R *>(p), unit * top->output_distance, rank);
    for (int k = 0; k < rank; ++k) a.stride[k] = unit * node[k]->output_stride;
    return a;
  }
  // Complex storage without gaps.
  real_array<R> dense(void *p) const {
    real_array<R> a(static_cast<R *>(p), 0, rank);
    a.stride[0] = 2;
    int64_t size = 2 * half();
    for (int k = 1; k < rank; ++k) {
      a.stride[k] = size;
      size *= node[k]->length;
    }
    a.batch = size;
    return a;
  }
  // The same in memory of its own; without any, `p` is null.
  real_array<R> stage() {
    real_array<R> a = dense(nullptr);
    a.p = reinterpret_cast<R *>(staging.of_size(a.batch * count * sizeof(R)));
    return a;
  }

  line_axes transforms(const real_array<R> &a, const real_array<R> &b) const {
    line_axes axes;
    axes.add(count, a.batch, b.batch);
    return axes;
  }

  // ---- passes; each may work in place ----

  // Rows of a plane.
  int32_t rows(const real_array<R> &a, const line_set &from, const real_array<R> &b, const line_set &to,
               dfti_kernel *kernel) {
    line_axes axes = transforms(a, b);
    if (rank > 1) axes.add(length[1], a.stride[1], b.stride[1]);
    return run_grid(buffer, {kernel, top, work, false, paired && (count == 1 || rank == 1)}, axes, from, to);
  }

  line_set reals(const real_array<R> &a, int64_t n) const { return lines<R>(a.p, a.stride[0], 0, n); }
  // A row of the spectrum.
  line_set spectrum(const real_array<R> &a) const {
    if (packed()) return reals(a, order_of(format_of(top), top->length).slots);
    return pairs<R>(a.p, a.stride[0], 0, half());
  }

  int32_t rows_forward(const real_array<R> &a, const real_array<R> &b) {
    return rows(a, reals(a, top->length), b, spectrum(b), real_kernel<R>(top, kpx_dir::fwd));
  }
  int32_t rows_backward(const real_array<R> &a, const real_array<R> &b) {
    return rows(a, spectrum(a), b, reals(b, top->length), backward_kernel<R>(top));
  }

  // Complex storage: the lines along dimension k, at the indices of all dimensions below `end`.
  int32_t along(int k, const real_array<R> &a, const real_array<R> &b, dfti_kernel *kernel, int end) {
    line_axes axes = transforms(a, b);
    axes.add(half(), a.stride[0], b.stride[0]);
    for (int i = 1; i < end; ++i)
      if (i != k) axes.add(length[i], a.stride[i], b.stride[i]);
    const int64_t n = node[k]->length;
    return run_grid(buffer, {kernel, node[k], work}, axes, pairs<R>(a.p, a.stride[k], 0, n),
                    pairs<R>(b.p, b.stride[k], 0, n));
  }

  int32_t along(int k, const real_array<R> &a, const real_array<R> &b, kpx_dir dir) {
    return along(k, a, b, complex_kernel<R>(node[k], dir), rank);
  }

  // Calls run(a, b) for all planes of the dimensions below k.
  template <class Run> int32_t each_plane(int k, const real_array<R> &a, const real_array<R> &b, const Run &run) const {
    if (k <= 2) return run(a, b);
    --k;
    for (int64_t i = 0; i < length[k]; ++i) {
      const int32_t status = each_plane(k, a.from(i * a.stride[k]), b.from(i * b.stride[k]), run);
      if (status) return status;
    }
    return DFT_OK;
  }

  // The second dimension of a packed plane, forward.
  int32_t packed_columns_forward(const real_array<R> &b);
  // The second dimension backward, in either storage, into rows in the order that the first kernel reads.
  int32_t columns_backward(const real_array<R> &a, const real_array<R> &b);
  // And these rows.
  int32_t ordered_rows_backward(const real_array<R> &a, const real_array<R> &b) {
    return rows(a, reals(a, order_of(kernel_format(top), top->length).slots), b, reals(b, top->length),
                real_kernel<R>(top, kpx_dir::inv));
  }

  // ---- transforms ----

  int32_t plane_forward(const real_array<R> &a, const real_array<R> &b) {
    const int32_t status = rows_forward(a, b);
    if (status || rank < 2 || node[1]->length < 2) return status;
    return packed() ? packed_columns_forward(b) : along(1, b, b, complex_kernel<R>(node[1], kpx_dir::fwd), 2);
  }
  // `between`, of the same memory as one of them or of its own, takes the rows between both dimensions.
  int32_t plane_backward(const real_array<R> &a, const real_array<R> &between, const real_array<R> &b) {
    if (rank < 2 || node[1]->length < 2) return rows_backward(a, b);
    const int32_t status = columns_backward(a, between);
    return status ? status : ordered_rows_backward(between, b);
  }

  // All dimensions, with a spectrum in complex storage. A transform that is staged has left its input before it writes.
  int32_t forward(const real_array<R> &a, const real_array<R> &b, bool staged);
  int32_t backward(const real_array<R> &a, const real_array<R> &b, bool staged);
};
extern template struct real_passes<float>;
extern template struct real_passes<double>;

} // namespace zelk::dft
