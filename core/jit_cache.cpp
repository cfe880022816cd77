// The table of generated kernels: lists of entries that the kernel library makes and links, with a lock for each list
// and one for their total. Entries are complete when they are linked, and stay: only writers have to wait.
#include <pthread.h>

#include <atomic>
#include <mutex>
#include <new>

#include "core/zelk_core_jit.h"

static constexpr int buckets = 4096;

struct bucket {
  std::mutex writers;
  std::atomic<zelk_jit_gemm_entry *> first = nullptr;
};

static bucket table[buckets];
static std::mutex total_lock;
static int total;

// Only the thread that forked lives on in the child, which needs new locks for those that others held.
static std::atomic<int> writing; // threads that have a list's lock or wait for one
static void renew_locks() {
  new (&total_lock) std::mutex;
  if (writing.exchange(0) == 0) return;
  for (bucket &list : table) new (&list.writers) std::mutex;
}
[[maybe_unused]] static const int registered = pthread_atfork(nullptr, nullptr, renew_locks);

void zelk__blas_read_lock_jit_hashtable(int) {}
void zelk__blas_read_unlock_jit_hashtable(int) {}
void zelk__blas_write_lock_jit_hashtable(int at) {
  ++writing;
  table[at].writers.lock();
}
void zelk__blas_write_unlock_jit_hashtable(int at) {
  table[at].writers.unlock();
  --writing;
}

void zelk__blas_read_no_lock_jit_hashtable(zelk_jit_gemm_entry **first, int at) { *first = table[at].first; }
void zelk__blas_read_with_lock_jit_hashtable(zelk_jit_gemm_entry **first, int at) { *first = table[at].first; }

void zelk__blas_write_jit_hashtable(zelk_jit_gemm_entry *entry, int at) { table[at].first = entry; }

void zelk__blas_lock_total_jits() { total_lock.lock(); }
void zelk__blas_unlock_total_jits() { total_lock.unlock(); }
int zelk__blas_get_total_jits() { return total; }
void zelk__blas_incr_number_jits(int) { ++total; }
