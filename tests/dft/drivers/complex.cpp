// Whole descriptors of complex data on the core commit: against the definition, and against each node's kernel run on
// one line after another.
#include <gtest/gtest.h>

#include <atomic>
#include <cmath>
#include <complex>
#include <numbers>

#include "core/zelk_core_dft.h"
#include "core/zelk_core_settings.h"
#include "dft/engine.h"
#include "tests/support/fill.h"
#include "tests/support/guarded.h"
#include "tests/support/refused_memory.h"

namespace zelk::test {

using namespace zelk::dft;

// Describes data for both sides of a transform at once, counted in complex elements. The distances
// lie between the beginnings of neighbouring transforms, and the one offset is used for input and
// output alike. With one transform the distances have no effect and may stay 0.
struct layout {
  std::vector<int64_t> lengths, in, out; // strides
  int64_t transforms = 1, in_distance = 0, out_distance = 0;
  int64_t offset = 0;
};

// A descriptor that no backend but the core commit takes, and that ends with its test.
template <class R> struct descriptor {
  dfti_node *node = nullptr;
  int32_t status;
  // Creation only fixes precision and rank; strides, batch, placement, scale and threads are then
  // written straight into the node, so they have to be in place before commit() runs. Its result
  // is kept in `status`, which the tests check before they compute.
  descriptor(const layout &l, int32_t placement, int32_t threads = 1) {
    constexpr bool single = sizeof(R) == 4;
    const int32_t rank = l.lengths.size();
    zelk_dft_avx2_dfti_create_node(&node, single ? DFT_SINGLE : DFT_DOUBLE, DFT_COMPLEX, rank, l.lengths.data(),
                                   nullptr);
    for (int i = 0; i < rank; ++i) {
      node->dims.entries[i].input_stride = l.in[i];
      node->dims.entries[i].output_stride = l.out[i];
    }
    node->batch.entries[0] = {l.transforms, l.in_distance, l.out_distance, 0, 0};
    node->input_offset = node->output_offset = l.offset;
    node->placement = placement;
    node->thread_limit = threads;
    // With a scale of 1, one that is applied twice on the way through several dimensions would go
    // unnoticed.
    node->forward_scale = 0.75;
    commit();
  }
  void commit() {
    // The core commit builds on what prepare_commit leaves in the node, so it runs only after that
    // succeeded; otherwise `status` keeps the first error. Tests call commit() once more after
    // changing the node by hand.
    status = node->methods->prepare_commit(node);
    // The core commit is called directly, by precision and rank, instead of leaving the choice to
    // the lists of backends.
    auto *core_commit = sizeof(R) == 4    ? node->rank == 1 ? zelk_dft_avx2_commit_descriptor_core_s_c2c_1d
                                                            : zelk_dft_avx2_commit_descriptor_core_s_c2c_md
                        : node->rank == 1 ? zelk_dft_avx2_commit_descriptor_core_d_c2c_1d
                                          : zelk_dft_avx2_commit_descriptor_core_d_c2c_md;
    if (!status) status = core_commit(node, nullptr, nullptr, nullptr);
  }
  ~descriptor() { node->destroy(node); }
  dfti_node *operator->() { return node; }
  operator dfti_node *() { return node; }
  // On several threads, however little there is to do.
  int32_t compute_shared(kpx_dir dir, void *x, void *y) {
    const dfti_par_args args = {node};
    // max_work_size is known only after a commit, so the work space is allocated here for each
    // call, with 64 bytes to spare.
    std::vector<char> work(node->max_work_size + 64);
    constexpr bool single = sizeof(R) == 4;
    // The shared hooks get pointers to the first element, while compute_forward and
    // compute_backward get the beginning of the array and heed the offsets in the node themselves.
    auto skip = [&](void *p, int64_t n) { return static_cast<complex_of<R> *>(p) + n; };
    // No output means in place: those hooks take a single data pointer, and only the input offset
    // matters.
    if (!y) {
      auto *hook = dir == kpx_dir::fwd ? single ? zelk_dft_compute_forward_c_par : zelk_dft_compute_forward_z_par
                   : single            ? zelk_dft_compute_backward_c_par
                                       : zelk_dft_compute_backward_z_par;
      return hook(&args, skip(x, node->input_offset), work.data());
    }
    auto *hook = dir == kpx_dir::fwd ? single ? zelk_dft_compute_forward_c_out_par : zelk_dft_compute_forward_z_out_par
                 : single            ? zelk_dft_compute_backward_c_out_par
                                     : zelk_dft_compute_backward_z_out_par;
    return hook(&args, skip(x, node->input_offset), skip(y, node->output_offset), work.data());
  }
  int32_t compute(kpx_dir dir, void *x, void *y = nullptr) {
    // What counts is the number of threads the node holds after the commit, not the limit the test
    // asked for.
    if (node->threads > 1) return compute_shared(dir, x, y);
    return (dir == kpx_dir::fwd ? node->compute_forward : node->compute_backward)(node, x, y, nullptr, nullptr,
                                                                                  nullptr);
  }
};

// Calls visit(input offset, output offset) for the beginning of every line along dimension `along`.
template <class Visit> static void each_line(const layout &l, size_t along, const Visit &visit) {
  // There is one line for each transform and each combination of indices in the other dimensions:
  // lengths {16, 17} with 3 transforms give 3 * 17 = 51 lines along dimension 0 and 3 * 16 = 48
  // along dimension 1.
  int64_t total = l.transforms;
  for (size_t k = 0; k < l.lengths.size(); ++k) total *= k == along ? 1 : l.lengths[k];
  for (int64_t i = 0; i < total; ++i) {
    // The remainder of i selects the transform, and the quotient is taken apart digit by digit
    // into the indices of the other dimensions, the first one running fastest. For {5, 6, 17} with
    // strides {1, 5, 30}, 2 transforms at distance 510 and along = 0, i = 15 gives transform 1 and
    // rest 7, hence indices 1 and 1 and an offset of 510 + 5 + 30 = 545.
    int64_t rest = i / l.transforms, from = l.offset + i % l.transforms * l.in_distance,
            to = l.offset + i % l.transforms * l.out_distance;
    for (size_t k = 0; k < l.lengths.size(); ++k) {
      if (k == along) continue;
      from += rest % l.lengths[k] * l.in[k];
      to += rest % l.lengths[k] * l.out[k];
      rest /= l.lengths[k];
    }
    visit(from, to);
  }
}

// The first dimension from x to y, the others in y.
template <class R>
static void by_lines(const layout &l, dfti_node *top, kpx_dir dir, const complex_of<R> *x, complex_of<R> *y) {
  std::vector<char> work(top->max_work_size + 64);
  dfti_node *node = top;
  // The committed chain holds one node for each dimension in the order of the lengths, so k and
  // node advance together. The work space of the top node serves all of them.
  for (size_t k = 0; k < l.lengths.size(); ++k, node = node->next) {
    std::vector<complex_of<R>> line(l.lengths[k]);
    each_line(l, k, [&](int64_t from, int64_t to) {
      // Each line is gathered into a vector without gaps, so the kernel sees neither strides nor
      // neighbours. Only dimension 0 reads x by the input strides; from then on the intermediate
      // results lie in y. In place, x and y are the same array with the same strides.
      for (int64_t j = 0; j < l.lengths[k]; ++j) line[j] = k ? y[to + j * l.out[k]] : x[from + j * l.in[k]];
      complex_kernel<R>(node, dir)(line.data(), line.data(), node, work.data());
      for (int64_t j = 0; j < l.lengths[k]; ++j) y[to + j * l.out[k]] = line[j];
    });
  }
}

// Elements from the first one to the last.
static int64_t extent(const layout &l, const std::vector<int64_t> &strides, int64_t distance) {
  // This sums the largest index in every dimension times its stride, which needs strides and
  // distances that aren't negative. For {64} with stride 3 and offset 5 the last element is 5 + 63
  // * 3 = 194, so 195 elements are needed, the 5 skipped ones included.
  int64_t last = l.offset + (l.transforms - 1) * distance;
  for (size_t k = 0; k < strides.size(); ++k) last += (l.lengths[k] - 1) * strides[k];
  return last + 1;
}

// The order is lengths, input strides, output strides, transforms, input distance, output
// distance, offset. Both kinds of batches occur: {100} with distances 100 and 103 puts transforms
// one behind the other, while {30} with strides 17 and 18 and distance 1 interleaves 17 of them,
// leaving one free element in each output row.
static const layout layouts[] = {
    {{60}, {1}, {1}},
    {{64}, {3}, {2}, 1, 0, 0, 5},
    {{100}, {1}, {1}, 9, 100, 103},
    {{30}, {17}, {18}, 17, 1, 1},
    {{2100}, {5}, {6}, 5, 1, 1, 1}, // fewer channels than share a cache line
    {{1030}, {2}, {1}, 5, 2061, 1030},
    {{7}, {1}, {5}, 3, 7, 35},
    {{12, 9}, {1, 12}, {1, 13}},
    {{16, 17}, {1, 20}, {1, 16}, 3, 400, 300, 2},
    {{8, 33}, {2, 16}, {3, 25}, 2, 1000, 900},
    {{15, 6}, {4, 60}, {4, 64}, 4, 1, 1},
    {{5, 6, 17}, {1, 5, 30}, {1, 5, 30}, 2, 510, 510},
    {{5, 6, 7}, {1, 6, 40}, {2, 11, 70}},
    {{6, 5, 4}, {3, 18, 90}, {2, 12, 60}, 2, 1, 1},
    {{3, 4, 5, 6}, {1, 3, 12, 60}, {1, 3, 12, 60}, 1, 0, 0, 1},
    {{4, 3, 2, 5}, {1, 5, 16, 40}, {2, 9, 30, 70}, 2, 300, 500},
};

template <class R> class complex_descriptors : public testing::Test {};
using precisions = testing::Types<float, double>;
TYPED_TEST_SUITE(complex_descriptors, precisions);

TYPED_TEST(complex_descriptors, equal_their_kernels_on_every_line) {
  using R = TypeParam;
  using T = complex_of<R>;
  for (layout l : layouts) {
    // Out of place has to come first: the round in place overwrites the output side of l, which is
    // a copy for that reason.
    for (int32_t placement : {DFT_OUT_OF_PLACE, DFT_IN_PLACE}) {
      const bool in_place = placement == DFT_IN_PLACE;
      if (in_place) {
        l.out = l.in;
        l.out_distance = l.in_distance;
      }
      for (int32_t threads : {1, 3}) {
        SCOPED_TRACE(testing::Message() << testing::PrintToString(l.lengths) << " in place " << in_place << " threads "
                                        << threads);
        descriptor<R> d(l, placement, threads);
        ASSERT_EQ(d.status, 0);
        const auto x = rough_numbers<T>(extent(l, l.in, l.in_distance), 3);
        // The output begins with known numbers, and by_lines starts from the same ones. Elements
        // in the gaps between lines are therefore part of the comparison and must come through
        // unchanged.
        const auto before = in_place ? x : rough_numbers<T>(extent(l, l.out, l.out_distance), 4);
        for (kpx_dir dir : {kpx_dir::fwd, kpx_dir::inv}) {
          auto expected = before;
          by_lines<R>(l, d.node, dir, in_place ? expected.data() : x.data(), expected.data());
          guarded<T> input(x), output(before);
          ASSERT_EQ(in_place ? d.compute(dir, output) : d.compute(dir, input, output), 0);
          // The bits must agree, not just the values, because the drivers may only move data
          // around and run the same kernels, on however many threads.
          EXPECT_TRUE(same_bits(output.values(), expected));
          EXPECT_TRUE(same_bits(input.values(), x));
        }
      }
    }
  }
}

TYPED_TEST(complex_descriptors, take_split_storage_of_one_dimension) {
  using R = TypeParam;
  using T = complex_of<R>;
  const int64_t live = zelk_core_live_blocks();
  for (const layout &l : layouts) {
    for (int32_t placement : {DFT_OUT_OF_PLACE, DFT_IN_PLACE}) {
      SCOPED_TRACE(testing::PrintToString(l.lengths) + " in place " + std::to_string(placement == DFT_IN_PLACE));
      const bool in_place = placement == DFT_IN_PLACE;
      descriptor<R> whole(l, placement), split(l, placement);
      // The constructor has already committed the node for interleaved storage, so the change
      // needs a second commit.
      split->complex_storage = DFT_SPLIT;
      split.commit();
      ASSERT_EQ(split.status, 0);
      const int64_t n = extent(l, l.in, l.in_distance), m = in_place ? n : extent(l, l.out, l.out_distance);
      const auto x = rough_numbers<T>(n, 3);
      guarded<T> input(x), output(m);
      guarded<R> re(n), im(n), out_re(m), out_im(m);
      for (int64_t i = 0; i < n; ++i) re[i] = x[i].re, im[i] = x[i].im;
      // Zeros in all outputs make the gaps agree too, so the comparison below can run over every
      // element without knowing the layout. In place, the gaps hold the same input numbers on both
      // sides.
      for (int64_t i = 0; i < m; ++i) output[i] = {}, out_re[i] = out_im[i] = 0;
      const int32_t status = in_place ? split->compute_forward(split, re, im, nullptr, nullptr, nullptr)
                                      : split->compute_forward(split, re, im, out_re, out_im, nullptr);
      // The commit accepts split storage for any rank; it is the computation that refuses more
      // than one dimension.
      EXPECT_EQ(status, l.lengths.size() == 1 ? DFT_OK : DFT_UNSUPPORTED);
      if (status) continue;
      ASSERT_EQ(whole.compute(kpx_dir::fwd, input, output), 0);
      const T *const expected = in_place ? input : output;
      const R *const got_re = in_place ? re : out_re, *const got_im = in_place ? im : out_im;
      for (int64_t i = 0; i < m; ++i) {
        // Split and interleaved data may be rounded differently, so a small absolute error is
        // allowed here: about 2.2e-14 for double and 1.2e-5 for float.
        const double bound = 100 * std::numeric_limits<R>::epsilon();
        ASSERT_NEAR(got_re[i], expected[i].re, bound) << i;
        ASSERT_NEAR(got_im[i], expected[i].im, bound) << i;
      }
    }
  }
  // All descriptors are gone by now, including those committed twice and those whose computation
  // was refused, so the count must be back where it began.
  EXPECT_EQ(zelk_core_live_blocks(), live);
}

// A kernel that fails when `calls_left` is used up.
static std::atomic<int> calls_left;
// The old value decides, so exactly one call fails: with calls_left = 2 the third call does, and
// it leaves -1 behind. Later calls succeed again, so a driver that keeps only the last status
// would lose the failure. The counter is atomic because several threads may call the kernel.
static int32_t failing_kernel(const void *, void *, dfti_node *, void *) {
  return calls_left-- == 0 ? int32_t(DFT_FAILED) : int32_t(DFT_OK);
}

TEST(complex_drivers, pass_on_the_first_failure) {
  for (const layout &l : layouts) {
    for (int32_t placement : {DFT_OUT_OF_PLACE, DFT_IN_PLACE}) {
      for (int32_t threads : {1, 3}) {
        SCOPED_TRACE(testing::PrintToString(l.lengths) + " threads " + std::to_string(threads));
        descriptor<float> d(l, placement, threads);
        for (dfti_node *node = d.node; node; node = node->next) node->kernel_c_fwd = failing_kernel;
        int64_t calls = 0;
        // A kernel is called once for each line of each dimension: {12, 9} makes 9 + 12 = 21
        // calls.
        for (size_t k = 0; k < l.lengths.size(); ++k) each_line(l, k, [&](int64_t, int64_t) { ++calls; });
        guarded<zelk_complex_float> x(extent(l, l.in, l.in_distance)), y(extent(l, l.out, l.out_distance));
        // The failure hits the first call, one in the middle and the last one; with failing ==
        // calls no call is left to fail, and the computation must succeed.
        for (int64_t failing : {int64_t(0), calls / 2, calls - 1, calls}) {
          calls_left = failing;
          void *const output = placement == DFT_IN_PLACE ? nullptr : y.data();
          EXPECT_EQ(d.compute(kpx_dir::fwd, x, output), failing < calls ? DFT_FAILED : DFT_OK) << failing;
          if (threads == 1) {
            // On one thread nothing may be called after the failure, which leaves -1, and a full
            // run must use up exactly the counted calls, which leaves 0. Other threads may still
            // be at work when one fails, so there the counter proves nothing.
            EXPECT_EQ(calls_left, failing < calls ? -1 : 0);
          }
        }
      }
    }
  }
}

// Every allocation fails once, from creation to the end; what succeeds all the same is right.
TEST(complex_drivers, survive_short_memory) {
  for (const layout &l : {layout{{5000}, {2}, {1}, 2, 10000, 5000}, layout{{90, 40}, {1, 91}, {1, 90}}}) {
    const auto x = rough_numbers<zelk_complex_double>(extent(l, l.in, l.in_distance));
    guarded<zelk_complex_double> y(extent(l, l.out, l.out_distance));
    const int runs = refuse_in_turn(DFT_NO_MEMORY, [&] {
      dfti_node *node = nullptr;
      int32_t status = zelk_dft_avx2_dfti_create_dcmd(&node, l.lengths.size(), l.lengths.data(), nullptr);
      if (status) return status;
      // Only the input strides are set. The output strides of both layouts, {1} and {1, 90}, are
      // those of data without gaps; here they only serve to size y.
      for (size_t k = 0; k < l.lengths.size(); ++k) node->dims.entries[k].input_stride = l.in[k];
      node->batch.entries[0] = {l.transforms, l.in_distance, l.out_distance, 0, 0};
      node->placement = DFT_OUT_OF_PLACE;
      status = node->methods->prepare_commit(node);
      if (!status) status = node->compute_forward(node, const_cast<zelk_complex_double *>(x.data()), y, 0, 0, 0);
      // The node is destroyed whether the commit and the computation succeeded or not. Only a
      // failed creation returns earlier.
      node->destroy(node);
      return status;
    });
    EXPECT_GT(runs, 5);
  }
}

// Counts and distances don't uncommit; the next commit takes them over and releases the last one's chain.
TEST(complex_drivers, are_committed_again) {
  const int64_t live = zelk_core_live_blocks();
  {
    dfti_node *node = nullptr;
    const int64_t lengths[] = {6, 4};
    ASSERT_EQ(zelk_dft_avx2_dfti_create_scmd(&node, 2, lengths, nullptr), 0);
    ASSERT_EQ(node->methods->prepare_commit(node), 0);
    ASSERT_EQ(node->methods->set_transforms(node, 3), 0);
    // The transform has 6 * 4 = 24 elements, so a distance of 25 leaves one free element between
    // neighbours, and three transforms span 2 * 25 + 24 = 74.
    ASSERT_EQ(node->methods->set_input_distance(node, 25), 0);
    ASSERT_EQ(node->methods->prepare_commit(node), 0);
    guarded<zelk_complex_float> x(74);
    // Every transform gets a 1 as its first element, which makes all its bins 1. The free elements
    // 24 and 49 hold 7i; their real part must still be 0 afterwards.
    for (int i = 0; i < 74; ++i) x[i] = {i % 25 == 0 ? 1.0f : 0.0f, i % 25 == 24 ? 7.0f : 0.0f};
    ASSERT_EQ(node->compute_forward(node, x, nullptr, nullptr, nullptr, nullptr), 0);
    for (int i = 0; i < 74; ++i) EXPECT_EQ(x[i].re, i % 25 == 24 ? 0 : 1) << i;
    node->destroy(node);
  }
  EXPECT_EQ(zelk_core_live_blocks(), live);
}

// Through the lists of backends, whoever takes the descriptor.
TYPED_TEST(complex_descriptors, follow_the_definition) {
  using R = TypeParam;
  using T = complex_of<R>;
  using exact = std::complex<double>;
  // Among the lengths are 1, the primes 31 and 1031, and a dimension of length 1 between longer
  // ones.
  static const std::vector<int64_t> cases[] = {{1}, {8}, {31}, {300}, {1031}, {7, 12}, {2, 3, 5}, {4, 1, 3, 6}};
  for (const auto &lengths : cases) {
    SCOPED_TRACE(testing::PrintToString(lengths));
    const int32_t rank = lengths.size();
    dfti_node *node = nullptr;
    if (rank == 1)
      (sizeof(R) == 4 ? zelk_dft_avx2_dfti_create_sc1d : zelk_dft_avx2_dfti_create_dc1d)(&node, lengths[0], nullptr);
    else
      (sizeof(R) == 4 ? zelk_dft_avx2_dfti_create_scmd : zelk_dft_avx2_dfti_create_dcmd)(&node, rank, lengths.data(),
                                                                                         nullptr);
    ASSERT_EQ(node->methods->set_scale(node, 0.5, 5), 0);
    ASSERT_EQ(node->methods->prepare_commit(node), 0);
    int64_t total = 1;
    for (int64_t n : lengths) total *= n;
    const auto x = rough_numbers<T>(total);
    for (int sign : {-1, 1}) {
      guarded<T> data(x);
      ASSERT_EQ(
          (sign < 0 ? node->compute_forward : node->compute_backward)(node, data, nullptr, nullptr, nullptr, nullptr),
          0);
      double error = 0;
      // The definition costs `total` steps for each bin, so large transforms are only sampled:
      // 1031 elements give a step of 17 and 61 bins, while anything below 64 elements is checked
      // completely.
      for (int64_t k = 0; k < total; k += 1 + total / 64) {
        exact sum = 0;
        for (int64_t j = 0; j < total; ++j) {
          double turns = 0;
          // j and k are split into one index per dimension, the first running fastest. For {7,
          // 12}, j = 15 and k = 30 become (1, 2) and (2, 4), which makes 2/7 + 8/12 turns.
          // Reducing each product by the length first keeps the angle small and accurate. ++i
          // comes last because both divisions still need the current length.
          for (int64_t i = 0, p = j, q = k; i < rank; p /= lengths[i], q /= lengths[i], ++i)
            turns += double(p % lengths[i] * (q % lengths[i]) % lengths[i]) / lengths[i];
          sum += exact(x[j].re, x[j].im) * std::polar(1.0, sign * 2 * std::numbers::pi * turns);
        }
        // The scale set above belongs to the backward direction only.
        if (sign > 0) sum *= 0.5;
        error = std::max(error, std::abs(sum - exact(data[k].re, data[k].im)));
      }
      EXPECT_LT(error, std::sqrt(double(total)) * 16 * std::numeric_limits<R>::epsilon());
    }
    node->destroy(node);
  }
}

} // namespace zelk::test
