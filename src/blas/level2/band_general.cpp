// Products with general band matrices. Contiguous vectors take the columns in pairs, others one by one.
#include "blas/level2/band.h"
#include "core/zelk_core.h"
#include "zelk_avx2/level2.h"

namespace zelk {

// The columns fall into three parts: those that the upper edge cuts short, whole ones, and the rest.
enum class columns_at { top, middle, end };

// Calls pair(j, where) for columns j and j + 1, and one(j, where) for the last one of an odd number. With `pairs` off
// all columns come one by one.
template <bool pairs, class T, class Pair, class One>
ZELK_INLINE void each_column(const band_matrix<T> &a, int64_t n, const Pair &pair, const One &one) {
  // With 6 rows, 6 columns, above = 1 and below = 2, top is 1 and middle is 4: column 0 lacks its
  // upper row, columns 1 to 3 are whole, and 4 and 5 run out of rows. The outer max keeps the
  // middle part from ending before it begins when the band is wide.
  const int64_t top = std::min(a.above, n), middle = std::max(top, std::min(a.rows, n) - a.below);
  int64_t j = 0;
  // j runs on from part to part, so the order of the three calls matters. A pair never straddles
  // two parts: an odd column at the end of a part goes to one().
  const auto part = [&](int64_t end, columns_at where) {
    if constexpr (pairs) {
      for (; j + 1 < end; j += 2) pair(j, where);
    }
    for (; j < end; ++j) one(j, where);
  };
  part(top, columns_at::top);
  part(middle, columns_at::middle);
  part(n, columns_at::end);
}

// The rows of two neighbouring columns.
struct pair_rows {
  // The second column starts and ends at most one row further down. With 6 rows, above = below = 1
  // and j = 2 the columns hold rows 1 to 3 and 2 to 4, so top = 1, begin = 2, end = 4 and bottom =
  // 4. The range from begin to end may be empty.
  int64_t top;        // only the first one has it
  int64_t begin, end; // both
  int64_t bottom;     // only the second one
  // Two columns that both start at row 0 have no top row, and two that both reach the last row
  // have no bottom one. Columns far to the right may start below the matrix, hence the test
  // against a.rows.
  bool has_top, has_bottom;
  template <class T> pair_rows(const band_matrix<T> &a, int64_t j)
      : top(a.first(j)), begin(a.first(j + 1)), end(a.end(j)), bottom(end), has_top(top < begin && top < a.rows),
        has_bottom(a.end(j + 1) > end) {}
};

// ---- y := alpha * A * x + y ----

// Two columns at once. Of double elements, those of the last rows are rounded; of complex ones, some.
template <class T, class N> ZELK_INLINE N add_two(N y, N a1, N t1, N a2, N t2, columns_at where) {
  // `where` matters for single complex rows alone: in top columns the first imaginary product is
  // fused, elsewhere it is rounded. Regrouping these terms can change the last bits of the result.
  constexpr bool single = lanes<N> == 1;
  if constexpr (!is_complex<T>) {
    return single && sizeof(T) == 8 ? (y + t1 * a1) + t2 * a2 : fma(t2, a2, fma(t1, a1, y));
  } else {
    const auto re = fma(a2.re, t2.re, fma(a1.re, t1.re, y.re)) - fma(a2.im, t2.im, a1.im * t1.im);
    if constexpr (single) {
      const auto first = where == columns_at::top ? fma(t1.im, a1.re, y.im) : y.im + a1.re * t1.im;
      return {re, fma(t2.im, a2.re, fma(t1.re, a1.im, first)) + a2.im * t2.re};
    } else {
      return {re, fma(t2.re, a2.im, fma(t2.im, a2.re, fma(t1.re, a1.im, fma(t1.im, a1.re, y.im))))};
    }
  }
}

// Column j adds its elements times alpha * x[j] to y. A pair shares one load and one store of y in
// each common row; the rows that belong to one column only are handled before and after.
template <class T> static void add_plain(const band_matrix<T> &a, int64_t n, T alpha, const T *x, T *y) {
  const auto add = [&](int64_t i, int64_t j, T t) { store(y + i, add_half_fused(load<T>(y + i), a(i, j), t)); };
  const auto pair = [&](int64_t j, columns_at where) {
    const T x1 = load<T>(x + j), x2 = load<T>(x + j + 1), t2 = rounded_product(x2, alpha);
    const T t1 = where == columns_at::top ? times(alpha, x1) : rounded_product(x1, alpha);
    const pair_rows rows(a, j);
    const T *a1 = a.column(j), *a2 = a.column(j + 1);
    if (rows.has_top) add(rows.top, j, t1);
    constexpr int smallest = std::is_same_v<T, float> ? 1 : full_lanes<lane_number<T>>;
    const T *later_pair = a.later_pair(j, rows.begin);
    in_lanes<T, smallest>(rows.begin, rows.end, [=]<class N>(N, int64_t i) {
      fetch_pair<N>(later_pair, i);
      const N sum = add_two<T>(load_lanes<N>(y + i), load_lanes<N>(a1 + i), spread<N>(t1), load_lanes<N>(a2 + i),
                               spread<N>(t2), where);
      store_lanes(y + i, sum);
    });
    if (rows.has_bottom) add(rows.bottom, j + 1, t2);
  };
  const auto one = [&](int64_t j, columns_at) {
    const T t = rounded_product(load<T>(x + j), alpha), *column = a.column(j);
    in_lanes<T, 4>(a.first(j), a.end(j), [=]<class N>(N, int64_t i) {
      const N sum = load_lanes<N>(y + i), element = load_lanes<N>(column + i);
      if constexpr (is_complex<T> && lanes<N> == 1)
        store_lanes(y + i, add_half_fused(sum, element, spread<N>(t)));
      else
        store_lanes(y + i, plain_step::add<N, false>(sum, spread<N>(t), element));
    });
  };
  each_column<true>(a, n, pair, one);
}

template <class T>
static void add_plain_strided(const band_matrix<T> &a, int64_t n, T alpha, vector_view<const T> x, vector_view<T> y) {
  // With pairs off no pair is ever called, so 0 fills its place.
  each_column<false>(a, n, 0, [&](int64_t j, columns_at where) {
    const T t = rounded_product<T>(x[j], alpha), *column = a.column(j);
    const int64_t first = a.first(j), end = a.end(j);
    for (int64_t i = first; i < end; ++i) {
      const T element = load<T>(column + i);
      // Whole columns go by pairs of rows.
      const bool fused = where == columns_at::middle && ((i - first) % 2 == 1 || i == end - 1);
      // In a whole column of rows 2 to 6, rows 3 and 5 are fused as the second of their pairs and
      // row 6 as the last one; rows 2 and 4 are half fused.
      y[i] = fused ? plain_step::add<T, false>(T(y[i]), t, element) : add_half_fused<T>(y[i], element, t);
    }
  });
}

// ---- y := alpha * op(A) * x + y with a transposed matrix ----

// A row that joins a sum by itself, its products fused.
template <bool conjugates, class T> ZELK_INLINE T add_fused_row(T sum, T a, T x) {
  // Adds conj(a) * x. The imaginary part is x.im * a.re - (a.im * x.re - sum.im), so the sum
  // passes through both fused operations.
  if constexpr (is_complex<T> && conjugates)
    return {fma(x.im, a.im, fma(x.re, a.re, sum.re)), fma(x.im, a.re, -fma(a.im, x.re, -sum.im))};
  else
    return plain_step::add<T, false>(sum, a, x);
}

// Sums are kept in the lane type. This function and number_of() convert between it and the stored
// type; for real elements both pass x through.
template <class T> ZELK_INLINE T element_of(lane_number<T> x) {
  if constexpr (is_complex<T>)
    return {x.re, x.im};
  else
    return x;
}
template <class T> ZELK_INLINE lane_number<T> number_of(T x) {
  if constexpr (is_complex<T>)
    return {x.re, x.im};
  else
    return x;
}

template <bool conjugates, class T>
static void add_transposed(const band_matrix<T> &a, int64_t n, T alpha, const T *x, T *y) {
  constexpr column_use use{.conjugates = conjugates};
  constexpr bool by_16 = std::is_same_v<T, zelk_complex_float>;
  constexpr row_sum two = !is_complex<T> ? two_columns<T> : by_16 ? rounded_by_16_4 : rounded_by_4;
  constexpr row_sum single = is_complex<T> ? two : by_quarters<T>;
  // Each element of y gains alpha times the dot product of one column with x. Two columns share
  // the loop over their common rows.
  const auto pair = [&](int64_t j, columns_at) {
    const pair_rows rows(a, j);
    abreast<lane_number<T>, 2> sum{};
    // The first column's extra row starts its sum, which sum_row then continues; the second
    // column's extra row is added after the loop. Another order could round differently.
    if (rows.has_top) {
      const T element = a(rows.top, j), factor = load<T>(x + rows.top);
      sum.of[0] = number_of(conjugates ? crossed(conjugate(element), factor) : times(element, factor));
    }
    // later_pair() needs the first common row because fetch_pair() adds twice the row number: at
    // rows.begin the two cancel and the prefetch starts where the later pair does.
    const column_dots<T, 2, use> terms{{a.column(j), a.column(j + 1)}, x, a.later_pair(j, rows.begin)};
    sum = sum_row<two>(rows.begin, rows.end, terms, sum);
    T second = element_of<T>(sum.of[1]);
    if (rows.has_bottom) second = add_fused_row<conjugates>(second, a(rows.bottom, j + 1), load<T>(x + rows.bottom));
    // A paired column is added with add_whole_product, a lone one with add_half_whole, so moving a
    // column from one path to the other can change its last bits.
    store(y + j, add_whole_product(load<T>(y + j), element_of<T>(sum.of[0]), alpha));
    store(y + j + 1, add_whole_product(load<T>(y + j + 1), second, alpha));
  };
  const auto one = [&](int64_t j, columns_at) {
    const auto sum = sum_row<single>(a.first(j), a.end(j), column_dots<T, 1, use>{{a.column(j)}, x});
    store(y + j, add_half_whole(load<T>(y + j), element_of<T>(sum.of[0]), alpha));
  };
  each_column<true>(a, n, pair, one);
}

// Complex products of a column with a strided vector.
template <class T, bool conjugates> struct strided_products {
  using S = lane_number<T>;
  static constexpr bool packed = true;
  const T *a, *x;
  int64_t incx;

  template <bool rounded, class N> ZELK_INLINE void add(N &sum, int64_t i) const {
    // Both pointers already stand at the column's first row, so i counts from 0 and not from the
    // top of the matrix.
    sum = add_row<T, conjugates, rounded>(sum, load_lanes<N>(a + i), gather<N>(x + i * incx, incx));
  }
};

// Rows 2·i and 2·i + 1 of a column as one term.
template <class T, bool conjugates> struct row_pairs {
  using S = lane_number<T>;
  static constexpr bool packed = true;
  const T *a, *x;
  int64_t incx;

  template <bool, class N> ZELK_INLINE void add(N &sum, int64_t i) const {
    // Lanes are neighbouring terms: four lanes at i = 0 hold rows 0, 2, 4, 6 in a1 and rows 1, 3,
    // 5, 7 in a2.
    const N a1 = gather<N>(a + 2 * i, 2), x1 = gather<N>(x + 2 * i * incx, 2 * incx);
    const N a2 = gather<N>(a + 2 * i + 1, 2), x2 = gather<N>(x + (2 * i + 1) * incx, 2 * incx);
    // The template's first argument is ignored: the products join the sum in the same way whatever
    // sum_row asks for.
    if constexpr (!is_complex<T>)
      sum = (sum + a1 * x1) + a2 * x2;
    else if constexpr (conjugates)
      sum = {(((sum.re + a1.re * x1.re) + a1.im * x1.im) + x2.re * a2.re) + x2.im * a2.im,
             fma(x2.im, a2.re, -(x2.re * a2.im)) + (a1.re * x1.im - (x1.re * a1.im - sum.im))};
    else
      sum = {fma(x2.re, a2.re, -(x2.im * a2.im)) + ((sum.re + a1.re * x1.re) - x1.im * a1.im),
             (((sum.im + a1.im * x1.re) + a1.re * x1.im) + a2.im * x2.re) + x2.im * a2.re};
  }
};

template <bool conjugates, class T> static void add_transposed_strided(const band_matrix<T> &a, int64_t n, T alpha,
                                                                       vector_view<const T> x, vector_view<T> y) {
  constexpr row_sum by_pairs = std::is_same_v<T, float>                ? rounded_by_16_4
                               : std::is_same_v<T, zelk_complex_float> ? singly
                                                                       : rounded_by_4;
  each_column<false>(a, n, 0, [&](int64_t j, columns_at where) {
    // first may lie beyond the last row: with 3 rows and above = 1, column 6 has first = 5 and end
    // = 3, and the count must be 0, not -2.
    const int64_t first = a.first(j), rows = std::max<int64_t>(0, a.end(j) - first);
    const T *column = a.column(j) + first, *vector = x.first + first * x.inc;
    T sum;
    // Whole columns go by pairs of rows: 5 rows make two terms, and the fifth row joins by itself.
    if (where == columns_at::middle) {
      sum = element_of<T>(sum_row<by_pairs>(0, rows / 2, row_pairs<T, conjugates>{column, vector, x.inc}));
      if (rows % 2 != 0)
        sum = add_fused_row<conjugates>(sum, load<T>(column + rows - 1), load<T>(vector + (rows - 1) * x.inc));
    } else if constexpr (is_complex<T>) {
      const strided_products<T, conjugates> terms{column, vector, x.inc};
      sum = element_of<T>(sum_row<rounded_by_4>(0, rows, terms));
    } else {
      sum = sum_row<folded_blocks<T>>(0, rows, products_of(in_a_row<T>{column}, at_steps<T>{vector, x.inc}));
    }
    y[j] = add_half_whole<T>(y[j], sum, alpha);
  });
}

template <class T, bool asks_mode> static void multiply(char trans, int64_t m, int64_t n, int64_t kl, int64_t ku,
                                                        T alpha, const T *a_at, int64_t lda, const T *x, int64_t incx,
                                                        T beta, T *y, int64_t incy) {
  if (m <= 0 || n <= 0 || (is_zero(alpha) && equals(beta, 1))) return;
  if (asks_mode) zelk_serv_cbwr_get(1); // the results are the same in all modes
  const bool plain = is_letter(trans, 'N');
  const vector_view<T> result = vector_of(plain ? m : n, y, incy);
  // Has to precede the products, which add to y.
  scale_band_result(plain ? m : n, beta, result);
  // With alpha zero neither the matrix nor x is read.
  if (is_zero(alpha)) return;

  // The struct takes the diagonals above before those below, so ku comes before kl.
  const band_matrix<T> a{a_at, lda, m, ku, kl};
  const vector_view<const T> from = vector_of(plain ? n : m, x, incx);
  const bool contiguous = incx == 1 && incy == 1;
  // For real types both calls below come down to the false case, so no conjugating version of the
  // real routines is made.
  const auto transposed = [&]<bool conjugates>(std::bool_constant<conjugates>) {
    if (contiguous)
      add_transposed<conjugates>(a, n, alpha, x, y);
    else
      add_transposed_strided<conjugates>(a, n, alpha, from, result);
  };
  // A real type treats any letter but N as transposed; a complex one conjugates for any letter but
  // N and T.
  if (plain && contiguous)
    add_plain(a, n, alpha, x, y);
  else if (plain)
    add_plain_strided(a, n, alpha, from, result);
  else if (is_complex<T> && !is_letter(trans, 'T'))
    transposed(std::bool_constant<is_complex<T>>{});
  else
    transposed(std::false_type{});
}

} // namespace zelk

#define PRODUCT(name, T, asks_mode)                                                                                    \
  void name ZELK_GBMV_ARGS(T) {                                                                                        \
    using zelk::anywhere;                                                                                              \
    zelk::multiply<T, asks_mode>(*trans, *m, *n, *kl, *ku, *anywhere(alpha), a, *lda, x, *incx, *anywhere(beta), y,    \
                                 *incy);                                                                               \
  }
PRODUCT(zelk_blas_avx2_sgbmv, float, false)
PRODUCT(zelk_blas_avx2_dgbmv, double, false)
PRODUCT(zelk_blas_avx2_cgbmv, zelk_complex_float, false)
PRODUCT(zelk_blas_avx2_zgbmv, zelk_complex_double, true)
