// Sines and cosines for tables of twiddle factors.
#pragma once

#include "core/zelk_core.h"

namespace zelk::dft {

inline void sine_and_cosine_of_pi(double x, double *sine, double *cosine) { zelk_serv_libm_sincospi(x, sine, cosine); }
inline void sine_and_cosine_of_pi(float x, float *sine, float *cosine) { zelk_serv_libm_sincospif(x, sine, cosine); }

} // namespace zelk::dft
