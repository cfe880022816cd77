// Direct sums in one dimension. Outputs go in fours. The terms that all four have are summed side by side; what an
// output has before and behind them, its head and its tail, are sums of their own.
#include "conv/copy.h"
#include "conv/direct/lanes.h"
#include "conv/direct/sums.h"

namespace zelk {

// Where a sum that stands alone occurs: that decides how short ones round.
enum class conv_place {
  // The order counts: few and single compare places with <= and >=, so the two edges come first,
  // and the last of a four stands behind the other three.
  head,
  tail,
  in_four,      // all terms of an output whose four has none in common
  last_in_four, // the same for the last of them
  behind_fours
};

// run cuts the outputs into fours. Whole windows without gaps go to in_lanes, sums that stand
// alone to single, which leaves short ones to few. T is what is read and stored, S what is added
// up. Without `dense`, b is read at steps, and so is a, except in convolutions.
template <class T, class S, bool dense, bool convolves> struct line_sums {
  // Convolutions have a in a buffer of their own.
  using A = conv_row<T, S, dense || convolves>;
  using B = conv_row<T, S, dense>;
  static constexpr bool widens = !std::is_same_v<T, S>;

  static ZELK_INLINE S product(A a, B b, int i) { return times(b[i], a[i]); }
  static ZELK_INLINE S add(S sum, A a, B b, int i) { return plain_step::add<S, false>(sum, a[i], b[i]); }

  // Up to four terms.
  static S few(A a, B b, int n, conv_place place) {
    const S first = product(a, b, 0);
    if constexpr (!is_complex<S>) {
      if (n == 1) return widens ? 0 + first : first;
      // Four real terms add up as (0 + 2) + (1 + 3) or one after the other. Without gaps it is the
      // pairs; at steps only widened sums have them, those of convolutions just for the last of a
      // four and behind the fours.
      const bool in_pairs =
          dense || (widens && (convolves ? place >= conv_place::last_in_four : place >= conv_place::in_four));
      if (n == 4 && in_pairs) return (first + product(a, b, 2)) + (product(a, b, 1) + product(a, b, 3));
      S sum = dense ? first + product(a, b, 1) : add(first, a, b, 1);
      for (int i = 2; i < n; ++i) sum = add(sum, a, b, i);
      return sum;
    } else {
      if (n == 1) return first;
      if (n == 4) return plus(plus(first, product(a, b, 2)), plus(product(a, b, 1), product(a, b, 3)));
      if (!widens && !dense && (sizeof(T) == 8 || !convolves || place == conv_place::tail)) return entwined(a, b, n);
      const bool one_by_one = widens && !dense && !convolves;
      S sum = one_by_one ? add(first, a, b, 1) : plus(first, product(a, b, 1));
      if (n == 2) return sum;
      const S all = add(sum, a, b, 2);
      const bool adds_whole = widens && convolves && place != conv_place::behind_fours;
      return {all.re, adds_whole ? sum.im + product(a, b, 2).im : all.im};
    }
  }

  // Two or three complex terms, all products but one fused.
  static S entwined(A a, B b, int n) {
    const S a0 = a[0], a1 = a[1], b0 = b[0], b1 = b[1];
    S sum;
    sum.im = fma(b1.im, a1.re, fma(b1.re, a1.im, fma(b0.re, a0.im, b0.im * a0.re)));
    if (n == 2) {
      sum.re = fma(b0.re, a0.re, fma(b1.re, a1.re, fma(-a0.im, b0.im, -(b1.im * a1.im))));
      return sum;
    }
    const S a2 = a[2], b2 = b[2];
    const auto im = fma(-a2.im, b2.im, -fma(a0.im, b0.im, b1.im * a1.im));
    return {fma(b2.re, a2.re, fma(b0.re, a0.re, fma(b1.re, a1.re, im))), fma(b2.im, a2.re, fma(b2.re, a2.im, sum.im))};
  }

  // Sixty-four complex terms without gaps.
  static S sixty_four(A a, B b) {
    const auto term = [=](int i) { return conv_term<S>{a[i], b[i]}; };
    if constexpr (widens) {
      S lanes[4] = {};
      for (int i = 0; i < 64; i += 8) {
        for (int l = 0; l < 4; ++l) lanes[l] = add_two_terms(lanes[l], term(i + l), term(i + l + 4));
      }
      return folded(lanes);
    } else {
      S lanes[8];
      for (int l = 0; l < 8; ++l) {
        const auto in_lane = [=](int i) { return term(l + 8 * i); };
        const auto [a7, b7] = in_lane(7);
        const auto most = seven_imaginary_products<S>(in_lane);
        // Both forms round alike but can differ in the sign of a zero: if the last product cancels
        // `most` exactly, the first one gives 0, the other one -0.
        S sum = {convolves ? fma(-a7.im, b7.im, -most) : -fma(a7.im, b7.im, most), 0};
        for (const int i : {1, 0, 2, 3, 4, 5, 6, 7}) sum.re = fma(in_lane(i).a.re, in_lane(i).b.re, sum.re);
        sum.im = product(a, b, l).im;
        for (int i = 1; i < 8; ++i) sum.im = add(sum, a, b, l + 8 * i).im;
        lanes[l] = sum;
      }
      return folded(lanes);
    }
  }

  // Expects at least one term, as few forms the first product unconditionally. Four terms count as
  // short, except in widened complex convolutions, where they are added by_4 like longer rows.
  static S single(A a, B b, int64_t n, conv_place place) {
    constexpr bool four_in_lanes = widens && is_complex<T> && convolves;
    if (n < 4 || (n == 4 && !four_in_lanes)) return few(a, b, int(n), place);
    if constexpr (is_complex<T> && dense && sizeof(T) == 8) {
      if (n == 64) return sixty_four(a, b);
    }
    const auto terms = products_of(a, b);
    if constexpr (dense) return to_element<S>(sum_row<dense_order<T, S>()>(0, n, terms));
    // The place matters to widened real correlations alone: their heads and tails go in
    // running_eights, the others by_4. Otherwise both calls name the same order.
    if (place <= conv_place::tail)
      return to_element<S>(sum_row<line_order_at_steps<T, S, convolves, true>()>(0, n, terms));
    return to_element<S>(sum_row<line_order_at_steps<T, S, convolves, false>()>(0, n, terms));
  }

  // Outputs that follow each other and have whole windows, in tiles of so many registers. False if they are too few.
  template <int many, bool is_short>
  static bool in_lanes(const T *a, int64_t na, const T *b, int64_t outputs, T *to, int64_t step) {
    constexpr int w = lanes<lane_sums<S>>, size = many * w;
    // Nothing is stored before this test, so a caller that gets false can still compute these
    // outputs in another way.
    if (outputs < size) return false;
    // The last tile moves back to end with the outputs. With tiles of 32 and 40 outputs they begin
    // at 0 and 8, and outputs 8 to 31 are computed and stored twice, from the same terms.
    for (int64_t k = 0; k < outputs; k = next_tile(k, size, outputs)) {
      abreast<lane_sums<S>, many> sums[1] = {};
      add_row<is_short>(sums, a, b + k, 0, na);
#pragma GCC unroll 8
      for (int r = 0; r < many; ++r) {
        // Other outputs add their heads and tails, and even if these are 0, make 0 of -0. That is all that remains of
        // negative products too small for S, which widened ones never are.
        const auto sum = widens ? sums[0].of[r] : plus(lane_sums<S>{}, sums[0].of[r]);
        store_outputs(to + (k + r * w) * step, step, sum);
      }
    }
    return true;
  }
  static bool in_lanes(const T *a, int64_t na, const T *b, int64_t outputs, T *to, int64_t step) {
    constexpr int most = is_complex<T> ? 4 : 8, some = !is_complex<T> ? 4 : sizeof(S) == 8 ? 3 : 1;
    // Rows shorter than a register are added term by term. Outputs too few for a large tile go by
    // single registers, and if they don't fill even one, run computes them in fours.
    if (na < lanes<lane_sums<S>>)
      return in_lanes<most, true>(a, na, b, outputs, to, step) || in_lanes<1, true>(a, na, b, outputs, to, step);
    if constexpr (!is_complex<T>) {
      if (na >= 64) return in_lanes<7, false>(a, na, b, outputs, to, step);
    }
    return in_lanes<some, false>(a, na, b, outputs, to, step) || in_lanes<1, false>(a, na, b, outputs, to, step);
  }

  // z[k] = sum of a[m] * b[offset + step * k + m] over all m for which both exist.
  static void run(const conv_box<const T> &a, const conv_box<const T> &b, const conv_box<T> &z, int64_t offset,
                  int64_t step) {
    // from moves by the step even where take ignores it, so a row that counts as dense must come
    // with a step of 1.
    const A all_a{a.first, a.step[0]};
    const B all_b{b.first, b.step[0]};
    const int64_t na = a.size[0], nb = b.size[0], outputs = z.size[0];
    // Both bounds follow from 0 <= m < na and 0 <= offset + step * k + m < nb. With na = 3, nb =
    // 5, offset = -2 and step = 1, output 0 has just m = 2, output 2 has all three terms, and
    // output 6 just m = 0.
    const auto first_term = [=](int64_t k) { return std::max<int64_t>(0, -(offset + step * k)); };
    const auto end_of_terms = [=](int64_t k) { return std::min(na, nb - (offset + step * k)); };
    const auto sum = [=](int64_t k, int64_t begin, int64_t end, conv_place place) {
      return begin < end ? single(all_a.from(begin), all_b.from(offset + step * k + begin), end - begin, place) : S{};
    };
    const auto put = [=](int64_t k, S value) { anywhere(z.first)[k * z.step[0]] = as<T>(value); };

    // Fours with whole windows.
    const int64_t inner = (std::max<int64_t>(0, -offset) + 3) / 4 * 4;
    const int64_t inner_end = std::min(outputs, nb - na - offset + 1) / 4 * 4;

    int64_t k = 0;
    for (; k + 4 <= outputs; k += 4) {
      if constexpr (dense) {
        if (k == inner && inner < inner_end && step == 1 &&
            in_lanes(a.first, na, b.first + offset + k, inner_end - k, z.first + k * z.step[0], z.step[0])) {
          // The loop's own k += 4 then leads to inner_end, a multiple of 4, where the ordinary
          // fours go on.
          k = inner_end - 4;
          continue;
        }
      }
      // With a step above 0, the first output of a four begins last and the fourth one ends first,
      // so the terms between these bounds exist for all four.
      const int64_t begin = first_term(k), end = end_of_terms(k + 3);
      S results[4];
      if (begin >= end) {
        for (int q = 0; q < 4; ++q)
          results[q] = sum(k + q, first_term(k + q), end_of_terms(k + q),
                           q == 3 ? conv_place::last_in_four : conv_place::in_four);
      } else {
        four_rows_of_terms<A, B> terms{all_a.from(begin), {}};
        for (int q = 0; q < 4; ++q) terms.b[q] = all_b.from(offset + step * (k + q) + begin);
        const auto joint = sum_row<joint_line_order<T, S, dense, convolves>()>(0, end - begin, terms);
        for (int q = 0; q < 4; ++q) {
          const S head = sum(k + q, first_term(k + q), begin, conv_place::head);
          const S tail = sum(k + q, end, end_of_terms(k + q), conv_place::tail);
          results[q] = plus(tail, plus(head, to_element<S>(joint.of[q])));
        }
      }
      for (int q = 0; q < 4; ++q) put(k + q, results[q]);
    }
    for (; k < outputs; ++k) put(k, sum(k, first_term(k), end_of_terms(k), conv_place::behind_fours));
  }
};

template <class T, class S> int32_t conv_line_direct(const conv_problem &p) {
  if (const int32_t status = check_line(p)) return status;
  conv_box<const T> x = box_of<const T>(p.x, 1), y = box_of<const T>(p.y, 1);
  const conv_box<T> z = box_of<T>(p.z, 1);
  work<T> x_copy, y_copy;
  const int64_t start = p.start[0], step = p.decimation[0];
  // Whether a copy pays. The products wrap.
  const uint32_t nz = uint32_t(z.size[0]);
  // 65536 elements and 65536 outputs wrap to 0, which counts as too little work for a copy. The
  // choice also decides between dense sums and those at steps, and so how results round.
  const auto work_on = [=](const conv_box<const T> &line) { return uint32_t(line.size[0]) * nz; };
  const auto twice = [](const conv_box<const T> &line) { return uint32_t(line.size[0]) * 2; };
  if (p.convolves) {
    if (x.size[0] > y.size[0]) std::swap(x, y);
    if (!copy_dense(x_copy, x, true)) return CONV_NO_MEMORY;
    if (y.step[0] != 1 && work_on(x) > twice(y) && !copy_dense(y_copy, y)) return CONV_NO_MEMORY;
    // a is x from its end: with 3 elements and start 0 the offset is -2, and output 0 has its only
    // term at m = 2, which is x[0] * y[0].
    const int64_t offset = start - x.size[0] + 1;
    if (y.step[0] == 1)
      line_sums<T, S, true, true>::run(x, y, z, offset, step);
    else
      line_sums<T, S, false, true>::run(x, y, z, offset, step);
    return CONV_OK;
  }
  // Both operands have to be worth it, or neither is copied. With 10 and 100 elements, 91 outputs
  // are enough, as 910 >= 200 and 9100 >= 20; 10 outputs aren't, as 100 < 200.
  if (work_on(x) >= twice(y) && work_on(y) >= twice(x)) {
    if (x.step[0] != 1 && !copy_dense(x_copy, x)) return CONV_NO_MEMORY;
    if (y.step[0] != 1 && !copy_dense(y_copy, y)) return CONV_NO_MEMORY;
  }
  if (x.step[0] == 1 && y.step[0] == 1)
    line_sums<T, S, true, false>::run(x, y, z, start, step);
  else
    line_sums<T, S, false, false>::run(x, y, z, start, step);
  return CONV_OK;
}

// The template is defined in this source file, so the tables in exec.cpp link only with pairs that
// are listed here.
template int32_t conv_line_direct<float, float>(const conv_problem &);
template int32_t conv_line_direct<double, double>(const conv_problem &);
template int32_t conv_line_direct<zelk_complex_float, zelk_complex_float>(const conv_problem &);
template int32_t conv_line_direct<zelk_complex_double, zelk_complex_double>(const conv_problem &);
template int32_t conv_line_direct<float, double>(const conv_problem &);
template int32_t conv_line_direct<zelk_complex_float, zelk_complex_double>(const conv_problem &);

} // namespace zelk
