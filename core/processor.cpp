// What the kernels ask about the processor: each answer can be set.
#include <cpuid.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <climits>

#include "core/zelk_core.h"
#include "core/zelk_core_settings.h"

// Answers that were set, each one higher so that 0 means none.
static std::atomic<int> set_answers[ZELK_CORE_CPU_QUERIES];

void zelk_core_set_processor(zelk_core_processor_query query, int answer) { set_answers[query] = answer + 1; }

static int answer(zelk_core_processor_query query, int own) {
  int set = set_answers[query];
  return set ? set - 1 : own;
}

static int has_avxvnni() {
  unsigned a, b, c, d;
  return __get_cpuid_count(7, 1, &a, &b, &c, &d) && (a >> 4 & 1);
}

int zelk_serv_cpu_detect() { return answer(ZELK_CORE_CPU_DETECT, 5); }
int zelk_serv_cpuhasavxvnni() {
  static const int own = has_avxvnni();
  return answer(ZELK_CORE_CPU_HAS_AVXVNNI, own);
}
int zelk_serv_cpuisqrv() { return answer(ZELK_CORE_CPU_IS_QRV, 0); }
int zelk_serv_cpuisvzk() { return answer(ZELK_CORE_CPU_IS_SVZK, 0); }
int zelk_serv_cpuisbulldozer() { return answer(ZELK_CORE_CPU_IS_BULLDOZER, 0); }

int64_t zelk_serv_get_cache_size(int selector) {
  static const int levels[] = {_SC_LEVEL1_DCACHE_SIZE, _SC_LEVEL2_CACHE_SIZE, _SC_LEVEL3_CACHE_SIZE};
  if (selector < 0 || selector > 2) return 0;
  return std::max(0L, sysconf(levels[selector]));
}

int zelk_dft_kpxGetMaxCacheSizeB(int *bytes) {
  int64_t largest = 0;
  for (int level : {0, 1, 2}) largest = std::max(largest, zelk_serv_get_cache_size(level));
  *bytes = static_cast<int>(std::min<int64_t>(largest, INT_MAX));
  return 0;
}
