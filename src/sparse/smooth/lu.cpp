// The sweeps of the LU smoother, on CSR rows and on packed ones.
#include "rounding/orders.h"
#include "rounding/quotients.h"
#include "rounding/terms.h"
#include "simd/width.h"
#include "zelk_avx2/sparse_smooth.h"

namespace zelk::ZELK_WIDTH {

// Last step of a row in both kinds of sweep: `rest` is b[i] less the row's products, and the pivot
// made from the diagonal turns it into x[i]. The diagonal has an array of its own.
template <class T> static void finish_row(index_t i, element_register<T> rest, const T *diagonal, T *x) {
  anywhere(x)[i] = pivot<T>(anywhere(diagonal)[i], !is_complex<T>).apply(to_element<T>(rest));
}

// One sweep down and one up, both in place. Each row subtracts the products of all its entries
// from b[i], reading x as the rows before left it, so the rows can't be reordered or run side by
// side.
template <class T> static void smooth_rows(index_t n, const T *diagonal, const T *values, const index_t *row_ptr,
                                           const index_t *columns, T *x, const T *b) {
  constexpr row_sum order = rounded_by_lanes<real_of<T>>;
  const auto terms =
      products_of<subtracted<plain_step>>(in_a_row<T>{values}, at_positions<T, index_t>{x, anywhere(columns)});
  const auto solve = [&](index_t i) {
    // Positions are used as they stand, so row_ptr and columns have to count from 0.
    const index_t begin = anywhere(row_ptr)[i], end = anywhere(row_ptr)[i + 1];
    const auto start = load<element_register<T>>(b + i);
    // Every row waits for the one before. Sums of short ones are there sooner when each has a register of its own.
    const auto rest = end - begin < 16 ? sum_row<order>(begin, end, unpacked(terms), start)
                                       : sum_row<order>(begin, end, terms, start);
    finish_row(i, rest, diagonal, x);
  };
  for (index_t i = 0; i < n; ++i) solve(i);
  // Starts from the x of the sweep down: row i now sees values of this sweep for the columns
  // behind it and of the last one for those before it.
  for (index_t i = n - 1; i >= 0; --i) solve(i);
}

// The sum less the products of entries i to end - 1. Whole steps add up theirs first.
template <bool in_eights, class T> ZELK_INLINE element_register<T> subtract_entries(element_register<T> sum, int64_t i,
                                                                                    int64_t end, const in_a_row<T> &a,
                                                                                    const at_positions<T, int16_t> &x) {
  if constexpr (!is_complex<T> && !in_eights) {
    return subtract_fours(sum, i, end, a, x);
  } else {
    constexpr row_sum order = is_complex<T> ? folded_by_4 : folded_pairs;
    constexpr int step = order.stages[0].entries;
    // -0.0 is the neutral start of a sum: adding it keeps a -0.0, which +0.0 would turn into +0.0.
    const auto none = broadcast<element_register<T>>(real_of<T>(-0.0));
    // The products of a whole step are summed apart and taken from `sum` at once; those left over
    // are subtracted directly below. If a step has 8 entries, 19 entries make two steps and leave
    // 3.
    for (; i <= end - step; i += step) sum = sum - sum_row<order>(i, i + step, products_of(a, x), none);
    return sum_row<order>(i, end, products_of<subtracted<plain_step>>(a, x), sum);
  }
}

// The same two sweeps without row pointers: the entries of the rows lie one after another, the
// inner ones of a row before its outer ones, and the counts alone tell where a row begins.
template <class T> static void smooth_packed(index_t n, const uint8_t *inner_count, const uint8_t *outer_count,
                                             const int16_t *offsets, const T *values, const T *diagonal, T *x,
                                             const T *b) {
  const auto solve = [&]<bool forward>(std::bool_constant<forward>, index_t i, int64_t begin) {
    const in_a_row<T> a{values};
    const int64_t outer = begin + inner_count[i], end = outer + outer_count[i];
    auto rest = load<element_register<T>>(b + i);
    // Inner offsets count from the row itself, outer ones from the end of the n rows. With n =
    // 100, offset -3 in row 10 reads x[7] as an inner entry, and outer offset 5 reads x[105].
    rest = subtract_entries<forward>(rest, begin, outer, a, at_positions<T, int16_t>{x + i, anywhere(offsets)});
    rest = subtract_entries<false>(rest, outer, end, a, at_positions<T, int16_t>{x + n, anywhere(offsets)});
    finish_row(i, rest, diagonal, x);
  };
  int64_t at = 0;
  for (index_t i = 0; i < n; ++i) {
    solve(std::true_type{}, i, at);
    at += inner_count[i] + outer_count[i];
  }
  for (index_t i = n - 1; i >= 0; --i) {
    // Steps back over the row before solving it, as `at` stands at its end. Rows of 3, 2 and 4
    // entries begin at 0, 3 and 5; from 9 this finds 5, 3 and 0 again.
    at -= inner_count[i] + outer_count[i];
    solve(std::false_type{}, i, at);
  }
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

#define KERNELS(letter, T)                                                                                             \
  sparse_status ZELK_SPARSE(letter##_csr_lu_smoother_def_ker) ZELK_SPARSE_LU_SMOOTHER(index_t, , T) {                  \
    smooth_rows<T>(row_end - row_begin, diagonal, values, row_ptr, col_indx, x, b);                                    \
    return sparse_success;                                                                                             \
  }                                                                                                                    \
  sparse_status ZELK_SPARSE(letter##_csr_lu_smoother_opt_ker) ZELK_SPARSE_LU_SMOOTHER_PACKED(index_t, , T) {           \
    smooth_packed<T>(n, inner_count, outer_count, offsets, values, diagonal, x, b);                                    \
    return sparse_success;                                                                                             \
  }
KERNELS(s, float)
KERNELS(d, double)
KERNELS(c, zelk_complex_float)
KERNELS(z, zelk_complex_double)
