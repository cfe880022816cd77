// How the items of a computation are shared out among threads.
#pragma once

#include <algorithm>
#include <atomic>
#include <thread>

#include "core/team.h"
#include "core/zelk_core.h"
#include "core/zelk_core_dft.h"

// Calls body(first, count, work) for a share of the items on each thread, in whole blocks but for the last one.
template <class Body>
int32_t share_out(const dfti_node *top, int64_t items, int64_t block, void *work, const Body &body) {
  const int64_t blocks = (items + block - 1) / block;
  const int wanted = int(std::clamp<int64_t>(std::min<int64_t>(top->threads, blocks), 1, zelk_core_team_limit()));
  std::atomic<int32_t> status = 0;
  on_team(wanted, [&](int rank, int size) {
    const int64_t first = blocks * rank / size * block;
    const int64_t count = std::min(blocks * (rank + 1) / size * block, items) - first;
    if (count <= 0) return;
    const bool own = rank > 0 && top->max_work_size > 0;
    void *const area = own ? zelk_serv_allocate(top->max_work_size, 4096) : work;
    const int32_t failure = own && !area ? int32_t(DFT_NO_MEMORY) : body(first, count, area);
    if (own && area) zelk_serv_deallocate(area);
    if (failure) status.store(failure, std::memory_order_relaxed);
  });
  return status;
}

// Calls body(first, count, work) for blocks of the items, on whatever threads can be had: each takes the next block
// until none is left, and none is waited for that hasn't begun. Without work memory nobody gets any.
template <class Body>
int32_t take_turns(const dfti_node *top, int64_t items, int64_t block, void *work, const Body &body) {
  std::atomic<int64_t> next = 0;
  std::atomic<int32_t> status = 0;
  const std::thread::id caller = std::this_thread::get_id();
  with_helpers(int(std::min<int64_t>(top->threads, (items + block - 1) / block)), [&] {
    const bool own = work && std::this_thread::get_id() != caller;
    void *const area = own ? zelk_serv_allocate(top->max_work_size, 4096) : work;
    if (own && !area) return; // others do the rest
    for (int64_t first; !status && (first = next.fetch_add(block, std::memory_order_relaxed)) < items;) {
      if (const int32_t failure = body(first, std::min(block, items - first), area)) status = failure;
    }
    if (own) zelk_serv_deallocate(area);
  });
  return status;
}

inline char *at(void *data, int64_t elements, int64_t size) { return static_cast<char *>(data) + elements * size; }

// Lines that lie side by side share cache lines, which threads shouldn't.
inline int64_t block_of(int64_t distance, int64_t size) {
  return std::clamp<int64_t>(128 / std::max<int64_t>(1, std::abs(distance) * size), 1, 16);
}
