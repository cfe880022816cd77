// Sums of one triangle of a matrix with another, whole or packed.
#include "rounding/products.h"
#include "simd/split.h"
#include "zelk_avx2/lapack_norms.h"

namespace zelk {

// b := alpha * a + beta * b for one column. Complex ones round the elements behind whole registers otherwise.
template <class T> static void add_column(int64_t count, T alpha, const T *a, T beta, T *b) {
  each_register<real_of<T>>(0, count, [=]<class V>(V, int64_t i) {
    if constexpr (!is_complex<T>) {
      // The product with beta is rounded first, and the one with alpha is fused onto it. b is read
      // even where beta is 0.
      store(b + i, fma(broadcast<V>(alpha), load<V>(a + i), broadcast<V>(beta) * load<V>(b + i)));
    } else {
      const V ar = broadcast<V>(alpha.re), ai = broadcast<V>(alpha.im), br = broadcast<V>(beta.re),
              bi = broadcast<V>(beta.im);
      const split<V> x = load_split<V>(a + i), y = load_split<V>(b + i);
      // A lone element takes its terms in another order than a full register does: for the real
      // part, two sums are rounded apart and then subtracted. Using one formula for both would
      // change the last bits of some results.
      if constexpr (lanes<V> == 1)
        store_split(b + i, split<V>{fma(x.re, ar, y.re * br) - fma(ai, x.im, y.im * bi),
                                    fma(x.re, ai, fma(br, y.im, y.re * bi)) + x.im * ar});
      else
        store_split(b + i, split<V>{fma(ar, x.re, fma(br, y.re, fma(-x.im, ai, -(y.im * bi)))),
                                    fma(ar, x.im, fma(ai, x.re, fma(br, y.im, y.re * bi)))});
    }
  });
}

// Without ldb the columns of B's triangle follow each other.
template <class T> static void add_triangle ZELK_LACPY2_ARGS(T) {
  // Clearing bit 0x20 turns 'u' (0x75) into 'U' (0x55). A letter that is neither U nor L leaves b
  // as it was and reports nothing.
  const char letter = *uplo & ~0x20;
  if (letter != 'U' && letter != 'L') return;
  const T x = load<T>(alpha), y = load<T>(beta);
  for (int64_t j = 0; j < *n; ++j) {
    // With m = 3, U gives column 4 the rows 0 to 2, and L gives column 3 no rows at all, so it is
    // skipped.
    const int64_t first = letter == 'U' ? 0 : j, end = letter == 'U' ? std::min(j + 1, *m) : *m;
    if (first >= end) continue;
    add_column(end - first, x, a + first + j * *lda, y, ldb ? b + first + j * *ldb : b);
    // With U and m = 3, packed columns begin at offsets 0, 1, 3, 6 and 9.
    if (!ldb) b += end - first;
  }
}

} // namespace zelk

// A null ldb is what selects the packed form. The letter t goes into the names: s gives
// zelk_lapack_ps_avx2_slacpy2 and zelk_lapack_ps_avx2_slacpy3.
#define DEFINE(T, t)                                                                                                   \
  void zelk_lapack_ps_avx2_##t##lacpy2 ZELK_LACPY2_ARGS(T) {                                                           \
    zelk::add_triangle(uplo, m, n, a, lda, alpha, b, ldb, beta);                                                       \
  }                                                                                                                    \
  void zelk_lapack_ps_avx2_##t##lacpy3 ZELK_LACPY3_ARGS(T) {                                                           \
    zelk::add_triangle(uplo, m, n, a, lda, alpha, b, nullptr, beta);                                                   \
  }
DEFINE(float, s)
DEFINE(double, d)
DEFINE(zelk_complex_float, c)
DEFINE(zelk_complex_double, z)
