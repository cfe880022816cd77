#include "core/team.h"

#include <immintrin.h>
#include <pthread.h>
#include <sched.h>
#include <signal.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <system_error>
#include <thread>

// All that the threads touch is plain and static: they outlive every destructor, up to the end of the process.

static constexpr int most_members = 256;

// What a member is to do: the number changes from odd to even when it is called, and back when somebody takes that
// call. That is the member itself, or the caller, who didn't want to wait for it any more.
struct alignas(64) member_call {
  std::atomic<unsigned> number;

  bool take(unsigned called) { return number.compare_exchange_strong(called, called + 1, std::memory_order_acq_rel); }
};
static member_call calls[most_members];

static struct {
  void (*body)(const void *task, int rank, int size);
  const void *task;
  int size;
  unsigned rounding; // the caller's modes of floating-point arithmetic
  uint16_t long_rounding;
} work;

alignas(64) static std::atomic<int> at_work; // members that haven't ended yet, the caller not counted
alignas(64) static std::atomic<int> taken;   // whether a call has the team
static int standing = 1;                     // members that there are, with the caller. Owned by whoever has the team

static thread_local bool inside_body;

// The modes of the arithmetic of long doubles.
static uint16_t long_modes() {
  uint16_t modes;
  asm volatile("fnstcw %0" : "=m"(modes));
  return modes;
}
static void set_long_modes(uint16_t modes) { asm volatile("fldcw %0" : : "m"(modes)); }

// Waits until the value isn't `old` any more, attentively for a moment, then asleep.
template <class T> static T next_value(const std::atomic<T> &value, T old) {
  using clock = std::chrono::steady_clock;
  constexpr auto attention = std::chrono::microseconds(100);
  for (clock::time_point start = clock::now(); clock::now() - start < attention; std::this_thread::yield()) {
    for (int i = 0; i < 100; ++i) {
      if (const T now = value.load(std::memory_order_acquire); now != old) return now;
      _mm_pause();
    }
  }
  value.wait(old, std::memory_order_acquire);
  return value.load(std::memory_order_acquire);
}

static void stand(int rank) {
  inside_body = true;
  for (unsigned seen = 1;;) {
    seen = next_value(calls[rank].number, seen);
    if (seen % 2 != 0 || !calls[rank].take(seen++)) continue;
    _mm_setcsr(work.rounding);
    set_long_modes(work.long_rounding);
    work.body(work.task, rank, work.size);
    if (at_work.fetch_sub(1, std::memory_order_acq_rel) == 1) at_work.notify_one();
  }
}

// Only the thread that forked lives on in the child.
static void forget_team() {
  standing = 1;
  at_work = 0;
  taken = 0;
}

// Adds members, as far as the system lets us.
static void grow(int size) {
  static const int registered = pthread_atfork(nullptr, nullptr, forget_team);
  if (registered != 0) return;
  // Signals that are sent to the process are for the program's own threads.
  sigset_t sent, before;
  sigfillset(&sent);
  for (int own : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGTRAP, SIGSYS}) sigdelset(&sent, own);
  pthread_sigmask(SIG_BLOCK, &sent, &before);
  try {
    for (; standing < size; ++standing) {
      calls[standing].number = 1;
      std::thread(stand, standing).detach();
    }
  } catch (const std::system_error &) { // a smaller team does
  }
  pthread_sigmask(SIG_SETMASK, &before, nullptr);
}

int zelk_core_processors() {
  static const int processors = [] {
    cpu_set_t allowed;
    const bool known = sched_getaffinity(0, sizeof allowed, &allowed) == 0;
    return std::max(1, known ? CPU_COUNT(&allowed) : int(std::thread::hardware_concurrency()));
  }();
  return processors;
}

int zelk_core_team_limit() { return inside_body ? 1 : zelk_core_processors(); }

static int run(int wanted, void (*body)(const void *task, int rank, int size), const void *task, bool waits_for_all) {
  const bool within = inside_body;
  const bool alone = wanted < 2 || within || taken.exchange(1, std::memory_order_acquire);
  inside_body = true;
  int size = 1;
  if (!alone) {
    size = std::min(wanted, most_members);
    if (size > standing) grow(size);
    size = std::min(size, standing);
    work = {body, task, size, _mm_getcsr(), long_modes()};
    at_work.store(size - 1, std::memory_order_relaxed);
    for (int rank = 1; rank < size; ++rank) {
      calls[rank].number.fetch_add(1, std::memory_order_release);
      calls[rank].number.notify_one();
    }
  }
  body(task, 0, size);
  if (!alone) {
    for (int rank = 1; rank < size && !waits_for_all; ++rank) {
      const unsigned number = calls[rank].number.load(std::memory_order_relaxed);
      if (number % 2 == 0 && calls[rank].take(number)) at_work.fetch_sub(1, std::memory_order_relaxed);
    }
    for (int left = at_work.load(std::memory_order_acquire); left > 0;) left = next_value(at_work, left);
    taken.store(0, std::memory_order_release);
  }
  inside_body = within;
  return size;
}

int zelk_core_run_team(int wanted, void (*body)(const void *task, int rank, int size), const void *task) {
  return run(wanted, body, task, true);
}

void zelk_core_run_helpers(int wanted, void (*body)(const void *task, int rank, int size), const void *task) {
  run(wanted, body, task, false);
}
