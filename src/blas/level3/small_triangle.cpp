// Products of real matrices with a triangle of order 1 to 10, in place. The triangle, times alpha, stays beside the
// loop; B goes through registers once: a register holds one row (from the left) or column (from the right) of the
// product's few, for as many columns or rows of B as it has lanes.
#include <algorithm>

#include "blas/level3/triangles.h"
#include "simd/transpose.h"
#include "simd/unrolled.h"

namespace zelk {

// The coefficients of each result, whose own one comes first: alpha * op(A) by rows from the left, by columns from the
// right.
template <class R> struct small_triangle_factors { R of[largest_small_triangle][largest_small_triangle]; };

// x := T * x. Result i takes x(0) to x(i) if `earlier`, else x(i) to the last.
template <class V, int order, bool earlier>
static ZELK_INLINE void multiply(const small_triangle_factors<lane_type<V>> &factors, V (&x)[order]) {
#pragma GCC unroll 10
  for (int step = 0; step < order; ++step) {
    const int i = earlier ? order - 1 - step : step, first = earlier ? 0 : i + 1, last = earlier ? i : order;
    V sum = broadcast<V>(factors.of[i][i]) * x[i];
#pragma GCC unroll 10
    for (int l = first; l < last; ++l) sum = fma(broadcast<V>(factors.of[i][l]), x[l], sum);
    x[i] = sum;
  }
}

// Rows of `count` columns of B in the lanes, or back.
template <bool in, class R, class V, int order>
static ZELK_INLINE void move_columns(const triangular_call<R> &x, int64_t j, int64_t count, V (&row)[order]) {
  constexpr int w = lanes<V>;
#pragma GCC unroll 3
  for (int first = 0; first < order; first += w) {
    const int rows = std::min(w, order - first);
    V tile[w];
    // Behind the last column it is read again, and not stored.
    const auto column = [&](int q) { return x.b + first + (j + std::min<int64_t>(q, count - 1)) * x.ldb; };
    if (in) {
#pragma GCC unroll 8
      for (int q = 0; q < w; ++q) tile[q] = rows == w ? load<V>(column(q)) : load_part<V>(column(q), rows);
      transpose(tile);
#pragma GCC unroll 8
      for (int i = 0; i < rows; ++i) row[first + i] = tile[i];
    } else {
#pragma GCC unroll 8
      for (int i = 0; i < w; ++i) tile[i] = i < rows ? row[first + i] : V{};
      transpose(tile);
#pragma GCC unroll 8
      for (int q = 0; q < w; ++q) {
        if (q >= count) break;
        rows == w ? store(column(q), tile[q]) : store_part(column(q), tile[q], rows);
      }
    }
  }
}

template <class R, int order, bool left, bool earlier>
static void multiply_all(const triangular_call<R> &x, const small_triangle_factors<R> &factors) {
  // Short columns would leave half of a longer register empty.
  using V = std::conditional_t<left && order <= 4, reg<R, 4>, reg<R>>;
  constexpr int w = lanes<V>;
  const int64_t across = x.across();
  for (int64_t at = 0; at < across; at += w) {
    const int64_t count = std::min<int64_t>(w, across - at);
    V line[order];
    if constexpr (left) {
      move_columns<true>(x, at, count, line);
      multiply<V, order, earlier>(factors, line);
      move_columns<false>(x, at, count, line);
    } else {
      const auto column = [&](int i) { return x.b + at + i * x.ldb; };
#pragma GCC unroll 10
      for (int i = 0; i < order; ++i) line[i] = count == w ? load<V>(column(i)) : load_repeating<V>(column(i), count);
      multiply<V, order, earlier>(factors, line);
#pragma GCC unroll 10
      for (int i = 0; i < order; ++i) count == w ? store(column(i), line[i]) : store_part(column(i), line[i], count);
    }
  }
}

template <class R> void multiply_by_small_triangle(const triangular_call<R> &x) {
  if (x.m < 1 || x.n < 1) return;
  if (x.alpha == 0) return gemm_scale(x.m, x.n, x.alpha, x.b, x.ldb);
  const int64_t order = x.order();
  const bool earlier = x.left != (x.upper == x.plain());
  small_triangle_factors<R> factors;
  for (int64_t i = 0; i < order; ++i) {
    factors.of[i][i] = x.unit ? x.alpha : x.alpha * x.value(i, i);
    for (int64_t l = earlier ? 0 : i + 1; l < (earlier ? i : order); ++l)
      factors.of[i][l] = x.alpha * (x.left ? x.value(i, l) : x.value(l, i));
  }
  static constexpr auto routines = table_of<4 * largest_small_triangle>(
      []<int i>() { return multiply_all<R, i / 4 + 1, i / 2 % 2 != 0, i % 2 != 0>; });
  routines[(order - 1) * 4 + x.left * 2 + earlier](x, factors);
}

template void multiply_by_small_triangle(const triangular_call<float> &);
template void multiply_by_small_triangle(const triangular_call<double> &);

} // namespace zelk
