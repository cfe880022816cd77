// Straight-line transforms of complex data, lengths 1 to 16, 32 and 64. Every kernel reads all of its input before it
// writes, so the destination may be the source.
#pragma once

#include "kpx/radix/transform.h"
#include "kpx/short/tables.h"
#include "simd/transpose.h"

namespace zelk {

// ---- how the elements from e on are read and written, as many as C holds ----

template <class T> struct interleaved_array {
  using one = inum<reg<T, 2>>;
  using some = inum<reg<T>>; // for the lengths that need many registers
  // Element e is the pair p[2 * e] and p[2 * e + 1]. T is const for a source, which only ever uses
  // get.
  T *p;
  template <class V> ZELK_INLINE void get(int e, inum<V> &x) const { x.v = load<V>(p + 2 * e); }
  template <class V> ZELK_INLINE void put(int e, inum<V> x) const { store(p + 2 * e, x.v); }
};
// One element index serves both pointers here. `some` holds four elements for float and double
// alike, whereas the interleaved kind holds as many pairs as a full register takes.
template <class T> struct split_array {
  using one = split<T>;
  using some = split<reg<T, 4>>;
  T *re, *im;
  template <class V> ZELK_INLINE void get(int e, split<V> &x) const { x = {load<V>(re + e), load<V>(im + e)}; }
  template <class V> ZELK_INLINE void put(int e, split<V> x) const {
    store(re + e, x.re);
    store(im + e, x.im);
  }
};

// Where each member multiplies by its factor.
template <class T, bool split> constexpr scale_at place_of_scale(int n) {
  // The transform is linear, so the place changes the rounding, not the mathematical result. For
  // 16 points, interleaved double scales the input, interleaved float the output and split double
  // the sums. Length 8 must stay at input or output, as transform_array gives its 8-point
  // butterfly no factor.
  constexpr bool wide = sizeof(T) == 8;
  if (n <= 2) return scale_at::output;
  if (split) {
    if (n >= 32) return wide ? scale_at::output : scale_at::second_sums;
    return n == 8 || (n == 16 && !wide) ? scale_at::output : scale_at::sums;
  }
  if (n >= 32 || (wide && (n == 8 || n == 16))) return scale_at::input;
  return !wide && (n == 6 || n == 10 || n == 14) ? scale_at::second_input : scale_at::output;
}

// ---- 16, 32 and 64 points: registers hold neighbouring elements ----

// x[i] gets element i of every register.
template <class V, int n> ZELK_INLINE void transpose(inum<V> (&x)[n]) {
  V v[n];
#pragma GCC unroll 4
  for (int i = 0; i < n; ++i) v[i] = x[i].v;
  transpose<2>(v);
#pragma GCC unroll 4
  for (int i = 0; i < n; ++i) x[i].v = v[i];
}
template <class V> ZELK_INLINE void transpose(split<V> (&x)[4]) {
  V re[4], im[4];
#pragma GCC unroll 4
  for (int i = 0; i < 4; ++i) re[i] = x[i].re, im[i] = x[i].im;
  transpose(re);
  transpose(im);
#pragma GCC unroll 4
  for (int i = 0; i < 4; ++i) x[i] = {re[i], im[i]};
}

// n = p * q. cos and sin of 2 pi jk / n for k < p and the columns j < q, `repeat` times each: in the lanes of
// registers.
template <class T, int n, int p, int repeat> struct column_roots {
  alignas(32) T cosine[p][n / p * repeat], sine[p][n / p * repeat];
  constexpr column_roots() : cosine(), sine() {
    for (int k = 0; k < p; ++k) {
      for (int i = 0; i < n / p * repeat; ++i) {
        // The division comes first: with n = 16, p = 4 and repeat = 2, lane i = 5 is column 2, and
        // row k = 3 gets the root 6 / 16. A repeat of 2 gives both parts of an interleaved number
        // the same factor.
        cosine[k][i] = T(root_of(n, i / repeat * k).cosine);
        sine[k][i] = T(root_of(n, i / repeat * k).sine);
      }
    }
  }
};
template <class T, int n, int p, int repeat> inline constexpr column_roots<T, n, p, repeat> roots_of_columns;

template <int n, int p, kpx_dir dir, class V> ZELK_INLINE inum<V> rotate_columns(int k, int first, inum<V> x) {
  constexpr auto &roots = roots_of_columns<lane_type<V>, n, p, 2>;
  // The table serves both directions, as turn<dir> brings in the sign. Only the sine product is
  // rounded before the sum.
  return {fma(load<V>(&roots.cosine[k][2 * first]), x.v, load<V>(&roots.sine[k][2 * first]) * turn<dir>(x).v)};
}
template <int n, int p, kpx_dir dir, class V> ZELK_INLINE split<V> rotate_columns(int k, int first, split<V> x) {
  constexpr auto &roots = roots_of_columns<lane_type<V>, n, p, 1>;
  const V cosine = load<V>(&roots.cosine[k][first]), sine = load<V>(&roots.sine[k][first]);
  const split<V> t = turn<dir>(x);
  if constexpr (n == 16 && dir == kpx_dir::inv && sizeof(lane_type<V>) == 8) // this one member fuses the sine here
    return {fma(sine, t.re, cosine * x.re), fma(cosine, x.im, sine * t.im)};
  else
    return {fma(cosine, x.re, sine * t.re), fma(cosine, x.im, sine * t.im)};
}

// For 8 points any place other than `sums` is dropped silently, so callers must scale elsewhere
// themselves.
template <int n, kpx_dir dir, scale_at at, class C> ZELK_INLINE void transform_stage(C (&x)[n], constant_of<C> factor) {
  if constexpr (n == 8)
    butterfly8<dir, eighths::differences, at == scale_at::sums>(x, root_half<constant_of<C>>, factor);
  else
    transform<n, dir, at>(x, factor);
}

// p points across the columns that a register holds, then q points across the results.
template <int n, kpx_dir dir, scale_at at, int registers, class C>
ZELK_INLINE void transform_long(C (&x)[registers], constant_of<C> factor) {
  // w is the number of elements in a register and must divide p and q. The splits are 64 = 8 * 8,
  // 32 = 4 * 8 and 16 = 4 * 4.
  constexpr int w = n / registers, p = n == 64 ? 8 : 4, q = n / p;
  C across[p / w][q];
#pragma GCC unroll 16
  for (int c = 0; c < q / w; ++c) {
    C y[p];
#pragma GCC unroll 16
    // The members of y lie q elements apart. For n = 32 and w = 4, c = 1 takes elements 4 to 7, 12
    // to 15, 20 to 23 and 28 to 31.
    for (int m = 0; m < p; ++m) y[m] = x[c + q / w * m];
    transform_stage<p, dir, at == scale_at::sums ? at : scale_at::nowhere>(y, factor);
#pragma GCC unroll 16
    // Row 0 would turn by nothing and is skipped. This must precede the transposition: the lanes
    // are still columns, as in the table of roots.
    for (int k = 1; k < p; ++k) y[k] = rotate_columns<n, p, dir>(k, c * w, y[k]);
#pragma GCC unroll 16
    for (int a = 0; a < p / w; ++a) {
      C square[w];
#pragma GCC unroll 16
      for (int i = 0; i < w; ++i) square[i] = y[a * w + i];
      transpose(square);
#pragma GCC unroll 16
      for (int i = 0; i < w; ++i) across[a][c * w + i] = square[i];
    }
  }
#pragma GCC unroll 16
  // `across` now holds everything, so x can be overwritten. Lane i of across[a] belongs to row a *
  // w + i.
  for (int a = 0; a < p / w; ++a) {
    transform_stage<q, dir, at == scale_at::second_sums ? scale_at::sums : scale_at::nowhere>(across[a], factor);
#pragma GCC unroll 16
    // Result l of row k is element k + p * l. With n = 16 and w = 2, a = 1 and l = 3 fill x[7],
    // which is elements 14 and 15.
    for (int l = 0; l < q; ++l) x[a + p / w * l] = across[a][l];
  }
}

// ---- the kernels ----

template <int n, kpx_dir dir, bool scaled, class Source, class Destination, class T>
ZELK_INLINE void transform_array(Source src, Destination dst, T factor) {
  constexpr bool split = std::is_same_v<Source, split_array<const T>>;
  // A single place is chosen, so the factor is applied once: in this function for input and
  // output, within the stages otherwise.
  constexpr scale_at at = scaled ? place_of_scale<T, split>(n) : scale_at::nowhere;
  using C = std::conditional_t<n >= 16, typename Destination::some, typename Destination::one>;
  constexpr int w = sizeof(C) / (2 * sizeof(T));
  C x[n / w];
  const auto scale = [&] {
#pragma GCC unroll 64
    for (C &y : x) y = factor * y;
  };
#pragma GCC unroll 64
  for (int i = 0; i < n / w; ++i) src.get(i * w, x[i]);
  if constexpr (at == scale_at::input) scale();
  if constexpr (n >= 16)
    transform_long<n, dir, at>(x, factor);
  else if constexpr (n == 8)
    butterfly8<dir, sizeof(T) == 8 ? eighths::fused_results : eighths::results>(x, root_half<T>);
  else
    transform<n, dir, at == scale_at::input || at == scale_at::output ? scale_at::nowhere : at>(x, factor);
  if constexpr (at == scale_at::output) scale();
#pragma GCC unroll 64
  for (int i = 0; i < n / w; ++i) dst.put(i * w, x[i]);
}

// Unscaled kernels take `factor` as well and ignore it, so that one pointer type fits all rows of
// a table.
template <class T, int n, kpx_dir dir, bool scaled> void kpx_dft_small_c(const T *src, T *dst, T factor) {
  transform_array<n, dir, scaled>(interleaved_array<const T>{src}, interleaved_array<T>{dst}, factor);
}
template <class T, int n, kpx_dir dir, bool scaled>
void kpx_dft_small_split(const T *src_re, const T *src_im, T *dst_re, T *dst_im, T factor) {
  transform_array<n, dir, scaled>(split_array<const T>{src_re, src_im}, split_array<T>{dst_re, dst_im}, factor);
}

} // namespace zelk
