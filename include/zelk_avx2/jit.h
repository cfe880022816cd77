/* Generated matrix-product kernels: machine code that the core library makes for one fixed shape. */
#ifndef ZELK_AVX2_JIT_H
#define ZELK_AVX2_JIT_H

#include "zelk_avx2/types.h"

ZELK_BEGIN

/* The record of a generated kernel, as far as it is read here. The core library makes it and derives its own records
 * from it. `kind` is 201 to 204, for single, double, single complex and double complex. */
typedef struct zelk_jit_gemm_generator zelk_jit_gemm_generator;
struct zelk_jit_gemm_generator {
  void (*const *functions)(zelk_jit_gemm_generator *, int); /* the first one, called with 1, destroys the record */
  int32_t kind;
};

/* Destroys a generated kernel. 0, also for null; 2, with nothing done, for a record of another kind. */
ZELK_EXPORT int zelk_blas_avx2_zelk_jit_destroy(zelk_jit_gemm_generator *generator);

ZELK_END

#endif
