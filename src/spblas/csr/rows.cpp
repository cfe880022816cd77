// Products that finish one element of y a row: general matrices and triangles.
#include "rounding/scaling.h"
#include "spblas/csr/orders.h"
#include "storage/rows_abreast.h"
#include "storage/short_complex_rows.h"
#include "zelk_avx2/spblas.h"

namespace zelk::ZELK_WIDTH {

// Doubles with 32-bit indices have two orders for general matrices.
template <member me> inline constexpr bool picks = picks_order(me, wide_index);

// A general matrix uses every stored entry. The other kinds may hold entries that don't count, so
// the member decides which part is read.
template <member me> inline constexpr part used_part = me.kind == matrix_kind::general ? part::all : read_part(me);

// How a product joins its row's sum.
template <member me> using step = std::conditional_t<me.is_complex() && me.kind == matrix_kind::general,
                                                     difference_step<me.conjugates()>, lane_step<me>>;

template <class T> struct factors { T alpha, beta; };

// y := alpha·sum + beta·y. Most general matrices fuse the sum onto the rest, all others the old y.
template <member me, class T, class V> ZELK_INLINE void put(factors<T> by, V sum, T *y) {
  // The choice looks at the member alone: general matrices of doubles with 32-bit indices take the
  // second order whether their rows are long or short.
  constexpr bool y_first = me.kind == matrix_kind::general && !picks<me>;
  put_sum<y_first ? scaling_order::y_s_alpha : scaling_order::s_alpha_y>(by.alpha, sum, by.beta, y);
}

// The rows i to end - 1, one by one.
template <member me, row_sum how, class T> __attribute__((noinline)) static void
multiply_in_turn(int64_t i, int64_t end, csr_matrix<T> a, factors<T> by, const T *x, T *y) {
  for (; i < end; ++i) {
    const csr_row<T> row = a.row(i);
    // Stored columns are compared with this, so it counts from the same base as they do: with
    // first_column 1, row 0 has own 1.
    const index_t own = i + a.first_column;
    a.prefetch_behind(row);
    const auto add_up = [&]<part which>(std::integral_constant<part, which>) {
      // x is moved back by the base so that stored columns index it as they are: with first_column
      // 1, column 1 reads x[0].
      const row_terms<T, which, step<me>> terms{row, anywhere(x - a.first_column), own};
      if constexpr (me.is_unit())
        return sum_row<how>(row.begin, row.end, terms, load<element_register<T>>(x + i));
      else
        return sum_row<how>(row.begin, row.end, terms);
    };
    // A complex row that lies wholly within the used part is added up as part::all, which leaves
    // out the same entries, namely none. Real rows of a triangle skip that check and go straight
    // to the sum over their part.
    constexpr part used = used_part<me>;
    element_register<T> sum;
    if (used == part::all || (me.is_complex() && all_lie_in<used>(row, own)))
      sum = add_up(std::integral_constant<part, part::all>());
    else
      sum = add_up(std::integral_constant<part, used>());
    put<me>(by, sum, y + i);
  }
}

// The rows first to last, one-based.
template <member me, row_sum how, class T>
static void multiply_rows(index_t first, index_t last, csr_matrix<T> a, factors<T> by, const T *x, T *y) {
  // One-based and inclusive bounds become zero-based and half-open: first 3 and last 5 give the
  // rows 2, 3 and 4. Rows that go through the last callback are added up by the same `how`.
  add_up_rows<how, used_part<me>>(
      int64_t(first) - 1, last, a, anywhere(x - a.first_column),
      [=](int64_t i, const auto &sums) {
        // A unit diagonal isn't read from the matrix: its product is x[i] itself, with which the
        // sum is given its start.
        reg<T> s;
        if constexpr (me.is_unit())
          s = sums(load<reg<T>>(x + i));
        else
          s = sums();
        put<me>(by, s, y + i);
      },
      [=](int64_t i, int64_t end) { multiply_in_turn<me, how>(i, end, a, by, x, y); });
}

// The rows i to end - 1 of a complex matrix, as many at once as a register has elements.
template <member me, row_sum how, class T>
static void multiply_abreast(int64_t i, int64_t end, csr_matrix<T> a, factors<T> by, const T *x, T *y) {
  // Both tests come before anything is put into y, so after a false the same rows can still be
  // taken one by one.
  const auto at_once = [=](int64_t i) {
    if (!are_even(a, i)) return false;
    for (int64_t k = i; k < i + rows_abreast<T>; ++k) {
      // The sum over rows abreast isn't told which part to use, so a single entry outside it, in
      // any of these rows, rules out the whole group.
      if (!all_lie_in<used_part<me>>(a.row(k), index_t(k + a.first_column))) return false;
    }
    const auto *origin = anywhere(x - a.first_column);
    if constexpr (me.is_unit())
      put<me>(by, sum_rows_abreast<how, step<me>>(a, i, origin, x + i), y + i);
    else
      put<me>(by, sum_rows_abreast<how, step<me>>(a, i, origin), y + i);
    return true;
  };
  walk_runs(i, end, rows_abreast<T>, at_once,
            [=](int64_t i, int64_t end) { multiply_in_turn<me, how>(i, end, a, by, x, y); });
}

// The rows i to end - 1 of a complex matrix, in the way that suits them.
template <member me, row_sum how, class T>
static void multiply_complex(int64_t i, int64_t end, csr_matrix<T> a, factors<T> by, const T *x, T *y) {
  const auto others = [=](int64_t i, int64_t end) {
    if constexpr (is_single<T>) // in wide registers of double complex elements there would be two only
      multiply_abreast<me, how>(i, end, a, by, x, y);
    else
      multiply_in_turn<me, how>(i, end, a, by, x, y);
  };
  if constexpr (me.kind == matrix_kind::general) {
    add_up_complex_rows<how, step<me>>(
        i, end, a, anywhere(x - a.first_column), [=](int64_t i, auto sums) { put<me>(by, sums, y + i); }, others);
  } else {
    others(i, end);
  }
}

template <member me, class T> static void row_product(index_t first, index_t last, const index_t *m, csr_matrix<T> a,
                                                      factors<T> by, const T *x, T *y) {
  // With no rows to do, this returns before *m or the positions are read.
  if (last < first) return;
  if constexpr (me.is_complex()) {
    multiply_complex<me, find(complex_product_orders, me, wide_index)>(int64_t(first) - 1, last, a, by, x, y);
  } else {
    if constexpr (picks<me>) {
      // The first test keeps the division and the index *m - 1 valid. The quotient is a whole
      // number: with 20 rows, a last end of 219 gives 10 and stays with the table's order, while
      // 220 gives 11 and takes the other.
      if (*m > 10 && a.ends[*m - 1] / *m > 10) return multiply_rows<me, long_row_order(me)>(first, last, a, by, x, y);
    }
    multiply_rows<me, find(product_orders, me, wide_index)>(first, last, a, by, x, y);
  }
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

// The name serves twice: pasted into the function's name, and as a string from which the member is
// found at compile time. The flag ahead of the arrays is false exactly when row_product returns at
// once.
#define DEFINE(T, name)                                                                                                \
  void ZELK_SPBLAS(name##__mvout_par) ZELK_MVOUT_PAR_ARGS(index_t, T) {                                                \
    constexpr zelk::member me = zelk::member_named(#name);                                                             \
    (void)k;                                                                                                           \
    row_product<me, T>(*first, *last, m, {*first <= *last, val, indx, pntrb, pntre, me.base}, {*alpha, *beta}, x, y);  \
  }
ZELK_CSR_REAL_ROW_PRODUCTS(DEFINE)
ZELK_CSR_COMPLEX_ROW_PRODUCTS(DEFINE)

void ZELK_SPBLAS(dcsr1ng__f__gemvout_par)(const index_t *first, const index_t *last, const index_t *, const index_t *,
                                          const double *, const double *val, const index_t *indx, const index_t *pntrb,
                                          const index_t *, const double *x, double *y) {
  // Here alpha is 1 and beta 0, and each row ends where the next begins, so pntrb needs one
  // position behind the last row: {1, 3, 6} describes rows of 2 and 3 entries.
  constexpr zelk::row_sum how = wide_index ? zelk::one_by_one : zelk::by_4;
  multiply_rows<zelk::member_named("dcsr1ng__f"), how, double>(
      *first, *last, {*first <= *last, val, indx, pntrb, pntrb + 1, 1}, {1, 0}, x, y);
}
