// Single transforms so long that threads share one.
#pragma once

#include "zelk_avx2/dft.h"

// Lets `threads` threads compute the transform of a committed one-dimensional complex descriptor, if it is long enough.
void share_long_transform(dfti_node *node, int32_t threads);
