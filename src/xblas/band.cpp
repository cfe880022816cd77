// Products with band matrices. x moves with the rows: a lane's next term lies one diagonal further on, so that all
// lanes are busy however narrow the band is.
#include "dense/vectors.h"
#include "xblas/products.h"
#include "xblas/rows.h"

namespace zelk {

// `below` and `above` are the diagonals of op(A), which has `rows` rows and `columns` columns.
template <class A, int vectors, class T>
static void multiply(const matrix_steps<T> &a, int64_t rows, int64_t columns, int64_t below, int64_t above,
                     const factors<T, vectors> &x, const extended_product<T> &p) {
  using N = typename A::number;
  using V = typename A::V;
  // The packed elements and the factors lie on the stack, so `pass` bounds their size. A wide band
  // takes several passes, and `sums` carries its partial results from one to the next.
  constexpr int registers = side<A, vectors>, pass = 48;
  constexpr int64_t block = block_rows<A, vectors>;
  const V signs = broadcast<V>(a.conjugates ? -1 : 1);
  // A step down a diagonal is one row and one column. The two steps are 1 and lda - 1 in either
  // order, so this is lda.
  const int64_t line = a.row + a.column;
  // Short lines follow each other faster than the processor foresees.
  const int64_t ahead = line * int64_t(sizeof(T)) <= 1024 ? 3 * block * line : 0;
  T *const y = first_element(p.y, rows, p.incy);
  for (int64_t i = 0; i < rows; i += block) {
    row_sums<A, vectors> sums[registers] = {};
    // Column j of a block of diagonals holds elements (i + r, i + r + d + j) in its rows r.
    const int64_t end = std::min(above, columns - 1 - i) + 1;
    // Diagonals that miss the whole block are left out. With i = 0, blocks of 8 rows and below =
    // 20, d starts at -7, where row 7 meets column 0. Where all rows of the block lie under the
    // last column's band, the loop doesn't run, but the zero sums must still be stored, since y
    // needs its beta.
    for (int64_t d = std::max(-below, 1 - i - block); d < end; d += pass) {
      const int64_t count = std::min<int64_t>(pass, end - d), first = i + d;
      N packed[pass * registers];
      const matrix_steps<T> diagonals{a.from(i, first).a, line, a.column};
      pack_block<registers>(diagonals, rows - i, count, packed, -first, columns - first);
      typename A::wide factor[vectors][pass + block] = {};
      for (int v = 0; v < vectors; ++v) {
        // Places outside the matrix keep their zero. With first = -2, factor[0] and factor[1] stay
        // zero and factor[2] is x's element 0. The last row reaches block - 1 places beyond the
        // last diagonal, hence the longer array.
        for (int64_t j = std::max<int64_t>(0, -first); j < std::min(count + block - 1, columns - first); ++j)
          factor[v][j] = as<typename A::wide>(load<T>(x.x[v] + (first + j) * x.inc));
      }
      // The prefetches run straight through the band's storage, `block` elements for each
      // diagonal, instead of following the diagonals.
      const T *const later = a.a + i * line + (d + below) * block + ahead;
      add_columns<A, vectors>(
          count, sums, [&](int64_t c, int r, int v) __attribute__((always_inline)) {
            // One request for each cache line, and none for the second vector, which uses the same
            // elements.
            if (v == 0 && r * A::width * sizeof(T) % 64 == 0)
              _mm_prefetch(later + c * block + r * A::width, _MM_HINT_T0);
            const N element = turned(packed[c * registers + r], signs);
            // Row 3 of the block takes factor[3] at c = 0 and factor[4] at c = 1, so a register's
            // factors are neighbours and come with one load.
            return A::product(load_lanes<N>(factor[v] + c + r * A::width), element);
          });
    }
    store_results<A, vectors>({.beta_first = true}, p.alpha, p.beta, std::min(block, rows - i), sums, y + i * p.incy,
                              p.incy);
  }
}

template <class T>
void multiply_band(const extended_product<T> &p, int32_t trans, int64_t m, int64_t n, int64_t kl, int64_t ku) {
  const bool by_rows = p.order == ZELK_BLAS_ROWS, plain = trans == ZELK_BLAS_PLAIN;
  // Bad arguments leave y untouched. An empty matrix ends here too, because kl >= m holds for m =
  // 0. A zero alpha with another beta goes on: y must still be scaled.
  if (trans < ZELK_BLAS_PLAIN || trans > ZELK_BLAS_CONJUGATED || kl < 0 || kl >= m || ku < 0 || ku >= n ||
      p.lda <= kl + ku || p.incx == 0 || p.incy == 0 || (is_zero(p.alpha) && equals(p.beta, 1)))
    return;
  // a.a is the place of element (0, 0). By columns with ku = 2 and lda = 4, element (1, 2) lies at
  // 2 + 1 + 2 * 3 = 9.
  matrix_steps<T> a{p.a + (by_rows ? kl : ku), 1, p.lda - 1, trans == ZELK_BLAS_CONJUGATED};
  // Row order and transposition each exchange the steps, so together they cancel out. From here on
  // only op(A) matters.
  if (by_rows == plain) std::swap(a.row, a.column);
  const int64_t rows = plain ? m : n, columns = plain ? n : m, below = plain ? kl : ku, above = plain ? ku : kl;
  with_precision<T>(p.prec, [&]<class A>(A) {
    const T *const x = first_element(p.x, columns, p.incx);
    if (p.tail)
      multiply<A, 2>(a, rows, columns, below, above, {{x, first_element(p.tail, columns, p.incx)}, p.incx}, p);
    else
      multiply<A, 1>(a, rows, columns, below, above, {{x}, p.incx}, p);
  });
}

// The template's body stands in this source file, so callers in others link to these
// instantiations.
template void multiply_band(const extended_product<float> &, int32_t, int64_t, int64_t, int64_t, int64_t);
template void multiply_band(const extended_product<double> &, int32_t, int64_t, int64_t, int64_t, int64_t);
template void multiply_band(const extended_product<zelk_complex_float> &, int32_t, int64_t, int64_t, int64_t, int64_t);
template void multiply_band(const extended_product<zelk_complex_double> &, int32_t, int64_t, int64_t, int64_t, int64_t);

} // namespace zelk

// A null tail selects the product with one vector; the second entry point passes x as a head and a
// tail.
#define PRODUCTS(letter, T)                                                                                            \
  void zelk_xblas_avx2_blas_##letter##gbmv_x ZELK_XGBMV_ARGS(T) {                                                      \
    zelk::multiply_band<T>({ZELK_BLAS_COLUMNS, *zelk::anywhere(alpha), a, *lda, x, nullptr, *incx,                     \
                            *zelk::anywhere(beta), y, *incy, *prec},                                                   \
                           *trans, *m, *n, *kl, *ku);                                                                  \
  }                                                                                                                    \
  void zelk_xblas_avx2_blas_##letter##gbmv2_x ZELK_XGBMV2_ARGS(T) {                                                    \
    zelk::multiply_band<T>({ZELK_BLAS_COLUMNS, *zelk::anywhere(alpha), a, *lda, head_x, tail_x, *incx,                 \
                            *zelk::anywhere(beta), y, *incy, *prec},                                                   \
                           *trans, *m, *n, *kl, *ku);                                                                  \
  }
PRODUCTS(s, float)
PRODUCTS(d, double)
PRODUCTS(c, zelk_complex_float)
PRODUCTS(z, zelk_complex_double)
