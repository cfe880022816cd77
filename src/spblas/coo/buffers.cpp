// General products through two buffers, in which the rows of B and C lie in one piece. Entries go in pairs.
#include "dense/copies.h"
#include "rounding/steps.h"
#include "simd/width.h"
#include "zelk_avx2/spblas_coo.h"

namespace zelk::ZELK_WIDTH {

// c + t·b + u·x, for two entries of one row. The last double elements, fewer than four, round both products.
template <class T, class V> ZELK_INLINE V add_two(V c, V t, V b, V u, V x) {
  if constexpr (is_complex<T>) {
    // Imaginary parts take one product after the other, while real parts first sum what comes from
    // the real parts of both factors and then add the rest. The two orders round differently, so
    // this is not the same as two calls of plain_step::add.
    const V im = plain_step::add<T, false>(plain_step::add<T, false>(c, t, b), u, x);
    const V direct = fma(real_parts(u), x, fma(real_parts(t), b, c));
    // Holds what the imaginary factors take from the real parts: for t = 1 + 2i, b = 3 + 4i and u
    // = 0, direct gives 3 and this -8, together -5.
    const V crossed = fma(-imaginary_parts(u), swap_pairs(x), -(imaginary_parts(t) * swap_pairs(b)));
    return combine_parts(direct + crossed, im);
  } else {
    constexpr bool rounded = std::is_same_v<V, double>;
    return plain_step::add<T, rounded>(plain_step::add<T, rounded>(c, t, b), u, x);
  }
}

// Views of both buffers, without owning them. Column j of row i lies at i * length + j, so an
// entry of the matrix adds a multiple of one contiguous row of B to one of C. Columns count from 0
// and `last` is excluded.
template <class T> struct row_buffers {
  const T *b;
  T *c;
  int64_t length, first, last; // of a row, and the columns that count

  void add(int64_t row, int64_t column, T factor) const {
    T *const to = c + row * length;
    const T *const from = b + column * length;
    each_register<T>(first, last, [=]<class V>(V, int64_t j) {
      store(to + j, plain_step::add<T, false>(load<V>(to + j), broadcast_element<V>(factor), load<V>(from + j)));
    });
  }
  // Loads and stores the row of C once for two entries.
  void add_to_one_row(int64_t row, const int64_t (&columns)[2], const T (&factors)[2]) const {
    T *const to = c + row * length;
    const T *const b0 = b + columns[0] * length, *const b1 = b + columns[1] * length;
    const T t0 = factors[0], t1 = factors[1];
    each_register<T>(first, last, [=]<class V>(V, int64_t j) {
      store(to + j, add_two<T>(load<V>(to + j), broadcast_element<V>(t0), load<V>(b0 + j), broadcast_element<V>(t1),
                               load<V>(b1 + j)));
    });
  }
  // The second entry of a pair that shares its column. Real types don't tell it from others.
  void add_second(int64_t row, int64_t column, T factor) const {
    T *const to = c + row * length;
    const T *const from = b + column * length;
    each_register<T>(first, last, [=]<class V>(V, int64_t j) {
      store(to + j, difference_step<>::add<T, false>(load<V>(to + j), broadcast_element<V>(factor), load<V>(from + j)));
    });
  }
};

// Columns first to last count from 1, both included. Results are added to what cwork already
// holds, as it is not cleared here.
template <class T> static void multiply_in_buffers(int64_t first, int64_t last, int64_t m, int64_t k, T alpha,
                                                   const T *val, const index_t *rowind, const index_t *colind,
                                                   int64_t nnz, const T *b, int64_t ldb, T *bwork, T *cwork) {
  if (last < 1) return;
  // The result is laid out for the larger of m and k, so cwork must have that many rows and bwork
  // room for them.
  const int64_t rows = std::max(m, k);
  // Turns columns of B into rows of `last` elements. Columns before `first` are copied too, which
  // keeps the column's number as its place.
  if (k > 0) copy_block<output::buffer>(k, last, strided<T>(bwork, last), strided<const T>(b, 1, ldb));
  const row_buffers<T> buffers{bwork, cwork, last, first - 1, last};
  const auto *row = anywhere(rowind), *column = anywhere(colind);
  const auto factor = [=](int64_t p) { return scaled_entry(alpha, T(anywhere(val)[p])); };
  for (int64_t p = 0; p < nnz && first <= last; p += 2) {
    const int64_t i = int64_t(row[p]) - 1, j = int64_t(column[p]) - 1;
    // An odd count leaves one entry without a partner: of 5, the pairs are 0 and 1, 2 and 3, and
    // entry 4 goes alone.
    if (p + 1 == nnz) {
      buffers.add(i, j, factor(p));
      break;
    }
    const int64_t next_i = int64_t(row[p + 1]) - 1, next_j = int64_t(column[p + 1]) - 1;
    // Pairs are fixed by position, not by row: two entries of one row that fall into different
    // pairs are added separately, and complex results can round differently.
    if (i == next_i) {
      buffers.add_to_one_row(i, {j, next_j}, {factor(p), factor(p + 1)});
    } else {
      buffers.add(i, j, factor(p));
      j == next_j ? buffers.add_second(next_i, j, factor(p + 1)) : buffers.add(next_i, next_j, factor(p + 1));
    }
  }
  // Must follow the loop, because it overwrites the copy of B. It turns rows back into columns:
  // with last = 2 and rows = 3, cwork[1], row 0 of column 1, goes to bwork[3].
  if (rows > 0) copy_block<output::buffer>(last, rows, strided<T>(bwork, rows), strided<const T>(cwork, 1, last));
}

} // namespace zelk::ZELK_WIDTH

// The matrix C of the arguments is neither read nor written: the product is left in bwork, column
// by column.
#define DEFINE(T, name)                                                                                                \
  void ZELK_SPBLAS(name##__mmout_par) ZELK_COO_BUFFERED_ARGS(zelk::ZELK_WIDTH::index_t, T) {                           \
    (void)unused_c, (void)unused_ldc;                                                                                  \
    zelk::ZELK_WIDTH::multiply_in_buffers<T>(*first, *last, *m, *k, *alpha, val, rowind, colind, *nnz, b, *ldb, bwork, \
                                             cwork);                                                                   \
  }
ZELK_COO_BUFFERED_PRODUCTS(DEFINE)
