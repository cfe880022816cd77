/*
 * Instantiates the in-place solves for the four element types; passing true for `solves` reverses
 * the direction of the strips.
 */
#include "blas/level2/triangular.h"
#include "zelk_avx2/level2.h"

ZELK_TRIANGULAR(zelk_blas_avx2_xstrsv, zelk_blas_avx2_xstpsv, float, true)
ZELK_TRIANGULAR(zelk_blas_avx2_xdtrsv, zelk_blas_avx2_xdtpsv, double, true)
ZELK_TRIANGULAR(zelk_blas_avx2_xctrsv, zelk_blas_avx2_xctpsv, zelk_complex_float, true)
ZELK_TRIANGULAR(zelk_blas_avx2_xztrsv, zelk_blas_avx2_xztpsv, zelk_complex_double, true)
