// What a copy does to its elements.
#pragma once

#include "simd/reg.h"

namespace zelk::trans {

struct moved {
  template <class V> ZELK_INLINE V operator()(V x) const { return x; }
};

// Only the sign bits of the imaginary parts change.
struct conjugated {
  template <class V> ZELK_INLINE V operator()(V x) const { return combine_parts(x, -x); }
};

// How a complex product is rounded.
enum class rounding {
  fused,   // one part of alpha meets the element as it lies, the other the element with its parts exchanged
  by_part, // all of alpha meets the real part, then the imaginary part
  apart    // as `fused`, but with every product rounded
};

// alpha * x, or alpha * conj(x).
template <class T, bool conjugates = false, rounding how = rounding::fused> struct scaled {
  T alpha;

  template <class V> ZELK_INLINE V operator()(V x) const {
    if constexpr (!is_complex<T>) {
      return broadcast<V>(alpha) * x;
    } else {
      const auto re = alpha.re, im = alpha.im;
      if constexpr (how == rounding::by_part) {
        const V turned = conjugates ? broadcast_pair<V>(im, -re) : broadcast_pair<V>(-im, re);
        return fma(broadcast_pair<V>(re, im), real_parts(x), turned * imaginary_parts(x));
      } else if constexpr (!conjugates) {
        return fma(broadcast<V>(re), x, broadcast_pair<V>(-im, im) * swap_pairs(x));
      } else {
        const V first = broadcast_pair<V>(re, -re) * x;
        if constexpr (how == rounding::apart) return broadcast<V>(im) * swap_pairs(x) + first;
        return fma(broadcast<V>(im), swap_pairs(x), first);
      }
    }
  }
};

template <class T> constexpr T one() {
  if constexpr (is_complex<T>)
    return {1, 0};
  else
    return 1;
}
template <class T> bool is_one(T alpha) {
  if constexpr (is_complex<T>)
    return alpha.re == 1 && alpha.im == 0;
  else
    return alpha == 1;
}
template <class T> bool is_zero(T alpha) {
  if constexpr (is_complex<T>)
    return alpha.re == 0 && alpha.im == 0;
  else
    return alpha == 0;
}

} // namespace zelk::trans
