// The sum of a row of terms. Every kernel fixes in which order its terms meet, because that fixes the rounding; the
// orders are of one kind, and row_sum tells them apart. rounding/orders.h names those in use, rounding/terms.h has
// terms.
#pragma once

#include <algorithm>

#include "simd/reg.h"

namespace zelk {

// How partial sums meet, until as many are left as are wanted: the upper half is added onto the lower half, or every
// run of so many is added onto the run before it, as in (0 + 1) + (2 + 3).
enum class meeting { halves, neighbours };

// Steps of so many entries, while there are enough, go into partial sums that take them in turn. A stage without
// entries only lets the sums meet in two ways.
struct sum_stage {
  int entries = 0;
  int sums = 0;                   // 1: the running sum, which begins with the start value
  bool rounded = false;           // products are rounded before they are added
  meeting meet = meeting::halves; // down to the sums of the next stage, at last to one
  bool folds = false;             // after every step the sums meet and go onto the running sum; the next ones are new
  bool last_first = false;        // in a step, the last entries reach the sums first
};

// Where the entries behind the last whole step go, one by one.
enum class rest_place {
  onto_sum,
  into_partial_sums,
  apart, // a sum of their own, added last
  nowhere
};

struct sum_rest {
  static constexpr int all = 1 << 30;
  int rounded = 0; // of so many, the product is rounded before it is added
  bool last_first = false;
  rest_place goes = rest_place::onto_sum;
};

struct row_sum {
  sum_stage stages[3] = {};
  sum_rest rest = {};

