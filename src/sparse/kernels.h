// The kernels of an element type, for templates.
#pragma once

#include "simd/width.h"
#include "zelk_avx2/sparse_esb.h"
#include "zelk_avx2/sparse_mm.h"
#include "zelk_avx2/sparse_mv.h"
#include "zelk_avx2/sparse_product.h"
#include "zelk_avx2/sparse_smooth.h"
#include "zelk_avx2/sparse_solve.h"

namespace zelk::ZELK_WIDTH {

// Products with vectors: of CSR and CSC matrices, ranges of rows, slices and tiles of diagonals.
template <class T> struct mv_kernels;
// Products with dense matrices, which lie by rows or by columns.
template <class T> struct mm_kernels;
// Rows of products and sums of sparse matrices.
template <class T> struct row_kernels;
// The same of block matrices. The indices say whether the blocks of the first matrix that the name's letters stand for
// are stored by columns, then those of the second one, and whether only values are wanted.
template <class T> struct block_row_kernels;
// Solves with CSR matrices, a row a call, and with dense triangles; products with matrices as solves keep them.
template <class T> struct solve_kernels;
// Steps and sweeps that improve a solution.
template <class T> struct smooth_kernels;

// Fills in all six templates for one element type. The letter is pasted into the kernels' names
// and T selects the specialization, so a template picks its kernel at compile time. The primary
// templates are only declared, so any other type fails to compile. In the tables, spmm[1][0][1] is
// the crr kernel for values only: first matrix by columns, second by rows. A table's type is taken
// from its first kernel, so all entries must share that signature. syrk has one matrix and hence
// one index.
#define ZELK_SPARSE_KERNELS(letter, T, code)                                                                           \
  template <> struct mv_kernels<T> {                                                                                   \
    static constexpr auto *by_rows = ZELK_SPARSE(letter##_csr_mv_def_ker);                                             \
    static constexpr auto *by_columns = ZELK_SPARSE(letter##_csc_mv_def_ker);                                          \
    static constexpr auto *by_blocks = ZELK_SPARSE(letter##_bsr_mv_def_ker);                                           \
    static constexpr auto *merge = ZELK_SPARSE(letter##_csr_mv_merge);                                                 \
    static constexpr auto *merge1 = ZELK_SPARSE(letter##_csr_mv_merge1);                                               \
    static constexpr auto *range = ZELK_SPARSE(letter##_csr_ng_n_mv_ker);                                              \
    static constexpr auto *range_beta = ZELK_SPARSE(letter##_csr_ng_n_mv_ker_beta);                                    \
    static constexpr auto *range_dot = ZELK_SPARSE(letter##_csr_ng_n_dotmv_ker);                                       \
    static constexpr auto *range_dot_beta = ZELK_SPARSE(letter##_csr_ng_n_dotmv_ker_beta);                             \
    static constexpr auto *pattern = ZELK_SPARSE(letter##_csr_ng_n_mv_ker_b);                                          \
    static constexpr auto *transposed = ZELK_SPARSE(letter##_csr_ng_t_mv_ker);                                         \
    static constexpr auto *slices = ZELK_SPARSE(letter##_xESB_SpMV);                                                   \
    static constexpr auto *slices_8 = ZELK_SPARSE(letter##_xESB_SpMV_8);                                               \
    static constexpr auto *slices_4 = ZELK_SPARSE(letter##_xESB_SpMV_4);                                               \
    static constexpr auto *slices_dot = ZELK_SPARSE(letter##_ESB_SpDOTMV);                                             \
    static constexpr auto *slices_dot_8 = ZELK_SPARSE(letter##_ESB_SpDOTMV_8);                                         \
    static constexpr auto *slices_dot_4 = ZELK_SPARSE(letter##_ESB_SpDOTMV_4);                                         \
    static constexpr auto *diagonals = ZELK_SPARSE(letter##_dia_mv_ker);                                               \
  };                                                                                                                   \
  template <> struct mm_kernels<T> {                                                                                   \
    static constexpr auto *by_rows = ZELK_SPARSE(letter##_csr_ng_n_mm_c_ker);                                          \
    static constexpr auto *by_columns = ZELK_SPARSE(letter##_csr_ng_n_mm_f_ker);                                       \
    static constexpr auto *blocks = ZELK_SPARSE(letter##_bsr_ng_n_mm_rows);                                            \
  };                                                                                                                   \
  template <> struct solve_kernels<T> {                                                                                \
    static constexpr auto *lower_row = ZELK_SPARSE(letter##_csr_ntl_sv_ker);                                           \
    static constexpr auto *upper_row = ZELK_SPARSE(letter##_csr_ntu_sv_ker);                                           \
    static constexpr auto *diagonal = ZELK_SPARSE(letter##_csr_ntd_sv_ker);                                            \
    static constexpr auto *conjugated_diagonal = ZELK_SPARSE(letter##_csr_ctd_sv_ker);                                 \
    static constexpr auto *multiply_forward = ZELK_SPARSE(letter##_mv_fwd_ker);                                        \
    static constexpr auto *multiply_backward = ZELK_SPARSE(letter##_mv_bwd_ker);                                       \
    static constexpr auto *multiply_all = ZELK_SPARSE(letter##_mv_all_ker);                                            \
    static constexpr auto *multiply_all_dot = ZELK_SPARSE(letter##_dotmv_all_ker);                                     \
    static constexpr auto *dense_lower_8 = ZELK_SPARSE(letter##_dense_l_sv8x8);                                        \
    static constexpr auto *dense_upper_8 = ZELK_SPARSE(letter##_dense_u_sv8x8);                                        \
    static constexpr auto *dense_lower_64 = ZELK_SPARSE(letter##_dense_l_sv64x64);                                     \
    static constexpr auto *dense_upper_64 = ZELK_SPARSE(letter##_dense_u_sv64x64);                                     \
  };                                                                                                                   \
  template <> struct smooth_kernels<T> {                                                                               \
    static constexpr auto *symgs = ZELK_SPARSE(letter##_csr__g_n_symgs_def);                                           \
    static constexpr auto *symgs_mv = ZELK_SPARSE(letter##_csr__g_n_symgs_mv_def);                                     \
    static constexpr auto *multiply_task = ZELK_SPARSE(letter##_mv_symgs_ker);                                         \
    static constexpr auto *multiply_task_dot = ZELK_SPARSE(letter##_dotmv_symgs_ker);                                  \
    static constexpr auto *multiply_whole = ZELK_SPARSE(letter##_mv_symgs_ker_1thr);                                   \
    static constexpr auto *multiply_whole_dot = ZELK_SPARSE(letter##_dotmv_symgs_ker_1thr);                            \
    static constexpr auto *lu = ZELK_SPARSE(letter##_csr_lu_smoother_def_ker);                                         \
    static constexpr auto *lu_packed = ZELK_SPARSE(letter##_csr_lu_smoother_opt_ker);                                  \
    static constexpr auto *sor = ZELK_SPARSE(letter##_csr_seq_fw_sor_def);                                             \
    static constexpr auto *sor_split = ZELK_SPARSE(letter##_csr_seq_sym_u_full_fw_sor);                                \
    static constexpr auto *multiply_split = ZELK_SPARSE(letter##_csr_seq_nt_sym_full_u_mv);                            \
  };                                                                                                                   \
  template <> struct block_row_kernels<T> {                                                                            \
    static constexpr auto *by_columns = ZELK_SPARSE(letter##_bsr_ng_n_spmmd_f_ker);                                    \
    static constexpr auto *by_rows = ZELK_SPARSE(letter##_bsr_ng_n_spmmd_c_ker);                                       \
    static constexpr decltype(&ZELK_SPARSE(letter##_bsr__g_n_spmm_notr_row_rrr)) spmm[2][2][2] = {                     \
        {{ZELK_SPARSE(letter##_bsr__g_n_spmm_notr_row_rrr), ZELK_SPARSE(letter##_bsr__g_n_spmm_notr_row_rrr_values)},  \
         {ZELK_SPARSE(letter##_bsr__g_n_spmm_notr_row_rcr), ZELK_SPARSE(letter##_bsr__g_n_spmm_notr_row_rcr_values)}}, \
        {{ZELK_SPARSE(letter##_bsr__g_n_spmm_notr_row_crr), ZELK_SPARSE(letter##_bsr__g_n_spmm_notr_row_crr_values)},  \
         {ZELK_SPARSE(letter##_bsr__g_n_spmm_notr_row_ccc),                                                            \
          ZELK_SPARSE(letter##_bsr__g_n_spmm_notr_row_ccc_values)}}};                                                  \
    static constexpr decltype(&ZELK_SPARSE(letter##_bsr__g_n_sypr_notr_rr)) sypr[2][2][2] = {                          \
        {{ZELK_SPARSE(letter##_bsr__g_n_sypr_notr_rr), ZELK_SPARSE(letter##_bsr__g_n_sypr_notr_rr_values)},            \
         {ZELK_SPARSE(letter##_bsr__g_n_sypr_notr_rc), ZELK_SPARSE(letter##_bsr__g_n_sypr_notr_rc_values)}},           \
        {{ZELK_SPARSE(letter##_bsr__g_n_sypr_notr_cr), ZELK_SPARSE(letter##_bsr__g_n_sypr_notr_cr_values)},            \
         {ZELK_SPARSE(letter##_bsr__g_n_sypr_notr_cc), ZELK_SPARSE(letter##_bsr__g_n_sypr_notr_cc_values)}}};          \
    static constexpr decltype(&ZELK_SPARSE(letter##_bsr__g_n_syrk_notr_rr)) syrk[2] = {                                \
        ZELK_SPARSE(letter##_bsr__g_n_syrk_notr_rr), ZELK_SPARSE(letter##_bsr__g_n_syrk_notr_cc)};                     \
  };                                                                                                                   \
  template <> struct row_kernels<T> {                                                                                  \
    static constexpr int32_t data_type = code;                                                                         \
    static constexpr auto *count_spmm = ZELK_SPARSE(letter##_csr__g_n_spmm_notr_row_struct);                           \
    static constexpr auto *spmm_pattern = ZELK_SPARSE(letter##_csr__g_n_spmm_notr_row_pattern);                        \
    static constexpr auto *spmm_values = ZELK_SPARSE(letter##_csr__g_n_spmm_notr_row_values);                          \
    static constexpr auto *spmm = ZELK_SPARSE(letter##_csr__g_n_spmm_notr_row);                                        \
    static constexpr auto *count_sypr = ZELK_SPARSE(letter##_csr__g_n_sypr_notr_row_struct);                           \
    static constexpr auto *sypr_pattern = ZELK_SPARSE(letter##_csr__g_n_sypr_notr_row_pattern);                        \
    static constexpr auto *sypr_values = ZELK_SPARSE(letter##_csr__g_n_sypr_notr_row_values);                          \
    static constexpr auto *sypr = ZELK_SPARSE(letter##_csr__g_n_sypr_notr_row);                                        \
    static constexpr auto *count_syrk = ZELK_SPARSE(letter##_csr__g_n_syrk_notr_struct);                               \
    static constexpr auto *syrk = ZELK_SPARSE(letter##_csr__g_n_syrk_notr_row);                                        \
    static constexpr auto *by_columns = ZELK_SPARSE(letter##_csr_ng_n_spmmd_f_ker);                                    \
    static constexpr auto *by_columns_alpha = ZELK_SPARSE(letter##_csr_ng_n_spmmd_alf_f_ker);                          \
    static constexpr auto *by_rows = ZELK_SPARSE(letter##_csr_ng_n_spmmd_c_ker);                                       \
    static constexpr auto *by_rows_alpha = ZELK_SPARSE(letter##_csr_ng_n_spmmd_alf_c_ker);                             \
    static constexpr auto *syprd_by_rows = ZELK_SPARSE(letter##_csr__g_n_syprd_c_ker);                                 \
    static constexpr auto *syprd_by_columns = ZELK_SPARSE(letter##_csr__g_n_syprd_f_ker);                              \
    static constexpr auto *syrkd_by_rows = ZELK_SPARSE(letter##_csr__g_n_syrkd_alf_c_ker);                             \
    static constexpr auto *syrkd_by_columns = ZELK_SPARSE(letter##_csr__g_n_syrkd_alf_f_ker);                          \
    static constexpr auto *add_sorted = ZELK_SPARSE(letter##_add_sorted_ker);                                          \
    static constexpr auto *add_unsorted = ZELK_SPARSE(letter##_add_unsorted_ker);                                      \
  };
// Each line ties a letter, a C++ type and a run-time type code together, and these three must
// agree. The code ends up in row_kernels<T>::data_type, by which a template can get from its type
// parameter back to the value that handles carry. A further element type would need a line here
// and a kernel for every name that the macro builds, since the members take the address of each
// one.
ZELK_SPARSE_KERNELS(s, float, sparse_single)
ZELK_SPARSE_KERNELS(d, double, sparse_double)
ZELK_SPARSE_KERNELS(c, zelk_complex_float, sparse_single_complex)
ZELK_SPARSE_KERNELS(z, zelk_complex_double, sparse_double_complex)
#undef ZELK_SPARSE_KERNELS

} // namespace zelk::ZELK_WIDTH
