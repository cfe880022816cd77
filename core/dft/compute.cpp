// Whole computations with complex data for descriptors with several threads: these share out transforms, or the passes
// of one, among drivers and bodies of the kernel library.
#include "core/dft/share.h"

namespace {

// What differs between precisions and directions, gathered in a table so that complex_run needs no
// template. Its methods reckon addresses in elements of `size` bytes and fetch a node's kernel
// through the member pointer.
struct complex_kernels {
  int64_t size; // of an element
  dfti_kernel *dfti_node::*kernel;
  int32_t (*driver)(dfti_node *, void *, int64_t, void *);
  int32_t (*driver_out)(dfti_node *, void *, void *, int64_t, void *);
  // Both are called with the same list of arguments: rows() uses the first along the first
  // dimension in place, columns() the second along the second dimension.
  decltype(zelk_dft_avx2_z2_c_dft) *vectors, *columns;
  decltype(zelk_dft_avx2_z2_c_out_dft) *vectors_out;
  decltype(zelk_dft_avx2_z2_nd_par) *planes;
  decltype(zelk_dft_avx2_z2_nd_out_par) *planes_out;
  decltype(zelk_dft_avx2_z1_nd_par) *lines, *lines_out;
  // to[j * step + r * distance] = from[r * ld + j] for n vectors of m elements
  void (*scatter)(int64_t m, int64_t n, const void *from, int64_t ld, void *to, int64_t step, int64_t distance);
};

// A computation out of place, or with the same input and output.
struct complex_run {
  const complex_kernels &use;
  dfti_node *top;
  // passes() moves input and output on from one transform to the next, which is why it and run()
  // aren't const.
  void *input, *output, *work;

  // Equal pointers alone don't suffice: a descriptor set to work out of place keeps its output
  // strides and distances even when both pointers are the same.
  bool in_place() const { return input == output && top->placement == DFT_IN_PLACE; }
  int64_t to(const dfti_node *node) const { return in_place() ? node->input_stride : node->output_stride; }

  // Channels that lie between each other: each goes to a row of its own, and back.
  int32_t channels(char *rows, int64_t ld) const {
    // Three stages: the points are transposed into rows, each row is transformed in place, and the
    // rows are spread to the output. The stages can't be merged, as a row is complete only when
    // every block of points has been copied.
    const int64_t from = top->input_stride, step = to(top), count = top->n_transforms;
    const int64_t distance = in_place() ? top->input_distance : top->output_distance;
    constexpr int64_t block = 1024;
    take_turns(top, top->length, block, nullptr, [&](int64_t first, int64_t some, void *) {
      // Element j of point r goes to rows[j * ld + first + r], so blocks of points fill separate
      // parts of each row.
      use.scatter(count, some, at(input, first * from, use.size), from, at(rows, first, use.size), ld, 1);
      return 0;
    });
    const int32_t status = take_turns(top, count, 1, work, [&](int64_t i, int64_t, void *area) {
      char *const row = at(rows, i * ld, use.size);
      return (top->*use.kernel)(row, row, top, area);
    });
    // Up to here only `rows` has been written, so after a failure the output is as it was.
    if (status) return status;
    return take_turns(top, top->length, block, nullptr, [&](int64_t first, int64_t some, void *) {
      use.scatter(some, count, at(rows, first, use.size), ld, at(output, first * step, use.size), step, distance);
      return 0;
    });
  }

  // Shares out whole transforms in blocks, each with one driver call. Channels with a distance of
  // 1 take the way through rows when the blocks are too few for the threads.
  int32_t transforms() const {
    const int64_t from = top->input_distance, to = in_place() ? from : top->output_distance;
    // Rounded up, so that 10 transforms in blocks of 4 count as 3 blocks.
    const int64_t block = block_of(to, use.size), blocks = (top->n_transforms + block - 1) / block;
    // With 8 threads, 16 transforms and blocks of 4, only 4 threads would get a block; as single
    // rows there is work for all 8. The minimum keeps 3 transforms in 3 blocks out of this, since
    // rows wouldn't occupy more threads either.
    if (top->internal_rank == 1 && from == 1 && blocks < std::min<int64_t>(top->threads, top->n_transforms) &&
        top->workspace != DFT_WORKSPACE_AVOIDED) { // threads would have nothing to do
      // A multiple of 8 that leaves at least 9 elements over: 1024 gives 1040 and 1001 gives 1016.
      const int64_t ld = top->length / 8 * 8 + 16; // not a large power of two
      // Without the memory the computation doesn't fail but goes on to the blocks below.
      if (void *const rows = zelk_serv_allocate(top->n_transforms * ld * use.size, 4096)) {
        const int32_t status = channels(static_cast<char *>(rows), ld);
        zelk_serv_deallocate(rows);
        return status;
      }
    }
    return share_out(top, top->n_transforms, block, work, [&](int64_t first, int64_t count, void *area) {
      char *const in = at(input, first * from, use.size), *const out = at(output, first * to, use.size);
      return in_place() ? use.driver(top, in, count, area) : use.driver_out(top, in, out, count, area);
    });
  }

  // The first pass over two dimensions: transforms along the first, shared out by the index of the
  // second. Out of place it also brings the data to the output, where columns() expects them.
  int32_t rows() const {
    dfti_node *const next = top->next;
    const int64_t step = to(top), distance = to(next);
    return share_out(top, next->length, 1, work, [&](int64_t first, int64_t count, void *area) {
      void *const in = at(input, first * next->input_stride, use.size), *const out =
                                                                            at(output, first * distance, use.size);
      int32_t status = 0;
      if (in_place())
        use.vectors(in, &step, &distance, &count, top->*use.kernel, top, &status, area);
      else
        use.vectors_out(in, out, &top->input_stride, &next->input_stride, &step, &distance, &count, top->*use.kernel,
                        top, &status, area);
      return status;
    });
  }

