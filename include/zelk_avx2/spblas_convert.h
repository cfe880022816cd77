/* Conversions between compressed rows and other storages of a matrix.
 *
 * In compressed rows a matrix lies in three arrays: values, columns and row pointers (acsr, ja, ia). Row i, counted
 * from 0, holds the positions ia[i] to ia[i + 1] - 1. Positions and columns count from the same base, 0 or 1, and ia[0]
 * is the base. Entries needn't be sorted by column.
 *
 * `job` says what to do: six integers, of which each conversion reads its own. job[0] is the direction. Values are
 * copied bit for bit. Where zeros are dropped, -0 is one, a NaN isn't, and a complex element is when both its parts
 * are.
 */
#ifndef ZELK_AVX2_SPBLAS_CONVERT_H
#define ZELK_AVX2_SPBLAS_CONVERT_H

#include "zelk_avx2/spblas.h"

ZELK_BEGIN

/* Dense, m by n.
 *   job[0]  0 from dense, 1 to dense; others do nothing
 *   job[1]  0 rows are contiguous in adns, lda elements apart; else columns are
 *   job[2]  base of ja and ia
 *   job[3]  the part of the matrix: 0 lower triangle, 1 upper triangle, 2 all; triangles with the diagonal
 *   job[4]  from dense: entries that acsr and ja hold
 *   job[5]  from dense: 0 fills only ia
 * From dense, the elements of the part that aren't zero become entries. To dense, the part is cleared (for another
 * job[3] nothing is) and all entries are written, those outside the part too. info is 0, or the row, counted from 1,
 * whose entry found no room or has a column outside the matrix. */
#define ZELK_SPBLAS_DENSE_ARGS(I, T)                                                                                   \
  (const I *job, const I *m, const I *n, T *adns, const I *lda, T *acsr, I *ja, I *ia, I *info)

ZELK_SPBLAS_BOTH(zelk_sdnscsr, ZELK_SPBLAS_DENSE_ARGS, float)
ZELK_SPBLAS_BOTH(zelk_ddnscsr, ZELK_SPBLAS_DENSE_ARGS, double)
ZELK_SPBLAS_BOTH(zelk_cdnscsr, ZELK_SPBLAS_DENSE_ARGS, zelk_complex_float)
ZELK_SPBLAS_BOTH(zelk_zdnscsr, ZELK_SPBLAS_DENSE_ARGS, zelk_complex_double)

/* Coordinates: nnz entries with their rows and columns, in any order.
 *   job[0]  0 to coordinates; else from them, and 2 sorts each row by column
 *   job[1]  base of ja and ia
 *   job[2]  base of rowind and colind
 *   job[4]  to coordinates: entries that their arrays hold
 *   job[5]  to coordinates: 1 fills rowind, 2 colind too, 3 acoo too
 *           from them: 1 fills only ia; 2 copies values and columns as they stand, for entries that are grouped by row;
 *           else everything, and entries of a row keep their order unless they are sorted
 * To coordinates nnz is written. info is 0, or 1 when the entries don't fit, 2 for another job[5]; nothing else is
 * written then. */
#define ZELK_SPBLAS_COORDINATES_ARGS(I, T)                                                                             \
  (const I *job, const I *n, T *acsr, I *ja, I *ia, I *nnz, T *acoo, I *rowind, I *colind, I *info)

ZELK_SPBLAS_BOTH(zelk_internal_scsrcoo, ZELK_SPBLAS_COORDINATES_ARGS, float)
ZELK_SPBLAS_BOTH(zelk_internal_dcsrcoo, ZELK_SPBLAS_COORDINATES_ARGS, double)
ZELK_SPBLAS_BOTH(zelk_internal_ccsrcoo, ZELK_SPBLAS_COORDINATES_ARGS, zelk_complex_float)
ZELK_SPBLAS_BOTH(zelk_internal_zcsrcoo, ZELK_SPBLAS_COORDINATES_ARGS, zelk_complex_double)

/* Compressed columns of a square matrix: the same three arrays, by columns.
 *   job[0]  0 to columns; else to rows
 *   job[1]  base of ja and ia
 *   job[2]  base of ja1 and ia1
 *   job[5]  0 leaves out the values
 * The result is sorted. info is 0. */
#define ZELK_SPBLAS_COLUMNS_ARGS(I, T)                                                                                 \
  (const I *job, const I *n, T *acsr, I *ja, I *ia, T *acsc, I *ja1, I *ia1, I *info)

ZELK_SPBLAS_BOTH(zelk_internal_scsrcsc, ZELK_SPBLAS_COLUMNS_ARGS, float)
ZELK_SPBLAS_BOTH(zelk_internal_dcsrcsc, ZELK_SPBLAS_COLUMNS_ARGS, double)
ZELK_SPBLAS_BOTH(zelk_internal_ccsrcsc, ZELK_SPBLAS_COLUMNS_ARGS, zelk_complex_float)
ZELK_SPBLAS_BOTH(zelk_internal_zcsrcsc, ZELK_SPBLAS_COLUMNS_ARGS, zelk_complex_double)

