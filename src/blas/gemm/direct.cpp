#include "blas/gemm/direct.h"

#include "blas/gemm/small/small.h"

namespace zelk {

// The next block of what is left: all of it up to `most`, whole units from two on, and a half in between.
static int64_t next_block(int64_t left, int64_t unit, int64_t most) {
  if (left <= most) return left;
  return left < 2 * unit ? (left + 1) / 2 : unit;
}

template <class R> void gemm_direct(const gemm_problem<R> &problem, const zelk_gemm_matrix &a,
                                    const zelk_gemm_matrix &b, const zelk_gemm_matrix &c,
                                    const gemm_direct_kernels<R> (&kernels)[2][2]) {
  const int64_t m = c.rows, n = c.cols, k = a.cols, lda = a.ld, ldb = b.ld;
  const R *a_base = static_cast<const R *>(a.base), *b_base = static_cast<const R *>(b.base);
  R *c_base = static_cast<R *>(c.base);
  if (m <= 0 || n <= 0) return;
  if (k <= 0 || problem.alpha == 0) {
    if (problem.beta != 1) gemm_scale(m, n, problem.beta, c_base, c.ld);
    return;
  }
  const bool a_transposed = problem.transa_code != 0, b_transposed = problem.transb_code != 0;
  // A few dot products of singles are no work for a kernel.
  if (std::is_same_v<R, float> && a_transposed && !b_transposed && m <= 3 && n <= 15 && m * n <= 31) {
    gemm_small(gemm_operation::transposed, gemm_operation::plain, m, n, k, problem.alpha, a_base, lda, b_base, ldb,
               problem.beta, c_base, c.ld);
    return;
  }
  const gemm_direct_kernels<R> &by_beta = kernels[a_transposed][b_transposed];
  const int64_t rows = 4032, cols = a_transposed ? 96 : 48;
  const int64_t depth = b_transposed ? 96 : a_transposed && std::is_same_v<R, double> ? 192 : 256;

  gemm_direct_kernel<R> *kernel = problem.beta == 0   ? by_beta.stores
                                  : problem.beta == 1 ? by_beta.adds
                                                      : by_beta.scales;
  for (int64_t p = 0, kb; p < k; p += kb, kernel = by_beta.adds) {
    kb = next_block(k - p, depth, depth);
    for (int64_t i = 0, mb; i < m; i += mb) {
      mb = next_block(m - i, rows, rows * 3 / 2);
      for (int64_t j = 0, nb; j < n; j += nb) {
        nb = next_block(n - j, cols, cols * 3 / 2);
        kernel(mb, nb, kb, &problem.alpha, a_base + (a_transposed ? p + i * lda : i + p * lda), lda,
               b_base + (b_transposed ? j + p * ldb : p + j * ldb), ldb, &problem.beta, c_base + i + j * c.ld, c.ld);
      }
    }
  }
}

// ---- the driver ----

// Whether the small-size routine is faster than packing, as measured: for few products in a small C, and for a few rows
// or columns, unless all its sums are short.
template <class R> static bool small_pays(bool a_plain, bool b_plain, int64_t m, int64_t n, int64_t k) {
  const double products = double(m) * n * k;
  if (a_plain) return m <= 8 || n <= 4 || (m * n * sizeof(R) < 2500 && products < 24 * 24 * 24);
  if (products < 10 * 10 * 10) return true;
  return k >= 16 && (b_plain ? m <= 8 || n <= 4 : m <= 2 || n == 1);
}

// There are no kernels for gemm_direct yet. The small-size routine is faster in one go than block by block.
template <class R> int gemm_direct_driver ZELK_GEMM_DRIVER_ARGS {
  (void)buffers, (void)info;
  auto *problem = static_cast<gemm_problem<R> *>(problem_record);
  const bool a_plain = problem->transa_code == 0, b_plain = problem->transb_code == 0;
  if (a->cols > 0 && problem->alpha != 0 && small_pays<R>(a_plain, b_plain, c->rows, c->cols, a->cols)) {
    gemm_small_dispatch<R>(problem, a, b, c);
    return 0;
  }
  zelk_gemm_kernel_info packing;
  gemm_init_blk_info<R>(&packing.blk);
  gemm_initialize_kernel_info<R>(problem, a, b, &packing.blk, &packing);
  return packing.driver(problem, a, b, c, nullptr, &packing);
}

#define INSTANTIATE(R)                                                                                                 \
  template void gemm_direct(const gemm_problem<R> &, const zelk_gemm_matrix &, const zelk_gemm_matrix &,               \
                            const zelk_gemm_matrix &, const gemm_direct_kernels<R>(&)[2][2]);                          \
  template int gemm_direct_driver<R> ZELK_GEMM_DRIVER_ARGS;
INSTANTIATE(float)
INSTANTIATE(double)

} // namespace zelk
