// How alpha and beta meet a sum and the old y, for all element types. Complex formulas fix the order of all their
// products. With beta = 0 the old y is not read.
#pragma once

#include "rounding/products.h"

namespace zelk {

// alpha·s + beta·y for registers of any width, the sum fused onto the rest.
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

// y := alpha·s + beta·y, the old y fused onto the rest, for a line's sum, or a register of them.
template <bool alpha_first, class T, class V> ZELK_INLINE void put_sum(T alpha, V s, T beta, T *y) {
  if constexpr (is_complex<T> && register_type<V>) {
    static_assert(!alpha_first);
    if (is_zero(beta)) return store(y, times<T>(s, broadcast_element<V>(alpha)));
    const V old = load<V>(y);
    V sum = broadcast_pair<V>(-beta.im, alpha.re) * combine_parts(swap_pairs(old), s);
    sum = fma(broadcast_pair<V>(-alpha.im, alpha.im), swap_pairs(s), sum);
    sum = fma(broadcast_element<V>(beta), real_parts(old), sum);
    store(y, fma(broadcast_pair<V>(alpha.re, beta.re), combine_parts(s, old), sum));
  } else if constexpr (is_complex<T>) {
    T fresh = alpha_first ? times(alpha, s) : times(s, alpha);
    if (!is_zero(beta)) {
      const T old = load<T>(y);
      const auto crossed = alpha_first ? fma(s.im, alpha.re, s.re * alpha.im) : fma(s.re, alpha.im, s.im * alpha.re);
      fresh = {fma(alpha.re, s.re, fma(old.re, beta.re, fma(-alpha.im, s.im, -(old.im * beta.im)))),
               fma(beta.re, old.im, fma(beta.im, old.re, crossed))};
    }
    store(y, fresh);
  } else {
    const V product = broadcast<V>(alpha) * s;
    store(y, beta == 0 ? product : fma(broadcast<V>(beta), load<V>(y), product));
  }
}

// alpha·s + beta·y for registers of any type: each part of a complex element in one chain of fused steps that begins
// with the terms of beta.
template <class T, class V> ZELK_INLINE V sum_onto_old(T alpha, V s, T beta, V y) {
  if constexpr (!is_complex<T>) {
    return fma(broadcast<V>(alpha), s, broadcast<V>(beta) * y);
  } else {
    V sum = broadcast_pair<V>(-beta.im, beta.im) * swap_pairs(y);
    sum = fma(broadcast_pair<V>(-alpha.im, beta.re), combine_parts(swap_pairs(s), y), sum);
    sum = fma(broadcast_pair<V>(beta.re, alpha.re), combine_parts(y, s), sum);
    return fma(broadcast_element<V>(alpha), real_parts(s), sum);
  }
}

// y := the same for a single complex element's sum.
template <class T, class V> ZELK_INLINE void put_sum_onto_old(T alpha, V s, T beta, T *y) {
  static_assert(is_complex<T>);
  if constexpr (element_type<V>) {
    put_sum_onto_old(alpha, to_register(s), beta, y);
  } else if constexpr (sizeof(V) == 8) {
    using W = reg<float, 4>;
    const W sum = widen(s), by = broadcast_element<W>(alpha);
    store(y, narrow(is_zero(beta) ? times<T>(sum, by) : sum_onto_old(alpha, sum, beta, widen(load<V>(y)))));
  } else {
    store(y, is_zero(beta) ? times<T>(s, broadcast_element<V>(alpha)) : sum_onto_old(alpha, s, beta, load<V>(y)));
  }
}

// The first step of every product that adds to elements of y anywhere: y := times(beta, y) for n elements. With
// beta = 0 they are set to 0. Some kernels turn the product round for the last n mod 4 double complex elements.
template <bool turns_last = false, class T> void scale_all(int64_t n, T beta, T *y) {
  if (n <= 0) return;
  if (is_zero(beta)) {
    std::memset(static_cast<void *>(y), 0, n * sizeof(T));
    return;
  }
  const int64_t straight = turns_last && std::is_same_v<T, zelk_complex_double> ? n / 4 * 4 : n;
  each_register<T>(0, straight,
                   [=]<class V>(V, int64_t i) { store(y + i, times<T>(broadcast_element<V>(beta), load<V>(y + i))); });
  for (int64_t i = straight; i < n; ++i) store(y + i, times<T>(load<T>(y + i), beta));
}

} // namespace zelk
