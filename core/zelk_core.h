/* The core library's functions that the kernels call. Both libraries include this header. The kernel library reaches
 * them through stubs: a function that is new here gets a line in src/frame/core_functions.def. */
#ifndef ZELK_CORE_H
#define ZELK_CORE_H

#include "zelk_avx2/gemm.h"
#include "zelk_avx2/level1.h"
#include "zelk_avx2/trans.h"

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

/* ---- locks: a word that starts at 0 ---- */

ZELK_EXPORT void zelk_serv_lock(int32_t *word);
ZELK_EXPORT void zelk_serv_unlock(int32_t *word);
ZELK_EXPORT void zelk_serv_thread_yield(void);

/* ---- processor ---- */

/* The processor level: 5 for AVX2. */
ZELK_EXPORT int zelk_serv_cpu_detect(void);
/* Non-zero for a processor with AVX-VNNI; of one of two generations; with one multiplier for two cores. */
ZELK_EXPORT int zelk_serv_cpuhasavxvnni(void);
ZELK_EXPORT int zelk_serv_cpuisqrv(void);
ZELK_EXPORT int zelk_serv_cpuisvzk(void);
ZELK_EXPORT int zelk_serv_cpuisbulldozer(void);
/* Bytes of the cache of level `selector` + 1, or 0. */
ZELK_EXPORT int64_t zelk_serv_get_cache_size(int selector);
/* 0, and the bytes of the largest cache. */
ZELK_EXPORT int zelk_dft_kpxGetMaxCacheSizeB(int *bytes);

/* ---- sine and cosine ---- */

ZELK_EXPORT double zelk_serv_libm_sin(double radians);
ZELK_EXPORT double zelk_serv_libm_cos(double radians);
ZELK_EXPORT float zelk_serv_libm_sinf(float radians);
ZELK_EXPORT float zelk_serv_libm_cosf(float radians);
/* Sine and cosine of pi * x, exact where x is a multiple of one half. */
ZELK_EXPORT void zelk_serv_libm_sincospi(double x, double *sine, double *cosine);
ZELK_EXPORT void zelk_serv_libm_sincospif(float x, float *sine, float *cosine);

/* ---- vectors: arguments, increments and results as in zelk_avx2/level1.h ---- */

ZELK_EXPORT void zelk_blas_saxpy ZELK_AXPY_ARGS(float);
ZELK_EXPORT void zelk_blas_daxpy ZELK_AXPY_ARGS(double);
ZELK_EXPORT void zelk_blas_caxpy ZELK_AXPY_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_zaxpy ZELK_AXPY_ARGS(zelk_complex_double);
ZELK_EXPORT float zelk_blas_sdot ZELK_DOT_ARGS(float);
ZELK_EXPORT double zelk_blas_ddot ZELK_DOT_ARGS(double);
ZELK_EXPORT void zelk_blas_cdotu ZELK_COMPLEX_DOT_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_zdotu ZELK_COMPLEX_DOT_ARGS(zelk_complex_double);
ZELK_EXPORT void zelk_blas_cdotc ZELK_COMPLEX_DOT_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_zdotc ZELK_COMPLEX_DOT_ARGS(zelk_complex_double);
ZELK_EXPORT void zelk_blas_sswap ZELK_SWAP_ARGS(float);
ZELK_EXPORT void zelk_blas_dswap ZELK_SWAP_ARGS(double);
ZELK_EXPORT void zelk_blas_cswap ZELK_SWAP_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_zswap ZELK_SWAP_ARGS(zelk_complex_double);
ZELK_EXPORT void zelk_blas_scopy ZELK_COPY_ARGS(float);
ZELK_EXPORT void zelk_blas_dcopy ZELK_COPY_ARGS(double);
ZELK_EXPORT void zelk_blas_sscal ZELK_SCAL_ARGS(float, float);
ZELK_EXPORT void zelk_blas_dscal ZELK_SCAL_ARGS(double, double);
ZELK_EXPORT void zelk_blas_csscal ZELK_SCAL_ARGS(float, zelk_complex_float);
ZELK_EXPORT void zelk_blas_zdscal ZELK_SCAL_ARGS(double, zelk_complex_double);
ZELK_EXPORT float zelk_blas_snrm2 ZELK_NORM_ARGS(float);
ZELK_EXPORT double zelk_blas_dnrm2 ZELK_NORM_ARGS(double);
ZELK_EXPORT float zelk_blas_xsnrm2 ZELK_NORM_ARGS(float);
ZELK_EXPORT double zelk_blas_xdnrm2 ZELK_NORM_ARGS(double);
ZELK_EXPORT float zelk_blas_xscnrm2 ZELK_NORM_ARGS(zelk_complex_float);
ZELK_EXPORT double zelk_blas_xdznrm2 ZELK_NORM_ARGS(zelk_complex_double);

