// Cholesky factors. With X for U, or for L with rows and columns exchanged, row i of X takes the terms
// conj(X(p, i))·X(p, j), p < i.
#include "compact/frame.h"

namespace zelk {

// d less the square of z.
template <class T, bool native, class V, class E> static ZELK_INLINE V without_square(V d, E z) {
  // For complex z the square is z.re² + z.im². The native way rounds z.im² first and fuses z.re²
  // onto it, the other way rounds z.re² first, so the two may differ in the last bit.
  if constexpr (!is_complex<T>)
    return fma(-z, z, d);
  else
    return d - (native ? fma(z.re, z.re, z.im * z.im) : fma(z.im, z.im, z.re * z.re));
}

// d less the squares of x(p, 0), p < count.
template <class T, int bits, bool native> static typename compact<T, bits>::V
pivot_square(typename compact<T, bits>::V d, int64_t count, const group_matrix<T, bits> &x) {
  using V = typename compact<T, bits>::V;
  using E = typename compact<T, bits>::element;
  const auto add_square = [](V sum, E z) {
    if constexpr (is_complex<T>)
      return fma(z.im, z.im, fma(z.re, z.re, sum));
    else
      return fma(z, z, sum);
  };
  int64_t p = 0;
  // The squares are gathered from zero and leave d in a single subtraction, so d itself is rounded
  // only once.
  if constexpr (sizeof(real_of<T>) == 8 && bits == 512) { // one sum, its products rounded
    V sum{};
    // Complex terms go in pairs and an odd last one is fused below: with count = 5, p = 0 to 3 run
    // here and p = 4 goes to add_square. Real terms all run here.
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
  // Each full eight is summed on its own before it leaves d. With count = 11, terms 0 to 7 make
  // one subtraction and 8, 9 and 10 one each. Natively all terms are subtracted singly.
  for (; !native && p + 8 <= count; p += 8) {
    // The first square starts the sum with a rounded product and the second is fused onto it, so
    // their order affects the last bits. Real terms start with p + 1, complex ones with p.
    const int64_t first = is_complex<T> ? p : p + 1, second = is_complex<T> ? p + 1 : p;
    const E z = x(first, 0);
    V sum;
    if constexpr (is_complex<T>)
      sum = fma(z.im, z.im, z.re * z.re);
    else
      sum = z * z;
    sum = add_square(sum, x(second, 0));
    for (int q = 2; q < 8; ++q) sum = add_square(sum, x(p + q, 0));
    d = d - sum;
  }
  for (; p < count; ++p) d = without_square<T, native>(d, x(p, 0));
  return d;
}

// t - conj(f)·v. Natively, `exchanged` rounds the other product of the imaginary part.
template <class T, bool native, class E> static ZELK_INLINE E subtract(E t, E f, E v, bool exchanged = false) {
  if constexpr (!is_complex<T>) {
    return fma(-f, v, t);
  } else if constexpr (native) {
    const E c = conjugate<E>(f);
    return minus(t, exchanged ? times<E>(v, c) : times<E>(c, v));
  } else {
    const E c = conjugate<E>(f);
    return {t.re - crossed<E>(v, c).re, t.im + crossed<E>(negated(v), c).im};
  }
}

template <class E> static ZELK_INLINE auto real_part(E x) {
  if constexpr (is_complex<E>)
    return x.re;
  else
    return x;
}

template <class E, class V> static ZELK_INLINE E diagonal_element(V root) {
  if constexpr (is_complex<E>)
    return {root, V{}};
  else
    return root;
}

// What the other elements of a line are multiplied by: d is the root's square.
template <class T, bool native, class E, class V> static ZELK_INLINE E reciprocal_root(V d, V root) {
  if constexpr (std::is_same_v<T, float> && !native) {
    const V y = broadcast<V>(1) / root; // a step of Newton's method more
    // With y near 1/root this is y·(3 - d·y²)/2. For d = 4 and y = 0.49, d·y² - 3 = -2.0396, and
    // times -0.245 that gives about 0.4997, much closer to 0.5.
    return (y * broadcast<V>(-0.5f)) * fma(d * y, y, broadcast<V>(-3));
  } else {
    return reciprocal_of<native>(diagonal_element<E>(root));
  }
}

// Small triangles, read and written once.
template <class T, int bits, bool native, int n> static void factor_small(const group_matrix<T, bits> &at) {
  const auto a = at.held();
  using E = typename compact<T, bits>::element;
  using V = typename compact<T, bits>::V;
  // Only elements with i <= j are ever filled or read; the rest stay uninitialised.
  E x[n][n];
  V d[n];
  each_sum<n, n>([&](int i, int j) __attribute__((always_inline)) {
    if (i <= j) x[i][j] = a(i, j);
    // The running pivots live in d as real numbers, so an imaginary part stored on the diagonal is
    // ignored.
    if (i == j) d[i] = real_part(x[i][i]);
  });
#pragma GCC unroll 8
  for (int k = 0; k < n; ++k) {
    const V root = square_root(d[k]);
    x[k][k] = diagonal_element<E>(root);
    if (k + 1 == n) break; // the last pivot divides nothing, and may be 0
    const E r = reciprocal_root<T, native, E>(d[k], root);
#pragma GCC unroll 8
    for (int j = k + 1; j < n; ++j) {
      x[k][j] = times<E>(x[k][j], r);
      d[j] = without_square<T, native>(d[j], x[k][j]);
    }
    // Row k must be finished first, as both factors come from it. Every later row loses its terms
    // at once, whereas factor() collects them when it reaches a row. For n = 3 and k = 0 only
    // x[1][2] changes here; d has taken its squares above.
    each_sum<n, n>([&](int i, int j) __attribute__((always_inline)) {
      if (k < i && i < j) x[i][j] = subtract<T, native>(x[i][j], x[k][i], x[k][j]);
    });
  }
  each_sum<n, n>([&](int i, int j) __attribute__((always_inline)) {
    if (i <= j) a.set(i, j, x[i][j]);
  });
}

template <class T, int bits, bool native> static void factor(int64_t n, bool lower, const group_matrix<T, bits> &at) {
  using E = typename compact<T, bits>::element;
  using V = typename compact<T, bits>::V;
  const auto x = at.held();
  // Only the native form of subtract() heeds this. The limit agrees with factor_small, which
  // handles sizes 2 to 5 and never exchanges.
  const bool exchanged = lower && n >= 6;
  for (int64_t i = 0; i < n; ++i) {
    // Rows above i are final by now, and column i above the diagonal holds all the terms of this
    // pivot. For i = 0 there are none and d is the stored element.
    const V d = pivot_square<T, bits, native>(real_part(x(i, i)), i, x.from(0, i)), root = square_root(d);
    x.set(i, i, diagonal_element<E>(root));
    if (i + 1 == n) return; // the last pivot divides nothing, and may be 0
    const E r = reciprocal_root<T, native, E>(d, root);
    in_pieces<abreast_sums<T>>(i + 1, n, [&]<int width>(int64_t j) {
      E sums[width][1];
      each_sum<1, width>([&](int, int w) __attribute__((always_inline)) { sums[w][0] = x(i, j + w); });
      // Column i is turned into a row, so that take_terms meets x(p, i) and x(p, j + w) together
      // as p advances.
      auto f = x.from(0, i).transposed(), v = x.from(0, j);
      int64_t count = i;
      if constexpr (std::is_same_v<T, double> && bits == 512) {
        if (!lower) {
          // Product and difference are rounded separately for an even number of terms. With i = 5,
          // terms 0 to 3 go here and term 4 to the fused step below, for which f, v and count are
          // moved on.
          take_terms(sums, i / 2 * 2, f, v, [](E sum, E f, E v) { return sum - f * v; });
          f = f.from(0, i / 2 * 2);
          v = v.from(i / 2 * 2, 0);
          count = i % 2;
        }
      }
      take_terms(
          sums, count, f,
          v, [=](E sum, E f, E v) __attribute__((always_inline)) { return subtract<T, native>(sum, f, v, exchanged); });
      each_sum<1, width>([&](int, int w) __attribute__((always_inline)) { x.set(i, j + w, times<E>(sums[w][0], r)); });
    });
  }
}

template <class T> static void potrf(int32_t layout, int32_t uplo, int64_t n, real_of<T> *a, int64_t lda, int64_t *info,
                                     int32_t format, int64_t matrix_count) {
  *info = 0;
  if (n < 1) return;
  const bool lower = uplo != ZELK_COMPACT_UPPER;
  // The transposed view of A = L·Lᴴ is Aᵀ = Xᴴ·X with X = Lᵀ, so the lower case runs the same code
  // and nothing needs conjugating. The opposite triangle is never written.
  const batch<T> stored = in_layout<T>(layout, n, n, a, lda), all = lower ? stored.transposed() : stored;
  with_groups<T>(format, matrix_count, [&]<int bits, bool native>(int64_t groups) {
    if constexpr (bits < 512 || sizeof(real_of<T>) == 4) { // the others round even small sums in their own way
      // A single element goes to factor(), which just takes its root.
      if (n > 1 && n <= 5) {
        const auto run = n == 2   ? factor_small<T, bits, native, 2>
                         : n == 3 ? factor_small<T, bits, native, 3>
                         : n == 4 ? factor_small<T, bits, native, 4>
                                  : factor_small<T, bits, native, 5>;
        // This leaves only the lambda, and keeps factor() from running on matrices that are
        // already factored.
        return each_slice<T, bits>(groups, [&](int64_t g, int64_t lane) { run(all.template at<bits>(g, lane)); });
      }
    }
    each_slice<T, bits>(
        groups, [&](int64_t g, int64_t lane) { factor<T, bits, native>(n, lower, all.template at<bits>(g, lane)); });
  });
}

} // namespace zelk

// Scalars arrive by pointer and are read here, while info is passed on to be written. T is the
// element type and R the real type of the array.
#define POTRF(name, T, R)                                                                                              \
  void name ZELK_POTRF_COMPACT_ARGS(R) { zelk::potrf<T>(*layout, *uplo, *n, a, *lda, info, *format, *matrix_count); }
POTRF(zelk_lapack_ps_avx2_spotrf_compact_ps, float, float)
POTRF(zelk_lapack_ps_avx2_dpotrf_compact_ps, double, double)
POTRF(zelk_lapack_ps_avx2_cpotrf_compact_ps, zelk_complex_float, float)
POTRF(zelk_lapack_ps_avx2_zpotrf_compact_ps, zelk_complex_double, double)
