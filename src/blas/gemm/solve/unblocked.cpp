// Triangular solves on the operands as they lie. Every element is divided by the diagonal itself.
#include "blas/gemm/solve/solve.h"
#include "rounding/orders.h"
#include "rounding/quotients.h"
#include "rounding/terms.h"
#include "simd/split.h"

namespace zelk {

// ---- runs of a column ----

// Some elements: a register of real ones, or two with the parts of complex ones.
template <class V, class T> static ZELK_INLINE auto read(const T *p) {
  if constexpr (is_complex<T>)
    return load_split<V>(p);
  else
    return load<V>(p);
}
template <class V> static ZELK_INLINE void write(void *p, V v) { store(p, v); }
template <class V> static ZELK_INLINE void write(void *p, split<V> v) { store_split(p, v); }
template <class V, class T> static ZELK_INLINE auto spread(T x) {
  if constexpr (is_complex<T>)
    return split<V>{broadcast<V>(x.re), broadcast<V>(x.im)};
  else
    return broadcast<V>(x);
}

// Calls body(V{}, i) for whole registers, then for four elements, then for single ones.
template <class T, class Body> static ZELK_INLINE void for_runs(int64_t count, const Body &body) {
  using V = reg<real_of<T>>;
  int64_t i = 0;
  for (; count - i >= lanes<V>; i += lanes<V>) body(V{}, i);
  if constexpr (lanes<V> == 8) {
    if (count - i >= 4) {
      body(reg<real_of<T>, 4>{}, i);
      i += 4;
    }
  }
  for (; i < count; ++i) body(real_of<T>{}, i);
}

// t - x·v.
template <class V> static ZELK_INLINE V subtract(V t, V x, V v) { return fma(-x, v, t); }
template <class V> static ZELK_INLINE split<V> subtract(split<V> t, split<V> x, split<V> v) {
  return {fma(v.im, x.im, -fma(x.re, v.re, -t.re)), t.im + fma(-x.re, v.im, -(v.re * x.im))};
}

// How single complex elements, those behind the last four, subtract a product.
enum class last_elements {
  as_others,
  rounded,
  whole
}; // whole: the product, in one fused step, before it is subtracted

template <class T> static ZELK_INLINE T subtract_last(T t, T x, T v, last_elements how) {
  if (how == last_elements::rounded) return {t.re - (x.re * v.re - x.im * v.im), t.im - (x.re * v.im + x.im * v.re)};
  return {t.re + fma(-x.re, v.re, x.im * v.im), t.im + fma(-x.im, v.re, -(v.im * x.re))};
}

// to -= factor * from.
template <class T> static void subtract_multiple(int64_t count, T factor, const T *from, T *to,
                                                 last_elements last = last_elements::as_others) {
  for_runs<T>(count, [&]<class V>(V, int64_t i) {
    if constexpr (is_complex<T> && lanes<V> == 1) {
      if (last != last_elements::as_others) {
        store(to + i, subtract_last(load<T>(to + i), factor, load<T>(from + i), last));
        return;
      }
    }
    write(to + i, subtract(read<V>(to + i), spread<V>(factor), read<V>(from + i)));
  });
}

template <class T> static void scale_run(int64_t count, const T &alpha, T *x) {
  if (equals(alpha, 1)) return;
  each_register<T>(0, count,
                   [&]<class V>(V, int64_t i) { store(x + i, times<T>(broadcast_element<V>(alpha), load<V>(x + i))); });
}

template <class T> static void divide_run(int64_t count, T d, T *x) {
  const pivot<T> by(d, true);
  if constexpr (is_complex<T>)
    for (int64_t i = 0; i < count; ++i) store(x + i, by.apply(load<T>(x + i)));
  else
    for_runs<T>(count, [&]<class V>(V, int64_t i) { store(x + i, by.apply(load<V>(x + i))); });
}

// ---- from the left ----

// op(A) = A: a solved element takes its column of A out of the others.
template <class T> static void solve_by_columns(const triangular_call<T> &x) {
  const bool forward = x.solves_forward();
  for (int64_t j = 0; j < x.n; ++j) {
    T *b = x.b + j * x.ldb;
    scale_run(x.m, x.alpha, b);
    for (int64_t step = 0; step < x.m; ++step) {
      const int64_t k = forward ? step : x.m - 1 - step;
      if (!x.unit) divide_run(1, x.value(k, k), b + k);
      const int64_t first = forward ? k + 1 : 0;
      subtract_multiple(x.m - 1 - step, load<T>(b + k), x.element(first, k), b + first);
    }
  }
}

namespace {

// Subtracts op(a)·b.
template <bool conjugates> struct solving_step {
  template <class T, bool rounded, class V> static ZELK_INLINE V add(V sum, V a, V b) {
    if constexpr (!is_complex<T>) {
      return rounded ? sum - a * b : fma(-a, b, sum);
    } else if constexpr (sizeof(V) == 8) {
      return narrow(add<T, rounded>(widen(sum), widen(a), widen(b)));
    } else {
      const V factor = conjugates ? zelk::conjugate<T>(a) : a;
      if (rounded) return sum - add_alternating(real_parts(factor) * b, imaginary_parts(factor) * swap_pairs(b));
      return sum - (conjugates ? times<T>(b, factor) : crossed<T>(b, factor));
    }
  }
};

} // namespace

// op(A) is a transpose: an element is what the dot product with all solved ones leaves of it.
template <class T, row_sum order, bool conjugates>
static void solve_by_dots(const triangular_call<T> &x, int64_t from, int64_t to) {
  const bool forward = x.solves_forward();
  for (int64_t j = from; j < to; ++j) {
    T *b = x.b + j * x.ldb;
    for (int64_t step = 0; step < x.m; ++step) {
      const int64_t i = forward ? step : x.m - 1 - step;
      const T old = load<T>(b + i);
      // Single complex rows of a stored diagonal round all products, but for the first one of an upper conjugate.
      const bool rounds = is_complex<T> && !x.unit && !(conjugates && forward && i == 0);
      const T start = rounds ? rounded_product(old, x.alpha) : times(x.alpha, old);
      const int64_t first = forward ? 0 : i + 1;
      const auto terms = products_of<solving_step<conjugates>>(in_a_row<T>{x.a + i * x.lda}, in_a_row<T>{b});
      store(b + i, to_element<T>(sum_row<order>(first, first + step, terms, to_register(start))));
      if (!x.unit) divide_run(1, x.value(i, i), b + i);
    }
  }
}

template <class T> static void solve_by_dots(const triangular_call<T> &x) {
  if constexpr (!is_complex<T>) {
    constexpr bool single = sizeof(T) == 4;
    const int64_t grouped = x.upper || x.unit ? x.n / 8 * 8 : 0;
    solve_by_dots<T, single ? by_8 : by_4, false>(x, 0, grouped);
    solve_by_dots<T, single ? quarters_32_4 : quarters_16_4, false>(x, grouped, x.n);
  } else {
    constexpr row_sum fused = sizeof(T) == 8 ? by_8 : by_4;
    constexpr row_sum rounded = {{fused.stages[0]}, rounded_rest};
    if (x.op == gemm_operation::conjugated)
      (x.unit ? solve_by_dots<T, fused, true> : solve_by_dots<T, rounded, true>)(x, 0, x.n);
    else
      (x.unit ? solve_by_dots<T, fused, false> : solve_by_dots<T, rounded, false>)(x, 0, x.n);
  }
}

// ---- from the right ----

// to -= eight columns from `from` on times their factors, which lie side by side.
template <class R> static void subtract_eight(int64_t m, const R *factors, const R *from, int64_t ld, R *to) {
  R a[8];
  for (int c = 0; c < 8; ++c) a[c] = load<R>(factors + c);
  const auto chained = [&]<class V>(V, int64_t i) {
    const auto b = [&](int c) { return load<V>(from + i + c * ld); };
    V sum = broadcast<V>(a[1]) * b(1);
    sum = fma(broadcast<V>(a[0]), b(0), sum);
#pragma GCC unroll 8
    for (int c = 2; c < 8; ++c) sum = fma(broadcast<V>(a[c]), b(c), sum);
    store(to + i, load<V>(to + i) - sum);
  };
  if constexpr (sizeof(R) == 4) {
    for_runs<R>(m, chained);
  } else {
    const int64_t whole = m / 4 * 4;
    for_runs<R>(whole, chained);
    for (int64_t i = whole; i < m; ++i) { // in pairs
      R pair[4];
      for (int c = 0; c < 4; ++c)
        pair[c] = fma(a[c], load<R>(from + i + c * ld), a[c + 4] * load<R>(from + i + (c + 4) * ld));
      store(to + i, load<R>(to + i) - ((pair[0] + pair[2]) + (pair[1] + pair[3])));
    }
  }
}
template <class T>
requires is_complex<T>
static void subtract_eight(int64_t m, const T *factors, const T *from, int64_t ld, T *to) {
  T a[8];
  for (int c = 0; c < 8; ++c) a[c] = load<T>(factors + c);
  for_runs<T>(m, [&]<class V>(V, int64_t i) {
    const auto re = [&](int c) { return broadcast<V>(a[c].re); };
    const auto im = [&](int c) { return broadcast<V>(a[c].im); };
    const split<V> old = load_split<V>(to + i), b0 = load_split<V>(from + i), b1 = load_split<V>(from + i + ld);
    V straight = fma(re(0), b0.re, re(1) * b1.re), turned = fma(im(0), b0.im, old.re);
    V cross = fma(b0.im, re(0), im(0) * b0.re);
    cross = fma(b1.im, re(1), fma(im(1), b1.re, cross));
    turned = fma(im(1), b1.im, turned);
#pragma GCC unroll 8
    for (int c = 2; c < 7; ++c) {
      const split<V> b = load_split<V>(from + i + c * ld);
      straight = fma(re(c), b.re, straight);
      turned = fma(im(c), b.im, turned);
      cross = fma(b.im, re(c), fma(im(c), b.re, cross));
    }
    const split<V> b7 = load_split<V>(from + i + 7 * ld);
    cross = fma(im(7), b7.re, cross);
    store_split(to + i, split<V>{fma(b7.im, im(7), turned + fma(-re(7), b7.re, -straight)),
                                 old.im + fma(-re(7), b7.im, -cross)});
  });
}

// op(A) = A: a column takes all that are solved, then the diagonal.
template <class T> static void solve_from_solved(const triangular_call<T> &x) {
  const bool forward = x.solves_forward();
  for (int64_t step = 0; step < x.n; ++step) {
    const int64_t j = forward ? step : x.n - 1 - step, end = forward ? j : x.n;
    T *b = x.b + j * x.ldb;
    scale_run(x.m, x.alpha, b);
    int64_t k = forward ? 0 : j + 1;
    for (; !forward && end - k >= 8; k += 8) subtract_eight(x.m, x.element(k, j), x.b + k * x.ldb, x.ldb, b);
    for (; k < end; ++k) subtract_multiple(x.m, x.value(k, j), x.b + k * x.ldb, b);
    if (!x.unit) divide_run(x.m, x.value(j, j), b);
  }
}

// op(A) is a transpose: a solved column goes into all others, and takes alpha last.
template <class T> static void solve_into_others(const triangular_call<T> &x) {
  const bool forward = x.solves_forward(), conjugates = x.op == gemm_operation::conjugated;
  for (int64_t step = 0; step < x.n; ++step) {
    const int64_t k = forward ? step : x.n - 1 - step, first = forward ? k + 1 : 0, count = x.n - 1 - step;
    T *b = x.b + k * x.ldb;
    if (!x.unit) divide_run(x.m, x.value(k, k), b);
    for (int64_t l = 0; l < count; ++l) {
      // Forward, columns come in groups of eight.
      const bool in_group = forward && l < count / 8 * 8 && l % 8 != 0;
      const last_elements last = !conjugates ? last_elements::as_others
                                 : in_group  ? last_elements::whole
                                             : last_elements::rounded;
      subtract_multiple(x.m, x.value(k, first + l), b, x.b + (first + l) * x.ldb, last);
    }
    scale_run(x.m, x.alpha, b);
  }
}

template <class T> void solve_unblocked(const triangular_call<T> &x) {
  if (x.m < 1 || x.n < 1) return;
  if (is_zero(x.alpha)) return gemm_scale(x.m, x.n, x.alpha, x.b, x.ldb);
  if (x.left)
    x.plain() ? solve_by_columns(x) : solve_by_dots(x);
  else
    x.plain() ? solve_from_solved(x) : solve_into_others(x);
}

template void solve_unblocked(const triangular_call<float> &);
template void solve_unblocked(const triangular_call<double> &);
template void solve_unblocked(const triangular_call<zelk_complex_float> &);
template void solve_unblocked(const triangular_call<zelk_complex_double> &);

} // namespace zelk
