/* What programs do with the sparse handles of zelk_avx2/sparse.h: products, solves and smoothers. They run on several
 * threads, with what the matrix was optimized for.
 *
 * Every function exists for 32-bit and for 64-bit indices: zelk_core_sparse_NAME_i4 and zelk_core_sparse_NAME_i8, with
 * `I` for the index type and `H` for the handle. Scalars, vectors and dense matrices are of the matrix's element type;
 * scalars are passed by address, descriptors by value. A storage that a function doesn't take is answered with
 * sparse_not_supported. Link zelk_core.3.so, too, and put the folder that holds core/ on the include path.
 *
 * y := A·x for an n by n matrix in row_ptr, columns and values, which count from 0:
 *     const sparse_descr general = {sparse_general, 0, 0};
 *     const double one = 1, zero = 0;
 *     sparse_handle_i4 *a;
 *     zelk_sparse_d_create_csr_i4_avx2(&a, 0, n, n, row_ptr, row_ptr + 1, columns, values);
 *     zelk_core_sparse_mv_i4(sparse_as_is, &one, a, general, x, &zero, y);
 *     zelk_sparse_destroy_i4_avx2(a);
 * Before many calls, a hint and zelk_sparse_optimize_i4_avx2 can make them faster.
 */
#ifndef ZELK_CORE_HANDLES_H
#define ZELK_CORE_HANDLES_H

#include "zelk_avx2/sparse.h"

ZELK_BEGIN

/* Declares a function for both widths. ARGS(I, H) is its argument list. */
#define ZELK_CORE_HANDLES_BOTH(name, ARGS)                                                                             \
  ZELK_EXPORT sparse_status zelk_core_sparse_##name##_i4 ARGS(int32_t, sparse_handle_i4);                              \
  ZELK_EXPORT sparse_status zelk_core_sparse_##name##_i8 ARGS(int64_t, sparse_handle_i8);

/* ---- products ---- */

/* y := alpha·op(A)·x + beta·y for a matrix in any storage. y isn't read when beta is 0, and unchanged unless the call
 * succeeds. */
#define ZELK_CORE_MV(I, H)                                                                                             \
  (int32_t operation, const void *alpha, H *matrix, sparse_descr descr, const void *x, const void *beta, void *y)
ZELK_CORE_HANDLES_BOTH(mv, ZELK_CORE_MV)

/* The same for a square matrix in CSR, CSC or BSR, and *dot := the sum of x·y, nothing conjugated. */
#define ZELK_CORE_DOTMV(I, H)                                                                                          \
  (int32_t operation, const void *alpha, H *matrix, sparse_descr descr, const void *x, const void *beta, void *y,      \
   void *dot)
ZELK_CORE_HANDLES_BOTH(dotmv, ZELK_CORE_DOTMV)

/* C := alpha·op(A)·B + beta·C for a matrix in CSR, CSC or BSR and dense ones with so many columns, whose lines, columns
 * or rows as the layout says, are ldb and ldc elements apart. All else is as above. The last bits of a column may
 * depend on their number, and on optimizing; for general matrices they don't depend on threads. */
#define ZELK_CORE_MM(I, H)                                                                                             \
  (int32_t operation, const void *alpha, H *matrix, sparse_descr descr, int32_t layout, const void *b, I columns,      \
   I ldb, const void *beta, void *c, I ldc)
ZELK_CORE_HANDLES_BOTH(mm, ZELK_CORE_MM)

/* C := alpha·op(A)·B·op(A)ᴴ + beta·C and C := alpha·op(A)·op(A)ᴴ + beta·C for a CSR matrix A and dense matrices, of
 * which the upper triangles count. B is Hermitian, or symmetric for real types. Both are stored as `layout` says. C
 * isn't read when beta is 0, its lower triangle is never touched, and it is unchanged unless the call succeeds. */
#define ZELK_CORE_SYPRD(I, H)                                                                                          \
  (int32_t operation, H * matrix, const void *b, int32_t layout, I ldb, const void *alpha, const void *beta, void *c,  \
   I ldc)
#define ZELK_CORE_SYRKD(I, H)                                                                                          \
  (int32_t operation, H * matrix, const void *alpha, const void *beta, void *c, int32_t layout, I ldc)
