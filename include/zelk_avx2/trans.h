/* Copying, transposing and adding dense matrices.
 *
 * `ordering` is "C" for matrices stored by columns, "R" for rows: both are lines of consecutive elements, and a leading
 * dimension is the distance from a line to the next. `trans` names op(X): "N" X itself, "T" its transpose, "C" its
 * conjugate transpose, "R" its conjugate; for real matrices "C" is "T" and "R" is "N". Letters come in either case;
 * another letter makes a call do nothing. Sizes of copies are those of the source, sizes of sums those of the result.
 * Arguments are not checked. Matrices may lie at any address, and must not overlap but where it says so.
 *
 * A function's argument list is defined once for all element types, with its contract; its members follow.
 */
#ifndef ZELK_AVX2_TRANS_H
#define ZELK_AVX2_TRANS_H

#include "zelk_avx2/types.h"

ZELK_BEGIN

/* AB := alpha * op(AB) in its own storage, the leading dimension changing from lda to ldb. Needs no memory. */
#define ZELK_IMATCOPY_ARGS(T)                                                                                          \
  (char ordering, char trans, size_t rows, size_t cols, T alpha, T *ab, size_t lda, size_t ldb)

ZELK_EXPORT void zelk_trans_avx2_zelk_simatcopy ZELK_IMATCOPY_ARGS(float);
ZELK_EXPORT void zelk_trans_avx2_zelk_dimatcopy ZELK_IMATCOPY_ARGS(double);
ZELK_EXPORT void zelk_trans_avx2_zelk_cimatcopy ZELK_IMATCOPY_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_trans_avx2_zelk_zimatcopy ZELK_IMATCOPY_ARGS(zelk_complex_double);

/* B := alpha * op(A). A transposition with alpha = 1, and a copy with alpha = 1 of matrices without gaps, moves the
 * elements bit for bit; all else multiplies every element. */
#define ZELK_OMATCOPY_ARGS(T)                                                                                          \
  (char ordering, char trans, size_t rows, size_t cols, T alpha, const T *a, size_t lda, T *b, size_t ldb)

ZELK_EXPORT void zelk_trans_avx2_zelk_somatcopy ZELK_OMATCOPY_ARGS(float);
ZELK_EXPORT void zelk_trans_avx2_zelk_domatcopy ZELK_OMATCOPY_ARGS(double);
ZELK_EXPORT void zelk_trans_avx2_zelk_comatcopy ZELK_OMATCOPY_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_trans_avx2_zelk_zomatcopy ZELK_OMATCOPY_ARGS(zelk_complex_double);

/* The same with distances `stridea` and `strideb` between the elements of a line. The _seq form stays on the calling
 * thread. */
#define ZELK_OMATCOPY2_ARGS(T)                                                                                         \
  (char ordering, char trans, size_t rows, size_t cols, T alpha, const T *a, size_t lda, size_t stridea, T *b,         \
   size_t ldb, size_t strideb)

ZELK_EXPORT void zelk_trans_avx2_zelk_somatcopy2 ZELK_OMATCOPY2_ARGS(float);
ZELK_EXPORT void zelk_trans_avx2_zelk_domatcopy2 ZELK_OMATCOPY2_ARGS(double);
ZELK_EXPORT void zelk_trans_avx2_zelk_comatcopy2 ZELK_OMATCOPY2_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_trans_avx2_zelk_zomatcopy2 ZELK_OMATCOPY2_ARGS(zelk_complex_double);
ZELK_EXPORT void zelk_trans_avx2_zelk_somatcopy2_seq ZELK_OMATCOPY2_ARGS(float);
ZELK_EXPORT void zelk_trans_avx2_zelk_domatcopy2_seq ZELK_OMATCOPY2_ARGS(double);
ZELK_EXPORT void zelk_trans_avx2_zelk_comatcopy2_seq ZELK_OMATCOPY2_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_trans_avx2_zelk_zomatcopy2_seq ZELK_OMATCOPY2_ARGS(zelk_complex_double);

/* C := alpha * op(A) + beta * op(B). An operand whose factor is 0 isn't read. C may be A or B, which then is read as C
 * is stored. The _seq form stays on the calling thread, reads both operands whatever their factors, and allows C only
 * to be an operand that isn't transposed, with the same leading dimension. */
#define ZELK_OMATADD_ARGS(T)                                                                                           \
  (char ordering, char transa, char transb, size_t rows, size_t cols, T alpha, const T *a, size_t lda, T beta,         \
   const T *b, size_t ldb, T *c, size_t ldc)

ZELK_EXPORT void zelk_trans_avx2_zelk_somatadd ZELK_OMATADD_ARGS(float);
ZELK_EXPORT void zelk_trans_avx2_zelk_domatadd ZELK_OMATADD_ARGS(double);
ZELK_EXPORT void zelk_trans_avx2_zelk_comatadd ZELK_OMATADD_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_trans_avx2_zelk_zomatadd ZELK_OMATADD_ARGS(zelk_complex_double);
ZELK_EXPORT void zelk_trans_avx2_zelk_somatadd_seq ZELK_OMATADD_ARGS(float);
ZELK_EXPORT void zelk_trans_avx2_zelk_domatadd_seq ZELK_OMATADD_ARGS(double);
ZELK_EXPORT void zelk_trans_avx2_zelk_comatadd_seq ZELK_OMATADD_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_trans_avx2_zelk_zomatadd_seq ZELK_OMATADD_ARGS(zelk_complex_double);

