// The dense side of a product of a sparse matrix with a dense one, however the sparse one is stored: B, C and their
// factors. No dense column knows of the others, so several lie in the lanes of a register, and each entry of the sparse
// matrix is read once for all of them.
#pragma once

#include "dense/columns.h"
#include "rounding/scaling.h"
#include "simd/abreast.h"

namespace zelk {

// C := beta * C + alpha * A * B for the columns from `first` to `last` - 1.
template <class T, layout order> struct dense_sides {
  T alpha, beta;
  bool reads_c;
  int64_t first_row; // of B and C: they count as stored indices do
  dense_columns<const T, order> b;
  dense_columns<T, order> c;

  dense_sides(T alpha, const T *b, int64_t ldb, T *c, int64_t ldc, T beta, int64_t first_row, int64_t first,
              int64_t last)
      : alpha(alpha), beta(beta), reads_c(!is_zero(beta)),
        first_row(first_row), b{b - shift(first_row, ldb), ldb, first, last}, c{c - shift(first_row, ldc), ldc, first,
                                                                                last} {}

  static int64_t shift(int64_t rows, int64_t ld) { return order == layout::row_major ? rows * ld : rows; }

  // Calls work(S{}, j) for all columns: from column j on, as many as S holds. That is `tile` registers abreast, which
  // share the work on each entry, then one, half a one, then single elements.
  template <int tile, class Work> ZELK_INLINE void for_columns(const Work &work) const {
    using V = reg<real_of<T>>;
    constexpr int64_t width = 32 / sizeof(T);
    int64_t j = c.first;
    if constexpr (tile > 1) {
      for (; j + tile * width <= c.last; j += tile * width) work(abreast<V, tile>{}, j);
    }
    for (; j + width <= c.last; j += width) work(abreast<V, 1>{}, j);
    if constexpr (order == layout::row_major && width > 2) {
      if (j + width / 2 <= c.last) {
        work(abreast<elements<T, width / 2>, 1>{}, j);
        j += width / 2;
      }
    }
    for (; j < c.last; ++j) work(abreast<element_register<T>, 1>{}, j);
  }

  // Register r of a row's columns from j on.
  template <class V> ZELK_INLINE V load_b(int64_t row, int64_t j, int r) const {
    return b.template load_row<V>(row, j + r * int64_t(sizeof(V) / sizeof(T)));
  }
  template <class V> ZELK_INLINE V load_c(int64_t row, int64_t j, int r) const {
    return c.template load_row<V>(row, j + r * int64_t(sizeof(V) / sizeof(T)));
  }
  template <class V, int n> ZELK_INLINE void store_c(int64_t row, int64_t j, const abreast<V, n> &v) const {
#pragma GCC unroll 4
    for (int r = 0; r < n; ++r) c.store_row(row, j + r * int64_t(sizeof(V) / sizeof(T)), v.of[r]);
  }

  // beta * C, or 0.
  template <class V, int n> ZELK_INLINE abreast<V, n> scaled_c(int64_t row, int64_t j, abreast<V, n>) const {
    if (!reads_c) return {};
    return each_abreast<V, n>([&](int r) { return times<T>(broadcast_element<V>(beta), load_c<V>(row, j, r)); });
  }

  // The same for the first `rows` rows, in place: the beginning of all products that add to C anywhere. `turns_last` is
  // that of scale_all(), for each line of C.
  template <bool turns_last = false> void scale_c(int64_t rows) const {
    if (order == layout::row_major && !turns_last && c.ld == c.last - c.first) {
      scale_all(rows * c.ld, beta, c.element(first_row, c.first));
    } else if constexpr (order == layout::row_major) {
      for (int64_t r = 0; r < rows; ++r)
        scale_all<turns_last>(c.last - c.first, beta, c.element(first_row + r, c.first));
    } else {
      for (int64_t j = c.first; j < c.last; ++j) scale_all<turns_last>(rows, beta, c.element(first_row, j));
    }
  }
};

} // namespace zelk
