// A second handle with arrays of its own, the end of a handle, and access to its arrays.
#include "sparse/handle.h"

namespace zelk::ZELK_WIDTH {

// Gives a matrix a second handle that shares no arrays with the first, ends handles, and hands out
// a handle's arrays. For a copy, copy_handle checks the source, takes over its plain fields and
// leaves the record to copy_coo or copy_compressed. These duplicate the whole record first,
// pointers included, and then let own_arrays put copies in place of the source's arrays. Hints and
// prepared forms aren't taken along. The exports copy nothing: they return the pointers that the
// handle itself works with.
static bool copy_coo(const sparse_handle &source, sparse_handle &copy) {
  auto *coo = allocate_record<sparse_coo_data>();
  if (!coo) return false;
  *coo = *source.coo;
  // The assignment brought along the source's index buffers. Two records that own the same buffers
  // would both release them.
  coo->indices = nullptr;
  copy.coo = coo;
  if (own_arrays(source.data_type, *coo)) return true;
  // After a failure of own_arrays the record still points to the source's arrays, so the record
  // alone is released. That also clears the pointer, and destroy_handle finds no matrix in the
  // copy.
  release(copy.coo);
  return false;
}

static bool copy_compressed(const sparse_handle &source, sparse_handle &copy) {
  sparse_matrix_data *m = alloc_matrix_data(is_complex_type(source.data_type));
  if (!m) return false;
  // Keeps the pointers to the new side and optimization records, which the assignment of the
  // source's record would overwrite.
  const sparse_matrix_data empty = *m;
  *m = *source.data;
  m->copyable = 1;
  // The conjugated values belong to the source; conjugate_values can make them anew for the copy.
  m->conj_values = nullptr;
  m->side = empty.side;
  m->opt = empty.opt;
  // Attached before the arrays are copied, so that destroy_handle can reach the record and its
  // side and optimization data if that fails.
  copy.data = m;
  if (own_arrays(source.format, source.data_type, *m)) return true;
  // The array pointers are still the source's here. Without this, a copy of a handle that owns its
  // arrays would release them when it is destroyed.
  m->owned = 0;
  return false;
}

static sparse_status copy_handle(const sparse_handle *source, const sparse_descr &descr, sparse_handle **out) {
  if (!source || !out) return sparse_not_initialized;
  // The description has to be valid, but nothing in it changes the copy.
  if (!valid_descr(descr)) return sparse_invalid_value;
  // Has to come before any use of element_size, which takes the type as an index into a table of
  // four.
  if (!known_type(source->data_type)) return sparse_internal_error;
  // data and coo share their place in a union, so this covers both kinds of matrix.
  if (!source->data) return sparse_not_initialized;
  const bool coo = source->format == sparse_coo;
  // A matrix without lines or entries has nothing to copy.
  if (coo ? source->coo->nnz < 1 : lines(source->format, *source->data) < 1) return sparse_invalid_value;

  sparse_handle *copy = alloc_handle(source->data_type);
  if (!copy) return sparse_alloc_failed;
  // The format tells which member of the union is in use, so it's set before anything can fail and
  // lead to destroy_handle.
  copy->format = source->format;
  copy->memory_hint = source->memory_hint;
  copy->preset_word = source->preset_word;
  copy->rows = source->rows;
  copy->cols = source->cols;
  if (!(coo ? copy_coo(*source, *copy) : copy_compressed(*source, *copy))) {
    destroy_handle(copy);
    return sparse_alloc_failed;
  }
  *out = copy;
  return sparse_success;
}

template <class... P> static bool all_given(P *...pointers) { return (pointers && ...); }

static sparse_status export_coo ZELK_SPARSE_EXPORT_COO(index_t, sparse_handle, ) {
  if (!all_given(handle, indexing, rows, cols, nnz, row_indx, col_indx, values)) return sparse_not_initialized;
  // Checked before the first output is written: a call that fails leaves all the caller's
  // variables as they were.
  if (handle->format != sparse_coo) return sparse_invalid_value;
  const sparse_coo_data *coo = handle->coo;
  if (!coo) return sparse_internal_error;
  *indexing = int32_t(coo->base);
  *rows = coo->rows;
  *cols = coo->cols;
  *nnz = coo->nnz;
  *row_indx = coo->row_indx;
  *col_indx = coo->col_indx;
  *values = coo->values;
  return sparse_success;
}

// A CSR matrix also answers as BSR.
static sparse_status export_lines(int32_t format, const sparse_handle *handle, int32_t *indexing, int32_t *block_layout,
                                  index_t *rows, index_t *cols, index_t *block_size, index_t **lines_start,
                                  index_t **lines_end, index_t **indx, void **values) {
  if (!all_given(handle, indexing, block_layout, rows, cols, block_size, lines_start, lines_end, indx, values))
    return sparse_not_initialized;
  // create_bsr files 1 by 1 blocks under CSR, so a matrix created as BSR with block size 1 can
  // still be exported as BSR. The reverse doesn't hold: a BSR handle asked for as CSR gives
  // sparse_invalid_value.
  if (handle->format != format && !(format == sparse_bsr && handle->format == sparse_csr)) return sparse_invalid_value;
  const sparse_matrix_data *m = handle->data;
  if (!m) return sparse_internal_error;
  *indexing = int32_t(m->base);
  *block_layout = m->block_col_major ? sparse_column_major : sparse_row_major;
  *rows = m->rows;
  *cols = m->cols;
  *block_size = m->block_size;
  *lines_start = m->rows_start;
  *lines_end = m->rows_end;
  *indx = m->col_indx;
  *values = m->values;
  return sparse_success;
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

sparse_status ZELK_SPARSE(copy) ZELK_SPARSE_COPY(index_t, sparse_handle, ) { return copy_handle(source, descr, out); }

sparse_status ZELK_SPARSE(destroy) ZELK_SPARSE_OF_HANDLE(index_t, sparse_handle, ) { return destroy_handle(handle); }

// The CSR and CSC forms have no parameters for layout and block size. They pass local variables,
// since export_lines refuses null pointers, and drop what comes back. For CSC, rows_start and
// rows_end receive the bounds of the columns.
#define EXPORTS(letter)                                                                                                \
  sparse_status ZELK_SPARSE(letter##_export_coo) ZELK_SPARSE_EXPORT_COO(index_t, sparse_handle, ) {                    \
    return export_coo(handle, indexing, rows, cols, nnz, row_indx, col_indx, values);                                  \
  }                                                                                                                    \
  sparse_status ZELK_SPARSE(letter##_export_csr) ZELK_SPARSE_EXPORT_CSR(index_t, sparse_handle, ) {                    \
    int32_t layout;                                                                                                    \
    index_t size;                                                                                                      \
    return export_lines(sparse_csr, handle, indexing, &layout, rows, cols, &size, rows_start, rows_end, col_indx,      \
                        values);                                                                                       \
  }                                                                                                                    \
  sparse_status ZELK_SPARSE(letter##_export_csc) ZELK_SPARSE_EXPORT_CSR(index_t, sparse_handle, ) {                    \
    int32_t layout;                                                                                                    \
    index_t size;                                                                                                      \
    return export_lines(sparse_csc, handle, indexing, &layout, rows, cols, &size, rows_start, rows_end, col_indx,      \
                        values);                                                                                       \
  }                                                                                                                    \
  sparse_status ZELK_SPARSE(letter##_export_bsr) ZELK_SPARSE_EXPORT_BSR(index_t, sparse_handle, ) {                    \
    return export_lines(sparse_bsr, handle, indexing, block_layout, rows, cols, block_size, rows_start, rows_end,      \
                        col_indx, values);                                                                             \
  }

EXPORTS(d)
EXPORTS(s)
EXPORTS(c)
EXPORTS(z)
