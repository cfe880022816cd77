// Products of a sparse matrix with its own transpose, with and without a symmetric matrix between them. The core
// library does the arithmetic and makes the arrays of the result.
#include "core/zelk_core_sparse.h"

namespace zelk::ZELK_WIDTH {

// A and its transpose, which the core library takes conjugated for complex types, whatever the operation.
#define GROUPS                                                                                                         \
  m.rows, m.cols, m.base, m.values, m.col_indx, m.rows_start, m.rows_end, t.base, t_values, t.col_indx, t.rows_start,  \
      t.rows_end
// The base goes in by value and the arrays by address, so that the core library can put its own
// into the result.
#define ARRAYS c.base, &c.values, &c.col_indx, &c.rows_start

static sparse_status multiply_transposed(int32_t request, int32_t op, const sparse_handle &a, sparse_matrix_data &c) {
  static sparse_core_syrk *const csr[] = ZELK_CORE_SPARSE_BY_TYPE(csr__g_n_syrk);
  static sparse_core_bsr_syrk *const bsr[] = ZELK_CORE_SPARSE_BY_TYPE(bsr__g_n_syrk);
  const sparse_matrix_data &m = *a.data, &t = *a.data_t;
  const void *t_values = is_complex_type(a.data_type) ? t.conj_values : t.values;
  if (a.format == sparse_csr) return csr[a.data_type](request, op, GROUPS, ARRAYS);
  return bsr[a.data_type](request, op, GROUPS, ARRAYS, m.block_col_major, m.block_size);
}

// B goes along as a handle with its descriptor, not as loose arrays like A and its transpose. For
// blocks the layout of B is passed beside that of A, since the two may differ, while one size
// serves both.
static sparse_status multiply_triple(int32_t request, int32_t op, const sparse_handle &a, sparse_handle *b,
                                     const sparse_descr &descr, sparse_matrix_data &c) {
  static sparse_core_sypr *const csr[] = ZELK_CORE_SPARSE_BY_TYPE(csr__g_n_sypr);
  static sparse_core_bsr_sypr *const bsr[] = ZELK_CORE_SPARSE_BY_TYPE(bsr__g_n_sypr);
  const sparse_matrix_data &m = *a.data, &t = *a.data_t;
  const void *t_values = is_complex_type(a.data_type) ? t.conj_values : t.values;
  if (a.format == sparse_csr) return csr[a.data_type](request, op, GROUPS, &descr, b, ARRAYS);
  return bsr[a.data_type](request, op, GROUPS, &descr, b, ARRAYS, m.block_col_major, b->data->block_col_major,
                          m.block_size);
}

// op(A)·op(A)ᵀ without B, op(A)·B·op(A)ᵀ with it. *out changes only on success.
static sparse_status multiply(int32_t op, sparse_handle *a, sparse_handle *b, const sparse_descr &descr,
                              int32_t request, sparse_handle **out) {
  if (a->format != sparse_csr && a->format != sparse_bsr) return sparse_not_supported;
  const int32_t transposition = is_complex_type(a->data_type) ? sparse_conjugate_transposed : sparse_transposed;
  // Has to come before the products, which read a->data_t. Whatever goes wrong in it is reported
  // as an internal error.
  if (ZELK_CORE_SPARSE(transposeMatrix)(a, transposition) != sparse_success) return sparse_internal_error;
  // Also rules out a null b->data before the next line reads the block size.
  if (b && (!b->data || lacks(b->format, *b->data, b->data->col_indx))) return sparse_internal_error;
  if (b && a->data->block_size != b->data->block_size) return sparse_not_supported;

  // Stays null when the call goes on with the caller's handle, so the clean-ups below are aimed at
  // what this call made and not at the caller's result.
  sparse_handle *made = nullptr;
  if (continues_count(request)) {
    if (!*out || !(*out)->data) return sparse_alloc_failed;
    if (!(*out)->data->rows_start) return sparse_internal_error;
  } else {
    made = alloc_handle(a->data_type);
    if (made) made->data = alloc_matrix_data(is_complex_type(a->data_type));
    if (!made || !made->data) {
      destroy_handle(made);
      return sparse_alloc_failed;
    }
  }

  sparse_handle *c = made ? made : *out;
  const sparse_matrix_data &form = b ? *b->data : *a->data;
  // A working copy: the core library writes its pointers here, and *c->data takes them over on
  // success. After a failure the caller's struct still has its old fields.
  sparse_matrix_data result = *c->data;
  // Set before the call, because ARRAYS hands it over. With B the result takes B's base and block
  // layout, otherwise A's.
  result.base = form.base;
  const sparse_status status =
      b ? multiply_triple(request, op, *a, b, descr, result) : multiply_transposed(request, op, *a, result);
  if (status != sparse_success) {
    destroy_handle(made);
    return status;
  }
  // The result is square: for A with 3 rows and 5 columns, n is 3 as it is and 5 transposed.
  const index_t n = op == sparse_as_is ? a->rows : a->cols;
  result.core_word = 0;
  result.rows = result.cols = n;
  // The last row pointer less the base: 8 with base 1 gives 7 entries. Without row pointers the
  // number is -1.
  result.nnz = result.rows_start ? result.rows_start[n] - result.base : -1;
  result.block_size = form.block_size;
  result.block_col_major = form.block_col_major;
  result.owned = 1;
  result.three_array = 1;
  // Points into rows_start, one further on, so it is no array of its own.
  result.rows_end = result.rows_start ? result.rows_start + 1 : nullptr;
  // Conjugates kept from an earlier stage wouldn't belong to the new values.
  release(result.conj_values);
  *c->data = result;
  drop_prepared(*c);
  c->format = a->format;
  c->memory_hint = a->memory_hint;
  c->preset_word = a->preset_word;
  c->rows = c->cols = n;
  *out = c;
  return sparse_success;
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

sparse_status ZELK_SPARSE(syrk) ZELK_SPARSE_SYRK(index_t, sparse_handle, ) {
  if (!a || !c) return sparse_not_initialized;
  if (!known_operation(op_a)) return sparse_invalid_value;
  if (!known_type(a->data_type)) return sparse_internal_error;
  return multiply(op_a, a, nullptr, {}, sparse_full_product, c);
}

sparse_status ZELK_SPARSE(sypr) ZELK_SPARSE_SYPR(index_t, sparse_handle, ) {
  if (!a || !c || (!*c && continues_count(request))) return sparse_not_initialized;
  if (!known_operation(op_a) || !valid_descr(descr_b)) return sparse_invalid_value;
  if (descr_b.type == sparse_diagonal) {
    // A diagonal B is accepted as the identity alone, so the product is that of A and its
    // transpose, and b is dropped unread, null or not. Requests for just the structure are refused
    // on this path.
    if (descr_b.diag != sparse_unit || structure_only(request)) return sparse_not_supported;
    b = nullptr;
  } else {
    const bool symmetric = descr_b.type == sparse_symmetric || descr_b.type == sparse_hermitian;
    if (!symmetric || descr_b.fill == sparse_full || descr_b.diag == sparse_unit) return sparse_not_supported;
    // Tested this late because a unit diagonal needs no B, but ahead of the next line, which reads
    // it.
    if (!b) return sparse_not_initialized;
    if (a->format != b->format || a->data_type != b->data_type) return sparse_not_supported;
  }
  // Serves both branches and must precede multiply, where the type picks a function from a table.
  if (!known_type(a->data_type)) return sparse_internal_error;
  return multiply(op_a, a, b, descr_b, request, c);
}
