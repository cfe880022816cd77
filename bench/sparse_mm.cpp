// Products of sparse matrices by handle with dense ones of 16 columns, against fused multiply-adds in registers: in
// cache, and beyond.
#include "zelk_avx2/sparse_mm.h"
#include "bench/support/band.h"
#include "bench/support/limits.h"
#include "core/zelk_core_handles.h"
#include "core/zelk_core_settings.h"
#include "rounding/products.h"

using namespace zelk;
using namespace zelk::bench;

// Columns of the dense matrices, and so the distance between their rows when they are stored by
// rows.
constexpr int32_t n = 16;

// Each stored entry is multiplied into all 16 columns: 32 operations for a real entry, 128 for a
// complex one. Conversion comes first, so the product is taken in doubles.
template <class T> static double operations(int64_t entries) { return double(entries) * n * (is_complex<T> ? 8 : 2); }

template <class T>
static void numbers(benchmark::State &state, int64_t(*kernel) ZELK_SPARSE_MM(int32_t, , T), bool by_rows) {
  // The second argument, `far`, picks 40 MB over 100 KB for the sparse matrix.
  const band<int32_t, T> a(state.range(0), 0, false, state.range(1) ? 40 << 20 : 100 << 10);
  // The band is square, so b and c have the same shape, and one distance serves both: 16 between
  // rows, or m between columns.
  const int32_t m = a.rows, ld = by_rows ? n : m;
  const auto b = buffer<T>(size_t(m) * n), c = buffer<T>(size_t(m) * n);
  race(
      state, operations<T>(a.entries),
      [&] {
        // Called directly on rows 0 to m, with neither a handle nor a choice of threads between.
        // The zero passed as T{} is the factor of the old c.
        kernel(0, m, n, number<T>(0.5), a.values.get(), a.columns.get(), a.pointers.get(), a.pointers.get() + 1,
               b.get(), ld, c.get(), ld, T{}, 0);
      },
      arithmetic_limit<real_of<T>>(operations<T>(a.entries)));
}

template <class T> static void blocks(benchmark::State &state, int64_t(*kernel) ZELK_SPARSE_MM_BLOCKS(int32_t, , T),
                                      bool by_rows, bool blocks_by_columns) {
  const int32_t size = state.range(0);
  const int64_t bytes = state.range(1) ? 40 << 20 : 100 << 10;
  // Dividing by the area keeps the stored values about as large for each size. The floor of 1024
  // bytes keeps a band from getting too small: in cache, size 16 would get 102400 / 256 = 400,
  // while size 8 keeps its 1600.
  const band<int32_t, T> a(6, 0, false, std::max<int64_t>(bytes / (size * size), 1 << 10));
  // Rows of the band are rows of blocks here, so the dense matrices have `size` times as many.
  const int32_t m = a.rows * size, ld = by_rows ? n : m;
  const auto values = buffer<T>(a.entries * size * size, 0.01), b = buffer<T>(size_t(m) * n),
             c = buffer<T>(size_t(m) * n);
  race(
      state, operations<T>(a.entries * size * size),
      [&] {
        // Two layouts are passed apart: that inside the blocks, and that of the dense matrices,
        // for which the flag is true by columns and hence negated.
        kernel(0, a.rows, 0, n, size, blocks_by_columns, a.pointers.get(), a.columns.get(), values.get(),
               number<T>(0.5), !by_rows, b.get(), ld, T{}, c.get(), ld, 0);
      },
      arithmetic_limit<real_of<T>>(operations<T>(a.entries * size * size)));
}

// A whole product with a handle of which the lower triangle counts, or stands for the upper one, too.
template <class T> static void triangles(benchmark::State &state,
                                         sparse_status(*create) ZELK_SPARSE_CREATE_CSR(int32_t, sparse_handle_i4, T),
                                         int32_t type, bool by_rows) {
  const band<int32_t, T> a(state.range(0), 0, false, state.range(1) ? 40 << 20 : 100 << 10);
  const int32_t m = a.rows, ld = by_rows ? n : m;
  const auto b = buffer<T>(size_t(m) * n), c = buffer<T>(size_t(m) * n);
  const T alpha = number<T>(0.5), beta{};
  sparse_handle_i4 *handle;
  create(&handle, 0, m, m, a.pointers.get(), a.pointers.get() + 1, a.columns.get(), a.values.get());
  // In the symmetric case an entry off the diagonal acts twice, one on it once. A full triangle of
  // order 3 has 6 entries and does the work of 2 * 6 - 3 = 9.
  const double work = operations<T>(type == sparse_symmetric ? 2 * a.entries - m : a.entries);
  // The limit is that of a single thread, so the product must run on one, too.
  zelk_core_set_threads(1);
  race(
      state, work,
      [&] {
        // Unlike the kernels above, the call takes its factors by address, so alpha and beta are
        // named variables that outlive the race.
        zelk_core_sparse_mm_i4(sparse_as_is, &alpha, handle, {type, sparse_lower, sparse_non_unit},
                               by_rows ? sparse_row_major : sparse_column_major, b.get(), n, ld, &beta, c.get(), ld);
      },
      arithmetic_limit<real_of<T>>(work));
  // The number of threads is not tied to the handle and would otherwise stay at one for benchmarks
  // that run later.
  zelk_core_set_threads(0);
  zelk_sparse_destroy_i4_avx2(handle);
}

// The layout of the dense matrices chooses both the kernel for numbers and the flag given to
// `numbers`, which derives the distance from it; the two must change together. Triangles need no
// such choice, since the handle's product is told the layout. In the names, std::string is there
// because two literals chosen at run time cannot be added. Blocks are registered in cache only.
#define ADD(letter, T)                                                                                                 \
  for (const bool by_rows : {true, false}) {                                                                           \
    const std::string way = by_rows ? "by_rows/" : "by_columns/";                                                      \
    add_race(#letter "/numbers/" + way, 8, numbers<T>,                                                                 \
             by_rows ? zelk_sparse_##letter##_csr_ng_n_mm_c_ker_i4_avx2                                                \
                     : zelk_sparse_##letter##_csr_ng_n_mm_f_ker_i4_avx2,                                               \
             by_rows)                                                                                                  \
        ->ArgNames({"length", "far"})                                                                                  \
        ->ArgsProduct({{6, 30}, {0, 1}});                                                                              \
    for (const int32_t type : {sparse_triangular, sparse_symmetric}) {                                                 \
      add_race(#letter + std::string(type == sparse_triangular ? "/triangular/" : "/symmetric/") + way, 8,             \
               triangles<T>, zelk_sparse_##letter##_create_csr_i4_avx2, type, by_rows)                                 \
          ->ArgNames({"length", "far"})                                                                                \
          ->ArgsProduct({{6, 30}, {0, 1}});                                                                            \
    }                                                                                                                  \
    for (const bool blocks_by_columns : {false, true}) {                                                               \
      add_race(#letter "/blocks/" + way + (blocks_by_columns ? "columns" : "rows"), 8, blocks<T>,                      \
               zelk_sparse_##letter##_bsr_ng_n_mm_rows_i4_avx2, by_rows, blocks_by_columns)                            \
          ->ArgNames({"size", "far"})                                                                                  \
          ->ArgsProduct({{2, 3, 4, 6, 8, 16}, {0}});                                                                   \
    }                                                                                                                  \
  }

// The lambda lets the loops of `ADD` run at namespace scope, during static initialization.
[[maybe_unused]] static const bool added = [] {
  ADD(s, float)
  ADD(d, double)
  ADD(c, zelk_complex_float)
  ADD(z, zelk_complex_double)
  return true;
}();
