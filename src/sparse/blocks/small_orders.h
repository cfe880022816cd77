// In which order the products of real blocks of size 2 and 3 join their sums. No rule covers all cases, and each order
// is part of a result: the functions below tell which case takes which.
#pragma once

#include "sparse/blocks/job.h"

namespace zelk::ZELK_WIDTH {

// How an element's products join its sum.
enum class joining {
  fused,        // one after another
  rounded,      // the same, with every product rounded
  apart,        // fused onto the first product, and their sum at last
  last_first,   // the last product, rounded, before the others, which meet apart
  last_rounded, // apart, with the last product rounded
};

// One column's product comes first, the others in their order.
struct row_order {
  joining how = joining::fused;
  int first = 0;

  constexpr int column_at(int step) const { return step == 0 ? first : step <= first ? step - 1 : step; }
};
// An order for every element of a block's product.
struct block_order {
  row_order rows[3];

  constexpr block_order rounded() const {
    block_order other = *this;
    for (row_order &row : other.rows) row.how = joining::rounded;
    return other;
  }
};

constexpr row_order fused{}, second_first{joining::fused, 1}, apart{joining::apart};
constexpr block_order in_order{}, crossed{{second_first}}, crossed_apart{{{joining::apart, 1}, apart}},
    in_order_apart{{apart, apart, apart}};

// What the products behind a unit diagonal do, where there are two; `chained` also where there is one.
enum class unit_tail {
  chained,       // fused, after the element's own x
  first_rounded, // the same, with the first of them rounded
  rounded_apart, // both rounded, they meet before they join the sum
  apart,         // the same, with the first fused onto the last
  with_own,      // as `apart`, and x joins them before they join the sum
};

// A kind of matrix and product. Doubles have no conjugated cases: they are computed as the others.
struct small_case {
  mv_case me;
  diagonal_block diagonal;
  bool column_major, single;
  int size;

  constexpr bool mirrors() const { return me.form == mv_form::mirror; }
  constexpr bool gathers() const { return me.form == mv_form::gather; }
  constexpr bool whole_blocks() const {
    return diagonal == diagonal_block::whole || diagonal == diagonal_block::identity;
  }
  constexpr bool general() const { return me.side == mv_side::whole && !me.unit; }
  constexpr bool lower() const { return me.side == mv_side::lower; }
  // The triangle of a diagonal block lies in memory line after line, each from its diagonal element on.
  constexpr bool contiguous() const { return lower() == column_major; }

  // Whether a block counts, by its column.
  ZELK_INLINE constexpr bool uses(int64_t row, int64_t column) const {
    if (diagonal == diagonal_block::identity && column == row) return false;
    return me.side == mv_side::whole || (lower() ? column <= row : column >= row);
  }

  // Which products with a diagonal block count for an element: those with x before its own, and behind it.
  constexpr bool uses_earlier() const { return mirrors() || gathers() == lower(); }
  constexpr bool uses_later() const { return mirrors() || gathers() != lower(); }
  // Single precision forms conjugated products in double.
  constexpr bool earlier_in_double() const { return mirrors() && lower() ? me.conj_own : me.conj_spread; }
  constexpr bool later_in_double() const { return mirrors() && !lower() ? me.conj_own : me.conj_spread; }

  // B·x, into the elements of the block's own rows.
  constexpr block_order own_order() const {
    const bool dots = !column_major;
    const block_order usual = dots ? crossed : in_order;
    if (mirrors()) {
      if (me.conj_own) return size == 2 && me.conj_spread ? crossed : in_order;
      if (wide_index && size == 2 && me.unit && !dots && !me.conj_spread) return crossed_apart;
      return usual;
    }
    if (diagonal == diagonal_block::triangle_with_ones) return in_order;
    if (diagonal == diagonal_block::triangle) {
      if (size == 2) return {apart, fused};
      if (!lower()) return {apart, fused, dots ? second_first : fused};
      return {apart, apart, dots && !single ? row_order{joining::last_first, 1} : fused};
    }
    if (wide_index && size == 3 && dots && !general()) return {fused, fused, second_first};
    return usual;
  }

  // Bᵀ·x, into the elements of its columns.
  constexpr block_order spread_order() const {
    const bool dots = column_major;
    const block_order usual = dots ? crossed : in_order;
    if (!mirrors() && diagonal == diagonal_block::triangle_with_ones) return in_order;
    if (!mirrors() && diagonal == diagonal_block::triangle) {
      if (!me.conj_spread && lower()) return usual;
      if (size == 2) return {fused, apart};
      if (!me.conj_spread) return {usual.rows[0], fused, apart};
      return {fused, fused, lower() && dots ? row_order{joining::apart, 1} : apart};
    }
    if (size == 3) return me.conj_spread ? crossed : in_order;
    if (me.conj_spread) return !general() ? in_order : dots ? crossed : crossed_apart;
    if (!mirrors()) return !wide_index && me.unit && me.side == mv_side::whole ? in_order : usual;
    if (!wide_index || me.conj_own) return in_order;
    return dots || me.unit ? usual : crossed_apart;
  }

  // The triangle of a diagonal block, into the elements of its rows or columns.
  constexpr block_order diagonal_order() const {
    if (mirrors()) return contiguous() && !me.conj_own ? crossed : in_order;
    if (gathers()) return size == 3 && !lower() && column_major ? in_order_apart : own_order();
    if (size == 2) return !lower() ? block_order{fused, apart} : me.conj_spread ? in_order : in_order_apart;
    if (lower()) return {apart, {joining::apart, 2}, fused};
    return {apart, apart, column_major && !me.conj_spread ? row_order{joining::last_rounded, 1} : apart};
  }

  // The products behind element `row` of a unit diagonal.
  constexpr unit_tail tail(int row) const {
    if (size == 2) return unit_tail::chained;
    if (mirrors()) {
      if (later_in_double()) return unit_tail::chained;
      if (single) return earlier_in_double() ? unit_tail::rounded_apart : unit_tail::apart;
      return contiguous() ? unit_tail::rounded_apart : unit_tail::with_own;
    }
    if (row > 0) return unit_tail::chained;
    if (me.conj_spread) return column_major ? unit_tail::rounded_apart : unit_tail::chained;
    return wide_index && !contiguous() ? unit_tail::first_rounded : unit_tail::chained;
  }

  // Whether row r of a diagonal triangle has a sum of its own.
  constexpr bool sums_apart(int r) const {
    return diagonal == diagonal_block::triangle || r == (lower() ? 0 : size - 1);
  }

  // Blocks of size 2 that are summed side by side, with 64-bit indices.
  constexpr int lanes() const {
    if (!wide_index || size != 2 || diagonal == diagonal_block::triangle_with_ones) return 0;
    if (general()) return 4;
    return whole_blocks() || (single && !lower()) ? 8 : 4;
  }
  constexpr block_order lane_order() const {
    if (general()) return in_order.rounded();
    return whole_blocks() ? in_order_apart : in_order;
  }

  // All cases, numbered.
  static constexpr int count = mv_case::count * 8;
  constexpr int number() const { return ((me.number() * 2 + !whole_blocks()) * 2 + column_major) * 2 + size - 2; }
  static constexpr small_case numbered(int n, bool single) {
    mv_case me = mv_case::numbered(n / 8);
    if (!single) me.conj_own = me.conj_spread = false;
    const int32_t type = n / 4 % 2 ? sparse_triangular : sparse_block_triangular;
    return {me, find_diagonal_block(me, type), n / 2 % 2 != 0, single, 2 + n % 2};
  }
};

} // namespace zelk::ZELK_WIDTH
