// What products of BSR matrices with dense ones have in common.
#pragma once

#include "rounding/steps.h"
#include "storage/block_tiles.h"
#include "zelk_avx2/sparse_mm.h"

namespace zelk::ZELK_WIDTH {

template <class T> struct scalars { T alpha, beta; };

template <class T>
void multiply_blocks_by_rows(int64_t start, int64_t end, const block_product<T, layout::row_major> &p, scalars<T> by);
template <class T> void multiply_blocks_by_columns(int64_t start, int64_t end,
                                                   const block_product<T, layout::column_major> &p, scalars<T> by);

} // namespace zelk::ZELK_WIDTH
