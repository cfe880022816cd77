// Butterflies of 2 to 8 points.
#include "dft/butterflies/pass.h"

namespace zelk {

// Instantiates the butterflies of 2 to 8 points over the shared networks; 2 and 3 come only with
// false, the others with both.
ZELK_BUTTERFLIES(2, false)
ZELK_BUTTERFLIES(3, false)
ZELK_BUTTERFLIES(4, false)
ZELK_BUTTERFLIES(4, true)
ZELK_BUTTERFLIES(5, false)
ZELK_BUTTERFLIES(5, true)
ZELK_BUTTERFLIES(6, false)
ZELK_BUTTERFLIES(6, true)
ZELK_BUTTERFLIES(7, false)
ZELK_BUTTERFLIES(7, true)
ZELK_BUTTERFLIES(8, false)
ZELK_BUTTERFLIES(8, true)

} // namespace zelk
