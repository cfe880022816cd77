// The walk over an output matrix, tile by tile, in an order that suits the caches. Copies, transpositions and sums are
// this walk with a formula.
#pragma once

#include <algorithm>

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

template <bool streams, int rows, class T, class F, class... Tile>
ZELK_INLINE void store_tile(matrix<T> out, const F &f, const Tile &...t) {
#pragma GCC unroll 8
  for (int i = 0; i < rows; ++i) {
    const auto v = f(t.row[i]...);
    if constexpr (streams)
      _mm256_stream_si256(reinterpret_cast<__m256i *>(out.p + i * out.line), __m256i(v));
    else
      store(out.p + i * out.line, v);
  }
}

// The processor doesn't foresee short pieces of one line after another.
template <int rows, class T> ZELK_INLINE void fetch_ahead(const matrix<T> &m, int64_t length) {
  if (m.step != 1) return;
#pragma GCC unroll 8
  for (int i = 4 * rows; i < 5 * rows; ++i) {
    for (int64_t j = 0; j < length; j += 64 / sizeof(T)) _mm_prefetch(m.from(i, j).p, _MM_HINT_T1);
  }
}

// Whole tiles, `rows` lines high.
template <bool streams, int rows, class T, class F, class... In>
void walk_tiles(int64_t lines, int64_t length, matrix<T> out, const F f, const In... in) {
  constexpr int w = tile_width<T>;
  for (int64_t i = 0; i < lines; i += rows) {
    if constexpr (rows > 1) {
      if (!streams) fetch_ahead<rows>(out.from(i, 0), length);
      (fetch_ahead<rows>(in.from(i, 0), length), ...);
    }
    for (int64_t j = 0; j < length; j += w)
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

} // namespace detail

// Outputs from this size on are written past the caches.
inline constexpr int64_t streaming_bytes = 8 << 20;

// out(i, j) = f(in(i, j)...) for `lines` lines of `length` elements. f gets registers of any width that hold whole
// elements. With operands along the lines only, elements are taken one after another: the output may then overlap an
// operand that it doesn't overtake.
template <class T, class F, class... In>
void walk(int64_t lines, int64_t length, matrix<T> out, const F f, const In... in) {
  constexpr bool turns = (std::is_same_v<In, operand<reading::across, T>> || ...);
  const bool in_registers = out.step == 1 && (in.fits_registers() && ...);
  const bool without_gaps = out.line == length && ((in.line == length) && ...);
  if (!turns && in_registers && without_gaps) { // all lines are one
    length *= lines;
    lines = 1;
  }
  // Tiles begin at cache lines where they can. Those of a transposition can when they do so on every line.
  const bool aligned = uintptr_t(out.p) % sizeof(T) == 0 && (!turns || out.line * sizeof(T) % 32 == 0);
  const bool streams = in_registers && aligned && lines * length * int64_t(sizeof(T)) >= streaming_bytes;

  // Some lines of a transposed operand are read side by side, a strip at a time. When the output needs no reading and
  // nothing else is read, few lines and long strips do best; but not for the sixteen lines under two tiles of floats
  // when they lie pages apart and compete for the same places in the caches.
  const bool crowded = sizeof(T) == 4 && ((in.step * sizeof(T) % 4096 == 0) || ...);
  const bool alone = streams && sizeof...(In) == 1 && !crowded;
  const int64_t strip = !turns ? 1 : alone ? 2048 : 256, chunk = alone ? 16 : 256 / sizeof(T);
  for (int64_t i = 0; i < lines; i += strip) {
    const int64_t height = std::min(strip, lines - i);
    for (int64_t j = 0, width; j < length; j += width) {
      const matrix<T> to = out.from(i, j);
      const int64_t lead = aligned && (turns || streams) ? -uintptr_t(to.p) % 64 / sizeof(T) : 0;
      width = std::min(turns ? lead + chunk : length, length - j);
      if (in_registers)
        detail::walk_block<turns ? tile_width<T> : 1>(height, width, lead, streams, to, f, in.from(i, j)...);
      else
        detail::walk_elements(height, width, to, f, in.from(i, j)...);
    }
  }
  if (streams) _mm_sfence(); // another thread may read the output as soon as the caller says so
}

} // namespace zelk::trans
