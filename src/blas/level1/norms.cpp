// Euclidean norms and sums of magnitudes.
#include "dense/vectors.h"
#include "rounding/orders.h"
#include "rounding/terms.h"
#include "rounding/vector_sum.h"
#include "zelk_avx2/level1.h"

namespace zelk {

// ---- norms: squares are added in a type whose range they cannot leave, so nothing is scaled ----

// Squares of single numbers, exact in double precision.
struct squares {
  const float *x;
  template <class V> ZELK_INLINE void operator()(plain_sum<V> &sum, int64_t i) const {
    V v = load_as<V>(x + i);
    sum.value = fma(v, v, sum.value);
  }
};

// Other increments, by their magnitude: one sum for the real parts and one for the imaginary ones, elements in order.
template <class Wide, class T> static Wide strided_squares(int64_t n, const T *x, int64_t incx) {
  const auto *real = anywhere(reinterpret_cast<const real_of<T> *>(x));
  const int64_t step = (incx < 0 ? -incx : incx) * parts<T>;
  Wide sum[2] = {};
  for (int64_t i = 0; i < n; ++i) {
    for (int p = 0; p < parts<T>; ++p) {
      Wide v = real[i * step + p];
      sum[p] += v * v;
    }
  }
  return sum[0] + sum[1];
}

// The order of a norm's elements is that of memory, so -1 is as good as 1.
static bool contiguous(int64_t incx) { return incx == 1 || incx == -1; }

template <class T> static float single_norm(int64_t n, const T *x, int64_t incx) {
  if (n <= 0) return 0;
  double sum =
      contiguous(incx)
          ? sum_in_halves<4, 1, plain_sum<reg<double>>>(n * parts<T>, squares{reinterpret_cast<const float *>(x)}).value
          : strided_squares<double>(n, x, incx);
  return float(__builtin_sqrt(sum));
}

// Not inlined, so that the compiler moves nothing of it past the change of the control word.
template <class T> static __attribute__((noinline)) double extended_norm(int64_t n, const T *x, int64_t incx) {
  const auto *real = anywhere(reinterpret_cast<const double *>(x));
  auto add = [real](plain_sum<long double> &sum, int64_t i) {
    long double v = real[i];
    sum.value += v * v;
  };
  long double sum = contiguous(incx) ? sum_in_halves<4, 1, plain_sum<long double>>(n * parts<T>, add).value
                                     : strided_squares<long double>(n, x, incx);
  return double(__builtin_sqrtl(sum));
}

// The x87 unit computes with its full significand for the duration of the call, whatever the caller has set.
template <class T> static double double_norm(int64_t n, const T *x, int64_t incx) {
  if (n <= 0) return 0;
  uint16_t saved, full;
  asm volatile("fnstcw %0" : "=m"(saved) : : "memory");
  full = saved | 0x300;
  asm volatile("fldcw %0" : : "m"(full) : "memory");
  double norm = extended_norm(n, x, incx);
  asm volatile("fldcw %0" : : "m"(saved) : "memory");
  return norm;
}

// ---- sums of magnitudes ----

template <class R> struct magnitudes {
  const R *x;
  template <class V> ZELK_INLINE void operator()(V &sum, int64_t i) const { sum += abs(load<V>(x + i)); }
  template <class V> ZELK_INLINE void part(V &sum, int64_t i, int64_t count) const {
    sum += abs(load_part<V>(x + i, count));
  }
};

template <class T> static real_of<T> asum(int64_t n, const T *x, int64_t incx) {
  using R = real_of<T>;
  if (n <= 0) return 0;
  if (incx == 1) return sum_in_runs<4, reg<R>>(n * parts<T>, magnitudes<R>{reinterpret_cast<const R *>(x)});
  const auto *first = anywhere(first_element(x, n, incx));
  if constexpr (is_complex<T>) {
    auto add = [=](R &sum, int64_t i, bool) {
      T v = first[i * incx];
      sum = (abs(v.re) + sum) + abs(v.im);
    };
    return sum_row<by_4>(0, n, one_at_a_time<R>(add));
  } else {
    auto add = [=](R &sum, int64_t i, bool) { sum = abs(R(first[i * incx])) + sum; };
    return sum_row<folded_by_8>(0, n, one_at_a_time<R>(add));
  }
}

} // namespace zelk

#define NORM(name, R, T, function)                                                                                     \
  R name ZELK_NORM_ARGS(T) { return zelk::function(*n, x, *incx); }
NORM(zelk_blas_avx2_xsnrm2, float, float, single_norm)
NORM(zelk_blas_avx2_xdnrm2, double, double, double_norm)
NORM(zelk_blas_avx2_xscnrm2, float, zelk_complex_float, single_norm)
NORM(zelk_blas_avx2_xdznrm2, double, zelk_complex_double, double_norm)
NORM(zelk_blas_avx2_xsasum, float, float, asum)
NORM(zelk_blas_avx2_xdasum, double, double, asum)
NORM(zelk_blas_avx2_xscasum, float, zelk_complex_float, asum)
NORM(zelk_blas_avx2_xdzasum, double, zelk_complex_double, asum)
