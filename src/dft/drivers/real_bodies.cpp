// Real data: the bodies for several threads.
#include "dft/drivers/real.h"

namespace zelk::dft {

namespace {

// The line buffer is local to the call, so bodies on different threads share none. Passing one
// line set twice transforms in place.
int32_t run(int64_t count, const line_set &from, const line_set &to, dfti_kernel *kernel, dfti_node *node, void *work) {
  line_buffer buffer;
  return run_lines(buffer, {kernel, node, work}, count, from, to);
}

// ---- vectors, by stride and distance ----

struct spacing {
  // Number j of vector i lies at i * distance + j * step, counted in real numbers by reals and in
  // pairs by half_spectra.
  int64_t step, distance;
};
template <class R> line_set reals(const void *p, spacing s, int64_t n) { return lines<R>(p, s.step, s.distance, n); }
// Doubling turns pairs into real numbers. With n = 8, step 1 and distance 5, a vector has 8 / 2 +
// 1 = 5 pairs and the next one starts 10 numbers later.
template <class R> line_set half_spectra(const void *p, spacing s, int64_t n) {
  return pairs<R>(p, 2 * s.step, 2 * s.distance, n / 2 + 1);
}

// ---- columns of a plane: pairs of numbers in each row ----

// Columns of a packed spectrum, as many steps in a row apart as each has numbers there.
template <class R> line_set packed_columns(const void *p, int64_t stride1, int64_t stride2, const dfti_node *node) {
  // The last argument sets the two numbers of a pair stride1 apart. With stride1 = 3 the first
  // column has them at 0 and 3, the second at 6 and 9.
  return pairs<R>(p, stride2, 2 * stride1, node->next->length, stride1);
}
template <class R> line_set complex_columns(const void *p, int64_t stride1, int64_t stride2, const dfti_node *node) {
  return pairs<R>(p, 2 * stride2, 2 * stride1, node->next->length);
}

// ---- three and more dimensions ----

const dfti_node *last_of(const dfti_node *node) {
  while (node->next) node = node->next;
  return node;
}
// Picks the dimension that threads share out during a pass along `dimension`. It must be another
// one, because lines need their full length: of three dimensions, a pass along the third shares
// the second.
const dfti_node *last_but(const dfti_node *top, const dfti_node *dimension) {
  const dfti_node *const last = last_of(top);
  return last == dimension ? last->prev : last;
}

// Whether real data lie over their spectrum, so that all passes of a backward transform work in place.
bool rows_are_shared(const dfti_node *top) {
  // Input strides count pairs and output strides real numbers, so rows start at the same places
  // only if the latter are twice the former. Rows of 8 numbers with 5 pairs fit with strides 5 and
  // 10, but not with 5 and 8.
  if (top->placement != DFT_IN_PLACE || top->input_stride != 1 || top->output_stride != 1) return false;
  for (const dfti_node *node = top->next; node; node = node->next)
    if (node->output_stride != 2 * node->input_stride) return false;
  return true;
}
// The spectrum between the passes of a backward transform.
template <class R> real_array<R> intermediate(const real_passes<R> &p, void *data) {
  // lines_backward writes this layout and planes_backward reads it, so both have to take it from
  // here. Dense strides come from the full lengths, not from a thread's share, and so agree
  // between threads: 2, 10 and 60 for 8 by 6 by 10.
  return rows_are_shared(p.top) ? p.input(data, 2) : p.dense(data);
}

// Does rows and columns of the planes in one thread's share; lines_forward does the dimensions
// above. real_passes takes `range` for the length of the last dimension, so each_plane visits
// indices 0 to range - 1, and both pointers must already be at the first plane of the share.
template <class R> int32_t planes_forward(void *input, void *output, int64_t range, dfti_node *top, void *work) {
  // An empty share must stop here: a last dimension of length 1 above the second is left out by
  // real_passes, `range` with it, and a plane would be transformed all the same.
  if (range <= 0) return DFT_OK;
  real_passes<R> p(top, 1, work, last_of(top), range);
  return p.each_plane(p.rank, p.input(input, 1), p.output(output, 2),
                      [&](const auto &x, const auto &y) { return p.plane_forward(x, y); });
}

// Finishes a backward transform, columns before rows in each plane. Lines along the last dimension
// cross the planes of all shares, so lines_backward must be done on every thread first.
template <class R> int32_t planes_backward(void *input, void *output, int64_t range, dfti_node *top, void *work) {
  if (range <= 0) return DFT_OK;
  const real_passes<R> p(top, 1, work, last_of(top), range);
  // p holds the share and steps through the planes, while this object transforms one at a time.
  // With rank 2 its staging memory, where needed, covers a single plane: 10 * 6 = 60 numbers for 8
  // by 6.
  real_passes<R> plane(top, 1, work);
  plane.rank = 2;
  // In place the rows between both dimensions are longer than those of the output.
  const bool staged = top->placement == DFT_IN_PLACE && !rows_are_shared(top);
  return p.each_plane(p.rank, intermediate(p, input), p.output(output, 1),
                      [&](const auto &x, const auto &y) { return plane.backward(x, y, staged); });
}

// Runs a line for each pair of a half row and each index of the other dimensions. For 8 by 6 by 10
// along the third, with a share of 2 in the second, these are 5 * 2 = 10 lines of length 10.
template <class R> int32_t lines_along(real_passes<R> &p, const real_array<R> &a, const real_array<R> &b,
                                       dfti_kernel *kernel, dfti_node *dimension) {
  const int k = std::find(p.node, p.node + p.rank, dimension) - p.node;
  if (k == p.rank) { // a length of 1, which was left out: its lines only move
    if (a.p == b.p) return DFT_OK;
    // Borrows the slot behind the kept dimensions, where along finds the node and a stride of 0,
    // enough for a single index. The rank stays, so the other axes are still those that were kept.
    p.node[k] = dimension;
  }
  return p.along(k, a, b, kernel, p.rank);
}

// Works in place on the spectrum that planes_forward left in the output. Before a pass along the
// last dimension all threads must have finished their planes.
template <class R> int32_t lines_forward(void *data, int64_t range, dfti_node *top, dfti_kernel *kernel,
                                         dfti_node *dimension, void *work) {
  if (range <= 0 || dimension->length == 1) return DFT_OK;
  real_passes<R> p(top, 1, work, last_but(top, dimension), range);
  const real_array<R> a = p.output(data, 2);
  return lines_along(p, a, a, kernel, dimension);
}

// Reads with the strides of the input and writes the layout of intermediate. Unlike lines_forward
// it goes on when the length is 1, since the lines may have to move to other memory.
template <class R> int32_t lines_backward(void *input, void *output, int64_t range, dfti_kernel *kernel, dfti_node *top,
                                          dfti_node *dimension, void *work) {
  if (range <= 0) return DFT_OK;
  real_passes<R> p(top, 1, work, last_but(top, dimension), range);
  return lines_along(p, p.input(input, 2), intermediate(p, output), kernel, dimension);
}

} // namespace
} // namespace zelk::dft

