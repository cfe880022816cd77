// y := alpha * x + y by the core library, for both integer widths: what a product with the identity comes to.
#pragma once

#include "core/zelk_core_vectors.h"

namespace zelk {

#define AXPY(name, I, T)                                                                                               \
  inline void axpy(I n, T alpha, const T *x, T *y) {                                                                   \
    static const I one = 1;                                                                                            \
    name(&n, &alpha, x, &one, y, &one);                                                                                \
  }
AXPY(zelk_blas_lp64_saxpy, int32_t, float)
AXPY(zelk_blas_lp64_daxpy, int32_t, double)
AXPY(zelk_blas_lp64_caxpy, int32_t, zelk_complex_float)
AXPY(zelk_blas_lp64_zaxpy, int32_t, zelk_complex_double)
AXPY(zelk_blas_saxpy, int64_t, float)
AXPY(zelk_blas_daxpy, int64_t, double)
AXPY(zelk_blas_caxpy, int64_t, zelk_complex_float)
AXPY(zelk_blas_zaxpy, int64_t, zelk_complex_double)

#undef AXPY

} // namespace zelk
