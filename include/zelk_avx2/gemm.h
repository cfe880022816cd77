/* Matrix products: C := alpha * op(A) * op(B) + beta * C, and the records in which the family describes its work.
 *
 * To multiply matrices, call zelk_blas_avx2_x?gemm and what stands below it. The records aren't needed for that.
 *
 * Every product of the dense level-3 family runs through five plain records. An entry describes its operands in
 * zelk_gemm_matrix records and the call in a zelk_gemm_problem; the element type's initialiser fills a
 * zelk_gemm_kernel_info, the table of routines that do the work, with its zelk_gemm_blk_info; the driver keeps its
 * packed panels in a zelk_gemm_buffers. All of them live on their owner's stack, and everybody gets them by address.
 *
 * Sizes and leading dimensions count elements and are signed 64-bit integers. Matrices are stored by columns, at any
 * address. Scalars go through the table as `const void *`, since it is the same for all element types.
 */
#ifndef ZELK_AVX2_GEMM_H
#define ZELK_AVX2_GEMM_H

#include "zelk_avx2/types.h"

ZELK_BEGIN

/* ---- operands ---- */

typedef struct zelk_gemm_matrix zelk_gemm_matrix;
struct zelk_gemm_matrix {
  void *base;         /* element (0, 0) of the operand or of a block of it; the first strip of a packed panel */
  int64_t rows, cols; /* of op(X); of a packed panel: its depth, and how many rows of A or columns of B it holds */
  int64_t ld;
  int64_t panel_kr, panel_mnr; /* packed panels: the unit of the depth, and the width of a strip; else 0 */
  int64_t panel_rows;          /* rows, rounded up to panel_kr */
  int64_t elem_size;
  int32_t flags; /* zelk_gemm_flag */
  /* Where element (i, j) of op(X) lies. */
  void *(*address)(int64_t i, int64_t j, const zelk_gemm_matrix *matrix);
};

enum zelk_gemm_flag {
  zelk_gemm_plain = 0x01,
  zelk_gemm_transposed = 0x02,
  zelk_gemm_conjugated = 0x04, /* and transposed */
  zelk_gemm_lower = 0x08,
  zelk_gemm_upper = 0x10,
  zelk_gemm_non_unit = 0x20,
  zelk_gemm_unit = 0x40,
  zelk_gemm_packed = 0x80
};

/* ---- the call ---- */

enum zelk_gemm_type {
  zelk_gemm_gemm = 0,
  zelk_gemm_symm = 1,
  zelk_gemm_hemm = 2,
  zelk_gemm_syrk = 3,
  zelk_gemm_herk = 4,
  zelk_gemm_syr2k = 5,
  zelk_gemm_her2k = 6,
  zelk_gemm_trmm = 7,
  zelk_gemm_trsm = 8,
  zelk_gemm_gemmt = 9,
  /* One of the two products of an update, for the small path alone. The second one exchanges A and B. */
  zelk_gemm_first_of_syr2k = 12,
  zelk_gemm_second_of_syr2k = 13,
  zelk_gemm_first_of_her2k = 14,
  zelk_gemm_second_of_her2k = 15
};

/* Letters are the caller's, null where the operation has none. Codes: side L 0, R 1; uplo U 0, L 1; diag U 0, N 1;
 * trans N 0, T 1, C 2; no letter 2 (trans 3); another letter -1. A driver that has applied beta to C sets it to 1. */
#define ZELK_GEMM_PROBLEM(T)                                                                                           \
  struct {                                                                                                             \
    const char *side, *uplo, *diag, *transa, *transb;                                                                  \
    T alpha, beta;                                                                                                     \
    int32_t side_code, uplo_code, diag_code, transa_code, transb_code;                                                 \
    int32_t type; /* zelk_gemm_type */                                                                                 \
  }

typedef ZELK_GEMM_PROBLEM(float) zelk_gemm_problem_s;
typedef ZELK_GEMM_PROBLEM(double) zelk_gemm_problem_d;
typedef ZELK_GEMM_PROBLEM(zelk_complex_float) zelk_gemm_problem_c;
typedef ZELK_GEMM_PROBLEM(zelk_complex_double) zelk_gemm_problem_z;

/* ---- register blocks and loops ---- */

