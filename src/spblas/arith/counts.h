// What counting leaves, as row pointers.
#pragma once

#include "simd/reg.h"
#include "simd/width.h"

namespace zelk::ZELK_WIDTH {

// starts[i] holds the number of entries in row i, from 1, and becomes the position behind them; starts[0] is set to 1.
// Returns 0, or the first row that ends beyond what the integers count: it and those behind keep their numbers.
inline index_t sum_counts(int64_t rows, unaligned<index_t> *starts) {
  index_t end = 1;
  starts[0] = end;
  for (int64_t i = 1; i <= rows; ++i) {
    if (__builtin_add_overflow(end, index_t(starts[i]), &end)) return index_t(i);
    starts[i] = end;
  }
  return 0;
}

} // namespace zelk::ZELK_WIDTH
