/*
 * Packs the entries on one side of a sparse matrix's diagonal into slices of slice_rows rows and
 * solves with them, for one vector or several right-hand sides. add_triangle may sort the rows by
 * level and makes the arrays, fill_triangle then puts in columns and values, and after that
 * sweep_triangle or sweep_abreast can run. Layout, filling and sweep_abreast walk the slices
 * through triangle_rows, whose order also decides where a slice is stored, so they need the same
 * matrix and side. Entries between rows of one slice are kept apart, with bit masks; the rest form
 * steps with one place per row.
 */
#include "core/sparse/triangles.h"

#include <algorithm>
#include <limits>
#include <numeric>

#include "core/sparse/drivers.h"
#include "core/sparse/forms.h"
#include "core/sparse/levels.h"
#include "rounding/steps.h"
#include "sparse/solve/sweeps.h"
#include "storage/solved_slices.h"

namespace zelk::ZELK_WIDTH {

// The entries on one side of the diagonal, in the order of the solve. Rows and columns are numbered as the triangle has
// them.
struct triangle_rows {
  // m keeps its own numbering and base. `order` leads from a row of the triangle to one of the
  // matrix, `places` back; both are null if rows keep their numbers.
  const sparse_matrix_data &m;
  bool lower;
  const index_t *order, *places;
  triangle_use use = triangle_use::solves;

