// Each backend for complex data of more dimensions alone, against the definition: layouts, directions, threads,
// failures.
#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "core/zelk_core_settings.h"
#include "tests/support/dft_layout.h"
#include "tests/support/fill.h"
#include "tests/support/guarded.h"
#include "tests/support/refused_memory.h"

namespace zelk::test {

using namespace zelk::dft;

// Without gaps.
static layout dense(const indices &lengths, int32_t placement = DFT_IN_PLACE, int32_t threads = 1,
                    int64_t transforms = 1) {
  layout l = {lengths, {}, {}, transforms};
  int64_t stride = 1;
  // Each length carries the stride on to the next dimension, so the first one runs through
  // neighbouring elements: {20, 9, 10} gives strides 1, 20 and 180, and the 1800 left over becomes
  // the distance between transforms.
  for (int64_t n : lengths) {
    l.in.push_back(stride);
    stride *= n;
  }
  l.out = l.in;
  l.in_distance = l.out_distance = stride;
  l.placement = placement;
  l.threads = threads;
  return l;
}

// The allowance grows with the size, and with the scale, since the results carry that too. For 16
// by 16 floats at scale 1 it is about 0.001. Adding 2 keeps the logarithm above zero for a single
// point.
template <class T> static double bound(int64_t total, double scale) {
  return 64 * std::numeric_limits<T>::epsilon() * std::sqrt(double(total)) * std::log2(double(total) + 2) * scale;
}

// In both directions from one commit. What lies between the transforms stays as it is.
template <class T> static void check(const layout &l, const dfti_bkd *const *list, int32_t storage = DFT_PAIRS) {
  SCOPED_TRACE(l);
  const bool split = storage == DFT_SPLIT, in_place = l.placement == DFT_IN_PLACE;
  dfti_node *const node = describe<T>(l, DFT_COMPLEX, list, storage);
  ASSERT_EQ(node->methods->prepare_commit(node), 0);
  // This matters for lists of several entries, such as the split one: the first must have taken
  // the problem, not one behind it.
  EXPECT_EQ(node->bkd, list[0]);
  // In place the results are looked for by the input's strides, distance and offset, and l.out
  // plays no part in the comparison.
  const indices &to = in_place ? l.in : l.out;
  const int64_t to_distance = in_place ? l.in_distance : l.out_distance,
                to_offset = in_place ? l.in_offset : l.out_offset;
  // Both sizes are the position of the last element plus one, in complex numbers. For 19 by 22
  // with strides {1, 21} and three transforms 500 apart from offset 3, that is 3 + 2 * 500 + 1 =
  // 1004, and 18 + 21 * 21 more make 1463.
  int64_t total = 1, in_size = l.in_offset + (l.transforms - 1) * l.in_distance + 1,
          out_size = to_offset + (l.transforms - 1) * to_distance + 1;
  for (size_t k = 0; k < l.lengths.size(); ++k) {
    total *= l.lengths[k];
    in_size += (l.lengths[k] - 1) * l.in[k];
    out_size += (l.lengths[k] - 1) * to[k];
  }
  for (int sign : {-1, 1}) {
    // A transform in place overwrites x, so re and im remain as the source of the expected values
    // and as the record of what lay in the gaps.
    const auto re = whole_numbers<T>(in_size, 1), im = whole_numbers<T>(in_size, 2);
    const auto interleaved = [](const std::vector<T> &a, const std::vector<T> &b) {
      std::vector<T> all;
      for (size_t i = 0; i < a.size(); ++i) all.insert(all.end(), {a[i], b[i]});
      return all;
    };
    const std::vector<T> mark(out_size, T(77));
    guarded<T> x(split ? re : interleaved(re, im)), x_im(im), y(split ? mark : interleaved(mark, mark)), y_im(mark);
    dfti_compute *const compute = sign < 0 ? node->compute_forward : node->compute_backward;
    // Split data go in as input real, input imaginary, output real, output imaginary; pairs need
    // one array for each side. A null output goes with a transform in place.
    ASSERT_EQ(split ? compute(node, x, x_im, in_place ? nullptr : y.data(), in_place ? nullptr : y_im.data(), nullptr)
              : in_place ? compute(node, x, nullptr, nullptr, nullptr, nullptr)
                         : compute(node, x, y, nullptr, nullptr, nullptr),
              0);
    const guarded<T> &result = in_place ? x : y, &result_im = in_place ? x_im : y_im;
    const auto value = [&](int64_t i) {
      return split ? complex_number(result[i], result_im[i]) : complex_number(result[2 * i], result[2 * i + 1]);
    };
    const double scale = sign < 0 ? l.forward_scale : l.backward_scale;
    std::vector<bool> written(out_size);
    double worst = 0;
    for (int64_t t = 0; t < l.transforms; ++t) {
      std::vector<complex_number> signal;
      // Gathers the signal without its gaps, in the order of each_index. The results are walked in
      // the same order further down, so next pairs each expected value with its element whatever
      // the strides are.
      each_index(l.lengths, [&](const indices &at) {
        const int64_t i = l.in_offset + t * l.in_distance + place(at, l.in);
        signal.emplace_back(re[i], im[i]);
      });
      const std::vector<complex_number> expected = transformed(l.lengths, signal, sign, scale);
      int64_t next = 0;
      each_index(l.lengths, [&](const indices &at) {
        const int64_t i = to_offset + t * to_distance + place(at, to);
        written[i] = true;
        const double error = std::abs(expected[next++] - value(i));
        worst = error <= worst ? worst : error;
      });
    }
    EXPECT_LE(worst, bound<T>(total, scale)) << "sign " << sign;
    bool untouched = true;
    // What no result covers must hold its old content: the input in place, otherwise the 77
    // written beforehand. One flag gathers it all, so a spoiled gap gives one failure and not one
    // for each element.
    for (int64_t i = 0; i < out_size; ++i)
      untouched =
          untouched && (written[i] || value(i) == (in_place ? complex_number(re[i], im[i]) : complex_number(77, 77)));
    EXPECT_TRUE(untouched);
  }
  node->destroy(node);
}

// Apart from the split one, each list holds a single backend and the closing null, so what that
// backend declines can't fall to another and pass unnoticed.
template <class T> class planes : public testing::Test {
protected:
  static constexpr const dfti_bkd *two[] = {&backends<T>::cmd_2d, nullptr};
  static constexpr const dfti_bkd *three[] = {&backends<T>::cmd_3d, nullptr};
  static constexpr const dfti_bkd *four[] = {&backends<T>::cmd_4d, nullptr};
  static constexpr const dfti_bkd *square[] = {&backends<T>::cmd_square2, nullptr};
  static constexpr const dfti_bkd *cube[] = {&backends<T>::cmd_cube3, nullptr};
  static constexpr const dfti_bkd *eight[] = {&cmd_small_s, nullptr};
  static constexpr const dfti_bkd *split[] = {&cmd_split, &split_many, &backends<T>::split_one, nullptr};

  static const dfti_bkd *const *whole_list() {
    dfti_node *node = nullptr;
    const int64_t lengths[] = {1, 1};
    (sizeof(T) == 4 ? zelk_dft_avx2_dfti_create_scmd : zelk_dft_avx2_dfti_create_dcmd)(&node, 2, lengths, nullptr);
    // The node serves only to reach the library's own list. The pointer is used after the node is
    // destroyed, so this relies on the list not belonging to the node.
    const dfti_bkd *const *const list = node->bkdlist;
    node->destroy(node);
    return list;
  }
};
using precisions = testing::Types<float, double>;
TYPED_TEST_SUITE(planes, precisions);

TYPED_TEST(planes, of_two_dimensions) {
  using T = TypeParam;
  for (int32_t threads : {1, 2, 5}) {
    // 16 is the shortest side here; 15 on either side is declined further down. The second length
    // is even throughout: 17 by 18 is taken, 18 by 17 is not.
    for (const indices &lengths : {indices{16, 16}, {17, 18}, {33, 24}, {64, 130}})
      check<T>(dense(lengths, DFT_IN_PLACE, threads), this->two);
    check<T>({{19, 22}, {1, 21}, {1, 20}, 3, 500, 450, DFT_OUT_OF_PLACE, threads, 0.5, 0.25, 3, 5}, this->two);
    // Seven transforms don't divide evenly among two or five threads. The distance 463 is 22 * 21
    // + 1, so a single element separates the room of one from the next.
    check<T>({{19, 22}, {1, 21}, {1, 21}, 7, 463, 463, DFT_IN_PLACE, threads, 0.5, 0.25, 3, 5}, this->two);
  }
}

TYPED_TEST(planes, of_three_dimensions) {
  using T = TypeParam;
  for (int32_t threads : {1, 2, 9}) {
    for (const indices &lengths : {indices{17, 9, 10}, {9, 20, 18}, {32, 16, 64}})
      check<T>(dense(lengths, DFT_IN_PLACE, threads), this->three);
    check<T>({{10, 11, 17}, {1, 11, 130}, {1, 12, 140}, 3, 2300, 2400, DFT_OUT_OF_PLACE, threads, 0.5, 0.25, 1, 2},
             this->three);
    check<T>({{17, 9, 12}, {1, 18, 163}, {1, 18, 163}, 9, 1980, 1980, DFT_IN_PLACE, threads, 2, 0.5, 1}, this->three);
  }
  check<T>(dense({9, 9, 9}, DFT_OUT_OF_PLACE, 2), this->three);
}

TYPED_TEST(planes, of_four_dimensions) {
  using T = TypeParam;
  for (int32_t threads : {1, 3}) {
    check<T>(dense({16, 9, 10, 17}, DFT_IN_PLACE, threads), this->four);
    check<T>(
        {{9, 10, 9, 16}, {1, 10, 101, 910}, {1, 9, 91, 830}, 2, 14600, 13300, DFT_OUT_OF_PLACE, threads, 0.5, 0.25, 1},
        this->four);
  }
}

TYPED_TEST(planes, of_short_edges) {
  using T = TypeParam;
  for (int64_t n : {2, 3, 7, 8, 15, 16, 32}) {
    for (int32_t placement : {DFT_IN_PLACE, DFT_OUT_OF_PLACE}) {
      check<T>(dense({n, n}, placement), this->square);
      check<T>(dense({n, n, n}, placement), this->cube);
      // Threads come with several transforms here, because a lone cube of 16 with two threads is
      // among the layouts declined below.
      check<T>(dense({n, n}, placement, 3, 4), this->square);
      check<T>(dense({n, n, n}, placement, 3, 4), this->cube);
    }
    // For n = 8 the input strides are 1, 9 and 74, with two spare elements after the 72 of a
    // plane, and the output strides 1, 10 and 80. The distances are 1033 and 1545, so each side
    // needs its own steps.
    check<T>({{n, n, n},
              {1, n + 1, n * n + n + 2},
              {1, n + 2, n * n + 2 * n},
              2,
              2 * n * n * n + 9,
              3 * n * n * n + 9,
              DFT_OUT_OF_PLACE,
              1,
              1,
              1,
              3,
              4},
             this->cube);
  }
}

TYPED_TEST(planes, with_a_side_of_eight) {
  using T = TypeParam;
  // The list names one backend for both types, and it is tried with floats alone. For double the
  // test ends here without checking anything.
  if (sizeof(T) == 8) return;
  for (const indices &lengths : {indices{8, 16}, {24, 8}, {8, 600}}) {
    check<T>(dense(lengths), this->eight);
    check<T>(dense(lengths, DFT_OUT_OF_PLACE, 3), this->eight);
  }
}

TYPED_TEST(planes, with_split_storage) {
  using T = TypeParam;
  for (int32_t placement : {DFT_IN_PLACE, DFT_OUT_OF_PLACE}) {
    for (int32_t threads : {1, 3}) {
      check<T>(dense({2, 3}, placement, threads, 4), this->split, DFT_SPLIT);
      check<T>(dense({20, 33}, placement, threads), this->split, DFT_SPLIT);
      check<T>(dense({5, 4, 6, 3}, placement, threads, 2), this->split, DFT_SPLIT);
      // Even neighbours along the first dimension lie apart here. On the output side their stride
      // is 3 and the distance 1, so the three transforms interleave: elements 0, 1 and 2 are the
      // first points of each, 3, 4 and 5 the second.
      layout l = {{6, 5, 7}, {2, 13, 70}, {3, 20, 101}, 3, 500, 1, placement, threads, 0.5, 0.25, 3, 4};
      if (placement == DFT_IN_PLACE) l.out = l.in, l.out_distance = l.in_distance;
      check<T>(l, this->split, DFT_SPLIT);
    }
  }
}

TYPED_TEST(planes, of_other_layouts_are_declined) {
  using T = TypeParam;
  layout strided = dense({16, 16}), swapped = dense({20, 9, 10}), wide = swapped;
  strided.in = strided.out = {2, 32};
  swapped.placement = wide.placement = DFT_OUT_OF_PLACE;
  // The second and third dimensions change places in the output: ten rows of 20 fill the 200 that
  // separate neighbours along the second.
  swapped.out = {1, 200, 20};
  wide.in = {1, 180, 180};
  const struct {
    const dfti_bkd *const *list;
    layout l;
  } cases[] = {{this->two, dense({15, 16})},
               {this->two, dense({16, 15})},
               {this->two, dense({18, 17})},
               {this->two, strided},
               {this->two, dense({20, 9, 10})},
               {this->three, dense({20, 9, 8})},
               {this->three, dense({16, 16, 9})},
               {this->three, dense({20, 20, 17})},
               {this->three, swapped},
               {this->three, wide},
               {this->eight, dense({8, 12})},
               {this->eight, dense({8, 16}, DFT_IN_PLACE, 1, 2)},
               {this->square, dense({17, 17})},
               {this->square, dense({8, 9})},
               {this->square, strided},
               {this->cube, dense({16, 16, 16}, DFT_IN_PLACE, 2)},
               {this->cube, dense({8, 8})},
               {this->four, dense({9, 9, 9, 9})},
               {this->four, dense({20, 9, 10})},
               {this->split, dense({20, 20})}};
  for (const auto &c : cases) {
    dfti_node *const node = describe<T>(c.l, DFT_COMPLEX, c.list);
    EXPECT_EQ(node->methods->prepare_commit(node), DFT_INVALID) << &c - cases;
    // Asked directly, a backend that didn't take the node must say so instead of releasing
    // anything.
    EXPECT_EQ((*c.list)->uncommit(*c.list, node), DFT_FAILED);
    node->destroy(node);
  }
}

// Of as many dimensions as now, whatever was committed before.
TYPED_TEST(planes, can_be_committed_again) {
  using T = TypeParam;
  const int64_t live = zelk_core_live_blocks();
  for (int32_t storage : {DFT_PAIRS, DFT_SPLIT}) {
    const layout l = dense({18, 20, 24});
    dfti_node *node = nullptr;
    (sizeof(T) == 4 ? zelk_dft_avx2_dfti_create_scmd : zelk_dft_avx2_dfti_create_dcmd)(&node, 3, l.lengths.data(),
                                                                                       nullptr);
    node->complex_storage = storage;
    const int64_t all = 18 * 20 * 24;
    // A third length of 1 leaves two dimensions that count, then 24 makes it three, then two
    // again. The node isn't uncommitted in between, so each commit has to replace what the last
    // one set up, in either placement.
    for (const int64_t last : {1, 24, 1}) {
      for (int32_t placement : {DFT_OUT_OF_PLACE, DFT_IN_PLACE}) {
        node->dims.entries[2].length = last;
        node->placement = placement;
        ASSERT_EQ(node->methods->prepare_commit(node), 0);
        std::vector<T> x(2 * all, T(1)), y(2 * all);
        const bool in_place = placement == DFT_IN_PLACE;
        ASSERT_EQ(storage == DFT_PAIRS
                      ? node->compute_forward(node, x.data(), in_place ? nullptr : y.data(), nullptr, nullptr, nullptr)
                      : node->compute_forward(node, x.data(), x.data() + all, in_place ? nullptr : y.data(),
                                              in_place ? nullptr : y.data() + all, nullptr),
                  0);
        // With ones throughout, the first result is the plain sum, 18 * 20 * last: 360 or 8640.
        // Floats near 8640 are about 0.001 apart, so the tolerance leaves room for some ten steps.
        EXPECT_NEAR((in_place ? x : y)[0], 360 * last, 0.01);
      }
    }
    node->destroy(node);
  }
  EXPECT_EQ(zelk_core_live_blocks(), live);
}

TYPED_TEST(planes, leave_nothing_behind_when_memory_is_short) {
  using T = TypeParam;
  const struct {
    const dfti_bkd *const *list;
    layout l;
    int32_t storage;
  } cases[] = {{this->two, dense({20, 18}, DFT_OUT_OF_PLACE, 2), DFT_PAIRS},
               {this->three, dense({17, 9, 17}), DFT_PAIRS},
               {this->four, dense({9, 9, 9, 16}), DFT_PAIRS},
               {this->split, dense({6, 5, 7}, DFT_OUT_OF_PLACE, 1, 3), DFT_SPLIT},
               // no backend behind the one that failed may take what it can't compute
               {this->whole_list(), dense({6, 5, 7}, DFT_OUT_OF_PLACE, 1, 3), DFT_SPLIT}};
  for (const auto &c : cases) {
    // Room for the largest case: 9 * 9 * 9 * 16 = 11664 complex numbers, or 23328 reals.
    std::vector<T> x(24000), y(24000), z(24000), w(24000);
    // Each run creates, commits, computes and destroys from the start, so a refusal can strike at
    // any of these stages. The first status that isn't zero ends the work and is returned.
    const int runs = refuse_in_turn(DFT_NO_MEMORY, [&]() -> int32_t {
      dfti_node *const node = describe<T>(c.l, DFT_COMPLEX, c.list, c.storage);
      if (!node) return DFT_NO_MEMORY;
      int32_t status = node->methods->prepare_commit(node);
      if (!status) status = node->compute_forward(node, x.data(), y.data(), z.data(), w.data(), nullptr);
      // Reached after a failed commit or computation as well, so destroy has to cope with a node
      // that is only partly set up.
      node->destroy(node);
      return status;
    });
    // Guards against passing emptily, with hardly an allocation there to refuse.
    EXPECT_GT(runs, 5);
  }
}

// Long lines take memory, whichever dimension they run along and however many threads there are.
TYPED_TEST(planes, hand_on_what_went_wrong) {
  using T = TypeParam;
  for (const indices &lengths : {indices{4096, 9, 10}, {9, 4096, 10}, {9, 10, 4096}}) {
    for (int32_t threads : {1, 4}) {
      dfti_node *const node = describe<T>(dense(lengths, DFT_IN_PLACE, threads), DFT_COMPLEX, this->three);
      ASSERT_EQ(node->methods->prepare_commit(node), 0);
      std::vector<T> x(2 * 4096 * 90);
      for (int fails : {0, 3}) {
        zelk_core_fail_allocation(fails);
        EXPECT_EQ(node->compute_forward(node, x.data(), nullptr, nullptr, nullptr, nullptr), DFT_NO_MEMORY);
        // Switched off before the next step, or the last computation would fail too. That one
        // shows that a failure leaves the committed node fit for use.
        zelk_core_fail_allocation(-1);
      }
      EXPECT_EQ(node->compute_forward(node, x.data(), nullptr, nullptr, nullptr, nullptr), DFT_OK);
      node->destroy(node);
    }
  }
}

TYPED_TEST(planes, serve_several_callers_at_once) {
  using T = TypeParam;
  dfti_node *const node = describe<T>(dense({64, 64}, DFT_IN_PLACE, 2), DFT_COMPLEX, this->two);
  ASSERT_EQ(node->methods->prepare_commit(node), 0);
  const auto x = whole_numbers<T>(2 * 64 * 64);
  std::vector<T> once = x;
  // The reference comes from the same node before the callers start. They share the node but not
  // the data, and their results must equal it exactly, without a tolerance.
  node->compute_forward(node, once.data(), nullptr, nullptr, nullptr, nullptr);
  std::vector<std::thread> callers;
  std::atomic<int> wrong = 0;
  for (int i = 0; i < 3; ++i) {
    callers.emplace_back([&] {
      for (int repeat = 0; repeat < 50; ++repeat) {
        std::vector<T> y = x;
        node->compute_forward(node, y.data(), nullptr, nullptr, nullptr, nullptr);
        wrong += y != once;
      }
    });
  }
  // All callers must have ended before the count is read and the node they share is destroyed.
  for (std::thread &caller : callers) caller.join();
  EXPECT_EQ(wrong, 0);
  node->destroy(node);
}

} // namespace zelk::test
