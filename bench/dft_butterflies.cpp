// Radix butterflies over groups in the first caches, at 5 r log2(r) operations, as a share of the fused multiply-adds
// per second.
#include "dft/butterflies/butterflies.h"

#include <cmath>

#include "bench/support/limits.h"

namespace zelk::bench {

// The scan for the radix does not check for the end of the table, so the argument must be a radix
// that the table of T holds. Float runs get theirs from the double tables too, so both have to
// list the same radices.
template <class T, bool twiddled> static void butterflies(benchmark::State &state) {
  const auto *entry = twiddled ? dft_radix_tw_table<T> : dft_radix_notw_table<T>;
  while (entry->radix != state.range(0)) ++entry;
  // The division binds first, then the lowest bit is set, so the count is odd: radix 4 gives 64 |
  // 1 = 65, radix 3 gives 85 | 1 = 85.
  const int64_t radix = entry->radix, g = dft_group<T>, count = 256 / radix | 1;
  const auto in = buffer<T>(2 * g * radix * count), out = buffer<T>(2 * g * radix * count);
  const auto twiddles = buffer<T>(2 * radix * count, 0.5);
  const dft_columns<T> columns{count, g, count * g, g, count * g, g, twiddles.get()};
  const double operations = 5 * double(radix) * std::log2(double(radix)) * double(g * count);
  race(
      state, operations, [&] { entry->forward(in.get(), out.get(), columns); }, arithmetic_limit<T>(operations));
}

static void first_radices(benchmark::internal::Benchmark *b) {
  // A radix of 0 ends the table.
  for (const auto *e = dft_radix_notw_table<double>; e->radix; ++e) b->Arg(e->radix);
  b->UseManualTime()->Iterations(50);
}
static void later_radices(benchmark::internal::Benchmark *b) {
  for (const auto *e = dft_radix_tw_table<double>; e->radix; ++e) b->Arg(e->radix);
  b->UseManualTime()->Iterations(50);
}
BENCHMARK(butterflies<double, false>)->Apply(first_radices);
BENCHMARK(butterflies<double, true>)->Apply(later_radices);
BENCHMARK(butterflies<float, false>)->Apply(first_radices);
BENCHMARK(butterflies<float, true>)->Apply(later_radices);

} // namespace zelk::bench
