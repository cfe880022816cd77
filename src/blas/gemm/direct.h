// Products that are too small or too thin to pay for packing: blocks of the operands as they lie.
#pragma once

#include "blas/gemm/framework.h"

namespace zelk {

// One block: C := alpha * op(A) * op(B) + beta * C. The operands begin at the block's first elements.
template <class R> using gemm_direct_kernel = void(int64_t m, int64_t n, int64_t k, const R *alpha, const R *a,
                                                   int64_t lda, const R *b, int64_t ldb, const R *beta, R *c,
                                                   int64_t ldc);

// The kernels for one pair of operations. `stores` takes beta as 0 and doesn't read C, `adds` takes it as 1, whatever
// the caller's beta is.
template <class R> struct gemm_direct_kernels { gemm_direct_kernel<R> *stores, *adds, *scales; };

// The whole product, with the kernels by op(A) and op(B), transposed or not. Blocks have at most 6048 rows, 144 columns
// and a depth of 256; those of the depth are the outermost, then come the rows.
template <class R> void gemm_direct(const gemm_problem<R> &problem, const zelk_gemm_matrix &a,
                                    const zelk_gemm_matrix &b, const zelk_gemm_matrix &c,
                                    const gemm_direct_kernels<R> (&kernels)[2][2]);

} // namespace zelk
