// The standing team of threads, for operations that several share.
//
// Threads are started when a call first wants them, and stay. They listen for a moment after a call, so that the next
// one costs a few microseconds, and sleep from then on. There is one team: a call from inside a body, or while another
// thread has the team, runs on the calling thread alone. So does a call that gets no threads.
//
// Results mustn't depend on the size: where sums do, cut the work into parts that the caller chose, with on_parts.
#pragma once

#include <atomic>

#include "zelk_avx2/types.h"

ZELK_BEGIN

/* The processors that the program may use, when it first asks: the most threads worth asking for. */
ZELK_EXPORT int zelk_core_processors(void);
/* The same, but 1 inside a body, which gets no threads. */
ZELK_EXPORT int zelk_core_team_limit(void);

/* Runs body(task, rank, size) for the ranks 0 to size - 1, all at the same time, rank 0 on the calling thread. The size
 * is `wanted` or less, and known before the first body starts, so bodies may wait for each other (frame/barrier.h).
 * Returns the size when all have ended. Bodies round as the caller does, and don't throw. */
ZELK_EXPORT int zelk_core_run_team(int wanted, void (*body)(const void *task, int rank, int size), const void *task);
/* The same for bodies that share out the work among themselves as they go: whoever hasn't begun when rank 0 ends isn't
 * waited for, and never runs. On a busy machine that may be most of them. */
ZELK_EXPORT void zelk_core_run_helpers(int wanted, void (*body)(const void *task, int rank, int size),
                                       const void *task);

ZELK_END

// Runs body(rank, size) on a team.
template <class Body> int on_team(int wanted, const Body &body) {
  return zelk_core_run_team(
      wanted, [](const void *task, int rank, int size) { (*static_cast<const Body *>(task))(rank, size); }, &body);
}

// Runs body() on the calling thread and on whatever others can be had meanwhile, fewer than `threads`. Each takes what
// is left to do, until nothing is.
template <class Body> void with_helpers(int threads, const Body &body) {
  zelk_core_run_helpers(
      threads, [](const void *task, int, int) { (*static_cast<const Body *>(task))(); }, &body);
}

// Runs body(0) to body(parts - 1), each once, on up to as many threads. They don't wait for each other.
template <class Body> void on_parts(int parts, const Body &body) {
  std::atomic<int> next = 0;
  with_helpers(parts, [&] {
    for (int part; (part = next.fetch_add(1, std::memory_order_relaxed)) < parts;) body(part);
  });
}
