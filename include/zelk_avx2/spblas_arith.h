/* Arithmetic with sparse matrices as operands: products, sums, and small services.
 *
 * Sparse matrices lie in three arrays, compressed by rows: values, columns and row pointers (a, ja, ia). Row i holds
 * the positions ia[i] to ia[i + 1] - 1. Columns and positions count from 1.
 *
 * A sparse result C is asked for in one of two ways:
 *   request 0  builds it in one pass. c and jc hold nzmax entries; when they don't suffice, info is the row that found
 *              no room, the rows before it are complete, and nothing behind them in ic is written. A null nzmax is 0.
 *   request 1  counts only; the caller makes room and calls again with
 *   request 2  which fills c and jc. nzmax isn't read.
 * info is 0 when all went well, -1 when work memory was refused, -3 when it was refused for values. Where request 1
 * leaves row pointers, it can be the first row that ends beyond what the integers count.
 */
#ifndef ZELK_AVX2_SPBLAS_ARITH_H
#define ZELK_AVX2_SPBLAS_ARITH_H

#include "zelk_avx2/spblas.h"

ZELK_BEGIN

/* ---- sparse products ---- */

/* C := A * B, rows first to last, C having n columns. Each row lists its columns as the product meets them, zeros that
 * arise included. `sort` and `unused` aren't read.
 * Request 0 starts behind `start` entries that C already has, and writes ic from ic[first - 1] on. Request 1 leaves row
 * i's number of entries in ic[i], request 2 reads its start from ic[i - 1]; any other request is taken as 2. */
#define ZELK_SPBLAS_MULTIPLY_ARGS(I, T)                                                                                \
  (const I *first, const I *last, const I *n, const I *request, const I *sort, const T *a, const I *ja, const I *ia,   \
   const T *b, const I *jb, const I *ib, T *c, I *jc, I *ic, const I *nzmax, const I *start, const I *unused, I *info)

ZELK_SPBLAS_BOTH(smcsr_notr, ZELK_SPBLAS_MULTIPLY_ARGS, float)
ZELK_SPBLAS_BOTH(dmcsr_notr, ZELK_SPBLAS_MULTIPLY_ARGS, double)
ZELK_SPBLAS_BOTH(cmcsr_notr, ZELK_SPBLAS_MULTIPLY_ARGS, zelk_complex_float)
ZELK_SPBLAS_BOTH(zmcsr_notr, ZELK_SPBLAS_MULTIPLY_ARGS, zelk_complex_double)

/* C := transpose(A) * B, or its conjugate transpose where conj says so. A has m rows and k columns, B m rows and n
 * columns. At least bs rows of C are computed at a time, by way of a dense block of n elements for each. Rows come out
 * sorted, values that are exactly zero are left out. Request 1 leaves finished row pointers, which count what may turn
 * out zero; request 2 writes ic again. Any other request is taken as 1. Any conj but 0 conjugates. A's rows should
 * ascend: if one doesn't, all of C is one block. */
#define ZELK_SPBLAS_MULTIPLY_TRANSPOSED_ARGS(I, T)                                                                     \
  (const I *conj, const I *m, const I *k, const I *n, const I *request, const I *bs, const T *a, const I *ja,          \
   const I *ia, const T *b, const I *jb, const I *ib, T *c, I *jc, I *ic, const I *nzmax, I *info)

ZELK_SPBLAS_BOTH(smultcsr_tr, ZELK_SPBLAS_MULTIPLY_TRANSPOSED_ARGS, float)
ZELK_SPBLAS_BOTH(dmultcsr_tr, ZELK_SPBLAS_MULTIPLY_TRANSPOSED_ARGS, double)
ZELK_SPBLAS_BOTH(cmultcsr_tr, ZELK_SPBLAS_MULTIPLY_TRANSPOSED_ARGS, zelk_complex_float)
ZELK_SPBLAS_BOTH(zmultcsr_tr, ZELK_SPBLAS_MULTIPLY_TRANSPOSED_ARGS, zelk_complex_double)

/* The same by way of a transposed copy of at least bs columns of A at a time, with memory for their entries only.
 * Zeros that arise are kept. A `sort` from 0 to 3 sorts C's rows, any other leaves them as the product meets them.
 * Only conj = 1 conjugates. Request 1 leaves finished row pointers; requests but 0, 1 and 2 do nothing.
 * `threads` comes back no greater than k / bs, the number of blocks asked for. From 4 on, with more than 8000 rows in
 * A, request 0 rounds as request 2 does. */
