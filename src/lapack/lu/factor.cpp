// Factors A = P·L·U. Large matrices hold back eight steps and apply them to the rest of the matrix together.
#include <cmath>
#include <limits>

#include "lapack/lu/block.h"
#include "rounding/quotients.h"
#include "zelk_avx2/lapack_lu.h"

namespace zelk {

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

// Columns `from` to `end`, complete but for the exchanges in all others. scale(j, n, d, x) divides the n elements x
// below the pivot d of column j. Without `ipiv` every diagonal element is the pivot.
template <class T, class Scale> static void factor_panel(int64_t m, int64_t from, int64_t end, T *a, int64_t lda,
                                                         int64_t *ipiv, int64_t *info, const Scale &scale) {
  for (int64_t j = from; j < end; ++j) {
    T *column = a + j * lda;
    const int64_t p = ipiv ? j + find_pivot(m - j, column + j) : j;
    if (ipiv) store(ipiv + j, p + 1);
    const T d = load<T>(column + p);
    if (is_zero(d)) {
      if (*info == 0) *info = j + 1;
    } else {
      if (p != j) exchange_rows(j, j, end - from, ipiv, a + from * lda, lda);
      scale(j, m - j - 1, d, column + j + 1);
    }
    const T *row = column + lda + j;
    eliminate<T>(m - j - 1, end - j - 1, {1, column + j + 1, 0, row, 0, lda}, a + (j + 1) * lda + j + 1, lda);
  }
}

template <class T, class Scale>
static void factor(int64_t m, int64_t n, T *a, int64_t lda, int64_t *ipiv, int64_t *info, const Scale &scale) {
  const int64_t steps = std::min(m, n), width = steps <= 24 ? steps : 8;
  for (int64_t from = 0; from < steps; from += width) {
    const int64_t end = std::min(from + width, steps);
    factor_panel(m, from, end, a, lda, ipiv, info, scale);
    if (ipiv) exchange_rows(from, end - 1, from, ipiv, a, lda);
    if (end == n) continue;
    T *right = a + end * lda;
    if (ipiv) exchange_rows(from, end - 1, n - end, ipiv, right, lda);
    lu::solve_lower<T, false>(end - from, n - end, a + from * lda + from, lda, right + from, lda);
    eliminate<T>(m - end, n - end, {end - from, a + from * lda + end, lda, right + from, 1, lda}, right + end, lda);
  }
}

template <class T>
static void factor_with_exchanges(int64_t m, int64_t n, T *a, int64_t lda, int64_t *ipiv, int64_t *info) {
  *info = 0;
  // Small real matrices divide by the last pivot but one.
  const int64_t divided = !is_complex<T> && m == n && n <= 4 ? n - 2 : -1;
  factor(m, n, a, lda, ipiv, info,
         [&](int64_t j, int64_t count, T d, T *x) { scale_column(count, d, j == divided, x); });
}

// ---- without exchanges ----

// Divides by the pivot: the first `multiplied` elements by its reciprocal, complex ones by Smith's method.
template <class T> static void divide_column(int64_t n, int64_t multiplied, T d, T *x) {
  if constexpr (is_complex<T>) {
    const smith_factor<T> by(d);
    for (int64_t i = 0; i < n; ++i) store(x + i, by.apply(load<T>(x + i)));
  } else {
    const T inverse = 1 / d;
    each_register<T>(0, multiplied, [&](auto v, int64_t i) {
      using V = decltype(v);
      store(x + i, load<V>(x + i) * broadcast<V>(inverse));
    });
    for (int64_t i = multiplied; i < n; ++i) store(x + i, load<T>(x + i) / d);
  }
}

// Real orders 2 to 5 add up an element's products before they are subtracted.
template <class T> static void factor_small(int64_t n, T *a, int64_t lda, int64_t *info) {
  const auto at = [&](int64_t i, int64_t j) -> unaligned<T> & { return anywhere(a)[i + j * lda]; };
  const bool stops = n == 2 && at(0, 0) == 0;
  for (int64_t j = 0; j < n; ++j) {
    for (int64_t i = 1; i < n && !stops; ++i) { // by now the column's upper part is complete
      const int64_t steps = std::min(i, j);
      if (steps == 1) {
        at(i, j) = fma<T>(-at(i, 0), at(0, j), at(i, j));
      } else if (steps > 1) {
        T sum = at(i, 0) * at(0, j);
        for (int64_t k = 1; k < steps; ++k) sum = fma<T>(at(i, k), at(k, j), sum);
        at(i, j) = at(i, j) - sum;
      }
    }
    const int64_t below = n - j - 1;
    if (at(j, j) == 0) {
      if (*info == 0) *info = j + 1;
    } else {
      const int64_t multiplied = below == 1 ? 0 : below == 3 && sizeof(T) == 8 ? 2 : below;
      divide_column<T>(below, multiplied, at(j, j), a + j + 1 + j * lda);
    }
  }
}

template <class T> static void factor_without_exchanges(int64_t m, int64_t n, T *a, int64_t lda, int64_t *info) {
  if (std::min(m, n) < 1) return;
  if (m == n && n <= 5) {
    if (n == 1 || is_zero(load<T>(a))) *info = is_zero(load<T>(a));
    if constexpr (!is_complex<T>) {
      if (n > 1) return factor_small(n, a, lda, info);
    } else if (n == 2 && is_zero(load<T>(a))) {
      return;
    }
  }
  constexpr int64_t group = std::is_same_v<T, double> ? 8 : 4;
  factor(m, n, a, lda, nullptr, info,
         [](int64_t, int64_t count, T d, T *x) { divide_column(count, count / group * group, d, x); });
}

} // namespace zelk

#define DEFINE(T, t)                                                                                                   \
  void zelk_lapack_ps_avx2_##t##getrf_small ZELK_GETRF_ARGS(T) {                                                       \
    zelk::factor_with_exchanges(*m, *n, a, *lda, ipiv, info);                                                          \
  }                                                                                                                    \
  void zelk_lapack_ps_avx2_##t##getrfnp_small ZELK_GETRFNP_ARGS(T) {                                                   \
    zelk::factor_without_exchanges(*m, *n, a, *lda, info);                                                             \
  }
DEFINE(float, s)
DEFINE(double, d)
DEFINE(zelk_complex_float, c)
DEFINE(zelk_complex_double, z)
