// Products of a sparse matrix beyond the caches with a vector, against reading as many bytes as must move.
#include "zelk_avx2/sparse_mv.h"
#include "bench/support/band.h"
#include "bench/support/limits.h"
#include "core/team.h"
#include "core/zelk_core_handles.h"
#include "core/zelk_core_settings.h"

using namespace zelk;
using namespace zelk::bench;

// A default kernel, which takes every line of the matrix.
template <class I, class T> static void whole(benchmark::State &state, int64_t(*kernel) ZELK_SPARSE_MV_DEF(I, , T),
                                              int32_t operation, sparse_descr descr) {
  // The arguments are the entries of a row and whether the band is mixed, in the order in which
  // `add` registers them.
  const band<I, T> a(state.range(0), 0, state.range(1));
  auto x = buffer<T>(a.rows), y = buffer<T>(a.rows);
  race(
      state, a.bytes(),
      [&] {
        // Starts and ends of rows are the same array, one element apart. The factor of the product
        // is read from x, that of the old y is zero.
        kernel(0, a.rows, 0, a.pointers.get(), a.pointers.get() + 1, a.columns.get(), a.values.get(), x.get()[0], T{},
               x.get(), y.get(), operation, descr);
      },
      traffic_limit(traffic::reading, a.bytes()));
}

// Unlike `whole`, this kernel gets no description, and only the starts of rows, so each row has to
// end where the next one starts.
template <class I, class T> static void range(benchmark::State &state, int64_t(*kernel) ZELK_SPARSE_MV_ROWS(I, , T)) {
  const band<I, T> a(state.range(0), 0, state.range(1));
  auto x = buffer<T>(a.rows), y = buffer<T>(a.rows);
  race(
      state, a.bytes(),
      [&] {
        // Both factors are the same number, so y is not simply overwritten as with the zero in
        // `whole`. Mind that y comes before x here.
        kernel(0, a.rows, 0, x.get()[0], x.get()[0], y.get(), x.get(), a.values.get(), a.pointers.get(),
               a.columns.get());
      },
      traffic_limit(traffic::reading, a.bytes()));
}

// The row of every entry, and the bytes that move with them instead of pointers.
template <class I, class T> static std::vector<I> rows_of(const band<I, T> &a) {
  std::vector<I> rows(a.entries);
  // Spreads the pointers out: {0, 2, 3} becomes {0, 0, 1}. A row without entries has equal
  // pointers and fills nothing.
  for (I i = 0; i < a.rows; ++i)
    std::fill(rows.begin() + a.pointers.get()[i], rows.begin() + a.pointers.get()[i + 1], i);
  return rows;
}
// Coordinates have a row index for each entry where the band has a pointer for each row, so the
// difference is added. With five entries a row and 32-bit indices that is 16 bytes more a row.
template <class I, class T> static double bytes_by_coordinates(const band<I, T> &a) {
  return a.bytes() + double(a.entries - a.rows) * sizeof(I);
}

// Entries by coordinates, row after row, on one thread.
template <class I, class T> static void entries(benchmark::State &state, int64_t(*kernel) ZELK_SPARSE_COO_MV(I, , T),
                                                int32_t operation, sparse_descr descr) {
  const band<I, T> a(state.range(0), 0, state.range(1));
  auto x = buffer<T>(a.rows), y = buffer<T>(a.rows);
  // Made before the race, so that only the product is timed, and kept in a local that lasts until
  // the race is over.
  const std::vector<I> row_indx = rows_of(a);
  const double bytes = bytes_by_coordinates(a);
  race(
      state, bytes,
      [&] {
        kernel(a.rows, a.rows, I(a.entries), 0, row_indx.data(), a.columns.get(), a.values.get(), x.get()[0], T{},
               x.get(), y.get(), operation, descr);
      },
      traffic_limit(traffic::reading, bytes));
}

// ---- whole products with a handle, and their limit, on one thread and on all ----

#define HANDLE(H, width)                                                                                               \
  static constexpr auto *optimize = zelk_sparse_optimize_##width##_avx2;                                               \
  static constexpr auto *set_hint = zelk_sparse_set_mv_hint_##width##_avx2;                                            \
  static constexpr auto *set_memory_hint = zelk_sparse_set_memory_hint_##width##_avx2;                                 \
  static constexpr auto *destroy = zelk_sparse_destroy_##width##_avx2;                                                 \
  static constexpr auto *multiply = zelk_core_sparse_mv_##width;                                                       \
  using handle = H;
// Gathers the functions for one width of index under common names, so that the code below is
// written once. The general template serves 32-bit indices, and the specialization 64-bit ones.
template <class I> struct handles { HANDLE(sparse_handle_i4, i4) };
template <> struct handles<int64_t> { HANDLE(sparse_handle_i8, i8) };

