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
enum class product_kind {
  plain,
  running,               // into sums that go on through a row
  conjugated_mirror,     // of a matrix of which one triangle is stored
  conjugated_by_rows,    // transposed, with row-major blocks
  conjugated_by_columns, // and with column-major ones
};

constexpr bool conjugates(product_kind kind) { return kind != product_kind::plain && kind != product_kind::running; }

template <class T, int n> constexpr part_orders find_order(product_kind kind, int r) {
  using enum subtraction;
  using enum addition;
  const addition mixed = r == 1 ? mixed_turned_apart : mixed_apart;
  if (!single_complex<T>) return conjugates(kind) ? part_orders{first, in_turn} : part_orders{between, mixed};
  if (conjugates(kind) && n == 3) return {r == 2 ? first : between, r == 0 ? in_turn : in_turn_apart};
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

// ---- products with a block, or with four ----

// A complex element as two numbers, which don't pass through an integer register.
template <class T> ZELK_INLINE T load_element(const T *from, int64_t k) {
  const auto *const parts = reinterpret_cast<const real_of<T> *>(from + k);
  return {load<real_of<T>>(parts), load<real_of<T>>(parts + 1)};
}
template <class T> ZELK_INLINE four<T> load_element(const T *const *from, int64_t k) { return load_four(from, k); }

// y + B·x, or with B conjugated. Row after row is read: all of a block wouldn't stay in registers.
template <product_kind kind, int n, class T, class Block> ZELK_INLINE small_vector<n, T>
add_product(small_vector<n, T> y, Block block, bool by_columns, const small_vector<n, T> &x) {
  const int64_t down = by_columns ? 1 : n, along = by_columns ? n : 1;
  unrolled<n>([&]<int r>() __attribute__((always_inline)) {
    small_vector<n, T> a;
    unrolled<n>([&]<int c>() __attribute__((always_inline)) { a[c] = load_element(block, r * down + c * along); });
    y[r] = add_row<find_order<T, n>(kind, r), conjugates(kind), n>(y[r], a.data(), x.data());
  });
  return y;
}

} // namespace zelk
