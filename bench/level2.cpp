// Level-2 BLAS against the traffic that its matrices cause: in the first cache (16 KB), the second one (256 KB) and
// beyond all caches.
#include "zelk_avx2/level2.h"

#include <cmath>

#include "bench/support/limits.h"

using namespace zelk;
using namespace zelk::bench;

static const int64_t unit = 1;

template <class T> static void scaling(benchmark::State &state, void(*kernel) ZELK_GEMV_MSCALE_ARGS(T)) {
  const int64_t n = state.range(0) / sizeof(T);
  auto y = buffer<T>(n), beta = buffer<T>(1, 0.7071067);
  const double bytes = 2.0 * n * sizeof(T);
  race(
      state, bytes, [&] { kernel(&n, beta.get(), y.get(), &unit); }, traffic_limit(traffic::updating, bytes));
}

// Square matrices of so many bytes.
template <class T> static int64_t order(benchmark::State &state) {
  return std::sqrt(double(state.range(0)) / sizeof(T));
}

template <class T> static void gemv(benchmark::State &state, char trans, void(*kernel) ZELK_GEMV_ARGS(T, T)) {
  const int64_t n = order<T>(state);
  auto a = buffer<T>(n * n), x = buffer<T>(n, 0), y = buffer<T>(n), one = buffer<T>(1);
  if (is_complex<T>) reinterpret_cast<real_of<T> *>(one.get())[1] = 0;
  const double bytes = double(n) * n * sizeof(T);
  race(
      state, bytes, [&] { kernel(&trans, &n, &n, one.get(), a.get(), &n, x.get(), &unit, one.get(), y.get(), &unit); },
      traffic_limit(traffic::reading, bytes));
}

#define SIZES ->Arg(16 << 10)->Arg(256 << 10)->Arg(128 << 20)->UseManualTime()
BENCHMARK_CAPTURE(scaling, d, zelk_blas_avx2_xdgemv_mscale) SIZES;
#define FOUR(run, name, ...)                                                                                           \
  BENCHMARK_CAPTURE(run, s, __VA_ARGS__ zelk_blas_avx2_xs##name) SIZES;                                                \
  BENCHMARK_CAPTURE(run, d, __VA_ARGS__ zelk_blas_avx2_xd##name) SIZES;                                                \
  BENCHMARK_CAPTURE(run, c, __VA_ARGS__ zelk_blas_avx2_xc##name) SIZES;                                                \
  BENCHMARK_CAPTURE(run, z, __VA_ARGS__ zelk_blas_avx2_xz##name) SIZES;
FOUR(gemv, gemv, 'N', )
FOUR(gemv, gemv, 'T', )
