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
 * diagonal, and status is -1 if there is none; with `u` status is 0 always. `outer` and main_pos change places between
 * the two argument lists:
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

/* ---- solves ----
 *
 * Solves op(A) * x = x0 in place: x holds x0 at first. The strict triangle is that of the diagonals at the positions
 * tri_first to tri_last, in ascending order, as the functions above find them. Where tri_last is less than tri_first,
 * or the one next to the main diagonal is 0 or holds distance 0, there is none. main_pos is where the main diagonal
 * stands, unless it is taken as ones. Zeros there give infinities and NaNs. */
#define ZELK_DIA_SVOUT_UNIT_ARGS(I, T)                                                                                 \
  (const I *m, const T *val, const I *lval, const I *idiag, T *x, const I *tri_first, const I *tri_last)
#define ZELK_DIA_SVOUT_UPPER_ARGS(I, T)                                                                                \
  (const I *m, const T *val, const I *lval, const I *idiag, T *x, const I *tri_first, const I *tri_last,               \
   const I *main_pos)
#define ZELK_DIA_SVOUT_LOWER_ARGS(I, T)                                                                                \
  (const I *m, const T *val, const I *lval, const I *idiag, T *x, const I *tri_first, const I *tri_last,               \
   const void *unused_outer, const I *main_pos)
/* The same for the columns `first` to `last`, counted from 1, of a column-major matrix. Calls can share b if their
 * columns differ. */
#define ZELK_DIA_SMOUT_UNIT_ARGS(I, T)                                                                                 \
  (const I *first, const I *last, const I *m, const T *val, const I *lval, const I *idiag, const void *unused_ndiag,   \
   T *b, const I *ldb, const I *tri_first, const I *tri_last)
#define ZELK_DIA_SMOUT_UPPER_ARGS(I, T)                                                                                \
  (const I *first, const I *last, const I *m, const T *val, const I *lval, const I *idiag, const void *unused_ndiag,   \
   T *b, const I *ldb, const I *tri_first, const I *tri_last, const I *main_pos)
#define ZELK_DIA_SMOUT_LOWER_ARGS(I, T)                                                                                \
  (const I *first, const I *last, const I *m, const T *val, const I *lval, const I *idiag, const void *unused_ndiag,   \
   T *b, const I *ldb, const I *tri_first, const I *tri_last, const void *unused_outer, const I *main_pos)

#define ZELK_DIA_SOLVES(MEMBER, triangle, diagonal)                                                                    \
  ZELK_DIA_REAL(MEMBER, dia, nt##triangle##diagonal)                                                                   \
  ZELK_DIA_REAL(MEMBER, dia, tt##triangle##diagonal)                                                                   \
  ZELK_DIA_COMPLEX(MEMBER, dia, nt##triangle##diagonal)                                                                \
  ZELK_DIA_COMPLEX(MEMBER, dia, tt##triangle##diagonal)                                                                \
  ZELK_DIA_COMPLEX(MEMBER, dia, ct##triangle##diagonal)
#define ZELK_DIA_UNIT_SOLVES(MEMBER)                                                                                   \
  ZELK_DIA_SOLVES(MEMBER, l, u)                                                                                        \
  ZELK_DIA_SOLVES(MEMBER, u, u)
#define ZELK_DIA_UPPER_SOLVES(MEMBER) ZELK_DIA_SOLVES(MEMBER, u, n)
#define ZELK_DIA_LOWER_SOLVES(MEMBER) ZELK_DIA_SOLVES(MEMBER, l, n)

#define ZELK_DIA_SVOUT_UNIT(T, name) ZELK_SPBLAS_BOTH(name##__svout_seq, ZELK_DIA_SVOUT_UNIT_ARGS, T)
#define ZELK_DIA_SVOUT_UPPER(T, name) ZELK_SPBLAS_BOTH(name##__svout_seq, ZELK_DIA_SVOUT_UPPER_ARGS, T)
#define ZELK_DIA_SVOUT_LOWER(T, name) ZELK_SPBLAS_BOTH(name##__svout_seq, ZELK_DIA_SVOUT_LOWER_ARGS, T)
#define ZELK_DIA_SMOUT_UNIT(T, name) ZELK_SPBLAS_BOTH(name##__smout_par, ZELK_DIA_SMOUT_UNIT_ARGS, T)
#define ZELK_DIA_SMOUT_UPPER(T, name) ZELK_SPBLAS_BOTH(name##__smout_par, ZELK_DIA_SMOUT_UPPER_ARGS, T)
#define ZELK_DIA_SMOUT_LOWER(T, name) ZELK_SPBLAS_BOTH(name##__smout_par, ZELK_DIA_SMOUT_LOWER_ARGS, T)
ZELK_DIA_UNIT_SOLVES(ZELK_DIA_SVOUT_UNIT)
ZELK_DIA_UPPER_SOLVES(ZELK_DIA_SVOUT_UPPER)
ZELK_DIA_LOWER_SOLVES(ZELK_DIA_SVOUT_LOWER)
ZELK_DIA_UNIT_SOLVES(ZELK_DIA_SMOUT_UNIT)
ZELK_DIA_UPPER_SOLVES(ZELK_DIA_SMOUT_UPPER)
ZELK_DIA_LOWER_SOLVES(ZELK_DIA_SMOUT_LOWER)

/* The main diagonal alone, for one vector and for all n columns of b. If it is stored several times, all of them
 * divide; if it isn't, nothing changes. */
#define ZELK_DIA_SVOUT_DIAGONAL_ARGS(I, T)                                                                             \
  (const I *m, const T *val, const I *lval, const I *idiag, const I *ndiag, T *x)
#define ZELK_DIA_SMOUT_DIAGONAL_ARGS(I, T)                                                                             \
  (const I *m, const I *n, const T *val, const I *lval, const I *idiag, const I *ndiag, T *b, const I *ldb)
#define ZELK_DIA_SVOUT_DIAGONAL(T, name) ZELK_SPBLAS_BOTH(name##__svout_seq, ZELK_DIA_SVOUT_DIAGONAL_ARGS, T)
#define ZELK_DIA_SMOUT_DIAGONAL(T, name) ZELK_SPBLAS_BOTH(name##__smout_seq, ZELK_DIA_SMOUT_DIAGONAL_ARGS, T)

#define ZELK_DIA_DIAGONAL_SOLVES(MEMBER)                                                                               \
  ZELK_DIA_REAL(MEMBER, dia, nd_n)                                                                                     \
  ZELK_DIA_COMPLEX(MEMBER, dia, nd_n)                                                                                  \
  ZELK_DIA_COMPLEX(MEMBER, dia, cd_n)
ZELK_DIA_DIAGONAL_SOLVES(ZELK_DIA_SVOUT_DIAGONAL)
ZELK_DIA_DIAGONAL_SOLVES(ZELK_DIA_SMOUT_DIAGONAL)

ZELK_END

#endif
