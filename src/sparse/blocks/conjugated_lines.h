// Lines of blocks whose elements are conjugated: the same two operations as in storage/blocks.h, rounded in ways of
// their own.
#pragma once

#include "storage/blocks.h"

namespace zelk {

// Single precision computes in double and rounds after every step. Sums stay in double from one step to the next, four
// floats to a register.
struct conjugated_single_precision {
  using narrow = reg<float, 4>;
  using wide = reg<double>;

  template <class T> static ZELK_INLINE wide add(wide sum, wide a, wide x) {
    return convert<wide>(convert<narrow>(conjugated_line_step::add<double_of<T>, false>(sum, a, x)));
  }

  // Dot products of `count` lines with x. Four sums of each meet first, the last elements follow one by one.
  template <int count, class T> static ZELK_INLINE void add_dots(const T *lines, int64_t size, const T *x, T *y) {
    using E = element_register<T>;
    constexpr int registers = parts<T>, step = 4 / registers;
    const int64_t end = size / 4 * 4;
    wide sums[registers][count] = {};
    for (int64_t k = 0; k < end; k += 4) {
#pragma GCC unroll 2
      for (int r = 0; r < registers; ++r) {
        const int64_t at = k + r * step;
        const wide other = convert<wide>(load<narrow>(x + at));
#pragma GCC unroll 4
        for (int l = 0; l < count; ++l)
          sums[r][l] = add<T>(sums[r][l], convert<wide>(load<narrow>(lines + l * size + at)), other);
      }
    }
#pragma GCC unroll 4
    for (int l = 0; l < count; ++l) {
      E sum = load<E>(y + l);
      if (end > 0) {
        const narrow four = convert<narrow>(sums[0][l]);
        if constexpr (is_complex<T>) {
          const narrow halves = four + convert<narrow>(sums[1][l]);
          sum = sum + (low_half(halves) + high_half(halves));
        } else {
          sum = sum + ((four[0] + four[2]) + (four[1] + four[3]));
        }
      }
      for (int64_t k = end; k < size; ++k)
        sum = conjugated_line_step::add<T, true>(sum, load<E>(lines + l * size + k), load<E>(x + k));
      store(y + l, sum);
    }
  }

  // Lines begin to end - 1 onto as many elements as `count` registers hold.
  template <int count, class T>
  static ZELK_INLINE void add_lines(const T *at, int64_t size, int64_t begin, int64_t end, const T *x, T *y) {
    constexpr int step = 4 / parts<T>;
    wide sums[count];
#pragma GCC unroll 4
    for (int r = 0; r < count; ++r) sums[r] = convert<wide>(load<narrow>(y + r * step));
    for (int64_t j = begin; j < end; ++j) {
      const wide other = convert<wide>(broadcast_from<narrow>(x + j));
#pragma GCC unroll 4
      for (int r = 0; r < count; ++r)
        sums[r] = add<T>(sums[r], convert<wide>(load<narrow>(at + j * size + r * step)), other);
    }
#pragma GCC unroll 4
    for (int r = 0; r < count; ++r) store(y + r * step, convert<narrow>(sums[r]));
  }
};

// Real types add up in another way here, too. Doubles take eight lines at a time.
struct conjugated_lines {
  static constexpr row_sum by_4_then_whole{{{4, 4}}, rounded_rest};

  // Never inline: where the size is known, the compiler warns of loops that it can't see are empty.
  template <class T, bool side_by_side = true>
  [[gnu::noinline]] static void dots(const T *block, int64_t size, const T *x, T *y) {
    if constexpr (sizeof(real_of<T>) == 4) {
      using lines = conjugated_single_precision;
      int64_t i = 0;
      for (; i + 4 <= size; i += 4) lines::add_dots<4>(block + i * size, size, x, y + i);
      for (; i < size; ++i) lines::add_dots<1>(block + i * size, size, x, y + i);
    } else {
      using E = element_register<T>;
      const int64_t grouped = side_by_side ? size / 8 * 8 : 0;
      for (int64_t i = 0; i < size; ++i) {
        const in_a_row<T> line{block + i * size}, xs{x};
        const E old = load<E>(y + i);
        if (i < grouped) {
          constexpr row_sum order = is_complex<T> ? by_4_then_whole : by_4;
          store(y + i, sum_row<order>(0, size, products_of<conjugated_line_step>(line, xs), old));
        } else {
          constexpr row_sum order = is_complex<T> ? rounded_by_4 : quarters_16_4;
          store(y + i, sum_row<order>(0, size, products_of<difference_step<true>>(line, xs), old));
        }
      }
    }
  }

