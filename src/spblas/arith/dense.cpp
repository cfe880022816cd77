// Dense results: the product of two sparse matrices, and alpha * A + B.
#include <cstring>

#include "rounding/steps.h"
#include "storage/compressed.h"
#include "zelk_avx2/spblas_arith.h"

namespace zelk::ZELK_WIDTH {

// An entry of A in row i and column j meets row j of B and adds to row i of C, or, transposed, the other way round.
template <class T, bool transposed, bool conjugated>
static void add_products(int64_t first, int64_t last, compressed<T> a, compressed<T> b, unaligned<T> *c, int64_t ldc) {
  for (int64_t i = first; i < last; ++i) {
    for (int64_t p = a.begin(i); p < a.end(i); ++p) {
      const int64_t j = a.index(p);
      const T x = a.value(p);
      const csr_row<T> factor = b.line(transposed ? i : j);
      unaligned<T> *row = c + (transposed ? j : i);
      for (int64_t q = factor.begin; q < factor.end; ++q) {
        unaligned<T> &sum = row[(factor.columns[q] - 1) * ldc];
        const T y = factor.value(q);
        sum = conjugated ? add_conjugate<T>(sum, x, y) : add_half_fused<T>(sum, y, x);
      }
    }
  }
}

// Clears rows first_row to last_row - 1 of C and adds the products of A's rows.
template <class T, bool transposed> static void multiply_to_dense(bool conjugated, int64_t first, int64_t last,
                                                                  int64_t first_row, int64_t last_row, int64_t columns,
                                                                  compressed<T> a, compressed<T> b, T *c, int64_t ldc) {
  if (first_row < last_row) {
    for (int64_t j = 0; j < columns; ++j) {
      std::memset(static_cast<void *>(c + first_row + j * ldc), 0, (last_row - first_row) * sizeof(T));
    }
  }
  const auto run = conjugated && is_complex<T> ? add_products<T, transposed, true> : add_products<T, transposed, false>;
  run(first, last, a, b, anywhere(c), ldc);
}

// A := alpha * A + B, a column at a time.
template <class T> static void update_dense ZELK_SPBLAS_UPDATE_DENSE_ARGS(index_t, T) {
  using V = reg<real_of<T>>;
  constexpr int64_t step = lanes<V> / parts<T>;
  const T factor = *anywhere(alpha);
  V real, imaginary; // what a's real parts are multiplied by, and its imaginary parts
  if constexpr (is_complex<T>) {
    real = broadcast_pair<V>(factor.re, factor.im);
    imaginary = broadcast_pair<V>(-factor.im, factor.re);
  } else {
    real = broadcast<V>(factor);
  }
  // Double complex rounds the last rows, where they don't make four, in another way.
  const int64_t fused = std::is_same_v<T, zelk_complex_double> ? *m / 4 * 4 : *m;
  for (int64_t j = 0; j < *n; ++j) {
    unaligned<T> *x = anywhere(a) + j * *lda;
    const unaligned<T> *y = anywhere(b) + j * *ldb;
    int64_t i = 0;
    for (; i + step <= fused; i += step) {
      const V vx = load<V>(x + i), vy = load<V>(y + i);
      if constexpr (is_complex<T>)
        store(x + i, fma(imaginary, imaginary_parts(vx), fma(real, real_parts(vx), vy)));
      else
        store(x + i, fma(real, vx, vy));
    }
    for (; i < fused; ++i) x[i] = plain_step::add<T, false, T>(y[i], factor, x[i]);
    for (; i < *m; ++i) x[i] = add_half_whole<T>(y[i], x[i], factor);
  }
}

} // namespace zelk::ZELK_WIDTH

#define MULTIPLY_TO_DENSE(name, T)                                                                                     \
  void ZELK_SPBLAS(name) ZELK_SPBLAS_MULTIPLY_TO_DENSE_ARGS(zelk::ZELK_WIDTH::index_t, T) {                            \
    const int64_t from = int64_t(*first) - 1;                                                                          \
    zelk::ZELK_WIDTH::multiply_to_dense<T, false>(*conj, from, *last, from, *last, *n, {a, ja, ia}, {b, jb, ib}, c,    \
                                                  *ldc);                                                               \
  }
MULTIPLY_TO_DENSE(scsrmultd_ker, float)
MULTIPLY_TO_DENSE(dcsrmultd_ker, double)
MULTIPLY_TO_DENSE(ccsrmultd_ker, zelk_complex_float)
MULTIPLY_TO_DENSE(zcsrmultd_ker, zelk_complex_double)

#define MULTIPLY_TRANSPOSED_TO_DENSE(name, T)                                                                          \
  void ZELK_SPBLAS(name) ZELK_SPBLAS_MULTIPLY_TRANSPOSED_TO_DENSE_ARGS(zelk::ZELK_WIDTH::index_t, T) {                 \
    zelk::ZELK_WIDTH::multiply_to_dense<T, true>(*conj, 0, *m, 0, *k, *n, {a, ja, ia}, {b, jb, ib}, c, *ldc);          \
  }
MULTIPLY_TRANSPOSED_TO_DENSE(scsrmultd_ker_t, float)
MULTIPLY_TRANSPOSED_TO_DENSE(dcsrmultd_ker_t, double)
MULTIPLY_TRANSPOSED_TO_DENSE(ccsrmultd_ker_t, zelk_complex_float)
MULTIPLY_TRANSPOSED_TO_DENSE(zcsrmultd_ker_t, zelk_complex_double)

#define UPDATE_DENSE(name, T)                                                                                          \
  void ZELK_SPBLAS(name) ZELK_SPBLAS_UPDATE_DENSE_ARGS(zelk::ZELK_WIDTH::index_t, T) {                                 \
    zelk::ZELK_WIDTH::update_dense<T>(m, n, a, lda, b, ldb, alpha);                                                    \
  }
UPDATE_DENSE(smatcopy, float)
UPDATE_DENSE(dmatcopy, double)
UPDATE_DENSE(cmatcopy, zelk_complex_float)
UPDATE_DENSE(zmatcopy, zelk_complex_double)
