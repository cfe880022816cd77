// A triangle of a coordinate matrix, row by row: what stands strictly inside it, and its diagonal. Of several diagonal
// entries in a row the last one counts. Entries outside the matrix are left out.
#pragma once

#include "frame/work.h"
#include "storage/compressed.h"
#include "storage/entries.h"
#include "storage/row_terms.h"

namespace zelk::ZELK_WIDTH {

// Entries that come row after row are taken as they are, a row at a time. Others are sorted by row, which takes memory.
// Rows are asked for in the order of a solve: from the last one on for upper triangles.
template <class T> struct triangle_rows {
  static constexpr int64_t longest = 512; // entries of a row that is taken as it is

  coordinates<T> a;
  int64_t m, count;
  bool is_lower;
  bool in_order;

  // In order: the entries not yet taken, and a row of the triangle.
  int64_t begin, end;
  T diagonal_value;
  T row_values[longest];
  index_t row_columns[longest];
  // Sorted.
  work<index_t> starts, columns;
  work<T> values, diagonals;

  triangle_rows(const coordinates<T> &a, int64_t m, int64_t count, bool is_lower)
      : a(a), m(m), count(count), is_lower(is_lower), begin(0), end(std::max<int64_t>(count, 0)) {
    in_order = true_for_all(a.rows, count - 1, [](auto read) { return read(0) <= read(1); }) &&
               true_for_all(a.rows, count - longest, [](auto read) { return read(0) != read(longest); });
  }

  ZELK_INLINE bool has_column(index_t column) const { return column >= a.base && int64_t(column) - a.base < m; }
  ZELK_INLINE bool has(index_t row, index_t column) const {
    return (is_lower ? column < row : column > row) && has_column(column);
  }

  // False if there is no memory.
  bool sort() {
    starts = obtain<index_t>(m + 1);
    diagonals = obtain<T>(m);
    if (!starts || !diagonals) return false;
    std::fill_n(diagonals.get(), m, T{});
    const auto each_entry = [this](const auto &visit) {
      for (int64_t p = 0; p < count; ++p) {
        const index_t row = a.rows[p], column = a.columns[p];
        if (!has_column(row)) continue;
        if (has(row, column))
          visit(int64_t(row) - a.base, p, column);
        else if (row == column)
          diagonals[int64_t(row) - a.base] = anywhere(a.values)[p];
      }
    };
    count_by_line(m, 0, anywhere(starts.get()), each_entry);
    columns = obtain<index_t>(starts[m]);
    values = obtain<T>(starts[m]);
    if (!columns || !values) return false;
    place_by_line(m, 0, anywhere(starts.get()), each_entry, [this](int64_t to, int64_t p, index_t column) {
      columns[to] = column;
      values[to] = anywhere(a.values)[p];
    });
    return true;
  }

  ZELK_INLINE csr_row<T> take_row(index_t own) {
    int64_t p = begin, stop = end;
    if (is_lower) {
      while (p < end && a.rows[p] < own) ++p;
    } else {
      while (stop > 0 && a.rows[stop - 1] > own) --stop;
      for (p = stop; p > 0 && a.rows[p - 1] == own;) --p;
      end = p;
    }
    int64_t taken = 0;
    diagonal_value = T{};
    for (; p < stop && a.rows[p] == own; ++p) {
      const index_t column = a.columns[p];
      const T value = anywhere(a.values)[p];
      if (column == own) diagonal_value = value;
      row_values[taken] = value;
      row_columns[taken] = column;
      taken += has(own, column);
    }
    if (is_lower) begin = p;
    return {0, taken, row_values, anywhere(row_columns)};
  }

  ZELK_INLINE csr_row<T> row(int64_t i) {
    if (in_order) return take_row(index_t(i + a.base));
    return {starts[i], starts[i + 1], values.get(), anywhere(columns.get())};
  }
  // Of the row that was asked for last.
  ZELK_INLINE T diagonal(int64_t i) const { return in_order ? diagonal_value : diagonals[i]; }
};

} // namespace zelk::ZELK_WIDTH