typedef struct zelk_gemm_blk_info zelk_gemm_blk_info;
struct zelk_gemm_blk_info {
  int32_t partition;
  int32_t variant; /* 2 plain; 4 the first operand comes packed; 16 other register block, products unpacked; 32 as 2 */
  int32_t loop_order;       /* zelk_gemm_loop_order */
  int32_t pack_api;         /* 2: the panels live in a caller's buffer */
  int64_t vnni;             /* integer products only */
  int64_t mr, nr, kr;       /* the register block, and the unit of the depth */
  int64_t mr_padded;        /* mr, rounded up to a power of two */
  int64_t a_align, b_align; /* elements in 64 bytes */
  int64_t vector_width;
  /* Completes the record; 0 when mr, nr or kr had to be corrected, else 1. */
  int (*check)(zelk_gemm_blk_info *blk);
};

/* Which blocks the driver's loops walk, the outermost first. */
enum zelk_gemm_loop_order {
  zelk_gemm_order_mkn = 4,
  zelk_gemm_order_kmn = 32,
  zelk_gemm_order_knm = 64,
  zelk_gemm_order_kmn_whole = 128 /* as kmn, with a block of A packed in one go */
};

/* ---- work panels ---- */

typedef struct zelk_gemm_buffers zelk_gemm_buffers;
struct zelk_gemm_buffers {
  void *allocation;
  int64_t *pack_header; /* of a caller's buffer */
  zelk_gemm_matrix a_panel, b_panel;
  int32_t mode; /* 1 A, 2 B, 3 both, 4 B for each thread, 5 A for each thread */
  int64_t m_block, n_block, k_block;
  int64_t a_offset, a_align, b_offset, b_align; /* bytes: a panel lies at its offset behind a boundary */
  int64_t threads;
  int (*allocate)(zelk_gemm_buffers *buffers); /* 0 done, 1 mode not served; memory may be missing all the same */
  int64_t (*size)(zelk_gemm_buffers *buffers);
  int (*attach)(void *memory, zelk_gemm_buffers *buffers);
  void (*release)(zelk_gemm_buffers *buffers);
};

/* Words of a caller's buffer. The panel lies behind them. */
enum zelk_gemm_pack_header {
  zelk_gemm_header_distance = 0, /* to the panel, in elements */
  zelk_gemm_header_m_block = 1,
  zelk_gemm_header_n_block = 2,
  zelk_gemm_header_k_block = 3
};

/* ---- the kernel table ---- */

typedef struct zelk_gemm_kernel_info zelk_gemm_kernel_info;

typedef void zelk_gemm_scaler(const zelk_gemm_matrix *c, const void *beta);
/* Copies a block, times `scale`, into a panel, and sets the panel's rows and cols. */
typedef void zelk_gemm_packer(const zelk_gemm_matrix *block, zelk_gemm_matrix *panel, const void *scale,
                              const int64_t *offset);
/* C := A * B when beta is 0, else C := C + A * B. Alpha and beta have been applied before. */
typedef void zelk_gemm_multiplier(const void *alpha, const zelk_gemm_matrix *a, const zelk_gemm_matrix *b,
                                  const void *beta, const zelk_gemm_matrix *c, const int64_t *offset);
/* The whole product; 0 when done. Without `buffers` it makes its own. `problem` is the element type's record. With
 * variant 4 `buffers` can't be missing: its a_panel is the packed operand, and its b_panel must have room for n_block
 * columns of the whole depth, which isn't cut into blocks. */
typedef int zelk_gemm_driver(void *problem, zelk_gemm_matrix *a, zelk_gemm_matrix *b, zelk_gemm_matrix *c,
                             zelk_gemm_buffers *buffers, const zelk_gemm_kernel_info *info);
typedef void zelk_gemm_small_path(void *problem, const zelk_gemm_matrix *a, const zelk_gemm_matrix *b,
                                  const zelk_gemm_matrix *c);

struct zelk_gemm_kernel_info {
  int64_t small_m, small_n, small_k; /* smaller products run on the small path: m with op(A) transposed alone, else n */
  const char *name;
  zelk_gemm_scaler *beta_scaler;
  zelk_gemm_packer *pack_a, *pack_b;
  void (*diag_hook)(zelk_gemm_matrix *panel, int64_t offset);
  zelk_gemm_multiplier *kernel, *diag_kernel;
  zelk_gemm_driver *driver;
  zelk_gemm_small_path *small_path; /* needs no memory */
  void (*tri_beta_scaler)(const zelk_gemm_matrix *c, const void *beta, const int64_t *offset);
  int (*tri_driver)(void *problem, zelk_gemm_matrix *a, zelk_gemm_matrix *b, zelk_gemm_matrix *c, const int64_t *offset,
                    zelk_gemm_buffers *buffers, const zelk_gemm_kernel_info *info);
  zelk_gemm_blk_info blk;
};

