// Copying, exchanging and scaling vectors.
#include "dense/vectors.h"
#include "rounding/products.h"
#include "zelk_avx2/level1.h"

namespace zelk {

template <class T> static void copy(int64_t n, const T *x, int64_t incx, T *y, int64_t incy) {
  // The value is loaded outside the walk, so n > 0 is required here: an empty copy must not read
  // x.
  if (incx == 0 && incy == 1 && n > 0) { // one value everywhere
    const T value = load<T>(x);
    // y stands in for x, which this walk does not read.
    walk<access{.reads_x = false, .reads_y = false}>(
        n, y, incy, y, incy, [value]<class V>(V &, V &vy) { vy = broadcast_element<V>(value); });
    return;
  }
  // The cast is there for the type alone; the step assigns to vy and leaves vx as it is.
  walk<access{.reads_y = false}>(n, const_cast<T *>(x), incx, y, incy, [](auto &vx, auto &vy) { vy = vx; });
}

template <class T> static void swap(int64_t n, T *x, int64_t incx, T *y, int64_t incy) {
  // Two backward vectors pair the same elements as two forward ones: for n = 3 the pairs are 2-2,
  // 1-1, 0-0 in one order or the other. With just one increment negative the pairs differ, so that
  // case must keep its signs.
  if (incx == -1 && incy == -1) incx = incy = 1;
  walk<access{.writes_x = true}>(n, x, incx, y, incy, [](auto &vx, auto &vy) {
    auto old = vx;
    vx = vy;
    vy = old;
  });
}

// alpha is of type T, or real.
template <class A, class T> static void scal(int64_t n, const A *alpha, T *x, int64_t incx) {
  // Loaded once before the walk, so an alpha that lies inside x keeps its old value for the whole
  // vector.
  const A by = load<A>(alpha);
  // x goes in twice, and the second operand is the one read and written.
  walk<access{.reads_x = false}>(n, x, incx, x, incx, [by](auto &, auto &v) { v = scaled_entry(by, v); });
}

} // namespace zelk

#define COPY_AND_SWAP(copy_name, swap_name, T)                                                                         \
  void copy_name ZELK_COPY_ARGS(T) { zelk::copy(*n, x, *incx, y, *incy); }                                             \
  void swap_name ZELK_SWAP_ARGS(T) { zelk::swap(*n, x, *incx, y, *incy); }
COPY_AND_SWAP(zelk_blas_avx2_xscopy, zelk_blas_avx2_xsswap, float)
COPY_AND_SWAP(zelk_blas_avx2_xdcopy, zelk_blas_avx2_xdswap, double)
COPY_AND_SWAP(zelk_blas_avx2_xccopy, zelk_blas_avx2_xcswap, zelk_complex_float)
COPY_AND_SWAP(zelk_blas_avx2_xzcopy, zelk_blas_avx2_xzswap, zelk_complex_double)

#define SCAL(name, A, T)                                                                                               \
  void name ZELK_SCAL_ARGS(A, T) { zelk::scal(*n, alpha, x, *incx); }
SCAL(zelk_blas_avx2_xsscal, float, float)
SCAL(zelk_blas_avx2_xdscal, double, double)
SCAL(zelk_blas_avx2_xcscal, zelk_complex_float, zelk_complex_float)
SCAL(zelk_blas_avx2_xzscal, zelk_complex_double, zelk_complex_double)
SCAL(zelk_blas_avx2_xcsscal, float, zelk_complex_float)
SCAL(zelk_blas_avx2_xzdscal, double, zelk_complex_double)