#define ZELK_SPBLAS_MULTIPLY_BY_COPY_ARGS(I, T)                                                                        \
  (const I *conj, const I *m, const I *k, const I *n, const I *request, const I *sort, const I *bs, const T *a,        \
   const I *ja, const I *ia, const T *b, const I *jb, const I *ib, T *c, I *jc, I *ic, const I *nzmax, I *threads,     \
   I *info)

ZELK_SPBLAS_BOTH(smultcsr_trom, ZELK_SPBLAS_MULTIPLY_BY_COPY_ARGS, float)
ZELK_SPBLAS_BOTH(dmultcsr_trom, ZELK_SPBLAS_MULTIPLY_BY_COPY_ARGS, double)
ZELK_SPBLAS_BOTH(cmultcsr_trom, ZELK_SPBLAS_MULTIPLY_BY_COPY_ARGS, zelk_complex_float)
ZELK_SPBLAS_BOTH(zmultcsr_trom, ZELK_SPBLAS_MULTIPLY_BY_COPY_ARGS, zelk_complex_double)

/* ---- sparse sums ---- */

/* C := A + beta * B, rows first to last. ia, ib and ic begin at row `first`, and info counts rows from there. Rows are
 * merged as they stand; `sort` 1 first sorts those of A, 2 those of B, 3 both, where they lie, in requests 0 and 1.
 * Entries that meet become one, also when it is zero. Request 0 begins C at position 1. Request 1 leaves the number of
 * entries of the range's row i in ic[i], request 2 reads its start from ic[i - 1]; others do nothing. */
#define ZELK_SPBLAS_ADD_ARGS(I, T)                                                                                     \
  (const I *first, const I *last, const I *request, const I *sort, T *a, I *ja, const I *ia, const T *beta, T *b,      \
   I *jb, const I *ib, T *c, I *jc, I *ic, const I *nzmax, I *info)

ZELK_SPBLAS_BOTH(smcsradd_notr, ZELK_SPBLAS_ADD_ARGS, float)
ZELK_SPBLAS_BOTH(dmcsradd_notr, ZELK_SPBLAS_ADD_ARGS, double)
ZELK_SPBLAS_BOTH(cmcsradd_notr, ZELK_SPBLAS_ADD_ARGS, zelk_complex_float)
ZELK_SPBLAS_BOTH(zmcsradd_notr, ZELK_SPBLAS_ADD_ARGS, zelk_complex_double)

/* C := A + beta * transpose(B), for all m rows of A; B has n rows. Double complex takes the conjugate transpose when
 * conj isn't 0, the other types don't read it. At least bs rows of C are computed at a time. Otherwise as above. */
#define ZELK_SPBLAS_ADD_TRANSPOSED_ARGS(I, T)                                                                          \
  (const I *conj, const I *m, const I *n, const I *request, const I *sort, T *a, I *ja, const I *ia, const T *beta,    \
   T *b, I *jb, const I *ib, T *c, I *jc, I *ic, const I *nzmax, const I *bs, I *info)

ZELK_SPBLAS_BOTH(smcsradd_tr, ZELK_SPBLAS_ADD_TRANSPOSED_ARGS, float)
ZELK_SPBLAS_BOTH(dmcsradd_tr, ZELK_SPBLAS_ADD_TRANSPOSED_ARGS, double)
ZELK_SPBLAS_BOTH(cmcsradd_tr, ZELK_SPBLAS_ADD_TRANSPOSED_ARGS, zelk_complex_float)
ZELK_SPBLAS_BOTH(zmcsradd_tr, ZELK_SPBLAS_ADD_TRANSPOSED_ARGS, zelk_complex_double)

/* ---- dense results: column-major, with leading dimension ldc ---- */

/* C := A * B, or conj(A) * B when conj isn't 0: rows first to last of C, of which n columns are cleared first. */
#define ZELK_SPBLAS_MULTIPLY_TO_DENSE_ARGS(I, T)                                                                       \
  (const I *conj, const I *first, const I *last, const I *n, const T *a, const I *ja, const I *ia, const T *b,         \
   const I *jb, const I *ib, T *c, const I *ldc)

ZELK_SPBLAS_BOTH(scsrmultd_ker, ZELK_SPBLAS_MULTIPLY_TO_DENSE_ARGS, float)
ZELK_SPBLAS_BOTH(dcsrmultd_ker, ZELK_SPBLAS_MULTIPLY_TO_DENSE_ARGS, double)
ZELK_SPBLAS_BOTH(ccsrmultd_ker, ZELK_SPBLAS_MULTIPLY_TO_DENSE_ARGS, zelk_complex_float)
ZELK_SPBLAS_BOTH(zcsrmultd_ker, ZELK_SPBLAS_MULTIPLY_TO_DENSE_ARGS, zelk_complex_double)

