// What a stored line adds to elements of y anywhere: those of one vector, or of several that lie side by side, in the
// lanes of V. x and y point to the rows of stored column 0.
#pragma once

#include "rounding/steps.h"
#include "sparse/mv/cases.h"
#include "storage/row_terms.h"

namespace zelk::ZELK_WIDTH {

template <class T> using rows_of_x = dense_columns<const T, layout::row_major>;
template <class T> using rows_of_y = dense_columns<T, layout::row_major>;

// Whether a case uses an entry of the line with the diagonal `own`: beside the diagonal, or anywhere.
ZELK_INLINE bool uses_beside(mv_case me, index_t column, index_t own) {
  return me.side == mv_side::lower ? column < own : me.side == mv_side::upper ? column > own : column != own;
}
ZELK_INLINE bool uses(mv_case me, index_t column, index_t own) {
  if (me.unit) return uses_beside(me, column, own);
  return me.side == mv_side::lower ? column <= own : me.side == mv_side::whole || column >= own;
}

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
  const V own_x = load<V>(x.element(own, 0));
  for (int64_t p = row.begin; p < row.end; ++p) {
    const index_t column = row.columns[p];
    if (!uses(me, column, own)) continue;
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
  V sum{};
  const auto add_own = [&](V value, V other) __attribute__((always_inline)) {
    sum =
        me.conj_own ? conjugated_step::add<T, false>(sum, value, other) : plain_step::add<T, false>(sum, value, other);
  };
  for (int64_t p = row.begin; p < row.end; ++p) {
    const index_t column = row.columns[p];
    const V value = load_value<V>(row, p);
    if (uses_beside(me, column, own)) {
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
