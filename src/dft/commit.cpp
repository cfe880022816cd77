// The core commit, and what it does with complex data.
#include "dft/commit.h"

#include <algorithm>
#include <bit>

#include "core/zelk_core_dft.h"
#include "dft/codelets/codelets.h"
#include "dft/compute.h"
#include "dft/drivers/complex.h"
#include "dft/engine.h"
#include "dft/fourstep/fourstep.h"
#include "dft/node.h"

namespace zelk::dft {

// Kernels read the descriptor's settings from the node that they belong to.
static void take_settings(dfti_node *node, const dfti_node *top) {
  auto take = [&](auto... field) { ((node->*field = top->*field), ...); };
  // The first node is its own `top`, so for it these assignments change nothing.
  take(&dfti_node::input_offset, &dfti_node::output_offset, &dfti_node::input_distance, &dfti_node::output_distance,
       &dfti_node::domain, &dfti_node::precision, &dfti_node::ordering, &dfti_node::transposition,
       &dfti_node::packed_format, &dfti_node::n_transforms, &dfti_node::complex_storage, &dfti_node::real_storage,
       &dfti_node::conj_even_storage, &dfti_node::placement, &dfti_node::workspace, &dfti_node::options);
}

// Straight-line code, for the lengths in which it beats the engine.
static void set_codelets(dfti_node *node) {
  const int64_t n = node->length;
  // These bounds keep both indices inside the table: 3 points give [1] and [65], 63 points give
  // [61] and [125]. Powers of two stay with the engine, though the table has kernels for them,
  // too.
  if (n < 2 || n > 64 || std::has_single_bit(uint64_t(n))) return;
  node->kernel_z_fwd = dft_z_codelet_table[n - 2];
  node->kernel_z_bwd = dft_z_codelet_table[n + 62];
}

template <class T> int32_t set_complex_kernels(dfti_node *node, const dfti_node *top) {
  // The engine goes first, since it fills in the node. The codelets then replace just its two
  // double-precision kernels, and only if it succeeded.
  const int32_t status = set_engine_kernels<T, kpx_data::interleaved>(node, top);
  if constexpr (std::is_same_v<T, double>)
    if (!status) set_codelets(node);
  return status;
}
template int32_t set_complex_kernels<float>(dfti_node *, const dfti_node *);
template int32_t set_complex_kernels<double>(dfti_node *, const dfti_node *);

// Long transforms that the engine doesn't take, or that may not have its work area.
static bool wants_four_steps(const dfti_node *node, const dfti_node *top) {
  // The four steps are for a single dimension with unit strides. A length that the engine could
  // take still goes this way if the workspace is to be avoided.
  return top->internal_rank == 1 && top->input_stride == 1 && top->output_stride == 1 && node->log2_length >= 16 &&
         (node->length > longest_length(node, node->length) || top->workspace == DFT_WORKSPACE_AVOIDED);
}

template <class T> static int32_t set_kernels(dfti_node *node, const dfti_node *top) {
  // Split data has to leave before the test for four steps, whose kernels are installed for pairs
  // only.
  if (top->complex_storage == DFT_SPLIT) return set_engine_kernels<T, kpx_data::split>(node, top);
  if (!wants_four_steps(node, top)) return set_complex_kernels<T>(node, top);
  if (only_measures(top->arena)) return DFT_OK; // these plans lie on the heap
  // Without a plan the engine gets its chance. If it finds the length too long and the plan failed
  // for want of memory, the caller hears of the memory, because with more of it the transform
  // could have been planned.
  if (const int32_t status = plan_four_steps<T>(node)) {
    const int32_t other = set_complex_kernels<T>(node, top);
    return other == DFT_TOO_LONG && status == DFT_NO_MEMORY ? status : other;
  }
  complex_kernel<T>(node, kpx_dir::fwd) = four_steps<T, kpx_dir::fwd>;
  complex_kernel<T>(node, kpx_dir::inv) = four_steps<T, kpx_dir::inv>;
  node->kernels_set = 1;
  if (top->n_transforms == 1) node->flags |= DFT_4STEP_SINGLE;
  return DFT_OK;
}

// Both precisions are set whatever the descriptor's own is; run_plane() picks one by its type.
static void set_planes(dfti_node *top) {
  if (top->placement == DFT_IN_PLACE) {
    top->dft2d_c.in_place = zelk_dft_avx2_xcdft2d;
    top->dft2d_z.in_place = zelk_dft_avx2_xzdft2d;
  } else {
    top->dft2d_c.out = xcdft2d_out;
    top->dft2d_z.out = xzdft2d_out;
  }
}

template <class T> static void set_functions(dfti_node *top) {
  if (top->internal_rank == 2) set_planes(top);
  set_complex_functions<T>(top);
}

int32_t commit_chain(dfti_node *top, const chain_class &data, void *third, void *fourth) {
  if (top->ibatch.count > 1) return DFT_DECLINED; // the drivers know one distance between transforms
  top->uncommit(top); // settings may have changed since the last commit, whose chain has to go
  // Kept from before the layout, so that a failed commit can put them back.
  const int32_t threads = top->threads, limit = top->thread_limit;
  int32_t status = data.lay_out(top, top->thread_mode, third, fourth);
  int64_t index = 0;
  // The layout has linked the chain by now. The first failure ends the loop, and the nodes after
  // it get no kernels.
  for (dfti_node *node = top; node && !status; node = node->next) {
    take_settings(node, top);
    node->dim_index = index++;
    // Cleared before the kernels are chosen, because run() calls any hook that isn't null.
    node->hook_c_fwd = node->hook_c_bwd = node->hook_z_fwd = node->hook_z_bwd = nullptr;
    status = data.set_kernels(node, top);
    // The nodes' kernels share one work area, so it has to suit the most demanding of them, not
    // their sum.
    top->max_work_size = std::max(top->max_work_size, node->work_size);
    node->status = DFT_COMMITTED;
  }
  if (status) {
    // The chain goes first, then the thread counts return to what the caller had set.
    top->uncommit(top);
    top->threads = threads;
    top->thread_limit = limit;
    return status;
  }
  // A pass that only measures ends without functions to compute with, as its nodes may lack
  // kernels.
  if (!only_measures(top->arena)) data.set_functions(top);
  return DFT_OK;
}

} // namespace zelk::dft

using namespace zelk::dft;

// The two exports of a precision share their kernels and functions and differ in the layout
// function that the name selects.
ZELK_DFT_COMMIT(s_c2c_1d, float)
ZELK_DFT_COMMIT(s_c2c_md, float)
ZELK_DFT_COMMIT(d_c2c_1d, double)
ZELK_DFT_COMMIT(d_c2c_md, double)