/* C := transpose(A) * B, or its conjugate transpose when conj isn't 0. A and B have m rows; k rows and n columns of C
 * are cleared first. */
#define ZELK_SPBLAS_MULTIPLY_TRANSPOSED_TO_DENSE_ARGS(I, T)                                                            \
  (const I *conj, const I *m, const I *k, const I *n, const T *a, const I *ja, const I *ia, const T *b, const I *jb,   \
   const I *ib, T *c, const I *ldc)

ZELK_SPBLAS_BOTH(scsrmultd_ker_t, ZELK_SPBLAS_MULTIPLY_TRANSPOSED_TO_DENSE_ARGS, float)
ZELK_SPBLAS_BOTH(dcsrmultd_ker_t, ZELK_SPBLAS_MULTIPLY_TRANSPOSED_TO_DENSE_ARGS, double)
ZELK_SPBLAS_BOTH(ccsrmultd_ker_t, ZELK_SPBLAS_MULTIPLY_TRANSPOSED_TO_DENSE_ARGS, zelk_complex_float)
ZELK_SPBLAS_BOTH(zcsrmultd_ker_t, ZELK_SPBLAS_MULTIPLY_TRANSPOSED_TO_DENSE_ARGS, zelk_complex_double)

/* A := alpha * A + B, both dense, m by n. */
#define ZELK_SPBLAS_UPDATE_DENSE_ARGS(I, T)                                                                            \
  (const I *m, const I *n, T *a, const I *lda, const T *b, const I *ldb, const T *alpha)

ZELK_SPBLAS_BOTH(smatcopy, ZELK_SPBLAS_UPDATE_DENSE_ARGS, float)
ZELK_SPBLAS_BOTH(dmatcopy, ZELK_SPBLAS_UPDATE_DENSE_ARGS, double)
ZELK_SPBLAS_BOTH(cmatcopy, ZELK_SPBLAS_UPDATE_DENSE_ARGS, zelk_complex_float)
ZELK_SPBLAS_BOTH(zmatcopy, ZELK_SPBLAS_UPDATE_DENSE_ARGS, zelk_complex_double)

/* ---- services ---- */

/* Sorts rows first to last by column, values along. Positions count from 0 when first is 1 and ia[0] is 0. */
#define ZELK_SPBLAS_SORT_ROWS_ARGS(I, T) (const I *first, const I *last, const I *ia, I *ja, T *a)

ZELK_SPBLAS_BOTH(ssortrow, ZELK_SPBLAS_SORT_ROWS_ARGS, float)
ZELK_SPBLAS_BOTH(dsortrow, ZELK_SPBLAS_SORT_ROWS_ARGS, double)
ZELK_SPBLAS_BOTH(csortrow, ZELK_SPBLAS_SORT_ROWS_ARGS, zelk_complex_float)
ZELK_SPBLAS_BOTH(zsortrow, ZELK_SPBLAS_SORT_ROWS_ARGS, zelk_complex_double)

/* x := 1; x := -x. Complex numbers are negated by a product with -1 + 0i: infinities and NaNs spread to both parts. */
#define ZELK_SPBLAS_SCALAR_ARGS(I, T) (T * x)

ZELK_SPBLAS_BOTH(sones, ZELK_SPBLAS_SCALAR_ARGS, float)
ZELK_SPBLAS_BOTH(dones, ZELK_SPBLAS_SCALAR_ARGS, double)
ZELK_SPBLAS_BOTH(cones, ZELK_SPBLAS_SCALAR_ARGS, zelk_complex_float)
ZELK_SPBLAS_BOTH(zones, ZELK_SPBLAS_SCALAR_ARGS, zelk_complex_double)

ZELK_SPBLAS_BOTH(sneones, ZELK_SPBLAS_SCALAR_ARGS, float)
ZELK_SPBLAS_BOTH(dneones, ZELK_SPBLAS_SCALAR_ARGS, double)
ZELK_SPBLAS_BOTH(cneones, ZELK_SPBLAS_SCALAR_ARGS, zelk_complex_float)
ZELK_SPBLAS_BOTH(zneones, ZELK_SPBLAS_SCALAR_ARGS, zelk_complex_double)

/* differs := 1 when x isn't zero (a NaN isn't), else 0. */
#define ZELK_SPBLAS_ZERO_CHECK_ARGS(I, T) (const T *x, I *differs)

