// Symmetric and Hermitian matrices, of which one triangle is used: every entry adds to its own row's sum, and as its
// mirror image to C at once.
#include "rounding/orders.h"
#include "spblas/mm/product.h"

namespace zelk::ZELK_WIDTH {

// Of a row beside a diagonal of ones. Beside a stored one it is a single running sum.
template <class T> inline constexpr row_sum unit_order = std::is_same_v<T, zelk_complex_float> ? by_8
                                                         : is_complex<T>                       ? by_4
                                                                                               : one_by_one;

// Whether the image of an entry is conjugated: p.conjugates speaks of the image, too.
struct mirror {
  bool conjugates_own, is_hermitian;
};

// C + alpha * sum at the end of a row with ones on its diagonal, column-major. A row without entries rounds the other
// product of the imaginary part.
template <class T, class V> ZELK_INLINE V add_scaled_sum(V c, T alpha, V sum, bool has_entries) {
  if constexpr (!is_complex<T>) {
    return c + broadcast<V>(alpha) * sum;
  } else {
    const V a = broadcast_element<V>(alpha), real = real_parts(sum) * a;
    const V fused = has_entries ? fma(broadcast<V>(alpha.re), sum, real)
                                : fma(broadcast<V>(alpha.im), swap_pairs(sum), broadcast<V>(alpha.re) * sum);
    return combine_parts((real + c) - broadcast<V>(alpha.im) * swap_pairs(sum), fused + c);
  }
}

template <bool is_unit, class T, layout order>
static void multiply_mirrored(int64_t m, const mm_product<T, order> p, diagonal_side left_out, mirror how) {
  constexpr bool by_rows = order == layout::row_major;
  p.scale_c(m);
  for (int64_t i = 0; i < m; ++i) {
    const index_t own = p.own_column(i);
    const csr_row<T> row = p.a.row(i);
    p.a.prefetch_behind(row);
    p.c.template for_columns<true>([&]<class V>(V, int64_t j) __attribute__((always_inline)) {
      const V own_b = p.b.template load_row<V>(own, j), alpha = broadcast_element<V>(p.alpha);
      V scaled_b = rounded_product<T>(own_b, p.alpha);
      if constexpr (is_unit && is_complex<T>) scaled_b = combine_parts(scaled_b, times<T>(own_b, alpha));
      const auto add = [&](V & sum, int64_t k, bool) __attribute__((always_inline)) {
        const index_t column = row.columns[k];
        if (left_out.has(column, own)) {
          if (is_unit || column != own) return;
          const T value = row.value(k);
          if constexpr (is_complex<T>) {
            if (how.is_hermitian) {
              sum = fma(broadcast<V>(value.re), own_b, sum);
              return;
            }
          }
          sum = plain_step::add<T, false>(sum, broadcast_element<V>(how.conjugates_own ? conjugate(value) : value),
                                          own_b);
          return;
        }
        const T value = row.value(k);
        V image = p.c.template load_row<V>(column, j);
        if constexpr (by_rows) {
          image = plain_step::add<T, false>(image, broadcast_element<V>(p.scaled(value)), own_b);
        } else {
          const V a = broadcast_element<V>(p.conjugates ? conjugate(value) : value);
          image = is_unit ? plain_step::add<T, false>(image, scaled_b, a) : add_half_fused<T>(image, a, scaled_b);
        }
        p.c.store_row(column, j, image);
        sum = plain_step::add<T, false>(sum, broadcast_element<V>(how.conjugates_own ? conjugate(value) : value),
                                        p.b.template load_row<V>(column, j));
      };
      const auto terms = one_at_a_time<V>(add);
      V sum;
      if constexpr (!is_unit)
        sum = sum_row<one_by_one>(row.begin, row.end, terms);
      else if constexpr (by_rows)
        sum = sum_row<unit_order<T>>(row.begin, row.end, terms) + own_b;
      else
        sum = sum_row<unit_order<T>>(row.begin, row.end, terms, own_b);
      V c = p.c.template load_row<V>(own, j);
      if constexpr (is_unit && !by_rows)
        c = add_scaled_sum(c, p.alpha, sum, row.begin < row.end);
      else if constexpr (is_unit || !by_rows)
        c = plain_step::add<T, false>(c, alpha, sum);
      else
        c = plain_step::add<T, false>(c, sum, alpha);
      p.c.store_row(own, j, c);
    });
  }
}

template <member me, class T> ZELK_INLINE void multiply(const mm_arguments<T> &in) {
  const int64_t first = int64_t(*in.first) - 1, last = *in.last, m = *in.m;
  if (last <= first || m < 1) return;
  constexpr bool is_hermitian = me.kind == matrix_kind::hermitian;
  constexpr bool conjugates_own = me.operation != operation::plain;
  mm_product<T, me.layout> p(in, me, first, last, true);
  p.conjugates = conjugates_own != is_hermitian;
  multiply_mirrored<me.is_unit()>(m, p, outside(me.is_lower(), true), {conjugates_own, is_hermitian});
}

} // namespace zelk::ZELK_WIDTH

ZELK_CSR_MM_MIRRORED(ZELK_DEFINE_MMOUT_PAR)