  template <class T> static void updates(const T *block, int64_t size, const T *x, T *y) {
    using E = element_register<T>;
    constexpr bool in_groups = std::is_same_v<real_of<T>, double>;
    const int64_t straight = size / 4 * 4, grouped = in_groups ? size / 8 * 8 : 0;
    constexpr bool is_z = std::is_same_v<T, zelk_complex_double>;
    const int64_t step = is_z ? 8 : plain_lines::lines_at_once<T>(size);
    for (int64_t j = 0; j < size; j += step) {
      const int64_t end = std::min(size, j + step);
      if constexpr (!in_groups) {
        using lines = conjugated_single_precision;
        constexpr int width = 4 / parts<T>;
        int64_t i = 0;
        for (; i + 4 * width <= straight; i += 4 * width) lines::add_lines<4>(block + i, size, j, end, x, y + i);
        for (; i < straight; i += width) lines::add_lines<1>(block + i, size, j, end, x, y + i);
      } else {
        plain_lines::each_width<T>(0, straight, [=]<class V>(V, int64_t i) {
          const V sum = load<V>(y + i);
          if constexpr (is_z) {
            if (end - j == 8) return store(y + i, add_eight(sum, block + j * size + i, size, x + j));
          }
          store(y + i, plain_lines::add_lines<conjugated_line_step, T, false>(sum, block + i, size, j, end, x));
        });
      }
    }
    for (int64_t i = straight; i < size; ++i) {
      E sum = load<E>(y + i);
      int64_t j = 0;
      if constexpr (in_groups) {
        for (; j < grouped; j += 8) sum = add_eight_singly<T>(sum, block + j * size + i, size, x + j);
      }
      store(y + i, plain_lines::add_lines<conjugated_line_step, T, is_complex<T>>(sum, block + i, size, j, size, x));
    }
  }

  // Eight lines onto a register of double complex elements: the real products one by one, the imaginary ones in pairs.
  template <class V>
  static ZELK_INLINE V add_eight(V sum, const zelk_complex_double *at, int64_t size, const zelk_complex_double *x) {
    V real = sum, t[8];
#pragma GCC unroll 8
    for (int j = 0; j < 8; ++j) {
      const V a = load<V>(at + j * size), turned = swap_pairs(a);
      const zelk_complex_double other = load<zelk_complex_double>(x + j);
      const V x_re = broadcast<V>(other.re), x_im = broadcast<V>(other.im);
      real = fma(x_im, turned, fma(x_re, a, real));
      t[j] = fma(x_im, turned, -(x_re * a));
    }
    return combine_parts(real, ((((sum + t[0]) + t[3]) + t[5]) + t[7]) + (((t[1] + t[2]) + t[4]) + t[6]));
  }

  // Eight lines onto one element behind the whole registers.
  template <class T> static ZELK_INLINE element_register<T> add_eight_singly(element_register<T> sum, const T *at,
                                                                             int64_t size, const T *x) {
    using E = element_register<T>;
    const auto line = [=](int j) { return load<E>(at + j * size); };
    const auto other = [=](int j) { return load<E>(x + j); };
    if constexpr (is_complex<T>) {
      const auto w = [=](int j) { return times<T>(conjugate<T>(line(j)), other(j)); };
      return (((sum + w(0)) + (w(2) + w(1))) + (w(5) + (w(4) + w(3)))) + (w(7) + w(6));
    } else {
      const auto pair = [=](int j) { return fma(line(j), other(j), line(j + 4) * other(j + 4)); };
      return ((pair(0) + pair(2)) + (pair(1) + pair(3))) + sum;
    }
  }
};

// The same with one dot product at a time, as a block that isn't transposed takes them.
struct conjugated_lines_in_turn : conjugated_lines {
  template <class T> static void dots(const T *block, int64_t size, const T *x, T *y) {
    conjugated_lines::dots<T, false>(block, size, x, y);
  }
};

} // namespace zelk
