// Small products with a symmetric or Hermitian matrix.
#include "blas/gemm/small/columns.h"
#include "rounding/scaling.h"

namespace zelk {

// The diagonal element, of which a Hermitian matrix has the real part only.
template <class T> static T diagonal_of(const small_symmetric<T> &x, int64_t i) {
  T value = load<T>(x.a + i + i * x.lda);
  if constexpr (is_complex<T>) {
    if (x.hermitian) value.im = 0;
  }
  return value;
}

// ---- S on the right: a column of C takes multiples of all columns of B ----

template <class T> static void column_from_right(const small_symmetric<T> &x, int64_t j) {
  T *c = x.c + j * x.ldc;
  const T *b = x.b + j * x.ldb, diagonal = diagonal_of(x, j);
  T factor;
  if constexpr (is_complex<T>)
    factor = x.hermitian ? T{x.alpha.re * diagonal.re, x.alpha.im * diagonal.re} : times(x.alpha, diagonal);
  else
    factor = x.alpha * diagonal;
  each_register<T>(0, x.m, [=, beta = x.beta]<class V>(V, int64_t i) {
    put_sum<scaling_order::y_alpha_s>(factor, load<V>(b + i), beta, c + i);
  });
  // Column j of S lies in column j of A on the stored side of the diagonal, and in row j on the other.
  const auto add = [&](int64_t from, int64_t count, bool stored) {
    const T *elements = stored ? x.a + from + j * x.lda : x.a + j + from * x.lda;
    add_columns(x.m, count, x.b + from * x.ldb, x.ldb,
                column_factors<T>{x.alpha, elements, stored ? 1 : x.lda, x.hermitian && !stored}, c);
  };
  add(0, j, x.upper);
  add(j + 1, x.n - 1 - j, !x.upper);
}

// ---- S on the left: every stored column serves as a column and as a row ----

namespace {
// Columns that are computed together round unlike those alone; complex ones set the first of a group apart as well.
struct column_place {
  bool in_group, first;
};
} // namespace

// The sum of a stored column times the same rows of B: the row's part beside the diagonal.
template <class T>
static T mirrored_sum(const small_symmetric<T> &x, int64_t count, const T *a, const T *b, column_place place) {
  using R = real_of<T>;
  if constexpr (is_complex<T>) {
    // A group of two rounds like a single column.
    const bool fuses = place.in_group && (x.hermitian || x.upper || is_zero(x.beta));
    const auto sum = [&]<conjugated_side which>() {
      return fuses ? complex_dot<which, by_lanes<R>>(count, a, b, 1)
                   : complex_dot<which, rounded_by_lanes<R>>(count, a, b, 1);
    };
    return x.hermitian ? sum.template operator()<conjugated_side::left>()
                       : sum.template operator()<conjugated_side::neither>();
  } else {
    const auto terms = products_of(in_a_row<T>{a}, in_a_row<T>{b});
    return place.in_group ? sum_row<by_lanes<R>>(0, count, terms) : sum_row<by_quarters<R>>(0, count, terms);
  }
}

// The element of the diagonal's row: its own product, the rest of the row times alpha, and beta * C.
template <class T> static T finish_row(const small_symmetric<T> &x, T scaled, T a, T sum, T c, bool alone) {
  const T alpha = x.alpha, beta = x.beta;
  const bool stores = is_zero(beta);
  if constexpr (is_complex<T>) {
    T total;
    if (x.hermitian) {
      const T rest = times(alpha, sum);
      total = {fma(scaled.re, a.re, rest.re), fma(scaled.im, a.re, rest.im)};
    } else if (alone && stores) {
      const T own = {fma(a.re, scaled.re, -(a.im * scaled.im)), fma(a.im, scaled.re, a.re * scaled.im)};
      total = plus(own, {fma(alpha.re, sum.re, -(sum.im * alpha.im)), fma(alpha.im, sum.re, sum.im * alpha.re)});
    } else {
      total = {fma(a.re, scaled.re, -(a.im * scaled.im)) + fma(alpha.re, sum.re, -(alpha.im * sum.im)),
               fma(a.im, scaled.re, fma(a.re, scaled.im, fma(alpha.re, sum.im, alpha.im * sum.re)))};
    }
    return stores ? total : plain_step::add<T, false>(total, beta, c);
  } else {
    return stores ? fma(scaled, a, alpha * sum) : fma(alpha, sum, fma(beta, c, scaled * a));
  }
}

template <class T> static void column_from_left(const small_symmetric<T> &x, int64_t j, column_place place) {
  constexpr bool single_complex = std::is_same_v<T, zelk_complex_float>;
  const bool alone = !place.in_group, plainly = is_complex<T> && (alone || place.first);
  const T *b = x.b + j * x.ldb;
  T *c = x.c + j * x.ldc;
  for (int64_t step = 0; step < x.m; ++step) {
    // Only rows that are complete take the multiples of this row's element.
    const int64_t i = x.upper ? step : x.m - 1 - step, from = x.upper ? 0 : i + 1;
    const T *a = x.a + from + i * x.lda, element = load<T>(b + i);
    const T scaled = plainly ? rounded_product(element, x.alpha) : times(x.alpha, element);
    const T sum = mirrored_sum(x, step, a, b + from, place);
    const int64_t whole = step / 8 * 8;
    each_rows<T>(step, [&]<class V>(V, int64_t k) {
      const V va = load<V>(a + k), old = load<V>(c + from + k);
      if constexpr (!is_complex<T>)
        store(c + from + k, fma(va, broadcast<V>(scaled), old));
      else if (single_complex && plainly && k >= whole)
        store(c + from + k, add_half_fused(old, va, scaled));
      else
        store(c + from + k, plain_step::add<T, false>(old, scaled, va));
    });
    store(c + i, finish_row(x, scaled, diagonal_of(x, i), sum, is_zero(x.beta) ? T{} : load<T>(c + i), alone));
  }
}

template <class T> void symmetric_small(const small_symmetric<T> &x) {
  if (x.m < 1 || x.n < 1) return;
  if (is_zero(x.alpha)) {
    for (int64_t j = 0; j < x.n; ++j) scale_column(x.m, x.beta, x.c + j * x.ldc);
  } else if (x.left) {
    const bool in_pairs = is_complex<T> && !x.hermitian && !x.upper && !is_zero(x.beta);
    const int64_t group = !is_complex<T> ? 8 : in_pairs ? 2 : 4, grouped = x.n / group * group;
    for (int64_t j = 0; j < x.n; ++j) column_from_left(x, j, {j < grouped, j % group == 0});
  } else {
    for (int64_t j = 0; j < x.n; ++j) column_from_right(x, j);
  }
}

template void symmetric_small(const small_symmetric<float> &);
template void symmetric_small(const small_symmetric<double> &);
template void symmetric_small(const small_symmetric<zelk_complex_float> &);
template void symmetric_small(const small_symmetric<zelk_complex_double> &);

} // namespace zelk
