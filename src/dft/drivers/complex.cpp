// Complex data of any rank: the drivers, which run whole transforms on the calling thread, and the bodies for several.
//
// Rows and columns are transformed plane by plane, while the plane is in the cache, then the higher dimensions one
// after another. What fits the cache as a whole goes dimension by dimension. The first one reads the input, the others
// work in the output.
#include "dft/drivers/complex.h"

#include <algorithm>

#include "dft/engine.h"
#include "dft/lines/lines.h"
#include "dft/node.h"
#include "simd/element.h"

namespace zelk::dft {

namespace {

// Strides of a dimension, or a batch, in the input and in the output. In place they are the same.
struct strides {
  // Counted in elements, not bytes, since they are added to typed pointers.
  int64_t from, to;
};
// Names the array whose strides hold: `input` and `output` use one set for reading and writing
// alike, `both` reads by the input's and writes by the output's.
enum class where { input, output, both };

// With an input stride of 1 and an output stride of 8 the result is {1, 1} for `input`, {8, 8} for
// `output` and {1, 8} for `both`.
strides strides_of(const dfti_node *node, where data) {
  return {data == where::output ? node->output_stride : node->input_stride,
          data == where::input ? node->input_stride : node->output_stride};
}

struct axis {
  int64_t count;
  strides apart;
};

// A computation with a chain of nodes. T is the type of a complex element.
template <class T> struct passes {
  where data;
  void *work;
  axis batch = {1, {}}; // transforms that lie inside each other, and are done together
  // Shared by all the runs of one object, so each thread needs a passes object of its own.
  line_buffer buffer;

  passes(where data, void *work) : data(data), work(work) {}

  // The distance between lines is 0 here, because the axes given to run_grid carry the steps from
  // line to line.
  line_set line(const T *p, int64_t stride, const dfti_node *node) const {
    return lines<T>(p, stride, 0, node->length);
  }

  // Transforms one plane in two steps. kernel1 runs along `node`, once for each index of the next
  // dimension, and carries the data from input to output; kernel2 then runs along the next
  // dimension within the output. The strides come from the caller, so `data` plays no part.
  int32_t plane(const T *input, T *output, strides first, strides second, dfti_kernel *kernel1, dfti_kernel *kernel2,
                dfti_node *node) {
    dfti_node *const next = node->next;
    line_axes rows, columns;
    for (line_axes *all : {&rows, &columns}) all->add(batch.count, batch.apart.from, batch.apart.to);
    rows.add(next->length, second.from, second.to);
    int32_t status =
        run_grid(buffer, {kernel1, node, work}, rows, line(input, first.from, node), line(output, first.to, node));
    // A transform of length 1 leaves its element as it is, so there is no second step.
    if (status || next->length < 2) return status;
    // Drops the axes added above, which had the input's strides. The columns are read from the
    // output, where the rows already are, so each axis now has the output's stride alone.
    columns.used = 0;
    columns.add(batch.count, batch.apart.to);
    columns.add(node->length, first.to);
    return run_grid(buffer, {kernel2, next, work}, columns, line(output, second.to, next));
  }

  // The planes at all indices of the dimensions from the third up to `last`, of which there are `range`.
  int32_t planes(const T *input, T *output, const dfti_node *last, int64_t range, dfti_kernel *kernel1,
                 dfti_kernel *kernel2, dfti_node *top) {
    // The recursion ends at the second dimension, where one call of plane covers the first two.
    // With rank 2 this happens at once, and `range` isn't used.
    if (last == top->next)
      return plane(input, output, strides_of(top, data), strides_of(last, data), kernel1, kernel2, top);
    const strides apart = strides_of(last, data);
    // Only the outermost dimension is cut to `range`; those inside run over their full length.
    // With lengths 8, 6, 5, 4 and a range of 4, plane is called 4 * 5 = 20 times on planes of 8 by
    // 6.
    for (int64_t i = 0; i < range; ++i) {
      const int32_t status =
          planes(input + i * apart.from, output + i * apart.to, last->prev, last->prev->length, kernel1, kernel2, top);
      if (status) return status;
    }
    return DFT_OK;
  }

  // The lines along one dimension for `range` indices of the last other one. The first dimension reads the input.
  int32_t lines_along(const T *input, T *output, dfti_node *dimension, int64_t range, dfti_kernel *kernel,
                      dfti_node *top) {
    const bool first = dimension == top;
    // A later dimension of length 1 has nothing to do. The first one runs even then, because it is
    // the step that brings the data from the input to the output.
    if (!first && dimension->length < 2) return DFT_OK;
    line_axes axes;
    // After the first dimension the data is in the output, so later ones also read with the
    // output's strides.
    const auto add = [&](int64_t count, strides apart) { axes.add(count, first ? apart.from : apart.to, apart.to); };
    add(batch.count, batch.apart);
    for (const dfti_node *node = top; node; node = node->next) {
      if (node == dimension) continue;
      // `range` takes the place of the length of the last dimension other than the transformed
      // one, so that threads can share the work along it. Of three dimensions that is the third
      // for lines along the first or second, and the second for lines along the third.
      const bool last = !node->next || (node->next == dimension && !dimension->next);
      add(last ? range : node->length, strides_of(node, data));
    }
    const strides step = strides_of(dimension, data);
    const line_set to = line(output, step.to, dimension);
    // For later dimensions the same line set is source and target, and `input` isn't touched.
    return run_grid(buffer, {kernel, dimension, work}, axes, first ? line(input, step.from, dimension) : to, to);
  }
};

dfti_node *last_of(dfti_node *node) {
  while (node->next) node = node->next;
  return node;
}

// ---- drivers ----

template <class R> int32_t transform_split(dfti_node *node, const dfti_split &input, const dfti_split &output,
                                           int64_t count, strides step, strides distance, dfti_kernel *kernel,
                                           void *work) {
  // Split data has no path through planes and lines_along, so higher ranks are refused here.
  if (node->internal_rank != 1) return DFT_UNSUPPORTED;
  line_buffer buffer;
  return run_lines(buffer, {kernel, node, work, true}, count,
                   split_lines<R>(input, step.from, distance.from, node->length),
                   split_lines<R>(output, step.to, distance.to, node->length));
}

// Runs `count` whole transforms of any rank. One dimension goes to run_lines with the batch as its
// lines. For more, the first pass of each transform reads the input, and what follows works in the
// output. The first failure ends it and leaves the output half done.
template <class R>
int32_t transform(dfti_node *top, kpx_dir dir, where data, void *input, void *output, int64_t count, void *work) {
  using T = complex_of<R>;
  if (count <= 0) return DFT_OK;
  dfti_kernel *const kernel = complex_kernel<R>(top, dir);
  const strides first = strides_of(top, data);
  // In place the output's distance isn't read, just as strides_of ignores its strides.
  const strides distance = {top->input_distance, data == where::input ? top->input_distance : top->output_distance};
  // With split storage the two pointers lead to dfti_split records, not to the elements
  // themselves.
  if (top->complex_storage == DFT_SPLIT)
    return transform_split<R>(top, *static_cast<dfti_split *>(input), *static_cast<dfti_split *>(output), count, first,
                              distance, kernel, work);

  const T *from = static_cast<const T *>(input);
  T *to = static_cast<T *>(output);
  passes<T> pass(data, work);
  if (!top->next) {
    return run_lines(pass.buffer, {kernel, top, work}, count, lines<T>(from, first.from, distance.from, top->length),
                     lines<T>(to, first.to, distance.to, top->length));
  }
  // Transforms lie inside each other when the step between them is smaller than the first stride
  // in both arrays, as with distance 1 and stride 8. Absolute values are taken because strides may
  // be negative.
  const bool inside = std::abs(distance.from) < std::abs(first.from) && std::abs(distance.to) < std::abs(first.to);
  if (inside) {
    // The batch becomes the innermost axis of every pass, and the loop below then runs once for
    // all transforms together.
    pass.batch = {count, distance};
    count = 1;
  }
  dfti_node *const last = last_of(top);
  // Interleaved transforms count together and others one at a time: a single 64 by 64 transform of
  // float pairs takes 4096 * 8 = 32768 bytes.
  const bool cached = is_small(top, top->total_length * pass.batch.count * int64_t(sizeof(T)));
  for (int64_t i = 0; i < count; ++i) {
    int32_t status = DFT_OK;
    // The planes take care of the first two dimensions, so the loop below starts at the third,
    // which with rank 2 doesn't exist. In the cached case it starts at the first and does them
    // all.
    if (!cached) status = pass.planes(from, to, last, last->length, kernel, complex_kernel<R>(top->next, dir), top);
    for (dfti_node *node = cached ? top : top->next->next; node && !status; node = node->next) {
      // This is the full length of the dimension that lines_along cuts to `range`, so on one
      // thread nothing is left out. For the last dimension it is the one before.
      const int64_t range = node == last ? last->prev->length : last->length;
      status = pass.lines_along(from, to, node, range, complex_kernel<R>(node, dir), top);
    }
    if (status) return status;
    from += distance.from;
    to += distance.to;
  }
  return DFT_OK;
}

// ---- bodies ----

template <class T> int32_t vectors(const void *input, void *output, int64_t count, strides step, strides distance,
                                   dfti_kernel *kernel, dfti_node *node, void *work) {
  line_buffer buffer;
  return run_lines(buffer, {kernel, node, work}, count, lines<T>(input, step.from, distance.from, node->length),
                   lines<T>(output, step.to, distance.to, node->length));
}

// Does the share of one thread: `range` indices of the last dimension, counted from where the
// pointers stand. The fresh passes object gives each call its own buffer, and its batch stays at a
// single transform.
template <class T> int32_t planes(where data, const void *input, void *output, int64_t range, dfti_kernel *kernel1,
                                  dfti_kernel *kernel2, dfti_node *top, void *work) {
  return passes<T>(data, work)
      .planes(static_cast<const T *>(input), static_cast<T *>(output), last_of(top), range, kernel1, kernel2, top);
}

// Works within the output and passes a null input on, so `dimension` must come after `top` in the
// chain. An empty share is a success.
template <class T> int32_t lines_along(where data, void *output, int64_t range, dfti_node *top, dfti_kernel *kernel,
                                       dfti_node *dimension, void *work) {
  if (range <= 0) return DFT_OK;
  return passes<T>(data, work).lines_along(nullptr, static_cast<T *>(output), dimension, range, kernel, top);
}

// `both` is just a filler here, since the strides are passed in and passes::plane doesn't look at
// it.
template <class T> int32_t plane(const void *input, void *output, strides first, strides second, dfti_kernel *kernel1,
                                 dfti_kernel *kernel2, dfti_node *node, void *work) {
  return passes<T>(where::both, work)
      .plane(static_cast<const T *>(input), static_cast<T *>(output), first, second, kernel1, kernel2, node);
}

} // namespace

} // namespace zelk::dft

