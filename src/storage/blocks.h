// Matrices of square blocks in compressed rows, and the product of one block with its part of x.
//
// A line is what lies in a row in memory: a row of a row-major block, a column of a column-major one. Products go line
// by line, in one of two ways:
//
//   block   a0 a1 a2 | b0 b1 b2 | c0 c1 c2     lines a, b, c
//
//   dots      y0 += a0·x0 + a1·x1 + a2·x2      a line meets all of x and goes onto its own element of y: A·x for
//             y1 += b0·x0 + b1·x1 + b2·x2      row-major blocks, transpose(A)·x for column-major ones
//             y2 += c0·x0 + c1·x1 + c2·x2
//
//   updates   y0 += a0·x0 + b0·x1 + c0·x2      a line meets its own element of x and goes onto all of y: the other two
//             y1 += a1·x0 + b1·x1 + c1·x2      products
//             y2 += a2·x0 + b2·x1 + c2·x2
#pragma once

#include "dense/tile.h"
#include "rounding/orders.h"
#include "rounding/terms.h"
#include "simd/width.h"

namespace zelk::ZELK_WIDTH {

// Block rows, which count from 0. Positions and columns each count from a base of their own.
template <class T> struct block_matrix {
  const T *values;
  const unaligned<index_t> *columns, *begins, *ends;
  index_t first_position, first_column; // the numbers that stand for position 0 and column 0
  int64_t size;                         // of a block's edge
  bool column_major;

  ZELK_INLINE int64_t begin(int64_t row) const { return int64_t(begins[row]) - first_position; }
  ZELK_INLINE int64_t end(int64_t row) const { return int64_t(ends[row]) - first_position; }
  ZELK_INLINE int64_t column(int64_t position) const { return int64_t(columns[position]) - first_column; }
  ZELK_INLINE const T *block(int64_t position) const { return values + position * size * size; }
};

// As handles store them: both count from one base.
template <class T> ZELK_INLINE block_matrix<T> stored_blocks(const T *values, const index_t *columns,
                                                             const index_t *begins, const index_t *ends, index_t base,
                                                             int64_t size, bool column_major) {
  return {values, anywhere(columns), anywhere(begins), anywhere(ends), base, base, size, column_major};
}

} // namespace zelk::ZELK_WIDTH

