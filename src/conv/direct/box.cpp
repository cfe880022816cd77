// Direct sums in several dimensions. Rows of terms lie along the first dimension, fours of outputs along the second.
// The rows that all four have are summed side by side, position after position in the higher dimensions; the others, or
// all rows of an output that stands alone, are summed as planes, one for each position.
#include "conv/copy.h"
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
  ZELK_INLINE conv_term<S> term(int64_t i, int64_t j) const { return {row_of_a(i)[j], row_of_b(i)[j]}; }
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

template <class T, class S, conv_rows how> struct plane_sums {
  using plane = conv_plane<T, S, how>;
  static constexpr bool dense = how == conv_rows::dense, widens = !std::is_same_v<T, S>;

  // Whole rows in some order; add(sum, i, rounded) adds row i.
  template <row_sum order, class V = S, class Add> static ZELK_INLINE V add_rows(const plane &p, const Add &add) {
    return sum_row<order>(0, p.rows, one_at_a_time<V>(add));
  }

  // ---- real elements ----

  // The first n terms of a row, one by one.
  template <int n> static ZELK_INLINE auto in_turn(const plane &p) {
    return [&p](S &sum, int64_t i, bool rounded) {
      for (int j = 0; j < n; ++j) {
        const auto [a, b] = p.term(i, j);
        sum = rounded ? sum + a * b : fma(a, b, sum);
      }
    };
  }
  // A sum for each of n columns. They meet in halves.
  template <int n> static S columns(const plane &p) {
    using V = reg<S, n>;
    const V sums = add_rows<running_eights, V>(p, [&](V &sum, int64_t i, bool rounded) {
      const V a = p.row_of_a(i).template take<V>(0), b = p.row_of_b(i).template take<V>(0);
      sum = rounded ? sum + a * b : fma(a, b, sum);
    });
    if constexpr (n == 1)
      return sums;
    else if constexpr (n == 2)
      return sums[0] + sums[1];
    else
      return (sums[0] + sums[2]) + (sums[1] + sums[3]);
  }
  static S few_real(const plane &p) {
    constexpr row_sum pairs = widens ? one_by_one : running;
    switch (p.length) {
    case 1:
      return widens ? add_rows<one_by_one>(p, in_turn<1>(p)) : columns<1>(p);
    case 2:
      if constexpr (dense) return columns<2>(p);
      return add_rows<pairs>(p, in_turn<2>(p));
    case 3:
      if constexpr (!dense) return add_rows<rounded_pairs>(p, in_turn<3>(p));
      return add_rows<one_by_one>(p, [&](S &sum, int64_t i, bool) {
        const auto [a0, b0] = p.term(i, 0);
        const auto [a1, b1] = p.term(i, 1);
        const auto [a2, b2] = p.term(i, 2);
        sum = (sum + (a0 * b0 + a1 * b1)) + a2 * b2;
      });
    default:
      if constexpr (dense || widens) return columns<4>(p);
      return add_rows<rounded_one_by_one>(p, in_turn<4>(p));
    }
  }

  // ---- complex elements ----

  static S few_complex(const plane &p) {
    switch (p.length) {
    case 1: {
      const int64_t odd = p.rows % 2;
      S sum = odd ? times(p.term(0, 0).b, p.term(0, 0).a) : S{};
      for (int64_t i = odd; i < p.rows; i += 2) sum = add_pair(sum, p.term(i, 0), p.term(i + 1, 0));
      return sum;
    }
    case 2:
      if constexpr (dense) return complex_columns<2>(p);
      break;
    case 3:
      if constexpr (dense) {
        S sum{};
        for (int64_t i = 0; i < p.rows; ++i) {
          const auto [a0, b0] = p.term(i, 0);
          const auto [a1, b1] = p.term(i, 1);
          sum = add(plus(sum, plus(times(b0, a0), times(b1, a1))), p.term(i, 2));
        }
        return sum;
      }
      break;
    case 4:
      return complex_columns<4>(p);
    }
    S sum{};
    for (int64_t i = 0; i < p.rows; ++i) {
      sum = p.length == 2 ? add_pair(sum, p.term(i, 0), p.term(i, 1))
                          : add_three(sum, p.term(i, 0), p.term(i, 1), p.term(i, 2));
    }
    return sum;
  }
  static ZELK_INLINE S add(S sum, conv_term<S> t) { return plain_step::add<S, true>(sum, t.a, t.b); }
  static ZELK_INLINE S add_pair(S sum, conv_term<S> s, conv_term<S> t) {
    return widens ? add(add(sum, s), t) : add_two_terms(sum, s, t);
  }
  static S add_three(S sum, conv_term<S> s, conv_term<S> t, conv_term<S> u) {
    const S all = add(add(add(sum, s), t), u);
    if (widens) return all;
    const auto re = fma(u.a.re, u.b.re, fma(t.a.re, t.b.re, fma(s.a.re, s.b.re, sum.re)));
    return {re + fma(-u.a.im, u.b.im, -fma(s.a.im, s.b.im, t.a.im * t.b.im)), all.im};
  }
  // Eight rows at a time, then the others from the last one back.
  template <int n> static S complex_columns(const plane &p) {
    S sums[n] = {};
    for (int j = 0; j < n; ++j) {
      int64_t i = 0;
      for (; i + 8 <= p.rows; i += 8) sums[j] = add_eight_terms(sums[j], [&](int r) { return p.term(i + r, j); });
      for (int64_t r = p.rows - 1; r >= i; --r) {
        const auto [a, b] = p.term(r, j);
        sums[j] = plain_step::add<S, false>(sums[j], a, b);
      }
    }
    return folded(sums);
  }
  // Rows of sixty-four without gaps.
  static S long_lanes(const plane &p) {
    constexpr int count = widens ? 4 : 8;
    S sums[count] = {};
    for (int64_t i = 0; i < p.rows; ++i) {
      for (int l = 0; l < count; ++l) {
        if constexpr (widens) {
          for (int j = l; j < 64; j += 8) sums[l] = add_two_terms(sums[l], p.term(i, j), p.term(i, j + 4));
        } else {
          sums[l] = add_eight_terms(sums[l], [&](int j) { return p.term(i, l + 8 * j); });
        }
      }
    }
    return folded(sums);
  }

  static S sum(const plane &p) {
    if (p.length <= 4) {
      if constexpr (is_complex<T>)
        return few_complex(p);
      else
        return few_real(p);
    }
    constexpr row_sum order = row_order<T, S, how>();
    if constexpr (dense || widens || is_complex<T>) {
      if (p.length == endless) {
        if constexpr (dense && std::is_same_v<T, zelk_complex_float>) return long_lanes(p);
        const endless_row<typename plane::A> a{p.row_of_a(0), p.a_line};
        const endless_row<typename plane::B> b{p.row_of_b(0), p.b_line};
        return to_element<S>(sum_row<order>(0, p.rows * endless, products_of(a, b)));
      }
    }
    element_register<S> sum{};
    for (int64_t i = 0; i < p.rows; ++i)
      sum = sum_row<order>(0, p.length, products_of(p.row_of_a(i), p.row_of_b(i)), sum);
    return to_element<S>(sum);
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

  // Calls body(plane) for the window's rows at every position in the higher dimensions.
  template <class Body> ZELK_INLINE void each_position(const conv_window &w, const Body &body) const {
    plane p{a.at(w.begin),         b.at(w.from),         a.step[1], b.step[1], a.step[0], b.step[0],
            w.end[1] - w.begin[1], w.end[0] - w.begin[0]};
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

  // Rows begin to end - 1 of a, added to a sum plane by plane.
  S add_planes(S sum, conv_window w, int64_t begin, int64_t end) const {
    w.from[1] += begin - w.begin[1];
    w.begin[1] = begin;
    w.end[1] = end;
    if (begin < end) each_position(w, [&](const plane &p) { sum = plus(sum, plane_sums<T, S, how>::sum(p)); });
    return sum;
  }

  // -0 leaves the first plane as it is.
  S one_output(const conv_window &w) const {
    S start{};
    if constexpr (is_complex<T>) start = {-0.0, -0.0};
    return add_planes(start, w, w.begin[1], w.end[1]);
  }

  // Outputs k to k + 3 of the second dimension.
  void four_outputs(conv_window w, int64_t k, S (&results)[4]) const {
    conv_window each[4] = {w, w, w, w};
    for (int q = 0; q < 4; ++q) clip(each[q], 1, k + q);
    const int64_t begin = each[0].begin[1], end = each[3].end[1];
    if (begin >= end) {
      for (int q = 0; q < 4; ++q) results[q] = add_planes({}, each[q], each[q].begin[1], each[q].end[1]);
      return;
    }
    using terms = four_rows_of_terms<typename plane::A, typename plane::B>;
    w = each[0];
    w.end[1] = end;
    typename terms::S sums{};
    const int64_t apart = step[1] * b.step[1];
    each_position(w, [&](const plane &p) {
      for (int64_t i = 0; i < p.rows; ++i) {
        terms row{p.row_of_a(i), {}};
        for (int q = 0; q < 4; ++q) row.b[q] = {p.row_of_b(i).at + q * apart, p.b_step};
        sums = sum_row<joint_row_order<T, S, how>()>(0, p.length, row, sums);
      }
    });
    for (int q = 0; q < 4; ++q) {
      const S lower = add_planes(to_element<S>(sums.of[q]), each[q], each[q].begin[1], begin);
      results[q] = add_planes(lower, each[q], end, each[q].end[1]);
    }
  }

  // Outputs of the plane at `index`.
  void run_plane(int64_t *index) const {
    conv_window w;
    for (int d = 2; d < most_dimensions; ++d) clip(w, d, index[d]);
    T *const first = z.at(index);
    const auto put = [&](int64_t i, int64_t j, S value) {
      anywhere(first)[i * z.step[0] + j * z.step[1]] = as<T>(value);
    };
    int64_t j = 0;
    for (; j + 4 <= z.size[1]; j += 4) {
      for (int64_t i = 0; i < z.size[0]; ++i) {
        S results[4];
        clip(w, 0, i);
        four_outputs(w, j, results);
        for (int q = 0; q < 4; ++q) put(i, j + q, results[q]);
      }
    }
    for (; j < z.size[1]; ++j) {
      clip(w, 1, j);
      for (int64_t i = 0; i < z.size[0]; ++i) {
        clip(w, 0, i);
        put(i, j, one_output(w));
      }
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
