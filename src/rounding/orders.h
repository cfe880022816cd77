// The orders of summation in use, named by the entries and partial sums of their steps: by_32_8_4 takes 32 entries into
// 8 sums, then fours. "rounded" products are rounded before they are added; else they are fused.
#pragma once

#include "rounding/row_sum.h"

namespace zelk {

inline constexpr sum_rest rounded_rest{.rounded = sum_rest::all};

// A single running sum. The fours only make for fewer turns of the loop.
inline constexpr row_sum one_by_one{{{4, 1}}};
inline constexpr row_sum rounded_one_by_one{{{4, 1, true}}, rounded_rest};
inline constexpr row_sum rounded_pairs{{{2, 1, true}}}; // the last of an odd number is fused
// The same with the entries behind the fours in reverse, and fused.
inline constexpr row_sum running{{{4, 1, true}}, {.last_first = true}};
inline constexpr row_sum running_eights{{{8, 1, true}}, {.last_first = true}};

inline constexpr row_sum by_2{{{2, 2}}}, by_4{{{4, 4}}}, by_8{{{8, 8}}};
inline constexpr row_sum rounded_by_4{{{4, 4, true}}, rounded_rest}, rounded_by_8{{{8, 8, true}}, rounded_rest};
inline constexpr row_sum by_4_2{{{4, 4}, {2, 2}}};
inline constexpr row_sum by_8_2{{{8, 8}, {2, 2}}};
inline constexpr row_sum eights_into_2{{{8, 2}}}, sixteens_into_4{{{16, 4}}}; // shorter rows go one by one
inline constexpr row_sum by_16_4{{{16, 16}, {4, 4}}};
inline constexpr row_sum rounded_by_16_4{{{16, 16}, {4, 4, true}}, rounded_rest}; // behind the sixteens
inline constexpr row_sum by_16_4_2{{{16, 4}, {2, 2}}};
inline constexpr row_sum by_32_8_4{{{32, 8}, {4, 4}}};
inline constexpr row_sum by_64_16_4{{{64, 16}, {4, 4}}}, by_64_16_8{{{64, 16}, {8, 8}}};

// Quarters of the first sums meet as (0 + 1) + (2 + 3).
inline constexpr row_sum quarters_16_4{{{16, 16, false, meeting::neighbours}, {4, 4, true}}, rounded_rest};
inline constexpr row_sum quarters_32_4{{{32, 32, false, meeting::neighbours}, {0, 8}, {4, 4, true}}, rounded_rest};
inline constexpr row_sum quarters_32_8{{{32, 32, false, meeting::neighbours}, {8, 8, true}}, rounded_rest};

// By precision: quarters, and a register of sums. "half rounded" steps are fused, and the entries behind them rounded.
template <class R> inline constexpr row_sum by_quarters = sizeof(R) == 4 ? quarters_32_4 : quarters_16_4;
template <class R> inline constexpr row_sum by_lanes = sizeof(R) == 4 ? by_8 : by_4;
template <class R> inline constexpr row_sum rounded_by_lanes = sizeof(R) == 4 ? rounded_by_8 : rounded_by_4;
template <class R> inline constexpr row_sum half_rounded_by_lanes{{by_lanes<R>.stages[0]}, rounded_rest};
inline constexpr row_sum half_rounded_by_8{{{8, 8}}, rounded_rest};

// Steps whose products meet by themselves, as (0 + 2) + (1 + 3), before they go onto the running sum. The rest is
// fused, the last entry first.
inline constexpr row_sum folded_by_4{{{4, 4, true, meeting::halves, true}}, {.last_first = true}};
inline constexpr row_sum folded_by_8{{{8, 8, true, meeting::halves, true}}, {.last_first = true}};
// The same for eight, of which entries 0 to 3 are fused onto 4 to 7.
inline constexpr row_sum folded_pairs{{{8, 4, false, meeting::halves, true, true}}, {.last_first = true}};
// What dot products over gathered or strided real numbers take.
template <class T> inline constexpr row_sum folded_blocks = sizeof(T) == 4 ? folded_by_8 : folded_pairs;

} // namespace zelk
