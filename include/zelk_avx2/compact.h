/* Batches of small matrices of one shape, stored so that the same element of several matrices lies side by side.
 *
 * `format` says how many matrices W form a group: as many as their real numbers fill 128 (ZELK_COMPACT_128), 256 or 512
 * bits. A group is one matrix whose elements are W numbers, a lane for each matrix; complex elements have the W real
 * parts first, then the W imaginary ones. Groups follow one another without a gap, the last one with all its lanes. All
 * matrices of a call share their sizes and leading dimensions, which count elements, not numbers. Lanes never mix: what
 * a matrix holds has no effect on another one. Buffers may lie at any address. Nothing is allocated, nothing checked.
 *
 * `layout` says whether the lines of consecutive elements are rows or columns, of ordinary matrices as well as within a
 * group.
 */
#ifndef ZELK_AVX2_COMPACT_H
#define ZELK_AVX2_COMPACT_H

#include "zelk_avx2/types.h"

enum zelk_compact_layout { ZELK_COMPACT_ROWS = 101, ZELK_COMPACT_COLUMNS = 102 };
enum zelk_compact_transposition { ZELK_COMPACT_PLAIN = 111, ZELK_COMPACT_TRANSPOSED, ZELK_COMPACT_CONJUGATED };
enum zelk_compact_triangle { ZELK_COMPACT_UPPER = 121, ZELK_COMPACT_LOWER = 122 };
enum zelk_compact_diagonal { ZELK_COMPACT_NON_UNIT = 131, ZELK_COMPACT_UNIT = 132 };
enum zelk_compact_side { ZELK_COMPACT_LEFT = 141, ZELK_COMPACT_RIGHT = 142 };
enum zelk_compact_format { ZELK_COMPACT_128 = 181, ZELK_COMPACT_256 = 182, ZELK_COMPACT_512 = 183 };

ZELK_BEGIN

/* Ordinary matrices into groups, and back, bit for bit. Unused lanes of the last group become identities. Matrices of
 * an unpacked batch may overlap: they are written element by element, and the last one to write counts. Another format
 * does nothing. */
#define ZELK_GEPACK_COMPACT_ARGS(T, R)                                                                                 \
  (int32_t layout, int64_t rows, int64_t columns, const T *const *matrices, int64_t lda, R *packed, int64_t ld_packed, \
   int32_t format, int64_t matrix_count)
#define ZELK_GEUNPACK_COMPACT_ARGS(T, R)                                                                               \
  (int32_t layout, int64_t rows, int64_t columns, T *const *matrices, int64_t lda, const R *packed, int64_t ld_packed, \
   int32_t format, int64_t matrix_count)

ZELK_EXPORT void zelk_blas_avx2_xsgepack_compact ZELK_GEPACK_COMPACT_ARGS(float, float);
ZELK_EXPORT void zelk_blas_avx2_xdgepack_compact ZELK_GEPACK_COMPACT_ARGS(double, double);
ZELK_EXPORT void zelk_blas_avx2_xcgepack_compact ZELK_GEPACK_COMPACT_ARGS(zelk_complex_float, float);
ZELK_EXPORT void zelk_blas_avx2_xzgepack_compact ZELK_GEPACK_COMPACT_ARGS(zelk_complex_double, double);
ZELK_EXPORT void zelk_blas_avx2_xsgeunpack_compact ZELK_GEUNPACK_COMPACT_ARGS(float, float);
ZELK_EXPORT void zelk_blas_avx2_xdgeunpack_compact ZELK_GEUNPACK_COMPACT_ARGS(double, double);
ZELK_EXPORT void zelk_blas_avx2_xcgeunpack_compact ZELK_GEUNPACK_COMPACT_ARGS(zelk_complex_float, float);
ZELK_EXPORT void zelk_blas_avx2_xzgeunpack_compact ZELK_GEUNPACK_COMPACT_ARGS(zelk_complex_double, double);

/* Products and solves work on whole groups: pass a count rounded up to a multiple of W to have the last group as well.
 * With another format every matrix is an ordinary one, and they lie one after another. Single complex numbers come by
 * value, double ones by address.
 *
 * C := alpha * op(A) * op(B) + beta * C for m rows and n columns of C. beta = 0 doesn't read C; alpha = 0 reads A and B
 * all the same. */
#define ZELK_GEMM_COMPACT_ARGS(R, S)                                                                                   \
  (int32_t layout, int32_t transa, int32_t transb, int64_t m, int64_t n, int64_t k, S alpha, const R *a, int64_t lda,  \
   const R *b, int64_t ldb, S beta, R *c, int64_t ldc, int32_t format, int64_t matrix_count)

