// Products that add to elements of y anywhere: transposed matrices, and those of which one triangle stands for both.
#include "rounding/scaling.h"
#include "spblas/csr/mirrored.h"
#include "storage/spread_rows.h"
#include "zelk_avx2/spblas.h"

namespace zelk::ZELK_WIDTH {

// Complex rows add their entries in steps of one, two or four, by the average length of the call's rows: that tells
// which products with the imaginary part of a value are fused.
template <member me, int step, class T>
static void add_transposed_rows(int64_t i, int64_t end, T alpha, csr_matrix<T> a, const T *x, unaligned<T> *y) {
  using S = element_register<T>;
  for (; i < end; ++i) {
    const csr_row<T> row = a.row(i);
    // An empty row is left before its element of x is loaded.
    if (row.begin >= row.end) continue;
    a.prefetch_behind(row);
    const S scaled_x = rounded_product<T>(load<S>(x + i), alpha);
    const auto add = [=](int64_t p, bool fused) {
      S value = load<S>(row.values + p);
      if constexpr (me.conjugates()) value = conjugate<T>(value);
      auto *to = y + row.columns[p];
      // y is loaded anew for each entry, since a column that occurs twice in a row must find the
      // first sum already stored.
      const S old = load<S>(to);
      store(to, fused ? plain_step::add<T, false>(old, scaled_x, value) : add_half_fused<T>(old, value, scaled_x));
    };
    int64_t p = row.begin;
    for (; row.end - p >= step; p += step) {
#pragma GCC unroll 4
      // In steps of four all entries are fused, in steps of two only the second of each pair. A
      // row of five in steps of two thus goes half fused, fused, half fused, fused, and its last
      // entry is fused by the loop below. A row of seven in steps of four has four fused entries,
      // then three half fused ones.
      for (int j = 0; j < step; ++j) add(p + j, step == 4 || j == 1);
    }
    for (; p < row.end; ++p) add(p, step == 2);
  }
}
template <member me, class T>
static void add_transposed(int64_t i, int64_t end, T alpha, csr_matrix<T> a, const T *x, unaligned<T> *y) {
  using S = element_register<T>;
  // Besides saving work, this keeps the mean below from dividing by zero and from reading the end
  // of a row before the first.
  if (i >= end) return;
  if constexpr (!is_complex<T>)
    return spread_rows(
        i, end, a, y, [=](int64_t i) { return alpha * load<T>(x + i); },
        [](T old, T value, T factor) { return fma(factor, value, old); });
  // The mean is taken from the begin of the first row to the end of the last, so gaps between rows
  // count as entries. 1200 entries in 100 rows give 12, hence steps of two; from 30 on they are
  // steps of four. As it covers the rows of this call only, a different split of the rows can
  // change the rounding.
  const double mean = double(index_t(a.ends[end - 1] - a.begins[i])) / double(end - i);
  if (mean < 6)
    spread_rows(
        i, end, a, y, [=](int64_t i) { return rounded_product<T>(load<S>(x + i), alpha); },
        [](S old, S value, S factor) {
          return add_half_fused<T>(old, me.conjugates() ? conjugate<T>(value) : value, factor);
        });
  else
    (mean < 30 ? add_transposed_rows<me, 2, T> : add_transposed_rows<me, 4, T>)(i, end, alpha, a, x, y);
}

template <member me, class T>
static void spread_product(index_t first, index_t last, index_t k, T alpha, csr_matrix<T> a, const T *x, T *y, T beta) {
  // All k elements of y are scaled first, whatever the range of rows, because a row may add to any
  // of them.
  scale_all<true>(k, beta, y);
  // One kind gets its vectors from the first row on.
  constexpr bool from_first =
      me.kind == matrix_kind::symmetric && me.operation == operation::plain && !me.is_lower() && !me.is_unit();
  // For that kind x[0] and y[0] belong to row `first`: with first 5 and first_column 0 the origin
  // is 4, and index 4 reaches element 0. For the others element 0 belongs to the matrix's first
  // row.
  const int64_t origin = int64_t(a.first_column) + (from_first ? first - 1 : 0);
  const auto *stored_x = anywhere(x - origin);
  auto *stored_y = anywhere(y - origin);
  if constexpr (me.transposes()) {
    // Takes x unshifted, as it is indexed by the row counted from zero; only y is reached through
    // stored column indices.
    add_transposed<me>(int64_t(first) - 1, last, alpha, a, x, stored_y);
  } else {
    for (int64_t i = int64_t(first) - 1; i < last; ++i) {
      const csr_row<T> row = a.row(i);
      a.prefetch_behind(row);
      add_mirrored_row<me>(row, index_t(i + a.first_column), alpha, stored_x, stored_y);
    }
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
    // A row ends where the next begins, so ia must hold n + 1 pointers.
    csr_row<double> row{pointers[i], pointers[i + 1], val, anywhere(indx)};
    if (row.begin >= row.end) continue;
    const index_t own = i + base;
    const double own_x = anywhere(x)[i];
    // The diagonal must be the last entry of a lower row or the first of an upper one. At any
    // other place it would pass for a mirrored entry and count twice.
    const int64_t end = lower ? row.end - 1 : row.begin;
    if (row.columns[end] == own) {
      add_product<double>(stored_y[own], own_x, row.value(end), false);
      // Drops the diagonal from the row once it is added, so that neither the loop nor the sum
      // below meets it again. A lower row 2 with 5 in column 0 and 7 in column 2 adds 7·x[2] to
      // y[2], then 5·x[2] to y[0], and at last 5·x[0] to y[2].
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

// `first` and `last` count rows from one and include both ends, so 3 and 6 become the rows 2 to 5
// of the loops.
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
