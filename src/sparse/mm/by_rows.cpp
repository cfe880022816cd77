// General CSR matrices times dense ones by rows: registers of a row of C stay there while the entries of A's row pass.
#include "dense/columns.h"
#include "rounding/steps.h"
#include "storage/csr.h"
#include "zelk_avx2/sparse_mm.h"

namespace zelk::ZELK_WIDTH {

template <class T> struct product_by_rows {
  csr_matrix<T> a;
  dense_columns<const T, layout::row_major> b; // its rows count from the base
  dense_columns<T, layout::row_major> c;
  T alpha, beta;
};

// The columns from j on that `count` registers hold, in one row.
template <int count, class V, class T>
static ZELK_INLINE void multiply_row(const product_by_rows<T> &p, int64_t i, const csr_row<T> &row, int64_t j) {
  using step = range_step<false>;
  constexpr int width = sizeof(V) / sizeof(T);
  V sums[count] = {};
  for (int64_t k = row.begin; k < row.end; ++k) {
    const V a = broadcast_element<V>(row.value(k));
    const T *const b = p.b.element(row.columns[k], j);
#pragma GCC unroll 8
    for (int r = 0; r < count; ++r) sums[r] = step::add<T, false>(sums[r], a, load<V>(b + r * width));
  }
  const V alpha = broadcast_element<V>(p.alpha), beta = broadcast_element<V>(p.beta);
  const bool reads_c = !is_zero(p.beta);
  T *const c = p.c.element(i, j);
#pragma GCC unroll 8
  for (int r = 0; r < count; ++r) {
    const V scaled = times<T>(alpha, sums[r]);
    store(c + r * width, reads_c ? step::add<T, false>(scaled, beta, load<V>(c + r * width)) : scaled);
  }
}

// The columns from j on: eight registers at a time, then half as many, down to single elements. Two single complex ones
// share a register: only a last one by itself rounds its products as a whole.
template <class T, int elements_at_once = 8 * 32 / sizeof(T)>
static ZELK_INLINE void multiply_columns(const product_by_rows<T> &p, int64_t i, const csr_row<T> &row, int64_t j) {
  constexpr int count = std::max<int>(1, elements_at_once * sizeof(T) / 32);
  using V = elements<T, elements_at_once / count>;
  for (; p.c.last - j >= elements_at_once; j += elements_at_once) multiply_row<count, V>(p, i, row, j);
  if constexpr (elements_at_once > 1) multiply_columns<T, elements_at_once / 2>(p, i, row, j);
}

template <class T> static void multiply_by_rows(int64_t start, int64_t end, const product_by_rows<T> &p) {
  for (int64_t i = start; i < end; ++i) {
    const csr_row<T> row = p.a.row(i);
    p.a.prefetch_behind(row);
    multiply_columns(p, i, row, 0);
  }
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

#define KERNEL(letter, T)                                                                                              \
  int64_t ZELK_SPARSE(letter##_csr_ng_n_mm_c_ker) ZELK_SPARSE_MM(index_t, , T) {                                       \
    multiply_by_rows<T>(start, end,                                                                                    \
                        {{values, col_indx, rows_start, rows_end, base},                                               \
                         {b - int64_t(base) * ldb, ldb},                                                               \
                         {c, ldc, 0, n},                                                                               \
                         alpha,                                                                                        \
                         beta});                                                                                       \
    return 0;                                                                                                          \
  }
KERNEL(s, float)
KERNEL(d, double)
KERNEL(c, zelk_complex_float)
KERNEL(z, zelk_complex_double)
