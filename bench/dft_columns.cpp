// Columns of a plane, transformed in place: in the caches, at 5 n log2(n) operations, as a share of the fused
// multiply-adds per second; beyond them as a share of what a plain walk down the columns updates.
#include <cmath>

#include "bench/support/limits.h"
#include "dft/backends.h"

namespace zelk::bench {

// 64 bytes of each row, then the next 64 bytes.
template <class T> static auto walk(T *data, int64_t n, int64_t count) {
  return [=] {
    constexpr int64_t width = 64 / sizeof(T);
    reg<T> one = broadcast<reg<T>>(1);
    asm("" : "+x"(one)); // the compiler must not see that nothing changes
    for (int64_t start = 0; start + width <= 2 * count; start += width) {
      for (T *row = data + start; row < data + 2 * n * count; row += 2 * count) {
        store(row, one * load<reg<T>>(row));
        store(row + width / 2, one * load<reg<T>>(row + width / 2));
      }
    }
  };
}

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
    race(state, 2 * bytes, transform, walk(data.get(), n, count));
  node->destroy(node);
}

static void planes(benchmark::internal::Benchmark *b) {
  for (int n : {8, 15, 48, 64, 100, 256, 360, 500, 1000, 4000}) b->Args({n, 16});
  for (int n : {100, 500, 1000, 2000, 4000}) b->Args({n, n});
  // Rows a power of two apart crowd into a few sets of the caches.
  for (auto [n, columns] : {std::pair(100, 128), {500, 512}, {1000, 1024}, {4096, 4096}}) b->Args({n, columns});
  b->UseManualTime()->Iterations(20);
}
BENCHMARK(columns<double>)->Apply(planes);
BENCHMARK(columns<float>)->Apply(planes);

} // namespace zelk::bench
