// The functions of both precisions under one name each, and what messages leave behind.
#pragma once

#include <string>

#include "zelk_avx2/pde.h"

// Gathers the functions for double and float under common member names, so that a test written
// once for a type T reaches the right precision through api<T>. Functions of one problem stand
// together in the order in which a test calls them: init, commit, then the solve or transform. The
// template itself has no body, so a T other than double or float doesn't compile. Beside it,
// take_log gives tests the text that messages left in a log file.
template <class T> struct api;
// The letter t is pasted into the names: API(d, double) makes init_2d stand for
// zelk_pdepl_avx2_d_init_helmholtz_2d. A name listed here has to exist for both letters, so a
// function of one precision alone has no place in it and is called directly.
#define API(t, T)                                                                                                      \
  template <> struct api<T> {                                                                                          \
    static constexpr auto tt_init = zelk_pdett_avx2_##t##_init_trig_transform;                                         \
    static constexpr auto tt_commit = zelk_pdett_avx2_##t##_commit_trig_transform;                                     \
    static constexpr auto tt_forward = zelk_pdett_avx2_##t##_forward_trig_transform;                                   \
    static constexpr auto tt_backward = zelk_pdett_avx2_##t##_backward_trig_transform;                                 \
    static constexpr auto init_2d = zelk_pdepl_avx2_##t##_init_helmholtz_2d;                                           \
    static constexpr auto commit_2d = zelk_pdepl_avx2_##t##_commit_helmholtz_2d;                                       \
    static constexpr auto solve_2d = zelk_pdepl_avx2_##t##_helmholtz_2d;                                               \
    static constexpr auto init_3d = zelk_pdepl_avx2_##t##_init_helmholtz_3d;                                           \
    static constexpr auto commit_3d = zelk_pdepl_avx2_##t##_commit_helmholtz_3d;                                       \
    static constexpr auto solve_3d = zelk_pdepl_avx2_##t##_helmholtz_3d;                                               \
    static constexpr auto init_np = zelk_pdepl_avx2_##t##_init_sph_np;                                                 \
    static constexpr auto commit_np = zelk_pdepl_avx2_##t##_commit_sph_np;                                             \
    static constexpr auto solve_np = zelk_pdepl_avx2_##t##_sph_np;                                                     \
    static constexpr auto init_p = zelk_pdepl_avx2_##t##_init_sph_p;                                                   \
    static constexpr auto commit_p = zelk_pdepl_avx2_##t##_commit_sph_p;                                               \
    static constexpr auto solve_p = zelk_pdepl_avx2_##t##_sph_p;                                                       \
    static constexpr auto print_c = zelk_pdepl_avx2_##t##_pl_print_diagnostics_c;                                      \
    static constexpr auto print_f = zelk_pdepl_avx2_##t##_pl_print_diagnostics_f;                                      \
  };
API(d, double)
API(s, float)
#undef API

// The text of a log file, which goes. Tests work in a folder of their own.
std::string take_log(const char *name);
