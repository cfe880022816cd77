/* What the core library asks of the kernel library as a whole.
 *
 * The library also exports functions of the core library itself, under names of its own or the same ones; they are the
 * lines marked so in the lists of src/frame/core_functions.
 */
#ifndef ZELK_AVX2_FRAME_H
#define ZELK_AVX2_FRAME_H

#include "zelk_avx2/types.h"

ZELK_BEGIN

/* The processor level that this library serves: 5, for AVX2. */
ZELK_EXPORT int32_t dll_cpu_version(void);

/* The version of the kernel interface of each low-precision family of matrix products: 1. */
ZELK_EXPORT int32_t zelk_blas_avx2_get_bkernel_api_version(void);
ZELK_EXPORT int32_t zelk_blas_avx2_get_e4m3kernel_api_version(void);
ZELK_EXPORT int32_t zelk_blas_avx2_get_e5m2kernel_api_version(void);
ZELK_EXPORT int32_t zelk_blas_avx2_get_fkernel_api_version(void);
ZELK_EXPORT int32_t zelk_blas_avx2_get_hkernel_api_version(void);
/* That of all others, and of the integer products: 2. */
ZELK_EXPORT int32_t zelk_blas_avx2_get_kernel_api_version(void);
ZELK_EXPORT int32_t zelk_blas_avx2_get_ikernel_api_version(void);

ZELK_END

#endif
