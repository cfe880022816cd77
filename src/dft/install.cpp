/*
 * Connects a backend's two compute functions to a node, both as its compute entry points and,
 * through node_kernel, as kernels of either precision.
 */
#include "dft/install.h"

namespace zelk::dft {

template <dfti_compute *dfti_node::*compute>
static int32_t node_kernel(const void *input, void *output, dfti_node *node, void *) {
  return (node->*compute)(node, const_cast<void *>(input), output, nullptr, nullptr, nullptr);
}

void install(dfti_node *node, dfti_compute *forward, dfti_compute *backward) {
  node->compute_forward = forward;
  node->compute_backward = backward;
  node->kernel_c_fwd = node->kernel_z_fwd = node_kernel<&dfti_node::compute_forward>;
  node->kernel_c_bwd = node->kernel_z_bwd = node_kernel<&dfti_node::compute_backward>;
  node->layout_mode = node->placement == DFT_IN_PLACE ? 1 : 2;
  // Nothing here uses a work area: node_kernel ignores the one it is given.
  node->work_size = 0;
  node->status = DFT_COMMITTED;
}

} // namespace zelk::dft
