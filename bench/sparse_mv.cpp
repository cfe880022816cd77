// Products of a sparse matrix beyond the caches with a vector, against reading as many bytes as must move.
#include "zelk_avx2/sparse_mv.h"
#include "core/team.h"
#include "core/zelk_core_settings.h"

extern "C" sparse_status zelk_core_sparse_mv_i4(int32_t, const void *, sparse_handle_i4 *, sparse_descr, const void *,
                                                const void *, void *);
extern "C" sparse_status zelk_core_sparse_mv_i8(int32_t, const void *, sparse_handle_i8 *, sparse_descr, const void *,
                                                const void *, void *);
#include "bench/support/band.h"
#include "bench/support/limits.h"

using namespace zelk;
using namespace zelk::bench;

// A default kernel, which takes every line of the matrix.
template <class I, class T> static void whole(benchmark::State &state, int64_t(*kernel) ZELK_SPARSE_MV_DEF(I, , T),
                                              int32_t operation, sparse_descr descr) {
  const band<I, T> a(state.range(0), 0, state.range(1));
  auto x = buffer<T>(a.rows), y = buffer<T>(a.rows);
  race(
      state, a.bytes(),
      [&] {
        kernel(0, a.rows, 0, a.pointers.get(), a.pointers.get() + 1, a.columns.get(), a.values.get(), x.get()[0], T{},
               x.get(), y.get(), operation, descr);
      },
      traffic_limit(traffic::reading, a.bytes()));
}

template <class I, class T> static void range(benchmark::State &state, int64_t(*kernel) ZELK_SPARSE_MV_ROWS(I, , T)) {
  const band<I, T> a(state.range(0), 0, state.range(1));
  auto x = buffer<T>(a.rows), y = buffer<T>(a.rows);
  race(
      state, a.bytes(),
      [&] {
        kernel(0, a.rows, 0, x.get()[0], x.get()[0], y.get(), x.get(), a.values.get(), a.pointers.get(),
               a.columns.get());
      },
      traffic_limit(traffic::reading, a.bytes()));
}

// Entries by coordinates, row after row, on one thread.
template <class I, class T> static void entries(benchmark::State &state, int64_t(*kernel) ZELK_SPARSE_COO_MV(I, , T),
                                                int32_t operation, sparse_descr descr) {
  const band<I, T> a(state.range(0), 0, state.range(1));
  auto x = buffer<T>(a.rows), y = buffer<T>(a.rows);
  std::vector<I> row_indx(a.entries);
  for (I i = 0; i < a.rows; ++i)
    std::fill(row_indx.begin() + a.pointers.get()[i], row_indx.begin() + a.pointers.get()[i + 1], i);
  const double bytes = a.bytes() + double(a.entries - a.rows) * sizeof(I);
  race(
      state, bytes,
      [&] {
        kernel(a.rows, a.rows, I(a.entries), 0, row_indx.data(), a.columns.get(), a.values.get(), x.get()[0], T{},
               x.get(), y.get(), operation, descr);
      },
      traffic_limit(traffic::reading, bytes));
}

// ---- whole products with a handle, on one thread and on all ----

#define HANDLE(H, width)                                                                                               \
  static constexpr auto *optimize = zelk_sparse_optimize_##width##_avx2;                                               \
  static constexpr auto *set_hint = zelk_sparse_set_mv_hint_##width##_avx2;                                            \
  static constexpr auto *set_memory_hint = zelk_sparse_set_memory_hint_##width##_avx2;                                 \
  static constexpr auto *destroy = zelk_sparse_destroy_##width##_avx2;                                                 \
  static constexpr auto *multiply = zelk_core_sparse_mv_##width;                                                       \
  using handle = H;
template <class I> struct handles { HANDLE(sparse_handle_i4, i4) };
template <> struct handles<int64_t> { HANDLE(sparse_handle_i8, i8) };

