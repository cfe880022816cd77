// The handlers through which a descriptor's settings are read and changed.
#include <algorithm>
#include <cstring>

#include "dft/node.h"

namespace zelk::dft {

// ---- strides: the offset, then a value for each dimension ----

using offset_field = int64_t dfti_node::*;
using stride_field = int64_t dfti_dim::*;

// Reads an offset and the strides of all dimensions into one array, so the caller needs room for
// one value more than there are dimensions. The members are template arguments, and one body
// serves input, output and both domains; set_strides is its counterpart.
template <stride_field stride, offset_field offset> static int32_t get_strides(dfti_node *node, int64_t *strides) {
  *strides = node->*offset;
  for (int32_t i = 0; i < node->dims.count; ++i) strides[1 + i] = node->dims.entries[i].*stride;
  return DFT_OK;
}

template <stride_field stride, offset_field offset, uint8_t flag = 0, uint8_t flag2 = 0>
static int32_t set_strides(dfti_node *node, const int64_t *strides) {
  // A plan is built for particular strides, so the node is uncommitted before they change, even if
  // the new values equal the old.
  node->uncommit(node);
  node->*offset = *strides;
  for (int32_t i = 0; i < node->dims.count; ++i) node->dims.entries[i].*stride = strides[1 + i];
  // The flags record that these strides were given explicitly. With the default of 0 nothing is
  // marked.
  node->flags |= flag;
  node->flags2 |= flag2;
  return DFT_OK;
}

// ---- the batch ----

template <stride_field value> static int32_t get_batch(dfti_node *node, int64_t *out) {
  *out = node->batch.entries[0].*value;
  return DFT_OK;
}

template <stride_field value, uint8_t flag2 = 0> static int32_t set_batch(dfti_node *node, int64_t in) {
  // Distances and the number of transforms are the strides and the length of the batch's first
  // entry, so one template sets them all.
  node->batch.entries[0].*value = in;
  node->flags2 |= flag2;
  return DFT_OK;
}

static int32_t set_transforms(dfti_node *node, int64_t count) {
  // Zero is turned away before the batch is touched.
  return count == 0 ? int32_t(DFT_INVALID) : set_batch<&dfti_dim::length>(node, count);
}

// ---- all others ----

static int32_t get_lengths(dfti_node *node, int64_t *lengths) {
  for (int32_t i = 0; i < node->dims.count; ++i) lengths[i] = node->dims.entries[i].length;
  return DFT_OK;
}

static int32_t get_rank(dfti_node *node, int64_t *rank) {
  *rank = node->dims.count;
  return DFT_OK;
}

static size_t name_part(const dfti_node *node, int64_t length) {
  // A negative length counts as 0 and one beyond the field as the size of the field, so neither
  // copy below can leave the name.
  return std::clamp<int64_t>(length, 0, sizeof node->name);
}

static int32_t get_name(dfti_node *node, char *name, int64_t length) {
  // No terminator is added: the caller gets at most the whole field, as it is stored.
  std::memcpy(name, node->name, name_part(node, length));
  return DFT_OK;
}

static int32_t set_name(dfti_node *node, const char *name, int64_t length, int32_t fill) {
  const size_t given = name_part(node, length);
  std::memcpy(node->name, name, given);
  // Fills the rest of the field, so that no tail of a longer earlier name remains.
  std::memset(node->name + given, fill, sizeof node->name - given);
  return DFT_OK;
}

static double *scale_of(dfti_node *node, int32_t id) {
  // Other ids give null, which get_scale and set_scale turn into DFT_INVALID.
  return id == 4 ? &node->forward_scale : id == 5 ? &node->backward_scale : nullptr;
}

static int32_t get_scale(dfti_node *node, double *scale, int32_t id) {
  const double *const value = scale_of(node, id);
  if (!value) return DFT_INVALID;
  *scale = *value;
  return DFT_OK;
}

static int32_t set_scale(dfti_node *node, double scale, int32_t id) {
  double *const value = scale_of(node, id);
  if (!value) return DFT_INVALID;
  // The scale is part of the plan, so a change uncommits the node, while setting 1.0 over 1.0
  // keeps the commit. Written this way, a NaN counts as a change each time.
  if (!(*value == scale)) node->uncommit(node);
  *value = scale;
  return DFT_OK;
}

static int32_t get_thread_limit(dfti_node *node, int64_t *limit) {
  // A committed node reports the threads it was planned for, but no more than the services offer
  // now. Before that, the limit is only the one asked for, or 1 where the services keep the node
  // on one thread.
  if (node->status == DFT_COMMITTED)
    *limit = std::min(node->threads, node->services->thread_count());
  else
    *limit = node->services->on_one_thread(node) ? 1 : node->thread_limit;
  return DFT_OK;
}

static int32_t set_thread_limit(dfti_node *node, int64_t limit) {
  if (limit < 0) return DFT_INVALID;
  // Zero is accepted and stored as it is. Larger values are cut to 32 bits before the cast, so
  // 5000000000 becomes 2147483647.
  node->thread_limit = node->services->on_one_thread(node) ? 1 : int32_t(std::min<int64_t>(limit, INT32_MAX));
  return DFT_OK;
}

static int32_t nop(dfti_node *) { return DFT_OK; }

// Designated initializers must follow the order in which the members are declared. The mark for
// forward domain strides goes into flags, but the one for backward strides into flags2, hence the
// 0 before it; both distance marks are in flags2 as well.
const dfti_node_methods node_methods = {
    .prepare_commit = prepare_commit,
    .prepare_commit_kept = prepare_commit_kept,
    .get_input_strides = get_strides<&dfti_dim::input_stride, &dfti_node::input_offset>,
    .get_output_strides = get_strides<&dfti_dim::output_stride, &dfti_node::output_offset>,
    .set_input_strides = set_strides<&dfti_dim::input_stride, &dfti_node::input_offset>,
    .set_output_strides = set_strides<&dfti_dim::output_stride, &dfti_node::output_offset>,
    .get_lengths = get_lengths,
    .get_name = get_name,
    .set_name = set_name,
    .get_scale = get_scale,
    .set_scale = set_scale,
    .copy = copy,
    .get_input_distance = get_batch<&dfti_dim::input_stride>,
    .get_output_distance = get_batch<&dfti_dim::output_stride>,
    .get_transforms = get_batch<&dfti_dim::length>,
    .set_input_distance = set_batch<&dfti_dim::input_stride>,
    .set_output_distance = set_batch<&dfti_dim::output_stride>,
    .set_transforms = set_transforms,
    .get_thread_limit = get_thread_limit,
    .set_thread_limit = set_thread_limit,
    .get_rank = get_rank,
    .set_fwd_domain_distance = set_batch<&dfti_dim::fwd_domain_stride, DFT_FWD_DISTANCE_SET>,
    .set_bwd_domain_distance = set_batch<&dfti_dim::bwd_domain_stride, DFT_BWD_DISTANCE_SET>,
    .destroy = destroy,
    .nop = nop,
    .get_fwd_domain_distance = get_batch<&dfti_dim::fwd_domain_stride>,
    .get_bwd_domain_distance = get_batch<&dfti_dim::bwd_domain_stride>,
    .get_fwd_domain_strides = get_strides<&dfti_dim::fwd_domain_stride, &dfti_node::fwd_domain_offset>,
    .get_bwd_domain_strides = get_strides<&dfti_dim::bwd_domain_stride, &dfti_node::bwd_domain_offset>,
    .set_fwd_domain_strides =
        set_strides<&dfti_dim::fwd_domain_stride, &dfti_node::fwd_domain_offset, DFT_FWD_STRIDES_SET>,
    .set_bwd_domain_strides =
        set_strides<&dfti_dim::bwd_domain_stride, &dfti_node::bwd_domain_offset, 0, DFT_BWD_STRIDES_SET>,
};

} // namespace zelk::dft
