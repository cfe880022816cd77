// Solves with a prepared triangle of blocks beyond the caches, on one thread, against reading as many bytes as must
// move.
#include "bench/support/band.h"
#include "bench/support/limits.h"
#include "core/zelk_core_settings.h"
#include "zelk_avx2/sparse.h"

extern "C" sparse_status zelk_core_sparse_trsv_i4(int32_t, const void *, sparse_handle_i4 *, sparse_descr, const void *,
                                                  void *);

using namespace zelk;
using namespace zelk::bench;

template <class T> static void solve(benchmark::State &state,
                                     sparse_status(*create) ZELK_SPARSE_CREATE_BSR(int32_t, sparse_handle_i4, T),
                                     int32_t type) {
  const int32_t size = state.range(0), layout = state.range(1), area = size * size;
  const int64_t block_bytes = area * sizeof(T) + sizeof(int32_t);
  const band<int32_t, T> a(8, 0, false, (128 << 20) * int64_t(sizeof(T) + sizeof(int32_t)) / block_bytes);
  const auto values = buffer<T>(a.entries * area, 0.01), two = buffer<T>(1, 2);
  for (int32_t i = 0; i < a.rows; ++i) {
    T *const diagonal = values.get() + (int64_t(a.pointers.get()[i + 1]) - 1) * area;
    for (int32_t k = 0; k < size; ++k) diagonal[k * (size + 1)] = *two;
  }
  sparse_handle_i4 *handle;
  create(&handle, 0, layout, a.rows, a.rows, size, a.pointers.get(), a.pointers.get() + 1, a.columns.get(),
         values.get());
  const sparse_descr descr = {type, sparse_lower, sparse_non_unit};
  zelk_sparse_set_sv_hint_i4_avx2(handle, sparse_as_is, descr, 100);
  zelk_sparse_optimize_i4_avx2(handle);
  zelk_core_set_threads(1);
  const auto x = buffer<T>(int64_t(a.rows) * size), y = buffer<T>(int64_t(a.rows) * size);
  const double bytes = double(a.entries) * block_bytes + double(a.rows) * (sizeof(int32_t) + 2 * size * sizeof(T));
  race(
      state, bytes, [&] { zelk_core_sparse_trsv_i4(sparse_as_is, two.get(), handle, descr, x.get(), y.get()); },
      traffic_limit(traffic::reading, bytes));
  zelk_sparse_destroy_i4_avx2(handle);
}

template <class T> static void add(const std::string &letter,
                                   sparse_status(*create) ZELK_SPARSE_CREATE_BSR(int32_t, sparse_handle_i4, T)) {
  for (const int32_t type : {sparse_triangular, sparse_block_triangular})
    add_race(letter + "/type_" + std::to_string(type), 10, solve<T>, create, type)
        ->ArgsProduct({{2, 3, 4, 5, 8, 16}, {sparse_row_major, sparse_column_major}});
}

[[maybe_unused]] static const bool added = [] {
  add("s", zelk_sparse_s_create_bsr_i4_avx2);
  add("d", zelk_sparse_d_create_bsr_i4_avx2);
  add("c", zelk_sparse_c_create_bsr_i4_avx2);
  add("z", zelk_sparse_z_create_bsr_i4_avx2);
  return true;
}();