ZELK_SPBLAS_BOTH(szerocheck, ZELK_SPBLAS_ZERO_CHECK_ARGS, float)
ZELK_SPBLAS_BOTH(dzerocheck, ZELK_SPBLAS_ZERO_CHECK_ARGS, double)
ZELK_SPBLAS_BOTH(czerocheck, ZELK_SPBLAS_ZERO_CHECK_ARGS, zelk_complex_float)
ZELK_SPBLAS_BOTH(zzerocheck, ZELK_SPBLAS_ZERO_CHECK_ARGS, zelk_complex_double)

/* Clears n elements. */
#define ZELK_SPBLAS_ZEROS_ARGS(I, T) (T * x, const I *n)

ZELK_SPBLAS_BOTH(szeros, ZELK_SPBLAS_ZEROS_ARGS, float)
ZELK_SPBLAS_BOTH(dzeros, ZELK_SPBLAS_ZEROS_ARGS, double)
ZELK_SPBLAS_BOTH(czeros, ZELK_SPBLAS_ZEROS_ARGS, zelk_complex_float)
ZELK_SPBLAS_BOTH(zzeros, ZELK_SPBLAS_ZEROS_ARGS, zelk_complex_double)

/* ---- partial results ----
 *
 * Vectors that threads have computed apart are added to y. Calls can share y if their elements differ. How an element
 * is rounded depends on its place among those of the call. */

/* Adds parts - 1 columns, ld elements apart, to the elements `first` to `last`, counted from 1. */
#define ZELK_SPBLAS_SPLIT_ARGS(I, T)                                                                                   \
  (const I *first, const I *last, const I *parts, const I *ld, const T *partials, T *y)

ZELK_SPBLAS_BOTH(ssplit_par, ZELK_SPBLAS_SPLIT_ARGS, float)
ZELK_SPBLAS_BOTH(dsplit_par, ZELK_SPBLAS_SPLIT_ARGS, double)
ZELK_SPBLAS_BOTH(csplit_par, ZELK_SPBLAS_SPLIT_ARGS, zelk_complex_float)
ZELK_SPBLAS_BOTH(zsplit_par, ZELK_SPBLAS_SPLIT_ARGS, zelk_complex_double)

/* Adds to the n elements of y chunk number first_part, each n elements long, of the vectors partials[first_part - 1] to
 * partials[part_end - 2]. Others in the list aren't read. */
#define ZELK_SPBLAS_SPLIT_LOWER_ARGS(I, T)                                                                             \
  (const I *part_end, const I *n, const I *first_part, const void *unused, const T *const *partials, T *y)

ZELK_SPBLAS_BOTH(ssplit_syml_par, ZELK_SPBLAS_SPLIT_LOWER_ARGS, float)
ZELK_SPBLAS_BOTH(dsplit_syml_par, ZELK_SPBLAS_SPLIT_LOWER_ARGS, double)
ZELK_SPBLAS_BOTH(csplit_syml_par, ZELK_SPBLAS_SPLIT_LOWER_ARGS, zelk_complex_float)
ZELK_SPBLAS_BOTH(zsplit_syml_par, ZELK_SPBLAS_SPLIT_LOWER_ARGS, zelk_complex_double)

/* Adds to the n elements of y those of partials[1] to partials[last_part]: the last of them from its beginning on, and
 * every one before it from a place `stride` elements farther on. */
#define ZELK_SPBLAS_SPLIT_UPPER_ARGS(I, T)                                                                             \
  (const I *n, const I *stride, const I *last_part, const void *unused, const T *const *partials, T *y)

ZELK_SPBLAS_BOTH(ssplit_symu_par, ZELK_SPBLAS_SPLIT_UPPER_ARGS, float)
ZELK_SPBLAS_BOTH(dsplit_symu_par, ZELK_SPBLAS_SPLIT_UPPER_ARGS, double)
ZELK_SPBLAS_BOTH(csplit_symu_par, ZELK_SPBLAS_SPLIT_UPPER_ARGS, zelk_complex_float)
ZELK_SPBLAS_BOTH(zsplit_symu_par, ZELK_SPBLAS_SPLIT_UPPER_ARGS, zelk_complex_double)

/* Work memory of so many bytes, at a multiple of 128, or null: where it is refused, and for no bytes. The size has 64
 * bits under both names. spfree gets the address of the block's address, and leaves that as it is. */
ZELK_EXPORT void *zelk_spblas_lp64_avx2_spmalloc(const int64_t *size);
ZELK_EXPORT void *zelk_spblas_avx2_spmalloc(const int64_t *size);
ZELK_EXPORT void zelk_spblas_lp64_avx2_spfree(void *const *block);
ZELK_EXPORT void zelk_spblas_avx2_spfree(void *const *block);

ZELK_END

#endif