/* The same with 32-bit integers. */
#define ZELK_LP64_AXPY_ARGS(T)                                                                                         \
  (const int32_t *n, const T *alpha, const T *x, const int32_t *incx, T *y, const int32_t *incy)
#define ZELK_LP64_COPY_ARGS(T) (const int32_t *n, const T *x, const int32_t *incx, T *y, const int32_t *incy)
#define ZELK_LP64_SCAL_ARGS(T) (const int32_t *n, const T *alpha, T *x, const int32_t *incx)
#define ZELK_LP64_DOT_ARGS(T) (const int32_t *n, const T *x, const int32_t *incx, const T *y, const int32_t *incy)
#define ZELK_LP64_DOTU_ARGS(T)                                                                                         \
  (T * result, const int32_t *n, const T *x, const int32_t *incx, const T *y, const int32_t *incy)

ZELK_EXPORT void zelk_blas_lp64_saxpy ZELK_LP64_AXPY_ARGS(float);
ZELK_EXPORT void zelk_blas_lp64_daxpy ZELK_LP64_AXPY_ARGS(double);
ZELK_EXPORT void zelk_blas_lp64_caxpy ZELK_LP64_AXPY_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_lp64_zaxpy ZELK_LP64_AXPY_ARGS(zelk_complex_double);
ZELK_EXPORT void zelk_blas_lp64_scopy ZELK_LP64_COPY_ARGS(float);
ZELK_EXPORT void zelk_blas_lp64_dcopy ZELK_LP64_COPY_ARGS(double);
ZELK_EXPORT void zelk_blas_lp64_ccopy ZELK_LP64_COPY_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_lp64_zcopy ZELK_LP64_COPY_ARGS(zelk_complex_double);
ZELK_EXPORT float zelk_blas_lp64_sdot ZELK_LP64_DOT_ARGS(float);
ZELK_EXPORT double zelk_blas_lp64_ddot ZELK_LP64_DOT_ARGS(double);
ZELK_EXPORT void zelk_blas_lp64_cdotu ZELK_LP64_DOTU_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_lp64_zdotu ZELK_LP64_DOTU_ARGS(zelk_complex_double);
ZELK_EXPORT void zelk_blas_lp64_sscal ZELK_LP64_SCAL_ARGS(float);
ZELK_EXPORT void zelk_blas_lp64_dscal ZELK_LP64_SCAL_ARGS(double);
ZELK_EXPORT void zelk_blas_lp64_cscal ZELK_LP64_SCAL_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_lp64_zscal ZELK_LP64_SCAL_ARGS(zelk_complex_double);

/* ---- matrix products: arguments as in zelk_avx2/gemm.h ---- */

ZELK_EXPORT void zelk_blas_sgemm ZELK_GEMM_ARGS(float);
ZELK_EXPORT void zelk_blas_dgemm ZELK_GEMM_ARGS(double);
ZELK_EXPORT void zelk_blas_cgemm ZELK_GEMM_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_zgemm ZELK_GEMM_ARGS(zelk_complex_double);
/* ---- matrix copies: whole operations, with the results of the kernels on one thread ---- */