ZELK_EXPORT void zelk_blas_avx2_xsgemm_compact ZELK_GEMM_COMPACT_ARGS(float, float);
ZELK_EXPORT void zelk_blas_avx2_xdgemm_compact ZELK_GEMM_COMPACT_ARGS(double, double);
ZELK_EXPORT void zelk_blas_avx2_xcgemm_compact ZELK_GEMM_COMPACT_ARGS(float, zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_xzgemm_compact ZELK_GEMM_COMPACT_ARGS(double, const zelk_complex_double *);

/* Solves op(A)·X = alpha * B, or X·op(A) = alpha * B, for a triangle A; X takes the place of B, which has m rows and n
 * columns. alpha = 0 clears B and doesn't read A; an unknown `transa` or `diag` only scales B. A zero on the diagonal
 * gives infinities or NaNs, and complex diagonals whose square leaves the range fail as well. */
#define ZELK_TRSM_COMPACT_ARGS(R, S)                                                                                   \
  (int32_t layout, int32_t side, int32_t uplo, int32_t transa, int32_t diag, int64_t m, int64_t n, S alpha,            \
   const R *a, int64_t lda, R *b, int64_t ldb, int32_t format, int64_t matrix_count)

ZELK_EXPORT void zelk_blas_avx2_xstrsm_compact ZELK_TRSM_COMPACT_ARGS(float, float);
ZELK_EXPORT void zelk_blas_avx2_xdtrsm_compact ZELK_TRSM_COMPACT_ARGS(double, double);
ZELK_EXPORT void zelk_blas_avx2_xctrsm_compact ZELK_TRSM_COMPACT_ARGS(float, zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_xztrsm_compact ZELK_TRSM_COMPACT_ARGS(double, const zelk_complex_double *);

/* Factorizations compute all lanes of all groups, also those of the last one that no matrix uses. Another format does
 * nothing. `info` is always 0: a matrix that can't be factored shows infinities or NaNs in its own lane.
 *
 * A = L·U without exchanges, in place: U with its diagonal above, L without its diagonal of ones below. */
#define ZELK_GETRFNP_COMPACT_ARGS(R)                                                                                   \
  (const int32_t *layout, const int64_t *m, const int64_t *n, R *a, const int64_t *lda, int64_t *info,                 \
   const int32_t *format, const int64_t *matrix_count)

ZELK_EXPORT void zelk_lapack_ps_avx2_sgetrfnp_compact_ps ZELK_GETRFNP_COMPACT_ARGS(float);
ZELK_EXPORT void zelk_lapack_ps_avx2_dgetrfnp_compact_ps ZELK_GETRFNP_COMPACT_ARGS(double);
ZELK_EXPORT void zelk_lapack_ps_avx2_cgetrfnp_compact_ps ZELK_GETRFNP_COMPACT_ARGS(float);
ZELK_EXPORT void zelk_lapack_ps_avx2_zgetrfnp_compact_ps ZELK_GETRFNP_COMPACT_ARGS(double);

/* A := the inverse of the matrix whose factors L and U it holds. `work` has room for a column of a group, n elements of
 * W lanes; work[0] receives that size in numbers, and with lwork = -1 nothing else happens. */
#define ZELK_GETRINP_COMPACT_ARGS(R)                                                                                   \
  (const int32_t *layout, const int64_t *n, R *a, const int64_t *lda, R *work, const int64_t *lwork, int64_t *info,    \
   const int32_t *format, const int64_t *matrix_count)

ZELK_EXPORT void zelk_lapack_ps_avx2_sgetrinp_compact_ps ZELK_GETRINP_COMPACT_ARGS(float);
ZELK_EXPORT void zelk_lapack_ps_avx2_dgetrinp_compact_ps ZELK_GETRINP_COMPACT_ARGS(double);
ZELK_EXPORT void zelk_lapack_ps_avx2_cgetrinp_compact_ps ZELK_GETRINP_COMPACT_ARGS(float);
ZELK_EXPORT void zelk_lapack_ps_avx2_zgetrinp_compact_ps ZELK_GETRINP_COMPACT_ARGS(double);

/* A = Q·R in place: R with its diagonal above, below it the vectors of the reflectors I - tau·v·v^H without their
 * leading 1. `tau` is laid out like a column of min(m, n) elements for each group. Of `work` only the first number is
 * written: the size of a row of a group. With lwork = -1 nothing else happens. */
#define ZELK_GEQRF_COMPACT_ARGS(R)                                                                                     \
  (const int32_t *layout, const int64_t *m, const int64_t *n, R *a, const int64_t *lda, R *tau, R *work,               \
   const int64_t *lwork, int64_t *info, const int32_t *format, const int64_t *matrix_count)

ZELK_EXPORT void zelk_lapack_ps_avx2_sgeqrf_compact_ps ZELK_GEQRF_COMPACT_ARGS(float);
ZELK_EXPORT void zelk_lapack_ps_avx2_dgeqrf_compact_ps ZELK_GEQRF_COMPACT_ARGS(double);
ZELK_EXPORT void zelk_lapack_ps_avx2_cgeqrf_compact_ps ZELK_GEQRF_COMPACT_ARGS(float);
ZELK_EXPORT void zelk_lapack_ps_avx2_zgeqrf_compact_ps ZELK_GEQRF_COMPACT_ARGS(double);

/* A = U^H·U or L·L^H in place of one triangle; the other one isn't touched, and imaginary parts on the diagonal aren't
 * read. */
#define ZELK_POTRF_COMPACT_ARGS(R)                                                                                     \
  (const int32_t *layout, const int32_t *uplo, const int64_t *n, R *a, const int64_t *lda, int64_t *info,              \
   const int32_t *format, const int64_t *matrix_count)

ZELK_EXPORT void zelk_lapack_ps_avx2_spotrf_compact_ps ZELK_POTRF_COMPACT_ARGS(float);
ZELK_EXPORT void zelk_lapack_ps_avx2_dpotrf_compact_ps ZELK_POTRF_COMPACT_ARGS(double);
ZELK_EXPORT void zelk_lapack_ps_avx2_cpotrf_compact_ps ZELK_POTRF_COMPACT_ARGS(float);
ZELK_EXPORT void zelk_lapack_ps_avx2_zpotrf_compact_ps ZELK_POTRF_COMPACT_ARGS(double);

ZELK_END

#endif