using namespace zelk::dft;

// The in-place driver passes one array twice and chooses `input`, so the node's output strides and
// distance have no effect there.
#define DRIVERS(t, R, direction, dir)                                                                                  \
  int32_t zelk_dft_avx2_x##t##direction ZELK_DFT_DRIVER_ARGS {                                                         \
    return transform<R>(node, dir, where::input, data, data, count, work);                                             \
  }                                                                                                                    \
  int32_t zelk_dft_avx2_x##t##direction##_out ZELK_DFT_DRIVER_OUT_ARGS {                                               \
    return transform<R>(node, dir, where::both, input, output, count, work);                                           \
  }

// Defines the entry points of one precision on top of the templates above. The _r_dft form
// transforms the columns of a plane: it takes node->next, steps along a column by stride2 and
// moves between columns by stride1. Of the line bodies, the one for separate arrays uses `output`,
// as its data has already been moved there by the planes. Both ignore the index `dimension` and go
// by dimension_node.
#define PRECISION(t, R, T)                                                                                             \
  DRIVERS(t, R, forward, zelk::kpx_dir::fwd)                                                                           \
  DRIVERS(t, R, backward, zelk::kpx_dir::inv)                                                                          \
  int32_t zelk_dft_avx2_x##t##dft2d(void *data, const int64_t *s1, const int64_t *s2, dfti_kernel *kernel1,            \
                                    dfti_kernel *kernel2, dfti_node *node, void *work) {                               \
    return plane<T>(data, data, {*s1, *s1}, {*s2, *s2}, kernel1, kernel2, node, work);                                 \
  }                                                                                                                    \
  int32_t zelk::dft::x##t##dft2d_out(void *input, void *output, const int64_t *s1, const int64_t *s2,                  \
                                     const int64_t *t1, const int64_t *t2, dfti_kernel *kernel1, dfti_kernel *kernel2, \
                                     dfti_node *node, void *work) {                                                    \
    return plane<T>(input, output, {*s1, *t1}, {*s2, *t2}, kernel1, kernel2, node, work);                              \
  }                                                                                                                    \
  void zelk_dft_avx2_##t##2_c_dft ZELK_DFT_VECTORS_ARGS {                                                              \
    *status = vectors<T>(data, data, *count, {*stride, *stride}, {*distance, *distance}, kernel, node, work);          \
  }                                                                                                                    \
  void zelk_dft_avx2_##t##2_c_out_dft ZELK_DFT_VECTORS_OUT_ARGS {                                                      \
    *status = vectors<T>(input, output, *count, {*input_stride, *output_stride}, {*input_distance, *output_distance},  \
                         kernel, node, work);                                                                          \
  }                                                                                                                    \
  void zelk_dft_avx2_##t##2_r_dft ZELK_DFT_COLUMNS_ARGS {                                                              \
    *status = vectors<T>(data, data, *count, {*stride2, *stride2}, {*stride1, *stride1}, kernel, node->next, work);    \
  }                                                                                                                    \
  int32_t zelk_dft_avx2_##t##2_nd_par ZELK_DFT_PLANES_ARGS {                                                           \
    return planes<T>(where::input, data, data, *range, kernel1, kernel2, node, work);                                  \
  }                                                                                                                    \
  int32_t zelk_dft_avx2_##t##2_nd_out_par ZELK_DFT_PLANES_OUT_ARGS {                                                   \
    return planes<T>(where::both, input, output, *range, kernel1, kernel2, node, work);                                \
  }                                                                                                                    \
  int32_t zelk_dft_avx2_##t##1_nd_par ZELK_DFT_LINES_ARGS {                                                            \
    (void)dimension;                                                                                                   \
    return lines_along<T>(where::input, data, *range, node, kernel, dimension_node, work);                             \
  }                                                                                                                    \
  int32_t zelk_dft_avx2_##t##1_nd_out_par ZELK_DFT_LINES_ARGS {                                                        \
    (void)dimension;                                                                                                   \
    return lines_along<T>(where::output, data, *range, node, kernel, dimension_node, work);                            \
  }
// T must be the complex type made of R, because the drivers derive theirs from R while the bodies
// are given T directly.
PRECISION(c, float, zelk_complex_float)
PRECISION(z, double, zelk_complex_double)
