// Elimination steps, held back and applied together: every element of a block takes its products one after another, in
// the order of the steps, while it stays in a register. So blocking changes no result.
#pragma once

#include <cmath>
#include <utility>

#include "rounding/products.h"

namespace zelk {

// How large an element counts as a pivot: its magnitude, or the sum of those of its parts.
template <class T> inline real_of<T> measure(T x) {
  if constexpr (is_complex<T>)
    return std::fabs(x.re) + std::fabs(x.im);
  else
    return std::fabs(x);
}

// How a rounded complex product leaves a sum. It shows in the sign of exact zeros: the product is subtracted, or one
// with a negated factor is added, or its real part goes the second way and its imaginary part the first.
enum class leaving { subtracted, negated, by_parts };

// An element from memory throughout a register, by one instruction.
template <class V, class T> ZELK_INLINE V load_everywhere(const T *p) {
  if constexpr (sizeof(T) == 16 && sizeof(V) == 32)
    return V(_mm256_broadcast_pd(reinterpret_cast<const __m128d *>(p)));
  else if constexpr (is_complex<T>)
    return from_elements<V, T>([=](int) { return load<element_register<T>>(p); });
  else
    return broadcast<V>(load<T>(p));
}

// c - l·u for an element u throughout its register. Real types fuse the product. Complex ones fuse those with u's real
// part onto the others, and subtract the whole.
template <class T, class V> ZELK_INLINE V minus_fused(V c, V l, V u) {
  if constexpr (is_complex<T>)
    return c - crossed<T>(u, l);
  else if constexpr (sizeof(V) < 32)
    return fma(-l, u, c);
  else if constexpr (lanes<V> == 8) // which needs no register for the sign
    return V(_mm256_fnmadd_ps(__m256(l), __m256(u), __m256(c)));
  else
    return V(_mm256_fnmadd_pd(__m256d(l), __m256d(u), __m256d(c)));
}

// With every product rounded.
template <class T, class V> ZELK_INLINE V minus_rounded(V c, V l, V u) {
  if constexpr (is_complex<T>)
    return c - add_alternating(l * real_parts(u), swap_pairs(l) * imaginary_parts(u));
  else
    return c - l * u;
}

// The same for an element in memory.
template <class T, bool rounded, leaving way = leaving::subtracted, class V>
ZELK_INLINE V minus_product(V c, V l, const T *u) {
  if constexpr (!rounded) {
    return minus_fused<T>(c, l, load_everywhere<V>(u));
  } else if constexpr (!is_complex<T>) {
    return c - l * broadcast<V>(load<T>(u));
  } else if constexpr (sizeof(V) == 8) {
    return narrow(minus_product<T, rounded, way>(widen(c), widen(l), u));
  } else {
    const T factor = load<T>(u);
    const V re = broadcast<V>(factor.re), im = broadcast<V>(factor.im), turned = swap_pairs(l);
    if constexpr (way == leaving::subtracted)
      return c - add_alternating(l * re, turned * im);
    else if constexpr (way == leaving::negated)
      return c + (turned * negate_imaginary(im) - l * re);
    else
      return fma(turned * im + negate_real(l * re), broadcast_pair<V>(1, -1), c);
  }
}

// The steps to be applied: step s takes column l + s·l_step and, for column j of C, the element x[s·x_step + j·ldx].
template <class T> struct elimination {
  int64_t steps;
  const T *l;
  int64_t l_step;
  const T *x;
  int64_t x_step, ldx;
};

// `high` registers of `wide` columns. The last one of each column may hold fewer rows: `part` numbers.
template <class T, bool rounded, leaving way, class V, int high, int wide, bool partial = false>
static void eliminate_tile(const elimination<T> &e, const T *l, const T *x, T *c, int64_t ldc, int64_t part = 0) {
  constexpr int64_t count = lanes<V> / parts<T>;
  const auto take = [=](const T *column, int i) __attribute__((always_inline)) {
    return partial && i == high - 1 ? load_part<V>(column + i * count, part) : load<V>(column + i * count);
  };
  V sum[wide][high];
#pragma GCC unroll 4
  for (int j = 0; j < wide; ++j) {
#pragma GCC unroll 8
    for (int i = 0; i < high; ++i) sum[j][i] = take(c + j * ldc, i);
  }
  int64_t left = e.steps; // at least one
  do {
    V column[high];
#pragma GCC unroll 8
    for (int i = 0; i < high; ++i) column[i] = take(l, i);
#pragma GCC unroll 4
    for (int j = 0; j < wide; ++j) {
      const T *factor = x + j * e.ldx;
#pragma GCC unroll 8
      for (int i = 0; i < high; ++i) sum[j][i] = minus_product<T, rounded, way>(sum[j][i], column[i], factor);
    }
    l += e.l_step, x += e.x_step;
  } while (--left > 0);
#pragma GCC unroll 4
  for (int j = 0; j < wide; ++j) {
#pragma GCC unroll 8
    for (int i = 0; i < high; ++i) {
      if (partial && i == high - 1)
        store_part(c + j * ldc + i * count, sum[j][i], part);
      else
        store(c + j * ldc + i * count, sum[j][i]);
    }
  }
}

// As many registers as the rows fill, up to `high` at a time, then the last rows.
template <class T, bool rounded, leaving way, int wide, int high>
ZELK_INLINE void eliminate_columns(int64_t rows, const elimination<T> &e, const T *l, const T *x, T *c, int64_t ldc) {
  using V = reg<real_of<T>>;
  constexpr int64_t count = lanes<V> / parts<T>, all = high * count;
  for (; rows >= all; rows -= all, l += all, c += all) eliminate_tile<T, rounded, way, V, high, wide>(e, l, x, c, ldc);
  if constexpr (high > 4) {
    eliminate_columns<T, rounded, way, wide, 4>(rows, e, l, x, c, ldc);
  } else if constexpr (count > 1 || high > 1) {
    if (rows <= 0) return;
    if (rows > all - count)
      eliminate_tile<T, rounded, way, V, high, wide, true>(e, l, x, c, ldc, (rows - (all - count)) * parts<T>);
    else if constexpr (high > 1)
      eliminate_columns<T, rounded, way, wide, high - 1>(rows, e, l, x, c, ldc);
  }
}

// C := C - L·X for rows x cols elements of C.
template <class T, bool rounded = false, leaving way = leaving::subtracted>
static void eliminate(int64_t rows, int64_t cols, const elimination<T> &e, T *c, int64_t ldc) {
  constexpr int wide = is_complex<T> ? 2 : 4;
  if (rows <= 0 || e.steps <= 0) return;
  const auto columns = [&]<int wide, int high>(int64_t j) __attribute__((always_inline)) {
    const T *l = e.l, *x = e.x + j * e.ldx;
    T *to = c + j * ldc;
    if (rows > 3) return eliminate_columns<T, rounded, way, wide, high>(rows, e, l, x, to, ldc);
    for (int64_t i = 0; i < rows; ++i)
      eliminate_tile<T, rounded, way, element_register<T>, 1, wide>(e, l + i, x, to + i, ldc);
  };
  int64_t j = 0;
  for (; j + wide <= cols; j += wide) columns.template operator()<wide, 3>(j);
  for (; j < cols; ++j) columns.template operator()<1, 8>(j);
}

// Exchanges row i with row ipiv[i] - 1 for i from first to last, up or down, in every column.
template <class T>
static void exchange_rows(int64_t first, int64_t last, int64_t cols, const int64_t *ipiv, T *b, int64_t ldb) {
  const int64_t step = first <= last ? 1 : -1, end = last + step;
  while (first != end && load<int64_t>(ipiv + first) == first + 1) first += step; // often all of them
  if (first == end) return;
  const auto columns = [=]<int wide>(std::integral_constant<int, wide>, T *b) {
    for (int64_t i = first; i != end; i += step) {
      const int64_t other = load<int64_t>(ipiv + i) - 1;
      if (other == i) continue;
#pragma GCC unroll 4
      for (int j = 0; j < wide; ++j) {
        T *x = b + i + j * ldb, *y = b + other + j * ldb;
        const T kept = load<T>(x);
        store(x, load<T>(y));
        store(y, kept);
      }
    }
  };
  int64_t j = 0;
  for (; j + 4 <= cols; j += 4) columns(std::integral_constant<int, 4>{}, b + j * ldb);
  for (; j < cols; ++j) columns(std::integral_constant<int, 1>{}, b + j * ldb);
}

} // namespace zelk
