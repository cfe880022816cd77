/*
 * Answers version queries with fixed numbers: the functions take no arguments, read no state and
 * return constants, so they may be called in any order.
 */
#include "zelk_avx2/frame.h"

int32_t dll_cpu_version() { return 5; }

int32_t zelk_blas_avx2_get_bkernel_api_version() { return 1; }
int32_t zelk_blas_avx2_get_e4m3kernel_api_version() { return 1; }
int32_t zelk_blas_avx2_get_e5m2kernel_api_version() { return 1; }
int32_t zelk_blas_avx2_get_fkernel_api_version() { return 1; }
int32_t zelk_blas_avx2_get_hkernel_api_version() { return 1; }

int32_t zelk_blas_avx2_get_kernel_api_version() { return 2; }
int32_t zelk_blas_avx2_get_ikernel_api_version() { return 2; }
