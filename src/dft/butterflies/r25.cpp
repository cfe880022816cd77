// Butterflies of 25 points.
#include "dft/butterflies/r25.h"
#include "dft/butterflies/pass.h"

namespace zelk {

ZELK_BUTTERFLIES(25, false)
ZELK_BUTTERFLIES(25, true)

} // namespace zelk
