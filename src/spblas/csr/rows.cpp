// Products that finish one element of y a row: general matrices and triangles.
#include "spblas/csr/orders.h"
#include "spblas/row_terms.h"
#include "zelk_avx2/spblas.h"

namespace zelk::ZELK_WIDTH {

template <class T> struct scaling {
  T alpha, beta;

  // How the scaled sum and the scaled y meet: either the second product is fused or the first.
  template <bool fuses_sum> ZELK_INLINE void put(T sum, unaligned<T> &y) const {
    if (beta == 0)
      y = alpha * sum;
    else if (fuses_sum)
      y = fma<T>(alpha, sum, beta * y);
    else
      y = fma<T>(beta, y, alpha * sum);
  }
};

// put(sum, y) finishes the rows first to last, one-based. x[0] belongs to column 0.
template <row_sum how, part which, bool unit, class T, class Put>
static void multiply_rows(index_t first, index_t last, const csr_matrix<T> &a, const T *x, T *y, const Put &put) {
  const auto *stored_x = anywhere(x - a.first_column);
  for (int64_t i = int64_t(first) - 1; i < last; ++i) {
    const row_terms<T, which> terms{a.row(i), stored_x, index_t(i + a.first_column)};
    T sum;
    if constexpr (unit)
      sum = sum_row<how>(terms.row.count, terms, T(anywhere(x)[i]));
    else
      sum = sum_row<how>(terms.row.count, terms);
    put(sum, anywhere(y)[i]);
  }
}

// Long rows of doubles: four sums for the whole fours, and one for the entries behind them, which it joins at the end.
template <bool fuses_second, class T> static void
multiply_long_rows(index_t first, index_t last, const csr_matrix<T> &a, const T *x, T *y, const scaling<T> &scale) {
  for (int64_t i = int64_t(first) - 1; i < last; ++i) {
    const row_terms<T, part::all> terms{a.row(i), anywhere(x - a.first_column), 0};
    const int64_t fours = terms.row.count / 4 * 4, rest = terms.row.count - fours;
    T tail = 0;
    if (rest > 0) terms.template add<true>(tail, fours);
    if (rest > 1) terms.template add<!fuses_second>(tail, fours + 1);
    if (rest > 2) terms.template add<false>(tail, fours + 2);
    scale.template put<false>(tail + sum_row<by_4>(fours, terms), anywhere(y)[i]);
  }
}

template <member me, class T> static void row_product(index_t first, index_t last, const index_t *m,
                                                      const csr_matrix<T> &a, const scaling<T> &scale, const T *x,
                                                      T *y) {
  constexpr row_sum order = find(product_orders, me, wide_index);
  constexpr bool is_general = me.kind == matrix_kind::general;
  constexpr bool picks_order = is_general && !wide_index && !me.is_single();
  if (last < first) return;
  if constexpr (picks_order) {
    // The shape of the whole matrix decides, so that all threads add up alike.
    if (*m > 10 && a.ends[*m - 1] / *m > 10) return multiply_long_rows<me.base == 1>(first, last, a, x, y, scale);
  }
  auto put = [=](T sum, unaligned<T> &to) { scale.template put<is_general && !picks_order>(sum, to); };
  multiply_rows<order, is_general ? part::all : read_part(me), me.is_unit()>(first, last, a, x, y, put);
}

static void plain_product(index_t first, index_t last, const csr_matrix<double> &a, const double *x, double *y) {
  multiply_rows<wide_index ? one_by_one : by_4, part::all, false>(first, last, a, x, y,
                                                                  [](double sum, unaligned<double> &to) { to = sum; });
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

#define DEFINE(T, name)                                                                                                \
  void ZELK_SPBLAS(name##__mvout_par) ZELK_MVOUT_PAR_ARGS(index_t, T) {                                                \
    constexpr zelk::member me = zelk::member_named(#name);                                                             \
    (void)k;                                                                                                           \
    row_product<me, T>(*first, *last, m, {val, indx, pntrb, pntre, me.base}, {*alpha, *beta}, x, y);                   \
  }
ZELK_CSR_REAL_ROW_PRODUCTS(DEFINE)

void ZELK_SPBLAS(dcsr1ng__f__gemvout_par)(const index_t *first, const index_t *last, const index_t *, const index_t *,
                                          const double *, const double *val, const index_t *indx, const index_t *pntrb,
                                          const index_t *, const double *x, double *y) {
  plain_product(*first, *last, {val, indx, pntrb, pntrb + 1, 1}, x, y);
}
