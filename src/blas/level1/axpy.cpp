// y := alpha * x + y and y := alpha * x + beta * y.
#include "dense/vectors.h"
#include "rounding/steps.h"
#include "zelk_avx2/level1.h"

namespace zelk {

// Both updates copy their factors, deal with the cases that leave y alone, and give walk an
// operation that works on whole registers as well as on single elements. The factors are read
// before the first store, so writing y cannot change them midway.
template <class T, bool skips_zero>
static void axpy(int64_t n, const T *alpha_at, const T *x, int64_t incx, T *y, int64_t incy) {
  const T alpha = load<T>(alpha_at);
  // Returning here keeps a NaN or infinity in x from reaching y. Double precision is instantiated
  // without this shortcut.
  if (skips_zero && is_zero(alpha)) return;
  // The cast is harmless because access{} has writes_x false, so x is never stored to.
  walk<access{}>(n, const_cast<T *>(x), incx, y, incy,
                 [alpha](auto &vx, auto &vy) { vy = add_scaled_entry(vy, alpha, vx); });
}

template <class T>
static void axpby(int64_t n, const T *alpha_at, const T *x, int64_t incx, const T *beta_at, T *y, int64_t incy) {
  const T alpha = load<T>(alpha_at), beta = load<T>(beta_at);
  // Only this pair of factors leaves y as it is; a zero alpha with another beta still walks both
  // vectors.
  if (is_zero(alpha) && equals(beta, 1)) return;
  if (is_zero(beta)) {
    // Old contents of y are not loaded, so a NaN there does not survive and y may be
    // uninitialized.
    walk<access{.reads_y = false}>(n, const_cast<T *>(x), incx, y, incy,
                                   [alpha](auto &vx, auto &vy) { vy = scaled_entry(alpha, vx); });
  } else {
    // Scales y first, then adds: alpha 2, beta 3, x 5 and y 1 give 3, then 13.
    walk<access{}>(n, const_cast<T *>(x), incx, y, incy,
                   [alpha, beta](auto &vx, auto &vy) { vy = add_scaled_entry(scaled_entry(beta, vy), alpha, vx); });
  }
}

} // namespace zelk

#define AXPY(name, T, skips_zero)                                                                                      \
  void name ZELK_AXPY_ARGS(T) { zelk::axpy<T, skips_zero>(*n, alpha, x, *incx, y, *incy); }
AXPY(zelk_blas_avx2_xsaxpy, float, true)
AXPY(zelk_blas_avx2_xdaxpy, double, false)
AXPY(zelk_blas_avx2_xcaxpy, zelk_complex_float, true)
AXPY(zelk_blas_avx2_xzaxpy, zelk_complex_double, true)

#define AXPBY(name, T)                                                                                                 \
  void name ZELK_AXPBY_ARGS(T) { zelk::axpby<T>(*n, alpha, x, *incx, beta, y, *incy); }
AXPBY(zelk_blas_avx2_xsaxpby, float)
AXPBY(zelk_blas_avx2_xdaxpby, double)
AXPBY(zelk_blas_avx2_xcaxpby, zelk_complex_float)
AXPBY(zelk_blas_avx2_xzaxpby, zelk_complex_double)
