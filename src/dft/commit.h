// The core commit: the core library lays out a chain of nodes, one for each dimension, and they get their kernels here.
#pragma once

#include "zelk_avx2/dft.h"

namespace zelk::dft {

struct chain_class {
  int32_t (*lay_out)(dfti_node *top, int32_t thread_mode, void *third, void *fourth);
  int32_t (*set_kernels)(dfti_node *node, const dfti_node *top);
  void (*set_functions)(dfti_node *top);
};
// A failure leaves the descriptor uncommitted.
int32_t commit_chain(dfti_node *top, const chain_class &data, void *third, void *fourth);

// Kernels for complex numbers as pairs.
template <class T> int32_t set_complex_kernels(dfti_node *node, const dfti_node *top);

} // namespace zelk::dft

// The export that commits descriptors of one class, for files that have set_kernels<T>() and set_functions<T>().
#define ZELK_DFT_COMMIT(name, T)                                                                                       \
  int32_t zelk_dft_avx2_commit_descriptor_core_##name(dfti_node *node, void *, void *third, void *fourth) {            \
    return commit_chain(node, {zelk_dft_threaded_mode_definition_##name, set_kernels<T>, set_functions<T>}, third,     \
                        fourth);                                                                                       \
  }
