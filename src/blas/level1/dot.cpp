// Dot products. The order of summation depends on n and the increments alone.
#include "dense/vectors.h"
#include "rounding/vector_sum.h"
#include "zelk_avx2/level1.h"

namespace zelk {

// Products of two real vectors over T, formed and added in V's type.
template <class T> struct products {
  const T *x, *y;
  // Elements are widened before they are multiplied. The product of two floats has at most 48
  // significant bits and so is exact in double, apart from the rounding of the addition.
  template <class V> ZELK_INLINE void operator()(V &sum, int64_t i) const {
    sum = fma(load_as<V>(x + i), load_as<V>(y + i), sum);
  }
  // Unwraps the accumulator, so that the same functor serves sums that keep plain_sum and sums
  // over bare registers.
  template <class V> ZELK_INLINE void operator()(plain_sum<V> &sum, int64_t i) const { (*this)(sum.value, i); }
  // For a remainder shorter than a register: loads only count elements of each vector.
  template <class V> ZELK_INLINE void part(V &sum, int64_t i, int64_t count) const {
    sum = fma(load_part_as<V>(x + i, count), load_part_as<V>(y + i, count), sum);
  }
};

// The same one by one, with increments.
template <class T> struct strided_products {
  const T *x, *y;
  int64_t incx, incy;
  // Needs n of at least 1, which the callers check first. With n = 3 and incx = -2 the start moves
  // to x + 4, and i = 2 ends at x + 0.
  strided_products(int64_t n, const T *x, int64_t incx, const T *y, int64_t incy)
      : x(first_element(x, n, incx)), y(first_element(y, n, incy)), incx(incx), incy(incy) {}
  template <class A> ZELK_INLINE void operator()(A &sum, int64_t i) const {
    sum = fma(load_as<A>(x + i * incx), load_as<A>(y + i * incy), sum);
  }
  template <class A> ZELK_INLINE void operator()(plain_sum<A> &sum, int64_t i) const { (*this)(sum.value, i); }
};

template <class T> static T dot(int64_t n, const T *x, int64_t incx, const T *y, int64_t incy) {
  if (n <= 0) return 0;
  // Contiguous and strided vectors are added in different orders, so the same numbers may give
  // different last bits.
  if (incx == 1 && incy == 1) return sum_in_runs<4, reg<T>>(n, products<T>{x, y});
  return sum_in_halves<4, 1, plain_sum<T>>(n, strided_products<T>(n, x, incx, y, incy)).value;
}

// Single vectors, added in double precision.
static float dot_plus(int64_t n, float start, const float *x, int64_t incx, const float *y, int64_t incy) {
  if (n <= 0) return start;
  // The start value stays out of the summation and joins at the end, still in double, so the
  // result is rounded to float just once.
  double sum = incx == 1 && incy == 1 ? sum_in_runs<4, reg<double>>(n, products<float>{x, y})
                                      : sum_in_runs<4, double>(n, strided_products<float>(n, x, incx, y, incy));
  return static_cast<float>(sum + start);
}

// Two negative increments pair the same elements as two positive ones.
static void walk_forward(int64_t &incx, int64_t &incy) {
  // Increments of -1 and -1 become 1 and 1, which opens the contiguous path. With mixed signs the
  // pairs would change, so those stay.
  if (incx < 0 && incy < 0) {
    incx = -incx;
    incy = -incy;
  }
}

static double dot_in_double(int64_t n, const float *x, int64_t incx, const float *y, int64_t incy) {
  if (n <= 0) return 0;
  walk_forward(incx, incy);
  if (incx == 1 && incy == 1) return sum_in_halves<2, 1, plain_sum<reg<double>>>(n, products<float>{x, y}).value;
  return sum_in_halves<2, 1, plain_sum<double>>(n, strided_products<float>(n, x, incx, y, incy)).value;
}

enum class conjugation { none, first };

template <class T, conjugation conj>
static void complex_dot(T *result, int64_t n, const T *x, int64_t incx, const T *y, int64_t incy) {
  using R = real_of<T>;
  using element = reg<R, 2>;
  // Stays zero for n <= 0, so the result is written in that case, too.
  complex_sum<element> sum = {};
  walk_forward(incx, incy);
  if (n > 0 && incx == 1 && incy == 1) {
    const R *rx = reinterpret_cast<const R *>(x), *ry = reinterpret_cast<const R *>(y);
    // The index counts real numbers, two to an element, hence 2 * n.
    sum = sum_in_halves<2, 2, complex_sum<reg<R>>>(
        2 * n, [=]<class V>(complex_sum<V> &s, int64_t i) { s.add(load<V>(rx + i), load<V>(ry + i)); });
  } else if (n > 0) {
    x = first_element(x, n, incx);
    y = first_element(y, n, incy);
    sum = sum_in_halves<2, 2, complex_sum<element>>(2 * n, [=](complex_sum<element> &s, int64_t i) {
      // i still counts real numbers, so i / 2 is the element: i = 4 takes element 2 of each
      // vector.
      s.add(load<element>(x + i / 2 * incx), load<element>(y + i / 2 * incy));
    });
  }
  // Lane 0 of `crossed` holds re(y)·im(x), lane 1 im(y)·re(x).
  const element p = sum.straight, q = sum.crossed;
  // Conjugation only changes signs here, so both variants share the summation. For x = 1+2i and y
  // = 3+4i, p is {3, 8} and q is {6, 4}: conjugating x gives 11-2i, otherwise -5+10i.
  if constexpr (conj == conjugation::first)
    *anywhere(result) = T{p[0] + p[1], q[1] - q[0]};
  else
    *anywhere(result) = T{p[0] - p[1], q[0] + q[1]};
}

} // namespace zelk

float zelk_blas_avx2_xsdot ZELK_DOT_ARGS(float) { return zelk::dot(*n, x, *incx, y, *incy); }
double zelk_blas_avx2_xddot ZELK_DOT_ARGS(double) { return zelk::dot(*n, x, *incx, y, *incy); }
// Takes float vectors but returns the double sum without rounding it to float.
double zelk_blas_avx2_xdsdot ZELK_DOT_ARGS(float) { return zelk::dot_in_double(*n, x, *incx, y, *incy); }
float zelk_blas_avx2_xsdsdot(const int64_t *n, const float *sb, const float *x, const int64_t *incx, const float *y,
                             const int64_t *incy) {
  return zelk::dot_plus(*n, *sb, x, *incx, y, *incy);
}

#define COMPLEX_DOT(name, T, conj)                                                                                     \
  void name ZELK_COMPLEX_DOT_ARGS(T) { zelk::complex_dot<T, zelk::conjugation::conj>(result, *n, x, *incx, y, *incy); }
COMPLEX_DOT(zelk_blas_avx2_xcdotc, zelk_complex_float, first)
COMPLEX_DOT(zelk_blas_avx2_xcdotu, zelk_complex_float, none)
COMPLEX_DOT(zelk_blas_avx2_xzdotc, zelk_complex_double, first)
COMPLEX_DOT(zelk_blas_avx2_xzdotu, zelk_complex_double, none)
