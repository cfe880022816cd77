/*
 * Manages arrays of dimensions, whose entries hold a length and four strides. Allocating, copying
 * and joining get their memory through make_room, which looks after the capacity and leaves the
 * count to its callers. Sorting, dropping unit lengths and merging work in place and don't
 * allocate. Merging compares direct neighbours, so the order left by dims_sort decides what it can
 * join.
 */
#include "dft/dims.h"

#include <algorithm>
#include <utility>

namespace zelk::dft {

// Room for n entries; what was in the array may be lost. On failure the array stays as it is.
static int32_t make_room(dfti_dims *array, int32_t n, dfti_mem_arena *arena) {
  dfti_bump_state *const state = state_of(arena);
  const size_t bytes = n * sizeof(dfti_dim);
  if (only_measures(arena)) {
    // The request is made just to be counted, so its result is ignored.
    if (state) get_memory(bytes, 64, state);
    return array->capacity < n ? DFT_NO_MEMORY : DFT_OK;
  }
  if (array->capacity >= n) return DFT_OK;
  auto *entries = static_cast<dfti_dim *>(get_memory(bytes, 64, state));
  if (!entries) return DFT_NO_MEMORY;
  // The old block goes after the new one is there, which keeps the array intact on failure. This
  // also clears count.
  dims_free(array, state);
  array->entries = entries;
  array->capacity = n;
  return DFT_OK;
}

int32_t dims_alloc(dfti_dims *array, int32_t n, dfti_mem_arena *arena) {
  const int32_t status = make_room(array, n, arena);
  array->count = status ? 0 : n;
  return status;
}

void dims_free(dfti_dims *array, const dfti_bump_state *state) {
  if (array->entries) release(array->entries, state);
  *array = {};
}

int32_t dims_copy(dfti_dims *to, const dfti_dims *from, dims_view view, dfti_mem_arena *arena) {
  if (to->capacity < from->count) {
    const int32_t status = make_room(to, from->count, arena);
    if (status) return status;
  }
  to->count = from->count;
  std::transform(from->entries, from->entries + from->count, to->entries, [&](dfti_dim dim) {
    if (view == dims_view::in_place) {
      dim.output_stride = dim.input_stride;
      dim.bwd_domain_stride = dim.fwd_domain_stride;
    }
    return dim;
  });
  return DFT_OK;
}

int32_t dims_concat(dfti_dims *to, const dfti_dims *first, const dfti_dims *second, dfti_mem_arena *arena) {
  // Growing frees the old entries before the copy, so `to` must be neither of the sources.
  const int32_t all = first->count + second->count;
  if (to->capacity < all && make_room(to, all, arena)) {
    to->count = 0;
    return DFT_NO_MEMORY;
  }
  to->count = all;
  std::copy_n(second->entries, second->count, std::copy_n(first->entries, first->count, to->entries));
  return DFT_OK;
}

void dims_sort(dfti_dims *array) {
  // Where the two strides disagree this isn't an order, and the result is that of these very steps.
  for (int32_t i = 0; i < array->count; ++i) {
    for (int32_t j = i + 1; j < array->count; ++j) {
      dfti_dim &a = array->entries[i], &b = array->entries[j];
      // Entries with strides (1, 5) and (2, 3) are swapped, as 5 > 3, though 1 < 2.
      if (a.input_stride > b.input_stride || a.fwd_domain_stride > b.fwd_domain_stride) std::swap(a, b);
    }
  }
}

static void remove(dfti_dims *array, int32_t i) {
  std::copy(array->entries + i + 1, array->entries + array->count, array->entries + i);
  --array->count;
}

void dims_remove_unit(dfti_dims *array) {
  // Going backwards, a removal moves only entries already looked at.
  for (int32_t i = array->count; i-- > 0 && array->count > 1;) {
    if (array->entries[i].length == 1) remove(array, i);
  }
}

// b goes on where a ends.
static bool continues(const dfti_dim &a, const dfti_dim &b) {
  // Length 4 at stride 1 is continued by stride 4. With length 3 there, the two merge into length
  // 12 at stride 1.
  auto fits = [&](int64_t dfti_dim::*stride) { return int64_t(uint64_t(a.length) * uint64_t(a.*stride)) == b.*stride; };
  return fits(&dfti_dim::input_stride) && fits(&dfti_dim::output_stride) && fits(&dfti_dim::fwd_domain_stride) &&
         fits(&dfti_dim::bwd_domain_stride);
}

void dims_merge(dfti_dims *array) {
  for (int32_t k = array->count - 2; k >= 0;) {
    if (continues(array->entries[k], array->entries[k + 1])) {
      array->entries[k].length *= array->entries[k + 1].length;
      remove(array, k + 1);
      // The array is now shorter, and k + 1 could lie past its end.
      k = array->count - 2;
    } else {
      --k;
    }
  }
}

} // namespace zelk::dft
