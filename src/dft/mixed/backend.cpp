// What the descriptor sees of the backend: commit, computation, release.
#include <algorithm>

#include "dft/backends.h"
#include "dft/install.h"
#include "dft/mixed/plan.h"
#include "dft/node.h"

namespace zelk::dft {

// Accepts at most one batch axis, with neighbouring transforms one element apart on both sides,
// since the passes load a group's transforms side by side.
static bool takes(const dfti_node *node) {
  mixed_factors factors;
  const int64_t length = node->idims.entries[0].length;
  return node->domain == DFT_COMPLEX && node->complex_storage == DFT_PAIRS && node->idims.count <= 1 &&
         node->ibatch.count == 1 && node->ibatch.entries[0].input_stride == 1 &&
         node->ibatch.entries[0].output_stride == 1 &&
         (find_mixed_factors(length, &factors) || (node->inner && has_single_pass<float>(length)));
}

// Working memory up to this size lies on the stack.
static constexpr int64_t stack_bytes = 64 << 10;

template <class T>
static int32_t compute(dfti_node *node, void *input, void *output, dfti_bump_state *cursor, bool backward) {
  constexpr int64_t width = dft_group<T>;
  const auto &plan = *static_cast<const mixed_plan<T> *>(node->plan);
  // Rounded up: were the width 8, 20 transforms would make 3 groups, the last of 4.
  const int64_t groups = (plan.transforms + width - 1) / width;
  if (groups < 1) return DFT_OK;
  const T *in = static_cast<const T *>(input) + 2 * node->input_offset;
  // In place, results go back to the input's offset; the output's offset counts only for a
  // separate array.
  T *out = static_cast<T *>(input) + 2 * node->input_offset;
  if (output && output != input) out = static_cast<T *>(output) + 2 * node->output_offset;

  // An arena hands out its pieces to one thread.
  const bool alone = cursor || is_small(node, plan.transforms * plan.length * int64_t(2 * sizeof(T)));
  const int64_t threads = alone ? 1 : std::max(node->threads, 1), blocks = std::min(threads, groups);
  const int64_t bytes = working_numbers(plan) * int64_t(sizeof(T));
  alignas(4096) char stack[stack_bytes];
  T *working = reinterpret_cast<T *>(stack);
  void *memory = nullptr;
  // The input must be another array, because the first pass fills the rows while later input is
  // still unread.
  if (out != in && groups == 1 && plan.out_stride == width) {
    working = out; // it is laid out like working memory
  } else if (blocks > 1 ? bytes > 0 : bytes > stack_bytes) {
    // Several blocks come here at any size above zero, since each team works at its own multiple
    // of the block size; a single one comes only above 64 KiB.
    memory = get_memory(blocks * bytes, 4096, cursor);
    if (!memory) return DFT_NO_MEMORY;
    working = static_cast<T *>(memory);
  }
  mixed_task<T> task = {&plan, backward, in, out, working, blocks};
  // One team of one member never waits for others, so it needs no barrier.
  const int32_t status = threads == 1 ? transform_mixed<T>(nullptr, 1, 0, 1, 0, &task)
                                      : node->services->parallel_groups(nullptr, node->thread_limit, threads, groups,
                                                                        transform_mixed<T>, &task);
  if (memory) release(memory, cursor);
  return status;
}

// Binds the direction at compile time, so that each direction has a kernel of its own to install;
// the two unnamed pointers are ignored.
template <class T, bool backward>
static int32_t compute(dfti_node *node, void *input, void *output, void *, void *, dfti_bump_state *cursor) {
  return compute<T>(node, input, output, cursor, backward);
}

template <class T> static int32_t commit(const dfti_bkd *record, dfti_node *node) {
  // Declining comes first and leaves the node as it was, with any earlier plan intact.
  if (!takes(node)) return DFT_DECLINED;
  // An earlier plan is dropped through the node's current uncommit, before the record changes
  // hands.
  if (node->bkd != record || node->plan) node->uncommit(node);
  node->bkd = record;
  if (only_measures(node->arena)) {
    measure_mixed_plan<T>(node);
    return DFT_OK;
  }
  const int32_t status = make_mixed_plan<T>(node);
  // Kernels are installed only once the plan exists, because compute reads it unchecked.
  if (!status) install(node, compute<T, false>, compute<T, true>);
  return status;
}

template <class T>
const dfti_bkd backends<T>::c1d_mixed_radix = {commit<T>, uncommit_plan<mixed_plan<T>, free_mixed_plan<T>>, nullptr};
template const dfti_bkd backends<float>::c1d_mixed_radix;
template const dfti_bkd backends<double>::c1d_mixed_radix;

} // namespace zelk::dft
