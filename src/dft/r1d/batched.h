// What other backends ask about the short real transforms of batched.cpp.
#pragma once

#include <cstdint>

namespace zelk::dft {

// Whether interleaved real transforms of n points run in lanes.
bool fits_lanes(int64_t n);

} // namespace zelk::dft
