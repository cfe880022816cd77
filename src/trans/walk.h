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

// Whole tiles, `rows` lines high.
template <bool streams, int rows, class T, class F, class... In>
void walk_tiles(int64_t lines, int64_t length, matrix<T> out, const F f, const In... in) {
  constexpr int w = tile_width<T>;
  for (int64_t i = 0; i < lines; i += rows) {
    for (int64_t j = 0; j < length; j += w)
      store_tile<streams, rows>(out.from(i, j), f, in.from(i, j).template load_tile<rows>()...);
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
  constexpr int w = tile_width<T>, cache_line = 64;
  constexpr bool turns = (std::is_same_v<In, operand<reading::across, T>> || ...);
  constexpr int rows = turns ? w : 1;
  // A strip of a transposed operand is read along its lines, some of them side by side; whole cache lines are written.
  constexpr int64_t strip = turns ? 16384 / sizeof(T) : 1, chunk = 2 * cache_line / sizeof(T);

  const bool in_registers = out.step == 1 && (in.fits_registers() && ...);
  const bool aligned =
      reinterpret_cast<uintptr_t>(out.p) % sizeof(T) == 0 && (!turns || out.line * sizeof(T) % 32 == 0);
  const bool streams = in_registers && aligned && lines * length * int64_t(sizeof(T)) >= streaming_bytes;

  for (int64_t i0 = 0; i0 < lines; i0 += strip) {
    const int64_t height = std::min(strip, lines - i0);
    for (int64_t j0 = 0, width; j0 < length; j0 += width) {
      const matrix<T> to = out.from(i0, j0);
      int64_t lead = 0; // up to the next cache line
      if (streams || (turns && aligned)) lead = -reinterpret_cast<uintptr_t>(to.p) % cache_line / sizeof(T);
      width = std::min(turns ? lead + chunk : length, length - j0);
      if (!in_registers) {
        detail::walk_elements(height, width, to, f, in.from(i0, j0)...);
        continue;
      }
      lead = std::min(lead, width);
      const int64_t whole_height = height / rows * rows, whole_width = (width - lead) / w * w, end = lead + whole_width;
      detail::walk_elements(height, lead, to, f, in.from(i0, j0)...);
      if (streams)
        detail::walk_tiles<true, rows>(whole_height, whole_width, to.from(0, lead), f, in.from(i0, j0 + lead)...);
      else
        detail::walk_tiles<false, rows>(whole_height, whole_width, to.from(0, lead), f, in.from(i0, j0 + lead)...);
      detail::walk_elements(height - whole_height, whole_width, to.from(whole_height, lead), f,
                            in.from(i0 + whole_height, j0 + lead)...);
      detail::walk_elements(height, width - end, to.from(0, end), f, in.from(i0, j0 + end)...);
    }
  }
  if (streams) _mm_sfence(); // another thread may read the output as soon as the caller says so
}

} // namespace zelk::trans
