// The chain of nodes behind a descriptor: one for each internal dimension, which the kernel library gives its kernels.
#include <algorithm>
#include <bit>

#include "core/dft/long.h"
#include "core/zelk_core_dft.h"

// The next node of the chain, on the heap as all of them but the first.
static int32_t add_node(dfti_node *last, const dfti_dim &dim) {
  dfti_node *node = nullptr;
  const int32_t status = zelk_dft_avx2_dfti_create_node(&node, last->precision, last->domain, 1, &dim.length, nullptr);
  // Nothing has been linked yet, so a failure leaves the chain ending at `last`.
  if (status) return status;
  node->length = dim.length;
  node->input_stride = dim.input_stride;
  node->output_stride = dim.output_stride;
  node->fwd_scale_d = node->bwd_scale_d = 1; // only the first node scales
  node->fwd_scale_s = node->bwd_scale_s = 1;
  node->prev = last;
  last->next = node;
  return 0;
}

// Works in two passes, as the total and the longest length are known only when all dimensions have
// been seen. A failure returns between them: the nodes added so far stay linked to `top`, without
// their common values.
static int32_t lay_out(dfti_node *top) {
  const dfti_dim *const dims = top->idims.entries;
  int64_t total = dims[0].length, longest = dims[0].length;
  dfti_node *last = top;
  for (int32_t i = 1; i < top->internal_rank; ++i) {
    if (const int32_t status = add_node(last, dims[i])) return status;
    last = last->next;
    total *= dims[i].length;
    longest = std::max(longest, dims[i].length);
  }
  for (dfti_node *node = top; node; node = node->next) {
    node->internal_rank = top->internal_rank;
    // The logarithm rounded down: 3 for a length of 8 and also for 12.
    node->log2_length = std::bit_width(uint64_t(node->length)) - 1;
    // Of the first dimension in every node, not of the node's own: a first length of 8 gives 5.
    node->half_length = dims[0].length / 2 + 1;
    node->total_length = total;
    // For 8 by 6 elements this is 48 / 8 * 5 = 30. The maximum keeps a first length of 0 from
    // dividing by zero.
    node->total_complex_length = total / std::max<int64_t>(1, dims[0].length) * node->half_length;
    node->buffer_length = longest;
  }
  // A single line has nothing to share out.
  if (top->domain == DFT_COMPLEX && top->internal_rank == 1 && top->n_transforms == 1) top->threads = 1;
  return 0;
}

// The commit reads the thread count before it calls the kernel library and hands on that value,
// whatever the call leaves in the node. A long transform is shared out only after a status of 0,
// since it builds on a committed node.
#define CLASS(name, rank)                                                                                              \
  int32_t zelk_dft_threaded_mode_definition_##name##_##rank ZELK_DFT_MODE_ARGS {                                       \
    (void)thread_mode, (void)third, (void)fourth;                                                                      \
    return lay_out(node);                                                                                              \
  }                                                                                                                    \
  int32_t zelk_dft_commit_node_##name##_##rank##_omp(dfti_node *node) {                                                \
    const int32_t threads = node->threads;                                                                             \
    const int32_t status = zelk_dft_avx2_commit_descriptor_core_##name##_##rank(node, nullptr, nullptr, nullptr);      \
    if (!status) share_long_transform(node, threads);                                                                  \
    return status;                                                                                                     \
  }
CLASS(s_c2c, 1d)
CLASS(s_c2c, md)
CLASS(s_r2c, 1d)
CLASS(s_r2c, md)
CLASS(d_c2c, 1d)
CLASS(d_c2c, md)
CLASS(d_r2c, 1d)
CLASS(d_r2c, md)
