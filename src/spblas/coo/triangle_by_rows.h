// A triangle of a coordinate matrix, row by row: what stands strictly inside it, and its diagonal. Of several diagonal
// entries in a row the last one counts. Entries outside the matrix are left out.
#pragma once

#include "frame/work.h"
#include "storage/compressed.h"
#include "storage/entries.h"
#include "storage/row_terms.h"

namespace zelk::ZELK_WIDTH {

// Entries that come row after row are found where they lie. Others are sorted, which takes memory. Rows are asked for
// in the order of a solve: from the last one on for upper triangles.
template <class T> struct triangle_by_rows {
  static constexpr int64_t usual_length = 512; // of a row; longer ones take memory

  coordinates<T> a;
  int64_t m, count;
  bool is_lower, in_order;

  // In order: the entries not yet taken.
  int64_t begin, end;
  // Else: the entries, row after row, and where each row begins. What lies outside comes last.
  struct entry {
    T value;
    index_t column;
  };
  work<index_t> starts;
  work<entry> sorted;
  // The row that was taken last.
  T diagonal;
  T usual_values[usual_length];
  index_t usual_columns[usual_length];
  work<T> long_values;
  work<index_t> long_columns;

  triangle_by_rows(const coordinates<T> &a, int64_t m, int64_t count, bool is_lower)
      : a(a), m(m), count(count), is_lower(is_lower), begin(0), end(std::max<int64_t>(count, 0)) {
    in_order = true_for_all(a.rows, count - 1, [](auto read) { return read(0) <= read(1); }) &&
               true_for_all(a.rows, count - usual_length, [](auto read) { return read(0) != read(usual_length); });
  }

  ZELK_INLINE bool is_inside(index_t index) const { return index >= a.base && int64_t(index) - a.base < m; }
  ZELK_INLINE bool has(index_t row, index_t column) const {
    return (is_lower ? column < row : column > row) && is_inside(column);
  }

  // For entries in any order. False if there is no memory.
  bool sort() {
    starts = obtain<index_t>(m + 2);
    sorted = obtain<entry>(count);
    if (!starts || !sorted) return false;
    const auto each_entry = [this](const auto &visit) {
      for (int64_t p = 0; p < count; ++p) visit(std::min<uint64_t>(int64_t(a.rows[p]) - a.base, m), p);
    };
    count_by_line(m + 1, 0, anywhere(starts.get()), each_entry);
    place_by_line(m + 1, 0, anywhere(starts.get()), each_entry, [this, to = sorted.get()](int64_t at, int64_t p) {
      to[at] = {anywhere(a.values)[p], a.columns[p]};
    });
    int64_t longest = 0;
    for (int64_t i = 0; i < m; ++i) longest = std::max<int64_t>(longest, starts[i + 1] - starts[i]);
    if (longest <= usual_length) return true;
    long_values = obtain<T>(longest);
    long_columns = obtain<index_t>(longest);
    return long_values && long_columns;
  }

  // find(k) gives the k-th entry.
  template <class Find> ZELK_INLINE csr_row<T> take(index_t own, int64_t k, int64_t stop, const Find &find) {
    T *const values = long_values ? long_values.get() : usual_values;
    index_t *const columns = long_columns ? long_columns.get() : usual_columns;
    int64_t taken = 0;
    diagonal = T{};
    for (; k < stop; ++k) {
      const auto [value, column] = find(k);
      if (column == own) diagonal = value;
      values[taken] = value;
      columns[taken] = column;
      taken += has(own, column);
    }
    return {0, taken, values, anywhere(columns)};
  }

  ZELK_INLINE csr_row<T> row(int64_t i) {
    const index_t own = index_t(i + a.base);
    if (!in_order) return take(own, starts[i], starts[i + 1], [this](int64_t k) { return sorted[k]; });
    int64_t from, to;
    if (is_lower) {
      for (from = begin; from < end && a.rows[from] < own;) ++from;
      for (to = from; to < end && a.rows[to] == own;) ++to;
      begin = to;
    } else {
      for (to = end; to > 0 && a.rows[to - 1] > own;) --to;
      for (from = to; from > 0 && a.rows[from - 1] == own;) --from;
      end = from;
    }
    return take(own, from, to, [this](int64_t k) { return entry{anywhere(a.values)[k], a.columns[k]}; });
  }
};

} // namespace zelk::ZELK_WIDTH
