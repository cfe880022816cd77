// Butterflies of 32 points.
#include "dft/butterflies/pass.h"
#include "dft/butterflies/powers.h"

namespace zelk {

ZELK_BUTTERFLIES(32, false)
ZELK_BUTTERFLIES(32, true)

} // namespace zelk
