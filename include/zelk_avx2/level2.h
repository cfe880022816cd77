/* Level-2 BLAS: products of a matrix and a vector, rank-1 and rank-2 updates, triangular solves.
 *
 * Every argument is passed by address. Matrices are stored by columns: element (i, j) lies at a[i + j * lda]. Packed
 * triangles hold their columns without gaps: element (i, j) lies at ap[i + j * (j + 1) / 2] of an upper triangle, at
 * ap[i + j * (2 * n - j - 1) / 2] of a lower one. Vectors are those of level1.h: with a negative increment the address
 * is that of the last element. No argument is checked; an order below 1 changes nothing, not even by beta. Matrices and
 * vectors may lie at any address.
 *
 * `trans` names op(A): "N" A itself, "C" its conjugate transpose, any other letter its transpose; for real matrices "C"
 * is the transpose, too. `uplo` names the stored triangle: "U" the upper one, any other letter the lower one. `diag`
 * "U" means a diagonal of ones, which isn't read; with any other letter it is. Letters come in either case.
 *
 * beta = 1 leaves the old vector as it is, and beta = 0 sets it to 0 without reading it. With alpha = 0 neither matrix
 * nor vector is read. Strided vectors of more than 128 elements are copied into work memory; when there is none, the
 * same work is done in blocks, and the order of the sums changes.
 *
 * The functions whose names end in `_kernel` do a part of the work, for callers that divide it: they take contiguous
 * vectors, ignore beta and don't compare alpha with 0. `m` is the order of the whole matrix, and columns offset to
 * offset + n - 1 of the stored triangle are the call's share; the vectors belong to the whole matrix.
 * Packed products and solves take `ldp` in place of lda, which tells where the triangle lies in a larger one of order
 * N: c if it begins at column c of an upper triangle, N - c in a lower one; 0 or N for the whole.
 *
 * A function's argument list is defined once for all element types, with its contract; its members follow.
 */
#ifndef ZELK_AVX2_LEVEL2_H
#define ZELK_AVX2_LEVEL2_H

#include "zelk_avx2/types.h"

ZELK_BEGIN

/* y := alpha * op(A) * x + beta * y for an m by n matrix. A is T, or its real type. */
#define ZELK_GEMV_ARGS(A, T)                                                                                           \
  (const char *trans, const int64_t *m, const int64_t *n, const T *alpha, const A *a, const int64_t *lda, const T *x,  \
   const int64_t *incx, const T *beta, T *y, const int64_t *incy)

