// How a node's threads share a computation.
#pragma once

#include <algorithm>
#include <type_traits>

#include "dft/node.h"
#include "frame/partition.h"

namespace zelk::dft {

// Calls body(first, end) for shares of the items below `items`, in whole blocks but for the last one, on up to
// `threads` threads. Gives back the status of a share that failed, if the body returns any.
template <class Body>
int32_t share_out(const dfti_node *node, int64_t threads, int64_t items, int64_t block, const Body &body) {
  struct task {
    const Body &body;
    int64_t items, block;
  } all = {body, items, block};
  const auto run = [](int32_t index, int32_t count, void *data) -> int32_t {
    const auto &all = *static_cast<const task *>(data);
    const int64_t part = index, parts = std::max(count, 1);
    int64_t length = 0;
    const int64_t first = split_blocked(&part, &parts, &all.items, &all.block, &length);
    if (length <= 0) return DFT_OK;
    if constexpr (std::is_void_v<decltype(all.body(first, first))>) {
      all.body(first, first + length);
      return DFT_OK;
    } else {
      return all.body(first, first + length);
    }
  };
  if (threads <= 1 || items <= block || node->thread_limit == 1) return run(0, 1, &all);
  return node->services->parallel_run(node->thread_limit, int32_t(std::min<int64_t>(threads, INT32_MAX)), run, &all);
}

} // namespace zelk::dft
