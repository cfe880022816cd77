// Butterflies of 64 points.
#include "dft/butterflies/pass.h"
#include "dft/butterflies/powers.h"

namespace zelk {

ZELK_BUTTERFLIES(64, false)

} // namespace zelk
