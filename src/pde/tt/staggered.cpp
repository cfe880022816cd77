// Staggered transforms: n values at whole steps and n frequencies at half ones, or the reverse. A DFT with rotations on
// the side of the values.
//
// A sine transform is the cosine transform of the reversed line, every second of its results negated.
#include "pde/tt/line.h"
#include "simd/passes.h"

namespace zelk::pde {

// sin(pi j / 2n) from the tables: whole steps for even j, half ones for odd j.
template <class T> struct half_angles {
  const T *whole, *half;
  half_angles(const T *params, int64_t n) : whole(params + 1), half(params + n + 2) {}

  // From j on.
  template <class V> ZELK_INLINE V from(int64_t j) const {
    if constexpr (lanes<V> == 1) {
      return j % 2 ? half[j / 2] : whole[j];
    } else {
      const auto halves = load<reg<T, lanes<V> / 2>>(half + j / 2);
      const V twice = alternate(halves, halves), wholes = load<V>(whole + j);
      return j % 2 ? combine_parts(twice, wholes) : combine_parts(wholes, twice);
    }
  }
  // From j down.
  template <class V> ZELK_INLINE V down_from(int64_t j) const { return turned(from<V>(j - (lanes<V> - 1))); }
};

template <class T, bool sines> int64_t staggered(const line<T> &t) {
  const int64_t n = t.n, m = n / 2, middle = (n + 1) / 2;
  const half_angles<T> s(t.params, n);
  if (t.has_zeros(s.half)) return t.refuse_zeros();
  second_line<T> spectrum(n);
  if (!spectrum.data) return t.fail(DFT_NO_MEMORY);
  T *const x = spectrum.data, *const pairs = x - n % 2; // X(k) stands at pairs[2k]
  T *const f = t.f, *const first = sines ? f + n - 1 : f, *const last = sines ? f - 1 : f + n; // elements 0 and n
  constexpr T odd = sines ? -1 : 1;

  if (t.forward) {
    x[0] = *first;
    each_register<T>(1, middle, [&]<class V>(V, int64_t k) {
      const V a = s.template down_from<V>(n - k), b = s.template from<V>(k);
      const V u = sines ? load_back<V>(first - k) : load<V>(first + k);
      const V v = sines ? load<V>(last + k) : load_back<V>(last - k);
      store_pairs(pairs + 2 * k, a * u + b * v, b * u - a * v);
    });
    if (n % 2 == 0) x[1] = 2 * s.template from<T>(m) * (sines ? first[-m] : first[m]);
    if (const int64_t status = t.inverse_dft(x)) return status;
    each_register<T>(0, m, [&]<class V>(V, int64_t j) {
      store_pairs(f + 2 * j, load<V>(x + j), odd * load_back<V>(x + n - 1 - j));
    });
    if (n % 2) f[n - 1] = x[m];
    return 0;
  }

  each_register<T>(0, m, [&]<class V>(V, int64_t j) {
    const split<V> y = load_pairs<V>(f + 2 * j);
    store(x + j, y.re);
    store_back(x + n - 1 - j, odd * y.im);
  });
  if (n % 2) x[m] = f[n - 1];
  if (const int64_t status = t.dft(x)) return status;
  *first = 2 * x[0];
  each_register<T>(1, middle, [&]<class V>(V, int64_t k) {
    const V a = 2 * s.template down_from<V>(n - k), b = 2 * s.template from<V>(k);
    const split<V> y = load_pairs<V>(pairs + 2 * k);
    const V u = a * y.re + b * y.im, v = b * y.re - a * y.im;
    if constexpr (sines) {
      store_back(first - k, u);
      store(last + k, v);
    } else {
      store(first + k, u);
      store_back(last - k, v);
    }
  });
  if (n % 2 == 0) (sines ? first[-m] : first[m]) = 2 * s.template from<T>(m) * x[1];
  return 0;
}

template int64_t staggered<float, false>(const line<float> &);
template int64_t staggered<double, false>(const line<double> &);
template int64_t staggered<float, true>(const line<float> &);
template int64_t staggered<double, true>(const line<double> &);

} // namespace zelk::pde
