// Drivers of products of two sparse matrices, over the kernels that work some rows of the result.
#include <cstring>

#include "core/sparse/forms.h"
#include "rounding/products.h"
#include "sparse/kernels.h"

namespace zelk::ZELK_WIDTH {

// The kernels use indices as they are stored: every array is displaced by the base of what it's indexed with. The rows
// of A alone are numbered from 0.

// ---- sparse results. The workspace is a marker for the columns of B. ----

static sparse_status set_workspace_len(index_t cols, int64_t *length) {
  *length = int64_t(cols) * int64_t(sizeof(index_t));
  return sparse_success;
}

// The length comes from set_workspace_len in bytes, one index for each column, computed in 64 bits
// so that a wide matrix doesn't overflow it.
static sparse_status allocate_workspace(int64_t length, void **workspace) {
  *workspace = allocate(length);
  if (!*workspace) return sparse_alloc_failed;
  // Bytes of 0xff make every marker -1, which is no row number, so no column counts as seen before
  // the first row is worked.
  std::memset(*workspace, 0xff, length);
  return sparse_success;
}

// First of the two passes: it finds how long each row of C is, so that the caller can allocate
// columns and values before finalize fills them. The counts turn into row pointers in place.
// Counts 2, 0 and 3 with base 1, for instance, become 1, 3, 3, 6. If that conversion fails the
// caller gets sparse_not_supported, and c_rows_start is of no use.
template <class T> static sparse_status compute_nnz(index_t rows, const csr_arrays<T> &a, const csr_arrays<T> &b,
                                                    index_t c_base, index_t *c_rows_start, void *workspace) {
  // An example of the displacement: if A has base 1, its stored column 1 means the first row of B,
  // so b.rows_start moves back by one and index 1 reads element 0. The columns of B are looked up
  // with B's own row pointers, and the marker with B's column numbers, so both of these move by
  // b.base.
  row_kernels<T>::count_spmm(0, rows, from_base(static_cast<index_t *>(workspace), b.base), a.rows_start, a.rows_end,
                             a.values, from_base(a.col_indx, a.base), from_base(b.rows_start, a.base),
                             from_base(b.rows_end, a.base), from_base(b.col_indx, b.base), c_rows_start);
  return counts_to_pointers(rows, c_base, c_rows_start) ? sparse_success : sparse_not_supported;
}

// Second pass. It needs the row pointers that compute_nnz left in c_rows_start, and fills columns,
// values or both, as the request and columns_present say.
template <class T> static sparse_status finalize(index_t rows, const csr_arrays<T> &a, const csr_arrays<T> &b,
                                                 index_t c_base, void *c_values, index_t *c_col_indx,
                                                 index_t *c_rows_start, bool columns_present, index_t mode,
                                                 void *workspace, int32_t request, const block_form &blocks) {
  const bool structure = structure_only(request);
  // The columns are the whole structure, so if they are there already nothing is left to do.
  if (structure && columns_present) return sparse_success;
  // Values are counted in numbers and not in blocks, so their displacement is the base times the
  // area: blocks of 3 x 3 with base 1 move the array back by 9.
  const int64_t area = blocks.area();
  // A request for the structure alone goes on to the plain kernels whatever the block size, since
  // the pattern of blocks is found just like that of single numbers. Blocks of size 1 go there,
  // too.
  if (!structure && blocks.size > 1) {
    // These mark by the columns of C.
    const auto fill = block_row_kernels<T>::spmm[blocks.a_by_columns][blocks.b_by_columns][columns_present];
    fill(0, mode, 0, rows, from_base(static_cast<index_t *>(workspace), c_base), a.rows_start, a.rows_end,
         from_base(a.values, a.base * area), from_base(a.col_indx, a.base), from_base(b.rows_start, a.base),
         from_base(b.rows_end, a.base), from_base(b.col_indx, b.base), from_base(b.values, b.base * area), b.base,
         c_base, c_rows_start, from_base(static_cast<T *>(c_values), c_base * area), from_base(c_col_indx, c_base),
         blocks.size);
    return sparse_success;
  }
  // Three cases: columns only, values for columns that are there already, or both at once.
  const auto fill = structure         ? row_kernels<T>::spmm_pattern
                    : columns_present ? row_kernels<T>::spmm_values
                                      : row_kernels<T>::spmm;
  fill(0, mode, 0, rows, from_base(static_cast<index_t *>(workspace), b.base), a.rows_start, a.rows_end,
       from_base(a.values, a.base), from_base(a.col_indx, a.base), from_base(b.rows_start, a.base),
       from_base(b.rows_end, a.base), from_base(b.col_indx, b.base), from_base(b.values, b.base), b.base, c_base,
       c_rows_start, from_base(static_cast<T *>(c_values), c_base), from_base(c_col_indx, c_base));
  return sparse_success;
}

// ---- dense results ----

template <class T> static sparse_status spmmd(index_t rows, index_t cols, const csr_arrays<T> &a,
                                              const csr_arrays<T> &b, T *c, int32_t layout, index_t ldc, T alpha,
                                              T beta, const block_form &blocks) {
  using kernels = row_kernels<T>;
  const bool by_rows = layout == sparse_row_major;
  // From here on height and width count numbers, while rows and cols count blocks: 2 block rows of
  // size 3 have height 6.
  const int64_t size = blocks.size, height = rows * size, width = cols * size;
  // The leading dimension has to span a full row of C when it is stored by rows, and a full column
  // otherwise.
  if (ldc < (by_rows ? width : height)) return sparse_invalid_value;
  const T one = number<T>(1);
  // This compares bits. A complex alpha whose imaginary part is -0 therefore counts as a scale,
  // and takes the kernels that multiply by alpha.
  const bool scales = std::memcmp(&alpha, &one, sizeof(T)) != 0;
  if (!by_rows) {
    // The kernels for columns only add.
    for (int64_t j = 0; j < width; ++j) {
      for (int64_t i = 0; i < height; ++i) {
        T *to = c + (j * ldc + i);
        // With a zero beta the old value isn't read, so a NaN in memory that was never set doesn't
        // get into the result. Numbers between height and ldc stay as they are.
        store(to, is_zero(beta) ? T{} : times(beta, load<T>(to)));
      }
    }
  }
  // Rows of B are found by A's stored column numbers, hence a.base here, and entries of B by its
  // own pointers, hence b.base.
  const index_t *b_start = from_base(b.rows_start, a.base), *b_end = from_base(b.rows_end, a.base),
                *b_cols = from_base(b.col_indx, b.base);
  const T *b_values = from_base(b.values, b.base * blocks.area());
  // A row of A without entries must reach its kernel as well: when C is stored by rows, this call
  // is what applies beta to the row.
  for (int64_t i = 0; i < rows; ++i) {
    const int64_t start = a.rows_start[i] - a.base;
    const index_t count = a.rows_end[i] - a.rows_start[i];
    const index_t *a_cols = a.col_indx + start;
    const T *a_values = a.values + start * blocks.area();
    // Kernels index this pointer with B's stored column numbers, so it lies b.base block columns
    // before the row. With size 2, ldc 10, base 1 and i = 3 it is (30 - 1) * 2 = 58 by rows, which
    // is row 6 less 2 numbers, and (3 - 10) * 2 = -14 by columns, which is row 6 less two columns
    // of 10.
    T *row = c + (by_rows ? i * ldc - b.base : i - b.base * int64_t(ldc)) * size;
    // Block kernels take alpha in every case; for single numbers there are separate kernels
    // without it. Those by columns get no beta, as it has been applied above.
    if (size > 1 && by_rows)
      block_row_kernels<T>::by_rows(count, a_cols, a_values, width, b.base, b_values, b_start, b_end, b_cols, row, beta,
                                    alpha, blocks.a_by_columns, blocks.b_by_columns, blocks.size, ldc);
    else if (size > 1)
      block_row_kernels<T>::by_columns(count, a_cols, a_values, b_values, b_start, b_end, b_cols, row, ldc, alpha,
                                       blocks.a_by_columns, blocks.b_by_columns, blocks.size);
    else if (by_rows && scales)
      kernels::by_rows_alpha(count, a_cols, a_values, cols, b.base, b_values, b_start, b_end, b_cols, row, beta, alpha);
    else if (by_rows)
      kernels::by_rows(count, a_cols, a_values, cols, b.base, b_values, b_start, b_end, b_cols, row, beta);
    else if (scales)
      kernels::by_columns_alpha(count, a_cols, a_values, b_values, b_start, b_end, b_cols, row, ldc, alpha);
    else
      kernels::by_columns(count, a_cols, a_values, b_values, b_start, b_end, b_cols, row, ldc);
  }
  return sparse_success;
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

#define GROUPS ZELK_CORE_GROUPS(a, b)

// Picks up its three names from the function it is expanded in, so it fits only the BSR drivers,
// which have these arguments.
#define BLOCKS                                                                                                         \
  block_form { block_size, a_col_major != 0, b_col_major != 0 }

// The length depends on the number of columns alone; the other arguments of the first function are
// ignored. For BSR these are columns of blocks.
#define WORKSPACE(format)                                                                                              \
  sparse_status ZELK_CORE_SPARSE(format##__g_n_spmm_set_workspace_len)(index_t, index_t cols, int32_t,                 \
                                                                       int64_t * length, index_t *) {                  \
    return set_workspace_len(cols, length);                                                                            \
  }                                                                                                                    \
  sparse_status ZELK_CORE_SPARSE(format##__g_n_spmm_allocate_workspace)(int64_t length, void **workspace) {            \
    return allocate_workspace(length, workspace);                                                                      \
  }
WORKSPACE(csr)
WORKSPACE(bsr)
sparse_status ZELK_CORE_SPARSE(csr__g_n_spmm_deallocate_workspace)(void **workspace) {
  // Takes the memory of either allocate function, as both get it in the same way.
  release(*workspace);
  return sparse_success;
}

// The last arguments of each function are those that only BSR has.
#define DRIVERS(letter, T, format, blocks, ...)                                                                        \
  sparse_status ZELK_CORE_SPARSE(letter##_##format##__g_n_spmm_compute_nnz)(                                           \
      index_t rows, index_t, GROUPS, index_t c_base, index_t * c_rows_start, index_t, void *workspace,                 \
      int32_t __VA_OPT__(, ) __VA_ARGS__) {                                                                            \
    return compute_nnz<T>(rows, ZELK_CORE_MATRIX(T, a), ZELK_CORE_MATRIX(T, b), c_base, c_rows_start, workspace);      \
  }                                                                                                                    \
  sparse_status ZELK_CORE_SPARSE(letter##_##format##__g_n_spmm_finalize)(                                              \
      index_t rows, index_t, GROUPS, index_t c_base, void *c_values, index_t *c_col_indx, index_t *c_rows_start,       \
      int32_t columns_present, index_t mode, void *workspace, int32_t request __VA_OPT__(, ) __VA_ARGS__) {            \
    return finalize<T>(rows, ZELK_CORE_MATRIX(T, a), ZELK_CORE_MATRIX(T, b), c_base, c_values, c_col_indx,             \
                       c_rows_start, columns_present, mode, workspace, request, blocks);                               \
  }                                                                                                                    \
  sparse_status ZELK_CORE_SPARSE(letter##_##format##_ng_n_spmmd)(index_t rows, index_t cols, GROUPS, T * c,            \
                                                                 int32_t layout, index_t ldc, T alpha,                 \
                                                                 T beta __VA_OPT__(, ) __VA_ARGS__) {                  \
    return spmmd<T>(rows, cols, ZELK_CORE_MATRIX(T, a), ZELK_CORE_MATRIX(T, b), c, layout, ldc, alpha, beta, blocks);  \
  }
// CSR passes no further arguments, and __VA_OPT__ then drops the comma before them. BSR adds
// three, which compute_nnz has no use for: hence the attributes.
#define BOTH_FORMATS(letter, T)                                                                                        \
  DRIVERS(letter, T, csr, block_form{})                                                                                \
  DRIVERS(letter, T, bsr, BLOCKS, [[maybe_unused]] index_t a_col_major, [[maybe_unused]] index_t b_col_major,          \
          [[maybe_unused]] index_t block_size)
// Each line defines six functions, three for each format.
BOTH_FORMATS(s, float)
BOTH_FORMATS(d, double)
BOTH_FORMATS(c, zelk_complex_float)
BOTH_FORMATS(z, zelk_complex_double)
