// Steps of the reduction to tridiagonal form on some columns of a triangle.
#include <algorithm>

#include "dense/vectors.h"
#include "frame/text.h"
#include "rounding/orders.h"
#include "rounding/terms.h"
#include "simd/split.h"
#include "zelk_avx2/lapack_reduction.h"

namespace zelk {

// Calls body(j, first, count) for the panel's columns, the outermost first, with the rows beside the diagonal.
template <class Body> static void each_column(char uplo, int64_t n, int64_t width, const Body &body) {
  const bool upper = is_letter(uplo, 'U');
  for (int64_t step = 0; step < std::min(width, n); ++step) {
    // For n = 5 and width = 2, upper gives column 4 with rows 0 to 3, then column 3 with rows 0 to
    // 2; lower gives column 0 with rows 1 to 4, then column 1 with rows 2 to 4. So the count is
    // the same for both.
    const int64_t j = upper ? n - 1 - step : step;
    body(j, upper ? 0 : j + 1, n - 1 - step, upper);
  }
}

// ---- y := beta * y + alpha * A * x ----

template <class T>
static void multiply_real(char uplo, int64_t n, int64_t width, T alpha, const T *a, int64_t lda, const T *x, T *y) {
  // Each stored column serves twice: as a column it adds its multiple by t to the rows beside the
  // diagonal, as the mirrored row it gives the sum for y[j]. Elements outside the panel add
  // nothing, so y gets only the panel's share.
  each_column(uplo, n, width, [&](int64_t j, int64_t first, int64_t count, bool upper) {
    const T *column = a + first + j * lda, t = alpha * load<T>(x + j), diagonal = load<T>(a + j + j * lda);
    const T sum = sum_row<by_quarters<T>>(0, count, products_of(in_a_row<T>{column}, in_a_row<T>{x + first}));
    each_register<real_of<T>>(0, count, [&]<class V>(V, int64_t i) {
      T *to = y + first + i;
      store(to, fma(load<V>(column + i), broadcast<V>(t), load<V>(to)));
    });
    const T old = load<T>(y + j);
    // The triangles add the same three parts in another order, which shows only in the rounding.
    store(y + j, upper ? fma(t, diagonal, fma(alpha, sum, old)) : fma(sum, alpha, fma(diagonal, t, old)));
  });
}

template <class T> static void multiply_hermitian(char uplo, int64_t n, int64_t width, T alpha, const T *a, int64_t lda,
                                                  const T *x, T *y) {
  using R = real_of<T>;
  each_column(uplo, n, width, [&](int64_t j, int64_t first, int64_t count, bool upper) {
    const T *column = a + first + j * lda, t = times(alpha, load<T>(x + j));
    // A Hermitian diagonal is real, so its stored imaginary part isn't used.
    const R diagonal = load<T>(a + j + j * lda).re;
    const auto terms = products_of<difference_step<true>>(in_a_row<T>{column}, in_a_row<T>{x + first});
    const T s = to_element<T>(sum_row<rounded_by_lanes<R>>(0, count, terms));
    each_register<real_of<T>>(0, count, [&]<class V>(V, int64_t i) {
      const split<V> va = load_split<V>(column + i), old = load_split<V>(y + first + i);
      const V re = broadcast<V>(t.re), im = broadcast<V>(t.im);
      split<V> next = {old.re + fma(va.re, re, -(va.im * im)), fma(re, va.im, fma(im, va.re, old.im))};
      // The rows left over, one lane each, add both products before the old value comes in, so
      // their last bits can differ from those of a full register.
      if constexpr (lanes<V> == 1) next.im = old.im + fma(re, va.im, va.re * im);
      store_split(y + first + i, next);
    });
    const T old = load<T>(y + j);
    if (upper)
      store(y + j, T{fma(diagonal, t.re, old.re + fma(s.re, alpha.re, -(s.im * alpha.im))),
                     fma(diagonal, t.im, fma(alpha.re, s.im, fma(alpha.im, s.re, old.im)))});
    else
      store(y + j, T{fma(alpha.re, s.re, fma(diagonal, t.re, old.re)) - alpha.im * s.im,
                     fma(alpha.im, s.re, alpha.re * s.im) + fma(t.im, diagonal, old.im)});
  });
}

template <class T> static void multiply ZELK_SYMV_NB_ARGS(T) {
  (void)incx;
  // Returns before beta is applied, so with no columns in the panel y stays as it was.
  if (*n < 1 || *nb < 1) return;
  const T factor = load<T>(beta), scale = load<T>(alpha);
  // All n elements are scaled, not only those of the panel's columns; beta = 1 leaves them
  // untouched. With beta = 0 the old y isn't read, so a NaN in it doesn't survive.
  for (int64_t i = 0; i < *n && !equals(factor, 1); ++i) {
    const T old = is_zero(factor) ? T{} : load<T>(y + i);
    T next = is_zero(factor) ? T{} : times(factor, old);
    if constexpr (is_complex<T>) {
      // The last n mod 4 elements, 8 and 9 of 10, take this order of rounding for the imaginary
      // part.
      if (i >= *n / 4 * 4 && !is_zero(factor)) next.im = fma(old.re, factor.im, old.im * factor.re);
    }
    store(y + i, next);
  }
  if constexpr (is_complex<T>)
    multiply_hermitian(*uplo, *n, *nb, scale, a, *lda, x, y);
  else
    multiply_real(*uplo, *n, *nb, scale, a, *lda, x, y);
}

// ---- A := alpha * x * y' + alpha' * y * x' + A ----

template <class T> static void update ZELK_SYR2_NB_ARGS(T) {
  (void)incx, (void)incy;
  if (*n < 1 || *nb < 1) return;
  const T scale = load<T>(alpha);
  each_column(*uplo, *n, *nb, [&](int64_t j, int64_t first, int64_t count, bool upper) {
    // Starting one row higher takes in the diagonal, so count + 1 rows follow: rows 1 to 4 for
    // column 1 of 5. In an upper triangle the added row is the diagonal at the end.
    if (!upper) --first; // with the diagonal
    T *column = a + first + j * *lda;
    const T xj = load<T>(x + j), yj = load<T>(y + j);
    if constexpr (!is_complex<T>) {
      each_register<real_of<T>>(0, count + 1, [&]<class V>(V, int64_t i) {
        const V vx = load<V>(x + first + i), vy = load<V>(y + first + i);
        const V both = fma(broadcast<V>(xj), vy, broadcast<V>(yj) * vx);
        store(column + i, fma(broadcast<V>(scale), both, load<V>(column + i)));
      });
    } else {
      // t is alpha * conj(y[j]) and u is conj(alpha * x[j]), so the column gains x * t + y * u.
      // With alpha = 1 + i, y[j] = 2 + i and x[j] = i, t is 3 + i and u is -1 - i.
      const T t = {fma(yj.im, scale.im, yj.re * scale.re), fma(scale.im, yj.re, -(yj.im * scale.re))};
      const T u = {fma(xj.re, scale.re, -(xj.im * scale.im)), fma(xj.re, -scale.im, -(xj.im * scale.re))};
      each_register<real_of<T>>(0, count + 1, [&]<class V>(V, int64_t i) {
        const split<V> vx = load_split<V>(x + first + i), vy = load_split<V>(y + first + i),
                       old = load_split<V>(column + i);
        const V tr = broadcast<V>(t.re), ti = broadcast<V>(t.im), ur = broadcast<V>(u.re), ui = broadcast<V>(u.im);
        const V im = fma(ui, vy.re, fma(tr, vx.im, fma(ti, vx.re, old.im)));
        store_split(column + i, split<V>{fma(vy.re, ur, fma(vx.re, tr, old.re)) - fma(vy.im, ui, vx.im * ti),
                                         lanes<V> == 1 ? im + vy.im * ur : fma(ur, vy.im, im)});
      });
      T *diagonal = a + j + j * *lda;
      // On the diagonal the two products are conjugates with a real sum, but rounding or the old
      // value can leave an imaginary part; it is set to 0.
      store(diagonal, T{load<T>(diagonal).re, 0});
    }
  });
}

// ---- C := C - A * B' - B * A' ----

namespace {
// Row h of both matrices, and the rows of the column.
template <class T> struct two_products {
  const T *a_row, *b_row;
  int64_t lda, ldb;
  const T *a, *b;
};
} // namespace

template <int group, class V, class T> static void subtract_real(const two_products<T> &x, int64_t l, int64_t i, T *c) {
  V sum{}, last{};
  for (int q = 0; q < group; ++q) {
    const V a = load<V>(x.a + i + (l + q) * x.lda), b = load<V>(x.b + i + (l + q) * x.ldb);
    const V ah = broadcast<V>(load<T>(x.a_row + (l + q) * x.lda)),
            bh = broadcast<V>(load<T>(x.b_row + (l + q) * x.ldb));
    sum = q == 0 ? bh * a : fma(bh, a, sum);
    // The last product turns the sign of the whole sum, so c needs only an addition. For a single
    // column with a = 2, bh = 3, ah = 1 and b = 4, the sum is 6 and last is -4 - 6 = -10.
    if (q + 1 < group)
      sum = fma(ah, b, sum);
    else
      last = fma(-ah, b, -sum);
  }
  store(c + i, last + load<V>(c + i));
}

template <int group, class V, class T>
static void subtract_hermitian(const two_products<T> &x, int64_t l, int64_t i, T *c) {
  split<V> value = load_split<V>(c + i);
  V real[group];
  for (int q = 0; q < group; ++q) {
    const split<V> a = load_split<V>(x.a + i + (l + q) * x.lda), b = load_split<V>(x.b + i + (l + q) * x.ldb);
    const T ah = load<T>(x.a_row + (l + q) * x.lda), bh = load<T>(x.b_row + (l + q) * x.ldb);
    const V ar = broadcast<V>(ah.re), ai = broadcast<V>(ah.im), br = broadcast<V>(bh.re), bi = broadcast<V>(bh.im);
    // The negative real part of a * conj(bh) + b * conj(ah). Real parts wait in real[] to be added
    // in pairs, while the imaginary ones go straight into value.
    real[q] = fma(-b.im, ai, -fma(b.re, ar, fma(a.im, bi, br * a.re)));
    value.im = fma(b.re, ai, fma(a.re, bi, value.im)) + fma(-b.im, ar, -(br * a.im));
  }
  if constexpr (group == 4)
    value.re = value.re + ((real[0] + real[1]) + (real[2] + real[3]));
  else
    value.re = value.re + real[0];
  store_split(c + i, value);
}

template <class T> static void update_by_products ZELK_SYR2K_NB_ARGS(T) {
  (void)trans, (void)alpha, (void)beta;
  // trans, alpha and beta aren't read: the update is the one in the heading above, whatever they
  // hold.
  if (*n < 1 || *k < 1 || *nb < 1) return;
  constexpr int group = is_complex<T> ? 4 : 8;
  each_column(*uplo, *n, *nb, [&](int64_t j, int64_t first, int64_t count, bool upper) {
    if (!upper) --first;
    const two_products<T> x{a + j, b + j, *lda, *ldb, a + first, b + first};
    T *column = c + first + j * *ldc;
    const auto take = [&]<int width>(std::integral_constant<int, width>, int64_t l) {
      each_register<real_of<T>>(0, count + 1, [&]<class V>(V, int64_t i) {
        if constexpr (is_complex<T>)
          subtract_hermitian<width, V>(x, l, i, column);
        else
          subtract_real<width, V>(x, l, i, column);
      });
    };
    int64_t l = 0;
    // With k = 21, real types take two groups of 8 and then 5 single columns, complex ones five
    // groups of 4 and one single. Each group loads and stores C once, so its size affects the
    // rounding.
    for (; *k - l >= group; l += group) take(std::integral_constant<int, group>{}, l);
    for (; l < *k; ++l) take(std::integral_constant<int, 1>{}, l);
  });
}

} // namespace zelk

