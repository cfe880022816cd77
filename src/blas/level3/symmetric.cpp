// Products with a symmetric or Hermitian matrix, and updates of one by a matrix times its own transpose.
#include "blas/gemm/small/level3.h"
#include "blas/level3/calls.h"
#include "core/zelk_core.h"

namespace zelk {

// Up to this many rows and columns packing doesn't pay.
template <class T> constexpr int64_t small_symmetric_size = 7;
template <> constexpr int64_t small_symmetric_size<float> = 10;
template <> constexpr int64_t small_symmetric_size<zelk_complex_double> = 9;

// Small problems go straight to symmetric_small. The others are described as a general product in
// which A carries a flag for its stored triangle. gemm_initialize_kernel_info has to fill info
// before its driver can be called to write C.
template <class T, bool hermitian> static void symmetric_product ZELK_SYMM_ARGS(T) {
  if (*m < 1 || *n < 1) return;
  const bool left = is_letter(side, 'L'), upper = is_letter(uplo, 'U');
  const bool reproducible = zelk_serv_cbwr_get(-1) & 0x10000;
  // Both sizes count, not just the order of A: for float, 10 by 10 goes this way, while 10 by 11
  // goes to the driver. With the bit 0x10000 set, even the smallest product takes the driver.
  if (!reproducible && std::max(*m, *n) <= small_symmetric_size<T>)
    return symmetric_small<T>(
        {left, upper, hermitian, *m, *n, load<T>(alpha), a, *lda, b, *ldb, load<T>(beta), c, *ldc});
  gemm_problem<T> problem =
      level3_problem<T>(hermitian ? zelk_gemm_hemm : zelk_gemm_symm, load<T>(alpha), load<T>(beta));
  problem.side = side;
  problem.uplo = uplo;
  problem.side_code = !left;
  problem.uplo_code = !upper;
  // A is square and must fit the side it stands on: with m = 20 and n = 3 its order is 20 from the
  // left and 3 from the right.
  const int64_t order = left ? *m : *n;
  zelk_gemm_matrix a_matrix = gemm_operand('N', order, order, a, *lda), b_matrix = gemm_operand('N', *m, *n, b, *ldb),
                   c_matrix = gemm_operand('N', *m, *n, c, *ldc);
  // Plain assignments: flags that gemm_operand may have set are replaced, so A is marked by its
  // triangle alone.
  a_matrix.flags = upper ? zelk_gemm_upper : zelk_gemm_lower;
  b_matrix.flags = c_matrix.flags = 0;
  zelk_gemm_kernel_info info;
  gemm_init_blk_info<T>(&info.blk);
  gemm_initialize_kernel_info<T>(&problem, &a_matrix, &b_matrix, &info.blk, &info);
  info.driver(&problem, &a_matrix, &b_matrix, &c_matrix, nullptr, &info);
}

// S is real for Hermitian matrices.
template <class T, class S, bool hermitian> static void rank_k_update ZELK_SYRK_ARGS(T, S) {
  const S alpha_value = load<S>(alpha), beta_value = load<S>(beta);
  // With beta = 1 and no product, C stays as it is. Another beta goes on even for k = 0 or alpha =
  // 0, as the triangle must still be scaled.
  if (*n < 1 || (equals(beta_value, 1) && (*k < 1 || is_zero(alpha_value)))) return;
  const bool plain = is_letter(trans, 'N'), upper = is_letter(uplo, 'U');
  // Both operands are the same A, one of them turned. 'N' reads A as n by k and puts the turned
  // one second; other letters read it as k by n and put the turned one first. Either way the
  // product is n by n.
  const char transposed = hermitian ? 'C' : 'T', letter_a = plain ? 'N' : transposed,
             letter_b = plain ? transposed : 'N';
  const auto element = [](S x) {
    if constexpr (std::is_same_v<S, T>)
      return x;
    else
      return number<T>(x);
  };
  gemm_problem<T> problem = gemm_problem_for<T>(&letter_a, &letter_b, element(alpha_value), element(beta_value));
  problem.type = hermitian ? zelk_gemm_herk : zelk_gemm_syrk;
  problem.uplo = uplo;
  problem.uplo_code = !upper;
  triangle_operands x{gemm_operand(letter_a, *n, *k, a, *lda), gemm_operand(letter_b, *k, *n, a, *lda),
                      gemm_operand('N', *n, *n, c, *ldc)};
  x.c.flags |= upper ? zelk_gemm_upper : zelk_gemm_lower;
  zelk_gemm_kernel_info info;
  if (!update_triangle<T>(problem, x, info)) info.small_path(&problem, &x.a, &x.b, &x.c);
}

} // namespace zelk

// MEMBERS(c, he, ...) for example defines zelk_blas_avx2_xchemm and zelk_blas_avx2_xcherk, the
// latter with real alpha and beta.
#define MEMBERS(letter, kind, T, S, hermitian)                                                                         \
  void zelk_blas_avx2_x##letter##kind##mm ZELK_SYMM_ARGS(T) {                                                          \
    zelk::symmetric_product<T, hermitian>(side, uplo, m, n, alpha, a, lda, b, ldb, beta, c, ldc);                      \
  }                                                                                                                    \
  void zelk_blas_avx2_x##letter##kind##rk ZELK_SYRK_ARGS(T, S) {                                                       \
    zelk::rank_k_update<T, S, hermitian>(uplo, trans, n, k, alpha, a, lda, beta, c, ldc);                              \
  }
MEMBERS(s, sy, float, float, false)
MEMBERS(d, sy, double, double, false)
MEMBERS(c, sy, zelk_complex_float, zelk_complex_float, false)
MEMBERS(z, sy, zelk_complex_double, zelk_complex_double, false)
MEMBERS(c, he, zelk_complex_float, float, true)
MEMBERS(z, he, zelk_complex_double, double, true)
