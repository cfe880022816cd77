// The passes. Position x of a transform splits into j1 r2 r3 + j2 r3 + j3, and position y of its result into
// k1 + r1 k2 + r1 r2 k3, where r are the radices.
#include <algorithm>
#include <cstring>

#include "dft/mixed/mixed.h"
#include "frame/barrier.h"
#include "frame/partition.h"

namespace zelk::dft {

struct member {
  dfti_barrier *barrier;
  int64_t members, rank;
  void meet_others() const {
    if (members > 1) meet(reinterpret_cast<zelk::barrier &>(*barrier), members, rank);
  }
};
struct range {
  int64_t first, count;
};
static range share_of(int64_t n, int64_t parts, int64_t index) {
  range share;
  share.first = split_even(&index, &parts, &n, &share.count);
  return share;
}

// Where the values of a group lie: one position after the other, `stride` complex elements apart.
template <class T> struct column {
  T *first;
  int64_t stride;
  T *at(int64_t position) const { return first + 2 * stride * position; }
};

template <class T>
static void run(const mixed_task<T> &task, int i, const T *in, T *out, const dft_columns<T> &columns) {
  const mixed_pass<T> &pass = task.plan->pass[i];
  (task.backward ? pass.backward : pass.forward)(in, out, columns);
}

// Two or three passes over a group, `ahead` being read next, if it isn't null. `rows` has their results side by side.
template <class T> static void transform_group(const mixed_task<T> &task, int64_t transforms, column<const T> in,
                                               column<T> out, column<T> rows, const member &me, column<const T> ahead) {
  const mixed_plan<T> &plan = *task.plan;
  const int64_t r1 = plan.pass[0].radix, r2 = plan.pass[1].radix, r3 = plan.pass[2].radix;
  const T scale = task.backward ? plan.bwd_scale : plan.fwd_scale;

  const auto first_pass = [&](int64_t j3, range j2) {
    run(task, 0, in.at(j2.first * r3 + j3), rows.at(j3 * r1 * r2 + j2.first * r1),
        {j2.count, transforms, in.stride * r2 * r3, in.stride * r3, rows.stride, rows.stride * r1, nullptr, scale});
  };
  // From rows that lie `leg` positions apart, to the same positions.
  const auto later_pass = [&](int i, int64_t position, column<T> to, int64_t leg, range k) {
    const T *twiddles = plan.pass[i].twiddles + 2 * (plan.pass[i].radix - 1) * k.first;
    run(task, i, rows.at(position + k.first), to.at(position + k.first),
        {k.count, transforms, rows.stride * leg, rows.stride, to.stride * leg, to.stride, twiddles});
  };

  if (plan.passes == 2) {
    first_pass(0, share_of(r2, me.members, me.rank));
  } else { // the first two for one j3 after the other, which take less memory
    const range mine = share_of(r3, me.members, me.rank);
    for (int64_t j3 = mine.first; j3 < mine.first + mine.count; ++j3) {
      first_pass(j3, {0, r2});
      later_pass(1, j3 * r1 * r2, rows, r1, {0, r1});
    }
  }
  me.meet_others();
  const int last = int(plan.passes) - 1;
  const int64_t radix = plan.pass[last].radix, leg = plan.length / radix;
  range mine = share_of(leg, me.members, me.rank);
  if (ahead.first) { // the last pass leaves time to fetch as many positions as it writes
    for (constexpr int64_t some = 4; mine.count > some; mine.first += some, mine.count -= some) {
      for (int64_t i = mine.first * radix; i < (mine.first + some) * radix; ++i) __builtin_prefetch(ahead.at(i));
      later_pass(last, 0, out, leg, {mine.first, some});
    }
  }
  later_pass(last, 0, out, leg, mine);
}

// Several groups at once, by way of memory where each lies together.
template <class T>
static void transform_aside(const mixed_task<T> &task, column<const T> in, column<T> out, column<T> rows, T *aside) {
  constexpr int64_t width = dft_group<T>, row = 64;
  const int64_t n = task.plan->length, groups = task.plan->groups_aside;
  for (int64_t k = 0; k < n; ++k) {
    const int64_t ahead = std::min(k + 16, n - 1); // the processor doesn't foresee such distances
    for (int64_t i = 0; i < groups; ++i) {
      __builtin_prefetch(in.at(ahead) + 2 * width * i);
      std::memcpy(aside + 2 * width * (i * n + k), in.at(k) + 2 * width * i, row);
    }
  }
  for (int64_t i = 0; i < groups; ++i) {
    T *const group = aside + 2 * width * n * i;
    transform_group<T>(task, width, {group, width}, {group, width}, rows, {nullptr, 1, 0}, {});
  }
  for (int64_t k = 0; k < n; ++k) {
    for (int64_t i = 0; i < groups; ++i) std::memcpy(out.at(k) + 2 * width * i, aside + 2 * width * (i * n + k), row);
  }
}

// One pass, from the input to the output.
template <class T> static void transform_once(const mixed_task<T> &task, range groups) {
  constexpr int64_t width = dft_group<T>;
  const mixed_plan<T> &plan = *task.plan;
  const T scale = task.backward ? plan.bwd_scale : plan.fwd_scale;
  int64_t start = groups.first * width, transforms = std::min(groups.count * width, plan.transforms - start);
  if (const int64_t some = plan.groups_aside * width) {
    constexpr int64_t longest = 64;
    alignas(64) T aside[2 * most_aside * width * longest];
    for (; transforms >= some; start += some, transforms -= some) {
      const column<const T> in = {task.in + 2 * start, plan.in_stride};
      const column<T> out = {task.out + 2 * start, plan.out_stride}, rows = {aside, some};
      for (int64_t k = 0; k < plan.length; ++k) std::memcpy(rows.at(k), in.at(k), 2 * some * sizeof(T));
      run(task, 0, aside, aside, {plan.groups_aside, width, some, width, some, width, nullptr, scale});
      for (int64_t k = 0; k < plan.length; ++k) std::memcpy(out.at(k), rows.at(k), 2 * some * sizeof(T));
    }
  }
  const auto pass = [&](int64_t first, int64_t count, int64_t side_by_side) {
    run(task, 0, task.in + 2 * first, task.out + 2 * first,
        {count, side_by_side, plan.in_stride, width, plan.out_stride, width, nullptr, scale});
  };
  if (transforms >= width) pass(start, transforms / width, width);
  if (transforms % width > 0) pass(start + transforms / width * width, 1, transforms % width);
}

template <class T> int32_t transform_mixed(dfti_barrier *barrier, int32_t teams, int32_t team, int32_t members,
                                           int32_t rank, void *address) {
  constexpr int64_t width = dft_group<T>;
  const mixed_task<T> &task = *static_cast<const mixed_task<T> *>(address);
  const mixed_plan<T> &plan = *task.plan;
  const int64_t groups = (plan.transforms + width - 1) / width;
  if (plan.passes == 1) {
    transform_once(task, share_of(groups, int64_t(teams) * members, int64_t(team) * members + rank));
    return DFT_OK;
  }
  const member me = {barrier, members, rank};
  const range mine = share_of(groups, std::min(int64_t(teams), task.blocks), team); // teams without memory get none
  const int64_t end = std::min((mine.first + mine.count) * width, plan.transforms);
  const column<T> rows = {task.memory + team * working_numbers(plan), width};
  const int64_t aside = members == 1 ? plan.groups_aside * width : 0; // transforms that go there at once
  const bool beyond_caches = plan.transforms * plan.length * int64_t(sizeof(T)) > 4 << 20;
  for (int64_t start = mine.first * width; start < end;) {
    const column<const T> in = {task.in + 2 * start, plan.in_stride};
    const column<T> out = {task.out + 2 * start, plan.out_stride};
    if (aside && end - start >= aside) {
      transform_aside(task, in, out, rows, rows.at(plan.length));
      start += aside;
      continue;
    }
    if (start > mine.first * width) me.meet_others(); // they may still read the rows
    const int64_t next = start + width;
    const column<const T> ahead = {beyond_caches && next < end ? task.in + 2 * next : nullptr, plan.in_stride};
    transform_group(task, std::min(width, end - start), in, out, rows, me, ahead);
    start = next;
  }
  return DFT_OK;
}

template int32_t transform_mixed<double>(dfti_barrier *, int32_t, int32_t, int32_t, int32_t, void *);
template int32_t transform_mixed<float>(dfti_barrier *, int32_t, int32_t, int32_t, int32_t, void *);

} // namespace zelk::dft
