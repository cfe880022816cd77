// A pass of butterflies: inputs and twiddles loaded, a network, outputs stored. One template for all radices.
#pragma once

#include "dft/butterflies/butterflies.h"
#include "dft/butterflies/small.h"

namespace zelk::dft {

// Copies `rows` rows of a group. Legs count numbers. Nothing beside the transforms is touched.
template <class T>
void copy_group(const T *from, int64_t from_leg, T *to, int64_t to_leg, int rows, int64_t transforms);

// Whether stores to rows so many bytes apart get in each other's way in the first cache. Then a row is written at once,
// which takes a quarter of the time; elsewhere the copy would cost half as much again. Loads don't mind.
inline bool crowded(int rows, int64_t apart) {
  const int64_t power = apart & -apart;
  return power >= 32768 || rows * std::min<int64_t>(power, 4096) > 12 * 4096;
}

// Rows that lie all over a memory larger than the caches are asked for together.
template <class T> ZELK_INLINE void fetch_far(const T *p, int64_t leg, int rows) {
  if (std::abs(leg) * rows * int64_t(sizeof(T)) >= 32 << 20)
    for (int k = 0; k < rows; ++k) _mm_prefetch(p + k * leg, _MM_HINT_T0);
}

// Butterflies work on half a group at a time. Where that won't do, whole rows are copied to `rows` and back. These
// stand in the caller's frame: here they would lie a page from the spilled registers, and slow them down. All networks
// compute the forward transform. The inverse one has output radix - k where they have output k: then the outputs are
// `mirrored`.
template <class T, int radix, bool twiddled, kpx_dir dir, bool scaled> __attribute__((noinline)) static void
run_pass(const T *in, T *out, const dft_columns<T> &columns, bool mirrored, T *rows) {
  using C = inum<reg<T>>;
  constexpr int64_t width = 2 * dft_group<T>, half = width / 2, bytes = 2 * sizeof(T);
  const auto [count, transforms, in_leg, in_step, out_leg, out_step, all_twiddles, scale] = columns;
  const bool partial = transforms < dft_group<T> && transforms != dft_group<T> / 2; // half a group fills a register
  const bool write_aside = partial || crowded(radix, out_leg * bytes);
  const int64_t used = 2 * transforms > half ? width : half;
  if (partial) std::memset(rows, 0, radix * 64);

  const T *twiddles = all_twiddles;
  for (int64_t i = 0; i < count; ++i, in += 2 * in_step, out += 2 * out_step, twiddles += 2 * (radix - 1)) {
    if (partial) copy_group(in, 2 * in_leg, rows, width, radix, transforms);
    if (i + 1 < count) fetch_far(in + 2 * in_step, 2 * in_leg, radix);
    fetch_far(out, 2 * out_leg, radix);
    const T *from = partial ? rows : in;
    T *to = write_aside ? rows : out;
    int64_t from_leg = partial ? width : 2 * in_leg, to_leg = write_aside ? width : 2 * out_leg;
    T *const others = mirrored ? to + radix * to_leg : to;
    int64_t others_leg = mirrored ? -to_leg : to_leg;
    for (int64_t lane = 0; lane < used; lane += half) {
      asm("" : "+r"(from_leg), "+r"(others_leg)); // their multiples are quicker to compute than to keep on the stack
      const auto x = ZELK_EACH(int k) {
        reg<T> value = load<reg<T>>(from + lane + k * from_leg);
        asm("" : "+x"(value)); // or the compiler would spill it at once, to use it twice
        if (!twiddled || k == 0) return C{value};
        const T *w = twiddles + 2 * (k - 1);
        const reg<T> across = broadcast<reg<T>>(load<T>(w + 1)) * swap_pairs(value);
        return C{fma_alternating<dir>(broadcast<reg<T>>(load<T>(w)), value, across)};
      };
      const auto put = ZELK_EACH(int k, reg<T> value) {
        if constexpr (scaled) value = scale * value;
        store(k == 0 ? to + lane : others + lane + k * others_leg, value);
      };
      const auto y = ZELK_EACH(int k, C a, auto... b) { put_outputs<radix>(put, k, a, b...); };
      butterfly(of<radix, dir>(), x, y);
    }
    if (write_aside) copy_group(rows, width, out, 2 * out_leg, radix, transforms);
  }
}

} // namespace zelk::dft

namespace zelk {

template <class T, int radix, bool twiddled, kpx_dir dir>
void dft_butterflies(const T *in, T *out, const dft_columns<T> &columns) {
  alignas(64) T rows[radix * 64 / sizeof(T)];
  constexpr bool inverse = dir == kpx_dir::inv;
  constexpr kpx_dir network =
      twiddled || dft::knows_direction<T, radix> ? dir : kpx_dir::fwd; // one for both, if it can
  if (twiddled || columns.scale == 1)
    dft::run_pass<T, radix, twiddled, network, false>(in, out, columns, inverse, rows);
  else
    dft::run_pass<T, radix, false, network, true>(in, out, columns, inverse, rows);
}

} // namespace zelk

// Makes the functions of a radix, with or without twiddles.
#define ZELK_BUTTERFLIES_OF(T, radix, twiddled)                                                                        \
  template void dft_butterflies<T, radix, twiddled, kpx_dir::fwd>(const T *, T *, const dft_columns<T> &);             \
  template void dft_butterflies<T, radix, twiddled, kpx_dir::inv>(const T *, T *, const dft_columns<T> &);
#define ZELK_BUTTERFLIES(radix, twiddled)                                                                              \
  ZELK_BUTTERFLIES_OF(double, radix, twiddled)                                                                         \
  ZELK_BUTTERFLIES_OF(float, radix, twiddled)
