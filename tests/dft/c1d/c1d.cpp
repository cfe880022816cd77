// Each backend alone, against the definition: layouts, directions, threads, short memory.
#include <gtest/gtest.h>

#include <cmath>

#include "core/zelk_core_settings.h"
#include "tests/support/dft_layout.h"
#include "tests/support/fill.h"
#include "tests/support/guarded.h"
#include "tests/support/refused_memory.h"

namespace zelk::test {

using namespace zelk::dft;

// One-dimensional transforms as a short brace list. The tests fill the members by position, so
// their order matters. Strides, distances and offsets count complex elements, or elements of each
// array in split storage.
struct line_layout {
  int64_t length;
  int64_t transforms = 1, in_stride = 1, in_distance = 0, out_stride = 1, out_distance = 0;
  int32_t placement = DFT_OUT_OF_PLACE;
  int32_t threads = 1;
  double forward_scale = 1, backward_scale = 1;
  int64_t in_offset = 0, out_offset = 0;
};

// Wraps the single length and strides into the lists of the general layout. The caller owns the
// node and has to destroy it.
template <class T> static dfti_node *describe(const line_layout &l, int32_t domain, const dfti_bkd *const *list) {
  return describe<T>(layout{{l.length},
                            {l.in_stride},
                            {l.out_stride},
                            l.transforms,
                            l.in_distance,
                            l.out_distance,
                            l.placement,
                            l.threads,
                            l.forward_scale,
                            l.backward_scale,
                            l.in_offset,
                            l.out_offset},
                     domain, list);
}

// Grows with the root of the length and with its logarithm. The + 2 keeps the logarithm above 0
// for a length of 1, where the bound would otherwise be 0.
template <class T> static double bound(int64_t n, double scale) {
  return 32 * std::numeric_limits<T>::epsilon() * std::sqrt(double(n)) * 4 * std::log2(double(n) + 2) * scale;
}

// Complex data as pairs or split, in both directions. What lies between the transforms stays as it is.
template <class T> static void check(const line_layout &l, const dfti_bkd *const *list, bool split) {
  SCOPED_TRACE(testing::Message() << l.length << " points, " << l.transforms << " transforms, strides " << l.in_stride
                                  << ", " << l.out_stride << ", placement " << l.placement << ", " << l.threads
                                  << " threads");
  dfti_node *const node = describe<T>(l, DFT_COMPLEX, list);
  // The storage has to be set before the commit, which chooses a backend for it.
  node->complex_storage = split ? DFT_SPLIT : DFT_PAIRS;
  ASSERT_EQ(node->methods->prepare_commit(node), 0);
  EXPECT_EQ(node->bkd, list[0]);
  const bool in_place = l.placement == DFT_IN_PLACE;
  // The index of the last element plus one. For 3 points, 2 transforms, offset 3, stride 1 and
  // distance 4 that is 3 + 2 + 4 + 1 = 10.
  const auto size = [&](int64_t offset, int64_t stride, int64_t distance) {
    return offset + (l.length - 1) * stride + (l.transforms - 1) * distance + 1;
  };
  const int64_t in_size = size(l.in_offset, l.in_stride, l.in_distance);
  const int64_t out_size = in_place ? in_size : size(l.out_offset, l.out_stride, l.out_distance);
  // In place, the results lie where the input lay, so the output stride, distance and offset of
  // the layout are ignored here.
  const int64_t to_stride = in_place ? l.in_stride : l.out_stride;
  const int64_t to_distance = in_place ? l.in_distance : l.out_distance;
  const int64_t to_offset = in_place ? l.in_offset : l.out_offset;
  for (int sign : {-1, 1}) {
    // These vectors stay unchanged while an in-place run overwrites x, so both the expected
    // results and the check of the gaps start from them. Buffers are made anew for each direction.
    const auto re = whole_numbers<T>(in_size, 1), im = whole_numbers<T>(in_size, 2);
    const int parts = split ? 1 : 2;
    guarded<T> x(parts * in_size), x_im(in_size), y(parts * out_size), y_im(out_size);
    // Gives one real number of complex element i: from the first or second array if split, from
    // position 2 * i + part of the first one if paired.
    const auto place = [&](guarded<T> &a, guarded<T> &b, int64_t i, int part) -> T & {
      return split ? (part ? b : a)[i] : a[2 * i + part];
    };
    for (int64_t i = 0; i < in_size; ++i) place(x, x_im, i, 0) = re[i], place(x, x_im, i, 1) = im[i];
    // A fixed mark, by which elements that must not be written are recognized after the run.
    for (int64_t i = 0; i < out_size; ++i) place(y, y_im, i, 0) = place(y, y_im, i, 1) = 77;
    dfti_compute *const compute = sign < 0 ? node->compute_forward : node->compute_backward;
    // The pointers depend on storage and placement. Pairs use the first for input and the second
    // for output, or null in place; split data use two for input and two for output, the latter
    // null in place.
    T *const data[4] = {x,
                        split      ? x_im.data()
                        : in_place ? nullptr
                                   : y.data(),
                        split && !in_place ? y.data() : nullptr, split && !in_place ? y_im.data() : nullptr};
    ASSERT_EQ(compute(node, data[0], data[1], data[2], data[3], nullptr), 0);
    guarded<T> &to = in_place ? x : y, &to_im = in_place ? x_im : y_im;
    std::vector<bool> written(out_size);
    const double scale = sign < 0 ? l.forward_scale : l.backward_scale;
    double worst = 0;
    for (int64_t t = 0; t < l.transforms; ++t) {
      std::vector<complex_number> signal(l.length);
      for (int64_t j = 0; j < l.length; ++j) {
        const int64_t i = l.in_offset + t * l.in_distance + j * l.in_stride;
        signal[j] = {double(re[i]), double(im[i])};
      }
      const auto expected = transformed(signal, sign, scale);
      for (int64_t k = 0; k < l.length; ++k) {
        const int64_t i = to_offset + t * to_distance + k * to_stride;
        // What stays unmarked after all transforms lies in a gap or before the offset.
        written[i] = true;
        const double error = std::abs(expected[k] - complex_number(place(to, to_im, i, 0), place(to, to_im, i, 1)));
        worst = error <= worst ? worst : error;
      }
    }
    EXPECT_LE(worst, bound<T>(l.length, scale)) << "sign " << sign;
    bool untouched = true;
    for (int64_t i = 0; i < out_size; ++i) {
      // In place a gap must still hold its input, out of place the mark 77. Real parts are
      // compared.
      if (!written[i]) untouched = untouched && place(to, to_im, i, 0) == (in_place ? re[i] : T(77));
    }
    EXPECT_TRUE(untouched);
  }
  node->destroy(node);
}

// Null-terminated lists that limit a node to the backends under test. With a single entry, no
// other backend can step in, so a refusal shows up as a failed commit. The last list has a second
// entry to do the transforms left after the first has peeled off a batch.
template <class T> class c1d : public testing::Test {
protected:
  static constexpr const dfti_bkd *bluestein[] = {&backends<T>::c1d_bluestein, nullptr};
  static constexpr const dfti_bkd *bluestein_one[] = {&backends<T>::c1d_bluestein_one, nullptr};
  static constexpr const dfti_bkd *small[] = {&backends<T>::c1d_small, nullptr};
  static constexpr const dfti_bkd *batched[] = {&backends<T>::c1d_batched, nullptr};
  static constexpr const dfti_bkd *pow2[] = {&backends<T>::c1d_pow2, nullptr};
  static constexpr const dfti_bkd *n96[] = {&backends<T>::c1d_n96, nullptr};
  static constexpr const dfti_bkd *n168[] = {&backends<T>::c1d_n168, nullptr};
  static constexpr const dfti_bkd *split_one[] = {&backends<T>::split_one, nullptr};
  static constexpr const dfti_bkd *split_all[] = {&split_many, &backends<T>::split_one, nullptr};
};
using precisions = testing::Types<float, double>;
TYPED_TEST_SUITE(c1d, precisions);

TYPED_TEST(c1d, bluestein_takes_any_length) {
  using T = TypeParam;
  // Odd, even and prime lengths. The first two layouts have stride 1 for one backend; the other
  // two have larger strides for its counterpart.
  for (int64_t n : {3, 5, 6, 17, 96, 1025}) {
    // Two transforms with a gap of one element in the input and two in the output, different
    // scales for the directions, and offsets 3 and 1.
    check<T>({n, 2, 1, n + 1, 1, n + 2, DFT_OUT_OF_PLACE, 1, 0.5, 0.25, 3, 1}, this->bluestein, false);
    check<T>({n, 2, 1, n, 1, n, DFT_IN_PLACE}, this->bluestein, false);
    check<T>({n, 2, 2, 2 * n, 3, 3 * n, DFT_OUT_OF_PLACE, 1, 0.5, 0.25}, this->bluestein_one, false);
    // The two transforms interleave: with stride 3 and distance 1, every third element belongs to
    // neither and must stay as it is.
    check<T>({n, 2, 3, 1, 3, 1, DFT_IN_PLACE}, this->bluestein_one, false);
  }
  // A single transform with 4 threads, so there is no batch to divide among them.
  check<T>({2500, 1, 1, 0, 1, 0, DFT_OUT_OF_PLACE, 4}, this->bluestein, false);
}

TYPED_TEST(c1d, bluestein_refuses_lengths_out_of_reach) {
  // A convolution for Bluestein's algorithm needs at least 2n - 1 points: 2^62 + 1 for the first
  // length, and 2^63 + 1, more than int64_t holds, for the second.
  for (int power : {61, 62}) {
    dfti_node *const node = describe<TypeParam>({(int64_t(1) << power) + 1}, DFT_COMPLEX, this->bluestein);
    const int32_t status = node->methods->prepare_commit(node);
    // Either answer will do, as long as the commit fails cleanly and the node can still be
    // destroyed.
    EXPECT_TRUE(status == DFT_NO_MEMORY || status == DFT_INVALID) << status;
    node->destroy(node);
  }
}

// X(0) and X(n/2) have imaginary parts of 0, which aren't read.
TYPED_TEST(c1d, bluestein_serves_real_data) {
  using T = TypeParam;
  static constexpr const dfti_bkd *dense[] = {&backends<T>::r1d_bluestein, nullptr};
  static constexpr const dfti_bkd *strided[] = {&backends<T>::r1d_bluestein_one, nullptr};
  for (int64_t n : {3, 6, 7, 100}) {
    for (int64_t stride : {1, 2}) {
      SCOPED_TRACE(testing::Message() << n << " points, stride " << stride);
      // The spectrum of real data is symmetric, so only this many values are stored: 4 for both 6
      // and 7 points.
      const int64_t half = n / 2 + 1;
      const auto x = whole_numbers<T>(n * stride, n);
      std::vector<complex_number> signal(n);
      for (int64_t j = 0; j < n; ++j) signal[j] = x[j * stride];
      const auto expected = transformed(signal, -1, 1);
      line_layout l = {n, 1, stride, 0, stride};
      const guarded<T> input(x, 1);
      // Sizes in real numbers: two for each spectrum value, one for each point of the result.
      guarded<T> spectrum(2 * ((half - 1) * stride + 1), 1), back((n - 1) * stride + 1, 1);
      dfti_node *node = describe<T>(l, DFT_REAL, stride == 1 ? dense : strided);
      ASSERT_EQ(node->methods->prepare_commit(node), 0);
      ASSERT_EQ(node->compute_forward(node, const_cast<T *>(input.data()), spectrum, nullptr, nullptr, nullptr), 0);
      for (int64_t k = 0; k < half; ++k) {
        auto *const value = anywhere(spectrum.data()) + 2 * k * stride;
        EXPECT_LE(std::abs(expected[k] - complex_number(T(value[0]), T(value[1]))), bound<T>(n, 1)) << k;
        // Goes on only for k = 0 and, if n is even, k = n / 2. For n = 7 no k gives 2 * k == n, so
        // just k = 0 remains.
        if (k != 0 && 2 * k != n) continue;
        EXPECT_EQ(value[1], 0) << k;
        // If the backward transform read this part, the NaN would spread into its results and fail
        // the comparison below.
        value[1] = std::numeric_limits<T>::quiet_NaN();
      }
      // The scale changes after the first commit, so the node is committed again before it runs.
      // With 1 / n the backward transform returns the original signal.
      node->backward_scale = 1.0 / double(n);
      ASSERT_EQ(node->methods->prepare_commit(node), 0);
      ASSERT_EQ(node->compute_backward(node, spectrum, back, nullptr, nullptr, nullptr), 0);
      for (int64_t j = 0; j < n; ++j)
        EXPECT_LE(std::abs(anywhere(back.data())[j * stride] - x[j * stride]), bound<T>(n, 1)) << j;
      node->destroy(node);
    }
  }
}

TYPED_TEST(c1d, fixed_lengths_have_kernels_of_their_own) {
  using T = TypeParam;
  for (int64_t n : {128, 256, 512, 1024, 2048, 168}) {
    // Length 168 has a backend of its own; the powers of two share one.
    const dfti_bkd *const *const list = n == 168 ? this->n168 : this->pow2;
    check<T>({n, 1}, list, false);
    check<T>({n, 2, 1, n + 1, 1, n + 2, DFT_OUT_OF_PLACE, 1, 1, 1, 3, 1}, list, false);
    // Five transforms for 3 threads don't divide evenly.
    check<T>({n, 5, 1, n, 1, n + 3, DFT_OUT_OF_PLACE, 3}, list, false);
    // More threads than transforms, in place, with a gap between the transforms and an offset.
    check<T>({n, 3, 1, n + 1, 1, n + 1, DFT_IN_PLACE, 8, 1, 1, 3, 3}, list, false);
  }
  // Transforms in whole groups, in any layout.
  for (int32_t threads : {1, 3}) {
    // Batches are multiples of 4 here, since this backend declines others, such as 3 transforms.
    check<T>({96, 4, 1, 96, 1, 97, DFT_OUT_OF_PLACE, threads, 1, 1, 3, 1}, this->n96, false);
    // Strides within wide distances: 96 points at stride 3 span 286 of 301 elements, at stride 2
    // they span 191 of 203.
    check<T>({96, 20, 3, 301, 2, 203, DFT_OUT_OF_PLACE, threads}, this->n96, false);
    // Interleaved input, with every ninth element unused, goes to adjacent transforms in the
    // output.
    check<T>({96, 8, 9, 1, 1, 96, DFT_OUT_OF_PLACE, threads}, this->n96, false);
    check<T>({96, 8, 9, 1, 9, 1, DFT_IN_PLACE, threads}, this->n96, false);
    check<T>({96, 20, 1, 100, 1, 100, DFT_IN_PLACE, threads}, this->n96, false);
  }
}

// An arena of the measured size holds the plan, and its end is reached.
TYPED_TEST(c1d, fixed_lengths_fit_a_measured_arena) {
  using T = TypeParam;
  const struct {
    const dfti_bkd *const *list;
    int64_t length;
  } cases[] = {{this->pow2, 2048}, {this->n96, 96}, {this->n168, 168}};
  // Counted before any node exists, so that the end of the test can tell whether every block was
  // returned.
  const int64_t live = zelk_core_live_blocks();
  for (const auto &c : cases) {
    dfti_node *const node = describe<T>({c.length, 4, 1, c.length, 1, c.length}, DFT_COMPLEX, c.list);
    ASSERT_EQ(node->methods->prepare_commit(node), 0); // makes the internal dimensions on the heap
    // Drops the plan but keeps the node, so the backend's commit can be called directly below.
    node->uncommit(node);
    // Taken with the node alive and no plan. Commits into the arena must not raise it.
    const int64_t on_heap = zelk_core_live_blocks();
    // The first commit only measures: the cursor starts at null and moves by what the plan needs,
    // so its final value is the size in bytes.
    dfti_bump_state state = {};
    dfti_mem_arena arena = {&state, nullptr, nullptr, 1};
    node->arena = &arena;
    ASSERT_EQ(c.list[0]->commit(c.list[0], node), 0);
    const size_t size = reinterpret_cast<uintptr_t>(state.cursor);
    guarded<char> memory(size);
    state = {memory.data(), 1};
    // The second commit places the plan for real, in a block of just the measured size.
    arena.mode = 0;
    ASSERT_EQ(c.list[0]->commit(c.list[0], node), 0);
    // Both commits have to ask for the same amounts in the same order; otherwise the cursor would
    // end elsewhere.
    EXPECT_EQ(state.cursor, memory.data() + size);
    EXPECT_EQ(zelk_core_live_blocks(), on_heap);
    std::vector<T> x(8 * c.length), y(8 * c.length);
    // A unit impulse at point 0 transforms into ones everywhere, so the last bin of the first
    // transform, whose real part is at 2 * (length - 1), must be 1.
    x[0] = 1;
    ASSERT_EQ(node->compute_forward(node, x.data(), y.data(), nullptr, nullptr, nullptr), 0);
    EXPECT_EQ(y[2 * c.length - 2], 1);
    // The plan is given up while its arena is still attached. The arena is detached before
    // destroy, as it is a local variable.
    node->uncommit(node);
    node->arena = nullptr;
    node->destroy(node);
  }
  EXPECT_EQ(zelk_core_live_blocks(), live);
}

TYPED_TEST(c1d, short_vectors_run_in_shares) {
  using T = TypeParam;
  // From the trivial length 1 through a prime, a power of two and mixed factors.
  for (int64_t n : {1, 2, 7, 64, 360, 1000}) {
    const double part = 1.0 / double(n);
    check<T>({n, 1, 1, 0, 1, 0, DFT_IN_PLACE}, this->small, false);
    // 37 transforms can't be split evenly among 4 threads: 9 each leave one over. The backward
    // scale is 1 / n, the usual one for a round trip.
    check<T>({n, 37, 1, n + 1, 1, n + 3, DFT_OUT_OF_PLACE, 4, 1, part}, this->small, false);
    check<T>({n, 37, 1, n, 1, n, DFT_IN_PLACE, 4}, this->small, false);
  }
}

TYPED_TEST(c1d, split_storage_has_any_layout) {
  using T = TypeParam;
  for (int64_t n : {1, 5, 48, 500}) {
    for (int32_t threads : {1, 3}) {
      // In place, the input layout counts for both sides, so the output strides below matter only
      // out of place.
      for (int32_t placement : {DFT_IN_PLACE, DFT_OUT_OF_PLACE}) {
        check<T>({n, 19, 1, n, 1, n + 2, placement, threads, 0.5, 0.25, 3, 2}, this->split_one, true);
        // 19 transforms interleaved at stride 20 leave one unused element in every 20; the output
        // is adjacent.
        check<T>({n, 19, 20, 1, 1, n, placement, threads}, this->split_one, true);
        // The reverse case: adjacent input, interleaved output with 2 unused elements in every 21.
        check<T>({n, 19, 1, n, 21, 1, placement, threads, 0.5}, this->split_one, true);
        check<T>({n, 19, 20, 1, 3, 3 * n, placement, threads, 0.5}, this->split_one, true);
      }
    }
  }
}

// 3 transforms at distance 1, 5 times at a larger one, and that twice.
TYPED_TEST(c1d, split_batches_are_peeled_off) {
  using T = TypeParam;
  // The last element used is 4 + 2 + 4 * 20 + 150 + 5 * 3 = 251, so the rest of the 400 must stay
  // untouched.
  constexpr int64_t n = 6, size = 400;
  for (int32_t placement : {DFT_IN_PLACE, DFT_OUT_OF_PLACE}) {
    dfti_node *node = describe<T>({n, 3, 3, 1, 3, 1, placement}, DFT_COMPLEX, this->split_all);
    node->complex_storage = DFT_SPLIT;
    node->input_offset = 4;
    node->output_offset = 4;
    // This commit sets up the node's internal dimensions. Only then can the batch be replaced and
    // the node committed again with the dimensions kept.
    ASSERT_EQ(node->methods->prepare_commit(node), 0);
    dfti_dim entries[] = {{3, 1, 1, 0, 0}, {5, 20, 20, 0, 0}, {2, 150, 150, 0, 0}};
    // Saved because the batch is about to point at a local array. The node gets its own back
    // before it is destroyed.
    const dfti_dims kept = node->ibatch;
    node->ibatch = {3, 3, entries};
    ASSERT_EQ(node->methods->prepare_commit_kept(node), 0);
    EXPECT_EQ(node->bkd, &split_many);
    const auto re = whole_numbers<T>(size, 1), im = whole_numbers<T>(size, 2);
    // The output starts as a copy of the input, so untouched elements can be compared with re in
    // both placements.
    guarded<T> x(re), x_im(im), y(re), y_im(im);
    const bool in_place = placement == DFT_IN_PLACE;
    ASSERT_EQ(
        node->compute_forward(node, x, x_im, in_place ? nullptr : y.data(), in_place ? nullptr : y_im.data(), nullptr),
        0);
    const T *const to = in_place ? x : y, *const to_im = in_place ? x_im : y_im;
    std::vector<bool> written(size);
    for (int64_t t = 0; t < 30; ++t) {
      // Splits t into the three batch entries. For t = 29 the indices are 2, 4 and 1, so the first
      // element is 4 + 2 + 80 + 150 = 236.
      const int64_t first = 4 + t % 3 + t / 3 % 5 * 20 + t / 15 * 150;
      std::vector<complex_number> signal;
      for (int64_t j = 0; j < n; ++j) signal.emplace_back(re[first + 3 * j], im[first + 3 * j]);
      const auto expected = transformed(signal, -1, 1);
      for (int64_t k = 0; k < n; ++k) {
        const int64_t i = first + 3 * k;
        written[i] = true;
        EXPECT_LE(std::abs(expected[k] - complex_number(to[i], to_im[i])), bound<T>(n, 1));
      }
    }
    for (int64_t i = 0; i < size; ++i) {
      if (!written[i]) {
        EXPECT_EQ(to[i], re[i]);
      }
    }
    node->ibatch = kept;
    node->destroy(node);
  }
}

TYPED_TEST(c1d, large_transforms_run_one_by_one) {
  using T = TypeParam;
  dfti_node *node = describe<T>({600, 3, 1, 600, 1, 600}, DFT_COMPLEX, this->batched);
  // A copy of the services, so that thread count and cache size can be faked for this node alone.
  // It has to outlive the node's use of it.
  dfti_services services = *node->services;
  node->services = &services;
  services.group_threads = [] { return 1; };
  // Commits the same node again with another placement and batch, and tells whether the backend
  // accepts it.
  const auto takes = [&](int32_t placement, int64_t transforms) {
    node->placement = placement;
    node->batch.entries[0].length = transforms;
    return node->methods->prepare_commit(node) == 0;
  };
  // A cache of 600 complex points. Three transforms in place, 1800 points, are taken; two, 1200
  // points, are not.
  services.cache_size = [](int) { return int64_t(600 * 2 * sizeof(T)); };
  EXPECT_TRUE(takes(DFT_IN_PLACE, 3));
  EXPECT_FALSE(takes(DFT_IN_PLACE, 2));
  node->thread_limit = 6; // two for each transform
  EXPECT_TRUE(takes(DFT_IN_PLACE, 3));
  // Six threads no longer give two to each of 4 transforms, so the batch is declined.
  EXPECT_FALSE(takes(DFT_IN_PLACE, 4));
  node->thread_limit = 1;
  // With room for 1201 points, the three transforms declined in place are taken out of place,
  // where input and output together make 3600 points.
  services.cache_size = [](int) { return int64_t(1201 * 2 * sizeof(T)); };
  EXPECT_FALSE(takes(DFT_IN_PLACE, 3));
  // Offset and scale are set before the commit inside takes, which has to see them.
  node->input_offset = 5;
  node->forward_scale = 0.5;
  ASSERT_TRUE(takes(DFT_OUT_OF_PLACE, 3));
  // Five points before the first transform, then 3 * 600, with two numbers for each.
  const auto x = whole_numbers<T>(2 * (5 + 3 * 600));
  guarded<T> y(2 * 3 * 600);
  ASSERT_EQ(node->compute_forward(node, const_cast<T *>(x.data()), y, nullptr, nullptr, nullptr), 0);
  for (int64_t t = 0; t < 3; ++t) {
    std::vector<complex_number> signal;
    for (int64_t j = 5 + t * 600; j < 5 + (t + 1) * 600; ++j) signal.emplace_back(x[2 * j], x[2 * j + 1]);
    const auto expected = transformed(signal, -1, 0.5);
    for (int64_t k = 0; k < 600; ++k) {
      // The output has no offset, so the transforms start at 0 here and at 5 in the input.
      const T *const bin = y + 2 * (t * 600 + k);
      EXPECT_LE(std::abs(expected[k] - complex_number(bin[0], bin[1])), bound<T>(600, 0.5));
    }
  }
  node->destroy(node);
}

TYPED_TEST(c1d, short_memory_leaves_nothing_behind) {
  using T = TypeParam;
  // One accepted layout for each list; the flag asks for split storage.
  const struct {
    const dfti_bkd *const *list;
    line_layout l;
    bool split;
  } cases[] = {{this->bluestein, {1000, 2, 1, 1000, 1, 1000}, false},
               {this->bluestein_one, {1000, 2, 2, 2000, 1, 1000}, false},
               {this->pow2, {1024, 2, 1, 1024, 1, 1024}, false},
               {this->n168, {168, 2, 1, 168, 1, 168}, false},
               {this->n96, {96, 4, 1, 96, 1, 96}, false},
               {this->small, {3000, 9, 1, 3000, 1, 3000}, false},
               {this->split_one, {300, 9, 9, 1, 9, 1}, true},
               {this->split_all, {300, 9, 9, 1, 9, 1}, true},
               {this->batched, {1000, 3, 1, 1000, 1, 1000}, false}};
  for (const auto &c : cases) {
    // Enough for the largest case, 9 transforms of 3000 complex points, which take 54000 numbers.
    // Pairs use the first two buffers, split data all four.
    std::vector<T> x(60000), y(60000), z(60000), w(60000);
    // Describing, committing and computing all happen inside the callback, so a refused allocation
    // can strike at any of them, and each way out has to release the node.
    const int runs = refuse_in_turn(DFT_NO_MEMORY, [&]() -> int32_t {
      dfti_node *const node = describe<T>(c.l, DFT_COMPLEX, c.list);
      if (!node) return DFT_NO_MEMORY;
      if (c.split) node->complex_storage = DFT_SPLIT;
      dfti_services services = *node->services;
      // With a cache this small any batch counts as large, which the backend for large transforms
      // needs in order to accept its case.
      services.cache_size = [](int) { return int64_t(1); };
      node->services = &services;
      int32_t status = node->methods->prepare_commit(node);
      // A second entry, for the backend that takes several.
      dfti_dim entries[] = {{9, 1, 1, 0, 0}, {2, 3000, 3000, 0, 0}};
      // Restored before destroy on failure as well as on success, since the batch may point at the
      // local entries.
      const dfti_dims kept = node->ibatch;
      if (!status && c.list == this->split_all) {
        node->ibatch = {2, 2, entries};
        status = node->methods->prepare_commit_kept(node);
      }
      if (!status) status = node->compute_forward(node, x.data(), y.data(), z.data(), w.data(), nullptr);
      node->ibatch = kept;
      node->destroy(node);
      // The last backend's answer counts, and the second one declines what the first one had no memory for.
      return c.list[1] && status == DFT_INVALID ? int32_t(DFT_NO_MEMORY) : status;
    });
    // A few runs at least, or hardly any allocation was put to the test.
    EXPECT_GT(runs, 3);
  }
}

TYPED_TEST(c1d, others_are_declined) {
  using T = TypeParam;
  // Cases that the backends must refuse, many of them one step from an accepted layout: a stride
  // of 2, a batch of 3 instead of 4, a distance of 167 for 168 points, so that transforms overlap,
  // or a scale that is NaN. The split backends get paired data, as no storage is set here.
  const struct {
    const dfti_bkd *const *list;
    line_layout l;
    uint8_t flags;
  } cases[] = {{this->bluestein, {64}, 0},
               {this->bluestein, {1}, 0},
               {this->bluestein, {5, 1, 2}, 0},
               {this->bluestein, {5}, DFT_4STEP_FACTOR},
               {this->small, {4097}, 0},
               {this->small, {8, 1, 2}, 0},
               {this->small, {8, 1, 1, 0, 1, 0, DFT_IN_PLACE, 1, 2}, 0},
               {this->small, {8}, DFT_4STEP_FACTOR},
               {this->pow2, {64}, 0},
               {this->pow2, {192}, 0},
               {this->pow2, {4096}, 0},
               {this->pow2, {128, 1, 1, 0, 2}, 0},
               {this->pow2, {128, 1, 1, 0, 1, 0, DFT_OUT_OF_PLACE, 1, 1, NAN}, 0},
               {this->n96, {96, 3, 1, 96, 1, 96}, 0},
               {this->n96, {96, 4, 1, 96, 1, 96}, DFT_4STEP_FACTOR},
               {this->n168, {168, 2, 1, 167, 1, 168}, 0},
               {this->n168, {168, 1, 2}, 0},
               {this->n168, {168}, DFT_4STEP_FACTOR},
               {this->split_one, {8}, 0},
               {this->split_all, {8}, 0}};
  for (const auto &c : cases) {
    dfti_node *const node = describe<T>(c.l, DFT_COMPLEX, c.list);
    // Added to the flags the node already has, before the commit looks at them.
    node->flags |= c.flags;
    // The message is the index of the case in the table.
    EXPECT_EQ(node->methods->prepare_commit(node), DFT_INVALID) << &c - cases;
    // A declined node holds no plan, so there is nothing for the backend to uncommit and it has to
    // say so.
    EXPECT_EQ((*c.list)->uncommit(*c.list, node), DFT_FAILED);
    node->destroy(node);
  }
}

} // namespace zelk::test
