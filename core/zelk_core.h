/* The core library's functions that the kernels call. Both libraries include this header. */
#ifndef ZELK_CORE_H
#define ZELK_CORE_H

#include "zelk_avx2/types.h"

ZELK_BEGIN

/* ---- memory: null is an ordinary answer ---- */

ZELK_EXPORT void *zelk_serv_allocate(size_t bytes, int alignment);
ZELK_EXPORT void zelk_serv_deallocate(void *block);
ZELK_EXPORT void *zelk_serv_malloc(size_t bytes, int alignment);
ZELK_EXPORT void *zelk_serv_calloc(size_t count, size_t bytes, int alignment);
ZELK_EXPORT void zelk_serv_free(void *block);

/* For the primitives engine: blocks at 64-byte boundaries. */
ZELK_EXPORT void *zelk_dft_kpxMalloc(int32_t bytes);
ZELK_EXPORT void zelk_dft_kpxFree(void *block);
/* The size of the largest cache; non-zero when it isn't known. */
ZELK_EXPORT int32_t zelk_dft_kpxGetMaxCacheSizeB(int32_t *bytes);

/* ---- mathematics ---- */

ZELK_EXPORT double zelk_serv_libm_sin(double radians);
ZELK_EXPORT double zelk_serv_libm_cos(double radians);

/* ---- errors and settings ---- */

/* 0 for a pointer. For null it warns, naming the routine, and returns non-zero. */
ZELK_EXPORT int zelk_serv_check_ptr_and_warn(const void *pointer, const char *routine);
/* Reproducibility: 1 off, 0x10001 on, whatever the selector. */
ZELK_EXPORT int zelk_serv_cbwr_get(int selector);
/* Non-zero when both strings begin with the same letter, whatever its case. */
ZELK_EXPORT int zelk_serv_lsame(const char *a, const char *b, int a_length, int b_length);

/* ---- locks: a word that starts at 0 ---- */

ZELK_EXPORT void zelk_serv_lock(int32_t *word);
ZELK_EXPORT void zelk_serv_unlock(int32_t *word);
ZELK_EXPORT void zelk_serv_thread_yield(void);

ZELK_END

#endif
