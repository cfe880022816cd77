// Registers for passes over a line from both ends, and over the pairs of a spectrum.
#pragma once

#include "simd/element_register.h"
#include "simd/split.h"

namespace zelk {

// The last lane first.
template <class V> ZELK_INLINE V turned(V v) {
  constexpr int w = lanes<V>;
  if constexpr (w == 1)
    return v;
  else
    return pick_lanes<w, [](int i) { return w - 1 - i; }>(v, v);
}

// p[0], p[-1] ...
template <class V, class T> ZELK_INLINE V load_back(const T *p) { return turned(load<V>(p - (lanes<V> - 1))); }
template <class V, class T> ZELK_INLINE void store_back(T *p, V v) { store(p - (lanes<V> - 1), turned(v)); }

// The even elements from p on, and the odd ones. load_split() spares steps where their order doesn't matter; turning a
// register leaves that order as it is.
template <class V, class T> ZELK_INLINE split<V> load_pairs(const T *p) {
  constexpr int w = lanes<V>;
  const V a = load<V>(p), b = load<V>(p + w);
  if constexpr (w == 1)
    return {a, b};
  else
    return {pick_lanes<w, [](int i) { return 2 * i; }>(a, b), pick_lanes<w, [](int i) { return 2 * i + 1; }>(a, b)};
}
template <class V, class T> ZELK_INLINE void store_pairs(T *p, V even, V odd) {
  constexpr int w = lanes<V>;
  if constexpr (w == 1) {
    p[0] = even;
    p[1] = odd;
  } else {
    store(p, pick_lanes<w, [](int i) { return i % 2 * w + i / 2; }>(even, odd));
    store(p + w, pick_lanes<w, [](int i) { return i % 2 * w + w / 2 + i / 2; }>(even, odd));
  }
}

// The sums of lanes up to each: v[0], v[0] + v[1] ...
template <class V> ZELK_INLINE V add_up(V v) {
  constexpr int w = lanes<V>;
  const V zeros = {};
  v += pick_lanes<w, [](int i) { return i < 1 ? w + i : i - 1; }>(v, zeros);
  if constexpr (w > 2) v += pick_lanes<w, [](int i) { return i < 2 ? w + i : i - 2; }>(v, zeros);
  if constexpr (w > 4) v += pick_lanes<w, [](int i) { return i < 4 ? w + i : i - 4; }>(v, zeros);
  return v;
}

// A sum that grows along a line. It stands in all lanes, so that a register's own sums don't wait for the last one's.
template <class T> struct running_sum {
  reg<T> so_far;
  explicit running_sum(T start) : so_far(broadcast<reg<T>>(start)) {}
  T value() const { return so_far[0]; }
  // The sums up to each element, itself included.
  ZELK_INLINE reg<T> add(reg<T> v) {
    const reg<T> own = add_up(v), sums = so_far + own;
    so_far += pick_lanes<lanes<reg<T>>, [](int) { return lanes<reg<T>> - 1; }>(own, own);
    return sums;
  }
  ZELK_INLINE T add(T x) {
    so_far += x;
    return so_far[0];
  }
};

// A pass goes through the elements by each_register(), which has it run for numbers and for registers of them.

} // namespace zelk
