// Products of block rows with a dense matrix, tile by tile: some rows of the blocks by some dense columns, which lie in
// the lanes of registers. The tile's elements of C stay there while all blocks of the block row pass.
//
// What becomes of them is said by rules, an object with
//     start(old, r)      what an element's sum begins with
//     add(sum, a, x, r)  adds a·x, an element of A and its partner in B
//     finish(sum, old, r)
// All are numbers N as in simd/lanes.h, one for each lane. r is the row within the tile, and old() reads C. Runs of a
// block's columns can have rules of their own: see `taking`.
#pragma once

#include "dense/columns.h"
#include "simd/lanes.h"
#include "simd/unrolled.h"
#include "storage/blocks.h"

namespace zelk::ZELK_WIDTH {

enum class taking {
  singly, // each product by itself
  apart,  // runs have sums of their own, which begin with begin(r) and reach C's through join(sum, own, r)
  at_once // add(sum, a, x, r) adds a whole run: a(k) and x(k) are its elements
};

struct tile_shape {
  int rows, registers; // a complex register is two
  bool partial;        // its one register may have lanes behind the last column
  taking products = taking::singly;
  int run = 0; // columns of a block; 0: all of them, however many
};

// Elements of a row in as many columns as N has lanes, or, if partial, in the first `count` of them.
template <class N, bool partial, class T, layout order>
ZELK_INLINE N load_lanes(const dense_columns<T, order> &m, int64_t row, int64_t column, int64_t count) {
  using E = std::remove_const_t<T>;
  T *const p = m.element(row, column);
  if constexpr (lanes<N> == 1) {
    return zelk::load_lanes<N>(p);
  } else if constexpr (order == layout::column_major) { // lanes behind the last column repeat it
    const auto place = [=, &m](int i) { return p + (partial ? std::min<int64_t>(i, count - 1) : i) * m.ld; };
    if constexpr (is_complex<E>)
      return gather_split<real_of<N>>(place);
    else
      return from_elements<N, E>([&](int i) { return load<E>(place(i)); });
  } else {
    return partial ? load_part<N>(p, count) : zelk::load_lanes<N>(p);
  }
}

// Rows of a column-major matrix that share 16 bytes of a column.
template <class T> inline constexpr int rows_at_once = sizeof(T) < 16 ? 16 / sizeof(T) : 1;

// The same for rows_at_once rows, of which `rows` exist: columns come as they lie, and are transposed.
template <class N, bool partial, class T>
ZELK_INLINE void load_rows(const dense_columns<const T, layout::column_major> &m, int64_t row, int64_t column,
                           int64_t count, int64_t rows, N *to) {
  using U = std::conditional_t<is_complex<T>, double, T>; // single complex elements move as a whole
  using H = reg<U, 16 / sizeof(U)>;
  constexpr int n = rows_at_once<T>, width = 32 / sizeof(U);
  const T *const p = m.element(row, column);
  const auto half = [&](int i) __attribute__((always_inline)) {
    const T *const from = p + (partial ? std::min<int64_t>(i, count - 1) : i) * m.ld;
    return rows >= n ? load<H>(from) : load_part<H>(from, rows);
  };
  const auto take = [&](int first, reg<U> *lines) __attribute__((always_inline)) {
    reg<U> all[n];
    unrolled<n>([&]<int i>()
                    __attribute__((always_inline)) { all[i] = join(half(first + i), half(first + i + width / 2)); });
    transpose_in_halves(all);
    unrolled<n>([&]<int i>() __attribute__((always_inline)) { lines[i] = all[i]; });
  };
  if constexpr (is_complex<T>) {
    using V = real_of<N>;
    reg<U> low[n], high[n];
    take(0, low);
    take(width, high);
    unrolled<n>([&]<int i>() __attribute__((always_inline)) {
      to[i] = {real_parts(V(low[i]), V(high[i])), imaginary_parts(V(low[i]), V(high[i]))};
    });
  } else {
    take(0, to);
  }
}

template <class N, class T, layout order>
ZELK_INLINE void store_lanes(const dense_columns<T, order> &m, int64_t row, int64_t column, int64_t count, N v) {
  T *const p = m.element(row, column);
  if constexpr (order == layout::column_major) {
    T each[lanes<N>];
    zelk::store_lanes(each, v);
#pragma GCC unroll 8
    for (int i = 0; i < lanes<N>; ++i) {
      if (i < count) store(p + i * m.ld, each[i]);
    }
  } else if (count >= lanes<N>) {
    zelk::store_lanes(p, v);
  } else if constexpr (lanes<N> != 1) {
    store_part(p, v, count);
  }
}

// rows_at_once whole rows, the way back.
template <class N, class T> ZELK_INLINE void store_rows(const dense_columns<T, layout::column_major> &m, int64_t row,
                                                        int64_t column, int64_t count, const N *from) {
  using U = std::conditional_t<is_complex<T>, double, T>;
  constexpr int n = rows_at_once<T>, width = 32 / sizeof(U);
  T *const p = m.element(row, column);
  const auto put = [&](int first, reg<U>(&all)[n]) __attribute__((always_inline)) {
    transpose_in_halves(all);
    unrolled<n>([&]<int i>() __attribute__((always_inline)) {
      const int low = first + i, high = low + width / 2;
      if (low < count) store(p + low * m.ld, low_half(all[i]));
      if (high < count) store(p + high * m.ld, high_half(all[i]));
    });
  };
  reg<U> low[n], high[n];
  unrolled<n>([&]<int i>() __attribute__((always_inline)) {
    if constexpr (is_complex<T>)
      low[i] = reg<U>(alternate_low(from[i].re, from[i].im)), high[i] = reg<U>(alternate_high(from[i].re, from[i].im));
    else
      low[i] = from[i];
  });
  put(0, low);
  if constexpr (is_complex<T>) put(width, high);
}

// A = `a` times B onto C. The columns that count are those of `c`.
template <class T, layout order> struct block_product {
  block_matrix<T> a;
  dense_columns<const T, order> b;
  dense_columns<T, order> c;

  // Rows that move between registers and dense columns together.
  template <class N> static constexpr int together =
      order == layout::column_major &&lanes<N> != 1 ? rows_at_once<T> : 1;

  // Block row i, rows `row` and up of its blocks, `count` columns from `column` on.
  template <tile_shape shape, class N, class Rules>
  ZELK_INLINE void multiply_tile(int64_t i, int64_t row, int64_t column, int64_t count, const Rules &rules) const {
    constexpr int registers = shape.registers;
    const int64_t down = a.column_major ? 1 : a.size, along = a.column_major ? a.size : 1;
    const int64_t first = i * a.size + row;
    N sums[shape.rows][registers];
    const auto each = [&](const auto &work) __attribute__((always_inline)) {
      unrolled<shape.rows>([&]<int r>() __attribute__((always_inline)) {
        unrolled<registers>([&]<int q>() __attribute__((always_inline)) { work(r, q); });
      });
    };
    const auto old = [&](int r, int q) __attribute__((always_inline)) {
      return [ =, this ]() __attribute__((always_inline)) {
        return load_lanes<N, shape.partial>(c, first + r, column + q * lanes<N>, count);
      };
    };
    each([&](int r, int q) __attribute__((always_inline)) { sums[r][q] = rules.start(old(r, q), r); });
    for (int64_t p = a.begin(i); p < a.end(i); ++p) {
      const T *const block = a.block(p) + row * down;
      const int64_t b_row = a.column(p) * a.size;
      const auto element = [=](int r, int64_t k) __attribute__((always_inline)) {
        return spread<N>(load<T>(block + r * down + k * along));
      };
      const int64_t run = shape.run > 0 ? shape.run : a.size;
      const auto add_singly = [&](auto &to, int64_t k) __attribute__((always_inline)) {
        each_row_of_b<shape.run, N, registers, shape.partial>(
            b_row + k, run, column, count, [&](int64_t j, const N *x) __attribute__((always_inline)) {
              unrolled<shape.rows>([&]<int r>() __attribute__((always_inline)) {
                const N own = element(r, k + j);
                unrolled<registers>([&]<int q>() __attribute__((always_inline)) { rules.add(to[r][q], own, x[q], r); });
              });
            });
      };
      if constexpr (shape.products == taking::singly) {
        add_singly(sums, 0);
      } else {
        for (int64_t k = 0; k < a.size; k += run) {
          if constexpr (shape.products == taking::apart) {
            N own[shape.rows][registers];
            each([&](int r, int q) __attribute__((always_inline)) { own[r][q] = rules.begin(r); });
            add_singly(own, k);
            each([&](int r, int q) __attribute__((always_inline)) { rules.join(sums[r][q], own[r][q], r); });
          } else {
            constexpr int kept = shape.run > 0 ? shape.run : 16; // those behind them are read again for every row
            N x[kept][registers];
            each_row_of_b<shape.run, N, registers, shape.partial>(
                b_row + k, std::min<int64_t>(kept, run), column,
                count, [&](int64_t j, const N *one) __attribute__((always_inline)) {
                  unrolled<registers>([&]<int q>() __attribute__((always_inline)) { x[j][q] = one[q]; });
                });
            each([&](int r, int q) __attribute__((always_inline)) {
              rules.add(
                  sums[r][q], [&](int64_t j) __attribute__((always_inline)) { return element(r, k + j); },
                  [&](int64_t j) __attribute__((always_inline)) {
                    return j < kept ? x[j][q]
                                    : load_lanes<N, shape.partial>(b, b_row + k + j, column + q * lanes<N>, count);
                  },
                  r);
            });
          }
        }
      }
    }
    each([&](int r, int q) __attribute__((always_inline)) { sums[r][q] = rules.finish(sums[r][q], old(r, q), r); });
    unrolled<registers>([&]<int q>() __attribute__((always_inline)) {
      const int64_t from = column + q * lanes<N>, left = count - q * lanes<N>;
      unrolled<shape.rows>([&]<int r>() __attribute__((always_inline)) {
        constexpr int some = together<N>;
        if constexpr (some == 1 || r >= shape.rows / some * some) {
          store_lanes(c, first + r, from, left, sums[r][q]);
        } else if constexpr (r % some == 0) {
          N lines[some];
          for (int k = 0; k < some; ++k) lines[k] = sums[r + k][q];
          store_rows(c, first + r, from, left, lines);
        }
      });
    });
  }

  // work(k, x) for the rows `row` + k of B, with k from 0 to rows - 1. `known` says how many they are, if the compiler
  // may know.
  template <int known, class N, int registers, bool partial, class Work>
  ZELK_INLINE void each_row_of_b(int64_t row, int64_t rows, int64_t column, int64_t count, const Work &work) const {
    constexpr int n = together<N>;
    const auto take = [&](int64_t k) __attribute__((always_inline)) {
      N some[registers][n];
      unrolled<registers>([&]<int q>() __attribute__((always_inline)) {
        if constexpr (n > 1)
          load_rows<N, partial>(b, row + k, column + q * lanes<N>, count, rows - k, some[q]);
        else
          some[q][0] = load_lanes<N, partial>(b, row + k, column + q * lanes<N>, count);
      });
      unrolled<n>([&]<int j>() __attribute__((always_inline)) {
        if (k + j >= rows) return;
        N x[registers];
        unrolled<registers>([&]<int q>() __attribute__((always_inline)) { x[q] = some[q][j]; });
        work(k + j, x);
      });
    };
    if constexpr (known > 0)
      unrolled<(known + n - 1) / n>([&]<int i>() __attribute__((always_inline)) { take(i * n); });
    else
      for (int64_t k = 0; k < rows; k += n) take(k);
  }

  // Calls work.operator()<registers, partial>(N{}, column, count) for all columns, with up to `most` registers. With
  // `parts_last`, the last one may come by itself, in a number of one lane.
  template <int most, bool parts_last = false, class Work>
  ZELK_INLINE void each_columns(const Work &work, bool last_apart = false) const {
    using N = reg<lane_number<T>, full_lanes<lane_number<T>>>;
    const int64_t end = c.last - (parts_last && last_apart);
    int64_t j = c.first;
    for (; end - j >= most * lanes<N>; j += most * lanes<N>)
      work.template operator()<most, false>(N{}, j, most * lanes<N>);
    if constexpr (most == 4) {
      if (end - j >= 2 * lanes<N>) work.template operator()<2, false>(N{}, j, 2 * lanes<N>), j += 2 * lanes<N>;
    }
    for (; j < end; j += lanes<N>) work.template operator()<1, true>(N{}, j, std::min<int64_t>(lanes<N>, end - j));
    if constexpr (parts_last) {
      if (last_apart) work.template operator()<1, false>(lane_number<T>{}, end, 1);
    }
  }
};

// Registers of columns for a tile of so many rows: at least eight sums at a time, where columns are enough.
template <class T> constexpr int registers_for(int rows) { return (rows <= 2 ? 4 : 2) / parts<T>; }

// Calls work.operator()<rows>(row) for the rows of a block: in fours, then two, then one.
template <class Work> ZELK_INLINE void each_rows(int64_t size, const Work &work) {
  int64_t row = 0;
  for (; size - row >= 4; row += 4) work.template operator()<4>(row);
  if (size - row >= 2) work.template operator()<2>(row), row += 2;
  if (size > row) work.template operator()<1>(row);
}

} // namespace zelk::ZELK_WIDTH
