// Backends against the core commit, which takes all descriptors that no other backend does: 100 % is as fast.
#include "dft/backends.h"

#include <cmath>
#include <string>
#include <vector>

#include "bench/support/limits.h"
#include "core/zelk_core_dft.h"

namespace zelk::bench {

using namespace zelk::dft;

// Gives a core commit the signature of a backend. Only on success does the node remember the
// record; a nonzero status is passed on with node->bkd left alone.
template <int32_t (*core_commit)(dfti_node *)> static int32_t commit(const dfti_bkd *record, dfti_node *node) {
  const int32_t status = core_commit(node);
  if (!status) node->bkd = record;
  return status;
}
// One constant record for each core commit. Being static, its address stays valid for the lists
// that compute() builds.
template <int32_t (*core_commit)(dfti_node *)> static constexpr dfti_bkd core = {commit<core_commit>, nullptr, nullptr};

struct shape {
  std::vector<int64_t> lengths;
  int64_t transforms = 1;
  // Element k of all transforms lies together, rather than one transform after the other.
  bool interleaved = false; // and out of place
};

struct race_case {
  shape s;
  int32_t domain;
  bool forward;
  int threads;
};

// Without gaps, in place.
template <class R> static dfti_node *describe(const race_case &c, const dfti_bkd *const *list) {
  dfti_node *node = nullptr;
  const int32_t rank = c.s.lengths.size();
  zelk_dft_avx2_dfti_create_node(&node, sizeof(R) == 4 ? DFT_SINGLE : DFT_DOUBLE, c.domain, rank, c.s.lengths.data(),
                                 nullptr);
  // Strides grow from the first dimension, which is the innermost. Interleaved transforms leave
  // room for one element of each between neighbours.
  int64_t in = c.s.interleaved ? c.s.transforms : 1, out = in;
  for (int32_t i = 0; i < rank; ++i) {
    dfti_dim &dim = node->dims.entries[i];
    dim.input_stride = in;
    dim.output_stride = out;
    const int64_t half = dim.length / 2 + 1;
    // A real transform halves only the first dimension. Its complex side has length / 2 + 1
    // elements; the real side is padded to twice that many reals so that both fit in place. Length
    // 8 gives 5 complex or 10 real numbers. Forward reads the real side, backward writes it.
    const bool halved = i == 0 && c.domain == DFT_REAL;
    in *= !halved ? dim.length : c.forward ? 2 * half : half;
    out *= !halved ? dim.length : c.forward ? half : 2 * half;
  }
  // After the loop, `in` and `out` have become the sizes of a whole transform, and so the
  // distances. Real 8 x 8 forwards gives 80 reals and 40 complex numbers.
  node->batch.entries[0] = {c.s.transforms, in, out, 0, 0};
  if (c.s.interleaved) {
    // Interleaved transforms start one element apart, and the strides already skip the others.
    node->batch.entries[0] = {c.s.transforms, 1, 1, 0, 0};
    node->placement = DFT_OUT_OF_PLACE;
  }
  node->thread_limit = c.threads;
  node->bkdlist = list;
  return node;
}

template <class R>
static void compute(benchmark::State &state, const race_case &c, const dfti_bkd *backend, const dfti_bkd *general) {
  // Each list holds one backend and a closing null, so a node has no other to fall back on and the
  // race compares exactly these two. They live until both nodes are destroyed.
  const dfti_bkd *const lists[2][2] = {{backend, nullptr}, {general, nullptr}};
  dfti_node *const nodes[2] = {describe<R>(c, lists[0]), describe<R>(c, lists[1])};
  int64_t total = 1;
  for (int64_t n : c.s.lengths) total *= n;
  // Counted in reals, with enough for the padding: real 8 x 8 needs 80 and gets 2 * (64 + 16) =
  // 160. y stays empty for transforms in place.
  std::vector<R> x(2 * (total + total / c.s.lengths[0] * 2) * c.s.transforms), y(c.s.interleaved ? x.size() : 0);
  bool committed = true;
  // Stops committing at the first refusal. A race needs both nodes.
  for (dfti_node *node : nodes) committed = committed && !node->methods->prepare_commit(node);
  if (committed) {
    // Both nodes work on the same arrays. These begin as zeros and stay so, hence unscaled
    // transforms in place can run any number of times.
    const auto run = [&](dfti_node *node) {
      (c.forward ? node->compute_forward : node->compute_backward)(node, x.data(), y.data(), nullptr, nullptr, nullptr);
    };
    // Real transforms count half as much as complex ones. Both contestants do the same work, so
    // this affects the reported rate, not the percentage.
    const double operations = (c.domain == DFT_REAL ? 2.5 : 5.0) * total * c.s.transforms * std::log2(total);
    // The second function is the limit: the core commit sets the 100 %.
    race(
        state, operations, [&] { run(nodes[0]); }, [&] { run(nodes[1]); });
  } else {
    // A backend that refuses a shape shows up as an error, not as a fast result.
    state.SkipWithError("declined");
  }
  // Nodes are destroyed whether they were committed or not.
  for (dfti_node *node : nodes) node->destroy(node);
}

// `general` has to match the domain and number of dimensions of the shapes, as it must take each
// one the backend takes.
template <class R> static void add(const std::string &name, const dfti_bkd &backend, int32_t domain,
                                   const dfti_bkd *general, const std::vector<shape> &shapes) {
  for (const shape &s : shapes) {
    std::string lengths;
    for (int64_t n : s.lengths) lengths += (lengths.empty() ? "" : " x ") + std::to_string(n);
    // Gives names such as 8 x 8 times 1000, or 32 side by side, 16.
    if (s.transforms > 1) lengths += (s.interleaved ? " side by side, " : " times ") + std::to_string(s.transforms);
    for (int threads : {1, 4}) {
      for (bool forward : {true, false}) {
        // Complex shapes are measured forwards only, so they give two races each, and real ones
        // four.
        if (domain == DFT_COMPLEX && !forward) continue;
        const std::string way = domain == DFT_COMPLEX ? "" : forward ? "/forward" : "/backward";
        add_race(std::string(sizeof(R) == 4 ? "single/" : "double/") + name + "/" + lengths + way + "/" +
                     std::to_string(threads) + " threads",
                 20, [=, &backend](benchmark::State &state) {
                   // The shape is captured as a copy, since the lists passed to add() are gone
                   // when benchmarks run. The backend is held by reference and must outlive them.
                   compute<R>(state, {s, domain, forward, threads}, &backend, general);
                 });
      }
    }
  }
}

// Three core records because the core commits differ: complex, real in one dimension and real in
// several.
template <class R> static void add_all(const dfti_bkd *complex, const dfti_bkd *real, const dfti_bkd *real_planes) {
  const std::vector<shape> planes = {{{16, 16}},   {{32, 32}},   {{64, 64}},     {{100, 100}},   {{256, 64}},
                                     {{200, 200}}, {{512, 512}}, {{1000, 1000}}, {{2048, 2048}}, {{64, 64}, 100}};
  const std::vector<shape> cubes = {{{16, 16, 16}},    {{32, 32, 32}},    {{24, 24, 24}},
                                    {{64, 64, 64}},    {{96, 96, 64}},    {{100, 100, 100}},
                                    {{128, 128, 128}}, {{200, 200, 200}}, {{24, 24, 24}, 100}};
  add<R>("square", backends<R>::cmd_square2, DFT_COMPLEX, complex,
         {{{3, 3}}, {{8, 8}}, {{13, 13}}, {{16, 16}}, {{32, 32}}, {{8, 8}, 1000}});
  add<R>("cube", backends<R>::cmd_cube3, DFT_COMPLEX, complex,
         {{{3, 3, 3}}, {{8, 8, 8}}, {{13, 13, 13}}, {{16, 16, 16}}, {{32, 32, 32}}, {{8, 8, 8}, 100}});
  add<R>("2-D", backends<R>::cmd_2d, DFT_COMPLEX, complex, planes);
  // This backend is for single precision only. An ordinary `if` will do, as the call compiles for
  // both types.
  if (sizeof(R) == 4)
    add<R>("2-D with eight", cmd_small_s, DFT_COMPLEX, complex, {{{8, 16}}, {{16, 8}}, {{8, 600}}, {{600, 8}}});
  add<R>("3-D", backends<R>::cmd_3d, DFT_COMPLEX, complex, cubes);
  add<R>("4-D", backends<R>::cmd_4d, DFT_COMPLEX, complex, {{{16, 16, 16, 16}}, {{32, 32, 32, 32}}});
  add<R>("real square", backends<R>::rmd_square2, DFT_REAL, real_planes,
         {{{3, 3}}, {{8, 8}}, {{13, 13}}, {{16, 16}}, {{32, 32}}, {{8, 8}, 1000}});
  add<R>("real cube", backends<R>::rmd_cube3, DFT_REAL, real_planes,
         {{{3, 3, 3}}, {{8, 8, 8}}, {{13, 13, 13}}, {{16, 16, 16}}, {{32, 32, 32}}});
  add<R>("real 2-D", backends<R>::rmd_2d_even, DFT_REAL, real_planes, planes);
  add<R>("real 3-D", backends<R>::rmd_3d, DFT_REAL, real_planes, cubes);
  add<R>("short", backends<R>::r1d_small, DFT_REAL, real, {{{8}}, {{60}}, {{1000}}, {{4096}}});
  // `true` interleaves the transforms, so that one vector register can hold the same element of
  // several.
  add<R>("lanes", backends<R>::r1d_batched, DFT_REAL, real,
         {{{8}, 1000, true}, {{32}, 16, true}, {{60}, 80, true}, {{64}, 1024, true}, {{512}, 1000, true}});
  add<R>("planes in lanes", backends<R>::rmd_batched2, DFT_REAL, real_planes,
         {{{8, 8}, 1000, true}, {{16, 17}, 80, true}, {{64, 64}, 16, true}, {{64, 64}, 1024, true}});
  add<R>("even", backends<R>::r1d_large, DFT_REAL, real, {{{10000}}, {{65536}}, {{100000}}, {{1 << 20}}, {{4000000}}});
}

// Only addresses are passed here. The core records are constants, ready before any initialization
// that runs code.
static const int registered = [] {
  add_all<double>(&core<zelk_dft_commit_node_d_c2c_md_omp>, &core<zelk_dft_commit_node_d_r2c_1d_omp>,
                  &core<zelk_dft_commit_node_d_r2c_md_omp>);
  add_all<float>(&core<zelk_dft_commit_node_s_c2c_md_omp>, &core<zelk_dft_commit_node_s_r2c_1d_omp>,
                 &core<zelk_dft_commit_node_s_r2c_md_omp>);
  return 0;
}();

} // namespace zelk::bench
