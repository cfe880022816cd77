// Products that are too small or too thin to pay for packing: blocks of the operands as they lie.
#pragma once

#include "blas/gemm/framework.h"

namespace zelk {

// What becomes of C. `stores` doesn't read it. Only `scales` minds beta.
enum class direct_update { stores, adds, scales };

// C := alpha * op(A) * op(B) + beta * C, for a whole product or for a block of one.
template <class R> struct direct_product {
  int64_t m, n, k;
  R alpha, beta;
  const R *a;
  int64_t lda;
  bool a_transposed;
  const R *b;
  int64_t ldb;
  bool b_transposed;
  R *c;
  int64_t ldc;
  direct_update update = {}; // of a block; a whole product goes by beta
};

// Computes one block: at most 6048 rows, 144 columns and a depth of 256.
//
// An element's bits follow from its place in the block. With w lanes in a register, the rows go in pairs of registers;
// what remains is a pair, too, if it is more than one register. Columns go in sixes. An element of a pair in a group of
// four or more columns has one sum, any other two, for even and odd depths, which meet before an odd last one. Groups
// of one or two columns round every product, others fuse it.
template <class R> void gemm_direct_kernel(const direct_product<R> &block);

// The whole product, block by block. Those of the depth are the outermost, then come the rows.
template <class R>
void gemm_direct(const direct_product<R> &product, void (*kernel)(const direct_product<R> &) = gemm_direct_kernel<R>);

} // namespace zelk
