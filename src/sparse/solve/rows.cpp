// Solves with a triangular or diagonal CSR matrix, a row a call.
#include "rounding/orders.h"
#include "rounding/quotients.h"
#include "rounding/terms.h"
#include "storage/row_terms.h"
#include "zelk_avx2/sparse_solve.h"

namespace zelk::ZELK_WIDTH {

// The sum less the row's products with y, where y points to the element of stored column 0.
template <class T>
ZELK_INLINE element_register<T> subtract_row(element_register<T> sum, const csr_row<T> &row, const T *y) {
  const unaligned<T> *const solved = anywhere(y);
  if constexpr (is_complex<T>)
    return sum_row<by_4>(row.begin, row.end, row_terms<T, part::all, taken_by_parts_step>{row, solved, 0}, sum);
  else if constexpr (std::is_same_v<T, float>)
    return sum_row<rounded_by_8>(row.begin, row.end, row_terms<T, part::all, subtracted<plain_step>>{row, solved, 0},
                                 sum);
  else
    return subtract_fours(sum, row.begin, row.end, in_a_row<T>{row.values}, at_positions<T, index_t>{y, row.columns});
}

// Complex quotients multiply by a reciprocal, but for single ones of a diagonal that isn't conjugated.
template <class T, bool conjugates = false> ZELK_INLINE T divide(T x, bool unit, const T *diagonal) {
  constexpr bool divides = !is_complex<T> || (is_single<T> && !conjugates);
  const T d = unit ? number<T>(1) : *anywhere(diagonal);
  return pivot<T>(conjugates ? conjugate(d) : d, divides).apply(x);
}

// `row` has the entries on one side of the diagonal, whose value lies at `diagonal`.
template <class T> static void solve_row(index_t i, T alpha, const csr_row<T> &row, bool unit, index_t diagonal,
                                         const T *x, T *y, index_t base) {
  const T right_side = times<T>(alpha, anywhere(x)[i]);
  const T rest = to_element<T>(subtract_row<T>(to_register(right_side), row, y - base));
  anywhere(y)[i] = divide(rest, unit, row.values + diagonal);
}

template <class T, bool conjugates = false>
static void solve_diagonal(index_t i, T alpha, const T *values, bool unit, index_t diagonal, const T *x, T *y) {
  anywhere(y)[i] = divide<T, conjugates>(times<T>(alpha, anywhere(x)[i]), unit, values + diagonal);
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

#define KERNELS(letter, T)                                                                                             \
  int64_t ZELK_SPARSE(letter##_csr_ntl_sv_ker) ZELK_SPARSE_SOLVE_LOWER_ROW(index_t, , T) {                             \
    const index_t i = zelk::anywhere(row_order)[step], diagonal = zelk::anywhere(diag_pos)[i];                         \
    const int64_t begin = int64_t(zelk::anywhere(rows_start)[i]) - base;                                               \
    solve_row<T>(i, alpha, {begin, diagonal, values, zelk::anywhere(col_indx)}, unit_diag, diagonal, x, y, base);      \
    return 0;                                                                                                          \
  }                                                                                                                    \
  int64_t ZELK_SPARSE(letter##_csr_ntu_sv_ker) ZELK_SPARSE_SOLVE_UPPER_ROW(index_t, , T) {                             \
    const index_t i = zelk::anywhere(row_order)[step], diagonal = zelk::anywhere(diag_pos)[i];                         \
    const int64_t end = int64_t(zelk::anywhere(rows_end)[i]) - base;                                                   \
    const bool is_stored = diagonal < end && zelk::anywhere(col_indx)[diagonal] - base == i;                           \
    solve_row<T>(i, alpha, {int64_t(diagonal) + is_stored, end, values, zelk::anywhere(col_indx)}, unit_diag,          \
                 diagonal, x, y, base);                                                                                \
    return 0;                                                                                                          \
  }                                                                                                                    \
  int64_t ZELK_SPARSE(letter##_csr_ntd_sv_ker) ZELK_SPARSE_SOLVE_DIAGONAL_ROW(index_t, , T) {                          \
    solve_diagonal<T>(row, alpha, values, unit_diag, zelk::anywhere(diag_pos)[row], x, y);                             \
    return 0;                                                                                                          \
  }
KERNELS(s, float)
KERNELS(d, double)
KERNELS(c, zelk_complex_float)
KERNELS(z, zelk_complex_double)

#define CONJUGATED(letter, T)                                                                                          \
  int64_t ZELK_SPARSE(letter##_csr_ctd_sv_ker) ZELK_SPARSE_SOLVE_DIAGONAL_ROW(index_t, , T) {                          \
    solve_diagonal<T, true>(row, alpha, values, unit_diag, zelk::anywhere(diag_pos)[row], x, y);                       \
    return 0;                                                                                                          \
  }
CONJUGATED(c, zelk_complex_float)
CONJUGATED(z, zelk_complex_double)

#define NOTHING(letter, T)                                                                                             \
  int64_t ZELK_SPARSE(letter##_csr_ctd_sv_ker)(index_t, index_t, T, const T *, const index_t *, const index_t *,       \
                                               const index_t *, const T *, T *) {                                      \
    return 0;                                                                                                          \
  }
NOTHING(s, float)
NOTHING(d, double)