namespace zelk {

// Calls work.operator()<size>() with the size of blocks, as a number that the compiler knows, or with 0 for sizes that
// are less common.
template <class Work> ZELK_INLINE void with_size(int64_t size, const Work &work) {
  switch (size) {
  case 2:
    return work.template operator()<2>();
  case 3:
    return work.template operator()<3>();
  case 4:
    return work.template operator()<4>();
  case 8:
    return work.template operator()<8>();
  }
  work.template operator()<0>();
}

// An element of x throughout a register. Its parts are read apart: single complex ones would go by way of general
// registers otherwise.
template <class V, class T> ZELK_INLINE V broadcast_from(const T *x) {
  using R = real_of<T>;
  const char *const at = reinterpret_cast<const char *>(x);
  if constexpr (is_complex<T>)
    return broadcast_pair<V>(load<R>(at), load<R>(at + sizeof(R)));
  else
    return broadcast<V>(load<R>(at));
}

// Asks for `count` elements that lie a page behind these: hardware stops at the end of a page. Or for others, so many
// bytes away.
template <class T> ZELK_INLINE void prefetch_behind(const T *elements, int64_t count, int64_t distance = 4096) {
  const char *const next = reinterpret_cast<const char *>(elements) + distance;
  for (int64_t byte = 0; byte < count * int64_t(sizeof(T)); byte += 64) __builtin_prefetch(next + byte);
}

// ---- lines as they are stored ----

// Other lines, conjugated or scaled, stand with the kernels that need them and have the same two functions.
// `fuses_last` is a matter of rounding: see straight().
template <bool fuses_last> struct stored_lines {
  template <class T> static constexpr row_sum order() {
    if (is_complex<T>) return is_single<T> ? rounded_by_8 : rounded_by_4;
    return by_quarters<T>;
  }

  // Four products meet by themselves. A fifth comes last, a fifth and a sixth join the halves.
  template <int size, class T>
  static ZELK_INLINE element_register<T> add_short_dot(element_register<T> sum, const T *line, const T *x) {
    using V = elements<T, 2>;
    using E = element_register<T>;
    V halves = times<T>(load<V>(line), load<V>(x)) + times<T>(load<V>(line + 2), load<V>(x + 2));
    if constexpr (size == 6) halves = plain_step::add<T, false>(halves, load<V>(line + 4), load<V>(x + 4));
    if constexpr (is_complex<T>)
      sum = sum + (low_half(halves) + high_half(halves));
    else
      sum = sum + (halves[0] + halves[1]);
    return size == 5 ? plain_step::add<T, false>(sum, load<E>(line + 4), load<E>(x + 4)) : sum;
  }

  // y[i] := y[i] + line i · x
  template <class T> static void dots(const T *block, int64_t size, const T *x, T *y) {
    using E = element_register<T>;
    const auto each = [=](const auto &add_dot) __attribute__((always_inline)) {
      for (int64_t i = 0; i < size; ++i) store(y + i, add_dot(load<E>(y + i), block + i * size));
    };
    if (size == 4) return each([=](E sum, const T *line) { return add_short_dot<4, T>(sum, line, x); });
    if (size == 5) return each([=](E sum, const T *line) { return add_short_dot<5, T>(sum, line, x); });
    if (size == 6) return each([=](E sum, const T *line) { return add_short_dot<6, T>(sum, line, x); });
    each([=](E sum, const T *line) {
      return sum_row<order<T>()>(0, size, products_of(in_a_row<T>{line}, in_a_row<T>{x}), sum);
    });
  }

  // How many elements of y are updated alike. Double complex has a step of its own for the last size mod 4 elements:
  // always but for blocks of 6, or only for blocks of 5.
  template <class T> static constexpr int64_t straight(int64_t size) {
    const bool turns_last = std::is_same_v<T, zelk_complex_double> && (fuses_last ? size == 5 : size != 6);
    return turns_last ? size / 4 * 4 : size;
  }

  // y := y + line 0 · x[0] + line 1 · x[1] ...
  template <class T> static void updates(const T *block, int64_t size, const T *x, T *y) {
    const int64_t step = lines_at_once<T>(size);
    for (int64_t j = 0; j < size; j += step) {
      const int64_t end = std::min(size, j + step);
      each_width<T>(0, straight<T>(size), [=]<class V>(V, int64_t i) {
        store(y + i, add_lines<plain_step, T, false>(load<V>(y + i), block + i, size, j, end, x));
      });
    }
    for (int64_t i = straight<T>(size); i < size; ++i)
      store(y + i, add_lines<half_whole_step, T, false>(load<element_register<T>>(y + i), block + i, size, 0, size, x));
  }

  // Half a kilobyte of lines: only neighbours are fetched ahead.
  template <class T> static int64_t lines_at_once(int64_t size) {
    return std::max<int64_t>(1, 512 / (size * int64_t(sizeof(T))));
  }

  // Lines begin to end - 1, one after another, onto the elements of one register. `at` is where they lie in line 0.
  template <class Step, class T, bool rounded, class V>
  static ZELK_INLINE V add_lines(V sum, const T *at, int64_t size, int64_t begin, int64_t end, const T *x) {
    for (int64_t j = begin; j < end; ++j)
      sum = Step::template add<T, rounded>(sum, load<V>(at + j * size), broadcast_from<V>(x + j));
    return sum;
  }

  // Whole registers, half ones, then single elements.
  template <class T, class Work> static ZELK_INLINE void each_width(int64_t i, int64_t end, const Work &work) {
    constexpr int whole = 32 / sizeof(T), half = whole / 2;
    for (; i + whole <= end; i += whole) work(elements<T, whole>{}, i);
    if constexpr (half > 1) {
      if (i + half <= end) work(elements<T, half>{}, i), i += half;
    }
    for (; i < end; ++i) work(element_register<T>{}, i);
  }
};

using plain_lines = stored_lines<false>;
using fused_lines = stored_lines<true>;

// ---- columns ----

// Adds to `rows` elements of y what `columns` elements of x give, one column after the other, whatever the layout. The
// first element of the matrix lies at `at`, lines are `size` elements apart. There are steps that take away, too.
template <class Step, class T> ZELK_INLINE void add_rectangle(const T *at, int64_t size, bool column_major,
                                                              int64_t rows, int64_t columns, const T *x, T *y,
                                                              const Step &step) {
  if (column_major) {
    plain_lines::each_width<T>(0, rows, [=]<class V>(V, int64_t i) {
      V sum = load<V>(y + i);
      for (int64_t j = 0; j < columns; ++j)
        sum = step.template add<T, false>(sum, load<V>(at + j * size + i), broadcast_from<V>(x + j));
      store(y + i, sum);
    });
    return;
  }
  // Columns of rows come in tiles.
  each_register<T>(0, rows, [=]<class V>(V, int64_t i) {
    constexpr int w = sizeof(V) / sizeof(T);
    const T *const lines = at + i * size;
    V sum = load<V>(y + i);
    int64_t j = 0;
    const auto add = [&](V column) {
      sum = step.template add<T, false>(sum, column, broadcast_element<V>(load<T>(x + j++)));
    };
    if constexpr (w > 1) {
      while (j + w <= columns) {
        const tile<T, w> t = load_across(lines + j, size * sizeof(T));
#pragma GCC unroll 8
        for (int k = 0; k < w; ++k) add(t.row[k]);
      }
    }
    while (j < columns)
      add(from_elements<V, T>([=](int r) { return load<element_register<T>>(lines + r * size + j); }));
    store(y + i, sum);
  });
}

// The same for a whole block.
template <class Step, class T>
ZELK_INLINE void add_by_columns(const T *block, int64_t size, bool column_major, const T *x, T *y) {
  add_rectangle(block, size, column_major, size, size, x, y, Step{});
}

} // namespace zelk
