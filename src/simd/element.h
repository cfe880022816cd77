// The four element types, their real types, and elements that may lie at any address.
#pragma once

#include <type_traits>

#include "zelk_avx2/types.h"

namespace zelk {

template <class T> struct element_traits {
  using real = T;
  static constexpr bool is_complex = false;
};
template <> struct element_traits<zelk_complex_float> {
  using real = float;
  static constexpr bool is_complex = true;
};
template <> struct element_traits<zelk_complex_double> {
  using real = double;
  static constexpr bool is_complex = true;
};

// The real type under an element type: float for float and for single complex.
template <class T> using real_of = typename element_traits<T>::real;
template <class T> inline constexpr bool is_complex = element_traits<T>::is_complex;
// Real numbers in one element: 2 for complex types.
template <class T> inline constexpr int parts = is_complex<T> ? 2 : 1;

template <class R> using complex_of =
    std::conditional_t<std::is_same_v<R, float>, zelk_complex_float, zelk_complex_double>;

// T in double precision.
template <class T> using double_of = std::conditional_t<is_complex<T>, zelk_complex_double, double>;

// An element of a caller's array, which need not be aligned. `anywhere<double> *` is used as `double *` is:
// anywhere(x)[i] reads, anywhere(y)[i] = v writes.
template <class T> struct __attribute__((packed, may_alias)) unaligned {
  T value;
  operator T() const { return value; }
  unaligned &operator=(T v) {
    value = v;
    return *this;
  }
  unaligned &operator=(const unaligned &) = default;
};

template <class T> inline unaligned<T> *anywhere(T *p) { return reinterpret_cast<unaligned<T> *>(p); }
template <class T> inline const unaligned<T> *anywhere(const T *p) { return reinterpret_cast<const unaligned<T> *>(p); }

} // namespace zelk
