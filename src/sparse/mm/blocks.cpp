// The kernels of general BSR matrices times dense ones.
#include "sparse/mm/blocks.h"

using namespace zelk::ZELK_WIDTH;

// Wraps the raw arrays of a BSR matrix and two dense ones in views and hands block rows start to
// end to the product for the dense layout. Passing row_ptr and row_ptr + 1 as begins and ends
// makes block row i span row_ptr[i] to row_ptr[i + 1]. A block_size below 1 returns 0 before
// either product runs, so C stays as it was, without beta applied.
#define KERNEL(letter, T)                                                                                              \
  int64_t ZELK_SPARSE(letter##_bsr_ng_n_mm_rows) ZELK_SPARSE_MM_BLOCKS(index_t, , T) {                                 \
    (void)unused;                                                                                                      \
    const auto a = stored_blocks(values, col_indx, row_ptr, row_ptr + 1, base, block_size, blocks_by_columns != 0);    \
    if (block_size < 1) return 0;                                                                                      \
    if (dense_by_columns)                                                                                              \
      multiply_blocks_by_columns<T>(start, end, {a, {b, ldb}, {c, ldc, 0, n}}, {alpha, beta});                         \
    else                                                                                                               \
      multiply_blocks_by_rows<T>(start, end, {a, {b, ldb}, {c, ldc, 0, n}}, {alpha, beta});                            \
    return 0;                                                                                                          \
  }
// Each type listed needs its instances in blocks_by_rows.cpp and blocks_by_columns.cpp, as
// blocks.h only declares the templates.
KERNEL(s, float)
KERNEL(d, double)
KERNEL(c, zelk_complex_float)
KERNEL(z, zelk_complex_double)
