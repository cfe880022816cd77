// Solves with a prepared triangle of blocks beyond the caches, on one thread, against reading as many bytes as must
// move.
#include "bench/support/band.h"
#include "bench/support/limits.h"
#include "core/zelk_core_handles.h"
#include "core/zelk_core_settings.h"

using namespace zelk;
using namespace zelk::bench;

// A function type rather than a pointer, so that `add` can deduce T from the function it is given.
template <class T> using create_blocks = sparse_status ZELK_SPARSE_CREATE_BSR(int32_t, sparse_handle_i4, T);

// Blocks of one value, but for a diagonal of twos. So many of them are read.
template <class T> static void race_solves(benchmark::State &state, create_blocks<T> *create, const sparse_descr &descr,
                                           int32_t rows, int32_t *starts, int32_t *columns, int64_t counted) {
  const int32_t size = state.range(0), layout = state.range(1), area = size * size;
  // The product is taken in 64 bits, as blocks times their area can be far more than the number of
  // blocks.
  const auto values = buffer<T>(int64_t(starts[rows]) * area, 0.01), two = buffer<T>(1, 2);
  for (int32_t i = 0; i < rows; ++i) {
    for (int32_t p = starts[i]; p < starts[i + 1]; ++p) {
      // Only the block on the diagonal passes the test. Steps of size + 1 hit its diagonal in
      // either layout, at 0, 4 and 8 for size 3. The twos outweigh the rest of a row, which keeps
      // solutions bounded: five blocks of size 8 have 39 other entries of 0.01, or 0.39.
      for (int32_t k = 0; k < size && columns[p] == i; ++k) values.get()[int64_t(p) * area + k * (size + 1)] = *two;
    }
  }
  sparse_handle_i4 *handle;
  create(&handle, 0, layout, rows, rows, size, starts, starts + 1, columns, values.get());
  // The hint has to come before the call that optimizes for it, and both before the race, so that
  // preparation is not timed.
  zelk_sparse_set_sv_hint_i4_avx2(handle, sparse_as_is, descr, 100);
  zelk_sparse_optimize_i4_avx2(handle);
  zelk_core_set_threads(1);
  const auto x = buffer<T>(int64_t(rows) * size), y = buffer<T>(int64_t(rows) * size);
  // A counted block moves its values and one column index, a row of blocks one pointer and its
  // parts of both vectors. With doubles and size 4 that is 132 bytes a block and 68 a row.
  const double bytes =
      double(counted) * (area * sizeof(T) + sizeof(int32_t)) + double(rows) * (sizeof(int32_t) + 2 * size * sizeof(T));
  race(
      state, bytes, [&] { zelk_core_sparse_trsv_i4(sparse_as_is, two.get(), handle, descr, x.get(), y.get()); },
      traffic_limit(traffic::reading, bytes));
  zelk_sparse_destroy_i4_avx2(handle);
}

template <class T> static void solve(benchmark::State &state, create_blocks<T> *create, int32_t type) {
  const int64_t block_bytes = state.range(0) * state.range(0) * sizeof(T) + sizeof(int32_t);
  // The band is sized as if its entries were single numbers, so the 128 MB are scaled by the bytes
  // of such an entry over those of a block. With doubles and size 4 the factor is 12 / 132.
  const band<int32_t, T> a(8, 0, false, (128 << 20) * int64_t(sizeof(T) + sizeof(int32_t)) / block_bytes);
  race_solves<T>(state, create, {type, sparse_lower, sparse_non_unit}, a.rows, a.pointers.get(), a.columns.get(),
                 a.entries);
}

// One triangle of a matrix that has both.
template <class T>
static void solve_half(benchmark::State &state, create_blocks<T> *create, int32_t type, int32_t fill) {
  constexpr int32_t edge = 300, rows = edge * edge;
  std::vector<int32_t> starts = {0}, columns;
  for (int32_t i = 0; i < rows; ++i) {
    // Rising offsets keep the columns sorted. The test drops only what falls outside the matrix,
    // leaving 449398 blocks on five diagonals.
    for (const int32_t j : {i - edge, i - 1, i, i + 1, i + edge}) {
      if (j >= 0 && j < rows) columns.push_back(j);
    }
    starts.push_back(columns.size());
  }
  // The pattern is symmetric, so a triangle with its diagonal has half of the blocks and rows
  // together: (449398 + 90000) / 2 = 269699, whichever side is chosen.
  race_solves<T>(state, create, {type, fill, sparse_non_unit}, rows, starts.data(), columns.data(),
                 (columns.size() + rows) / 2);
}

template <class T> static void add(const std::string &letter, create_blocks<T> *create) {
  for (const int32_t type : {sparse_triangular, sparse_block_triangular})
    add_race(letter + "/type_" + std::to_string(type), 10, solve<T>, create, type)
        ->ArgsProduct({{2, 3, 4, 5, 8, 16}, {sparse_row_major, sparse_column_major}});
}

[[maybe_unused]] static const bool added = [] {
  add("s", zelk_sparse_s_create_bsr_i4_avx2);
  add("d", zelk_sparse_d_create_bsr_i4_avx2);
  add("c", zelk_sparse_c_create_bsr_i4_avx2);
  add("z", zelk_sparse_z_create_bsr_i4_avx2);
  for (const int32_t type : {sparse_triangular, sparse_block_triangular}) {
    for (const int32_t fill : {sparse_lower, sparse_upper})
      add_race("d/half/type_" + std::to_string(type) + (fill == sparse_lower ? "/lower" : "/upper"), 10,
               solve_half<double>, zelk_sparse_d_create_bsr_i4_avx2, type, fill)
          ->ArgsProduct({{4, 6, 8}, {sparse_row_major, sparse_column_major}});
  }
  return true;
}();
