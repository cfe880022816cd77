// Band storage, and what the band routines do with one column, or with two neighbours that share most of their rows.
#pragma once

#include "blas/level2/staging.h"
#include "rounding/orders.h"
#include "rounding/scaling.h"
#include "rounding/terms.h"
#include "simd/abreast.h"
#include "simd/lanes.h"

namespace zelk {

// Column j holds rows j - above to j + below, as far as they exist.
template <class T> struct band_matrix {
  const T *a;
  int64_t lda, rows, above, below;

  // Element (i, j) is column(j)[i].
  const T *column(int64_t j) const { return a + above + j * (lda - 1); }
  T operator()(int64_t i, int64_t j) const { return load<T>(column(j) + i); }
  int64_t first(int64_t j) const { return std::max<int64_t>(0, j - above); }
  int64_t end(int64_t j) const { return std::min(rows, j + below + 1); }

  // For fetch_pair(), in a loop over columns j and j + 1 that begins with row `begin`: the pair after the next one.
  // Short columns come fast enough by themselves.
  const T *later_pair(int64_t j, int64_t begin, bool forward = true) const {
    const int64_t ahead = lda * int64_t(sizeof(T)) < 512 ? 0 : forward ? 4 : -4;
    return a + (j + ahead) * lda - 2 * begin;
  }
};

// A triangle with k diagonals beside the main one.
template <class T> struct band_triangle : band_matrix<T> {
  bool upper;
  int64_t k;
  band_triangle(char uplo, int64_t n, int64_t k, const T *a, int64_t lda)
      : band_matrix<T>{a, lda, n, 0, 0}, upper(is_letter(uplo, 'U')), k(k) {
    (upper ? this->above : this->below) = k;
  }
  // The rows beside the diagonal.
  int64_t inner_first(int64_t j) const { return upper ? this->first(j) : j + 1; }
  int64_t inner_end(int64_t j) const { return upper ? j : this->end(j); }
};

// y := beta * y, complex products with the imaginary part of beta rounded; nothing for beta = 1.
template <class T> void scale_band_result(int64_t n, T beta, vector_view<T> y) {
  if (equals(beta, 1)) return;
  if (y.inc == 1) return scale_all(n, beta, y.first);
  for (int64_t i = 0; i < n; ++i) y[i] = is_zero(beta) ? T{} : times(beta, T(y[i]));
}

// ---- columns ----

// Memory serves one run of addresses twice as fast as two. So the loops over the rows of two columns ask for a later
// pair, in the order in which it lies.
template <class N, class T> ZELK_INLINE void fetch_pair(const T *pair, int64_t row) {
  if constexpr (lanes<N> == full_lanes<lane_number<T>>) {
    const char *at = reinterpret_cast<const char *>(pair + 2 * row);
    _mm_prefetch(at, _MM_HINT_T0);
    if constexpr (is_complex<T>) _mm_prefetch(at + 64, _MM_HINT_T0);
  }
}

// The order of two columns' sums at once, for real types. One takes by_quarters.
template <class R> inline constexpr row_sum two_columns = sizeof(R) == 8 ? rounded_by_4 : rounded_by_16_4;
// All rows one by one.
inline constexpr row_sum singly{};

// A row joins a column's dot product. Of two columns at once, the second one adds the imaginary products the other way
// round.
template <class T, bool conjugates, bool rounded, bool second = false, class N> ZELK_INLINE N add_row(N sum, N a, N x) {
  if constexpr (!is_complex<T>)
    return plain_step::add<T, rounded>(sum, a, x);
  else if constexpr (conjugates)
    return {(sum.re + a.re * x.re) + a.im * x.im, sum.im + fma(x.im, a.re, -(x.re * a.im))};
  else if constexpr (second)
    return {sum.re + fma(x.re, a.re, -(x.im * a.im)), (sum.im + a.re * x.im) + a.im * x.re};
  else
    return {sum.re + fma(x.re, a.re, -(x.im * a.im)), (sum.im + a.im * x.re) + a.re * x.im};
}

struct column_use {
  bool subtracts = false, conjugates = false;
  int shift = 0; // the second column meets x so many rows further down
};

// The dot products of `count` columns with x.
template <class T, int count, column_use use = {}> struct column_dots {
  using S = abreast<lane_number<T>, count>;
  static constexpr bool packed = true;
  const T *a[count], *x, *later_pair = nullptr;

  template <bool rounded, class N> ZELK_INLINE void add(abreast<N, count> &sum, int64_t i) const {
    if constexpr (count == 2) fetch_pair<N>(later_pair, i);
    const auto add_one = [&]<int c>(std::integral_constant<int, c>) {
      const int64_t row = i + c * use.shift;
      const N va = load_lanes<N>(a[c] + row);
      N vx = load_lanes<N>(x + row);
      if constexpr (use.subtracts) vx = -vx;
      sum.of[c] = add_row<T, use.conjugates, rounded, c == 1>(sum.of[c], va, vx);
    };
    add_one(std::integral_constant<int, 0>{});
    if constexpr (count == 2) add_one(std::integral_constant<int, 1>{});
  }
};

// Rows begin to end - 1 of y gain t[0] times the first column, then t[1] times the second, each fused.
template <int count, class R> ZELK_INLINE void add_columns(int64_t begin, int64_t end, const R *const (&a)[count],
                                                           const R (&t)[count], R *y, const R *later_pair = nullptr) {
  in_lanes<R>(begin, end, [=]<class V>(V, int64_t i) {
    if constexpr (count == 2) fetch_pair<V>(later_pair, i);
    V sum = load<V>(y + i);
#pragma GCC unroll 2
    for (int c = 0; c < count; ++c) sum = fma(load<V>(a[c] + i), broadcast<V>(t[c]), sum);
    store(y + i, sum);
  });
}

} // namespace zelk
