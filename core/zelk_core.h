/* The core library's services that the kernels call. The headers beside this one declare its functions of each domain.
 * Both libraries include them. The kernel library reaches the functions through stubs: a new one gets a line in its
 * domain's list in src/frame/core_functions. */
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

/* The DFT engine's pair: blocks on a 64-byte boundary. */
ZELK_EXPORT void *zelk_dft_kpxMalloc(int bytes);
ZELK_EXPORT void zelk_dft_kpxFree(void *block);

/* Copy `count` bytes to a place of `size` bytes. 0 on success; otherwise nothing was copied. Moves may overlap. */
ZELK_EXPORT int zelk_serv_memcpy_unbounded_s(void *to, size_t size, const void *from, size_t count);
ZELK_EXPORT int zelk_serv_memmove_s(void *to, size_t size, const void *from, size_t count);

/* ---- errors, settings, time ---- */

/* 0 for a pointer. For null it warns, naming the routine, and returns non-zero. */
ZELK_EXPORT int zelk_serv_check_ptr_and_warn(const void *pointer, const char *routine);
/* Reports the routine's bad argument, counted from 1, and returns. The name needs no terminator. */
ZELK_EXPORT void zelk_serv_xerbla(const char *routine, const int64_t *position, int routine_length);
/* Non-zero when both strings begin with the same letter, whatever its case. */
ZELK_EXPORT int zelk_serv_lsame(const char *a, const char *b, int a_length, int b_length);
/* Reproducibility: 1 off, 0x10001 on, whatever the selector. */
ZELK_EXPORT int zelk_serv_cbwr_get(int selector);
/* Points to the verbose setting, 0 or 1. */
ZELK_EXPORT int *zelk_serv_verbose_mode(void);
/* Seconds of a steady clock. */
ZELK_EXPORT double zelk_serv_dsecnd(void);

/* ---- texts ---- */

/* Formats to `end`, within *budget characters besides the terminator, and takes what it wrote off the budget. Returns
 * the new end. "%Ii" is an integer of 64 bits. */
ZELK_EXPORT char *zelk_serv_sprintf_char_s(char *end, size_t *budget, const char *format, ...);
/* One line of verbose mode, and the time that it tells of. The first argument is 0. */
ZELK_EXPORT void zelk_serv_print_verbose_info(int unused, const char *line, double seconds);
ZELK_EXPORT void zelk_serv_get_version_string_c(char *buffer, int length);

/* A message of the catalog, with `count` values put in: strings, or doubles where the text shows a number. It holds
 * until the thread's next one. print writes it in a line of its own; its first argument is 1. */
ZELK_EXPORT const char *zelk_serv_get_msg(int32_t number, int32_t count, ...);
ZELK_EXPORT void zelk_serv_print(int32_t unused, int32_t number, int32_t count, ...);

/* Copy, and append, up to `count` characters to a string in `size` bytes. 0 on success; otherwise it was cut to fit. */
ZELK_EXPORT int zelk_serv_strncpy_s(char *to, size_t size, const char *from, size_t count);
ZELK_EXPORT int zelk_serv_strncat_s(char *to, size_t size, const char *from, size_t count);

/* As in C; what is too long is cut. format_print takes 0 first and the number of values behind the format. */
ZELK_EXPORT int zelk_serv_sprintf_s(char *buffer, size_t size, const char *format, ...);
ZELK_EXPORT int zelk_serv_printf_s(const char *format, ...);
ZELK_EXPORT int zelk_serv_format_print(int32_t unused, const char *format, int32_t count, ...);
ZELK_EXPORT void *zelk_serv_fopen(const char *name, const char *mode);
ZELK_EXPORT int zelk_serv_fprintf_s(void *stream, const char *format, ...);
ZELK_EXPORT int zelk_serv_fclose(void *stream);

/* ---- locks: a word that starts at 0 ---- */

ZELK_EXPORT void zelk_serv_lock(int32_t *word);
ZELK_EXPORT void zelk_serv_unlock(int32_t *word);
ZELK_EXPORT void zelk_serv_thread_yield(void);

/* ---- processor ---- */

/* The processor level: 5 for AVX2. */
ZELK_EXPORT int zelk_serv_cpu_detect(void);
/* Non-zero for a processor with AVX-VNNI, and for one of two generations. */
ZELK_EXPORT int zelk_serv_cpuhasavxvnni(void);
ZELK_EXPORT int zelk_serv_cpuisqrv(void);
ZELK_EXPORT int zelk_serv_cpuisvzk(void);
/* Bytes of the largest cache for 0, of those of the first and second level for 1 and 2, or 0. */
ZELK_EXPORT int64_t zelk_serv_get_cache_size(int selector);
/* 0, and the bytes of the largest cache. */
ZELK_EXPORT int zelk_dft_kpxGetMaxCacheSizeB(int *bytes);

/* ---- sine and cosine ---- */

ZELK_EXPORT double zelk_serv_libm_sin(double radians);
ZELK_EXPORT double zelk_serv_libm_cos(double radians);
/* Sine and cosine of pi * x, exact where x is a multiple of one half. */
ZELK_EXPORT void zelk_serv_libm_sincospi(double x, double *sine, double *cosine);
ZELK_EXPORT void zelk_serv_libm_sincospif(float x, float *sine, float *cosine);

ZELK_END

#endif