  // Comes after rows() and touches only the output. The strides change parts: what was the step
  // within a transform is now the distance between two.
  int32_t columns() const {
    dfti_node *const next = top->next;
    const int64_t distance = to(top), step = to(next);
    return share_out(top, top->length, block_of(distance, use.size), work,
                     [&](int64_t first, int64_t count, void *area) {
                       int32_t status = 0;
                       // The kernel belongs to the second dimension, though the node passed along
                       // is the first.
                       use.columns(at(output, first * distance, use.size), &distance, &step, &count, next->*use.kernel,
                                   top, &status, area);
                       return status;
                     });
  }

  // With three or more dimensions this takes the place of rows() and columns(): one call does the
  // first two dimensions for a share of the last one's indices, and moves the data to the output
  // if that is elsewhere.
  int32_t planes(const dfti_node *last) const {
    return share_out(top, last->length, 1, work, [&](int64_t first, int64_t count, void *area) {
      void *const in = at(input, first * last->input_stride, use.size);
      dfti_kernel *const kernel1 = top->*use.kernel, *const kernel2 = top->next->*use.kernel;
      if (in_place()) return use.planes(in, &count, kernel1, kernel2, top, area);
      return use.planes_out(in, at(output, first * last->output_stride, use.size), &count, kernel1, kernel2, top, area);
    });
  }

  // All lines along a dimension from the third on, for a share of the last other one.
  int32_t lines(dfti_node *dimension) const {
    // Of four dimensions, lines along the third are shared out by the fourth, and lines along the
    // fourth by the third. Sharing by the dimension itself would cut its lines apart.
    const dfti_node *outer = dimension->next ? dimension->next : dimension->prev;
    while (outer->next && outer->next != dimension) outer = outer->next;
    return share_out(top, outer->length, 1, work, [&](int64_t first, int64_t count, void *area) {
      // Both variants get the output alone, since planes() has already put the data there.
      return (in_place() ? use.lines : use.lines_out)(at(output, first * to(outer), use.size), &count,
                                                      &dimension->dim_index, top, dimension->*use.kernel, dimension,
                                                      area);
    });
  }

  // One transform after another, all threads at work on each.
  int32_t passes() {
    // There is a second node, because run() sends a single dimension to transforms().
    dfti_node *last = top->next;
    while (last->next) last = last->next;
    const int64_t from = top->input_distance, to = in_place() ? from : top->output_distance;
    for (int64_t i = 0; i < top->n_transforms; ++i) {
      // Two dimensions need rows() and then columns(), and the loop over further nodes is empty.
      // From three on, planes() covers the first two and lines() each of the others.
      int32_t status = last == top->next ? rows() : planes(last);
      if (!status && last == top->next) status = columns();
      for (dfti_node *node = top->next->next; node && !status; node = node->next) status = lines(node);
      if (status) return status;
      // In place both pointers move by the same distance, so they stay equal and in_place() gives
      // the same answer for every transform.
      input = at(input, from, use.size);
      output = at(output, to, use.size);
    }
    return 0;
  }

  int32_t run() {
    // With 8 threads, 8 or more transforms are shared out whole, while 3 of several dimensions go
    // through passes() one by one.
    const bool enough = top->n_transforms >= top->threads || top->internal_rank == 1;
    return enough ? transforms() : passes();
  }
};

} // namespace

// Each use makes one table and two entry points. The one for a single buffer passes `data` as
// input and output, so the placement in the node settles which strides count. The slot is named
// apart from the direction because the node's kernel fields use the short form.
#define COMPLEX(t, T, direction, slot)                                                                                 \
  static constexpr complex_kernels t##direction = {                                                                    \
      sizeof(T),                                                                                                       \
      &dfti_node::kernel_##t##_##slot,                                                                                 \
      zelk_dft_avx2_x##t##direction,                                                                                   \
      zelk_dft_avx2_x##t##direction##_out,                                                                             \
      zelk_dft_avx2_##t##2_c_dft,                                                                                      \
      zelk_dft_avx2_##t##2_r_dft,                                                                                      \
      zelk_dft_avx2_##t##2_c_out_dft,                                                                                  \
      zelk_dft_avx2_##t##2_nd_par,                                                                                     \
      zelk_dft_avx2_##t##2_nd_out_par,                                                                                 \
      zelk_dft_avx2_##t##1_nd_par,                                                                                     \
      zelk_dft_avx2_##t##1_nd_out_par,                                                                                 \
      [](int64_t m, int64_t n, const void *from, int64_t ld, void *to, int64_t step, int64_t distance) {               \
        zelk_dft_avx2_scatter_##t##_##t(m, n, static_cast<const T *>(from), ld, static_cast<T *>(to), step, distance); \
      },                                                                                                               \
  };                                                                                                                   \
  int32_t zelk_dft_compute_##direction##_##t##_par ZELK_DFT_PAR_ARGS {                                                 \
    return complex_run{t##direction, args->node, data, data, work}.run();                                              \
  }                                                                                                                    \
  int32_t zelk_dft_compute_##direction##_##t##_out_par ZELK_DFT_PAR_OUT_ARGS {                                         \
    return complex_run{t##direction, args->node, input, output, work}.run();                                           \
  }
COMPLEX(c, zelk_complex_float, forward, fwd)
COMPLEX(c, zelk_complex_float, backward, bwd)
COMPLEX(z, zelk_complex_double, forward, fwd)
COMPLEX(z, zelk_complex_double, backward, bwd)
