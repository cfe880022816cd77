/* Small dense systems: factors Q·R by reflectors, and reflectors on their own.
 *
 * A reflector is H = I - tau·v·v', whose vector v has a 1 where its column's diagonal is. Matrices are stored by
 * columns, integers have 64 bits. Nothing is allocated.
 */
#ifndef ZELK_AVX2_LAPACK_QR_H
#define ZELK_AVX2_LAPACK_QR_H

#include "zelk_avx2/types.h"

ZELK_BEGIN

/* A = Q·R in place for m rows and n columns: R on and above the diagonal, below it the vectors without their 1; tau has
 * min(m, n) elements. Q is the product of the reflectors in the order of their columns: for Q'·B apply them to B one
 * after another, the first one first, complex ones with conj(tau). Diagonals of complex R are real. `work` needs max(1,
 * n) elements; work[0] receives that number, and with lwork = -1 nothing else happens. A matrix of order 0 leaves it
 * alone. info is always 0. */
#define ZELK_GEQRF_ARGS(T)                                                                                             \
  (const int64_t *m, const int64_t *n, T *a, const int64_t *lda, T *tau, T *work, const int64_t *lwork, int64_t *info)

ZELK_EXPORT void zelk_lapack_ps_avx2_sgeqrf_small ZELK_GEQRF_ARGS(float);
ZELK_EXPORT void zelk_lapack_ps_avx2_dgeqrf_small ZELK_GEQRF_ARGS(double);
ZELK_EXPORT void zelk_lapack_ps_avx2_cgeqrf_small ZELK_GEQRF_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_lapack_ps_avx2_zgeqrf_small ZELK_GEQRF_ARGS(zelk_complex_double);

/* Factors a tall panel, m >= n, as Q·R or Q·L with Q = I - W·Y': Y has the vectors with their ones and zeros written
 * out, W has m rows and n columns as well. Q·L has the triangle in the last n rows, and the vectors above it. All
 * arguments are passed by value. */
#define ZELK_GEQRWY_ARGS (int64_t m, int64_t n, double *a, int64_t lda, double *w, int64_t ldw, double *y, int64_t ldy)

ZELK_EXPORT void zelk_lapack_ps_avx2_dgeqrwy ZELK_GEQRWY_ARGS;
ZELK_EXPORT void zelk_lapack_ps_avx2_dgeqlwy ZELK_GEQRWY_ARGS;

/* C := H·C for the side L in either case, else C·H. v has all its elements, the 1 included. tau = 0 changes nothing.
 * `work` has n elements (L) or m; small reflectors leave it alone. */
#define ZELK_LARFX_ARGS(T)                                                                                             \
  (const char *side, const int64_t *m, const int64_t *n, const T *v, const T *tau, T *c, const int64_t *ldc, T *work)

ZELK_EXPORT void zelk_lapack_ps_avx2_dlarfx ZELK_LARFX_ARGS(double);
ZELK_EXPORT void zelk_lapack_ps_avx2_clarfx ZELK_LARFX_ARGS(zelk_complex_float);

/* C := C·H1'·H2' for n rows and m + 1 columns, in one pass. H1 acts on columns 1 to m, H2 on 0 to m - 1, m >= 2. The
 * two columns of v begin with tau in the place of the 1. */
#define ZELK_APPLY_2HV_ARGS(T)                                                                                         \
  (T * c, const T *v, const int64_t *m, const int64_t *n, const int64_t *ldc, const int64_t *ldv)

ZELK_EXPORT void zelk_lapack_ps_avx2_dapply_2hv ZELK_APPLY_2HV_ARGS(double);
ZELK_EXPORT void zelk_lapack_ps_avx2_zapply_2hv ZELK_APPLY_2HV_ARGS(zelk_complex_double);

ZELK_END

#endif
