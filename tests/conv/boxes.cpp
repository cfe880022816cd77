// Direct sums in several dimensions, to the last bit.
#include "tests/conv/models.h"

namespace zelk::test {

// Checks direct convolutions and correlations in two to four dimensions against a model that
// repeats the order and rounding of the additions. For each output, check gathers the pairs of
// factors that meet there into planes of rows, and box_model adds them up in an order chosen by
// row length, number of rows, types and gaps between elements. Before that, check has to work out
// which operand is exchanged, reversed or copied, since this decides both the order of the pairs
// and the kind of rows. The sizes, strides and outputs are drawn from a fixed seed.
enum class rows { dense, b_at_steps, a_at_steps };

// A row holds the pairs along dimension 0 and a plane the rows along dimension 1; output gets one
// plane for each position in the higher dimensions.
template <class S> struct box_model {
  using R = real_of<S>;
  using row = std::vector<factors<S>>;
  using plane = std::vector<row>;
  kind of;
  rows how;

  // Groups of so many in order, products rounded; those behind them from the last one back, fused.
  template <class Add> static S in_groups(int64_t n, int64_t group, const Add &add) {
    // With n = 11 and groups of 8, terms 0 to 7 come first in rising order, then 10, 9 and 8. A
    // group of 1 leaves nothing over, so its products are all rounded.
    S sum{};
    int64_t i = 0;
    for (; i < n / group * group; ++i) add(sum, i, true);
    for (int64_t j = n - 1; j >= i; --j) add(sum, j, false);
    return sum;
  }
  static S step(S sum, const factors<S> &t, bool rounded) { return rounded ? separate(sum, t) : fused(sum, t); }
  // Four lanes become (0 + 2) + (1 + 3). The number of lanes has to be a power of two, or some
  // would be left out; the vector is taken by value because it is overwritten.
  static S folded(std::vector<S> lanes) {
    for (size_t half = lanes.size() / 2; half > 0; half /= 2) {
      for (size_t l = 0; l < half; ++l) lanes[l] = plus(lanes[l], lanes[l + half]);
    }
    return lanes[0];
  }

  S real_plane(const plane &p) const {
    const int64_t r = int64_t(p.size());
    // The first row speaks for all of them, so the plane must not be empty and its rows must be
    // equally long.
    const size_t e = p[0].size();
    const bool widens = of == s_dint;
    const auto column = [&](size_t j) {
      return in_groups(r, 8, [&](S &sum, int64_t i, bool rounded) { sum = step(sum, p[i][j], rounded); });
    };
    const auto all_rows = [&](int64_t group) { // their terms one by one
      return in_groups(r, group, [&](S &sum, int64_t i, bool rounded) {
        for (const auto &t : p[i]) sum = step(sum, t, rounded);
      });
    };
    if (e == 1) return widens ? all_rows(1) : column(0);
    if (e == 2) return how == rows::dense ? column(0) + column(1) : all_rows(widens ? 1 : 4);
    if (e == 3 && how != rows::dense) return all_rows(2);
    if (e == 4 && (how == rows::dense || widens)) return (column(0) + column(2)) + (column(1) + column(3));
    if (e == 4) return all_rows(1);
    S sum{};
    if (e == 3) {
      // The first two products are added to each other before they meet the sum; the third follows
      // alone.
      for (const row &t : p) sum = (sum + (whole(t[0]) + whole(t[1]))) + whole(t[2]);
      return sum;
    }
    static const row_sum in_rows[] = {quarters_32_8, quarters_16_4, quarters_16_4};
    if (e == 64 && (how == rows::dense || widens)) {
      row endless;
      // Rows of 64 are joined into one sequence, so the lanes run on across the ends of rows:
      // three rows are 192 terms folded once. Rows of other lengths below are finished one by one,
      // each starting from the sum so far.
      for (const row &t : p) endless.insert(endless.end(), t.begin(), t.end());
      return add_in_order<S>(how == rows::dense ? in_rows[of] : by_4, endless);
    }
    const row_sum steps = widens                    ? by_4
                          : how == rows::a_at_steps ? running_eights
                          : of == s                 ? folded_by_8
                                                    : folded_pairs;
    for (const row &t : p) sum = add_in_order<S>(how == rows::dense ? in_rows[of] : steps, t, sum);
    return sum;
  }

  // The real part takes both real products in turn, but joins the two imaginary ones into a single
  // fused term before adding it.
  static S two_terms(S sum, const factors<S> &t, const factors<S> &u) {
    return {((sum.re + t.a.re * t.b.re) + u.a.re * u.b.re) + fma(-t.a.im, t.b.im, -(u.a.im * u.b.im)),
            separate(separate(sum, t), u).im};
  }
  // Needs eight terms. The real products are fused into the sum in order, while the imaginary ones
  // gather apart in im, element 1 first and 7 last, and are subtracted in one step at the end.
  static S eight_terms(S sum, const std::vector<factors<S>> &t) {
    R re = sum.re, im = t[1].a.im * t[1].b.im;
    for (const auto &u : t) {
      re = fma(u.a.re, u.b.re, re);
      sum.im = separate(sum, u).im;
    }
    for (const int i : {0, 2, 3, 4, 5, 6}) im = fma(t[i].a.im, t[i].b.im, im);
    sum.re = re + fma(-t[7].a.im, t[7].b.im, -im);
    return sum;
  }

  S complex_plane(const plane &p) const {
    const size_t r = p.size(), e = p[0].size();
    const bool widens = of == c_dint;
    const auto one_by_one = [&](S sum, size_t i) {
      for (; i < r; ++i) {
        for (const auto &t : p[i]) sum = separate(sum, t);
      }
      return sum;
    };
    S sum{};
    if (e == 1) {
      // An odd number of rows starts with row 0 alone, and the others go in pairs: with 5 rows, 0,
      // then 1 and 2, then 3 and 4.
      if (r % 2) sum = whole(p[0][0]);
      if (widens) return one_by_one(sum, r % 2);
      for (size_t i = r % 2; i < r; i += 2) sum = two_terms(sum, p[i][0], p[i + 1][0]);
      return sum;
    }
    if (e == 4 || (e == 2 && how == rows::dense)) {
      std::vector<S> lanes(e);
      for (size_t j = 0; j < e; ++j) {
        size_t i = 0;
        for (; i + 8 <= r; i += 8) {
          std::vector<factors<S>> t;
          for (size_t k = 0; k < 8; ++k) t.push_back(p[i + k][j]);
          lanes[j] = eight_terms(lanes[j], t);
        }
        // The rows behind the last eight go from the end backwards: with 11 rows, 10, 9 and 8.
        // Testing before the decrement lets the unsigned k stop properly at i = 0.
        for (size_t k = r; k-- > i;) lanes[j] = fused(lanes[j], p[k][j]);
      }
      return folded(lanes);
    }
    if (e == 3 && how == rows::dense) {
      for (const row &t : p) sum = separate(plus(sum, plus(whole(t[0]), whole(t[1]))), t[2]);
      return sum;
    }
    if (e < 4 && widens) return one_by_one(sum, 0);
    if (e == 2) {
      for (const row &t : p) sum = two_terms(sum, t[0], t[1]);
      return sum;
    }
    if (e == 3) {
      for (const row &t : p) {
        R re = sum.re;
        for (const auto &u : t) re = fma(u.a.re, u.b.re, re);
        const R im = fma(t[0].a.im, t[0].b.im, t[1].a.im * t[1].b.im);
        for (const auto &u : t) sum.im = separate(sum, u).im;
        sum.re = re + fma(-t[2].a.im, t[2].b.im, -im);
      }
      return sum;
    }
    const row_sum order = widens               ? by_4
                          : of == z            ? half_rounded_by_8
                          : how == rows::dense ? rounded_by_16_4
                                               : rounded_by_4;
    if (e == 64 && how == rows::dense && of != z) {
      std::vector<S> lanes(widens ? 4 : 8);
      for (const row &t : p) {
        // Without widening, lane l takes every eighth term from l on. With it there are four
        // lanes, and lane 0 takes terms 0 and 4, then 8 and 12, and so on. Lanes are kept from row
        // to row and folded only once.
        for (size_t l = 0; l < lanes.size(); ++l) {
          if (widens) {
            for (size_t j = l; j < 64; j += 8) lanes[l] = two_terms(lanes[l], t[j], t[j + 4]);
          } else {
            lanes[l] = eight_terms(lanes[l],
                                   {t[l], t[l + 8], t[l + 16], t[l + 24], t[l + 32], t[l + 40], t[l + 48], t[l + 56]});
          }
        }
      }
      return folded(lanes);
    }
    if (e == 64) {
      row endless;
      for (const row &t : p) endless.insert(endless.end(), t.begin(), t.end());
      return add_in_order<S>(order, endless);
    }
    for (const row &t : p) sum = add_in_order<S>(order, t, sum);
    return sum;
  }

  S add_plane(S sum, const plane &p) const {
    // No rows before or behind the common ones gives an empty plane here, and the functions below
    // would read its first row.
    if (p.empty()) return sum;
    if constexpr (is_complex<S>)
      return plus(sum, complex_plane(p));
    else
      return sum + real_plane(p);
  }

  // The output's rows, and which of them its four have in common: begin to end - 1, or none where begin is -1. They lie
  // behind each other for all positions of the higher dimensions.
  S output(const std::vector<plane> &positions, int64_t begin, int64_t end, bool behind_fours) const {
    S sum{};
    if (begin < 0) {
      if constexpr (is_complex<S>) {
        // Starting from -0.0 keeps the sign of a first addend that is -0.0; starting from +0.0
        // would make it +0.0.
        if (behind_fours) sum = {-0.0, -0.0};
      }
      for (const plane &p : positions) sum = add_plane(sum, p);
      return sum;
    }
    const row_sum joint = how == rows::dense || of == c_dint ? by_lanes<R> : one_by_one;
    // The common rows of all positions come first, then the rows before them, then those behind.
    // In a plane of 4 rows with begin 1 and end 3, that is 1 and 2, then 0, then 3.
    for (const plane &p : positions) {
      for (int64_t i = begin; i < end; ++i) sum = add_in_order<S>(joint, p[i], sum);
    }
    for (const plane &p : positions) sum = add_plane(sum, plane(p.begin(), p.begin() + begin));
    for (const plane &p : positions) sum = add_plane(sum, plane(p.begin() + end, p.end()));
    return sum;
  }
};

template <class T, class S> static void check(const description &what, uint64_t seed, bool zeros) {
  const bool convolves = what.job == CONV_CONVOLUTION;
  const int rank = what.x.rank;
  const guarded<T> x(telling_numbers<T>(what.x.span(), seed, zeros));
  const guarded<T> y(telling_numbers<T>(what.y.span(), seed + 1, zeros));
  guarded<T> z(what.z.span());
  ASSERT_EQ((run<T, S>(what, x, y, z)), 0);

  layout a = what.x, b = what.y;
  std::vector<S> a_elements = widened<S>(elements(a, x.values())), b_elements = widened<S>(elements(b, y.values()));
  // Copies are dense.
  const auto is_packed = [=](const layout &of) {
    // Strides are compared from dimension 1 on, so an operand that is only reversed or repeated
    // along dimension 0 still counts as packed.
    return std::equal(of.stride.begin() + 1, of.stride.begin() + rank, dense(rank, of.size).stride.begin() + 1);
  };
  const int64_t nz = what.z.count();
  if (convolves) {
    if (a.count() > b.count()) {
      std::swap(a, b);
      std::swap(a_elements, b_elements);
    }
    // Reversing the logical order reverses each dimension at once, so from here on the convolution
    // is computed like a correlation. The smaller operand becomes a, and its reversed copy is
    // dense, hence the stride of 1.
    std::reverse(a_elements.begin(), a_elements.end());
    a.stride[0] = 1;
    // With 10 elements in a, 12 outputs and 50 elements in b, 120 exceeds 100 and b is copied if
    // it isn't packed; with 10 outputs it is used in place.
    if (!is_packed(b) && a.count() * nz > 2 * b.count()) b.stride[0] = 1;
  } else if (a.count() * nz >= 2 * b.count() && b.count() * nz >= 2 * a.count()) {
    if (!is_packed(a)) a.stride[0] = 1;
    if (!is_packed(b)) b.stride[0] = 1;
  }
  // Looks at the strides left after copying, and a comes first if both have steps. Strides of -1
  // and 0 count as steps too.
  const rows how = a.stride[0] != 1 ? rows::a_at_steps : b.stride[0] != 1 ? rows::b_at_steps : rows::dense;
  const box_model<S> model{kind_of<T, S>(), how};

  std::vector<T> want;
  for (int64_t k = 0; k < nz; ++k) {
    const numbers output = what.z.index(k);
    numbers shift{}, begin{}, size;
    size.fill(1);
    // The rows of a whose partners exist in b. With a of size 3, b of size 10, start 0 and output
    // 0, a convolution is shifted by -2: rows run from 2 to min(3, 12) - 1 = 2, a single one.
    const auto first_row = [&](int d, int q) {
      return std::max(0, -(what.start[d] - (convolves ? a.size[d] - 1 : 0) + what.decimation[d] * q));
    };
    const auto end_row = [&](int d, int q) {
      const int32_t from = what.start[d] - (convolves ? a.size[d] - 1 : 0) + what.decimation[d] * q;
      return std::min(a.size[d], b.size[d] - from);
    };
    for (int d = 0; d < rank; ++d) {
      shift[d] = what.start[d] - (convolves ? a.size[d] - 1 : 0) + what.decimation[d] * output[d];
      begin[d] = first_row(d, output[d]);
      size[d] = end_row(d, output[d]) - begin[d];
    }
    layout higher{rank, size, {}};
    // With the first two sizes set to 1, the index below steps through the higher dimensions only.
    higher.size[0] = higher.size[1] = 1;
    std::vector<typename box_model<S>::plane> positions;
    for (int64_t i = 0; i < higher.count(); ++i) {
      numbers at = higher.index(i);
      typename box_model<S>::plane plane(size[1]);
      for (at[1] = 0; at[1] < size[1]; ++at[1]) {
        for (at[0] = 0; at[0] < size[0]; ++at[0]) {
          int64_t of_a = 0, of_b = 0;
          // Builds the dense index from the highest dimension down, into the elements in logical
          // order and not into memory; a's size and b's size differ, so each has its own.
          for (int d = rank; d-- > 0;) {
            of_a = of_a * a.size[d] + begin[d] + at[d];
            of_b = of_b * b.size[d] + shift[d] + begin[d] + at[d];
          }
          plane[at[1]].push_back({a_elements[of_a], b_elements[of_b]});
        }
      }
      positions.push_back(plane);
    }
    const int first = output[1] / 4 * 4;
    // Outputs along dimension 1 go in fours: of 6, outputs 0 to 3 form a group and 4 and 5 are
    // behind it.
    const bool behind = first + 4 > what.z.size[1];
    int from = -1, to = -1;
    // The shift grows with the output, so the first of the four has the latest first row and the
    // fourth the earliest end. What lies between is common to all four, and is then counted from
    // this output's own first row.
    if (!behind && first_row(1, first) < end_row(1, first + 3)) {
      from = first_row(1, first) - begin[1];
      to = end_row(1, first + 3) - begin[1];
    }
    want.push_back(as<T>(model.output(positions, from, to, behind)));
  }
  ASSERT_TRUE(same_bits(elements(what.z, z.values()), want));
}

// Chooses a dimension's outputs, at either end of the whole result or somewhere between.
static void choose(random_source &random, description &what, int d, int32_t nz) {
  const int32_t nx = what.x.size[d], all = nx + what.y.size[d] - 1;
  what.z.size[d] = std::min(nz, all);
  // The largest decimation that keeps the last output inside the result: with nx = 3 and ny = 8
  // there are 10 positions, and 4 outputs can be at most 9 / 3 = 3 apart.
  const int32_t reach = (all - 1) / std::max(1, what.z.size[d] - 1);
  what.decimation[d] = random.below(3) ? 1 : 1 + int32_t(random.below(std::max(1, reach)));
  const int32_t last = all - 1 - what.decimation[d] * (what.z.size[d] - 1);
  // The full result starts at 0 for a convolution but at -(nx - 1) for a correlation, which
  // explains the shift. A third of the draws end exactly at the last position.
  what.start[d] =
      (random.below(3) ? int32_t(random.below(last + 1)) : last) - (what.job == CONV_CONVOLUTION ? 0 : nx - 1);
}

TEST(direct_boxes, round_in_order) {
  random_source random(7);
  for (const int n : {1, 2, 3, 4, 5, 8, 9, 17, 40, 63, 64, 65}) {
    for (const int lines : {1, 2, 3, 4, 5, 7, 8, 9, 17}) {
      for (int i = 0; i < 12; ++i) {
        description what;
        what.job = i % 2 ? CONV_CONVOLUTION : CONV_CORRELATION;
        // Rank 3 comes with i = 2 and 8, both correlations, and rank 4 with i = 5 and 11, both
        // convolutions; the others have two dimensions.
        const int rank = i % 6 == 5 ? 4 : i % 3 == 2 ? 3 : 2;
        numbers small, large;
        small.fill(1);
        large.fill(1);
        small[0] = n;
        small[1] = lines;
        const bool is_wide = i % 4 == 3 && n * lines < 320; // so that many outputs have whole rows
        large[0] = n + int32_t(random.below(4)) + (is_wide ? 70 : 0);
        large[1] = lines + int32_t(random.below(6));
        for (int d = 2; d < rank; ++d) {
          small[d] = 1 + int32_t(random.below(3));
          large[d] = 1 + int32_t(random.below(3));
        }
        const bool x_is_small = random.below(2);
        what.x = dense(rank, x_is_small ? small : large);
        what.y = dense(rank, x_is_small ? large : small);
        // Gaps between elements, or between lines; the first dimension backwards; one element for all of it.
        for (layout *operand : {&what.x, &what.y}) {
          // 0, 5 and 6 leave the operand dense.
          const int64_t way = random.below(7);
          if (way == 1) {
            for (int d = 0; d < rank; ++d) operand->stride[d] *= 2;
          } else if (way == 2) {
            for (int d = 1; d < rank; ++d) operand->stride[d] *= 2;
          } else if (way == 3) {
            operand->stride[0] = -1;
          } else if (way == 4) {
            operand->stride[0] = 0;
          }
        }
        what.z.rank = rank;
        for (int d = 0; d < rank; ++d)
          choose(random, what, d, d == 0 ? (is_wide ? 80 : 4) : d == 1 ? 3 + int32_t(random.below(4)) : 2);
        // choose sets sizes only; the strides have to follow once they are all known.
        what.z = dense(rank, what.z.size);
        SCOPED_TRACE(testing::Message() << n << " by " << lines << ", case " << i << ", x stride " << what.x.stride[0]
                                        << " " << what.x.stride[1] << ", y stride " << what.y.stride[0] << " "
                                        << what.y.stride[1]);
        for_each_kind([&](auto t, auto sum) {
          SCOPED_TRACE((kind_of<decltype(t), decltype(sum)>()));
          for (const bool zeros : {false, true}) check<decltype(t), decltype(sum)>(what, i + 1, zeros);
        });
        // A failed assertion ends only check itself, so the loops have to be left here.
        if (testing::Test::HasFatalFailure()) return;
      }
    }
  }
}

} // namespace zelk::test
