/*
 * Gives each place along a transformed axis the eigenvalue of its mode, for solvers that add it to
 * a diagonal, and answers how many threads may run.
 */
#include "core/pde/stage.h"

#include <cmath>
#include <limits>
#include <numbers>

namespace zelk::pde {

void find_modes(const axis &a, double step, double *values) {
  const bool mixed = a.kind == sides::dn || a.kind == sides::nd, periodic = a.kind == sides::pp;
  for (int64_t i = 0; i < a.stored; ++i) {
    // With odd n a periodic line holds each mode above 0 twice: n = 5 gives modes 0, 1, 1, 2, 2.
    const int64_t place = i + a.first(), mode = periodic && a.n % 2 ? (place + 1) / 2 : place - (a.kind == sides::dn);
    const double angle = std::numbers::pi * (mixed ? 0.5 * double(2 * mode + 1) : double(mode)) / double(a.n);
    const double root = 2 * std::sin(periodic ? angle : 0.5 * angle) / step;
    const bool none = place == 0 ? a.kind == sides::dd || a.kind == sides::dn
                                 : place == a.n && a.kind != sides::nn && a.kind != sides::dn;
    values[i] = none ? std::numeric_limits<double>::infinity() : root * root;
  }
}

} // namespace zelk::pde

void zelk_pdepl_pl_get_max_thread(int64_t *threads, int64_t *status) {
  *threads = zelk_core_processors();
  *status = 0;
}
