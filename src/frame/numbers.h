// Integer powers, conversions to integers that answer -2147483648 for whatever doesn't fit, and sizes as numbers.
#pragma once

#include <cstdint>
#include <limits>

namespace zelk {

// x to the power e, by squaring from the low bits of e up; the reciprocal is taken first. e = 0 gives 1 for every x.
template <class T> T power(T x, int32_t e) {
  uint32_t left = e < 0 ? 0u - static_cast<uint32_t>(e) : static_cast<uint32_t>(e);
  T base = e < 0 ? 1 / x : x, result = 1;
  for (; left; left >>= 1) {
    if (left & 1) result *= base;
    if (left > 1) base *= base;
  }
  return result;
}

inline float spow_int(const float *x, const int32_t *e) { return power(*x, *e); }
inline double dpow_int(const double *x, const int32_t *e) { return power(*x, *e); }

template <class T> int32_t truncated(T x) {
  const bool fits = x >= T(-0x1p31) && x < T(0x1p31);
  return fits ? static_cast<int32_t>(x) : std::numeric_limits<int32_t>::min();
}

// Toward zero.
inline int32_t sint_trunc(const float *x) { return truncated(*x); }
inline int32_t dint_trunc(const double *x) { return truncated(*x); }

// To the nearest, halves away from zero. The sum with one half is rounded to the type of x.
inline int32_t snint(const float *x) { return truncated(*x > 0 ? *x + 0.5f : *x - 0.5f); }
inline int32_t dnint(const double *x) { return truncated(*x > 0 ? *x + 0.5 : *x - 0.5); }

// A size as a number that never converts back to less, and always converts back.
template <class R> inline R rounded_up(int64_t n) {
  constexpr R most = sizeof(R) == 4 ? 0x1p63 - 0x1p39 : 0x1p63 - 0x1p10;
  R value = R(n);
  if (value > most) return most;
  if (int64_t(value) < n) value = value * (1 + std::numeric_limits<R>::epsilon());
  return value > most ? most : value;
}

} // namespace zelk
