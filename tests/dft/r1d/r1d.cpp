// Backends for real data of one dimension: whole lists against the core commit alone, so that each number lies where it
// did; failures.
#include <gtest/gtest.h>

#include <cmath>

#include "core/zelk_core_dft.h"
#include "tests/support/dft_layout.h"
#include "tests/support/fill.h"
#include "tests/support/guarded.h"
#include "tests/support/refused_memory.h"

namespace zelk::test {

using namespace zelk::dft;

// Runs two nodes of the same description side by side, one committed through the backends under
// test and one through `core_commit` alone, and compares what they write number for number. A
// `real_line` says where signals and spectra lie whatever the direction. `describe` makes a node
// of it, and `check` commits, computes and compares forward and backward. A node has to be
// described in full before its commit and committed before it computes. The tests that need
// strides, refusals or failing allocations call `describe` themselves.
struct real_line {
  int64_t length;
  int32_t storage = DFT_PAIRS, format = DFT_FORMAT_UNSET, placement = DFT_OUT_OF_PLACE;
  int64_t transforms = 1, real_distance = 0, spectrum_distance = 0;
  int32_t threads = 1;
  double forward_scale = 1, backward_scale = 1;
  int64_t real_offset = 0, spectrum_offset = 0;
};

// Returns null if creation fails, which a caller that provokes this has to ask for. A null `list`
// keeps the backends that creation set. The node keeps only the address of a list, so the list
// must live as long as the node may commit.
template <class T> static dfti_node *describe(const real_line &l, bool forward, const dfti_bkd *const *list) {
  dfti_node *node = nullptr;
  if ((sizeof(T) == 4 ? zelk_dft_avx2_dfti_create_sr1d : zelk_dft_avx2_dfti_create_dr1d)(&node, l.length, nullptr))
    return nullptr;
  if (list) node->bkdlist = list;
  node->conj_even_storage = l.storage;
  node->packed_format = l.format;
  node->placement = l.placement;
  allow_threads(node, l.threads);
  node->forward_scale = l.forward_scale;
  node->backward_scale = l.backward_scale;
  // `real_line` speaks of signals and spectra, the node of input and output. With offsets 3 for
  // signals and 2 for spectra, forward reads from 3 and writes from 2, and backward does the
  // reverse. The distances below are swapped alike.
  node->input_offset = forward ? l.real_offset : l.spectrum_offset;
  node->output_offset = forward ? l.spectrum_offset : l.real_offset;
  node->batch.entries[0] = {l.transforms, forward ? l.real_distance : l.spectrum_distance,
                            forward ? l.spectrum_distance : l.real_distance, 0, 0};
  return node;
}

// Leaves its record in `bkd` only on success, so that `check` can tell which backend took the
// node.
template <class T> static int32_t core_commit(const dfti_bkd *record, dfti_node *node) {
  const int32_t status = (sizeof(T) == 4 ? zelk_dft_commit_node_s_r2c_1d_omp : zelk_dft_commit_node_d_r2c_1d_omp)(node);
  if (!status) node->bkd = record;
  return status;
}
template <class T> static constexpr dfti_bkd core = {core_commit<T>, nullptr, nullptr};

// Both directions by a list, if none is given the class's own, and by the core commit. Returns the backend.
template <class T> static const dfti_bkd *check(const real_line &l, const dfti_bkd *const *list = nullptr) {
  SCOPED_TRACE(testing::Message() << l.length << " points, " << l.transforms << " transforms, storage " << l.storage
                                  << ", format " << l.format << ", placement " << l.placement << ", " << l.threads
                                  << " threads");
  static constexpr const dfti_bkd *alone[] = {&core<T>, nullptr};
  const bool in_place = l.placement == DFT_IN_PLACE;
  // Offsets and distances of spectra count pairs in one storage and single numbers in the other;
  // this turns them into numbers.
  const int64_t unit = l.storage == DFT_PAIRS ? 2 : 1;
  // One size serves input and output in both directions. Three transforms of 8 points in place,
  // with signals 10 numbers and spectra 5 pairs apart, give max(20, 2 * 10) + 10 = 30, and the
  // last spectrum fills numbers 20 to 29.
  const int64_t size = std::max(l.real_offset + (l.transforms - 1) * l.real_distance,
                                unit * (l.spectrum_offset + (l.transforms - 1) * l.spectrum_distance)) +
                       l.length + 2;
  const dfti_bkd *backend = nullptr;
  for (bool forward : {true, false}) {
    dfti_node *const tested = describe<T>(l, forward, list), *const model = describe<T>(l, forward, alone);
    EXPECT_EQ(tested->methods->prepare_commit(tested), 0);
    EXPECT_EQ(model->methods->prepare_commit(model), 0);
    if (!tested->compute_forward || !model->compute_forward) return nullptr;
    // The backward pass comes second and overwrites this, so the caller gets the backend of the
    // backward node.
    backend = tested->bkd;
    // Both nodes start from equal copies of input and output. A number written where the model
    // writes none therefore shows up as a difference too.
    const std::vector<T> x = rough_numbers<T>(size), y = rough_numbers<T>(size, 2);
    guarded<T> input(x, 1), output(y, 1);
    std::vector<T> model_input = x, model_output = y;
    const auto compute = [&](dfti_node *node, T *from, T *to) {
      return (forward ? node->compute_forward : node->compute_backward)(node, from, in_place ? nullptr : to, nullptr,
                                                                        nullptr, nullptr);
    };
    EXPECT_EQ(compute(tested, input, output), 0);
    EXPECT_EQ(compute(model, model_input.data(), model_output.data()), 0);
    const std::vector<T> got = in_place ? input.values() : output.values();
    const std::vector<T> &want = in_place ? model_input : model_output;
    // The bound grows with the length: for 4096 points it is about 16 * 64 * 12 = 12288 epsilons.
    // The 2 inside the logarithm matters for one point, where log2(1) = 0 would leave no tolerance
    // at all.
    const double bound = 16 * std::numeric_limits<T>::epsilon() * std::sqrt(double(l.length)) * std::log2(l.length + 2);
    int64_t wrong = -1;
    // Counting down leaves the lowest bad index in `wrong`. The negated comparison also catches a
    // NaN, which `>` would let pass.
    for (int64_t i = size; i-- > 0;)
      if (!(std::abs(got[i] - want[i]) <= bound)) wrong = i;
    EXPECT_EQ(wrong, -1) << "forward " << forward;
    if (!in_place) {
      EXPECT_TRUE(same_bits(input.values(), x));
    }
    tested->destroy(tested);
    model->destroy(model);
  }
  return backend;
}

template <class T> class r1d : public testing::Test {};
using precisions = testing::Types<float, double>;
TYPED_TEST_SUITE(r1d, precisions);

TYPED_TEST(r1d, numbers_lie_where_the_core_commit_puts_them) {
  using T = TypeParam;
  // From this length on, even lengths are expected to go to `r1d_large`. For 4097, and for odd
  // lengths above it, no backend is named and only the numbers are compared.
  const int64_t shortest = sizeof(T) == 4 ? 8194 : 4098;
  for (int64_t n : {int64_t(1), int64_t(2), int64_t(7), int64_t(8), int64_t(1000), int64_t(4096), int64_t(4097),
                    shortest, shortest + 2, int64_t(10001), int64_t(16384)}) {
    for (int32_t storage : {DFT_PAIRS, DFT_PACKED}) {
      for (int32_t format : {DFT_CCS, DFT_PACK, DFT_PERM, DFT_FORMAT_UNSET}) {
        // Packed spectra without a format are refused at commit, which
        // `spectra_without_a_format_are_refused` covers.
        if (storage == DFT_PACKED && format == DFT_FORMAT_UNSET) continue;
        const bool whole = storage == DFT_PAIRS || format == DFT_CCS;
        // The distance between spectra in their own unit: 8 points take 5 pairs, or 10 single
        // numbers when packed.
        const int64_t half = storage == DFT_PAIRS ? n / 2 + 1 : n + 2;
        const dfti_bkd *const expected = !whole                        ? nullptr
                                         : n <= 4096                   ? &backends<T>::r1d_small
                                         : n >= shortest && n % 2 == 0 ? &backends<T>::r1d_large
                                                                       : nullptr;
        for (int32_t placement : {DFT_IN_PLACE, DFT_OUT_OF_PLACE}) {
          // In place, both distances must mean the same step in memory: 7 points in pairs have
          // spectra 4 pairs and signals 8 numbers apart. Out of place, a gap of one number follows
          // each signal.
          const int64_t real = placement == DFT_OUT_OF_PLACE ? n + 1 : storage == DFT_PAIRS ? 2 * half : half;
          // A single transform on two threads. Only this run is held to a backend; the runs of
          // three transforms below leave the choice open.
          const dfti_bkd *const backend = check<T>({n, storage, format, placement, 1, 0, 0, 2});
          if (expected) {
            EXPECT_EQ(backend, expected);
          }
          check<T>({n, storage, format, placement, 3, real, half});
          check<T>({n, storage, format, placement, 3, real, half, 2});
        }
      }
    }
  }
}

// In place, where each spectrum would be written over the next signals.
TYPED_TEST(r1d, spectra_may_lie_further_apart) {
  using T = TypeParam;
  static constexpr const dfti_bkd *any_length[] = {&backends<T>::r1d_bluestein, nullptr};
  for (int64_t n : {1, 2, 7, 100, 5001}) {
    // With 100 points, signals start at 3, 105, 207 and so on, and spectra at 12, 420 and so on,
    // counted in numbers. The first spectrum fills 12 to 113 and so reaches into the second
    // signal, which must have been read by then.
    const real_line l = {n, DFT_PAIRS, DFT_FORMAT_UNSET, DFT_IN_PLACE, 5, n + 2, 2 * (n + 2), 1, 1, 1, 3, 6};
    check<T>(l);
    // The odd lengths 7 and 5001 run again with `r1d_bluestein` as the only choice.
    if (n % 2 && n > 2) check<T>(l, any_length);
  }
}

TYPED_TEST(r1d, long_ones_have_offsets_scales_and_threads) {
  using T = TypeParam;
  for (int32_t threads : {2, 5}) {
    for (int64_t n : {9000, 40002, 100000}) {
      // The two scales differ, so that taking one for the other would show in the numbers.
      check<T>({n, DFT_PAIRS, DFT_FORMAT_UNSET, DFT_OUT_OF_PLACE, 1, 0, 0, threads, 0.5, 0.25, 3, 2});
      check<T>({n, DFT_PACKED, DFT_CCS, DFT_OUT_OF_PLACE, 1, 0, 0, threads, 0.5, 0.25, 3, 5});
      // Offset 4 in numbers and offset 2 in pairs are the same place, so nothing has to move.
      check<T>({n, DFT_PAIRS, DFT_FORMAT_UNSET, DFT_IN_PLACE, 1, 0, 0, threads, 0.5, 0.25, 4, 2});
    }
  }
}

TYPED_TEST(r1d, long_ones_are_not_moved_in_place) {
  using T = TypeParam;
  static constexpr const dfti_bkd *large[] = {&backends<T>::r1d_large, nullptr};
  for (bool forward : {true, false}) {
    // The signal starts at number 3 but the spectrum at pair 6, which is number 12. Commit accepts
    // that; it is computing that must refuse, before it has touched the data.
    dfti_node *const node =
        describe<T>({40002, DFT_PAIRS, DFT_FORMAT_UNSET, DFT_IN_PLACE, 1, 0, 0, 2, 1, 1, 3, 6}, forward, large);
    ASSERT_EQ(node->methods->prepare_commit(node), 0);
    std::vector<T> x = rough_numbers<T>(40020);
    const std::vector<T> given = x;
    EXPECT_EQ(
        (forward ? node->compute_forward : node->compute_backward)(node, x.data(), nullptr, nullptr, nullptr, nullptr),
        DFT_INVALID);
    EXPECT_TRUE(same_bits(x, given));
    node->destroy(node);
  }
}

// Side by side, against the core commit. The imaginary parts of X(0) and X(n/2) aren't read, and gaps survive.
TYPED_TEST(r1d, interleaved_ones_run_in_lanes) {
  using T = TypeParam;
  static constexpr const dfti_bkd *batched[] = {&backends<T>::r1d_batched, nullptr}, *alone[] = {&core<T>, nullptr};
  // Numbers in 32 bytes: 8 floats or 4 doubles.
  const int64_t width = 32 / sizeof(T);
  for (int64_t n : {2, 4, 6, 10, 22, 30, 36, 64, 96, 256, 360, 512}) {
    for (int32_t threads : {1, 3}) {
      for (bool forward : {true, false}) {
        SCOPED_TRACE(testing::Message() << n << " points, " << threads << " threads, forward " << forward);
        // Rows of 64 points crowd into a part of the caches.
        const bool crowded = n == 64;
        // Here a step leads from one point to the next, and the transforms lie side by side within
        // a row. Floats of 4 points have 40 transforms, with rows 41 apart in the input and 43 in
        // the output, which leaves gaps behind each row.
        const int64_t count = crowded ? 11 * width : 5 * width, in_step = crowded ? 512 : count + 1,
                      out_step = count + 3, in_unit = forward ? 1 : 2;
        // The last row starts (rows - 1) steps in and is followed by `count` elements; 3 is the
        // input's offset, as 2 is the output's below. An element is one number on the real side
        // and two on the other, hence `3 - in_unit` for the output.
        const int64_t in_size = in_unit * ((forward ? n - 1 : n / 2) * in_step + count + 3);
        const int64_t out_size = (3 - in_unit) * ((forward ? n / 2 : n - 1) * out_step + count + 2);
        const std::vector<T> x = rough_numbers<T>(in_size);
        std::vector<T> results[2];
        for (bool model : {false, true}) {
          dfti_node *const node = describe<T>({n, DFT_PAIRS, DFT_FORMAT_UNSET, DFT_OUT_OF_PLACE, count, 1, 1, threads,
                                               n == 6 ? 1 : 0.5, n == 6 ? 1 : 0.25},
                                              forward, model ? alone : batched);
          // `describe` knows nothing of strides, so they are set here, before the commit that
          // reads them.
          node->dims.entries[0].input_stride = in_step;
          node->dims.entries[0].output_stride = out_step;
          node->input_offset = 3;
          node->output_offset = 2;
          ASSERT_EQ(node->methods->prepare_commit(node), 0);
          guarded<T> input(x, 1), output(rough_numbers<T>(out_size, 2), 1);
          // Only the tested node gets the NaNs. If it read one, the NaN would spread into its
          // results and fail the comparison with the model.
          if (!model && !forward) {
            for (int64_t k : {int64_t(0), n / 2})
              for (int64_t t = 0; t < count; ++t)
                anywhere(input.data())[2 * (3 + k * in_step + t) + 1] = std::numeric_limits<T>::quiet_NaN();
          }
          ASSERT_EQ((forward ? node->compute_forward : node->compute_backward)(node, input, output, nullptr, nullptr,
                                                                               nullptr),
                    0);
          results[model] = output.values();
          node->destroy(node);
        }
        // Runs over the whole output with its offset and gaps, which both nodes found filled by
        // the same call.
        for (int64_t i = 0; i < out_size; ++i)
          ASSERT_NEAR(results[0][i], results[1][i], 16 * std::numeric_limits<T>::epsilon() * std::sqrt(double(n))) << i;
      }
    }
  }
  // Each of these has to be turned down: four by their lengths, then one for having only half a
  // `width` of transforms, one for a distance of 2 and one for working in place.
  const struct {
    int64_t length, count, distance;
    int32_t placement;
  } others[] = {{34, width, 1, DFT_OUT_OF_PLACE},     {400, width, 1, DFT_OUT_OF_PLACE},
                {514, width, 1, DFT_OUT_OF_PLACE},    {9, width, 1, DFT_OUT_OF_PLACE},
                {16, width / 2, 1, DFT_OUT_OF_PLACE}, {16, width, 2, DFT_OUT_OF_PLACE},
                {16, width, 1, DFT_IN_PLACE}};
  for (const auto &c : others) {
    dfti_node *const node = describe<T>(
        {c.length, DFT_PAIRS, DFT_FORMAT_UNSET, c.placement, c.count, c.distance, c.distance}, true, batched);
    // Rows 100 apart leave room for the widest case, 8 transforms at distance 2, so overlapping
    // rows can't be the reason for a refusal.
    node->dims.entries[0].input_stride = node->dims.entries[0].output_stride = 100;
    EXPECT_EQ(node->methods->prepare_commit(node), DFT_INVALID) << &c - others;
    node->destroy(node);
  }
}

TYPED_TEST(r1d, spectra_without_a_format_are_refused) {
  // The format stays unset by the default in `real_line`. The two lengths lie on either side of
  // 4096, where the expected backends change.
  for (int64_t n : {100, 10000}) {
    dfti_node *const node = describe<TypeParam>({n, DFT_PACKED}, true, nullptr);
    EXPECT_EQ(node->methods->prepare_commit(node), DFT_INVALID);
    node->destroy(node);
  }
}

TYPED_TEST(r1d, leave_nothing_behind_when_memory_is_short) {
  using T = TypeParam;
  for (int64_t length : {3000, 10000}) {
    const dfti_bkd *const list[] = {length < 4096 ? &backends<T>::r1d_small : &backends<T>::r1d_large, nullptr};
    // Room for the longer case: 10000 points give 5001 pairs, or 10002 numbers.
    std::vector<T> x(10002), y(10002);
    const real_line l = {length, DFT_PAIRS, DFT_FORMAT_UNSET, DFT_OUT_OF_PLACE, 1, 0, 0, 2};
    // Each run is a whole life of a node, so a refusal may strike creation, commit or computing.
    // Once there is a node, each path destroys it before the status is returned.
    const int runs = refuse_in_turn(DFT_NO_MEMORY, [&]() -> int32_t {
      dfti_node *const node = describe<T>(l, true, list);
      if (!node) return DFT_NO_MEMORY;
      int32_t status = node->methods->prepare_commit(node);
      if (!status) status = node->compute_forward(node, x.data(), y.data(), nullptr, nullptr, nullptr);
      if (!status) node->placement = DFT_IN_PLACE; // only the next commit may see it
      node->destroy(node);
      return status;
    });
    EXPECT_GT(runs, 3);
  }
}

} // namespace zelk::test
