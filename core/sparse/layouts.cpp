/*
 * Copies a CSR matrix into slices of rows or tiles of diagonals, or cuts its rows into ranges of
 * equal work, and multiplies one thread's share with such a copy. A planning pass reads the
 * structure to decide whether a copy pays and how large it gets, and the fill pass walks the same
 * structure again, so both must see the same row pointers and columns. Layouts hang on the
 * optimization data of the stored or the transposed matrix, with a slot of their own for
 * conjugated values. Optimizers enter at prepare_product(). Drivers call prepared_layout(), which
 * refills stale values, and then multiply_share() on each thread.
 */
#include "core/sparse/layouts.h"

#include <algorithm>
#include <limits>

#include "core/sparse/drivers.h"
#include "simd/element.h"
#include "sparse/kernels.h"

namespace zelk::ZELK_WIDTH {

// ---- what a layout is made from ----

// op(matrix) as a handle stores it, and which of the layouts in its optimization data belong to it.
struct matrix_form {
  sparse_matrix_data *m; // null: it isn't stored
  // 0 for the plain values, 1 for the conjugated ones; it indexes both opt->esb and opt->dia.
  int which;
  // A product may be adding the conjugated ones right now, unless there is a layout that was made from them.
  const void *values() const { return which ? m->conj_values : m->values; }
};

// For real types a conjugate transposition is a plain one and shares its slot. The transposed form
// isn't made here: without it the result is empty, and callers fall back to the ranges or to no
// layout.
static matrix_form form_of(const sparse_handle &handle, int32_t operation) {
  if (handle.format != sparse_csr) return {};
  sparse_matrix_data *m = operation == sparse_as_is ? handle.data : handle.data_t;
  if (!m || !m->opt || !m->rows_start || !m->col_indx) return {};
  const bool conjugated = operation == sparse_conjugate_transposed && is_complex_type(handle.data_type);
  return {m, conjugated};
}

// The positions of a row's entries.
struct row_entries {
  int64_t begin, end;
  int64_t count() const { return end - begin; }
};
// A row whose end lies before its start counts as empty, so counts are never negative.
static row_entries entries_of(const sparse_matrix_data &m, int64_t row) {
  const int64_t begin = int64_t(m.rows_start[row]) - m.base;
  return {begin, std::max(begin, int64_t(m.rows_end[row]) - m.base)};
}

// Gives a record its arrays. False, with the record released, when memory is short.
template <class Record> static bool allocate_arrays(Record *&record, index_t *&starts, index_t *&columns,
                                                    int64_t groups, int64_t entries, size_t value_bytes) {
  // One more start than there are groups, so that the end of group g is always starts[g + 1].
  starts = allocate_array<index_t>(groups + 1);
  columns = allocate_array<index_t>(entries);
  record->values = allocate(entries * value_bytes);
  if (starts && columns && record->values) return true;
  free_record(record);
  return false;
}

// Whether a layout that stores `stored` elements for `used` ones is worth having.
static bool worth_filling_up(int64_t used, int64_t stored) { return stored - used <= used / 8; }

// ---- slices ----

struct slice_plan {
  index_t height; // 0: slices don't suit the matrix
  int64_t entries;
};

// Tries slices of 8 rows before those of 4, which need less filling up where row lengths vary or
// the last slice is short. With 20 rows of 3 entries, height 8 stores 72 elements for 60, and 12
// is more than the 7 allowed; height 4 stores exactly 60, so the plan is {4, 60}.
static slice_plan plan_slices(const sparse_matrix_data &m) {
  for (const index_t height : {8, 4}) {
    int64_t used = 0, stored = 0;
    bool suits = true;
    for (int64_t first = 0; first < m.rows && suits; first += height) {
      int64_t longest = 0, shortest = std::numeric_limits<int64_t>::max();
      for (int64_t i = first; i < std::min<int64_t>(first + height, m.rows); ++i) {
        const int64_t count = entries_of(m, i).count();
        longest = std::max(longest, count);
        shortest = std::min(shortest, count);
        used += count;
      }
      // An empty row has no column of its own to fill it up with, and any other may hold a NaN.
      suits = shortest > 0 || longest == 0;
      // The last slice counts with its full height even if the matrix ends within it, because
      // fill_slice() writes those rows too.
      stored += longest * height;
    }
    // Positions are kept as index_t in slice_start, so the filled-up total has to fit and not just
    // the matrix's own entries.
    if (suits && used > 0 && worth_filling_up(used, stored) && stored <= std::numeric_limits<index_t>::max())
      return {height, stored};
  }
  return {};
}

// Fills slice s, which begins at this position, and gives back where the next one does.
template <class T>
static int64_t fill_slice(const matrix_form &form, const sparse_esb_data &esb, int64_t s, int64_t at) {
  const sparse_matrix_data &m = *form.m;
  const int64_t height = esb.slice_height;
  const auto *values = anywhere(static_cast<const T *>(form.values()));
  T *const to = static_cast<T *>(esb.values);
  int64_t longest = 0;
  // Has to give the same length as in plan_slices(), since the arrays were allocated for that sum.
  for (int64_t i = s * height; i < std::min<int64_t>((s + 1) * height, m.rows); ++i)
    longest = std::max(longest, entries_of(m, i).count());
  for (int64_t r = 0; r < height; ++r) {
    const row_entries row = s * height + r < m.rows ? entries_of(m, s * height + r) : row_entries{};
    for (int64_t j = 0; j < longest; ++j) {
      const bool real = j < row.count();
      // Elements with the same j lie next to each other, one for each row of the slice: with
      // height 4, the second entry of row 2 goes to at + 1 * 4 + 2 = at + 6.
      to[at + j * height + r] = real ? T(values[row.begin + j]) : T{};
      // Filling repeats the column of the row's last entry: a zero times an infinity or NaN in x
      // gives NaN, but there the row's own entry reads the same element of x anyway. Rows without
      // entries, including those past the end of the matrix, get column 0, which is a valid index.
      esb.col_indx[at + j * height + r] = row.count() > 0 ? m.col_indx[real ? row.begin + j : row.end - 1] - m.base : 0;
    }
  }
  return at + longest * height;
}

// All slices, or only the one with a row that has a new value.
static void fill_slices(int32_t data_type, const matrix_form &form, sparse_esb_data &esb, int64_t row = -1) {
  run_with_type(data_type, [&]<class T>(T) {
    if (row >= 0) {
      // The structure is unchanged, so the slice keeps its place and its neighbours aren't
      // touched.
      const int64_t s = row / esb.slice_height;
      fill_slice<T>(form, esb, s, esb.slice_start[s]);
      return;
    }
    int64_t at = 0;
    for (index_t s = 0; s < esb.slices; ++s) {
      esb.slice_start[s] = at;
      at = fill_slice<T>(form, esb, s, at);
    }
    esb.slice_start[esb.slices] = at;
  });
}

// True also when the slices are there already; their values aren't looked at here, as
// prepared_layout() refreshes them.
static bool add_slices(int32_t data_type, const matrix_form &form) {
  sparse_esb_data *&esb = form.m->opt->esb[form.which];
  if (esb) return true;
  const slice_plan plan = plan_slices(*form.m);
  if (plan.height == 0 || !(esb = allocate_record<sparse_esb_data>())) return false;
  esb->slice_height = plan.height;
  esb->rows = form.m->rows;
  esb->slices = (int64_t(esb->rows) + plan.height - 1) / plan.height;
  // 0 when the last slice is full, and multiply_share() passes it on in that sense.
  esb->last_slice_rows = esb->rows % plan.height;
  if (!allocate_arrays(esb, esb->slice_start, esb->col_indx, esb->slices, plan.entries, element_size(data_type)))
    return false;
  fill_slices(data_type, form, *esb);
  return true;
}

// ---- tiles of diagonals ----

constexpr int64_t tile_rows = 8;

// The diagonals of a tile, if they are whole and every row is sorted. Those that begin left of the matrix are read off
// the last row, the others off the first one.
struct tile_diagonals {
  const sparse_matrix_data &m;
  // The order of these members matters: rows is computed from first, and bottom from both.
  int64_t first, rows, left = 0;
  row_entries top, bottom;

