// The arithmetic of a sum: what it is made of, and how a product joins it.
#pragma once

#include "rounding/products.h"
#include "simd/abreast.h"
#include "simd/lanes.h"
#include "xblas/double_double.h"
#include "zelk_avx2/xblas.h"

namespace zelk {

// Sums of double_double.
struct extra {};

// Elements of T whose sums run in P: float, double or extra. Everything happens in lanes, a row in each.
template <class T, class P> struct arithmetic {
  static constexpr bool is_extra = std::is_same_v<P, extra>;
  using element = T;
  using V = reg<std::conditional_t<is_extra, double, P>>;
  using part = std::conditional_t<is_extra, double_double<V>, V>;
  using wide = std::conditional_t<is_complex<T>, complex_of<lane_type<V>>, lane_type<V>>; // an element, widened
  using number = std::conditional_t<is_complex<T>, split<V>, V>;                          // several, in lanes
  using sum = std::conditional_t<is_complex<T>, split<part>, part>;
  static constexpr int width = lanes<V>;

  // Which factor comes first shows in the imaginary part below extra precision.
  static ZELK_INLINE auto product(number a, number b) {
    if constexpr (!is_extra && is_complex<T>)
      return times(a, b);
    else if constexpr (!is_complex<T>)
      return exact_or_rounded(a, b);
    else if constexpr (is_single<T>) // these four products are exact
      return sum{dd_two_sum(a.re * b.re, -(a.im * b.im)), dd_two_sum(a.re * b.im, a.im * b.re)};
    else
      return sum{dd_two_prod(a.re, b.re) + -dd_two_prod(a.im, b.im), dd_two_prod(a.re, b.im) + dd_two_prod(a.im, b.re)};
  }

  // The same with a real number, for complex elements: infinities don't meet a part that isn't there.
  static ZELK_INLINE sum real_product(V a, number b) {
    if constexpr (is_extra)
      return {dd_two_prod(a, b.re), dd_two_prod(a, b.im)};
    else
      return {a * b.re, a * b.im};
  }

  static ZELK_INLINE sum scaled(sum s, number alpha) {
    if constexpr (!is_extra)
      return product(s, alpha);
    else if constexpr (!is_complex<T>)
      return dd_mul_d(s, alpha);
    else
      return {dd_mul_d(s.re, alpha.re) + -dd_mul_d(s.im, alpha.im),
              dd_mul_d(s.im, alpha.re) + dd_mul_d(s.re, alpha.im)};
  }

private:
  static ZELK_INLINE auto exact_or_rounded(V a, V b) {
    if constexpr (is_extra && !is_single<T>)
      return dd_two_prod(a, b);
    else
      return a * b;
  }
};

// A sum as one number.
template <class V> ZELK_INLINE V rounded(V x) { return x; }
template <class V> ZELK_INLINE V rounded(double_double<V> x) { return x.head; }
template <class V> ZELK_INLINE auto rounded(split<V> x) {
  return split<decltype(rounded(x.re))>{rounded(x.re), rounded(x.im)};
}

// In each lane the one or the other.
template <class M, class V> ZELK_INLINE V chosen(M first, V a, V b) { return first ? a : b; }
template <class M, class V> ZELK_INLINE double_double<V> chosen(M first, double_double<V> a, double_double<V> b) {
  return {chosen(first, a.head, b.head), chosen(first, a.tail, b.tail)};
}
template <class M, class V> ZELK_INLINE split<V> chosen(M first, split<V> a, split<V> b) {
  return {chosen(first, a.re, b.re), chosen(first, a.im, b.im)};
}

// Calls work(arithmetic) for a code that is known.
template <class T, class Work> ZELK_INLINE void with_precision(int32_t prec, const Work &work) {
  if (prec == ZELK_BLAS_SINGLE)
    work(arithmetic<T, real_of<T>>{});
  else if (prec == ZELK_BLAS_DOUBLE || prec == ZELK_BLAS_INDIGENOUS)
    work(arithmetic<T, double>{});
  else if (prec == ZELK_BLAS_EXTRA)
    work(arithmetic<T, extra>{});
}

} // namespace zelk
