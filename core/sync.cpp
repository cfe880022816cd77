// Locks on a caller's word.
#include <atomic>
#include <thread>

#include "core/zelk_core.h"

// Locks and unlocks a word that is 0 when free: waiters only read and yield until it looks free,
// then try the exchange again, whose acquire pairs with the unlock's release.
void zelk_serv_lock(int32_t *word) {
  std::atomic_ref<int32_t> lock(*word);
  while (lock.exchange(1, std::memory_order_acquire)) {
    while (lock.load(std::memory_order_relaxed)) std::this_thread::yield();
  }
}

void zelk_serv_unlock(int32_t *word) { std::atomic_ref<int32_t>(*word).store(0, std::memory_order_release); }

void zelk_serv_thread_yield() { std::this_thread::yield(); }
