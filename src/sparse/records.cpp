// Allocation and release of a handle's records.
#include <cstring>

#include "simd/element.h"
#include "sparse/handle.h"

namespace zelk::ZELK_WIDTH {

// No bytes are asked for as one byte, so that a null result can be read as failure. copy_array
// depends on this for empty matrices.
void *allocate(size_t bytes) { return zelk_serv_malloc(bytes ? bytes : 1, 4096); }

void *allocate_zeroed(size_t bytes) {
  void *block = allocate(bytes);
  if (block) std::memset(block, 0, bytes);
  return block;
}

// Tests just the fields that matter to the type: a general matrix passes with anything in fill and
// diag, a diagonal one needs only a valid diag. The range test on fill needs its values to stay
// consecutive from sparse_lower to sparse_full.
bool valid_descr(const sparse_descr &descr) {
  const bool fill = descr.fill >= sparse_lower && descr.fill <= sparse_full;
  const bool diag = descr.diag == sparse_non_unit || descr.diag == sparse_unit;
  switch (descr.type) {
  case sparse_general:
    return true;
  case sparse_symmetric:
  case sparse_hermitian:
  case sparse_triangular:
  case sparse_block_triangular:
    return fill && diag;
  case sparse_diagonal:
  case sparse_block_diagonal:
    return diag;
  default:
    return false;
  }
}

// Length that the column and value arrays must have, found as the furthest end of a line. Gaps
// between lines count, unlike in stored_entries: with base 0, starts {0, 5} and ends {2, 8} give 8
// here and 5 there. No lines give 0.
index_t extent(int32_t format, const sparse_matrix_data &m) {
  // The lines may lie in any order.
  index_t end = m.base;
  for (index_t i = 0; i < lines(format, m); ++i) {
    // The end of an empty line may point anywhere, so it must not count.
    if (m.rows_start[i] < m.rows_end[i] && m.rows_end[i] > end) end = m.rows_end[i];
  }
  return end - m.base;
}

// Adds up the lengths of the lines; a start at or behind its end counts as nothing. A sum that
// doesn't fit index_t gives -1, which callers must tell from a count.
index_t stored_entries(index_t lines, const index_t *rows_start, const index_t *rows_end) {
  index_t count = 0;
  for (index_t i = 0; i < lines; ++i) {
    if (rows_start[i] < rows_end[i] && __builtin_add_overflow(count, rows_end[i] - rows_start[i], &count)) return -1;
  }
  return count;
}

// Whether an array could be copied, or wasn't there.
template <class P> static bool copy_array(P *&copy, const P *source, size_t bytes) {
  // Success without a copy: the target keeps the null that own_arrays put there.
  if (!source) return true;
  copy = static_cast<P *>(allocate(bytes));
  if (copy) std::memcpy(static_cast<void *>(copy), source, bytes);
  return copy;
}

static void free_arrays(sparse_coo_data &coo) {
  release(coo.row_indx);
  release(coo.col_indx);
  release(coo.values);
}

void free_arrays(sparse_matrix_data &m) {
  // When the ends lie in the array of the starts, as own_arrays lays them out for three arrays,
  // they have no allocation of their own to free. The test needs both pointers and so comes before
  // rows_start is released.
  if (!one_array(m.rows_start, m.rows_end)) release(m.rows_end);
  m.rows_end = nullptr;
  release(m.rows_start);
  release(m.col_indx);
  release(m.values);
}

bool own_arrays(int32_t data_type, sparse_coo_data &coo) {
  // Source of the copies, and the state to go back to if one of them fails.
  const sparse_coo_data from = coo;
  const size_t count = from.nnz;
  // With the borrowed pointers gone, free_arrays meets only copies made here after a failure, not
  // the caller's arrays.
  coo.row_indx = coo.col_indx = nullptr;
  coo.values = nullptr;
  coo.owned = 1;
  coo.shared = 0;
  if (copy_array(coo.row_indx, from.row_indx, count * sizeof(index_t)) &&
      copy_array(coo.col_indx, from.col_indx, count * sizeof(index_t)) &&
      copy_array(coo.values, from.values, count * element_size(data_type)))
    return true;
  free_arrays(coo);
  coo = from;
  return false;
}

bool own_arrays(int32_t format, int32_t data_type, sparse_matrix_data &m) {
  const sparse_matrix_data from = m;
  // The copy spans the whole extent, gaps included, so the line pointers and the base hold for it
  // unchanged. nnz then counts the gaps too.
  const size_t n = lines(format, from), count = extent(format, from);
  m.rows_start = m.rows_end = m.col_indx = nullptr;
  m.values = nullptr;
  m.nnz = index_t(count);
  m.owned = 1;
  m.shared = 0;
  bool copied = copy_array(m.rows_start, from.rows_start, (n + (from.three_array ? 1 : 0)) * sizeof(index_t));
  if (from.three_array)
    m.rows_end = copied ? m.rows_start + 1 : nullptr;
  else
    copied = copied && copy_array(m.rows_end, from.rows_end, n * sizeof(index_t));
  if (copied && copy_array(m.col_indx, from.col_indx, count * sizeof(index_t)) &&
      copy_array(m.values, from.values, count * entry_values(from) * element_size(data_type)))
    return true;
  // m must still hold the copies here; once the old pointers are back, this would free the
  // caller's arrays.
  free_arrays(m);
  m = from;
  return false;
}

template <class T> static bool conjugate_values(size_t count, sparse_matrix_data &m) {
  const auto *values = anywhere(static_cast<const T *>(m.values));
  const auto conjugated = [&](size_t i) {
    const T x = values[i];
    return T{x.re, -x.im};
  };
  // Compares bytes, since by value a NaN would differ from itself and -0.0 would equal 0.0.
  const auto is_right = [&](size_t i) {
    const T want = conjugated(i);
    return !std::memcmp(static_cast<const T *>(m.conj_values) + i, &want, sizeof(T));
  };
  // An array that is still right stays where it is. The search ends at the first element that
  // isn't.
  size_t right = 0;
  while (m.conj_values && right < count && is_right(right)) ++right;
  if (m.conj_values && right == count) return true;
  T *conj = allocate_array<T>(count);
  if (!conj) return false;
  for (size_t i = 0; i < count; ++i) conj[i] = conjugated(i);
  // The old array goes only when the new one is filled, so a failed allocation leaves m as it was.
  release(m.conj_values);
  m.conj_values = conj;
  return true;
}

bool conjugate_values(int32_t format, int32_t data_type, sparse_matrix_data &m) {
  const size_t count = extent(format, m) * entry_values(m);
  if (!m.values && count > 0) return false;
  // Whatever isn't double complex is read as single complex, so real types must not get here.
  return data_type == sparse_double_complex ? conjugate_values<zelk_complex_double>(count, m)
                                            : conjugate_values<zelk_complex_float>(count, m);
}

sparse_handle *alloc_handle(int32_t data_type) {
  auto *handle = allocate_record<sparse_handle>();
  if (!handle) return nullptr;
  handle->data_type = data_type;
  handle->format = sparse_csr;
  handle->memory_hint = sparse_copy_arrays;
  handle->preset_word = 2;
  return handle;
}

sparse_matrix_data *alloc_matrix_data(bool complex) {
  auto *m = allocate_record<sparse_matrix_data>();
  if (!m) return nullptr;
  m->copyable = 1;
  // The failed record is passed by reference and has to come back null, since the next test and
  // the result rely on it.
  if (!complete_records(*m, complex)) free_matrix_data(m);
  if (m) m->owned = 1;
  return m;
}

// Allocates only what is missing, so a second call on a complete record changes nothing. It fails
// without side or opt, but leaves in m what it did get, for the caller to free.
bool complete_records(sparse_matrix_data &m, bool complex) {
  if (!m.side && (m.side = allocate_record<sparse_matrix_side>())) {
    // Readers cope without these three.
    m.side->owns_diag_arrays = 1;
    m.side->indices = allocate_record<sparse_index_buffers>();
    m.side->diag = allocate_record<sparse_diag_data>();
    if (complex) m.side->diag2 = allocate_record<sparse_diag_data>();
  }
  if (!m.opt) m.opt = allocate_record<sparse_opt_data>();
  return m.side && m.opt;
}

// Releases what the side record holds, but not its own records.
static void clear_side(sparse_matrix_side &side) {
  // Pointers are cleared even where the buffers belong to someone else. A second pass, as
  // free_matrix_data makes through free_matrix_side, then finds only nulls.
  const auto clear = [](auto *record, bool owns) {
    if (!record) return;
    for (void *&buffer : record->buffers) {
      if (owns) release(buffer);
      buffer = nullptr;
    }
  };
  clear(side.indices, true);
  clear(side.diag, side.owns_diag_arrays == 1);
  clear(side.diag2, side.owns_diag_arrays == 1);
}

void free_matrix_side(sparse_matrix_side *&side) {
  if (!side) return;
  // The buffers are reached through the records, so they go first.
  clear_side(*side);
  release(side->indices);
  release(side->diag);
  release(side->diag2);
  release(side);
}

void free_transposed(sparse_handle &handle) {
  free_matrix_data(handle.data_t);
  handle.has_prepared_data_t = 0;
}

void free_forms(sparse_handle &handle) {
  free_transposed(handle);
  for (sparse_matrix_data *&form : handle.data_aux) free_matrix_data(form);
}

// kernel and packed outlive this, marked with -1 as if more than one line had changed. symgs hangs
// on solve and must go before it.
void drop_value_dependent(sparse_opt_data &opt) {
  free_record(opt.esb[0]);
  free_record(opt.esb[1]);
  if (opt.solve) free_record(opt.solve->symgs);
  free_record(opt.solve);
  free_record(opt.dia[0]);
  free_record(opt.dia[1]);
  free_record(opt.split);
  if (opt.kernel) opt.kernel->values_changed = -1;
  if (opt.packed) opt.packed->values_changed = -1;
}

void mark_changed(sparse_matrix_data *m, index_t line) {
  if (!m || !m->opt) return;
  sparse_opt_data &opt = *m->opt;
  const auto mark = [=](auto *record) {
    if (!record) return;
    index_t &changed = record->values_changed;
    changed = line >= 0 && (changed == 0 || changed == line + 1) ? line + 1 : -1;
  };
  for (sparse_esb_data *esb : opt.esb) mark(esb);
  for (sparse_dia_data *dia : opt.dia) mark(dia);
  mark(opt.solve);
  if (opt.solve) mark(opt.solve->symgs);
  mark(opt.split);
  mark(opt.kernel);
  mark(opt.packed);
}

static void clear_opt_data(sparse_opt_data &opt) {
  drop_value_dependent(opt);
  if (opt.kernel) {
    // The kernel is reached through its record, so it is destroyed before that.
    zelk_blas_avx2_zelk_jit_destroy(opt.kernel->kernel);
    free_record(opt.kernel);
  }
  free_record(opt.packed);
  for (void *&buffer : opt.plain) release(buffer);
  release(opt.range_start);
  opt.ranges = 0;
}

// Empties the side and opt records but keeps them, so m can be prepared anew. Its arrays and
// conj_values stay.
void clear_prepared(sparse_matrix_data &m) {
  if (m.opt) clear_opt_data(*m.opt);
  if (m.side) clear_side(*m.side);
}

void drop_prepared(sparse_handle &handle) {
  free_forms(handle);
  free_hints(handle);
  // data must not be null here, unlike the forms, which may be missing.
  clear_prepared(*handle.data);
}

void free_matrix_data(sparse_matrix_data *&m) {
  if (!m) return;
  // Borrowed or shared arrays are left to their owner. conj_values goes in either case, as
  // conjugate_values allocates it for this record.
  if (m->owned && !m->shared) free_arrays(*m);
  release(m->conj_values);
  clear_prepared(*m);
  free_matrix_side(m->side);
  release(m->opt);
  release(m);
}

void free_coo_data(sparse_coo_data *&coo) {
  if (!coo) return;
  if (coo->owned && !coo->shared) free_arrays(*coo);
  free_record(coo->indices);
  release(coo);
}

void free_hints(sparse_handle &handle) {
  while (sparse_hint_node *node = handle.hints) {
    // The next node has to be read before this one is freed.
    handle.hints = node->next;
    zelk_serv_free(node);
  }
  handle.applied = {};
}

static void free_qr(sparse_qr_data *&qr, int32_t data_type) {
  if (!qr) return;
  constexpr int8_t owned[] = {40, 30, 41, 31, 27, 46, 38, 39, 35, 44, 45, 42,
                              43, 28, 47, 48, 50, 49, 51, 53, 54, 60, 59};
  for (int word : owned) release(qr->words[word]);
  // The last two slots depend on the precision: 63 and 64 for double, 62 and 63 for single.
  // data_type must be the one the record was made with.
  const bool in_double = data_type == sparse_double || data_type == sparse_double_complex;
  release(qr->words[in_double ? 63 : 62]);
  release(qr->words[in_double ? 64 : 63]);
  release(qr);
}

// An unknown data type stops this before anything is freed; free_qr picks its slots by that type.
// With an unknown format the matrix records are left alone, while qr, hints and the handle still
// go. The caller's own pointer isn't cleared.
sparse_status destroy_handle(sparse_handle *handle) {
  if (!handle) return sparse_not_initialized;
  if (!known_type(handle->data_type)) return sparse_internal_error;
  if (handle->format == sparse_coo) {
    free_coo_data(handle->coo);
  } else if (handle->format >= sparse_csr && handle->format <= sparse_bsr) {
    free_forms(*handle);
    free_matrix_data(handle->data);
  }
  free_qr(handle->qr, handle->data_type);
  free_hints(*handle);
  release(handle);
  return sparse_success;
}

} // namespace zelk::ZELK_WIDTH
