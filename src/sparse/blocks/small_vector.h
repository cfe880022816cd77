// What belongs to a block of size 2 or 3 of a vector, in registers.
#pragma once

#include <array>

#include "rounding/products.h"
#include "simd/unrolled.h"

namespace zelk {

// A complex element goes as two numbers, which don't pass through an integer register.
template <class T> ZELK_INLINE T load_element(const T *from) {
  if constexpr (is_complex<T>) {
    const auto *const parts = reinterpret_cast<const real_of<T> *>(from);
    return {load<real_of<T>>(parts), load<real_of<T>>(parts + 1)};
  } else {
    return load<T>(from);
  }
}
template <class T> ZELK_INLINE void store_element(T *to, const T &x) {
  if constexpr (is_complex<T>) {
    auto *const parts = reinterpret_cast<real_of<T> *>(to);
    store(parts, x.re), store(parts + 1, x.im);
  } else {
    store(to, x);
  }
}

template <int n, class T> struct small_vector : std::array<T, n> {
  template <class Element> static ZELK_INLINE small_vector of(const Element &element) {
    if constexpr (n == 2)
      return {{T(element(0)), T(element(1))}};
    else
      return {{T(element(0)), T(element(1)), T(element(2))}};
  }
  static ZELK_INLINE small_vector from(const T *x) {
    small_vector part;
    unrolled<n>([&]<int r>() __attribute__((always_inline)) { part[r] = load_element(x + r); });
    return part;
  }
  ZELK_INLINE void put(T *y) const {
    unrolled<n>([&]<int r>() __attribute__((always_inline)) { store_element(y + r, (*this)[r]); });
  }
  ZELK_INLINE void add(const small_vector &other) {
    unrolled<n>([&]<int r>() __attribute__((always_inline)) { (*this)[r] = plus((*this)[r], other[r]); });
  }
};

} // namespace zelk
