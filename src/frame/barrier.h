// A meeting point for threads that work at the same time.
#pragma once

#include <immintrin.h>

#include <atomic>

#include "core/zelk_core.h"

namespace zelk {

// Two counters, equal at first, that only grow. They lie in cache lines of their own, so that those who wait don't
// disturb those who arrive.
struct barrier {
  int64_t arrivals = 0;
  char apart[56];
  int64_t releases = 0;
  char behind[56];
};
static_assert(sizeof(barrier) == 128);

// Returns when all members, ranks 0 to members - 1, have come here; each sees what the others wrote before. A member
// whose work has failed comes all the same, to every meeting. The barrier is ready for the next one at once.
inline void meet(barrier &where, int64_t members, int64_t rank) {
  if (members < 2) return;
  std::atomic_ref<int64_t> arrivals(where.arrivals), releases(where.releases);
  const int64_t target = releases.load(std::memory_order_acquire) + members - 1;
  if (rank != 0) arrivals.fetch_add(1, std::memory_order_acq_rel);
  const std::atomic_ref<int64_t> &awaited = rank == 0 ? arrivals : releases;
  for (int checks = 0; awaited.load(std::memory_order_acquire) < target; ++checks) {
    if (checks < 2000)
      _mm_pause();
    else
      zelk_serv_thread_yield();
  }
  if (rank == 0) releases.store(target, std::memory_order_release);
}

} // namespace zelk
