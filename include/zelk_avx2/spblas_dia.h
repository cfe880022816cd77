/* Classic sparse kernels: matrices stored by diagonals (DIA).
 *
 * Names and widths are those of spblas.h, with base 1 and layout f. `val` holds the ndiag diagonals in columns, lval
 * elements apart. Element i of a column lies in row i of the matrix, and idiag has the distance of its column from its
 * row: 0 for the main diagonal, more above it, less below it. Elements outside the matrix are never read.
 */
#ifndef ZELK_AVX2_SPBLAS_DIA_H
#define ZELK_AVX2_SPBLAS_DIA_H

#include "zelk_avx2/spblas.h"

ZELK_BEGIN

/* ---- products ----
 *
 * y := y + alpha * op(A) * x and C := C + alpha * op(A) * B. Nothing scales y or C: `beta` is never read, and alpha = 0
 * changes nothing. op(A) has m rows and k columns; all kinds but general and triangular ones are square. C lies
 * column-major, and a call takes its columns `first` to `last`, counted from 1 and both included: calls can share C if
 * their columns differ. Complex types round the last columns of a call, fewer than four, in another way: how columns
 * are split among threads shows in the last bits. A vector product is always whole and doesn't read `first` and `last`.
 *
 * Diagonals may stand in any order, and equal ones all count. Those outside a member's triangle aren't read, nor is the
 * main one where it is taken as ones or the matrix is skew-symmetric. The ones reach all m rows, and as many of x, even
 * if k is less. The diagonal kind reads no k.
 * With one triangle standing for both, c and t only conjugate: the c of a skew-symmetric matrix gives conj(A), which is
 * minus its conjugate transpose. Its t is the transpose, and names the triangle of the transpose: tal reads the upper
 * one of A. The diagonal of a Hermitian matrix counts with its imaginary part. */
#define ZELK_DIA_MVOUT_ARGS(I, T)                                                                                      \
  (const I *first, const I *last, const I *m, const I *k, const T *alpha, const T *val, const I *lval, const I *idiag, \
   const I *ndiag, const T *x, T *y)
#define ZELK_DIA_MMOUT_ARGS(I, T)                                                                                      \
  (const I *first, const I *last, const I *m, const I *k, const T *alpha, const T *val, const I *lval, const I *idiag, \
   const I *ndiag, const T *b, const I *ldb, const T *beta, T *c, const I *ldc)

#define ZELK_DIA_MVOUT(T, name) ZELK_SPBLAS_BOTH(name##__mvout_par, ZELK_DIA_MVOUT_ARGS, T)
#define ZELK_DIA_MMOUT(T, name) ZELK_SPBLAS_BOTH(name##__mmout_par, ZELK_DIA_MMOUT_ARGS, T)

/* Lists of members, as in spblas.h, for the one base and layout that diagonals have. */
#define ZELK_DIA_REAL(MEMBER, storage, letters) ZELK_SPBLAS_REAL_AT(MEMBER, storage, 1, letters, f)
#define ZELK_DIA_COMPLEX(MEMBER, storage, letters) ZELK_SPBLAS_COMPLEX_AT(MEMBER, storage, 1, letters, f)

#define ZELK_DIA_REAL_VECTOR_PRODUCTS(MEMBER)                                                                          \
  ZELK_DIA_REAL(MEMBER, dia, ng__)                                                                                     \
  ZELK_DIA_REAL(MEMBER, dia, tg__)                                                                                     \
  ZELK_DIA_REAL(MEMBER, dia, nd_n)                                                                                     \
  ZELK_DIA_REAL(MEMBER, dia, nal_)                                                                                     \
  ZELK_DIA_REAL(MEMBER, dia, nau_)                                                                                     \
  ZELK_SPBLAS_TRIANGLES(ZELK_DIA_REAL, MEMBER, dia, nt)                                                                \
  ZELK_SPBLAS_TRIANGLES(ZELK_DIA_REAL, MEMBER, dia, tt)                                                                \
  ZELK_SPBLAS_TRIANGLES(ZELK_DIA_REAL, MEMBER, dia, ns)
