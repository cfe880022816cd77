// Walks over matrices, tile by tile, in an order that suits the caches. Copies, transpositions and sums are one walk
// with a formula.
#pragma once

#include <algorithm>
#include <cstdlib>

#include "dense/tile.h"

namespace zelk {

// A matrix in memory, with any strides. They are kept in bytes, so that complex elements can lie an odd number of reals
// apart.
template <class T> struct strided {
  T *p;
  int64_t line, step; // from line to line, and from element to element within one

  strided(T *p, int64_t line, int64_t step = 1) : p(p), line(line * sizeof(T)), step(step * sizeof(T)) {}
  template <class U>
  requires(!std::is_same_v<U, T> && std::is_same_v<const U, T>) strided(const strided<U> &other)
      : p(other.p), line(other.line), step(other.step) {}

  // The same place with other strides, in bytes.
  strided with(int64_t other_line, int64_t other_step) const {
    strided m = *this;
    m.line = other_line;
    m.step = other_step;
    return m;
  }
  strided transposed() const { return with(step, line); }
  strided from(int64_t i, int64_t j) const {
    strided m = *this;
    m.p = behind(p, i * line + j * step);
    return m;
  }
  // Lines of elements without gaps.
  bool is_packed() const { return step == sizeof(T); }
};

// ---- what a copy does to its elements ----

struct moved {
  template <class V> ZELK_INLINE V operator()(V x) const { return x; }
};

// Only the sign bits of the imaginary parts change.
struct conjugated {
  template <class V> ZELK_INLINE V operator()(V x) const { return combine_parts(x, -x); }
};

// ---- operands ----

// An operand's elements (i, j) meet those of the output. They are consecutive along the output's lines, or across them:
// then the operand is stored transposed.
enum class reading { along, across };

template <reading how, class T> struct operand : strided<const T> {
  operand(strided<const T> stored) : strided<const T>(how == reading::along ? stored : stored.transposed()) {}
  operand(const T *p, int64_t ld) : operand(strided<const T>(p, ld)) {}

  operand from(int64_t i, int64_t j) const {
    operand other = *this;
    other.p = strided<const T>::from(i, j).p;
    return other;
  }
  bool fits_registers() const { return (how == reading::along ? this->step : this->line) == sizeof(T); }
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
void walk_elements(int64_t lines, int64_t length, strided<T> out, const F f, const In... in) {
  using E = reg<real_of<T>, parts<T>>;
  for (int64_t i = 0; i < lines; ++i) {
    for (int64_t j = 0; j < length; ++j) store<E>(out.from(i, j).p, f(load<E>(in.from(i, j).p)...));
  }
}

// Elements before the next cache line.
template <class T> int64_t until_cache_line(const T *p) { return -uintptr_t(p) % 64 / sizeof(T); }

// One line, a register at a time. Streaming, the registers begin at a cache line.
template <bool streams, class T, class F, class... In>
void walk_line(int64_t length, strided<T> out, const F f, const In... in) {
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
ZELK_INLINE void store_tile(strided<T> out, const F &f, const Tile &...t) {
#pragma GCC unroll 8
  for (int i = 0; i < rows; ++i) store(behind(out.p, i * out.line), f(t.row[i]...));
}

// The processor doesn't foresee that many lines are read side by side. For tiles that together are a cache line high,
// asks for as much of what comes four cache lines or groups of lines later.
template <class T> ZELK_INLINE void fetch_ahead(const strided<T> &m, int64_t j) {
  constexpr int w = tile_width<T>;
#pragma GCC unroll 8
  for (int k = 0; k < w; ++k)
    _mm_prefetch(m.is_packed() ? m.from(8 * w + j % (2 * w) + k, j).p : m.from(8 * w, j + k).p, _MM_HINT_T1);
}

// Some lines under each other, at most as many as a cache line has elements: a transposed operand's cache lines are
// read at once.
template <bool far, class T, class F, class... In>
ZELK_INLINE void walk_group(int64_t lines, int64_t length, strided<T> out, const F &f, const In &...in) {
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
void walk_across(int64_t lines, int64_t length, strided<T> out, const F f, const In... in) {
  constexpr int64_t whole = 64 / sizeof(T), width = 4 * whole, most = width + whole, strip = 8192 / sizeof(T);
  alignas(64) T aside[streams ? whole * most : 1];
  const bool aligned = uintptr_t(out.p) % 64 == 0 && out.line % 64 == 0; // nothing to compute again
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
        walk_group<true>(height, std::min(reach, left), strided<T>(aside, most), f, in.from(i, j)...);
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
            walk_line<true>(end - start, strided<T>(to + start, 0), moved{},
                            operand<reading::along, T>(from + start, 0));
          }
        }
      }
    }
  }
}

} // namespace detail

// Large results are written past the caches. Buffers, which somebody reads soon, stay in them.
enum class output { result, buffer };
inline constexpr int64_t streaming_bytes = 4 << 20;

// out(i, j) = f(in(i, j)...) for `lines` lines of `length` elements. f gets registers of any width that hold whole
// elements. With operands along the lines only, elements are taken one after another: the output may then overlap an
// operand that it doesn't overtake.
template <output kind = output::result, class T, class F, class... In>
void walk_matrix(int64_t lines, int64_t length, strided<T> out, const F f, const In... in) {
  constexpr bool turns = (std::is_same_v<In, operand<reading::across, T>> || ...);
  if (!out.is_packed() || !(in.fits_registers() && ...)) {
    detail::walk_elements(lines, length, out, f, in...);
    return;
  }
  const int64_t line = length * sizeof(T), bytes = lines * line;
  if (!turns && out.line == line && ((in.line == line) && ...)) { // all lines are one
    length *= lines;
    lines = 1;
  }
  const auto run = [&]<bool streams>(std::bool_constant<streams>) {
    if constexpr (turns)
      detail::walk_across<streams>(lines, length, out, f, in...);
    else
      for (int64_t i = 0; i < lines; ++i) detail::walk_line<streams>(length, out.from(i, 0), f, in.from(i, 0)...);
  };
  if constexpr (kind == output::result) {
    // Elements can't meet a cache line's start if they lie across it, or if lines are an odd number of reals apart.
    if ((uintptr_t(out.p) | out.line) % sizeof(T) == 0 && bytes >= streaming_bytes) {
      run(std::true_type{});
      _mm_sfence(); // another thread may read the output as soon as the caller says so
      return;
    }
  }
  run(std::false_type{});
}

// to(i, j) = from(i, j) for two matrices that don't overlap, in whichever order suits their strides. Gathering strided
// lines into a buffer, scattering them and transposing are all this.
template <output kind = output::result, class T>
void copy_block(int64_t lines, int64_t length, strided<T> to, std::type_identity_t<strided<const T>> from) {
  const auto distance = [](int64_t x, int64_t y) { return std::abs(x) + std::abs(y); };
  const bool is_turned = to.line == sizeof(T) || distance(to.line, from.line) < distance(to.step, from.step);
  if (!to.is_packed() && is_turned) {
    std::swap(lines, length);
    to = to.transposed();
    from = from.transposed();
  }
  if (from.line == sizeof(T) && !from.is_packed())
    walk_matrix<kind>(lines, length, to, moved{}, operand<reading::across, T>(from.transposed()));
  else
    walk_matrix<kind>(lines, length, to, moved{}, operand<reading::along, T>(from));
}

} // namespace zelk
