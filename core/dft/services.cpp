// The services of all descriptors: threads and caches.
#include <algorithm>
#include <atomic>
#include <vector>

#include "core/team.h"
#include "core/zelk_core_dft.h"

static int32_t plain_mode() { return 0; }
static int32_t processors() { return zelk_core_team_limit(); }
static int32_t one() { return 1; }
static int32_t no(const dfti_node *) { return 0; }

// Runs body(rank, size), which returns a status, on up to `count` threads, and on no more than `limit` unless it is 0.
template <class Body> static int32_t run_on_team(int64_t limit, int64_t count, const Body &body) {
  if (limit > 0) count = std::min(count, limit);
  std::atomic<int32_t> status = 0;
  on_team(int(std::max<int64_t>(count, 1)), [&](int rank, int size) {
    if (const int32_t failure = body(rank, size)) status.store(failure, std::memory_order_relaxed);
  });
  return status;
}

static int32_t run(int32_t limit, int32_t count, dfti_body *body, void *task) {
  return run_on_team(limit, count, [=](int rank, int size) { return body(rank, size, task); });
}

static int32_t run_team(int32_t limit, int32_t count, dfti_team_body *body, void *task) {
  dfti_barrier barrier = {};
  return run_on_team(limit, count, [=, &barrier](int rank, int size) { return body(&barrier, rank, size, task); });
}

// As many groups as there are items; threads that don't fill one up have nothing to do.
static int32_t run_groups(void *, int64_t limit, int64_t count, int64_t items, dfti_group_body *body, void *task) {
  std::vector<dfti_barrier> barriers(std::clamp<int64_t>(items, 1, std::max<int64_t>(count, 1)));
  return run_on_team(limit, count, [&](int rank, int size) {
    const int groups = std::min<int64_t>(barriers.size(), size), members = size / groups;
    const int group = rank / members;
    return group < groups ? body(&barriers[group], groups, group, members, rank % members, task) : 0;
  });
}

void zelk_dft_fill_services(dfti_services *services) {
  services->thread_mode = plain_mode;
  services->thread_count = services->group_threads = processors;
  services->group_count = one;
  services->parallel_run = services->parallel_run2 = run;
  services->parallel_team = services->parallel_team2 = run_team;
  services->parallel_groups = run_groups;
  services->on_one_thread = no;
}
