// Right-hand sides divided by a diagonal that lies in one piece: what coordinate matrices and matrices by diagonals
// share.
#pragma once

#include "dense/columns.h"
#include "rounding/quotients.h"

namespace zelk {

// x(i) := x(i) / d(i) for n rows, or x(i) / conj(d(i)).
template <class T> void divide_rows(int64_t n, bool conjugated, const T *d, T *x) {
  if constexpr (is_complex<T>) {
    for (int64_t i = 0; i < n; ++i) {
      const T by = load<T>(d + i);
      store(x + i, quotient_by_reciprocal(load<T>(x + i), conjugated ? conjugate(by) : by));
    }
  } else {
    // Single precision answers a zero divisor with NaN in whole fours, and with infinities behind them.
    const int64_t fours = std::is_same_v<T, float> ? n / 4 * 4 : 0;
    each_register<T>(0, fours, [=]<class V>(V, int64_t i) {
      const V by = load<V>(d + i), nan = broadcast<V>(std::numeric_limits<T>::quiet_NaN());
      store(x + i, by == V{} ? nan : load<V>(x + i) / by);
    });
    each_register<T>(fours, n, [=]<class V>(V, int64_t i) { store(x + i, load<V>(x + i) / load<V>(d + i)); });
  }
}

// The same for all columns of `sides`, whose rows begin with `row`, by a reciprocal for each row.
template <class T, layout order>
void divide_rows(int64_t n, bool conjugated, const T *d, const dense_columns<T, order> &sides, int64_t row) {
  for (int64_t i = 0; i < n; ++i) {
    const T by = load<T>(d + i);
    const pivot<T> divisor(conjugated ? conjugate(by) : by, false);
    sides.for_columns([=]<class V>(V, int64_t c) __attribute__((always_inline)) {
      T *to = sides.element(row + i, c);
      store(to, divisor.apply(load<V>(to)));
    });
  }
}

} // namespace zelk
