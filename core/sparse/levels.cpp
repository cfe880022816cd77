/*
 * Sorts the rows of a triangle in two steps: a pass in the order of solving puts each row one
 * level above the highest that it needs, and a counting sort then lays the rows out level by
 * level.
 */
#include "core/sparse/levels.h"

#include "core/sparse/forms.h"
#include "storage/compressed.h"

namespace zelk::ZELK_WIDTH {

index_t *order_by_level(const sparse_matrix_data &m, bool lower) {
  const int64_t n = m.rows;
  index_t *levels = allocate_array<index_t>(n), count = 0;
  if (!levels) return nullptr;
  for (int64_t k = 0; k < n; ++k) {
    const int64_t i = lower ? k : n - 1 - k;
    index_t level = 0;
    each_entry(m, i, [&](int64_t column, int64_t) {
      if (lower ? column < i : column > i) level = std::max<index_t>(level, levels[column] + 1);
    });
    levels[i] = level;
    count = std::max<index_t>(count, level + 1);
  }

  // One element for count, count + 1 for the starts and n for the rows. Rows of levels 0, 1, 0
  // give 2, then 0 2 3, then 0 2 1.
  auto *order = allocate_array<index_t>(count + n + 2);
  if (order) {
    index_t *const first = order + 1, *const rows = first + count + 1;
    order[0] = count;
    const auto each_row = [=](const auto &visit) {
      for (int64_t i = 0; i < n; ++i) visit(levels[i], i);
    };
    count_by_line(count, 0, anywhere(first), each_row);
    place_by_line(count, 0, anywhere(first), each_row, [=](int64_t at, int64_t i) { rows[at] = index_t(i); });
  }
  release(levels);
  return order;
}

} // namespace zelk::ZELK_WIDTH
