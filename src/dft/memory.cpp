/*
 * Without a state, requests go to the heap; with one, they only push its cursor forward, so
 * nothing is freed piece by piece.
 */
#include "dft/memory.h"

#include <cstring>

#include "core/zelk_core.h"

namespace zelk::dft {

// The cursor advances even where null is returned, which is how a disabled state adds up sizes:
// 100 bytes count as 128.
static void *next_piece(size_t bytes, dfti_bump_state *state) {
  char *const piece = state->enabled ? state->cursor : nullptr;
  state->cursor = reinterpret_cast<char *>(reinterpret_cast<uintptr_t>(state->cursor) + (bytes + 63) / 64 * 64);
  return piece;
}

void *get_memory(size_t bytes, int alignment, dfti_bump_state *state) {
  return state ? next_piece(bytes, state) : zelk_serv_malloc(bytes, alignment);
}

void *get_zeros(size_t bytes, int alignment, dfti_bump_state *state) {
  if (!state) return zelk_serv_calloc(1, bytes, alignment);
  void *piece = next_piece(bytes, state);
  return piece ? std::memset(piece, 0, bytes) : nullptr;
}

void release(void *block, const dfti_bump_state *state) {
  if (!state) zelk_serv_free(block);
}

} // namespace zelk::dft
