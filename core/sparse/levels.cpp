#include "core/sparse/levels.h"

#include <cstring>

namespace zelk::ZELK_WIDTH {

index_t *order_by_level(const sparse_matrix_data &m, bool lower) {
  const int64_t n = m.rows;
  index_t *levels = allocate_array<index_t>(n), count = 0;
  if (!levels) return nullptr;
  for (int64_t k = 0; k < n; ++k) {
    const int64_t i = lower ? k : n - 1 - k;
    index_t level = 0;
    for (int64_t p = int64_t(m.rows_start[i]) - m.base; p < int64_t(m.rows_end[i]) - m.base; ++p) {
      const int64_t column = int64_t(m.col_indx[p]) - m.base;
      if (lower ? column < i : column > i) level = std::max<index_t>(level, levels[column] + 1);
    }
    levels[i] = level;
    count = std::max<index_t>(count, level + 1);
  }

  auto *order = allocate_zeros<index_t>(count + n + 2);
  if (order) {
    index_t *const first = order + 1, *const rows = first + count + 1;
    order[0] = count;
    for (int64_t i = 0; i < n; ++i) ++first[levels[i] + 1];
    for (int64_t level = 0; level < count; ++level) first[level + 1] += first[level];
    for (int64_t i = 0; i < n; ++i) rows[first[levels[i]]++] = i;
    std::memmove(first + 1, first, count * sizeof(index_t)); // every level has moved on to the next one's place
    first[0] = 0;
  }
  release(levels);
  return order;
}

} // namespace zelk::ZELK_WIDTH
