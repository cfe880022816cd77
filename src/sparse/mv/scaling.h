// How alpha and beta meet a product and the old y. Complex formulas fix the order of all their products.
#pragma once

#include "sparse/scalar.h"
#include "spblas/steps.h"

namespace zelk {

// An element in the precision of To.
template <class To, class From> ZELK_INLINE To as(From x) {
  if constexpr (is_complex<To>)
    return {real_of<To>(x.re), real_of<To>(x.im)};
  else
    return To(x);
}

// alpha·s + beta·y for whole registers, in the order of vector sums.
template <class T> struct vector_scaling {
  T alpha, beta;
  bool reads_y;
  vector_scaling(T alpha, T beta) : alpha(alpha), beta(beta), reads_y(!is_zero(beta)) {}

  template <class V> ZELK_INLINE V apply(V s, const T *y) const {
    if constexpr (!is_complex<T>) {
      const V scaled = broadcast<V>(alpha);
      return reads_y ? fma(scaled, s, broadcast<V>(beta) * load<V>(y)) : scaled * s;
    } else {
      const V real = broadcast<V>(alpha.re), crossed = swap_pairs(s);
      if (!reads_y) return fma(real, s, broadcast_pair<V>(-alpha.im, alpha.im) * crossed);
      const V old = load<V>(y);
      V sum = broadcast_pair<V>(-beta.im, beta.im) * swap_pairs(old);
      sum = fma(broadcast_pair<V>(-alpha.im, beta.re), combine_parts(crossed, old), sum);
      sum = fma(broadcast_pair<V>(beta.re, alpha.im), combine_parts(old, crossed), sum);
      return fma(real, s, sum);
    }
  }
};

// y := alpha·s + beta·y for a line's sum.
template <bool alpha_first, class T> ZELK_INLINE void put_sum(T alpha, T s, T beta, unaligned<T> &y) {
  if (is_zero(beta)) {
    y = alpha_first ? times(alpha, s) : times(s, alpha);
  } else if constexpr (is_complex<T>) {
    const T old = y;
    const auto crossed = alpha_first ? fma(s.im, alpha.re, s.re * alpha.im) : fma(s.re, alpha.im, s.im * alpha.re);
    y = T{fma(alpha.re, s.re, fma(old.re, beta.re, fma(-alpha.im, s.im, -(old.im * beta.im)))),
          fma(beta.re, old.im, fma(beta.im, old.re, crossed))};
  } else {
    y = fma<T>(beta, y, alpha * s);
  }
}

// Calls work(V{}, i) for elements i of T, as many as a register V holds: whole registers first, then single ones.
template <class T, class Work> ZELK_INLINE void each_register(int64_t begin, int64_t end, const Work &work) {
  using V = reg<real_of<T>>;
  constexpr int64_t step = 32 / sizeof(T);
  int64_t i = begin;
  for (; i + step <= end; i += step) work(V{}, i);
  for (; i < end; ++i) work(element_register<T>{}, i);
}

} // namespace zelk
