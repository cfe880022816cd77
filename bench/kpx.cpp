// The primitives engine: transforms at 5 n log2(n) operations, as a share of the fused multiply-adds per second.
#include <cmath>

#include "bench/support/limits.h"
#include "kpx/kpx.h"

namespace zelk::bench {

// Real data count as the complex transform of half as many points that they run on.
template <class T, kpx_data data = kpx_data::interleaved> static void transform(benchmark::State &state) {
  constexpr bool real = data == kpx_data::real;
  const int n = int(state.range(0)), points = real ? (n + 1) / 2 : n;
  kpx_dft_spec<T> *spec;
  int32_t work_size = 0;
  kpx_dft_create<T, data>(&spec, n, KPX_SCALE_NONE, 0);
  kpx_dft_get_buf_size<T, data>(spec, &work_size);
  auto work = buffer<double>(work_size / sizeof(double) + 1);
  auto src = buffer<T>(2 * points), dst = buffer<T>(2 * points);
  const double operations = 5 * points * std::log2(points);
  race(
      state, operations,
      [&] {
        if constexpr (real)
          kpx_dft_fwd_r<T, kpx_spectrum::paired>(src.get(), dst.get(), spec, work.get());
        else
          kpx_dft_c<T, kpx_dir::fwd>(src.get(), dst.get(), spec, work.get());
      },
      arithmetic_limit<T>(operations));
  kpx_dft_free<T, data>(spec);
}

// Powers of two in and beyond the caches, products of small factors, and lengths with larger primes by the direct
// method and by Bluestein's.
static void lengths(benchmark::internal::Benchmark *b) {
  for (int order : {6, 8, 10, 12, 14, 16, 18, 20, 22}) b->Arg(1 << order);
  for (int n : {60, 81, 100, 360, 625, 1000, 1001, 2310, 4095, 10000, 100000, 1000000, 3000000}) b->Arg(n);
  for (int n : {17, 47, 86, 89, 97, 257, 1009, 2049, 4099}) b->Arg(n);
  b->UseManualTime()->Iterations(20);
}
BENCHMARK(transform<double>)->Apply(lengths);
BENCHMARK(transform<float>)->Apply(lengths);

static void real_lengths(benchmark::internal::Benchmark *b) {
  for (int n : {128, 257, 512, 720, 2048, 4099, 4620, 8192, 1 << 15, 1 << 19}) b->Arg(n);
  b->UseManualTime()->Iterations(20);
}
BENCHMARK(transform<double, kpx_data::real>)->Apply(real_lengths);
BENCHMARK(transform<float, kpx_data::real>)->Apply(real_lengths);

// Convolutions, with the products and sums of the plain formula as their work: transforms do it in fewer.
template <class T> static void convolution(benchmark::State &state) {
  const int n = int(state.range(0)), m = int(state.range(1));
  auto a = buffer<T>(n), b = buffer<T>(m), c = buffer<T>(n + m);
  const double operations = 2.0 * n * m;
  race(
      state, operations, [&] { kpx_conv_real(a.get(), n, b.get(), m, c.get()); }, arithmetic_limit<T>(operations));
}
static void operands(benchmark::internal::Benchmark *b) {
  b->Args({200, 200})->Args({10000, 40})->Args({300, 300})->Args({10000, 64})->Args({1000, 1000})->Args({100000, 1000});
  b->UseManualTime()->Iterations(20);
}
BENCHMARK(convolution<double>)->Apply(operands);
BENCHMARK(convolution<float>)->Apply(operands);

} // namespace zelk::bench
