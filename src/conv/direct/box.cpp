// Direct sums in several dimensions. Rows of terms lie along the first dimension, fours of outputs along the second.
// The rows that all four have are summed side by side, position after position in the higher dimensions; the others, or
// all rows of an output that stands alone, are summed as planes, one for each position.
#include "conv/copy.h"
#include "conv/direct/lanes.h"
#include "conv/direct/sums.h"

namespace zelk {

// Some rows of both operands, `length` terms each.
template <class T, class S, conv_rows how> struct conv_plane {
  using A = conv_a<T, S, how>;
  using B = conv_b<T, S, how>;
  const T *a, *b;
  int64_t a_line, b_line, a_step, b_step;
  int64_t rows, length;

  ZELK_INLINE A row_of_a(int64_t i) const { return {a + i * a_line, a_step}; }
  ZELK_INLINE B row_of_b(int64_t i) const { return {b + i * b_line, b_step}; }
  // Term j of row i, of one output or for those that follow each other.
  template <class N> ZELK_INLINE conv_term<N> term(int64_t i, int64_t j) const {
    return {repeat_element<N>(a + i * a_line + j * a_step), load_outputs<N>(b + i * b_line + j * b_step)};
  }
};

// A row of exactly this length goes on in the next one.
static constexpr int endless = 64;
template <class Row> struct endless_row {
  using element = typename Row::element;
  Row first;
  int64_t line;
  template <class V> ZELK_INLINE V take(int64_t i) const {
    const Row row{first.at + i / endless * line, first.step};
    return row.template take<V>(i % endless);
  }
};

// Sums of planes: N is S, or the sums of many outputs.
template <class T, class S, conv_rows how, class N> struct plane_sums {
  using plane = conv_plane<T, S, how>;
  static constexpr bool dense = how == conv_rows::dense, widens = !std::is_same_v<T, S>;

  // Whole rows in some order; add(sum, i, rounded) adds row i.
  template <row_sum order, class V = N, class Add> static ZELK_INLINE V add_rows(const plane &p, const Add &add) {
    return sum_row<order>(0, p.rows, one_at_a_time<V>(add));
  }
  static ZELK_INLINE conv_term<N> term(const plane &p, int64_t i, int64_t j) { return p.template term<N>(i, j); }
  static ZELK_INLINE N add(N sum, conv_term<N> t, bool rounded = true) {
    return rounded ? plain_step::add<N, true>(sum, t.a, t.b) : plain_step::add<N, false>(sum, t.a, t.b);
  }

  // ---- real elements ----

  // The first n terms of a row, one by one.
  template <int n> static ZELK_INLINE auto in_turn(const plane &p) {
    return [&p](N &sum, int64_t i, bool rounded) {
      for (int j = 0; j < n; ++j) sum = add(sum, term(p, i, j), rounded);
    };
  }
  // A sum for each of n columns. They meet in halves.
  template <int n> static N columns(const plane &p) {
    using all = abreast<N, n>;
    const all sums = add_rows<running_eights, all>(p, [&p](all &sum, int64_t i, bool rounded) {
      unrolled<n>([&]<int j>() { sum.of[j] = add(sum.of[j], term(p, i, j), rounded); });
    });
    if constexpr (n == 1)
      return sums.of[0];
    else if constexpr (n == 2)
      return sums.of[0] + sums.of[1];
    else
      return (sums.of[0] + sums.of[2]) + (sums.of[1] + sums.of[3]);
  }
  static N few_real(const plane &p) {
    constexpr row_sum pairs = widens ? one_by_one : running;
    switch (p.length) {
    case 1:
      return widens ? add_rows<one_by_one>(p, in_turn<1>(p)) : columns<1>(p);
    case 2:
      if constexpr (dense) return columns<2>(p);
      return add_rows<pairs>(p, in_turn<2>(p));
    case 3:
      if constexpr (!dense) return add_rows<rounded_pairs>(p, in_turn<3>(p));
      return add_rows<one_by_one>(p, [&p](N &sum, int64_t i, bool) {
        const auto [a0, b0] = term(p, i, 0);
        const auto [a1, b1] = term(p, i, 1);
        sum = add(sum + (a0 * b0 + a1 * b1), term(p, i, 2));
      });
    default:
      if constexpr (dense || widens) return columns<4>(p);
      return add_rows<rounded_one_by_one>(p, in_turn<4>(p));
    }
  }

  // ---- complex elements ----

  static N few_complex(const plane &p) {
    switch (p.length) {
    case 1: {
      const int64_t odd = p.rows % 2;
      N sum = odd ? times(term(p, 0, 0).b, term(p, 0, 0).a) : N{};
      for (int64_t i = odd; i < p.rows; i += 2) sum = add_pair(sum, term(p, i, 0), term(p, i + 1, 0));
      return sum;
    }
    case 2:
      if constexpr (dense) return complex_columns<2>(p);
      break;
    case 3:
      if constexpr (dense) {
        N sum{};
        for (int64_t i = 0; i < p.rows; ++i) {
          const auto [a0, b0] = term(p, i, 0);
          const auto [a1, b1] = term(p, i, 1);
          sum = add(plus(sum, plus(times(b0, a0), times(b1, a1))), term(p, i, 2));
        }
        return sum;
      }
      break;
    case 4:
      return complex_columns<4>(p);
    }
    N sum{};
    for (int64_t i = 0; i < p.rows; ++i) {
      sum = p.length == 2 ? add_pair(sum, term(p, i, 0), term(p, i, 1))
                          : add_three(sum, term(p, i, 0), term(p, i, 1), term(p, i, 2));
    }
    return sum;
  }
  static ZELK_INLINE N add_pair(N sum, conv_term<N> s, conv_term<N> t) {
    return widens ? add(add(sum, s), t) : add_two_terms(sum, s, t);
  }
  static N add_three(N sum, conv_term<N> s, conv_term<N> t, conv_term<N> u) {
    const N all = add(add(add(sum, s), t), u);
    if (widens) return all;
    const auto re = fma(u.a.re, u.b.re, fma(t.a.re, t.b.re, fma(s.a.re, s.b.re, sum.re)));
    return {re + fma(-u.a.im, u.b.im, -fma(s.a.im, s.b.im, t.a.im * t.b.im)), all.im};
  }
  // Eight rows at a time, then the others from the last one back.
  template <int n> static N complex_columns(const plane &p) {
    N sums[n] = {};
    for (int j = 0; j < n; ++j) {
      int64_t i = 0;
      for (; i + 8 <= p.rows; i += 8) sums[j] = add_eight_terms(sums[j], [&](int r) { return term(p, i + r, j); });
      for (int64_t r = p.rows - 1; r >= i; --r) sums[j] = add(sums[j], term(p, r, j), false);
    }
    return folded(sums);
  }
  // Rows of sixty-four without gaps.
  static N long_lanes(const plane &p) {
    constexpr int count = widens ? 4 : 8;
    N sums[count] = {};
    for (int64_t i = 0; i < p.rows; ++i) {
      for (int l = 0; l < count; ++l) {
        if constexpr (widens) {
          for (int j = l; j < 64; j += 8) sums[l] = add_two_terms(sums[l], term(p, i, j), term(p, i, j + 4));
        } else {
          sums[l] = add_eight_terms(sums[l], [&](int j) { return term(p, i, l + 8 * j); });
        }
      }
    }
    return folded(sums);
  }

  // ---- rows of any length ----

  template <row_sum order> static N long_rows(const plane &p) {
    const bool is_endless = p.length == endless && (dense || widens || is_complex<T>);
    if constexpr (!is_one_output<N>) {
      const auto rows = [&p](int64_t begin, int64_t end, N sum) {
        const auto terms = one_at_a_time<N>([&p, begin](N &to, int64_t j, bool rounded) {
          to = add(to, term(p, begin + (p.length == endless ? j / endless : 0), p.length == endless ? j % endless : j),
                   rounded);
        });
        return sum_row<order>(0, (end - begin) * p.length, terms, sum);
      };
      if (is_endless) return rows(0, p.rows, N{});
      N sum{};
      for (int64_t i = 0; i < p.rows; ++i) sum = rows(i, i + 1, sum);
      return sum;
    } else {
      if (is_endless) {
        const endless_row<typename plane::A> a{p.row_of_a(0), p.a_line};
        const endless_row<typename plane::B> b{p.row_of_b(0), p.b_line};
        return to_element<S>(sum_row<order>(0, p.rows * endless, products_of(a, b)));
      }
      element_register<S> sum{};
      for (int64_t i = 0; i < p.rows; ++i)
        sum = sum_row<order>(0, p.length, products_of(p.row_of_a(i), p.row_of_b(i)), sum);
      return to_element<S>(sum);
    }
  }

  static N sum(const plane &p) {
    if constexpr (is_complex<T>) {
      if (p.length <= 4) return few_complex(p);
      if (dense && p.length == endless && sizeof(T) == 8) return long_lanes(p);
    } else {
      if (p.length <= 4) return few_real(p);
    }
    return long_rows<row_order<T, S, how>()>(p);
  }
};

// The terms of an output: elements begin to end - 1 of a in every dimension, with those of b from `from` on.
struct conv_window {
  int64_t begin[most_dimensions], end[most_dimensions], from[most_dimensions];
};

template <class T, class S, conv_rows how> struct box_sums {
  using plane = conv_plane<T, S, how>;
  int rank;
  conv_box<const T> a, b;
  conv_box<T> z;
  int64_t offset[most_dimensions], step[most_dimensions];

  void clip(conv_window &w, int d, int64_t k) const {
    const int64_t shift = offset[d] + step[d] * k;
    w.begin[d] = std::max<int64_t>(0, -shift);
    w.end[d] = std::min(a.size[d], b.size[d] - shift);
    w.from[d] = shift + w.begin[d];
  }

  plane first_plane(const conv_window &w) const {
    return {a.at(w.begin),         b.at(w.from),         a.step[1], b.step[1], a.step[0], b.step[0],
            w.end[1] - w.begin[1], w.end[0] - w.begin[0]};
  }
  // Calls body(plane) for the window's rows at every position in the higher dimensions.
  template <class Body> ZELK_INLINE void each_position(plane p, const conv_window &w, const Body &body) const {
    if (rank == 2) return body(p);
    int64_t index[most_dimensions];
    std::copy_n(w.begin, most_dimensions, index);
    for (int d = 2;; d = 2) {
      body(p);
      for (; d < rank; ++d) {
        p.a += a.step[d];
        p.b += b.step[d];
        if (++index[d] < w.end[d]) break;
        p.a -= (w.end[d] - w.begin[d]) * a.step[d];
        p.b -= (w.end[d] - w.begin[d]) * b.step[d];
        index[d] = w.begin[d];
      }
      if (d >= rank) return;
    }
  }

  // Rows begin to end - 1 of a, added to a sum plane by plane. With N for many outputs, the window is the first one's.
  template <class N> N add_planes(N sum, const conv_window &window, int64_t begin, int64_t end) const {
    if (begin >= end) return sum;
    conv_window w = window;
    w.from[1] += begin - w.begin[1];
    w.begin[1] = begin;
    w.end[1] = end;
    each_position(first_plane(w), w, [&](const plane &p) { sum = plus(sum, plane_sums<T, S, how, N>::sum(p)); });
    return sum;
  }
  // An output behind the last four. -0 leaves the first plane as it is.
  template <class N> N one_output(const conv_window &w) const {
    N start{};
    if constexpr (is_complex<T>) {
      const T minus_zero = {-0.0, -0.0};
      start = repeat_element<N>(&minus_zero);
    }
    return add_planes(start, w, w.begin[1], w.end[1]);
  }

  // What four outputs have in common along the second dimension.
  struct four_windows {
    conv_window each[4], joint;
    bool has_joint;
  };
  four_windows clip_four(const conv_window &w, int64_t k) const {
    four_windows all{{w, w, w, w}, {}, false};
    for (int q = 0; q < 4; ++q) clip(all.each[q], 1, k + q);
    all.joint = all.each[0];
    all.joint.end[1] = all.each[3].end[1];
    all.has_joint = all.joint.begin[1] < all.joint.end[1];
    return all;
  }
  // The q-th output's own rows, added to the sum of the joint ones.
  template <class N> N add_own_rows(N sum, const four_windows &w, const conv_window &own) const {
    if (!w.has_joint) return add_planes(N{}, own, own.begin[1], own.end[1]);
    return add_planes(add_planes(sum, own, own.begin[1], w.joint.begin[1]), own, w.joint.end[1], own.end[1]);
  }

  // Outputs k to k + 3 of the second dimension.
  void four_outputs(const conv_window &window, int64_t k, S (&results)[4]) const {
    using terms = four_rows_of_terms<typename plane::A, typename plane::B>;
    const four_windows w = clip_four(window, k);
    const int64_t apart = step[1] * b.step[1];
    typename terms::S sums{};
    if (w.has_joint) {
      each_position(first_plane(w.joint), w.joint, [&](const plane &p) {
        for (int64_t i = 0; i < p.rows; ++i) {
          terms row{p.row_of_a(i), {}};
          for (int q = 0; q < 4; ++q) row.b[q] = {p.row_of_b(i).at + q * apart, p.b_step};
          sums = sum_row<joint_row_order<T, S, how>()>(0, p.length, row, sums);
        }
      });
    }
    for (int q = 0; q < 4; ++q) results[q] = add_own_rows(to_element<S>(sums.of[q]), w, w.each[q]);
  }

  // The same for many outputs that follow each other along the first dimension, all of them with whole rows.
  using numbers = lane_sums<S>;
  static constexpr int w = lane_count<S>, many = is_complex<T> ? 1 : 2;
  bool fours_in_lanes(const conv_window &window, int64_t k, int64_t outputs, T *to) const {
    constexpr int size = many * w;
    if (outputs < size) return false;
    four_windows all = clip_four(window, k);
    const plane first = first_plane(all.joint);
    const int64_t apart = step[1] * b.step[1], from = window.from[0];
    for (int64_t i = 0; i < outputs; i = next_tile(i, size, outputs)) {
      abreast<numbers, many> sums[4] = {};
      if (all.has_joint) {
        plane start = first;
        start.b += i;
        each_position(
            start, all.joint, [&](const plane &p) __attribute__((always_inline)) {
              for (int64_t row = 0; row < p.rows; ++row)
                add_row(sums, p.a + row * p.a_line, p.b + row * p.b_line, apart, p.length);
            });
      }
#pragma GCC unroll 4
      for (int q = 0; q < 4; ++q) {
        conv_window &own = all.each[q];
        const bool has_own = !all.has_joint || own.begin[1] < all.joint.begin[1] || own.end[1] > all.joint.end[1];
#pragma GCC unroll 2
        for (int r = 0; r < many; ++r) {
          numbers sum = sums[q].of[r];
          if (has_own) {
            own.from[0] = from + i + r * w;
            sum = add_own_rows(sum, all, own);
          }
          store_outputs(to + (i + r * w) * z.step[0] + q * z.step[1], z.step[0], sum);
        }
      }
    }
    return true;
  }
  bool outputs_in_lanes(conv_window window, int64_t outputs, T *to) const {
    if (outputs < w) return false;
    const int64_t from = window.from[0];
    for (int64_t i = 0; i < outputs; i = next_tile(i, w, outputs)) {
      window.from[0] = from + i;
      store_outputs(to + i * z.step[0], z.step[0], one_output<numbers>(window));
    }
    return true;
  }

  // Outputs of the plane at `index`.
  void run_plane(int64_t *index) const {
    conv_window window;
    for (int d = 2; d < most_dimensions; ++d) clip(window, d, index[d]);
    T *const first = z.at(index);
    // Outputs whose rows of terms are whole. Long rows are faster by themselves.
    constexpr int64_t most_in_lanes = 32;
    const int64_t inner = std::max<int64_t>(0, -offset[0]);
    int64_t inner_end = std::min(z.size[0], b.size[0] - a.size[0] - offset[0] + 1);
    if (how != conv_rows::dense || step[0] != 1 || a.size[0] >= most_in_lanes) inner_end = inner;

    for (int64_t j = 0; j < z.size[1];) {
      const bool is_four = j + 4 <= z.size[1];
      T *const line = first + j * z.step[1];
      if (!is_four) clip(window, 1, j);
      for (int64_t i = 0; i < z.size[0]; ++i) {
        clip(window, 0, i);
        if constexpr (how == conv_rows::dense) {
          T *const to = line + i * z.step[0];
          if (i == inner &&
              (is_four ? fours_in_lanes(window, j, inner_end - i, to) : outputs_in_lanes(window, inner_end - i, to))) {
            i = inner_end - 1;
            continue;
          }
        }
        S results[4];
        if (is_four)
          four_outputs(window, j, results);
        else
          results[0] = one_output<S>(window);
        for (int q = 0; q < (is_four ? 4 : 1); ++q) anywhere(line)[i * z.step[0] + q * z.step[1]] = as<T>(results[q]);
      }
      j += is_four ? 4 : 1;
    }
  }

  void run() const {
    int64_t index[most_dimensions] = {};
    for (int d = 0; d < most_dimensions;) {
      run_plane(index);
      for (d = 2; d < most_dimensions && ++index[d] == z.size[d]; ++d) index[d] = 0;
    }
  }
};

template <class T, class S>
static void sum_up(const conv_problem &p, const conv_box<const T> &a, const conv_box<const T> &b, bool reversed) {
  const auto run = [&]<conv_rows how>(std::integral_constant<conv_rows, how>) {
    box_sums<T, S, how> sums{p.rank, a, b, box_of<T>(p.z, p.rank), {}, {}};
    for (int d = 0; d < most_dimensions; ++d) {
      const bool is_there = d < p.rank;
      sums.offset[d] = is_there ? p.start[d] - (reversed ? a.size[d] - 1 : 0) : 0;
      sums.step[d] = is_there ? p.decimation[d] : 1;
    }
    sums.run();
  };
  if (a.step[0] != 1)
    run(std::integral_constant<conv_rows, conv_rows::a_at_steps>{});
  else if (b.step[0] != 1)
    run(std::integral_constant<conv_rows, conv_rows::b_at_steps>{});
  else
    run(std::integral_constant<conv_rows, conv_rows::dense>{});
}

template <class T, class S> int32_t conv_box_direct(const conv_problem &p) {
  if (const int32_t status = check_box(p, 2)) return status;
  conv_box<const T> x = box_of<const T>(p.x, p.rank), y = box_of<const T>(p.y, p.rank);
  work<T> x_copy, y_copy;
  const double nz = double(box_of<T>(p.z, p.rank).count());
  if (p.convolves) {
    if (x.count() > y.count()) std::swap(x, y);
    if (!copy_dense(x_copy, x, true)) return CONV_NO_MEMORY;
    if (!y.is_dense(p.rank) && x.count() * nz > 2.0 * y.count() && !copy_dense(y_copy, y)) return CONV_NO_MEMORY;
  } else if (x.count() * nz >= 2.0 * y.count() && y.count() * nz >= 2.0 * x.count()) {
    if (!x.is_dense(p.rank) && !copy_dense(x_copy, x)) return CONV_NO_MEMORY;
    if (!y.is_dense(p.rank) && !copy_dense(y_copy, y)) return CONV_NO_MEMORY;
  }
  sum_up<T, S>(p, x, y, p.convolves);
  return CONV_OK;
}

template int32_t conv_box_direct<float, float>(const conv_problem &);
template int32_t conv_box_direct<double, double>(const conv_problem &);
template int32_t conv_box_direct<zelk_complex_float, zelk_complex_float>(const conv_problem &);
template int32_t conv_box_direct<zelk_complex_double, zelk_complex_double>(const conv_problem &);
template int32_t conv_box_direct<float, double>(const conv_problem &);
template int32_t conv_box_direct<zelk_complex_float, zelk_complex_double>(const conv_problem &);

} // namespace zelk
