// Products that add to elements of y anywhere: transposed matrices, and symmetric and skew-symmetric ones of which one
// triangle is stored, where every entry stands for its mirror image too.
#include "rounding/scaling.h"
#include "spblas/csr/orders.h"
#include "storage/row_terms.h"
#include "storage/short_rows.h"
#include "zelk_avx2/spblas.h"

namespace zelk::ZELK_WIDTH {

template <class T> ZELK_INLINE void add_product(unaligned<T> &to, T a, T b, bool rounded) {
  to = rounded ? to + a * b : fma<T>(a, b, to);
}

// entry(sum, p, rounded) for a row's entries. In pairs each of the two has a sum of its own and rounds its products; a
// last one stands alone.
template <bool in_pairs, class T, class Entry>
ZELK_INLINE T walk_entries(int64_t p, int64_t end, T start, const Entry &entry) {
  T sum = start;
  if (in_pairs && end - p >= 2) {
    T even = 0, odd = 0;
    for (; p < end - 1; p += 2) {
      entry(even, p, true);
      entry(odd, p + 1, true);
    }
    sum = start + (even + odd);
  }
  for (; p < end; ++p) entry(sum, p, false);
  return sum;
}

// One row of a matrix of which one triangle is used. x and y are addressed by stored columns, `own` is the row's.
template <member me, class T>
static void add_mirrored_row(const csr_row<T> &row, index_t own, T alpha, const unaligned<T> *x, unaligned<T> *y) {
  constexpr part strict = strict_part(me);
  constexpr bool is_skew = me.kind == matrix_kind::skew;
  const T own_x = x[own];
  if constexpr (is_skew || (me.is_unit() && me.base == 0)) {
    // The whole row is added first. What doesn't belong to the triangle is taken away on the way back.
    const row_terms<T, part::all> terms{row, x, own};
    y[own] = fma<T>(alpha, sum_row<find(product_orders, me, wide_index)>(row.begin, row.end, terms), y[own]);
    const T surplus = walk_entries<!wide_index>(row.begin, row.end, T(0), [=](T &sum, int64_t p, bool rounded) {
      const index_t column = row.columns[p];
      const T scaled = alpha * row.value(p);
      if (lies_in<strict>(column, own))
        add_product(y[column], is_skew ? -scaled : scaled, own_x, rounded);
      else
        sum = fma<T>(scaled, x[column], sum);
    });
    const T rest = y[own] - surplus;
    y[own] = me.is_unit() ? fma(alpha, own_x, rest) : rest;
  } else {
    const T scaled_x = alpha * own_x;
    constexpr bool in_pairs = me.is_unit() && !wide_index;
    const T sum =
        walk_entries<in_pairs>(row.begin, row.end, me.is_unit() ? own_x : T(0), [=](T &sum, int64_t p, bool rounded) {
          const index_t column = row.columns[p];
          const bool inside = lies_in<strict>(column, own);
          if (inside) add_product<T>(y[column], scaled_x, row.value(p), rounded);
          if (inside || (!me.is_unit() && column == own)) sum = fma<T>(row.value(p), x[column], sum);
        });
    add_product<T>(y[own], alpha, sum, me.is_unit());
  }
}

// The rows i to end - 1, one by one.
template <member me, class T> __attribute__((noinline)) static void
spread_in_turn(int64_t i, int64_t end, T alpha, csr_matrix<T> a, const unaligned<T> *x, unaligned<T> *y) {
  for (; i < end; ++i) {
    const csr_row<T> row = a.row(i);
    a.prefetch_behind(row);
    const index_t own = i + a.first_column;
    if constexpr (!me.is_transposed()) {
      add_mirrored_row<me>(row, own, alpha, x, y);
    } else {
      const T scaled_x = alpha * x[own];
      for (int64_t p = row.begin; p < row.end; ++p) add_product<T>(y[row.columns[p]], scaled_x, row.value(p), false);
    }
  }
}

// Adds factor * value to y at the entry's column, for all entries of a run of rows in one loop, so that no branch
// depends on where a row ends. `factors` holds one an entry.
template <class T>
__attribute__((noinline)) static void scatter(const row_run<T> &run, const T *factors, unaligned<T> *y) {
  const auto *values = anywhere(run.values);
  const auto *columns = run.columns;
  const int64_t count = run.count;
  for (int64_t p = 0; p < count; ++p) add_product<T>(y[columns[p]], factors[p], values[p], false);
}

template <member me, class T>
static void spread_product(index_t first, index_t last, index_t k, T alpha, csr_matrix<T> a, const T *x, T *y, T beta) {
  scale_all(k, beta, y);
  // One kind gets its vectors from the first row on.
  constexpr bool from_first = me.kind == matrix_kind::symmetric && !me.is_lower() && !me.is_unit();
  const int64_t origin = int64_t(a.first_column) + (from_first ? first - 1 : 0);
  const auto *stored_x = anywhere(x - origin);
  auto *stored_y = anywhere(y - origin);
  if constexpr (!me.is_transposed()) {
    spread_in_turn<me, T>(int64_t(first) - 1, last, alpha, a, stored_x, stored_y);
  } else {
    row_run<T> run;
    T factors[run.room];
    auto at_once = [&](int64_t i) {
      if (!run.find(a, i, run.longest) || run.is_even) return false;
      run.for_entries(factors, [=](int r) { return alpha * stored_x[i + r + a.first_column]; });
      scatter<T>(run, factors, stored_y);
      return true;
    };
    walk_runs(int64_t(first) - 1, last, run.rows, at_once,
              [&](int64_t i, int64_t end) { spread_in_turn<me, T>(i, end, alpha, a, stored_x, stored_y); });
  }
}

// The diagonal is looked for at one end of the row only; all other entries are mirrored.
static void add_symmetric(bool lower, index_t n, const double *val, const index_t *indx, const index_t *ia,
                          const double *x, double *y, index_t base) {
  constexpr row_sum order =
      wide_index ? rounded_one_by_one : row_sum{{{8, 8, false, meeting::neighbours}, {0, 2}}, rounded_rest};
  const auto *pointers = anywhere(ia);
  const auto *stored_x = anywhere(x - base);
  auto *stored_y = anywhere(y - base);
  for (int64_t i = 0; i < n; ++i) {
    csr_row<double> row{pointers[i], pointers[i + 1], val, anywhere(indx)};
    if (row.begin >= row.end) continue;
    const index_t own = i + base;
    const double own_x = anywhere(x)[i];
    const int64_t end = lower ? row.end - 1 : row.begin;
    if (row.columns[end] == own) {
      add_product<double>(stored_y[own], own_x, row.value(end), false);
      lower ? --row.end : ++row.begin;
    }
    for (int64_t p = row.begin; p < row.end; ++p)
      add_product<double>(stored_y[row.columns[p]], own_x, row.value(p), false);
    stored_y[own] =
        sum_row<order>(row.begin, row.end, row_terms<double, part::all>{row, stored_x, own}) + stored_y[own];
  }
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

#define DEFINE(T, name)                                                                                                \
  void ZELK_SPBLAS(name##__mvout_par) ZELK_MVOUT_PAR_ARGS(index_t, T) {                                                \
    constexpr zelk::member me = zelk::member_named(#name);                                                             \
    (void)m;                                                                                                           \
    spread_product<me, T>(*first, *last, *k, *alpha, {*first <= *last, val, indx, pntrb, pntre, me.base}, x, y,        \
                          *beta);                                                                                      \
  }
ZELK_CSR_REAL_SPREAD_PRODUCTS(DEFINE)

void ZELK_SPBLAS(dcsrsymmvs)(const index_t *lower, const index_t *n, const double *val, const index_t *indx,
                             const index_t *ia, const double *x, double *y, const void *, const index_t *base) {
  add_symmetric(*lower != 0, *n, val, indx, ia, x, y, *base);
}
