// Drivers that are reached through descriptors only.
#pragma once

#include "zelk_avx2/dft.h"

namespace zelk::dft {

// One two-dimensional transform into another array.
template <class T> dfti_2d_out plane_out;

} // namespace zelk::dft
