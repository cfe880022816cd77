// What a stored line comes to in a product with one vector, or with several that lie side by side, in the lanes of V:
// a sum for its own element of y, or what it adds to elements anywhere. x and y point to the rows of stored column 0.
#pragma once

#include <limits>

#include "rounding/scaling.h"
#include "storage/mv_cases.h"
#include "storage/row_terms.h"

namespace zelk::ZELK_WIDTH {

template <class T> using rows_of_x = dense_columns<const T, layout::row_major>;
template <class T> using rows_of_y = dense_columns<T, layout::row_major>;

// The case that computes the same for T: doubles know no conjugates.
template <class T> constexpr mv_case as_computed(mv_case me) {
  if (std::is_same_v<T, double>) me.conj_own = me.conj_spread = false;
  return me;
}

// ---- the line's own element ----

// Real types have one running sum, single complex ones are of different widths for each case.
template <class T> constexpr row_sum gather_order(mv_case me) {
  const bool all = used_part(me) == part::all;
  if (!is_complex<T>) return {{{4, 1, all}}, {.last_first = true}};
  const bool by_8 =
      std::is_same_v<T, zelk_complex_float> && !all && !me.conj_own && (me.side == mv_side::whole || wide_index);
  const int sums = by_8 ? 8 : 4;
  return {{{sums, sums, all}}, {.rounded = all ? sum_rest::all : 0}};
}

// How the sum meets alpha, and the old y.
template <class T> constexpr scaling_order gather_scaling(mv_case me) {
  return me.unit && std::is_same_v<T, zelk_complex_float> ? scaling_order::alpha_s_y : scaling_order::s_alpha_y;
}

template <class V, class T, mv_case me> ZELK_INLINE V gather_line(const csr_row<T> &row, index_t own, rows_of_x<T> x) {
  using step = std::conditional_t<me.conj_own, conjugated_step, plain_step>;
  const V sum = sum_row<gather_order<T>(me)>(row.begin, row.end,
                                             column_terms<V, used_part(me), T, layout::row_major, step>{row, x, own});
  return me.unit ? sum + load<V>(x.element(own, 0)) : sum;
}

// The diagonal alone: y := alpha·d·x + beta·y for `count` vectors. Of several diagonal entries the first one counts.
template <class T, mv_case me>
ZELK_INLINE void scale_line(const csr_row<T> &row, index_t own, int64_t count, T alpha, const T *x, T beta, T *y) {
  if constexpr (me.unit) {
    each_register<T>(0, count, [=]<class V>(V, int64_t k) {
      put_sum<scaling_order::y_alpha_s>(alpha, load<V>(x + k), beta, y + k);
    });
    return;
  }
  // Single precision computes conjugated values in double.
  using W = std::conditional_t<!me.conj_own, T, double_of<T>>;
  int64_t p = row.begin;
  while (p < row.end && row.columns[p] != own) ++p;
  if (p >= row.end) return scale_all(count, beta, y);
  const W value = as<W>(row.value(p)), by = times(as<W>(alpha), me.conj_own ? conjugate(value) : value);
  for (int64_t k = 0; k < count; ++k) {
    unaligned<T> &to = anywhere(y)[k];
    const W product = times(by, as<W>(load<T>(x + k)));
    if (is_zero(beta))
      to = as<T>(product);
    else if constexpr (std::is_same_v<W, T>)
      store(&to, plain_step::add<T, false>(to_register(product), to_register(beta), load<element_register<T>>(&to)));
    else
      to = as<T>(plus(product, as<W>(times<T>(beta, to))));
  }
}

// ---- elements anywhere ----

template <class V, class T> ZELK_INLINE V load_value(const csr_row<T> &row, int64_t p) {
  if constexpr (sizeof(V) == sizeof(T))
    return load<V>(row.values + p);
  else
    return broadcast_element<V>(row.value(p));
}

template <class T, class V> ZELK_INLINE V add_spread(mv_case me, V y, V value, V x) {
  return me.conj_spread ? conjugated_step::add<T, false>(y, value, x) : plain_step::add<T, false>(y, x, value);
}

template <class V, class T>
ZELK_INLINE void scatter_line(mv_case me, const csr_row<T> &row, index_t own, rows_of_x<T> x, rows_of_y<T> y) {
  using limits = std::numeric_limits<index_t>;
  const V own_x = load<V>(x.element(own, 0));
  // The columns in use: a branch that asks where the diagonal is would guess wrong in every row of a whole matrix.
  const index_t first = me.side == mv_side::upper ? own : limits::min();
  const index_t last = me.side == mv_side::lower ? own : limits::max();
  for (int64_t p = row.begin; p < row.end; ++p) {
    const index_t column = row.columns[p];
    if (column < first || column > last || (me.unit && column == own)) continue;
    T *const to = y.element(column, 0);
    store(to, add_spread<T>(me, load<V>(to), load_value<V>(row, p), own_x));
  }
  T *const to = y.element(own, 0);
  if (me.unit) store(to, load<V>(to) + own_x);
}

// The diagonal of a Hermitian matrix is real.
template <class V, class T>
ZELK_INLINE void mirror_line(mv_case me, const csr_row<T> &row, index_t own, rows_of_x<T> x, rows_of_y<T> y) {
  const V own_x = load<V>(x.element(own, 0));
  // Turned round, columns above the diagonal come before it, too: one comparison serves both triangles.
  const index_t turn = me.side == mv_side::lower ? 0 : -1;
  V sum{};
  const auto add_own = [&](V value, V other) __attribute__((always_inline)) {
    sum =
        me.conj_own ? conjugated_step::add<T, false>(sum, value, other) : plain_step::add<T, false>(sum, value, other);
  };
  for (int64_t p = row.begin; p < row.end; ++p) {
    const index_t column = row.columns[p];
    const V value = load_value<V>(row, p);
    if ((column ^ turn) < (own ^ turn)) {
      T *const to = y.element(column, 0);
      store(to, me.conj_spread ? conjugated_step::add<T, false>(load<V>(to), value, own_x)
                               : add_whole_product<T>(load<V>(to), own_x, value));
      add_own(value, load<V>(x.element(column, 0)));
    } else if (!me.unit && column == own) {
      if (me.conj_own == me.conj_spread) {
        add_own(value, own_x);
      } else if constexpr (is_complex<T>) {
        sum = fma(real_parts(value), own_x, sum);
      } else {
        sum = fma(value, own_x, sum);
      }
    }
  }
  T *const to = y.element(own, 0);
  const V old = load<V>(to);
  if (!me.unit)
    store(to, old + sum);
  else if (std::is_same_v<T, zelk_complex_float>)
    store(to, (old + sum) + own_x);
  else
    store(to, old + (sum + own_x));
}

} // namespace zelk::ZELK_WIDTH
