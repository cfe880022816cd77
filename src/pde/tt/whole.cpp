// Sine and cosine transforms over whole steps: a fold, a DFT, and running sums over its spectrum. In place, and the
// same forward and backward.
#include "pde/tt/line.h"
#include "simd/passes.h"

namespace zelk::pde {

// Elements k and n - k change places where k reaches the middle: a register must stay on its side of it.
static int64_t before_middle(int64_t n) { return (n + 1) / 2; }

template <class T> int64_t sine(const line<T> &t) {
  T *const f = t.f;
  const int64_t n = t.n, m = n / 2;
  f[0] = 0;
  each_register<T>(1, before_middle(n), [&]<class V>(V, int64_t k) {
    const V a = load<V>(f + k), b = load_back<V>(f + n - k), s = load<V>(t.params + 1 + k);
    const V sum = 2 * s * (a + b), difference = a - b;
    store(f + k, sum + difference);
    store_back(f + n - k, sum - difference);
  });
  if (n % 2 == 0) f[m] *= 4 * t.params[1 + m];
  if (const int64_t status = t.dft(f)) return status;

  // Real parts add up, from half of X(0) on, and change places with the imaginary ones.
  running_sum<T> sum(T(0.5) * f[0]);
  T *const pairs = f - n % 2; // X(k) stands at pairs[2k]
  f[0] = 0;
  if (n % 2 == 0) f[1] = sum.value();
  each_register<T>(1, before_middle(n), [&]<class V>(V, int64_t k) {
    const split<V> x = load_pairs<V>(pairs + 2 * k);
    const V sums = sum.add(x.re);
    if (n % 2)
      store_pairs(pairs + 2 * k, sums - x.re, -x.im);
    else
      store_pairs(pairs + 2 * k, -x.im, sums);
  });
  return 0;
}

template <class T> int64_t cosine(const line<T> &t) {
  T *const f = t.f;
  const int64_t n = t.n, m = n / 2;
  T sum = f[0] - f[n]; // what becomes the first odd result
  reg<T> sums = {};
  f[0] += f[n];
  each_register<T>(1, before_middle(n), [&]<class V>(V, int64_t k) {
    const V a = load<V>(f + k), b = load_back<V>(f + n - k), difference = 2 * (a - b);
    const split<V> table = load_pairs<V>(t.params + 2 * k);
    store(f + k, (a + b) - difference * table.im);
    store_back(f + n - k, (a + b) + difference * table.im);
    if constexpr (lanes<V> == 1)
      sum += difference * table.re;
    else
      sums += difference * table.re;
  });
  sum += add_up(sums)[lanes<reg<T>> - 1];
  if (n % 2 == 0) f[m] *= 2;
  if (const int64_t status = t.dft(f)) return status;

  // Imaginary parts are taken off one after another. With odd n results move up by one.
  running_sum<T> rest(sum);
  T *const pairs = f - n % 2;
  if (n % 2 == 0) {
    f[n] = f[1];
    f[1] = sum;
  }
  each_register<T>(1, before_middle(n), [&]<class V>(V, int64_t k) {
    const split<V> x = load_pairs<V>(pairs + 2 * k);
    const V sums = rest.add(-x.im);
    if (n % 2)
      store_pairs(pairs + 2 * k, sums + x.im, x.re);
    else
      store_pairs(pairs + 2 * k, x.re, sums);
  });
  if (n % 2) f[n] = rest.value();
  return 0;
}

template int64_t sine(const line<float> &);
template int64_t sine(const line<double> &);
template int64_t cosine(const line<float> &);
template int64_t cosine(const line<double> &);

} // namespace zelk::pde
