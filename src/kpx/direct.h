// The direct method for odd lengths: the definition of the transform, halved by symmetry.
//
// Terms k and n - k meet the same cosines and opposite sines, so outputs j and n - j come from one pass over the sums
// s_k and the differences d_k of mirrored terms:
//   C_j = x_0 + sum s_k cos(2 pi jk/n)    S_j = sum d_k (-sin(2 pi jk/n))
// Every product and every sum is rounded, in the order of k. Short transforms run on this, and the mixed-radix passes of
// radices without a butterfly.
#pragma once

#include "kpx/butterfly.h"

namespace zelk {

// Table of a length n: n roots (cos, -sin), then the list 0, 2, 4 .. 2n - 2, twice. An entry is the place of a root,
// counted in numbers; that of (j, k + 1) is entry place(j, k) / 2 + j.
template <class T> struct kpx_direct_table {
  const T *roots;
  const int32_t *places;
  kpx_direct_table(const void *table, int64_t n)
      : roots(static_cast<const T *>(table)), places(reinterpret_cast<const int32_t *>(roots + 2 * n)) {}
};

// How terms lie in registers. `term` is an input or output value, `both` a pair (s, d) or (C, S), and times() multiplies
// such a pair by the root at w.

// s and d side by side in one register, `width` numbers each: 1 for real data, 2 for a complex number.
template <class T, int width> struct kpx_beside {
  using term = reg<T, width>;
  using both = reg<T, 2 * width>;
  static constexpr int size = 2 * width; // numbers in a pair

  static ZELK_INLINE both join(term s, term d) {
    if constexpr (width == 1)
      return both{s, d};
    else
      return __builtin_shufflevector(s, d, 0, 1, 2, 3);
  }
  static ZELK_INLINE term first(both v) { return low_half(v); }
  static ZELK_INLINE term second(both v) { return high_half(v); }
  static ZELK_INLINE both times(const T *w, both v) {
    if constexpr (width == 1) {
      return load<both>(w) * v;
    } else {
      const term root = load<term>(w);
      return __builtin_shufflevector(root, root, 0, 0, 1, 1) * v;
    }
  }
  static ZELK_INLINE both get(const T *p) { return load<both>(p); }
  static ZELK_INLINE void put(T *p, both v) { store(p, v); }
};

// Several columns at once: s and d fill a register each.
template <class T> struct kpx_columns {
  using term = reg<T>;
  struct both {
    term s, d;
    ZELK_INLINE both operator+(both other) const { return {s + other.s, d + other.d}; }
  };
  static constexpr int size = 2 * lanes<term>;

  static ZELK_INLINE both join(term s, term d) { return {s, d}; }
  static ZELK_INLINE term first(both v) { return v.s; }
  static ZELK_INLINE term second(both v) { return v.d; }
  static ZELK_INLINE both times(const T *w, both v) { return {broadcast<term>(w[0]) * v.s, broadcast<term>(w[1]) * v.d}; }
  static ZELK_INLINE both get(const T *p) { return {load<term>(p), load<term>(p + lanes<term>)}; }
  static ZELK_INLINE void put(T *p, both v) {
    store(p, v.s);
    store(p + lanes<term>, v.d);
  }
};

namespace detail {

// `count` neighbouring outputs from j on, so that their chains of additions overlap. Terms go to `sums` partial sums in
// turn, which are added at the end.
template <class Form, int count, int sums, class T, class Finish>
ZELK_INLINE void direct_outputs(int64_t n, int64_t j, typename Form::term x0, const kpx_direct_table<T> &table,
                                const T *scratch, const Finish &finish) {
  using both = typename Form::both;
  both total[count][sums];
  int64_t place[count];
#pragma GCC unroll 4
  for (int i = 0; i < count; ++i) {
    total[i][0] = Form::join(x0, typename Form::term{});
    if (sums == 2) total[i][sums - 1] = both{};
    place[i] = 2 * (j + i);
  }
  auto add = [&](int64_t k, int sum) {
    const both pair = Form::get(scratch + k * Form::size);
#pragma GCC unroll 4
    for (int i = 0; i < count; ++i) {
      total[i][sum] = total[i][sum] + Form::times(table.roots + place[i], pair);
      place[i] = table.places[place[i] / 2 + j + i];
    }
  };
  const int64_t pairs = n / 2;
  int64_t k = 0;
  for (; k + sums <= pairs; k += sums) {
#pragma GCC unroll 2
    for (int s = 0; s < sums; ++s) add(k + s, s);
  }
  if (k < pairs) add(k, 0);
#pragma GCC unroll 4
  for (int i = 0; i < count; ++i) {
    const both all = sums == 2 ? total[i][0] + total[i][sums - 1] : total[i][0];
    finish(j + i, Form::first(all), Form::second(all));
  }
}

} // namespace detail

// get(k) delivers input k; finish0(y_0) and finish(j, C_j, S_j) for j = 1 .. n/2 take the results. All input is read
// before the first of them, so that the transform may run in place. Before summing, inputs 1 .. n - 1 pass through
// mirror(x_k, x_(n-k)), which makes the pair (s, d).
template <class Form, int sums, class T, class Get, class Mirror, class Finish0, class Finish>
ZELK_INLINE void kpx_direct_sums(int64_t n, const kpx_direct_table<T> &table, T *scratch, const Get &get,
                                 const Mirror &mirror, const Finish0 &finish0, const Finish &finish) {
  const typename Form::term x0 = get(0);
  typename Form::term y0 = x0;
  const int64_t half = n / 2;
  for (int64_t k = 1; k <= half; ++k) {
    const typename Form::both pair = mirror(get(k), get(n - k));
    Form::put(scratch + (k - 1) * Form::size, pair);
    y0 = y0 + Form::first(pair);
  }
  finish0(y0);
  int64_t j = 1;
  for (; j + 4 <= half + 1; j += 4) detail::direct_outputs<Form, 4, sums>(n, j, x0, table, scratch, finish);
  for (; j <= half; ++j) detail::direct_outputs<Form, 1, sums>(n, j, x0, table, scratch, finish);
}

// ---- kernels: odd n up to the direct limit, `work` at a 16-byte boundary ----

template <class T, kpx_dir dir>
void kpx_dft_direct_c(const T *src, T *dst, int64_t n, const void *direct_table, void *work);
template <class T, kpx_dir dir>
void kpx_dft_direct_split(const T *src_re, const T *src_im, T *dst_re, T *dst_im, int64_t n, const void *direct_table,
                          void *work);
// A real signal to its paired spectrum, or back.
template <class T, kpx_dir dir>
void kpx_dft_direct_r(const T *src, T *dst, int64_t n, const void *direct_table, void *work);

} // namespace zelk