  // Needs a tile that has at least one row. In the first tile of a tridiagonal matrix the last
  // row, 7, has columns 6, 7 and 8. Only 6 is below rows - 1 = 7, so left is 1 and that diagonal
  // starts at 6 - 7 = -1. Row 0 adds the starts 0 and 1, which makes three diagonals.
  tile_diagonals(const sparse_matrix_data &m, int64_t tile)
      : m(m), first(tile * tile_rows), rows(std::min(tile_rows, m.rows - first)), top(entries_of(m, first)),
        bottom(entries_of(m, first + rows - 1)) {
    while (left < bottom.count() && column(bottom.begin + left) < rows - 1) ++left;
  }
  int64_t column(int64_t p) const { return int64_t(m.col_indx[p]) - m.base; }
  int64_t count() const { return left + top.count(); }
  // The column in the tile's first row.
  int64_t start(int64_t i) const {
    // Negative for the diagonals read off the last row.
    return i < left ? column(bottom.begin + i) - (rows - 1) : column(top.begin + i - left);
  }
  bool meets(int64_t i, int64_t row) const { return start(i) + row >= 0 && start(i) + row < m.cols; }

  // The first and last rows only suggest the diagonals; this checks them against every row. Each
  // row must have exactly the entries where a diagonal meets it, in the same order. An entry on a
  // diagonal that neither of the two rows shows makes the answer false as well.
  bool whole() const {
    for (int64_t i = 1; i < count(); ++i) {
      // Strictly increasing starts rule out duplicates and unsorted entries in the two rows they
      // were read from.
      if (start(i - 1) >= start(i)) return false;
    }
    for (int64_t r = 0; r < rows; ++r) {
      const row_entries row = entries_of(m, first + r);
      int64_t p = row.begin;
      for (int64_t i = 0; i < count(); ++i) {
        if (!meets(i, r)) continue;
        // The end is tested first, so that no column past the row is read.
        if (p == row.end || column(p) != start(i) + r) return false;
        ++p;
      }
      if (p != row.end) return false;
    }
    return true;
  }
};

// The entries that tiles would have, or 0 if they don't suit the matrix. In narrow ones most diagonals leave it soon.
static int64_t count_diagonals(const sparse_matrix_data &m, int64_t tiles) {
  int64_t count = 0, used = 0, stored = 0;
  for (int64_t t = 0; t < tiles; ++t) {
    const tile_diagonals tile(m, t);
    if (!tile.whole()) return 0;
    for (int64_t r = 0; r < tile.rows; ++r) used += entries_of(m, tile.first + r).count();
    // Places outside the matrix count as filling, but the missing rows of a short last tile don't.
    // A tridiagonal matrix of 16 rows uses 46 elements and stores 2 * 3 * 8 = 48, which passes,
    // and the count returned is 6 diagonals.
    stored += tile.count() * tile.rows;
    count += tile.count();
  }
  return worth_filling_up(used, stored) ? count : 0;
}

// As fill_slice().
template <class T>
static int64_t fill_tile(const matrix_form &form, const sparse_dia_data &dia, int64_t t, int64_t at) {
  const sparse_matrix_data &m = *form.m;
  const auto *values = anywhere(static_cast<const T *>(form.values()));
  T *const to = static_cast<T *>(dia.values);
  const tile_diagonals tile(m, t);
  for (int64_t i = 0; i < tile.count(); ++i) dia.first_col[at + i] = tile.start(i);
  for (int64_t r = 0; r < tile_rows; ++r) {
    // p moves on only where a diagonal meets the row, so entries and diagonals stay in step. This
    // relies on whole() having held for the tile.
    int64_t p = r < tile.rows ? entries_of(m, tile.first + r).begin : 0;
    for (int64_t i = 0; i < tile.count(); ++i)
      to[(at + i) * tile_rows + r] = r < tile.rows && tile.meets(i, r) ? T(values[p++]) : T{};
  }
  return at + tile.count();
}

static void fill_tiles(int32_t data_type, const matrix_form &form, sparse_dia_data &dia, int64_t row = -1) {
  run_with_type(data_type, [&]<class T>(T) {
    if (row >= 0) {
      const int64_t t = row / tile_rows;
      fill_tile<T>(form, dia, t, dia.tile_start[t]);
      return;
    }
    int64_t at = 0;
    for (int64_t t = 0; t * tile_rows < form.m->rows; ++t) {
      dia.tile_start[t] = at;
      at = fill_tile<T>(form, dia, t, at);
    }
    // dia.tiles counts full tiles only, so a short last tile moves the closing position on by one.
    // For 20 rows there are 2 full tiles and a short one, and the end is in tile_start[3].
    dia.tile_start[dia.tiles + (dia.last_tile_rows > 0)] = at;
  });
}

static bool add_tiles(int32_t data_type, const matrix_form &form) {
  sparse_dia_data *&dia = form.m->opt->dia[form.which];
  if (dia) return true;
  const int64_t tiles = (int64_t(form.m->rows) + tile_rows - 1) / tile_rows, entries = count_diagonals(*form.m, tiles);
  if (entries == 0 || !(dia = allocate_record<sparse_dia_data>())) return false;
  dia->rows = form.m->rows;
  dia->tiles = dia->rows / tile_rows;
  dia->last_tile_rows = dia->rows % tile_rows;
  // An entry here is a whole diagonal of a tile: one first column, but tile_rows values, even in a
  // short last tile.
  if (!allocate_arrays(dia, dia->tile_start, dia->first_col, tiles, entries, tile_rows * element_size(data_type)))
    return false;
  fill_tiles(data_type, form, *dia);
  return true;
}

// ---- ranges of lines ----

static bool add_ranges(sparse_matrix_data &m) {
  sparse_opt_data &opt = *m.opt;
  if (opt.range_start) return true;
  constexpr int64_t ranges = 256;
  opt.range_start = allocate_array<index_t>(ranges + 1);
  if (!opt.range_start) return false;
  // A line takes as long as two entries, besides its own.
  const auto work = [&](int64_t i) { return entries_of(m, i).count() + 2; };
  // Boundary r is the first row with at least r / 256 of the work before it. Four rows of 2
  // entries have work 4 each and 16 in total: boundary 0 is row 0, boundaries 1 to 64 are row 1,
  // and 193 to 256 are the end, row 4. Long rows thus leave empty ranges behind them, which is
  // harmless.
  int64_t total = 0, done = 0, range = 0;
  for (int64_t i = 0; i < m.rows; ++i) total += work(i);
  for (int64_t i = 0; i < m.rows; ++i) {
    // Compared by cross-multiplying, in 64 bits, so nothing is rounded.
    for (; range * total <= done * ranges; ++range) opt.range_start[range] = i;
    done += work(i);
  }
  for (; range <= ranges; ++range) opt.range_start[range] = m.rows;
  opt.ranges = ranges;
  return true;
}

sparse_status add_ranges(sparse_handle &handle) {
  for (sparse_matrix_data *m : {handle.data, handle.data_t}) {
    if (m && m->rows_start && !add_ranges(*m)) return sparse_alloc_failed;
  }
  return sparse_success;
}

sparse_status prepare_ranges(sparse_handle &handle, sparse_hint_node &hint) {
  if (!handle.data->rows_start) return sparse_success;
  if (sparse_status status = add_ranges(handle)) return status;
  hint.result = handle.data->opt;
  return sparse_success;
}

// One thread's end is computed just like the next one's begin, so the shares meet without gaps or
// overlaps. With 256 ranges and 3 threads the cuts are at 0, 85, 170 and 256.
line_range line_share(int32_t format, const sparse_matrix_data &m, int thread, int threads) {
  const bool prepared = m.opt && m.opt->range_start;
  const int64_t parts = prepared ? int64_t(m.opt->ranges) : int64_t(lines(format, m));
  const int64_t begin = parts * thread / threads, end = parts * (thread + 1) / threads;
  if (!prepared) return {index_t(begin), index_t(end)};
  return {m.opt->range_start[begin], m.opt->range_start[end]};
}

// ---- the optimizer ----

sparse_status prepare_product(sparse_handle &handle, sparse_hint_node &hint, bool with_dot) {
  if (handle.format != sparse_csr || !handle.data->rows_start) return sparse_success;
  const matrix_form form = form_of(handle, hint.operation);
  const bool may_copy = hint.descr.type == sparse_general && handle.memory_hint == sparse_copy_arrays &&
                        hint.expected_calls >= calls_worth_a_copy;
  // Tiles come first and slices are the second choice. If neither suits, or memory was short for
  // them, the ranges below still serve the CSR kernels.
  if (form.m && form.values() && may_copy &&
      ((!with_dot && add_tiles(handle.data_type, form)) || add_slices(handle.data_type, form))) {
    hint.result = form.m->opt;
    return sparse_success;
  }
  return prepare_ranges(handle, hint);
}

// ---- products ----

vector_layout prepared_layout(const sparse_handle &handle, int32_t operation, bool with_dot) {
  // The pointers returned belong to the handle's optimization data, so a layout may not outlive
  // it.
  const matrix_form form = form_of(handle, operation);
  if (!form.m) return {};
  sparse_dia_data *dia = form.m->opt->dia[form.which];
  sparse_esb_data *esb = form.m->opt->esb[form.which];
  if (dia && !with_dot) {
    refresh(*dia, [&](int64_t row) { fill_tiles(handle.data_type, form, *dia, row); });
    return {.dia = dia, .cols = form.m->cols};
  }
  // A dot product pairs x and y row by row, which needs a square matrix.
  if (!esb || (with_dot && form.m->rows != form.m->cols)) return {};
  refresh(*esb, [&](int64_t row) { fill_slices(handle.data_type, form, *esb, row); });
  return {.esb = esb, .cols = form.m->cols};
}

// The first of `groups` slices or tiles that thread `thread` works. They start at increasing positions.
static index_t first_group(const index_t *start, int64_t groups, int thread, int threads) {
  // Without this case, empty slices at the end would go to no thread: they start where the last
  // entries end, so the search would stop at the first of them, and their rows of y would miss the
  // scaling by beta.
  if (thread == threads) return groups;
  // Cuts by stored entries, not by groups. For starts 0, 30, 60, 90, 120 and 3 threads, the
  // positions 40 and 80 give groups 2 and 3, so the threads take 2, 1 and 1 groups.
  const int64_t position = start[0] + int64_t(double(start[groups] - start[0]) * thread / threads);
  return thread == 0 ? 0 : std::lower_bound(start, start + groups, position) - start;
}

template <class T>
void multiply_share(const vector_layout &layout, int thread, int threads, T alpha, const T *x, T beta, T *y, T *dot) {
  using kernels = mv_kernels<T>;
  if (const sparse_dia_data *dia = layout.dia) {
    const int64_t tiles = int64_t(dia->tiles) + (dia->last_tile_rows > 0);
    const index_t first = first_group(dia->tile_start, tiles, thread, threads),
                  end = first_group(dia->tile_start, tiles, thread + 1, threads), at = dia->tile_start[first];
    // Only the thread that takes the last group has the short tile. The test for first < end keeps
    // a thread with an empty share at the very end from claiming it too.
    const bool has_tail = first < end && end > dia->tiles;
    // Values and columns are moved on to the thread's first tile and y to its first row, while x
    // stays whole because columns count from the start of the matrix. There is no dot product on
    // this path, as prepared_layout() gives no tiles when one is wanted.
    kernels::diagonals(end - first - has_tail, has_tail ? dia->last_tile_rows : 0, layout.cols, dia->tile_start + first,
                       dia->first_col + at, static_cast<const T *>(dia->values) + at * tile_rows, alpha, beta, x,
                       y + first * tile_rows);
    return;
  }
  const sparse_esb_data &esb = *layout.esb;
  const index_t first = first_group(esb.slice_start, esb.slices, thread, threads),
                end = first_group(esb.slice_start, esb.slices, thread + 1, threads), at = esb.slice_start[first];
  const index_t tail_rows = first < end && end == esb.slices ? esb.last_slice_rows : 0;
  const T *values = static_cast<const T *>(esb.values) + at;
  const index_t *columns = esb.col_indx + at, *start = esb.slice_start + first;
  y += int64_t(first) * esb.slice_height;
  const bool by_8 = esb.slice_height == 8;
  if (dot)
    (by_8 ? kernels::slices_dot_8 : kernels::slices_dot_4)(first, end, tail_rows, nullptr, values, columns, start,
                                                           start + 1, x, y, dot, nullptr, alpha, beta);
  else
    (by_8 ? kernels::slices_8 : kernels::slices_4)(first, end, tail_rows, nullptr, values, columns, start, start + 1, x,
                                                   y, nullptr, alpha, beta);
}

// The template is defined here and not in the header, so each element type that drivers use has to
// be instantiated in this place.
template void multiply_share(const vector_layout &, int, int, float, const float *, float, float *, float *);
template void multiply_share(const vector_layout &, int, int, double, const double *, double, double *, double *);
template void multiply_share(const vector_layout &, int, int, zelk_complex_float, const zelk_complex_float *,
                             zelk_complex_float, zelk_complex_float *, zelk_complex_float *);
template void multiply_share(const vector_layout &, int, int, zelk_complex_double, const zelk_complex_double *,
                             zelk_complex_double, zelk_complex_double *, zelk_complex_double *);

} // namespace zelk::ZELK_WIDTH
