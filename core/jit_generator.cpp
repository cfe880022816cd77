// Generated kernels. Each is a page with its record and a few instructions, which give the record to the product that
// the kernel library brings and jump there. Once filled, the page can be read and executed, but not written.
#include <pthread.h>
#include <sys/mman.h>
#include <unistd.h>

#include <bit>
#include <cstring>
#include <mutex>
#include <new>
#include <utility>

#include "core/zelk_core_jit.h"

static size_t page_size() {
  static const size_t size = sysconf(_SC_PAGESIZE);
  return size;
}

// ---- pages ----

// The system counts neighbouring pages with equal rights as one mapping, and grants a process some 65,000. Single pages
// that are unmapped would leave holes, up to one for each kernel. So pages come from blocks, which go back as a whole.
namespace {
struct page_block {
  static constexpr int pages = 64;
  static constexpr uint64_t all_free = ~uint64_t(1); // but for the first one, which holds this record
  page_block *next = nullptr, *previous = nullptr;   // among those with free pages
  uint64_t free = all_free;                          // a bit for each page
};
} // namespace

static std::mutex blocks_lock;
static page_block *first_with_room = nullptr;

// A forked child would never see another thread give the lock back.
static void lock_blocks() { blocks_lock.lock(); }
static void unlock_blocks() { blocks_lock.unlock(); }
[[maybe_unused]] static const int registered = pthread_atfork(lock_blocks, unlock_blocks, unlock_blocks);

static void enlist(page_block *block) {
  *block = {first_with_room, nullptr, block->free};
  if (first_with_room) first_with_room->previous = block;
  first_with_room = block;
}
static void delist(page_block *block) {
  (block->previous ? block->previous->next : first_with_room) = block->next;
  if (block->next) block->next->previous = block->previous;
}

// A page and its block, or null. The page may still be one that can't be written.
static std::pair<void *, page_block *> take_page() {
  const std::lock_guard guard(blocks_lock);
  if (!first_with_room) {
    void *const memory =
        mmap(nullptr, page_block::pages * page_size(), PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (memory == MAP_FAILED) return {};
    enlist(new (memory) page_block);
  }
  page_block *const block = first_with_room;
  const int page = std::countr_zero(block->free);
  block->free &= block->free - 1;
  if (!block->free) delist(block);
  return {reinterpret_cast<char *>(block) + page * page_size(), block};
}

static void give_back(void *page, page_block *block) {
  madvise(page, page_size(), MADV_DONTNEED); // its memory doesn't wait for the rest of the block
  const std::lock_guard guard(blocks_lock);
  if (!block->free) enlist(block);
  block->free |= uint64_t(1) << (static_cast<char *>(page) - reinterpret_cast<char *>(block)) / page_size();
  const bool is_last = !block->next && !block->previous; // it stays: the next kernel may come soon
  if (block->free != page_block::all_free || is_last) return;
  delist(block);
  munmap(block, page_block::pages * page_size());
}

// ---- kernels ----

template <class T> struct generated {
  page_block *home;
  ZELK_JIT_GEMM_GENERATOR(T) record;
  unsigned char code[22];
};

static void destroy(zelk_jit_gemm_generator *generator, int) {
  void *const page = reinterpret_cast<void *>(uintptr_t(generator) & -page_size());
  give_back(page, *static_cast<page_block **>(page));
}
static constexpr void (*functions[])(zelk_jit_gemm_generator *, int) = {destroy};

static bool is_operation(char letter) { return std::strchr("NTCntc", letter) && letter; }

template <class T> static int generate(int32_t kind, zelk_jit_gemm_generator **generator, char layout, char transa,
                                       char transb, int64_t m, int64_t n, int64_t k, const T *alpha, int64_t lda,
                                       int64_t ldb, const T *beta, int64_t ldc, zelk_jit_gemm_kernel *fallback) {
  static_assert(sizeof(generated<T>) <= 4096);
  *generator = nullptr;
  if (!is_operation(transa) || !is_operation(transb)) return 2;
  const auto [page, home] = take_page();
  if (!page) return 2;
  if (mprotect(page, page_size(), PROT_READ | PROT_WRITE) != 0) {
    give_back(page, home);
    return 2;
  }

  if ((layout & ~0x20) == 'R') { // what lies by rows is the transposed product by columns
    std::swap(m, n);
    std::swap(transa, transb);
    std::swap(lda, ldb);
  }
  auto &x = *static_cast<generated<T> *>(page);
  x.home = home;
  *generator = &x.record.shape;
  x.record = {{functions, kind, nullptr, m, n, k, lda, ldb, ldc}, *alpha, *beta, transa, transb, layout};
  x.record.shape.kernel = reinterpret_cast<zelk_jit_gemm_kernel *>(x.code);
  unsigned char code[] = {0x48, 0xBF, 0, 0, 0, 0, 0, 0, 0, 0, // mov rdi, record
                          0x48, 0xB8, 0, 0, 0, 0, 0, 0, 0, 0, // mov rax, fallback
                          0xFF, 0xE0};                        // jmp rax
  static_assert(sizeof code == sizeof x.code);
  std::memcpy(code + 2, generator, 8);
  std::memcpy(code + 12, &fallback, 8);
  std::memcpy(x.code, code, sizeof code);
  if (mprotect(page, page_size(), PROT_READ | PROT_EXEC) == 0) return 0;
  x.record.shape.kernel = fallback; // the system allows no code of our own
  return 1;
}

#define GENERATE(letter, T, kind)                                                                                      \
  int zelk_blas_jit_##letter##gemm_generate_internal ZELK_JIT_GENERATE_ARGS(T) {                                       \
    (void)always_1;                                                                                                    \
    return generate<T>(kind, generator, layout, transa, transb, m, n, k, alpha, lda, ldb, beta, ldc, fallback);        \
  }
GENERATE(s, float, 201)
GENERATE(d, double, 202)
GENERATE(c, zelk_complex_float, 203)
GENERATE(z, zelk_complex_double, 204)
