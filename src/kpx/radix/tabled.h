// The definition of the transform, halved by symmetry, for odd lengths without code of their own. Terms k and n - k
// meet the same cosines and opposite sines, so outputs j and n - j come from one pass over the sums s_k and the
// differences d_k of mirrored terms:
//   C_j = x_0 + sum s_k cos(2 pi jk/n)    S_j = sum d_k (-sin(2 pi jk/n))
// Every product and every sum is rounded, in the order of k. Each lane, or pair of lanes, is a transform of its own.
#pragma once

#include "kpx/butterfly.h"
#include "simd/unrolled.h"

namespace zelk {

// The direct table (see plan.cpp) of an odd length up to 149.
template <class T> struct root_table {
  static constexpr int most_pairs = 74;
  int64_t length;
  const T *roots;         // (cos, -sin) of 2 pi k/n
  const uint32_t *places; // of root i modulo n, counted in numbers, for i < 2n
  root_table(int64_t n, const void *direct_table)
      : length(n), roots(static_cast<const T *>(direct_table)),
        places(reinterpret_cast<const uint32_t *>(roots + 2 * n)) {}
};

// ---- s and d, or C and S ----

// Short registers hold both together.
template <class V> struct joined_halves {
  using T = lane_type<V>;
  using both = reg<T, 2 * lanes<V>>;
  both v;

  static ZELK_INLINE joined_halves of(V s, V d) {
    if constexpr (lanes<V> == 1)
      return {both{s, d}};
    else
      return {join(s, d)};
  }
  ZELK_INLINE V s() const { return low_half(v); }
  ZELK_INLINE V d() const { return high_half(v); }
  // Adds (s cos, d -sin).
  ZELK_INLINE void add(const T *root, joined_halves pair) {
    if constexpr (lanes<V> == 4) {
      const both w = both(broadcast<reg<double>>(load<double>(root)));
      v += __builtin_shufflevector(w, w, 0, 0, 0, 0, 5, 5, 5, 5) * pair.v;
    } else {
      const auto w = load<reg<T, 2>>(root);
      if constexpr (lanes<V> == 1)
        v += w * pair.v;
      else
        v += __builtin_shufflevector(w, w, 0, 0, 1, 1) * pair.v;
    }
  }
  ZELK_INLINE void add(joined_halves other) { v += other.v; }
};

template <class X> struct two_halves {
  X sum, difference;

  static ZELK_INLINE two_halves of(X s, X d) { return {s, d}; }
  ZELK_INLINE X s() const { return sum; }
  ZELK_INLINE X d() const { return difference; }
  template <class T> ZELK_INLINE void add(const T *root, const two_halves &pair) {
    sum = sum + root[0] * pair.sum;
    difference = difference + root[1] * pair.difference;
  }
  ZELK_INLINE void add(const two_halves &other) {
    sum = sum + other.sum;
    difference = difference + other.difference;
  }
};

template <class X> using halves = std::conditional_t<sizeof(X) < 32, joined_halves<X>, two_halves<X>>;

template <class V> ZELK_INLINE void keep(joined_halves<V> &pair) { keep(pair.v); }
template <class X> ZELK_INLINE void keep(two_halves<X> &pair) { keep(pair.sum), keep(pair.difference); }

// ---- the sums ----

// Outputs j .. j + count - 1 together, so that their chains of additions overlap. Terms go to `sums` partial sums in
// turn, which are added at the end.
template <int sums, int count, class T, class X, class Finish> ZELK_INLINE void
tabled_outputs(const root_table<T> &table, int64_t j, X x0, const halves<X> *pairs, const Finish &finish) {
  halves<X> total[count][sums];
  uint32_t place[count];
#pragma GCC unroll 8
  for (int i = 0; i < count; ++i) {
    total[i][0] = halves<X>::of(x0, X{});
    if (sums == 2) total[i][sums - 1] = halves<X>::of(X{}, X{});
    place[i] = uint32_t(2 * (j + i));
  }
  const char *next = reinterpret_cast<const char *>(table.places + j);
  asm("" : "+r"(next)); // one register, not a sum of two
  const auto add = ZELK_EACH(int64_t k, int sum) {
    halves<X> pair = pairs[k];
    keep(pair);
#pragma GCC unroll 8
    for (int i = 0; i < count; ++i) {
      total[i][sum].add(table.roots + place[i], pair);
      place[i] = load<uint32_t>(next + 4 * i + 2 * int64_t(place[i])); // places[place / 2 + j + i]
    }
  };
  const int64_t terms = table.length / 2;
  int64_t k = 0;
  for (; k + sums <= terms; k += sums) {
#pragma GCC unroll 2
    for (int s = 0; s < sums; ++s) add(k + s, s);
  }
  if (k < terms) add(k, 0);
#pragma GCC unroll 8
  for (int i = 0; i < count; ++i) {
    if (sums == 2) total[i][0].add(total[i][sums - 1]);
    finish(j + i, total[i][0].s(), total[i][0].d());
  }
}

// x0 is the first term; pair(k) makes (s_k, d_k). All input is read before finish(j, C_j, S_j) takes the first result,
// y_0 as j = 0. `work` has room for the pairs.
template <int sums, class T, class X, class Pair, class Finish> ZELK_INLINE void
transform_tabled(const root_table<T> &table, void *work, X x0, const Pair &pair, const Finish &finish) {
  halves<X> *pairs = static_cast<halves<X> *>(work);
  constexpr int abreast = sizeof(X) < 32 ? 8 : sizeof(X) == 32 ? 4 : 2; // as many as there are registers for
  const int64_t last = table.length / 2;
  X y0 = x0;
  for (int64_t k = 1; k <= last; ++k) {
    pairs[k - 1] = pair(k);
    y0 = y0 + pairs[k - 1].s();
  }
  finish(0, y0, X{});
  int64_t j = 1;
  for (; j + abreast - 1 <= last; j += abreast) tabled_outputs<sums, abreast>(table, j, x0, pairs, finish);
  const int64_t left = last - j + 1;
  unrolled<abreast - 1>([&]<int i>() __attribute__((always_inline)) {
    if (left == i + 1) tabled_outputs<sums, i + 1>(table, j, x0, pairs, finish);
  });
}

// ---- complex numbers ----

// What is added up of a number: the register of interleaved ones and of short parts.
template <class V> ZELK_INLINE V packed(inum<V> x) { return x.v; }
template <class V> ZELK_INLINE auto packed(split<V> x) {
  if constexpr (sizeof(V) < 32)
    return join(x.re, x.im);
  else
    return x;
}
template <class C, class X> ZELK_INLINE C unpacked(X x) {
  if constexpr (std::is_same_v<C, X>)
    return x;
  else if constexpr (std::is_same_v<C, inum<X>>)
    return {x};
  else
    return {low_half(x), high_half(x)};
}

// get(k) reads term k, put(j, y) takes output j. Directions differ in which output is which.
template <kpx_dir dir, class T, class Get, class Put>
ZELK_INLINE void transform_tabled_complex(const root_table<T> &table, void *work, const Get &get, const Put &put) {
  using C = decltype(get(0));
  using X = decltype(packed(get(0)));
  const auto pair = ZELK_EACH(int64_t k) {
    const X a = packed(get(k)), b = packed(get(table.length - k));
    return halves<X>::of(a + b, a - b);
  };
  transform_tabled<1>(
      table, work, packed(get(0)), pair, ZELK_EACH(int64_t j, X c, X s) {
        const C even = unpacked<C>(c);
        if (j == 0) {
          put(0, even);
          return;
        }
        const C odd = turn<kpx_dir::inv>(unpacked<C>(s));
        put(dir == kpx_dir::fwd ? j : table.length - j, even + odd);
        put(dir == kpx_dir::fwd ? table.length - j : j, even - odd);
      });
}

// ---- real numbers: the spectrum X_0, Re X_1, Im X_1, Re X_2 ... ----

template <kpx_dir dir, int sums, class T, class Get, class Put>
ZELK_INLINE void transform_tabled_real(const root_table<T> &table, void *work, const Get &get, const Put &put) {
  using X = decltype(get(0));
  const int64_t n = table.length;
  const auto pair = ZELK_EACH(int64_t k) {
    if constexpr (dir == kpx_dir::fwd) {
      const X a = get(k), b = get(n - k);
      return halves<X>::of(a + b, a - b);
    } else { // a number of the spectrum stands for its mirror image, too
      return halves<X>::of(T(2) * get(2 * k - 1), T(2) * get(2 * k));
    }
  };
  transform_tabled<sums>(
      table, work, get(0), pair, ZELK_EACH(int64_t j, X c, X s) {
        if (j == 0) {
          put(0, c);
        } else if constexpr (dir == kpx_dir::fwd) {
          put(2 * j - 1, c);
          put(2 * j, s);
        } else {
          put(j, c + s);
          put(n - j, c - s);
        }
      });
}

} // namespace zelk