  // Whether an entry of rows begin to end - 1 is one of those within their slice.
  bool is_inner(int64_t column, int64_t begin, int64_t end) const {
    // Products don't wait for solved rows, so for them all entries go into the steps.
    return use != triangle_use::products && column >= begin && column < end;
  }
  // Calls work(i, begin, end) for the rows of the i-th slice that is solved.
  template <class Work> void each_slice(const Work &work) const {
    // For 20 rows without an order and slices of 8 there are 3 slices. A lower triangle has rows 0
    // to 7 in slice 0, 8 to 15 in slice 1 and 16 to 19 in slice 2; an upper one that is solved has
    // 16 to 19 in slice 0 and ends with 0 to 7.
    const int64_t n = m.rows, slices = (n + slice_rows - 1) / slice_rows;
    if (!order) {
      for (int64_t i = 0; i < slices; ++i) {
        const bool ascends = lower || use == triangle_use::products;
        const int64_t begin = (ascends ? i : slices - 1 - i) * slice_rows;
        work(i, begin, std::min(begin + slice_rows, n));
      }
      return;
    }
    const level_order levels(order);
    // A slice never reaches into the next level, so its rows don't wait for one another. With
    // slice_rows 8, levels of 10 and 3 rows make slices of 8, 2 and 3 rows; the number of slices
    // thus doesn't follow from the number of rows.
    for (int64_t level = 0, i = 0; level < levels.levels; ++level) {
      const int64_t end = levels.first[level + 1];
      for (int64_t begin = levels.first[level]; begin < end; begin += slice_rows)
        work(i++, begin, std::min(begin + slice_rows, end));
    }
  }
  // Calls work(row, column, position) for the entries of some rows.
  template <class Work> void each_entry(int64_t begin, int64_t end, const Work &work) const {
    for (int64_t row = begin; row < end; ++row) {
      // The side is told by the matrix's numbers, before columns are translated: once rows are
      // sorted, an upper entry names an earlier place too. The diagonal belongs to neither side.
      const int64_t i = order ? int64_t(level_order(order).rows[row]) : row;
      zelk::ZELK_WIDTH::each_entry(m, i, [&](int64_t column, int64_t p) {
        if (lower ? column < i : column > i) work(row, places ? int64_t(places[column]) : column, p);
      });
    }
  }
};

struct slice_needs {
  int64_t steps, more_steps, entries; // more for products alone
  slice_kind kind;
};

// A slice gets as many steps as its fullest row has entries outside. The kind says how those
// inside are kept: 0 for none, the smallest distance if no row has more than one, -1 for a full
// square. If row 2 takes from row 0 and row 3 from row 2, the kind is 1. Two entries at the same
// place count as two, which gives -1.
static slice_needs needs_of(const triangle_rows &rows, int64_t begin, int64_t end) {
  int64_t outside[slice_rows] = {}, inside[slice_rows] = {}, nearest = slice_rows;
  rows.each_entry(begin, end, [&](int64_t row, int64_t column, int64_t) {
    const bool own = rows.is_inner(column, begin, end);
    int64_t *counts = own ? inside : outside;
    ++counts[row - begin];
    if (own) nearest = std::min(nearest, std::abs(column - row));
  });
  const int64_t most = *std::max_element(inside, inside + slice_rows);
  return {.steps = *std::max_element(outside, outside + slice_rows),
          .more_steps = rows.use == triangle_use::sweeps_and_products ? most : 0,
          .entries =
              std::accumulate(outside, outside + slice_rows, std::accumulate(inside, inside + slice_rows, int64_t(0))),
          .kind = {most == 0   ? 0
                   : most == 1 ? nearest
                               : -1}};
}

template <class T>
static void fill_slice(const triangle_rows &rows, sparse_triangle &t, int64_t i, int64_t begin, int64_t end, T *inner) {
  const unaligned<T> *values = anywhere(static_cast<const T *>(rows.m.values));
  T *const to = static_cast<T *>(t.values);
  const slice_kind kind = {t.kinds[i]};
  const int64_t first = int64_t(t.start[i]) * slice_rows;
  // Inner values are added to what is there, so a slice that is filled again has to start from
  // zeros. The masks aren't cleared, which is right as long as the pattern stays the same.
  std::fill_n(inner, kind.values(), T{});
  // Steps from `counted` on hold the inner entries a second time, so that products can go by steps
  // alone. If there are none, owned equals counted.
  const int64_t counted = t.steps[i], owned = int64_t(t.start[i + 1]) - t.start[i];
  int64_t taken[slice_rows] = {}, more[slice_rows] = {};
  const auto put = [&](int64_t step, int64_t r, T value, int64_t column) {
    // A step holds one place for each row of the slice: with slices of 8, step 2 of row 3 is 19
    // places after the first.
    const int64_t at = first + step * slice_rows + r;
    to[at] = value;
    t.columns[at] = column;
  };
  rows.each_entry(begin, end, [&](int64_t row, int64_t column, int64_t p) {
    const int64_t r = row - begin, k = column - begin;
    if (rows.is_inner(column, begin, end)) {
      T &place = inner[kind.dense() ? k * slice_rows + r : r];
      place = plus(place, T(values[p])); // entries of one place add up
      // Indexed by the row that gives, with a bit for the row that takes. With slices of 8 and
      // begin 8, row 11 taking from column 9 sets bit 3 of masks[9], and a dense slice keeps the
      // value at 1 * 8 + 3 = 11.
      t.masks[column] |= index_t(1) << r;
      if (owned > counted) put(counted + more[r]++, r, values[p], column);
    } else {
      put(taken[r]++, r, values[p], column);
    }
  });
  // Others name the 0 behind x: any other element might be infinite.
  for (int64_t r = 0; r < slice_rows; ++r) {
    // Vectors for sweep_triangle therefore need one more element than there are rows, and it has
    // to be 0. The filling comes after a row's own entries, so solve_slice can stop at the first
    // such column.
    for (int64_t step = taken[r]; step < counted; ++step) put(step, r, {}, rows.m.rows);
    for (int64_t step = counted + more[r]; step < owned; ++step) put(step, r, {}, rows.m.rows);
  }
}

// All slices, or only the one with a row of the matrix that has a new value.
template <class T> static void fill_values(const triangle_rows &rows, sparse_triangle &t, int64_t changed) {
  // `changed` is a row of the matrix, or negative for all; in a sorted triangle it has to be
  // turned into a place first.
  const int64_t only = changed >= 0 && t.places ? int64_t(t.places[changed]) : changed;
  T *inner = static_cast<T *>(t.inner);
  rows.each_slice([&](int64_t i, int64_t begin, int64_t end) {
    // Slices that are left out still move `inner` on: where a slice's inner values start isn't
    // stored but follows from the kinds before it.
    if (only < 0 || (only >= begin && only < end)) fill_slice(rows, t, i, begin, end, inner);
    inner += slice_kind{t.kinds[i]}.values();
  });
  // Sorted triangles have their own copy of the inverted diagonal, in the order of the solve. It
  // is taken from the matrix's side data, which must be up to date before this runs.
  if (!t.order) return;
  const level_order order(t.order);
  const int64_t first = std::max<int64_t>(only, 0), last = only < 0 ? int64_t(rows.m.rows) : only + 1;
  for (int64_t k = first; k < last; ++k)
    static_cast<T *>(t.inverse)[k] = static_cast<const T *>(rows.m.side->diag->inverse)[order.rows[k]];
}

// Needs arrays that add_triangle laid out for the same side and use, since a slice has just the
// room that was counted for it.
void fill_triangle(int32_t data_type, const sparse_matrix_data &m, bool lower, sparse_triangle &t, int64_t row,
                   triangle_use use) {
  run_with_type(data_type, [&]<class T>(T) { fill_values<T>({m, lower, t.order, t.places, use}, t, row); });
}

// Also takes a triangle that is only partly made: add_triangle starts with null pointers and comes
// here when a step fails.
void free_triangle(sparse_triangle &t) {
  for (index_t **array : {&t.start, &t.steps, &t.columns, &t.masks, &t.kinds, &t.order, &t.places}) release(*array);
  for (void **array : {&t.values, &t.inner, &t.inverse}) release(*array);
}

// Whether sorting the rows by level pays. Where levels are wide, threads share them. Else it helps matrices of which
// most rows wait for the one just before, as long as the caches bear with vectors that are read and written all over.
static bool suits_levels(size_t element_size, const triangle_rows &rows, const level_order &order) {
  constexpr int64_t rows_to_share = 8 * rows_of_piece, rows_to_fill_slices = 32, bytes_in_caches = 16 << 20;
  if (order.rows_of_a_level() >= rows_to_share) return true;
  int64_t entries = 0, neighbours = 0;
  // No order is applied yet, so a distance of 1 means the row next to it in the matrix.
  rows.each_entry(0, rows.m.rows, [&](int64_t row, int64_t column, int64_t) {
    ++entries;
    neighbours += std::abs(row - column) == 1;
  });
  // With indices of 4 bytes and doubles, 1,000,000 entries in 200,000 rows take 1,200,000 * 12 =
  // 14,400,000 bytes, which is within the limit of 16,777,216.
  return order.rows_of_a_level() >= rows_to_fill_slices && neighbours >= rows.m.rows / 2 &&
         (entries + rows.m.rows) * int64_t(sizeof(index_t) + element_size) <= bytes_in_caches;
}

// Sorts the rows by level if that pays. False when memory is short.
static bool choose_order(size_t element_size, const sparse_matrix_data &m, bool lower, sparse_triangle &t) {
  t.order = order_by_level(m, lower);
  if (!t.order) return false;
  const level_order order(t.order);
  // Not sorting is a success as well. A null t.order then tells the later steps that rows keep
  // their numbers, so release has to leave it null.
  if (!suits_levels(element_size, {m, lower, nullptr, nullptr}, order)) {
    release(t.order);
    return true;
  }
  t.places = allocate_array<index_t>(m.rows);
  t.inverse = allocate(m.rows * element_size);
  if (!t.places || !t.inverse) return false;
  // This is the inverse permutation: order.rows {2, 0, 1} gives places {1, 2, 0}.
  for (int64_t k = 0; k < m.rows; ++k) t.places[order.rows[k]] = k;
  return true;
}

// Counts first, then allocates. False can also mean that slices don't pay for this matrix, not
// just that memory is short.
static bool lay_out(size_t element_size, const sparse_matrix_data &m, bool lower, sparse_triangle &t,
                    triangle_use use) {
  if (use == triangle_use::solves && !choose_order(element_size, m, lower, t)) return false;
  const triangle_rows rows = {m, lower, t.order, t.places, use};
  int64_t slices = 0, inner = 0, entries = 0;
  rows.each_slice([&](int64_t, int64_t, int64_t) { ++slices; });
  t.start = allocate_zeros<index_t>(slices + 1);
  t.steps = allocate_array<index_t>(slices);
  t.masks = allocate_zeros<index_t>(slices * slice_rows);
  t.kinds = allocate_array<index_t>(slices);
  if (!t.start || !t.steps || !t.masks || !t.kinds) return false;
  // Keeps start times slice_rows within index_t. The sum itself runs in 64 bits and is cut to this
  // limit where it is stored; if that was ever needed, the test after the loop fails.
  const int64_t most = std::numeric_limits<index_t>::max() / slice_rows;
  int64_t steps = 0;
  rows.each_slice([&](int64_t i, int64_t begin, int64_t end) {
    const slice_needs needs = needs_of(rows, begin, end);
    steps += needs.steps + needs.more_steps;
    inner += needs.kind.values();
    entries += needs.entries;
    t.steps[i] = needs.steps;
    t.start[i + 1] = std::min(steps, most);
    t.kinds[i] = needs.kind.code;
  });
  // Turns down matrices whose slices would be mostly filling. 1000 rows with 4000 entries may take
  // up to 2500 steps, which are 20,000 places with slices of 8.
  if (steps > std::min((entries + m.rows) / 2, most)) return false;
  t.columns = allocate_array<index_t>(steps * slice_rows);
  t.values = allocate(steps * slice_rows * element_size);
  t.inner = allocate(inner * element_size);
  return t.columns && t.values && t.inner;
}

// Works on a local triangle, so the caller's stays as it was on failure. On success there is room
// for columns and values, but fill_triangle has yet to write them.
bool add_triangle(int32_t data_type, const sparse_matrix_data &m, bool lower, sparse_triangle &triangle,
                  triangle_use use) {
  sparse_triangle t = {};
  if (!lay_out(element_size(data_type), m, lower, t, use)) {
    free_triangle(t);
    return false;
  }
  triangle = t;
  return true;
}

template <class T> void sweep_triangle(const sparse_triangle &t, bool lower, int64_t slice, int64_t begin, int64_t end,
                                       const T *inverse, T *x) {
  using kernels = sweep_kernels<T>;
  // For rows 0 to 19 and slices of 8 this gives 3 slices, a tail of 4 and a last slice that begins
  // at row 16. A tail of 0 means that the last slice is full.
  const index_t slices = (end - begin + slice_rows - 1) / slice_rows, tail = (end - begin) % slice_rows;
  const int64_t steps = int64_t(t.start[slice]) * slice_rows, last = (int64_t(slices) - 1) * slice_rows;
  const index_t *const start = t.start + slice, *const columns = t.columns + steps, *const kinds = t.kinds + slice,
                       *const masks = t.masks + slice * slice_rows;
  // `inner` isn't moved on to the given slice, so a call that begins after slice 0 needs slices
  // without inner values before it, as those sorted by level are.
  const T *const values = static_cast<const T *>(t.values) + steps, *const inner = static_cast<const T *>(t.inner);
  T *const own = x + begin;
  // Sorted rows are solved front to back even in an upper triangle, as their order is already that
  // of the solve. Without an inverse the diagonal counts as 1. Backward sweeps get x, masks and
  // inverse at the last slice, but start, columns and values at the first one, because slices are
  // stored as they are solved.
  if ((lower || t.order) && inverse)
    kernels::forward_n(nullptr, slices, tail, columns, values, start, t.steps + slice, masks, nullptr, kinds, inner,
                       own, x, own, inverse + begin);
  else if (lower || t.order)
    kernels::forward_u(nullptr, slices, tail, columns, values, start, t.steps + slice, masks, nullptr, kinds, inner,
                       own, x, own);
  else if (inverse)
    kernels::backward_0(nullptr, slices, tail, columns, values, start, masks + last, nullptr, kinds, inner, own + last,
                        x, own + last, inverse + begin + last);
  else
    kernels::backward_u(nullptr, slices, tail, columns, values, start, masks + last, nullptr, kinds, inner, own + last,
                        x, own + last);
}

// ---- several right-hand sides ----

// What a row takes from a solved row of its own slice.
template <class T> struct inner_entry {
  T value;
  // Points to the row's value for the first side; the loop over the sides adds its offset.
  const T *solved;
};

// The rows of the i-th slice, one after another. Order and rounding are those of the sweeps, which have the rows in the
// lanes instead of the sides.
template <bool forward, bool partial, class T>
static void solve_slice(const sparse_triangle &t, int64_t n, int64_t i, int64_t begin, int64_t end, const T *inner,
                        const T *inverse, T alpha, bool conjugated, const right_sides<T> &sides) {
  const slice_kind kind = {t.kinds[i]};
  const int64_t size = end - begin, lead = kind.lead(), first = int64_t(t.start[i]) * slice_rows;
  const index_t *const order = t.order ? level_order(t.order).rows : nullptr;
  const auto row_of = [=](int64_t k) { return order ? int64_t(order[k]) : k; };
  // x and y keep the matrix's numbering here even if the triangle is sorted, so places have to be
  // translated back before they are used.
  const auto place = [=, ld = int64_t(sides.ld)](int64_t k) { return row_of(k) * ld; };
  for (int64_t done = 0; done < size; ++done) {
    const int64_t r = forward ? done : size - 1 - done, row = place(begin + r);
    // Fetches a row that is solved a little later; near the end of the solve there is none.
    const int64_t next = begin + r + (forward ? rows_ahead : -rows_ahead);
    if (next >= 0 && next < n) fetch_row(sides, row_of(next));
    const index_t *const columns = t.columns + first + r;
    const T *const values = static_cast<const T *>(t.values) + first + r;
    int64_t steps = 0, inside = 0;
    while (steps < t.steps[i] && columns[steps * slice_rows] < n) ++steps; // the others only fill the slice up
    inner_entry<T> own[slice_rows];
    // Only rows solved at least `lead` rows before can be needed. With a lead of 1, the fourth
    // row, where done is 3, looks at s from 0 to 2.
    for (int64_t s = 0; s <= done - lead; ++s) {
      const int64_t k = forward ? s : size - 1 - s;
      if (t.masks[begin + k] >> r & 1)
        own[inside++] = {inner[kind.dense() ? k * slice_rows + r : r], sides.y + place(begin + k)};
    }
    // Backward sweeps add a zero for every entry that isn't there, which makes 0 of -0.
    const bool adds_zeros = steps < t.steps[i] || inside <= done - lead, adds_more = size > lead && r > 0;
    each_register<T>(
        0, sides.count, [&]<class V>(V, int64_t c) __attribute__((always_inline)) {
          // conj(A) y = b is solved as A conj(y) = conj(b), so y holds conjugates until
          // sweep_abreast turns them back.
          V right_side = times<T>(broadcast_element<V>(alpha), load<V>(sides.x + row + c));
          if (conjugated) right_side = conjugate<T>(right_side);
          // Forward, products are taken off the right side one by one; backward, they are added up
          // first and the sum is taken off at the end. Swapping these would change the rounding.
          V sum = forward ? right_side : V{};
          for (int64_t p = 0; p < steps; ++p) {
            const V a = broadcast_element<V>(values[p * slice_rows]);
            const V solved = load<V>(sides.y + place(columns[p * slice_rows]) + c);
            if constexpr (!forward)
              sum = add_half_fused<T>(sum, a, solved);
            else
              sum = is_complex<T> || partial ? sum - times<T>(a, solved) : fma(-a, solved, sum);
          }
          for (int64_t p = 0; p < inside; ++p) {
            const V product = times<T>(broadcast_element<V>(own[p].value), load<V>(own[p].solved + c));
            sum = forward ? sum - product : sum + product;
          }
          const V d = broadcast_element<V>(inverse ? inverse[begin + r] : T{});
          V solution;
          if constexpr (forward) {
            solution = !inverse      ? sum
                       : done < lead ? solve_forward<T, row_end::n, true, partial>(sum, d, V{}, kind)
                                     : solve_forward<T, row_end::n, false, partial>(sum, d, V{}, kind);
          } else {
            if (adds_zeros) sum = sum + V{};
            solution = inverse ? solve_backward<T, row_end::ker0, slice_form::any_kind, true, partial>(
                                     sum, d, times<T>(d, right_side), right_side, kind)
                               : right_side - sum;
            // A right side of -0 minus a sum of 0 is still -0; adding 0 makes it 0.
            if (adds_more) solution = solution + V{};
          }
          store(sides.y + row + c, solution);
        });
  }
}

template <class T> void sweep_abreast(const sparse_matrix_data &m, bool lower, const sparse_triangle &t,
                                      const T *inverse, T alpha, bool conjugated, const right_sides<T> &sides) {
  const auto solve = [&]<bool forward>(std::bool_constant<forward>) {
    const T *inner = static_cast<const T *>(t.inner);
    // Slices have to come as they did when they were filled, or `inner` would point to another
    // slice's values. The default use is that of solves, so an upper triangle laid out for
    // products alone doesn't fit.
    triangle_rows{m, lower, t.order, t.places}.each_slice([&](int64_t i, int64_t begin, int64_t end) {
      // In forward solves of real numbers, a slice that isn't full rounds each product before
      // subtracting it, while full ones fuse the two.
      const auto kernel = end - begin < slice_rows ? solve_slice<forward, true, T> : solve_slice<forward, false, T>;
      kernel(t, m.rows, i, begin, end, inner, inverse, alpha, conjugated, sides);
      inner += slice_kind{t.kinds[i]}.values();
    });
  };
  if (lower || t.order)
    solve(std::true_type{});
  else
    solve(std::false_type{});
  // Has to wait until the last row is solved, as later rows read the conjugated values of earlier
  // ones.
  for (int64_t i = 0; i < m.rows && conjugated; ++i) {
    for (int64_t c = 0; c < sides.count; ++c) {
      auto &y = anywhere(sides.y + i * sides.ld)[c];
      y = conjugate(T(y));
    }
  }
}

#define SWEEP(T)                                                                                                       \
  template void sweep_triangle(const sparse_triangle &, bool, int64_t, int64_t, int64_t, const T *, T *);              \
  template void sweep_abreast(const sparse_matrix_data &, bool, const sparse_triangle &, const T *, T, bool,           \
                              const right_sides<T> &);
// Both templates are defined here and not in the header, so other files can link to these four
// types alone.
SWEEP(float)
SWEEP(double)
SWEEP(zelk_complex_float)
SWEEP(zelk_complex_double)

} // namespace zelk::ZELK_WIDTH
