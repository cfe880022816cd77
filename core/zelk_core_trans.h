/* The core library's matrix copies: whole operations, with the results of the kernels on one thread. */
#ifndef ZELK_CORE_TRANS_H
#define ZELK_CORE_TRANS_H

#include "zelk_avx2/trans.h"

/* Declares one entry point per operation and element type for copying, transposing and adding
   matrices, singly or in batches. The letter before the operation picks the type: s for float, d
   for double, c and z for their complex forms. Argument lists come from macros that take the type,
   so the four members of a family can't drift apart, and a change to one macro changes all four.
   The square transposition at the end differs from the rest: it has a result, and it gets its
   kernel from the caller. */
ZELK_BEGIN

ZELK_EXPORT void zelk_trans_zelk_somatcopy2_par ZELK_OMATCOPY2_ARGS(float);
ZELK_EXPORT void zelk_trans_zelk_domatcopy2_par ZELK_OMATCOPY2_ARGS(double);
ZELK_EXPORT void zelk_trans_zelk_comatcopy2_par ZELK_OMATCOPY2_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_trans_zelk_zomatcopy2_par ZELK_OMATCOPY2_ARGS(zelk_complex_double);
ZELK_EXPORT void zelk_trans_zelk_somatadd_par ZELK_OMATADD_ARGS(float);
ZELK_EXPORT void zelk_trans_zelk_domatadd_par ZELK_OMATADD_ARGS(double);
ZELK_EXPORT void zelk_trans_zelk_comatadd_par ZELK_OMATADD_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_trans_zelk_zomatadd_par ZELK_OMATADD_ARGS(zelk_complex_double);
ZELK_EXPORT void zelk_trans_zelk_simatcopy_batch_par ZELK_IMATCOPY_BATCH_ARGS(float);
ZELK_EXPORT void zelk_trans_zelk_dimatcopy_batch_par ZELK_IMATCOPY_BATCH_ARGS(double);
ZELK_EXPORT void zelk_trans_zelk_cimatcopy_batch_par ZELK_IMATCOPY_BATCH_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_trans_zelk_zimatcopy_batch_par ZELK_IMATCOPY_BATCH_ARGS(zelk_complex_double);
ZELK_EXPORT void zelk_trans_zelk_somatcopy_batch_par ZELK_OMATCOPY_BATCH_ARGS(float);
ZELK_EXPORT void zelk_trans_zelk_domatcopy_batch_par ZELK_OMATCOPY_BATCH_ARGS(double);
ZELK_EXPORT void zelk_trans_zelk_comatcopy_batch_par ZELK_OMATCOPY_BATCH_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_trans_zelk_zomatcopy_batch_par ZELK_OMATCOPY_BATCH_ARGS(zelk_complex_double);
/* The strided families find each matrix at a fixed distance from the one before it, so they have
   argument macros of their own and can't be swapped with the plain batch families. */
ZELK_EXPORT void zelk_trans_zelk_simatcopy_batch_strided_par ZELK_IMATCOPY_BATCH_STRIDED_ARGS(float);
ZELK_EXPORT void zelk_trans_zelk_dimatcopy_batch_strided_par ZELK_IMATCOPY_BATCH_STRIDED_ARGS(double);
ZELK_EXPORT void zelk_trans_zelk_cimatcopy_batch_strided_par ZELK_IMATCOPY_BATCH_STRIDED_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_trans_zelk_zimatcopy_batch_strided_par ZELK_IMATCOPY_BATCH_STRIDED_ARGS(zelk_complex_double);
ZELK_EXPORT void zelk_trans_zelk_somatcopy_batch_strided_par ZELK_OMATCOPY_BATCH_STRIDED_ARGS(float);
ZELK_EXPORT void zelk_trans_zelk_domatcopy_batch_strided_par ZELK_OMATCOPY_BATCH_STRIDED_ARGS(double);
ZELK_EXPORT void zelk_trans_zelk_comatcopy_batch_strided_par ZELK_OMATCOPY_BATCH_STRIDED_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_trans_zelk_zomatcopy_batch_strided_par ZELK_OMATCOPY_BATCH_STRIDED_ARGS(zelk_complex_double);
ZELK_EXPORT void zelk_trans_zelk_somatadd_batch_strided_par ZELK_OMATADD_BATCH_STRIDED_ARGS(float);
ZELK_EXPORT void zelk_trans_zelk_domatadd_batch_strided_par ZELK_OMATADD_BATCH_STRIDED_ARGS(double);
ZELK_EXPORT void zelk_trans_zelk_comatadd_batch_strided_par ZELK_OMATADD_BATCH_STRIDED_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_trans_zelk_zomatadd_batch_strided_par ZELK_OMATADD_BATCH_STRIDED_ARGS(zelk_complex_double);

/* Transposes the square matrix in place and returns non-zero, or returns 0 and leaves it alone. The worker, called for
 * every thread 0 to threads - 1, transposes the blocks of 64 bytes a side; what lies past the last whole block is the
 * driver's own work. */
#define ZELK_SQUARE_WORKER_ARGS(T) (size_t n, T * a, size_t lda, int thread, int threads)
/* The worker gets no context pointer, so it has to work out its share from its five arguments
   alone. Its element type must be that of the driver. */
#define ZELK_SQUARE_ARGS(T) (size_t n, T * a, size_t lda, void(*worker) ZELK_SQUARE_WORKER_ARGS(T))

/* A caller has to look at the result, since after 0 the matrix still waits to be transposed in
   some other way. A block of 64 bytes a side has 16 floats, so with n = 100 the worker's 6 whole
   blocks a side cover 96 rows and columns, and the last 4 are left to the driver. */
ZELK_EXPORT int zelk_trans_zelk_simatcopy_square_t_par ZELK_SQUARE_ARGS(float);
ZELK_EXPORT int zelk_trans_zelk_dimatcopy_square_t_par ZELK_SQUARE_ARGS(double);
/* Blocks shrink as elements grow: 8 a side for double and complex float, 4 for complex double. */
ZELK_EXPORT int zelk_trans_zelk_cimatcopy_square_t_par ZELK_SQUARE_ARGS(zelk_complex_float);
ZELK_EXPORT int zelk_trans_zelk_zimatcopy_square_t_par ZELK_SQUARE_ARGS(zelk_complex_double);

ZELK_END

#endif
