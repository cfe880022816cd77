// The walk over an output matrix, tile by tile, in an order that suits the caches. Copies, transpositions and sums are
// this walk with a formula.
#pragma once

#include <algorithm>

#include "trans/scale.h"
#include "trans/tile.h"

namespace zelk::trans {

// Element (i, j) lies at p[i * line + j * step].
template <class T> struct matrix {
  T *p;
  int64_t line, step = 1;

  matrix from(int64_t i, int64_t j) const { return {p + i * line + j * step, line, step}; }
  matrix transposed() const { return {p, step, line}; }
};

// An operand's elements (i, j) meet those of the output. They are consecutive along the output's lines, or across them:
// then the operand is stored transposed.
enum class reading { along, across };

template <reading how, class T> struct operand : matrix<const T> {
  operand(matrix<const T> stored) : matrix<const T>(how == reading::along ? stored : stored.transposed()) {}
  operand(const T *p, int64_t ld) : operand(matrix<const T>{p, ld}) {}

  operand from(int64_t i, int64_t j) const {
    operand other = *this;
    other.p = matrix<const T>::from(i, j).p;
    return other;
  }
  bool fits_registers() const { return (how == reading::along ? this->step : this->line) == 1; }
  template <int rows> ZELK_INLINE tile<T, rows> load_tile() const {
    if constexpr (how == reading::along)
      return load_along<rows>(this->p, this->line);
    else
      return load_across(this->p, this->step);
  }
};

namespace detail {

// Elements one by one, in increasing order.
template <class T, class F, class... In>
void walk_elements(int64_t lines, int64_t length, matrix<T> out, const F f, const In... in) {
  using E = reg<real_of<T>, parts<T>>;
  for (int64_t i = 0; i < lines; ++i) {
    for (int64_t j = 0; j < length; ++j) store<E>(out.from(i, j).p, f(load<E>(in.from(i, j).p)...));
  }
}

template <bool streams, class T> ZELK_INLINE void store_register(T *to, reg<real_of<T>> v) {
  if constexpr (streams)
    _mm256_stream_si256(reinterpret_cast<__m256i *>(to), __m256i(v));
  else
    store(to, v);
}

template <bool streams, int rows, class T, class F, class... Tile>
ZELK_INLINE void store_tile(matrix<T> out, const F &f, const Tile &...t) {
#pragma GCC unroll 8
  for (int i = 0; i < rows; ++i) store_register<streams>(out.p + i * out.line, f(t.row[i]...));
}

// Whole tiles, `rows` lines high.
template <bool streams, int rows, class T, class F, class... In>
void walk_tiles(int64_t lines, int64_t length, matrix<T> out, const F f, const In... in) {
  for (int64_t i = 0; i < lines; i += rows) {
    for (int64_t j = 0; j < length; j += tile_width<T>)
      store_tile<streams, rows>(out.from(i, j), f, in.from(i, j).template load_tile<rows>()...);
  }
}

// Whole tiles from position `lead` on, the elements around them one by one.
template <int rows, class T, class F, class... In>
void walk_block(int64_t lines, int64_t length, int64_t lead, bool streams, matrix<T> out, const F f, const In... in) {
  constexpr int w = tile_width<T>;
  lead = std::min(lead, length);
  const int64_t height = lines / rows * rows, width = (length - lead) / w * w, end = lead + width;
  walk_elements(lines, lead, out, f, in...);
  if (streams)
    walk_tiles<true, rows>(height, width, out.from(0, lead), f, in.from(0, lead)...);
  else
    walk_tiles<false, rows>(height, width, out.from(0, lead), f, in.from(0, lead)...);
  walk_elements(lines - height, width, out.from(height, lead), f, in.from(height, lead)...);
  walk_elements(lines, length - end, out.from(0, end), f, in.from(0, end)...);
}

// Elements before the next cache line.
template <class T> int64_t until_cache_line(const T *p) { return -uintptr_t(p) % 64 / sizeof(T); }

// The processor doesn't foresee that many lines are read side by side. For the tiles of a cache line's height at
// position j, asks for as much of what comes four cache lines or groups of lines later.
template <class T> ZELK_INLINE void fetch_ahead(const matrix<T> &m, int64_t j) {
  constexpr int w = tile_width<T>;
#pragma GCC unroll 8
  for (int k = 0; k < w; ++k)
    _mm_prefetch(m.step == 1 ? m.from(8 * w + j % (2 * w) + k, j).p : m.from(8 * w, j + k).p, _MM_HINT_T1);
}

// Tiles two by two, one above the other: a transposed operand's cache lines are read at once.
template <class T, class F, class... In>
ZELK_INLINE void walk_pairs(int64_t length, matrix<T> out, const F &f, const In &...in) {
  constexpr int w = tile_width<T>;
  for (int64_t j = 0; j < length; j += w) {
    (fetch_ahead<const T>(in, j), ...);
    store_tile<false, w>(out.from(0, j), f, in.from(0, j).template load_tile<w>()...);
    store_tile<false, w>(out.from(w, j), f, in.from(w, j).template load_tile<w>()...);
  }
}

// Writes whole cache lines past the caches, though each of the output's lines may begin at another place of one. A few
// positions of some lines are put together aside. Every line then gets those from its first cache line on, and as many
// more behind them; these are computed again with the positions that follow.
template <class T, class F, class... In>
void walk_aside(int64_t lines, int64_t length, matrix<T> out, const F f, const In... in) {
  constexpr int64_t whole = 64 / sizeof(T), width = 4 * whole, most = width + whole, strip = 8192 / sizeof(T);
  constexpr int w = tile_width<T>;
  alignas(64) T aside[whole * most];
  for (int64_t top = 0; top < lines; top += strip) {
    const int64_t bottom = std::min(top + strip, lines);
    for (int64_t j = 0; j < length; j += width) {
      const int64_t left = length - j, used = std::min(most, left);
      for (int64_t i = top; i < bottom; i += whole) {
        const int64_t height = std::min(whole, bottom - i);
        const int64_t paired = height == whole ? used / w * w : 0;
        walk_pairs(paired, matrix<T>{aside, most}, f, in.from(i, j)...);
        walk_elements(height, used - paired, matrix<T>{aside + paired, most}, f, in.from(i, j + paired)...);
        for (int64_t k = 0; k < height; ++k) {
          T *const to = out.from(i + k, j).p;
          const T *const from = aside + k * most;
          const int64_t lead = until_cache_line(to);
          if (j > 0 && left >= most) { // the usual case, without further questions
#pragma GCC unroll 8
            for (int x = 0; x < width; x += w)
              store_register<true>(to + lead + x, load<reg<real_of<T>>>(from + lead + x));
          } else {
            const int64_t start = j > 0 ? std::min(lead, left) : 0,
                          end = left > width ? std::min(width + lead, left) : left;
            walk_block<1>(1, end - start, j > 0 ? 0 : lead, true, matrix<T>{to + start, 0}, moved{},
                          operand<reading::along, T>(from + start, 0));
          }
        }
      }
    }
  }
}

} // namespace detail

// Outputs from this size on are written past the caches.
inline constexpr int64_t streaming_bytes = 8 << 20;

// out(i, j) = f(in(i, j)...) for `lines` lines of `length` elements. f gets registers of any width that hold whole
// elements. With operands along the lines only, elements are taken one after another: the output may then overlap an
// operand that it doesn't overtake.
template <class T, class F, class... In>
void walk(int64_t lines, int64_t length, matrix<T> out, const F f, const In... in) {
  constexpr bool turns = (std::is_same_v<In, operand<reading::across, T>> || ...);
  if (out.step != 1 || !(in.fits_registers() && ...)) {
    detail::walk_elements(lines, length, out, f, in...);
    return;
  }
  if (!turns && out.line == length && ((in.line == length) && ...)) { // all lines are one
    length *= lines;
    lines = 1;
  }
  const bool streams = uintptr_t(out.p) % sizeof(T) == 0 && lines * length * int64_t(sizeof(T)) >= streaming_bytes;
  if constexpr (!turns) {
    for (int64_t i = 0; i < lines; ++i)
      detail::walk_block<1>(1, length, streams ? detail::until_cache_line(out.from(i, 0).p) : 0, streams,
                            out.from(i, 0), f, in.from(i, 0)...);
  } else if (streams) {
    detail::walk_aside(lines, length, out, f, in...);
  } else { // some lines of a transposed operand are read side by side, a strip at a time
    constexpr int64_t strip = 256, chunk = 256 / sizeof(T);
    for (int64_t i = 0; i < lines; i += strip) {
      for (int64_t j = 0; j < length; j += chunk)
        detail::walk_block<tile_width<T>>(std::min(strip, lines - i), std::min(chunk, length - j), 0, false,
                                          out.from(i, j), f, in.from(i, j)...);
    }
  }
  if (streams) _mm_sfence(); // another thread may read the output as soon as the caller says so
}

} // namespace zelk::trans
