// Solves with a triangle, its transpose or the diagonal, in place: for one vector, or for some columns of a dense
// matrix.
#pragma once

#include "rounding/quotients.h"
#include "spblas/csr/orders.h"
#include "spblas/substitution.h"

namespace zelk::ZELK_WIDTH {

// The diagonal entry of a row, the first or the last in storage; 0 if there is none.
template <bool last, class T> static T find_diagonal(const csr_row<T> &row, index_t own) {
  for (int64_t k = row.begin; k < row.end; ++k) {
    const int64_t p = last ? row.begin + row.end - 1 - k : k;
    if (row.columns[p] == own) return row.value(p);
  }
  return {};
}

enum class solution { of_one, of_many, without_memory };

// What finishes an element of a row with a stored diagonal. Complex upper triangles for many vectors multiply by 1 / d,
// rounded to the elements' precision; all others divide, or multiply by a wider reciprocal.
template <member me, solution how, class T> struct divisor {
  static constexpr bool has_factor =
      me.is_complex() && how == solution::of_many && !me.is_transposed() && !me.is_lower();
  static constexpr bool divides =
      has_factor ? me.is_single() && me.base == 1 && !wide_index : how != solution::of_many && me.type != 'z';
  pivot<T> by;
  T factor{};

  explicit divisor(T d) : by(me.conjugates() ? conjugate(d) : d, divides) {
    if constexpr (has_factor) factor = by.apply(T{1, 0});
  }
  template <class V> ZELK_INLINE V apply(V x) const {
    if constexpr (has_factor)
      return times<T>(broadcast_element<V>(factor), x);
    else
      return by.apply(x);
  }
};

// ---- how a product joins a sum ----

// Upper triangles for many vectors with column-major sides trust their rows to be sorted.
constexpr bool is_sorted(member me, solution how) {
  return how == solution::of_many && me.layout == layout::column_major && !me.is_unit();
}
constexpr bool splits_singles(member me, solution how) {
  if (!me.is_complex() || is_sorted(me, how)) return false;
  if (how == solution::of_many) return !me.is_single() || me.conjugates() || (me.is_unit() && me.base == 1);
  return me.is_unit() && (!me.is_single() || me.conjugates());
}
constexpr row_sum solve_order(member me, solution how) {
  if (!me.is_complex()) return find(how == solution::of_one ? solve_orders : solve_many_orders, me, wide_index);
  row_sum order = find(how == solution::of_one ? complex_solve_orders : complex_solve_many_orders, me, wide_index);
  if (splits_singles(me, how)) order.rest.rounded = sum_rest::all;
  return order;
}
template <member me, solution how> using solve_step = std::conditional_t<
    !me.is_complex(), plain_step,
    std::conditional_t<
        is_sorted(me, how), difference_step<me.conjugates()>,
        std::conditional_t<splits_singles(me, how), step_by_place<lane_step<me>, half_fused_step<me.conjugates()>>,
                           lane_step<me>>>>;

template <member me, solution how, layout order, class T>
static void substitute(index_t m, const csr_matrix<T> &a, const right_sides<T, order> &sides) {
  constexpr bool sorted = is_sorted(me, how);
  const auto diagonal = [](csr_row<T> & row, index_t own) __attribute__((always_inline)) {
    if constexpr (me.is_unit()) {
      return no_quotient{};
    } else if constexpr (sorted) {
      T found{};
      while (row.begin < row.end && row.columns[row.begin] < own) ++row.begin;
      if (row.begin < row.end) found = row.value(row.begin++);
      return divisor<me, how, T>(found);
    } else {
      return divisor<me, how, T>(find_diagonal<how != solution::of_many>(row, own));
    }
  };
  substitute<!me.is_lower(), solve_order(me, how), solve_step<me, how>, sorted ? part::all : strict_part(me)>(
      m, a, sides, diagonal);
}

// Takes a·x away, or conj(a)·x: the part in which both products have the same sign as a whole. In groups of double
// complex entries more of them are rounded.
template <class T, bool conjugates, class V> ZELK_INLINE V take_away(V y, T a, V x, bool is_grouped) {
  const V re = broadcast<V>(a.re), im = broadcast<V>(a.im), crossed = swap_pairs(x), first = re * x;
  const V whole = y - (is_grouped && !conjugates ? first + im * crossed : fma(im, crossed, first));
  const V in_turn = !is_grouped  ? fma(im, crossed, fma(-re, x, y))
                    : conjugates ? im * crossed + fma(-re, x, y)
                                 : im * crossed + (y - first);
  return conjugates ? combine_parts(whole, in_turn) : combine_parts(in_turn, whole);
}

// With the transpose: a solved row is taken away at once from all that depend on it.
template <member me, solution how, layout order, class T>
static void eliminate(index_t m, const csr_matrix<T> &a, const right_sides<T, order> &sides) {
  constexpr bool is_alone = how == solution::of_one;
  constexpr bool takes_last = is_alone && me.is_lower() && me.base == 1;
  // Whole groups of so many entries round their products.
  constexpr int group = me.type == 'z'                                                               ? 4
                        : me.type == 'd' && is_alone && me.is_lower() && me.base == 0 && !wide_index ? 8
                                                                                                     : 0;
  for_rows<me.is_lower()>(m, [=](int64_t i) {
    const index_t own = i + a.first_column;
    const csr_row<T> row = a.row(i);
    a.template prefetch_behind<me.is_lower()>(row);
    if (!me.is_complex() && is_alone && row.begin >= row.end) return;
    const divisor<me, how, T> by(me.is_unit() ? number<T>(1) : find_diagonal<takes_last>(row, own));
    const int64_t grouped = group ? row.begin + (row.end - row.begin) / std::max(group, 1) * group : row.begin;
    sides.for_columns([=]<class V>(V, int64_t c) {
      V x = load<V>(sides.element(own, c));
      if constexpr (!me.is_unit()) {
        x = by.apply(x);
        store(sides.element(own, c), x);
      }
      for (int64_t p = row.begin; p < row.end; ++p) {
        const index_t column = row.columns[p];
        if (!lies_in<strict_part(me)>(column, own)) continue;
        T *to = sides.element(column, c);
        const V old = load<V>(to);
        if constexpr (is_complex<T>) {
          store(to, take_away<T, me.conjugates()>(old, row.value(p), x, p < grouped));
        } else {
          const V value = broadcast<V>(row.value(p));
          store(to, p < grouped ? old - value * x : fma(-value, x, old));
        }
      }
    });
  });
}

// alpha times the right-hand sides, divided by the diagonal.
template <member me, solution how, layout order, class T>
static void divide(index_t m, T alpha, const csr_matrix<T> &a, const right_sides<T, order> &sides) {
  // In row-major matrices the columns go in fours, which are multiplied once.
  const int64_t fours = order == layout::row_major ? sides.first + (sides.last - sides.first) / 4 * 4 : 0;
  for_rows<false>(m, [=](int64_t i) {
    const index_t own = i + a.first_column;
    a.prefetch_behind(a.row(i));
    const T diagonal = find_diagonal<false>(a.row(i), own);
    if constexpr (is_complex<T>) {
      const T factor = quotient_by_reciprocal(alpha, me.conjugates() ? conjugate(diagonal) : diagonal);
      sides.for_columns([=]<class V>(V, int64_t c) {
        T *to = sides.element(own, c);
        store(to, times<T>(broadcast_element<V>(factor), load<V>(to)));
      });
    } else {
      const pivot<T> by(diagonal, how == solution::of_one);
      auto scale = [=]<class V>(V, int64_t c) {
        T *to = sides.element(own, c);
        const V x = load<V>(to);
        store(to, c < fours ? x * broadcast<V>(alpha * by.value) : by.apply(broadcast<V>(alpha) * x));
      };
      int64_t c = sides.first;
      for (; c < fours; c += 4) scale(reg<T, 4>{}, c);
      for (; c < sides.last; ++c) scale(T{}, c);
    }
  });
}

} // namespace zelk::ZELK_WIDTH
