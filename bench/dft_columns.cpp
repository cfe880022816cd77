// Columns of a plane, transformed in place at 5 n log2(n) operations: as a share of the fused multiply-adds per second,
// or of the bytes that can be updated.
#include <cmath>

#include "bench/support/limits.h"
#include "dft/backends.h"

namespace zelk::bench {

template <class T> static void columns(benchmark::State &state) {
  const int64_t n = state.range(0), count = state.range(1);
  dfti_node *node = nullptr;
  (sizeof(T) == 8 ? zelk_dft_avx2_dfti_create_dc1d : zelk_dft_avx2_dfti_create_sc1d)(&node, n, nullptr);
  static const dfti_bkd *const only[] = {&dft::backends<T>::c1d_mixed_radix, nullptr};
  node->bkdlist = only;
  node->thread_limit = 1;
  node->dims.entries[0].input_stride = count;
  node->batch.entries[0] = {count, 1, 1, 0, 0};
  if (node->methods->prepare_commit(node)) return state.SkipWithError("not taken");
  auto data = buffer<T>(2 * n * count);
  const double operations = 5.0 * n * std::log2(n) * count, bytes = 2.0 * sizeof(T) * n * count;
  const auto transform = [&] { node->compute_forward(node, data.get(), nullptr, nullptr, nullptr, nullptr); };
  if (bytes < 1e6)
    race(state, operations, transform, arithmetic_limit<T>(operations));
  else
    race(state, 2 * bytes, transform, traffic_limit(traffic::updating, 2 * bytes));
  node->destroy(node);
}

// A group or a few, then planes beyond the caches.
static void planes(benchmark::internal::Benchmark *b) {
  for (int n : {100, 500}) b->Args({n, 16});
  for (int n : {100, 240, 500, 1000, 2000, 3125}) b->Args({n, n})->Args({n, (4 << 20) / n});
  for (int n : {500, 1000, 2000, 4000}) b->Args({n, 1 << (63 - __builtin_clzl(n * 3/2))});
  b->UseManualTime()->Iterations(20);
}
BENCHMARK(columns<double>)->Apply(planes);
BENCHMARK(columns<float>)->Apply(planes);

} // namespace zelk::bench
