/*
 * Cuts a product into blocks of depth, rows and columns and passes each to a kernel, with the
 * operands left where they lie. Products without depth or with alpha 0 at most scale C, and tiny
 * dot products of floats go to gemm_small, both before any blocking. As depth is the outermost
 * loop, beta acts on C in the first depth block, and later ones add. The driver turns matrices and
 * a problem record into one direct_product.
 */
#include "blas/gemm/direct.h"

#include "blas/gemm/small/small.h"

namespace zelk {

// The next block of what is left: all of it up to `most`, whole units from two on, and a half in between.
static int64_t next_block(int64_t left, int64_t unit, int64_t most) {
  // For columns, with unit 48 and most 72, 100 left give 48 and then 52, while 80 give 40 and 40,
  // so that no thin block is left over.
  if (left <= most) return left;
  return left < 2 * unit ? (left + 1) / 2 : unit;
}

template <class R> void gemm_direct(const direct_product<R> &x, void (*kernel)(const direct_product<R> &)) {
  if (x.m <= 0 || x.n <= 0) return;
  if (x.k <= 0 || x.alpha == 0) {
    if (x.beta != 1) gemm_scale(x.m, x.n, x.beta, x.c, x.ldc);
    return;
  }
  // A few dot products of singles are no work for a kernel.
  if (std::is_same_v<R, float> && x.a_transposed && !x.b_transposed && x.m <= 3 && x.n <= 15 && x.m * x.n <= 31) {
    gemm_small(gemm_operation::transposed, gemm_operation::plain, x.m, x.n, x.k, x.alpha, x.a, x.lda, x.b, x.ldb,
               x.beta, x.c, x.ldc);
    return;
  }
  const int64_t rows = 4032, cols = x.a_transposed ? 96 : 48;
  const int64_t depth = x.b_transposed ? 96 : x.a_transposed && std::is_same_v<R, double> ? 192 : 256;

  direct_product<R> block = x;
  block.update = x.beta == 0 ? direct_update::stores : x.beta == 1 ? direct_update::adds : direct_update::scales;
  // In the loop's step, block.k is still the depth just done. Each element of C has met beta by
  // then, and switching to `adds` keeps it from being scaled again.
  for (int64_t p = 0; p < x.k; p += block.k, block.update = direct_update::adds) {
    block.k = next_block(x.k - p, depth, depth);
    for (int64_t i = 0; i < x.m; i += block.m) {
      block.m = next_block(x.m - i, rows, rows * 3 / 2);
      block.a = x.a + (x.a_transposed ? p + i * x.lda : i + p * x.lda);
      for (int64_t j = 0; j < x.n; j += block.n) {
        block.n = next_block(x.n - j, cols, cols * 3 / 2);
        block.b = x.b + (x.b_transposed ? j + p * x.ldb : p + j * x.ldb);
        block.c = x.c + i + j * x.ldc;
        kernel(block);
      }
    }
  }
}

template <class R> int gemm_direct_driver ZELK_GEMM_DRIVER_ARGS {
  (void)buffers, (void)info;
  const auto &problem = *static_cast<gemm_problem<R> *>(problem_record);
  gemm_direct<R>({c->rows, c->cols, a->cols, problem.alpha, problem.beta, static_cast<const R *>(a->base), a->ld,
                  problem.transa_code != 0, static_cast<const R *>(b->base), b->ld, problem.transb_code != 0,
                  static_cast<R *>(c->base), c->ld});
  return 0;
}

#define INSTANTIATE(R)                                                                                                 \
  template void gemm_direct(const direct_product<R> &, void (*)(const direct_product<R> &));                           \
  template int gemm_direct_driver<R> ZELK_GEMM_DRIVER_ARGS;
INSTANTIATE(float)
INSTANTIATE(double)

} // namespace zelk
