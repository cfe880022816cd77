// Products of a matrix of square blocks with a vector, beyond the caches, against reading as many bytes as must move.
#include "bench/support/band.h"
#include "bench/support/limits.h"
#include "zelk_avx2/sparse_mv.h"

using namespace zelk;
using namespace zelk::bench;

template <class I, class T> static void multiply(benchmark::State &state,
                                                 sparse_status(*kernel) ZELK_SPARSE_MV_DEF_BLOCKS(I, , T),
                                                 int32_t operation, sparse_descr descr, bool by_columns) {
  const I size = state.range(0), length = state.range(1);
  const int64_t block_bytes = size * size * sizeof(T) + sizeof(I);
  const band<I, T> a(length, 0, false, (256 << 20) * int64_t(sizeof(T) + sizeof(I)) / block_bytes);
  const auto values = buffer<T>(a.entries * size * size, 0.01);
  auto x = buffer<T>(a.rows * size), y = buffer<T>(a.rows * size);
  const double bytes = double(a.entries) * block_bytes + double(a.rows) * (sizeof(I) + 2 * size * sizeof(T));
  race(
      state, bytes,
      [&] {
        kernel(0, a.rows, 0, a.pointers.get(), a.pointers.get() + 1, a.columns.get(), values.get(), x.get()[0], T{},
               x.get(), y.get(), operation, descr, by_columns, size);
      },
      traffic_limit(traffic::reading, bytes));
}

constexpr sparse_descr general = {sparse_general, sparse_full, sparse_non_unit},
                       triangular = {sparse_triangular, sparse_lower, sparse_non_unit},
                       symmetric = {sparse_symmetric, sparse_lower, sparse_non_unit},
                       hermitian = {sparse_hermitian, sparse_lower, sparse_non_unit};

template <class I, class T>
static void add(const std::string &name, sparse_status(*kernel) ZELK_SPARSE_MV_DEF_BLOCKS(I, , T)) {
  const auto add_case = [&](const std::string &what, int32_t operation, const sparse_descr &descr) {
    for (const bool by_columns : {false, true}) {
      add_race(name + what + (by_columns ? "/columns" : "/rows"), 10, multiply<I, T>, kernel, operation, descr,
               by_columns)
          ->ArgNames({"size", "length"})
          ->ArgsProduct({{2, 3, 4, 8}, {4, 15}});
    }
  };
  add_case("general", sparse_as_is, general);
  add_case("transposed", sparse_transposed, general);
  add_case("conjugated", sparse_conjugate_transposed, general);
  add_case("triangular", sparse_as_is, triangular);
  add_case("symmetric", sparse_as_is, symmetric);
  add_case("hermitian", sparse_as_is, hermitian);
}

[[maybe_unused]] static const bool added = [] {
  add("s/i4/", zelk_sparse_s_bsr_mv_def_ker_i4_avx2);
  add("d/i4/", zelk_sparse_d_bsr_mv_def_ker_i4_avx2);
  add("c/i4/", zelk_sparse_c_bsr_mv_def_ker_i4_avx2);
  add("z/i4/", zelk_sparse_z_bsr_mv_def_ker_i4_avx2);
  add("s/i8/", zelk_sparse_s_bsr_mv_def_ker_i8_avx2);
  add("d/i8/", zelk_sparse_d_bsr_mv_def_ker_i8_avx2);
  add("c/i8/", zelk_sparse_c_bsr_mv_def_ker_i8_avx2);
  add("z/i8/", zelk_sparse_z_bsr_mv_def_ker_i8_avx2);
  return true;
}();
