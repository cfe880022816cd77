// General matrices times column-major ones: a row's sum is finished, then scaled.
#include "rounding/orders.h"
#include "spblas/mm/turned.h"
#include "storage/row_terms.h"

namespace zelk::ZELK_WIDTH {

// How many entries of a row are summed side by side, which decides the last bits of a result.
// Doubles go by eight with 32-bit indices but one by one with 64-bit ones; singles go one by one
// with both.
template <class T> inline constexpr row_sum row_order = is_complex<T>                              ? rounded_by_4
                                                        : std::is_same_v<T, double> && !wide_index ? rounded_by_8
                                                                                                   : rounded_one_by_one;

template <bool conjugates, class T, layout order>
static void multiply_by_columns(int64_t m, const mm_product<T, order> p) {
  using step = std::conditional_t<is_complex<T>, difference_step<conjugates>, plain_step>;
  for (int64_t i = 0; i < m; ++i) {
    // The row's number in the index base of A, by which rows of C are addressed.
    const index_t own = p.own_column(i);
    const csr_row<T> row = p.a.row(i);
    p.prefetch_behind(row, own);
    // V spans several columns or one, and each lane sums the whole row for its own column.
    p.template for_columns<1>([&]<class V>(abreast<V, 1>, int64_t j) __attribute__((always_inline)) {
      const column_terms<V, part::all, T, order, step> terms{row, p.b.from(j), own};
      const V sum = sum_row<row_order<T>>(row.begin, row.end, terms);
      // Alpha is applied to the finished sum. If C isn't to be read, its old contents, NaN
      // included, can't reach the result.
      p.c.store_row(own, j,
                    p.reads_c
                        ? scaled_sum<scaling_order::y_s_alpha>(p.alpha, sum, p.beta, p.c.template load_row<V>(own, j))
                        : times<T>(sum, broadcast_element<V>(p.alpha)));
    });
  }
}

template <class T, layout order> static void multiply(const mm_arguments<T> &in, member me) {
  // Columns first to last, counted from 1, become a half-open range from 0.
  const int64_t first = int64_t(*in.first) - 1, last = *in.last, m = *in.m;
  if (last <= first || m < 1) return;
  const mm_product<T, order> p(in, me, first, last, true);
  // Only complex types get a conjugating version compiled.
  if constexpr (is_complex<T>) {
    if (me.is_conjugated()) return multiply_by_columns<true>(m, p);
  }
  multiply_by_columns<false>(m, p);
}

} // namespace zelk::ZELK_WIDTH

ZELK_CSR_MM_COLUMNS(ZELK_DEFINE_MMOUT_COLUMNS)
