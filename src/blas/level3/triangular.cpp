// Products with a triangular matrix, and solves with one, in place.
#include "blas/level3/calls.h"
#include "blas/level3/triangles.h"
#include "core/zelk_core.h"

namespace zelk {

// Small triangles, and larger ones that are whole tiles of the kernel, are solved without packing B. From the right,
// that pays for complex numbers only while the triangle is very small.
template <class T> static bool solves_in_blocks(bool left, int64_t order) {
  constexpr int64_t small = is_complex<T> ? 15 : sizeof(T) == 4 ? 25 : 13;
  constexpr int64_t unit = solve_rows<T>, most = sizeof(T) == 16 ? 80 : std::is_same_v<T, double> ? 88 : 128;
  // For double, order 12 is below 13 and qualifies from either side; from 13 to 88 the order must
  // be a multiple of solve_rows.
  return order < small || (order <= most && order % unit == 0 && (left || !is_complex<T>));
}

// B is both operand and result. A solve or a real product first tries its short way, which takes
// alpha along in the call; what remains has alpha applied to B up front and then goes through the
// driver.
template <class T, zelk_gemm_type type> static void triangular_entry ZELK_TRMM_ARGS(T) {
  if (*m < 1 || *n < 1) return;
  const T alpha_value = load<T>(alpha);
  const bool left = is_letter(side, 'L');
  const int64_t order = left ? *m : *n;
  const auto call = [&] {
    return triangular_call_of(*side, *uplo, *transa, *diag, *m, *n, alpha_value, a, *lda, b, *ldb);
  };
  if constexpr (type == zelk_gemm_trsm) {
    if (!(zelk_serv_cbwr_get(-1) & 0x10000) && solves_in_blocks<T>(left, order)) return solve_in_blocks(call());
  } else if constexpr (!is_complex<T>) {
    // The check for an empty B above ensures an order of at least 1, which the small routine
    // requires.
    if (order <= largest_small_triangle) return multiply_by_small_triangle(call());
  }
  // This must come after the short ways, or alpha would be applied twice. From here on the problem
  // is given 1 in its place.
  if (!equals(alpha_value, 1)) gemm_scale<T>(*m, *n, alpha_value, b, *ldb);
  // B has just been multiplied by 0, so the result is complete and A needn't be read.
  if (is_zero(alpha_value)) return;

  gemm_problem<T> problem = level3_problem<T>(type, number<T>(1), number<T>(1));
  problem.side = side;
  problem.uplo = uplo;
  problem.transa = transa;
  problem.diag = diag;
  problem.side_code = !left;
  problem.uplo_code = letter_code(uplo, "UL");
  problem.diag_code = letter_code(diag, "UN");
  problem.transa_code = letter_code(transa, "NTC");
  zelk_gemm_matrix a_matrix = gemm_operand(*transa, order, order, a, *lda),
                   b_matrix = gemm_operand('N', *m, *n, b, *ldb);
  // These flags join what gemm_operand set for A, whereas those of B are cleared.
  a_matrix.flags |= is_letter(uplo, 'U') ? zelk_gemm_upper : zelk_gemm_lower;
  a_matrix.flags |= is_letter(diag, 'U') ? zelk_gemm_unit : zelk_gemm_non_unit;
  b_matrix.flags = 0;
  zelk_gemm_kernel_info info;
  gemm_init_blk_info<T>(&info.blk);
  gemm_initialize_kernel_info<T>(&problem, &a_matrix, &b_matrix, &info.blk, &info);
  // There is no C to pass, as the result replaces B.
  info.driver(&problem, &a_matrix, &b_matrix, nullptr, nullptr, &info);
}

} // namespace zelk

// MEMBERS(d, double) for example defines zelk_blas_avx2_xdtrmm and zelk_blas_avx2_xdtrsm.
#define MEMBERS(letter, T)                                                                                             \
  void zelk_blas_avx2_x##letter##trmm ZELK_TRMM_ARGS(T) {                                                              \
    zelk::triangular_entry<T, zelk_gemm_trmm>(side, uplo, transa, diag, m, n, alpha, a, lda, b, ldb);                  \
  }                                                                                                                    \
  void zelk_blas_avx2_x##letter##trsm ZELK_TRMM_ARGS(T) {                                                              \
    zelk::triangular_entry<T, zelk_gemm_trsm>(side, uplo, transa, diag, m, n, alpha, a, lda, b, ldb);                  \
  }
MEMBERS(s, float)
MEMBERS(d, double)
MEMBERS(c, zelk_complex_float)
MEMBERS(z, zelk_complex_double)