using namespace zelk::dft;

// r and c are the letters of real and of complex data.
#define BODIES(r, c, R)                                                                                                \
  void zelk_dft_avx2_##r##c##2_c_dft ZELK_DFT_VECTORS_ARGS {                                                           \
    const int64_t n = node->length, slots = order_of(format_of(node), n).slots;                                        \
    const spacing s = {*stride, *distance};                                                                            \
    *status = run(*count, reals<R>(data, s, n), reals<R>(data, s, slots), kernel, node, work);                         \
  }                                                                                                                    \
  void zelk_dft_avx2_##c##r##2_c_dft ZELK_DFT_VECTORS_ARGS {                                                           \
    const int64_t n = node->length, slots = order_of(kernel_format(node), n).slots;                                    \
    const spacing s = {*stride, *distance};                                                                            \
    *status = run(*count, reals<R>(data, s, slots), reals<R>(data, s, n), kernel, node, work);                         \
  }                                                                                                                    \
  void zelk_dft_avx2_##r##c##2_r_dft ZELK_DFT_COLUMNS_ARGS {                                                           \
    const line_set columns = packed_columns<R>(data, *stride1, *stride2, node);                                        \
    *status = run(*count, columns, columns, kernel, node->next, work);                                                 \
  }                                                                                                                    \
  void zelk_dft_avx2_##c##r##2_r_dft ZELK_DFT_COLUMNS_ARGS {                                                           \
    zelk_dft_avx2_##r##c##2_r_dft(data, stride1, stride2, count, kernel, node, status, work);                          \
  }                                                                                                                    \
  void zelk_dft_avx2_##c##r##2_r_out_dft ZELK_DFT_COLUMNS_OUT_ARGS {                                                   \
    dfti_node *const next = node->next;                                                                                \
    *status = run(*count, packed_columns<R>(input, node->input_stride, next->input_stride, node),                      \
                  packed_columns<R>(output, node->output_stride, next->output_stride, node), kernel, next, work);      \
  }                                                                                                                    \
  void zelk_dft_avx2_##r##r##c##2_c_out_dft ZELK_DFT_VECTORS_OUT_ARGS {                                                \
    const int64_t n = node->length;                                                                                    \
    *status = run(*count, reals<R>(input, {*input_stride, *input_distance}, n),                                        \
                  half_spectra<R>(output, {*output_stride, *output_distance}, n), kernel, node, work);                 \
  }                                                                                                                    \
  void zelk_dft_avx2_##c##c##r##2_c_dft ZELK_DFT_VECTORS_ARGS {                                                        \
    const line_set vectors = reals<R>(data, {*stride, *distance}, node->length);                                       \
    *status = run(*count, vectors, vectors, kernel, node, work);                                                       \
  }                                                                                                                    \
  void zelk_dft_avx2_##c##c##r##2_r_out_dft ZELK_DFT_COLUMNS_OUT_ARGS {                                                \
    dfti_node *const next = node->next;                                                                                \
    const int64_t some = node->length > 2 ? *count : 0; /* shorter spectra have no complex columns */                  \
    *status = run(some, complex_columns<R>(input, node->input_stride, next->input_stride, node),                       \
                  packed_columns<R>(output, node->output_stride, next->output_stride, node), kernel, next, work);      \
  }                                                                                                                    \
  int32_t zelk_dft_avx2_##r##r##c##2_nd_out_par(void *input, void *output, const int64_t *range, dfti_kernel *,        \
                                                dfti_kernel *, dfti_node *node, void *work) {                          \
    return planes_forward<R>(input, output, *range, node, work);                                                       \
  }                                                                                                                    \
  int32_t zelk_dft_avx2_##r##r##c##1_nd_out_par(void *data, const int64_t *range, const int64_t *, dfti_node *node,    \
                                                dfti_kernel *kernel, dfti_node *dimension_node, void *work) {          \
    return lines_forward<R>(data, *range, node, kernel, dimension_node, work);                                         \
  }                                                                                                                    \
  int32_t zelk_dft_avx2_##c##c##r##2_nd_out_par(void *input, void *output, const int64_t *range, dfti_node *node,      \
                                                dfti_node *, void *work) {                                             \
    return planes_backward<R>(input, output, *range, node, work);                                                      \
  }                                                                                                                    \
  int32_t zelk_dft_avx2_##c##c##r##1_nd_out_par(void *input, void *output, const int64_t *range, const int64_t *,      \
                                                dfti_kernel *kernel, dfti_node *node, dfti_node *dimension_node,       \
                                                void *work) {                                                          \
    return lines_backward<R>(input, output, *range, kernel, node, dimension_node, work);                               \
  }
// Vector bodies pass the kernel the node itself, column bodies node->next, whose length the
// columns have. Packed vectors are written forward with the slots of the node's format, but read
// backward with those of the order that the kernel reads. No body adds an offset, so data must
// point to the first vector or column of the share.
BODIES(s, c, float)
BODIES(d, z, double)
