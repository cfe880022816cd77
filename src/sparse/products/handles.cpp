// Products of two sparse matrices, with a sparse and with a dense result. The core library does the arithmetic; here
// the operands are brought into one storage format and the result gets its arrays.
#include "core/zelk_core_sparse.h"
#include "rounding/products.h"

namespace zelk::ZELK_WIDTH {

// ---- operands ----

// op(matrix) in the storage format of the first operand.
struct operand {
  // Dimensions after op, so they can be the handle's own ones swapped.
  index_t rows, cols;
  const sparse_matrix_data *data;
  // Kept apart from data because they can be its conj_values instead.
  const void *values;
};

// Whether two matrices can be multiplied by a function for the element type.
static bool have_products(int32_t data_type, const sparse_handle &a, const sparse_handle &b) {
  const auto by_lines = [](int32_t format) { return format == sparse_csr || format == sparse_csc; };
  // CSR and CSC can be mixed, since the arrays of one are those of the other's transpose. Two COO
  // matrices pass as well, so do_sp2m and spmmd turn them away themselves.
  return a.data_type == data_type && b.data_type == data_type &&
         (a.format == b.format || (by_lines(a.format) && by_lines(b.format)));
}

// Both operands, in A's format. One of CSR and CSC read as the other is the transposed matrix.
static sparse_status prepare_operands(int32_t op_a, sparse_handle *a, int32_t op_b, sparse_handle *b, operand &left,
                                      operand &right) {
  const bool mixed = a->format != b->format, complex = is_complex_type(a->data_type);
  // With equal formats B is turned when op_b asks for it. With mixed ones it's the reverse: if A
  // is CSR and B is CSC, B's arrays read as CSR are Bᵀ, so B as it is needs the transposed arrays
  // and Bᵀ the stored ones.
  const bool b_is_turned = mixed ? op_b == sparse_as_is : op_b != sparse_as_is;
  // A and B may be one handle, so nothing is read before both are ready.
  if (op_a != sparse_as_is && ZELK_CORE_SPARSE(transposeMatrix)(a, op_a)) return sparse_internal_error;
  // In the mixed case op_b is sparse_as_is at this point, so the transposition has to be named
  // explicitly.
  if (b_is_turned && ZELK_CORE_SPARSE(transposeMatrix)(b, mixed ? int32_t(sparse_transposed) : op_b))
    return sparse_internal_error;
  const auto dimensions = [](const sparse_handle *h, int32_t op) {
    return op == sparse_as_is ? operand{h->rows, h->cols, nullptr, nullptr}
                              : operand{h->cols, h->rows, nullptr, nullptr};
  };
  left = dimensions(a, op_a);
  right = dimensions(b, op_b);
  // A's format is the common one, so A is turned only when op_a says so.
  left.data = op_a == sparse_as_is ? a->data : a->data_t;
  right.data = b_is_turned ? b->data_t : b->data;
  if (!left.data || !right.data) return sparse_internal_error;
  if (lacks(a->format, *left.data, left.data->col_indx) || lacks(b->format, *right.data, right.data->col_indx))
    return sparse_internal_error;
  // The core functions take a single block size for both operands.
  if (a->format == sparse_bsr && left.data->block_size != right.data->block_size) return sparse_not_supported;
  if (left.cols != right.rows) return sparse_invalid_value;

  // Bᴴ in the mixed case reads B's stored arrays, so no transposition has been asked for
  // conjugated values. They are added to B's own record, hence the lock.
  if (complex && mixed && op_b == sparse_conjugate_transposed) {
    const handle_lock lock(*b);
    if (!conjugate_values(b->format, b->data_type, *b->data)) return sparse_alloc_failed;
  }
  // For real types the conjugate is the matrix itself, so the plain values do.
  const auto values = [complex](const operand &x, int32_t op) {
    return complex && op == sparse_conjugate_transposed ? x.data->conj_values : x.data->values;
  };
  left.values = values(left, op_a);
  right.values = values(right, op_b);
  return sparse_success;
}

// Separate from prepare_operands, because requests that only count or only fill the structure
// don't need values.
static bool lack_values(const sparse_handle *a, const operand &left, const sparse_handle *b, const operand &right) {
  return lacks(a->format, *left.data, left.values) || lacks(b->format, *right.data, right.values);
}

// Five arguments, in the order in which the core functions take a sparse operand.
#define GROUP(x) (x).data->base, (x).values, (x).data->col_indx, (x).data->rows_start, (x).data->rows_end

// ---- a sparse result ----

static sparse_status do_sp2m_allocate_C_handle(int32_t data_type, const sparse_handle *a, const sparse_handle *b,
                                               sparse_handle **c) {
  if (!a->data || !b->data) return sparse_internal_error;
  // *c is set only at the end, so a failed call leaves it as it was.
  sparse_handle *handle = alloc_handle(data_type);
  if (!handle) return sparse_alloc_failed;
  handle->format = a->format;
  handle->memory_hint = a->memory_hint;
  handle->preset_word = a->preset_word;
  if (a->format == sparse_coo) {
    if (auto *coo = handle->coo = allocate_record<sparse_coo_data>()) {
      coo->nnz = -1;
      coo->base = a->coo->base & b->coo->base;
      coo->owned = coo->copyable = 1;
    }
  } else if (auto *m = handle->data = alloc_matrix_data(is_complex_type(data_type))) {
    // Not counted yet; lay_out puts in the real number.
    m->nnz = -1;
    // With bases of 0 and 1, the result counts from 1 only if both operands do.
    m->base = a->data->base & b->data->base;
    m->block_size = 1;
  }
  if (!handle->data) {
    destroy_handle(handle);
    return sparse_alloc_failed;
  }
  *c = handle;
  return sparse_success;
}

// The calls of one product, the same for all formats. A CSC result is the CSR form of its transpose, so the operands
// and the dimensions change places.
struct sp2m_product {
  int32_t format, data_type, request;
  operand left, right;
  index_t rows, cols; // rows that the result is stored by, and their length
  index_t a_col_major, b_col_major, block_size;
  index_t mode = 1;
  void *workspace = nullptr;

