// A reflector H = I - tau·v·v' that takes a column to its first element.
#pragma once

#include <cmath>
#include <limits>

#include "lapack/scalars.h"
#include "rounding/steps.h"

namespace zelk {

// The length of `count` numbers.
template <class R, bool fuses> inline R scaled_length(int64_t count, const R *x) {
  scaled_squares<R, fuses> all;
  for (int64_t i = 0; i < count; ++i) all.add(load<R>(x + i));
  return all.root();
}

// The length of alpha and a column of length `rest`.
template <class T> inline real_of<T> length_with(T alpha, real_of<T> rest) {
  using R = real_of<T>;
  if constexpr (is_complex<T>) {
    const R re = std::fabs(alpha.re), im = std::fabs(alpha.im), most = std::max({re, im, rest});
    const R inverse = 1 / most;
    if (most == 0) return re + rest + im;
    const bool divides = std::isinf(inverse) || inverse == 0; // subnormal numbers, flushed ones
    const auto part = [=](R x) { return divides ? x / most : x * inverse; };
    const R a = std::is_same_v<R, double> ? im / most : part(im), b = part(re), c = part(rest);
    return most * std::sqrt(fma(a, a, b * b) + c * c);
  } else {
    const R size = std::fabs(alpha);
    const bool is_larger = size > rest; // a NaN stays in one of the two
    const R most = is_larger ? size : rest, least = is_larger ? rest : size;
    if (least == 0) return most;
    const R r = least / most;
    return most * std::sqrt(1 + r * r);
  }
}

// v replaces the `count` elements of x below alpha, which becomes the column's new element, real in any case. Returns
// tau. `size` is the length of the whole column, which isn't 0; after small numbers were scaled up, again() finds it
// anew. `divides`: every element by itself.
template <class T, class Length>
inline T make_reflector(int64_t count, T &alpha, T *x, bool divides, real_of<T> size, const Length &again) {
  using R = real_of<T>;
  constexpr R least = std::numeric_limits<R>::min() / (std::numeric_limits<R>::epsilon() / 2);
  const auto multiply = [&](auto factor) {
    each_register<T>(
        0, count, [=]<class V>(V, int64_t i) { store(x + i, times<T>(load<V>(x + i), broadcast_element<V>(factor))); });
  };
  const auto opposite = [&](R length) {
    if constexpr (is_complex<T>)
      return alpha.re >= 0 ? -length : length;
    else
      return alpha >= 0 ? -length : length;
  };
  const auto scale = [&](R by) {
    multiply(number<T>(by));
    alpha = times(number<T>(by), alpha);
    size = size * by;
  };
  const bool is_huge = 1 / size == 0 && size <= std::numeric_limits<R>::max(); // where subnormal numbers are flushed
  if (is_huge) scale(R(0.125));
  int64_t passes = 0;
  for (; size < least; ++passes) scale(1 / least);
  R beta = opposite(passes > 0 ? again() : size);
  T tau;
  if constexpr (is_complex<T>) {
    const R inverse = 1 / beta, c = alpha.re - beta, d = alpha.im;
    tau = {(beta - alpha.re) * inverse, -alpha.im * inverse};
    if (std::fabs(c) >= std::fabs(d)) {
      const R r = d / c, s = 1 / fma(r, d, c);
      multiply(T{s, -r * s});
    } else {
      const R r = c / d, s = 1 / fma(r, c, d);
      multiply(T{r * s, -s});
    }
  } else {
    tau = (beta - alpha) / beta;
    const R difference = alpha - beta;
    if (divides) {
      each_register<T>(0, count,
                       [=]<class V>(V, int64_t i) { store(x + i, load<V>(x + i) / broadcast<V>(difference)); });
    } else {
      multiply(1 / difference);
    }
  }
  for (; passes > 0; --passes) beta = beta * least;
  if (is_huge) beta = beta * 8;
  alpha = number<T>(beta);
  return tau;
}

// The same from the column alone. One that is what it should be keeps its sign, and its tau is 0.
template <class T> inline T make_reflector(int64_t count, T &alpha, T *x, bool divides) {
  using R = real_of<T>;
  constexpr bool fuses = !std::is_same_v<T, float>;
  const auto rest = [&] { return scaled_length<R, fuses>(count * parts<T>, reinterpret_cast<const R *>(x)); };
  const R length = rest();
  if constexpr (is_complex<T>) {
    if (length == 0 && alpha.im == 0) return {};
  } else {
    if (length == 0) return 0;
  }
  return make_reflector(count, alpha, x, divides, length_with(alpha, length),
                        [&] { return length_with(alpha, rest()); });
}

} // namespace zelk
