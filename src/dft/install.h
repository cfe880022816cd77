// The last step of a backend's commit.
#pragma once

#include "zelk_avx2/dft.h"

namespace zelk::dft {

// Marks the node as committed. It computes with these functions, also where a node kernel is asked for.
void install(dfti_node *node, dfti_compute *forward, dfti_compute *backward);

} // namespace zelk::dft
