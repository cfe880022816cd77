// Level-1 BLAS against the traffic that it must cause: in the first cache (16 KB) and beyond all caches.
#include "bench/support/limits.h"
#include "zelk_avx2/level1.h"

using namespace zelk;
using namespace zelk::bench;

static const int64_t unit = 1;

template <class T> static void axpy(benchmark::State &state, void (*kernel) ZELK_AXPY_ARGS(T)) {
  const int64_t n = state.range(0) / (2 * sizeof(T));
  auto x = buffer<T>(n, 0), y = buffer<T>(n);
  const T alpha = *buffer<T>(1, 0.5).get();
  const double bytes = 3.0 * n * sizeof(T);
  race(state, bytes, [&] { kernel(&n, &alpha, x.get(), &unit, y.get(), &unit); },
       traffic_limit(traffic::updating, bytes));
}

template <class Run, class Kernel> static void add(const char *name, Run run, Kernel kernel) {
  benchmark::RegisterBenchmark(name, run, kernel)->Arg(16 << 10)->Arg(256 << 20)->UseManualTime()->Iterations(12);
}

[[maybe_unused]] static const bool added = [] {
  add("axpy/s", axpy<float>, zelk_blas_avx2_xsaxpy);
  add("axpy/d", axpy<double>, zelk_blas_avx2_xdaxpy);
  add("axpy/c", axpy<zelk_complex_float>, zelk_blas_avx2_xcaxpy);
  add("axpy/z", axpy<zelk_complex_double>, zelk_blas_avx2_xzaxpy);
  return true;
}();
