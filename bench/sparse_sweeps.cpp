// Sweeps over triangles in slices, beyond the caches, against reading as many bytes as must move.
#include "zelk_avx2/sparse_sweeps.h"
#include "bench/support/limits.h"
#include "core/team.h"
#include "core/zelk_core_handles.h"
#include "core/zelk_core_settings.h"

using namespace zelk;
using namespace zelk::bench;

// 256 MB of full slices with `length` steps that reach back some rows. Those of kind 1 are chains: every row needs the
// one that is solved just before it.
template <class I, class T> struct triangle {
  // A slice is eight consecutive rows, stored step by step: one entry for each of the eight rows,
  // then the next step. Sizes are derived in this order, so slices must stay declared before rows,
  // and both before the arrays.
  I slices, rows;
  std::shared_ptr<T> values, inner;
  // start counts steps, not entries: slice i begins at entry 8 * start[i]. There is one mask per
  // row, and one kind and number of steps per slice.
  std::shared_ptr<I> columns, start, steps, masks, kinds;

  // With double values, 32-bit indices and length 4, a slice takes 8 * 4 * 12 = 384 bytes, which
  // gives 699,050 slices and 5,592,400 rows. Longer rows mean fewer of them, in the same memory.
  triangle(bool upper, I length, I kind)
      : slices((256 << 20) / (8 * length * (sizeof(T) + sizeof(I)))), rows(8 * slices),
        values(buffer<T>(int64_t(rows) * length, 0.01)), inner(buffer<T>(rows, 0.01)),
        columns(array(int64_t(rows) * length)), start(array(slices + 1)), steps(array(slices)), masks(array(rows)),
        kinds(array(slices)) {
    uint64_t state = 1;
    for (I i = 0; i < slices; ++i) {
      start.get()[i + 1] = (i + 1) * length;
      steps.get()[i] = length - 1; // and one that doesn't count
      kinds.get()[i] = kind;
      // Each row's mask has the bit of the row solved right after it in its slice. Going forward,
      // row 2 gets 8, bit 3, and row 7 gets 256 & 255 = 0, as nothing follows. Going backward, row
      // 2 gets 2, bit 1, and row 0 gets 0.
      for (I k = 0; k < 8; ++k) masks.get()[8 * i + k] = upper ? 1 << k >> 1 : 2 << k & 255;
      for (int64_t p = 8 * int64_t(i) * length; p < 8 * int64_t(i + 1) * length; ++p) {
        // A linear congruential generator from a fixed seed, so every run has the same pattern.
        // Its low bits repeat quickly; only the high ones are used below.
        state = state * 6364136223846793005u + 1442695040888963407u;
        // Reaches back from the row before the slice, so no later slice refers to its own rows:
        // with i = 100 and length 4, columns lie in 720 to 799 and the slice is 800 to 807. The
        // unsigned difference becomes negative again when converted to I, and is then raised to 0,
        // as for the whole first slice.
        const I column = std::max<I>(0, 8 * i - 1 - (state >> 33) % (20 * length));
        // Mirrored for a backward sweep: slice 0 then stands for the last eight rows, and its
        // columns lie towards the end.
        columns.get()[p] = upper ? rows - 1 - column : column;
      }
    }
  }
  double bytes() const {
    // start[1] is the length. Besides its entries, each row has four numbers (inner, right side,
    // solution, inverse) and a mask; the few arrays with one item per slice aren't counted.
    return double(rows) * start.get()[1] * (sizeof(T) + sizeof(I)) + double(rows) * (4 * sizeof(T) + sizeof(I));
  }

private:
  // The parentheses zero the array, which start[0] relies on.
  static std::shared_ptr<I> array(int64_t n) { return {new I[n](), std::default_delete<I[]>()}; }
};

template <class I, class T, class Kernel>
static void run(benchmark::State &state, bool upper, int kind, Kernel kernel) {
  const triangle<I, T> a(upper, state.range(0), kind);
  auto rhs = buffer<T>(a.rows), x = buffer<T>(a.rows), inverse = buffer<T>(a.rows, 0.5);
  race(
      state, a.bytes(), [&] { kernel(a, rhs.get(), x.get(), inverse.get()); },
      traffic_limit(traffic::reading, a.bytes()));
}

