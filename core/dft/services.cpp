// The services of all descriptors: threads and caches. Every task runs on the calling thread.
#include "core/zelk_core_dft.h"

static int32_t plain_mode() { return 0; }
static int32_t one() { return 1; }
static int32_t no(const dfti_node *) { return 0; }

static int32_t run(int32_t, int32_t, dfti_body *body, void *task) { return body(0, 1, task); }

static int32_t run_team(int32_t, int32_t, dfti_team_body *body, void *task) {
  dfti_barrier barrier = {};
  return body(&barrier, 0, 1, task);
}

static int32_t run_groups(void *, int64_t, int64_t, int64_t, dfti_group_body *body, void *task) {
  dfti_barrier barrier = {};
  return body(&barrier, 1, 0, 1, 0, task);
}

void zelk_dft_fill_services(dfti_services *services) {
  services->thread_mode = plain_mode;
  services->thread_count = services->group_threads = services->group_count = one;
  services->parallel_run = services->parallel_run2 = run;
  services->parallel_team = services->parallel_team2 = run_team;
  services->parallel_groups = run_groups;
  services->on_one_thread = no;
}
