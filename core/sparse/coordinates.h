// Products with a handle whose matrix is stored by coordinates.
#pragma once

#include "core/zelk_core_sparse.h"

namespace zelk::ZELK_WIDTH {

// y := alpha·op(A)·x + beta·y. All pointers are there.
sparse_status multiply_coordinates(int32_t operation, const void *alpha, const sparse_handle &a,
                                   const sparse_descr &descr, const void *x, const void *beta, void *y);

} // namespace zelk::ZELK_WIDTH
