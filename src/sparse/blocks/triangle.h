// The diagonal blocks of triangular matrices. Their lines are worked from the diagonal on, as runs of elements that lie
// beside each other or a line apart.
#pragma once

#include "sparse/blocks/job.h"

namespace zelk::ZELK_WIDTH {

// For runs of double complex elements beside a diagonal of ones: four sums with rounded products, then whole products.
struct rounded_then_whole_step {
  static constexpr row_sum order{{{4, 4, true}}};

  template <class T, bool rounded, class V> static ZELK_INLINE V add(V sum, V a, V x) {
    if constexpr (rounded)
      return difference_step<true>::add<T, true>(sum, a, x);
    else
      return add_whole_product<T>(sum, conjugate<T>(a), x);
  }
};

// The plain step with its factors exchanged: products with the real part of a come first.
struct exchanged_step {
  template <class T, bool rounded, class V> static ZELK_INLINE V add(V sum, V a, V x) {
    return plain_step::add<T, rounded>(sum, x, a);
  }
};

// sum + run · x
template <class T, bool conjugates, bool unit, class Run>
static ZELK_INLINE element_register<T> add_dot(element_register<T> sum, Run run, const T *x, int64_t n) {
  constexpr bool has_gaps = !std::is_same_v<Run, in_a_row<T>>;
  const in_a_row<T> xs{x};
  if constexpr (!conjugates || std::is_same_v<T, double>) {
    constexpr row_sum order = !has_gaps ? plain_lines::order<T>() : is_complex<T> ? rounded_by_4 : folded_blocks<T>;
    return sum_row<order>(0, n, products_of(run, xs), sum);
  } else if constexpr (std::is_same_v<T, float>) {
    constexpr row_sum order = has_gaps ? row_sum{{{16, 16}}} : by_4;
    return sum_row<order>(0, n, products_of<conjugated_line_step>(run, xs), sum);
  } else if constexpr (std::is_same_v<T, zelk_complex_float>) {
    return sum_row<conjugated_lines::by_4_then_whole>(0, n, products_of<conjugated_line_step>(run, xs), sum);
  } else if constexpr (unit) {
    return sum_row<rounded_then_whole_step::order>(0, n, products_of<rounded_then_whole_step>(run, xs), sum);
  } else {
    return sum_row<rounded_by_4>(0, n, products_of<difference_step<true>>(run, xs), sum);
  }
}

// y := y + run · x
template <class T, bool conjugates, bool unit, class Run>
static ZELK_INLINE void update(Run run, T x, int64_t n, T *y) {
  using step =
      std::conditional_t<conjugates, conjugated_line_step,
                         std::conditional_t<unit && std::is_same_v<T, zelk_complex_float>, exchanged_step, plain_step>>;
  const int64_t straight = conjugates && is_complex<T> ? n / 4 * 4 : n;
  const auto add = [=]<bool rounded, class V>(V, int64_t i, std::bool_constant<rounded>) {
    store(y + i, step::template add<T, rounded>(load<V>(y + i), run.template take<V>(i), broadcast_element<V>(x)));
  };
  plain_lines::each_width<T>(0, straight, [=]<class V>(V v, int64_t i) { add(v, i, std::false_type{}); });
  for (int64_t i = straight; i < n; ++i) add(element_register<T>{}, i, std::true_type{});
}

// y := y + op(triangle)·x. Ones on the diagonal add x itself, each right before its line.
template <bool conjugates, class T>
static void add_triangle(const block_mv_job<T> &job, const T *block, const T *x, T *y) {
  const int64_t size = job.a.size;
  const bool lower = job.me.side == mv_side::lower, by_dots = (job.me.form == mv_form::gather) != lower;
  const auto work = [=]<bool unit>(const auto &run_at, std::bool_constant<unit>) {
    for (int64_t k = 0; k < size; ++k) {
      const int64_t from = k + unit;
      if (unit) store(y + k, load<element_register<T>>(y + k) + load<element_register<T>>(x + k));
      if (by_dots)
        store(y + k,
              add_dot<T, conjugates, unit>(load<element_register<T>>(y + k), run_at(k, from), x + from, size - from));
      else
        update<T, conjugates, unit>(run_at(k, from), load<T>(x + k), size - from, y + from);
    }
  };
  const auto walk = [=](const auto &run_at) {
    if (job.me.unit)
      work(run_at, std::true_type{});
    else
      work(run_at, std::false_type{});
  };
  if (lower == job.a.column_major)
    walk([=](int64_t k, int64_t from) { return in_a_row<T>{block + k * size + from}; });
  else
    walk([=](int64_t k, int64_t from) { return at_steps<T>{block + from * size + k, size}; });
}

} // namespace zelk::ZELK_WIDTH
