// The sum over a row's entries. Every kernel fixes in which order the products meet, because that fixes the rounding;
// the orders are of one kind, and row_sum tells them apart.
#pragma once

#include <algorithm>

#include "simd/sum.h"

namespace zelk {

// Entries go into partial sums that take them in turn, first in whole blocks, then, if there is a second stage, in
// whole groups with one partial sum an entry. In between and at the end the upper half of the partial sums is added
// onto the lower half until as many are left as are wanted. The entries behind the last whole block or group follow one
// by one.
struct row_sum {
  int block = 0; // entries; 0: no such stage
  int sums = 0;
  int group = 0;
  bool rounded_blocks = false; // products are rounded before they are added
  bool rounded_rest = false;   // the same behind the blocks
  bool quarters = false;       // behind the blocks, quarters of the partial sums meet as (0 + 1) + (2 + 3)
  bool last_first = false;     // the single entries, in reverse
  int apart = -1;              // from 0 on: these have a sum of their own, which rounds as many products, then fuses
  bool neighbours = false;     // the last four partial sums meet as (0 + 1) + (2 + 3)

  constexpr int smallest() const { return group ? group : block; }
  // All products of rows that are shorter than a block are rounded, or, without groups, of any row.
  constexpr bool rounds_short_rows() const {
    return rounded_rest && (group || rounded_blocks) && !last_first && apart < 0;
  }
};

// `count` partial sums of S: numbers, several to a register, or whole registers that hold a number for each of several
// right-hand sides. A complex sum counts as two numbers.
template <class S, int count, bool packed = true> struct partial_sums {
  static constexpr int width = packed ? std::min<int>(count, full_lanes<S>) : 1;
  static constexpr int registers = count / width;
  std::conditional_t<packed, reg<S, width>, S> at[registers] = {};

  ZELK_INLINE auto halved() const {
    partial_sums<S, count / 2, packed> half;
    if constexpr (registers == 1)
      half.at[0] = fold(at[0]);
    else
      for (int r = 0; r < registers / 2; ++r) half.at[r] = at[r] + at[r + registers / 2];
    return half;
  }

  ZELK_INLINE auto quartered() const {
    partial_sums<S, count / 4, packed> quarter;
    if constexpr (registers == 2)
      quarter.at[0] = fold(at[0]) + fold(at[1]);
    else
      for (int r = 0, q = registers / 4; r < q; ++r)
        quarter.at[r] = (at[r] + at[r + q]) + (at[r + 2 * q] + at[r + 3 * q]);
    return quarter;
  }

  template <int wanted> ZELK_INLINE auto folded_to() const {
    if constexpr (count == wanted)
      return *this;
    else
      return halved().template folded_to<wanted>();
  }
};

// The sum of terms i to end - 1. They are an object with
//     add<rounded>(sum, i)     adds terms i, i + 1 ... to the lanes of a register, or term i to an S
//     S, packed                a sum; whether registers hold several of them
// With a `start`, the result begins with it: the sum of the stages is added onto it, and the single entries follow.
template <row_sum how, class Terms, class... Start>
ZELK_INLINE typename Terms::S sum_row(int64_t i, int64_t end, const Terms &terms, Start... start) {
  using S = typename Terms::S;
  constexpr int parts = Terms::packed ? lanes<S> : 1;
  using number = std::conditional_t<Terms::packed, lane_type<S>, S>;
  S sum{};
  if constexpr (sizeof...(start) > 0) sum = (start, ...);
  if constexpr (how.block > 0) {
    if (end - i >= how.smallest()) {
      partial_sums<number, how.sums * parts, Terms::packed> wide;
      for (const int64_t last = end - how.block; i <= last; i += how.block) {
#pragma GCC unroll 4
        for (int j = 0; j < how.block; j += how.sums) {
#pragma GCC unroll 8
          for (int r = 0; r < wide.registers; ++r) {
            terms.template add<how.rounded_blocks>(wide.at[r], i + j + r * wide.width / parts);
          }
        }
      }
      auto next = [&] {
        if constexpr (how.quarters)
          return wide.quartered();
        else
          return wide;
      }();
      auto finish = [&](const auto &sums) {
        if constexpr (how.neighbours)
          sum = fold_neighbours(sums.template folded_to<4>().at[0]);
        else
          sum = (start + ... + sums.template folded_to<parts>().at[0]);
      };
      if constexpr (how.group > 0) {
        auto narrow = next.template folded_to<how.group * parts>();
        for (const int64_t last = end - how.group; i <= last; i += how.group) {
#pragma GCC unroll 8
          for (int r = 0; r < narrow.registers; ++r) {
            terms.template add<how.rounded_rest>(narrow.at[r], i + r * narrow.width / parts);
          }
        }
        finish(narrow);
      } else {
        finish(next);
      }
    }
  }
  if constexpr (how.apart >= 0) {
    S rest{};
    for (const int64_t rounded_end = i + how.apart; i < end; ++i) {
      if (i < rounded_end)
        terms.template add<true>(rest, i);
      else
        terms.template add<false>(rest, i);
    }
    sum = rest + sum;
  } else if constexpr (how.last_first) {
    for (int64_t j = end - 1; j >= i; --j) terms.template add<how.rounded_rest>(sum, j);
  } else {
    for (; i < end; ++i) terms.template add<how.rounded_rest>(sum, i);
  }
  return sum;
}

} // namespace zelk
