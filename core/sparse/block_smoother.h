// The LU smoother with block matrices.
#pragma once

#include "core/zelk_core_sparse.h"

namespace zelk::ZELK_WIDTH {

// x := x + (D + U)⁻¹·D·(L + D)⁻¹·(b - A·x) for a square BSR matrix that isn't empty. 2 when memory is short and 3 when
// a row has no diagonal block, both with x as it was. Singular ones give infinities or NaNs.
template <class T> sparse_status smooth_blocks(sparse_handle &a, const T *b, T *x);

// Inverts the diagonal blocks of a real matrix, and lists the others in the order of the sweeps. When the memory hint
// wants the caller's arrays kept, the sweeps read the matrix itself, if they can.
sparse_status prepare_block_smoother(sparse_handle &handle, sparse_hint_node &hint);

} // namespace zelk::ZELK_WIDTH
