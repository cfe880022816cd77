// Products that take the whole matrix in one call: its diagonal, and transposed triangles.
#include "core/zelk_core.h"
#include "spblas/csr/orders.h"
#include "spblas/row_terms.h"
#include "spblas/scale.h"
#include "zelk_avx2/spblas.h"

namespace zelk {

#define AXPY(name, I, T)                                                                                               \
  inline void axpy(I n, T alpha, const T *x, T *y) {                                                                   \
    static const I one = 1;                                                                                            \
    name(&n, &alpha, x, &one, y, &one);                                                                                \
  }
AXPY(zelk_blas_lp64_saxpy, int32_t, float)
AXPY(zelk_blas_lp64_daxpy, int32_t, double)
AXPY(zelk_blas_saxpy, int64_t, float)
AXPY(zelk_blas_daxpy, int64_t, double)

} // namespace zelk

namespace zelk::ZELK_WIDTH {

// The diagonal entries of a row, times alpha and x. In registers, 64-bit kernels scale x first, the others the value.
template <class T> struct diagonal_terms {
  using S = T;
  static constexpr bool packed = true;
  csr_row<T> row;
  index_t own;
  T alpha, x;

  template <bool rounded, class V> ZELK_INLINE void add(V &sum, int64_t i) const {
    if constexpr (lanes<V> == 1) {
      if (row.columns[i] == own) sum = fma<T>(anywhere(row.values)[i] * alpha, x, sum);
    } else {
      const V value = load<V>(row.values + i);
      const V next = wide_index ? fma(value, broadcast<V>(alpha * x), sum)
                                : fma(value * broadcast<V>(alpha), broadcast<V>(x), sum);
      sum = lanes_in<part::diagonal, V>(row.columns + i, own) ? next : sum;
    }
  }
};

template <member me, class T>
static void add_row(const csr_row<T> &row, index_t own, T alpha, const T x, unaligned<T> *y) {
  if constexpr (me.kind == matrix_kind::diagonal) {
    const T sum = sum_row<find(product_orders, me, wide_index)>(row.count, diagonal_terms<T>{row, own, alpha, x});
    if (sum != 0) y[own] = sum + y[own];
  } else {
    constexpr int group = find(transposed_groups, me, wide_index);
    const int64_t grouped = group ? row.count / group * group : 0;
    const T scaled_x = alpha * x;
    for (int64_t p = 0; p < row.count; ++p) {
      const index_t column = row.columns[p];
      if (!lies_in<read_part(me)>(column, own)) continue;
      const T value = anywhere(row.values)[p];
      y[column] = p < grouped ? fma<T>(value, scaled_x, y[column]) : fma<T>(alpha * value, x, y[column]);
    }
    if (me.is_unit()) y[own] = fma<T>(alpha, x, y[own]);
  }
}

template <member me, class T>
static void whole_product(index_t m, index_t k, T alpha, const csr_matrix<T> &a, const T *x, T *y, T beta) {
  scale_all(k, beta, y);
  if constexpr (me.kind == matrix_kind::diagonal && me.is_unit()) {
    axpy(m, alpha, x, y);
  } else {
    auto *stored_y = anywhere(y - a.first_column);
    for (int64_t i = 0; i < m; ++i) add_row<me, T>(a.row(i), i + a.first_column, alpha, anywhere(x)[i], stored_y);
  }
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

#define DEFINE(T, name)                                                                                                \
  void ZELK_SPBLAS(name##__mvout_seq) ZELK_MVOUT_SEQ_ARGS(index_t, T) {                                                \
    constexpr zelk::member me = zelk::member_named(#name);                                                             \
    whole_product<me, T>(*m, *k, *alpha, {val, indx, pntrb, pntre, me.base}, x, y, *beta);                             \
  }
ZELK_CSR_REAL_WHOLE_PRODUCTS(DEFINE)
