// A triangular matrix in slices of 8 rows, as sweeps read it, and its rows in registers.
#pragma once

#include "sparse/esb/rows.h"

namespace zelk::ZELK_WIDTH {

constexpr int slice_rows = 8;

// What a sweep gets (see sparse_sweeps.h). Arrays that it doesn't need are null.
template <class T> struct sweep_range {
  index_t slices, tail_rows;
  const index_t *columns;
  const T *values;
  const index_t *start, *steps, *masks, *kinds;
  const T *inner;
  const T *rhs, *x;
  T *solution;
  const T *inverse;
  T *reduced, *sums;
};

// How the entries within a slice are to be eliminated.
struct slice_kind {
  int64_t code;
  bool dense() const { return code < 0; }
  // Rows that can be solved at once, and the distance from there on.
  int lead() const { return code < 0 ? 1 : code == 0 ? slice_rows : int(std::min<int64_t>(code, slice_rows)); }
  int64_t values() const { return code < 0 ? slice_rows * slice_rows : code == 0 ? 0 : slice_rows; }
};

namespace detail {
template <class V> using lane_word = std::conditional_t<sizeof(lane_type<V>) == 8, int64_t, int32_t>;
template <class V> struct lane_words { typedef lane_word<V> type __attribute__((vector_size(sizeof(V)))); };

template <class T, int first_row, class V, int... lane>
ZELK_INLINE auto chosen_rows(lane_word<V> rows, std::integer_sequence<int, lane...>) {
  using words = typename lane_words<V>::type;
  constexpr words bits = {(lane_word<V>(1) << (first_row + lane / parts<T>))...};
  return ((words{} + rows) & bits) != 0;
}
} // namespace detail

// All bits of the lanes whose row has its bit in `rows` set. The register begins with row `first_row`.
template <class T, int first_row, class V> ZELK_INLINE auto chosen_rows(int64_t rows) {
  return detail::chosen_rows<T, first_row, V>(detail::lane_word<V>(rows), std::make_integer_sequence<int, lanes<V>>{});
}

// Zeros in the rows that aren't chosen, whatever they hold.
template <class T, int first_row, class V> ZELK_INLINE V keep_rows(V v, int64_t rows) {
  using words = typename detail::lane_words<V>::type;
  return V(words(v) & words(chosen_rows<T, first_row, V>(rows)));
}

template <class T, int first_row, class V> ZELK_INLINE V replace_rows(V old, V fresh, int64_t rows) {
  return chosen_rows<T, first_row, V>(rows) ? fresh : old;
}

// Row k of a slice, throughout a register.
template <class T, int k, class V> ZELK_INLINE V broadcast_row(const V *rows) {
  constexpr int width = lanes<V> / parts<T>;
  constexpr auto pick = [](int i) { return k % width * parts<T> + i % parts<T>; };
  return pick_lanes<lanes<V>, pick>(rows[k / width], rows[k / width]);
}

} // namespace zelk::ZELK_WIDTH
