/* The core library's products, updates and solves with vectors: arguments as in zelk_avx2/level2.h. */
#ifndef ZELK_CORE_LEVEL2_H
#define ZELK_CORE_LEVEL2_H

#include "zelk_avx2/level2.h"

ZELK_BEGIN

ZELK_EXPORT void zelk_blas_dgemv ZELK_GEMV_ARGS(double, double);
ZELK_EXPORT void zelk_blas_cgemv ZELK_GEMV_ARGS(zelk_complex_float, zelk_complex_float);
ZELK_EXPORT void zelk_blas_zgemv ZELK_GEMV_ARGS(zelk_complex_double, zelk_complex_double);
ZELK_EXPORT void zelk_blas_dger ZELK_GER_ARGS(double);
ZELK_EXPORT void zelk_blas_cgerc ZELK_GER_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_zher ZELK_SYR_ARGS(double, zelk_complex_double);

ZELK_END

#endif