/* ---- batches of matrices of one shape, at constant distances ---- */

#define ZELK_IMATCOPY_BATCH_STRIDED_ARGS(T)                                                                            \
  (char ordering, char trans, size_t rows, size_t cols, T alpha, T *ab, size_t lda, size_t ldb, size_t stride,         \
   size_t batch_size)

ZELK_EXPORT void zelk_trans_avx2_zelk_simatcopy_batch_strided ZELK_IMATCOPY_BATCH_STRIDED_ARGS(float);
ZELK_EXPORT void zelk_trans_avx2_zelk_dimatcopy_batch_strided ZELK_IMATCOPY_BATCH_STRIDED_ARGS(double);
ZELK_EXPORT void zelk_trans_avx2_zelk_cimatcopy_batch_strided ZELK_IMATCOPY_BATCH_STRIDED_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_trans_avx2_zelk_zimatcopy_batch_strided ZELK_IMATCOPY_BATCH_STRIDED_ARGS(zelk_complex_double);

#define ZELK_OMATCOPY_BATCH_STRIDED_ARGS(T)                                                                            \
  (char ordering, char trans, size_t rows, size_t cols, T alpha, const T *a, size_t lda, size_t stridea, T *b,         \
   size_t ldb, size_t strideb, size_t batch_size)

ZELK_EXPORT void zelk_trans_avx2_zelk_somatcopy_batch_strided ZELK_OMATCOPY_BATCH_STRIDED_ARGS(float);
ZELK_EXPORT void zelk_trans_avx2_zelk_domatcopy_batch_strided ZELK_OMATCOPY_BATCH_STRIDED_ARGS(double);
ZELK_EXPORT void zelk_trans_avx2_zelk_comatcopy_batch_strided ZELK_OMATCOPY_BATCH_STRIDED_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_trans_avx2_zelk_zomatcopy_batch_strided ZELK_OMATCOPY_BATCH_STRIDED_ARGS(zelk_complex_double);

#define ZELK_OMATADD_BATCH_STRIDED_ARGS(T)                                                                             \
  (char ordering, char transa, char transb, size_t rows, size_t cols, T alpha, const T *a, size_t lda, size_t stridea, \
   T beta, const T *b, size_t ldb, size_t strideb, T *c, size_t ldc, size_t stridec, size_t batch_size)

ZELK_EXPORT void zelk_trans_avx2_zelk_somatadd_batch_strided ZELK_OMATADD_BATCH_STRIDED_ARGS(float);
ZELK_EXPORT void zelk_trans_avx2_zelk_domatadd_batch_strided ZELK_OMATADD_BATCH_STRIDED_ARGS(double);
ZELK_EXPORT void zelk_trans_avx2_zelk_comatadd_batch_strided ZELK_OMATADD_BATCH_STRIDED_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_trans_avx2_zelk_zomatadd_batch_strided ZELK_OMATADD_BATCH_STRIDED_ARGS(zelk_complex_double);

/* ---- batches in groups ----
 *
 * Group g has group_size[g] matrices, all with the letter trans[g], the shape rows[g], cols[g] and so on. The addresses
 * of all matrices stand one after another, group by group. */

#define ZELK_IMATCOPY_BATCH_ARGS(T)                                                                                    \
  (char ordering, const char *trans, const size_t *rows, const size_t *cols, const T *alpha, T *const *ab,             \
   const size_t *lda, const size_t *ldb, size_t group_count, const size_t *group_size)

ZELK_EXPORT void zelk_trans_avx2_zelk_simatcopy_batch ZELK_IMATCOPY_BATCH_ARGS(float);
ZELK_EXPORT void zelk_trans_avx2_zelk_dimatcopy_batch ZELK_IMATCOPY_BATCH_ARGS(double);
ZELK_EXPORT void zelk_trans_avx2_zelk_cimatcopy_batch ZELK_IMATCOPY_BATCH_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_trans_avx2_zelk_zimatcopy_batch ZELK_IMATCOPY_BATCH_ARGS(zelk_complex_double);

#define ZELK_OMATCOPY_BATCH_ARGS(T)                                                                                    \
  (char ordering, const char *trans, const size_t *rows, const size_t *cols, const T *alpha, const T *const *a,        \
   const size_t *lda, T *const *b, const size_t *ldb, size_t group_count, const size_t *group_size)

ZELK_EXPORT void zelk_trans_avx2_zelk_somatcopy_batch ZELK_OMATCOPY_BATCH_ARGS(float);
ZELK_EXPORT void zelk_trans_avx2_zelk_domatcopy_batch ZELK_OMATCOPY_BATCH_ARGS(double);
ZELK_EXPORT void zelk_trans_avx2_zelk_comatcopy_batch ZELK_OMATCOPY_BATCH_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_trans_avx2_zelk_zomatcopy_batch ZELK_OMATCOPY_BATCH_ARGS(zelk_complex_double);

ZELK_END

#endif
