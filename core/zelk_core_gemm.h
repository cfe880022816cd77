/* The core library's matrix products: arguments as in zelk_avx2/gemm.h. */
#ifndef ZELK_CORE_GEMM_H
#define ZELK_CORE_GEMM_H

#include "zelk_avx2/gemm.h"

ZELK_BEGIN

ZELK_EXPORT void zelk_blas_sgemm ZELK_GEMM_ARGS(float);
ZELK_EXPORT void zelk_blas_dgemm ZELK_GEMM_ARGS(double);
ZELK_EXPORT void zelk_blas_cgemm ZELK_GEMM_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_zgemm ZELK_GEMM_ARGS(zelk_complex_double);

ZELK_END

#endif
