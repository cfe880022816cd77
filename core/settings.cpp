// Modes, the clock, and what the library reports: kept for whoever asks, and shown on standard error.
#include <atomic>
#include <cctype>
#include <chrono>
#include <cstdio>
#include <mutex>
#include <string_view>

#include "core/zelk_core.h"
#include "core/zelk_core_settings.h"

static std::atomic<int> reproducible{0};
static std::atomic<int> threads{0};
// A plain int, since zelk_serv_verbose_mode hands out its address and callers read it through that
// pointer.
static int verbose = 0;

void zelk_core_set_reproducible(int on) { reproducible = on; }
void zelk_core_set_threads(int count) { threads = count; }
int zelk_core_threads() { return threads; }
void zelk_core_set_verbose(int on) { verbose = on != 0; }

int zelk_serv_cbwr_get(int) { return reproducible ? 0x10001 : 1; }
int *zelk_serv_verbose_mode() { return &verbose; }

double zelk_serv_dsecnd() {
  // The steady clock counts from an arbitrary start, so only the difference of two readings means
  // anything.
  return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

// Reports of one kind: how many, and the last one.
struct report_log {
  std::mutex lock;
  int64_t count = 0;
  int64_t position = 0;
  char routine[32] = "";

  void add(std::string_view name, int64_t at) {
    std::lock_guard guard(lock);
    ++count;
    position = at;
    // copy returns how many characters it took, which is where the end mark goes: a name of 40 is
    // cut to 31 and closed at routine[31].
    routine[name.copy(routine, sizeof routine - 1)] = 0;
  }
  int64_t so_far() {
    std::lock_guard guard(lock);
    return count;
  }
};

static report_log warnings, errors;

// Returns 1 for a null pointer, so that the caller can branch on it. A warning concerns no
// argument, hence position 0.
int zelk_serv_check_ptr_and_warn(const void *pointer, const char *routine) {
  if (pointer) return 0;
  warnings.add(routine, 0);
  std::fprintf(stderr, "zelk warning: %s runs without its work buffer, memory is short\n", routine);
  return 1;
}

// The name comes with its length and needs no end mark, so both the log and the printed format are
// bounded by routine_length.
void zelk_serv_xerbla(const char *routine, const int64_t *position, int routine_length) {
  errors.add({routine, static_cast<size_t>(routine_length)}, *position);
  std::fprintf(stderr, "zelk error: argument %lld of %.*s is wrong\n", static_cast<long long>(*position),
               routine_length, routine);
}

int64_t zelk_core_warnings() { return warnings.so_far(); }
const char *zelk_core_last_warning() { return warnings.routine; }

int64_t zelk_core_errors() { return errors.so_far(); }
const char *zelk_core_last_error(int64_t *position) {
  *position = errors.position;
  return errors.routine;
}

// Compares the first characters only, so "n" matches "No". The casts matter because toupper is
// undefined for negative char values.
int zelk_serv_lsame(const char *a, const char *b, int, int) {
  return std::toupper(static_cast<unsigned char>(*a)) == std::toupper(static_cast<unsigned char>(*b));
}
