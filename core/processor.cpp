// What the kernels ask about the processor: each answer can be set.
#include <cpuid.h>

#include <algorithm>
#include <array>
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

// As the processor describes the caches of one core. The C library may answer with the sum over all of them.
static std::array<int64_t, 3> cache_sizes() {
  std::array<int64_t, 3> sizes = {};
  for (unsigned leaf : {0x4u, 0x8000001Du}) { // each maker has its own
    unsigned a, b, c, d;
    for (int i = 0; __get_cpuid_count(leaf, i, &a, &b, &c, &d) && (a & 31); ++i) {
      const unsigned level = a >> 5 & 7;
      const bool holds_data = (a & 31) != 2;
      if (holds_data && level >= 1 && level <= 3)
        sizes[level - 1] = ((b >> 22) + 1) * ((b >> 12 & 1023) + 1) * ((b & 4095) + 1) * (int64_t(c) + 1);
    }
  }
  return sizes;
}

int64_t zelk_serv_get_cache_size(int selector) {
  static const std::array<int64_t, 3> own = cache_sizes();
  if (selector == 0) return *std::max_element(own.begin(), own.end());
  return selector == 1 || selector == 2 ? own[selector - 1] : 0;
}

int zelk_dft_kpxGetMaxCacheSizeB(int *bytes) {
  const int64_t largest = zelk_serv_get_cache_size(0);
  *bytes = static_cast<int>(std::min<int64_t>(largest, INT_MAX));
  return 0;
}
