// Triangles of eight rows, whose right sides stay in registers until all rows are solved.
#pragma once

#include "lapack/lu/eliminate.h"
#include "simd/unrolled.h"

namespace zelk::lu {

constexpr int block = 8;

// Element `row` throughout its register.
template <class T, int row, class V> ZELK_INLINE V spread(V v) {
  return pick_lanes<lanes<V>, [](int i) { return row * parts<T> + i % parts<T>; }>(v, v);
}

// The elements from `first` to `last` of b, the others of a.
template <class T, int first, int last, class V> ZELK_INLINE V replace(V a, V b) {
  constexpr int w = lanes<V>;
  return pick_lanes<w, [](int i) { return i / parts<T> >= first && i / parts<T> <= last ? w + i : i; }>(a, b);
}

// How products leave the rows of a block: fused, rounded, or rounded for rows of the pivot's own four.
enum class block_rounding { fused, rounded, in_fours };

// Solves for `wide` columns of C from the first row on, or `up` from the last. Then pivot(k) gives what divides an
// element of row k, or a register of real ones.
template <class T, bool up, block_rounding how, int wide, class Pivot>
static void solve_columns(const T *a, int64_t lda, T *c, int64_t ldc, const Pivot &pivot) {
  using V = reg<real_of<T>>;
  constexpr int count = lanes<V> / parts<T>, registers = block / count;
  V own[wide][registers];
#pragma GCC unroll 4
  for (int j = 0; j < wide; ++j) {
#pragma GCC unroll 4
    for (int r = 0; r < registers; ++r) own[j][r] = load<V>(c + j * ldc + r * count);
  }
  unrolled<block>([&]<int step>() __attribute__((always_inline)) {
    constexpr int k = up ? block - 1 - step : step, at = k / count, row = k % count;
    if constexpr (up) {
      const auto divide = pivot(k);
#pragma GCC unroll 4
      for (int j = 0; j < wide; ++j) {
        V &v = own[j][at];
        if constexpr (is_complex<T>)
          v = replace<T, row, row>(v, broadcast_element<V>(divide(T{v[2 * row], v[2 * row + 1]})));
        else
          v = replace<T, row, row>(v, divide(v));
      }
    }
    V factor[wide];
#pragma GCC unroll 4
    for (int j = 0; j < wide; ++j) factor[j] = spread<T, row>(own[j][at]);
#pragma GCC unroll 4
    for (int r = up ? 0 : at; r <= (up ? at : registers - 1); ++r) {
      const V l = load<V>(a + k * lda + r * count);
      const bool rounded =
          how == block_rounding::rounded || (how == block_rounding::in_fours && r * count / 4 == k / 4);
#pragma GCC unroll 4
      for (int j = 0; j < wide; ++j) {
        const V next = rounded ? minus_rounded<T>(own[j][r], l, factor[j]) : minus_fused<T>(own[j][r], l, factor[j]);
        own[j][r] = r != at ? next
                    : up    ? replace<T, 0, row - 1>(own[j][r], next)
                            : replace<T, row + 1, count - 1>(own[j][r], next);
      }
    }
  });
#pragma GCC unroll 4
  for (int j = 0; j < wide; ++j) {
#pragma GCC unroll 4
    for (int r = 0; r < registers; ++r) store(c + j * ldc + r * count, own[j][r]);
  }
}

template <class T, bool up, block_rounding how, class Pivot> __attribute__((noinline)) static void
solve_block(int64_t cols, const T *a, int64_t lda, T *c, int64_t ldc, const Pivot &pivot) {
  constexpr int wide = is_complex<T> ? 2 : 4;
  int64_t j = 0;
  for (; j + wide <= cols; j += wide) solve_columns<T, up, how, wide>(a, lda, c + j * ldc, ldc, pivot);
  for (; j < cols; ++j) solve_columns<T, up, how, 1>(a, lda, c + j * ldc, ldc, pivot);
}

// Solves L·X = C for so many rows, at most those of a block. L has ones on its diagonal.
template <class T, bool rounded>
static void solve_lower(int64_t rows, int64_t cols, const T *l, int64_t ldl, T *c, int64_t ldc) {
  constexpr block_rounding how = rounded ? block_rounding::rounded : block_rounding::fused;
  if (rows == block) return solve_block<T, false, how>(cols, l, ldl, c, ldc, nullptr);
  for (int64_t s = 0; s < rows - 1; ++s)
    eliminate<T, rounded>(rows - s - 1, cols, {1, l + s * ldl + s + 1, 0, c + s, 0, ldc}, c + s + 1, ldc);
}

} // namespace zelk::lu
