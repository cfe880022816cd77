/* Eigenvalues and eigenvectors of small real matrices. */
#ifndef ZELK_AVX2_LAPACK_EIGEN_H
#define ZELK_AVX2_LAPACK_EIGEN_H

#include "zelk_avx2/types.h"

ZELK_BEGIN

/* All eigenvalues wr + i·wi of a matrix of order n, which is overwritten. With V in either case as jobvl or jobvr, vl
 * or vr receives the left or right eigenvectors u'·A = lambda·u' and A·v = lambda·v; with any other letter it is left
 * alone. Matrices are stored by columns, every argument is passed by address, integers have 64 bits.
 *
 * The values are in no order. Of a symmetric matrix without negative ones, such as a covariance, gesvd_square_small in
 * lapack_svd.h gives the same in descending order, and vectors that are orthogonal even where values repeat.
 *
 * Of a complex pair the value with wi > 0 comes first. Columns j and j + 1 then hold the real and the imaginary part of
 * its vector; that of the other value is the conjugate. Vectors have the length 1, complex ones with their largest
 * element real.
 *
 * `work` needs 4n elements, without vectors 3n; with lwork = -1 work[0] receives that number and nothing else happens.
 * info is 0, or -13 if lwork is too small, which is reported; or k > 0 if the iteration failed: there are no vectors
 * then, and only the values behind the first k are right. A NaN among rows and columns that don't stand for themselves
 * is reported, too.
 *
 * A matrix with rounding errors in place of zeros can take some 32n² bytes from the core library for its vectors. If
 * they are refused, A·v - lambda·v can be far larger than rounding errors. */
ZELK_EXPORT void zelk_lapack_ps_avx2_dgeev_small(const char *jobvl, const char *jobvr, const int64_t *n, double *a,
                                                 const int64_t *lda, double *wr, double *wi, double *vl,
                                                 const int64_t *ldvl, double *vr, const int64_t *ldvr, double *work,
                                                 const int64_t *lwork, int64_t *info);

ZELK_END

#endif
