// Settings and warnings of the core library.
#include <atomic>
#include <cctype>
#include <cmath>
#include <cstdio>

#include "core/zelk_core.h"
#include "core/zelk_core_settings.h"

static std::atomic<int> reproducible{0};
static std::atomic<int64_t> warnings{0};
static char last_warning[64];

void zelk_core_set_reproducible(int on) { reproducible = on; }

int zelk_serv_cbwr_get(int) { return reproducible ? 0x10001 : 1; }

int zelk_serv_check_ptr_and_warn(const void *pointer, const char *routine) {
  if (pointer) return 0;
  ++warnings;
  std::snprintf(last_warning, sizeof last_warning, "%s", routine);
  std::fprintf(stderr, "zelk warning: %s runs without its work buffer, memory is short\n", routine);
  return 1;
}

int64_t zelk_core_warnings() { return warnings; }
const char *zelk_core_last_warning() { return last_warning; }

int zelk_serv_lsame(const char *a, const char *b, int, int) {
  return std::toupper(static_cast<unsigned char>(*a)) == std::toupper(static_cast<unsigned char>(*b));
}

double zelk_serv_libm_sin(double radians) { return std::sin(radians); }
double zelk_serv_libm_cos(double radians) { return std::cos(radians); }
