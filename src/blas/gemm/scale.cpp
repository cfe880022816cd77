// C := beta * C.
#include "blas/gemm/framework.h"

namespace zelk {

template <class T> void gemm_scale(int64_t m, int64_t n, const T &beta, T *c, int64_t ldc) {
  constexpr int w = 32 / sizeof(T);
  // A negative m would turn into a huge unsigned size in memset.
  if (m <= 0) return;
  for (int64_t j = 0; j < n; ++j, c += ldc) {
    // Zeros are stored without reading C, so a NaN there doesn't survive as it would in a product.
    if (equals(beta, 0)) {
      std::memset(c, 0, m * sizeof(T));
      continue;
    }
    int64_t i = 0;
    // Eleven floats take one register of eight, then three single elements.
    for (; m - i >= w; i += w) store(c + i, rounded_product<T>(load<elements<T, w>>(c + i), beta));
    for (; i < m; ++i) store(c + i, rounded_product<T>(load<elements<T, 1>>(c + i), beta));
  }
}

} // namespace zelk

// The C entry points get sizes and beta by pointer and read them once here.
#define MSCALE(name, T)                                                                                                \
  template void zelk::gemm_scale(int64_t, int64_t, const T &, T *, int64_t);                                           \
  void name ZELK_GEMM_MSCALE_ARGS(T) { zelk::gemm_scale<T>(*m, *n, zelk::load<T>(beta), c, *ldc); }
MSCALE(zelk_blas_avx2_sgemm_mscale, float)
MSCALE(zelk_blas_avx2_dgemm_mscale, double)
MSCALE(zelk_blas_avx2_cgemm_mscale, zelk_complex_float)
MSCALE(zelk_blas_avx2_zgemm_mscale, zelk_complex_double)
