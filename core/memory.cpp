// The allocator: aligned blocks, counted, with failures on demand. All pairs of functions share one heap.
#include <malloc.h>
#include <pthread.h>
#include <sys/mman.h>

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "core/memory.h"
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

// Work areas come back call after call. Each thread keeps the last two large ones, for a routine that has its own and
// calls another, or the system would take their pages away and clear them anew every time. Only requests of about their
// size get them: it may be an array that stays. A build that watches memory must see every release.
#ifndef __SANITIZE_ADDRESS__
static constexpr size_t large = 64 << 10, largest = 64 << 20;
static constexpr size_t most_kept = 512 << 20; // by all threads, of which there may be hundreds
static std::atomic<size_t> bytes_kept{0};
static thread_local void *kept[2] = {}; // the newer one first
// Frees them at the thread's end. The pointers stay: destructors that run later, of global objects, too, may still
// compute.
static thread_local bool keeps = true;

static size_t size_of(void *block) { return block ? malloc_usable_size(block) : 0; }
static void free_kept() {
  for (void *&block : kept) {
    bytes_kept -= size_of(block);
    std::free(std::exchange(block, nullptr));
  }
}
static thread_local struct last_release {
  bool armed;
  ~last_release() {
    keeps = false;
    free_kept();
  }
} at_the_end;

// Only the thread that forked lives on in the child, and what the others kept is out of reach there.
static void count_own() { bytes_kept = size_of(kept[0]) + size_of(kept[1]); }
[[maybe_unused]] static const int registered = pthread_atfork(nullptr, nullptr, count_own);

static void *reuse(size_t bytes, size_t alignment) {
  if (bytes < large) return nullptr;
  for (void *&place : kept) {
    const size_t size = size_of(place);
    if (size >= bytes && size - bytes <= bytes / 4 && uintptr_t(place) % alignment == 0) {
      bytes_kept -= size;
      return std::exchange(place, nullptr);
    }
  }
  return nullptr;
}
static void release(void *block) {
  const size_t size = keeps ? size_of(block) : 0;
  if (size >= large && size <= largest) {
    const size_t older = kept[0] ? size_of(kept[1]) : 0; // gives way
    if ((bytes_kept += size) <= most_kept + older) {
      at_the_end.armed = true; // its first use registers the destructor
      std::swap(block, kept[0]);
      if (block) std::swap(block, kept[1]);
      bytes_kept -= older;
    } else {
      bytes_kept -= size;
    }
  }
  std::free(block);
}
#else
static void free_kept() {}
static void *reuse(size_t, size_t) { return nullptr; }
static void release(void *block) { std::free(block); }
#endif

static thread_local struct {
  void *block;
  size_t bytes; // 0 once somebody has it
} lent;
void zelk_core_lend_memory(void *block, size_t bytes) { lent = {block, bytes}; }

void *zelk_serv_allocate(size_t bytes, int alignment) {
  if (bytes <= lent.bytes && lent.bytes > 0) {
    lent.bytes = 0;
    return lent.block;
  }
  if (refuse) return nullptr;
  if (successes_left >= 0 && successes_left-- == 0) return nullptr;
  // Such sizes come from mistakes, like a negative one, and the address sanitizer ends the program for them.
  if (bytes > size_t(1) << 39) return nullptr;
  const size_t unit = alignment < 16 ? 16 : alignment;
  void *block = reuse(bytes, unit);
  if (!block) {
    // Exactly the bytes asked, so that a checked build notices one byte too many. 0 bytes get a block of their own.
    const auto is_refused = [&] { return posix_memalign(&block, unit, bytes ? bytes : 1) != 0; };
    if (is_refused()) {
      free_kept();
      if (is_refused()) return nullptr;
    }
    // The system clears memory ten times faster by large pages than by small ones.
    if (bytes >= 4 << 20) madvise(reinterpret_cast<void *>(uintptr_t(block) & -4096), bytes, MADV_HUGEPAGE);
  }
  ++live_blocks;
  ++allocations;
  return block;
}

void zelk_serv_deallocate(void *block) {
  if (block && block == lent.block) return;
  if (block) --live_blocks;
  release(block);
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

void *zelk_dft_kpxMalloc(int bytes) { return zelk_serv_allocate(bytes, 64); }
void zelk_dft_kpxFree(void *block) { zelk_serv_deallocate(block); }

int zelk_serv_memmove_s(void *to, size_t size, const void *from, size_t count) {
  if (count > size) return 1;
  if (count) std::memmove(to, from, count);
  return 0;
}

int zelk_serv_memcpy_unbounded_s(void *to, size_t size, const void *from, size_t count) {
  return zelk_serv_memmove_s(to, size, from, count);
}
