// Triangles and skew-symmetric matrices: the whole row is added up first, then what doesn't belong to the matrix is
// added up by itself and taken away.
#include "rounding/orders.h"
#include "spblas/mm/turned.h"

namespace zelk::ZELK_WIDTH {

// Of all entries of a row, and of those that are taken away from triangles.
template <class T> inline constexpr row_sum whole_order = std::is_same_v<T, zelk_complex_float> ? rounded_by_8
                                                          : is_complex<T> || !wide_index        ? rounded_by_4
                                                                                                : folded_by_4;
// Floats use by_16_4 with either width of index, doubles only with the narrow one.
template <class T> inline constexpr row_sum outside_order = std::is_same_v<T, zelk_complex_double> ? by_4
                                                            : is_complex<T> || (std::is_same_v<T, double> && wide_index)
                                                                ? by_8
                                                                : by_16_4;
// Of those that are taken away from skew-symmetric matrices.
template <class T> inline constexpr row_sum skew_order = is_complex<T> ? outside_order<T> : one_by_one;

// Registers that share a row: with more, the sums would lie in memory.
template <class T, layout order> inline constexpr int some = tile<order, std::is_same_v<T, zelk_complex_float> ? 1 : 2>;

// beta * C plus the whole row.
template <class V, int n, class T, layout order> ZELK_INLINE abreast<V, n>
whole_row(const mm_product<T, order> &p, const csr_row<T> &row, index_t own, int64_t j, abreast<V, n> none) {
  // sum_row tells through `rounded` which of the two steps an entry takes. alpha and a conjugation
  // are already in the factor a, so the sum needs no scaling afterwards.
  const auto add = [&](abreast<V, n> & sum, int64_t k, bool rounded) __attribute__((always_inline)) {
    const V a = p.template scaled<V>(row.value(k));
    const index_t column = row.columns[k];
    sum = each_abreast<V, n>([&](int r) __attribute__((always_inline)) {
      const V x = p.template load_b<V>(column, j, r);
      return rounded ? plain_step::add<T, true>(sum.of[r], a, x) : plain_step::add<T, false>(sum.of[r], a, x);
    });
  };
  // The sum starts from beta * C, so a row without entries still gets its scaled C. Nothing is
  // stored here: that is left to the caller.
  return sum_row<whole_order<T>>(row.begin, row.end, one_at_a_time<abreast<V, n>>(add), p.scaled_c(own, j, none));
}

// Depends on the columns of A alone, so one pass per row answers for all columns of B. An empty
// row has none.
template <class T> static bool has_any(const csr_row<T> &row, diagonal_side side, index_t own) {
  for (int64_t k = row.begin; k < row.end; ++k) {
    if (side.has(row.columns[k], own)) return true;
  }
  return false;
}

// sum - rest + alpha * x, for the ones of a unit diagonal.
template <class T, class V> ZELK_INLINE V add_unit(V sum, V rest, T alpha, V x) {
  // The difference is rounded first, then alpha * x is added with a single rounding.
  if constexpr (!is_complex<T>) {
    return fma(broadcast<V>(alpha), x, sum - rest);
  } else {
    // The real part is kept in two halves, one with sum and one with -rest, that meet at the end;
    // the imaginary part runs through both steps. With alpha = 2 + 3i, x = 1 + i, sum = 10 + 10i
    // and rest = 4 + i, first is 12 and 12, second is -7 and 14, and the result 5 + 14i.
    const V first = fma(broadcast_element<V>(alpha), real_parts(x), combine_parts(sum, sum - rest));
    const V second = fma(broadcast_pair<V>(-alpha.im, alpha.re), imaginary_parts(x), combine_parts(-rest, first));
    return combine_parts(second + first, second);
  }
}

// A row of C depends on its own row of A alone, so beta, the sum and the correction are done in
// one pass, with a single store per block of columns. In a lower triangle with a unit diagonal,
// row 2 with columns 0, 2 and 3 adds up all three, takes 2 and 3 away and adds alpha * B[2].
template <class T, layout order>
static void multiply_triangle(int64_t m, const mm_product<T, order> p, diagonal_side left_out, bool is_unit) {
  for (int64_t i = 0; i < m; ++i) {
    const index_t own = p.own_column(i);
    const csr_row<T> row = p.a.row(i);
    p.prefetch_behind(row, own);
    const bool takes_back = has_any(row, left_out, own); // taking 0 away changes nothing
    p.template for_columns<some<T, order>>([&]<class V, int n>(abreast<V, n> none,
                                                               int64_t j) __attribute__((always_inline)) {
      const abreast<V, n> sums = whole_row(p, row, own, j, none);
      p.store_c(own, j, each_abreast<V, n>([&](int r) __attribute__((always_inline)) {
                  V rest{};
                  if (takes_back) {
                    // The correction is added up from zero for one register at a time, apart from
                    // the sums, and in an order of its own. Entries that belong to the triangle
                    // are passed over, but keep their positions in that order.
                    const auto add = [&](V & sum, int64_t k, bool) __attribute__((always_inline)) {
                      const index_t column = row.columns[k];
                      if (!left_out.has(column, own)) return;
                      sum = plain_step::add<T, false>(sum, p.template scaled_back<V>(row.value(k)),
                                                      p.template load_b<V>(column, j, r));
                    };
                    rest = sum_row<outside_order<T>>(row.begin, row.end, one_at_a_time<V>(add));
                  }
                  // With a unit diagonal, rest also holds the stored diagonal entries, so only the
                  // one counts.
                  return is_unit ? add_unit(sums.of[r], rest, p.alpha, p.template load_b<V>(own, j, r))
                                 : sums.of[r] - rest;
                }));
    });
  }
}

// Two passes over A. The first gives C the product with everything that is stored. The second
// takes away what lies outside the triangle, and subtracts the mirror images of what lies inside.
template <class T, layout order>
static void multiply_skew(int64_t m, const mm_product<T, order> p, diagonal_side left_out) {
  for (int64_t i = 0; i < m; ++i) {
    const index_t own = p.own_column(i);
    const csr_row<T> row = p.a.row(i);
    p.prefetch_behind(row, own);
    p.template for_columns<some<T, order>>([&](auto none, int64_t j) __attribute__((always_inline)) {
      p.store_c(own, j, whole_row(p, row, own, j, none));
    });
  }
  // Can't be joined with the first loop: in an upper triangle images go to later rows, where
  // whole_row would still multiply them by beta.
  for (int64_t i = 0; i < m; ++i) {
    const index_t own = p.own_column(i);
    const csr_row<T> row = p.a.row(i);
    p.template prefetch_behind<true>(row, own);
    p.template for_columns<some<T, order>>([&]<class V, int n>(abreast<V, n>,
                                                               int64_t j) __attribute__((always_inline)) {
      using S = abreast<V, n>;
      const S own_b =
          each_abreast<V, n>([&](int r) __attribute__((always_inline)) { return p.template load_b<V>(own, j, r); });
      // Handles both corrections in one go. An entry that is left out, the diagonal included, goes
      // to the sum that its own row loses. One that is kept leaves the sum alone and changes C at
      // once: v in row 3 and column 1 has added v * B[1] to row 3, and now row 1 loses v * B[3],
      // both times alpha.
      const auto add = [&](S & sum, int64_t k, bool) __attribute__((always_inline)) {
        const index_t column = row.columns[k];
        const V a = p.template scaled<V>(row.value(k));
        if (left_out.has(column, own))
          sum = each_abreast<V, n>([&](int r) __attribute__((always_inline)) {
            return plain_step::add<T, false>(sum.of[r], a, p.template load_b<V>(column, j, r));
          });
        else
          p.store_c(column, j, each_abreast<V, n>([&](int r) __attribute__((always_inline)) {
                      // Subtracted, since the image of an entry in a skew-symmetric matrix is its
                      // negative.
                      return subtract_product<T, false>(p.template load_c<V>(column, j, r), a, own_b.of[r]);
                    }));
      };
      const S rest = sum_row<skew_order<T>>(row.begin, row.end, one_at_a_time<S>(add));
      // C has to be loaded again: since the first pass, images from other rows may have been
      // subtracted from this row.
      p.store_c(own, j, each_abreast<V, n>([&](int r) __attribute__((always_inline)) {
                  return p.template load_c<V>(own, j, r) - rest.of[r];
                }));
    });
  }
}

template <class T, layout order> static void multiply(const mm_arguments<T> &in, member me) {
  const int64_t first = int64_t(*in.first) - 1, last = *in.last, m = *in.m;
  // The matrix is square, so m counts the rows of C, too: without any there is nothing to scale.
  if (last <= first || m < 1) return;
  const mm_product<T, order> p(in, me, first, last, true);
  // Skew-symmetric matrices leave the diagonal out whatever is stored there, triangles only if it
  // is made of ones.
  if (me.kind == matrix_kind::skew)
    multiply_skew(m, p, outside(me.is_lower(), true));
  else
    multiply_triangle(m, p, outside(me.is_lower(), me.is_unit()), me.is_unit());
}

} // namespace zelk::ZELK_WIDTH

ZELK_CSR_MM_TRIANGLES(ZELK_DEFINE_MMOUT_COLUMNS)
ZELK_CSR_MM_SKEW(ZELK_DEFINE_MMOUT_COLUMNS)
