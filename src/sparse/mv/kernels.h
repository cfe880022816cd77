// The kernels of an element type, for templates.
#pragma once

#include "simd/width.h"
#include "zelk_avx2/sparse_mv.h"

namespace zelk::ZELK_WIDTH {

// Lets a template reach the kernels of its element type, whose names carry a letter that can't be
// formed from T. The general template is declared without a body, so a type without a
// specialization fails to compile.
template <class T> struct mv_kernels;
// The pointers take their signatures from the kernels' declarations, so a changed parameter shows
// up where a template calls them. For example, mv_kernels<double>::merge is the csr_mv_merge
// kernel with the letter d.
#define ZELK_MV_KERNELS(letter, T)                                                                                     \
  template <> struct mv_kernels<T> {                                                                                   \
    static constexpr auto *by_rows = ZELK_SPARSE(letter##_csr_mv_def_ker);                                             \
    static constexpr auto *by_columns = ZELK_SPARSE(letter##_csc_mv_def_ker);                                          \
    static constexpr auto *merge = ZELK_SPARSE(letter##_csr_mv_merge);                                                 \
    static constexpr auto *merge1 = ZELK_SPARSE(letter##_csr_mv_merge1);                                               \
    static constexpr auto *range = ZELK_SPARSE(letter##_csr_ng_n_mv_ker);                                              \
    static constexpr auto *range_beta = ZELK_SPARSE(letter##_csr_ng_n_mv_ker_beta);                                    \
    static constexpr auto *range_dot = ZELK_SPARSE(letter##_csr_ng_n_dotmv_ker);                                       \
    static constexpr auto *range_dot_beta = ZELK_SPARSE(letter##_csr_ng_n_dotmv_ker_beta);                             \
    static constexpr auto *pattern = ZELK_SPARSE(letter##_csr_ng_n_mv_ker_b);                                          \
    static constexpr auto *transposed = ZELK_SPARSE(letter##_csr_ng_t_mv_ker);                                         \
  };
// Letter and type must agree here, as nothing else ties them together.
ZELK_MV_KERNELS(s, float)
ZELK_MV_KERNELS(d, double)
ZELK_MV_KERNELS(c, zelk_complex_float)
ZELK_MV_KERNELS(z, zelk_complex_double)
#undef ZELK_MV_KERNELS

} // namespace zelk::ZELK_WIDTH
