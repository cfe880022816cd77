// Cosine transforms of type IV: n values at half steps, and as many half frequencies. They undo themselves but for a
// factor, so both directions are one.
//
// A sine transform is the cosine transform of the reversed line, every second of its results negated.
#include <cmath>
#include <numbers>

#include "pde/tt/line.h"

namespace zelk::pde {

// With n = 2N: pairs of an element from either end are N complex numbers, whose DFT is that of their parts, taken apart
// again. Element j changes places with N - 1 - j, and X(k) with X(N - k), so all is done in place.
template <class T, bool sines> static int64_t even_length(const line<T> &t) {
  T *const f = t.f;
  const int64_t n = t.n, half = n / 2;
  struct pair {
    T re, im;
  };
  auto rotated = [&](int64_t j, T front, T back) -> pair {
    if (sines) std::swap(front, back);
    if (j == 0) return {front, back};
    const T c = t.params[2 * j], s = t.params[2 * j + 1];
    return {front * c + back * s, back * c - front * s};
  };
  auto put = [&](int64_t j, pair x) { f[2 * j] = x.re, f[2 * j + 1] = x.im; };
  for (int64_t j = 0, k = half - 1; j <= k; ++j, --k) {
    const pair x = rotated(j, f[2 * j], f[2 * k + 1]), y = rotated(k, f[2 * k], f[2 * j + 1]);
    put(j, x);
    put(k, y);
  }
  if (const int64_t status = t.dft(f)) return status;

  const T *const quarter = t.params + n + 2;
  auto put_result = [&](int64_t k, T re, T im) { // twice the number k of the complex DFT
    const T a = quarter[n - 1 - 2 * k], b = quarter[2 * k], back = re * b - im * a;
    f[2 * k] = re * a + im * b;
    f[n - 1 - 2 * k] = sines ? -back : back;
  };
  T held = f[n - 1]; // the imaginary part of X(l) below, whose place is taken by then
  put_result(0, f[0] + f[1], f[0] - f[1]);
  for (int64_t k = 1, l = half - 1; k <= l; ++k, --l) {
    const pair x = {f[2 * k], k < l ? f[2 * k + 1] : held}, y = {f[2 * l], held};
    const T c = t.params[4 * k], s = t.params[4 * k + 1];
    const T sum_re = x.re + y.re, sum_im = x.im - y.im, re = x.re - y.re, im = x.im + y.im;
    const T other_re = re * c - im * s, other_im = re * s + im * c;
    held = f[2 * l - 1];
    put_result(k, sum_re - other_im, sum_im + other_re);
    if (k < l) put_result(l, sum_re + other_im, other_re - sum_im);
  }
  return 0;
}

// With odd n: of m = 2j + 1, -m, m + 4n and 4n - m one is 1 modulo 8. Cosines agree for all four, but for the sign of
// the last two, and of two such numbers the product is one modulo 8 again: the transform is a DFT whose elements have
// changed places. Both places move by constant steps along every fourth element.
template <class T, bool sines> static int64_t odd_length(const line<T> &t) {
  const int64_t n = t.n, eighth = (1 + n * (8 - n % 8)) / 8; // of 1, modulo n
  const work<T> room = obtain<T>(n);
  if (!room) return t.fail(DFT_NO_MEMORY);
  T *const x = room.get();
  auto wrapped = [n](int64_t place) { return place < 0 ? place + n : place >= n ? place - n : place; };
  auto each_class = [&](auto body) {
    for (int64_t first = 0; first < std::min<int64_t>(4, n); ++first) {
      const bool back = first % 2;
      const int64_t m = (2 * first + 1) % n;
      body(first, wrapped(back ? n - m : m), back ? -1 : 1, first == 1 || first == 2);
    }
  };
  each_class([&](int64_t first, int64_t place, int64_t direction, bool negative) {
    const int64_t step = direction * (8 % n);
    for (int64_t j = first; j < n; j += 4, place = wrapped(place + step)) {
      const T value = t.f[sines ? n - 1 - j : j];
      x[place] = negative ? -value : value;
    }
  });
  if (const int64_t status = t.dft(x)) return status;
  const T root = T(std::numbers::sqrt2); // twice the cosine and sine of pi n / 4, but for their signs
  const T cosine = n % 8 == 1 || n % 8 == 7 ? root : -root, sine = n % 8 < 4 ? root : -root;
  each_class([&](int64_t first, int64_t place, int64_t step, bool negative) {
    const bool turned = negative != (sines && first % 2);
    const T c = turned ? -cosine : cosine, s = turned ? -sine : sine;
    place = place * eighth % n;
    for (int64_t k = first; k < n; k += 4, place = wrapped(place + step)) {
      const int64_t low = std::min(place, n - place); // the spectrum's other half is its mirror image
      t.f[k] = place == 0 ? c * x[0] : c * x[2 * low - 1] + (low == place ? s : -s) * x[2 * low];
    }
  });
  return 0;
}

template <class T, bool sines> int64_t quarter_wave(const line<T> &t) {
  if (t.has_zeros(t.params + 2 * t.n + 2)) return t.refuse_zeros();
  return t.n % 2 ? odd_length<T, sines>(t) : even_length<T, sines>(t);
}

template int64_t quarter_wave<float, false>(const line<float> &);
template int64_t quarter_wave<double, false>(const line<double> &);
template int64_t quarter_wave<float, true>(const line<float> &);
template int64_t quarter_wave<double, true>(const line<double> &);

} // namespace zelk::pde
