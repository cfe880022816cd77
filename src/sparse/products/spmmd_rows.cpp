// One row of the product of two sparse matrices, added to a row of a dense one.
#include "rounding/scaling.h"
#include "simd/width.h"
#include "zelk_avx2/sparse_product.h"

namespace zelk::ZELK_WIDTH {

// How the imaginary part of a complex product is formed: which of its two products is rounded before the other one is
// fused into it.
enum class pairing { real_by_imaginary_fused, imaginary_by_real_fused };

// A row of B is taken in groups of `group` entries and a rest. Within a group, both products of an imaginary part are
// fused into the sum; in the rest, their own sum is rounded first.
template <int group, pairing rest> struct complex_rounding {
  // Returns sum + s·b. The real part is formed alike everywhere; `in_group` decides how often the
  // imaginary part is rounded.
  template <class T> static ZELK_INLINE T add(T s, T b, T sum, bool in_group) {
    using R = real_of<T>;
    // The product of the imaginary parts is rounded on its own, the real one is fused with it, and
    // the addition to the sum rounds once more.
    const R re = sum.re + fma(s.re, b.re, -(s.im * b.im));
    if (in_group) return {re, fma(s.re, b.im, fma(s.im, b.re, sum.im))};
    // Three roundings here against two within a group. `rest` says which product goes into the fma
    // unrounded, a choice that can change the last bit.
    const R im = rest == pairing::real_by_imaginary_fused ? fma(s.re, b.im, s.im * b.re) : fma(s.im, b.re, s.re * b.im);
    return {re, sum.im + im};
  }
  static constexpr index_t size = group;
};

// With a size of 1 there is no rest, since length % 1 is 0, and a real product has nothing to
// pair: one fma per entry.
struct real_rounding {
  template <class T> static ZELK_INLINE T add(T s, T b, T sum, bool) { return fma(s, b, sum); }
  static constexpr index_t size = 1;
};

// Positions from start and end index values and col_indx directly, with no base taken off. A row's
// end has its own array, so rows may have gaps between them.
template <class T> struct csr_rows {
  const T *values;
  const index_t *start, *end, *col_indx;
};

// Each entry of A's row scales the row of B that its column names and adds it to C. Column j lies
// at c + j * stride, so the leading dimension suits a matrix stored by columns and 1 one stored by
// rows. A null alpha means no scaling.
template <class Rounding, class T> static void add_row(index_t nnz, const index_t *a_col_indx, const T *a_values,
                                                       const csr_rows<T> &b, T *c, int64_t stride,
                                                       const T *alpha = nullptr) {
  for (index_t i = 0; i < nnz; ++i) {
    const index_t start = b.start[a_col_indx[i]], length = b.end[a_col_indx[i]] - start;
    T s = load<T>(a_values + i);
    if (alpha) {
      // The copy keeps the entry as it was, because s.re is already overwritten when the imaginary
      // part is formed again. For double complex that part has alpha->re * a.im rounded first and
      // the other product fused with it.
      const T a = s;
      s = times(*alpha, a);
      if constexpr (std::is_same_v<T, zelk_complex_double>) s.im = fma(alpha->im, a.re, alpha->re * a.im);
    }
    // Groups count from the start of each row of B. With 11 entries and a size of 4 the remainder
    // is 3, so entries 0 to 7 are added as grouped and 8 to 10 as the rest. A row shorter than the
    // size is all rest.
    const index_t grouped = length - length % Rounding::size;
    for (index_t p = 0; p < length; ++p) {
      T *to = c + b.col_indx[start + p] * stride;
      // Loaded and stored entry by entry, so that a column which the row of B repeats finds the
      // sum already updated.
      store(to, Rounding::add(s, load<T>(b.values + start + p), load<T>(to), p < grouped));
    }
  }
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

// B's columns count from c itself, while the row kernels scale from c + first_col. They scale
// before adding, or beta would reach the new products too.
#define ROW nnz, a_col_indx, a_values, {b_values, b_rows_start, b_rows_end, b_col_indx}, c

// By columns, and by rows; each plain and with alpha.
#define KERNELS(letter, T, by_columns, by_columns_alpha, by_rows, by_rows_alpha)                                       \
  int64_t ZELK_SPARSE(letter##_csr_ng_n_spmmd_f_ker) ZELK_SPARSE_SPMMD_F(index_t, , T) {                               \
    add_row<by_columns, T>(ROW, ldc);                                                                                  \
    return 0;                                                                                                          \
  }                                                                                                                    \
  int64_t ZELK_SPARSE(letter##_csr_ng_n_spmmd_alf_f_ker) ZELK_SPARSE_SPMMD_ALF_F(index_t, , T) {                       \
    add_row<by_columns_alpha, T>(ROW, ldc, &alpha);                                                                    \
    return 0;                                                                                                          \
  }                                                                                                                    \
  int64_t ZELK_SPARSE(letter##_csr_ng_n_spmmd_c_ker) ZELK_SPARSE_SPMMD_C(index_t, , T) {                               \
    zelk::scale_all(ncols, beta, c + first_col);                                                                       \
    add_row<by_rows, T>(ROW, 1);                                                                                       \
    return 0;                                                                                                          \
  }                                                                                                                    \
  int64_t ZELK_SPARSE(letter##_csr_ng_n_spmmd_alf_c_ker) ZELK_SPARSE_SPMMD_ALF_C(index_t, , T) {                       \
    zelk::scale_all(ncols, beta, c + first_col);                                                                       \
    add_row<by_rows_alpha, T>(ROW, 1, &alpha);                                                                         \
    return 0;                                                                                                          \
  }

using in_fours = complex_rounding<4, pairing::real_by_imaginary_fused>;
using in_eights = complex_rounding<8, pairing::real_by_imaginary_fused>;
using in_fours_crossed = complex_rounding<4, pairing::imaginary_by_real_fused>;

// Real types round alike in all four kernels. For complex ones the grouping affects the result:
// float takes fours by columns and eights by rows, and double fuses the other product in the rest
// when there is no alpha. Exchanging these types can change last digits.
KERNELS(s, float, real_rounding, real_rounding, real_rounding, real_rounding)
KERNELS(d, double, real_rounding, real_rounding, real_rounding, real_rounding)
KERNELS(c, zelk_complex_float, in_fours, in_fours, in_eights, in_eights)
KERNELS(z, zelk_complex_double, in_fours_crossed, in_fours, in_fours_crossed, in_fours)
