// The life of a backend's commit, from the descriptor's side: a backend adds which nodes it takes, what its plan holds
// and how it computes.
#pragma once

#include "dft/node.h"

namespace zelk::dft {

// Releases what the node holds. It belongs to this backend from now on.
inline void take_over(const dfti_bkd *record, dfti_node *node) {
  node->uncommit(node);
  node->bkd = record;
}

// DFT_FAILED for nodes of other backends, which stay as they are.
inline int32_t let_go(const dfti_bkd *record, dfti_node *node) {
  if (node->bkd != record) return DFT_FAILED;
  node->compute_forward = node->compute_backward = nullptr;
  node->status = DFT_NOT_COMMITTED;
  return DFT_OK;
}

// The commit of a backend with a plan, up to install(): make(plan) fills it, from zeros. When that fails, the backend
// lets go of the node.
template <class Plan, class Make> int32_t commit_plan(const dfti_bkd *record, dfti_node *node, const Make &make) {
  take_over(record, node);
  auto *const plan = new_plan<Plan>(node);
  if (!plan) return DFT_NO_MEMORY;
  node->plan = plan;
  const int32_t status = make(plan);
  if (status) record->uncommit(record, node);
  return status;
}

// Its uncommit: free_plan(node, plan) releases the plan with all that it holds, be it half made.
template <class Plan, void (*free_plan)(dfti_node *, Plan *)>
int32_t uncommit_plan(const dfti_bkd *record, dfti_node *node) {
  if (const int32_t status = let_go(record, node)) return status;
  if (node->plan) free_plan(node, static_cast<Plan *>(node->plan));
  node->plan = nullptr;
  return DFT_OK;
}

// Marks the node as committed. It computes with these functions, also where a node kernel is asked for.
void install(dfti_node *node, dfti_compute *forward, dfti_compute *backward);

// The same for split storage. The node's kernels stay as they are.
inline void install_split(dfti_node *node, dfti_compute *forward, dfti_compute *backward) {
  node->compute_forward = forward;
  node->compute_backward = backward;
  node->layout_mode = node->placement == DFT_IN_PLACE ? 2 : 4;
  node->status = DFT_COMMITTED;
}

} // namespace zelk::dft
