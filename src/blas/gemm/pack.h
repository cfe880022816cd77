// Packed panels: blocks of operands in the order in which the micro-kernel reads them.
//
// The rows of op(A), or the columns of op(B), are cut into strips (see for_strips). A strip of width w holds for each
// depth p in turn its w elements; strips follow each other without gaps, so that the one which begins at row i begins
// at element i * depth. Nothing is filled up.
#pragma once

#include "blas/gemm/traits.h"

namespace zelk {

// How the elements of one depth lie in the stored operand: op(A) = A and op(B) = transposed B have them side by side.
enum class lie { side_by_side, a_column_apart };

template <class T, lie how, int unit>
void gemm_pack(int64_t depth, int64_t extent, const T *from, int64_t ld, const T &scale, bool conjugates, T *to);

} // namespace zelk
