#include "dft/codelets/codelet.h"

namespace zelk {
ZELK_CODELETS_FROM_51(ZELK_CODELET)
} // namespace zelk
