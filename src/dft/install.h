// The first and the last step of a backend's commit, and what every uncommit does.
#pragma once

#include "zelk_avx2/dft.h"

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
