// Products of a matrix of square blocks with a vector, beyond the caches, against reading as many bytes as must move.
#include "zelk_avx2/sparse_blocks.h"
#include "bench/support/band.h"
#include "bench/support/limits.h"
#include "zelk_avx2/sparse_mv.h"

using namespace zelk;
using namespace zelk::bench;

// The kernel for any matrix, and those for optimized ones: general, for triangles, and for triangles of whole blocks.
template <class I, class T> struct kernels {
  // Takes layout, operation and description as arguments, while the pairs below have a kernel for
  // each layout, by rows at 0 and by columns at 1.
  sparse_status(*any) ZELK_SPARSE_MV_DEF_BLOCKS(I, , T);
  void(*general[2]) ZELK_SPARSE_MV_BLOCKS(I, , T);
  void(*triangle[2]) ZELK_SPARSE_MV_SELECTED_BLOCKS(I, , T);
  void(*block_triangle[2]) ZELK_SPARSE_MV_SELECTED_BLOCKS(I, , T);
};

// The optimized kernels are not told the operation, so `optimized` goes only with the plain
// product. Any description that is neither general nor triangular then lands on the kernels for
// whole blocks.
template <class I, class T> static void multiply(benchmark::State &state, const kernels<I, T> &use, int32_t operation,
                                                 sparse_descr descr, bool by_columns, bool optimized) {
  const I size = state.range(0), length = state.range(1);
  const int64_t block_bytes = size * size * sizeof(T) + sizeof(I);
  // The band counts a block as one number with its index, so the 256 MB are scaled to fit. For
  // floats, 32-bit indices and size 2 the factor is 8 / 20, which leaves about 13.4 million blocks
  // of 20 bytes. The 64-bit factor keeps the product from overflowing.
  const band<I, T> a(length, 0, false, (256 << 20) * int64_t(sizeof(T) + sizeof(I)) / block_bytes);
  const auto values = buffer<T>(a.entries * size * size, 0.01);
  auto x = buffer<T>(a.rows * size), y = buffer<T>(a.rows * size);
  // Each block counts with its index, each row of blocks with one pointer and `size` elements of
  // both x and y.
  const double bytes = double(a.entries) * block_bytes + double(a.rows) * (sizeof(I) + 2 * size * sizeof(T));
  race(
      state, bytes,
      [&] {
        const T alpha = x.get()[0];
        // The kernels share all arguments but the description, which `last` carries for triangles
        // and leaves out for general matrices. Zero stands before alpha here and y before x, the
        // reverse of the order in `use.any`; as both pairs are of like types, a mix-up of the
        // scalars would compile.
        const auto run = [&](auto kernel, auto... last) {
          kernel(0, a.rows, size, 0, T{}, alpha, y.get(), x.get(), values.get(), a.pointers.get(), a.columns.get(),
                 last...);
        };
        if (!optimized)
          use.any(0, a.rows, 0, a.pointers.get(), a.pointers.get() + 1, a.columns.get(), values.get(), alpha, T{},
                  x.get(), y.get(), operation, descr, by_columns, size);
        else if (descr.type == sparse_general)
          run(use.general[by_columns]);
        else
          run((descr.type == sparse_triangular ? use.triangle : use.block_triangle)[by_columns], descr);
      },
      traffic_limit(traffic::reading, bytes));
}

constexpr sparse_descr general = {sparse_general, sparse_full, sparse_non_unit},
                       triangular = {sparse_triangular, sparse_lower, sparse_non_unit},
                       block_triangular = {sparse_block_triangular, sparse_lower, sparse_non_unit},
                       symmetric = {sparse_symmetric, sparse_lower, sparse_non_unit},
                       hermitian = {sparse_hermitian, sparse_lower, sparse_non_unit};

template <class I, class T> static void add(const std::string &name, const kernels<I, T> &use) {
  // Registers a name for each layout, and under each the ten pairs of five sizes and two lengths.
  const auto add_case = [&](const std::string &what, int32_t operation, const sparse_descr &descr,
                            bool optimized = false) {
    for (const bool by_columns : {false, true}) {
      add_race(name + what + (optimized ? "/optimized" : "") + (by_columns ? "/columns" : "/rows"), 10, multiply<I, T>,
               use, operation, descr, by_columns, optimized)
          ->ArgNames({"size", "length"})
          ->ArgsProduct({{2, 3, 4, 5, 8}, {4, 15}});
    }
  };
  // Just these three descriptions have optimized kernels in the table. The cases after the loop
  // leave `optimized` at false and go through `use.any`.
  for (const bool optimized : {false, true}) {
    add_case("general", sparse_as_is, general, optimized);
    add_case("triangular", sparse_as_is, triangular, optimized);
    add_case("block_triangular", sparse_as_is, block_triangular, optimized);
  }
  add_case("transposed", sparse_transposed, general);
  add_case("conjugated", sparse_conjugate_transposed, general);
  add_case("symmetric", sparse_as_is, symmetric);
  add_case("hermitian", sparse_as_is, hermitian);
}

// The braces fill `kernels` by position: the general kernels, those for triangles, those for
// triangles of blocks, each pair with rows first. The last two pairs have the same type, so the
// compiler would not notice them swapped.
#define ADD(letter, T, width, I)                                                                                       \
  add(#letter "/" #width "/", kernels<I, T>{zelk_sparse_##letter##_bsr_mv_def_ker_##width##_avx2,                      \
                                            {zelk_sparse_##letter##_bsr0ng_n_mv_ker_##width##_avx2,                    \
                                             zelk_sparse_##letter##_bsr1ng_n_mv_ker_##width##_avx2},                   \
                                            {zelk_sparse_##letter##_bsr0nt_n_mv_ker_##width##_avx2,                    \
                                             zelk_sparse_##letter##_bsr1nt_n_mv_ker_##width##_avx2},                   \
                                            {zelk_sparse_##letter##_bsr0nblt_n_mv_ker_##width##_avx2,                  \
                                             zelk_sparse_##letter##_bsr1nblt_n_mv_ker_##width##_avx2}})
// Runs during static initialization, so that the cases are registered before the benchmarks start.
[[maybe_unused]] static const bool added = [] {
  ADD(s, float, i4, int32_t);
  ADD(d, double, i4, int32_t);
  ADD(c, zelk_complex_float, i4, int32_t);
  ADD(z, zelk_complex_double, i4, int32_t);
  ADD(s, float, i8, int64_t);
  ADD(d, double, i8, int64_t);
  ADD(c, zelk_complex_float, i8, int64_t);
  ADD(z, zelk_complex_double, i8, int64_t);
  return true;
}();