ZELK_EXPORT void zelk_trans_zelk_somatcopy2_par ZELK_OMATCOPY2_ARGS(float);
ZELK_EXPORT void zelk_trans_zelk_domatcopy2_par ZELK_OMATCOPY2_ARGS(double);
ZELK_EXPORT void zelk_trans_zelk_comatcopy2_par ZELK_OMATCOPY2_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_trans_zelk_zomatcopy2_par ZELK_OMATCOPY2_ARGS(zelk_complex_double);
ZELK_EXPORT void zelk_trans_zelk_somatadd_par ZELK_OMATADD_ARGS(float);
ZELK_EXPORT void zelk_trans_zelk_domatadd_par ZELK_OMATADD_ARGS(double);
ZELK_EXPORT void zelk_trans_zelk_comatadd_par ZELK_OMATADD_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_trans_zelk_zomatadd_par ZELK_OMATADD_ARGS(zelk_complex_double);
ZELK_EXPORT void zelk_trans_zelk_simatcopy_batch_par ZELK_IMATCOPY_BATCH_ARGS(float);
ZELK_EXPORT void zelk_trans_zelk_dimatcopy_batch_par ZELK_IMATCOPY_BATCH_ARGS(double);
ZELK_EXPORT void zelk_trans_zelk_cimatcopy_batch_par ZELK_IMATCOPY_BATCH_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_trans_zelk_zimatcopy_batch_par ZELK_IMATCOPY_BATCH_ARGS(zelk_complex_double);
ZELK_EXPORT void zelk_trans_zelk_somatcopy_batch_par ZELK_OMATCOPY_BATCH_ARGS(float);
ZELK_EXPORT void zelk_trans_zelk_domatcopy_batch_par ZELK_OMATCOPY_BATCH_ARGS(double);
ZELK_EXPORT void zelk_trans_zelk_comatcopy_batch_par ZELK_OMATCOPY_BATCH_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_trans_zelk_zomatcopy_batch_par ZELK_OMATCOPY_BATCH_ARGS(zelk_complex_double);
ZELK_EXPORT void zelk_trans_zelk_simatcopy_batch_strided_par ZELK_IMATCOPY_BATCH_STRIDED_ARGS(float);
ZELK_EXPORT void zelk_trans_zelk_dimatcopy_batch_strided_par ZELK_IMATCOPY_BATCH_STRIDED_ARGS(double);
ZELK_EXPORT void zelk_trans_zelk_cimatcopy_batch_strided_par ZELK_IMATCOPY_BATCH_STRIDED_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_trans_zelk_zimatcopy_batch_strided_par ZELK_IMATCOPY_BATCH_STRIDED_ARGS(zelk_complex_double);
ZELK_EXPORT void zelk_trans_zelk_somatcopy_batch_strided_par ZELK_OMATCOPY_BATCH_STRIDED_ARGS(float);
ZELK_EXPORT void zelk_trans_zelk_domatcopy_batch_strided_par ZELK_OMATCOPY_BATCH_STRIDED_ARGS(double);
ZELK_EXPORT void zelk_trans_zelk_comatcopy_batch_strided_par ZELK_OMATCOPY_BATCH_STRIDED_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_trans_zelk_zomatcopy_batch_strided_par ZELK_OMATCOPY_BATCH_STRIDED_ARGS(zelk_complex_double);
ZELK_EXPORT void zelk_trans_zelk_somatadd_batch_strided_par ZELK_OMATADD_BATCH_STRIDED_ARGS(float);
ZELK_EXPORT void zelk_trans_zelk_domatadd_batch_strided_par ZELK_OMATADD_BATCH_STRIDED_ARGS(double);
ZELK_EXPORT void zelk_trans_zelk_comatadd_batch_strided_par ZELK_OMATADD_BATCH_STRIDED_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_trans_zelk_zomatadd_batch_strided_par ZELK_OMATADD_BATCH_STRIDED_ARGS(zelk_complex_double);

/* Transposes the square matrix in place and returns non-zero, or returns 0 and leaves it alone. The worker, called for
 * every thread 0 to threads - 1, transposes the blocks of 64 bytes a side; what lies past the last whole block is the
 * driver's own work. */
#define ZELK_SQUARE_WORKER_ARGS(T) (size_t n, T * a, size_t lda, int thread, int threads)
#define ZELK_SQUARE_ARGS(T) (size_t n, T * a, size_t lda, void(*worker) ZELK_SQUARE_WORKER_ARGS(T))

ZELK_EXPORT int zelk_trans_zelk_simatcopy_square_t_par ZELK_SQUARE_ARGS(float);
ZELK_EXPORT int zelk_trans_zelk_dimatcopy_square_t_par ZELK_SQUARE_ARGS(double);
ZELK_EXPORT int zelk_trans_zelk_cimatcopy_square_t_par ZELK_SQUARE_ARGS(zelk_complex_float);
ZELK_EXPORT int zelk_trans_zelk_zimatcopy_square_t_par ZELK_SQUARE_ARGS(zelk_complex_double);

/* ---- the cache of generated kernels: 4096 lists of entries ----
 *
 * A list has many readers or one writer. Its lock is taken before that of the total, which guards the number of kernels
 * in all lists. */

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
