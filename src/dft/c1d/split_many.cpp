// Split storage and a batch of several entries: a loop over the last one, around a descriptor with the others.
#include "dft/backends.h"
#include "dft/compute.h"
#include "dft/install.h"
#include "dft/node.h"

namespace zelk::dft {

// Commit copies the dimensions to an inner descriptor, takes the last batch entry off it to serve
// as a loop, and commits what remains. Compute calls the inner descriptor once for each turn, one
// after another, with pointers moved on by the strides of the loop. The plan owns the inner
// descriptor, which has to be committed before the first call.
struct split_plan {
  dfti_dim loop; // distances in real numbers
  dfti_node *inner;
};

// The argument names a member of the inner descriptor, so one loop serves both directions.
template <dfti_compute *dfti_node::*direction>
static int32_t compute(dfti_node *node, void *re, void *im, void *out_re, void *out_im, dfti_bump_state *) {
  const auto &plan = *static_cast<const split_plan *>(node->plan);
  const int64_t size = node->precision == DFT_SINGLE ? sizeof(float) : sizeof(double);
  const bool in_place = node->placement == DFT_IN_PLACE;
  for (int64_t i = 0; i < plan.loop.length; ++i) {
    // With offset 10 and stride 64, turn 3 begins at real number 202, for both parts alike.
    const int64_t from = node->input_offset + i * plan.loop.input_stride;
    const int64_t to = node->output_offset + i * plan.loop.output_stride;
    const int32_t status = (plan.inner->*direction)(plan.inner, element(re, from, size), element(im, from, size),
                                                    in_place ? nullptr : element(out_re, to, size),
                                                    in_place ? nullptr : element(out_im, to, size), nullptr);
    // The first failure ends the loop; results of earlier turns stay written.
    if (status) return status;
  }
  return DFT_OK;
}

static int32_t commit_inner(dfti_node *node, split_plan *plan) {
  if (const int32_t status = create_split_inner(&plan->inner, node, node->idims.entries[0].length)) return status;
  dfti_node *const inner = plan->inner;
  if (dims_copy(&inner->ibatch, &node->ibatch, dims_view::same, nullptr) ||
      dims_copy(&inner->idims, &node->idims, dims_view::same, nullptr))
    return DFT_NO_MEMORY;
  // Of three entries, the count drops to 2 and entry 2 is read, which is the last. This must come
  // before the inner commit, or the loop would be computed there as well.
  plan->loop = inner->ibatch.entries[--inner->ibatch.count];
  return prepare_commit_kept(inner);
}

static void free_plan(dfti_node *, split_plan *plan) {
  // The pointer to the inner descriptor lies in the plan, so the plan goes last.
  destroy_inner(&plan->inner);
  release(plan);
}

static int32_t commit(const dfti_bkd *record, dfti_node *node) {
  // At least two entries are needed, so that one remains for the inner descriptor.
  if (node->arena || node->domain != DFT_COMPLEX || node->complex_storage != DFT_SPLIT || node->idims.count != 1 ||
      node->ibatch.count < 2 || node->flags & DFT_4STEP_FACTOR)
    return DFT_DECLINED;
  const auto make = [=](split_plan *plan) { return commit_inner(node, plan); };
  if (const int32_t status = commit_plan<split_plan>(record, node, make)) return status;
  install_split(node, compute<&dfti_node::compute_forward>, compute<&dfti_node::compute_backward>);
  return DFT_OK;
}

const dfti_bkd split_many = {commit, uncommit_plan<split_plan, free_plan>, nullptr};

} // namespace zelk::dft
