// The life of a descriptor.
#pragma once

#include "dft/dims.h"

namespace zelk::dft {

extern const dfti_node_methods node_methods;

// Releases all that a commit made, the rest of the chain included.
void uncommit(dfti_node *node);
void destroy(dfti_node *node);
int32_t copy(dfti_node *node, dfti_node **copy);

// Commits with new internal dimensions, or with those that are there.
int32_t prepare_commit(dfti_node *node);
int32_t prepare_commit_kept(dfti_node *node);

// One-dimensional descriptors above these aren't committed: 2^26 points in double precision, a quarter of it for
// lengths other than powers of two, and twice as much in single precision.
int64_t longest_length(const dfti_node *node, int64_t length);

// The size of a cache, 0 for the largest one; a usual size where the processor doesn't tell.
inline int64_t cache_size(const dfti_node *node, int selector) {
  const int64_t size = node->services->cache_size(selector);
  return size > 0 ? size : selector == 0 ? 32 << 20 : 1 << 20;
}

// Whether one core, whose second cache holds the data, is done with them before others have woken up.
inline bool is_small(const dfti_node *node, int64_t bytes) { return 2 * bytes < cache_size(node, 2); }

// Memory for the plan of a node, from its arena if it has one.
template <class Plan> Plan *new_plan(dfti_node *node) {
  return static_cast<Plan *>(get_zeros(sizeof(Plan), 64, state_of(node->arena)));
}
inline void *plan_memory(dfti_node *node, size_t bytes) { return get_memory(bytes, 4096, state_of(node->arena)); }
inline void release_plan(dfti_node *node, void *block) { release(block, state_of(node->arena)); }

// A one-dimensional descriptor that a backend makes for its own work: on the heap, and committed through the lists like
// all others.
struct inner_settings {
  int64_t length;
  int64_t input_stride = 1, output_stride = 1;
  int64_t transforms = 1, input_distance = 0, output_distance = 0;
  int32_t placement = DFT_IN_PLACE;
  double forward_scale = 1, backward_scale = 1;
  int32_t thread_limit = 1;
  int32_t packed_format = DFT_FORMAT_UNSET; // real data: another one means a packed spectrum
  uint8_t flags = 0;
  const char *name = ""; // up to 10 characters
};
// On failure nothing is left, and `inner` is null.
int32_t make_inner(dfti_node **inner, int32_t precision, int32_t domain, const inner_settings &settings);
// The same for split storage, with the node's own settings and list. Its internal dimensions are the caller's to make,
// before it is committed; on failure it stays for destroy_inner().
int32_t create_split_inner(dfti_node **inner, const dfti_node *node, int64_t length);
// Destroys it, if there is one.
void destroy_inner(dfti_node **inner);

} // namespace zelk::dft
