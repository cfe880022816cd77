// Triangular solves on the operands as they lie. Every element is divided by the diagonal itself.
#include "blas/gemm/solve/solve.h"
#include "dense/runs.h"
#include "dense/side_by_side.h"
#include "rounding/orders.h"
#include "rounding/quotients.h"
#include "rounding/terms.h"

namespace zelk {

// ---- runs of a column ----

// Calls body(N{}, i) for whole registers of elements, then for four of them, then for single ones.
template <class T, class Body> static ZELK_INLINE void for_runs(int64_t count, const Body &body) {
  in_lanes<T, 4>(0, count, body);
}

// t - x·v.
template <class V> static ZELK_INLINE V subtract(V t, V x, V v) { return fma(-x, v, t); }
template <class V> static ZELK_INLINE split<V> subtract(split<V> t, split<V> x, split<V> v) {
  return {fma(v.im, x.im, -fma(x.re, v.re, -t.re)), t.im + fma(-x.re, v.im, -(v.re * x.im))};
}

// How single complex elements, those behind the last four, subtract the product with a conjugate.
// whole: the product, with one part of it fused, before it is subtracted.
enum class last_elements { rounded, whole };

template <class T> static ZELK_INLINE T subtract_last(T t, T x, T v, last_elements how) {
  if (how == last_elements::rounded) return {t.re - (x.re * v.re - x.im * v.im), t.im - (x.re * v.im + x.im * v.re)};
  return {t.re + fma(-x.re, v.re, x.im * v.im), t.im + fma(-x.im, v.re, -(v.im * x.re))};
}

// to -= factor * from.
template <class T> static void subtract_multiple(int64_t count, T factor, const T *from, T *to) {
  for_runs<T>(count, [&]<class N>(N, int64_t i) {
    store_lanes(to + i, subtract(load_lanes<N>(to + i), spread<N>(factor), load_lanes<N>(from + i)));
  });
}

template <class T> static void apply_alpha(const triangular_call<T> &x, int64_t column) {
  if (!equals(x.alpha, 1)) scale_run(x.m, x.alpha, x.b + column * x.ldb);
}

// Elements over d. Complex ones divide both parts, in a wider type.
template <class V, class R> static ZELK_INLINE V divided(V t, R d) { return t / broadcast<V>(d); }
template <class V, class T> static ZELK_INLINE split<V> divided(split<V> t, T d) {
  const pivot<T> by(d, true);
  if constexpr (lanes<V> == 8) {
    const auto low = divided(split{low_half(t.re), low_half(t.im)}, d);
    const auto high = divided(split{high_half(t.re), high_half(t.im)}, d);
    return {join(low.re, high.re), join(low.im, high.im)};
  } else if constexpr (is_single<T> && lanes<V> == 4) {
    using D = reg<double>;
    const D x = convert<D>(t.re), y = convert<D>(t.im), norm = broadcast<D>(by.norm);
    const D re = broadcast<D>(by.re), im = broadcast<D>(by.im);
    return {convert<V>((x * re + y * im) / norm), convert<V>((y * re - x * im) / norm)};
  } else if constexpr (lanes<V> > 1) {
    for (int i = 0; i < lanes<V>; ++i) {
      const T quotient = by.apply({t.re[i], t.im[i]});
      t.re[i] = quotient.re;
      t.im[i] = quotient.im;
    }
    return t;
  } else {
    const T quotient = by.apply({t.re, t.im});
    return {quotient.re, quotient.im};
  }
}
template <class T> static void divide_run(int64_t count, T d, T *x) {
  for_runs<T>(count, [&]<class N>(N, int64_t i) { store_lanes(x + i, divided(load_lanes<N>(x + i), d)); });
}

// ---- from the left ----

// Short columns are solved side by side. Double complex ones spend their time in divisions, which have no registers.
template <class T> constexpr bool goes_side_by_side = sizeof(T) < 16;

// Calls solve(t), with a register for each row, for columns [from, to).
template <class T, class Solve>
static void solve_side_by_side(const triangular_call<T> &x, int64_t from, int64_t to, const Solve &solve) {
  using N = row_of_columns<T>;
  N t[short_column];
  for (; from < to; from += lanes<N>) {
    const int64_t count = std::min<int64_t>(lanes<N>, to - from);
    T *const b = x.b + from * x.ldb;
    load_columns(x.m, count, b, x.ldb, t);
    solve(t);
    store_columns(x.m, count, b, x.ldb, t);
  }
}

// Some columns abreast, for op(A) = A: four rows are solved in registers, then taken out of all others at once.
template <class T, int cols> static void solve_abreast(const triangular_call<T> &x, int64_t column) {
  using E = lane_number<T>;
  const bool forward = x.solves_forward();
  T *const b = x.b + column * x.ldb;
  for_strips<4>(x.m, [&](int64_t done, auto strip) {
    constexpr int width = strip;
    const auto row = [&](int l) { return forward ? done + l : x.m - 1 - done - l; };
    const auto element = [&](int64_t i, int l) { return x.a + i + row(l) * x.lda; };
    E solved[width][cols];
#pragma GCC unroll 4
    for (int l = 0; l < width; ++l) {
#pragma GCC unroll 4
      for (int q = 0; q < cols; ++q) {
        T *const to = b + row(l) + q * x.ldb;
        E t = load_lanes<E>(to);
#pragma GCC unroll 4
        for (int k = 0; k < l; ++k) t = subtract(t, solved[k][q], load_lanes<E>(element(row(l), k)));
        if (!x.unit) t = divided(t, load<T>(element(row(l), l)));
        solved[l][q] = t;
        store_lanes(to, t);
      }
    }
    const auto take_out = [&]<class N>(N, int64_t i) __attribute__((always_inline)) {
      N a[width];
#pragma GCC unroll 4
      for (int l = 0; l < width; ++l) a[l] = load_lanes<N>(element(i, l));
#pragma GCC unroll 4
      for (int q = 0; q < cols; ++q) {
        T *const to = b + i + q * x.ldb;
        N t = load_lanes<N>(to);
#pragma GCC unroll 4
        for (int l = 0; l < width; ++l) t = subtract(t, spread<N>(solved[l][q]), a[l]);
        store_lanes(to, t);
      }
    };
    // The next rows come first, they are waited for. Registers lie at the same places every time: they would have to
    // wait for parts that have just been written.
    constexpr int w = full_lanes<E>;
    const auto place = [&](int64_t left, int count) { return forward ? x.m - left : left - count; };
    int64_t left = x.m - done - width;
    for (; left % 4; --left) take_out(E{}, place(left, 1));
    if (left % w) {
      take_out(reg<E, 4>{}, place(left, 4));
      left -= 4;
    }
    for (; left > 0; left -= w) take_out(reg<E, w>{}, place(left, w));
  });
}

// op(A) = A: a solved element takes its column of A out of the others.
template <class T> static void solve_by_columns(const triangular_call<T> &x) {
  const bool forward = x.solves_forward();
  if constexpr (std::is_same_v<T, zelk_complex_float>) { // real ones go faster abreast, and so do a few of these
    if (x.m <= short_column && x.n > 4)
      return solve_side_by_side(x, 0, x.n, [&]<class N>(N *t) {
        if (!equals(x.alpha, 1))
          for (int64_t i = 0; i < x.m; ++i) t[i] = scaled_entry(x.alpha, t[i]);
        for (int64_t step = 0; step < x.m; ++step) {
          const int64_t k = forward ? step : x.m - 1 - step, first = forward ? k + 1 : 0;
          if (!x.unit) t[k] = divided(t[k], x.value(k, k));
          for (int64_t i = first; i < first + x.m - 1 - step; ++i)
            t[i] = subtract(t[i], t[k], spread<N>(x.value(i, k)));
        }
      });
  }
  for (int64_t j = 0; j < x.n; ++j) apply_alpha(x, j);
  constexpr void (*solve[])(const triangular_call<T> &, int64_t) = {solve_abreast<T, 1>, solve_abreast<T, 2>,
                                                                    solve_abreast<T, 3>, solve_abreast<T, 4>};
  for (int64_t j = 0; j < x.n; j += 4) solve[std::min<int64_t>(x.n - j, 4) - 1](x, j);
}

namespace {

// Subtracts op(a)·b.
template <bool conjugates> struct solving_step {
  template <class T, bool rounded, class V> static ZELK_INLINE V add(V sum, V a, V b) {
    if constexpr (!is_complex<T>) {
      return subtracted<plain_step>::add<T, rounded>(sum, a, b);
    } else if constexpr (sizeof(V) == 8 && register_type<V>) {
      return narrow(add<T, rounded>(widen(sum), widen(a), widen(b)));
    } else {
      if constexpr (conjugates && element_type<V>) a = zelk::conjugate(a);
      if constexpr (conjugates && register_type<V>) a = zelk::conjugate<T>(a);
      if constexpr (!rounded)
        return conjugates ? subtracted<whole_product_step>::add<T, false>(sum, a, b)
                          : taken_whole_step::add<T, false>(sum, b, a);
      else if constexpr (register_type<V>)
        return sum - add_alternating(real_parts(a) * b, imaginary_parts(a) * swap_pairs(b));
      else
        return plus(sum, negated(rounded_product(a, b)));
    }
  }
};

} // namespace

// op(A) is a transpose: an element is what the dot product with all solved ones leaves of it.
template <class T, row_sum order, bool conjugates>
static void solve_by_dots(const triangular_call<T> &x, int64_t from, int64_t to) {
  const bool forward = x.solves_forward();
  // Single complex rows of a stored diagonal round all products, but for the first one of an upper conjugate.
  const auto started = [&](auto old, int64_t i) {
    return scaled_entry(x.alpha, old, x.unit || (conjugates && forward && i == 0));
  };
  if constexpr (goes_side_by_side<T>) {
    if (x.m <= short_column && to - from > 1)
      return solve_side_by_side(x, from, to, [&]<class N>(N *t) {
        for (int64_t step = 0; step < x.m; ++step) {
          const int64_t i = forward ? step : x.m - 1 - step, first = forward ? 0 : i + 1;
          if (first < 0 || first + step > short_column) __builtin_unreachable(); // long steps of the order never run
          const auto terms = one_at_a_time<N>([&](N &sum, int64_t k, bool rounded) {
            const N a = spread<N>(load<T>(x.a + k + i * x.lda));
            using Step = solving_step<conjugates>;
            sum = rounded ? Step::template add<T, true>(sum, a, t[k]) : Step::template add<T, false>(sum, a, t[k]);
          });
          t[i] = sum_row<order>(first, first + step, terms, started(t[i], i));
          if (!x.unit) t[i] = divided(t[i], x.value(i, i));
        }
      });
  }
  // Columns advance together: each waits for its newest element.
  for (int64_t j = from; j < to; j += 4) {
    const int64_t last = std::min(j + 4, to);
    for (int64_t step = 0; step < x.m; ++step) {
      const int64_t i = forward ? step : x.m - 1 - step, first = forward ? 0 : i + 1;
      for (int64_t column = j; column < last; ++column) {
        T *b = x.b + column * x.ldb;
        const auto terms = products_of<solving_step<conjugates>>(in_a_row<T>{x.a + i * x.lda}, in_a_row<T>{b});
        const T start = started(load<T>(b + i), i);
        store(b + i, to_element<T>(sum_row<order>(first, first + step, terms, to_register(start))));
        if (!x.unit) divide_run(1, x.value(i, i), b + i);
      }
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
    constexpr row_sum fused = is_single<T> ? by_8 : by_4;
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
  for_runs<T>(m, [&]<class N>(N, int64_t i) {
    using V = real_of<N>;
    const auto re = [&](int c) { return broadcast<V>(a[c].re); };
    const auto im = [&](int c) { return broadcast<V>(a[c].im); };
    const N old = load_lanes<N>(to + i), b0 = load_lanes<N>(from + i), b1 = load_lanes<N>(from + i + ld);
    V straight = fma(re(0), b0.re, re(1) * b1.re), turned = fma(im(0), b0.im, old.re);
    V cross = fma(b0.im, re(0), im(0) * b0.re);
    cross = fma(b1.im, re(1), fma(im(1), b1.re, cross));
    turned = fma(im(1), b1.im, turned);
#pragma GCC unroll 8
    for (int c = 2; c < 7; ++c) {
      const N b = load_lanes<N>(from + i + c * ld);
      straight = fma(re(c), b.re, straight);
      turned = fma(im(c), b.im, turned);
      cross = fma(b.im, re(c), fma(im(c), b.re, cross));
    }
    const N b7 = load_lanes<N>(from + i + 7 * ld);
    cross = fma(im(7), b7.re, cross);
    store_lanes(to + i,
                N{fma(b7.im, im(7), turned + fma(-re(7), b7.re, -straight)), old.im + fma(-re(7), b7.im, -cross)});
  });
}

// A is lower, op(A) = A: a column takes all that are solved, eight at a time, then the diagonal.
template <class T> static void solve_in_groups(const triangular_call<T> &x) {
  for (int64_t j = x.n - 1; j >= 0; --j) {
    T *b = x.b + j * x.ldb;
    apply_alpha(x, j);
    int64_t k = j + 1;
    for (; x.n - k >= 8; k += 8) subtract_eight(x.m, x.element(k, j), x.b + k * x.ldb, x.ldb, b);
    for (; k < x.n; ++k) subtract_multiple(x.m, x.value(k, j), x.b + k * x.ldb, b);
    if (!x.unit) divide_run(x.m, x.value(j, j), b);
  }
}

// Some rows: columns take all that are solved one by one, four columns at a time. read(p) and write(p, t) move what
// lies in the rows, subtract(t, k, j, v) takes column k's part v out of column j's.
template <class T, class Read, class Write, class Subtract>
static ZELK_INLINE void solve_rows_in_turn(const triangular_call<T> &x, int64_t i, const Read &read, const Write &write,
                                           const Subtract &subtract) {
  const bool forward = x.solves_forward();
  const auto at = [&](int64_t step) { return forward ? step : x.n - 1 - step; };
  for_strips<4>(x.n, [&](int64_t start, auto strip) {
    constexpr int width = strip;
    decltype(read(x.b)) t[width];
#pragma GCC unroll 4
    for (int q = 0; q < width; ++q) t[q] = read(x.b + i + at(start + q) * x.ldb);
    for (int64_t step = 0; step < start; ++step) {
      const auto v = read(x.b + i + at(step) * x.ldb);
#pragma GCC unroll 4
      for (int q = 0; q < width; ++q) t[q] = subtract(t[q], at(step), at(start + q), v);
    }
#pragma GCC unroll 4
    for (int q = 0; q < width; ++q) {
      const int64_t j = at(start + q);
      for (int p = 0; p < q; ++p) t[q] = subtract(t[q], at(start + p), j, t[p]);
      if (!x.unit) t[q] = divided(t[q], x.value(j, j));
      write(x.b + i + j * x.ldb, t[q]);
    }
  });
}

// Where the order of solution is that of the sums, too. A transposed triangle takes alpha last.
template <class T> static void solve_in_turn(const triangular_call<T> &x) {
  const auto scale = [&] {
    for (int64_t j = 0; j < x.n; ++j) apply_alpha(x, j);
  };
  if (x.plain()) scale();
  if constexpr (!is_complex<T>) {
    using V = reg<T>;
    const auto take = [&](V t, int64_t k, int64_t j, V v) { return subtract(t, broadcast<V>(x.value(k, j)), v); };
    int64_t i = 0;
    for (; x.m - i >= lanes<V>; i += lanes<V>) solve_rows_in_turn(x, i, load<V>, store<V>, take);
    if (const int64_t count = x.m - i)
      solve_rows_in_turn(
          x, i, [=](const T *p) { return load_repeating<V>(p, count); }, [=](T *p, V t) { store_part(p, t, count); },
          take);
  } else {
    // Forward, the columns behind a solved one come in groups of eight, which decides how conjugates are rounded.
    const bool forward = x.solves_forward(), conjugates = x.op == gemm_operation::conjugated;
    const auto rounding_of = [&](int64_t k, int64_t j) {
      const int64_t l = j - k - 1;
      const bool in_group = forward && l < (x.n - 1 - k) / 8 * 8 && l % 8 != 0;
      return in_group ? last_elements::whole : last_elements::rounded;
    };
    for_runs<T>(x.m, [&]<class N>(N, int64_t i) {
      const auto take = [&](N t, int64_t k, int64_t j, N v) {
        const T factor = x.value(k, j);
        if constexpr (lanes<N> == 1) {
          if (conjugates) {
            const T left = subtract_last(T{t.re, t.im}, factor, T{v.re, v.im}, rounding_of(k, j));
            return N{left.re, left.im};
          }
        }
        return subtract(t, spread<N>(factor), v);
      };
      solve_rows_in_turn(x, i, load_lanes<N, T>, store_lanes<N, T>, take);
    });
  }
  if (!x.plain()) scale();
}

template <class T> void solve_unblocked(const triangular_call<T> &x) {
  if (x.m < 1 || x.n < 1) return;
  if (is_zero(x.alpha)) return gemm_scale(x.m, x.n, x.alpha, x.b, x.ldb);
  if (x.left)
    x.plain() ? solve_by_columns(x) : solve_by_dots(x);
  else
    x.plain() && !x.upper ? solve_in_groups(x) : solve_in_turn(x);
}

template void solve_unblocked(const triangular_call<float> &);
template void solve_unblocked(const triangular_call<double> &);
template void solve_unblocked(const triangular_call<zelk_complex_float> &);
template void solve_unblocked(const triangular_call<zelk_complex_double> &);

} // namespace zelk
