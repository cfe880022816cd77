// Factors A = P·L·U·Q: the largest element of all that is left becomes the pivot.
#include <limits>

#include "lapack/lu/eliminate.h"
#include "rounding/quotients.h"
#include "zelk_avx2/lapack.h"

namespace zelk {

// What a matrix of order 1 is tested by: complex elements count by their modulus.
template <class T> static real_of<T> modulus(T x) {
  if constexpr (is_complex<T>) {
    const quotient_type<T> re = x.re, im = x.im;
    return std::sqrt(re * re + im * im);
  } else {
    return std::fabs(x);
  }
}

// The largest element so far, and the last column that has one of its size. NaNs don't count.
template <class T> struct candidate {
  int64_t column;
  real_of<T> size = 0;
  ZELK_INLINE void compare(real_of<T> other, int64_t j) {
    column = other >= size ? j : column;
    size = other >= size ? other : size;
  }
};

template <class V> ZELK_INLINE lane_type<V> largest_lane(V v) {
  if constexpr (lanes<V> == 1) {
    return v;
  } else {
    const auto low = low_half(v), high = high_half(v);
    return largest_lane(high > low ? high : low);
  }
}

// Compares the elements of some columns, from column j on, after it has taken l times row u from them, if there is an
// l.
template <class T, int wide, bool updates>
static void pass_columns(int64_t rows, const T *l, const T *u, T *c, int64_t ld, int64_t j, candidate<T> &next) {
  const auto pass = [&]<class V>(int64_t i, const V(&before)[wide], const V(&factors)[wide], V(&most)[wide])
      __attribute__((always_inline)) {
#pragma GCC unroll 4
    for (int q = 0; q < wide; ++q) {
      V x = before[q];
      if constexpr (updates) {
        x = minus_fused<T>(x, load<V>(l + i), factors[q]);
        store(c + i + q * ld, x);
      }
      x = abs(x);
      if constexpr (is_complex<T>) x = x + swap_pairs(x);
      most[q] = x > most[q] ? x : most[q];
    }
  };
  const auto pass_all = [&]<class V>(V) __attribute__((always_inline)) {
    constexpr int64_t count = lanes<V> / parts<T>;
    V x[wide], last[wide], factors[wide], most[wide];
#pragma GCC unroll 4
    for (int q = 0; q < wide; ++q) {
      last[q] = load<V>(c + rows - count + q * ld); // may overlap the others
      factors[q] = updates ? load_everywhere<V>(u + q * ld) : V{};
      most[q] = broadcast<V>(-1);
    }
    for (int64_t i = 0; i < rows - count; i += count) {
#pragma GCC unroll 4
      for (int q = 0; q < wide; ++q) x[q] = load<V>(c + i + q * ld);
      pass(i, x, factors, most);
    }
    pass(rows - count, last, factors, most);
#pragma GCC unroll 4
    for (int q = 0; q < wide; ++q) next.compare(largest_lane(most[q]), j + q);
  };
  if (rows * sizeof(T) >= 32)
    pass_all(reg<real_of<T>>{});
  else
    pass_all(element_register<T>{});
}

// The same for all columns of a square. Its next pivot comes back.
template <class T, bool updates>
static candidate<T> pass_square(int64_t order, const T *l, const T *u, T *c, int64_t ld, int64_t first) {
  constexpr int wide = is_complex<T> ? 2 : 4;
  candidate<T> next{first};
  int64_t j = 0;
  for (; j + wide <= order; j += wide)
    pass_columns<T, wide, updates>(order, l, u + j * ld, c + j * ld, ld, first + j, next);
  for (; j < order; ++j) pass_columns<T, 1, updates>(order, l, u + j * ld, c + j * ld, ld, first + j, next);
  return next;
}

template <class T> static void factor ZELK_GETC2_ARGS(T) {
  using R = real_of<T>;
  constexpr R precision = std::numeric_limits<R>::epsilon(), least = std::numeric_limits<R>::min() / precision;
  const int64_t order = *n, ld = *lda;
  *info = 0;
  if (order <= 0) return;
  R threshold = least;
  // A NaN stays.
  const auto raise = [&](int64_t k, R size) {
    if (!(threshold > size)) return;
    *info = k + 1;
    store(a + k + k * ld, number<T>(threshold));
  };
  candidate<T> next{0};
  if (order > 1) next = pass_square<T, false>(order, nullptr, a, a, ld, 0);
  // The sum of two parts can be infinite where they aren't.
  const R largest = is_complex<T> ? std::min(next.size, std::numeric_limits<R>::max()) : next.size;
  if (order > 1) threshold = std::max(precision * largest, least);
  for (int64_t k = 0; k + 1 < order; ++k) {
    const int64_t column = next.column;
    int64_t row = order - 1;
    while (row > k && measure(load<T>(a + row + column * ld)) != next.size) --row;
    store(ipiv + k, row + 1);
    store(jpiv + k, column + 1);
    exchange_rows(k, k, order, ipiv, a, ld);
    if (column != k) std::swap_ranges(anywhere(a + k * ld), anywhere(a + k * ld + order), anywhere(a + column * ld));

    T *diagonal = a + k + k * ld;
    raise(k, measure(load<T>(diagonal)));
    const pivot<T> by(load<T>(diagonal), false);
    const int64_t left = order - k - 1;
    each_register<T>(1, left + 1,
                     [&](auto v, int64_t i) { store(diagonal + i, by.apply(load<decltype(v)>(diagonal + i))); });
    next = pass_square<T, true>(left, diagonal + 1, diagonal + ld, diagonal + ld + 1, ld, k + 1);
  }
  const T last = load<T>(a + (order - 1) * (ld + 1));
  raise(order - 1, order == 1 ? modulus(last) : measure(last));
  store(ipiv + order - 1, order);
  store(jpiv + order - 1, order);
}

} // namespace zelk

#define DEFINE(T, t)                                                                                                   \
  void zelk_lapack_ps_avx2_##t##getc2 ZELK_GETC2_ARGS(T) { zelk::factor<T>(n, a, lda, ipiv, jpiv, info); }
DEFINE(float, s)
DEFINE(double, d)
DEFINE(zelk_complex_float, c)
DEFINE(zelk_complex_double, z)
