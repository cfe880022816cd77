/*
 * Instantiates the mixed-radix entry points for float, which pulls in their short-length
 * functions.
 */
#include "kpx/radix/complex.h"

namespace zelk {
ZELK_KPX_COMPLEX_PLANS(float, fwd)
ZELK_KPX_COMPLEX_PLANS(float, inv)
} // namespace zelk
