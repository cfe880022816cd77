// Creation of handles over the caller's arrays. The element types differ by one code in the handle.
#include <utility>

#include "sparse/handle.h"

namespace zelk::ZELK_WIDTH {

// Wraps the caller's arrays in a new handle without copying them, so they have to outlive its use.
// CSR is created as BSR with blocks of size 1, and CSC as the CSR form of the transposed matrix,
// whose dimensions are swapped back afterwards; only COO has a path of its own. Arguments are
// checked before anything is allocated, and *out isn't touched when they are refused. The exported
// functions differ in the type code, and in whether the caller may give the number of entries and
// allow an empty matrix.
static bool known_base(int32_t indexing) { return indexing == 0 || indexing == 1; }

// The entries of a matrix whose caller gave no number.
static index_t count_entries(index_t rows, index_t base, const index_t *rows_start, const index_t *rows_end) {
  // With one array the last end less the base is the number: starts 1, 3, 4, 6 of three rows with
  // base 1 give 6 - 1 = 5. This reads rows_end[rows - 1], so there must be at least one row.
  // Separate arrays may leave gaps or share entries and are counted line by line; -1 from there
  // means that the number is too large for an index.
  return one_array(rows_start, rows_end) ? rows_end[rows - 1] - base : stored_entries(rows, rows_start, rows_end);
}

// rows, cols and nnz count blocks, not single values. A negative nnz asks for the entries to be
// counted, while any other is taken as given.
static sparse_status create_bsr(int32_t data_type, sparse_handle **out, int32_t indexing, int32_t block_layout,
                                index_t rows, index_t cols, index_t nnz, index_t block_size, index_t *rows_start,
                                index_t *rows_end, index_t *col_indx, void *values, bool allow_empty) {
  if (!out) return sparse_not_initialized;
  if (!known_base(indexing)) return sparse_invalid_value;
  if (block_layout != sparse_row_major && block_layout != sparse_column_major) return sparse_invalid_value;
  // False when rows_start is null, so this can be asked before the pointers are checked.
  const bool three_array = one_array(rows_start, rows_end);
  if (allow_empty && rows == 0 && cols == 0) {
    // An empty matrix has no arrays at all, and its block size may be 0.
    if (block_size < 0 || rows_start || rows_end || col_indx || values) return sparse_invalid_value;
    // Every negative number becomes -1, the one code for a number that isn't known yet.
    if (nnz < 0) nnz = -1;
  } else {
    if (rows < 1 || cols < 1 || block_size < 1) return sparse_invalid_value;
    if (!rows_start || !rows_end) return sparse_not_initialized;
    // The column indices may only be missing together with the values, and only when a single
    // array gives the bounds of the rows. That describes a matrix whose entries are still to come,
    // and its nnz becomes 0 unless the caller gave one, whatever the bounds say.
    if (!col_indx && (values || !three_array)) return sparse_not_initialized;
    if (nnz < 0) nnz = col_indx ? count_entries(rows, indexing, rows_start, rows_end) : 0;
  }

  sparse_handle *handle = alloc_handle(data_type);
  if (!handle) return sparse_alloc_failed;
  *out = handle;
  // Blocks of size 1 are plain entries, so such a matrix is kept as CSR. The block size 0 of an
  // empty matrix leaves it BSR.
  handle->format = block_size == 1 ? sparse_csr : sparse_bsr;
  handle->rows = rows;
  handle->cols = cols;
  sparse_matrix_data *m = alloc_matrix_data(is_complex_type(data_type));
  if (!m) return sparse_alloc_failed;
  m->rows = rows;
  m->cols = cols;
  m->nnz = nnz;
  m->base = indexing;
  m->block_size = block_size;
  // A single value has no order of its own, so for block size 1 the flag stays 0 and an export
  // reports row-major.
  m->block_col_major = block_layout == sparse_column_major && block_size != 1;
  // The arrays stay the caller's, and releasing the handle must leave them alone.
  m->owned = 0;
  m->three_array = three_array;
  m->rows_start = rows_start;
  m->rows_end = rows_end;
  m->col_indx = col_indx;
  m->values = values;
  handle->data = m;
  return sparse_success;
}

static sparse_status create_csr(int32_t data_type, sparse_handle **out, int32_t indexing, index_t rows, index_t cols,
                                index_t nnz, index_t *rows_start, index_t *rows_end, index_t *col_indx, void *values,
                                bool allow_empty) {
  return create_bsr(data_type, out, indexing, sparse_row_major, rows, cols, nnz, 1, rows_start, rows_end, col_indx,
                    values, allow_empty);
}

// The columns play the part of rows here, so the checks and the counting in create_bsr run over
// them.
static sparse_status create_csc(int32_t data_type, sparse_handle **out, int32_t indexing, index_t rows, index_t cols,
                                index_t nnz, index_t *cols_start, index_t *cols_end, index_t *row_indx, void *values,
                                bool allow_empty) {
  // For a matrix of 2 rows and 5 columns, create_csr gets 5 rows and 2 columns, and count_entries
  // finds the last end at cols_end[4].
  sparse_status status =
      create_csr(data_type, out, indexing, cols, rows, nnz, cols_start, cols_end, row_indx, values, allow_empty);
  // *out may not hold a complete handle after a failure, so nothing behind it is touched.
  if (status != sparse_success) return status;
  sparse_handle *handle = *out;
  handle->format = sparse_csc;
  std::swap(handle->rows, handle->cols);
  // Handle and record both keep the matrix's own dimensions. The function lines takes cols for
  // CSC, which gives 5 in the example above; without the swap it would give 2 and miss three
  // columns.
  std::swap(handle->data->rows, handle->data->cols);
  return sparse_success;
}

static sparse_status create_coo(int32_t data_type, sparse_handle **out, int32_t indexing, index_t rows, index_t cols,
                                index_t nnz, index_t *row_indx, index_t *col_indx, void *values, bool allow_empty) {
  if (!out) return sparse_not_initialized;
  if (!known_base(indexing)) return sparse_invalid_value;
  if (allow_empty && rows == 0 && cols == 0 && nnz == 0) {
    // Unlike a compressed matrix, an empty one here is told by an array.
    if (!row_indx && !col_indx && !values) return sparse_invalid_value;
  } else {
    // No array tells the number of entries in this format, so it can't be left open with -1 as in
    // the compressed ones.
    if (rows < 1 || cols < 1 || nnz < 1) return sparse_invalid_value;
    // Missing values are accepted: the indices alone describe a structure.
    if (!row_indx || !col_indx) return sparse_not_initialized;
  }

  sparse_handle *handle = alloc_handle(data_type);
  if (!handle) return sparse_alloc_failed;
  *out = handle;
  handle->format = sparse_coo;
  handle->rows = rows;
  handle->cols = cols;
  auto *coo = allocate_record<sparse_coo_data>();
  if (!coo) return sparse_alloc_failed;
  coo->rows = rows;
  coo->cols = cols;
  coo->nnz = nnz;
  coo->base = indexing;
  // Lets copies take the place of the caller's arrays. The record comes zeroed, so owned is 0 and
  // there are no index buffers yet.
  coo->copyable = 1;
  coo->row_indx = row_indx;
  coo->col_indx = col_indx;
  coo->values = values;
  handle->coo = coo;
  return sparse_success;
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

// The plain forms pass -1, which has the entries counted, and refuse empty matrices. The internal
// ones hand on the caller's nnz and allow_empty. Only here do the values have a type; behind it
// they are an untyped pointer with a code.
#define CREATORS(letter, T, data_type)                                                                                 \
  sparse_status ZELK_SPARSE(letter##_create_coo) ZELK_SPARSE_CREATE_COO(index_t, sparse_handle, T) {                   \
    return create_coo(data_type, out, indexing, rows, cols, nnz, row_indx, col_indx, values, false);                   \
  }                                                                                                                    \
  sparse_status ZELK_SPARSE(letter##_create_csr) ZELK_SPARSE_CREATE_CSR(index_t, sparse_handle, T) {                   \
    return create_csr(data_type, out, indexing, rows, cols, -1, rows_start, rows_end, col_indx, values, false);        \
  }                                                                                                                    \
  sparse_status ZELK_SPARSE(letter##_create_csc) ZELK_SPARSE_CREATE_CSC(index_t, sparse_handle, T) {                   \
    return create_csc(data_type, out, indexing, rows, cols, -1, cols_start, cols_end, row_indx, values, false);        \
  }                                                                                                                    \
  sparse_status ZELK_SPARSE(letter##_create_bsr) ZELK_SPARSE_CREATE_BSR(index_t, sparse_handle, T) {                   \
    return create_bsr(data_type, out, indexing, block_layout, rows, cols, -1, block_size, rows_start, rows_end,        \
                      col_indx, values, false);                                                                        \
  }                                                                                                                    \
  sparse_status ZELK_SPARSE(letter##_create_coo_internal) ZELK_SPARSE_CREATE_COO_INTERNAL(index_t, sparse_handle, T) { \
    return create_coo(data_type, out, indexing, rows, cols, nnz, row_indx, col_indx, values, allow_empty);             \
  }                                                                                                                    \
  sparse_status ZELK_SPARSE(letter##_create_csr_internal) ZELK_SPARSE_CREATE_CSR_INTERNAL(index_t, sparse_handle, T) { \
    return create_csr(data_type, out, indexing, rows, cols, nnz, rows_start, rows_end, col_indx, values, allow_empty); \
  }                                                                                                                    \
  sparse_status ZELK_SPARSE(letter##_create_csc_internal) ZELK_SPARSE_CREATE_CSC_INTERNAL(index_t, sparse_handle, T) { \
    return create_csc(data_type, out, indexing, rows, cols, nnz, cols_start, cols_end, row_indx, values, allow_empty); \
  }                                                                                                                    \
  sparse_status ZELK_SPARSE(letter##_create_bsr_internal) ZELK_SPARSE_CREATE_BSR_INTERNAL(index_t, sparse_handle, T) { \
    return create_bsr(data_type, out, indexing, block_layout, rows, cols, nnz, block_size, rows_start, rows_end,       \
                      col_indx, values, allow_empty);                                                                  \
  }

CREATORS(d, double, sparse_double)
CREATORS(s, float, sparse_single)
CREATORS(c, zelk_complex_float, sparse_single_complex)
CREATORS(z, zelk_complex_double, sparse_double_complex)
