// Products with symmetric and Hermitian matrices, of which one triangle is read. The rows of a block take the elements
// that the other triangle would hold from the columns.
#include "dense/vectors.h"
#include "xblas/products.h"
#include "xblas/rows.h"

namespace zelk {

// Element (i, j) by its place in the whole matrix: `left` of the diagonal, or from the diagonal on.
template <class T> struct folded_matrix {
  matrix_steps<T> left, right;
  bool hermitian;
};

// The block on the diagonal that begins with row i.
template <class A, int vectors, class T> static void add_diagonal_block(const folded_matrix<T> &a, int64_t i,
                                                                        int64_t count, const factors<T, vectors> &x,
                                                                        row_sums<A, vectors> *sums) {
  using N = typename A::number;
  using V = typename A::V;
  constexpr int registers = side<A, vectors>, block = block_rows<A, vectors>;
  T whole[block * block] = {};
  for (int64_t c = 0; c < count; ++c) {
    for (int64_t r = 0; r < count; ++r) {
      const matrix_steps<T> &from = c < r ? a.left : a.right;
      const T element = load<T>(from.from(i + r, i + c).a);
      whole[r + c * block] = from.conjugates ? conjugate(element) : element;
    }
  }
  // The column in which a lane meets a diagonal that counts as real.
  V real_at[registers];
  for (int r = 0; r < registers; ++r) {
    for (int lane = 0; lane < A::width; ++lane)
      real_at[r][lane] = a.hermitian ? r * A::width + lane_order<N>(lane) : -1;
  }
  add_columns<A, vectors>(
      count, sums, [&](int64_t c, int r, int v) __attribute__((always_inline)) {
        const N element = load_lanes<N>(whole + c * block + r * A::width),
                factor = spread_factor<A>(x.x[v] + c * x.inc);
        const auto product = A::product(element, factor);
        if constexpr (is_complex<T>)
          return chosen(real_at[r] == broadcast<V>(c), A::real_product(element.re, factor), product);
        else
          return product;
      });
}

template <class A, int vectors, class T> static void multiply(const folded_matrix<T> &a, int64_t n,
                                                              const factors<T, vectors> &x, const update &how,
                                                              const extended_product<T> &p) {
  constexpr int64_t block = block_rows<A, vectors>;
  T *const y = first_element(p.y, n, p.incy);
  for (int64_t i = 0; i < n; i += block) {
    const int64_t count = std::min(block, n - i), next = i + count;
    row_sums<A, vectors> sums[side<A, vectors>] = {};
    if (how.forms_sums) {
      add_rectangle<A, vectors>(a.left.from(i, 0), count, i, x, sums);
      add_diagonal_block<A, vectors>(a, i, count, x.from(i), sums);
      add_rectangle<A, vectors>(a.right.from(i, next), count, n - next, x.from(next), sums);
    }
    store_results<A, vectors>(how, p.alpha, p.beta, count, sums, y + i * p.incy, p.incy);
  }
}

template <class T> void multiply_symmetric(const extended_product<T> &p, bool hermitian, int32_t uplo, int64_t n) {
  const bool upper = uplo == ZELK_BLAS_UPPER, by_rows = p.order == ZELK_BLAS_ROWS;
  if (n < 1 || p.lda < n || p.incx == 0 || p.incy == 0 || (is_zero(p.alpha) && equals(p.beta, 1)) ||
      (hermitian && !p.tail && !upper && uplo != ZELK_BLAS_LOWER))
    return;
  folded_matrix<T> a{{p.a, 1, p.lda, hermitian && upper}, {p.a, p.lda, 1, hermitian && !upper}, hermitian};
  if (upper != by_rows) {
    std::swap(a.left.row, a.left.column);
    std::swap(a.right.row, a.right.column);
  }
  update how{.adds_first = true};
  if (!p.tail) {
    how.forms_sums = !is_zero(p.alpha);
    how.scales = !equals(p.alpha, 1);
    how.reads_y = how.scales || !is_zero(p.beta);
  }
  with_precision<T>(p.prec, [&]<class A>(A) {
    const T *const x = first_element(p.x, n, p.incx);
    if (p.tail)
      multiply<A, 2>(a, n, {{x, first_element(p.tail, n, p.incx)}, p.incx}, how, p);
    else
      multiply<A, 1>(a, n, {{x}, p.incx}, how, p);
  });
}

template void multiply_symmetric(const extended_product<float> &, bool, int32_t, int64_t);
template void multiply_symmetric(const extended_product<double> &, bool, int32_t, int64_t);
template void multiply_symmetric(const extended_product<zelk_complex_float> &, bool, int32_t, int64_t);
template void multiply_symmetric(const extended_product<zelk_complex_double> &, bool, int32_t, int64_t);

} // namespace zelk

#define PRODUCTS(name, T, hermitian)                                                                                   \
  void zelk_xblas_avx2_blas_##name##_x ZELK_XSYMV_ARGS(T) {                                                            \
    zelk::multiply_symmetric<T>({ZELK_BLAS_COLUMNS, *zelk::anywhere(alpha), a, *lda, x, nullptr, *incx,                \
                                 *zelk::anywhere(beta), y, *incy, *prec},                                              \
                                hermitian, *uplo, *n);                                                                 \
  }                                                                                                                    \
  void zelk_xblas_avx2_blas_##name##2_x ZELK_XSYMV2_ARGS(T) {                                                          \
    zelk::multiply_symmetric<T>({ZELK_BLAS_COLUMNS, *zelk::anywhere(alpha), a, *lda, head_x, tail_x, *incx,            \
                                 *zelk::anywhere(beta), y, *incy, *prec},                                              \
                                hermitian, *uplo, *n);                                                                 \
  }
PRODUCTS(ssymv, float, false)
PRODUCTS(dsymv, double, false)
PRODUCTS(csymv, zelk_complex_float, false)
PRODUCTS(zsymv, zelk_complex_double, false)
PRODUCTS(chemv, zelk_complex_float, true)
PRODUCTS(zhemv, zelk_complex_double, true)
