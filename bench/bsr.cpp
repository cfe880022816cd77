// Classic products of block matrices with vectors, beyond the caches, against reading as many bytes as must move.
#include "bench/support/band.h"
#include "bench/support/limits.h"
#include "rounding/products.h"
#include "zelk_avx2/spblas_bsr.h"

using namespace zelk;
using namespace zelk::bench;

template <class T>
static void symmetric(benchmark::State &state, void(*kernel) ZELK_BSR_MVOUT_PAR_ARGS(int32_t, T), int base) {
  const int32_t size = state.range(0), one = 1;
  const int64_t block_bytes = size * size * sizeof(T) + sizeof(int32_t);
  const band<int32_t, T> a(8, base, false, (256 << 20) * int64_t(sizeof(T) + sizeof(int32_t)) / block_bytes);
  const auto values = buffer<T>(a.entries * size * size, 0.01);
  auto x = buffer<T>(a.rows * size), y = buffer<T>(a.rows * size);
  const T alpha = number<T>(0.5);
  const double bytes = double(a.entries) * block_bytes + double(a.rows) * (sizeof(int32_t) + 3 * size * sizeof(T));
  race(
      state, bytes,
      [&] {
        kernel(&one, &a.rows, nullptr, &size, &alpha, values.get(), a.columns.get(), a.pointers.get(),
               a.pointers.get() + 1, x.get(), y.get());
      },
      traffic_limit(traffic::reading, bytes));
}

template <class Run, class Kernel> static void add(const std::string &name, Run run, Kernel kernel, int base) {
  add_race(name, 8, run, kernel, base)->ArgName("size")->Args({3})->Args({4})->Args({6})->Args({8})->Args({13});
}

#define ADD(run, T, name, form) add(#name #form, run<T>, zelk_spblas_lp64_avx2_##name##form, #name[4] - '0');

[[maybe_unused]] static const bool added = [] {
  ADD(symmetric, double, dbsr0nslnc, __mvout_par)
  ADD(symmetric, double, dbsr1nslnf, __mvout_par)
  ADD(symmetric, float, sbsr0nslnc, __mvout_par)
  ADD(symmetric, zelk_complex_float, cbsr0nslnc, __mvout_par)
  ADD(symmetric, zelk_complex_double, zbsr1nslnf, __mvout_par)
  return true;
}();
