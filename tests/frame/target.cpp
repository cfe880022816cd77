/*
 * Condenses its arguments into one weighted sum or one formatted text, so that a caller can tell
 * from the result whether any was lost or swapped. Before that, when the linker loads the module,
 * a constructor may call back into the program. It takes the function's decimal address from the
 * environment.
 */
#include "tests/frame/target.h"
#include <cstdlib>

#include <cstdarg>
#include <cstdio>
#include <initializer_list>

double target_weigh(int64_t a, int64_t b, int64_t c, int64_t d, int64_t e, int64_t f, __m256d p, __m256d q, __m256d r,
                    __m256d s, __m256d t, __m256d u, __m256d v, __m256d w, int64_t g, double h) {
  double sum = 0;
  int place = 0;
  for (int64_t x : {a, b, c, d, e, f}) sum += ++place * static_cast<double>(x);
  for (__m256d x : {p, q, r, s, t, u, v, w}) {
    for (int i = 0; i < 4; ++i) sum += ++place * x[i];
  }
  return sum + 39 * static_cast<double>(g) + 40 * h;
}

int target_format(char *text, const char *format, ...) {
  va_list values;
  va_start(values, format);
  // Writes up to 99 characters and the terminator, so text must have room for 100.
  const int length = std::vsnprintf(text, 100, format, values);
  va_end(values);
  return length;
}

// Runs what a test wants to see happen while the linker loads a module.
__attribute__((constructor)) static void loading() {
  if (const char *address = std::getenv("ZELK_TEST_WHILE_LOADING"))
    reinterpret_cast<void (*)()>(std::strtoull(address, nullptr, 10))();
}
