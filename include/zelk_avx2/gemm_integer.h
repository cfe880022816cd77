/* Products of integer matrices with 32-bit results:
 *
 *   C := alpha * (op(A) + ao) * (op(B) + bo) + beta * C + co
 *
 * ao and bo are single numbers, added to every element of op(A) and op(B). The letter offsetc says what co holds: F one
 * number for all of C, R one for each column, C one for each row. A letter's pointer may be null: then A or B isn't
 * transposed, and C has no offset. There are two families: s16s16s32 multiplies signed 16-bit numbers, s8u8s32 a signed
 * 8-bit A with an unsigned 8-bit B.
 *
 * Sums of products wrap. With an alpha of 1 and a beta of 0 or 1 so does all else; an alpha of -1 with a beta of 0
 * changes their signs. Any other product is rounded, halves away from 0, and saturated before co is added, which wraps.
 * On processors without AVX-VNNI the 8-bit family clamps the sum of each pair of neighbouring products to 16 bits,
 * which an A within -64 to 64 never reaches. Pairs are counted from the start of a block of the depth, and elements
 * come into them without ao and bo. When memory is short, results can differ: then nothing wraps or is clamped, and
 * every element is exact until it is rounded and saturated, with its offset.
 *
 * The records are those of zelk_avx2/gemm.h, with what offsets need.
 */
#ifndef ZELK_AVX2_GEMM_INTEGER_H
#define ZELK_AVX2_GEMM_INTEGER_H

#include "zelk_avx2/gemm.h"

ZELK_BEGIN

/* ---- records ---- */

typedef struct zelk_gemm_integer_matrix zelk_gemm_integer_matrix;
struct zelk_gemm_integer_matrix {
  zelk_gemm_matrix matrix;
  const void *offset; /* ao, bo, or the first number of co */
  int32_t *sums;      /* packed panels: the sum of every row of A or column of B; else null */
  /* The offset that belongs to element (i, j); null for a C without one. */
  const void *(*offset_at)(int64_t i, int64_t j, const zelk_gemm_integer_matrix *matrix);
};

enum { zelk_gemm_integer = 11 }; /* the problem's type */

enum zelk_gemm_offset_code {
  zelk_gemm_offset_fixed = 0,
  zelk_gemm_offset_by_column = 1, /* letter R */
  zelk_gemm_offset_by_row = 2,    /* letter C */
  zelk_gemm_no_offset = 3
};

typedef struct {
  const char *side, *uplo, *diag, *transa, *transb, *offsetc;
  float alpha, beta;
  int32_t side_code, uplo_code, diag_code, transa_code, transb_code; /* no letter: 2, for trans 3 */
  int32_t offset_code;                                               /* zelk_gemm_offset_code */
  int32_t type;
} zelk_gemm_integer_problem;

typedef struct zelk_gemm_integer_buffers zelk_gemm_integer_buffers;
struct zelk_gemm_integer_buffers {
  void *allocation;
  int64_t *pack_header;
  zelk_gemm_integer_matrix a_panel, b_panel;
  int32_t mode;
  int64_t m_block, n_block, k_block;
  int64_t a_offset, a_align, b_offset, b_align;
  int64_t threads;
  int (*allocate)(zelk_gemm_integer_buffers *buffers);
  int64_t (*size)(zelk_gemm_integer_buffers *buffers);
  int (*attach)(void *memory, zelk_gemm_integer_buffers *buffers);
  void (*release)(zelk_gemm_integer_buffers *buffers);
};

typedef struct zelk_gemm_integer_kernel_info zelk_gemm_integer_kernel_info;

/* Copies a block into a panel, and sets the panel's rows and cols. If the other operand's offset isn't 0, the panel
 * gets its sums, too. */
typedef void zelk_gemm_integer_packer(const zelk_gemm_integer_matrix *block, zelk_gemm_integer_matrix *panel,
                                      const float *unused, const int64_t *position, const void *other_offset);
/* C := beta * C, rounded, and its offset added. */
typedef void zelk_gemm_integer_scaler(const zelk_gemm_integer_matrix *c, const float *beta, int32_t offset_code);
/* C := (A + ao) * (B + bo) when beta is 0, else C := C + (A + ao) * (B + bo); and C's offset, by its code. */
typedef void zelk_gemm_integer_multiplier(const float *unused, const zelk_gemm_integer_matrix *a,
                                          const zelk_gemm_integer_matrix *b, const float *beta,
                                          const zelk_gemm_integer_matrix *c, const int32_t *c_offset,
                                          const int32_t *offset_code);
/* The whole product; always 0. For `buffers` see zelk_gemm_driver. */
typedef int64_t zelk_gemm_integer_driver(const zelk_gemm_integer_problem *problem, const zelk_gemm_integer_matrix *a,
                                         const zelk_gemm_integer_matrix *b, const zelk_gemm_integer_matrix *c,
                                         zelk_gemm_integer_buffers *buffers, const zelk_gemm_integer_kernel_info *info);
/* The same without memory: every element is exact, then rounded and saturated once, with its offset. */
typedef void zelk_gemm_integer_small_path(const zelk_gemm_integer_problem *problem, const zelk_gemm_integer_matrix *a,
                                          const zelk_gemm_integer_matrix *b, const zelk_gemm_integer_matrix *c);

