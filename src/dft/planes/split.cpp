// Split storage of more dimensions: a descriptor for each of them, with all others as its batch. The first goes from
// the input to the output, where the others run in place.
#include <algorithm>
#include <utility>

#include "dft/backends.h"
#include "dft/compute.h"
#include "dft/install.h"
#include "dft/node.h"

namespace zelk::dft {

struct split_planes {
  int32_t count;
  dfti_node *inner[]; // one for each dimension
};

template <dfti_compute *dfti_node::*direction>
static int32_t compute(dfti_node *node, void *re, void *im, void *out_re, void *out_im, dfti_bump_state *) {
  const auto &plan = *static_cast<const split_planes *>(node->plan);
  const int64_t size = node->precision == DFT_SINGLE ? sizeof(float) : sizeof(double);
  const bool in_place = node->placement == DFT_IN_PLACE;
  re = element(re, node->input_offset, size);
  im = element(im, node->input_offset, size);
  out_re = in_place ? nullptr : element(out_re, node->output_offset, size);
  out_im = in_place ? nullptr : element(out_im, node->output_offset, size);
  for (int32_t i = 0; i < plan.count; ++i) {
    dfti_node *const inner = plan.inner[i];
    if (const int32_t status = (inner->*direction)(inner, re, im, out_re, out_im, nullptr)) return status;
    if (i > 0 || in_place) continue;
    re = std::exchange(out_re, nullptr);
    im = std::exchange(out_im, nullptr);
  }
  return DFT_OK;
}

static int32_t commit_inner(const dfti_node *node, int32_t i, dfti_node **handle) {
  if (const int32_t status = create_split_inner(handle, node, node->idims.entries[i].length)) return status;
  dfti_node *const inner = *handle;
  if (dims_concat(&inner->ibatch, &node->idims, &node->ibatch, nullptr)) return DFT_NO_MEMORY;
  inner->idims.entries[0] = node->idims.entries[i];
  inner->ibatch.entries[i].length = 1;
  dims_remove_unit(&inner->ibatch);
  if (i > 0) {
    inner->forward_scale = inner->backward_scale = 1;
    inner->placement = DFT_IN_PLACE;
    // Strides by domain still say where the input lies, too.
    const auto stay = [](dfti_dim &dim) { dim = {dim.length, dim.output_stride, dim.output_stride, 0, 0}; };
    stay(inner->idims.entries[0]);
    std::for_each_n(inner->ibatch.entries, inner->ibatch.count, stay);
  }
  dims_sort(&inner->ibatch);
  dims_merge(&inner->ibatch);
  return prepare_commit_kept(inner);
}

static void free_plan(dfti_node *, split_planes *plan) {
  for (int32_t i = 0; i < plan->count; ++i) destroy_inner(&plan->inner[i]);
  release(plan);
}
constexpr auto end_plan = uncommit_plan<split_planes, free_plan>;

// No other backend takes these data, so this one takes them with an arena, too. Its plans lie on the heap.
static int32_t commit(const dfti_bkd *record, dfti_node *node) {
  const int32_t count = node->idims.count;
  if (node->domain != DFT_COMPLEX || node->complex_storage != DFT_SPLIT || count < 2 || node->flags & DFT_4STEP_FACTOR)
    return DFT_DECLINED;
  take_over(record, node);
  if (only_measures(node->arena)) return DFT_OK;
  auto *const plan = static_cast<split_planes *>(get_zeros(sizeof(split_planes) + count * sizeof(dfti_node *), 64));
  if (!plan) return DFT_NO_MEMORY;
  node->plan = plan;
  plan->count = count;
  for (int32_t i = 0; i < count; ++i) {
    if (const int32_t status = commit_inner(node, i, &plan->inner[i])) {
      record->uncommit(record, node);
      return status;
    }
  }
  install_split(node, compute<&dfti_node::compute_forward>, compute<&dfti_node::compute_backward>);
  return DFT_OK;
}

const dfti_bkd cmd_split = {commit, end_plan, nullptr};

} // namespace zelk::dft
