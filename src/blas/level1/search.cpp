#include "blas/level1/search.h"

namespace zelk {

template <class T> ZELK_INLINE real_of<T> magnitude(const T *x) {
  const auto *r = anywhere(reinterpret_cast<const real_of<T> *>(x));
  if constexpr (is_complex<T>)
    return abs<real_of<T>>(r[0]) + abs<real_of<T>>(r[1]);
  else
    return abs<real_of<T>>(r[0]);
}

// A register of magnitudes from as many elements. Those of complex elements lie in an order of their own.
template <class T> ZELK_INLINE reg<real_of<T>> magnitudes(const T *x) {
  using V = reg<real_of<T>>;
  if constexpr (!is_complex<T>) {
    return abs(load<V>(x));
  } else {
    const V a = abs(load<V>(x)), b = abs(load<V>(x + lanes<V> / 2));
    return real_parts(a, b) + imaginary_parts(a, b);
  }
}

// a where it is the more extreme, else b: also when one of them is a NaN, which raises the invalid-operation flag.
template <extremum which, class V> ZELK_INLINE V more_extreme(V a, V b) {
  constexpr bool largest = which == extremum::largest;
  if constexpr (lanes<V> == 1)
    return (largest ? a > b : a < b) ? a : b;
  else if constexpr (sizeof(V) == 32 && lanes<V> == 4)
    return V(largest ? _mm256_max_pd(__m256d(a), __m256d(b)) : _mm256_min_pd(__m256d(a), __m256d(b)));
  else if constexpr (sizeof(V) == 32)
    return V(largest ? _mm256_max_ps(__m256(a), __m256(b)) : _mm256_min_ps(__m256(a), __m256(b)));
  else if constexpr (lanes<V> == 2)
    return V(largest ? _mm_max_pd(__m128d(a), __m128d(b)) : _mm_min_pd(__m128d(a), __m128d(b)));
  else
    return V(largest ? _mm_max_ps(__m128(a), __m128(b)) : _mm_min_ps(__m128(a), __m128(b)));
}

template <class T, extremum which> real_of<T> extreme_abs_unit(int64_t n, const T *x) {
  using V = reg<real_of<T>>;
  constexpr int w = lanes<V>;
  if (n <= 0) return 0;
  real_of<T> best = magnitude(x);
  if (n >= w) {
    V a[4];
    for (V &v : a) v = magnitudes(x);
    int64_t i = 0;
    for (; n - i >= 4 * w; i += 4 * w) {
#pragma GCC unroll 4
      for (int j = 0; j < 4; ++j) a[j] = more_extreme<which>(a[j], magnitudes(x + i + j * w));
    }
    for (; n - i >= w; i += w) a[0] = more_extreme<which>(a[0], magnitudes(x + i));
    // The last register may overlap what was seen already.
    a[1] = more_extreme<which>(a[1], magnitudes(x + n - w));
    const V all = more_extreme<which>(more_extreme<which>(a[0], a[1]), more_extreme<which>(a[2], a[3]));
    for (int j = 0; j < w; ++j) best = more_extreme<which, real_of<T>>(best, all[j]);
  } else {
    for (int64_t i = 1; i < n; ++i) best = more_extreme<which>(best, magnitude(x + i));
  }
  return best;
}

template <class T> int64_t find_abs(int64_t n, const T *x, real_of<T> value) {
  using V = reg<real_of<T>>;
  constexpr int w = lanes<V>;
  if (n <= 0) return -1;
  const V wanted = broadcast<V>(value);
  int64_t i = 0;
  for (; n - i >= 4 * w; i += 4 * w) {
    auto equal = magnitudes(x + i) == wanted;
#pragma GCC unroll 4
    for (int j = 1; j < 4; ++j) equal |= magnitudes(x + i + j * w) == wanted;
    if (!_mm256_testz_si256(__m256i(equal), __m256i(equal))) break;
  }
  // A NaN on either side counts as equal here. The last element needs no look.
  while (i < n - 1 && __builtin_islessgreater(magnitude(x + i), value)) ++i;
  return i;
}

template <class T, extremum which> int64_t kernel_strided(int64_t n, const T *x, int64_t incx) {
  if (n <= 0) return -1;
  real_of<T> best = magnitude(x);
  int64_t index = 0;
  for (int64_t i = 1; i < n; ++i) {
    const real_of<T> m = magnitude(x + i * incx);
    // These comparisons stay silent on quiet NaNs.
    if (which == extremum::largest ? __builtin_isgreater(m, best) : __builtin_isless(m, best)) {
      asm volatile(""); // Keeps the branch. Records are rare, and conditional moves would make a slow chain.
      best = m;
      index = i;
    }
  }
  return index;
}

#define SEARCH(T)                                                                                                      \
  template real_of<T> extreme_abs_unit<T, extremum::largest>(int64_t, const T *);                                      \
  template real_of<T> extreme_abs_unit<T, extremum::smallest>(int64_t, const T *);                                     \
  template int64_t find_abs<T>(int64_t, const T *, real_of<T>);                                                        \
  template int64_t kernel_strided<T, extremum::largest>(int64_t, const T *, int64_t);                                  \
  template int64_t kernel_strided<T, extremum::smallest>(int64_t, const T *, int64_t);
SEARCH(float)
SEARCH(double)
SEARCH(zelk_complex_float)
SEARCH(zelk_complex_double)

} // namespace zelk
