// Level-2 BLAS against the traffic that its matrices cause: in the first cache (16 KB), the second one (256 KB) and
// beyond all caches.
#include "zelk_avx2/level2.h"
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
#define SIZES ->Arg(16 << 10)->Arg(256 << 10)->Arg(256 << 20)->UseManualTime()
BENCHMARK_CAPTURE(scaling, d, zelk_blas_avx2_xdgemv_mscale) SIZES;
