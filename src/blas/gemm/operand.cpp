// The records that describe a call.
#include "blas/gemm/framework.h"

namespace zelk {

void *gemm_address_normal(int64_t i, int64_t j, const zelk_gemm_matrix *matrix) {
  // The base has no type, so the offset is counted in bytes.
  return static_cast<char *>(matrix->base) + (i + j * matrix->ld) * matrix->elem_size;
}

void *gemm_address_transposed(int64_t i, int64_t j, const zelk_gemm_matrix *matrix) {
  return gemm_address_normal(j, i, matrix);
}

// Here i is the depth and j the row or column at which a strip begins; inside a strip the formula
// doesn't hold. With panel_mnr = 16, panel_kr = 1 and 100 rows, (2, 32) lies at element 2 * 16 +
// 32 * 100 = 3232.
void *gemm_panel_address(int64_t i, int64_t j, const zelk_gemm_matrix *panel) {
  const int64_t depth = up_to(panel->panel_kr, panel->rows);
  return static_cast<char *>(panel->base) + (i * panel->panel_mnr + j * depth) * panel->elem_size;
}

int32_t gemm_transposition_code(char letter) {
  // Clearing this bit turns small letters into capitals: 'n', 0x6E, becomes 'N', 0x4E.
  switch (letter & ~0x20) {
  case 'N':
    return 0;
  case 'T':
    return 1;
  case 'C':
    return 2;
  default:
    return -1;
  }
}

zelk_gemm_matrix gemm_operand(char letter, int64_t rows, int64_t cols, const void *base, int64_t ld,
                              int64_t elem_size) {
  const int32_t code = gemm_transposition_code(letter);
  zelk_gemm_matrix matrix = {};
  matrix.base = const_cast<void *>(base);
  matrix.rows = matrix.panel_rows = rows;
  matrix.cols = cols;
  matrix.ld = ld;
  matrix.elem_size = elem_size;
  // One bit for each code: 1 for N, 2 for T, 4 for C, and none for an unknown letter. T and C
  // share their address function, so only the flag tells them apart.
  matrix.flags = code < 0 ? 0 : 1 << code;
  matrix.address = code == 0 ? gemm_address_normal : gemm_address_transposed;
  return matrix;
}

template <class T>
gemm_problem<T> gemm_problem_for(const char *transa, const char *transb, const T &alpha, const T &beta) {
  gemm_problem<T> problem = {};
  problem.transa = transa;
  problem.transb = transb;
  problem.alpha = alpha;
  problem.beta = beta;
  problem.side_code = problem.uplo_code = problem.diag_code = 2;
  // An unknown letter gives -1 here.
  problem.transa_code = gemm_transposition_code(*transa);
  problem.transb_code = gemm_transposition_code(*transb);
  problem.type = zelk_gemm_gemm;
  return problem;
}

#define INSTANTIATE(T) template gemm_problem<T> gemm_problem_for(const char *, const char *, const T &, const T &);
INSTANTIATE(float)
INSTANTIATE(double)
INSTANTIATE(zelk_complex_float)
INSTANTIATE(zelk_complex_double)

} // namespace zelk
