// Cholesky factors. With X for U, or for L with rows and columns exchanged, row i of X takes the terms
// conj(X(p, i))·X(p, j), p < i.
#include "compact/frame.h"

namespace zelk {

// d less the squares of x(p, 0), p < count.
template <class T, int bits, bool native>
static typename compact<T, bits>::V pivot_square(typename compact<T, bits>::V d, int64_t count,
                                                 const group_matrix<T, bits> &x) {
  using V = typename compact<T, bits>::V;
  using E = typename compact<T, bits>::element;
  // fma(im, im, [re²]), or with the parts exchanged.
  const auto square = [](E z) {
    if constexpr (is_complex<T>)
      return native ? fma(z.re, z.re, z.im * z.im) : fma(z.im, z.im, z.re * z.re);
    else
      return z * z;
  };
  const auto add_square = [](V sum, E z) {
    if constexpr (is_complex<T>)
      return fma(z.im, z.im, fma(z.re, z.re, sum));
    else
      return fma(z, z, sum);
  };
  int64_t p = 0;
  if constexpr (sizeof(real_of<T>) == 8 && bits == 512) { // one sum, its products rounded
    V sum{};
    for (; p < (is_complex<T> ? count / 2 * 2 : count); ++p) {
      const E z = x(p, 0);
      if constexpr (is_complex<T>)
        sum = sum + z.re * z.re + z.im * z.im;
      else
        sum = sum + z * z;
    }
    if (p < count) sum = add_square(sum, x(p, 0));
    return d - sum;
  }
  for (; !native && p + 8 <= count; p += 8) {
    const int64_t first = is_complex<T> ? p : p + 1, second = is_complex<T> ? p + 1 : p;
    V sum = add_square(square(x(first, 0)), x(second, 0));
    for (int q = 2; q < 8; ++q) sum = add_square(sum, x(p + q, 0));
    d = d - sum;
  }
  for (; p < count; ++p) {
    if constexpr (is_complex<T>)
      d = d - square(x(p, 0));
    else
      d = fma(-x(p, 0), x(p, 0), d);
  }
  return d;
}

template <class T, int bits, bool native>
static void factor(int64_t n, bool lower, const group_matrix<T, bits> &at) {
  using E = typename compact<T, bits>::element;
  using V = typename compact<T, bits>::V;
  const group_matrix<T, bits> x = {at.base, at.row, at.column};
  const bool exchanges = native && lower && n >= 6;
  const auto subtract = [=](E sum, E f, E v) __attribute__((always_inline)) {
    if constexpr (!is_complex<T>) {
      return fma(-f, v, sum);
    } else if constexpr (native) {
      return minus(sum, exchanges ? times<E>(v, conjugate<E>(f)) : times<E>(conjugate<E>(f), v));
    } else {
      const E c = conjugate<E>(f);
      return E{sum.re - crossed<E>(v, c).re, sum.im + crossed<E>(negated(v), c).im};
    }
  };
  for (int64_t i = 0; i < n; ++i) {
    V d;
    if constexpr (is_complex<T>)
      d = x(i, i).re;
    else
      d = x(i, i);
    d = pivot_square<T, bits, native>(d, i, x.from(0, i));
    const V root = square_root(d);
    E diagonal, r;
    if constexpr (is_complex<T>)
      diagonal = {root, V{}};
    else
      diagonal = root;
    x.set(i, i, diagonal);
    if (i + 1 == n) return; // the last pivot divides nothing, and may be 0
    if constexpr (std::is_same_v<T, float> && !native) {
      // A step of Newton's method.
      const V y = broadcast<V>(1) / root;
      r = (y * broadcast<V>(-0.5f)) * fma(d * y, y, broadcast<V>(-3));
    } else {
      r = reciprocal_of<native>(diagonal);
    }
    in_pieces<abreast_sums<T>>(i + 1, n, [&]<int width>(int64_t j) {
      E sums[width][1];
      each_sum<1, width>([&](int, int w) __attribute__((always_inline)) { sums[w][0] = x(i, j + w); });
      auto f = x.from(0, i).transposed(), v = x.from(0, j);
      int64_t count = i;
      if constexpr (std::is_same_v<T, double> && bits == 512) {
        if (!lower) {
          take_terms(sums, i / 2 * 2, f, v, [](E sum, E f, E v) { return sum - f * v; });
          f = f.from(0, i / 2 * 2);
          v = v.from(i / 2 * 2, 0);
          count = i % 2;
        }
      }
      take_terms(sums, count, f, v, subtract);
      each_sum<1, width>(
          [&](int, int w) __attribute__((always_inline)) { x.set(i, j + w, times<E>(sums[w][0], r)); });
    });
  }
}

template <class T>
static void potrf(int32_t layout, int32_t uplo, int64_t n, real_of<T> *a, int64_t lda, int64_t *info, int32_t format,
                  int64_t matrix_count) {
  *info = 0;
  if (n < 1) return;
  const bool lower = uplo != ZELK_COMPACT_UPPER;
  const batch<T> stored = in_layout<T>(layout, n, n, a, lda), all = lower ? stored.transposed() : stored;
  with_groups<T>(format, matrix_count, [&]<int bits, bool native>(int64_t groups) {
    each_slice<T, bits>(groups, [&](int64_t g, int64_t lane) {
      factor<T, bits, native>(n, lower, all.template at<bits>(g, lane));
    });
  });
}

} // namespace zelk

#define POTRF(name, T, R)                                                                                              \
  void name ZELK_POTRF_COMPACT_ARGS(R) {                                                                               \
    zelk::potrf<T>(*layout, *uplo, *n, a, *lda, info, *format, *matrix_count);                                         \
  }
POTRF(zelk_lapack_ps_avx2_spotrf_compact_ps, float, float)
POTRF(zelk_lapack_ps_avx2_dpotrf_compact_ps, double, double)
POTRF(zelk_lapack_ps_avx2_cpotrf_compact_ps, zelk_complex_float, float)
POTRF(zelk_lapack_ps_avx2_zpotrf_compact_ps, zelk_complex_double, double)
