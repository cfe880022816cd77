// Benchmarks report a kernel as a share of what this machine can do, measured in the same run: machines differ and
// are busy. Kernel and limit alternate, and the best time of each counts.
#pragma once

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <memory>

#include "simd/reg.h"

namespace zelk::bench {

template <class Work> double seconds(int repeats, const Work &work) {
  auto start = std::chrono::steady_clock::now();
  for (int i = 0; i < repeats; ++i) work();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count() / repeats;
}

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

// ---- memory traffic ----

// Fresh memory at a 64-byte boundary, filled so that its pages exist.
template <class T> std::shared_ptr<T> buffer(size_t n, double value = 1) {
  using R = real_of<T>;
  R *p = static_cast<R *>(std::aligned_alloc(64, (n * sizeof(T) + 63) / 64 * 64));
  std::fill_n(p, n * parts<T>, R(value));
  return {reinterpret_cast<T *>(p), &std::free};
}

enum class traffic { reading, updating, copying };

// A plain loop that moves `bytes` in all: an updated or copied byte counts twice, once read and once written.
inline auto traffic_limit(traffic kind, double bytes) {
  size_t n = size_t(bytes / sizeof(double) / (kind == traffic::reading ? 1 : 2)) / 16 * 16;
  auto from = buffer<double>(n + 16), to = buffer<double>(kind == traffic::copying ? n + 16 : 1);
  return [=] {
    using V = reg<double>;
    double *p = from.get();
    if (kind == traffic::reading) {
      V s[4] = {};
      for (size_t i = 0; i < n; i += 16) {
#pragma GCC unroll 4
        for (int j = 0; j < 4; ++j) s[j] += load<V>(p + i + 4 * j);
      }
      benchmark::DoNotOptimize(s[0] + s[1] + s[2] + s[3]);
    } else if (kind == traffic::updating) {
      V one = broadcast<V>(1.0);
      asm("" : "+x"(one)); // the compiler must not see that nothing changes
      for (size_t i = 0; i < n; i += 16) {
#pragma GCC unroll 4
        for (int j = 0; j < 4; ++j) store(p + i + 4 * j, load<V>(p + i + 4 * j) * one);
      }
      benchmark::ClobberMemory();
    } else {
      std::memcpy(to.get(), p, n * sizeof(double));
      benchmark::ClobberMemory();
    }
  };
}

// ---- arithmetic ----

// Fused multiply-adds in registers: `operations` real ones, each product and each sum counted.
template <class R> auto arithmetic_limit(double operations) {
  int64_t passes = std::max<int64_t>(1, int64_t(operations / (2 * 12 * lanes<reg<R>>)));
  return [=] {
    using V = reg<R>;
    V s[12];
    for (int j = 0; j < 12; ++j) s[j] = broadcast<V>(R(j));
    V a = broadcast<V>(R(0.5)), b = broadcast<V>(R(1));
    for (int64_t i = 0; i < passes; ++i) {
#pragma GCC unroll 12
      for (int j = 0; j < 12; ++j) {
        s[j] = fma(a, s[j], b);
        asm("" : "+x"(s[j]));
      }
    }
    for (int j = 0; j < 12; ++j) benchmark::DoNotOptimize(s[j]);
  };
}

} // namespace zelk::bench
