// Rotations of the elements of two vectors, each its own, and one reflector for the elements of two or three vectors.
// Double complex elements behind the whole registers round otherwise.
#include "rounding/products.h"
#include "rounding/rotations.h"
#include "simd/split.h"
#include "zelk_avx2/lapack_rotations.h"

namespace zelk {

// ---- rotations ----

template <bool rounds, class V> static void rotate_complex(split<V> &x, split<V> &y, V c, split<V> s) {
  // first = c·x + s·y and second = c·y - conj(s)·x, both from the old x and y, so neither may be
  // replaced before both are there. With c = 0.6, s = 0.8i, x = 1 and y = 0 they are 0.6 and 0.8i.
  split<V> first, second;
  if constexpr (rounds) {
    // The same formulas as in the other branch, but more products are rounded before they are
    // added, so the last bits can differ.
    first = {fma(s.re, y.re, c * x.re) - s.im * y.im, fma(s.re, y.im, c * x.im) + s.im * y.re};
    second = {c * y.re - (s.im * x.im + s.re * x.re), s.im * x.re + (c * y.im - s.re * x.im)};
  } else {
    first = {fma(-y.im, s.im, fma(s.re, y.re, c * x.re)), fma(s.im, y.re, fma(s.re, y.im, c * x.im))};
    second = {fma(c, y.re, -fma(s.im, x.im, s.re * x.re)), fma(s.im, x.re, -fma(-c, y.im, s.re * x.im))};
  }
  x = first;
  y = second;
}

template <class T> static void rotate ZELK_LARTV_ARGS(real_of<T>, T) {
  using R = real_of<T>;
  using V = reg<R>;
  constexpr int w = lanes<V>;
  // The first argument only tells the width: V{} for a whole register, R{} for one element.
  const auto some = [&]<class W>(W, T *px, T *py, const R *pc, const T *ps) {
    const W cosine = load<W>(pc);
    if constexpr (is_complex<T>) {
      split<W> vx = load_split<W>(px), vy = load_split<W>(py);
      const split<W> sine = load_split<W>(ps);
      if constexpr (lanes<W> == 1) // real numbers take the place of their elements
        rotate_complex<std::is_same_v<R, double>>(vx, vy, cosine, sine);
      else
        rotate_complex<false>(vx, vy, in_order(cosine), sine);
      store_split(px, vx);
      store_split(py, vy);
    } else {
      W vx = load<W>(px), vy = load<W>(py);
      rotate(vx, vy, cosine, load<W>(ps));
      store(px, vx);
      store(py, vy);
    }
  };
  int64_t i = 0;
  // Whole registers load neighbours, so a single increment other than 1 sends all elements through
  // the second loop. Otherwise that loop takes just the rest: with w = 8 and n = 19 the last 3.
  if (*incx == 1 && *incy == 1 && *incc == 1) {
    for (; *n - i >= w; i += w) some(V{}, x + i, y + i, c + i, s + i);
  }
  for (; i < *n; ++i) some(R{}, x + i * *incx, y + i * *incy, c + i * *incc, s + i * *incc);
}

// ---- reflectors ----

// What the vectors have of u = (1, v, w), times tau, and the updates. Single elements round all products of h, and
// double complex ones take their sums in another order.
template <bool three, class V, class T> static void reflect_some(V, T *x, T *y, T *z, T tau, T v, T w) {
  if constexpr (!is_complex<T>) {
    const V vx = load<V>(x), vy = load<V>(y), bv = broadcast<V>(v), bw = broadcast<V>(w);
    // With two vectors vz stays 0, and z is neither read nor written. With three, tau = 0.5, v = w
    // = 1 and the elements 1, 2, 3, the sum is 6 and h is 3, which leaves -2, -1, 0.
    V sum = fma(bv, vy, vx), vz{};
    if constexpr (three) vz = load<V>(z), sum = fma(bw, vz, sum);
    const V h = sum * broadcast<V>(tau);
    store(x, vx - h);
    store(y, fma(-bv, h, vy));
    if constexpr (three) store(z, fma(-bw, h, vz));
  } else {
    constexpr bool single = lanes<V> == 1, differs = single && std::is_same_v<T, zelk_complex_double>;
    const auto spread = [](T a) { return split<V>{broadcast<V>(a.re), broadcast<V>(a.im)}; };
    const split<V> vx = load_split<V>(x), vy = load_split<V>(y), t = spread(tau), a = spread(v), b = spread(w);
    split<V> vz{}, sum;
    if constexpr (!three) {
      // The sum takes v as it stands, the updates further down take its conjugate. With tau = 1, v
      // = i, x = 0 and y = 1, sum and h are i, x becomes -i and y becomes 1 - i·(-i) = 0.
      sum = {vx.re + fma(vy.re, a.re, -(vy.im * a.im)), fma(vy.im, a.re, fma(vy.re, a.im, vx.im))};
      if constexpr (differs) sum.im = fma(vy.im, a.re, vx.im + vy.re * a.im);
    } else {
      vz = load_split<V>(z);
      if constexpr (differs)
        sum = {fma(-vy.im, a.im, vx.re + a.re * vy.re) + fma(-vz.im, b.im, vz.re * b.re),
               ((vy.re * a.im + vz.re * b.im) + (vy.im * a.re + vz.im * b.re)) + vx.im};
      else
        sum = {fma(-a.im, vy.im, fma(vy.re, a.re, vx.re)) + fma(vz.re, b.re, -(vz.im * b.im)),
               fma(vz.im, b.re, fma(vz.re, b.im, fma(vy.im, a.re, fma(vy.re, a.im, vx.im))))};
    }
    split<V> h;
    if constexpr (single)
      h = {sum.re * t.re - sum.im * t.im, sum.im * t.re + sum.re * t.im};
    else
      h = {fma(sum.re, t.re, -(sum.im * t.im)),
           three ? fma(sum.re, t.im, sum.im * t.re) : fma(sum.im, t.re, sum.re * t.im)};
    const auto reduced = [&](split<V> old, split<V> u) {
      split<V> next = {old.re + fma(-h.re, u.re, -(h.im * u.im)), fma(-u.re, h.im, fma(u.im, h.re, old.im))};
      // `next` is old - h·conj(u) already. For single double complex elements one part is formed
      // anew with other rounding: the real one with three vectors, the imaginary one with two.
      if constexpr (differs && three) next.re = old.re + fma(-h.im, u.im, -(u.re * h.re));
      if constexpr (differs && !three) next.im = fma(-u.re, h.im, old.im + h.re * u.im);
      return next;
    };
    // The element of u for x is 1, so h is subtracted as it is.
    store_split(x, split<V>{vx.re - h.re, vx.im - h.im});
    store_split(y, reduced(vy, a));
    if constexpr (three) store_split(z, reduced(vz, b));
  }
}

template <bool three, class T> static void reflect(int64_t n, T *x, T *y, T *z, const T *tau, const T *v, const T *w) {
  if (n < 1) return;
  // The factors are read once, before an element changes. That also keeps them within reach: in
  // the lambda below, v is the register that tells the width and hides the pointer.
  const T t = load<T>(tau), a = load<T>(v), b = three ? load<T>(w) : T{};
  each_register<real_of<T>>(0, n, [=](auto v, int64_t i) { reflect_some<three>(v, x + i, y + i, z + i, t, a, b); });
}

} // namespace zelk

// rot2 and rot3 take neighbouring elements whatever the increments say, so their vectors must lie
// without gaps. rot2 fills the places of z and w with x and v, which reflect<false> doesn't read
// there.
#define DEFINE(R, T, t)                                                                                                \
  void zelk_lapack_ps_avx2_##t##lartv ZELK_LARTV_ARGS(R, T) { zelk::rotate(n, x, incx, y, incy, c, s, incc); }         \
  void zelk_lapack_ps_avx2_##t##rot2 ZELK_ROT2_ARGS(T) {                                                               \
    (void)incx, (void)incy;                                                                                            \
    zelk::reflect<false>(*n, x, y, x, tau, v, v);                                                                      \
  }                                                                                                                    \
  void zelk_lapack_ps_avx2_##t##rot3 ZELK_ROT3_ARGS(T) {                                                               \
    (void)incx, (void)incy, (void)incz;                                                                                \
    zelk::reflect<true>(*n, x, y, z, tau, v, w);                                                                       \
  }
DEFINE(float, float, s)
DEFINE(double, double, d)
DEFINE(float, zelk_complex_float, c)
DEFINE(double, zelk_complex_double, z)
