// How many rows of a result with a transposed operand are worth computing at a time.
#pragma once

#include "spblas/column_blocks.h"

namespace zelk::ZELK_WIDTH {

// Each block of columns walks all rows of the matrix. A block that holds as many items as there are rows needs no more
// memory than the cursors, and all walks together no more steps than there are items. `column` is what one column adds
// to a block, on average. Callers get more rows at a time than they ask for where these would be less.
template <class T> int64_t block_rows(index_t asked, int64_t column, int64_t columns, int64_t rows,
                                      const compressed<T> &a, bool will_ascend = false) {
  const int64_t enough = std::min(rows / std::max<int64_t>(column, 1), columns);
  return block_width(std::max(asked, index_t(enough)), columns, rows, a, will_ascend);
}

// For blocks that hold the matrix's own entries.
template <class T> int64_t sparse_block_rows(index_t asked, int64_t columns, int64_t rows, const compressed<T> &a,
                                             bool will_ascend = false) {
  const int64_t entries = rows > 0 ? a.end(rows - 1) - a.begin(0) : 0;
  return block_rows(asked, entries / std::max<int64_t>(columns, 1), columns, rows, a, will_ascend);
}

} // namespace zelk::ZELK_WIDTH
