// Sums of rows side by side, a lane for each. A row's terms join its sum one after the other, so only rows that know
// nothing of each other keep the processor busy.
#pragma once

#include "simd/transpose.h"
#include "xblas/update.h"

namespace zelk {

// Element (i, j) lies at a[i * row + j * column].
template <class T> struct matrix_steps {
  const T *a;
  int64_t row, column;
  bool conjugates = false;

  matrix_steps from(int64_t i, int64_t j) const { return {a + i * row + j * column, row, column, conjugates}; }
};

// x, or its head and its tail.
template <class T, int vectors> struct factors {
  const T *x[vectors];
  int64_t inc;

  factors from(int64_t j) const {
    factors later = *this;
    for (const T *&x : later.x) x += j * inc;
    return later;
  }
};

template <class A, int vectors> using row_sums = abreast<typename A::sum, vectors>;
// Registers of rows that run side by side: as many as there are registers for their sums.
template <class A, int vectors> inline constexpr int side = [] {
  if (is_complex<typename A::element>) return vectors == 1 ? 2 : 1;
  if (A::is_extra && std::is_same_v<typename A::element, float> && vectors == 1) return 5; // few operations, long waits
  return 4 / vectors;
}();
template <class A, int vectors> inline constexpr int64_t block_rows = int64_t{A::width} * side<A, vectors>;

// ---- elements into lanes ----

// Lane i of a register holds element lane_order<N>(i).
template <class N> constexpr int lane_order(int lane) {
  if constexpr (is_complex<N>)
    return parts_order<real_of<N>>(lane);
  else
    return lane;
}

// As many elements of as many rows. Column j goes to to[j * step].
template <int step, class N, class T> ZELK_INLINE void load_transposed(const T *a, int64_t line, N *to) {
  constexpr int width = lanes<N>;
  using V = real_of<N>;
  V re[width], im[width];
#pragma GCC unroll 8
  for (int i = 0; i < width; ++i) {
    const N row = load_lanes<N>(a + lane_order<N>(i) * line);
    if constexpr (is_complex<N>) {
      re[i] = row.re;
      im[i] = row.im;
    } else {
      re[i] = row;
    }
  }
  transpose(re);
  if constexpr (is_complex<N>) transpose(im);
#pragma GCC unroll 8
  for (int i = 0; i < width; ++i) {
    if constexpr (is_complex<N>)
      to[lane_order<N>(i) * step] = {re[i], im[i]};
    else
      to[i * step] = re[i];
  }
}

// Column j of a block goes to to[j * registers] and the registers behind it. Zeros stand for what isn't there: beyond
// the rows, and where i + j lies outside `begin` to `end` - 1.
template <int registers, class N, class T> void pack_block(const matrix_steps<T> &a, int64_t rows, int64_t columns,
                                                           N *to, int64_t begin = 0, int64_t end = INT64_MAX) {
  constexpr int64_t width = lanes<N>;
  for (int64_t i = 0; i < registers * width; i += width, ++to) {
    for (int64_t j = 0; j < columns; j += width) {
      const int64_t count = std::min(width, columns - j);
      const T *const first = a.from(i, j).a;
      N *const tile = to + j * registers;
      if (i >= rows) {
        for (int64_t c = 0; c < count; ++c) tile[c * registers] = N{};
      } else if (i + width > rows || i + j < begin || end - (i + j) < width + count - 1) {
        for (int64_t c = 0; c < count; ++c) {
          T column[width] = {};
          for (int64_t r = 0; r < width; ++r) {
            const int64_t both = i + r + j + c;
            if (i + r < rows && both >= begin && both < end) column[r] = load<T>(first + r * a.row + c * a.column);
          }
          tile[c * registers] = load_lanes<N>(column);
        }
      } else if (a.row != 1 && a.column == 1 && count == width) {
        // What the pass after the next takes from these rows.
        for (int64_t r = 0; r < width && j * sizeof(T) % 64 == 0; ++r)
          _mm_prefetch(first + r * a.row + 64, _MM_HINT_T0);
        load_transposed<registers>(first, a.row, tile);
      } else {
        for (int64_t c = 0; c < count; ++c) {
          const T *const column = first + c * a.column;
          tile[c * registers] = a.row == 1 ? load_lanes<N>(column) : gather<N>(column, a.row);
        }
      }
    }
  }
}

// ---- sums ----

// Columns 0 to `columns` - 1 join the sums of a block. term(j, r, v) is their product with vector v in register r.
template <class A, int vectors, class Term>
ZELK_INLINE void add_columns(int64_t columns, row_sums<A, vectors> *sums, const Term &term) {
  constexpr int registers = side<A, vectors>;
  row_sums<A, vectors> sum[registers];
#pragma GCC unroll 8
  for (int r = 0; r < registers; ++r) sum[r] = sums[r];
  for (int64_t j = 0; j < columns; ++j) {
#pragma GCC unroll 8
    for (int r = 0; r < registers; ++r) {
#pragma GCC unroll 2
      for (int v = 0; v < vectors; ++v) sum[r].of[v] = sum[r].of[v] + term(j, r, v);
    }
  }
#pragma GCC unroll 8
  for (int r = 0; r < registers; ++r) sums[r] = sum[r];
}

// An element of x in all lanes.
template <class A, class T> ZELK_INLINE typename A::number spread_factor(const T *x) {
  return spread<typename A::number>(as<typename A::wide>(load<T>(x)));
}

// Conjugated where `signs` are negative.
template <class N, class V> ZELK_INLINE N turned(N a, V signs) {
  if constexpr (is_complex<N>) a.im = flip_signs(a.im, signs);
  return a;
}

// A matrix whose rows or columns lie along memory joins the sums of its rows, whose registers fill whole blocks.
template <class A, int vectors, class T> void add_rectangle(const matrix_steps<T> &a, int64_t rows, int64_t columns,
                                                            const factors<T, vectors> &x, row_sums<A, vectors> *sums) {
  using N = typename A::number;
  using V = typename A::V;
  constexpr int registers = side<A, vectors>, most = 32;
  constexpr int64_t width = A::width, block = block_rows<A, vectors>;
  const V signs = broadcast<V>(a.conjugates ? -1 : 1);
  const int64_t pass = a.row == 1 && rows > block ? 8 : most;    // more columns than 8 are more than memory serves well
  const int64_t ahead = rows > block ? 4 * block : 8 * a.column; // rows, or columns, to be fetched meanwhile
  for (int64_t j = 0; j < columns; j += pass) {
    const int64_t count = std::min(pass, columns - j);
    typename A::wide factor[vectors][most];
    for (int v = 0; v < vectors; ++v) {
      for (int64_t c = 0; c < count; ++c) factor[v][c] = as<typename A::wide>(load<T>(x.x[v] + (j + c) * x.inc));
    }
    const auto product = [&](N element, int64_t c, int v) __attribute__((always_inline)) {
      return A::product(turned(element, signs), spread<N>(factor[v][c]));
    };
    int64_t i = 0;
    if (a.row == 1) {
      for (; rows - i >= block; i += block) {
        const T *const first = a.from(i, j).a;
        add_columns<A, vectors>(
            count, sums + i / width, [&](int64_t c, int r, int v) __attribute__((always_inline)) {
              const T *const from = first + c * a.column + r * width;
              if (v == 0 && r * width * sizeof(T) % 64 == 0) _mm_prefetch(from + ahead, _MM_HINT_T0);
              return product(load_lanes<N>(from), c, v);
            });
      }
    }
    for (; i < rows; i += block) {
      N packed[most * registers];
      pack_block<registers>(a.from(i, j), rows - i, count, packed);
      add_columns<A, vectors>(
          count, sums + i / width, [&](int64_t c, int r, int v) __attribute__((always_inline)) {
            return product(packed[c * registers + r], c, v);
          });
    }
  }
}

} // namespace zelk
