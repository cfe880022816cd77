// The exported copies and scalings of vectors.
#include "dense/copies.h"
#include "zelk_avx2/dft.h"

namespace zelk::dft {

template <class T> static void copy_vector(int64_t n, const T *x, int64_t incx, T *y, int64_t incy) {
  // Lengths below one and zero increments leave y alone. Pointers are used as they come, also for
  // negative increments, with element i at x + i * incx.
  if (n <= 0 || incx == 0 || incy == 0) return;
  // There is one vector, so the step between vectors is 0.
  copy_block<output::buffer, T>(1, n, {y, 0, incy}, {x, 0, incx});
}

template <class T> static void scatter(int64_t m, int64_t n, const T *src, int64_t ld, T *dst, int64_t ds, int64_t dv) {
  if (m <= 0 || n <= 0) return;
  // Element i of vector j goes from src + j * ld + i to dst + j * dv + i * ds: with ds = 2 and dv
  // = 10, element 2 of vector 1 lands at dst + 14.
  copy_block<output::buffer, T>(n, m, {dst, dv, ds}, {src, ld});
}

template <class R, class T> static void scale_vector(int64_t n, R alpha, T *x, int64_t incx) {
  using pair = reg<R, 2>;
  int64_t i = 0;
  if (incx == 1) {
    constexpr int w = tile_width<T>;
    // alpha is real, so it multiplies real and imaginary lanes alike.
    for (; i + w <= n; i += w) store(x + i, load<reg<R>>(x + i) * alpha);
  }
  // Carries on from i, so it takes what the registers left, or the whole vector when incx isn't 1:
  // for n = 11 and w = 4, elements 8 to 10.
  for (; i < n; ++i) store(x + i * incx, load<pair>(x + i * incx) * alpha);
}

} // namespace zelk::dft

#define DEFINE(p, T)                                                                                                   \
  void zelk_dft_avx2_dft_##p##copy(const int64_t *n, const T *x, const int64_t *incx, T *y, const int64_t *incy) {     \
    zelk::dft::copy_vector(*n, x, *incx, y, *incy);                                                                    \
  }
DEFINE(s, float)
DEFINE(d, double)
DEFINE(c, zelk_complex_float)
DEFINE(z, zelk_complex_double)
#undef DEFINE

#define DEFINE(scal, p, R, T)                                                                                          \
  void zelk_dft_avx2_dft_##scal(const int64_t *n, const R *alpha, T *x, const int64_t *incx) {                         \
    zelk::dft::scale_vector(*n, *alpha, x, *incx);                                                                     \
  }                                                                                                                    \
  void zelk_dft_avx2_scatter_##p##_##p(int64_t m, int64_t n, const T *src, int64_t ld, T *dst, int64_t ds,             \
                                       int64_t dv) {                                                                   \
    zelk::dft::scatter(m, n, src, ld, dst, ds, dv);                                                                    \
  }
DEFINE(csscal, c, float, zelk_complex_float)
DEFINE(zdscal, z, double, zelk_complex_double)
