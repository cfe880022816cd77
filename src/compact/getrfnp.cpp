// Factors L·U without exchanges. Every element takes all its terms at once: a row of U, then a column of L.
#include "compact/frame.h"

namespace zelk {

template <class T, int bits, bool native>
static void factor(int64_t m, int64_t n, const group_matrix<T, bits> &at) {
  using E = typename compact<T, bits>::element;
  const group_matrix<T, bits> a = {at.base, at.row, at.column};
  // Small squares exchange the factors of their first products, but for that of element (n - 1, 1).
  const bool exchanges = native && is_complex<T> && m == n && n >= 3 && n <= 5;
  const auto subtract = [](E sum, E l, E u) __attribute__((always_inline)) {
    if constexpr (!is_complex<T>) {
      return fma(-l, u, sum);
    } else if constexpr (native) {
      return minus(sum, times<E>(l, u));
    } else {
      const E left = minus(sum, crossed<E>(l, u));
      if constexpr (std::is_same_v<T, zelk_complex_float>) return E{sum.re + crossed<E>(negated(l), u).re, left.im};
      return left;
    }
  };
  const auto take = [&](auto &sums, int64_t count, int64_t i, int64_t j) __attribute__((always_inline)) {
    auto l = a.from(i, 0), u = a.from(0, j);
    if constexpr (native && is_complex<T>) {
      if (exchanges && count > 0) {
        constexpr int rows = sizeof sums[0] / sizeof(E);
        const E last = sums[0][rows - 1];
        take_terms(sums, 1, l, u, [](E sum, E l, E u) { return minus(sum, times<E>(u, l)); });
        if (j == 1 && i + rows == n) sums[0][rows - 1] = subtract(last, l(rows - 1, 0), u(0, 0));
        l = l.from(0, 1);
        u = u.from(1, 0);
        --count;
      }
    }
    take_terms(sums, count, l, u, subtract);
  };
  for (int64_t k = 0; k < std::min(m, n); ++k) {
    if (k > 0) {
      in_pieces<abreast_sums<T>>(k, n, [&]<int width>(int64_t j) {
        E sums[width][1];
        each_sum<1, width>([&](int, int w) __attribute__((always_inline)) { sums[w][0] = a(k, j + w); });
        take(sums, k, k, j);
        each_sum<1, width>([&](int, int w) __attribute__((always_inline)) { a.set(k, j + w, sums[w][0]); });
      });
    }
    if (k + 1 == m) return; // the last pivot divides nothing, and may be 0
    const E r = reciprocal_of<native>(a(k, k));
    in_pieces<abreast_sums<T>>(k + 1, m, [&]<int height>(int64_t i) {
      E sums[1][height];
      each_sum<height, 1>([&](int h, int) __attribute__((always_inline)) { sums[0][h] = a(i + h, k); });
      take(sums, k, i, k);
      each_sum<height, 1>(
          [&](int h, int) __attribute__((always_inline)) { a.set(i + h, k, times<E>(sums[0][h], r)); });
    });
  }
}

template <class T>
static void getrfnp(int32_t layout, int64_t m, int64_t n, real_of<T> *a, int64_t lda, int64_t *info, int32_t format,
                    int64_t matrix_count) {
  *info = 0;
  if (m < 1 || n < 1) return;
  const batch<T> all = in_layout<T>(layout, m, n, a, lda);
  with_groups<T>(format, matrix_count, [&]<int bits, bool native>(int64_t groups) {
    each_slice<T, bits>(groups, [&](int64_t g, int64_t lane) {
      factor<T, bits, native && is_complex<T>>(m, n, all.template at<bits>(g, lane));
    });
  });
}

} // namespace zelk

#define GETRFNP(name, T, R)                                                                                            \
  void name ZELK_GETRFNP_COMPACT_ARGS(R) {                                                                             \
    zelk::getrfnp<T>(*layout, *m, *n, a, *lda, info, *format, *matrix_count);                                          \
  }
GETRFNP(zelk_lapack_ps_avx2_sgetrfnp_compact_ps, float, float)
GETRFNP(zelk_lapack_ps_avx2_dgetrfnp_compact_ps, double, double)
GETRFNP(zelk_lapack_ps_avx2_cgetrfnp_compact_ps, zelk_complex_float, float)
GETRFNP(zelk_lapack_ps_avx2_zgetrfnp_compact_ps, zelk_complex_double, double)
