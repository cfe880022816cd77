// The primitives engine: transforms at 5 n log2(n) operations, as a share of the fused multiply-adds per second.
#include <cmath>

#include "bench/support/limits.h"
#include "kpx/kpx.h"

namespace zelk::bench {

template <class T> static void transform(benchmark::State &state) {
  const int n = int(state.range(0));
  kpx_dft_spec<T> *spec;
  int32_t work_size = 0;
  kpx_dft_create<T, kpx_data::interleaved>(&spec, n, KPX_SCALE_NONE, 0);
  kpx_dft_get_buf_size<T, kpx_data::interleaved>(spec, &work_size);
  auto work = buffer<double>(work_size / sizeof(double) + 1);
  auto src = buffer<T>(2 * n), dst = buffer<T>(2 * n);
  const double operations = 5 * n * std::log2(n);
  race(
      state, operations, [&] { kpx_dft_c<T, kpx_dir::fwd>(src.get(), dst.get(), spec, work.get()); },
      arithmetic_limit<T>(operations));
  kpx_dft_free<T, kpx_data::interleaved>(spec);
}

// Powers of two in and beyond the caches, products of small factors, and primes by the direct method and by
// Bluestein's.
static void lengths(benchmark::internal::Benchmark *b) {
  for (int order : {6, 8, 10, 12, 14, 16, 18, 20, 22}) b->Arg(1 << order);
  for (int n : {60, 81, 100, 360, 625, 1000, 1001, 2310, 4095, 10000, 100000}) b->Arg(n);
  for (int n : {17, 47, 89, 97, 257, 1021, 4099}) b->Arg(n);
  b->UseManualTime()->Iterations(20);
}
BENCHMARK(transform<double>)->Apply(lengths);
BENCHMARK(transform<float>)->Apply(lengths);

} // namespace zelk::bench
