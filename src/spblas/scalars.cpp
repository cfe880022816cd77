// Small services of the classic sparse layer: constants, negation, zero tests and zero fills.
#include <algorithm>
#include <cstring>

#include "storage/compressed.h"
#include "zelk_avx2/spblas_arith.h"

namespace zelk::ZELK_WIDTH {

template <class T> static void set_to_one(unaligned<T> *x) {
  if constexpr (is_complex<T>)
    *x = T{1, 0};
  else
    *x = T(1);
}

template <class T> static void negate(unaligned<T> *x) {
  const T old = *x;
  if constexpr (is_complex<T>) {
    // The products with zero make this a full multiplication by -1 - 0i. (2, 3) becomes (-2, -3),
    // but (0, 5) gets a real part of +0 instead of -0, and an infinite part turns the other one
    // into NaN.
    const real_of<T> zero = 0;
    *x = T{fma(zero, old.im, -old.re), fma(-zero, old.re, -old.im)};
  } else {
    *x = -old;
  }
}

} // namespace zelk::ZELK_WIDTH

// zerocheck stores 1 for an x other than zero and 0 for zero itself. In zeros, a negative n is
// raised to 0 first, because memset would take it for a huge unsigned size.
#define SCALARS(letter, T)                                                                                             \
  void ZELK_SPBLAS(letter##ones) ZELK_SPBLAS_SCALAR_ARGS(, T) { zelk::ZELK_WIDTH::set_to_one(zelk::anywhere(x)); }     \
  void ZELK_SPBLAS(letter##neones) ZELK_SPBLAS_SCALAR_ARGS(, T) { zelk::ZELK_WIDTH::negate(zelk::anywhere(x)); }       \
  void ZELK_SPBLAS(letter##zerocheck) ZELK_SPBLAS_ZERO_CHECK_ARGS(zelk::ZELK_WIDTH::index_t, T) {                      \
    *differs = !zelk::is_zero<T>(*zelk::anywhere(x));                                                                  \
  }                                                                                                                    \
  void ZELK_SPBLAS(letter##zeros) ZELK_SPBLAS_ZEROS_ARGS(zelk::ZELK_WIDTH::index_t, T) {                               \
    std::memset(static_cast<void *>(x), 0, std::max<int64_t>(*n, 0) * sizeof(T));                                      \
  }
SCALARS(s, float)
SCALARS(d, double)
SCALARS(c, zelk_complex_float)
SCALARS(z, zelk_complex_double)
