// Whole descriptors as their users have them, complex ones but where it says otherwise. The limit moves the data once
// for each dimension.
#include <cmath>
#include <cstring>
#include <string>
#include <vector>

#include "bench/support/limits.h"
#include "simd/element.h"
#include "zelk_avx2/dft.h"

namespace zelk::bench {

struct shape {
  const char *name;
  std::vector<int64_t> lengths;
  int64_t transforms = 1;
  // Stride 8 with distance 1 interleaves eight channels.
  int64_t stride = 1, distance = 0; // 0: one behind the other
  bool real = false;
};
// Static, as the registered benchmarks keep references to these entries. It must stand before
// `registered`, because objects of one file are initialized in order.
static const shape shapes[] = {
    {"8 real apart", {8}, 1, 2, 0, true},
    {"60", {60}, 1},
    {"1024", {1024}, 1},
    {"1000 times 64", {64}, 1000},
    {"2000 times 1000", {1000}, 2000},
    {"500 times 4096", {4096}, 500},
    {"8 channels of 100000", {100000}, 8, 8, 1},
    {"65536", {65536}, 1},
    {"64 x 64", {64, 64}, 1},
    {"512 x 512", {512, 512}, 1},
    {"1000 x 1000", {1000, 1000}, 1},
    {"2048 x 2048", {2048, 2048}, 1},
    {"32 x 32 x 32", {32, 32, 32}, 1},
    {"128 x 128 x 128", {128, 128, 128}, 1},
    {"200 x 200 x 200", {200, 200, 200}, 1},
};

template <class R> static void compute(benchmark::State &state, const shape &s, int threads, int32_t placement) {
  using T = complex_of<R>;
  const bool single = sizeof(R) == 4;
  const int32_t rank = s.lengths.size();
  int64_t total = 1;
  for (int64_t n : s.lengths) total *= n;
  dfti_node *node = nullptr;
  // Real and one-dimensional descriptors take a single length, for which `total` is right only
  // because they have one dimension. More dimensions pass the whole list.
  if (s.real)
    (single ? zelk_dft_avx2_dfti_create_sr1d : zelk_dft_avx2_dfti_create_dr1d)(&node, total, nullptr);
  else if (rank == 1)
    (single ? zelk_dft_avx2_dfti_create_sc1d : zelk_dft_avx2_dfti_create_dc1d)(&node, total, nullptr);
  else
    (single ? zelk_dft_avx2_dfti_create_scmd : zelk_dft_avx2_dfti_create_dcmd)(&node, rank, s.lengths.data(), nullptr);
  const int64_t distance = s.distance ? s.distance : total;
  // Batch, strides, threads and placement must be set before the commit, which plans for them.
  node->batch.entries[0] = {s.transforms, distance, distance, 0, 0};
  // Only the first dimension gets the stride, which is enough since the strided shapes have just
  // one.
  if (s.stride > 1) node->dims.entries[0].input_stride = node->dims.entries[0].output_stride = s.stride;
  node->thread_limit = threads;
  node->placement = placement;
  if (node->methods->prepare_commit(node)) state.SkipWithError("not committed");
  const int64_t all = total * s.transforms;
  // Twice the number of points leaves room for the strided real shape: eight inputs two apart
  // reach index 14. Both start as zeros, so transforms in place don't grow from run to run.
  std::vector<T> x(2 * all), y(2 * all);
  const auto run = [&] { node->compute_forward(node, x.data(), y.data(), nullptr, nullptr, nullptr); };
  run(); // the first call loads what it needs
  // The usual count for complex transforms, 5 n log2 n for each: 51200 for 1024 points.
  race(state, 5.0 * all * std::log2(total), run, [&] {
    // One copy of all data for each dimension. Clobbering keeps the compiler from dropping copies
    // that nobody reads.
    for (int32_t i = 0; i < rank; ++i) {
      std::memcpy(y.data(), x.data(), all * sizeof(T));
      benchmark::ClobberMemory();
    }
  });
  node->destroy(node);
}

static const int registered = [] {
  for (const shape &s : shapes) {
    for (int threads : {1, 8}) {
      for (int32_t placement : {DFT_IN_PLACE, DFT_OUT_OF_PLACE}) {
        // The first argument only carries the type, so that R can be deduced in a plain call.
        const auto add = [&]<class R>(R, const char *type) {
          const std::string name = std::string(type) + "/" + s.name +
                                   (placement == DFT_IN_PLACE ? "/in place/" : "/out/") + std::to_string(threads) +
                                   " threads";
          // Threads and placement are copied because the benchmark runs after these loops have
          // ended; the shape is a reference into the static table.
          add_race(name, 20, [=, &s](benchmark::State &state) { compute<R>(state, s, threads, placement); });
        };
        add(double(), "double");
        add(float(), "single");
      }
    }
  }
  return 0;
}();

} // namespace zelk::bench
