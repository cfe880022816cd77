// Rows of the upper block triangle of A·B·R and of A·R.
#include "sparse/block_products/multiply.h"
#include "sparse/products/upper_rows.h"
#include "zelk_avx2/sparse_product.h"

using namespace zelk::ZELK_WIDTH;
using zelk::block_entries, zelk::block_use;

// Pastes the prefix onto four names, so ROWS(a) becomes { a_base, a_col_indx, a_rows_start,
// a_rows_end }. The order is that of the members it initialises, and all four names must be in
// scope where it is used. Rows have separate start and end arrays here, while C gets by with
// c_row_ptr.
#define ROWS(x)                                                                                                        \
  { x##_base, x##_col_indx, x##_rows_start, x##_rows_end }

// `outer` says whether the blocks of A and R are stored by columns, `inner` those of B and C. Between the products they
// lie as in C, which spares the second one turning them.
#define SYPR(letter, T, name, what, outer, inner)                                                                      \
  void ZELK_SPARSE(letter##_bsr__g_n_sypr_notr_##name) ZELK_SPARSE_BLOCK_SYPR(index_t, , T) {                          \
    constexpr bool values_alone = zelk::fill::what == zelk::fill::values;                                              \
    fill_sypr<zelk::fill::what>(                                                                                       \
        marker, mid_cols, r_skip, row_begin, row_end, ROWS(a), ROWS(b), ROWS(r),                                       \
        block_entries<T>({block_use::middle, outer, inner, inner, values_alone, wide_index}, block_size, a_values,     \
                         b_values, mid_values),                                                                        \
        block_entries<T>({block_use::middle_at_last, inner, outer, inner, values_alone, wide_index}, block_size,       \
                         mid_values, r_values, c_values),                                                              \
        {c_base, c_col_indx, c_row_ptr});                                                                              \
  }
// Two kernels for each pair of layouts: with `cr` the suffixes are cr, which fills `both`, and
// cr_values, which fills `values`. Only the latter sets values_alone, and it does so for both
// products alike.
#define FORMS(letter, T, letters, outer, inner)                                                                        \
  SYPR(letter, T, letters, both, outer, inner)                                                                         \
  SYPR(letter, T, letters##_values, values, outer, inner)

// A single product, so there are no mid_values to hand on. One flag serves A, R and C together, so
// mixed layouts can't be expressed here.
#define SYRK(letter, T, letters, by_columns)                                                                           \
  void ZELK_SPARSE(letter##_bsr__g_n_syrk_notr_##letters) ZELK_SPARSE_BLOCK_SYRK(index_t, , T) {                       \
    fill_syrk<true>(marker, r_skip, row_begin, row_end, ROWS(a), ROWS(r),                                              \
                    block_entries<T>({block_use::transposed, by_columns, by_columns, by_columns, false, wide_index},   \
                                     block_size, a_values, r_values, c_values),                                        \
                    {c_base, c_col_indx, c_row_ptr});                                                                  \
  }

// The first letter of a suffix stands for `outer`, the second for `inner`, with c for true. The
// flags alone choose the layout, so letters and flags must be changed together. For cr the first
// product gets true, false, false and the second false, true, false: the third flag of the first
// is the first flag of the second, as mid_values passes between them.
#define KERNELS(letter, T)                                                                                             \
  FORMS(letter, T, cc, true, true)                                                                                     \
  FORMS(letter, T, cr, true, false)                                                                                    \
  FORMS(letter, T, rc, false, true)                                                                                    \
  FORMS(letter, T, rr, false, false)                                                                                   \
  SYRK(letter, T, cc, true)                                                                                            \
  SYRK(letter, T, rr, false)

// Each line defines ten functions, eight from FORMS and two from SYRK. The letter only enters
// their names; T sets the element type.
KERNELS(s, float)
KERNELS(d, double)
KERNELS(c, zelk_complex_float)
KERNELS(z, zelk_complex_double)
