// What a row of a triangular solve does to its right-hand side, or to several that lie in the lanes of a register.
#pragma once

#include "rounding/orders.h"
#include "rounding/quotients.h"
#include "rounding/terms.h"
#include "storage/row_terms.h"

namespace zelk::ZELK_WIDTH {

namespace detail {
template <class T> using taken_product = std::conditional_t<is_complex<T>, taken_by_parts_step, subtracted<plain_step>>;
template <class T> inline constexpr row_sum taken_order = is_complex<T> ? by_4 : rounded_by_8;

// An entry throughout a register, and what it meets there.
template <class T> struct repeated_values {
  csr_row<T> row;
  template <class V> ZELK_INLINE V take(int64_t p) const { return broadcast_element<V>(row.value(p)); }
};
template <class T> struct rows_of_columns {
  csr_row<T> row;
  dense_columns<const T, layout::row_major> y;
  template <class V> ZELK_INLINE V take(int64_t p) const { return y.template load_row<V>(row.columns[p], 0); }
};
} // namespace detail

// The sum less the row's products with y, where y points to the element of stored column 0.
template <class T>
ZELK_INLINE element_register<T> subtract_row(element_register<T> sum, const csr_row<T> &row, const T *y) {
  if constexpr (std::is_same_v<T, double>)
    return subtract_fours(sum, row.begin, row.end, in_a_row<T>{row.values}, at_positions<T, index_t>{y, row.columns});
  else
    return sum_row<detail::taken_order<T>>(row.begin, row.end,
                                           row_terms<T, part::all, detail::taken_product<T>>{row, anywhere(y), 0}, sum);
}

// The same for as many sides as V holds, from the first column of `y` on. They lie by rows.
template <class V, class T>
ZELK_INLINE V subtract_row(V sum, const csr_row<T> &row, const dense_columns<const T, layout::row_major> &y) {
  if constexpr (std::is_same_v<T, double>)
    return subtract_fours(sum, row.begin, row.end, detail::repeated_values<T>{row}, detail::rows_of_columns<T>{row, y});
  else
    return sum_row<detail::taken_order<T>>(
        row.begin, row.end, column_terms<V, part::all, T, layout::row_major, detail::taken_product<T>>{row, y, 0}, sum);
}

// Divides by the diagonal, or by 1. Complex quotients multiply by a reciprocal, but for single ones of a diagonal that
// isn't conjugated.
template <class T, bool conjugates = false> ZELK_INLINE pivot<T> diagonal_pivot(bool unit, const T *diagonal) {
  constexpr bool divides = !is_complex<T> || (is_single<T> && !conjugates);
  const T d = unit ? number<T>(1) : *anywhere(diagonal);
  return {conjugates ? conjugate(d) : d, divides};
}

} // namespace zelk::ZELK_WIDTH