#define DEFINE(T, symv, syr2)                                                                                          \
  void zelk_lapack_ps_avx2_##symv##_nb ZELK_SYMV_NB_ARGS(T) {                                                          \
    zelk::multiply(uplo, n, nb, alpha, a, lda, x, incx, beta, y);                                                      \
  }                                                                                                                    \
  void zelk_lapack_ps_avx2_##syr2##_nb ZELK_SYR2_NB_ARGS(T) {                                                          \
    zelk::update(uplo, n, nb, alpha, x, incx, y, incy, a, lda);                                                        \
  }                                                                                                                    \
  void zelk_lapack_ps_avx2_##syr2##k_nb ZELK_SYR2K_NB_ARGS(T) {                                                        \
    zelk::update_by_products(uplo, trans, n, k, nb, alpha, a, lda, b, ldb, beta, c, ldc);                              \
  }
// The second name serves twice: ssyr2 makes ssyr2_nb and, with a k pasted on, ssyr2k_nb.
DEFINE(float, ssymv, ssyr2)
DEFINE(double, dsymv, dsyr2)
DEFINE(zelk_complex_float, chemv, cher2)
DEFINE(zelk_complex_double, zhemv, zher2)

void zelk_lapack_ps_avx2_cspr(const char *uplo, const int64_t *n, const zelk_complex_float *alpha,
                              const zelk_complex_float *x, const int64_t *incx, zelk_complex_float *ap) {
  using namespace zelk;
  using T = zelk_complex_float;
  const T scale = load<T>(alpha);
  if (*n <= 0 || is_zero(scale)) return;
  const bool upper = is_letter(uplo, 'U');
  const T *first = first_element(x, *n, *incx);
  for (int64_t j = 0; j < *n; ++j) {
    // The packed columns follow each other without gaps: for n = 4 they hold 1, 2, 3 and 4
    // elements in an upper triangle, 4, 3, 2 and 1 in a lower one.
    const int64_t from = upper ? 0 : j, count = upper ? j + 1 : *n - j;
    const T own = load<T>(first + j * *incx);
    // A zero in x leaves its column unchanged, even if other elements of x are NaN or infinite.
    if (!is_zero(own)) {
      const T factor = times(scale, own);
      for (int64_t i = 0; i < count; ++i)
        store(ap + i, plain_step::add<T, false>(load<T>(ap + i), factor, load<T>(first + (from + i) * *incx)));
    }
    // This step is also taken after a skipped column, or all later ones would be written to the
    // wrong place.
    ap += count;
  }
}
