// The diagonal blocks of triangular matrices. Their lines are worked from the diagonal on, as runs of elements that lie
// beside each other or a line apart.
#pragma once

#include "simd/unrolled.h"
#include "sparse/blocks/conjugated_lines.h"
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

// Elements i, i + 1 ... of y, as many as V holds, get all that reaches them, line by line down to their own. Ones come
// last.
template <bool conjugates, bool unit, class T, class V, class RunAt>
static ZELK_INLINE V add_lines_above(V sum, int64_t i, int64_t size, const RunAt &run_at, const T *x) {
  using step =
      std::conditional_t<conjugates, conjugated_line_step,
                         std::conditional_t<unit && std::is_same_v<T, zelk_complex_float>, exchanged_step, plain_step>>;
  constexpr int count = lanes<V> / parts<T>;
  const auto add = [&](int64_t k, auto rounded) {
    return step::template add<T, rounded>(sum, run_at(k, i).template take<V>(0), broadcast_from<V>(x + k));
  };
  if constexpr (count == 1) {
    for (int64_t k = 0; k < i + !unit; ++k) {
      // The last n mod 4 complex elements of a run have a conjugated step of their own.
      const bool is_last = conjugates && is_complex<T> && i >= size - (size - k - unit) % 4;
      sum = is_last ? add(k, std::true_type{}) : add(k, std::false_type{});
    }
  } else {
    for (int64_t k = 0; k < i; ++k) sum = add(k, std::false_type{});
    unrolled<count>([&]<int l>() __attribute__((always_inline)) {
      sum = pick_lanes<lanes<V>, [](int i) { return i / parts<T> < l + unit ? i : i + lanes<V>; }>(
          sum, add(i + l, std::false_type{}));
    });
  }
  return unit ? sum + load<V>(x + i) : sum;
}

// run_at(k, i) are line k's elements from element i on.
template <bool conjugates, bool unit, class T, class RunAt>
static void add_runs(int64_t size, bool by_dots, const RunAt &run_at, const T *x, T *y) {
  using E = element_register<T>;
  if (by_dots) {
    for (int64_t k = 0; k < size; ++k) {
      const int64_t from = k + unit;
      const E own = unit ? load<E>(y + k) + load<E>(x + k) : load<E>(y + k);
      store(y + k, add_dot<T, conjugates, unit>(own, run_at(k, from), x + from, size - from));
    }
    return;
  }
  const auto add = [=]<class V>(V, int64_t i) {
    store(y + i, add_lines_above<conjugates, unit>(load<V>(y + i), i, size, run_at, x));
  };
  const int64_t alike = conjugates && is_complex<T> ? std::max<int64_t>(0, size - 3) : size;
  plain_lines::each_width<T>(0, alike, add);
  for (int64_t i = alike; i < size; ++i) add(E{}, i);
}

// y := y + op(triangle)·x, where the diagonal may count as ones.
template <bool conjugates, class T>
static void add_triangle(const block_mv_job<T> &job, const T *block, const T *x, T *y) {
  const int64_t size = job.a.size;
  const bool lower = job.me.side == mv_side::lower, by_dots = (job.me.form == mv_form::gather) != lower;
  const auto walk = [=](const auto &run_at) {
    if (job.me.unit)
      add_runs<conjugates, true>(size, by_dots, run_at, x, y);
    else
      add_runs<conjugates, false>(size, by_dots, run_at, x, y);
  };
  if (lower == job.a.column_major)
    walk([=](int64_t k, int64_t i) { return in_a_row<T>{block + k * size + i}; });
  else
    walk([=](int64_t k, int64_t i) { return at_steps<T>{block + i * size + k, size}; });
}

} // namespace zelk::ZELK_WIDTH
