// Services that have nothing to do on this processor level. They take whatever their callers pass.
#include "zelk_avx2/types.h"

// C linkage keeps parameter types out of the symbol, so callers that declare arguments still link
// to this empty list. Nothing is read or written through those arguments and no result is set:
// whatever a caller passes for output keeps its old contents. The macro ends with a whole function
// body, so its uses take no semicolon.
#define NOTHING(name)                                                                                                  \
  extern "C" ZELK_EXPORT void name() {}

// The letter is pasted into the middle of each name: s gives zelk_blas_avx2_sgemm_zero_desc and,
// behind an x, zelk_blas_avx2_xsgemm_par. A name listed here must not be repeated by hand below,
// as a second body for it wouldn't compile.
#define BLOCK_SERVICES(letter)                                                                                         \
  NOTHING(zelk_blas_avx2_##letter##gemm_blk_info_bdz)                                                                  \
  NOTHING(zelk_blas_avx2_##letter##gemm_get_bufs_size)                                                                 \
  NOTHING(zelk_blas_avx2_##letter##gemm_get_optimal_kernel)                                                            \
  NOTHING(zelk_blas_avx2_##letter##gemm_set_blks_size)                                                                 \
  NOTHING(zelk_blas_avx2_##letter##gemm_zero_desc)                                                                     \
  NOTHING(zelk_blas_avx2_x##letter##gemm_par)                                                                          \
  NOTHING(zelk_blas_avx2_x##letter##gemm_bdz)
// Seven names for each of four letters make 28 functions. Those that follow singly exist for d or
// s alone; inside the macro they would be exported for c and z too.
BLOCK_SERVICES(s)
BLOCK_SERVICES(d)
BLOCK_SERVICES(c)
BLOCK_SERVICES(z)
NOTHING(zelk_blas_avx2_dgemm_blk_info_0_brc)
NOTHING(zelk_blas_avx2_dgemm_blk_info_1_brc)
NOTHING(zelk_blas_avx2_dgemm_blk_info_hi_thr_bdz)
NOTHING(zelk_blas_avx2_xdgemm_hi_thr_bdz)
NOTHING(zelk_blas_avx2_xdgemm0_brc)
NOTHING(zelk_blas_avx2_xdgemm1_1_brc)
NOTHING(zelk_blas_avx2_xsgemm0_brc)

#define SETUP_SERVICES(name)                                                                                           \
  NOTHING(zelk_blas_avx2_##name##_initialize_buffers)                                                                  \
  NOTHING(zelk_blas_avx2_##name##_initialize_kernel_info)                                                              \
  NOTHING(zelk_blas_avx2_##name##_map_thread_to_kernel)
SETUP_SERVICES(gemm_bf16bf16f32)
SETUP_SERVICES(gemm_f16f16f32)
SETUP_SERVICES(gemm_e4m3e4m3f32)
SETUP_SERVICES(gemm_e5m2e5m2f32)
SETUP_SERVICES(hgemm)
NOTHING(zelk_blas_avx2_hsum_all_matrices)
NOTHING(zelk_blas_avx2_hsum_and_scale_matrices)

NOTHING(zelk_sparse_s_void_foo_i4_avx2)
NOTHING(zelk_sparse_s_void_foo_i8_avx2)
NOTHING(zelk_sparse_d_void_foo_i4_avx2)
NOTHING(zelk_sparse_d_void_foo_i8_avx2)
NOTHING(zelk_lapack_ps_avx2_dsytrd_sb2st_rfg)
