// One block row of the product of two sparse block matrices, added to a dense one.
#include "sparse/block_products/dense.h"

#include "rounding/scaling.h"
#include "simd/width.h"
#include "zelk_avx2/sparse_product.h"

namespace zelk::ZELK_WIDTH {

// B, whose blocks are taken in groups as long as there are enough in a row.
template <class T> struct block_rows {
  // Blocks lie one behind the other, size * size elements each, so block p starts at values + p *
  // size * size.
  const T *values;
  // Block row r holds the blocks from start[r] up to, but not including, end[r]. The numbers in
  // col_indx count block columns, not elements.
  const index_t *start, *end, *col_indx;
};

template <class T> static void add_block_row(index_t nnz, const index_t *a_col_indx, const T *a_values,
                                             const block_rows<T> &b, const dense_place<T> &c, T alpha, int64_t size,
                                             bool a_by_columns, bool b_by_columns) {
  if (size < 1) return;
  // Double complex kernels with 32-bit indices take column-major blocks by rows as they take them by columns.
  const bool alike = !wide_index && std::is_same_v<T, zelk_complex_double> && !c.by_columns && b_by_columns;
  // Where this holds, B's blocks go in longer groups, and the columns within a block have no
  // eights of their own.
  const bool many = is_complex<T> && (c.by_columns || alike);
  // The way from one block column of C to the next is `size` whole columns of ld elements, or
  // `size` neighbours in a row.
  const int64_t group = !many ? 2 : is_single<T> ? 8 : 4, to_next = c.by_columns ? size * c.ld : size;
  for (index_t i = 0; i < nnz; ++i) {
    const index_t begin = b.start[a_col_indx[i]], count = b.end[a_col_indx[i]] - begin;
    for (index_t k = 0; k < count; ++k) {
      // Widened before the addition, so that a position isn't held to 32 bits where index_t is.
      const int64_t p = int64_t(begin) + k;
      // Whole groups come first: of 7 blocks in groups of 4, k = 0 to 3 are grouped and 4 to 6 are
      // not. Of 3 blocks none is.
      add_block_product(a_values + i * size * size, b.values + p * size * size,
                        {c.at + b.col_indx[p] * to_next, c.ld, c.by_columns}, alpha,
                        {size, a_by_columns, b_by_columns, !many, k < count / group * group});
    }
  }
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

#define ADD_ROW(T, by_columns)                                                                                         \
  add_block_row<T>(nnz, a_col_indx, a_values, {b_values, b_rows_start, b_rows_end, b_col_indx}, {c, ldc, by_columns},  \
                   alpha, block_size, a_col_major, b_col_major)

// Only the form by rows scales C. It must do so before ADD_ROW, which adds to what C then holds:
// in each row of the block, ncols elements from column first_col * block_size on.
#define KERNELS(letter, T)                                                                                             \
  int64_t ZELK_SPARSE(letter##_bsr_ng_n_spmmd_f_ker) ZELK_SPARSE_BLOCK_SPMMD_F(index_t, , T) {                         \
    ADD_ROW(T, true);                                                                                                  \
    return 0;                                                                                                          \
  }                                                                                                                    \
  int64_t ZELK_SPARSE(letter##_bsr_ng_n_spmmd_c_ker) ZELK_SPARSE_BLOCK_SPMMD_C(index_t, , T) {                         \
    for (int64_t r = 0; r < block_size; ++r)                                                                           \
      zelk::scale_all(ncols, beta, c + (r * ldc + int64_t(first_col) * block_size));                                   \
    ADD_ROW(T, false);                                                                                                 \
    return 0;                                                                                                          \
  }

KERNELS(s, float)
KERNELS(d, double)
KERNELS(c, zelk_complex_float)
KERNELS(z, zelk_complex_double)
