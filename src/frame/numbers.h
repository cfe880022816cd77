// Integer powers, and conversions to integers that answer -2147483648 for whatever doesn't fit.
#pragma once

#include <immintrin.h>

#include <cstdint>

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

// Toward zero.
inline int32_t sint_trunc(const float *x) { return _mm_cvttss_si32(_mm_set_ss(*x)); }
inline int32_t dint_trunc(const double *x) { return _mm_cvttsd_si32(_mm_set_sd(*x)); }

// To the nearest, halves away from zero. The sum with one half is rounded to the type of x.
inline int32_t snint(const float *x) {
  const float moved = *x > 0 ? *x + 0.5f : *x - 0.5f;
  return sint_trunc(&moved);
}
inline int32_t dnint(const double *x) {
  const double moved = *x > 0 ? *x + 0.5 : *x - 0.5;
  return dint_trunc(&moved);
}

} // namespace zelk
