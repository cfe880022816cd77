/* Matrix operations with a symmetric, Hermitian or triangular matrix.
 *
 * Only the triangle that `uplo` names is read or written, with its diagonal: the upper one for U, the lower one for any
 * other letter. Letters count in either case. Matrices are stored by columns; sizes and leading dimensions count
 * elements. Arguments aren't checked: negative sizes count as 0. B and C must not overlap other operands.
 */
#ifndef ZELK_AVX2_LEVEL3_H
#define ZELK_AVX2_LEVEL3_H

#include "zelk_avx2/types.h"

ZELK_BEGIN

/* C := alpha * A * B + beta * C for side L, alpha * B * A + beta * C for any other. B and C are m by n; A is symmetric,
 * or Hermitian, and the imaginary parts of its diagonal aren't read. beta = 0 doesn't read C, alpha = 0 reads neither A
 * nor B. */
#define ZELK_SYMM_ARGS(T)                                                                                              \
  (const char *side, const char *uplo, const int64_t *m, const int64_t *n, const T *alpha, const T *a,                 \
   const int64_t *lda, const T *b, const int64_t *ldb, const T *beta, T *c, const int64_t *ldc)

ZELK_EXPORT void zelk_blas_avx2_xssymm ZELK_SYMM_ARGS(float);
ZELK_EXPORT void zelk_blas_avx2_xdsymm ZELK_SYMM_ARGS(double);
ZELK_EXPORT void zelk_blas_avx2_xcsymm ZELK_SYMM_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_xzsymm ZELK_SYMM_ARGS(zelk_complex_double);
ZELK_EXPORT void zelk_blas_avx2_xchemm ZELK_SYMM_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_xzhemm ZELK_SYMM_ARGS(zelk_complex_double);

/* C := alpha * op(A) * op(A)' + beta * C, with ' the transpose, or for Hermitian matrices the conjugate transpose.
 * op(A) is A, n by k, for trans N, and A' for any other letter. S is the scalars' type: real for Hermitian matrices,
 * whose diagonal becomes real with every call that changes C. beta = 0 doesn't read C, alpha = 0 doesn't read A. */
#define ZELK_SYRK_ARGS(T, S)                                                                                           \
  (const char *uplo, const char *trans, const int64_t *n, const int64_t *k, const S *alpha, const T *a,                \
   const int64_t *lda, const S *beta, T *c, const int64_t *ldc)

ZELK_EXPORT void zelk_blas_avx2_xssyrk ZELK_SYRK_ARGS(float, float);
ZELK_EXPORT void zelk_blas_avx2_xdsyrk ZELK_SYRK_ARGS(double, double);
ZELK_EXPORT void zelk_blas_avx2_xcsyrk ZELK_SYRK_ARGS(zelk_complex_float, zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_xzsyrk ZELK_SYRK_ARGS(zelk_complex_double, zelk_complex_double);
ZELK_EXPORT void zelk_blas_avx2_xcherk ZELK_SYRK_ARGS(zelk_complex_float, float);
ZELK_EXPORT void zelk_blas_avx2_xzherk ZELK_SYRK_ARGS(zelk_complex_double, double);

/* The same, tile by tile along the diagonal of C. */
ZELK_EXPORT void zelk_blas_avx2_ssyrk_pst ZELK_SYRK_ARGS(float, float);
ZELK_EXPORT void zelk_blas_avx2_dsyrk_pst ZELK_SYRK_ARGS(double, double);
ZELK_EXPORT void zelk_blas_avx2_csyrk_pst ZELK_SYRK_ARGS(zelk_complex_float, zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_zsyrk_pst ZELK_SYRK_ARGS(zelk_complex_double, zelk_complex_double);
ZELK_EXPORT void zelk_blas_avx2_cherk_pst ZELK_SYRK_ARGS(zelk_complex_float, float);
ZELK_EXPORT void zelk_blas_avx2_zherk_pst ZELK_SYRK_ARGS(zelk_complex_double, double);

/* The same for n = 4 or 0. */
ZELK_EXPORT void zelk_blas_avx2_ssyrk_4k ZELK_SYRK_ARGS(float, float);
ZELK_EXPORT void zelk_blas_avx2_dsyrk_4k ZELK_SYRK_ARGS(double, double);

/* C := alpha * op(A) * op(B)' + alpha * op(B) * op(A)' + beta * C. For Hermitian matrices the second product takes
 * conj(alpha), and beta is real. The rest as above. */
#define ZELK_SYR2K_ARGS(T, S)                                                                                          \
  (const char *uplo, const char *trans, const int64_t *n, const int64_t *k, const T *alpha, const T *a,                \
   const int64_t *lda, const T *b, const int64_t *ldb, const S *beta, T *c, const int64_t *ldc)

ZELK_EXPORT void zelk_blas_avx2_xssyr2k ZELK_SYR2K_ARGS(float, float);
ZELK_EXPORT void zelk_blas_avx2_xdsyr2k ZELK_SYR2K_ARGS(double, double);
ZELK_EXPORT void zelk_blas_avx2_xcsyr2k ZELK_SYR2K_ARGS(zelk_complex_float, zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_xzsyr2k ZELK_SYR2K_ARGS(zelk_complex_double, zelk_complex_double);
ZELK_EXPORT void zelk_blas_avx2_xcher2k ZELK_SYR2K_ARGS(zelk_complex_float, float);
ZELK_EXPORT void zelk_blas_avx2_xzher2k ZELK_SYR2K_ARGS(zelk_complex_double, double);

/* In place. B is m by n; A is triangular and stands on the left of B for side L, on the right for any other. The
 * letters N, T and C of transa name A, its transpose and its conjugate transpose. With diag U the diagonal counts as
 * ones and isn't read. alpha = 0 clears B and reads nothing.
 *
 * trmm: B := alpha * op(A) * B or alpha * B * op(A).
 * trsm: solves op(A) * X = alpha * B or X * op(A) = alpha * B; X takes the place of B. */
#define ZELK_TRMM_ARGS(T)                                                                                              \
  (const char *side, const char *uplo, const char *transa, const char *diag, const int64_t *m, const int64_t *n,       \
   const T *alpha, const T *a, const int64_t *lda, T *b, const int64_t *ldb)

ZELK_EXPORT void zelk_blas_avx2_xstrmm ZELK_TRMM_ARGS(float);
ZELK_EXPORT void zelk_blas_avx2_xdtrmm ZELK_TRMM_ARGS(double);
ZELK_EXPORT void zelk_blas_avx2_xctrmm ZELK_TRMM_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_xztrmm ZELK_TRMM_ARGS(zelk_complex_double);
ZELK_EXPORT void zelk_blas_avx2_xstrsm ZELK_TRMM_ARGS(float);
ZELK_EXPORT void zelk_blas_avx2_xdtrsm ZELK_TRMM_ARGS(double);
ZELK_EXPORT void zelk_blas_avx2_xctrsm ZELK_TRMM_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_xztrsm ZELK_TRMM_ARGS(zelk_complex_double);

/* trmm for a triangle in packed storage: its columns one after the other, without what lies beyond the diagonal. */
#define ZELK_TPMM_ARGS(T)                                                                                              \
  (const char *side, const char *uplo, const char *transa, const char *diag, const int64_t *m, const int64_t *n,       \
   const T *alpha, const T *ap, T *b, const int64_t *ldb)

ZELK_EXPORT void zelk_blas_avx2_xsptrmm ZELK_TPMM_ARGS(float);
ZELK_EXPORT void zelk_blas_avx2_xdptrmm ZELK_TPMM_ARGS(double);

ZELK_END

#endif
