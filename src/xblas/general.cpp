// Products with general matrices.
#include "dense/vectors.h"
#include "xblas/products.h"
#include "xblas/rows.h"

namespace zelk {

// Multiplies a general matrix, as it stands or transposed, by x or by the head and tail of x, and
// merges the product into y under alpha and beta. The exports at the end put their arguments into
// an extended_product. multiply_general checks them, turns storage order and transposition into
// two steps through memory and picks the arithmetic. multiply then goes down the rows in strips:
// it clears the sums, lets add_rectangle fill them and hands them to store_results, so y is
// written strip by strip.
template <class A, int vectors, class T> static void multiply(const matrix_steps<T> &a, int64_t rows, int64_t columns,
                                                              const factors<T, vectors> &x, const result_rule &how,
                                                              const extended_product<T> &p) {
  // Rows that lie along memory are taken together with hundreds of others, so that a pass reads whole columns.
  constexpr int registers = side<A, vectors>;
  // As many registers as fit into 16 KiB in whole blocks. With 32-byte registers, doubles and one
  // vector, a block takes 4 registers or 128 bytes, so room is 128 * 4 = 512 and a strip along
  // memory has 2048 rows.
  constexpr int64_t room = 16384 / sizeof(row_sums<A, vectors>[registers]) * registers;
  row_sums<A, vectors> sums[room];
  const int64_t strip = a.row == 1 ? room * A::width : block_rows<A, vectors>;
  T *const y = first_element(p.y, rows, p.incy);
  for (int64_t i = 0; i < rows; i += strip) {
    const int64_t count = std::min(strip, rows - i);
    // A block that is only begun needs cleared sums too, hence the + 1. The minimum keeps a full
    // strip within the array: 2048 rows in blocks of 16 would give 129 * 4 = 516 registers, and
    // 512 are cleared.
    std::fill_n(sums, std::min(room, (count / block_rows<A, vectors> + 1) * registers), row_sums<A, vectors>{});
    if (how.forms_sums) add_rectangle<A, vectors>(a.from(i, 0), count, columns, x, sums);
    store_results<A, vectors>(how, p.alpha, p.beta, count, sums, y + i * p.incy, p.incy);
  }
}

template <class T> void multiply_general(const extended_product<T> &p, int32_t trans, int64_t m, int64_t n) {
  const bool by_rows = p.order == ZELK_BLAS_ROWS, plain = trans == ZELK_BLAS_PLAIN;
  // No rows (m = 0) pass: transposed, the n sums are then empty, but still go to store_results.
  if (m < 0 || n < 1 || p.incx == 0 || p.incy == 0 || p.lda < (by_rows ? n : m)) return;
  matrix_steps<T> a{p.a, 1, p.lda, trans == ZELK_BLAS_CONJUGATED};
  // Stored by columns and not transposed, element (i, j) lies at a[i + j * lda]. Storage by rows
  // or a transposition swaps the steps; both together cancel out.
  if (by_rows == plain) std::swap(a.row, a.column);
  const int64_t rows = plain ? m : n, columns = plain ? n : m;
  // With alpha zero the sums stay zero, and neither the matrix nor x is read.
  const result_rule how{.forms_sums = !is_zero(p.alpha),
                        .scales = !equals(p.alpha, 1) || (!p.tail && !is_zero(p.beta))};
  with_precision<T>(p.prec, [&]<class A>(A) {
    const T *const x = first_element(p.x, columns, p.incx);
    if (p.tail)
      multiply<A, 2>(a, rows, columns, {{x, first_element(p.tail, columns, p.incx)}, p.incx}, how, p);
    else
      multiply<A, 1>(a, rows, columns, {{x}, p.incx}, how, p);
  });
}

// The header only declares the template, so other sources can link to just these four.
template void multiply_general(const extended_product<float> &, int32_t, int64_t, int64_t);
template void multiply_general(const extended_product<double> &, int32_t, int64_t, int64_t);
template void multiply_general(const extended_product<zelk_complex_float> &, int32_t, int64_t, int64_t);
template void multiply_general(const extended_product<zelk_complex_double> &, int32_t, int64_t, int64_t);

} // namespace zelk

// The order of the values must follow the fields of extended_product. The nullptr stands for the
// missing tail and selects the product with one vector.
#define PRODUCTS(letter, T)                                                                                            \
  void zelk_xblas_avx2_blas_##letter##gemv_x ZELK_XGEMV_ARGS(T) {                                                      \
    zelk::multiply_general<T>({ZELK_BLAS_COLUMNS, *zelk::anywhere(alpha), a, *lda, x, nullptr, *incx,                  \
                               *zelk::anywhere(beta), y, *incy, *prec},                                                \
                              *trans, *m, *n);                                                                         \
  }                                                                                                                    \
  void zelk_xblas_avx2_blas_##letter##gemv2_x ZELK_XGEMV2_ARGS(T) {                                                    \
    zelk::multiply_general<T>({ZELK_BLAS_COLUMNS, *zelk::anywhere(alpha), a, *lda, head_x, tail_x, *incx,              \
                               *zelk::anywhere(beta), y, *incy, *prec},                                                \
                              *trans, *m, *n);                                                                         \
  }
PRODUCTS(s, float)
PRODUCTS(d, double)
PRODUCTS(c, zelk_complex_float)
PRODUCTS(z, zelk_complex_double)
