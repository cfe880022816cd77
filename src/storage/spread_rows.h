// Products that add to elements of a vector anywhere, as transposed matrices do.
#pragma once

#include "storage/short_rows.h"

namespace zelk::ZELK_WIDTH {

// y[column] := add(y[column], value, factor(i)) for all entries of the rows i to end - 1, one after the other. Where
// rows differ in length, the entries of a run go in one loop, so that no branch depends on where a row ends. y points
// to the element of stored column 0.
template <class T, class Factor, class Add> ZELK_INLINE void
spread_rows(int64_t i, int64_t end, const csr_matrix<T> &a, unaligned<T> *y, const Factor &factor, const Add &add) {
  using E = element_register<T>;
  const auto spread = [=](const csr_row<T> &row, const auto &factor_of) __attribute__((always_inline)) {
#pragma GCC unroll 2 // such a short loop depends on where it lies
    for (int64_t p = row.begin; p < row.end; ++p) {
      unaligned<T> *const to = y + row.columns[p];
      store(to, add(load<E>(to), load<E>(row.values + p), factor_of(p)));
    }
  };
  const auto in_turn = [=](int64_t i, int64_t end) {
    for (; i < end; ++i) {
      const csr_row<T> row = a.row(i);
      a.prefetch_behind(row);
      const E own = factor(i);
      spread(row, [=](int64_t) { return own; });
    }
  };
  if (end - i <= foreseen_rows) return in_turn(i, end);
  row_run<T> run;
  T factors[run.room];
  const auto at_once = [&](int64_t i) {
    if (!run.find(a, i, run.longest) || run.is_even) return false;
    run.for_entries(factors, [=](int r) { return to_element<T>(factor(i + r)); });
    spread({0, run.count, run.values, run.columns}, [&](int64_t p) { return load<E>(factors + p); });
    return true;
  };
  walk_runs(i, end, run.rows, at_once, in_turn);
}

} // namespace zelk::ZELK_WIDTH
