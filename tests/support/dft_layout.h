// A transform of any layout, handed to one backend alone.
#pragma once

#include <gtest/gtest.h>

#include "dft/backends.h"
#include "tests/support/transforms.h"

namespace zelk::test {

// Holds one batch of transforms as plain data and turns it into a node tied to a given list of
// backends. `describe` creates the node, overwrites its fields from the layout, and lets
// allow_threads set the thread limit; `in` and `out` need a stride for each length.
struct layout {
  indices lengths, in, out; // strides: of complex numbers, or of real ones where the data are real
  int64_t transforms = 1, in_distance = 0, out_distance = 0;
  int32_t placement = DFT_OUT_OF_PLACE, threads = 1;
  double forward_scale = 1, backward_scale = 1;
  int64_t in_offset = 0, out_offset = 0;
};

inline std::ostream &operator<<(std::ostream &to, const layout &l) {
  return to << testing::PrintToString(l.lengths) << ", " << l.transforms << " transforms, strides "
            << testing::PrintToString(l.in) << testing::PrintToString(l.out) << ", placement " << l.placement << ", "
            << l.threads << " threads";
}

// With a cache so small that several threads always pay.
inline void allow_threads(dfti_node *node, int32_t threads) {
  // The node keeps a pointer to this object, so it has to outlive the call. All nodes with several
  // threads share it, and a later call writes it anew for earlier ones too.
  static dfti_services services;
  // Copied from the node first, so that only cache_size differs.
  services = *node->services;
  services.cache_size = [](int) { return int64_t(1); };
  node->thread_limit = threads;
  if (threads > 1) node->services = &services;
}

template <class R>
dfti_node *describe(const layout &l, int32_t domain, const dfti_bkd *const *list, int32_t storage = DFT_PAIRS) {
  dfti_node *node = nullptr;
  const int32_t rank = l.lengths.size(), precision = sizeof(R) == 4 ? DFT_SINGLE : DFT_DOUBLE;
  // A result other than zero means failure, which the caller sees as a null pointer.
  if (zelk_dft_avx2_dfti_create_node(&node, precision, domain, rank, l.lengths.data(), nullptr)) return nullptr;
  node->bkdlist = list;
  node->complex_storage = storage;
  node->placement = l.placement;
  allow_threads(node, l.threads);
  node->forward_scale = l.forward_scale;
  node->backward_scale = l.backward_scale;
  node->input_offset = l.in_offset;
  node->output_offset = l.out_offset;
  for (int32_t i = 0; i < rank; ++i) {
    node->dims.entries[i].input_stride = l.in[i];
    node->dims.entries[i].output_stride = l.out[i];
  }
  node->batch.entries[0] = {l.transforms, l.in_distance, l.out_distance, 0, 0};
  return node;
}

} // namespace zelk::test
