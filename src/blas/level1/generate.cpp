// Generators of plane rotations. Every operation is rounded by itself, but where fma says otherwise.
#include <cmath>

#include "simd/reg.h"
#include "zelk_avx2/level1.h"

namespace zelk {

// Overwrites a with r and b with z. For a = 3, b = 4 the scale is 7, r = 5, c = 0.6, s = 0.8 and z
// = 1 / 0.6.
template <class T> static void rotg(T *a, T *b, T *c, T *s) {
  const T scale = std::fabs(*a) + std::fabs(*b);
  if (scale == 0) {
    *c = 1;
    *s = *a = *b = 0;
    return;
  }
  // On equal magnitudes b gives r its sign: a = 3, b = -3 makes r negative.
  const T larger = std::fabs(*b) < std::fabs(*a) ? *a : *b;
  const T sa = *a / scale, sb = *b / scale;
  T r = std::sqrt(sa * sa + sb * sb) * scale;
  if (larger < 0) r = -r;
  *c = *a / r;
  *s = *b / r;
  // z stays 1 where a is zero, because c is then 0 and has no reciprocal, and where a NaN makes
  // both comparisons fail.
  T z = 1;
  if (std::fabs(*a) > std::fabs(*b))
    z = *s;
  else if (std::fabs(*a) <= std::fabs(*b) && *c != 0)
    z = 1 / *c;
  *a = r;
  *b = z;
}

template <class T, class R = real_of<T>> static void complex_rotg(T *ca, const T *cb, R *c, T *s) {
  const T a = *ca, b = *cb;
  const R square = a.im * a.im + a.re * a.re;
  if (square == 0) {
    *c = 0;
    *s = {1, 0};
    *ca = b;
    return;
  }
  const R abs_a = std::sqrt(square), abs_b = std::sqrt(b.im * b.im + b.re * b.re), scale = abs_b + abs_a;
  const R ar = a.re / scale, ai = a.im / scale, br = b.re / scale, bi = b.im / scale;
  const R norm = std::sqrt((ar * ar + br * br) + (ai * ai + bi * bi)) * scale;
  // alpha is the direction of a, of modulus 1, and s is alpha times the conjugate of b over norm.
  // a = 3i and b = 4 give alpha = i, norm = 5, c = 0.6, s = 0.8i and a new a of 5i.
  const T alpha = {a.re / abs_a, a.im / abs_a};
  *c = abs_a / norm;
  *s = {(alpha.im * b.im + alpha.re * b.re) / norm, (alpha.im * b.re - alpha.re * b.im) / norm};
  *ca = {norm * alpha.re, norm * alpha.im};
}

// The matrix of a modified rotation on its way into `param`. Flags 0 and 1 leave two entries unsaid.
template <class T> struct rotation_matrix {
  T flag, h11, h21, h12, h22;

  // Spells out the implied entries, which must happen before they are scaled. A second call
  // changes nothing.
  void say_all() {
    if (flag == 0) h11 = h22 = 1;
    if (flag == 1) {
      h21 = -1;
      h12 = 1;
    }
    flag = -1;
  }
  void write(T *param) const {
    param[0] = flag;
    // Slots whose entries the flag implies keep what the caller had there.
    if (flag != 0) param[1] = h11;
    if (flag != 1) param[2] = h21;
    if (flag != 1) param[3] = h12;
    if (flag != 0) param[4] = h22;
  }
};

// Brings d between the bounds by powers of 2^24 (the lower bound is also the factor down); x and the two entries of the
// matrix take the square roots. x is null where only the matrix goes along.
template <class T> static void rescale(T &d, T *x, T &h_first, T &h_second, rotation_matrix<T> &h) {
  constexpr T upper = 0x1p24, lower = sizeof(T) == 8 ? T(5.960464477539e-8) : T(0x1p-24);
  // The negated comparison lets a NaN in as well; it takes one step up, then fails the loop's
  // test.
  const bool down = std::fabs(d) >= upper, up = !(std::fabs(d) > lower) && d != 0;
  if (!down && !up) return;
  h.say_all();
  // A step up puts 2^24 on d and 2^-12 on x and the entries, which leaves d times their squares
  // unchanged.
  const T d_factor = down ? lower : upper, factor = down ? T(0x1p12) : T(0x1p-12);
  do {
    d *= d_factor;
    if (x) *x *= factor;
    h_first *= factor;
    h_second *= factor;
  } while (down ? std::fabs(d) >= upper : std::fabs(d) <= lower);
}

template <class T> static void rotmg(T *d1, T *d2, T *x1, const T *y1, T *param) {
  auto degenerate = [=] {
    for (int i = 0; i < 5; ++i) param[i] = i == 0 ? -1 : 0;
    *d1 = *d2 = *x1 = 0;
  };
  if (*d1 < 0) return degenerate();
  const T p2 = *y1 * *d2;
  if (p2 == 0) {
    param[0] = -2;
    return;
  }
  const T p1 = *x1 * *d1, q2 = p2 * *y1, q1 = p1 * *x1;
  rotation_matrix<T> h = {};
  // Flag 0, already set by the empty initializer. With d1 = d2 = 1, x1 = 2, y1 = 1: h21 = -0.5,
  // h12 = 0.5 and u = 1.25, so x1 becomes 2.5 and both d become 0.8.
  if (std::fabs(q1) > std::fabs(q2)) {
    const T t = *y1 / p1;
    h.h21 = t * -*d1;
    h.h12 = t * *d2;
    const T u = fma(-h.h12, h.h21, T(1));
    // A negative d2 pulls u below 1; the negated test also stops a NaN.
    if (!(u > 0)) return degenerate();
    const T w = 1 / u;
    *x1 = u * *x1;
    *d1 = w * *d1;
    *d2 = w * *d2;
  } else {
    if (q2 < 0) return degenerate();
    // Here the rotation also exchanges the components, so d1 and d2 trade places below.
    h.flag = 1;
    const T t = *x1 / p2;
    h.h11 = t * *d1;
    h.h22 = t * *d2;
    const T u = fma(h.h22, h.h11, T(1)), w = 1 / u, old_d1 = *d1;
    *d1 = w * *d2;
    *d2 = w * old_d1;
    *x1 = u * *y1;
  }
  // No number of steps brings these into range.
  if (*d1 < 0 || std::isinf(*d1) || std::isinf(*d2)) return degenerate();
  rescale(*d1, x1, h.h11, h.h12, h);
  rescale<T>(*d2, nullptr, h.h21, h.h22, h);
  h.write(param);
}

} // namespace zelk

void zelk_blas_avx2_srotg(float *a, float *b, float *c, float *s) { zelk::rotg(a, b, c, s); }
void zelk_blas_avx2_drotg(double *a, double *b, double *c, double *s) { zelk::rotg(a, b, c, s); }
void zelk_blas_avx2_crotg(zelk_complex_float *a, const zelk_complex_float *b, float *c, zelk_complex_float *s) {
  zelk::complex_rotg(a, b, c, s);
}
void zelk_blas_avx2_zrotg(zelk_complex_double *a, const zelk_complex_double *b, double *c, zelk_complex_double *s) {
  zelk::complex_rotg(a, b, c, s);
}
void zelk_blas_avx2_srotmg ZELK_ROTMG_ARGS(float) { zelk::rotmg(d1, d2, x1, y1, param); }
void zelk_blas_avx2_drotmg ZELK_ROTMG_ARGS(double) { zelk::rotmg(d1, d2, x1, y1, param); }
