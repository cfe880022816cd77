// Cosine transforms of type IV: n values at half steps, and as many half frequencies. They undo themselves but for a
// factor, so both directions are one.
//
// A sine transform is the cosine transform of the reversed line, every second of its results negated.
#include <numbers>

#include "pde/tt/line.h"
#include "simd/passes.h"

namespace zelk::pde {

// Every second pair from p on.
template <class V, class T> static ZELK_INLINE split<V> load_second_parts(const T *p) {
  constexpr int w = lanes<V>;
  if constexpr (w == 1) {
    return {p[0], p[1]};
  } else {
    auto second = [](const T *from) {
      return pick_lanes<w, [](int i) { return i / 2 * 4 + i % 2; }>(load<V>(from), load<V>(from + w));
    };
    const V a = second(p), b = second(p + 2 * w);
    return {real_parts(a, b), imaginary_parts(a, b)};
  }
}

// The elements one place before those of `next`: the first is the last one of `before`.
template <class V> static ZELK_INLINE V delay(V before, V next) {
  constexpr int w = lanes<V>;
  return pick_lanes<w, [](int i) { return i ? w + parts_order<V>(parts_order<V>(i) - 1) : w - 1; }>(before, next);
}

// (front + i back) (c - i s)
template <class V> static ZELK_INLINE split<V> rotate(V front, V back, split<V> table) {
  return {front * table.re + back * table.im, back * table.re - front * table.im};
}

// With n = 2N: pairs of an element from either end are N complex numbers, whose DFT is that of their parts, taken apart
// again. Element j changes places with N - 1 - j, and X(k) with X(N - k), so all is done in place.
template <class T, bool sines> static int64_t even_length(const line<T> &t) {
  T *const f = t.f;
  const int64_t n = t.n, half = n / 2;
  const T *const table = t.params, *const quarter = t.params + n + 2;

  auto rotate_both = [&]<class V>(V, int64_t j, split<V> own) {
    const int64_t last = half - j - lanes<V>; // the other side's lowest element
    const split<V> x = load_split<V>(f + 2 * j), y = load_split<V>(f + 2 * last),
                   other = load_split<V>(table + 2 * last);
    const V even = turned(y.re), odd = turned(y.im);
    const split<V> front = sines ? rotate(odd, x.re, own) : rotate(x.re, odd, own);
    const split<V> from_back = {turned(other.re), turned(other.im)};
    const split<V> back = sines ? rotate(x.im, even, from_back) : rotate(even, x.im, from_back);
    store_split(f + 2 * j, split<V>{front.re, front.im});
    store_split(f + 2 * last, split<V>{turned(back.re), turned(back.im)});
  };
  if (half > 1) rotate_both(T{}, 0, {1, 0});
  each_register<T>(1, half / 2, [&]<class V>(V v, int64_t j) { rotate_both(v, j, load_split<V>(table + 2 * j)); });
  if (half % 2) {
    T *const p = f + half - 1;
    const split<T> own = half > 1 ? split<T>{table[half - 1], table[half]} : split<T>{1, 0};
    const split<T> x = sines ? rotate(p[1], p[0], own) : rotate(p[0], p[1], own);
    p[0] = x.re;
    p[1] = x.im;
  }
  if (const int64_t status = t.dft(f)) return status;

  // Number k of the complex DFT, twice, gives elements 2k and n - 1 - 2k.
  auto front_of = [](auto x, auto a, auto b) { return x.re * a + x.im * b; };
  auto back_of = [](auto x, auto a, auto b) {
    const auto value = x.re * b - x.im * a;
    return sines ? -value : value;
  };
  // Imaginary parts of X(N - k) and on are taken with the pair before theirs: by then their own has its results.
  reg<T> held = broadcast<reg<T>>(f[n - 1]);
  constexpr int top = lanes<reg<T>> - 1;
  const split<T> lowest = {f[0] + f[1], f[0] - f[1]};
  f[0] = front_of(lowest, quarter[n - 1], quarter[0]);
  f[n - 1] = back_of(lowest, quarter[n - 1], quarter[0]);
  each_register<T>(1, (half + 1) / 2, [&]<class V>(V, int64_t k) {
    const int64_t last = half - k - lanes<V> + 1;
    const split<V> x = load_split<V>(f + 2 * k), early = load_split<V>(f + 2 * last - 1);
    split<V> y = {turned(early.im), V{}};
    if constexpr (lanes<V> == 1) {
      y.im = held[top];
      held = broadcast<reg<T>>(early.re);
    } else {
      const V next = turned(early.re);
      y.im = delay(held, next);
      held = next;
    }
    const split<V> e = load_second_parts<V>(table + 4 * k);
    const V sum_re = x.re + y.re, sum_im = x.im - y.im, re = x.re - y.re, im = x.im + y.im;
    const V other_re = re * e.re - im * e.im, other_im = re * e.im + im * e.re;
    const split<V> low = {sum_re - other_im, sum_im + other_re}, high = {sum_re + other_im, other_re - sum_im};
    // sines 2k - 1 and 2k, and n - 1 - 2k and n - 2k
    const split<V> q = load_split<V>(quarter + 2 * k - 1), r = load_split<V>(quarter + 2 * last - 1);
    const V far_odd = turned(r.re), far_even = turned(r.im);
    store_split(f + 2 * k - 1, split<V>{back_of(high, q.re, far_even), front_of(low, far_odd, q.im)});
    store_split(f + 2 * last - 1,
                split<V>{turned(back_of(low, far_odd, q.im)), turned(front_of(high, q.re, far_even))});
  });
  if (half % 2 == 0) { // X(N / 2), which is its own partner
    const split<T> x = {2 * f[half], -2 * held[top]};
    f[half] = front_of(x, quarter[half - 1], quarter[half]);
    f[half - 1] = back_of(x, quarter[half - 1], quarter[half]);
  }
  return 0;
}

// With odd n: of m = 2j + 1, -m, m + 4n and 4n - m one is 1 modulo 8. Cosines agree for all four, but for the sign of
// the last two, and of two such numbers the product is one modulo 8 again: the transform is a DFT whose elements have
// changed places. Both places move by constant steps along every fourth element, from four starts at once.
struct moving_places {
  int64_t n, at[4], step[4];
  ZELK_INLINE int64_t next(int i) {
    const int64_t place = at[i], moved = place + step[i];
    at[i] = moved < 0 ? moved + n : moved >= n ? moved - n : moved;
    return place;
  }
};

// Runs body(j, j % 4) for all elements.
template <class Body> static ZELK_INLINE void by_fours(int64_t n, const Body &body) {
  int64_t j = 0;
  for (; j + 4 <= n; j += 4) {
    body(j, 0);
    body(j + 1, 1);
    body(j + 2, 2);
    body(j + 3, 3);
  }
  for (int i = 0; j < n; ++j, ++i) body(j, i);
}

template <class T, bool sines> static int64_t odd_length(const line<T> &t) {
  const int64_t n = t.n, eighth = (1 + n * (8 - n % 8)) / 8; // of 1, modulo n
  second_line<T> room(n);
  if (!room.data) return t.fail(DFT_NO_MEMORY);
  T *const x = room.data, *const f = t.f;
  moving_places values = {n, {}, {}}, frequencies = {n, {}, {}};
  for (int i = 0; i < 4; ++i) {
    const int64_t m = (2 * i + 1) % n, direction = i % 2 ? -1 : 1;
    values.at[i] = i % 2 ? (n - m) % n : m;
    values.step[i] = direction * (8 % n);
    frequencies.at[i] = values.at[i] * eighth % n;
    frequencies.step[i] = direction;
  }
  const T signs[] = {1, -1, -1, 1};
  by_fours(n, [&](int64_t j, int i) { x[values.next(i)] = signs[i] * f[sines ? n - 1 - j : j]; });
  if (const int64_t status = t.dft(x)) return status;
  const T root = T(std::numbers::sqrt2); // twice the cosine and sine of pi n / 4, but for their signs
  const T cosine = n % 8 == 1 || n % 8 == 7 ? root : -root, sine = n % 8 < 4 ? root : -root;
  by_fours(n, [&](int64_t k, int i) {
    const int64_t place = frequencies.next(i), mirrored = n - place;
    const bool upper = place > mirrored; // the spectrum's other half is its mirror image
    const int64_t low = upper ? mirrored : place;
    const T value = place ? cosine * x[2 * low - 1] + (upper ? -sine : sine) * x[2 * low] : cosine * x[0];
    f[k] = (sines && i % 2 ? -signs[i] : signs[i]) * value;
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
