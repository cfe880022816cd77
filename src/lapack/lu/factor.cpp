// Factors A = P·L·U. Large matrices hold back eight steps and apply them to the rest of the matrix together.
#include <cmath>
#include <limits>

#include "lapack/lu/eliminate.h"
#include "rounding/quotients.h"
#include "zelk_avx2/lapack_lu.h"

namespace zelk {

// How large an element counts as a pivot: its magnitude, or the sum of those of its parts.
template <class T> static real_of<T> measure(T x) {
  if constexpr (is_complex<T>)
    return std::fabs(x.re) + std::fabs(x.im);
  else
    return std::fabs(x);
}

// The first of the largest elements. A NaN never replaces the first element, and nothing replaces a NaN there.
template <class T> static int64_t find_pivot(int64_t n, const T *x) {
  using V = reg<real_of<T>>;
  constexpr int64_t count = lanes<V> / parts<T>;
  const auto first = measure(load<T>(x));
  V most = broadcast<V>(first);
  int64_t i = 1;
  for (; i + count <= n; i += count) {
    V size = abs(load<V>(x + i));
    if constexpr (is_complex<T>) size = size + swap_pairs(size);
    most = size > most ? size : most;
  }
  auto largest = first;
  for (int l = 0; l < lanes<V>; ++l) largest = most[l] > largest ? most[l] : largest;
  for (; i < n; ++i) {
    const auto size = measure(load<T>(x + i));
    largest = size > largest ? size : largest;
  }
  if (!(largest > first)) return 0;
  for (i = 1; measure(load<T>(x + i)) != largest;) ++i;
  return i;
}

// Divides n elements by the pivot.
template <class T> static void scale_column(int64_t n, T d, bool divides, T *x) {
  using V = reg<real_of<T>>;
  constexpr int64_t count = lanes<V> / parts<T>;
  divides = divides || !(measure(d) > std::numeric_limits<real_of<T>>::min());
  int64_t i = 0;
  if constexpr (!is_complex<T>) {
    const pivot<T> by(d, divides);
    for (; i + count <= n; i += count) store(x + i, by.apply(load<V>(x + i)));
    for (; i < n; ++i) store(x + i, by.apply(load<T>(x + i)));
  } else {
    // Single precision goes through double, where no square overflows or vanishes.
    const auto by = [&] {
      if constexpr (std::is_same_v<T, zelk_complex_double>)
        return smith_pivot(d);
      else
        return pivot<T>(d, true);
    }();
    T inverse{};
    if constexpr (std::is_same_v<T, zelk_complex_double>) {
      divides = divides || by.is_near_overflow();
      inverse = by.reciprocal();
    } else {
      inverse = reciprocal(d);
    }
    if (divides) {
      for (; i < n; ++i) store(x + i, by.apply(load<T>(x + i)));
    } else {
      for (; i + count <= n; i += count)
        store(x + i, times<T>(broadcast_pair<V>(inverse.re, inverse.im), load<V>(x + i)));
      for (; i < n; ++i) store(x + i, times(inverse, load<T>(x + i)));
    }
  }
}

// Columns `from` to `end`, complete but for the exchanges in all others.
template <class T> static void factor_panel(int64_t m, int64_t from, int64_t end, bool divides_last, T *a, int64_t lda,
                                            int64_t *ipiv, int64_t *info) {
  for (int64_t j = from; j < end; ++j) {
    T *column = a + j * lda;
    const int64_t p = j + find_pivot(m - j, column + j);
    store(ipiv + j, p + 1);
    const T d = load<T>(column + p);
    if (is_zero(d)) {
      if (*info == 0) *info = j + 1;
    } else {
      if (p != j) exchange_rows(j, j, end - from, ipiv, a + from * lda, lda);
      scale_column(m - j - 1, d, divides_last && j == end - 2, column + j + 1);
    }
    const T *row = column + lda + j;
    eliminate<T>(m - j - 1, end - j - 1, {1, column + j + 1, 0, row, 0, lda}, a + (j + 1) * lda + j + 1, lda);
  }
}

template <class T> static void factor(const int64_t *rows, const int64_t *cols, T *a, const int64_t *distance,
                                      int64_t *ipiv, int64_t *info) {
  const int64_t m = *rows, n = *cols, lda = *distance, steps = std::min(m, n);
  *info = 0;
  const int64_t width = steps <= 64 ? steps : 8;
  // Small real matrices divide by the last pivot but one.
  const bool divides_last = !is_complex<T> && m == n && n <= 4;
  for (int64_t from = 0; from < steps; from += width) {
    const int64_t end = std::min(from + width, steps);
    factor_panel(m, from, end, divides_last, a, lda, ipiv, info);
    exchange_rows(from, end - 1, from, ipiv, a, lda);
    if (end == n) continue;
    T *right = a + end * lda;
    exchange_rows(from, end - 1, n - end, ipiv, right, lda);
    for (int64_t s = from; s < end; ++s)
      eliminate<T>(end - s - 1, n - end, {1, a + s * lda + s + 1, 0, right + s, 0, lda}, right + s + 1, lda);
    eliminate<T>(m - end, n - end, {end - from, a + from * lda + end, lda, right + from, 1, lda}, right + end, lda);
  }
}

} // namespace zelk

#define DEFINE(T, name)                                                                                                \
  void zelk_lapack_ps_avx2_##name ZELK_GETRF_ARGS(T) { zelk::factor(m, n, a, lda, ipiv, info); }
DEFINE(float, sgetrf_small)
DEFINE(double, dgetrf_small)
DEFINE(zelk_complex_float, cgetrf_small)
DEFINE(zelk_complex_double, zgetrf_small)
