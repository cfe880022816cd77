// What whole blocks add to the elements of one block row: in registers where blocks are small, else in memory.
#pragma once

#include "simd/transpose.h"
#include "storage/blocks.h"

namespace zelk {

// For blocks of 1 and 4 to 8. Registers hold up to four elements, those behind them lie singly. All are rounded as
// `Lines` rounds them in memory.
template <class Lines, class T, int size> struct block_sums {
  static constexpr int width = std::min<int>(4, 32 / sizeof(T)), whole = size / width, rest = size % width;
  using V = elements<T, width>;
  using E = element_register<T>;
  V wide[whole + 1];
  E single[rest + 1];

  // Calls work(sums, i) for each register. Its first element is element i.
  template <class Work> ZELK_INLINE void each(const Work &work) {
#pragma GCC unroll 8
    for (int r = 0; r < whole; ++r) work(wide[r], r * width);
#pragma GCC unroll 4
    for (int r = 0; r < rest; ++r) work(single[r], whole * width + r);
  }
  ZELK_INLINE void take(const T *y) {
    each([=]<class R>(R &sums, int i) { sums = load<R>(y + i); });
  }
  ZELK_INLINE void put(T *y) {
    each([=](auto &sums, int i) { store(y + i, sums); });
  }

  // By dots, line i gives element i its product with x. Else every line, times its own element of x, goes onto all.
  ZELK_INLINE void add(bool by_dots, int64_t, const T *block, const T *x) {
    if (by_dots) {
      asm("" : "+r"(block)); // or the compiler loads the block ahead of the branch, and spills it
      each([=](auto &sums, int i) __attribute__((always_inline)) { sums = add_dots(sums, block + i * size, x); });
    } else {
      each([=](auto &sums, int i) __attribute__((always_inline)) {
        if (i < Lines::template straight<T>(size))
          sums = add_lines<plain_step>(sums, block + i, x);
        else
          sums = add_lines<half_whole_step>(sums, block + i, x);
      });
    }
  }

private:
  template <class Step, class R> static ZELK_INLINE R add_lines(R sums, const T *at, const T *x) {
#pragma GCC unroll 8
    for (int k = 0; k < size; ++k)
      sums = Step::template add<T, false>(sums, load<R>(at + k * size), broadcast_from<R>(x + k));
    return sums;
  }

  static ZELK_INLINE E add_dots(E sum, const T *line, const T *x) {
    if constexpr (size == 5 || size == 6)
      return Lines::template add_short_dot<size, T>(sum, line, x);
    else
      return sum_row<Lines::template order<T>()>(0, size, products_of(in_a_row<T>{line}, in_a_row<T>{x}), sum);
  }

  // As many lines as the register has elements. What their own registers have summed up meets side by side.
  static ZELK_INLINE V add_dots(V sum, const T *lines, const T *x) {
    constexpr int step = Lines::template order<T>().smallest().entries, ordered = size > 6 ? size / step * step : 4;
    const auto add_column = [=](V to, int k) {
      const at_steps<T> column{lines + k, size};
      return plain_step::add<T, (size > 6)>(to, column.template take<V>(0), broadcast_from<V>(x + k));
    };
    if constexpr (ordered > 0) {
      V sums[width];
#pragma GCC unroll 4
      for (int l = 0; l < width; ++l) {
        V halves[2] = {};
#pragma GCC unroll 4
        for (int k = 0; k < ordered; k += width) {
          V &half = halves[k % step / width];
          const V a = load<V>(lines + l * size + k), other = load<V>(x + k);
          half = size > 6 ? plain_step::add<T, true>(half, a, other) : times<T>(a, other);
        }
        sums[l] = ordered > width && step > width ? halves[0] + halves[1] : halves[0];
      }
      transpose<parts<T>>(sums);
      if constexpr (width == 4) sums[0] = sums[0] + sums[2], sums[1] = sums[1] + sums[3];
      if constexpr (size == 6) sums[0] = add_column(sums[0], 4), sums[1] = add_column(sums[1], 5);
      sum = sum + (sums[0] + sums[1]);
    }
#pragma GCC unroll 8
    for (int k = size == 6 ? 6 : ordered; k < size; ++k) sum = add_column(sum, k);
    return sum;
  }
};

// Blocks of any size.
template <class Lines, class T> struct block_sums<Lines, T, 0> {
  T *y;

  ZELK_INLINE void take(T *from) { y = from; }
  ZELK_INLINE void put(T *) {}
  ZELK_INLINE void add(bool by_dots, int64_t size, const T *block, const T *x) {
    if (by_dots)
      Lines::template dots<T>(block, size, x, y);
    else
      Lines::template updates<T>(block, size, x, y);
  }
};

} // namespace zelk
