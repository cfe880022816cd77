/*
 * Instantiates the in-place product x := op(A) * x for four element types, each in full and packed
 * storage.
 */
#include "blas/level2/triangular.h"
#include "zelk_avx2/level2.h"

ZELK_TRIANGULAR(zelk_blas_avx2_xstrmv, zelk_blas_avx2_xstpmv, float, false)
ZELK_TRIANGULAR(zelk_blas_avx2_xdtrmv, zelk_blas_avx2_xdtpmv, double, false)
ZELK_TRIANGULAR(zelk_blas_avx2_xctrmv, zelk_blas_avx2_xctpmv, zelk_complex_float, false)
ZELK_TRIANGULAR(zelk_blas_avx2_xztrmv, zelk_blas_avx2_xztpmv, zelk_complex_double, false)
