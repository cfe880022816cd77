// Benchmarks report a kernel as a share of what one thread can do, measured in the same run: machines differ and
// are busy. Kernel and limit alternate, and the best time of each counts.
#pragma once

#include <benchmark/benchmark.h>

#include <string>

#include "bench/support/machine.h"

namespace zelk::bench {

// `kernel` and `limit` do the same amount of work: so many bytes or operations a call. Reports the best rate of the
// kernel and its share of the limit's best.
template <class Kernel, class Limit>
void race(benchmark::State &state, double work, const Kernel &kernel, const Limit &limit) {
  int repeats = 1; // a round long enough for the clock
  while (seconds(repeats, kernel) * repeats < 100e-6 && repeats < 1 << 20) repeats *= 2;
  double kernel_best = 1e300, limit_best = 1e300;
  for (auto _ : state) {
    limit_best = std::min(limit_best, seconds(repeats, limit));
    double time = seconds(repeats, kernel);
    kernel_best = std::min(kernel_best, time);
    state.SetIterationTime(time);
  }
  state.counters["Gwork/s"] = work / kernel_best * 1e-9;
  state.counters["limit"] = work / limit_best * 1e-9;
  state.counters["share%"] = 100 * limit_best / kernel_best;
}

// Registers a benchmark of that many rounds whose body, run(state, arguments...), holds a race.
template <class Run, class... Arguments>
auto *add_race(const std::string &name, int rounds, Run run, Arguments... arguments) {
  return benchmark::RegisterBenchmark(name.c_str(), run, arguments...)->UseManualTime()->Iterations(rounds);
}

} // namespace zelk::bench
