// How products scale their sums and y.
#pragma once

#include "simd/reg.h"

namespace zelk {

template <class T> struct scaling {
  T alpha, beta;

  // How the scaled sum and the scaled y meet: either the second product is fused or the first.
  template <bool fuses_sum, class V> ZELK_INLINE void put(V sum, T *y) const {
    const V a = broadcast<V>(alpha), b = broadcast<V>(beta);
    if (beta == 0)
      store(y, a * sum);
    else if (fuses_sum)
      store(y, fma(a, sum, b * load<V>(y)));
    else
      store(y, fma(b, load<V>(y), a * sum));
  }
};

// The first step of every product that adds to elements of y anywhere: y := beta * y for n elements. With beta = 0 they
// are set to 0 and not read.
template <class T> void scale_all(int64_t n, T beta, T *y) {
  using V = reg<T>;
  if (n <= 0) return;
  if (beta == 0) {
    std::memset(y, 0, n * sizeof(T));
    return;
  }
  int64_t i = 0;
  for (; n - i >= lanes<V>; i += lanes<V>) store(y + i, broadcast<V>(beta) * load<V>(y + i));
  for (; i < n; ++i) store(y + i, beta * load<T>(y + i));
}

} // namespace zelk
