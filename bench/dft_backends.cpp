// Backends against the core commit, which takes all descriptors that no other backend does: 100 % is as fast.
#include "dft/backends.h"

#include <cmath>
#include <string>
#include <vector>

#include "bench/support/limits.h"
#include "core/zelk_core_dft.h"
#include "simd/element.h"

namespace zelk::bench {

using namespace zelk::dft;

template <int32_t (*core_commit)(dfti_node *)> static int32_t commit(const dfti_bkd *record, dfti_node *node) {
  const int32_t status = core_commit(node);
  if (!status) node->bkd = record;
  return status;
}
template <int32_t (*core_commit)(dfti_node *)> static constexpr dfti_bkd core = {commit<core_commit>, nullptr, nullptr};

struct shape {
  std::vector<int64_t> lengths;
  int64_t transforms = 1;
};

// Without gaps, in place.
template <class R>
static dfti_node *describe(const shape &s, int threads, const dfti_bkd *const *list) {
  dfti_node *node = nullptr;
  const int32_t rank = s.lengths.size();
  zelk_dft_avx2_dfti_create_node(&node, sizeof(R) == 4 ? DFT_SINGLE : DFT_DOUBLE, DFT_COMPLEX, rank, s.lengths.data(),
                                 nullptr);
  int64_t total = 1;
  for (int64_t n : s.lengths) total *= n;
  node->batch.entries[0] = {s.transforms, total, total, 0, 0};
  node->thread_limit = threads;
  node->bkdlist = list;
  return node;
}

template <class R>
static void compute(benchmark::State &state, const shape &s, int threads, const dfti_bkd *backend,
                    const dfti_bkd *general) {
  const dfti_bkd *const lists[2][2] = {{backend, nullptr}, {general, nullptr}};
  dfti_node *const nodes[2] = {describe<R>(s, threads, lists[0]), describe<R>(s, threads, lists[1])};
  int64_t total = 1;
  for (int64_t n : s.lengths) total *= n;
  std::vector<R> x(2 * total * s.transforms);
  bool committed = true;
  for (dfti_node *node : nodes) committed = committed && !node->methods->prepare_commit(node);
  if (committed) {
    const auto run = [&](dfti_node *node) { node->compute_forward(node, x.data(), nullptr, nullptr, nullptr, nullptr); };
    race(
        state, 5.0 * total * s.transforms * std::log2(total), [&] { run(nodes[0]); }, [&] { run(nodes[1]); });
  } else {
    state.SkipWithError("declined");
  }
  for (dfti_node *node : nodes) node->destroy(node);
}

template <class R> static void add(const char *type, const dfti_bkd *general) {
  const auto add_shape = [=](const char *name, const dfti_bkd &backend, const shape &s) {
    std::string lengths;
    for (int64_t n : s.lengths) lengths += (lengths.empty() ? "" : " x ") + std::to_string(n);
    if (s.transforms > 1) lengths += " times " + std::to_string(s.transforms);
    for (int threads : {1, 4}) {
      add_race(std::string(type) + "/" + name + "/" + lengths + "/" + std::to_string(threads) + " threads", 20,
               [=, &backend](benchmark::State &state) { compute<R>(state, s, threads, &backend, general); });
    }
  };
  for (const shape &s : {shape{{16, 16}}, {{64, 64}}, {{100, 100}}, {{256, 64}}, {{256, 16}}, {{200, 200}}, {{512, 512}}, {{1000, 1000}},
                         {{2048, 2048}}, {{64, 64}, 100}})
    add_shape("2-D", backends<R>::cmd_2d, s);
  for (const shape &s : {shape{{24, 24, 24}}, {{64, 64, 64}}, {{96, 96, 64}}, {{100, 100, 100}}, {{128, 128, 128}},
                         {{200, 200, 200}}, {{17, 17, 17}}, {{31, 37, 41}}, {{24, 24, 24}, 100}})
    add_shape("3-D", backends<R>::cmd_3d, s);
  for (const shape &s : {shape{{16, 16, 16, 16}}, {{32, 32, 32, 32}}}) add_shape("4-D", backends<R>::cmd_4d, s);
}

static const int registered = [] {
  add<double>("double", &core<zelk_dft_commit_node_d_c2c_md_omp>);
  add<float>("single", &core<zelk_dft_commit_node_s_c2c_md_omp>);
  return 0;
}();

} // namespace zelk::bench
