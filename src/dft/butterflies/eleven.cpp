// Butterflies of 11 and 22 points.
#include "dft/butterflies/pass.h"

namespace zelk {

ZELK_BUTTERFLIES(11, false)
ZELK_BUTTERFLIES(11, true)
ZELK_BUTTERFLIES(22, false)

} // namespace zelk
