// What a commit begins with: the internal view of the layout, its checks, and the search for a backend.
#include <algorithm>
#include <bit>
#include <cstdlib>
#include <span>

#include "dft/node.h"

namespace zelk::dft {

static std::span<const dfti_dim> entries(const dfti_dims &array) { return {array.entries, size_t(array.count)}; }

// The strides by domain, or those of input and output, are given wherever there is more than one element.
static bool strides_are_given(const dfti_node *node, bool output_too) {
  auto fits = [&](const dfti_dim &dim) {
    if (dim.length == 1) return true;
    if (dim.fwd_domain_stride || dim.bwd_domain_stride) return dim.fwd_domain_stride && dim.bwd_domain_stride;
    return dim.input_stride && (dim.output_stride || !output_too);
  };
  return std::ranges::all_of(entries(node->idims), fits) && std::ranges::all_of(entries(node->ibatch), fits);
}

// The layout of one side, as the check of spectra in place compares them.
struct side {
  int64_t offset;
  int64_t dfti_dim::*stride;
};

// Complex numbers lie over pairs of reals: all that `reals` says is twice what `complex` says.
static bool is_twice(const dfti_node *node, side reals, side complex) {
  auto twice = [&](const dfti_dim &dim) { return dim.*reals.stride == 2 * (dim.*complex.stride); };
  return reals.offset == 2 * complex.offset && std::ranges::all_of(entries(node->idims).subspan(1), twice) &&
         (node->n_transforms == 1 || twice(node->ibatch.entries[0]));
}

// Real numbers and their complex spectrum in one array, each with strides of its own. Other data in place have one
// side.
static bool has_spectrum_in_place(const dfti_node *node) {
  return node->placement == DFT_IN_PLACE && node->domain == DFT_REAL && node->conj_even_storage == DFT_PAIRS;
}

static bool layout_is_consistent(const dfti_node *node) {
  const bool spectrum_in_place = has_spectrum_in_place(node);
  if (!strides_are_given(node, node->placement != DFT_IN_PLACE || spectrum_in_place)) return false;
  if (!spectrum_in_place) return true;
  const dfti_dim &first = node->idims.entries[0];
  const bool dense = (first.input_stride == 1 && first.output_stride == 1) ||
                     (first.fwd_domain_stride == 1 && first.bwd_domain_stride == 1);
  const side input = {node->input_offset, &dfti_dim::input_stride};
  const side output = {node->output_offset, &dfti_dim::output_stride};
  return !dense || (is_twice(node, {node->fwd_domain_offset, &dfti_dim::fwd_domain_stride},
                             {node->bwd_domain_offset, &dfti_dim::bwd_domain_stride}) &&
                    (is_twice(node, output, input) || is_twice(node, input, output)));
}

int64_t longest_length(const dfti_node *node, int64_t length) {
  const int order = std::has_single_bit(uint64_t(length)) ? 26 : 24;
  return int64_t(1) << (node->precision == DFT_SINGLE ? order + 1 : order);
}

static bool is_too_long(const dfti_node *node) {
  const dfti_dim &first = node->dims.entries[0];
  return node->internal_rank == 1 && first.input_stride != 1 && first.output_stride != 1 &&
         uint64_t(node->length) > uint64_t(longest_length(node, node->length));
}

// No backend computes with strides by domain. They may repeat those of input and output, in the order of either
// direction.
static bool is_laid_out_by_domain(const dfti_node *node) {
  const bool one_side = node->placement == DFT_IN_PLACE && !has_spectrum_in_place(node);
  const side input = {node->input_offset, &dfti_dim::input_stride};
  const side output = one_side ? input : side{node->output_offset, &dfti_dim::output_stride};
  const auto repeats = [&](side forward, side backward) {
    const auto fits = [&](const dfti_dim &dim) {
      return dim.length == 1 || (!dim.fwd_domain_stride && !dim.bwd_domain_stride) ||
             (dim.fwd_domain_stride == dim.*forward.stride && dim.bwd_domain_stride == dim.*backward.stride);
    };
    return std::ranges::all_of(entries(node->idims), fits) && std::ranges::all_of(entries(node->ibatch), fits) &&
           (!node->fwd_domain_offset || node->fwd_domain_offset == forward.offset) &&
           (!node->bwd_domain_offset || node->bwd_domain_offset == backward.offset);
  };
  return !repeats(input, output) && !repeats(output, input);
}

static int32_t ask_backends(dfti_node *node) {
  int32_t status = DFT_OK;
  if (node->bkdlist && is_laid_out_by_domain(node)) return DFT_UNSUPPORTED;
  bool short_of_memory = false;
  for (const dfti_bkd *const *bkd = node->bkdlist; bkd && *bkd; ++bkd) {
    status = (*bkd)->commit(*bkd, node);
    if (status == DFT_OK) return DFT_OK;
    short_of_memory |= status == DFT_NO_MEMORY;
  }
  if (short_of_memory) return DFT_NO_MEMORY; // whatever the backends behind it said
  return status != DFT_DECLINED ? status : is_too_long(node) ? int32_t(DFT_TOO_LONG) : int32_t(DFT_INVALID);
}

// Whether rows of results lie beside each other, and in place those that are read, too. Between real numbers and their
// spectrum a layout often serves one direction only.
static bool has_room(const dfti_node *node, bool forward) {
  const int64_t reals = node->length, complex = reals / 2 + 1;
  auto fits = [&](const dfti_dim &dim) {
    const bool reads_apart = std::abs(dim.input_stride) >= (forward ? reals : complex);
    const bool writes_apart = std::abs(dim.output_stride) >= (forward ? complex : reals);
    return dim.length == 1 || (writes_apart && (reads_apart || node->placement != DFT_IN_PLACE));
  };
  return std::ranges::all_of(entries(node->idims).subspan(1), fits) && std::ranges::all_of(entries(node->ibatch), fits);
}

static int32_t refuse(dfti_node *, void *, void *, void *, void *, dfti_bump_state *) { return DFT_INVALID; }

static void refuse_without_room(dfti_node *node) {
  const dfti_dim &first = node->idims.entries[0];
  if (node->domain != DFT_REAL || node->conj_even_storage != DFT_PAIRS || first.input_stride != 1 ||
      first.output_stride != 1 || node->inner)
    return;
  if (!has_room(node, true)) node->compute_forward = refuse;
  if (!has_room(node, false)) node->compute_backward = refuse;
}

static int32_t check_and_commit(dfti_node *node) {
  if (!node->idims.count || !node->ibatch.count) return DFT_INVALID;
  node->internal_rank = node->idims.count;
  const dfti_dim &first = node->idims.entries[0], &batch = node->ibatch.entries[0];
  node->length = first.length;
  node->input_stride = first.input_stride;
  node->output_stride = first.output_stride;
  node->n_transforms = batch.length;
  node->input_distance = batch.input_stride;
  node->output_distance = batch.output_stride;
  node->fwd_scale_d = node->forward_scale;
  node->bwd_scale_d = node->backward_scale;
  node->fwd_scale_s = float(node->forward_scale);
  node->bwd_scale_s = float(node->backward_scale);
  if (!layout_is_consistent(node)) return DFT_INVALID;
  node->threads = node->thread_limit ? node->thread_limit : node->services->thread_count();
  node->thread_mode = node->services->thread_mode();
  const int32_t status = ask_backends(node);
  if (!status && node->compute_forward) refuse_without_room(node);
  return status;
}

static int32_t make_internal_view(dfti_node *node) {
  const bool complex = node->domain == DFT_COMPLEX;
  const dims_view view = complex && node->placement == DFT_IN_PLACE ? dims_view::in_place : dims_view::same;
  int32_t status = dims_copy(&node->idims, &node->dims, view, node->arena);
  if (!status) status = dims_copy(&node->ibatch, &node->batch, view, node->arena);
  if (status || !complex) return status;
  for (dfti_dims *array : {&node->idims, &node->ibatch}) {
    dims_sort(array);
    dims_remove_unit(array);
  }
  dims_merge(&node->ibatch);
  return DFT_OK;
}

// After a failure nothing of an earlier commit is left, which would compute with the new settings.
static int32_t or_uncommit(dfti_node *node, int32_t status) {
  if (status) node->uncommit(node);
  return status;
}

int32_t prepare_commit_kept(dfti_node *node) { return or_uncommit(node, check_and_commit(node)); }

int32_t prepare_commit(dfti_node *node) {
  const int32_t status = make_internal_view(node);
  return or_uncommit(node, status ? status : check_and_commit(node));
}

} // namespace zelk::dft
