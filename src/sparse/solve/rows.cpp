// Solves with a triangular or diagonal CSR matrix, a row a call.
#include "storage/solved_rows.h"
#include "zelk_avx2/sparse_solve.h"

namespace zelk::ZELK_WIDTH {

// `row` has the entries on one side of the diagonal, whose value lies at `diagonal`.
template <class T> static void solve_row(index_t i, T alpha, const csr_row<T> &row, bool unit, index_t diagonal,
                                         const T *x, T *y, index_t base) {
  // x[i] is read before y[i] is written, so the row's own store can't disturb its right side even
  // if both are one array.
  const T right_side = times<T>(alpha, anywhere(x)[i]);
  // Column indices carry the base, so y is shifted back by it: with base 1, column 5 reads y[4].
  // Each y that the row's entries refer to has to be final by now, which makes the order of the
  // calls part of the contract.
  const T rest = to_element<T>(subtract_row<T>(to_register(right_side), row, y - base));
  // `diagonal` counts from the start of the values, not from the start of the row.
  anywhere(y)[i] = diagonal_pivot(unit, row.values + diagonal).apply(rest);
}

// No row depends on another one here, so rows may come in any order. Only the complex types use
// the conjugating form; for real types the kernel of that name returns 0 and leaves y alone.
template <class T, bool conjugates = false>
static void solve_diagonal(index_t i, T alpha, const T *values, bool unit, index_t diagonal, const T *x, T *y) {
  anywhere(y)[i] = diagonal_pivot<T, conjugates>(unit, values + diagonal).apply(times<T>(alpha, anywhere(x)[i]));
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

// The row starts and ends carry the base and lose it here, while diag_pos already counts from
// zero. A lower row takes the entries from its start up to the diagonal, without it: with base 1,
// a start of 5 and a diagonal at 6, these are entries 4 and 5. An upper row begins after the
// diagonal if it is stored, and at diag_pos itself if not: with a position of 7 and an end of 10,
// that gives entries 8 and 9, or 7 to 9. The test against the end comes first, as diag_pos may
// equal it and then points past the row's columns.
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
