// The passes of the power-of-two transforms.
//
// Between passes an array is in the working layout: groups of `lanes` neighbouring elements, their real parts and then
// their imaginary parts, a register each. A group takes the bytes of the interleaved elements it holds. The float
// kernels have groups of four from the first pass to the second.
//
// Before a pass of radix R at span s, positions b * s .. b * s + s - 1 hold the transform of the elements
// r + t * n/s, with r = b in reverse bit order. A pass therefore finds its legs in reverse bit order and writes them in
// natural order; after the last one the whole array is.
#pragma once

#include "kpx/butterfly.h"
#include "kpx/fft_tables.h"
#include "simd/transpose.h"

namespace zelk {

enum class kpx_layout { working, interleaved, split };

// sqrt(1/2) in the rounding that the contract fixes: a last place off the nearest value.
template <class T> inline constexpr T kpx_fft_root_half = sizeof(T) == 8 ? T(0x1.6a09e667f3bccp-1) : T(0x1.6a09e8p-1);

// ---- moving registers ----

// Eight numbers for every lane, as one register for each of the eight, and as eight numbers in a row for each lane:
// transpose() leads from one to the other. The rows lie in r in memory order: of floats a register each, of doubles all
// first halves, then all second halves.
template <class V> ZELK_INLINE void load_eights(const lane_type<V> *p, V *r) {
#pragma GCC unroll 8
  for (int i = 0; i < 8; ++i) r[i] = lanes<V> == 8 ? load<V>(p + 8 * i) : load<V>(p + 8 * (i % 4) + i / 4 * 4);
}

// Lane t goes to p + at(t).
template <class V, class At> ZELK_INLINE void store_eights(lane_type<V> *p, const V *r, const At &at) {
#pragma GCC unroll 8
  for (int i = 0; i < 8; ++i) {
    if constexpr (lanes<V> == 8)
      store(p + at(i), r[i]);
    else
      store(p + at(i % 4) + i / 4 * 4, r[i]);
  }
}

// Interleaved numbers with the least moves: parts_order<V> is their order in the lanes.
template <class V> ZELK_INLINE split<V> apart(V a, V b) { return {real_parts(a, b), imaginary_parts(a, b)}; }
template <class V> ZELK_INLINE split<V> load_apart(const lane_type<V> *p) {
  return apart(load_once<V>(p), load_once<V>(p + lanes<V>));
}

// Numbers in natural order, interleaved in memory.
template <class V> ZELK_INLINE void store_interleaved(lane_type<V> *p, split<V> x) {
  const V a = alternate_low(x.re, x.im), b = alternate_high(x.re, x.im); // every half register in its final form
  store(p, low_halves(a, b));
  store(p + lanes<V>, high_halves(a, b));
}

// ---- passes ----

// Where a pass writes: re is the array itself unless the result is split.
template <class T> struct kpx_fft_target { T *re, *im; };

template <kpx_layout to, class V>
ZELK_INLINE void store_result(kpx_fft_target<lane_type<V>> target, int64_t position, split<V> x) {
  if constexpr (to == kpx_layout::split) {
    store(target.re + position, x.re);
    store(target.im + position, x.im);
  } else if constexpr (to == kpx_layout::interleaved) {
    store_interleaved(target.re + 2 * position, x);
  } else {
    store(target.re + 2 * position, x.re);
    store(target.re + 2 * position + lanes<V>, x.im);
  }
}

template <kpx_dir dir, int radix, eighths form = eighths::fused_sums, class C>
ZELK_INLINE void butterfly(C *x, constant_of<C> root_half) {
  if constexpr (radix == 4)
    butterfly4<dir>(x[0], x[1], x[2], x[3]);
  else
    butterfly8<dir, form>(x, root_half);
}

// A twiddled pass over n positions, in place or into another array. `twiddles` is its first record.
template <class T, kpx_dir dir, int radix, kpx_layout to>
void kpx_fft_pass(const T *a, kpx_fft_target<T> target, int64_t n, int64_t span, const T *twiddles, T root_half) {
  using V = reg<T>;
  constexpr int width = lanes<V>, bits = radix == 4 ? 2 : 3;
  kpx_line &next = kpx_next;
  for (int64_t first = 0; first < n; first += radix * span) {
    const T *record = twiddles;
    for (int64_t k = first; k < first + span; k += width, record += 2 * width * (radix - 1)) {
      next.ask(radix / 4);
      split<V> x[radix];
#pragma GCC unroll 8
      for (int m = 0; m < radix; ++m) {
        const T *leg = a + 2 * (k + kpx_reverse_bits(m, bits) * span);
        x[m] = load_parts<V>(leg);
        if (m > 0) x[m] = twiddle<dir>(load_parts<V>(record + 2 * width * (m - 1)), x[m]);
      }
      butterfly<dir, radix>(x, root_half);
#pragma GCC unroll 8
      for (int u = 0; u < radix; ++u) store_result<to>(target, k + u * span, x[u]);
    }
  }
}

// The float pass at span 4, which turns groups of four into groups of eight: two neighbouring runs of 16 positions at
// a time, one in each half of the registers.
template <kpx_dir dir> void kpx_fft_span4_pass(float *a, int64_t n, const float *twiddles) {
  using V = reg<float>;
  split<V> w[4];
  for (int m = 1; m < 4; ++m) {
    V both = load<V>(twiddles + 8 * (m - 1));
    w[m] = {low_halves(both, both), high_halves(both, both)};
  }
  for (int64_t first = 0; first < n; first += 32, a += 64) {
    split<V> x[4];
#pragma GCC unroll 4
    for (int m = 0; m < 4; ++m) {
      const float *leg = a + 8 * kpx_reverse_bits(m, 2);
      V low = load<V>(leg), high = load<V>(leg + 32);
      x[m] = {low_halves(low, high), high_halves(low, high)};
      if (m > 0) x[m] = twiddle<dir>(w[m], x[m]);
    }
    butterfly4<dir>(x[0], x[1], x[2], x[3]);
#pragma GCC unroll 2
    for (int u = 0; u < 4; u += 2) {
      store(a + 8 * u, low_halves(x[u].re, x[u + 1].re));
      store(a + 8 * u + 8, low_halves(x[u].im, x[u + 1].im));
      store(a + 8 * u + 32, high_halves(x[u].re, x[u + 1].re));
      store(a + 8 * u + 40, high_halves(x[u].im, x[u + 1].im));
    }
  }
}

// Runs all passes behind the first one on `a`, which they overwrite; the last one writes the result to `target`, which
// may be `a`. Passes that stay within 16 KiB run block by block; before(position, count) is called first for each.
template <class T, kpx_dir dir, kpx_layout to, class Before>
void kpx_fft_run(T *a, kpx_fft_target<T> target, int order, const T *twiddles, const Before &before) {
  constexpr int cached = 14 - (sizeof(T) == 8 ? 4 : 3);
  constexpr T root_half = kpx_fft_root_half<T>;
  const int block = order < cached ? order : cached;
  const int64_t n = int64_t(1) << order, block_length = int64_t(1) << block;
  const T *record = twiddles;
  int span = kpx_fft_pass_bits<T>(order, 0);
  auto bits = [&] { return kpx_fft_pass_bits<T>(order, span); };

  // The next pass, over `count` positions from `from`.
  auto pass = [&](T *from, int64_t count) {
    const int64_t length = int64_t(1) << span, radix = int64_t(1) << bits();
    if constexpr (sizeof(T) == 4) {
      if (span == 2) kpx_fft_span4_pass<dir>(from, count, record);
    }
    if (sizeof(T) == 8 || span > 2) {
      constexpr auto in_place = kpx_layout::working;
      if (radix == 4)
        kpx_fft_pass<T, dir, 4, in_place>(from, {from, nullptr}, count, length, record, root_half);
      else
        kpx_fft_pass<T, dir, 8, in_place>(from, {from, nullptr}, count, length, record, root_half);
    }
    record += 2 * (radix - 1) * length;
    span += bits();
  };

  for (int64_t from = 0; from < n; from += block_length) {
    before(from, block_length);
    record = twiddles;
    span = kpx_fft_pass_bits<T>(order, 0);
    while (span + bits() <= block && span + bits() < order) pass(a + 2 * from, block_length);
  }
  while (span + bits() < order) pass(a, n);
  if (bits() == 2)
    kpx_fft_pass<T, dir, 4, to>(a, target, n, int64_t(1) << span, record, root_half);
  else
    kpx_fft_pass<T, dir, 8, to>(a, target, n, int64_t(1) << span, record, root_half);
}

} // namespace zelk
