// Butterflies of 10, 12, 14 and 15 points.
#include "dft/butterflies/pass.h"

namespace zelk {

ZELK_BUTTERFLIES(10, false)
ZELK_BUTTERFLIES(10, true)
ZELK_BUTTERFLIES(12, false)
ZELK_BUTTERFLIES(12, true)
ZELK_BUTTERFLIES(14, false)
ZELK_BUTTERFLIES(14, true)
ZELK_BUTTERFLIES(15, false)
ZELK_BUTTERFLIES(15, true)

} // namespace zelk
