// Columns of a matrix through the buffer and back, with a kernel that does nothing, as a share of a plain loop that
// updates the same matrix row by row.
#include "bench/support/limits.h"
#include "dft/lines/lines.h"

namespace zelk::bench {

static int32_t nothing(const void *, void *, dfti_node *, void *) { return 0; }

template <class T> static void lines_through_buffer(benchmark::State &state) {
  const int64_t n = state.range(0), count = state.range(1), pitch = state.range(2);
  auto data = buffer<T>(n * pitch);
  const dft::line_set columns = dft::lines<T>(data.get(), pitch, 1, n);
  dft::line_buffer block;
  const double bytes = 2.0 * sizeof(T) * n * count;
  race(
      state, bytes,
      [&] {
        run_lines(block, {nothing, nullptr, nullptr}, count, columns);
      },
      traffic_limit(traffic::updating, bytes));
}

static void matrices(benchmark::internal::Benchmark *b) {
  for (int n : {16, 64, 100, 256, 500, 1000, 2000, 4000}) b->Args({n, n, n});
  for (int n : {512, 1024, 2048, 4096}) b->Args({n, n, n});
  for (int n : {1024, 2048}) b->Args({n, n, n + 8});
  for (int n : {100, 20000}) b->Args({n, 200, 200});
  b->UseManualTime()->Iterations(20);
}
BENCHMARK(lines_through_buffer<float>)->Apply(matrices);
BENCHMARK(lines_through_buffer<double>)->Apply(matrices);
BENCHMARK(lines_through_buffer<zelk_complex_double>)->Apply(matrices);

} // namespace zelk::bench
