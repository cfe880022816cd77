// Products of block rows with a dense matrix, tile by tile: some rows of the blocks by some dense columns, which lie in
// the lanes of registers. The tile's elements of C stay there while all blocks of the block row pass.
//
// What becomes of them is said by rules, an object with
//     start(old, r)      what an element's sum begins with
//     add(sum, a, x, r)  adds a run of products: a(k) is element k of the run in the block's row, x(k) its partner in B
//     finish(sum, old, r)
// All are numbers N as in simd/lanes.h, one for each lane. r is the row within the tile, and old() reads C.
#pragma once

#include "dense/columns.h"
#include "simd/lanes.h"
#include "simd/unrolled.h"
#include "storage/blocks.h"

namespace zelk::ZELK_WIDTH {

struct tile_shape {
  int rows, registers; // a complex register is two
  int run;             // columns of a block that are added together; 0: all of them
  bool partial;        // its one register may have lanes behind the last column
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
  } else if constexpr (!partial) {
    return zelk::load_lanes<N>(p);
  } else if constexpr (is_complex<E>) {
    return load_split_part<real_of<N>>(p, count);
  } else {
    return load_part<N>(p, count);
  }
}
template <class N, class T, layout order>
ZELK_INLINE void store_lanes(const dense_columns<T, order> &m, int64_t row, int64_t column, int64_t count, N v) {
  T *const p = m.element(row, column);
  if constexpr (order == layout::column_major) {
    T each[lanes<N>];
    zelk::store_lanes(each, v);
    for (int64_t i = 0; i < std::min<int64_t>(count, lanes<N>); ++i) store(p + i * m.ld, each[i]);
  } else if (count >= lanes<N>) {
    zelk::store_lanes(p, v);
  } else if constexpr (lanes<N> > 1) {
    if constexpr (is_complex<T>)
      store_split_part(p, v, count);
    else
      store_part(p, v, count);
  }
}

// A = `a` times B onto C. The columns that count are those of `c`.
template <class T, layout order> struct block_product {
  block_matrix<T> a;
  dense_columns<const T, order> b;
  dense_columns<T, order> c;

  // Block row i, rows `row` and up of its blocks, `count` columns from `column` on.
  template <tile_shape shape, class N, class Rules>
  ZELK_INLINE void multiply_tile(int64_t i, int64_t row, int64_t column, int64_t count, const Rules &rules) const {
    constexpr int kept = shape.run > 0 ? shape.run : 16; // elements of B that lie ready
    const int64_t down = a.column_major ? 1 : a.size, along = a.column_major ? a.size : 1;
    const int64_t first = i * a.size + row;
    N sums[shape.rows][shape.registers];
    const auto each = [&](const auto &work) __attribute__((always_inline)) {
      unrolled<shape.rows>([&]<int r>() __attribute__((always_inline)) {
        unrolled<shape.registers>([&]<int q>() __attribute__((always_inline)) {
          work(sums[r][q], r, q, [&]() __attribute__((always_inline)) {
            return load_lanes<N, shape.partial>(c, first + r, column + q * lanes<N>, count);
          });
        });
      });
    };
    each([&](N &sum, int r, int, const auto &old) __attribute__((always_inline)) { sum = rules.start(old, r); });
    for (int64_t p = a.begin(i); p < a.end(i); ++p) {
      const T *const block = a.block(p) + row * down;
      const int64_t b_row = a.column(p) * a.size;
      const auto load_b = [&](int64_t k, int q) __attribute__((always_inline)) {
        return load_lanes<N, shape.partial>(b, b_row + k, column + q * lanes<N>, count);
      };
      for (int64_t k = 0; k < a.size; k += shape.run > 0 ? shape.run : a.size) {
        N x[kept][shape.registers];
        if constexpr (shape.run > 0) {
          unrolled<kept>([&]<int j>() __attribute__((always_inline)) {
            unrolled<shape.registers>([&]<int q>() __attribute__((always_inline)) { x[j][q] = load_b(k + j, q); });
          });
        } else {
          for (int64_t j = 0; j < std::min<int64_t>(kept, a.size); ++j)
            unrolled<shape.registers>([&]<int q>() __attribute__((always_inline)) { x[j][q] = load_b(j, q); });
        }
        each([&](N &sum, int r, int q, const auto &) __attribute__((always_inline)) {
          rules.add(
              sum,
              [&](int64_t j) __attribute__((always_inline)) {
                return spread<N>(load<T>(block + r * down + (k + j) * along));
              },
              [&](int64_t j) __attribute__((always_inline)) { return j < kept ? x[j][q] : load_b(j, q); }, r);
        });
      }
    }
    each([&](N &sum, int r, int q, const auto &old) __attribute__((always_inline)) {
      store_lanes(c, first + r, column + q * lanes<N>, count - q * lanes<N>, rules.finish(sum, old, r));
    });
  }

  // Calls work.operator()<registers, partial>(N{}, column, count) for all columns. With `parts_last`, the last one may
  // come by itself, in a number of one lane.
  template <bool parts_last = false, class Work> ZELK_INLINE void each_columns(const Work &work, bool last_apart) const {
    using N = reg<lane_number<T>, full_lanes<lane_number<T>>>;
    constexpr int registers = is_complex<T> ? 1 : 2;
    const int64_t end = c.last - (parts_last && last_apart);
    int64_t j = c.first;
    for (; end - j >= registers * lanes<N>; j += registers * lanes<N>)
      work.template operator()<registers, false>(N{}, j, registers * lanes<N>);
    for (; j < end; j += lanes<N>) work.template operator()<1, true>(N{}, j, std::min<int64_t>(lanes<N>, end - j));
    if constexpr (parts_last) {
      if (last_apart) work.template operator()<1, false>(lane_number<T>{}, end, 1);
    }
  }
};

// Calls work.operator()<rows>(row) for the rows of a block: in fours, then two, then one.
template <class Work> ZELK_INLINE void each_rows(int64_t size, const Work &work) {
  int64_t row = 0;
  for (; size - row >= 4; row += 4) work.template operator()<4>(row);
  if (size - row >= 2) work.template operator()<2>(row), row += 2;
  if (size > row) work.template operator()<1>(row);
}

} // namespace zelk::ZELK_WIDTH
