// Transforms that don't fit the caches. The input is put into reverse bit order tile by tile. Seen as 2^columns rows,
// each row is transformed by itself; then the rows are combined in column tiles, which are copied into the work buffer
// for all their passes. Interleaved data stay in the working layout between the rows and the last scatter.
#include "kpx/bit_reversal.h"
#include "kpx/fft_kernels.h"

namespace zelk {

// ---- reverse bit order ----

// A square of 2^(2 * tile_bits) elements.
template <class T> static constexpr int side = 1 << kpx_limits<T>::tile_bits;

// Copies a square of elements, register by register, between rows that begin so many elements apart.
template <int size, class E> static void copy_square(const E *from, int64_t from_stride, E *to, int64_t to_stride) {
  constexpr int width = 32 / sizeof(E);
  for (int r = 0; r < size; ++r, from += from_stride, to += to_stride) {
#pragma GCC unroll 8
    for (int i = 0; i < size; i += width) store(to + i, load<reg<float>>(from + i));
  }
}

// The same from a tile to an array that won't be in the caches when it is read: whole cache lines go past them.
static constexpr int64_t streamed_from = 1 << 25; // bytes
template <int size, class E> static void stream_square(const E *from, E *to, int64_t to_stride) {
  constexpr int64_t bytes = size * sizeof(E);
  for (int r = 0; r < size; ++r, from += size, to += to_stride) {
    const char *source = from->data;
    char *target = to->data;
    const int64_t first = kpx_align(target) - target, last = first + (bytes - first) / 64 * 64;
    if (first) {
      std::memcpy(target, source, first);
      std::memcpy(target + last, source + last, bytes - last);
    }
    for (int64_t i = first; i < last; i += 32) stream(target + i, load<reg<float>>(source + i));
  }
}

// Puts 2^order elements into reverse bit order. `work` holds two tiles.
template <class T, class E>
static void reverse(const kpx_fft_spec<T> *spec, const E *src, E *dst, int order, void *work) {
  constexpr int s = side<T>;
  const int64_t n = int64_t(1) << order, tiles = n / (s * s), row = n / s;
  const int32_t *offsets = spec->bitrev_table, *pairs = offsets + tiles;
  E *first = static_cast<E *>(work), *second = first + s * s;
  const bool streamed = src != dst && n * int64_t(sizeof(E)) >= streamed_from;

  for (int64_t k = 0; k < tiles; ++k) {
    const int64_t here = k * s, there = offsets[k];
    if (src == dst && here > there) continue; // exchanged already
    copy_square<s>(src + here, row, first, s);
    kpx_bitrev_inplace(first, s * s, pairs);
    if (src == dst && here != there) {
      copy_square<s>(src + there, row, second, s);
      kpx_bitrev_inplace(second, s * s, pairs);
      copy_square<s>(second, s, dst + here, row);
    }
    if (streamed)
      stream_square<s>(first, dst + there, row);
    else
      copy_square<s>(first, s, dst + there, row);
  }
  if (streamed) _mm_sfence();
}

// ---- columns ----

// The last pass over a tile of n positions, radix 4. Its table holds two twiddles for the first half of the positions:
// the third is their product, and those of the second half are an eighth of a turn further.
template <class T, kpx_dir dir> static void last_column_pass(T *tile, int64_t n, const T *twiddles) {
  using V = reg<T>;
  constexpr int width = lanes<V>;
  const V root_half = broadcast<V>(T(0.70710678118654752440L));
  const int64_t span = n / 4;
  for (int half = 0; half < 2; ++half) {
    const T *record = twiddles;
    for (int64_t k = 0; k < span / 2; k += width, record += 4 * width) {
      split<V> once = load_parts<V>(record), twice = load_parts<V>(record + 2 * width);
      if (half) {
        once = {root_half * (once.re + once.im), root_half * (once.im - once.re)};
        twice = {twice.im, -twice.re};
      }
      T *leg = tile + 2 * (k + half * (span / 2));
      auto get = [&](int i) { return load_parts<V>(leg + 2 * i * span); };
      auto put = [&](int i, split<V> x) {
        store(leg + 2 * i * span, x.re);
        store(leg + 2 * i * span + width, x.im);
      };
      const split<V> x0 = get(0), x1 = twiddle<dir>(twice, get(1)), x2 = get(2), x3 = twiddle<dir>(twice, get(3));
      const split<V> a = x0 + x1, b = x0 - x1;
      const split<V> c = twiddle<dir>(once, x2 + x3), d = turn<dir>(twiddle<dir>(once, x2 - x3));
      put(0, a + c);
      put(1, b + d);
      put(2, a - c);
      put(3, b - d);
    }
  }
}

// All passes over one tile of 2^columns rows. Returns the twiddles of the next tile.
template <class T, kpx_dir dir> static const T *column_passes(T *tile, int columns, const T *twiddles) {
  constexpr T root_half = T(0.70710678118654752440L);
  constexpr auto in_place = kpx_layout::working;
  const int64_t n = int64_t(side<T>) << columns;
  int64_t span = side<T>;
  for (int left = columns; left > 2;) {
    if (left == 4 || left == 6) {
      kpx_fft_pass<T, dir, 4, in_place>(tile, {tile, nullptr}, n, span, twiddles, root_half);
      twiddles += 2 * 3 * span;
      span *= 4;
      left -= 2;
    } else {
      kpx_fft_pass<T, dir, 8, in_place>(tile, {tile, nullptr}, n, span, twiddles, root_half);
      twiddles += 2 * 7 * span;
      span *= 8;
      left -= 3;
    }
  }
  last_column_pass<T, dir>(tile, n, twiddles);
  return twiddles + 2 * span;
}

// Moves `rows` rows of a tile's width between the array, whose rows are `stride` elements apart, and the tile.
template <kpx_layout from, class T>
static void gather_columns(kpx_fft_target<const T> src, int64_t stride, T *tile, int64_t rows) {
  using V = reg<T>;
  for (int64_t r = 0; r < rows; ++r) {
    for (int64_t c = 0; c < side<T>; c += lanes<V>, tile += 2 * lanes<V>) {
      const int64_t at = r * stride + c;
      store(tile, from == kpx_layout::split ? load<V>(src.re + at) : load<V>(src.re + 2 * at));
      store(tile + lanes<V>, from == kpx_layout::split ? load<V>(src.im + at) : load<V>(src.re + 2 * at + lanes<V>));
    }
  }
}
template <kpx_layout to, class T>
static void scatter_columns(const T *tile, kpx_fft_target<T> dst, int64_t stride, int64_t rows) {
  using V = reg<T>;
  for (int64_t r = 0; r < rows; ++r) {
    for (int64_t c = 0; c < side<T>; c += lanes<V>, tile += 2 * lanes<V>)
      store_result<to>(dst, r * stride + c, split<V>{load<V>(tile), load<V>(tile + lanes<V>)});
  }
}

// ---- the whole ----

// Transforms 2^order elements in reverse bit order. `data` is split, or interleaved on entry; then the result is in the
// working layout, but interleaved at depth 0.
template <class T, kpx_dir dir, kpx_data layout>
static void stages(const kpx_fft_spec<T> *spec, kpx_fft_target<T> data, int order, int depth, T *work) {
  constexpr bool split = layout == kpx_data::split;
  const int columns = kpx_fft_column_bits<T>(order), row_order = order - columns;
  const int64_t rows = int64_t(1) << columns, row = int64_t(1) << row_order;

  for (int64_t r = 0; r < rows; ++r) {
    T *re = data.re + (split ? 1 : 2) * r * row, *im = split ? data.im + r * row : nullptr;
    if (depth == 0 && row_order > kpx_limits<T>::last_medium_order) { // the rows of the longest need one more step only
      stages<T, dir, layout>(spec, {re, im}, row_order, depth + 1, work);
      continue;
    }
    if constexpr (split)
      kpx_fft_large_leaf_split<T, dir>(spec, re, im, row_order, work);
    else
      kpx_fft_large_leaf_c<T, dir, kpx_layout::working>(spec, re, row_order, work);
    if (kpx_scales<dir>(spec)) {
      kpx_mul_const(spec->scale, re, split ? row : 2 * row);
      if (split) kpx_mul_const(spec->scale, im, row);
    }
  }

  const T *twiddles = spec->column_twiddles[depth];
  for (int64_t c = 0; c < row; c += side<T>) {
    kpx_fft_target<T> tile = {data.re + (split ? 1 : 2) * c, split ? data.im + c : nullptr};
    constexpr auto between = split ? kpx_layout::split : kpx_layout::working;
    gather_columns<between, T>({tile.re, tile.im}, row, work, rows);
    twiddles = column_passes<T, dir>(work, columns, twiddles);
    if (depth == 0 && !split)
      scatter_columns<kpx_layout::interleaved, T>(work, tile, row, rows);
    else
      scatter_columns<between, T>(work, tile, row, rows);
  }
}

template <class T, kpx_dir dir>
void kpx_fft_large_c(const kpx_fft_spec<T> *spec, const T *src, T *dst, int order, T *work) {
  using E = kpx_raw<2 * sizeof(T)>;
  reverse(spec, reinterpret_cast<const E *>(src), reinterpret_cast<E *>(dst), order, work);
  stages<T, dir, kpx_data::interleaved>(spec, {dst, nullptr}, order, 0, work);
}

template <class T, kpx_dir dir> void kpx_fft_large_split(const kpx_fft_spec<T> *spec, const T *src_re, const T *src_im,
                                                         T *dst_re, T *dst_im, int order, T *work) {
  using E = kpx_raw<sizeof(T)>;
  reverse(spec, reinterpret_cast<const E *>(src_re), reinterpret_cast<E *>(dst_re), order, work);
  reverse(spec, reinterpret_cast<const E *>(src_im), reinterpret_cast<E *>(dst_im), order, work);
  stages<T, dir, kpx_data::split>(spec, {dst_re, dst_im}, order, 0, work);
}

#define DRIVERS(T, dir)                                                                                                \
  template void kpx_fft_large_c<T, dir>(const kpx_fft_spec<T> *, const T *, T *, int, T *);                            \
  template void kpx_fft_large_split<T, dir>(const kpx_fft_spec<T> *, const T *, const T *, T *, T *, int, T *);
DRIVERS(float, kpx_dir::fwd)
DRIVERS(float, kpx_dir::inv)
DRIVERS(double, kpx_dir::fwd)
DRIVERS(double, kpx_dir::inv)

} // namespace zelk
