// Real blocks of size 2 and 3 in registers of four numbers. This serves orders in which all rows join their products in
// the same way: everything happens to all elements of a sum at once.
#pragma once

#include "simd/unrolled.h"
#include "sparse/blocks/small_orders.h"

namespace zelk::ZELK_WIDTH {

// ---- single numbers ----

// The products with columns `begin` to end - 1 join a sum. entry(c) is what column c holds.
template <row_order how, int begin, int end, class W, class Entry>
ZELK_INLINE W add_products(W sum, const Entry &entry, const W *x) {
  constexpr int first = how.first > begin && how.first < end ? how.first : begin;
  constexpr bool last_alone = how.how == joining::last_first || how.how == joining::last_rounded;
  constexpr bool meet = last_alone || how.how == joining::apart;
  W part;
  if constexpr (meet)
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
  return meet ? sum + part : part;
}

template <int n, class T> struct small_vector {
  T at[n];

  static ZELK_INLINE small_vector from(const T *x) {
    small_vector v;
    unrolled<n>([&]<int r>() __attribute__((always_inline)) { v.at[r] = load<T>(x + r); });
    return v;
  }
  ZELK_INLINE void put(T *y) const {
    unrolled<n>([&]<int r>() __attribute__((always_inline)) { store(y + r, at[r]); });
  }
  ZELK_INLINE void add(const small_vector &other) {
    unrolled<n>([&]<int r>() __attribute__((always_inline)) { at[r] = at[r] + other.at[r]; });
  }
  ZELK_INLINE bool is_zero() const {
    return std::ranges::all_of(at, [](T x) { return x == 0; });
  }
};

// ---- four at a time ----

template <class T> using quad = reg<T, 4>;

// x[0], x[1], x[0], x[1]
template <class T> ZELK_INLINE quad<T> load_pair(const T *x) {
  if constexpr (sizeof(T) == 4)
    return quad<T>(broadcast<reg<double, 2>>(load<double>(x)));
  else
    return join(load<reg<T, 2>>(x), load<reg<T, 2>>(x));
}

// The elements of a part of x or y. Behind them lies anything.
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
  ZELK_INLINE bool is_zero() const { return at[0] == 0 && at[1] == 0 && (n == 2 || at[2] == 0); }
};

// A block of size 2 is one register, one of size 3 is three: a line each, the last in lanes 1 to 3.
template <int n> constexpr int lane_in_part(int line, int i) { return n == 2 ? 2 * line + i : i + (line == 2); }

template <int n, class T> struct packed_block {
  static constexpr int parts = n == 2 ? 1 : 3;
  quad<T> part[parts];

  static ZELK_INLINE packed_block from(const T *block) {
    if constexpr (n == 2)
      return {{load<quad<T>>(block)}};
    else
      return {{load<quad<T>>(block), load<quad<T>>(block + 3), load<quad<T>>(block + 5)}};
  }

  // What each row joins in step k. With `dots` its products lie in a line.
  template <block_order order, bool dots, int k> ZELK_INLINE quad<T> step() const {
    constexpr auto lane = [](int r) {
      const int column = order.rows[r].column_at(k);
      return dots ? lane_in_part<n>(r, column) : lane_in_part<n>(column, r);
    };
    if constexpr (n == 2) {
      constexpr int first = lane(0), second = lane(1);
      return pick_lanes<4, [](int i) { return i % 2 ? second : first; }>(part[0], part[0]);
    } else if constexpr (!dots) {
      return k < 2 ? part[k] : pick_lanes<4, [](int i) { return (i + 1) % 4; }>(part[k], part[k]);
    } else {
      constexpr int first = lane(0), second = lane(1), third = lane(2);
      const quad<T> two = pick_lanes<4, [](int i) { return i == 0 ? first : 4 + second; }>(part[0], part[1]);
      return pick_lanes<4, [](int i) { return i == 2 ? 4 + third : i; }>(two, part[2]);
    }
  }
};

// Whether single numbers would take more instructions.
constexpr bool can_pack(int n, const block_order &order, bool dots) {
  bool in_order = true;
  for (int r = 0; r < n; ++r) {
    if (order.rows[r].how != order.rows[0].how) return false;
    in_order &= order.rows[r].first == 0;
  }
  return order.rows[0].how == joining::rounded || (in_order && !dots);
}

// Adds a block's product with x.
template <block_order order, bool dots, int n, class T>
ZELK_INLINE void add_block(packed_vector<n, T> &sums, const T *block, const T *x) {
  constexpr row_order all = order.rows[0];
  packed_block<n, T> b = packed_block<n, T>::from(block);
  if constexpr (all.how == joining::rounded) {
    const quad<T> xs = packed_vector<n, T>::from(x).at;
    unrolled<b.parts>([&]<int j>() __attribute__((always_inline)) {
      if constexpr (n == 2)
        b.part[j] = b.part[j] * pick_lanes<4, [](int i) { return dots ? i % 2 : i / 2; }>(xs, xs);
      else if constexpr (dots)
        b.part[j] = b.part[j] * pick_lanes<4, [](int i) { return j < 2 ? i : (i + 3) % 4; }>(xs, xs);
      else
        b.part[j] = b.part[j] * broadcast<quad<T>>(load<T>(x + j));
    });
    unrolled<n>([&]<int k>() __attribute__((always_inline)) { sums.at = sums.at + b.template step<order, dots, k>(); });
  } else {
    quad<T> steps[n], xs[n];
    unrolled<n>([&]<int k>() __attribute__((always_inline)) {
      steps[k] = b.template step<order, dots, k>();
      xs[k] = broadcast<quad<T>>(load<T>(x + k));
    });
    sums.at = add_products<row_order{all.how}, 0, n>(
        sums.at, [&](int k) { return steps[k]; }, xs);
  }
}

} // namespace zelk::ZELK_WIDTH
