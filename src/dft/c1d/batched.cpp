// Batches of transforms that fill a thread's share of the cache each: one after another, by a descriptor for one, which
// all threads compute.
#include <algorithm>

#include "dft/backends.h"
#include "dft/compute.h"
#include "dft/install.h"
#include "dft/node.h"

namespace zelk::dft {

// In elements. Each of `threads` has its share of the largest cache.
static int64_t cached_length(const dfti_node *node, int64_t element_size) {
  const dfti_services &services = *node->services;
  const int64_t threads = std::max(node->threads, 1), group = std::max(services.group_threads(), 1);
  const int64_t at_once = group * std::max(services.group_count(), 1), rounds = (threads + at_once - 1) / at_once;
  const int64_t share = cache_size(node, 0) / std::min(threads, group) / rounds / element_size;
  return node->placement == DFT_IN_PLACE ? share : share / 2;
}

template <class T, dfti_compute *dfti_node::*direction>
static int32_t compute(dfti_node *node, void *input, void *output, void *, void *, dfti_bump_state *) {
  constexpr int64_t size = 2 * sizeof(T);
  auto *const inner = static_cast<dfti_node *>(node->plan);
  const dfti_dim &batch = node->ibatch.entries[0];
  const bool in_place = node->placement == DFT_IN_PLACE;
  for (int64_t i = 0; i < batch.length; ++i) {
    void *const x = element(input, node->input_offset + i * batch.input_stride, size);
    void *const y = in_place ? nullptr : element(output, node->output_offset + i * batch.output_stride, size);
    if (const int32_t status = (inner->*direction)(inner, x, y, nullptr, nullptr, nullptr)) return status;
  }
  return DFT_OK;
}

// Threads that share a transform do up to twice the work. That pays where half of them would have none of their own.
static bool keeps_threads_busy(const dfti_node *node) {
  return node->threads > 1 && 2 * node->n_transforms > node->threads;
}

template <class T> static int32_t commit(const dfti_bkd *record, dfti_node *node) {
  const dfti_dim &dim = node->idims.entries[0];
  if (node->arena || node->domain != DFT_COMPLEX || node->complex_storage != DFT_PAIRS || node->n_transforms < 3 ||
      node->idims.count != 1 || node->ibatch.count != 1 || dim.input_stride != 1 || dim.output_stride != 1 ||
      dim.length < cached_length(node, 2 * sizeof(T)) || keeps_threads_busy(node))
    return DFT_DECLINED;
  take_over(record, node);
  dfti_node *inner;
  const int32_t status = make_inner(&inner, node->precision, DFT_COMPLEX,
                                    {.length = dim.length,
                                     .placement = node->placement,
                                     .forward_scale = node->forward_scale,
                                     .backward_scale = node->backward_scale,
                                     .thread_limit = node->threads});
  if (status) return status;
  node->plan = inner;
  install(node, compute<T, &dfti_node::compute_forward>, compute<T, &dfti_node::compute_backward>);
  return DFT_OK;
}

static void free_plan(dfti_node *, dfti_node *inner) { destroy_inner(&inner); }

template <class T> const dfti_bkd backends<T>::c1d_batched = {commit<T>, uncommit_plan<dfti_node, free_plan>, nullptr};
template const dfti_bkd backends<float>::c1d_batched;
template const dfti_bkd backends<double>::c1d_batched;

} // namespace zelk::dft
