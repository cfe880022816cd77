// Blocks of entries that follow each other and reach few rows and columns, so that what they meet of dense matrices
// stays in the cache.
#pragma once

#include <limits>

#include "storage/diagonals.h"
#include "storage/entries.h"

namespace zelk::ZELK_WIDTH {

// The diagonals of a matrix whose entries count: column - row lies between both, limits included.
struct diagonal_range {
  index_t from, to;
  ZELK_INLINE bool has(index_t column, index_t row) const {
    const int64_t distance = int64_t(column) - row;
    return distance >= from && distance <= to;
  }
};

constexpr index_range united(index_range x, index_range y) {
  return {std::min(x.begin, y.begin), std::max(x.end, y.end)};
}

// Entries up to end - 1, and all rows and columns between those that they reach. Both are empty if none counts.
struct entry_block {
  int64_t end;
  index_range rows, columns;

  int64_t lines() const { return rows.is_empty() ? 0 : rows.end - rows.begin + columns.end - columns.begin; }
};

template <class T>
entry_block reach_of(const coordinates<T> &a, int64_t begin, int64_t end, const diagonal_range &used) {
  using I = reg<index_t>;
  constexpr index_t most = std::numeric_limits<index_t>::max();
  I first_row = I{} + most, last_row = I{} - 1, first_column = first_row, last_column = last_row;
  const auto look = [&](I row, I column) {
    const I distance = column - row;
    const auto counts = (distance >= used.from) & (distance <= used.to);
    first_row = counts & (row < first_row) ? row : first_row;
    last_row = counts & (row > last_row) ? row : last_row;
    first_column = counts & (column < first_column) ? column : first_column;
    last_column = counts & (column > last_column) ? column : last_column;
  };
  int64_t p = begin;
  for (; p <= end - lanes<I>; p += lanes<I>) look(load<I>(a.rows + p), load<I>(a.columns + p));
  for (; p < end; ++p) look(I{} + index_t(a.rows[p]), I{} + index_t(a.columns[p]));
  entry_block all{end, {most, 0}, {most, 0}};
  for (int l = 0; l < lanes<I>; ++l) {
    all.rows = united(all.rows, {first_row[l], int64_t(last_row[l]) + 1});
    all.columns = united(all.columns, {first_column[l], int64_t(last_column[l]) + 1});
  }
  return all;
}

// The block that begins with entry `begin`: all that are left, if already the first ones lie far apart. Mirrored
// entries reach the same rows and columns.
template <class T> entry_block block_from(int64_t begin, const coordinates<T> &a, int64_t count,
                                          const diagonal_range &used, bool is_mirrored) {
  entry_block block = reach_of(a, begin, begin, used);
  for (int64_t most = 1 << 14; block.end < count;) {
    entry_block longer = reach_of(a, block.end, std::min(block.end + 4096, count), used);
    longer.rows = united(block.rows, longer.rows);
    longer.columns = united(block.columns, longer.columns);
    if (is_mirrored) longer.rows = longer.columns = united(longer.rows, longer.columns);
    if (longer.lines() > most) {
      if (block.end > begin) break;
      most = INT64_MAX;
    }
    block = longer;
  }
  return block;
}

} // namespace zelk::ZELK_WIDTH
