// Products of a sparse matrix beyond the caches with a vector, against reading as many bytes as must move.
#include "zelk_avx2/sparse_mv.h"
#include "bench/support/band.h"
#include "bench/support/limits.h"

using namespace zelk;
using namespace zelk::bench;

// A default kernel, which takes every line of the matrix.
template <class I, class T> static void whole(benchmark::State &state, int64_t(*kernel) ZELK_SPARSE_MV_DEF(I, , T),
                                              int32_t operation, sparse_descr descr) {
  const band<I, T> a(state.range(0), 0);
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
  const band<I, T> a(state.range(0), 0);
  auto x = buffer<T>(a.rows), y = buffer<T>(a.rows);
  race(
      state, a.bytes(),
      [&] {
        kernel(0, a.rows, 0, x.get()[0], x.get()[0], y.get(), x.get(), a.values.get(), a.pointers.get(),
               a.columns.get());
      },
      traffic_limit(traffic::reading, a.bytes()));
}

template <class Run, class... Arguments> static void add(const std::string &name, Run run, Arguments... arguments) {
  benchmark::RegisterBenchmark(name.c_str(), run, arguments...)
      ->Arg(5)
      ->Arg(12)
      ->Arg(30)
      ->UseManualTime()
      ->Iterations(10);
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
  add(#letter "/" #width "/range", range<I, T>, zelk_sparse_##letter##_csr_ng_n_mv_ker_##width##_avx2);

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
