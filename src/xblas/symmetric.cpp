// Products with symmetric and Hermitian matrices, of which one triangle is read. The rows of a block take the elements
// that the other triangle would hold from the columns.
#include "dense/vectors.h"
#include "xblas/products.h"
#include "xblas/rows.h"

namespace zelk {

// Element (i, j) by its place in the whole matrix: `left` of the diagonal, or from the diagonal on.
template <class T> struct folded_matrix {
  // Both describe the same array, with their steps swapped against each other. So one reads the
  // stored triangle directly, while the other finds element (i, j) where (j, i) is stored. In a
  // Hermitian matrix only the latter conjugates.
  matrix_steps<T> left, right;
  bool hermitian;
};

// The block on the diagonal that begins with row i.
template <class A, int vectors, class T> static void add_diagonal_block(const folded_matrix<T> &a, int64_t i,
                                                                        int64_t count, const factors<T, vectors> &x,
                                                                        row_sums<A, vectors> *sums) {
  using N = typename A::number;
  using V = typename A::V;
  // `count` is at most `block`. The copy is stored by columns that lie `block` elements apart, and
  // rows from `count` on stay zero, so that whole registers can be loaded from it even for a short
  // block.
  constexpr int registers = side<A, vectors>, block = block_rows<A, vectors>;
  T whole[block * block] = {};
  for (int64_t c = 0; c < count; ++c) {
    for (int64_t r = 0; r < count; ++r) {
      const matrix_steps<T> &from = c < r ? a.left : a.right;
      const T element = load<T>(from.from(i + r, i + c).a);
      T &own = whole[r + c * block];
      own = from.conjugates ? conjugate(element) : element;
      if constexpr (is_complex<T>) {
        // Whatever is stored as the imaginary part of a Hermitian diagonal is ignored.
        if (r == c && a.hermitian) own.im = 0;
      }
    }
  }
  // The column in which a lane meets a diagonal that counts as real.
  V real_at[registers];
  // Row k meets the diagonal in column k, so each lane gets the number of its row within the
  // block. With 4 lanes, the lane of register 1 that holds element 2 gets 4 + 2 = 6. No column
  // matches -1.
  for (int r = 0; r < registers; ++r) {
    for (int lane = 0; lane < A::width; ++lane)
      real_at[r][lane] = a.hermitian ? r * A::width + lane_order<N>(lane) : -1;
  }
  add_columns<A, vectors>(
      count, sums, [&](int64_t c, int r, int v) __attribute__((always_inline)) {
        const N element = load_lanes<N>(whole + c * block + r * A::width),
                factor = spread_factor<A>(x.x[v] + c * x.inc);
        const auto product = A::product(element, factor);
        // A zero imaginary part isn't harmless in a full product: (2 + 0i) * (inf + 1i) has the
        // imaginary part 2 * 1 + 0 * inf, a NaN, where the real product gives 2.
        if constexpr (is_complex<T>)
          return chosen(real_at[r] == broadcast<V>(c), A::real_product(element.re, factor), product);
        else
          return product;
      });
}

// As many columns as a block has rows join the sums of the rows beside the diagonal, and what they hold joins the sums
// of the rows that mirror them. So memory is read once. In `lines` the rows lie along memory.
template <class A, int vectors, class T>
static void add_mirrored(const matrix_steps<T> &lines, bool mirror_conjugates, int64_t rows,
                         const factors<T, vectors> &x_of_rows, const factors<T, vectors> &x_of_columns,
                         row_sums<A, vectors> *sums, row_sums<A, vectors> *mirrored) {
  using N = typename A::number;
  using V = typename A::V;
  // `rows` must be a multiple of the width, since only full registers are loaded. `sums` and
  // `mirrored` must not overlap: the mirrored sums live in column_sum during the loop and are
  // written back at its end.
  constexpr int registers = side<A, vectors>, width = A::width;
  const V signs = broadcast<V>(lines.conjugates ? -1 : 1), mirrored_signs = broadcast<V>(mirror_conjugates ? -1 : 1);
  typename A::wide factor[vectors][registers * width];
  for (int v = 0; v < vectors; ++v) {
    for (int c = 0; c < registers * width; ++c)
      factor[v][c] = as<typename A::wide>(load<T>(x_of_columns.x[v] + c * x_of_columns.inc));
  }
  row_sums<A, vectors> column_sum[registers];
  std::copy_n(mirrored, registers, column_sum);
  for (int64_t i = 0; i < rows; i += width, ++sums) {
    row_sums<A, vectors> sum = *sums;
#pragma GCC unroll 8
    for (int r = 0; r < registers; ++r) {
      const T *const first = lines.from(i, r * width).a;
      N across[width];
      // Each tile of width by width elements serves twice. Its columns, times x at their column,
      // join the sum of rows i to i + width - 1. Transposed, across[k] holds row i + k with one
      // column in each lane; times x at that row, it joins the sums of the mirrored rows.
      load_transposed<1>(first, lines.column, across);
#pragma GCC unroll 8
      for (int k = 0; k < width; ++k) {
        const T *const column = first + k * lines.column;
        // Only a hint, so it may point beyond the end of the column.
        _mm_prefetch(column + 128, _MM_HINT_T0);
#pragma GCC unroll 2
        for (int v = 0; v < vectors; ++v) {
          const N by = spread<N>(factor[v][r * width + k]);
          const N by_mirrored = spread_factor<A>(x_of_rows.x[v] + (i + k) * x_of_rows.inc);
          sum.of[v] = sum.of[v] + A::product(turned(load_lanes<N>(column), signs), by);
          column_sum[r].of[v] = column_sum[r].of[v] + A::product(turned(across[k], mirrored_signs), by_mirrored);
        }
      }
    }
    *sums = sum;
  }
  std::copy_n(column_sum, registers, mirrored);
}

// The square on the diagonal that begins with row i and consists of whole blocks.
template <class A, int vectors, class T> static void add_square(const folded_matrix<T> &a, int64_t i, int64_t count,
                                                                const factors<T, vectors> &x,
                                                                row_sums<A, vectors> *sums) {
  // Each pair of different blocks is visited once. With three blocks and `below`, block 0 is
  // paired with 1 and 2, then block 1 with 2; otherwise block 1 is paired with 0, then block 2
  // with 0 and 1. Either way a row takes its terms from left to right: those before its diagonal
  // block, the block, those behind it. In extra precision the square is at most one block, and
  // there are no pairs.
  constexpr int64_t block = block_rows<A, vectors>;
  const bool below = a.left.row == 1; // the triangle's columns begin on the diagonal, or end there
  for (int64_t j = 0; j < count; j += block) {
    row_sums<A, vectors> *const own = sums + j / A::width;
    if constexpr (!A::is_extra) {
      if (!below) add_mirrored<A, vectors>(a.right.from(i, i + j), a.left.conjugates, j, x, x.from(j), sums, own);
    }
    add_diagonal_block<A, vectors>(a, i + j, block, x.from(j), own);
    if constexpr (!A::is_extra) {
      const int64_t next = j + block;
      if (below)
        add_mirrored<A, vectors>(a.left.from(i + next, i + j), a.right.conjugates, count - next, x.from(next),
                                 x.from(j), sums + next / A::width, own);
    }
  }
}

// Sums of as many rows as there is room for are formed together. In extra precision arithmetic is the limit, not
// memory, and a block is enough.
template <class A, int vectors, class T> static void multiply(const folded_matrix<T> &a, int64_t n,
                                                              const factors<T, vectors> &x, const result_rule &how,
                                                              const extended_product<T> &p, int64_t most_rows) {
  constexpr int registers = side<A, vectors>;
  constexpr int64_t block = block_rows<A, vectors>, width = A::width;
  // With 32-byte registers, doubles and one vector, a block takes 128 bytes and holds 16 rows, so
  // 64 KiB make 512 blocks or 8192 rows.
  constexpr int64_t blocks = A::is_extra ? 1 : 65536 / sizeof(row_sums<A, vectors>[registers]);
  // Rounded down to whole blocks, but never below one: with blocks of 16 rows, a limit of 100
  // gives 96 where the room allows it, and a limit of 5 still gives 16.
  const int64_t strip = std::clamp(most_rows / block, int64_t(1), blocks) * block;
  T *const y = first_element(p.y, n, p.incy);
  row_sums<A, vectors> sums[blocks * registers];
  for (int64_t i = 0; i < n; i += strip) {
    // Only the last strip can have a rest, as the others are whole blocks. With 40 rows left and
    // blocks of 16, `whole` is 32 and `rest` is 8, and three blocks of sums are cleared.
    const int64_t count = std::min(strip, n - i), whole = count / block * block, rest = count - whole;
    std::fill_n(sums, (whole / block + (rest > 0)) * registers, row_sums<A, vectors>{});
    if (how.forms_sums) {
      // The calls follow the columns from left to right, so that each row adds its terms in the
      // order 0 to n - 1. Another order would round differently.
      const int64_t last = i + whole, next = i + count;
      add_rectangle<A, vectors>(a.left.from(i, 0), count, i, x, sums);
      add_square<A, vectors>(a, i, whole, x.from(i), sums);
      if (rest > 0) {
        row_sums<A, vectors> *const own = sums + whole / width;
        // The rest is too short for add_mirrored, so the rectangle between it and the whole blocks
        // is read twice: here for the rows above, and in the next call for the rows of the rest.
        add_rectangle<A, vectors>(a.right.from(i, last), whole, rest, x.from(last), sums);
        add_rectangle<A, vectors>(a.left.from(last, i), rest, whole, x.from(i), own);
        add_diagonal_block<A, vectors>(a, last, rest, x.from(last), own);
      }
      add_rectangle<A, vectors>(a.right.from(i, next), count, n - next, x.from(next), sums);
    }
    store_results<A, vectors>(how, p.alpha, p.beta, count, sums, y + i * p.incy, p.incy);
  }
}

template <class T>
void multiply_symmetric(const extended_product<T> &p, bool hermitian, int32_t uplo, int64_t n, int64_t strip) {
  const bool upper = uplo == ZELK_BLAS_UPPER, by_rows = p.order == ZELK_BLAS_ROWS;
  // A Hermitian product without a tail insists on a known `uplo`. Elsewhere every code but
  // ZELK_BLAS_UPPER means the lower triangle.
  if (n < 1 || p.lda < n || p.incx == 0 || p.incy == 0 || (is_zero(p.alpha) && equals(p.beta, 1)) ||
      (hermitian && !p.tail && !upper && uplo != ZELK_BLAS_LOWER))
    return;
  // As written, the steps fit a lower triangle stored by columns: (3, 1) is read at a[3 + lda],
  // and (1, 3) at a[1 * lda + 3], the same element. An upper triangle stored by rows looks the
  // same in memory. The other two cases need the swap below. Which side conjugates depends on the
  // triangle alone, not on the storage order.
  folded_matrix<T> a{{p.a, 1, p.lda, hermitian && upper}, {p.a, p.lda, 1, hermitian && !upper}, hermitian};
  if (upper != by_rows) {
    std::swap(a.left.row, a.left.column);
    std::swap(a.right.row, a.right.column);
  }
  result_rule how{.adds_first = true};
  // With a tail both settings keep their defaults, whatever alpha is.
  if (!p.tail) {
    how.forms_sums = !is_zero(p.alpha);
    how.scales = !equals(p.alpha, 1);
  }
  // An unknown precision calls nothing and leaves y as it was.
  with_precision<T>(p.prec, [&]<class A>(A) {
    const T *const x = first_element(p.x, n, p.incx);
    if (p.tail)
      multiply<A, 2>(a, n, {{x, first_element(p.tail, n, p.incx)}, p.incx}, how, p, strip);
    else
      multiply<A, 1>(a, n, {{x}, p.incx}, how, p, strip);
  });
}

template void multiply_symmetric(const extended_product<float> &, bool, int32_t, int64_t, int64_t);
template void multiply_symmetric(const extended_product<double> &, bool, int32_t, int64_t, int64_t);
template void multiply_symmetric(const extended_product<zelk_complex_float> &, bool, int32_t, int64_t, int64_t);
template void multiply_symmetric(const extended_product<zelk_complex_double> &, bool, int32_t, int64_t, int64_t);

} // namespace zelk

// `strip` is left at its default, so the exports form the sums of as many rows together as there
// is room for. csymv and chemv differ only in the flag.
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
