/*
 * Builds, measures and frees what the mixed-radix backend keeps for a node. One outline of the
 * strides, scales and radices serves both making and measuring, and one walk over the later passes
 * gives the sizes of their twiddles, so that the two agree on what is needed. Making a plan then
 * fills the twiddles and settles the node's threads as its last step. The first pass has no
 * twiddles.
 */
#include "dft/mixed/plan.h"

#include <algorithm>

#include "dft/node.h"
#include "dft/roots.h"

namespace zelk::dft {

// exp(-2 pi i pk / n) for k = 1 to radix - 1, a row for each p below n / radix.
template <class T> static void fill_twiddles(T *twiddles, int64_t n, int64_t radix) {
  // The angle is worked out in double precision and rounded to T only at the end. For n = 40 and
  // radix 5, row p = 3 and k = 2 give -2 * 6 / 40 = -0.3, in units of pi.
  const double part = 1.0 / double(n);
  for (int64_t p = 0; p < n / radix; ++p) {
    for (int64_t k = 1; k < radix; ++k, twiddles += 2)
      sine_and_cosine_of_pi(T(double(p * k) * -2.0 * part), &twiddles[1], &twiddles[0]);
  }
}

// The search leaves out the last entry, which is what it yields if no other matches, so the
// reference stays within the table.
template <class T, int n> static mixed_pass<T> pass_of(const dft_radix_entry<T> (&table)[n], int64_t radix) {
  const dft_radix_entry<T> &found = *std::find_if(table, table + n - 1, [&](auto &e) { return e.radix == radix; });
  return {radix, found.forward, found.backward, nullptr};
}

// Fewer threads than asked for where there is little to do, or where groups would be shared by some of them only.
template <class T> static int32_t threads_for(const dfti_node *node, const mixed_plan<T> &plan) {
  const int64_t groups = (plan.transforms + dft_group<T> - 1) / dft_group<T>;
  // Without transforms there are no groups, and the division below needs at least one.
  if (groups < 1) return 1;
  const int64_t bytes = plan.transforms * plan.length * int64_t(2 * sizeof(T));
  const int64_t cached = node->services->group_threads();
  int64_t threads = node->threads;
  // Up to 16 KiB for each of these threads, input and output both counted, more threads aren't
  // used.
  if ((node->placement == DFT_IN_PLACE ? bytes : 2 * bytes) <= 16384 * cached) threads = std::min(threads, cached);
  // With 12 threads and 8 groups the quotient is 1, and 8 threads take a group each. With 16
  // threads it is 2, so all may stay and work on a group in teams.
  if (node->threads / groups <= 1) threads = std::min(threads, groups);
  return int32_t(threads);
}

// All but the twiddles.
template <class T> static mixed_plan<T> outline(const dfti_node *node) {
  const dfti_dim &dimension = node->idims.entries[0];
  mixed_plan<T> plan = {};
  plan.length = dimension.length;
  plan.in_stride = dimension.input_stride;
  plan.out_stride = dimension.output_stride;
  plan.transforms = node->ibatch.entries[0].length;
  plan.fwd_scale = T(node->forward_scale);
  plan.bwd_scale = T(node->backward_scale);
  // Where only the transform counts, and not its last bits, one pass does for many short lengths.
  mixed_factors factors = {plan.length, 1, {int32_t(plan.length), 1, 1}};
  // If the search isn't made, the single pass set above stands.
  if (!node->inner || !has_single_pass<T>(plan.length)) find_mixed_factors(plan.length, &factors);
  plan.passes = factors.passes;
  const dft_radix_entry<T> &first = dft_single_pass<T>[factors.radix[0]];
  plan.pass[0] = {first.radix, first.forward, first.backward, nullptr};
  for (int i = 1; i < 3; ++i) {
    plan.pass[i].radix = 1;
    if (i < factors.passes) plan.pass[i] = pass_of(dft_radix_tw_table<T>, factors.radix[i]);
  }
  constexpr int64_t size = 2 * sizeof(T);
  const bool crowded =
      rows_crowd(size * plan.in_stride, plan.length) || rows_crowd(size * plan.out_stride, plan.length);
  // Copying aside needs that many full groups at once; otherwise the count stays 0 from the
  // initialization, and working_numbers() allows for one group only.
  if (crowded && plan.transforms >= most_aside * dft_group<T>) plan.groups_aside = most_aside;
  return plan;
}

// Calls use(pass, n, numbers) for each later pass: n is the product of the radices up to it.
template <class T, class Use> static void for_later_passes(mixed_plan<T> &plan, const Use &use) {
  // Radices 10, 13 and 4 give n = 130 with 2 * 10 * 12 = 240 numbers, then n = 520 with 2 * 130 *
  // 3 = 780.
  int64_t n = plan.pass[0].radix;
  for (int i = 1; i < plan.passes; ++i) {
    const int64_t rows = n, radix = plan.pass[i].radix;
    n *= radix;
    use(plan.pass[i], n, 2 * rows * (radix - 1));
  }
}

template <class T> int32_t make_mixed_plan(dfti_node *node) {
  auto *const plan = new_plan<mixed_plan<T>>(node);
  if (!plan) return DFT_NO_MEMORY;
  node->plan = plan;
  *plan = outline<T>(node);
  // After one failure the later passes are left alone, with their twiddles still null from
  // outline().
  bool complete = true;
  for_later_passes(*plan, [&](mixed_pass<T> &pass, int64_t n, int64_t numbers) {
    if (complete) pass.twiddles = static_cast<T *>(plan_memory(node, numbers * sizeof(T)));
    complete = complete && pass.twiddles;
    if (complete) fill_twiddles(pass.twiddles, n, pass.radix);
  });
  if (!complete) {
    free_mixed_plan(node, plan);
    node->plan = nullptr;
    return DFT_NO_MEMORY;
  }
  node->threads = threads_for(node, *plan);
  return DFT_OK;
}

// The node must have an arena. The requests follow the order of make_mixed_plan(), but the plan
// itself is a local one and no twiddles are computed.
template <class T> void measure_mixed_plan(dfti_node *node) {
  const auto ask = [](int64_t bytes, dfti_bump_state *state) {
    if (state) get_memory(bytes, 4096, state);
  };
  mixed_plan<T> plan = outline<T>(node);
  ask(sizeof plan, node->arena->descriptor);
  for_later_passes(
      plan, [&](mixed_pass<T> &, int64_t, int64_t numbers) { ask(numbers * sizeof(T), node->arena->descriptor); });
  ask(working_numbers(plan) * sizeof(T), node->arena->work);
}

template <class T> void free_mixed_plan(dfti_node *node, mixed_plan<T> *plan) {
  for (const mixed_pass<T> &pass : plan->pass) release_plan(node, pass.twiddles);
  release_plan(node, plan);
}

// The definitions are in this file only, so callers that see just the header need these
// instantiations to link.
template int32_t make_mixed_plan<double>(dfti_node *);
template int32_t make_mixed_plan<float>(dfti_node *);
template void measure_mixed_plan<double>(dfti_node *);
template void measure_mixed_plan<float>(dfti_node *);
template void free_mixed_plan(dfti_node *, mixed_plan<double> *);
template void free_mixed_plan(dfti_node *, mixed_plan<float> *);

} // namespace zelk::dft
