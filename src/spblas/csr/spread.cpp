// Products that add to elements of y anywhere: transposed matrices, and those of which one triangle stands for both.
#include "rounding/scaling.h"
#include "spblas/csr/mirrored.h"
#include "storage/short_rows.h"
#include "zelk_avx2/spblas.h"

namespace zelk::ZELK_WIDTH {

// The rows i to end - 1, one by one.
template <member me, class T> __attribute__((noinline)) static void
spread_in_turn(int64_t i, int64_t end, T alpha, csr_matrix<T> a, const unaligned<T> *x, unaligned<T> *y) {
  for (; i < end; ++i) {
    const csr_row<T> row = a.row(i);
    a.prefetch_behind(row);
    const index_t own = i + a.first_column;
    if constexpr (!me.transposes()) {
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

// Complex rows add their entries in steps of one, two or four, by the average length of the call's rows: that tells
// which products with the imaginary part of a value are fused.
template <member me, int step, class T>
static void add_transposed_rows(int64_t i, int64_t end, T alpha, csr_matrix<T> a, const T *x, unaligned<T> *y) {
  using S = element_register<T>;
  for (; i < end; ++i) {
    const csr_row<T> row = a.row(i);
    if (row.begin >= row.end) continue;
    a.prefetch_behind(row);
    const S scaled_x = rounded_product<T>(load<S>(x + i), alpha);
    const auto add = [=](int64_t p, bool fused) {
      S value = load<S>(row.values + p);
      if constexpr (me.conjugates()) value = conjugate<T>(value);
      auto *to = y + row.columns[p];
      const S old = load<S>(to);
      store(to, fused ? plain_step::add<T, false>(old, scaled_x, value) : add_half_fused<T>(old, value, scaled_x));
    };
    int64_t p = row.begin;
    for (; row.end - p >= step; p += step) {
#pragma GCC unroll 4
      for (int j = 0; j < step; ++j) add(p + j, step == 4 || j == 1);
    }
    for (; p < row.end; ++p) add(p, step == 2);
  }
}
template <member me, class T>
static void add_transposed(int64_t i, int64_t end, T alpha, csr_matrix<T> a, const T *x, unaligned<T> *y) {
  if (i >= end) return;
  const double mean = double(index_t(a.ends[end - 1] - a.begins[i])) / double(end - i);
  const auto add = mean < 6    ? add_transposed_rows<me, 1, T>
                   : mean < 30 ? add_transposed_rows<me, 2, T>
                               : add_transposed_rows<me, 4, T>;
  add(i, end, alpha, a, x, y);
}

template <member me, class T>
static void spread_product(index_t first, index_t last, index_t k, T alpha, csr_matrix<T> a, const T *x, T *y, T beta) {
  scale_all<true>(k, beta, y);
  // One kind gets its vectors from the first row on.
  constexpr bool from_first =
      me.kind == matrix_kind::symmetric && me.operation == operation::plain && !me.is_lower() && !me.is_unit();
  const int64_t origin = int64_t(a.first_column) + (from_first ? first - 1 : 0);
  const auto *stored_x = anywhere(x - origin);
  auto *stored_y = anywhere(y - origin);
  if constexpr (!me.transposes()) {
    spread_in_turn<me, T>(int64_t(first) - 1, last, alpha, a, stored_x, stored_y);
  } else if constexpr (is_complex<T>) {
    add_transposed<me>(int64_t(first) - 1, last, alpha, a, x, stored_y);
  } else {
    const int64_t begin = int64_t(first) - 1;
    const auto in_turn = [&](int64_t i, int64_t end) { spread_in_turn<me, T>(i, end, alpha, a, stored_x, stored_y); };
    if (last - begin <= foreseen_rows) return in_turn(begin, last);
    row_run<T> run;
    T factors[run.room];
    auto at_once = [&](int64_t i) {
      if (!run.find(a, i, run.longest) || run.is_even) return false;
      run.for_entries(factors, [=](int r) { return alpha * stored_x[i + r + a.first_column]; });
      scatter<T>(run, factors, stored_y);
      return true;
    };
    walk_runs(begin, last, run.rows, at_once, in_turn);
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
ZELK_CSR_COMPLEX_SPREAD_PRODUCTS(DEFINE)

void ZELK_SPBLAS(dcsrsymmvs)(const index_t *lower, const index_t *n, const double *val, const index_t *indx,
                             const index_t *ia, const double *x, double *y, const void *, const index_t *base) {
  add_symmetric(*lower != 0, *n, val, indx, ia, x, y, *base);
}
