// Packed panels of integer products, as kernel.h describes them.
#pragma once

#include "blas/gemm/pack.h"

namespace zelk {

// Copies `extent` lines of `depth` elements, and stores the sum of each line if `sums` isn't null.
template <class T, lie how, int unit>
void pack_integers(int64_t depth, int64_t extent, const T *from, int64_t ld, T *to, int32_t *sums);

} // namespace zelk
