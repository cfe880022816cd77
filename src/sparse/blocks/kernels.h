// The kernels for optimized block matrices, for templates.
#pragma once

#include "simd/width.h"
#include "zelk_avx2/sparse_blocks.h"

namespace zelk::ZELK_WIDTH {

// Products have one for row-major blocks and one for column-major ones.
template <class T> struct block_kernels;
// Pastes `letter` into the kernel names, so a template that knows only its element type T reaches
// the matching functions through constants, with no lookup at run time. The members with
// `by_columns` return a pointer: true picks the bsr1 name, for column-major blocks, false the bsr0
// one. Both names in such a choice need the same function type, or the conditional has no common
// type to return. `whole` needs no such choice, as it takes the block layout as an argument and
// picks between the same two kernels as `general`, from row 0 on.
#define ZELK_SPARSE_BLOCK_KERNELS(letter, T)                                                                           \
  template <> struct block_kernels<T> {                                                                                \
    static constexpr auto *whole = ZELK_SPARSE(letter##_bsr_ng_avx512_sp_mv);                                          \
    static constexpr auto general(bool by_columns) {                                                                   \
      return by_columns ? ZELK_SPARSE(letter##_bsr1ng_n_mv_ker) : ZELK_SPARSE(letter##_bsr0ng_n_mv_ker);               \
    }                                                                                                                  \
    static constexpr auto triangle(bool by_columns) {                                                                  \
      return by_columns ? ZELK_SPARSE(letter##_bsr1nt_n_mv_ker) : ZELK_SPARSE(letter##_bsr0nt_n_mv_ker);               \
    }                                                                                                                  \
    static constexpr auto block_triangle(bool by_columns) {                                                            \
      return by_columns ? ZELK_SPARSE(letter##_bsr1nblt_n_mv_ker) : ZELK_SPARSE(letter##_bsr0nblt_n_mv_ker);           \
    }                                                                                                                  \
    static constexpr auto *residual = ZELK_SPARSE(letter##_block_diag_mv_ker);                                         \
    static constexpr auto *lower = ZELK_SPARSE(letter##_bsr_ng_lu_smoother_lower_solve_def);                           \
    static constexpr auto *upper = ZELK_SPARSE(letter##_bsr_ng_lu_smoother_upper_solve_def);                           \
    static constexpr auto *fused_lower = ZELK_SPARSE(letter##_bsr_ng_fused_lower_solve);                               \
    static constexpr auto *fused_upper = ZELK_SPARSE(letter##_bsr_ng_fused_upper_solve);                               \
  };
// The letter and the type must agree: `auto` takes whatever signature the pasted name has, so a
// wrong pair would show only where a kernel is called. The primary template is declared without a
// body, so using the members for another element type doesn't compile.
ZELK_SPARSE_BLOCK_KERNELS(s, float)
ZELK_SPARSE_BLOCK_KERNELS(d, double)
ZELK_SPARSE_BLOCK_KERNELS(c, zelk_complex_float)
ZELK_SPARSE_BLOCK_KERNELS(z, zelk_complex_double)
#undef ZELK_SPARSE_BLOCK_KERNELS

} // namespace zelk::ZELK_WIDTH
