// Plane rotations and modified rotations of two vectors.
#include "dense/vectors.h"
#include "zelk_avx2/level1.h"

namespace zelk {

inline constexpr access both_change{.writes_x = true};

// H = [[h11, h12], [h21, h22]] applied to every real number of the vectors.
template <class T> static void rotate_full(int64_t n, T *x, int64_t incx, T *y, int64_t incy, real_of<T> h11,
                                           real_of<T> h21, real_of<T> h12, real_of<T> h22) {
  walk<both_change>(n, x, incx, y, incy, [=]<class V>(V &vx, V &vy) {
    // The second row needs x from before the first assignment. The h11 and h21 products are
    // rounded, the others fused.
    const V old = vx;
    vx = fma(broadcast<V>(h12), vy, broadcast<V>(h11) * old);
    vy = fma(broadcast<V>(h22), vy, broadcast<V>(h21) * old);
  });
}

template <class T, class R> static void rot(int64_t n, T *x, int64_t incx, T *y, int64_t incy, R c, R s) {
  // The entries go in by columns: h11, h21, h12, h22. With c = 0.6 and s = 0.8, x = 3 and y = 4
  // become 5 and 0.
  rotate_full(n, x, incx, y, incy, c, -s, s, c);
}

template <class T> static void rotm(int64_t n, T *x, int64_t incx, T *y, int64_t incy, const T *param) {
  const auto *p = anywhere(param);
  const T flag = p[0];
  // -2 stands for the identity and must be caught before the test for negative flags.
  if (n <= 0 || flag == -2) return;
  if (flag < 0) {
    rotate_full(n, x, incx, y, incy, T(p[1]), T(p[2]), T(p[3]), T(p[4]));
  } else if (flag == 0) {
    // h11 and h22 are 1 here, and their slots are not read, since rotmg leaves them unwritten for
    // this flag.
    const T h21 = p[2], h12 = p[3];
    walk<both_change>(n, x, incx, y, incy, [=]<class V>(V &vx, V &vy) {
      const V old = vx;
      vx = fma(broadcast<V>(h12), vy, old);
      vy = fma(broadcast<V>(h21), old, vy);
    });
  } else { // a NaN flag comes here too
    // h12 = 1 and h21 = -1 are built into the step. With h11 = h22 = 0.5, x = 1 and y = 2 become
    // 2.5 and 0.
    const T h11 = p[1], h22 = p[4];
    walk<both_change>(n, x, incx, y, incy, [=]<class V>(V &vx, V &vy) {
      const V old = vx;
      vx = fma(broadcast<V>(h11), old, vy);
      vy = fma(broadcast<V>(h22), vy, -old);
    });
  }
}

// The rotation with a complex sine.
template <class T>
static void rot(int64_t n, T *x, int64_t incx, T *y, int64_t incy, real_of<T> c, T s) requires is_complex<T> {
  // x becomes c * x + s * y and y becomes c * y - conj(s) * x. With c = 0.6 and s = 0.8i, x = 3i
  // and y = 4 become 5i and 0.
  walk<both_change>(n, x, incx, y, incy, [=]<class V>(V &vx, V &vy) {
    const V old = vx, cosine = broadcast<V>(c);
    vx = fma(broadcast_pair<V>(s.re, s.im), real_parts(vy), cosine * old);
    vx = fma(broadcast_pair<V>(-s.im, s.re), imaginary_parts(vy), vx);
    vy = fma(cosine, vy, -fma(broadcast_pair<V>(s.im, -s.im), swap_pairs(old), broadcast<V>(s.re) * old));
  });
}

} // namespace zelk

// The types of c and s choose the overload: a complex s takes the one with the complex sine, two
// reals the one built on rotate_full.
#define ROT(name, C, S, T)                                                                                             \
  void name ZELK_ROT_ARGS(C, S, T) { zelk::rot(*n, x, *incx, y, *incy, *c, *s); }
ROT(zelk_blas_avx2_xsrot, float, float, float)
ROT(zelk_blas_avx2_xdrot, double, double, double)
ROT(zelk_blas_avx2_xcsrot, float, float, zelk_complex_float)
ROT(zelk_blas_avx2_xzdrot, double, double, zelk_complex_double)
ROT(zelk_blas_avx2_xcrot, float, zelk_complex_float, zelk_complex_float)
ROT(zelk_blas_avx2_xzrot, double, zelk_complex_double, zelk_complex_double)

#define ROTM(name, T)                                                                                                  \
  void name ZELK_ROTM_ARGS(T) { zelk::rotm(*n, x, *incx, y, *incy, param); }
ROTM(zelk_blas_avx2_xsrotm, float)
ROTM(zelk_blas_avx2_xdrotm, double)
