// Sine and cosine. Every twiddle table carries the rounding of these functions.
#include <cmath>
#include <numbers>

#include "core/zelk_core.h"

double zelk_serv_libm_sin(double radians) { return std::sin(radians); }
double zelk_serv_libm_cos(double radians) { return std::cos(radians); }

// x is taken to its nearest quarter turn q/2, exactly, before pi comes in; the rest is at most 1/4. The sine and the
// cosine are formed in the wider type, so that each result is rounded once.
template <class T, class Wide> static void sine_and_cosine_of_pi(T x, T *sine, T *cosine) {
  const T turn = std::remainder(x, T(2));
  const T quarters = std::rint(2 * turn);
  if (std::isnan(quarters)) {
    *sine = *cosine = quarters;
    return;
  }
  const Wide angle = Wide(turn - quarters / 2) * std::numbers::pi_v<Wide>;
  const T s = static_cast<T>(std::sin(angle)), c = static_cast<T>(std::cos(angle));
  // Adding 0 turns -0 into +0.
  switch (static_cast<int>(quarters) & 3) {
  case 0:
    *sine = s, *cosine = c;
    break;
  case 1:
    *sine = c, *cosine = 0 - s;
    break;
  case 2:
    *sine = 0 - s, *cosine = -c;
    break;
  default:
    *sine = -c, *cosine = s + 0;
    break;
  }
}

void zelk_serv_libm_sincospi(double x, double *sine, double *cosine) {
  sine_and_cosine_of_pi<double, long double>(x, sine, cosine);
}
void zelk_serv_libm_sincospif(float x, float *sine, float *cosine) {
  sine_and_cosine_of_pi<float, double>(x, sine, cosine);
}
