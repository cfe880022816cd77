// The mixed-radix backend: complex transforms that lie side by side, whose lengths are products of one to three
// radices. A pass for each radix runs over groups of transforms that fill 64 bytes.
#pragma once

#include "dft/butterflies/butterflies.h"
#include "zelk_avx2/dft.h"

namespace zelk::dft {

struct mixed_factors {
  int64_t length;
  int32_t passes;
  int32_t radix[3]; // in the order of the passes, 1 where there is none
};

// Whether the backend takes a length; 623 of them from 6 to 65536. If it doesn't, `factors` stay as they are.
bool find_mixed_factors(int64_t length, mixed_factors *factors);

template <class T> struct mixed_pass {
  int64_t radix;
  dft_pass<T> forward, backward;
  T *twiddles; // exp(-2 pi i pk / N) in row p, column k - 1, where N is the product of the radices up to this one
};

inline constexpr int64_t most_aside = 4; // groups

template <class T> struct mixed_plan {
  int64_t length, in_stride, out_stride, transforms;
  int64_t groups_aside; // full groups that are copied aside at once, where their rows crowd into a part of the caches
  T fwd_scale, bwd_scale;
  int64_t passes;
  mixed_pass<T> pass[3]; // radix 1 where there is none
};

// Real numbers of working memory that a team takes.
template <class T> int64_t working_numbers(const mixed_plan<T> &plan) {
  return plan.passes > 1 ? 2 * dft_group<T> * plan.length * (1 + plan.groups_aside) : 0;
}

template <class T> struct mixed_task {
  const mixed_plan<T> *plan;
  bool backward;
  const T *in; // of the first transform; `out` may be the same
  T *out;
  T *memory;      // for each team; or `out`, if nothing but a single group lies there
  int64_t blocks; // how many teams have some
};

// A thread's part of the task; `dfti_group_body`.
template <class T>
int32_t transform_mixed(dfti_barrier *barrier, int32_t teams, int32_t team, int32_t members, int32_t rank, void *task);

} // namespace zelk::dft
