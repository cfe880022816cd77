// A tile of C in registers: what the kernels of all packed panels are made of.
//
// Complex rows lie in the registers as they do in memory and meet the real and the imaginary part of each element of B
// in a sum of their own; combine() brings the two together.
#pragma once

#include "blas/gemm/kernel.h"
#include "simd/unrolled.h"

namespace zelk {

// Sums that an element keeps in tiles too small to keep the processor's multipliers busy with one.
template <class T> constexpr int quick_sums(int rows, int cols) {
  if constexpr (std::is_same_v<T, float>) {
    const bool low = rows == 8 || rows == 4 || rows == 2;
    return (low && cols != 2) || (rows == 1 && cols == 1) ? 2 : 1;
  } else if constexpr (std::is_same_v<T, double>) {
    if ((rows == 8 || rows == 4) && cols == 1) return 4;
    return (rows == 4 && cols == 4) || (rows == 2 && cols == 1) || rows == 1 ? 2 : 1;
  } else {
    return rows * int(sizeof(T)) <= 32 && cols == 2 ? 2 : 1;
  }
}

namespace detail {
// Picks the lanes of some rows from one register, the others from a second one. The first lane is number `lane` of its
// column; registers repeat after `width` lanes, elements have `parts` of them.
struct rows_of_register {
  int lane, width, parts, from, to, lanes;
  constexpr int operator()(int i) const {
    const int row = (lane + i % width) / parts;
    return row >= from && row < to ? i : lanes + i;
  }
};
// Spreads the element that begins at a lane.
struct one_element {
  int lane, parts;
  constexpr int operator()(int i) const { return lane + i % parts; }
};
} // namespace detail

template <class T, int rows, int cols> struct product_tile {
  using R = real_of<T>;
  static constexpr int reals = rows * parts<T>; // in a column

  // Registers for a column. Two single numbers fill half a register, twice.
  static constexpr int width = reals >= lanes<reg<R>> ? lanes<reg<R>> : reals;
  static constexpr int high = reals / width, factors = cols * parts<T>;
  static constexpr bool repeated = sizeof(R) * width == 8 && width == 2;
  using V = std::conditional_t<repeated, reg<R, 4>, reg<R, width>>;
  using sums = V[factors][high];
  using values = V[cols][high];

  static ZELK_INLINE V read(const R *p) {
    if constexpr (repeated) { // moved, never computed, as one double
      const double both = load<double>(p);
      return V(reg<double, 2>{both, both});
    } else {
      return load<V>(p);
    }
  }
  static ZELK_INLINE void write(R *p, V v) {
    if constexpr (repeated)
      store(p, reg<double, 2>(v)[0]);
    else
      store(p, v);
  }

  // ---- sums ----

  static ZELK_INLINE void start(sums &sum, V value) {
#pragma GCC unroll 8
    for (int j = 0; j < factors; ++j) {
#pragma GCC unroll 8
      for (int i = 0; i < high; ++i) sum[j][i] = value;
    }
  }

  // One term of every element.
  static ZELK_INLINE void add(const R *a, const R *b, sums &sum) {
    V column[high];
#pragma GCC unroll 8
    for (int i = 0; i < high; ++i) column[i] = read(a + i * width);
#pragma GCC unroll 8
    for (int j = 0; j < factors; ++j) {
      const V factor = broadcast<V>(b[j]);
#pragma GCC unroll 8
      for (int i = 0; i < high; ++i) sum[j][i] = fma(column[i], factor, sum[j][i]);
    }
  }

  // k terms of every element. In the quick order, small tiles share whole groups of four among several sums, the first
  // of which goes on from `sum`.
  static ZELK_INLINE void add(int64_t k, const T *a_panel, const T *b_panel, sums &sum, term_order order) {
    const R *a = reinterpret_cast<const R *>(a_panel), *b = reinterpret_cast<const R *>(b_panel);
    constexpr int count = quick_sums<T>(rows, cols);
    if constexpr (count > 1) {
      if (order == term_order::quick && k >= 4) {
        V more[count - 1][factors][high] = {};
        for (; k >= 4; k -= 4) {
#pragma GCC unroll 4
          for (int p = 0; p < 4; ++p, a += reals, b += factors) add(a, b, p % count == 0 ? sum : more[p % count - 1]);
        }
#pragma GCC unroll 8
        for (int j = 0; j < factors; ++j) {
#pragma GCC unroll 8
          for (int i = 0; i < high; ++i) {
            sum[j][i] += more[0][j][i];
            if constexpr (count == 4) sum[j][i] += more[1][j][i] + more[2][j][i];
          }
        }
      }
    }
    // Not unrolled: the compiler would mix the steps and run out of registers.
#pragma GCC unroll 1
    for (; k > 0; --k, a += reals, b += factors) add(a, b, sum);
  }

  static ZELK_INLINE void combine(const sums &sum, values &value) {
#pragma GCC unroll 8
    for (int j = 0; j < cols; ++j) {
#pragma GCC unroll 8
      for (int i = 0; i < high; ++i) {
        if constexpr (is_complex<T>) // (re·re - im·im, im·re + re·im)
          value[j][i] = add_alternating(sum[2 * j][i], swap_pairs(sum[2 * j + 1][i]));
        else
          value[j][i] = sum[j][i];
      }
    }
  }

  // ---- C ----

  static ZELK_INLINE void prefetch(const T *c, int64_t ldc) {
#pragma GCC unroll 8
    for (int j = 0; j < cols; ++j) {
      __builtin_prefetch(c + j * ldc);
      __builtin_prefetch(c + j * ldc + rows - 1);
    }
  }

  static ZELK_INLINE void add_old(const T *c, int64_t ldc, values &value) {
#pragma GCC unroll 8
    for (int j = 0; j < cols; ++j) {
      const R *from = reinterpret_cast<const R *>(c + j * ldc);
#pragma GCC unroll 8
      for (int i = 0; i < high; ++i) value[j][i] = read(from + i * width) + value[j][i];
    }
  }

  static ZELK_INLINE void store_all(const values &value, T *c, int64_t ldc) {
#pragma GCC unroll 8
    for (int j = 0; j < cols; ++j) {
      R *to = reinterpret_cast<R *>(c + j * ldc);
#pragma GCC unroll 8
      for (int i = 0; i < high; ++i) write(to + i * width, value[j][i]);
    }
  }

  // ---- parts of a tile ----

  // Which of register i's lanes belong to rows from `from` to before `to`.
  static constexpr bool holds_all(int i, int from, int to) {
    return from * parts<T> <= i * width && (i + 1) * width <= to * parts<T>;
  }
  static constexpr bool holds_any(int i, int from, int to) {
    return from * parts<T> < (i + 1) * width && i * width < to * parts<T>;
  }
  // The lanes of those rows from x, the others from y.
  template <int i, int from, int to> static ZELK_INLINE V rows_from(V x, V y) {
    if constexpr (holds_all(i, from, to))
      return x;
    else
      return pick_lanes<lanes<V>, detail::rows_of_register{i * width, width, parts<T>, from, to, lanes<V>}>(x, y);
  }

  // One term of the elements in some rows and columns. Other rows in the same register take -0.0 times +0.0, which
  // leaves every sum as it is and raises no exception, whatever lies there.
  template <int row, int row_end, int col, int col_end>
  static ZELK_INLINE void add_part(const R *a, const R *b, sums &sum) {
    unrolled<high>([&]<int i>() __attribute__((always_inline)) {
      if constexpr (holds_any(i, row, row_end)) {
        const V column = rows_from<i, row, row_end>(read(a + i * width), broadcast<V>(R(-0.0)));
#pragma GCC unroll 8
        for (int j = col * parts<T>; j < col_end * parts<T>; ++j) {
          const V factor = rows_from<i, row, row_end>(broadcast<V>(b[j]), V{});
          sum[j][i] = fma(column, factor, sum[j][i]);
        }
      }
    });
  }
};

} // namespace zelk
