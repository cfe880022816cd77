// Solves with a prepared triangle of blocks beyond the caches, on one thread, against reading as many bytes as must
// move.
#include "bench/support/limits.h"
#include "core/zelk_core_settings.h"
#include "zelk_avx2/sparse.h"

extern "C" sparse_status zelk_core_sparse_trsv_i4(int32_t, const void *, sparse_handle_i4 *, sparse_descr, const void *,
                                                  void *);

using namespace zelk;
using namespace zelk::bench;

template <class T, class Create> static void solve(benchmark::State &state, Create create, int32_t type) {
  const int32_t size = state.range(0), layout = state.range(1), length = 8;
  const int32_t rows = (128 << 20) / (length * (size * size * sizeof(T) + sizeof(int32_t))), blocks = rows * length;
  auto values = buffer<T>(int64_t(blocks) * size * size, 0.01), x = buffer<T>(int64_t(rows) * size), y = x;
  std::vector<int32_t> starts, columns;
  uint64_t random = 1;
  for (int32_t i = 0; i <= rows; ++i) {
    starts.push_back(columns.size());
    for (int32_t k = 1; k < length && i < rows; ++k) {
      random = random * 6364136223846793005u + 1442695040888963407u;
      columns.push_back(std::max<int32_t>(0, i - 1 - (random >> 33) % 100));
    }
    if (i < rows) columns.push_back(i);
    for (int32_t k = 0; k < size && i < rows; ++k)
      values.get()[(int64_t(columns.size()) - 1) * size * size + k * (size + 1)] = buffer<T>(1, 2).get()[0];
  }
  // Row 0 has nothing left of its diagonal block.
  starts[0] = length - 1;
  sparse_handle_i4 *handle;
  create(&handle, 0, layout, rows, rows, size, starts.data(), &starts[1], columns.data(), values.get());
  const sparse_descr descr = {type, sparse_lower, sparse_non_unit};
  zelk_sparse_set_sv_hint_i4_avx2(handle, sparse_as_is, descr, 100);
  zelk_sparse_optimize_i4_avx2(handle);
  zelk_core_set_threads(1);
  const T one = buffer<T>(1, 1).get()[0];
  const double bytes = double(blocks) * (size * size * sizeof(T) + sizeof(int32_t));
  race(
      state, bytes, [&] { zelk_core_sparse_trsv_i4(sparse_as_is, &one, handle, descr, x.get(), y.get()); },
      traffic_limit(traffic::reading, bytes));
  zelk_sparse_destroy_i4_avx2(handle);
}

#define ADD(letter, T)                                                                                                 \
  for (const int32_t type : {sparse_triangular, sparse_block_triangular})                                              \
    add_race(#letter "/type_" + std::to_string(type), 10,                                                              \
             solve<T, decltype(&zelk_sparse_##letter##_create_bsr_i4_avx2)>,                                           \
             zelk_sparse_##letter##_create_bsr_i4_avx2, type)                                                          \
        ->ArgsProduct({{2, 3, 4, 5, 8, 16}, {sparse_row_major, sparse_column_major}});

[[maybe_unused]] static const bool added = [] {
  ADD(s, float)
  ADD(d, double)
  ADD(c, zelk_complex_float)
  ADD(z, zelk_complex_double)
  return true;
}();