  // Has to run before count and finalize, which need the workspace as well as the mode that the
  // core library is handed here by address.
  sparse_status allocate_workspace() {
    int64_t length = 0;
    if (format == sparse_bsr) {
      ZELK_CORE_SPARSE(bsr__g_n_spmm_set_workspace_len)(rows, cols, request, &length, &mode);
      return ZELK_CORE_SPARSE(bsr__g_n_spmm_allocate_workspace)(length, &workspace);
    }
    ZELK_CORE_SPARSE(csr__g_n_spmm_set_workspace_len)(rows, cols, request, &length, &mode);
    return ZELK_CORE_SPARSE(csr__g_n_spmm_allocate_workspace)(length, &workspace);
  }

  // Fills c.rows_start, from which lay_out then takes the number of entries.
  sparse_status count(const sparse_matrix_data &c) const {
    static sparse_core_compute_nnz *const csr[] = ZELK_CORE_SPARSE_BY_TYPE(csr__g_n_spmm_compute_nnz);
    static sparse_core_bsr_compute_nnz *const bsr[] = ZELK_CORE_SPARSE_BY_TYPE(bsr__g_n_spmm_compute_nnz);
    if (format == sparse_bsr) {
      return bsr[data_type](rows, cols, GROUP(left), GROUP(right), c.base, c.rows_start, mode, workspace, request,
                            a_col_major, b_col_major, block_size);
    }
    return csr[data_type](rows, cols, GROUP(left), GROUP(right), c.base, c.rows_start, mode, workspace, request);
  }

