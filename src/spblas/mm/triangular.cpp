// Triangles and skew-symmetric matrices: the whole row is added up first, then what doesn't belong to the matrix is
// added up by itself and taken away.
#include "rounding/orders.h"
#include "spblas/mm/product.h"

namespace zelk::ZELK_WIDTH {

// Of all entries of a row, and of those that are taken away from triangles.
template <class T> inline constexpr row_sum whole_order = std::is_same_v<T, zelk_complex_float> ? rounded_by_8
                                                          : is_complex<T> || !wide_index        ? rounded_by_4
                                                                                                : folded_by_4;
template <class T> inline constexpr row_sum outside_order = std::is_same_v<T, zelk_complex_double> ? by_4
                                                            : is_complex<T> || (std::is_same_v<T, double> && wide_index)
                                                                ? by_8
                                                                : by_16_4;
// Of those that are taken away from skew-symmetric matrices.
template <class T> inline constexpr row_sum skew_order = is_complex<T> ? outside_order<T> : one_by_one;

// beta * C plus the whole row.
template <class V, class T, layout order>
ZELK_INLINE V whole_row(const mm_product<T, order> &p, const csr_row<T> &row, index_t own, int64_t j) {
  const auto add = [&](V & sum, int64_t k, bool rounded) __attribute__((always_inline)) {
    const V a = broadcast_element<V>(p.scaled(row.value(k))), x = p.b.template load_row<V>(row.columns[k], j);
    sum = rounded ? plain_step::add<T, true>(sum, a, x) : plain_step::add<T, false>(sum, a, x);
  };
  return sum_row<whole_order<T>>(row.begin, row.end, one_at_a_time<V>(add), p.template scaled_c<V>(own, j));
}

template <class T> static bool has_any(const csr_row<T> &row, diagonal_side side, index_t own) {
  for (int64_t k = row.begin; k < row.end; ++k) {
    if (side.has(row.columns[k], own)) return true;
  }
  return false;
}

// sum - rest + alpha * x, for the ones of a unit diagonal.
template <class T, class V> ZELK_INLINE V add_unit(V sum, V rest, T alpha, V x) {
  if constexpr (!is_complex<T>) {
    return fma(broadcast<V>(alpha), x, sum - rest);
  } else {
    const V first = fma(broadcast_element<V>(alpha), real_parts(x), combine_parts(sum, sum - rest));
    const V second = fma(broadcast_pair<V>(-alpha.im, alpha.re), imaginary_parts(x), combine_parts(-rest, first));
    return combine_parts(second + first, second);
  }
}

template <class T, layout order>
static void multiply_triangle(int64_t m, const mm_product<T, order> p, diagonal_side left_out, bool is_unit) {
  for (int64_t i = 0; i < m; ++i) {
    const index_t own = p.own_column(i);
    const csr_row<T> row = p.a.row(i);
    p.a.prefetch_behind(row);
    const bool takes_back = has_any(row, left_out, own); // taking 0 away changes nothing
    p.c.template for_columns<true>([&]<class V>(V, int64_t j) __attribute__((always_inline)) {
      const V sum = whole_row<V>(p, row, own, j);
      V rest{};
      if (takes_back) {
        const auto add = [&](V & sum, int64_t k, bool) __attribute__((always_inline)) {
          const index_t column = row.columns[k];
          if (!left_out.has(column, own)) return;
          sum = plain_step::add<T, false>(sum, broadcast_element<V>(p.scaled_back(row.value(k))),
                                          p.b.template load_row<V>(column, j));
        };
        rest = sum_row<outside_order<T>>(row.begin, row.end, one_at_a_time<V>(add));
      }
      p.c.store_row(own, j, is_unit ? add_unit(sum, rest, p.alpha, p.b.template load_row<V>(own, j)) : sum - rest);
    });
  }
}

template <class T, layout order>
static void multiply_skew(int64_t m, const mm_product<T, order> p, diagonal_side left_out) {
  for (int64_t i = 0; i < m; ++i) {
    const index_t own = p.own_column(i);
    const csr_row<T> row = p.a.row(i);
    p.a.prefetch_behind(row);
    p.c.template for_columns<true>([&]<class V>(V, int64_t j) __attribute__((always_inline)) {
      p.c.store_row(own, j, whole_row<V>(p, row, own, j));
    });
  }
  for (int64_t i = 0; i < m; ++i) {
    const index_t own = p.own_column(i);
    const csr_row<T> row = p.a.row(i);
    p.a.prefetch_behind(row);
    p.c.template for_columns<true>([&]<class V>(V, int64_t j) __attribute__((always_inline)) {
      const V own_b = p.b.template load_row<V>(own, j);
      const auto add = [&](V & sum, int64_t k, bool) __attribute__((always_inline)) {
        const index_t column = row.columns[k];
        const V a = broadcast_element<V>(p.scaled(row.value(k)));
        if (left_out.has(column, own))
          sum = plain_step::add<T, false>(sum, a, p.b.template load_row<V>(column, j));
        else
          p.c.store_row(column, j, subtract_product<T, false>(p.c.template load_row<V>(column, j), a, own_b));
      };
      const V rest = sum_row<skew_order<T>>(row.begin, row.end, one_at_a_time<V>(add));
      p.c.store_row(own, j, p.c.template load_row<V>(own, j) - rest);
    });
  }
}

template <member me, class T> ZELK_INLINE void multiply(const mm_arguments<T> &in) {
  const int64_t first = int64_t(*in.first) - 1, last = *in.last, m = *in.m;
  if (last <= first || m < 1) return;
  const mm_product<T, me.layout> p(in, me, first, last, true);
  if constexpr (me.kind == matrix_kind::skew)
    multiply_skew(m, p, outside(me.is_lower(), true));
  else
    multiply_triangle(m, p, outside(me.is_lower(), me.is_unit()), me.is_unit());
}

} // namespace zelk::ZELK_WIDTH

ZELK_CSR_MM_TRIANGLES(ZELK_DEFINE_MMOUT_PAR)
ZELK_CSR_MM_SKEW(ZELK_DEFINE_MMOUT_PAR)