ZELK_CORE_HANDLES_BOTH(syprd, ZELK_CORE_SYPRD)
ZELK_CORE_HANDLES_BOTH(syrkd, ZELK_CORE_SYRKD)

/* ---- solves ---- */

/* Solves op(A)·y = alpha·x with a triangle or the diagonal of a CSR matrix, or with a triangle, a block triangle or the
 * block diagonal of a BSR one. Entries may lie in any order. Of several elements on the diagonal of a CSR matrix the
 * first one counts, of several diagonal blocks the last one.
 *
 * A triangle's or diagonal's elements must be stored or taken as ones: anything else is an invalid value. Diagonal
 * blocks that are taken whole may be missing, which makes them the identity, as a unit diagonal does.
 * x and y may be the same vector. y is unchanged unless the call succeeds. */
#define ZELK_CORE_TRSV(I, H)                                                                                           \
  (int32_t operation, const void *alpha, H *matrix, sparse_descr descr, const void *x, void *y)
ZELK_CORE_HANDLES_BOTH(trsv, ZELK_CORE_TRSV)

/* The same for `columns` right-hand sides in a dense matrix. The lines of x and y, columns or rows as the layout says,
 * are ldx and ldy elements apart. Hints for single right-hand sides serve here, too; CSR matrices take no others. */
#define ZELK_CORE_TRSM(I, H)                                                                                           \
  (int32_t operation, const void *alpha, H *matrix, sparse_descr descr, int32_t layout, const void *x, I columns,      \
   I ldx, void *y, I ldy)
ZELK_CORE_HANDLES_BOTH(trsm, ZELK_CORE_TRSM)

/* ---- smoothers ----
 *
 * They improve a solution x of A·x = b for a square matrix A = L + D + U, in CSR unless something else is said. Of
 * several elements in a place of the diagonal the last one counts, and a row without any makes the matrix an invalid
 * value. x and y are unchanged unless the call succeeds. */

/* A step of symmetric Gauss-Seidel from alpha·x on, whose old x isn't read when alpha is 0; then y := A·x. The matrix
 * is symmetric, complex ones without conjugation, and its diagonal isn't unit. A fill of sparse_full takes the upper
 * triangle. */
#define ZELK_CORE_SYMGS(I, H)                                                                                          \
  (int32_t operation, H * matrix, sparse_descr descr, const void *alpha, const void *b, void *x)
#define ZELK_CORE_SYMGS_MV(I, H)                                                                                       \
  (int32_t operation, H * matrix, sparse_descr descr, const void *alpha, const void *b, void *x, void *y)
ZELK_CORE_HANDLES_BOTH(symgs, ZELK_CORE_SYMGS)
ZELK_CORE_HANDLES_BOTH(symgs_mv, ZELK_CORE_SYMGS_MV)

/* x := x + (D + U)⁻¹·D·(L + D)⁻¹·(b - A·x) for a general matrix, as it is, in CSR or BSR. D has the whole diagonal
 * blocks of a BSR one. */
#define ZELK_CORE_LU_SMOOTHER(I, H) (int32_t operation, H * matrix, sparse_descr descr, const void *b, void *x)
ZELK_CORE_HANDLES_BOTH(lu_smoother, ZELK_CORE_LU_SMOOTHER)

/* A sweep of over-relaxation from alpha·x on, forward (sparse_sor_first), the only kind that is supported:
 *     x[i] := (1 - omega)·x[i] + omega·(b[i] - the sum of the other a[i,j]·x[j]) / a[i,i].
 * The matrix is stored whole: general, or symmetric or Hermitian with a fill of sparse_full, which may have a unit
 * diagonal. It may have more columns than rows; their elements of x are neither scaled nor changed. With an alpha of 0
 * the others aren't read. */
#define ZELK_CORE_SORV(I, H)                                                                                           \
  (int32_t sor_type, H * matrix, sparse_descr descr, const void *omega, const void *alpha, const void *b, void *x)
ZELK_CORE_HANDLES_BOTH(sorv, ZELK_CORE_SORV)

ZELK_END

#endif
