// Real blocks of size 2 and 3 times their part of x, in registers: a number at a time, or, where all rows of a block
// join their products in the same way, four at a time.
#pragma once

#include "simd/unrolled.h"
#include "sparse/blocks/small_orders.h"

namespace zelk::ZELK_WIDTH {

// ---- a number at a time ----

// The products with columns `begin` to end - 1 join a sum. entry(c) is what column c holds.
template <row_order how, int begin, int end, class W, class Entry>
ZELK_INLINE W add_products(W sum, const Entry &entry, const W *x) {
  constexpr int first = how.first > begin && how.first < end ? how.first : begin;
  constexpr bool last_alone = how.how == joining::last_first || how.how == joining::last_rounded;
  constexpr bool apart = last_alone || how.how == joining::apart;
  W part;
  if constexpr (apart)
    part = entry(first) * x[first];
  else if constexpr (how.how == joining::rounded)
    part = sum + entry(first) * x[first];
  else
    part = fma(entry(first), x[first], sum);
  unrolled<end - begin - last_alone>([&]<int i>() __attribute__((always_inline)) {
    constexpr int c = begin + i;
    if constexpr (c == first)
      return;
    else if constexpr (how.how == joining::rounded)
      part = part + entry(c) * x[c];
    else
      part = fma(entry(c), x[c], part);
  });
  if constexpr (how.how == joining::last_first) return (sum + entry(end - 1) * x[end - 1]) + part;
  if constexpr (how.how == joining::last_rounded) part = part + entry(end - 1) * x[end - 1];
  return apart ? sum + part : part;
}

template <int n, class T> struct small_vector {
  T at[n];

  template <class Element> static ZELK_INLINE small_vector of(const Element &element) {
    if constexpr (n == 2)
      return {{T(element(0)), T(element(1))}};
    else
      return {{T(element(0)), T(element(1)), T(element(2))}};
  }
  static ZELK_INLINE small_vector from(const T *x) {
    return of([=](int r) { return load<T>(x + r); });
  }
  ZELK_INLINE void put(T *y) const {
    unrolled<n>([&]<int r>() __attribute__((always_inline)) { store(y + r, at[r]); });
  }
  ZELK_INLINE void add(const small_vector &other) {
    *this = of([&](int r) { return at[r] + other.at[r]; });
  }
  ZELK_INLINE bool is_zero() const { return at[0] == 0 && at[1] == 0 && at[n - 1] == 0; }
};

// Adds a block's product with x, computed in W. With `dots` the products of an element lie in a line of the block.
template <block_order order, bool dots, class W, int n, class T, class X>
ZELK_INLINE void add_block_in(small_vector<n, T> &sums, const T *block, const X *x) {
  const W wide[3] = {load<X>(x), load<X>(x + 1), load<X>(x + n - 1)};
  unrolled<n>([&]<int r>() __attribute__((always_inline)) {
    const auto entry = [=](int c) -> W { return load<T>(block + (dots ? r * n + c : c * n + r)); };
    sums.at[r] = T(add_products<order.rows[r], 0, n>(W(sums.at[r]), entry, wide));
  });
}
template <block_order order, bool dots, int n, class T>
ZELK_INLINE void add_block(small_vector<n, T> &sums, const T *block, const T *x) {
  add_block_in<order, dots, T>(sums, block, x);
}

// ---- four at a time ----

template <class T> using quad = reg<T, 4>;

// x[0], x[1], x[0], x[1]
template <class T> ZELK_INLINE quad<T> load_pair(const T *x) {
  if constexpr (sizeof(T) == 4)
    return quad<T>(broadcast<reg<double, 2>>(load<double>(x)));
  else
    return join(load<reg<T, 2>>(x), load<reg<T, 2>>(x));
}

// Behind the n elements lies anything.
template <int n, class T> struct packed_vector {
  quad<T> at;

  static ZELK_INLINE packed_vector from(const T *x) {
    if constexpr (n == 2) return {load_pair(x)};
    return {pick_lanes<4, [](int i) { return i == 2 ? 4 : i; }>(load_pair(x), broadcast<quad<T>>(load<T>(x + 2)))};
  }
  ZELK_INLINE void put(T *y) const {
    store(y, low_half(at));
    if constexpr (n == 3) store(y + 2, T(at[2]));
  }
  ZELK_INLINE void add(const packed_vector &other) { at = at + other.at; }
};

// A block of size 2 is one register. One of size 3 is three, a line each: the last in lanes 1 to 3, for nothing may be
// read behind it.
template <int n, class T> struct packed_block {
  static constexpr int parts = n == 2 ? 1 : 3;
  quad<T> part[parts];

  static ZELK_INLINE packed_block from(const T *block) {
    if constexpr (n == 2)
      return {{load<quad<T>>(block)}};
    else
      return {{load<quad<T>>(block), load<quad<T>>(block + 3), load<quad<T>>(block + 5)}};
  }
  static constexpr int lane(int line, int i) { return n == 2 ? 2 * line + i : i + (line == 2); }

  // What each row joins in a step of its order.
  template <block_order order, bool dots, int step> ZELK_INLINE quad<T> pick() const {
    constexpr auto lane_of = [](int r) {
      const int column = order.rows[r].column_at(step);
      return dots ? lane(r, column) : lane(column, r);
    };
    constexpr int a = lane_of(0), b = lane_of(1), c = lane_of(n - 1);
    if constexpr (n == 2) {
      return pick_lanes<4, [](int i) { return i % 2 ? b : a; }>(part[0], part[0]);
    } else if constexpr (!dots) {
      return step < 2 ? part[step] : pick_lanes<4, [](int i) { return (i + 1) % 4; }>(part[step], part[step]);
    } else {
      const quad<T> two = pick_lanes<4, [](int i) { return i == 0 ? a : 4 + b; }>(part[0], part[1]);
      return pick_lanes<4, [](int i) { return i == 2 ? 4 + c : i; }>(two, part[2]);
    }
  }
};

// Whether this way is possible and the shorter one.
template <class T> constexpr bool can_pack(int n, const block_order &order, bool dots) {
  bool in_order = true;
  for (int r = 0; r < n; ++r) {
    if (order.rows[r].how != order.rows[0].how) return false;
    in_order &= order.rows[r].first == 0;
  }
  if (!dots) return in_order;
  return order.rows[0].how == joining::rounded && (n == 2 || sizeof(T) == 4);
}

template <block_order order, bool dots, int n, class T>
ZELK_INLINE void add_block(packed_vector<n, T> &sums, const T *block, const T *x) {
  constexpr joining how = order.rows[0].how;
  auto b = packed_block<n, T>::from(block);
  if constexpr (how == joining::rounded) { // all products at once, as they lie
    const quad<T> xs = packed_vector<n, T>::from(x).at;
    unrolled<b.parts>([&]<int j>() __attribute__((always_inline)) {
      if constexpr (n == 2)
        b.part[j] = b.part[j] * pick_lanes<4, [](int i) { return dots ? i % 2 : i / 2; }>(xs, xs);
      else if constexpr (dots)
        b.part[j] = b.part[j] * pick_lanes<4, [](int i) { return j < 2 ? i : (i + 3) % 4; }>(xs, xs);
      else
        b.part[j] = b.part[j] * broadcast<quad<T>>(load<T>(x + j));
    });
    unrolled<n>([&]<int k>() __attribute__((always_inline)) { sums.at = sums.at + b.template pick<order, dots, k>(); });
  } else {
    quad<T> entries[n], xs[n];
    unrolled<n>([&]<int k>() __attribute__((always_inline)) {
      entries[k] = b.template pick<order, dots, k>();
      xs[k] = broadcast<quad<T>>(load<T>(x + k));
    });
    const auto entry = [&](int k) { return entries[k]; };
    sums.at = add_products<row_order{how}, 0, n>(sums.at, entry, xs);
  }
}

} // namespace zelk::ZELK_WIDTH
