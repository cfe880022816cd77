// Butterflies of 9 and 18 points.
#include "dft/butterflies/nine.h"
#include "dft/butterflies/pass.h"

namespace zelk {

ZELK_BUTTERFLIES(9, false)
ZELK_BUTTERFLIES(9, true)
ZELK_BUTTERFLIES(18, false)
ZELK_BUTTERFLIES(18, true)

} // namespace zelk
