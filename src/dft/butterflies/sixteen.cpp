// Butterflies of 16 points.
#include "dft/butterflies/pass.h"
#include "dft/butterflies/powers.h"

namespace zelk {

ZELK_BUTTERFLIES(16, false)
ZELK_BUTTERFLIES(16, true)

} // namespace zelk
