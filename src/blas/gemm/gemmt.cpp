// Products of which only one triangle is wanted.
#include "blas/gemm/framework.h"

namespace zelk {

// Sets up an n by n product like a GEMM call, but hands it to the driver for one triangle.
template <class T> static void gemmt ZELK_GEMMT_ARGS(T) {
  const T alpha_value = load<T>(alpha), beta_value = load<T>(beta);
  if (*n <= 0 || (equals(beta_value, 1) && (*k <= 0 || equals(alpha_value, 0)))) return;
  // Letters other than T and C become N, so the problem and both operands are built from the same
  // three letters.
  const auto letter = [](char c) { return is_letter(c, 'T') ? 'T' : is_letter(c, 'C') ? 'C' : 'N'; };
  const char letter_a = letter(*transa), letter_b = letter(*transb);
  const bool upper = is_letter(uplo, 'U');

  gemm_problem<T> problem = gemm_problem_for<T>(&letter_a, &letter_b, alpha_value, beta_value);
  // The type must be set before the table is filled: `gemm_problem_for` makes a GEMM, and for that
  // type `tri_driver` would stay null.
  problem.type = zelk_gemm_gemmt;
  problem.uplo = uplo;
  problem.uplo_code = upper ? 0 : is_letter(uplo, 'L') ? 1 : -1;
  zelk_gemm_matrix a_matrix = gemm_operand(letter_a, *n, *k, a, *lda),
                   b_matrix = gemm_operand(letter_b, *k, *n, b, *ldb);
  zelk_gemm_matrix c_matrix = gemm_operand('N', *n, *n, c, *ldc);
  c_matrix.flags |= upper ? zelk_gemm_upper : zelk_gemm_lower;
  zelk_gemm_kernel_info info;
  gemm_init_blk_info<T>(&info.blk);
  gemm_initialize_kernel_info<T>(&problem, &a_matrix, &b_matrix, &info.blk, &info);
  // Offset 0 puts the edge of the triangle on the main diagonal of C.
  const int64_t offset = 0;
  // Nonzero means no memory. If `gemm_triangle_driver` has scaled the triangle by then, it has set
  // the problem's beta to 1, so the small path doesn't scale it twice.
  if (info.tri_driver(&problem, &a_matrix, &b_matrix, &c_matrix, &offset, nullptr, &info) != 0)
    info.small_path(&problem, &a_matrix, &b_matrix, &c_matrix);
}

} // namespace zelk

#define GEMMT(letter, T)                                                                                               \
  void zelk_blas_avx2_x##letter##gemmt ZELK_GEMMT_ARGS(T) {                                                            \
    zelk::gemmt<T>(uplo, transa, transb, n, k, alpha, a, lda, b, ldb, beta, c, ldc);                                   \
  }
GEMMT(s, float)
GEMMT(d, double)
GEMMT(c, zelk_complex_float)
GEMMT(z, zelk_complex_double)
