// Solves with matrices of blocks, and what factors these, for templates.
#pragma once

#include "core/zelk_core_lapack.h"
#include "simd/width.h"
#include "zelk_avx2/sparse_block_solve.h"

namespace zelk::ZELK_WIDTH {

// Lets templates find the solve kernels and the LAPACK routines for factoring and solving by
// element type instead of by the letter in their names. The general template is only declared, so
// using it with a type other than the four below fails to compile.
template <class T> struct block_solve_kernels;
// The letter is pasted into each name, and `auto *` takes the signature from the declaration, so a
// changed kernel signature needs no change here. All members are compile-time constants and hold
// no state.
#define ZELK_BLOCK_SOLVE_KERNELS(letter, T)                                                                            \
  template <> struct block_solve_kernels<T> {                                                                          \
    static constexpr auto *whole = ZELK_SPARSE(letter##_bsr_nt_sv_noopt);                                              \
    static constexpr auto *lower_row = ZELK_SPARSE(letter##_bsr_ntl_sv_ker);                                           \
    static constexpr auto *upper_row = ZELK_SPARSE(letter##_bsr_ntu_sv_ker);                                           \
    static constexpr auto *diagonal = ZELK_SPARSE(letter##_bsr_ntd_sv_ker);                                            \
    static constexpr auto *diagonal_columns = ZELK_SPARSE(letter##_bsr_ntd_sm_ker);                                    \
    static constexpr auto *factor = zelk_lapack_##letter##getrf;                                                       \
    static constexpr auto *solve_factored = zelk_lapack_##letter##getrs;                                               \
  };
ZELK_BLOCK_SOLVE_KERNELS(s, float)
ZELK_BLOCK_SOLVE_KERNELS(d, double)
ZELK_BLOCK_SOLVE_KERNELS(c, zelk_complex_float)
ZELK_BLOCK_SOLVE_KERNELS(z, zelk_complex_double)
#undef ZELK_BLOCK_SOLVE_KERNELS

} // namespace zelk::ZELK_WIDTH
