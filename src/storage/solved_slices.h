// A triangular matrix in slices of 8 rows, as sweeps read it, and its rows in registers.
#pragma once

#include "storage/rows_in_registers.h"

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
template <class T, int first_row, class V, int... lane>
ZELK_INLINE auto chosen_rows(int64_t rows, std::integer_sequence<int, lane...>) {
  using word = lane_type<words_of<V>>;
  constexpr words_of<V> bits = {(word(1) << (first_row + lane / parts<T>))...};
  return ((words_of<V>{} + word(rows)) & bits) != 0;
}
} // namespace detail

// All bits of the lanes whose row has its bit in `rows` set. The register begins with row `first_row`.
template <class T, int first_row, class V> ZELK_INLINE auto chosen_rows(int64_t rows) {
  return detail::chosen_rows<T, first_row, V>(rows, std::make_integer_sequence<int, lanes<V>>{});
}

// Zeros in the rows that aren't chosen, whatever they hold.
template <class T, int first_row, class V> ZELK_INLINE V keep_rows(V v, int64_t rows) {
  return V(words_of<V>(v) & words_of<V>(chosen_rows<T, first_row, V>(rows)));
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

// ---- how rows are solved ----

// What becomes of a row at its end, after the kernels' names.
enum class row_end { u, n, ker0, ker1 };
// How slices are stored: with kinds, all of kind 1, or so and with their inner values among the steps.
enum class slice_form { any_kind, chained, whole_matrix };

// Double complex kernels for 32-bit indices round some solutions in their own way.
template <class T> constexpr bool own_rounding = !wide_index && std::is_same_v<T, zelk_complex_double>;

// Solves rows, those that wait for no other row of their slice, or a later one. `b` is what the entries left of the
// right-hand side, `d` the reciprocal diagonal, `q` the scaled sums.
template <class T, row_end end, bool at_once, bool partial, class V>
ZELK_INLINE V solve_forward(V b, V d, V q, slice_kind kind) {
  if constexpr (end == row_end::u) {
    return b;
  } else if constexpr (is_complex<T> && sizeof(V) == 8) {
    return narrow(solve_forward<T, end, at_once, partial>(widen(b), widen(d), widen(q), kind));
  } else if constexpr (!is_complex<T>) {
    return end == row_end::ker1 ? fma(d, b, -q) : b * d;
  } else if constexpr (end == row_end::ker1) {
    if (at_once && !partial && own_rounding<T> && kind.code == 0) return add_half_fused<T>(-q, b, d);
    return times<T>(b, d) - q;
  } else {
    if (!at_once || (partial && own_rounding<T> && kind.code == 0)) return times<T>(b, d);
    return add_alternating(real_parts(b) * d, imaginary_parts(b) * swap_pairs(d));
  }
}

// The same the other way round: `s` is the sum of the entries' share, `t` the scaled right-hand side, `rhs` itself.
template <class T, row_end end, slice_form how, bool at_once, bool partial, class V>
ZELK_INLINE V solve_backward(V s, V d, V t, V rhs, slice_kind kind) {
  if constexpr (end == row_end::u) return rhs - s;
  if constexpr (is_complex<T>) return t - times<T>(s, d);
  if constexpr (end == row_end::ker0) return fma(-s, d, t);
  if constexpr (at_once && how == slice_form::chained) return fma(d, rhs, -(s * d));
  if (at_once && (kind.code == 0 || (kind.dense() && !partial))) return fma(-s, d, t);
  return t - s * d;
}

} // namespace zelk::ZELK_WIDTH