ZELK_DIA_REAL_VECTOR_PRODUCTS(ZELK_DIA_MVOUT)
#define ZELK_DIA_COMPLEX_VECTOR_PRODUCTS(MEMBER)                                                                       \
  ZELK_DIA_COMPLEX(MEMBER, dia, ng__)                                                                                  \
  ZELK_DIA_COMPLEX(MEMBER, dia, tg__)                                                                                  \
  ZELK_DIA_COMPLEX(MEMBER, dia, cg__)                                                                                  \
  ZELK_DIA_COMPLEX(MEMBER, dia, nd_n)                                                                                  \
  ZELK_DIA_COMPLEX(MEMBER, dia, cd_n)                                                                                  \
  ZELK_DIA_COMPLEX(MEMBER, dia, nal_)                                                                                  \
  ZELK_DIA_COMPLEX(MEMBER, dia, nau_)                                                                                  \
  ZELK_DIA_COMPLEX(MEMBER, dia, cal_)                                                                                  \
  ZELK_DIA_COMPLEX(MEMBER, dia, cau_)                                                                                  \
  ZELK_SPBLAS_TRIANGLES(ZELK_DIA_COMPLEX, MEMBER, dia, nt)                                                             \
  ZELK_SPBLAS_TRIANGLES(ZELK_DIA_COMPLEX, MEMBER, dia, tt)                                                             \
  ZELK_SPBLAS_TRIANGLES(ZELK_DIA_COMPLEX, MEMBER, dia, ct)                                                             \
  ZELK_SPBLAS_TRIANGLES(ZELK_DIA_COMPLEX, MEMBER, dia, ns)                                                             \
  ZELK_SPBLAS_TRIANGLES(ZELK_DIA_COMPLEX, MEMBER, dia, cs)                                                             \
  ZELK_SPBLAS_TRIANGLES(ZELK_DIA_COMPLEX, MEMBER, dia, nh)                                                             \
  ZELK_SPBLAS_TRIANGLES(ZELK_DIA_COMPLEX, MEMBER, dia, th)
ZELK_DIA_COMPLEX_VECTOR_PRODUCTS(ZELK_DIA_MVOUT)

/* With dense matrices there are transposed skew-symmetric ones, too. */
#define ZELK_DIA_REAL_MATRIX_PRODUCTS(MEMBER)                                                                          \
  ZELK_DIA_REAL_VECTOR_PRODUCTS(MEMBER)                                                                                \
  ZELK_DIA_REAL(MEMBER, dia, tal_)                                                                                     \
  ZELK_DIA_REAL(MEMBER, dia, tau_)
ZELK_DIA_REAL_MATRIX_PRODUCTS(ZELK_DIA_MMOUT)
#define ZELK_DIA_COMPLEX_MATRIX_PRODUCTS(MEMBER)                                                                       \
  ZELK_DIA_COMPLEX_VECTOR_PRODUCTS(MEMBER)                                                                             \
  ZELK_DIA_COMPLEX(MEMBER, dia, tal_)                                                                                  \
  ZELK_DIA_COMPLEX(MEMBER, dia, tau_)
ZELK_DIA_COMPLEX_MATRIX_PRODUCTS(ZELK_DIA_MMOUT)

/* ---- triangles and the main diagonal ----
 *
 * Where the strict triangle and the main diagonal stand among distances in ascending order: what the triangular solves
 * take. Positions count from 1. `l` looks for the lower triangle, `u` for the upper one; `n` wants a stored main
 * diagonal, and status is -1 if there is none; with `u` status is 0 always.
 *   lower  tri_first 1, tri_last, outer 1, main_pos
 *   upper  tri_first, tri_last ndiag, main_pos, outer ndiag
 * main_pos is where the main diagonal stands or would stand. A lower triangle without diagonals ends at 0. An upper one
 * then begins where it ends, at the last diagonal that is stored, or, in uu with 32-bit integers, one behind it. */
#define ZELK_DIA_FIND_LOWER_ARGS(I)                                                                                    \
  (const I *idiag, const I *ndiag, I *tri_first, I *tri_last, I *outer, I *main_pos, I *status)
#define ZELK_DIA_FIND_UPPER_ARGS(I)                                                                                    \
  (const I *idiag, const I *ndiag, I *tri_first, I *tri_last, I *main_pos, I *outer, I *status)

ZELK_EXPORT void zelk_spblas_lp64_avx2_find_diag_par_ln ZELK_DIA_FIND_LOWER_ARGS(int32_t);
ZELK_EXPORT void zelk_spblas_lp64_avx2_find_diag_par_lu ZELK_DIA_FIND_LOWER_ARGS(int32_t);
ZELK_EXPORT void zelk_spblas_lp64_avx2_find_diag_par_un ZELK_DIA_FIND_UPPER_ARGS(int32_t);
ZELK_EXPORT void zelk_spblas_lp64_avx2_find_diag_par_uu ZELK_DIA_FIND_UPPER_ARGS(int32_t);
ZELK_EXPORT void zelk_spblas_avx2_find_diag_par_ln ZELK_DIA_FIND_LOWER_ARGS(int64_t);
ZELK_EXPORT void zelk_spblas_avx2_find_diag_par_lu ZELK_DIA_FIND_LOWER_ARGS(int64_t);
ZELK_EXPORT void zelk_spblas_avx2_find_diag_par_un ZELK_DIA_FIND_UPPER_ARGS(int64_t);
ZELK_EXPORT void zelk_spblas_avx2_find_diag_par_uu ZELK_DIA_FIND_UPPER_ARGS(int64_t);

ZELK_END

#endif
