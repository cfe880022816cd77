// Each backend for real data of more dimensions alone, against the definition: layouts, directions, threads, failures.
#include <gtest/gtest.h>

#include <utility>

#include "core/zelk_core_settings.h"
#include "tests/support/dft_layout.h"
#include "tests/support/fill.h"
#include "tests/support/guarded.h"
#include "tests/support/refused_memory.h"

namespace zelk::test {

using namespace zelk::dft;

// Rows with room for either side; in place, one lies over the other. Forward the input is real, backward the output.
static layout dense(const indices &lengths, int32_t placement = DFT_OUT_OF_PLACE, bool forward = true,
                    int32_t threads = 1, int64_t transforms = 1) {
  layout l = {lengths, {1}, {1}, transforms};
  const int64_t half = lengths[0] / 2 + 1;
  const bool in_place = placement == DFT_IN_PLACE;
  // Distances count reals on the real side and complex numbers on the other, so in place the real
  // rows get twice the number. For 16 points half is 9: forward, input rows are 18 reals apart and
  // output rows 3 * 9 - 18 = 9 complex numbers, the same room. Backward the two change sides.
  l.in_distance = !in_place ? std::max(half, lengths[0]) : forward ? 2 * half : half;
  l.out_distance = !in_place ? l.in_distance : 3 * half - l.in_distance;
  for (size_t k = 1; k < lengths.size(); ++k) {
    l.in.push_back(l.in_distance);
    l.out.push_back(l.out_distance);
    l.in_distance *= lengths[k];
    l.out_distance *= lengths[k];
  }
  l.placement = placement;
  l.threads = threads;
  return l;
}

// Whether a transform back must not read this part of the spectrum: it follows from others, or is 0. In three
// dimensions that holds only once the third is done, for imaginary parts.
static bool is_unread(const indices &lengths, const indices &k, int part) {
  // The spectrum of real data repeats itself, conjugated, at the negated indices. Only in column
  // 0, and in the middle one of an even length, do both copies fall into the stored half. For 16
  // by 16, rows 9 to 15 there follow from rows 7 to 1, and the imaginary parts in rows 0 and 8 are
  // 0.
  if (k[0] != 0 && 2 * k[0] != lengths[0]) return false;
  return k[1] > lengths[1] / 2 || (lengths.size() == 2 && part && (k[1] == 0 || 2 * k[1] == lengths[1]));
}

// One direction. All that belongs neither to a signal nor to a spectrum must survive, and the input, too.
template <class R> static void check(dfti_node *node, const layout &l, bool forward) {
  SCOPED_TRACE(forward ? "forward" : "backward");
  const bool in_place = l.placement == DFT_IN_PLACE;
  // Reals for each element: 1 in a signal, 2 in a spectrum. One side is always the signal and the
  // other the spectrum, hence the 3.
  const int64_t in_unit = forward ? 1 : 2, out_unit = 3 - in_unit;
  indices half = l.lengths;
  half[0] = half[0] / 2 + 1;
  const indices &from = forward ? l.lengths : half, &to = forward ? half : l.lengths;
  // Real numbers from the beginning of the array.
  const auto in = [&](int64_t t, const indices &at) {
    return in_unit * (l.in_offset + t * l.in_distance + place(at, l.in));
  };
  const auto out = [&](int64_t t, const indices &at) {
    return out_unit * (l.out_offset + t * l.out_distance + place(at, l.out));
  };
  const auto last = [](indices lengths) {
    for (int64_t &n : lengths) --n;
    return lengths;
  };
  int64_t in_size = in(l.transforms - 1, last(from)) + in_unit, out_size = out(l.transforms - 1, last(to)) + out_unit;
  // In place one array has to hold whichever side reaches further.
  if (in_place) in_size = out_size = std::max(in_size, out_size);
  int64_t total = 1;
  for (int64_t n : l.lengths) total *= n;

  std::vector<R> given = rough_numbers<R>(in_size, 5), want = in_place ? given : rough_numbers<R>(out_size, 6);
  // In place the old input may be overwritten even where no result lands, so those positions are
  // open; what is neither open nor written must keep its content.
  std::vector<bool> open(out_size), written(out_size); // what may change, and what must
  std::vector<std::vector<complex_number>> signals, spectra;
  for (int64_t t = 0; t < l.transforms; ++t) {
    std::vector<complex_number> x;
    for (R value : rough_numbers<R>(total, t + 1)) x.push_back(value);
    signals.push_back(x);
    spectra.push_back(transformed(l.lengths, x, -1));
    // Signals and full spectra are kept without gaps, whatever the layout under test. These
    // strides find an index in them, also when only the first half of each row is visited.
    indices dense_strides = {1};
    for (size_t k = 1; k < l.lengths.size(); ++k) dense_strides.push_back(dense_strides.back() * l.lengths[k - 1]);
    each_index(from, [&](const indices &at) {
      const complex_number value = (forward ? signals : spectra)[t][place(at, dense_strides)];
      for (int part = 0; part < in_unit; ++part) {
        const int64_t i = in(t, at) + part;
        given[i] = R(part ? value.imag() : value.real());
        // NaN spreads through sums and products, so a backend that uses such a number spoils
        // results that the comparison below then rejects.
        if (!forward && is_unread(l.lengths, at, part)) given[i] = std::numeric_limits<R>::quiet_NaN();
        if (in_place) open[i] = true;
      }
    });
  }
  guarded<R> input(given, 1), output(want, 1);
  ASSERT_EQ((forward ? node->compute_forward : node->compute_backward)(node, input, in_place ? nullptr : output.data(),
                                                                       nullptr, nullptr, nullptr),
            0);
  const std::vector<R> got = in_place ? input.values() : output.values();
  // The expected spectrum is unscaled, so going back yields the signal times the number of points.
  // With 20 by 19 points and a backward scale of 0.25, each value comes back 95 times as large.
  const double scale = forward ? l.forward_scale : l.backward_scale * double(total);
  const double bound =
      16 * std::numeric_limits<R>::epsilon() * std::sqrt(double(total)) * std::log2(total + 2.0) * scale;
  for (int64_t t = 0; t < l.transforms; ++t) {
    indices dense_strides = {1};
    for (size_t k = 1; k < l.lengths.size(); ++k) dense_strides.push_back(dense_strides.back() * l.lengths[k - 1]);
    each_index(to, [&](const indices &at) {
      const complex_number value = (forward ? spectra : signals)[t][place(at, dense_strides)] * scale;
      for (int part = 0; part < out_unit; ++part) {
        const int64_t i = out(t, at) + part;
        written[i] = true;
        ASSERT_NEAR(got[i], part ? value.imag() : value.real(), bound)
            << testing::PrintToString(at) << " part " << part;
      }
    });
  }
  if (!in_place) {
    // Compared by bits, because the NaNs put in above don't equal themselves.
    EXPECT_TRUE(same_bits(input.values(), given));
  }
  for (int64_t i = 0; i < out_size; ++i) {
    if (written[i] || open[i]) continue;
    ASSERT_EQ(got[i], (in_place ? given : want)[i]) << "between the transforms, at " << i;
  }
}

// Out of place one commit serves both directions.
template <class R> static void check(const layout &l, const dfti_bkd *const *list) {
  SCOPED_TRACE(l);
  dfti_node *const node = describe<R>(l, DFT_REAL, list);
  ASSERT_EQ(node->methods->prepare_commit(node), 0);
  // With a longer list any of its backends may take the problem, and only the results count.
  if (!list[1]) {
    EXPECT_EQ(node->bkd, list[0]);
  }
  const bool in_place = l.placement == DFT_IN_PLACE;
  // The strides tell which directions fit. In place the real side has the wider rows, since it
  // counts single reals. Out of place a direction is run when the rows on its real side hold a
  // whole line: with 20 points, input rows of 20 and output rows of 11 allow forward alone.
  if (in_place ? l.in[1] > l.out[1] : l.in[1] >= l.lengths[0]) check<R>(node, l, true);
  if (in_place ? l.in[1] < l.out[1] : l.out[1] >= l.lengths[0]) check<R>(node, l, false);
  node->destroy(node);
}

// Each list holds one backend and the closing null, so check also insists that this very backend
// was chosen.
template <class R> class real_planes : public testing::Test {
protected:
  static constexpr const dfti_bkd *square[] = {&backends<R>::rmd_square2, nullptr};
  static constexpr const dfti_bkd *cube[] = {&backends<R>::rmd_cube3, nullptr};
  static constexpr const dfti_bkd *two[] = {&backends<R>::rmd_2d_even, nullptr};
  static constexpr const dfti_bkd *three[] = {&backends<R>::rmd_3d, nullptr};
  static constexpr const dfti_bkd *batched[] = {&backends<R>::rmd_batched2, nullptr};
};
using precisions = testing::Types<float, double>;
TYPED_TEST_SUITE(real_planes, precisions);

TYPED_TEST(real_planes, of_short_edges) {
  using R = TypeParam;
  for (int64_t n : {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 32}) {
    for (bool cube : {false, true}) {
      const dfti_bkd *const *const list = cube ? this->cube : this->square;
      // Parentheses matter: this is two or three times the length n, while braces would make a
      // list of the two numbers.
      const indices lengths(cube ? 3 : 2, n);
      check<R>(dense(lengths), list);
      check<R>(dense(lengths, DFT_OUT_OF_PLACE, true, 3, 4), list);
      if (n > 1) {
        // In place the layout depends on the direction, so each one gets its own commit.
        for (bool forward : {true, false}) check<R>(dense(lengths, DFT_IN_PLACE, forward, 2, 3), list);
      }
    }
    check<R>({{n, n}, {1, n + 1}, {1, n + 2}, 2, 2 * n * n + 2, 3 * n * n + 2, DFT_OUT_OF_PLACE, 1, 1, 1, 3, 4},
             this->square);
  }
}

// In place, in the direction in which rows don't keep their places: transforms that begin elsewhere, and that lie
// between the planes or between the rows of others.
TYPED_TEST(real_planes, of_short_edges_spread_and_close_up) {
  using R = TypeParam;
  for (int64_t n : {1, 2, 3, 4, 7, 16}) {
    for (size_t rank : {2, 3}) {
      for (size_t batch = 1; batch <= rank; ++batch) { // the place of the transforms among the dimensions
        for (bool forward : {true, false}) {
          layout l = {indices(rank, n), {1}, {1}, 3, 0, 0, DFT_IN_PLACE, 2, 1, 1, 3, 6};
          int64_t end = n + 1;
          // Hands out the current distance and moves end past that many steps. For n = 4, rank 3
          // and batch 2, end starts at 5: the rows are 5 apart, the three transforms 20, and the
          // planes 60, so the transforms lie between the planes.
          const auto next = [&](int64_t length) { return std::exchange(end, end * length); };
          for (size_t k = 1; k <= rank; ++k) {
            if (k == batch) l.in_distance = next(l.transforms);
            if (k < rank) l.in.push_back(next(n));
          }
          // The spectrum gets twice the strides of the signal, counted in elements twice as large,
          // so its rows begin four times as far apart. With signal rows 5 reals apart they are 10
          // complex numbers, or 20 reals, apart. Forward the rows therefore spread, and after the
          // swap below they close up.
          l.out_distance = 2 * l.in_distance;
          for (size_t k = 1; k < rank; ++k) l.out.push_back(2 * l.in[k]);
          if (!forward) {
            std::swap(l.in, l.out);
            std::swap(l.in_distance, l.out_distance);
            std::swap(l.in_offset, l.out_offset);
          }
          dfti_node *const node = describe<R>(l, DFT_REAL, rank == 3 ? this->cube : this->square);
          ASSERT_EQ(node->methods->prepare_commit(node), 0);
          SCOPED_TRACE(l);
          // The direction is given by hand. The check that takes a list would infer it from which
          // side has the wider rows in place, and here that is the spectrum, so it would pick the
          // opposite one.
          check<R>(node, l, forward);
          node->destroy(node);
        }
      }
    }
  }
}

TYPED_TEST(real_planes, of_two_dimensions) {
  using R = TypeParam;
  for (int32_t threads : {1, 2, 5}) {
    for (const indices &lengths : {indices{16, 16}, {18, 17}, {34, 24}, {64, 33}}) {
      check<R>(dense(lengths, DFT_OUT_OF_PLACE, true, threads), this->two);
      for (bool forward : {true, false}) {
        check<R>(dense(lengths, DFT_IN_PLACE, forward, threads), this->two);
        check<R>(dense(lengths, DFT_IN_PLACE, forward, threads, 3), this->two);
      }
    }
    check<R>({{20, 19}, {1, 21}, {1, 22}, 3, 500, 450, DFT_OUT_OF_PLACE, threads, 0.5, 0.25, 3, 5}, this->two);
    check<R>({{20, 19}, {1, 20}, {1, 11}, 2, 380, 209, DFT_OUT_OF_PLACE, threads}, this->two); // forward alone
    // The mirror image: input rows of 11 hold half a spectrum but no real line of 20, so only the
    // way back is run.
    check<R>({{20, 19}, {1, 11}, {1, 20}, 2, 209, 380, DFT_OUT_OF_PLACE, threads}, this->two);
    check<R>({{20, 19}, {1, 21}, {1, 26}, 7, 500, 500, DFT_OUT_OF_PLACE, threads, 0.5, 0.25, 3, 5}, this->two);
  }
}

TYPED_TEST(real_planes, of_three_dimensions) {
  using R = TypeParam;
  for (int32_t threads : {1, 2, 9}) {
    for (const indices &lengths : {indices{16, 9, 10}, {17, 10, 9}, {9, 20, 17}, {10, 9, 24}}) {
      check<R>(dense(lengths, DFT_OUT_OF_PLACE, true, threads), this->three);
      for (bool forward : {true, false}) check<R>(dense(lengths, DFT_IN_PLACE, forward, threads, 2), this->three);
    }
    // Even and odd distances of rows and planes.
    for (int64_t row : {18, 19})
      for (int64_t plane : {200, 201})
        check<R>(
            {{16, 10, 9}, {1, 17, 181}, {1, row, plane}, 3, 1800, 1900, DFT_OUT_OF_PLACE, threads, 0.5, 0.25, 3, 5},
            this->three);
  }
}

TYPED_TEST(real_planes, that_lie_side_by_side) {
  using R = TypeParam;
  // As many numbers as fill 32 bytes: 8 floats or 4 doubles. The counts below are multiples of it,
  // and six transforms, a multiple of neither, are declined further down.
  const int64_t width = 32 / sizeof(R);
  for (int64_t count : {width, 3 * width, 16 * width}) {
    for (int32_t threads : {1, 3}) {
      for (const indices &lengths : {indices{2, 4}, {2, 5}, {8, 8}, {16, 9}, {36, 7}}) {
        // Transforms are 1 apart, and equal points of all of them lie together, followed by one
        // spare element. Eight transforms of 2 by 4 get a step of 9 and input rows 9 * 2 + 2 = 20
        // apart, while the output rows are 23 apart.
        const int64_t step = count + 1, row = step * lengths[0] + 2;
        check<R>({lengths, {step, row}, {step, row + 3}, count, 1, 1, DFT_OUT_OF_PLACE, threads, 0.5, 0.25, 3, 5},
                 this->batched);
      }
    }
  }
}

TYPED_TEST(real_planes, of_other_layouts_are_declined) {
  using R = TypeParam;
  layout odd = dense({16, 16}), strided = odd, close = dense({16, 16}, DFT_OUT_OF_PLACE, true, 1, 2);
  odd.out = {1, 17};
  strided.in = {2, 32};
  // Makes the two input transforms overlap, the second beginning at the second element of the
  // first. It is only offered for commit, not computed.
  close.in_distance = 1;
  const struct {
    const dfti_bkd *const *list;
    layout l;
  } cases[] = {{this->two, odd},
               {this->two, strided},
               {this->two, close},
               {this->two, dense({17, 16})},
               {this->two, dense({16, 15})},
               {this->two, {{16, 16}, {1, 8}, {1, 16}}},
               {this->three, dense({16, 8, 9})},
               {this->three, dense({9, 9, 9})},
               {this->three, {{16, 10, 9}, {1, 200, 20}, {1, 200, 20}}},
               {this->batched, {{34, 8}, {8, 300}, {8, 300}, 8, 1, 1}},
               {this->batched, {{9, 8}, {8, 72}, {8, 72}, 8, 1, 1}},
               {this->batched, {{8, 8}, {6, 48}, {6, 48}, 6, 1, 1}},
               {this->square, dense({8, 9})},
               {this->cube, dense({16, 16, 16}, DFT_OUT_OF_PLACE, true, 2)}};
  for (const auto &c : cases) {
    dfti_node *const node = describe<R>(c.l, DFT_REAL, c.list);
    EXPECT_EQ(node->methods->prepare_commit(node), DFT_INVALID) << &c - cases;
    // The backend is asked directly, and must report that it has nothing committed in this node.
    EXPECT_EQ((*c.list)->uncommit(*c.list, node), DFT_FAILED);
    node->destroy(node);
  }
}

TYPED_TEST(real_planes, leave_nothing_behind_when_memory_is_short) {
  using R = TypeParam;
  const struct {
    const dfti_bkd *const *list;
    layout l;
  } cases[] = {{this->two, dense({20, 18}, DFT_OUT_OF_PLACE, true, 2)},
               {this->three, dense({16, 9, 10}, DFT_OUT_OF_PLACE, true, 2)},
               {this->three, dense({17, 9, 10})},
               {this->batched, {{8, 8}, {16, 128}, {16, 128}, 16, 1, 1}}};
  for (const auto &c : cases) {
    // More than enough for the largest case: 17 by 9 by 10 with rows of 17 complex numbers takes
    // 3060 reals.
    std::vector<R> x(8000), y(8000);
    const int runs = refuse_in_turn(DFT_NO_MEMORY, [&]() -> int32_t {
      dfti_node *const node = describe<R>(c.l, DFT_REAL, c.list);
      if (!node) return DFT_NO_MEMORY;
      int32_t status = node->methods->prepare_commit(node);
      if (!status) status = node->compute_forward(node, x.data(), y.data(), nullptr, nullptr, nullptr);
      // Both directions run, so that a refusal can also strike in what only the way back
      // allocates.
      if (!status) status = node->compute_backward(node, x.data(), y.data(), nullptr, nullptr, nullptr);
      node->destroy(node);
      return status;
    });
    EXPECT_GT(runs, 5);
  }
}

// Long lines take memory, whichever dimension they run along and however many threads there are.
TYPED_TEST(real_planes, hand_on_what_went_wrong) {
  using R = TypeParam;
  for (const indices &lengths : {indices{10, 4096, 9}, {10, 9, 4096}}) {
    for (int32_t threads : {1, 4}) {
      dfti_node *const node = describe<R>(dense(lengths, DFT_OUT_OF_PLACE, true, threads), DFT_REAL, this->three);
      ASSERT_EQ(node->methods->prepare_commit(node), 0);
      std::vector<R> x(2 * 4096 * 90), y(2 * 4096 * 90);
      for (dfti_compute *compute : {node->compute_forward, node->compute_backward}) {
        for (int fails : {0, 2}) {
          zelk_core_fail_allocation(fails);
          EXPECT_EQ(compute(node, x.data(), y.data(), nullptr, nullptr, nullptr), DFT_NO_MEMORY);
          zelk_core_fail_allocation(-1);
        }
        // The same node must still compute once memory is back, in each direction, after two
        // failures in a row.
        EXPECT_EQ(compute(node, x.data(), y.data(), nullptr, nullptr, nullptr), DFT_OK);
      }
      node->destroy(node);
    }
  }
}

// Whoever takes them, and on both sides of every border.
TYPED_TEST(real_planes, of_any_lengths_go_back_by_the_whole_list) {
  using R = TypeParam;
  dfti_node *any = nullptr;
  const int64_t one[] = {1, 1};
  (sizeof(R) == 4 ? zelk_dft_avx2_dfti_create_srmd : zelk_dft_avx2_dfti_create_drmd)(&any, 2, one, nullptr);
  // Borrowed from a node that is gone by the time the list is used, which relies on the list
  // outliving it.
  const dfti_bkd *const *const list = any->bkdlist;
  any->destroy(any);
  const int64_t borders[] = {8, 9, 15, 16, 17, 32, 33};
  for (int64_t n1 : borders) {
    for (int64_t n2 : borders) {
      check<R>(dense({n1, n2}), list);
      // Bounding the first two lengths keeps the comparison with the definition at 17 * 17 * 9 =
      // 2601 points or fewer.
      if (n1 < 32 && n2 < 32) check<R>(dense({n1, n2, 9}, DFT_OUT_OF_PLACE, true, 2), list);
      // Only the way back in place; out of place the calls above run both directions, as dense
      // leaves room for real rows on either side.
      check<R>(dense({n1, n2}, DFT_IN_PLACE, false), list);
    }
  }
}

} // namespace zelk::test
