// Formulas for single numbers: moduli and roots that neither overflow nor vanish, signs.
#pragma once

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>

#include "simd/reg.h"

namespace zelk {

// A sum of squares over that of the largest number so far. Zeros don't count.
template <class R, bool fuses = true> struct scaled_squares {
  R scale = 0, sum = 1;

  void add(R x) {
    const R size = std::fabs(x);
    if (size == 0) return;
    if (size > scale) {
      const R r = scale / size;
      sum = fuses ? fma(r * r, sum, R(1)) : 1 + sum * r * r;
      scale = size;
    } else {
      const R r = size == scale ? 1 : size / scale; // infinities can be equal, too
      sum = fuses ? fma(r, r, sum) : sum + r * r;
    }
  }
  R root() const { return scale * std::sqrt(sum); }
};

// Those of positive numbers rise with them.
template <class V> ZELK_INLINE words_of<V> bits_of(V v) { return std::bit_cast<words_of<V>>(v); }
// v without its lower 32 bits: the square is exact.
template <class V> ZELK_INLINE V upper_half(V v) { return std::bit_cast<V>(bits_of(v) & -(int64_t(1) << 32)); }

// The root of the sum of two squares, without scaling. It is formed in two ways: numbers lie apart from two binades on.
template <class V> ZELK_INLINE auto lie_apart(V larger, V smaller) {
  return bits_of(upper_half(larger)) - bits_of(upper_half(smaller)) >= int64_t(2) << 52;
}
template <class V> ZELK_INLINE V hypot_apart(V larger, V smaller) {
  // √(1 + q) - 1 as a polynomial in q.
  const V t = smaller / larger, q = t * t, u = q * q;
  const V even =
      ((-0.010412493633957803 * u + -0.02048934331153516) * u + -0.03906248565559298) * u + -0.12499999999895438;
  const V odd = ((0.015813828177262422 * u + 0.02734307994212597) * u + 0.06249999982708096) * u + 0.49999999999999756;
  return larger + larger * (even * u + odd * q);
}
template <class V> ZELK_INLINE V hypot_close(V x, V y) {
  const V x1 = upper_half(x), y1 = upper_half(y);
  return square_root((x1 * x1 + y1 * y1) + ((x1 + x) * (x - x1) + (y1 + y) * (y - y1)));
}

// √(a² + b²). Infinite if a part is, NaN or not.
inline double hypot_scaled(double a, double b) {
  double x = std::fabs(a), y = std::fabs(b);
  if (!std::isfinite(x)) return std::isinf(y) ? y : x;
  if (!std::isfinite(y)) return y;
  if (x == 0) return y;
  if (y == 0) return x;
  const auto high = [](double v) { return bits_of(v) >> 32; };
  const auto is_big = [=](double v) { return high(v) > 1364 << 20; };
  const auto is_small = [=](double v) { return high(v) < 682 << 20; };
  double scale = 1;
  if (is_big(x) || is_big(y)) {
    if (is_small(x) || is_small(y)) return x + y;
    scale = 0x1p682;
  } else if (is_small(x) || is_small(y)) {
    scale = 0x1p-682;
  }
  x = x * (1 / scale);
  y = y * (1 / scale);
  const double larger = std::max(x, y), smaller = std::min(x, y);
  return scale * (lie_apart(larger, smaller) ? hypot_apart(larger, smaller) : hypot_close(x, y));
}

inline double modulus(zelk_complex_double z) { return hypot_scaled(z.re, z.im); }
inline float modulus(zelk_complex_float z) { return float(hypot_scaled(z.re, z.im)); }

template <class T> inline T complex_root(T z) {
  const double x = z.re, y = z.im, m = hypot_scaled(x, y);
  const auto result = [](double re, double im) { return T{real_of<T>(re), real_of<T>(im)}; };
  if (m == 0) return result(0, 0);
  if (x > 0) {
    const double re = std::sqrt(0.5 * (m + x));
    return result(re, 0.5 * y / re);
  }
  const double w = std::sqrt(0.5 * (m - x)), im = y < 0 ? -w : w;
  return result(0.5 * y / im, im);
}

inline float cosine(float x) { return float(std::cos(double(x))); }

// a with the sign of b. A zero keeps its own.
template <class R> inline R with_sign(R a, R b) {
  if (b < 0) return a <= 0 ? a : -a;
  return a >= 0 || std::isnan(a) ? a : -a;
}

} // namespace zelk
