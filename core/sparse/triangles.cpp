#include "core/sparse/triangles.h"

#include <algorithm>
#include <cstring>
#include <limits>

#include "rounding/products.h"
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

struct slice_plan {
  int64_t steps = 0, kind = 0;
  int64_t inner_values() const { return kind < 0 ? height * height : kind == 0 ? 0 : height; }
};

static slice_plan plan_slice(const triangle_rows &rows, int64_t slice) {
  int64_t outside[height] = {}, inside[height] = {}, nearest = height;
  rows.each_entry(slice, [&](int64_t i, int64_t column, int64_t) {
    const bool own = column / height == slice;
    ++(own ? inside : outside)[i % height];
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
    const slice_plan plan = {t.steps[i], t.kinds[i]};
    index_t *masks = t.masks + slice * height;
    std::fill_n(inner, plan.inner_values(), T{});
    int64_t taken[height] = {};
    rows.each_entry(slice, [&](int64_t row, int64_t column, int64_t p) {
      const int64_t r = row % height, k = column % height;
      if (column / height == slice) {
        T &place = inner[plan.kind < 0 ? k * height + r : r];
        place = plus(place, T(values[p])); // entries of one place add up
        masks[k] |= index_t(1) << r;
      } else {
        const int64_t at = first + taken[r]++ * height + r;
        to[at] = values[p];
        t.columns[at] = column;
      }
    });
    for (int64_t r = 0; r < height; ++r) {
      for (int64_t at = first + taken[r] * height + r; at < first + plan.steps * height; at += height) {
        to[at] = {};
        t.columns[at] = rows.m.rows; // the 0 behind x: any other element might be infinite
      }
    }
    inner += plan.inner_values();
  }
}

void fill_triangle(int32_t data_type, const sparse_matrix_data &m, bool lower, sparse_triangle &triangle) {
  const triangle_rows rows = {m, lower};
  switch (data_type) {
  case sparse_double:
    return fill_values<double>(rows, triangle);
  case sparse_single:
    return fill_values<float>(rows, triangle);
  case sparse_double_complex:
    return fill_values<zelk_complex_double>(rows, triangle);
  default:
    return fill_values<zelk_complex_float>(rows, triangle);
  }
}

bool add_triangle(int32_t data_type, const sparse_matrix_data &m, bool lower, sparse_triangle &triangle) {
  const triangle_rows rows = {m, lower};
  const int64_t slices = rows.slices();
  const size_t size = element_size(data_type);
  int64_t steps = 0, inner = 0;
  for (int64_t i = 0; i < slices; ++i) {
    const slice_plan plan = plan_slice(rows, i);
    steps += plan.steps;
    inner += plan.inner_values();
  }
  if (steps > std::numeric_limits<index_t>::max() / height) return false;

  const auto indices = [](int64_t n) { return static_cast<index_t *>(allocate_zeroed((n + 1) * sizeof(index_t))); };
  sparse_triangle t = {indices(slices),
                       indices(slices),
                       indices(steps * height),
                       indices(slices * height),
                       indices(slices),
                       allocate((steps * height + 1) * size),
                       allocate((inner + 1) * size)};
  if (!t.start || !t.steps || !t.columns || !t.masks || !t.kinds || !t.values || !t.inner) {
    for (index_t **array : {&t.start, &t.steps, &t.columns, &t.masks, &t.kinds}) release(*array);
    release(t.values);
    release(t.inner);
    return false;
  }
  for (int64_t i = 0; i < slices; ++i) {
    const slice_plan plan = plan_slice(rows, rows.slice(i));
    t.steps[i] = plan.steps;
    t.start[i + 1] = t.start[i] + plan.steps;
    t.kinds[i] = plan.kind;
  }
  triangle = t;
  fill_triangle(data_type, m, lower, triangle);
  return true;
}

template <class T> void solve_triangle(const sparse_triangle &t, index_t rows, bool lower, const T *inverse, T *x) {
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

#define SOLVE(T) template void solve_triangle(const sparse_triangle &, index_t, bool, const T *, T *);
SOLVE(float)
SOLVE(double)
SOLVE(zelk_complex_float)
SOLVE(zelk_complex_double)

} // namespace zelk::ZELK_WIDTH