// The handle goes afterwards.
template <class I, class T>
static void multiply(benchmark::State &state, typename handles<I>::handle *handle, I rows, double bytes) {
  using api = handles<I>;
  // The second argument is a number of threads in this function, not the `mixed` of those above.
  const int threads = state.range(1);
  auto x = buffer<T>(rows), y = buffer<T>(rows);
  // Named, since the product takes both factors by address.
  const T one = x.get()[0], zero = {};
  zelk_core_set_threads(threads);
  std::vector<decltype(traffic_limit(traffic::reading, 0))> limits;
  // Each thread gets a limit of its own with an equal share of the bytes, a quarter for four
  // threads. In the race, part i runs only limits[i], so that together they read as much as one
  // product moves.
  for (int i = 0; i < threads; ++i) limits.push_back(traffic_limit(traffic::reading, bytes / threads));
  race(
      state, bytes,
      [&] {
        api::multiply(sparse_as_is, &one, handle, {sparse_general, 0, 0}, x.get(), &zero, y.get());
      },
      [&] { on_parts(threads, [&](int i) { limits[i](); }); });
  // Undoes the setting for benchmarks that run later; it does not belong to the handle and would
  // outlast it.
  zelk_core_set_threads(0);
  // The caller must not use its handle after this function returns.
  api::destroy(handle);
}

template <class I, class T, class Create> static void product(benchmark::State &state, Create create, bool optimized) {
  using api = handles<I>;
  const band<I, T> a(state.range(0), 0);
  typename api::handle *handle;
  // The band is a local of this function, so its arrays are still there when `multiply` destroys
  // the handle.
  create(&handle, 0, a.rows, a.rows, a.pointers.get(), a.pointers.get() + 1, a.columns.get(), a.values.get());
  // Without this step the product runs on the handle as it was created, which is what the cases
  // named `handle` measure.
  if (optimized) {
    api::set_memory_hint(handle, sparse_copy_arrays);
    api::set_hint(handle, sparse_as_is, {sparse_general, 0, 0}, 1000);
    // Comes last, because it works from the hints given before. None of this is timed, as the race
    // begins in `multiply`.
    api::optimize(handle);
  }
  multiply<I, T>(state, handle, a.rows, a.bytes());
}

template <class I, class T, class Create> static void product_by_coordinates(benchmark::State &state, Create create) {
  const band<I, T> a(state.range(0), 0);
  // Must live until `multiply` returns, like the band, since the handle is created from its data.
  std::vector<I> row_indx = rows_of(a);
  typename handles<I>::handle *handle;
  create(&handle, 0, a.rows, a.rows, a.entries, row_indx.data(), a.columns.get(), a.values.get());
  // The larger count of bytes, as the handle is made with a row for each entry.
  multiply<I, T>(state, handle, a.rows, bytes_by_coordinates(a));
}

// For functions that end in `multiply`. Each pair of length and threads is registered by a call of
// its own, six for each name.
template <class Run, class... Arguments> static void add_product(const std::string &name, Run run, Arguments... rest) {
  for (int threads : {1, zelk_core_processors()}) {
    for (int length : {5, 12, 30}) {
      // The order matters: length is read as range(0) and threads as range(1).
      add_race(name, 10, run, rest...)->Args({length, threads});
    }
  }
}

// For the functions that call a kernel directly. One given to `add_product` instead would take the
// number of threads for `mixed`.
template <class Run, class... Arguments> static void add(const std::string &name, Run run, Arguments... arguments) {
  add_race(name, 10, run, arguments...)->ArgNames({"length", "mixed"})->ArgsProduct({{5, 12, 30}, {0, 1}});
}

constexpr sparse_descr general = {sparse_general, sparse_full, sparse_non_unit},
                       lower = {sparse_triangular, sparse_lower, sparse_non_unit},
                       symmetric = {sparse_symmetric, sparse_lower, sparse_non_unit};

// The type of the creating function is spelled out with decltype because `product` is passed as a
// function itself, which leaves nothing to deduce `Create` from. The two cases `handle` and
// `optimized` differ only in the last flag, so their results can be compared directly. The
// general, lower and symmetric cases by rows share one kernel and one band, and differ in the
// description alone.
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
              zelk_sparse_##letter##_create_csr_##width##_avx2, true);                                                 \
  add_product(#letter "/" #width "/handle_by_coordinates",                                                             \
              product_by_coordinates<I, T, decltype(&zelk_sparse_##letter##_create_coo_##width##_avx2)>,               \
              zelk_sparse_##letter##_create_coo_##width##_avx2);

// Registration happens while this constant is initialized. Each use of `ADD` has to pair the index
// type with its suffix, or the kernels would not fit the band's arrays.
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