/* Fills the table for one call, by the problem's type, the operands' flags and the reproducibility mode. `blk` may be
 * the table's own. */
#define ZELK_GEMM_INFO_ARGS(P)                                                                                         \
  (const P *problem, const zelk_gemm_matrix *a, const zelk_gemm_matrix *b, const zelk_gemm_matrix *c,                  \
   const zelk_gemm_blk_info *blk, zelk_gemm_kernel_info *info)

ZELK_EXPORT void zelk_blas_avx2_sgemm_initialize_kernel_info ZELK_GEMM_INFO_ARGS(zelk_gemm_problem_s);
ZELK_EXPORT void zelk_blas_avx2_dgemm_initialize_kernel_info ZELK_GEMM_INFO_ARGS(zelk_gemm_problem_d);
ZELK_EXPORT void zelk_blas_avx2_cgemm_initialize_kernel_info ZELK_GEMM_INFO_ARGS(zelk_gemm_problem_c);
ZELK_EXPORT void zelk_blas_avx2_zgemm_initialize_kernel_info ZELK_GEMM_INFO_ARGS(zelk_gemm_problem_z);

/* Sets block sizes and callbacks for a product a * b. Memory comes with the record's `allocate`. */
#define ZELK_GEMM_BUFFERS_ARGS                                                                                         \
  (const zelk_gemm_matrix *a, const zelk_gemm_matrix *b, const zelk_gemm_blk_info *blk, zelk_gemm_buffers *buffers)

ZELK_EXPORT void zelk_blas_avx2_sgemm_initialize_buffers ZELK_GEMM_BUFFERS_ARGS;
ZELK_EXPORT void zelk_blas_avx2_dgemm_initialize_buffers ZELK_GEMM_BUFFERS_ARGS;
ZELK_EXPORT void zelk_blas_avx2_cgemm_initialize_buffers ZELK_GEMM_BUFFERS_ARGS;
ZELK_EXPORT void zelk_blas_avx2_zgemm_initialize_buffers ZELK_GEMM_BUFFERS_ARGS;

/* Register blocks for a thread of the core library, which says what the thread will do. Returns `check`'s answer. */
typedef struct {
  uint32_t kernel; /* 0 plain, 1 first operand packed, 3 plain, 5 unpacked products */
} zelk_gemm_thread_mapping;

#define ZELK_GEMM_MAPPING_ARGS (const zelk_gemm_thread_mapping *mapping, zelk_gemm_blk_info *blk)

ZELK_EXPORT int zelk_blas_avx2_sgemm_map_thread_to_kernel ZELK_GEMM_MAPPING_ARGS;
ZELK_EXPORT int zelk_blas_avx2_dgemm_map_thread_to_kernel ZELK_GEMM_MAPPING_ARGS;
ZELK_EXPORT int zelk_blas_avx2_cgemm_map_thread_to_kernel ZELK_GEMM_MAPPING_ARGS;
ZELK_EXPORT int zelk_blas_avx2_zgemm_map_thread_to_kernel ZELK_GEMM_MAPPING_ARGS;

/* Bytes of a buffer for the packed operand 'A' (m by k) or 'B' (k by n); 0 for another letter. */
#define ZELK_GEMM_PACK_SIZE_ARGS (const char *identifier, const int64_t *m, const int64_t *n, const int64_t *k)

ZELK_EXPORT int64_t zelk_blas_avx2_sgemm_pack_get_size ZELK_GEMM_PACK_SIZE_ARGS;
ZELK_EXPORT int64_t zelk_blas_avx2_dgemm_pack_get_size ZELK_GEMM_PACK_SIZE_ARGS;

/* Always 4. */
ZELK_EXPORT int zelk_blas_avx2_sgemm_api_support(void);
ZELK_EXPORT int zelk_blas_avx2_dgemm_api_support(void);
ZELK_EXPORT int zelk_blas_avx2_cgemm_api_support(void);
ZELK_EXPORT int zelk_blas_avx2_zgemm_api_support(void);

/* ---- products ---- */

