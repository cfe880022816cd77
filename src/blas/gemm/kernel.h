// The micro-kernel of all packed products.
#pragma once

#include "blas/gemm/traits.h"

namespace zelk {

// In which order the terms of an element are added. `strict`: one after the other, so that an element's bits depend on
// its row of A and its column of B alone. `quick`: small tiles keep several sums to hide the latency of the additions.
enum class term_order { quick, strict };

// The m by n block of C that two packed panels of depth k give. Stores it, or adds it to C with one more rounding.
template <class T> void gemm_kernel(int64_t m, int64_t n, int64_t k, const T *a, const T *b, T *c, int64_t ldc,
                                    bool adds, term_order order);

} // namespace zelk
