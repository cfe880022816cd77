// Arrays of dimensions. Where memory is asked for, the arena may be null, and the result is DFT_NO_MEMORY when there is
// none; an arena that only measures keeps the entries that are there, if they suffice.
#pragma once

#include "dft/memory.h"

namespace zelk::dft {

// Room for n entries in an array that has none yet.
int32_t dims_alloc(dfti_dims *array, int32_t n, dfti_mem_arena *arena);
void dims_free(dfti_dims *array, const dfti_bump_state *state = nullptr);

// How entries are copied: as they are, or with the strides of the input also for the output.
enum class dims_view { same, in_place };
// On failure the destination keeps its entries.
int32_t dims_copy(dfti_dims *to, const dfti_dims *from, dims_view view, dfti_mem_arena *arena);
// The entries of `first`, then those of `second`. On failure the destination is empty.
int32_t dims_concat(dfti_dims *to, const dfti_dims *first, const dfti_dims *second, dfti_mem_arena *arena);

// Ascending strides of the input, and of the forward domain.
void dims_sort(dfti_dims *array);
// Without lengths of 1, unless nothing else is left.
void dims_remove_unit(dfti_dims *array);
// Joins neighbours that are one dimension in every stride.
void dims_merge(dfti_dims *array);

} // namespace zelk::dft