template <class I, class T, class Create> static void product(benchmark::State &state, Create create, bool optimized) {
  using api = handles<I>;
  const band<I, T> a(state.range(0), 0);
  const int threads = state.range(1);
  auto x = buffer<T>(a.rows), y = buffer<T>(a.rows);
  const T one = x.get()[0], zero = {};
  typename api::handle *handle;
  create(&handle, 0, a.rows, a.rows, a.pointers.get(), a.pointers.get() + 1, a.columns.get(), a.values.get());
  const sparse_descr descr = {sparse_general, 0, 0};
  if (optimized) {
    api::set_memory_hint(handle, sparse_copy_arrays);
    api::set_hint(handle, sparse_as_is, descr, 1000);
    api::optimize(handle);
  }
  zelk_core_set_threads(threads);
  std::vector<decltype(traffic_limit(traffic::reading, 0))> limits;
  for (int i = 0; i < threads; ++i) limits.push_back(traffic_limit(traffic::reading, a.bytes() / threads));
  race(
      state, a.bytes(), [&] { api::multiply(sparse_as_is, &one, handle, descr, x.get(), &zero, y.get()); },
      [&] { on_parts(threads, [&](int i) { limits[i](); }); });
  zelk_core_set_threads(0);
  api::destroy(handle);
}

template <class Run, class... Arguments> static void add_product(const std::string &name, Run run, Arguments... rest) {
  for (int threads : {1, zelk_core_processors()}) {
    for (int length : {5, 12, 30}) {
      add_race(name, 10, run, rest...)->Args({length, threads});
    }
  }
}

template <class Run, class... Arguments> static void add(const std::string &name, Run run, Arguments... arguments) {
  add_race(name, 10, run, arguments...)->ArgNames({"length", "mixed"})->ArgsProduct({{5, 12, 30}, {0, 1}});
}

constexpr sparse_descr general = {sparse_general, sparse_full, sparse_non_unit},
                       lower = {sparse_triangular, sparse_lower, sparse_non_unit},
                       symmetric = {sparse_symmetric, sparse_lower, sparse_non_unit};

#define ADD(letter, T, I, width)                                                                                       \
  add(#letter "/" #width "/rows", whole<I, T>, zelk_sparse_##letter##_csr_mv_def_ker_##width##_avx2, 10, general);     \
  add(#letter "/" #width "/lower", whole<I, T>, zelk_sparse_##letter##_csr_mv_def_ker_##width##_avx2, 10, lower);      \
  add(#letter "/" #width "/transposed", whole<I, T>, zelk_sparse_##letter##_csr_mv_def_ker_##width##_avx2, 11,         \
      general);                                                                                                        \
  add(#letter "/" #width "/symmetric", whole<I, T>, zelk_sparse_##letter##_csr_mv_def_ker_##width##_avx2, 10,          \
      symmetric);                                                                                                      \
  add(#letter "/" #width "/range", range<I, T>, zelk_sparse_##letter##_csr_ng_n_mv_ker_##width##_avx2);                \
  add(#letter "/" #width "/coordinates", entries<I, T>, zelk_sparse_##letter##_coo_mv_def_ker_full_##width##_avx2, 10, \
      general);                                                                                                        \
  add_product(#letter "/" #width "/handle",                                                                            \
              product<I, T, decltype(&zelk_sparse_##letter##_create_csr_##width##_avx2)>,                              \
              zelk_sparse_##letter##_create_csr_##width##_avx2, false);                                                \
  add_product(#letter "/" #width "/optimized",                                                                         \
              product<I, T, decltype(&zelk_sparse_##letter##_create_csr_##width##_avx2)>,                              \
              zelk_sparse_##letter##_create_csr_##width##_avx2, true);

[[maybe_unused]] static const bool added = [] {
  ADD(s, float, int32_t, i4)
  ADD(d, double, int32_t, i4)
  ADD(c, zelk_complex_float, int32_t, i4)
  ADD(z, zelk_complex_double, int32_t, i4)
  ADD(s, float, int64_t, i8)
  ADD(d, double, int64_t, i8)
  ADD(c, zelk_complex_float, int64_t, i8)
  ADD(z, zelk_complex_double, int64_t, i8)
  return true;
}();
