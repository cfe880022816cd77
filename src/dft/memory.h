// Where descriptors and their plans take their memory from: the heap, or an arena of the caller's.
#pragma once

#include "zelk_avx2/dft.h"

namespace zelk::dft {

// A block of the heap; or, with a state, the next piece of an arena, which begins at a multiple of 64 bytes from its
// first one. Null when memory is short, and where the state only measures.
void *get_memory(size_t bytes, int alignment, dfti_bump_state *state = nullptr);
void *get_zeros(size_t bytes, int alignment, dfti_bump_state *state = nullptr);
// With the state that the block was taken from: pieces of an arena stay where they are.
void release(void *block, const dfti_bump_state *state = nullptr);

inline dfti_bump_state *state_of(const dfti_mem_arena *arena) { return arena ? arena->descriptor : nullptr; }
// Creation and commit are only replayed, to count what they take: requests are made, and nothing else.
inline bool only_measures(const dfti_mem_arena *arena) { return arena && arena->mode == 1; }

} // namespace zelk::dft
