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
  for (int64_t k = 0; k + 1 < order; ++k) {
    R largest = 0;
    int64_t row = k, column = k;
    for (int64_t j = k; j < order; ++j) {
      for (int64_t i = k; i < order; ++i) {
        const R size = measure(load<T>(a + i + j * ld));
        if (size >= largest) largest = size, row = i, column = j;
      }
    }
    if (k == 0) {
      // The sum of two parts can be infinite where they aren't.
      if (is_complex<T>) largest = std::min(largest, std::numeric_limits<R>::max());
      threshold = std::max(precision * largest, least);
    }
    store(ipiv + k, row + 1);
    store(jpiv + k, column + 1);
    exchange_rows(k, k, order, ipiv, a, ld);
    if (column != k) std::swap_ranges(anywhere(a + k * ld), anywhere(a + k * ld + order), anywhere(a + column * ld));

    T *diagonal = a + k + k * ld;
    raise(k, measure(load<T>(diagonal)));
    const pivot<T> by(load<T>(diagonal), false);
    const int64_t left = order - k - 1;
    for (int64_t i = 1; i <= left; ++i) store(diagonal + i, by.apply(load<T>(diagonal + i)));
    eliminate<T>(left, left, {1, diagonal + 1, 0, diagonal + ld, 0, ld}, diagonal + ld + 1, ld);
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