  constexpr int count() const {
    return std::ranges::count_if(stages, [](const sum_stage &s) { return s.sums > 0; });
  }
  // The last stage that takes entries: shorter rows are all rest.
  constexpr sum_stage smallest() const {
    sum_stage found;
    for (const sum_stage &s : stages) {
      if (s.entries > 0) found = s;
    }
    return found;
  }
  // All steps go onto one running sum.
  constexpr bool is_running() const { return stages[0].folds || stages[0].sums == 1; }
};

namespace detail {
template <class V, int unit, int first> ZELK_INLINE auto every_second_unit(V a, V b) {
  constexpr int w = lanes<V>;
  return zelk::pick_lanes<w, [](int i) { return (i / unit * 2 + first) * unit + i % unit; }>(a, b);
}
template <class V, int unit, int first> ZELK_INLINE auto every_second_unit(V a) {
  constexpr int w = lanes<V>;
  return zelk::pick_lanes<w / 2, [](int i) { return (i / unit * 2 + first) * unit + i % unit; }>(a, a);
}
} // namespace detail

// `count` partial sums of S: numbers, several to a register, or whole registers that hold a number for each of several
// right-hand sides. A complex sum counts as two numbers.
template <class S, int count, bool packed = true> struct partial_sums {
  static constexpr int width = packed ? std::min<int>(count, full_lanes<S>) : 1;
  static constexpr int registers = count / width;
  using V = std::conditional_t<packed, reg<S, width>, S>;
  V at[registers];

  // One by one, so that they never lie in memory. A constructor would put arrays of these there.
  ZELK_INLINE void clear() {
#pragma GCC unroll 32
    for (V &v : at) v = V{};
  }
  // -0 everywhere: it leaves the first product as it is.
  ZELK_INLINE void clear_signed() {
#pragma GCC unroll 32
    for (V &v : at) {
      if constexpr (requires { v.of; }) {
#pragma GCC unroll 4
        for (auto &one : v.of) one = minus_zero(one);
      } else {
        v = minus_zero(v);
      }
    }
  }

  template <class R> static ZELK_INLINE R minus_zero(R) { return broadcast<R>(lane_type<R>(-0.0)); }

  ZELK_INLINE auto halved() const {
    partial_sums<S, count / 2, packed> half;
    if constexpr (registers == 1) {
      half.at[0] = low_half(at[0]) + high_half(at[0]);
    } else {
#pragma GCC unroll 16
      for (int r = 0; r < registers / 2; ++r) half.at[r] = at[r] + at[r + registers / 2];
    }
    return half;
  }

  // Runs of `unit` sums, the second added onto the first, the fourth onto the third ...
  template <int unit> ZELK_INLINE auto paired() const {
    partial_sums<S, count / 2, packed> half;
    if constexpr (unit >= width) {
      constexpr int run = unit / width;
#pragma GCC unroll 16
      for (int r = 0; r < registers / 2; ++r) {
        const int from = r / run * 2 * run + r % run;
        half.at[r] = at[from] + at[from + run];
      }
    } else if constexpr (registers == 1) {
      half.at[0] = detail::every_second_unit<V, unit, 0>(at[0]) + detail::every_second_unit<V, unit, 1>(at[0]);
    } else {
#pragma GCC unroll 16
      for (int r = 0; r < registers / 2; ++r) {
        const V a = at[2 * r], b = at[2 * r + 1];
        half.at[r] = detail::every_second_unit<V, unit, 0>(a, b) + detail::every_second_unit<V, unit, 1>(a, b);
      }
    }
    return half;
  }

  template <meeting how, int wanted> ZELK_INLINE auto met() const {
    if constexpr (count == wanted)
      return *this;
    else if constexpr (how == meeting::halves)
      return halved().template met<how, wanted>();
    else
      return paired<wanted>().template met<how, wanted>();
  }
};

namespace detail {

// The numbers in one of the terms' sums.
template <class Terms> inline constexpr int numbers = Terms::packed ? lanes<typename Terms::S> : 1;
template <class Terms, int count> using sums_of =
    partial_sums<std::conditional_t<Terms::packed, lane_type<typename Terms::S>, typename Terms::S>,
                 count * numbers<Terms>, Terms::packed>;

// Entries i to i + entries - 1.
template <sum_stage stage, class Sums, class Terms>
ZELK_INLINE void take_step(Sums &sums, int64_t i, const Terms &terms) {
  constexpr int steps = stage.entries / stage.sums;
  static_assert(stage.entries == steps * stage.sums, "every partial sum takes equally many entries of a step");
#pragma GCC unroll 8
  for (int k = 0; k < steps; ++k) {
    const int64_t from = i + (stage.last_first ? steps - 1 - k : k) * stage.sums;
#pragma GCC unroll 32
    for (int r = 0; r < sums.registers; ++r)
      terms.template add<stage.rounded>(sums.at[r], from + r * sums.width / numbers<Terms>);
  }
}

// The stages from number s on, all of them onto the running sum.
template <row_sum how, int s, class Terms>
ZELK_INLINE void run_stages(typename Terms::S &sum, int64_t &i, int64_t end, const Terms &terms) {
  constexpr sum_stage stage = how.stages[s];
  static_assert(stage.folds || stage.sums == 1, "behind a running sum, no stage has partial sums of its own to keep");
  for (const int64_t last = end - stage.entries; i <= last; i += stage.entries) {
    if constexpr (stage.folds) {
      sums_of<Terms, stage.sums> fresh;
      fresh.clear_signed();
      take_step<stage>(fresh, i, terms);
      sum = sum + fresh.template met<stage.meet, numbers<Terms>>().at[0];
    } else {
#pragma GCC unroll 8
      for (int j = 0; j < stage.entries; ++j)
        terms.template add<stage.rounded>(sum, i + (stage.last_first ? stage.entries - 1 - j : j));
    }
  }
  if constexpr (s + 1 < how.count()) run_stages<how, s + 1>(sum, i, end, terms);
}

// The stages from number s on, into partial sums; those of the last one come back.
template <row_sum how, int s, class Sums, class Terms>
ZELK_INLINE auto fill_stages(Sums sums, int64_t &i, int64_t end, const Terms &terms) {
  constexpr sum_stage stage = how.stages[s];
  static_assert(!stage.folds, "only stages on a running sum fold their partial sums onto it");
  if constexpr (stage.entries > 0) {
    for (const int64_t last = end - stage.entries; i <= last; i += stage.entries) take_step<stage>(sums, i, terms);
  }
  if constexpr (s + 1 < how.count()) {
    static_assert(how.stages[s + 1].sums <= stage.sums, "partial sums become fewer from stage to stage");
    return fill_stages<how, s + 1>(sums.template met<stage.meet, how.stages[s + 1].sums * numbers<Terms>>(), i, end,
                                   terms);
  } else {
    return sums;
  }
}

// Single entries, each into a partial sum of its own.
template <row_sum how, class Sums, class Terms>
ZELK_INLINE void spread_rest(Sums &sums, int64_t i, int64_t end, const Terms &terms) {
  constexpr int count = how.stages[how.count() - 1].sums;
  typename Terms::S each[count];
  static_assert(sizeof each == sizeof sums.at);
  std::memcpy(each, sums.at, sizeof each);
  for (int64_t j = 0; i + j < end; ++j) {
    if (j < how.rest.rounded)
      terms.template add<true>(each[j % count], i + j);
    else
      terms.template add<false>(each[j % count], i + j);
  }
  std::memcpy(sums.at, each, sizeof each);
}

// Single entries, one after another. The sum comes by value: with its address in a lambda it would live in memory.
template <sum_rest rest, class Terms>
ZELK_INLINE typename Terms::S add_singly(typename Terms::S sum, int64_t i, int64_t end, const Terms &terms) {
  for (int64_t j = i; j < end; ++j) {
    const int64_t k = rest.last_first ? end - 1 - (j - i) : j;
    if (rest.rounded == rest.all || (rest.rounded > 0 && k < i + rest.rounded))
      terms.template add<true>(sum, k);
    else
      terms.template add<false>(sum, k);
  }
  return sum;
}

} // namespace detail

// The sum of terms i to end - 1. They are an object with
//     add<rounded>(sum, i)     adds terms i, i + 1 ... to the lanes of a register, or term i to an S
//     S, packed                a sum; whether registers hold several of them
// With a `start`, the result begins with it: the sum of the stages is added onto it, and the single entries follow.
template <row_sum how, class Terms, class... Start>
ZELK_INLINE typename Terms::S sum_row(int64_t i, int64_t end, const Terms &terms, Start... start) {
  using S = typename Terms::S;
  constexpr sum_rest rest = how.rest;
  constexpr bool spreads = rest.goes == rest_place::into_partial_sums;
  S sum{};
  if constexpr (sizeof...(start) > 0) sum = (start, ...);
  if constexpr (how.count() > 0 && how.is_running()) {
    static_assert(!spreads, "a running sum has no partial sums for the single entries");
    detail::run_stages<how, 0>(sum, i, end, terms);
  } else if constexpr (how.count() > 0) {
    if (end - i >= (spreads ? 1 : how.smallest().entries)) {
      constexpr int last = how.count() - 1;
      detail::sums_of<Terms, how.stages[0].sums> first;
      first.clear();
      auto sums = detail::fill_stages<how, 0>(first, i, end, terms);
      if constexpr (spreads) {
        detail::spread_rest<how>(sums, i, end, terms);
        i = end;
      }
      sum = (start + ... + sums.template met<how.stages[last].meet, detail::numbers<Terms>>().at[0]);
    }
  }
  if constexpr (rest.goes == rest_place::nowhere)
    return sum;
  else if constexpr (rest.goes == rest_place::apart)
    sum = detail::add_singly<rest>(S{}, i, end, terms) + sum;
  else
    sum = detail::add_singly<rest>(sum, i, end, terms);
  return sum;
}

} // namespace zelk
