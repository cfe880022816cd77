// The allocator: aligned blocks, counted, with failures on demand.
#include <atomic>
#include <cstdint>
#include <cstdlib>
#include <cstring>

#include <unistd.h>

#include "core/zelk_core.h"
#include "core/zelk_core_settings.h"

static std::atomic<int64_t> live_blocks{0};
static std::atomic<int64_t> allocations{0};
static std::atomic<int64_t> successes_left{-1};
static std::atomic<int> refuse{0};

void zelk_core_fail_allocation(int64_t successes) { successes_left = successes; }
void zelk_core_refuse_allocations(int on) { refuse = on; }
int64_t zelk_core_live_blocks() { return live_blocks; }
int64_t zelk_core_allocations() { return allocations; }

void *zelk_serv_allocate(size_t bytes, int alignment) {
  if (refuse) return nullptr;
  if (successes_left >= 0 && successes_left-- == 0) return nullptr;
  size_t unit = alignment < 16 ? 16 : alignment;
  if (bytes > SIZE_MAX / 2) return nullptr;
  size_t rounded = (bytes + unit) / unit * unit;
  void *block = std::aligned_alloc(unit, rounded);
  if (block) {
    ++live_blocks;
    ++allocations;
  }
  return block;
}

void zelk_serv_deallocate(void *block) {
  if (block) --live_blocks;
  std::free(block);
}

void *zelk_serv_malloc(size_t bytes, int alignment) { return zelk_serv_allocate(bytes, alignment); }

void *zelk_serv_calloc(size_t count, size_t bytes, int alignment) {
  size_t all;
  if (__builtin_mul_overflow(count, bytes, &all)) return nullptr;
  void *block = zelk_serv_allocate(all, alignment);
  if (block) std::memset(block, 0, all);
  return block;
}

void zelk_serv_free(void *block) { zelk_serv_deallocate(block); }

void *zelk_dft_kpxMalloc(int32_t bytes) { return zelk_serv_allocate(bytes, 64); }
void zelk_dft_kpxFree(void *block) { zelk_serv_deallocate(block); }

int32_t zelk_dft_kpxGetMaxCacheSizeB(int32_t *bytes) {
  long largest = 0;
  for (int level : {_SC_LEVEL2_CACHE_SIZE, _SC_LEVEL3_CACHE_SIZE, _SC_LEVEL4_CACHE_SIZE}) {
    long size = sysconf(level);
    if (size > largest) largest = size;
  }
  *bytes = largest > INT32_MAX ? INT32_MAX : int32_t(largest);
  return largest > 0 ? 0 : -1;
}
