// Butterflies of 27 points.
#include "dft/butterflies/r27.h"
#include "dft/butterflies/pass.h"

namespace zelk {

ZELK_BUTTERFLIES(27, false)

} // namespace zelk
