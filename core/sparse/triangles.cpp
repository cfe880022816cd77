#include "core/sparse/triangles.h"

#include <algorithm>
#include <cstring>
#include <limits>

#include "core/sparse/drivers.h"
#include "core/sparse/layouts.h"
#include "rounding/products.h"
#include "sparse/solve/diagonal.h"
#include "sparse/solve/sweeps.h"

namespace zelk::ZELK_WIDTH {

constexpr int64_t height = 8;

// The entries on one side of the diagonal, slice by slice in the order of the solve.
struct triangle_rows {
  const sparse_matrix_data &m;
  bool lower;

  int64_t slices() const { return (int64_t(m.rows) + height - 1) / height; }
  int64_t slice(int64_t i) const { return lower ? i : slices() - 1 - i; }

  // Calls work(row, column, position) for the entries of a slice, row after row.
  template <class Work> void each_entry(int64_t slice, const Work &work) const {
    for (int64_t i = slice * height; i < std::min<int64_t>((slice + 1) * height, m.rows); ++i) {
      for (int64_t p = int64_t(m.rows_start[i]) - m.base; p < int64_t(m.rows_end[i]) - m.base; ++p) {
        const int64_t column = int64_t(m.col_indx[p]) - m.base;
        if (lower ? column < i : column > i) work(i, column, p);
      }
    }
  }
};

struct slice_needs {
  int64_t steps = 0, kind = 0;
  int64_t inner_values() const { return kind < 0 ? height * height : kind == 0 ? 0 : height; }
};

static slice_needs needs_of(const triangle_rows &rows, int64_t slice) {
  int64_t outside[height] = {}, inside[height] = {}, nearest = height;
  rows.each_entry(slice, [&](int64_t i, int64_t column, int64_t) {
    const bool own = column / height == slice;
    int64_t *counts = own ? inside : outside;
    ++counts[i % height];
    if (own) nearest = std::min(nearest, std::abs(column - i));
  });
  const int64_t most = *std::max_element(inside, inside + height);
  return {*std::max_element(outside, outside + height), most == 0 ? 0 : most == 1 ? nearest : -1};
}

template <class T> static void fill_values(const triangle_rows &rows, sparse_triangle &t) {
  const unaligned<T> *values = anywhere(static_cast<const T *>(rows.m.values));
  T *to = static_cast<T *>(t.values), *inner = static_cast<T *>(t.inner);
  for (int64_t i = 0; i < rows.slices(); ++i) {
    const int64_t slice = rows.slice(i), first = int64_t(t.start[i]) * height;
    const slice_needs needs = {t.steps[i], t.kinds[i]};
    index_t *masks = t.masks + slice * height;
    std::fill_n(inner, needs.inner_values(), T{});
    int64_t taken[height] = {};
    rows.each_entry(slice, [&](int64_t row, int64_t column, int64_t p) {
      const int64_t r = row % height, k = column % height;
      if (column / height == slice) {
        T &place = inner[needs.kind < 0 ? k * height + r : r];
        place = plus(place, T(values[p])); // entries of one place add up
        masks[k] |= index_t(1) << r;
      } else {
        const int64_t at = first + taken[r]++ * height + r;
        to[at] = values[p];
        t.columns[at] = column;
      }
    });
    for (int64_t r = 0; r < height; ++r) {
      for (int64_t at = first + taken[r] * height + r; at < first + needs.steps * height; at += height) {
        to[at] = {};
        t.columns[at] = rows.m.rows; // the 0 behind x: any other element might be infinite
      }
    }
    inner += needs.inner_values();
  }
}

void fill_triangle(int32_t data_type, const sparse_matrix_data &m, bool lower, sparse_triangle &triangle) {
  const triangle_rows rows = {m, lower};
  run_with_type(data_type, [&]<class T>(T) {
    fill_values<T>(rows, triangle);
    return sparse_success;
  });
}

void free_triangle(sparse_triangle &t) {
  for (index_t **array : {&t.start, &t.steps, &t.columns, &t.masks, &t.kinds}) release(*array);
  release(t.values);
  release(t.inner);
}

bool add_triangle(int32_t data_type, const sparse_matrix_data &m, bool lower, sparse_triangle &triangle) {
  const triangle_rows rows = {m, lower};
  const int64_t slices = rows.slices();
  const size_t size = element_size(data_type);
  int64_t steps = 0, inner = 0, entries = 0;
  for (int64_t i = 0; i < slices; ++i) {
    const slice_needs needs = needs_of(rows, i);
    rows.each_entry(i, [&](int64_t, int64_t, int64_t) { ++entries; });
    steps += needs.steps;
    inner += needs.inner_values();
  }
  if (steps * height > std::min<int64_t>(4 * (entries + m.rows), std::numeric_limits<index_t>::max())) return false;

  const auto indices = [](int64_t n) { return static_cast<index_t *>(allocate_zeroed((n + 1) * sizeof(index_t))); };
  sparse_triangle t = {indices(slices),
                       indices(slices),
                       indices(steps * height),
                       indices(slices * height),
                       indices(slices),
                       allocate((steps * height + 1) * size),
                       allocate((inner + 1) * size)};
  if (!t.start || !t.steps || !t.columns || !t.masks || !t.kinds || !t.values || !t.inner) {
    free_triangle(t);
    return false;
  }
  for (int64_t i = 0; i < slices; ++i) {
    const slice_needs needs = needs_of(rows, rows.slice(i));
    t.steps[i] = needs.steps;
    t.start[i + 1] = t.start[i] + needs.steps;
    t.kinds[i] = needs.kind;
  }
  triangle = t;
  fill_triangle(data_type, m, lower, triangle);
  return true;
}

// ---- the diagonal ----

// Fills the diagonal and its reciprocals. Of several entries in a place the first one counts. Says whether every row
// has one; the others keep what they have.
template <class T> static bool fill_diagonal(const sparse_matrix_data &m) {
  const unaligned<T> *values = anywhere(static_cast<const T *>(m.values));
  bool whole = true;
  for (int64_t i = 0; i < m.rows; ++i) {
    int64_t p = int64_t(m.rows_start[i]) - m.base;
    const int64_t end = int64_t(m.rows_end[i]) - m.base;
    while (p < end && int64_t(m.col_indx[p]) - m.base != i) ++p;
    whole &= p < end;
    if (p >= end) continue;
    const T value = values[p];
    static_cast<T *>(m.side->diag->diagonal)[i] = value;
    static_cast<T *>(m.side->diag->inverse)[i] = diagonal_inverse(value);
  }
  return whole;
}

static bool fill_diagonal(int32_t data_type, const sparse_matrix_data &m) {
  bool whole = false;
  run_with_type(data_type, [&]<class T>(T) {
    whole = fill_diagonal<T>(m);
    return sparse_success;
  });
  return whole;
}

// ---- the optimizer ----

sparse_status prepare_solve(sparse_handle &handle, sparse_hint_node &hint) {
  const bool as_is = hint.operation == sparse_as_is, lower = (hint.descr.fill == sparse_lower) == as_is;
  sparse_matrix_data *m = as_is ? handle.data : handle.data_t;
  const bool may_copy = handle.format == sparse_csr && hint.descr.type == sparse_triangular &&
                        handle.memory_hint == sparse_copy_arrays && hint.expected_calls >= calls_worth_a_copy;
  if (!may_copy || !m || !m->opt || !m->side || !m->side->diag) return sparse_success;
  if (m->rows == 0 || !m->rows_start || !m->col_indx || !m->values) return sparse_success;

  sparse_triangle triangle = {};
  sparse_solve_data *&solve = m->opt->solve;
  if (solve && (lower ? solve->lower : solve->upper).start) {
    hint.result = solve;
    return sparse_success;
  }
  // From the record on, new values of the diagonal go into both of its arrays: they come first.
  sparse_diag_data &diag = *m->side->diag;
  for (void **array : {&diag.diagonal, &diag.inverse}) {
    if (!*array) *array = allocate_zeroed(m->rows * element_size(handle.data_type));
    if (!*array) return sparse_alloc_failed;
  }
  if (!add_triangle(handle.data_type, *m, lower, triangle)) return sparse_success;
  if (!solve) {
    solve = allocate_record<sparse_solve_data>();
    if (solve) solve->has_diagonal = fill_diagonal(handle.data_type, *m);
  }
  if (!solve) {
    free_triangle(triangle);
    return sparse_alloc_failed;
  }
  (lower ? solve->lower : solve->upper) = triangle;
  hint.result = solve;
  return sparse_success;
}

// ---- solves ----

const sparse_triangle *prepared_triangle(int32_t data_type, const sparse_matrix_data &m, bool lower, bool unit) {
  if (!m.opt || !m.opt->solve || !m.side || !m.side->diag || !m.side->diag->inverse) return nullptr;
  sparse_solve_data &solve = *m.opt->solve;
  sparse_triangle &triangle = lower ? solve.lower : solve.upper;
  if (!triangle.start) return nullptr;
  refresh(solve, [&] {
    if (solve.lower.start) fill_triangle(data_type, m, true, solve.lower);
    if (solve.upper.start) fill_triangle(data_type, m, false, solve.upper);
    solve.has_diagonal = fill_diagonal(data_type, m);
  });
  return unit || solve.has_diagonal ? &triangle : nullptr;
}

template <class T> void sweep_triangle(const sparse_triangle &t, index_t rows, bool lower, const T *inverse, T *x) {
  using kernels = sweep_kernels<T>;
  const index_t slices = (int64_t(rows) + height - 1) / height, tail = rows % height;
  if (slices == 0) return;
  const int64_t last = (int64_t(slices) - 1) * height;
  const T *values = static_cast<const T *>(t.values), *inner = static_cast<const T *>(t.inner);
  if (lower && inverse)
    kernels::forward_n(nullptr, slices, tail, t.columns, values, t.start, t.steps, t.masks, nullptr, t.kinds, inner, x,
                       x, x, inverse);
  else if (lower)
    kernels::forward_u(nullptr, slices, tail, t.columns, values, t.start, t.steps, t.masks, nullptr, t.kinds, inner, x,
                       x, x);
  else if (inverse)
    kernels::backward_0(nullptr, slices, tail, t.columns, values, t.start, t.masks + last, nullptr, t.kinds, inner,
                        x + last, x, x + last, inverse + last);
  else
    kernels::backward_u(nullptr, slices, tail, t.columns, values, t.start, t.masks + last, nullptr, t.kinds, inner,
                        x + last, x, x + last);
}

#define SOLVE(T) template void sweep_triangle(const sparse_triangle &, index_t, bool, const T *, T *);
SOLVE(float)
SOLVE(double)
SOLVE(zelk_complex_float)
SOLVE(zelk_complex_double)

} // namespace zelk::ZELK_WIDTH
