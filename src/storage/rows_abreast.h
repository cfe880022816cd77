// The sums of as many rows of complex elements as a register holds, bit for bit what sum_row gives for each.
#pragma once

#include "storage/row_terms.h"

namespace zelk::ZELK_WIDTH {

template <class T> inline constexpr int rows_abreast = 32 / sizeof(T);

// Whether row i and those behind it have the same number of entries.
template <class T> ZELK_INLINE bool are_even(const csr_matrix<T> &a, int64_t i) {
  const index_t length = a.ends[i] - a.begins[i];
  bool even = length >= 0;
#pragma GCC unroll 4
  for (int r = 1; r < rows_abreast<T>; ++r) even &= index_t(a.ends[i + r] - a.begins[i + r]) == length;
  return even;
}

// The sums of such rows. The whole steps are taken row by row. The entries behind them have to wait for each other, so
// they come from all rows at once. `start` points to what the sums begin with, if anything.
template <row_sum how, class Step, class T, class... Start>
ZELK_INLINE reg<real_of<T>> sum_rows_abreast(const csr_matrix<T> &a, int64_t i, const unaligned<T> *x, Start... start) {
  using V = reg<real_of<T>>;
  constexpr int n = rows_abreast<T>;
  constexpr row_sum steps = {{how.stages[0], how.stages[1], how.stages[2]}, {.goes = rest_place::nowhere}};
  constexpr bool rounded = how.rest.rounded == sum_rest::all;
  static_assert(rounded || how.rest.rounded == 0, "rows abreast round the products of all single entries, or of none");
  static_assert(how.rest.goes == rest_place::onto_sum && !how.rest.last_first,
                "rows abreast add single entries to the sum, the first one first");

  const int64_t left = index_t(a.ends[i] - a.begins[i]) % how.smallest().entries;
  const T *values[n];
  const unaligned<index_t> *columns[n];
  element_register<T> sums[n];
#pragma GCC unroll 4
  for (int r = 0; r < n; ++r) {
    const csr_row<T> row = a.row(i + r);
    a.prefetch_behind(row);
    sums[r] = sum_row<steps>(row.begin, row.end, row_terms<T, part::all, Step>{row, x, 0},
                             load<element_register<T>>(start + r)...);
    values[r] = row.values + row.end;
    columns[r] = row.columns + row.end;
  }
  V sum = from_elements<V, T>([&](int r) { return sums[r]; });
  for (int64_t j = -left; j < 0; ++j) {
    const V value = collect<V, T>([&](int r) { return values[r] + j; });
    const V factor = collect<V, T>([&](int r) { return x + columns[r][j]; });
    sum = Step::template add<T, rounded>(sum, value, factor);
  }
  return sum;
}

} // namespace zelk::ZELK_WIDTH
