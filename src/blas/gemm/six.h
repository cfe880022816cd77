// Products with a 6 by 6 matrix that stays in registers.
#pragma once

#include "blas/gemm/traits.h"

namespace zelk {

// C := alpha * A * B + beta * C for A of 6 by 6 and n columns. beta = 0 doesn't read C.
template <class R>
void gemm_six(int64_t n, R alpha, const R *a, int64_t lda, const R *b, int64_t ldb, R beta, R *c, int64_t ldc);

} // namespace zelk
