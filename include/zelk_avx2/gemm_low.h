/* Products of matrices in half precision, bfloat16 and the two 8-bit formats E4M3 and E5M2. Everything is computed in
 * single precision; a result in half precision is rounded once, at the end, to nearest whatever the rounding mode.
 *
 * E4M3 has 4 bits of exponent, no infinities, and a NaN whose bits are all set but the sign. E5M2 is the upper byte of
 * a number in half precision, and bfloat16 the upper half of one in single precision.
 */
#ifndef ZELK_AVX2_GEMM_LOW_H
#define ZELK_AVX2_GEMM_LOW_H

#include "zelk_avx2/gemm_integer.h"

ZELK_BEGIN

typedef uint16_t zelk_half, zelk_bfloat16;
typedef uint8_t zelk_e4m3, zelk_e5m2;

/* C := alpha * op(A) * op(B) + beta * C. T and C, in either case, transpose; any other letter stands for N. */
#define ZELK_GEMM_LOW_ARGS(T)                                                                                          \
  (const char *transa, const char *transb, const void *unused3, const int64_t *m, const int64_t *n, const int64_t *k,  \
   const float *alpha, const T *a, const int64_t *lda, const void *unused10, const T *b, const int64_t *ldb,           \
   const void *unused13, const float *beta, float *c, const int64_t *ldc)

ZELK_EXPORT void zelk_blas_avx2_xhgemm ZELK_GEMM_ARGS(zelk_half);
ZELK_EXPORT void zelk_blas_avx2_xgemm_f16f16f32 ZELK_GEMM_LOW_ARGS(zelk_half);
ZELK_EXPORT void zelk_blas_avx2_xgemm_bf16bf16f32 ZELK_GEMM_LOW_ARGS(zelk_bfloat16);
ZELK_EXPORT void zelk_blas_avx2_xgemm_e4m3e4m3f32 ZELK_GEMM_LOW_ARGS(zelk_e4m3);
ZELK_EXPORT void zelk_blas_avx2_xgemm_e5m2e5m2f32 ZELK_GEMM_LOW_ARGS(zelk_e5m2);

/* y := alpha * op(A) * x + beta * y, with the strides of level 2. Every letter but N, in either case, transposes. An
 * empty y isn't touched; an empty x or an alpha of 0 leaves beta * y. */
#define ZELK_GEMV_LOW_ARGS(T, S)                                                                                       \
  (const char *trans, const int64_t *m, const int64_t *n, const S *alpha, const T *a, const int64_t *lda, const T *x,  \
   const int64_t *incx, const S *beta, S *y, const int64_t *incy)

ZELK_EXPORT void zelk_blas_avx2_xhgemv ZELK_GEMV_LOW_ARGS(zelk_half, zelk_half);
ZELK_EXPORT void zelk_blas_avx2_xgemv_bf16bf16f32 ZELK_GEMV_LOW_ARGS(zelk_bfloat16, float);

/* ---- operands that are kept for several products ---- */

/* dest := alpha * op(src), as zelk_blas_avx2_xsgemm_pack does. */
ZELK_EXPORT void zelk_blas_avx2_xhgemm_pack(ZELK_GEMM_PACK_PARAMETERS(zelk_half));
/* The same without alpha. */
ZELK_EXPORT void zelk_blas_avx2_xgemm_f16f16f32_pack ZELK_GEMM_COPY_ARGS(zelk_half);
ZELK_EXPORT void zelk_blas_avx2_xgemm_bf16bf16f32_pack ZELK_GEMM_COPY_ARGS(zelk_bfloat16);
ZELK_EXPORT void zelk_blas_avx2_xgemm_e4m3e4m3f32_pack ZELK_GEMM_COPY_ARGS(zelk_e4m3);
ZELK_EXPORT void zelk_blas_avx2_xgemm_e5m2e5m2f32_pack ZELK_GEMM_COPY_ARGS(zelk_e5m2);

/* Bytes of a buffer for the packed operand 'A', or for B with any other letter. */
ZELK_EXPORT int64_t zelk_blas_avx2_hgemm_pack_get_size ZELK_GEMM_PACK_SIZE_ARGS;
ZELK_EXPORT int64_t zelk_blas_avx2_gemm_f16f16f32_pack_get_size ZELK_GEMM_PACK_SIZE_ARGS;
ZELK_EXPORT int64_t zelk_blas_avx2_gemm_bf16bf16f32_pack_get_size ZELK_GEMM_PACK_SIZE_ARGS;
ZELK_EXPORT int64_t zelk_blas_avx2_gemm_e4m3e4m3f32_pack_get_size ZELK_GEMM_PACK_SIZE_ARGS;
ZELK_EXPORT int64_t zelk_blas_avx2_gemm_e5m2e5m2f32_pack_get_size ZELK_GEMM_PACK_SIZE_ARGS;

ZELK_END

#endif