template <class I, class T, class Kernel>
static void add(const std::string &name, bool upper, int kind, Kernel kernel) {
  // The argument is the length of the rows, not a number of threads.
  add_race(name, 20, run<I, T, Kernel>, upper, kind, kernel)->Arg(4)->Arg(16);
}

// x is passed twice: as the vector that the columns index, and as the place where the first
// slice's solution goes.
#define ADD_FORWARD(kernel, T, I, width, kind)                                                                         \
  add<I, T>(#kernel "/" #width "/kind_" #kind, false, kind,                                                            \
            [](const triangle<I, T> &a, const T *rhs, T *x, const T *inverse) {                                        \
              zelk_sparse_##kernel##_##width##_avx2(nullptr, a.slices, 0, a.columns.get(), a.values.get(),             \
                                                    a.start.get(), a.steps.get(), a.masks.get(), nullptr,              \
                                                    a.kinds.get(), a.inner.get(), rhs, x, x, inverse);                 \
            });
// Columns are absolute, so the x that they index keeps its origin, while the arrays addressed by
// row start at the last eight rows. The arrays stored by slice start at their beginning, since the
// constructor numbered slices from the end.
#define ADD_BACKWARD(kernel, T, I, width, kind)                                                                        \
  add<I, T>(#kernel "/" #width "/kind_" #kind, true, kind,                                                             \
            [](const triangle<I, T> &a, const T *rhs, T *x, const T *inverse) {                                        \
              const int64_t last = a.rows - 8;                                                                         \
              zelk_sparse_##kernel##_##width##_avx2(nullptr, a.slices, 0, a.columns.get(), a.values.get(),             \
                                                    a.start.get(), a.masks.get() + last, nullptr, a.kinds.get(),       \
                                                    a.inner.get(), rhs + last, x, x + last, inverse + last);           \
            });