ZELK_EXPORT void zelk_blas_avx2_xsgemv ZELK_GEMV_ARGS(float, float);
ZELK_EXPORT void zelk_blas_avx2_xdgemv ZELK_GEMV_ARGS(double, double);
ZELK_EXPORT void zelk_blas_avx2_xcgemv ZELK_GEMV_ARGS(zelk_complex_float, zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_xzgemv ZELK_GEMV_ARGS(zelk_complex_double, zelk_complex_double);
ZELK_EXPORT void zelk_blas_avx2_xscgemv ZELK_GEMV_ARGS(float, zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_xdzgemv ZELK_GEMV_ARGS(double, zelk_complex_double);

/* y := alpha * op(A) * x + y. Vectors are given by their first element, with negative increments, too. `work` holds m
 * elements; it is used when the vector of length m has another increment than 1 and n > 4. */
#define ZELK_GEMV_KERNEL_ARGS(T)                                                                                       \
  (const char *trans, const int64_t *m, const int64_t *n, const T *alpha, const T *a, const int64_t *lda, const T *x,  \
   const int64_t *incx, T *y, const int64_t *incy, T *work)

ZELK_EXPORT void zelk_blas_avx2_xsgemv_kernel ZELK_GEMV_KERNEL_ARGS(float);
ZELK_EXPORT void zelk_blas_avx2_xdgemv_kernel ZELK_GEMV_KERNEL_ARGS(double);
ZELK_EXPORT void zelk_blas_avx2_xcgemv_kernel ZELK_GEMV_KERNEL_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_xzgemv_kernel ZELK_GEMV_KERNEL_ARGS(zelk_complex_double);

/* y := beta * y for n elements. The address is that of the first one, with negative increments, too. */
#define ZELK_GEMV_MSCALE_ARGS(T) (const int64_t *n, const T *beta, T *y, const int64_t *incy)

ZELK_EXPORT void zelk_blas_avx2_xsgemv_mscale ZELK_GEMV_MSCALE_ARGS(float);
ZELK_EXPORT void zelk_blas_avx2_xdgemv_mscale ZELK_GEMV_MSCALE_ARGS(double);
ZELK_EXPORT void zelk_blas_avx2_xcgemv_mscale ZELK_GEMV_MSCALE_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_xzgemv_mscale ZELK_GEMV_MSCALE_ARGS(zelk_complex_double);

/* The same as gemv for an m by n block inside a packed triangle. `ap` is its first element, ldp belongs to its first
 * column. */
#define ZELK_GPMV_ARGS(T)                                                                                              \
  (const char *uplo, const char *trans, const int64_t *m, const int64_t *n, const T *alpha, const T *ap,               \
   const int64_t *ldp, const T *x, const int64_t *incx, const T *beta, T *y, const int64_t *incy)

ZELK_EXPORT void zelk_blas_avx2_xsgpmv ZELK_GPMV_ARGS(float);
ZELK_EXPORT void zelk_blas_avx2_xdgpmv ZELK_GPMV_ARGS(double);
ZELK_EXPORT void zelk_blas_avx2_xcgpmv ZELK_GPMV_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_xzgpmv ZELK_GPMV_ARGS(zelk_complex_double);

/* y1 := alpha * A * x1 + beta * y1 and y2 := alpha * op(A) * x2 + beta * y2, reading A once. op(A) is the transpose,
 * for complex types conjugated. */
#define ZELK_GEM2V_ARGS(T)                                                                                             \
  (const int64_t *m, const int64_t *n, const T *alpha, const T *a, const int64_t *lda, const T *x1,                    \
   const int64_t *incx1, const T *x2, const int64_t *incx2, const T *beta, T *y1, const int64_t *incy1, T *y2,         \
   const int64_t *incy2)

ZELK_EXPORT void zelk_blas_avx2_xsgem2vu ZELK_GEM2V_ARGS(float);
ZELK_EXPORT void zelk_blas_avx2_xdgem2vu ZELK_GEM2V_ARGS(double);
ZELK_EXPORT void zelk_blas_avx2_xcgem2vc ZELK_GEM2V_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_xzgem2vc ZELK_GEM2V_ARGS(zelk_complex_double);

/* ---- symmetric and Hermitian matrices: the imaginary parts of the diagonal are taken as 0, and never read ---- */

/* y := alpha * A * x + beta * y. */
#define ZELK_SYMV_ARGS(T)                                                                                              \
  (const char *uplo, const int64_t *n, const T *alpha, const T *a, const int64_t *lda, const T *x,                     \
   const int64_t *incx, const T *beta, T *y, const int64_t *incy)

ZELK_EXPORT void zelk_blas_avx2_xssymv ZELK_SYMV_ARGS(float);
ZELK_EXPORT void zelk_blas_avx2_xdsymv ZELK_SYMV_ARGS(double);
ZELK_EXPORT void zelk_blas_avx2_xchemv ZELK_SYMV_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_xzhemv ZELK_SYMV_ARGS(zelk_complex_double);

/* The same with a packed triangle. */
#define ZELK_SPMV_ARGS(T)                                                                                              \
  (const char *uplo, const int64_t *n, const T *alpha, const T *ap, const T *x, const int64_t *incx, const T *beta,    \
   T *y, const int64_t *incy)

ZELK_EXPORT void zelk_blas_avx2_xsspmv ZELK_SPMV_ARGS(float);
ZELK_EXPORT void zelk_blas_avx2_xdspmv ZELK_SPMV_ARGS(double);
ZELK_EXPORT void zelk_blas_avx2_xchpmv ZELK_SPMV_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_xzhpmv ZELK_SPMV_ARGS(zelk_complex_double);

/* A share of them, added to y: what the columns hold counts for their rows and for its mirror image. */
#define ZELK_SYMV_KERNEL_ARGS(T)                                                                                       \
  (const char *uplo, const int64_t *m, const int64_t *n, const int64_t *offset, const T *alpha, const T *a,            \
   const int64_t *lda, const T *x, T *y)

ZELK_EXPORT void zelk_blas_avx2_xssymv_kernel ZELK_SYMV_KERNEL_ARGS(float);
ZELK_EXPORT void zelk_blas_avx2_xdsymv_kernel ZELK_SYMV_KERNEL_ARGS(double);
ZELK_EXPORT void zelk_blas_avx2_xchemv_kernel ZELK_SYMV_KERNEL_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_xzhemv_kernel ZELK_SYMV_KERNEL_ARGS(zelk_complex_double);
ZELK_EXPORT void zelk_blas_avx2_xsspmv_kernel ZELK_SYMV_KERNEL_ARGS(float);
ZELK_EXPORT void zelk_blas_avx2_xdspmv_kernel ZELK_SYMV_KERNEL_ARGS(double);
ZELK_EXPORT void zelk_blas_avx2_xchpmv_kernel ZELK_SYMV_KERNEL_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_xzhpmv_kernel ZELK_SYMV_KERNEL_ARGS(zelk_complex_double);

/* ---- updates of a matrix ---- */

/* A := alpha * x * y^T + A for an m by n matrix; `gerc` conjugates y. A column whose element of y is 0 stays as it is.
 */
#define ZELK_GER_ARGS(T)                                                                                               \
  (const int64_t *m, const int64_t *n, const T *alpha, const T *x, const int64_t *incx, const T *y,                    \
   const int64_t *incy, T *a, const int64_t *lda)

ZELK_EXPORT void zelk_blas_avx2_xsger ZELK_GER_ARGS(float);
ZELK_EXPORT void zelk_blas_avx2_xdger ZELK_GER_ARGS(double);
ZELK_EXPORT void zelk_blas_avx2_xcgeru ZELK_GER_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_xzgeru ZELK_GER_ARGS(zelk_complex_double);
ZELK_EXPORT void zelk_blas_avx2_xcgerc ZELK_GER_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_xzgerc ZELK_GER_ARGS(zelk_complex_double);

/* Updates of the stored triangle of a symmetric or Hermitian matrix. Where the elements of the vectors are 0, the
 * column stays as it is; but all imaginary parts of a Hermitian diagonal become 0, unless alpha is 0. */

/* A := alpha * x * x^H + A, with a real alpha. */
#define ZELK_SYR_ARGS(R, T)                                                                                            \
  (const char *uplo, const int64_t *n, const R *alpha, const T *x, const int64_t *incx, T *a, const int64_t *lda)

ZELK_EXPORT void zelk_blas_avx2_xssyr ZELK_SYR_ARGS(float, float);
ZELK_EXPORT void zelk_blas_avx2_xdsyr ZELK_SYR_ARGS(double, double);
ZELK_EXPORT void zelk_blas_avx2_xcher ZELK_SYR_ARGS(float, zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_xzher ZELK_SYR_ARGS(double, zelk_complex_double);
#define ZELK_SYR_KERNEL_ARGS(R, T)                                                                                     \
  (const char *uplo, const int64_t *m, const int64_t *n, const int64_t *offset, const R *alpha, const T *x, T *a,      \
   const int64_t *lda)

ZELK_EXPORT void zelk_blas_avx2_xssyr_kernel ZELK_SYR_KERNEL_ARGS(float, float);
ZELK_EXPORT void zelk_blas_avx2_xdsyr_kernel ZELK_SYR_KERNEL_ARGS(double, double);
ZELK_EXPORT void zelk_blas_avx2_xcher_kernel ZELK_SYR_KERNEL_ARGS(float, zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_xzher_kernel ZELK_SYR_KERNEL_ARGS(double, zelk_complex_double);

#define ZELK_SPR_ARGS(R, T) (const char *uplo, const int64_t *n, const R *alpha, const T *x, const int64_t *incx, T *ap)

ZELK_EXPORT void zelk_blas_avx2_xsspr ZELK_SPR_ARGS(float, float);
ZELK_EXPORT void zelk_blas_avx2_xdspr ZELK_SPR_ARGS(double, double);
ZELK_EXPORT void zelk_blas_avx2_xchpr ZELK_SPR_ARGS(float, zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_xzhpr ZELK_SPR_ARGS(double, zelk_complex_double);

/* `ap` is the whole triangle. */
#define ZELK_SPR_KERNEL_ARGS(R, T)                                                                                     \
  (const char *uplo, const int64_t *m, const int64_t *n, const int64_t *offset, const R *alpha, const T *x, T *ap)

ZELK_EXPORT void zelk_blas_avx2_xsspr_kernel ZELK_SPR_KERNEL_ARGS(float, float);
ZELK_EXPORT void zelk_blas_avx2_xdspr_kernel ZELK_SPR_KERNEL_ARGS(double, double);
ZELK_EXPORT void zelk_blas_avx2_xchpr_kernel ZELK_SPR_KERNEL_ARGS(float, zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_xzhpr_kernel ZELK_SPR_KERNEL_ARGS(double, zelk_complex_double);

/* A := alpha * x * y^H + conj(alpha) * y * x^H + A. */
#define ZELK_SYR2_ARGS(T)                                                                                              \
  (const char *uplo, const int64_t *n, const T *alpha, const T *x, const int64_t *incx, const T *y,                    \
   const int64_t *incy, T *a, const int64_t *lda)

ZELK_EXPORT void zelk_blas_avx2_xssyr2 ZELK_SYR2_ARGS(float);
ZELK_EXPORT void zelk_blas_avx2_xdsyr2 ZELK_SYR2_ARGS(double);
ZELK_EXPORT void zelk_blas_avx2_xcher2 ZELK_SYR2_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_xzher2 ZELK_SYR2_ARGS(zelk_complex_double);

#define ZELK_SYR2_KERNEL_ARGS(T)                                                                                       \
  (const char *uplo, const int64_t *m, const int64_t *n, const int64_t *offset, const T *alpha, const T *x,            \
   const T *y, T *a, const int64_t *lda)

ZELK_EXPORT void zelk_blas_avx2_xssyr2_kernel ZELK_SYR2_KERNEL_ARGS(float);
ZELK_EXPORT void zelk_blas_avx2_xdsyr2_kernel ZELK_SYR2_KERNEL_ARGS(double);
ZELK_EXPORT void zelk_blas_avx2_xcher2_kernel ZELK_SYR2_KERNEL_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_xzher2_kernel ZELK_SYR2_KERNEL_ARGS(zelk_complex_double);

#define ZELK_SPR2_ARGS(T)                                                                                              \
  (const char *uplo, const int64_t *n, const T *alpha, const T *x, const int64_t *incx, const T *y,                    \
   const int64_t *incy, T *ap)

ZELK_EXPORT void zelk_blas_avx2_xsspr2 ZELK_SPR2_ARGS(float);
ZELK_EXPORT void zelk_blas_avx2_xdspr2 ZELK_SPR2_ARGS(double);
ZELK_EXPORT void zelk_blas_avx2_xchpr2 ZELK_SPR2_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_xzhpr2 ZELK_SPR2_ARGS(zelk_complex_double);

/* `ap` is the whole triangle. */
#define ZELK_SPR2_KERNEL_ARGS(T)                                                                                       \
  (const char *uplo, const int64_t *m, const int64_t *n, const int64_t *offset, const T *alpha, const T *x,            \
   const T *y, T *ap)

ZELK_EXPORT void zelk_blas_avx2_xsspr2_kernel ZELK_SPR2_KERNEL_ARGS(float);
ZELK_EXPORT void zelk_blas_avx2_xdspr2_kernel ZELK_SPR2_KERNEL_ARGS(double);
ZELK_EXPORT void zelk_blas_avx2_xchpr2_kernel ZELK_SPR2_KERNEL_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_xzhpr2_kernel ZELK_SPR2_KERNEL_ARGS(zelk_complex_double);

/* ---- triangular matrices ---- */

/* x := op(A) * x (trmv), and x := op(A)^-1 * x (trsv). A diagonal element of 0 divides all the same. */
#define ZELK_TRMV_ARGS(T)                                                                                              \
  (const char *uplo, const char *trans, const char *diag, const int64_t *n, const T *a, const int64_t *lda, T *x,      \
   const int64_t *incx)

ZELK_EXPORT void zelk_blas_avx2_xstrmv ZELK_TRMV_ARGS(float);
ZELK_EXPORT void zelk_blas_avx2_xdtrmv ZELK_TRMV_ARGS(double);
ZELK_EXPORT void zelk_blas_avx2_xctrmv ZELK_TRMV_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_xztrmv ZELK_TRMV_ARGS(zelk_complex_double);
ZELK_EXPORT void zelk_blas_avx2_xstrsv ZELK_TRMV_ARGS(float);
ZELK_EXPORT void zelk_blas_avx2_xdtrsv ZELK_TRMV_ARGS(double);
ZELK_EXPORT void zelk_blas_avx2_xctrsv ZELK_TRMV_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_xztrsv ZELK_TRMV_ARGS(zelk_complex_double);

/* The same with a packed triangle. */
#define ZELK_TPMV_ARGS(T)                                                                                              \
  (const char *uplo, const char *trans, const char *diag, const int64_t *n, const T *ap, T *x, const int64_t *incx)

ZELK_EXPORT void zelk_blas_avx2_xstpmv ZELK_TPMV_ARGS(float);
ZELK_EXPORT void zelk_blas_avx2_xdtpmv ZELK_TPMV_ARGS(double);
ZELK_EXPORT void zelk_blas_avx2_xctpmv ZELK_TPMV_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_xztpmv ZELK_TPMV_ARGS(zelk_complex_double);
ZELK_EXPORT void zelk_blas_avx2_xstpsv ZELK_TPMV_ARGS(float);
ZELK_EXPORT void zelk_blas_avx2_xdtpsv ZELK_TPMV_ARGS(double);
ZELK_EXPORT void zelk_blas_avx2_xctpsv ZELK_TPMV_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_xztpsv ZELK_TPMV_ARGS(zelk_complex_double);

/* A share of them, with all rows of its columns. All shares in turn do the whole: products from the first columns to
 * the last where op(A) is an upper triangle, from the last to the first where it is a lower one; solves the other way.
 */
#define ZELK_TRMV_KERNEL_ARGS(T)                                                                                       \
  (const char *uplo, const char *trans, const char *diag, const int64_t *m, const int64_t *n, const int64_t *offset,   \
   const T *a, const int64_t *lda, T *x)

ZELK_EXPORT void zelk_blas_avx2_xstrmv_kernel ZELK_TRMV_KERNEL_ARGS(float);
ZELK_EXPORT void zelk_blas_avx2_xdtrmv_kernel ZELK_TRMV_KERNEL_ARGS(double);
ZELK_EXPORT void zelk_blas_avx2_xctrmv_kernel ZELK_TRMV_KERNEL_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_xztrmv_kernel ZELK_TRMV_KERNEL_ARGS(zelk_complex_double);
ZELK_EXPORT void zelk_blas_avx2_xstrsv_kernel ZELK_TRMV_KERNEL_ARGS(float);
ZELK_EXPORT void zelk_blas_avx2_xdtrsv_kernel ZELK_TRMV_KERNEL_ARGS(double);
ZELK_EXPORT void zelk_blas_avx2_xctrsv_kernel ZELK_TRMV_KERNEL_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_xztrsv_kernel ZELK_TRMV_KERNEL_ARGS(zelk_complex_double);
ZELK_EXPORT void zelk_blas_avx2_xstpmv_kernel ZELK_TRMV_KERNEL_ARGS(float);
ZELK_EXPORT void zelk_blas_avx2_xdtpmv_kernel ZELK_TRMV_KERNEL_ARGS(double);
ZELK_EXPORT void zelk_blas_avx2_xctpmv_kernel ZELK_TRMV_KERNEL_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_xztpmv_kernel ZELK_TRMV_KERNEL_ARGS(zelk_complex_double);
ZELK_EXPORT void zelk_blas_avx2_xstpsv_kernel ZELK_TRMV_KERNEL_ARGS(float);
ZELK_EXPORT void zelk_blas_avx2_xdtpsv_kernel ZELK_TRMV_KERNEL_ARGS(double);
ZELK_EXPORT void zelk_blas_avx2_xctpsv_kernel ZELK_TRMV_KERNEL_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_xztpsv_kernel ZELK_TRMV_KERNEL_ARGS(zelk_complex_double);

/* ---- band matrices ----
 *
 * A general band matrix has kl diagonals below the main one and ku above it: element (i, j) lies at
 * a[ku + i - j + j * lda]. A triangle has k diagonals beside the main one: element (i, j) of an upper one lies at
 * a[k + i - j + j * lda], of a lower one at a[i - j + j * lda]. The corners that the diagonals don't reach aren't read.
 *
 * For complex matrices `trans` "N" and "T" name A and its transpose, any other letter the conjugate transpose. `diag`
 * "N" means a diagonal that is read, any other letter one of ones. Nothing is copied or allocated. Contiguous vectors
 * are added up in another order than strided ones.
 */

/* y := alpha * op(A) * x + beta * y for an m by n matrix. */
#define ZELK_GBMV_ARGS(T)                                                                                              \
  (const char *trans, const int64_t *m, const int64_t *n, const int64_t *kl, const int64_t *ku, const T *alpha,        \
   const T *a, const int64_t *lda, const T *x, const int64_t *incx, const T *beta, T *y, const int64_t *incy)

ZELK_EXPORT void zelk_blas_avx2_sgbmv ZELK_GBMV_ARGS(float);
ZELK_EXPORT void zelk_blas_avx2_dgbmv ZELK_GBMV_ARGS(double);
ZELK_EXPORT void zelk_blas_avx2_cgbmv ZELK_GBMV_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_zgbmv ZELK_GBMV_ARGS(zelk_complex_double);

/* The same for a symmetric or Hermitian matrix. The imaginary parts of a Hermitian diagonal aren't read. */
#define ZELK_SBMV_ARGS(T)                                                                                              \
  (const char *uplo, const int64_t *n, const int64_t *k, const T *alpha, const T *a, const int64_t *lda, const T *x,   \
   const int64_t *incx, const T *beta, T *y, const int64_t *incy)

ZELK_EXPORT void zelk_blas_avx2_ssbmv ZELK_SBMV_ARGS(float);
ZELK_EXPORT void zelk_blas_avx2_dsbmv ZELK_SBMV_ARGS(double);
ZELK_EXPORT void zelk_blas_avx2_chbmv ZELK_SBMV_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_zhbmv ZELK_SBMV_ARGS(zelk_complex_double);

/* x := op(A) * x (tbmv), and x := op(A)^-1 * x (tbsv). A diagonal element of 0 divides all the same. */
#define ZELK_TBMV_ARGS(T)                                                                                              \
  (const char *uplo, const char *trans, const char *diag, const int64_t *n, const int64_t *k, const T *a,              \
   const int64_t *lda, T *x, const int64_t *incx)

ZELK_EXPORT void zelk_blas_avx2_stbmv ZELK_TBMV_ARGS(float);
ZELK_EXPORT void zelk_blas_avx2_dtbmv ZELK_TBMV_ARGS(double);
ZELK_EXPORT void zelk_blas_avx2_ctbmv ZELK_TBMV_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_ztbmv ZELK_TBMV_ARGS(zelk_complex_double);
ZELK_EXPORT void zelk_blas_avx2_stbsv ZELK_TBMV_ARGS(float);
ZELK_EXPORT void zelk_blas_avx2_dtbsv ZELK_TBMV_ARGS(double);
ZELK_EXPORT void zelk_blas_avx2_ctbsv ZELK_TBMV_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_ztbsv ZELK_TBMV_ARGS(zelk_complex_double);

ZELK_END

#endif
