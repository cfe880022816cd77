// Whole computations with complex data for descriptors with several threads: these share out transforms, or the passes
// of one, among drivers and bodies of the kernel library.
#include "core/dft/share.h"

namespace {

struct complex_kernels {
  int64_t size; // of an element
  dfti_kernel *dfti_node::*kernel;
  int32_t (*driver)(dfti_node *, void *, int64_t, void *);
  int32_t (*driver_out)(dfti_node *, void *, void *, int64_t, void *);
  decltype(zelk_dft_avx2_z2_c_dft) *vectors, *columns;
  decltype(zelk_dft_avx2_z2_c_out_dft) *vectors_out;
  decltype(zelk_dft_avx2_z2_nd_par) *planes;
  decltype(zelk_dft_avx2_z2_nd_out_par) *planes_out;
  decltype(zelk_dft_avx2_z1_nd_par) *lines, *lines_out;
};

// A computation out of place, or with the same input and output.
struct complex_run {
  const complex_kernels &use;
  dfti_node *top;
  void *input, *output, *work;

  bool in_place() const { return input == output && top->placement == DFT_IN_PLACE; }
  int64_t to(const dfti_node *node) const { return in_place() ? node->input_stride : node->output_stride; }

  int32_t transforms() const {
    const int64_t from = top->input_distance, to = in_place() ? from : top->output_distance;
    return share_out(
        top, top->n_transforms, block_of(to, use.size), work, [&](int64_t first, int64_t count, void *area) {
          char *const in = at(input, first * from, use.size), *const out = at(output, first * to, use.size);
          return in_place() ? use.driver(top, in, count, area) : use.driver_out(top, in, out, count, area);
        });
  }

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

  int32_t columns() const {
    dfti_node *const next = top->next;
    const int64_t distance = to(top), step = to(next);
    return share_out(top, top->length, block_of(distance, use.size), work,
                     [&](int64_t first, int64_t count, void *area) {
                       int32_t status = 0;
                       use.columns(at(output, first * distance, use.size), &distance, &step, &count, next->*use.kernel,
                                   top, &status, area);
                       return status;
                     });
  }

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
    const dfti_node *outer = dimension->next ? dimension->next : dimension->prev;
    while (outer->next && outer->next != dimension) outer = outer->next;
    return share_out(top, outer->length, 1, work, [&](int64_t first, int64_t count, void *area) {
      return (in_place() ? use.lines : use.lines_out)(at(output, first * to(outer), use.size), &count,
                                                      &dimension->dim_index, top, dimension->*use.kernel, dimension,
                                                      area);
    });
  }

  // One transform after another, all threads at work on each.
  int32_t passes() {
    dfti_node *last = top->next;
    while (last->next) last = last->next;
    const int64_t from = top->input_distance, to = in_place() ? from : top->output_distance;
    for (int64_t i = 0; i < top->n_transforms; ++i) {
      int32_t status = last == top->next ? rows() : planes(last);
      if (!status && last == top->next) status = columns();
      for (dfti_node *node = top->next->next; node && !status; node = node->next) status = lines(node);
      if (status) return status;
      input = at(input, from, use.size);
      output = at(output, to, use.size);
    }
    return 0;
  }

  int32_t run() {
    const bool enough = top->n_transforms >= top->threads || top->internal_rank == 1;
    return enough ? transforms() : passes();
  }
};

} // namespace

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