// The high_opt kernels are run on chains only, beside the ordinary ones on the same data.
#define ADD(letter, T, I, width)                                                                                       \
  ADD_FORWARD(letter##_sv_fwd_ker_n, T, I, width, 0)                                                                   \
  ADD_FORWARD(letter##_sv_fwd_ker_n, T, I, width, 1)                                                                   \
  ADD_FORWARD(letter##_sv_fwd_ker_n_high_opt, T, I, width, 1)                                                          \
  ADD_BACKWARD(letter##_sv_bwd_ker0, T, I, width, 0)                                                                   \
  ADD_BACKWARD(letter##_sv_bwd_ker0, T, I, width, 1)                                                                   \
  ADD_BACKWARD(letter##_sv_bwd_ker0_high_opt, T, I, width, 1)

// ---- whole solves with a handle: row by row or prepared, on one thread or on all ----

enum class shape { band, grid, scattered };

static std::vector<int32_t> columns_left_of(shape how, int32_t i, uint64_t &state) {
  // A grid 300 wide: the neighbour above and the one to the left, where -1 stands for none. Row
  // 301 gets 1 and 300, row 300 gets 0 and -1. In the first line the neighbour above is negative
  // too; the caller drops these.
  if (how == shape::grid) return {i - 300, i % 300 > 0 ? i - 1 : -1};
  std::vector<int32_t> columns;
  for (int32_t k = 8; k > 0; --k) {
    state = state * 6364136223846793005u + 1442695040888963407u;
    // The band's columns come out ascending, i - 8 to i - 1. Scattered ones are drawn below i,
    // where max avoids a division by zero in row 0. Draws may repeat a column, and repeats are
    // kept.
    columns.push_back(how == shape::band ? i - k : int32_t((state >> 33) % std::max(i, 1)));
  }
  std::sort(columns.begin(), columns.end());
  return columns;
}

// By rows, prepared, or prepared and after one new value: a solve, or a product with the same matrix.
enum class use { by_rows, prepared, changed, changed_product };

static void solve_sides(benchmark::State &state, shape how, int32_t rows, use what, int32_t sides, int32_t layout) {
  std::vector<int32_t> starts = {0}, columns;
  std::vector<double> values, x(sides * rows, 1), y(sides * rows);
  uint64_t random = 1;
  for (int32_t i = 0; i < rows; ++i) {
    for (const int32_t j : columns_left_of(how, i, random)) {
      // Drops missing neighbours and the 0 drawn for row 0, which would be a second diagonal
      // entry.
      if (j < 0 || j >= i) continue;
      columns.push_back(j);
      values.push_back(0.01);
    }
    // The diagonal is the largest column of its row, so adding it last keeps the columns
    // ascending.
    columns.push_back(i);
    values.push_back(2);
    starts.push_back(columns.size());
  }
  sparse_handle_i4 *handle;
  zelk_sparse_d_create_csr_i4_avx2(&handle, 0, rows, rows, starts.data(), &starts[1], columns.data(), values.data());
  const sparse_descr descr = {sparse_triangular, sparse_lower, sparse_non_unit}, whole = {sparse_general, 0, 0};
  if (what != use::by_rows) {
    if (what == use::changed_product)
      zelk_sparse_set_mv_hint_i4_avx2(handle, sparse_as_is, whole, 1000);
    else
      zelk_sparse_set_sv_hint_i4_avx2(handle, sparse_as_is, descr, 1000);
    zelk_sparse_optimize_i4_avx2(handle);
  }
  // Per row, 4 bytes of row start and 16 for each side, in x and y together. The grid has 269,400
  // entries: about 5 MB with one side, 26.6 MB with 16.
  const double one = 1, zero = 0, bytes = 12.0 * columns.size() + (4 + 16.0 * sides) * rows;
  // The distance between rows, which hold one number per side, or between columns, which hold one
  // per row: 16 or 90,000 for the grid.
  const int32_t ld = layout == sparse_row_major ? sides : rows;
  zelk_core_set_threads(state.range(0));
  race(
      state, bytes,
      [&] {
        // Depends on the order of the enumerators: both changed uses come last. The diagonal is
        // already 2, so the matrix keeps its numbers and only the cost of a change is added,
        // within the timed call.
        if (what >= use::changed) zelk_sparse_d_set_value_i4_avx2(handle, rows / 2, rows / 2, 2);
        if (what == use::changed_product)
          zelk_core_sparse_mv_i4(sparse_as_is, &one, handle, whole, x.data(), &zero, y.data());
        else if (sides > 1)
          zelk_core_sparse_trsm_i4(sparse_as_is, &one, handle, descr, layout, x.data(), sides, ld, y.data(), ld);
        else
          zelk_core_sparse_trsv_i4(sparse_as_is, &one, handle, descr, x.data(), y.data());
      },
      traffic_limit(traffic::reading, bytes));
  zelk_core_set_threads(0);
  // Nothing owns the handle here, so it is destroyed by hand, after its last use in the race.
  zelk_sparse_destroy_i4_avx2(handle);
}

static void solve_lower(benchmark::State &state, shape how, int32_t rows, use what) {
  // With one side the trsm branch isn't taken, so the layout has no effect.
  solve_sides(state, how, rows, what, 1, sparse_column_major);
}

static void add_solves(const std::string &name, shape how, int32_t rows) {
  add_race("d/i4/" + name + "/by_rows", 20, solve_lower, how, rows, use::by_rows)->ArgName("threads")->Arg(1);
  add_race("d/i4/" + name + "/prepared", 20, solve_lower, how, rows, use::prepared)
      ->ArgName("threads")
      ->Arg(1)
      ->Arg(zelk_core_processors());
}

[[maybe_unused]] static const bool added = [] {
  // By the count in solve_sides, one call moves about 64 MB for the band, 5 MB for the grid and
  // 128 MB for the scattered matrix.
  add_solves("band", shape::band, 500000);
  add_solves("grid", shape::grid, 90000);
  add_solves("scattered", shape::scattered, 1000000);
  for (const use what : {use::by_rows, use::prepared}) {
    const std::string name = what == use::prepared ? "d/i4/grid/prepared/16_sides" : "d/i4/grid/by_rows/16_sides";
    add_race(name + "/rows", 20, solve_sides, shape::grid, 90000, what, 16, sparse_row_major)->Arg(1);
    add_race(name + "/columns", 20, solve_sides, shape::grid, 90000, what, 16, sparse_column_major)->Arg(1);
  }
  add_race("d/i4/grid/new_value", 20, solve_lower, shape::grid, 90000, use::changed)->Arg(1);
  add_race("d/i4/grid/new_value_product", 20, solve_lower, shape::grid, 90000, use::changed_product)->Arg(1);
  ADD(s, float, int32_t, i4)
  ADD(d, double, int32_t, i4)
  ADD(c, zelk_complex_float, int32_t, i4)
  ADD(z, zelk_complex_double, int32_t, i4)
  ADD(d, double, int64_t, i8)
  return true;
}();
