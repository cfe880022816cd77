// Direct sums in one dimension, to the last bit.
#include "tests/conv/models.h"

namespace zelk::test {

// Predicts each output of a one-dimensional direct sum with scalar formulas and compares it with
// the library's result bit by bit. The test draws sizes, strides, starts and decimations; check
// runs the task, brings both jobs into the form of a correlation and asks line_model for the same
// outputs. The model handles outputs in groups of four: terms common to a group are summed by
// joint, those before and after them as head and tail. Groups without common terms and outputs
// left over at the end have places of their own, because the same terms can round differently
// there.
enum class place { head, tail, in_four, last_in_four, behind_fours };

template <class S> struct line_model {
  kind of;
  bool convolves, dense;
  using terms = std::vector<factors<S>>;

  S joint(const terms &t) const {
    static const row_sum in_rows[] = {by_8, by_4, by_4, by_8, by_4, by_4};
    static const row_sum conv_steps[] = {by_4, by_4, by_4, by_8, by_4, by_4};
    static const row_sum corr_steps[] = {one_by_one, one_by_one, by_4, by_8, by_4, by_4};
    // The kind is the column, so the tables must keep the order of the enum kind. The job matters
    // only when an operand is read with a stride.
    return add_in_order<S>((dense ? in_rows : convolves ? conv_steps : corr_steps)[of], t);
  }

  S real_single(const terms &t, place at) const {
    const size_t n = t.size();
    std::vector<S> p;
    for (const auto &term : t) p.push_back(whole(term));
    // Adding to 0 turns a product of -0 into +0; the other kinds keep its sign.
    if (n == 1) return of == s_dint ? 0 + p[0] : p[0];
    const bool whole_window = at != place::head && at != place::tail;
    const bool widened_pairs =
        of == s_dint && (convolves ? at == place::last_in_four || at == place::behind_fours : whole_window);
    if (n == 4 && (dense || widened_pairs)) return (p[0] + p[2]) + (p[1] + p[3]);
    if (n <= 4) {
      // Without gaps the first two products are rounded separately, with strides only the first.
      // Three strided terms thus take one rounded product and two fused steps.
      S sum = dense ? p[0] + p[1] : fused(p[0], t[1]);
      for (size_t i = 2; i < n; ++i) sum = fused(sum, t[i]);
      return sum;
    }
    static const row_sum in_rows[] = {quarters_32_8, quarters_16_4, quarters_16_4};
    static const row_sum conv_steps[] = {folded_by_8, folded_pairs, folded_pairs};
    if (dense) return add_in_order<S>(in_rows[of], t);
    if (convolves) return add_in_order<S>(conv_steps[of], t);
    return add_in_order<S>(of == s_dint && whole_window ? by_4 : running_eights, t);
  }

  // Two or three terms read at steps: all products but one are fused.
  S entwined(const terms &t) const {
    const auto [a0, b0] = t[0];
    const auto [a1, b1] = t[1];
    S sum;
    sum.im = a0.re * b0.im;
    sum.im = fma(a0.im, b0.re, sum.im);
    sum.im = fma(a1.im, b1.re, sum.im);
    sum.im = fma(a1.re, b1.im, sum.im);
    if (t.size() == 2) {
      sum.re = fma(-a0.im, b0.im, -(a1.im * b1.im));
      sum.re = fma(a1.re, b1.re, sum.re);
      sum.re = fma(a0.re, b0.re, sum.re);
      return sum;
    }
    const auto [a2, b2] = t[2];
    sum.im = fma(a2.re, b2.im, fma(a2.im, b2.re, sum.im));
    sum.re = fma(a0.im, b0.im, a1.im * b1.im);
    // The sum is negated after it was rounded, unlike with two terms. If the first two products
    // cancel, as 1 and -1 do, this passes on -0 where the other way gives +0.
    sum.re = fma(-a2.im, b2.im, -sum.re);
    for (const int i : {1, 0, 2}) sum.re = fma(t[i].a.re, t[i].b.re, sum.re);
    return sum;
  }

  // Sixty-four terms without gaps.
  S long_single(const terms &t) const {
    std::vector<S> lanes;
    for (int l = 0; l < 8; ++l) {
      terms own;
      for (int i = l; i < 64; i += 8) own.push_back(t[i]);
      auto im = own[1].a.im * own[1].b.im;
      for (const int i : {0, 2, 3, 4, 5, 6}) im = fma(own[i].a.im, own[i].b.im, im);
      S sum = whole(own[0]);
      // Both forms round alike and differ only in the sign of a zero left by cancelling products.
      sum.re = convolves ? fma(-own[7].a.im, own[7].b.im, -im) : -fma(own[7].a.im, own[7].b.im, im);
      for (const int i : {1, 0, 2, 3, 4, 5, 6, 7}) sum.re = fma(own[i].a.re, own[i].b.re, sum.re);
      for (int i = 1; i < 8; ++i) sum.im = fused(sum, own[i]).im;
      lanes.push_back(sum);
    }
    for (size_t half = 4; half > 0; half /= 2) {
      for (size_t l = 0; l < half; ++l) lanes[l] = plus(lanes[l], lanes[l + half]);
    }
    return lanes[0];
  }
  S long_single_widened(const terms &t) const {
    S lanes[4] = {};
    for (int i = 0; i < 64; i += 8) {
      for (int l = 0; l < 4; ++l) {
        const auto [a, b] = t[i + l];
        const auto [e, f] = t[i + l + 4];
        S &sum = lanes[l];
        sum.re = (sum.re + a.re * b.re) + e.re * f.re;
        // The two imaginary products are joined before they meet the sum; adding them one by one
        // would round differently.
        sum.re = sum.re + (-(a.im * b.im) - e.im * f.im);
        sum.im = separate(separate(sum, t[i + l]), t[i + l + 4]).im;
      }
    }
    return plus(plus(lanes[0], lanes[2]), plus(lanes[1], lanes[3]));
  }

  S complex_single(const terms &t, place at) const {
    const size_t n = t.size();
    std::vector<S> p;
    for (const auto &term : t) p.push_back(whole(term));
    if (n == 1) return p[0];
    if (n == 4 && !(of == c_dint && convolves)) return plus(plus(p[0], p[2]), plus(p[1], p[3]));
    if (n < 4 && of == c_dint) {
      if (!convolves && !dense) return n == 2 ? separate(p[0], t[1]) : separate(separate(p[0], t[1]), t[2]);
      const S two = plus(p[0], p[1]);
      if (n == 2) return two;
      S three = separate(two, t[2]);
      // Here the last product is rounded as a whole before it is added, while the real part still
      // takes its two halves in turn.
      if (convolves && at != place::behind_fours) three.im = two.im + p[2].im;
      return three;
    }
    if (n < 4) {
      const bool is_entwined = !dense && (of == c || !convolves || at == place::tail);
      if (is_entwined) return entwined(t);
      return n == 2 ? plus(p[0], p[1]) : fused(plus(p[0], p[1]), t[2]);
    }
    if (of == c_dint) return n == 64 && dense ? long_single_widened(t) : add_in_order<S>(by_4, t);
    if (of == z) return add_in_order<S>(half_rounded_by_8, t);
    if (!dense) return add_in_order<S>(convolves ? rounded_by_8 : rounded_by_4, t);
    return n == 64 ? long_single(t) : add_in_order<S>(rounded_by_16_4, t);
  }

  S single(const terms &t, place at) const {
    if (t.empty()) return {};
    if constexpr (is_complex<S>)
      return complex_single(t, at);
    else
      return real_single(t, at);
  }

  // z[k] = sum of a[m] * b[offset + step * k + m].
  std::vector<S> outputs(const std::vector<S> &a, const std::vector<S> &b, int64_t offset, int64_t step, int nz) const {
    const int64_t na = int64_t(a.size()), nb = int64_t(b.size());
    // The two bounds keep m inside a and the index into b inside b. As k grows both can only fall,
    // so a group shares the terms from begin of its first output to end of its last.
    const auto begin = [=](int k) { return std::max<int64_t>(0, -(offset + step * k)); };
    const auto end = [=](int k) { return std::min(na, nb - (offset + step * k)); };
    const auto part = [&](int k, int64_t from, int64_t to) {
      terms all;
      for (int64_t m = from; m < to; ++m) all.push_back({a[m], b[offset + step * k + m]});
      return all;
    };
    std::vector<S> all;
    for (int k = 0; k < nz; ++k) {
      const int first = k / 4 * 4;
      if (first + 4 > nz) {
        all.push_back(single(part(k, begin(k), end(k)), place::behind_fours));
      } else if (begin(first) >= end(first + 3)) {
        all.push_back(single(part(k, begin(k), end(k)), k % 4 == 3 ? place::last_in_four : place::in_four));
      } else {
        const int64_t from = begin(first), to = end(first + 3);
        // With 5 terms in a, a long b, offset -4 and step 1, output 0 has only m = 4 and output 3
        // has m = 1 to 4. The group shares m = 4, and output 3 gets 1 to 3 as its head. Even an
        // empty head or tail is added, as its +0 changes a sum of -0.
        const S head = single(part(k, begin(k), from), place::head), tail = single(part(k, to, end(k)), place::tail);
        all.push_back(plus(tail, plus(head, joint(part(k, from, to)))));
      }
    }
    return all;
  }
};

template <class T, class S> static void check(const description &what, uint64_t seed, bool zeros) {
  const bool convolves = what.job == CONV_CONVOLUTION;
  const guarded<T> x(telling_numbers<T>(what.x.span(), seed, zeros));
  const guarded<T> y(telling_numbers<T>(what.y.span(), seed + 1, zeros));
  guarded<T> z(what.z.span());
  ASSERT_EQ((run<T, S>(what, x, y, z)), 0);

  std::vector<S> a = widened<S>(elements(what.x, x.values())), b = widened<S>(elements(what.y, y.values()));
  int32_t a_stride = what.x.stride[0], b_stride = what.y.stride[0];
  const uint32_t nz = what.z.size[0];
  if (convolves) {
    if (a.size() > b.size()) {
      std::swap(a, b);
      std::swap(a_stride, b_stride);
    }
    std::reverse(a.begin(), a.end());
    // From here on a stride of 1 means that the operand is copied without gaps before it is
    // summed. The model needs this limit exactly, since it decides which formulas apply.
    if (a.size() * nz > 2 * b.size()) b_stride = 1;
    a_stride = 1;
  } else if (a.size() * nz >= 2 * b.size() && b.size() * nz >= 2 * a.size()) {
    a_stride = b_stride = 1;
  }
  const line_model<S> model{kind_of<T, S>(), convolves, a_stride == 1 && b_stride == 1};
  // Reversing a turns the convolution into a correlation that starts a.size() - 1 earlier: with 3
  // elements and start 0, only the last of the reversed a meets b[0].
  const int64_t offset = what.start[0] - (convolves ? int64_t(a.size()) - 1 : 0);
  std::vector<T> want;
  for (const S &sum : model.outputs(a, b, offset, what.decimation[0], int(nz))) want.push_back(as<T>(sum));
  ASSERT_TRUE(same_bits(elements(what.z, z.values()), want));
}

static layout line(int32_t size, int32_t stride) {
  layout all;
  all.size[0] = size;
  all.stride[0] = stride;
  return all;
}

TEST(direct_lines, round_in_order) {
  random_source random(5);
  for (const int n : {1, 2, 3, 4, 5, 7, 8, 9, 15, 16, 17, 31, 32, 33, 63, 64, 65, 107}) {
    for (const int nz : {1, 2, 3, 4, 5, 7, 8, 11, 30, 150}) {
      for (int i = 0; i < 24; ++i) {
        description what;
        what.job = i % 2 ? CONV_CONVOLUTION : CONV_CORRELATION;
        const int32_t strides[] = {1, 1, 1, 2, -1, 0};
        // The other operand is of the same length, somewhat longer, or too long to be copied.
        const int32_t other = i % 3 == 0 ? n : i % 3 == 1 ? n + 2 + int32_t(random.below(2 * n + nz)) : n * nz + 9;
        const int32_t nx = i % 4 < 2 ? n : other, ny = i % 4 < 2 ? other : n;
        what.x = line(nx, strides[random.below(6)]);
        what.y = line(ny, strides[random.below(6)]);
        const int32_t all = nx + ny - 1;
        // The largest decimation that keeps the last output in range. Two lines of 5 have 9
        // outputs, so 4 of them allow 8 / 3 = 2, and the start may then be 0 to 2.
        const int32_t outputs = std::min(nz, all), reach = (all - 1) / std::max(1, outputs - 1);
        what.decimation[0] = random.below(2) ? 1 : 1 + int32_t(random.below(std::max(1, reach)));
        what.z = line(outputs, random.below(3) ? 1 : -2);
        const int32_t last = all - 1 - what.decimation[0] * (outputs - 1);
        const int32_t starts[] = {0, last, int32_t(random.below(last + 1)), std::min(n - 1, last)};
        what.start[0] = starts[random.below(4)] - (what.job == CONV_CONVOLUTION ? 0 : nx - 1);
        SCOPED_TRACE(testing::Message() << "job " << what.job << ", x " << nx << " by " << what.x.stride[0] << ", y "
                                        << ny << " by " << what.y.stride[0] << ", z " << outputs << ", start "
                                        << what.start[0] << ", decimation " << what.decimation[0]);
        for_each_kind([&](auto t, auto sum) {
          SCOPED_TRACE((kind_of<decltype(t), decltype(sum)>()));
          for (const bool zeros : {false, true}) check<decltype(t), decltype(sum)>(what, i + 1, zeros);
        });
        // An ASSERT in check leaves only check, so the test has to stop itself.
        if (testing::Test::HasFatalFailure()) return;
      }
    }
  }
}

} // namespace zelk::test
