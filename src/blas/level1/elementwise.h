// The one walk behind all vector updates: whole registers where the vectors are contiguous, elements elsewhere.
#pragma once

#include "simd/reg.h"

namespace zelk {

// Logical element 0 of a vector: with a negative increment it lies last in memory.
template <class T> ZELK_INLINE T *first_element(T *x, int64_t n, int64_t inc) {
  return inc < 0 ? x - (n - 1) * inc : x;
}

// What an operation does to its two vectors. y is always written.
struct access {
  bool reads_x = true, writes_x = false, reads_y = true;
};

namespace detail {

template <access how, class V, class Op> ZELK_INLINE void apply(void *x, void *y, const Op &op) {
  V vx{}, vy{};
  if constexpr (how.reads_x) vx = load<V>(x);
  if constexpr (how.reads_y) vy = load<V>(y);
  op(vx, vy);
  if constexpr (how.writes_x) store(x, vx);
  store(y, vy);
}

template <access how, class V, class Op> ZELK_INLINE void apply_part(void *x, void *y, int64_t count, const Op &op) {
  V vx{}, vy{};
  if constexpr (how.reads_x) vx = load_part<V>(x, count);
  if constexpr (how.reads_y) vy = load_part<V>(y, count);
  op(vx, vy);
  if constexpr (how.writes_x) store_part(x, vx, count);
  store_part(y, vy, count);
}

// n real numbers on both sides. `unit` is the size of an element: a register must not begin inside one. The operation
// comes by value, or its constants would be read again after every store.
template <access how, class R, class Op> void walk_contiguous(int64_t n, R *x, R *y, size_t unit, const Op op) {
  using V = reg<R>;
  constexpr int w = lanes<V>;
  size_t past = reinterpret_cast<uintptr_t>(y) % sizeof(V);
  if (past != 0 && past % unit == 0 && n > w) { // stores that straddle cache lines cost twice
    int64_t lead = (sizeof(V) - past) / sizeof(R);
    apply_part<how, V>(x, y, lead, op);
    x += lead;
    y += lead;
    n -= lead;
  }
  for (; n >= 4 * w; n -= 4 * w, x += 4 * w, y += 4 * w) {
    apply<how, V>(x, y, op);
    apply<how, V>(x + w, y + w, op);
    apply<how, V>(x + 2 * w, y + 2 * w, op);
    apply<how, V>(x + 3 * w, y + 3 * w, op);
  }
  for (; n >= w; n -= w, x += w, y += w) apply<how, V>(x, y, op);
  if (n > 0) apply_part<how, V>(x, y, n, op);
}

} // namespace detail

// Applies op(x, y) to the pairs of logical elements 0 to n - 1, in this order. op takes references to two registers
// of any width whose lanes hold the real numbers of whole elements, and gives each element the same bits in all of
// them. An operation on one vector reads no x.
template <access how, class T, class Op> void walk(int64_t n, T *x, int64_t incx, T *y, int64_t incy, const Op op) {
  using R = real_of<T>;
  if (n <= 0) return;
  if (incx == 1 && incy == 1) {
    detail::walk_contiguous<how>(n * parts<T>, reinterpret_cast<R *>(x), reinterpret_cast<R *>(y), sizeof(T), op);
    return;
  }
  x = first_element(x, n, incx);
  y = first_element(y, n, incy);
  for (int64_t i = 0; i < n; ++i, x += incx, y += incy) detail::apply<how, reg<R, parts<T>>>(x, y, op);
}

// A factor of an update, real or complex. Complex elements take it in two steps: the real part on the element as it
// lies, the imaginary part, with its sign, on the element with its parts exchanged.
template <class T> struct factor {
  using R = real_of<T>;
  R re, im;

  explicit factor(const T *p) {
    const auto *r = anywhere(reinterpret_cast<const R *>(p));
    re = r[0];
    im = is_complex<T> ? R(r[is_complex<T>]) : R(0);
  }
  bool is(R value) const { return re == value && (!is_complex<T> || im == 0); }

  // factor * x + sum, fused.
  template <class V> ZELK_INLINE V times_plus(V x, V sum) const {
    sum = fma(broadcast<V>(re), x, sum);
    if constexpr (is_complex<T>) sum = fma(broadcast_pair<V>(-im, im), swap_pairs(x), sum);
    return sum;
  }
  // factor * x, the first product rounded by itself.
  template <class V> ZELK_INLINE V times(V x) const {
    if constexpr (is_complex<T>)
      return fma(broadcast<V>(re), x, broadcast_pair<V>(-im, im) * swap_pairs(x));
    else
      return broadcast<V>(re) * x;
  }
};

} // namespace zelk
