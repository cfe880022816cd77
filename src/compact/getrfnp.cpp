// Factors L·U without exchanges. Every element takes all its terms at once: a row of U, then a column of L.
#include "compact/frame.h"

namespace zelk {

// sum - l·u
template <class T, bool native, class E> static ZELK_INLINE E subtract(E sum, E l, E u) {
  if constexpr (!is_complex<T>) {
    return fma(-l, u, sum);
  } else if constexpr (native) {
    return minus(sum, times<E>(l, u));
  } else {
    // On paper both parts are sum - l·u. For zelk_complex_float the real part negates l first and
    // then adds, so only the rounding can tell the two ways apart.
    const E left = minus(sum, crossed<E>(l, u));
    if constexpr (std::is_same_v<T, zelk_complex_float>) return {sum.re + crossed<E>(negated(l), u).re, left.im};
    return left;
  }
}

// Small squares, read and written once.
template <class T, int bits, bool native, int n> static void factor_small(const group_matrix<T, bits> &at) {
  const auto a = at.held();
  using E = typename compact<T, bits>::element;
  E x[n][n];
  each_sum<n, n>([&](int i, int j) __attribute__((always_inline)) { x[i][j] = a(i, j); });
#pragma GCC unroll 8
  for (int k = 0; k + 1 < n; ++k) {
    // Each round scales column k by this reciprocal and takes the products from the square to its
    // right and below. From rows (4, 2) and (2, 3), r = 0.25 makes the lower 2 a 0.5, and 3 - 0.5
    // · 2 leaves 2. The last pivot is never inverted.
    const E r = reciprocal_of<native>(x[k][k]);
#pragma GCC unroll 8
    for (int i = k + 1; i < n; ++i) x[i][k] = times<E>(x[i][k], r);
    each_sum<n, n>([&](int i, int j) __attribute__((always_inline)) {
      if (i <= k || j <= k) return;
      // The first products have their factors exchanged, but for a single one.
      if (native && n > 2 && k == 0 && !(i == n - 1 && j == 1))
        x[i][j] = subtract<T, native>(x[i][j], x[k][j], x[i][k]);
      else
        x[i][j] = subtract<T, native>(x[i][j], x[i][k], x[k][j]);
    });
  }
  // Row 0 of U equals row 0 of the matrix, so it is not written.
  each_sum<n, n>([&](int i, int j) __attribute__((always_inline)) {
    if (i > 0) a.set(i, j, x[i][j]);
  });
}

template <class T, int bits, bool native> static void factor(int64_t m, int64_t n, const group_matrix<T, bits> &at) {
  using E = typename compact<T, bits>::element;
  const auto a = at.held();
  const auto take = [](E sum, E l, E u) __attribute__((always_inline)) { return subtract<T, native>(sum, l, u); };
  for (int64_t k = 0; k < std::min(m, n); ++k) {
    // Row 0 has no terms above it and is already U. In later rows the pieces start at the
    // diagonal, so that the pivot is finished before its reciprocal is taken.
    if (k > 0) {
      in_pieces<abreast_sums<T>>(k, n, [&]<int width>(int64_t j) {
        E sums[width][1];
        each_sum<1, width>([&](int, int w) __attribute__((always_inline)) { sums[w][0] = a(k, j + w); });
        // Terms p < k pair L(k, p) with U(p, j), both final since earlier rounds.
        take_terms(sums, k, a.from(k, 0), a.from(0, j), take);
        each_sum<1, width>([&](int, int w) __attribute__((always_inline)) { a.set(k, j + w, sums[w][0]); });
      });
    }
    if (k + 1 == m) return; // the last pivot divides nothing, and may be 0
    const E r = reciprocal_of<native>(a(k, k));
    in_pieces<abreast_sums<T>>(k + 1, m, [&]<int height>(int64_t i) {
      E sums[1][height];
      each_sum<height, 1>([&](int h, int) __attribute__((always_inline)) { sums[0][h] = a(i + h, k); });
      // Column k takes L(i, p) · U(p, k) for p < k, then the reciprocal of the pivot. With k = 0
      // there are no terms and the elements are just scaled.
      take_terms(sums, k, a.from(i, 0), a.from(0, k), take);
      each_sum<height, 1>([&](int h, int) __attribute__((always_inline)) { a.set(i + h, k, times<E>(sums[0][h], r)); });
    });
  }
}

template <class T> static void getrfnp(int32_t layout, int64_t m, int64_t n, real_of<T> *a, int64_t lda, int64_t *info,
                                       int32_t format, int64_t matrix_count) {
  *info = 0;
  if (m < 1 || n < 1) return;
  const batch<T> all = in_layout<T>(layout, m, n, a, lda);
  with_groups<T>(format, matrix_count, [&]<int bits, bool native>(int64_t groups) {
    // Real numbers share one version of the code; only complex ones have a native way.
    constexpr bool own = native && is_complex<T>;
    // A 1 by 1 matrix goes to factor, which returns before writing anything: its only element is
    // U.
    if (m == n && n > 1 && n <= 5) {
      // The order is chosen once, then the same function runs on every slice. The last branch
      // stands for 5, so a higher bound above needs a branch of its own.
      const auto run = n == 2   ? factor_small<T, bits, own, 2>
                       : n == 3 ? factor_small<T, bits, own, 3>
                       : n == 4 ? factor_small<T, bits, own, 4>
                                : factor_small<T, bits, own, 5>;
      return each_slice<T, bits>(groups, [&](int64_t g, int64_t lane) { run(all.template at<bits>(g, lane)); });
    }
    each_slice<T, bits>(groups,
                        [&](int64_t g, int64_t lane) { factor<T, bits, own>(m, n, all.template at<bits>(g, lane)); });
  });
}

} // namespace zelk

#define GETRFNP(name, T, R)                                                                                            \
  void name ZELK_GETRFNP_COMPACT_ARGS(R) { zelk::getrfnp<T>(*layout, *m, *n, a, *lda, info, *format, *matrix_count); }
GETRFNP(zelk_lapack_ps_avx2_sgetrfnp_compact_ps, float, float)
GETRFNP(zelk_lapack_ps_avx2_dgetrfnp_compact_ps, double, double)
GETRFNP(zelk_lapack_ps_avx2_cgetrfnp_compact_ps, zelk_complex_float, float)
GETRFNP(zelk_lapack_ps_avx2_zgetrfnp_compact_ps, zelk_complex_double, double)
