// Some right-hand sides that take the steps of a tridiagonal solve together.
#pragma once

#include "rounding/quotients.h"
#include "rounding/steps.h"

namespace zelk {

// c - a·x.
template <class T> ZELK_INLINE T minus_product(T c, T a, T x) {
  if constexpr (is_complex<T>)
    return to_element<T>(subtract_product<T, false>(to_register(c), to_register(a), to_register(x)));
  else
    return fma(-a, x, c);
}

template <class T> struct right_sides {
  T *b;
  int64_t ldb, count;

  right_sides some(int64_t first, int64_t wanted) const { return {b + first * ldb, ldb, wanted}; }

  // Row i becomes step(row i, column's place in the group).
  template <class Step> ZELK_INLINE void each(int64_t i, const Step &step) const {
    T *row = b + i;
    for (int64_t j = 0; j < count; ++j, row += ldb) store(row, step(load<T>(row), row, j));
  }
  ZELK_INLINE void scale(int64_t i, T by) const {
    each(i, [=](T x, T *, int64_t) { return times(by, x); });
  }
  // Row i loses row j times a.
  ZELK_INLINE void eliminate(int64_t i, T a, int64_t j) const {
    each(i, [=](T x, T *row, int64_t) { return minus_product(x, a, load<T>(row + j - i)); });
  }
  ZELK_INLINE void eliminate_and_scale(int64_t i, T a, int64_t j, T by) const {
    each(i, [=](T x, T *row, int64_t) { return times(by, minus_product(x, a, load<T>(row + j - i))); });
  }
};

} // namespace zelk
