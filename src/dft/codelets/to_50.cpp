#include "dft/codelets/codelet.h"

namespace zelk {
ZELK_CODELETS_TO_50(ZELK_CODELET)
} // namespace zelk
