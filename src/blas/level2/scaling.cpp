// y := beta * y, the first step of every product.
#include "dense/vectors.h"
#include "rounding/products.h"
#include "zelk_avx2/level2.h"

namespace zelk {

// y is the address of logical element 0.
template <class T> static void scale(int64_t n, const T *beta_at, T *y, int64_t incy) {
  const T beta = *anywhere(beta_at);
  T *lowest = incy < 0 ? y + (n - 1) * incy : y;
  if (is_zero(beta))
    walk<access{.reads_x = false, .reads_y = false}>(n, lowest, incy, lowest, incy,
                                                     []<class V>(V &, V &old) { old = V{}; });
  else
    walk<access{.reads_x = false}>(n, lowest, incy, lowest, incy,
                                   [=]<class V>(V &, V &old) { old = rounded_product(old, beta); });
}

} // namespace zelk

#define SCALE(name, T)                                                                                                 \
  void name ZELK_GEMV_MSCALE_ARGS(T) { zelk::scale(*n, beta, y, *incy); }
SCALE(zelk_blas_avx2_xsgemv_mscale, float)
SCALE(zelk_blas_avx2_xdgemv_mscale, double)
SCALE(zelk_blas_avx2_xcgemv_mscale, zelk_complex_float)
SCALE(zelk_blas_avx2_xzgemv_mscale, zelk_complex_double)
