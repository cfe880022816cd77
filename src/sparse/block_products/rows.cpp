// Rows of a sparse product of two sparse block matrices.
#include "sparse/block_products/multiply.h"
#include "sparse/products/merged_rows.h"
#include "zelk_avx2/sparse_product.h"

using namespace zelk::ZELK_WIDTH;

// Makes one kernel. The last three arguments say whether A, B and C lie by columns. The marker
// array is numbered as C's columns are, so the pointer is moved by the difference of the bases:
// with b_base 1 and c_base 0, B's column 1 marks marker[0]. block_entries looks up the block
// functions once for the whole call, by block size and case, and fill_rows() then works through
// the rows with them.
#define KERNEL(letter, T, name, what, ...)                                                                             \
  void ZELK_SPARSE(letter##_bsr__g_n_spmm_notr_row_##name) ZELK_SPARSE_BLOCK_SPMM(index_t, , T) {                      \
    (void)reserved, (void)mode;                                                                                        \
    /* The walk marks by B's columns. */                                                                               \
    index_t *const marks = marker + (c_base - b_base);                                                                 \
    fill_rows<zelk::fill::what, false, true>(                                                                          \
        {row_begin, row_end, marks, a_rows_start, a_rows_end, a_col_indx, b_rows_start, b_rows_end, b_col_indx},       \
        zelk::block_entries<T>(                                                                                        \
            {zelk::block_use::product, __VA_ARGS__, zelk::fill::what == zelk::fill::values, wide_index}, block_size,   \
            a_values, b_values, c_values),                                                                             \
        c_base - b_base, c_row_ptr, c_col_indx);                                                                       \
  }
// Each layout gives two kernels: one that fills structure and values, and one for values alone.
// The second sets values_alone, on which the order of the sums can depend, so the two may round
// differently.
#define FORMS(letter, T, letters, ...)                                                                                 \
  KERNEL(letter, T, letters, both, __VA_ARGS__)                                                                        \
  KERNEL(letter, T, letters##_values, values, __VA_ARGS__)
// Whether the blocks of A, B and C are stored by columns.
#define KERNELS(letter, T)                                                                                             \
  FORMS(letter, T, ccc, true, true, true)                                                                              \
  FORMS(letter, T, crr, true, false, false)                                                                            \
  FORMS(letter, T, rcr, false, true, false)                                                                            \
  FORMS(letter, T, rrr, false, false, false)

// Eight kernels for each type: four layouts, twice each. C lies by columns only where both A and B
// do, as find_small_functions() also takes it for this product.
KERNELS(s, float)
KERNELS(d, double)
KERNELS(c, zelk_complex_float)
KERNELS(z, zelk_complex_double)