  // Works on arrays that already exist, so lay_out has to come first. columns_present says that
  // c.col_indx is already filled.
  sparse_status finalize(const sparse_matrix_data &c, bool columns_present) const {
    static sparse_core_finalize *const csr[] = ZELK_CORE_SPARSE_BY_TYPE(csr__g_n_spmm_finalize);
    static sparse_core_bsr_finalize *const bsr[] = ZELK_CORE_SPARSE_BY_TYPE(bsr__g_n_spmm_finalize);
    if (format == sparse_bsr) {
      return bsr[data_type](rows, cols, GROUP(left), GROUP(right), c.base, c.values, c.col_indx, c.rows_start,
                            columns_present, mode, workspace, request, a_col_major, b_col_major, block_size);
    }
    return csr[data_type](rows, cols, GROUP(left), GROUP(right), c.base, c.values, c.col_indx, c.rows_start,
                          columns_present, mode, workspace, request);
  }
};

// The missing ones of C's column and value arrays.
static sparse_status allocate_entries(int32_t data_type, bool with_values, sparse_matrix_data &c) {
  const size_t nnz = c.nnz;
  // Remembered because a failure may release only the columns made here, not those that C already
  // had.
  const bool makes_columns = !c.col_indx;
  if (makes_columns) c.col_indx = allocate_array<index_t>(nnz);
  // entry_values makes room for whole blocks in BSR. Nothing is allocated after the values, so
  // only the columns may have to be released again.
  if (with_values && !c.values && c.col_indx) c.values = allocate(nnz * entry_values(c) * element_size(data_type));
  if (c.col_indx && (c.values || !with_values)) return sparse_success;
  if (makes_columns) release(c.col_indx);
  return sparse_alloc_failed;
}

// Counts the result, unless an earlier call has, and gives it its arrays. What a failed call has made is released.
static sparse_status lay_out(const sp2m_product &product, bool allocate_arrays, sparse_matrix_data &c) {
  // One more than the rows, for the end of the last one. The sum is formed as size_t, so it can't
  // overflow index_t.
  const size_t pointers = size_t(product.rows) + 1;
  const bool makes_pointers = !c.rows_start, with_values = !structure_only(product.request);
  if (makes_pointers) c.rows_start = allocate_zeros<index_t>(pointers);
  sparse_status status = c.rows_start ? sparse_success : sparse_alloc_failed;
  // A request that continues an earlier count reuses the row pointers already in c.rows_start.
  if (!status && !continues_count(product.request)) status = product.count(c);
  if (!status) {
    c.rows_end = c.rows_start + 1;
    // The last pointer is the end of the last row: with base 1 and pointers 1, 3, 6 there are 5
    // entries.
    c.nnz = c.rows_start[product.rows] - c.base;
    if (product.request != sparse_count) {
      if (allocate_arrays)
        status = allocate_entries(product.data_type, with_values, c);
      else if (c.nnz > 0 && (!c.col_indx || (with_values && !c.values)))
        status = sparse_internal_error;
    }
  }
  // Row pointers that C already had stay with it.
  if (status && makes_pointers) release(c.rows_start);
  return status;
}

// Checks the operands and the request, builds the new record as a copy, lays it out and fills it,
// then puts it into C. A return before the layout leaves C's record as it was, though transposed
// or conjugated arrays may have been added to A and B.
static sparse_status do_sp2m(int32_t data_type, int32_t op_a, sparse_handle *a, int32_t op_b, sparse_handle *b,
                             int32_t request, sparse_handle *c, bool allocate_arrays) {
  if (!have_products(data_type, *a, *b) || a->format < sparse_csr || a->format > sparse_bsr)
    return sparse_not_supported;
  operand left, right;
  if (sparse_status status = prepare_operands(op_a, a, op_b, b, left, right)) return status;
  if (!c->data) return sparse_internal_error;
  if (request < sparse_full_product || request > sparse_finalize_structure) return sparse_invalid_value;
  // Without the row pointers of an earlier count there is nothing to continue.
  if (continues_count(request) && !c->data->rows_start) return sparse_internal_error;
  const bool with_values = request != sparse_count && !structure_only(request);
  if (with_values && lack_values(a, left, b, right)) return sparse_internal_error;

  // The result takes shape in a copy of its record; C keeps what it has until the product is laid out.
  const bool keeps_arrays = continues_count(request) || !allocate_arrays, by_columns = a->format == sparse_csc;
  sparse_matrix_data result = *c->data;
  // A fresh product starts without arrays in the copy, so lay_out allocates new ones while C still
  // holds its old ones.
  if (!keeps_arrays) {
    result.rows_start = result.rows_end = result.col_indx = nullptr;
    result.values = nullptr;
  }
  result.core_word = 0;
  result.rows = left.rows;
  result.cols = right.cols;
  result.block_size = left.data->block_size;
  // The result's blocks lie by columns only if those of both operands do.
  result.block_col_major = left.data->block_col_major & right.data->block_col_major;
  result.owned = 1;
  result.three_array = 1;
  // Conjugated values would belong to the old values; the old array itself is released further
  // down.
  result.conj_values = nullptr;

  // The operands swap for CSC, but the two col_major flags needn't: only the BSR calls take them.
  sp2m_product product = {.format = a->format,
                          .data_type = a->data_type,
                          .request = request,
                          .left = by_columns ? right : left,
                          .right = by_columns ? left : right,
                          .rows = by_columns ? right.cols : left.rows,
                          .cols = by_columns ? left.rows : right.cols,
                          .a_col_major = left.data->block_col_major,
                          .b_col_major = right.data->block_col_major,
                          .block_size = result.block_size};
  if (sparse_status status = product.allocate_workspace()) return status;
  // Columns that C had before were written by an earlier call, but for those that the caller brings.
  const bool columns_present = allocate_arrays && result.col_indx;
  // columns_present has to be settled before this call, because afterwards result.col_indx can be
  // a new array that nobody has filled.
  sparse_status status = lay_out(product, allocate_arrays, result);
  if (!status) {
    if (request != sparse_count) status = product.finalize(result, columns_present);
    // The arrays belong to C now, also when they couldn't be filled.
    if (!keeps_arrays && c->data->owned && !c->data->shared) free_arrays(*c->data);
    // Has to happen before the record is overwritten, since the copy no longer points to this
    // array.
    release(c->data->conj_values);
    *c->data = result;
    drop_prepared(*c);
    // C can be a handle that held something else, so it takes over A's type, format and hints
    // along with the new dimensions.
    c->data_type = a->data_type;
    c->format = a->format;
    c->memory_hint = a->memory_hint;
    c->preset_word = a->preset_word;
    c->rows = result.rows;
    c->cols = result.cols;
  }
  // Reached after a failed layout or finalize too, so the workspace doesn't outlive the call.
  ZELK_CORE_SPARSE(csr__g_n_spmm_deallocate_workspace)(&product.workspace);
  return status;
}

static sparse_status sp2m(int32_t op_a, sparse_handle *a, int32_t op_b, sparse_handle *b, int32_t request,
                          sparse_handle **c) {
  if (!have_products(a->data_type, *a, *b)) return sparse_not_supported;
  // The type picks the core function from a table, so an unknown one must stop before that.
  if (!known_type(a->data_type)) return sparse_internal_error;
  // Only the first call of a sequence makes a handle; later ones go on with the one in *c.
  if (!continues_count(request)) {
    if (sparse_status status = do_sp2m_allocate_C_handle(a->data_type, a, b, c)) return status;
  }
  return do_sp2m(a->data_type, op_a, a, op_b, b, request, *c, true);
}

// Sets C up for arrays that it doesn't own. Formats outside the range from COO to BSR are left
// alone and still count as success.
static sparse_status update_C(const sparse_handle *a, const sparse_handle *b, sparse_handle *c) {
  if (c->format < sparse_coo || c->format > sparse_bsr) return sparse_success;
  if (!a->data || !b->data || !c->data) return sparse_not_initialized;
  if (c->format == sparse_coo) {
    c->coo->base = a->coo->base & b->coo->base;
    c->coo->owned = 0;
  } else {
    c->data->base = a->data->base & b->data->base;
    c->data->owned = 0;
    c->data->three_array = 1;
  }
  return sparse_success;
}

// ---- a dense result ----

template <class T> static sparse_status spmmd(int32_t data_type, int32_t op_a, sparse_handle *a, sparse_handle *b,
                                              int32_t layout, T *c, index_t ldc, sparse_core_spmmd<T> *csr,
                                              sparse_core_bsr_spmmd<T> *bsr) {
  if (!a || !b || !c) return sparse_not_initialized;
  if (!known_operation(op_a) || (layout != sparse_row_major && layout != sparse_column_major) || ldc < 0)
    return sparse_invalid_value;
  if (!have_products(data_type, *a, *b) || a->format == sparse_coo) return sparse_not_supported;
  operand left, right;
  if (sparse_status status = prepare_operands(op_a, a, sparse_as_is, b, left, right)) return status;
  if (lack_values(a, left, b, right)) return sparse_internal_error;
  const T one = number<T>(1), zero = {};
  if (a->format == sparse_csr) return csr(left.rows, right.cols, GROUP(left), GROUP(right), c, layout, ldc, one, zero);
  if (a->format == sparse_csc) {
    // The transposed result in the other layout is the result itself.
    const int32_t other_layout = sparse_row_major + sparse_column_major - layout;
    // AB by columns is BᵀAᵀ by rows, hence the swapped operands and dimensions. Subtracting a
    // layout from the sum of both constants gives the other one.
    return csr(right.cols, left.rows, GROUP(right), GROUP(left), c, other_layout, ldc, one, zero);
  }
  // Blocks by rows go with indices from 0, blocks by columns with indices from 1.
  if (left.data->block_col_major != left.data->base || right.data->block_col_major != right.data->base)
    return sparse_not_supported;
  return bsr(left.rows, right.cols, GROUP(left), GROUP(right), c, layout, ldc, one, zero, left.data->block_col_major,
             right.data->block_col_major, left.data->block_size);
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

sparse_status ZELK_SPARSE(sp2m) ZELK_SPARSE_SP2M(index_t, sparse_handle, ) {
  if (!a || !b || !c) return sparse_not_initialized;
  // A continued request works on the handle of an earlier call, so *c must already be set.
  if (continues_count(request) && !*c) return sparse_not_initialized;
  if (!known_operation(op_a) || !known_operation(op_b)) return sparse_invalid_value;
  if (descr_a.type != sparse_general || descr_b.type != sparse_general) return sparse_not_supported;
  return sp2m(op_a, a, op_b, b, request, c);
}

sparse_status ZELK_SPARSE(spmm) ZELK_SPARSE_SPMM(index_t, sparse_handle, ) {
  if (!a || !b || !c) return sparse_not_initialized;
  if (!known_operation(op_a)) return sparse_invalid_value;
  // The same as sp2m with B as it is and the whole product done in one call.
  return sp2m(op_a, a, sparse_as_is, b, sparse_full_product, c);
}

// Gives the steps of sp2m singly for one element type, so a caller can bring C's arrays and pass
// allocate_arrays as false. do_sp2m and spmmd refuse handles of another type with
// sparse_not_supported.
#define PRODUCTS(letter, T, data_type)                                                                                 \
  sparse_status ZELK_SPARSE(letter##_do_sp2m_allocate_C_handle) ZELK_SPARSE_SP2M_ALLOCATE(index_t, sparse_handle, ) {  \
    (void)op_a, (void)descr_a, (void)op_b, (void)descr_b;                                                              \
    return do_sp2m_allocate_C_handle(data_type, a, b, c);                                                              \
  }                                                                                                                    \
  sparse_status ZELK_SPARSE(letter##_do_sp2m) ZELK_SPARSE_SP2M_PRODUCT(index_t, sparse_handle, ) {                     \
    (void)descr_a, (void)descr_b;                                                                                      \
    return do_sp2m(data_type, op_a, a, op_b, b, request, c, allocate_arrays);                                          \
  }                                                                                                                    \
  sparse_status ZELK_SPARSE(letter##_update_C_handle_data_for_matmat) ZELK_SPARSE_UPDATE_C(index_t, sparse_handle, ) { \
    return update_C(a, b, c);                                                                                          \
  }                                                                                                                    \
  sparse_status ZELK_SPARSE(letter##_spmmd) ZELK_SPARSE_SPMMD(index_t, sparse_handle, T) {                             \
    return spmmd<T>(data_type, op_a, a, b, layout, c, ldc, ZELK_CORE_SPARSE(letter##_csr_ng_n_spmmd),                  \
                    ZELK_CORE_SPARSE(letter##_bsr_ng_n_spmmd));                                                        \
  }

PRODUCTS(d, double, sparse_double)
PRODUCTS(s, float, sparse_single)
PRODUCTS(c, zelk_complex_float, sparse_single_complex)
PRODUCTS(z, zelk_complex_double, sparse_double_complex)
