// Lengths with kernels of their own, raced against the backend that takes them otherwise.
#include <cmath>
#include <string>
#include <vector>

#include "bench/support/limits.h"
#include "dft/backends.h"

namespace zelk::bench {

using namespace zelk::dft;

// Without fixed, the node gets a copy of its own backend list that lacks c1d_pow2, c1d_n96 and
// c1d_n168, so prepare_commit has to settle on one of the rest.
template <class T> static dfti_node *commit(int64_t length, int64_t transforms, int threads, bool fixed) {
  // Static because the node keeps a pointer into it after commit returns. The next call for the
  // same T without fixed rewrites it, so only one such node may be in use at a time.
  static std::vector<const dfti_bkd *> others;
  dfti_node *node = nullptr;
  (sizeof(T) == 4 ? zelk_dft_avx2_dfti_create_sc1d : zelk_dft_avx2_dfti_create_dc1d)(&node, length, nullptr);
  if (!fixed) {
    others.clear();
    for (const dfti_bkd *const *record = node->bkdlist; *record; ++record) {
      if (*record != &backends<T>::c1d_pow2 && *record != &backends<T>::c1d_n96 && *record != &backends<T>::c1d_n168)
        others.push_back(*record);
    }
    // The list ends with a null pointer, as the loop above expects of the node's own list.
    others.push_back(nullptr);
    node->bkdlist = others.data();
  }
  node->batch.entries[0] = {transforms, length, length, 0, 0};
  node->thread_limit = threads;
  node->placement = DFT_OUT_OF_PLACE;
  return node->methods->prepare_commit(node) ? nullptr : node;
}

template <class T> static void compute(benchmark::State &state, int64_t length, int64_t transforms, int threads) {
  dfti_node *const node = commit<T>(length, transforms, threads, true);
  dfti_node *const other = commit<T>(length, transforms, threads, false);
  const int64_t all = 2 * length * transforms;
  const auto x = buffer<T>(all), y = buffer<T>(all);
  // all counts real numbers, two to a point, so 2.5 amounts to 5 n log2(n) a transform: 4
  // transforms of 256 make 2.5 * 2048 * 8 = 40960.
  race(
      state, 2.5 * double(all) * std::log2(double(length)),
      [&] { node->compute_forward(node, x.get(), y.get(), nullptr, nullptr, nullptr); },
      [&] { other->compute_forward(other, x.get(), y.get(), nullptr, nullptr, nullptr); });
  node->destroy(node);
  other->destroy(other);
}

// Registers the races while statics are initialised; the 0 merely gives the variable a value.
static const int registered = [] {
  for (int threads : {1, 8}) {
    for (int64_t transforms : {1, 4, 1000}) {
      for (int64_t length : {96, 128, 168, 256, 512, 1024, 2048}) {
        const auto add = [&]<class T>(T, const char *type) {
          const std::string name = std::string(type) + "/" + std::to_string(transforms) + " times " +
                                   std::to_string(length) + "/" + std::to_string(threads) + " threads";
          // Captures by copy, since the benchmark runs after these loops have ended.
          add_race(name, 20, [=](benchmark::State &state) { compute<T>(state, length, transforms, threads); });
        };
        add(double(), "double");
        add(float(), "single");
      }
    }
  }
  return 0;
}();

} // namespace zelk::bench
