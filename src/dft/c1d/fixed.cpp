// The backends for lengths that have kernels of their own: powers of two, 96 and 168.
#include "dft/c1d/fixed.h"

#include <algorithm>
#include <bit>

#include "dft/backends.h"
#include "dft/install.h"
#include "dft/memory.h"
#include "dft/node.h"
#include "dft/roots.h"
#include "dft/share.h"

namespace zelk::dft {

// Commit looks up a kernel for the length and layout, keeps it with the strides and a table of
// twiddle factors in a plan on the node, and installs compute functions that share the batch out
// among threads. What `kernels_for` lets pass is what compute relies on, such as scales of 1. The
// plan must be complete before compute runs; threads read it together and don't change it, and
// uncommit frees it. For an arena that only measures, memory is requested but no plan is made.
enum class fixed { powers_of_two, n96, n168 };

// `kernels` points into a constant table and isn't owned. `twiddles` is owned, and stays null for
// a length without factors.
template <class T> struct fixed_plan {
  const fixed_length<T> *kernels;
  fixed_layout layout;
  int64_t transforms;
  T *twiddles;
};

// The kernels for a node's length and layout, or null.
template <class T, fixed kind> static const fixed_length<T> *kernels_for(const dfti_node *node) {
  // The kernels are given no scale, so a node with any scale but 1 can't be served.
  if (node->domain != DFT_COMPLEX || node->complex_storage != DFT_PAIRS || node->idims.count != 1 ||
      node->ibatch.count != 1 || node->forward_scale != 1 || node->backward_scale != 1)
    return nullptr;
  const dfti_dim &dim = node->idims.entries[0], &batch = node->ibatch.entries[0];
  const bool unit_strides = dim.input_stride == 1 && dim.output_stride == 1;
  const auto &table = fixed_lengths<T>::in_two_passes;
  if constexpr (kind == fixed::powers_of_two) {
    const bool takes =
        unit_strides && dim.length >= 128 && dim.length <= 2048 && std::has_single_bit(uint64_t(dim.length));
    // The bit width of 128 is 8, which gives entry 0, and that of 2048 is 12, which gives entry 4.
    // Entry 5 is 168 points.
    return takes ? &table[std::bit_width(uint64_t(dim.length)) - 8] : nullptr;
  }
  if (node->flags & DFT_4STEP_FACTOR) return nullptr;
  // The kernel fills whole registers with transforms, 2 in double precision and 4 in single. So a
  // batch of 6 is taken in double precision and declined in single.
  if constexpr (kind == fixed::n96)
    return dim.length == 96 && batch.length % abreast<T> == 0 ? &fixed_lengths<T>::n96 : nullptr;
  // One transform is written before the next is read, so in place they must not overlap. A single
  // one has no neighbour, and negative distances are declined too.
  const bool apart = batch.length < 2 || std::min(batch.input_stride, batch.output_stride) >= 168;
  return dim.length == 168 && unit_strides && apart ? &table[5] : nullptr;
}

// ---- computing ----

template <class T, fixed kind, bool backward>
static int32_t compute(dfti_node *node, void *input, void *output, void *, void *, dfti_bump_state *) {
  const auto &plan = *static_cast<const fixed_plan<T> *>(node->plan);
  // Other backends call powers of two for lines of their own, which may lie in place or not.
  const bool in_place = kind == fixed::powers_of_two ? !output || output == input : node->placement == DFT_IN_PLACE;
  // For powers of two a missing output has already been taken as in place, so the second test
  // concerns the other lengths.
  if (!input || (!in_place && !output)) return DFT_INVALID;
  // Offsets and distances count complex elements, but the pointers count real numbers, hence the
  // factor 2.
  T *const in = static_cast<T *>(input) + 2 * node->input_offset;
  T *const out = in_place ? in : static_cast<T *>(output) + 2 * node->output_offset;
  const bool alone = is_small(node, plan.transforms * plan.kernels->length * int64_t(2 * sizeof(T)));
  // Shares of 96 points must begin and end at whole registers, because the kernel rounds up: 3
  // transforms in double precision would make it read and write 4.
  constexpr int64_t block = kind == fixed::n96 ? abreast<T> : 1;
  return share_out(node, alone ? 1 : node->threads, plan.transforms, block, [&](int64_t first, int64_t end) {
    const fixed_layout &layout = plan.layout;
    (backward ? plan.kernels->backward : plan.kernels->forward)(
        in + 2 * first * layout.in_distance, out + 2 * first * layout.out_distance, layout, end - first, plan.twiddles);
  });
}

// ---- commit ----

// For registers of columns, row by row from the second on: each cosine twice, then each sine and its negative.
template <class T> static void fill_twiddles(const fixed_length<T> &length, T *twiddles) {
  // `last_pass` walks through the table in just this order, so the two must change together. Row 0
  // is left out since its factors are 1. The number of columns must be a multiple of `abreast`, or
  // the last round would write past the end.
  for (int64_t first = 0; first < length.columns; first += abreast<T>) {
    for (int64_t row = 1; row < length.rows; ++row, twiddles += 4 * abreast<T>) {
      T *cosines = twiddles, *sines = twiddles + 2 * abreast<T>;
      for (int64_t column = first; column < first + abreast<T>; ++column, cosines += 2, sines += 2) {
        // For 128 points, column 4 and row 8 give -2 * 32 / 128 = -0.5, so the cosine is 0 and the
        // sine -1.
        sine_and_cosine_of_pi(T(-2) * T(column * row) / T(length.length), &sines[0], &cosines[0]);
        cosines[1] = cosines[0];
        // `last_pass` multiplies (sine, -sine) by the swapped parts, then subtracts the product
        // forward and adds it backward. So one table serves both directions.
        sines[1] = -sines[0];
      }
    }
  }
}

template <class T> static int32_t make_plan(dfti_node *node, const fixed_length<T> &length) {
  // 128 points in double precision are 8 columns and 16 rows: 4 * 8 * 15 * 8 = 3840 bytes. For 96
  // points both counts are 0, and so is the size.
  const int64_t bytes = 4 * length.columns * (length.rows - 1) * int64_t(sizeof(T));
  // These requests mirror the allocations below, first the plan and then the factors, so a change
  // to one side needs the same on the other.
  if (only_measures(node->arena)) {
    if (dfti_bump_state *const state = state_of(node->arena)) {
      get_memory(sizeof(fixed_plan<T>), 64, state);
      if (bytes > 0) get_memory(bytes, 4096, state);
    }
    return DFT_OK;
  }
  auto *const plan = new_plan<fixed_plan<T>>(node);
  if (!plan) return DFT_NO_MEMORY;
  // Attached before the factors are allocated, so that uncommit finds the plan if that fails.
  node->plan = plan;
  const dfti_dim &dim = node->idims.entries[0], &batch = node->ibatch.entries[0];
  *plan = {
      &length, {dim.input_stride, dim.output_stride, batch.input_stride, batch.output_stride}, batch.length, nullptr};
  if (bytes <= 0) return DFT_OK;
  plan->twiddles = static_cast<T *>(plan_memory(node, bytes));
  if (!plan->twiddles) return DFT_NO_MEMORY;
  fill_twiddles(length, plan->twiddles);
  return DFT_OK;
}

template <class T> static void free_plan(dfti_node *node, fixed_plan<T> *plan) {
  // The factors go first, because the pointer to them lies in the plan.
  if (plan->twiddles) release_plan(node, plan->twiddles);
  release_plan(node, plan);
}
template <class T> constexpr auto end_plan = uncommit_plan<fixed_plan<T>, free_plan<T>>;

template <class T, fixed kind> static int32_t commit(const dfti_bkd *record, dfti_node *node) {
  const fixed_length<T> *const length = kernels_for<T, kind>(node);
  if (!length) return DFT_DECLINED;
  take_over(record, node);
  // The node has been taken over by now, so a failure has to be undone through uncommit.
  if (const int32_t status = make_plan(node, *length)) {
    record->uncommit(record, node);
    return status;
  }
  // No plan exists in this case, so compute functions that read one must not be installed.
  if (only_measures(node->arena)) return DFT_OK;
  if constexpr (kind == fixed::powers_of_two) { // a thread for each transform, but none for a page of data
    const dfti_dim &batch = node->ibatch.entries[0];
    const int64_t bytes = batch.length * length->length * int64_t(2 * sizeof(T));
    // Two transforms of 128 points in single precision are 2048 bytes. Out of place that makes
    // 4096, still one page and one thread.
    const bool page = (node->placement == DFT_IN_PLACE ? bytes : 2 * bytes) <= 4096;
    node->threads = int32_t(std::min<int64_t>(node->threads, page ? 1 : batch.length));
  }
  install(node, compute<T, kind, false>, compute<T, kind, true>);
  return DFT_OK;
}

template <class T> const dfti_bkd backends<T>::c1d_pow2 = {commit<T, fixed::powers_of_two>, end_plan<T>, nullptr};
template <class T> const dfti_bkd backends<T>::c1d_n96 = {commit<T, fixed::n96>, end_plan<T>, nullptr};
template <class T> const dfti_bkd backends<T>::c1d_n168 = {commit<T, fixed::n168>, end_plan<T>, nullptr};
#define RECORDS(T)                                                                                                     \
  template const dfti_bkd backends<T>::c1d_pow2;                                                                       \
  template const dfti_bkd backends<T>::c1d_n96;                                                                        \
  template const dfti_bkd backends<T>::c1d_n168;
RECORDS(float)
RECORDS(double)

} // namespace zelk::dft