struct zelk_gemm_integer_kernel_info {
  int64_t small_m, small_n, small_k;
  const char *name;
  zelk_gemm_integer_packer *pack_a, *pack_b;
  zelk_gemm_integer_scaler *beta_scaler;
  void (*diag_hook)(void);
  zelk_gemm_integer_multiplier *kernel, *diag_kernel;
  zelk_gemm_integer_driver *driver;
  zelk_gemm_integer_small_path *small_path;
  void (*tri_beta_scaler)(void); /* the last two aren't set */
  void (*tri_driver)(void);
  zelk_gemm_blk_info blk;
};

#define ZELK_GEMM_INTEGER_INFO_ARGS                                                                                    \
  (const zelk_gemm_integer_problem *problem, const zelk_gemm_integer_matrix *a, const zelk_gemm_integer_matrix *b,     \
   const zelk_gemm_integer_matrix *c, const zelk_gemm_blk_info *blk, zelk_gemm_integer_kernel_info *info)

ZELK_EXPORT void zelk_blas_avx2_gemm_s16s16s32_initialize_kernel_info ZELK_GEMM_INTEGER_INFO_ARGS;
ZELK_EXPORT void zelk_blas_avx2_gemm_s8u8s32_initialize_kernel_info ZELK_GEMM_INTEGER_INFO_ARGS;

#define ZELK_GEMM_INTEGER_BUFFERS_ARGS                                                                                 \
  (const zelk_gemm_integer_matrix *a, const zelk_gemm_integer_matrix *b, const zelk_gemm_blk_info *blk,                \
   zelk_gemm_integer_buffers *buffers)

ZELK_EXPORT void zelk_blas_avx2_gemm_s16s16s32_initialize_buffers ZELK_GEMM_INTEGER_BUFFERS_ARGS;
ZELK_EXPORT void zelk_blas_avx2_gemm_s8u8s32_initialize_buffers ZELK_GEMM_INTEGER_BUFFERS_ARGS;

ZELK_EXPORT int zelk_blas_avx2_gemm_s16s16s32_map_thread_to_kernel ZELK_GEMM_MAPPING_ARGS;
ZELK_EXPORT int zelk_blas_avx2_gemm_s8u8s32_map_thread_to_kernel ZELK_GEMM_MAPPING_ARGS;

ZELK_EXPORT int64_t zelk_blas_avx2_gemm_s16s16s32_pack_get_size ZELK_GEMM_PACK_SIZE_ARGS;
ZELK_EXPORT int64_t zelk_blas_avx2_gemm_s8u8s32_pack_get_size ZELK_GEMM_PACK_SIZE_ARGS;

/* ---- products ---- */

#define ZELK_GEMM_INTEGER_ARGS(A, B, O)                                                                                \
  (const char *transa, const char *transb, const char *offsetc, const int64_t *m, const int64_t *n, const int64_t *k,  \
   const float *alpha, const A *a, const int64_t *lda, const O *ao, const B *b, const int64_t *ldb, const O *bo,       \
   const float *beta, int32_t *c, const int64_t *ldc, const int32_t *co)

ZELK_EXPORT void zelk_blas_avx2_xgemm_s16s16s32 ZELK_GEMM_INTEGER_ARGS(int16_t, int16_t, int16_t);
ZELK_EXPORT void zelk_blas_avx2_xgemm_s8u8s32 ZELK_GEMM_INTEGER_ARGS(int8_t, uint8_t, int8_t);

/* dest := op(src), by columns: op(A), m by k, for the identifier A, and op(B), k by n, for any other. Letters other
 * than N transpose. */
#define ZELK_GEMM_COPY_ARGS(T)                                                                                         \
  (const char *identifier, const char *trans, const int64_t *m, const int64_t *n, const int64_t *k,                    \
   const void *unused, const T *src, const int64_t *ld, T *dest, const int64_t *ld_dest)

ZELK_EXPORT void zelk_blas_avx2_xgemm_s16s16s32_pack ZELK_GEMM_COPY_ARGS(int16_t);
ZELK_EXPORT void zelk_blas_avx2_xgemm_s8u8s32_pack ZELK_GEMM_COPY_ARGS(int8_t);

/* y := alpha * A * x + beta * y for bytes, one side signed, the other unsigned: A is the unsigned one if
 * `a_is_unsigned` isn't 0. A is stored by rows, m of n bytes, and x has no gaps. Element i of y lies at y + i * incy,
 * for a negative incy, too. Sums and scaling are those of the matrix products; pairs of products are clamped on every
 * processor, but in the last n mod 4 bytes. */
ZELK_EXPORT void zelk_blas_avx2_xgemv_s8u8s32(const void *unused1, const void *unused2, const int64_t *m,
                                              const int64_t *n, const float *alpha, const void *a, const int64_t *lda,
                                              const void *unused8, const void *x, const void *unused10,
                                              const void *unused11, const float *beta, int32_t *y, const int64_t *incy,
                                              const void *unused15, intptr_t a_is_unsigned);

ZELK_END

#endif
