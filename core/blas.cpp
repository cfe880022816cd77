// Public BLAS routines that the kernels call.
#include "core/zelk_core.h"
#include "src/simd/element.h"

// Adds a multiple of one vector to another in place, through one template that serves 32-bit and
// 64-bit integers and both real precisions. The wrappers take their arguments by pointer and load
// the scalars before the loop.
template <class I, class T> static void axpy(I n, T alpha, const T *x_at, I incx, T *y_at, I incy) {
  // A negative increment starts at the far end: with n = 4 and incx = -2 the start moves up by 6,
  // so that i = 3 reaches x_at[0].
  const auto *x = zelk::anywhere(incx < 0 ? x_at - (n - 1) * int64_t(incx) : x_at);
  auto *y = zelk::anywhere(incy < 0 ? y_at - (n - 1) * int64_t(incy) : y_at);
  for (int64_t i = 0; i < n; ++i) y[i * incy] = __builtin_fma(alpha, x[i * incx], y[i * incy]);
}

#define AXPY(name, I, T)                                                                                               \
  void name(const I *n, const T *alpha, const T *x, const I *incx, T *y, const I *incy) {                              \
    axpy(*n, *alpha, x, *incx, y, *incy);                                                                              \
  }
AXPY(zelk_blas_lp64_saxpy, int32_t, float)
AXPY(zelk_blas_lp64_daxpy, int32_t, double)
AXPY(zelk_blas_saxpy, int64_t, float)
AXPY(zelk_blas_daxpy, int64_t, double)
