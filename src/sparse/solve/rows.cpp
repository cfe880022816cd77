// Solves with a triangular or diagonal CSR matrix, a row a call.
#include "rounding/orders.h"
#include "rounding/quotients.h"
#include "storage/row_terms.h"
#include "zelk_avx2/sparse_solve.h"

namespace zelk::ZELK_WIDTH {

// Takes a·x away from a complex sum: from the real part one rounded product after the other, from the imaginary part
// both at once.
struct take_away_step {
  template <class T, bool, class V> static ZELK_INLINE V add(V sum, V a, V x) {
    if constexpr (sizeof(V) == 8) {
      return narrow(add<T, true>(widen(sum), widen(a), widen(x)));
    } else {
      const V first = real_parts(x) * a, x_im = imaginary_parts(x), turned = swap_pairs(a);
      return combine_parts(x_im * turned - (first - sum), sum + fma(-x_im, turned, -first));
    }
  }
};

// The sum less the row's products with y, where y points to the element of stored column 0.
template <class T>
ZELK_INLINE element_register<T> subtract_row(element_register<T> sum, const csr_row<T> &row, const unaligned<T> *y) {
  if constexpr (is_complex<T>) {
    return sum_row<by_4>(row.begin, row.end, row_terms<T, part::all, take_away_step>{row, y, 0}, sum);
  } else if constexpr (sizeof(T) == 4) {
    return sum_row<rounded_by_8>(row.begin, row.end, row_terms<T, part::all, subtracted<plain_step>>{row, y, 0}, sum);
  } else {
    // Fours make a chain of their own, which begins with the second product. The rest is taken from its end.
    const auto solved = [&](int64_t p) -> T { return y[row.columns[p]]; };
    int64_t p = row.begin;
    for (; p <= row.end - 4; p += 4) {
      T chain = fma(solved(p), row.value(p), solved(p + 1) * row.value(p + 1));
      chain = fma(solved(p + 2), row.value(p + 2), chain);
      sum += fma(-solved(p + 3), row.value(p + 3), -chain);
    }
    for (int64_t q = row.end - 1; q >= p; --q) sum = fma(-solved(q), row.value(q), sum);
    return sum;
  }
}

// Complex quotients multiply by a reciprocal, but for single ones of a diagonal that isn't conjugated.
template <class T, bool conjugates = false> ZELK_INLINE T divide(T x, bool unit, const T *diagonal) {
  constexpr bool divides = !is_complex<T> || (sizeof(T) == 8 && !conjugates);
  const T d = unit ? number<T>(1) : *anywhere(diagonal);
  return pivot<T>(conjugates ? conjugate(d) : d, divides).apply(x);
}

// `row` has the entries on one side of the diagonal, whose value lies at `diagonal`.
template <class T> static void solve_row(index_t i, T alpha, const csr_row<T> &row, bool unit, index_t diagonal,
                                         const T *x, T *y, index_t base) {
  const T right_side = times<T>(alpha, anywhere(x)[i]);
  const T rest = to_element<T>(subtract_row<T>(to_register(right_side), row, anywhere(y) - base));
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
