/* The core library's cache of generated kernels: 4096 lists of entries.
 *
 * A list has many readers or one writer. Its lock is taken before that of the total, which guards the number of kernels
 * in all lists. */
#ifndef ZELK_CORE_JIT_H
#define ZELK_CORE_JIT_H

#include "zelk_avx2/types.h"

ZELK_BEGIN

typedef struct zelk_jit_gemm_entry zelk_jit_gemm_entry;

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
