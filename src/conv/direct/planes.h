// Sums of planes, several rows of terms: what an output has for itself at one position in the higher dimensions. Rows
// of one to four terms, and of sixty-four, have orders of their own.
#pragma once

#include "conv/direct/lanes.h"
#include "conv/direct/sums.h"
#include "simd/unrolled.h"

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
    return {spread<N>(load<T>(a + i * a_line + j * a_step)), load_lanes<N>(b + i * b_line + j * b_step)};
  }
};

// A row of exactly this length goes on in the next one.
inline constexpr int endless = 64;
template <class Row> struct endless_row {
  using element = typename Row::element;
  Row first;
  int64_t line;
  template <class V> ZELK_INLINE V take(int64_t i) const {
    const Row row{first.at + i / endless * line, first.step};
    return row.template take<V>(i % endless);
  }
};

// Sums of planes. N holds the sum of an output, or those of many that follow each other and have dense rows.
template <class T, class S, conv_rows how, class N> struct plane_sums {
  using plane = conv_plane<T, S, how>;
  static constexpr bool dense = how == conv_rows::dense, widens = !std::is_same_v<T, S>;
  static constexpr bool has_one_output = lanes<N> == 1;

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

  static ZELK_INLINE N to_number(element_register<S> sum) {
    if constexpr (is_complex<T>)
      return {sum[0], sum[1]};
    else
      return sum;
  }
  template <row_sum order> static N long_rows(const plane &p) {
    if constexpr (!has_one_output) {
      if (p.length == endless) {
        const auto terms = one_at_a_time<N>(
            [&p](N &to, int64_t j, bool rounded) { to = add(to, term(p, j / endless, j % endless), rounded); });
        return sum_row<order>(0, p.rows * endless, terms);
      }
      N sum{};
      for (int64_t i = 0; i < p.rows; ++i) {
        const auto terms =
            one_at_a_time<N>([&p, i](N &to, int64_t j, bool rounded) { to = add(to, term(p, i, j), rounded); });
        sum = sum_row<order>(0, p.length, terms, sum);
      }
      return sum;
    } else if (p.length == endless && (dense || widens || is_complex<T>)) {
      const endless_row<typename plane::A> a{p.row_of_a(0), p.a_line};
      const endless_row<typename plane::B> b{p.row_of_b(0), p.b_line};
      return to_number(sum_row<order>(0, p.rows * endless, products_of(a, b)));
    } else {
      element_register<S> sum{};
      for (int64_t i = 0; i < p.rows; ++i)
        sum = sum_row<order>(0, p.length, products_of(p.row_of_a(i), p.row_of_b(i)), sum);
      return to_number(sum);
    }
  }

  static N sum(const plane &p) {
    if constexpr (is_complex<T>) {
      if (p.length <= 4) return few_complex(p);
      if constexpr (dense && sizeof(T) == 8) {
        if (p.length == endless) return long_lanes(p);
      }
    } else {
      if (p.length <= 4) return few_real(p);
    }
    return long_rows<conv_row_order<T, S, how>()>(p);
  }
};

} // namespace zelk