/* Diagonals of a square matrix: idiag of them, lval elements apart in adia. Element i of diagonal d lies in row i and
 * column i + distance[d]. Elements outside the matrix are never read, and cleared.
 *   job[0]  0 to diagonals; else from them
 *   job[1]  base of ja and ia
 *   job[2]  base of the remainder's ja_rem and ia_rem
 *   job[5]  from diagonals: 0 drops zeros
 *           to diagonals: between -10 and 10 the caller names them in distance and idiag. Otherwise all that hold an
 *           entry are chosen, the fullest first, the lower of equal ones first; adia and distance need room for them,
 *           whatever idiag is. Multiples of 10 drop the entries on no diagonal, else the remainder takes them; it may
 *           lie in the matrix's own arrays.
 * info is -1 when work memory was refused; from diagonals, the row, counted from 1, in which positions grow beyond
 * their integers. Otherwise it is left as it was. */
#define ZELK_SPBLAS_DIAGONALS_ARGS(I, T)                                                                               \
  (const I *job, const I *n, T *acsr, I *ja, I *ia, T *adia, const I *lval, I *distance, I *idiag, T *acsr_rem,        \
   I *ja_rem, I *ia_rem, I *info)

ZELK_SPBLAS_BOTH(zelk_internal_scsrdia, ZELK_SPBLAS_DIAGONALS_ARGS, float)
ZELK_SPBLAS_BOTH(zelk_internal_dcsrdia, ZELK_SPBLAS_DIAGONALS_ARGS, double)
ZELK_SPBLAS_BOTH(zelk_internal_ccsrdia, ZELK_SPBLAS_DIAGONALS_ARGS, zelk_complex_float)
ZELK_SPBLAS_BOTH(zelk_internal_zcsrdia, ZELK_SPBLAS_DIAGONALS_ARGS, zelk_complex_double)

/* A skyline: one triangle of a square matrix in lines without gaps, each from its first entry to the diagonal. Line i
 * holds the positions pointers[i] to pointers[i + 1] - 1 of asky.
 *   job[0]  0 to a skyline; else from it, without its zeros
 *   job[1]  base of ja and ia
 *   job[2]  base of the pointers
 *   job[3]  0 lower triangle, lines are rows; else upper triangle, lines are columns
 *   job[4]  to a skyline: elements that asky holds
 *   job[5]  to a skyline: 0 fills pointers and asky; else only the pointers, and info isn't written
 * Entries outside the triangle are passed over. info is 0, or 1 when asky is too small: it isn't touched then, and the
 * pointers tell the size. (With 64-bit integers those of a lower triangle then count from 1, whatever the base.)
 * Pointers that would be greater than their integers stay at the greatest, and info is 1 whatever job[5] says. */
#define ZELK_SPBLAS_SKYLINE_ARGS(I, T) (const I *job, const I *n, T *acsr, I *ja, I *ia, T *asky, I *pointers, I *info)

ZELK_SPBLAS_BOTH(zelk_internal_scsrsky, ZELK_SPBLAS_SKYLINE_ARGS, float)
ZELK_SPBLAS_BOTH(zelk_internal_dcsrsky, ZELK_SPBLAS_SKYLINE_ARGS, double)
ZELK_SPBLAS_BOTH(zelk_internal_ccsrsky, ZELK_SPBLAS_SKYLINE_ARGS, zelk_complex_float)
ZELK_SPBLAS_BOTH(zelk_internal_zcsrsky, ZELK_SPBLAS_SKYLINE_ARGS, zelk_complex_double)

/* Square blocks in compressed rows: block q is dense, mblk by mblk, at absr[q * ldabsr]; jab and iab are its block
 * columns and the block row pointers.
 *   job[0]  0 to blocks; else from them
 *   job[1]  base of ja and ia
 *   job[2]  base of jab and iab; with 0 a block's rows are contiguous, else its columns
 *   job[3]  from blocks: 1 drops zeros
 *   job[5]  to blocks: -1 only counts the blocks, into iab[0]; above 0 fills everything; else all but absr
 *           from blocks: 0 fills all but acsr, and reads absr only to drop zeros
 * m is the number of rows of the matrix to blocks, and of block rows from them. Blocks lie in the order in which the
 * matrix, row by row, first enters them.
 * info is 0; to blocks, 1 when mblk < 1, 2 when ldabsr < mblk * mblk, -1 when work memory was refused; from blocks, the
 * row, counted from 1, in which positions grow beyond their integers. */
#define ZELK_SPBLAS_BLOCKS_ARGS(I, T)                                                                                  \
  (const I *job, const I *m, const I *mblk, const I *ldabsr, T *acsr, I *ja, I *ia, T *absr, I *jab, I *iab, I *info)

ZELK_SPBLAS_BOTH(zelk_internal_scsrbsr, ZELK_SPBLAS_BLOCKS_ARGS, float)
ZELK_SPBLAS_BOTH(zelk_internal_dcsrbsr, ZELK_SPBLAS_BLOCKS_ARGS, double)
ZELK_SPBLAS_BOTH(zelk_internal_ccsrbsr, ZELK_SPBLAS_BLOCKS_ARGS, zelk_complex_float)
ZELK_SPBLAS_BOTH(zelk_internal_zcsrbsr, ZELK_SPBLAS_BLOCKS_ARGS, zelk_complex_double)

ZELK_END

#endif
