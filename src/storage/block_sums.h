// What whole blocks add to the elements of one block row: in memory, or in registers where a block is small.
#pragma once

#include "simd/transpose.h"
#include "storage/blocks.h"

namespace zelk {

// Elements in registers, for blocks of 1, 4, 5, 6 or 8. They are rounded like those in memory.
template <class Lines, class T, int size> struct block_sums {
  static constexpr int width = std::min<int>(4, 32 / sizeof(T)), strips = size / width, rest = size % width;
  using V = elements<T, width>;
  using E = element_register<T>;
  using last_step = std::conditional_t<Lines::template straight<T>(size) == size, plain_step, half_whole_step>;
  V strip[strips + 1];
  E single[rest + 1];

  ZELK_INLINE void take(const T *y) {
#pragma GCC unroll 8
    for (int s = 0; s < strips; ++s) strip[s] = load<V>(y + s * width);
#pragma GCC unroll 8
    for (int s = 0; s < rest; ++s) single[s] = load<E>(y + strips * width + s);
  }
  ZELK_INLINE void put(T *y) const {
#pragma GCC unroll 8
    for (int s = 0; s < strips; ++s) store(y + s * width, strip[s]);
#pragma GCC unroll 8
    for (int s = 0; s < rest; ++s) store(y + strips * width + s, single[s]);
  }

  // Line i gives element i its product with x.
  ZELK_INLINE void add_dots(const T *block, const T *x) {
#pragma GCC unroll 8
    for (int s = 0; s < strips; ++s) strip[s] = add_dots_of_lines(strip[s], block + s * width * size, x);
#pragma GCC unroll 8
    for (int s = 0; s < rest; ++s) {
      const T *const line = block + (strips * width + s) * size;
      if constexpr (size == 5 || size == 6)
        single[s] = plain_lines::add_short_dot<size, T>(single[s], line, x);
      else
        single[s] =
            sum_row<plain_lines::order<T>()>(0, size, products_of(in_a_row<T>{line}, in_a_row<T>{x}), single[s]);
    }
  }

  // Every line, times its own element of x, goes onto all elements.
  ZELK_INLINE void add_updates(const T *block, const T *x) {
#pragma GCC unroll 8
    for (int k = 0; k < size; ++k) {
      const T *const line = block + k * size;
      const T factor = load<T>(x + k);
#pragma GCC unroll 8
      for (int s = 0; s < strips; ++s)
        strip[s] = plain_step::add<T, false>(strip[s], load<V>(line + s * width), broadcast_element<V>(factor));
#pragma GCC unroll 8
      for (int s = 0; s < rest; ++s)
        single[s] =
            last_step::template add<T, false>(single[s], load<E>(line + strips * width + s), to_register(factor));
    }
  }

  ZELK_INLINE void add(bool by_dots, int64_t, const T *block, const T *x) {
    if (by_dots)
      add_dots(block, x);
    else
      add_updates(block, x);
  }

private:
  // As many lines as a strip has elements: their sums meet side by side.
  static ZELK_INLINE V add_dots_of_lines(V sum, const T *lines, const T *x) {
    constexpr int step = plain_lines::order<T>().smallest().entries;
    V sums[width];
#pragma GCC unroll 4
    for (int l = 0; l < width; ++l) {
      const T *const line = lines + l * size;
      if constexpr (size <= 6) {
        sums[l] = times<T>(load<V>(line), load<V>(x));
        if constexpr (width == 2) sums[l] = sums[l] + times<T>(load<V>(line + 2), load<V>(x + 2));
      } else {
        V first{}, second{};
#pragma GCC unroll 2
        for (int k = 0; k < size; k += step) {
          first = plain_step::add<T, true>(first, load<V>(line + k), load<V>(x + k));
          if constexpr (step > width)
            second = plain_step::add<T, true>(second, load<V>(line + k + width), load<V>(x + k + width));
        }
        sums[l] = step > width ? first + second : first;
      }
    }
    transpose<parts<T>>(sums);
    if constexpr (width == 4) sums[0] = sums[0] + sums[2], sums[1] = sums[1] + sums[3];
    const auto add_column = [=](V to, int k) {
      return plain_step::add<T, false>(to, at_steps<T>{lines + k, size}.template take<V>(0),
                                       broadcast_element<V>(load<T>(x + k)));
    };
    if constexpr (size == 6) sums[0] = add_column(sums[0], 4), sums[1] = add_column(sums[1], 5);
    sum = sum + (sums[0] + sums[1]);
    return size == 5 ? add_column(sum, 4) : sum;
  }
};

// Elements in memory, for blocks of any size.
template <class Lines, class T> struct block_sums<Lines, T, 0> {
  T *y;

  ZELK_INLINE void take(T *from) { y = from; }
  ZELK_INLINE void put(T *) const {}
  ZELK_INLINE void add(bool by_dots, int64_t size, const T *block, const T *x) {
    if (by_dots)
      Lines::template dots<T>(block, size, x, y);
    else
      Lines::template updates<T>(block, size, x, y);
  }
};

} // namespace zelk
