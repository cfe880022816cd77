// n = first * last points in two passes. With input index j + last * i and output index k + first * l: transforms over
// i for each column j, whose results become rows of a buffer, then transforms over j down its columns k.
#pragma once

#include <algorithm>

#include "dft/butterflies/powers.h"
#include "dft/c1d/fixed.h"
#include "simd/transpose.h"

namespace zelk::dft {

// Passes jump from row to row, which the processor doesn't foresee. So each asks for what the next one moves, `radix`
// registers at a time; null where the caches hold it already.
template <class T, int radix> ZELK_INLINE void fetch(const T *&p) {
  if (!p) return;
  for (int i = 0; i < radix / 2; ++i) _mm_prefetch(p + 64 / sizeof(T) * i, _MM_HINT_T0);
  p += radix * full_lanes<T>;
}

template <class T, int first, int last, kpx_dir dir>
__attribute__((noinline)) static void first_pass(const T *in, T *rows, const T *ahead) {
  using V = reg<T>;
  constexpr int width = abreast<T>;
  for (int next = 0; next < last; next += width) {
    const int column = std::min(next, last - width); // the last ones may come twice
    fetch<T, first>(ahead);
    const T *const from = in + 2 * column;
    T *const to = rows + 2 * first * column;
    V results[first];
    run_network<first, dir>(
        ZELK_EACH(int k) {
          V value = load<V>(from + 2 * last * k);
          asm("" : "+x"(value)); // or the compiler would load it again for every use
          return inum<V>{value};
        },
        ZELK_EACH(int k, V value) { results[k] = value; });
#pragma GCC unroll 32
    for (int k = 0; k < first; k += width) {
      V tile[width];
#pragma GCC unroll 4
      for (int i = 0; i < width; ++i) tile[i] = results[k + i];
      transpose<2>(tile);
#pragma GCC unroll 4
      for (int i = 0; i < width; ++i) store(to + 2 * (first * i + k), tile[i]);
    }
  }
}

template <class T, int first, int last, kpx_dir dir>
__attribute__((noinline)) static void last_pass(const T *rows, T *out, const T *twiddles, const T *ahead) {
  using V = reg<T>;
  constexpr int width = abreast<T>;
  static_assert(first % width == 0);
  for (int column = 0; column < first; column += width, twiddles += 4 * width * (last - 1)) {
    fetch<T, last>(ahead);
    const T *const from = rows + 2 * column;
    T *const to = out + 2 * column;
    run_network<last, dir>(
        ZELK_EACH(int k) {
          V value = load<V>(from + 2 * first * k);
          asm("" : "+x"(value));
          if (k == 0) return inum<V>{value};
          const T *const w = twiddles + 4 * width * (k - 1);
          const V across = swap_pairs(value) * load<V>(w + 2 * width);
          return inum<V>{fma(value, load<V>(w), dir == kpx_dir::fwd ? -across : across)};
        },
        ZELK_EACH(int k, V value) { store(to + 2 * first * k, value); });
  }
}

template <class T, int first, int last, kpx_dir dir>
static void two_passes(const T *in, T *out, const fixed_layout &layout, int64_t count, const T *twiddles) {
  alignas(64) T rows[2 * first * last];
  const bool far = count * int64_t(sizeof rows) > 2 << 20;
  for (; count > 0; --count, in += 2 * layout.in_distance, out += 2 * layout.out_distance) {
    const T *const next = in + 2 * layout.in_distance;
    first_pass<T, first, last, dir>(in, rows, far && in != out ? out : nullptr);
    last_pass<T, first, last, dir>(rows, out, twiddles, far && count > 1 ? next : nullptr);
  }
}

template <class T, int first, int last> inline constexpr fixed_length<T> length_of = {
    first *last, first, last, two_passes<T, first, last, kpx_dir::fwd>, two_passes<T, first, last, kpx_dir::inv>};

template <class T> const fixed_length<T> fixed_lengths<T>::in_two_passes[6] = {
    length_of<T, 8, 16>,  length_of<T, 16, 16>, length_of<T, 32, 16>,
    length_of<T, 32, 32>, length_of<T, 64, 32>, length_of<T, 12, 14>};

} // namespace zelk::dft
