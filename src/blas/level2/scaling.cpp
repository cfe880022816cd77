// y := beta * y, the first step of every product.
#include "blas/level2/products.h"
#include "zelk_avx2/level2.h"

namespace zelk {

template <class T> static void multiply(int64_t n, T beta, vector_view<T> y) {
  // The walk starts from the lowest address, but with a negative increment the first logical
  // element has the highest: 4 elements with increment -2 begin 6 places below it.
  T *lowest = y.inc < 0 ? y.first + (n - 1) * y.inc : y.first;
  // With beta = 0 the old y isn't read, so NaN and infinity in it vanish, which a multiplication
  // would keep.
  if (is_zero(beta))
    walk<access{.reads_x = false, .reads_y = false}>(n, lowest, y.inc, lowest, y.inc,
                                                     []<class V>(V &, V &old) { old = V{}; });
  else
    walk<access{.reads_x = false}>(n, lowest, y.inc, lowest, y.inc,
                                   [=]<class V>(V &, V &old) { old = rounded_product(old, beta); });
}

template <class T> void scale(int64_t n, T beta, vector_view<T> y) {
  if (!equals(beta, 1)) multiply(n, beta, y);
}

} // namespace zelk

// The exported function calls multiply directly, so unlike scale it also runs through y for beta =
// 1.
#define SCALE(name, T)                                                                                                 \
  template void zelk::scale(int64_t, T, vector_view<T>);                                                               \
  void name ZELK_GEMV_MSCALE_ARGS(T) { zelk::multiply<T>(*n, *zelk::anywhere(beta), {y, *incy}); }
SCALE(zelk_blas_avx2_xsgemv_mscale, float)
SCALE(zelk_blas_avx2_xdgemv_mscale, double)
SCALE(zelk_blas_avx2_xcgemv_mscale, zelk_complex_float)
SCALE(zelk_blas_avx2_xzgemv_mscale, zelk_complex_double)
