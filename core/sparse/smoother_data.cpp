/*
 * Builds compact or rearranged copies of a CSR matrix's entries for three smoothers, and hands
 * them out with current values. Each form has a prepare function, which checks the matrix, lays
 * out a record that the matrix keeps, fills it and stores it as the hint's result. Its counterpart
 * for drivers fills the record again if the values have changed, or returns null, so that the
 * driver works on the stored arrays. Layout and filling are separate steps: the layout depends on
 * the pattern alone and is made once. A prepare function returns success even if it builds
 * nothing, because a smoother can do without its record.
 */
#include "core/sparse/smoother_data.h"

#include <algorithm>
#include <limits>

#include "core/sparse/drivers.h"
#include "core/sparse/layouts.h"
#include "core/sparse/solve_data.h"
#include "core/sparse/split_rows.h"
#include "core/sparse/triangles.h"
#include "simd/element.h"

namespace zelk::ZELK_WIDTH {

// Whether an offset can be stored in 16 bits, so from -32768 to 32767.
static bool fits(int64_t offset) {
  using short_offset = std::numeric_limits<int16_t>;
  return offset >= short_offset::min() && offset <= short_offset::max();
}
// Rows keep their counts in single bytes, which limits them to 255.
constexpr int64_t most_in_a_row = std::numeric_limits<uint8_t>::max();

// Besides the arrays this asks for m.opt, where the records are kept, and for at least one row, so
// an empty matrix never gets a record.
static bool has_arrays(const sparse_matrix_data &m) {
  return m.opt && m.rows > 0 && m.rows_start && m.rows_end && m.col_indx && m.values;
}

// ---- slices for symmetric Gauss-Seidel ----

// The matrix that has one side of the diagonal: the half that isn't stored is the transposed matrix's.
static const sparse_matrix_data &half(const sparse_handle &handle, bool from_lower, bool lower) {
  // If the lower triangle is stored and the upper one is asked for, from_lower and lower differ,
  // and the transposed matrix is read: its upper triangle mirrors the stored one. So data_t must
  // exist before a call that needs the other half.
  return from_lower == lower ? *handle.data : *handle.data_t;
}

// Calls work(matrix, lower, triangle, use) for the sets that steps read.
template <class Work> static bool each_set(const sparse_handle &handle, sparse_symgs_data &symgs, const Work &work) {
  const sparse_matrix_data &below = half(handle, symgs.from_lower, true),
                           &above = half(handle, symgs.from_lower, false);
  // The upper triangle is laid out twice, once for products and once for the backward sweep, while
  // one lower set serves both uses. The first work that returns false ends the chain, and later
  // sets aren't visited.
  return work(below, true, symgs.lower, triangle_use::sweeps_and_products) &&
         work(above, false, symgs.upper, triangle_use::products) &&
         work(above, false, symgs.upper_sweep, triangle_use::sweeps);
}

// Writes values into sets that lay_out_symgs has made. It returns true from each step so that all
// three sets are visited.
static void fill_symgs(const sparse_handle &handle, sparse_symgs_data &symgs) {
  each_set(handle, symgs, [&](const sparse_matrix_data &m, bool lower, sparse_triangle &set, triangle_use use) {
    fill_triangle(handle.data_type, m, lower, set, -1, use);
    return true;
  });
}

static bool lay_out_symgs(const sparse_handle &handle, sparse_symgs_data &symgs) {
  constexpr int64_t rows_of_task = 2048; // whole slices
  // Rounded up: 5000 rows make 3 tasks, with row bounds 0, 2048, 4096 and 5000. The first two
  // tasks have 256 slices of 8 rows each.
  const int64_t n = handle.rows, tasks = (n + rows_of_task - 1) / rows_of_task;
  for (index_t **array : {&symgs.block_ptr, &symgs.task_ptr, &symgs.block_list, &symgs.task_slice_start}) {
    *array = allocate_array<index_t>(tasks + 1);
    // What was allocated up to here stays in the record, and the caller frees it together with
    // that.
    if (!*array) return false;
  }
  for (int64_t task = 0; task <= tasks; ++task) {
    symgs.block_ptr[task] = index_t(std::min(task * rows_of_task, n));
    symgs.task_ptr[task] = symgs.block_list[task] = index_t(task);
    symgs.task_slice_start[task] = index_t(task * rows_of_task / 8);
  }
  symgs.tasks = index_t(tasks);
  symgs.nrows = n == 8 || n == 64 ? 0 : handle.rows;
  symgs.slice_height = 8;
  symgs.nslices = index_t((n + 7) / 8);
  return each_set(handle, symgs, [&](const sparse_matrix_data &m, bool lower, sparse_triangle &set, triangle_use use) {
    return add_triangle(handle.data_type, m, lower, set, use);
  });
}

// Each condition that isn't met ends this quietly. The order counts: the transposed matrix has to
// be there before the layout, which reads half of the entries from it.
sparse_status prepare_symgs(sparse_handle &handle, sparse_hint_node &hint) {
  sparse_matrix_data &m = *handle.data;
  // For real types a Hermitian matrix is a symmetric one.
  const bool symmetric = hint.descr.type == sparse_symmetric ||
                         (hint.descr.type == sparse_hermitian && !is_complex_type(handle.data_type));
  if (!symmetric || hint.descr.diag != sparse_non_unit || handle.memory_hint != sparse_copy_arrays ||
      hint.expected_calls < calls_worth_a_copy || handle.rows != handle.cols || !has_arrays(m) || !m.side)
    return sparse_success;
  // Of two entries on the diagonal solves take the first one, steps the last.
  if (!count_diagonals(m).are_one()) return sparse_success;
  // A failure here, even for lack of memory, only means that there will be no slices.
  if (ZELK_CORE_SPARSE(transposeMatrix)(&handle, sparse_transposed) != sparse_success) return sparse_success;
  handle.has_prepared_data_t = 1;
  // The sweeps multiply by the inverse of the diagonal, which this puts beside the matrix.
  if (!add_diagonal(handle.data_type, m)) return sparse_success;

  // A reference to the matrix's own pointer, so a new record belongs to the matrix at once.
  sparse_symgs_data *&symgs = m.opt->solve->symgs;
  const bool from_lower = hint.descr.fill == sparse_lower;
  if (symgs && symgs->from_lower != from_lower) return sparse_success; // one triangle is enough
  if (!symgs) {
    symgs = allocate_record<sparse_symgs_data>();
    if (!symgs) return sparse_success;
    symgs->from_lower = from_lower;
    if (!lay_out_symgs(handle, *symgs)) {
      free_record(symgs);
      return sparse_success;
    }
    // Only a new record is filled here. In one from an earlier hint, symgs_slices brings the
    // values up to date.
    fill_symgs(handle, *symgs);
  }
  hint.result = symgs;
  return sparse_success;
}

// Gives null if the slices were made from the other triangle or the diagonal isn't ready, so
// callers need no checks of their own.
const sparse_symgs_data *symgs_slices(const sparse_handle &handle, bool lower) {
  const sparse_matrix_data &m = *handle.data;
  if (!m.opt || !m.opt->solve || !m.opt->solve->symgs) return nullptr;
  sparse_symgs_data &symgs = *m.opt->solve->symgs;
  if (symgs.from_lower != lower || !prepared_diagonal(handle.data_type, m, false)) return nullptr;
  // Filling reads the transposed matrix. If that is gone, slices with old values can't be renewed,
  // but slices that are up to date can still be used.
  if (std::atomic_ref(symgs.values_changed).load(std::memory_order_acquire) && !handle.data_t) return nullptr;
  refresh(symgs, [&](int64_t) { fill_symgs(handle, symgs); });
  return &symgs;
}

// ---- packed rows ----

// Of the entries beside the diagonal, inner ones have an offset from their own row, outer ones from the end of x.
struct row_counts {
  int64_t inner = 0, outer = 0;
  bool has_diagonal = false, fit = true;
};
// An entry is inner if it can be, and outer otherwise. With 100000 rows, column 99000 in row 10 is
// too far from the row but 1000 before the end, so it's outer. Column 40000 is 39990 from the row
// and 60000 from the end: it fits neither way, and the whole matrix is refused.
static row_counts count_packed(const sparse_matrix_data &m, int64_t i) {
  row_counts counts;
  each_entry(m, i, [&](int64_t column, int64_t) {
    if (column == i)
      counts.has_diagonal = true;
    else
      ++(fits(column - i) ? counts.inner : counts.outer);
    counts.fit &= fits(column - i) || fits(column - m.rows);
  });
  // Limiting the sum to 255 also keeps each of the two counts within its byte.
  counts.fit &= counts.inner + counts.outer <= most_in_a_row;
  return counts;
}

template <class T> static void fill_packed(const sparse_matrix_data &m, sparse_packed_rows &packed) {
  const unaligned<T> *const values = anywhere(static_cast<const T *>(m.values));
  T *const to = static_cast<T *>(packed.values), *const diagonal = static_cast<T *>(packed.diagonal);
  for (int64_t i = 0, inner = 0; i < m.rows; ++i) {
    // In a row the inner entries come first and the outer ones follow. With 3 inner entries from
    // position 0 on, the outer ones start at 3, and the next row starts where these end.
    int64_t outer = inner + packed.counts[i];
    each_entry(m, i, [&](int64_t column, int64_t p) {
      if (column == i) {
        // If the diagonal is stored more than once, the last entry stays.
        diagonal[i] = values[p];
        return;
      }
      const bool near = fits(column - i);
      int64_t &at = near ? inner : outer;
      // An outer offset is negative, as it's counted back from the number of rows.
      packed.offsets[at] = int16_t(column - (near ? i : int64_t(m.rows)));
      to[at++] = values[p];
    });
    inner = outer;
  }
}

// Real types only: complex ones have no hints for this.
static void fill_packed(int32_t data_type, const sparse_matrix_data &m) {
  (data_type == sparse_double ? fill_packed<double> : fill_packed<float>)(m, *m.opt->packed);
}

// False, with no record, when memory is short or the rows don't fit.
static bool add_packed(int32_t data_type, const sparse_matrix_data &m) {
  const int64_t n = m.rows;
  const size_t size = element_size(data_type);
  sparse_packed_rows *&packed = m.opt->packed;
  packed = allocate_record<sparse_packed_rows>();
  const auto lay_out = [&] {
    // The first n counts are for inner entries, the next n for outer ones.
    if (!packed || !(packed->counts = allocate_array<uint8_t>(2 * n))) return false;
    int64_t entries = 0;
    for (int64_t i = 0; i < n; ++i) {
      const row_counts counts = count_packed(m, i);
      // A row without a diagonal entry is left to the driver, which finds it missing and reports
      // it.
      if (!counts.has_diagonal || !counts.fit) return false;
      packed->counts[i] = uint8_t(counts.inner);
      packed->counts[n + i] = uint8_t(counts.outer);
      entries += counts.inner + counts.outer;
    }
    packed->offsets = allocate_array<int16_t>(entries);
    packed->values = allocate(entries * size);
    packed->diagonal = allocate(n * size);
    return packed->offsets && packed->values && packed->diagonal;
  };
  if (lay_out()) return true;
  free_record(packed);
  return false;
}

// The order of the conditions matters: add_packed runs only when all others hold and there is no
// record yet.
sparse_status prepare_lu_smoother(sparse_handle &handle, sparse_hint_node &hint) {
  const sparse_matrix_data &m = *handle.data;
  if (handle.memory_hint != sparse_copy_arrays || is_complex_type(handle.data_type) || handle.rows != handle.cols ||
      !has_arrays(m) || (!m.opt->packed && !add_packed(handle.data_type, m)))
    return sparse_success;
  // Done for an old record too, since its values may be from before. The mark for changed values
  // is cleared only afterwards.
  fill_packed(handle.data_type, m);
  m.opt->packed->values_changed = 0;
  hint.result = m.opt->packed;
  return sparse_success;
}

// Counts on the record being there whenever the hint is applied.
const sparse_packed_rows *packed_rows(const sparse_handle &handle) {
  // Without its hint a record is left over from earlier values.
  if (!handle.applied.lu_smoother) return nullptr;
  sparse_packed_rows &packed = *handle.data->opt->packed;
  refresh(packed, [&](int64_t) { fill_packed(handle.data_type, *handle.data); });
  return &packed;
}

// ---- the split form ----

template <class T> static void fill_split(const sparse_matrix_data &m, sparse_split_form &split) {
  const unaligned<T> *const values = anywhere(static_cast<const T *>(m.values));
  int64_t inner = 0, outer = 0;
  for (int64_t i = 0; i < m.rows; ++i) {
    each_entry(m, i, [&](int64_t column, int64_t p) {
      // This has to be tested first, since such a column is greater than i as well. With 100 rows,
      // row 5 with columns 2, 5, 9 and 103 keeps 9 as it is and 103 as offset 3. Columns 2 and 5
      // are dropped: the upper entries stand for the lower ones, and the diagonal is one.
      if (column >= m.rows) {
        split.offsets[outer] = int16_t(column - m.rows);
        static_cast<T *>(split.outer_values)[outer++] = values[p];
      } else if (column > i) {
        split.col_indx[inner] = index_t(column);
        static_cast<T *>(split.values)[inner++] = values[p];
      }
    });
  }
}
static void fill_split(int32_t data_type, const sparse_matrix_data &m) {
  run_with_type(data_type, [&]<class T>(T) { fill_split<T>(m, *m.opt->split); });
}

static bool add_split(int32_t data_type, const sparse_matrix_data &m) {
  const int64_t n = m.rows;
  const size_t size = element_size(data_type);
  sparse_split_form *&split = m.opt->split;
  split = allocate_record<sparse_split_form>();
  const auto lay_out = [&] {
    if (!split) return false;
    split->row_ptr = allocate_array<index_t>(n + 1);
    // Outer entries have a count for each row but no pointers, so their place is known only to a
    // reader who goes through the rows in order.
    split->outer_count = allocate_array<uint8_t>(n);
    if (!split->row_ptr || !split->outer_count) return false;
    int64_t entries = 0, outer_entries = 0;
    for (int64_t i = 0; i < n; ++i) {
      split->row_ptr[i] = index_t(entries);
      int64_t outer = 0;
      bool fit = true;
      each_entry(m, i, [&](int64_t column, int64_t) {
        entries += column > i && column < n;
        outer += column >= n;
        fit &= column < n || fits(column - n);
      });
      // Checked after each row, before the sum is narrowed to an index for the next one.
      if (!fit || outer > most_in_a_row || entries > std::numeric_limits<index_t>::max()) return false;
      split->outer_count[i] = uint8_t(outer);
      outer_entries += outer;
    }
    split->row_ptr[n] = index_t(entries);
    split->col_indx = allocate_array<index_t>(entries);
    split->values = allocate(entries * size);
    split->offsets = allocate_array<int16_t>(outer_entries);
    split->outer_values = allocate(outer_entries * size);
    return split->col_indx && split->values && split->offsets && split->outer_values;
  };
  if (lay_out()) return true;
  free_record(split);
  return false;
}

// There may be more columns than rows, and the split form keeps those beyond the square part
// apart.
sparse_status prepare_relaxation(sparse_handle &handle, sparse_hint_node &hint) {
  const sparse_matrix_data &m = *handle.data;
  if (handle.memory_hint != sparse_copy_arrays || handle.rows > handle.cols || !has_arrays(m) ||
      hint.expected_calls < calls_worth_a_copy || (!m.opt->split && !add_split(handle.data_type, m)))
    return sparse_success;
  fill_split(handle.data_type, m);
  m.opt->split->values_changed = 0;
  hint.result = m.opt->split;
  return sparse_success;
}

const sparse_split_form *split_form(const sparse_handle &handle) {
  if (!handle.applied.sorv) return nullptr;
  sparse_split_form &split = *handle.data->opt->split;
  refresh(split, [&](int64_t) { fill_split(handle.data_type, *handle.data); });
  return &split;
}

} // namespace zelk::ZELK_WIDTH
