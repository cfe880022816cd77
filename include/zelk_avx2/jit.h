/* Generated matrix-product kernels: machine code that the core library makes for one fixed call. */
#ifndef ZELK_AVX2_JIT_H
#define ZELK_AVX2_JIT_H

#include "zelk_avx2/gemm.h"

ZELK_BEGIN

/* The record of a generated kernel. The core library makes it and derives its own records from it. `kind` is 201 to
 * 204, for single, double, single complex and double complex. With the layout R, for matrices stored by rows, m and n,
 * transa and transb, and lda and ldb have changed places: only the pointers to A and B are still to be exchanged. */
typedef struct zelk_jit_gemm_generator zelk_jit_gemm_generator;
typedef void zelk_jit_gemm_kernel(const zelk_jit_gemm_generator *generator, const void *a, const void *b, void *c);
struct zelk_jit_gemm_generator {
  void (*const *functions)(zelk_jit_gemm_generator *, int); /* the first one, called with 1, destroys the record */
  int32_t kind;
  zelk_jit_gemm_kernel *kernel;
  int64_t m, n, k, lda, ldb, ldc;
  /* Behind these lies the rest, by the element type: ZELK_JIT_GEMM_GENERATOR. */
};

#define ZELK_JIT_GEMM_GENERATOR(T)                                                                                     \
  struct {                                                                                                             \
    zelk_jit_gemm_generator shape;                                                                                     \
    T alpha, beta;                                                                                                     \
    char transa, transb, layout;                                                                                       \
  }
typedef ZELK_JIT_GEMM_GENERATOR(float) zelk_jit_gemm_generator_s;
typedef ZELK_JIT_GEMM_GENERATOR(double) zelk_jit_gemm_generator_d;
typedef ZELK_JIT_GEMM_GENERATOR(zelk_complex_float) zelk_jit_gemm_generator_c;
typedef ZELK_JIT_GEMM_GENERATOR(zelk_complex_double) zelk_jit_gemm_generator_z;

/* Makes a kernel for C := alpha * op(A) * op(B) + beta * C. Returns 0; 1 if the kernel is only a call of the public
 * product; 2 if there is none, and then *generator is null. `layout` is R for matrices stored by rows, C by columns. */
#define ZELK_JIT_CREATE_ARGS(T)                                                                                        \
  (zelk_jit_gemm_generator * *generator, const char *layout, const char *transa, const char *transb, const int64_t *m, \
   const int64_t *n, const int64_t *k, const T *alpha, const int64_t *lda, const int64_t *ldb, const T *beta,          \
   const int64_t *ldc)

ZELK_EXPORT int zelk_blas_avx2_jit_create_xsgemm ZELK_JIT_CREATE_ARGS(float);
ZELK_EXPORT int zelk_blas_avx2_jit_create_xdgemm ZELK_JIT_CREATE_ARGS(double);
ZELK_EXPORT int zelk_blas_avx2_jit_create_xcgemm ZELK_JIT_CREATE_ARGS(zelk_complex_float);
ZELK_EXPORT int zelk_blas_avx2_jit_create_xzgemm ZELK_JIT_CREATE_ARGS(zelk_complex_double);

/* The same with the layout in transa: O, U and V stand for N, T and C with matrices stored by rows. */
#define ZELK_JIT_CREATE_BY_LETTER_ARGS(T)                                                                              \
  (zelk_jit_gemm_generator * *generator, const char *transa, const char *transb, const int64_t *m, const int64_t *n,   \
   const int64_t *k, const T *alpha, const int64_t *lda, const int64_t *ldb, const T *beta, const int64_t *ldc)

ZELK_EXPORT int zelk_blas_avx2_zelk_jit_create_sgemm ZELK_JIT_CREATE_BY_LETTER_ARGS(float);
ZELK_EXPORT int zelk_blas_avx2_zelk_jit_create_dgemm ZELK_JIT_CREATE_BY_LETTER_ARGS(double);
ZELK_EXPORT int zelk_blas_avx2_zelk_jit_create_cgemm ZELK_JIT_CREATE_BY_LETTER_ARGS(zelk_complex_float);
ZELK_EXPORT int zelk_blas_avx2_zelk_jit_create_zgemm ZELK_JIT_CREATE_BY_LETTER_ARGS(zelk_complex_double);

/* The kernel, to be called with its record and the matrices in the order A, B, C; null for null. */
ZELK_EXPORT zelk_jit_gemm_kernel *zelk_blas_avx2_zelk_jit_get_sgemm_ptr(const zelk_jit_gemm_generator *generator);
ZELK_EXPORT zelk_jit_gemm_kernel *zelk_blas_avx2_zelk_jit_get_dgemm_ptr(const zelk_jit_gemm_generator *generator);
ZELK_EXPORT zelk_jit_gemm_kernel *zelk_blas_avx2_zelk_jit_get_cgemm_ptr(const zelk_jit_gemm_generator *generator);
ZELK_EXPORT zelk_jit_gemm_kernel *zelk_blas_avx2_zelk_jit_get_zgemm_ptr(const zelk_jit_gemm_generator *generator);

/* Destroys a generated kernel. 0, also for null; 2, with nothing done, for a record of another kind. */
ZELK_EXPORT int zelk_blas_avx2_zelk_jit_destroy(zelk_jit_gemm_generator *generator);

/* The public matrix product, with a kernel for every call that comes again: up to 4096 are kept. */
ZELK_EXPORT void zelk_blas_avx2_zelk_sgemm_jit ZELK_GEMM_ARGS(float);
ZELK_EXPORT void zelk_blas_avx2_zelk_dgemm_jit ZELK_GEMM_ARGS(double);
ZELK_EXPORT void zelk_blas_avx2_zelk_cgemm_jit ZELK_GEMM_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_zelk_zgemm_jit ZELK_GEMM_ARGS(zelk_complex_double);

ZELK_END

#endif
