// Drivers that are reached through descriptors only.
#pragma once

#include "zelk_avx2/dft.h"

namespace zelk::dft {

// One two-dimensional transform into another array: single and double precision.
dfti_2d_out xcdft2d_out, xzdft2d_out;

} // namespace zelk::dft
