// Butterflies of 13 points.
#include "dft/butterflies/thirteen.h"
#include "dft/butterflies/pass.h"

namespace zelk {

ZELK_BUTTERFLIES(13, false)
ZELK_BUTTERFLIES(13, true)

} // namespace zelk
