// Diagonal matrices: what is stored on the diagonal, or ones.
#include "spblas/axpy.h"
#include "spblas/mm/product.h"

namespace zelk::ZELK_WIDTH {

// Entries off the diagonal are passed over, and a row without a diagonal entry is still scaled by
// beta and stored.
template <class T, layout order> static void multiply_diagonal(int64_t m, const mm_product<T, order> p) {
  for (int64_t i = 0; i < m; ++i) {
    const index_t own = p.own_column(i);
    // A copy whose ends move in to the first and last diagonal entry, so that the passes over the
    // columns don't search again. Columns 1, 4, 4, 7 with own column 4 leave 4, 4.
    csr_row<T> row = p.a.row(i);
    p.a.prefetch_behind(row);
    while (row.begin < row.end && row.columns[row.begin] != own) ++row.begin;
    while (row.begin < row.end && row.columns[row.end - 1] != own) --row.end;
    p.template for_columns<1>([&]<class V, int n>(abreast<V, n> none, int64_t j) __attribute__((always_inline)) {
      abreast<V, n> c = p.scaled_c(own, j, none);
      for (int64_t k = row.begin; k < row.end; ++k) {
        // Unsorted rows may still have other columns between the ends, such as 4, 1, 4. Repeated
        // diagonal entries are all added.
        if (row.columns[k] != own) continue;
        c.of[0] =
            plain_step::add<T, false>(c.of[0], p.template scaled<V>(row.value(k)), p.template load_b<V>(own, j, 0));
      }
      p.store_c(own, j, c);
    });
  }
}

// beta * C + alpha * B, a row or a column at a time, as they lie.
template <class T, layout order> static void add_lines(int64_t lines, index_t length, const mm_product<T, order> p) {
  // Rows of B and C are addressed in the index base of A, columns from 0.
  const int64_t begin = p.a.first_column;
  for (int64_t l = 0; l < lines; ++l) {
    constexpr bool by_rows = order == layout::row_major;
    T *const c = by_rows ? p.c.element(begin + l, 0) : p.c.element(begin, l);
    // Scaling comes first, since beta must not touch the term that axpy adds.
    scale_all<true>(length, p.beta, c);
    axpy(length, p.alpha, by_rows ? p.b.element(begin + l, 0) : p.b.element(begin, l), c);
  }
}

// The layout decides what a line is: for m = 1000 and n = 3, column-major order gives 3 lines of
// 1000 elements and row-major order 1000 lines of 3.
template <member me, class T> ZELK_INLINE void multiply(const mm_arguments<T> &in) {
  const index_t m = *in.m, n = *in.n;
  const mm_product<T, me.layout> p(in, me, 0, n, m > 0 && !me.is_unit());
  if constexpr (!me.is_unit())
    multiply_diagonal(m, p);
  else if constexpr (me.layout == layout::row_major)
    add_lines(m, n, p);
  else
    add_lines(n, m, p);
}

} // namespace zelk::ZELK_WIDTH

ZELK_CSR_MM_DIAGONALS(ZELK_DEFINE_MMOUT_SEQ)
