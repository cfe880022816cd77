// The tables of all types. Their bits are fixed: angles are rounded to T, and those of types 2 to 5 add up.
#include <cmath>
#include <numbers>

#include "pde/tt/line.h"

namespace zelk::pde {

// `count` values of sin(angle) after `start`, each angle `step` more than the last.
template <class T> static void add_sines(T *out, int64_t count, T start, T step) {
  T angle = start;
  for (int64_t k = 0; k < count; ++k) {
    angle += step;
    out[k] = T(std::sin(double(angle)));
  }
}

template <class T> static void add_pairs(T *out, int64_t count, T step) {
  T angle = 0;
  for (int64_t k = 0; k < count; ++k) {
    angle += step;
    out[2 * k] = T(std::cos(double(angle)));
    out[2 * k + 1] = T(std::sin(double(angle)));
  }
}

template <class T> void make_tables(int64_t n, int64_t type, T *params) {
  const int64_t m = n / 2;
  const T step = T(std::numbers::pi) / T(n);
  if (type == 0) {
    for (int64_t k = 1; k <= m; ++k) params[1 + k] = T(std::sin(double(T(k) * step)));
  } else if (type == 1) {
    for (int64_t k = 1; k <= m; ++k) {
      const double angle = double(T(k) * step);
      params[2 * k] = T(std::cos(angle));
      params[2 * k + 1] = T(std::sin(angle));
    }
  } else {
    add_pairs(params + 2, m, step);
    if (type >= 4) add_sines(params + n + 2, n, -step / 4, step / 2);
    add_sines(params + (type >= 4 ? 2 * n : n) + 2, m, -step / 2, step);
  }
}
template void make_tables(int64_t, int64_t, float *);
template void make_tables(int64_t, int64_t, double *);

} // namespace zelk::pde
