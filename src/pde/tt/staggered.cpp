// Staggered transforms: n values at whole steps and n frequencies at half ones, or the reverse. A DFT with rotations on
// the side of the values.
//
// A sine transform is the cosine transform of the reversed line, every second of its results negated.
#include "pde/tt/line.h"

namespace zelk::pde {

// sin(pi j / 2n) from the tables: whole steps for even j, half ones for odd j.
template <class T> struct half_angles {
  const T *whole, *half;
  half_angles(const T *params, int64_t n) : whole(params + 1), half(params + n + 2) {}
  T operator[](int64_t j) const { return j % 2 ? half[j / 2] : whole[j]; }
};

template <class T, bool sines> int64_t staggered(const line<T> &t) {
  const int64_t n = t.n, m = n / 2;
  const half_angles<T> s(t.params, n);
  if (t.has_zeros(s.half)) return t.refuse_zeros();
  const work<T> spectrum = obtain<T>(n);
  if (!spectrum) return t.fail(DFT_NO_MEMORY);
  T *const x = spectrum.get(), *const pairs = x - n % 2; // X(k) stands at pairs[2k]
  auto value = [&](int64_t j) -> T & { return t.f[sines ? n - 1 - j : j]; };
  constexpr T odd = sines ? -1 : 1;

  if (t.forward) {
    x[0] = value(0);
    for (int64_t k = 1; 2 * k < n; ++k) {
      const T a = s[n - k], b = s[k], u = value(k), v = value(n - k);
      pairs[2 * k] = a * u + b * v;
      pairs[2 * k + 1] = b * u - a * v;
    }
    if (n % 2 == 0) x[1] = 2 * s[m] * value(m);
    if (const int64_t status = t.inverse_dft(x)) return status;
    for (int64_t j = 0; j < m; ++j) {
      t.f[2 * j] = x[j];
      t.f[2 * j + 1] = odd * x[n - 1 - j];
    }
    if (n % 2) t.f[n - 1] = x[m];
    return 0;
  }

  for (int64_t j = 0; j < m; ++j) {
    x[j] = t.f[2 * j];
    x[n - 1 - j] = odd * t.f[2 * j + 1];
  }
  if (n % 2) x[m] = t.f[n - 1];
  if (const int64_t status = t.dft(x)) return status;
  value(0) = 2 * x[0];
  for (int64_t k = 1; 2 * k < n; ++k) {
    const T a = 2 * s[n - k], b = 2 * s[k], re = pairs[2 * k], im = pairs[2 * k + 1];
    value(k) = a * re + b * im;
    value(n - k) = b * re - a * im;
  }
  if (n % 2 == 0) value(m) = 2 * s[m] * x[1];
  return 0;
}

template int64_t staggered<float, false>(const line<float> &);
template int64_t staggered<double, false>(const line<double> &);
template int64_t staggered<float, true>(const line<float> &);
template int64_t staggered<double, true>(const line<double> &);

} // namespace zelk::pde
