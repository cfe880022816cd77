// Complex blocks of size 2 and 3 times their part of x, in registers. The orders in which products join their sum are
// few, but each element of a product has its own, and it is part of the result: tables below tell which.
#pragma once

#include <array>

#include "rounding/steps.h"
#include "simd/split.h"
#include "simd/unrolled.h"

namespace zelk {

template <int n, class T> using small_vector = std::array<T, n>;
template <int n, class T> using small_block = std::array<small_vector<n, T>, n>; // by rows

template <class T> inline constexpr bool single_complex = std::is_same_v<lane_type<real_of<T>>, float>;

template <int n, class T> ZELK_INLINE small_block<n, T> transposed(const small_block<n, T> &b) {
  small_block<n, T> t;
  unrolled<n>([&]<int r>() __attribute__((always_inline)) {
    unrolled<n>([&]<int c>() __attribute__((always_inline)) { t[r][c] = b[c][r]; });
  });
  return t;
}

template <int n, class T> ZELK_INLINE small_vector<n, T> sum_of(small_vector<n, T> y, const small_vector<n, T> &x) {
  unrolled<n>([&]<int r>() __attribute__((always_inline)) { y[r] = plus(y[r], x[r]); });
  return y;
}

// ---- one part of a sum of complex products ----
//
// It has two products for each of n elements: p·q and s·t.

// Sums that begin with this round their first product.
template <class R> ZELK_INLINE R no_sum() { return broadcast<R>(lane_type<R>(-0.0)); }

template <int n, class R> ZELK_INLINE R add_up(R sum, const R *p, const R *q) {
  sum = fma(p[0], q[0], sum);
  if constexpr (n > 1) sum = fma(p[1], q[1], sum);
  if constexpr (n > 2) sum = fma(p[2], q[2], sum);
  return sum;
}

enum class addition {
  in_turn, // onto the old sum, fused
  in_turn_apart,
  back_and_forth, // onto the old sum, fused: all s·t from the last to the first, then all p·q
  back_and_forth_apart,
  in_pairs_apart, // all p·q, all s·t, and then both
  mixed_apart,    // fused and rounded ones
  mixed_turned_apart
};
template <addition how, int n, class R> ZELK_INLINE R add_both(R old, const R *p, const R *q, const R *s, const R *t) {
  using enum addition;
  if constexpr (how == in_turn) {
    R sum = fma(s[0], t[0], fma(p[0], q[0], old));
    if constexpr (n > 1) sum = fma(s[1], t[1], fma(p[1], q[1], sum));
    if constexpr (n > 2) sum = fma(s[2], t[2], fma(p[2], q[2], sum));
    return sum;
  } else if constexpr (how == back_and_forth) {
    if constexpr (n > 2) old = fma(s[2], t[2], old);
    if constexpr (n > 1) old = fma(s[1], t[1], old);
    return add_up<n>(fma(s[0], t[0], old), p, q);
  } else if constexpr (how == in_turn_apart) {
    return add_both<in_turn, n>(no_sum<R>(), p, q, s, t) + old;
  } else if constexpr (how == back_and_forth_apart) {
    return add_both<back_and_forth, n>(no_sum<R>(), p, q, s, t) + old;
  } else if constexpr (how == in_pairs_apart) {
    return old + (add_up<n>(no_sum<R>(), p, q) + add_up<n>(no_sum<R>(), s, t));
  } else if constexpr (how == mixed_turned_apart) {
    return add_both<mixed_apart, n>(old, s, t, p, q);
  } else if constexpr (n == 2) {
    return (fma(s[1], t[1], p[0] * q[0] + s[0] * t[0]) + p[1] * q[1]) + old;
  } else {
    R sum = fma(p[0], q[0], s[0] * t[0]);
    if constexpr (n > 2) sum = fma(s[2], t[2], fma(p[1], q[1], sum + s[1] * t[1])) + p[2] * q[2];
    return sum + old;
  }
}

// Where the old sum comes in, while all s·t are taken from all p·q.
enum class subtraction { first, between, last };
template <subtraction old_comes, int n, class R>
ZELK_INLINE R subtract_half(R old, const R *p, const R *q, const R *s, const R *t) {
  const R sum = add_up<n>(old_comes == subtraction::first ? old : no_sum<R>(), p, q),
          other = add_up<n>(no_sum<R>(), s, t);
  if constexpr (old_comes == subtraction::between) return (sum + old) - other;
  return old_comes == subtraction::last ? (sum - other) + old : sum - other;
}

// ---- a row of a block ----

// A number, or a register of them, in another precision.
template <class To, class V> ZELK_INLINE To converted(V v) {
  if constexpr (lanes<V> == 1)
    return To(v);
  else
    return convert<To>(v);
}

struct part_orders {
  subtraction minus;
  addition plus;
};

// sum + a·x, or conj(a)·x, for n elements. Single precision computes the second in double and rounds once.
template <part_orders order, bool conjugates, int n, class T> ZELK_INLINE T add_row(T sum, const T *a, const T *x) {
  using V = real_of<T>;
  using R = std::conditional_t<conjugates, reg<double, lanes<V>>, V>;
  constexpr int second = n > 1 ? 1 : 0, last = n - 1;
  const R re[]{converted<R>(a[0].re), converted<R>(a[second].re), converted<R>(a[last].re)};
  const R im[]{converted<R>(a[0].im), converted<R>(a[second].im), converted<R>(a[last].im)};
  const R x_re[]{converted<R>(x[0].re), converted<R>(x[second].re), converted<R>(x[last].re)};
  const R x_im[]{converted<R>(x[0].im), converted<R>(x[second].im), converted<R>(x[last].im)};
  if constexpr (conjugates)
    return {converted<V>(add_both<order.plus, n, R>(converted<R>(sum.re), re, x_re, im, x_im)),
            converted<V>(subtract_half<order.minus, n, R>(converted<R>(sum.im), re, x_im, im, x_re))};
  else
    return {subtract_half<order.minus, n, R>(sum.re, re, x_re, im, x_im),
            add_both<order.plus, n, R>(sum.im, re, x_im, im, x_re)};
}

// What a whole block's product depends on, beside precision and size.
enum class product_kind { plain, running, conjugated_mirror, conjugated_by_rows, conjugated_by_columns };

template <class T, int n> constexpr part_orders find_order(product_kind kind, int r) {
  using enum subtraction;
  using enum addition;
  const bool conjugates = kind != product_kind::plain && kind != product_kind::running;
  const addition mixed = r == 1 ? mixed_turned_apart : mixed_apart;
  if (!single_complex<T>) return conjugates ? part_orders{first, in_turn} : part_orders{between, mixed};
  if (conjugates && n == 3) return {r == 2 ? first : between, r == 0 ? in_turn : in_turn_apart};
  if (r == 2) return {first, in_turn};
  switch (kind) {
  case product_kind::plain:
    return {between, mixed};
  case product_kind::running:
    return {between, n == 3 && r == 0 ? back_and_forth_apart : back_and_forth};
  case product_kind::conjugated_mirror:
    return r == 0 ? part_orders{first, in_turn} : part_orders{last, in_turn_apart};
  case product_kind::conjugated_by_rows:
    return {between, back_and_forth};
  default:
    return {between, in_pairs_apart};
  }
}

// y + B·x, or with B conjugated.
template <product_kind kind, int n, class T> ZELK_INLINE small_vector<n, T>
add_product(small_vector<n, T> y, const small_block<n, T> &b, const small_vector<n, T> &x) {
  constexpr bool conjugates = kind != product_kind::plain && kind != product_kind::running;
  unrolled<n>([&]<int r>() __attribute__((always_inline)) {
    y[r] = add_row<find_order<T, n>(kind, r), conjugates, n>(y[r], b[r].data(), x.data());
  });
  return y;
}

// ---- four blocks side by side ----

template <class T> using four = split<reg<real_of<T>, 4>>;

template <class T> ZELK_INLINE four<T> join_four(T a, T b, T c, T d) {
  using V = reg<real_of<T>, 4>;
  return {V{a.re, b.re, c.re, d.re}, V{a.im, b.im, c.im, d.im}};
}

// Element k behind each of four places.
template <class T> ZELK_INLINE four<T> load_four(const T *const *from, int64_t k) {
  using V = reg<real_of<T>, 4>;
  const auto pair = [=](int i, int j) __attribute__((always_inline)) {
    if constexpr (single_complex<T>) // they move as numbers of eight bytes
      return V(reg<double, 2>{load<double>(from[i] + k), load<double>(from[j] + k)});
    else
      return join(load<reg<double, 2>>(from[i] + k), load<reg<double, 2>>(from[j] + k));
  };
  const V a = single_complex<T> ? pair(0, 1) : pair(0, 2), b = single_complex<T> ? pair(2, 3) : pair(1, 3);
  return {real_parts(a, b), imaginary_parts(a, b)};
}

template <class T> ZELK_INLINE void store_four(T *const *to, int64_t k, four<T> x) {
  const auto a = alternate_low(x.re, x.im), b = alternate_high(x.re, x.im);
  constexpr int second = single_complex<T> ? 1 : 2, third = 3 - second;
  if constexpr (single_complex<T>) {
    const auto low = reg<double, 2>(a), high = reg<double, 2>(b);
    store(to[0] + k, low[0]), store(to[second] + k, low[1]), store(to[third] + k, high[0]), store(to[3] + k, high[1]);
  } else {
    store(to[0] + k, low_half(a)), store(to[second] + k, high_half(a));
    store(to[third] + k, low_half(b)), store(to[3] + k, high_half(b));
  }
}

template <product_kind kind, int n, class T>
ZELK_INLINE small_vector<n, four<T>> add_four_products(small_vector<n, four<T>> y, const T *const *blocks,
                                                       bool by_columns, const small_vector<n, four<T>> &x) {
  const int64_t down = by_columns ? 1 : n, along = by_columns ? n : 1;
  constexpr bool conjugates = kind != product_kind::plain && kind != product_kind::running;
  unrolled<n>([&]<int r>() __attribute__((always_inline)) {
    small_vector<n, four<T>> a;
    unrolled<n>([&]<int c>() __attribute__((always_inline)) { a[c] = load_four(blocks, r * down + c * along); });
    y[r] = add_row<find_order<T, n>(kind, r), conjugates, n>(y[r], a.data(), x.data());
  });
  return y;
}

// ---- diagonal blocks of triangular and symmetric matrices ----

// Which elements of row r count: those before the diagonal one, and those behind it.
struct diagonal_rows {
  bool before, behind;
  bool unit;     // the diagonal counts as ones
  bool together; // the two products behind the first of three ones meet before they join the sum
};

// sum + a·x for one element: conjugated ones join part by part, or as a whole.
template <bool conjugates, class T> ZELK_INLINE T add_element(T sum, T a, T x, bool by_part = false) {
  if constexpr (!conjugates)
    return plain_step::add<T, false>(sum, x, a);
  else if (by_part)
    return add_row<part_orders{subtraction::last, addition::in_turn}, true, 1>(sum, &a, &x);
  else
    return add_row<part_orders{subtraction::last, addition::in_turn_apart}, true, 1>(sum, &a, &x);
}

template <bool conjugates, int n, class T> ZELK_INLINE small_vector<n, T>
add_diagonal(diagonal_rows rows, small_vector<n, T> y, const small_block<n, T> &d, const small_vector<n, T> &x) {
  constexpr part_orders order = conjugates ? part_orders{subtraction::first, addition::in_turn}
                                           : part_orders{subtraction::between, addition::mixed_apart};
  unrolled<n>([&]<int r>() __attribute__((always_inline)) {
    const T *const a = d[r].data();
    T sum = y[r];
    if (!rows.unit) {
      if (rows.before && rows.behind)
        sum = add_row<order, conjugates, n>(sum, a, x.data());
      else if (rows.before)
        sum = add_row<order, conjugates, r + 1>(sum, a, x.data());
      else
        sum = add_row<order, conjugates, n - r>(sum, a + r, x.data() + r);
    } else {
      if (rows.before) {
        for (int c = 0; c < r; ++c) sum = add_element<conjugates>(sum, a[c], x[c], n == 3 && c == 0);
      }
      sum = plus(sum, x[r]);
      if (rows.behind && rows.together && n - r == 3) {
        const T none{-0.0, -0.0};
        sum = plus(sum, plus(add_element<conjugates>(none, a[n - 2], x[n - 2]),
                             add_element<conjugates>(none, a[n - 1], x[n - 1])));
      } else if (rows.behind) {
        for (int c = r + 1; c < n; ++c) sum = add_element<conjugates>(sum, a[c], x[c]);
      }
    }
    y[r] = sum;
  });
  return y;
}

// ---- diagonal blocks of Hermitian matrices ----
//
// What is stored counts in the matrix's precision, its mirror image in double. Of the diagonal only real parts count.

// conj(a)·x for n elements, in double.
template <int n, class T> ZELK_INLINE zelk_complex_double mirrored_product(const T *a, const T *x) {
  using D = zelk_complex_double;
  std::array<D, n> wide_a, wide_x;
  for (int j = 0; j < n; ++j) wide_a[j] = as<D>(a[j]), wide_x[j] = as<D>(x[j]);
  return add_row<part_orders{subtraction::last, addition::in_turn_apart}, true, n>(D{-0.0, -0.0}, wide_a.data(),
                                                                                   wide_x.data());
}

// sum + x·d for a number d.
template <class T> ZELK_INLINE T add_scaled(T sum, real_of<T> d, T x) {
  return {fma(x.re, d, sum.re), fma(x.im, d, sum.im)};
}

template <int n, class T> ZELK_INLINE small_vector<n, T>
add_lower_hermitian(small_vector<n, T> y, const small_block<n, T> &h, const small_vector<n, T> &x) {
  using D = zelk_complex_double;
  const T none{-0.0, -0.0};
  const D own = as<D>(add_scaled(none, h[0][0].re, x[0])), old = as<D>(y[0]), a = as<D>(h[1][0]), u = as<D>(x[1]);
  const T second = add_scaled(times(x[0], h[1][0]), h[1][1].re, x[1]);
  if constexpr (n == 2) {
    const double im = a.re * u.im + fma(-a.im, u.re, own.im);
    return {as<T>(D{fma(u.im, a.im, fma(u.re, a.re, own.re)) + old.re, im + old.im}), plus(second, y[1])};
  } else {
    const D b = as<D>(h[2][0]), v = as<D>(x[2]), last = as<D>(h[2][1]);
    const double re = fma(v.im, b.im, fma(v.re, b.re, fma(u.im, a.im, fma(u.re, a.re, own.re)))) + old.re;
    const double im = fma(v.im, b.re, fma(u.im, a.re, own.im)) + (old.im - fma(v.re, b.im, u.re * a.im));
    const D middle = add_row<part_orders{subtraction::first, addition::in_turn}, true, 1>(as<D>(second), &last, &v);
    const T p = h[2][0], q = h[2][1];
    const T third{fma(q.re, x[1].re, p.re * x[0].re) - fma(q.im, x[1].im, x[0].im * p.im),
                  fma(q.re, x[1].im, fma(x[0].re, p.im, x[0].im * p.re)) + q.im * x[1].re};
    return {as<T>(D{re, im}), as<T>(plus(middle, as<D>(y[1]))), plus(add_scaled(third, h[2][2].re, x[2]), y[2])};
  }
}

template <int n, class T> ZELK_INLINE small_vector<n, T>
add_upper_hermitian(small_vector<n, T> y, const small_block<n, T> &h, const small_vector<n, T> &x) {
  using D = zelk_complex_double;
  using R = real_of<T>;
  const small_block<n, T> columns = transposed<n>(h);
  const auto mirrored = [&]<int r>() __attribute__((always_inline)) {
    const D product = mirrored_product<r>(columns[r].data(), x.data()), old = as<D>(y[r]);
    const D own = as<D>(add_scaled(T{-0.0, -0.0}, h[r][r].re, x[r]));
    if (r + 1 == n) return as<T>(plus(product, plus(own, old)));
    return as<T>(plus(plus(product, own), plus(as<D>(times(x[n - 1], h[r][n - 1])), old)));
  };
  const T first = add_scaled(y[0], h[0][0].re, x[0]);
  if constexpr (n == 2) {
    return {plain_step::add<T, false>(first, h[0][1], x[1]), mirrored.template operator()<1>()};
  } else {
    const R re[] = {h[0][1].re, h[0][2].re}, im[] = {h[0][1].im, h[0][2].im};
    const R x_re[] = {x[1].re, x[2].re}, x_im[] = {x[1].im, x[2].im};
    return {T{subtract_half<subtraction::first, 2, R>(first.re, re, x_re, im, x_im),
              add_both<addition::in_turn, 2, R>(first.im, im, x_re, re, x_im)},
            mirrored.template operator()<1>(), mirrored.template operator()<2>()};
  }
}

// The same with ones on the diagonal.
template <int n, class T> ZELK_INLINE small_vector<n, T>
add_lower_hermitian_with_ones(small_vector<n, T> y, const small_block<n, T> &h, const small_vector<n, T> &x) {
  if constexpr (n == 2) {
    y = sum_of<n>(y, x);
    return {add_element<true>(y[0], h[1][0], x[1]), times_plus(x[0], h[1][0], y[1])};
  } else {
    unrolled<n>([&]<int c>() __attribute__((always_inline)) {
      y[c] = plus(y[c], x[c]);
      for (int r = c + 1; r < n; ++r) {
        y[c] = add_element<true>(y[c], h[r][c], x[r]);
        y[r] = times_plus(x[c], h[r][c], y[r]);
      }
    });
    return y;
  }
}

template <int n, class T> ZELK_INLINE small_vector<n, T>
add_upper_hermitian_with_ones(small_vector<n, T> y, const small_block<n, T> &h, const small_vector<n, T> &x) {
  y[0] = plus(y[0], x[0]);
  if constexpr (n == 2) {
    return {add_half_whole(y[0], h[0][1], x[1]), plus(add_element<true>(y[1], h[0][1], x[0]), x[1])};
  } else {
    const auto add = [](T sum, T a, T x) { return plain_step::add<T, true>(sum, a, x); };
    y[0] = plus(y[0], plus(add(T{}, h[0][1], x[1]), add(T{}, h[0][2], x[2])));
    y[1] = add(plus(add_element<true>(y[1], h[0][1], x[0], true), x[1]), h[1][2], x[2]);
    y[2] = add_element<true>(add_element<true>(y[2], h[0][2], x[0], true), h[1][2], x[1]);
    y[2] = plus(y[2], x[2]);
    return y;
  }
}

} // namespace zelk
