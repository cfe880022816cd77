// Solves with a triangle in compressed rows, in place: for one vector, or for some columns of a dense matrix. The
// caller says how a row is added up and what its diagonal does.
#pragma once

#include "dense/columns.h"
#include "storage/row_terms.h"

namespace zelk::ZELK_WIDTH {

// The right-hand sides of one call, overwritten with the solutions. Their rows count as stored columns do.
template <class T, layout order> using right_sides = dense_columns<T, order>;

template <bool upwards, class Work> ZELK_INLINE void for_rows(int64_t m, const Work &work) {
  for (int64_t i = 0; i < m; ++i) work(upwards ? m - 1 - i : i);
}

// One step for the lanes, another for the single entries behind them: those that the order calls rounded.
template <class Lanes, class Single> struct step_by_place {
  template <class T, bool is_single, class V> static ZELK_INLINE V add(V sum, V a, V x) {
    return std::conditional_t<is_single, Single, Lanes>::template add<T, false>(sum, a, x);
  }
};

// A diagonal of ones, for substitute().
struct no_quotient {
  template <class V> ZELK_INLINE V apply(V x) const { return x; }
};

// Row by row: what the solved rows contribute is added up and taken away. The matrix is a csr_matrix, or what has its
// first_column, row() and prefetch_behind(); it is copied.
//   how        the order of a row's sum
//   Step       how a product joins it
//   used       the entries that count. `all` if the rows hold nothing but the triangle
//   diagonal   diagonal(row, own) gives what finishes the row's elements: a pivot, no_quotient ..., whose apply(x)
//              divides. It may take entries off either end of the row. Have it inlined: what finishes the elements then
//              stays in registers
template <bool upwards, row_sum how, class Step, part used, class Matrix, class T, layout order, class Diagonal>
static void substitute(int64_t m, const Matrix &a, const dense_columns<T, order> &sides, const Diagonal &diagonal) {
  for_rows<upwards>(m, [=](int64_t i) {
    const index_t own = i + a.first_column;
    csr_row<T> row = a.row(i);
    a.template prefetch_behind<upwards>(row);
    const auto by = diagonal(row, own);
    sides.for_columns([&]<class V>(V, int64_t c) __attribute__((always_inline)) {
      V sum;
      if constexpr (order == layout::row_major)
        sum = sum_row<how>(row.begin, row.end, column_terms<V, used, T, order, Step>{row, sides.from(c), own});
      else
        sum = sum_row<how>(row.begin, row.end, row_terms<T, used, Step>{row, anywhere(sides.element(0, c)), own});
      T *to = sides.element(own, c);
      store(to, by.apply(V(load<V>(to) - sum)));
    });
  });
}

} // namespace zelk::ZELK_WIDTH
