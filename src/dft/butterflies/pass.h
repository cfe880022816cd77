// A pass of butterflies: inputs and twiddles loaded, a network, outputs stored. One template for all radices.
#pragma once

#include "dft/butterflies/butterflies.h"
#include "dft/butterflies/small.h"

namespace zelk::dft {

// Copies `rows` rows of a group, times `factor`. Legs count numbers. Nothing beside the transforms is touched.
template <class T>
void copy_group(const T *from, int64_t from_leg, T *to, int64_t to_leg, int rows, int64_t transforms);

// Whether rows so many bytes apart get in each other's way in the first cache: a row should then be written at once.
inline bool crowded(int rows, int64_t apart) {
  const int64_t power = apart & -apart;
  return power >= 32768 || rows * std::min<int64_t>(power, 4096) > 12 * 4096;
}

// Butterflies work on half a group at a time. Where that won't do, whole rows are copied to the stack and back.
// All networks compute the forward transform. The inverse one has output radix - k where they have output k: then the
// outputs are `mirrored`.
template <class T, int radix, bool twiddled, kpx_dir dir, bool scaled = false>
ZELK_INLINE void run_pass(const T *in, T *out, const dft_columns<T> &columns, bool mirrored) {
  using C = inum<reg<T>>;
  constexpr int64_t width = 2 * dft_group<T>, half = width / 2, bytes = 2 * sizeof(T);
  const auto [count, transforms, in_leg, in_step, out_leg, out_step, all_twiddles, scale] = columns;
  const bool partial = transforms < dft_group<T>;
  const bool write_aside = partial || crowded(radix, out_leg * bytes);
  const int64_t used = 2 * transforms > half ? width : half;
  alignas(64) T rows[radix * width];
  if (partial) std::memset(rows, 0, sizeof rows);

  const T *twiddles = all_twiddles;
  for (int64_t i = 0; i < count; ++i, in += 2 * in_step, out += 2 * out_step, twiddles += 2 * (radix - 1)) {
    if (partial) copy_group(in, 2 * in_leg, rows, width, radix, transforms);
    const T *from = partial ? rows : in;
    T *to = write_aside ? rows : out;
    const int64_t from_leg = partial ? width : 2 * in_leg, to_leg = write_aside ? width : 2 * out_leg;
    T *const others = mirrored ? to + radix * to_leg : to;
    const int64_t others_leg = mirrored ? -to_leg : to_leg;
    for (int64_t lane = 0; lane < used; lane += half) {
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
      const auto y = ZELK_EACH(int k, C a, auto... b) {
        if constexpr (sizeof...(b) == 0) {
          put(k, a.v);
        } else {
          const reg<T> turned = swap_pairs((b.v, ...));
          put(k, fma_alternating<kpx_dir::inv>(a.v, broadcast<reg<T>>(1), turned)); // one step for a - ib
          put(radix - k, add_alternating(a.v, turned));
        }
      };
      butterfly(of<radix, dir>(), x, y);
    }
    if (write_aside) copy_group(rows, width, out, 2 * out_leg, radix, transforms);
  }
}

template <class T, int radix, kpx_dir dir>
ZELK_INLINE void run_plain_pass(const T *in, T *out, const dft_columns<T> &columns, bool mirrored) {
  if (columns.scale == 1)
    run_pass<T, radix, false, dir>(in, out, columns, mirrored);
  else
    run_pass<T, radix, false, dir, true>(in, out, columns, mirrored);
}

// One function for both directions.
template <class T, int radix>
static void run_either_way(const T *in, T *out, const dft_columns<T> &columns, bool inverse) {
  run_plain_pass<T, radix, kpx_dir::fwd>(in, out, columns, inverse);
}

} // namespace zelk::dft

namespace zelk {

template <class T, int radix, bool twiddled, kpx_dir dir>
void dft_butterflies(const T *in, T *out, const dft_columns<T> &columns) {
  constexpr bool inverse = dir == kpx_dir::inv;
  if constexpr (twiddled)
    dft::run_pass<T, radix, true, dir>(in, out, columns, inverse);
  else if constexpr (dft::knows_direction<T, radix>)
    dft::run_plain_pass<T, radix, dir>(in, out, columns, inverse);
  else
    dft::run_either_way<T, radix>(in, out, columns, inverse);
}

} // namespace zelk

// Makes the functions of a radix, with or without twiddles.
#define ZELK_BUTTERFLIES_OF(T, radix, twiddled)                                                                        \
  template void dft_butterflies<T, radix, twiddled, kpx_dir::fwd>(const T *, T *, const dft_columns<T> &);             \
  template void dft_butterflies<T, radix, twiddled, kpx_dir::inv>(const T *, T *, const dft_columns<T> &);
#define ZELK_BUTTERFLIES(radix, twiddled)                                                                              \
  ZELK_BUTTERFLIES_OF(double, radix, twiddled)                                                                         \
  ZELK_BUTTERFLIES_OF(float, radix, twiddled)
