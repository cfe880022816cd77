/* The core library's generated kernels, and their cache: 4096 lists of entries.
 *
 * A list has any number of readers, and one writer beside them. Its lock is taken before that of the total, which
 * guards the number of kernels in all lists. */
#ifndef ZELK_CORE_JIT_H
#define ZELK_CORE_JIT_H

#include "zelk_avx2/jit.h"

ZELK_BEGIN

/* Makes a kernel and its record. The letters are those of zelk_avx2/jit.h, in either case. Returns 0 for a kernel that
 * doesn't read its first argument; 1 for a record whose kernel is `fallback`; 2 without a record, for other letters,
 * too. */
#define ZELK_JIT_GENERATE_ARGS(T)                                                                                      \
  (zelk_jit_gemm_generator **generator, char layout, char transa, char transb, int64_t m, int64_t n,                   \
   int64_t k, const T *alpha, int64_t lda, int64_t ldb, const T *beta, int64_t ldc, int always_1,                      \
   zelk_jit_gemm_kernel *fallback)

ZELK_EXPORT int zelk_blas_jit_sgemm_generate_internal ZELK_JIT_GENERATE_ARGS(float);
ZELK_EXPORT int zelk_blas_jit_dgemm_generate_internal ZELK_JIT_GENERATE_ARGS(double);
ZELK_EXPORT int zelk_blas_jit_cgemm_generate_internal ZELK_JIT_GENERATE_ARGS(zelk_complex_float);
ZELK_EXPORT int zelk_blas_jit_zgemm_generate_internal ZELK_JIT_GENERATE_ARGS(zelk_complex_double);

typedef struct zelk_jit_gemm_entry zelk_jit_gemm_entry;
struct zelk_jit_gemm_entry {
  uint64_t tag; /* element type, letters and list */
  int64_t m, n, k, lda, ldc, ldb;
  double alpha[2], beta[2]; /* the element lies at the start */
  zelk_jit_gemm_kernel *kernel;
  zelk_jit_gemm_entry *next;
  zelk_jit_gemm_generator *generator;
};

ZELK_EXPORT void zelk__blas_read_lock_jit_hashtable(int bucket);
ZELK_EXPORT void zelk__blas_read_unlock_jit_hashtable(int bucket);
ZELK_EXPORT void zelk__blas_write_lock_jit_hashtable(int bucket);
ZELK_EXPORT void zelk__blas_write_unlock_jit_hashtable(int bucket);
/* Stores the list's first entry, null when it is empty: for a caller that holds the lock, and for one that doesn't. */
ZELK_EXPORT void zelk__blas_read_no_lock_jit_hashtable(zelk_jit_gemm_entry **first, int bucket);
ZELK_EXPORT void zelk__blas_read_with_lock_jit_hashtable(zelk_jit_gemm_entry **first, int bucket);
/* Makes the entry, already linked to the present first one, the list's first. */
ZELK_EXPORT void zelk__blas_write_jit_hashtable(zelk_jit_gemm_entry *entry, int bucket);
ZELK_EXPORT void zelk__blas_lock_total_jits(void);
ZELK_EXPORT void zelk__blas_unlock_total_jits(void);
ZELK_EXPORT int zelk__blas_get_total_jits(void);
ZELK_EXPORT void zelk__blas_incr_number_jits(int bucket);

ZELK_END

#endif
