// Symmetric and Hermitian matrices, of which one triangle is used: every entry adds to its own row's sum, and as its
// mirror image to C at once.
#include "rounding/orders.h"
#include "spblas/mm/turned.h"

namespace zelk::ZELK_WIDTH {

// Of a row beside a diagonal of ones. Beside a stored one it is a single running sum.
template <class T> inline constexpr row_sum unit_order = std::is_same_v<T, zelk_complex_float> ? by_8
                                                         : is_complex<T>                       ? by_4
                                                                                               : one_by_one;

// Whether the image of an entry is conjugated: p.conjugates speaks of the image, too.
struct mirror {
  // conjugates_own goes for entries as they add to their own row's sum, the conjugates of
  // mm_product for their images. In a Hermitian matrix exactly one of the two is conjugated, in a
  // symmetric one both or neither.
  bool conjugates_own, is_hermitian;
};

// C + alpha * sum at the end of a row with ones on its diagonal, column-major. A row without entries rounds the other
// product of the imaginary part.
template <class T, class V> ZELK_INLINE V add_scaled_sum(V c, T alpha, V sum, bool has_entries) {
  if constexpr (!is_complex<T>) {
    return c + broadcast<V>(alpha) * sum;
  } else {
    // With alpha = 2 + 3i and sum = 5 + 7i, real holds 10 and 15. The real part becomes 10 + c - 3
    // * 7, the imaginary one 2 * 7 + 15 + c. With entries 3 * 5 is the imaginary product that is
    // rounded by itself, without them 2 * 7.
    const V a = broadcast_element<V>(alpha), real = real_parts(sum) * a;
    const V fused = has_entries ? fma(broadcast<V>(alpha.re), sum, real)
                                : fma(broadcast<V>(alpha.im), swap_pairs(sum), broadcast<V>(alpha.re) * sum);
    return combine_parts((real + c) - broadcast<V>(alpha.im) * swap_pairs(sum), fused + c);
  }
}

// Row i gathers its sum without alpha while its entries already add their images to other rows of
// C; alpha times the sum reaches its own row last. by_rows decides what alpha multiplies in an
// image: the entry, or else B's element.
template <bool is_unit, bool by_rows, class T, layout order>
static void multiply_mirrored(int64_t m, const mm_product<T, order> p, diagonal_side left_out, mirror how) {
  constexpr int wanted = is_unit && std::is_same_v<T, zelk_complex_float> ? 1 : 2, some = tile<order, wanted>;
  // Has to come before the first row: images reach rows of C that come earlier or later, and beta
  // applied row by row would also scale images that had already arrived.
  p.scale_c(m);
  for (int64_t i = 0; i < m; ++i) {
    const index_t own = p.own_column(i);
    const csr_row<T> row = p.a.row(i);
    p.a.prefetch_behind(row);
    p.template for_columns<some>([&]<class V, int n>(abreast<V, n>, int64_t j) __attribute__((always_inline)) {
      using S = abreast<V, n>;
      const V alpha = broadcast_element<V>(p.alpha);
      const S own_b =
          each_abreast<V, n>([&](int r) __attribute__((always_inline)) { return p.template load_b<V>(own, j, r); });
      S scaled_b{};
      // The images of a whole row share alpha times B's own row, so it is formed once. With
      // complex numbers and a unit diagonal, its real parts come from rounded_product and its
      // imaginary ones from times.
      if constexpr (!by_rows) {
        scaled_b = each_abreast<V, n>([&](int r) __attribute__((always_inline)) {
          const V x = own_b.of[r], rounded = rounded_product<T>(x, p.alpha);
          if constexpr (is_unit && is_complex<T>)
            return combine_parts(rounded, times<T>(x, alpha));
          else
            return rounded;
        });
      }
      const auto add = [&](S & sum, int64_t k, bool) __attribute__((always_inline)) {
        const index_t column = row.columns[k];
        // The diagonal counts as left out here, so an image always belongs to another row. A
        // stored diagonal entry adds to the own sum alone, and is skipped where the diagonal is
        // made of ones.
        const bool is_image = !left_out.has(column, own);
        if (!is_image && (is_unit || column != own)) return;
        const T value = row.value(k);
        if (is_image) {
          V a;
          if constexpr (by_rows)
            a = p.template scaled<V>(value);
          else
            a = broadcast_element<V>(p.conjugates ? conjugate(value) : value);
          // For an entry v in row 5 and column 2, row 2 of C takes alpha * v * B[5] here, and the
          // sum of row 5 takes v * B[2] below. The store is immediate, so a column that occurs
          // twice adds up.
          p.store_c(column, j, each_abreast<V, n>([&](int r) __attribute__((always_inline)) {
                      const V c = p.template load_c<V>(column, j, r);
                      if constexpr (by_rows)
                        return plain_step::add<T, false>(c, a, own_b.of[r]);
                      else
                        return is_unit ? plain_step::add<T, false>(c, scaled_b.of[r], a)
                                       : add_half_fused<T>(c, a, scaled_b.of[r]);
                    }));
        }
        const V a = broadcast_element<V>(how.conjugates_own ? conjugate(value) : value);
        // The diagonal of a Hermitian matrix is real, so an imaginary part that is stored there is
        // ignored.
        const bool is_real = !is_image && how.is_hermitian;
        sum = each_abreast<V, n>([&](int r) __attribute__((always_inline)) {
          const V x = is_image ? p.template load_b<V>(column, j, r) : own_b.of[r];
          if constexpr (is_complex<T>) {
            if (is_real) return fma(real_parts(a), x, sum.of[r]);
          }
          return plain_step::add<T, false>(sum.of[r], a, x);
        });
      };
      const auto terms = one_at_a_time<S>(add);
      S sum;
      // The ones on the diagonal contribute B's own row: added behind the finished sum if by_rows,
      // otherwise handed to sum_row.
      if constexpr (!is_unit)
        sum = sum_row<one_by_one>(row.begin, row.end, terms);
      else if constexpr (by_rows)
        sum = sum_row<unit_order<T>>(row.begin, row.end, terms) + own_b;
      else
        sum = sum_row<unit_order<T>>(row.begin, row.end, terms, own_b);
      // C is loaded only now, so it includes the images from rows before. This row's images went
      // elsewhere and can't be overwritten.
      p.store_c(own, j, each_abreast<V, n>([&](int r) __attribute__((always_inline)) {
                  const V c = p.template load_c<V>(own, j, r);
                  if constexpr (is_unit && !by_rows)
                    return add_scaled_sum(c, p.alpha, sum.of[r], row.begin < row.end);
                  else if constexpr (is_unit || !by_rows)
                    return plain_step::add<T, false>(c, alpha, sum.of[r]);
                  else
                    return plain_step::add<T, false>(c, sum.of[r], alpha);
                }));
    });
  }
}

template <class T, layout order> static void multiply(const mm_arguments<T> &in, member me) {
  // Columns count from 1 and the last is included: 3 to 5 becomes first = 2 and last = 5, three
  // columns. Without columns or rows C isn't even scaled.
  const int64_t first = int64_t(*in.first) - 1, last = *in.last, m = *in.m;
  if (last <= first || m < 1) return;
  const bool is_hermitian = me.kind == matrix_kind::hermitian, conjugates_own = me.operation != operation::plain;
  mm_product<T, order> p(in, me, first, last, true);
  // Replaces the constructor's choice, which doesn't tell own entries from images. In a plain
  // Hermitian product only the images are conjugated, with other operations only the own entries.
  p.conjugates = conjugates_own != is_hermitian;
  const diagonal_side left_out = outside(me.is_lower(), true);
  const mirror how = {conjugates_own, is_hermitian};
  const auto run = [&]<bool is_unit>(std::bool_constant<is_unit>) {
    if (me.layout == layout::row_major)
      multiply_mirrored<is_unit, true>(m, p, left_out, how);
    else
      multiply_mirrored<is_unit, false>(m, p, left_out, how);
  };
  me.is_unit() ? run(std::true_type{}) : run(std::false_type{});
}

} // namespace zelk::ZELK_WIDTH

ZELK_CSR_MM_MIRRORED(ZELK_DEFINE_MMOUT_COLUMNS)
