// y := alpha * x + y by the core library, what a product with the identity comes to, and its dot products, for both
// integer widths.
#pragma once

#include "core/zelk_core_vectors.h"

namespace zelk {

// Defines one overload of axpy on top of a BLAS routine. That interface takes scalars by address,
// which is why n and alpha are parameters by value and the stride is a named constant. Both
// strides are 1, so x and y must be contiguous, with n elements each. With n of 0 or less, y stays
// as it is.
#define AXPY(name, I, T)                                                                                               \
  inline void axpy(I n, T alpha, const T *x, T *y) {                                                                   \
    static const I one = 1;                                                                                            \
    name(&n, &alpha, x, &one, y, &one);                                                                                \
  }
// The type of n chooses the library's integer width: int32_t goes to the lp64 names, int64_t to
// the others. The pointers choose the element type. Passing index_t therefore finds the right
// routine in either build, while an integer type that is neither of the two, such as long long
// where int64_t is long, makes the call ambiguous. The dot products below are chosen likewise.
// Their complex forms leave x unconjugated, and return the sum through a pointer.
AXPY(zelk_blas_lp64_saxpy, int32_t, float)
AXPY(zelk_blas_lp64_daxpy, int32_t, double)
AXPY(zelk_blas_lp64_caxpy, int32_t, zelk_complex_float)
AXPY(zelk_blas_lp64_zaxpy, int32_t, zelk_complex_double)
AXPY(zelk_blas_saxpy, int64_t, float)
AXPY(zelk_blas_daxpy, int64_t, double)
AXPY(zelk_blas_caxpy, int64_t, zelk_complex_float)
AXPY(zelk_blas_zaxpy, int64_t, zelk_complex_double)

#undef AXPY

#define DOT(name, I, T)                                                                                                \
  inline T dot(I n, const T *x, const T *y) {                                                                          \
    static const I one = 1;                                                                                            \
    return name(&n, x, &one, y, &one);                                                                                 \
  }
#define COMPLEX_DOT(name, I, T)                                                                                        \
  inline T dot(I n, const T *x, const T *y) {                                                                          \
    static const I one = 1;                                                                                            \
    T sum;                                                                                                             \
    name(&sum, &n, x, &one, y, &one);                                                                                  \
    return sum;                                                                                                        \
  }
DOT(zelk_blas_lp64_sdot, int32_t, float)
DOT(zelk_blas_lp64_ddot, int32_t, double)
COMPLEX_DOT(zelk_blas_lp64_cdotu, int32_t, zelk_complex_float)
COMPLEX_DOT(zelk_blas_lp64_zdotu, int32_t, zelk_complex_double)
DOT(zelk_blas_sdot, int64_t, float)
DOT(zelk_blas_ddot, int64_t, double)
COMPLEX_DOT(zelk_blas_cdotu, int64_t, zelk_complex_float)
COMPLEX_DOT(zelk_blas_zdotu, int64_t, zelk_complex_double)

#undef DOT
#undef COMPLEX_DOT

} // namespace zelk
