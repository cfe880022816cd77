// Sequences of rotations, four instructions for each pair of elements, as a share of the multiply-adds per second;
// matrices beyond the caches as a share of the traffic of updating them.
#include "bench/support/limits.h"
#include "zelk_avx2/lapack_rotations.h"

using namespace zelk;
using namespace zelk::bench;

template <class R, class T> static void sequence(benchmark::State &state, void(*kernel) ZELK_LASR_ARGS(R, T)) {
  const int64_t n = state.range(0);
  // The squares 0.36 and 0.64 sum to one, so every rotation keeps lengths, and the matrix neither
  // grows nor fades when run after run turns the same array.
  auto cosines = buffer<R>(n, 0.6), sines = buffer<R>(n, 0.8);
  auto a = buffer<T>(n * n);
  const auto rotate = [&] { kernel(&n, &n, cosines.get(), sines.get(), a.get(), &n); };
  // A call makes n - 1 rotations of n pairs each, and four fused instructions count as eight
  // operations: 8 * 6 * 5 = 240 for a real matrix of 6. The traffic counts each element twice,
  // once read and once written back. The leading doubles keep the products out of integers.
  const double bytes = 2.0 * n * n * sizeof(T), operations = 8.0 * n * (n - 1) * parts<T>;
  // Of the registered sizes only 4000 takes the second branch, where 16 million doubles fill 128
  // MB.
  if (n < 1000)
    race(state, operations, rotate, arithmetic_limit<R>(operations));
  else
    race(state, bytes, rotate, traffic_limit(traffic::updating, bytes));
}

#define SEQUENCE(name)                                                                                                 \
  BENCHMARK_CAPTURE(sequence, name, zelk_lapack_ps_avx2_##name)                                                        \
      ->Arg(6)                                                                                                         \
      ->Arg(30)                                                                                                        \
      ->Arg(100)                                                                                                       \
      ->Arg(4000)                                                                                                      \
      ->UseManualTime()                                                                                                \
      ->Iterations(20);
SEQUENCE(slasr_lvf)
SEQUENCE(dlasr_lvf)
SEQUENCE(dlasr_lvb)
SEQUENCE(dlasr_ltf)
SEQUENCE(dlasr_lbb)
SEQUENCE(clasr_lvf)
SEQUENCE(zlasr_lvf)