/* C := beta * C for every beta but 0, which stores zeros without reading C. */
#define ZELK_GEMM_MSCALE_ARGS(T) (const int64_t *m, const int64_t *n, const T *beta, T *c, const int64_t *ldc)

ZELK_EXPORT void zelk_blas_avx2_sgemm_mscale ZELK_GEMM_MSCALE_ARGS(float);
ZELK_EXPORT void zelk_blas_avx2_dgemm_mscale ZELK_GEMM_MSCALE_ARGS(double);
ZELK_EXPORT void zelk_blas_avx2_cgemm_mscale ZELK_GEMM_MSCALE_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_zgemm_mscale ZELK_GEMM_MSCALE_ARGS(zelk_complex_double);

/* C := alpha * op(A) * op(B) + beta * C. The letters N, T and C, in either case, name X, its transpose and its
 * conjugate transpose. op(A) is m by k, op(B) k by n. beta = 0 doesn't read C, alpha = 0 reads neither A nor B. In the
 * reproducible mode an element of C depends on its row of op(A) and its column of op(B) alone. */
#define ZELK_GEMM_ARGS(T)                                                                                              \
  (const char *transa, const char *transb, const int64_t *m, const int64_t *n, const int64_t *k, const T *alpha,       \
   const T *a, const int64_t *lda, const T *b, const int64_t *ldb, const T *beta, T *c, const int64_t *ldc)

ZELK_EXPORT void zelk_blas_avx2_xsgemm ZELK_GEMM_ARGS(float);
ZELK_EXPORT void zelk_blas_avx2_xdgemm ZELK_GEMM_ARGS(double);
ZELK_EXPORT void zelk_blas_avx2_xcgemm ZELK_GEMM_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_xzgemm ZELK_GEMM_ARGS(zelk_complex_double);

/* The same for one triangle of a square C, with its diagonal: the upper one for U, the lower one for any other letter.
 * The other triangle is neither read nor written. A letter other than T and C stands for N. */
#define ZELK_GEMMT_ARGS(T)                                                                                             \
  (const char *uplo, const char *transa, const char *transb, const int64_t *n, const int64_t *k, const T *alpha,       \
   const T *a, const int64_t *lda, const T *b, const int64_t *ldb, const T *beta, T *c, const int64_t *ldc)

ZELK_EXPORT void zelk_blas_avx2_xsgemmt ZELK_GEMMT_ARGS(float);
ZELK_EXPORT void zelk_blas_avx2_xdgemmt ZELK_GEMMT_ARGS(double);
ZELK_EXPORT void zelk_blas_avx2_xcgemmt ZELK_GEMMT_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_xzgemmt ZELK_GEMMT_ARGS(zelk_complex_double);

/* The same with k = 1: a column x of m elements times a row y of n. The strides are distances between elements: x lies
 * at a, lda apart, y at b, ldb apart, whatever the letters. Those of real products aren't read; complex ones conjugate
 * for every letter but N and T. */
#define ZELK_GEMMGER_ARGS(T)                                                                                           \
  (const char *transa, const char *transb, const int64_t *m, const int64_t *n, const T *alpha, const T *a,             \
   const int64_t *lda, const T *b, const int64_t *ldb, const T *beta, T *c, const int64_t *ldc)

ZELK_EXPORT void zelk_blas_avx2_xsgemmger ZELK_GEMMGER_ARGS(float);
ZELK_EXPORT void zelk_blas_avx2_xdgemmger ZELK_GEMMGER_ARGS(double);
ZELK_EXPORT void zelk_blas_avx2_xcgemmger ZELK_GEMMGER_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_xzgemmger ZELK_GEMMGER_ARGS(zelk_complex_double);

/* Complex products by three real ones instead of four: faster from an order of some hundreds on, and a little less
 * exact. Letters other than N, T and C leave C as it is, unless m, n or k is below 9 or alpha is 0. */
ZELK_EXPORT void zelk_blas_avx2_xcgemm3m ZELK_GEMM_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_xzgemm3m ZELK_GEMM_ARGS(zelk_complex_double);

/* A real A with complex B and C. */
#define ZELK_GEMM_MIXED_ARGS(R, T)                                                                                     \
  (const char *transa, const char *transb, const int64_t *m, const int64_t *n, const int64_t *k, const T *alpha,       \
   const R *a, const int64_t *lda, const T *b, const int64_t *ldb, const T *beta, T *c, const int64_t *ldc)

