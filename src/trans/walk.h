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

// Elements before the next cache line.
template <class T> int64_t until_cache_line(const T *p) { return -uintptr_t(p) % 64 / sizeof(T); }

// One line, a register at a time. Streaming, the registers begin at a cache line.
template <bool streams, class T, class F, class... In>
void walk_line(int64_t length, matrix<T> out, const F f, const In... in) {
  constexpr int w = tile_width<T>;
  int64_t j = streams ? std::min(until_cache_line(out.p), length) : 0;
  if (streams) walk_elements(1, j, out, f, in...);
  for (; j + w <= length; j += w) {
    const reg<real_of<T>> result = f(in.from(0, j).template load_tile<1>().row[0]...);
    streams ? stream(out.from(0, j).p, result) : store(out.from(0, j).p, result);
  }
  walk_elements(1, length - j, out.from(0, j), f, in.from(0, j)...);
}

template <int rows, class T, class F, class... Tile>
ZELK_INLINE void store_tile(matrix<T> out, const F &f, const Tile &...t) {
#pragma GCC unroll 8
  for (int i = 0; i < rows; ++i) store(out.p + i * out.line, f(t.row[i]...));
}

// The processor doesn't foresee that many lines are read side by side. For tiles that together are a cache line high,
// asks for as much of what comes four cache lines or groups of lines later.
template <class T> ZELK_INLINE void fetch_ahead(const matrix<T> &m, int64_t j) {
  constexpr int w = tile_width<T>;
#pragma GCC unroll 8
  for (int k = 0; k < w; ++k)
    _mm_prefetch(m.step == 1 ? m.from(8 * w + j % (2 * w) + k, j).p : m.from(8 * w, j + k).p, _MM_HINT_T1);
}

// Some lines under each other, at most as many as a cache line has elements: a transposed operand's cache lines are
// read at once.
template <bool far, class T, class F, class... In>
ZELK_INLINE void walk_group(int64_t lines, int64_t length, matrix<T> out, const F &f, const In &...in) {
  constexpr int w = tile_width<T>;
  const int64_t height = lines / w * w, width = length / w * w;
  for (int64_t j = 0; j < width; j += w) {
    if (far) (fetch_ahead<const T>(in, j), ...);
    for (int64_t i = 0; i < height; i += w) store_tile<w>(out.from(i, j), f, in.from(i, j).template load_tile<w>()...);
  }
  if (height < lines) walk_elements(lines - height, width, out.from(height, 0), f, in.from(height, 0)...);
  if (width < length) walk_elements(lines, length - width, out.from(0, width), f, in.from(0, width)...);
}

// With transposed operands: some of their lines are read side by side, a strip at a time. Streaming writes whole cache
// lines, though each of the output's lines may begin at another place of one. So a few positions of some lines are put
// together aside. Every line then gets those from its first cache line on, and as many more behind them; these are
// computed again with the positions that follow.
template <bool streams, class T, class F, class... In>
void walk_across(int64_t lines, int64_t length, matrix<T> out, const F f, const In... in) {
  constexpr int64_t whole = 64 / sizeof(T), width = 4 * whole, most = width + whole, strip = 8192 / sizeof(T);
  alignas(64) T aside[streams ? whole * most : 1];
  const bool aligned = uintptr_t(out.p) % 64 == 0 && out.line % whole == 0; // nothing to compute again
  const int64_t reach = aligned ? width : most;
  for (int64_t top = 0; top < lines; top += strip) {
    const int64_t bottom = std::min(top + strip, lines);
    for (int64_t j = 0; j < length; j += width) {
      const int64_t left = length - j;
      for (int64_t i = top; i < bottom; i += whole) {
        const int64_t height = std::min(whole, bottom - i);
        if constexpr (!streams) {
          walk_group<false>(height, std::min(width, left), out.from(i, j), f, in.from(i, j)...);
          continue;
        }
        walk_group<true>(height, std::min(reach, left), matrix<T>{aside, most}, f, in.from(i, j)...);
        for (int64_t k = 0; k < height; ++k) {
          T *const to = out.from(i + k, j).p;
          const T *const from = aside + k * most;
          const int64_t lead = until_cache_line(to);
          if (j > 0 && left >= most) { // the usual case, without further questions
#pragma GCC unroll 8
            for (int x = 0; x < width; x += tile_width<T>)
              stream(to + lead + x, load<reg<real_of<T>>>(from + lead + x));
          } else {
            const int64_t start = j > 0 ? std::min(lead, left) : 0;
            const int64_t end = left > width ? std::min(width + lead, left) : left;
            walk_line<true>(end - start, matrix<T>{to + start, 0}, moved{},
                            operand<reading::along, T>(from + start, 0));
          }
        }
      }
    }
  }
}

} // namespace detail

// Outputs from this size on are written past the caches.
inline constexpr int64_t streaming_bytes = 4 << 20;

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
  if constexpr (turns) {
    streams ? detail::walk_across<true>(lines, length, out, f, in...)
            : detail::walk_across<false>(lines, length, out, f, in...);
  } else {
    for (int64_t i = 0; i < lines; ++i)
      streams ? detail::walk_line<true>(length, out.from(i, 0), f, in.from(i, 0)...)
              : detail::walk_line<false>(length, out.from(i, 0), f, in.from(i, 0)...);
  }
  if (streams) _mm_sfence(); // another thread may read the output as soon as the caller says so
}

} // namespace zelk::trans
