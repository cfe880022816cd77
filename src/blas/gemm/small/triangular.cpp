// Small products with a triangle, in place. Every element of B is read before it is overwritten.
#include "blas/gemm/small/triangular.h"

#include "blas/gemm/small/columns.h"
#include "dense/runs.h"

namespace zelk {

// ---- from the left ----

// op(A) = A: an element of B spreads over its column of A, then meets the diagonal.
template <class T> static void spread_elements(const triangular_call<T> &x) {
  for (int64_t j = 0; j < x.n; ++j) {
    T *b = x.b + j * x.ldb;
    for (int64_t step = 0; step < x.m; ++step) {
      const int64_t k = x.upper ? step : x.m - 1 - step, first = x.upper ? 0 : k + 1;
      const T old = load<T>(b + k);
      if (!is_complex<T> && is_zero(old)) continue;
      const T factor = times(x.alpha, old);
      add_multiple(step, factor, x.element(first, k), b + first);
      store(b + k, x.unit ? factor : times(factor, x.value(k, k)));
    }
  }
}

// The sum behind `start` of a column of A times the same rows of B.
template <class T>
static T add_dot(const triangular_call<T> &x, T start, int64_t count, const T *a, const T *b, int64_t column) {
  using R = real_of<T>;
  if constexpr (is_complex<T>) {
    // Columns that come in groups fuse what others round.
    const int64_t unit = x.unit ? 8 : 4;
    const bool fuses = x.op == gemm_operation::transposed && !x.upper && column < x.n / unit * unit;
    if (x.op == gemm_operation::conjugated)
      return complex_dot<conjugated_side::left, rounded_by_lanes<R>>(count, a, b, 1, start);
    return fuses ? complex_dot<conjugated_side::neither, by_lanes<R>>(count, a, b, 1, start)
                 : complex_dot<conjugated_side::neither, rounded_by_lanes<R>>(count, a, b, 1, start);
  } else {
    const auto terms = products_of(in_a_row<T>{a}, in_a_row<T>{b});
    const bool in_group = !x.upper && column < x.n / 8 * 8;
    return in_group ? sum_row<by_lanes<R>>(0, count, terms, start) : sum_row<by_quarters<R>>(0, count, terms, start);
  }
}

// op(A) is a transpose: an element becomes a dot product with its column of A.
template <class T> static void take_dots(const triangular_call<T> &x) {
  for (int64_t j = 0; j < x.n; ++j) {
    T *b = x.b + j * x.ldb;
    for (int64_t step = 0; step < x.m; ++step) {
      const int64_t i = x.upper ? x.m - 1 - step : step, first = x.upper ? 0 : i + 1;
      T sum = load<T>(b + i);
      if (!x.unit) {
        const T diagonal = x.value(i, i);
        sum = x.op == gemm_operation::conjugated ? crossed(diagonal, sum) : times(sum, diagonal);
      }
      sum = add_dot(x, sum, x.m - 1 - step, x.a + first + i * x.lda, b + first, j);
      store(b + i, times(x.alpha, sum));
    }
  }
}

// ---- from the right ----

// op(A) = A: a column takes all that it needs, which still are as they were.
template <class T> static void gather_columns(const triangular_call<T> &x) {
  for (int64_t step = 0; step < x.n; ++step) {
    const int64_t j = x.upper ? x.n - 1 - step : step, first = x.upper ? 0 : j + 1, count = x.n - 1 - step;
    T *b = x.b + j * x.ldb;
    scale_run(x.m, x.unit ? x.alpha : times(x.alpha, x.value(j, j)), b);
    const T *a = x.element(first, j), *from = x.b + first * x.ldb;
    if constexpr (is_complex<T>) {
      const int64_t together = x.upper ? 1 : count;
      for (int64_t k = 0; k < count; k += together)
        add_columns(x.m, together, from + k * x.ldb, x.ldb, column_factors<T>{x.alpha, a + k, 1}, b);
    } else {
      for (int64_t k = 0; k < count; ++k)
        if (const T factor = load<T>(a + k); factor != 0) add_multiple(x.m, x.alpha * factor, from + k * x.ldb, b);
    }
  }
}

// op(A) is a transpose: a column goes into all that need it, then meets the diagonal.
template <class T> static void spread_columns(const triangular_call<T> &x) {
  for (int64_t step = 0; step < x.n; ++step) {
    const int64_t k = x.upper ? step : x.n - 1 - step, first = x.upper ? 0 : k + 1;
    T *b = x.b + k * x.ldb;
    for (int64_t j = first; j < first + step; ++j) {
      const T factor = x.value(k, j);
      if (is_complex<T> || !is_zero(factor)) add_multiple(x.m, times(factor, x.alpha), b, x.b + j * x.ldb);
    }
    const T own = x.unit ? x.alpha : times(x.value(k, k), x.alpha);
    if (!equals(own, 1)) scale_run(x.m, own, b);
  }
}

template <class T> void multiply_small(const triangular_call<T> &x) {
  if (x.m < 1 || x.n < 1) return;
  if (is_zero(x.alpha)) return gemm_scale(x.m, x.n, x.alpha, x.b, x.ldb);
  if (x.left)
    x.plain() ? spread_elements(x) : take_dots(x);
  else
    x.plain() ? gather_columns(x) : spread_columns(x);
}

template void multiply_small(const triangular_call<float> &);
template void multiply_small(const triangular_call<double> &);
template void multiply_small(const triangular_call<zelk_complex_float> &);
template void multiply_small(const triangular_call<zelk_complex_double> &);

} // namespace zelk
