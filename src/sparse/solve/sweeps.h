// The sweeps of an element type, for templates.
#pragma once

#include "simd/width.h"
#include "zelk_avx2/sparse_sweeps.h"

namespace zelk::ZELK_WIDTH {

// Maps an element type to its sweep kernels at compile time, so that a template on T can call them
// without knowing the letter in their names. The general template is only declared, so any type
// but the four listed below fails to compile.
template <class T> struct sweep_kernels;
// Each member is a constant pointer whose type is deduced from the kernel, so a changed signature
// shows up at the callers rather than here. The members differ in their parameters and can't stand
// in for one another. The chained ones take each slice as full, with a single inner value per row,
// and the whole ones solve in place.
#define ZELK_SWEEP_KERNELS(letter, T)                                                                                  \
  template <> struct sweep_kernels<T> {                                                                                \
    static constexpr auto *forward_u = ZELK_SPARSE(letter##_sv_fwd_ker_u);                                             \
    static constexpr auto *forward_n = ZELK_SPARSE(letter##_sv_fwd_ker_n);                                             \
    static constexpr auto *forward_0 = ZELK_SPARSE(letter##_sv_fwd_ker0);                                              \
    static constexpr auto *forward_1 = ZELK_SPARSE(letter##_sv_fwd_ker1);                                              \
    static constexpr auto *forward_n_chained = ZELK_SPARSE(letter##_sv_fwd_ker_n_high_opt);                            \
    static constexpr auto *forward_0_chained = ZELK_SPARSE(letter##_sv_fwd_ker0_high_opt);                             \
    static constexpr auto *forward_1_chained = ZELK_SPARSE(letter##_sv_fwd_ker1_high_opt);                             \
    static constexpr auto *forward_whole = ZELK_SPARSE(letter##_sv_esb_fwd_ker_n_1thr);                                \
    static constexpr auto *backward_u = ZELK_SPARSE(letter##_sv_bwd_ker0_u);                                           \
    static constexpr auto *backward_0 = ZELK_SPARSE(letter##_sv_bwd_ker0);                                             \
    static constexpr auto *backward_1 = ZELK_SPARSE(letter##_sv_bwd_ker1);                                             \
    static constexpr auto *backward_0_chained = ZELK_SPARSE(letter##_sv_bwd_ker0_high_opt);                            \
    static constexpr auto *backward_1_chained = ZELK_SPARSE(letter##_sv_bwd_ker1_high_opt);                            \
    static constexpr auto *backward_whole = ZELK_SPARSE(letter##_sv_esb_bwd_ker0_1thr);                                \
  };
// The letter has to match the type, as it alone decides which kernels are bound.
ZELK_SWEEP_KERNELS(s, float)
ZELK_SWEEP_KERNELS(d, double)
ZELK_SWEEP_KERNELS(c, zelk_complex_float)
ZELK_SWEEP_KERNELS(z, zelk_complex_double)
#undef ZELK_SWEEP_KERNELS

} // namespace zelk::ZELK_WIDTH