ZELK_EXPORT void zelk_blas_avx2_xscgemm ZELK_GEMM_MIXED_ARGS(float, zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_xdzgemm ZELK_GEMM_MIXED_ARGS(double, zelk_complex_double);

/* ---- operands that are kept for several products ---- */

/* dest := alpha * op(src), by columns: op(A), m by k, for the identifier A, and op(B), k by n, for any other. Letters
 * other than N transpose. */
#define ZELK_GEMM_PACK_PARAMETERS(T)                                                                                   \
  const char *identifier, const char *trans, const int64_t *m, const int64_t *n, const int64_t *k, const T *alpha,     \
      const T *src, const int64_t *ld, T *dest, const int64_t *ld_dest

ZELK_EXPORT void zelk_blas_avx2_xsgemm_pack(ZELK_GEMM_PACK_PARAMETERS(float));
ZELK_EXPORT void zelk_blas_avx2_xdgemm_pack(ZELK_GEMM_PACK_PARAMETERS(double));

/* Products that share their first operand, in stages, by *stage:
 * - 0 creates *handle, with room for alpha * op(A) of this call's size; null when there is no memory
 * - 1 packs alpha * op(A), and waits for products that still use the last one
 * - 2 multiplies as zelk_blas_avx2_x?gemm does, on any number of threads at once
 * - 3 forgets the packed operand
 * - 4 destroys the handle
 *
 * Stage 2 uses what was packed, with the alpha of stage 1, if op(A) is that operand, or rows of it that begin and end
 * with its strips: 24, 12, 12 and 6 rows for s, d, c and z; the last strip may be shorter.
 * Returns 0, or 1 on failure, and for a product that was computed without the packed operand. */
#define ZELK_GEMM_STAGED_PARAMETERS(T)                                                                                 \
  const char *transa, const char *transb, const int64_t *m, const int64_t *n, const int64_t *k, const T *alpha,        \
      const T *a, const int64_t *lda, const T *b, const int64_t *ldb, const T *beta, T *c, const int64_t *ldc,         \
      const int32_t *stage, void **handle

ZELK_EXPORT int zelk_blas_avx2_xsgemm_internal(ZELK_GEMM_STAGED_PARAMETERS(float));
ZELK_EXPORT int zelk_blas_avx2_xdgemm_internal(ZELK_GEMM_STAGED_PARAMETERS(double));
ZELK_EXPORT int zelk_blas_avx2_xcgemm_internal(ZELK_GEMM_STAGED_PARAMETERS(zelk_complex_float));
ZELK_EXPORT int zelk_blas_avx2_xzgemm_internal(ZELK_GEMM_STAGED_PARAMETERS(zelk_complex_double));

/* The same for a group of `team` threads, which all make each call with their own number in `thread`, from 0 on, and
 * share `meeting`: two 64-bit counters, 64 bytes apart and equal at first. The handle holds nslots operands, of which a
 * call uses one, and npanels work panels, one for each group that multiplies at the same time. Stage 0 makes all of
 * them for slot 0, and renews that one operand for another. Stage 5 stores the address of the packed operand, as a
 * number, into *a (double precision alone). */
#define ZELK_GEMM_TEAM_PARAMETERS(T)                                                                                   \
  const char *transa, const char *transb, const int64_t *m, const int64_t *n, const int64_t *k, const T *alpha,        \
      const T *a, const int64_t *lda, const T *b, const int64_t *ldb, const T *beta, T *c, const int64_t *ldc,         \
      const int32_t *stage, void **handles, const int64_t *slot, const int64_t *nslots, const int64_t *panel,          \
      const int64_t *npanels, const int64_t *thread, const int64_t *team, void *meeting

ZELK_EXPORT int zelk_blas_avx2_xsgemm_internal_team(ZELK_GEMM_TEAM_PARAMETERS(float));
ZELK_EXPORT int zelk_blas_avx2_xdgemm_internal_team(ZELK_GEMM_TEAM_PARAMETERS(double));
ZELK_EXPORT int zelk_blas_avx2_xcgemm_internal_team(ZELK_GEMM_TEAM_PARAMETERS(zelk_complex_float));
ZELK_EXPORT int zelk_blas_avx2_xzgemm_internal_team(ZELK_GEMM_TEAM_PARAMETERS(zelk_complex_double));

ZELK_END

#endif
