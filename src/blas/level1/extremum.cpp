// The position of the element of largest or smallest magnitude.
#include <algorithm>

#include "blas/level1/search.h"
#include "zelk_avx2/level1.h"

namespace zelk {

// Position of the first NaN, or `otherwise` when there is none.
template <class T> static int64_t first_nan(int64_t n, const T *x, int64_t incx, int64_t otherwise) {
  for (int64_t i = 0; i < n; ++i) {
    const auto *r = anywhere(reinterpret_cast<const real_of<T> *>(x + i * incx));
    for (int p = 0; p < parts<T>; ++p) {
      if (__builtin_isnan(real_of<T>(r[p]))) return i;
    }
  }
  return otherwise;
}

template <class T, extremum which> static int64_t position(int64_t n, const T *x, int64_t incx) {
  if (n <= 0 || incx <= 0) return 0;
  if (n == 1) return 1;
  // The search tells of NaNs by the flag of an invalid operation. Writing the register is slow, so it is only cleared
  // when it was set; the other flags of the caller and the search join by themselves.
  const unsigned before = _mm_getcsr();
  if (before & _MM_EXCEPT_INVALID) _mm_setcsr(before & ~_MM_EXCEPT_INVALID);
  int64_t found;
  if (incx == 1) {
    // Chunk by chunk, so that the second look at the best one finds it in the first cache.
    constexpr int64_t chunk = sizeof(real_of<T>) == 8 ? 512 : 1024;
    int64_t start = 0;
    real_of<T> best = extreme_abs_unit<T, which>(std::min(n, chunk), x);
    for (int64_t j = chunk; j < n; j += chunk) {
      const real_of<T> m = extreme_abs_unit<T, which>(std::min(n - j, chunk), x + j);
      if (which == extremum::largest ? m > best : m < best) {
        best = m;
        start = j;
      }
    }
    found = start + find_abs(std::min(n - start, chunk), x + start, best);
  } else {
    found = kernel_strided<T, which>(n, x, incx);
  }
  const unsigned after = _mm_getcsr();
  if (after & _MM_EXCEPT_INVALID)
    found = first_nan(n, x, incx, found);
  else if (before & _MM_EXCEPT_INVALID)
    _mm_setcsr(after | _MM_EXCEPT_INVALID);
  return found + 1;
}

template <class T> static real_of<T> cabs1(const T *at) {
  const T z = load<T>(at);
  return abs(z.im) + abs(z.re);
}

} // namespace zelk

#define POSITION(name, T, which)                                                                                       \
  int64_t name ZELK_NORM_ARGS(T) { return zelk::position<T, zelk::extremum::which>(*n, x, *incx); }
POSITION(zelk_blas_avx2_xisamax, float, largest)
POSITION(zelk_blas_avx2_xidamax, double, largest)
POSITION(zelk_blas_avx2_xicamax, zelk_complex_float, largest)
POSITION(zelk_blas_avx2_xizamax, zelk_complex_double, largest)
POSITION(zelk_blas_avx2_xisamin, float, smallest)
POSITION(zelk_blas_avx2_xidamin, double, smallest)
POSITION(zelk_blas_avx2_xicamin, zelk_complex_float, smallest)
POSITION(zelk_blas_avx2_xizamin, zelk_complex_double, smallest)

float zelk_blas_avx2_scabs1(const zelk_complex_float *z) { return zelk::cabs1(z); }
double zelk_blas_avx2_dcabs1(const zelk_complex_double *z) { return zelk::cabs1(z); }
