// Sine and cosine transforms over whole steps: a fold, a DFT, and running sums over its spectrum. In place, and the
// same forward and backward.
#include "pde/tt/line.h"

namespace zelk::pde {

template <class T> int64_t sine(const line<T> &t) {
  T *const f = t.f;
  const int64_t n = t.n, m = n / 2;
  f[0] = 0;
  for (int64_t k = 1; k <= m; ++k) {
    const T a = f[k], b = f[n - k], sum = 2 * t.params[1 + k] * (a + b);
    f[k] = sum + (a - b);
    f[n - k] = sum - (a - b);
  }
  if (const int64_t status = t.dft(f)) return status;
  double sum = 0.5 * double(f[0]); // half of X(0), and the real parts so far
  f[0] = 0;
  if (n % 2) {
    for (int64_t k = 1; k <= m; ++k) {
      const T real = f[2 * k - 1];
      f[2 * k - 1] = T(sum);
      f[2 * k] = -f[2 * k];
      sum += double(real);
    }
  } else {
    f[1] = T(sum);
    for (int64_t k = 1; k < m; ++k) {
      sum += double(f[2 * k]);
      f[2 * k] = -f[2 * k + 1];
      f[2 * k + 1] = T(sum);
    }
  }
  return 0;
}

template <class T> int64_t cosine(const line<T> &t) {
  T *const f = t.f;
  const int64_t n = t.n, m = n / 2;
  double sum = double(f[0]) - double(f[n]); // what becomes the first odd result
  f[0] += f[n];
  for (int64_t k = 1; k <= m; ++k) {
    const T a = f[k], b = f[n - k], difference = 2 * (a - b);
    f[k] = (a + b) - difference * t.params[2 * k + 1];
    f[n - k] = (a + b) + difference * t.params[2 * k + 1];
    sum += double(difference * t.params[2 * k]);
  }
  if (const int64_t status = t.dft(f)) return status;
  if (n % 2) {
    T last = T(sum); // results move up by one
    for (int64_t k = 1; k <= m; ++k) {
      const T real = f[2 * k - 1];
      sum -= double(f[2 * k]);
      f[2 * k - 1] = last;
      f[2 * k] = real;
      last = T(sum);
    }
    f[n] = last;
  } else {
    f[n] = f[1];
    f[1] = T(sum);
    for (int64_t k = 1; k < m; ++k) {
      sum -= double(f[2 * k + 1]);
      f[2 * k + 1] = T(sum);
    }
  }
  return 0;
}

template int64_t sine(const line<float> &);
template int64_t sine(const line<double> &);
template int64_t cosine(const line<float> &);
template int64_t cosine(const line<double> &);

} // namespace zelk::pde
