// The passes. Position x of a transform splits into j1 r2 r3 + j2 r3 + j3, and position y of its result into
// k1 + r1 k2 + r1 r2 k3, where r are the radices.
#include <algorithm>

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

template <class T>
static void run(const mixed_task<T> &task, int i, const T *in, T *out, const dft_columns<T> &columns) {
  const mixed_pass<T> &pass = task.plan->pass[i];
  (task.backward ? pass.backward : pass.forward)(in, out, columns);
}

// Two or three passes over a group. `rows` has its values side by side.
template <class T> static void transform_group(const mixed_task<T> &task, int64_t group, T *rows, const member &me) {
  constexpr int64_t width = dft_group<T>;
  const mixed_plan<T> &plan = *task.plan;
  const int64_t start = group * width, transforms = std::min(width, plan.transforms - start);
  const int64_t r1 = plan.pass[0].radix, r2 = plan.pass[1].radix, r3 = plan.pass[2].radix;
  const int64_t in_stride = plan.in_stride, out_stride = plan.out_stride;
  const T *in = task.in + 2 * start;
  T *out = task.out + 2 * start;
  const T scale = task.backward ? plan.bwd_scale : plan.fwd_scale;

  const auto first_pass = [&](int64_t j3, range j2) {
    run(task, 0, in + 2 * in_stride * (j2.first * r3 + j3), rows + 2 * width * (j3 * r1 * r2 + j2.first * r1),
        {j2.count, transforms, in_stride * r2 * r3, in_stride * r3, width, width * r1, nullptr, scale});
  };
  // From rows that lie `leg` apart, for as many of them as lie between.
  const auto later_pass = [&](int i, const T *from, T *to, int64_t to_stride, int64_t leg, range k) {
    const T *twiddles = plan.pass[i].twiddles + 2 * (plan.pass[i].radix - 1) * k.first;
    run(task, i, from + 2 * width * k.first, to + 2 * to_stride * k.first,
        {k.count, transforms, width * leg, width, to_stride * leg, to_stride, twiddles});
  };

  if (plan.passes == 2) {
    first_pass(0, share_of(r2, me.members, me.rank));
  } else { // the first two for one j3 after the other, which take less memory
    const range mine = share_of(r3, me.members, me.rank);
    for (int64_t j3 = mine.first; j3 < mine.first + mine.count; ++j3) {
      T *block = rows + 2 * width * (j3 * r1 * r2);
      first_pass(j3, {0, r2});
      later_pass(1, block, block, width, r1, {0, r1});
    }
  }
  me.meet_others();
  const int64_t columns = plan.length / plan.pass[plan.passes - 1].radix;
  later_pass(plan.passes - 1, rows, out, out_stride, columns, share_of(columns, me.members, me.rank));
}

// One pass, from the input to the output.
template <class T> static void transform_groups(const mixed_task<T> &task, range groups) {
  constexpr int64_t width = dft_group<T>;
  const mixed_plan<T> &plan = *task.plan;
  const T scale = task.backward ? plan.bwd_scale : plan.fwd_scale;
  const int64_t start = groups.first * width, transforms = std::min(groups.count * width, plan.transforms - start);
  const auto pass = [&](int64_t first, int64_t count, int64_t side_by_side) {
    run(task, 0, task.in + 2 * first, task.out + 2 * first,
        {count, side_by_side, plan.in_stride, width, plan.out_stride, width, nullptr, scale});
  };
  if (transforms >= width) pass(start, transforms / width, width);
  if (transforms % width > 0) pass(start + transforms / width * width, 1, transforms % width);
}

template <class T> int32_t transform_mixed(dfti_barrier *barrier, int32_t teams, int32_t team, int32_t members,
                                           int32_t rank, void *address) {
  const mixed_task<T> &task = *static_cast<const mixed_task<T> *>(address);
  const int64_t groups = (task.plan->transforms + dft_group<T> - 1) / dft_group<T>;
  if (task.plan->passes == 1) {
    transform_groups(task, share_of(groups, int64_t(teams) * members, int64_t(team) * members + rank));
    return DFT_OK;
  }
  const int64_t working = std::min(int64_t(teams), task.blocks);
  const range mine = share_of(groups, working, team); // nothing for teams without memory
  const member me = {barrier, members, rank};
  T *rows = task.rows + 2 * team * rows_of_group(*task.plan);
  for (int64_t i = 0; i < mine.count; ++i) {
    if (i > 0) me.meet_others(); // they may still read the rows
    transform_group(task, mine.first + i, rows, me);
  }
  return DFT_OK;
}

template int32_t transform_mixed<double>(dfti_barrier *, int32_t, int32_t, int32_t, int32_t, void *);
template int32_t transform_mixed<float>(dfti_barrier *, int32_t, int32_t, int32_t, int32_t, void *);

} // namespace zelk::dft
