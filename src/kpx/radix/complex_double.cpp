/*
 * Instantiates the interleaved and split mixed-radix transforms for double, in both directions.
 */
#include "kpx/radix/complex.h"

namespace zelk {
ZELK_KPX_COMPLEX_PLANS(double, fwd)
ZELK_KPX_COMPLEX_PLANS(double, inv)
} // namespace zelk
