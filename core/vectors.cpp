// Vector operations with 32-bit integers: the kernels take 64-bit ones.
#include "core/zelk_core_vectors.h"
#include "zelk_avx2/level1.h"

// The 32-bit counts of one call, for as long as it lasts.
struct widened {
  // A copy, so the caller's integer stays untouched and whatever a kernel might write through a
  // cast pointer can't reach it.
  int64_t value;
  // Reads the integer at once, so the pointer must not be null. Sign extension keeps negative
  // strides: an incx of -1 becomes a 64-bit -1, not 4294967295.
  explicit widened(const int32_t *narrow) : value(*narrow) {}
  // Lets the object stand where a kernel expects a pointer. The address is that of a member of a
  // temporary, which lives until the end of the full expression: valid throughout the kernel's
  // call, dangling if kept afterwards.
  operator const int64_t *() const { return &value; }
};

// The body uses n, alpha, x, incx, y and incy by name, so the argument macro must declare them so.
// Only counts and strides are widened; scalars and vectors pass through as they came.
#define AXPY(name, T)                                                                                                  \
  void zelk_blas_lp64_##name ZELK_LP64_AXPY_ARGS(T) {                                                                  \
    zelk_blas_avx2_x##name(widened(n), alpha, x, widened(incx), y, widened(incy));                                     \
  }
// Defines zelk_blas_lp64_saxpy, which calls zelk_blas_avx2_xsaxpy.
AXPY(saxpy, float)
AXPY(daxpy, double)
AXPY(caxpy, zelk_complex_float)
AXPY(zaxpy, zelk_complex_double)

#define COPY(name, T)                                                                                                  \
  void zelk_blas_lp64_##name ZELK_LP64_COPY_ARGS(T) {                                                                  \
    zelk_blas_avx2_x##name(widened(n), x, widened(incx), y, widened(incy));                                            \
  }
COPY(scopy, float)
COPY(dcopy, double)
COPY(ccopy, zelk_complex_float)
COPY(zcopy, zelk_complex_double)

#define SCAL(name, T)                                                                                                  \
  void zelk_blas_lp64_##name ZELK_LP64_SCAL_ARGS(T) { zelk_blas_avx2_x##name(widened(n), alpha, x, widened(incx)); }
SCAL(sscal, float)
SCAL(dscal, double)
SCAL(cscal, zelk_complex_float)
SCAL(zscal, zelk_complex_double)

#define DOT(name, T)                                                                                                   \
  T zelk_blas_lp64_##name ZELK_LP64_DOT_ARGS(T) {                                                                      \
    return zelk_blas_avx2_x##name(widened(n), x, widened(incx), y, widened(incy));                                     \
  }
DOT(sdot, float)
DOT(ddot, double)

#define DOTU(name, T)                                                                                                  \
  void zelk_blas_lp64_##name ZELK_LP64_DOTU_ARGS(T) {                                                                  \
    zelk_blas_avx2_x##name(result, widened(n), x, widened(incx), y, widened(incy));                                    \
  }
DOTU(cdotu, zelk_complex_float)
DOTU(zdotu, zelk_complex_double)
