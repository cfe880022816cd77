// Some columns at a time of column-major matrices go through a buffer, where they lie side by side. An entry of a
// sparse matrix then meets them all in registers, and their cache lines are read once.
#pragma once

#include "dense/columns.h"
#include "dense/copies.h"
#include "frame/work.h"
#include "storage/diagonals.h"

namespace zelk {

// Calls multiply(j, columns, b, c, ld) for all columns of C, `most` at a time: those from j on, with pointers to the
// first of the named rows of B and C. There may be more columns than asked for, to fill registers or halves of them.
// each_written(copy) calls copy(rows) for the rows of C that get their results: others may be another thread's.
// Does nothing, and returns false, where that takes too much memory.
template <class T, class Multiply, class EachWritten>
bool multiply_side_by_side(index_range rows_b, index_range rows_c,
                           const dense_columns<const T, layout::column_major> &b,
                           const dense_columns<T, layout::column_major> &c, bool reads_c, int64_t most,
                           const Multiply &multiply, const EachWritten &each_written) {
  const auto filled = [](int64_t columns) {
    constexpr int64_t some = std::max<int64_t>(16 / sizeof(T), 2);
    return (columns + some - 1) / some * some;
  };
  const int64_t lines_b = rows_b.end - rows_b.begin, lines_c = rows_c.end - rows_c.begin, lines = lines_b + lines_c;
  // The core library doesn't keep blocks above 64 MB, and the pages of new ones cost more than all the rest.
  while (most * lines * int64_t(sizeof(T)) > 60 << 20) most /= 2;
  if (most < 4) return false;
  const int64_t ld = filled(std::min(c.last - c.first, most));
  T small[4096 / sizeof(T)];
  const bool is_small = lines * ld <= int64_t(std::size(small));
  const work<T> large = is_small ? nullptr : obtain<T>(lines * ld);
  T *const b_rows = is_small ? small : large.get(), *const c_rows = b_rows + lines_b * ld;
  if (!b_rows) return false;
  for (int64_t j = c.first; j < c.last; j += most) {
    const int64_t columns = std::min(most, c.last - j), count = filled(columns);
    // The last column also stands for those that are missing: other numbers might raise flags.
    const auto turn = [=](int64_t lines, T *to, const T *from, int64_t ld_from) {
      copy_block<output::buffer>(lines, columns, strided<T>(to, ld), strided<const T>(from, 1, ld_from));
      from += (columns - 1) * ld_from;
      for (int64_t i = columns; i < count; ++i)
        copy_block<output::buffer>(lines, 1, strided<T>(to + i, ld), strided<const T>(from, 1));
    };
    T *const to = c.element(rows_c.begin, j);
    turn(lines_b, b_rows, b.element(rows_b.begin, j), b.ld);
    if (reads_c) turn(lines_c, c_rows, to, c.ld);
    multiply(j, count, b_rows, c_rows, ld);
    each_written([&](index_range rows) {
      const int64_t first = rows.begin - rows_c.begin;
      copy_block<output::buffer>(rows.end - rows.begin, columns, strided<T>(to + first, 1, c.ld),
                                 strided<const T>(c_rows + first * ld, ld));
    });
  }
  return true;
}

// The same for products that write all these rows.
template <class T, class Multiply> bool multiply_side_by_side(index_range rows_b, index_range rows_c,
                                                              const dense_columns<const T, layout::column_major> &b,
                                                              const dense_columns<T, layout::column_major> &c,
                                                              bool reads_c, int64_t most, const Multiply &multiply) {
  return multiply_side_by_side(rows_b, rows_c, b, c, reads_c, most, multiply, [=](const auto &copy) { copy(rows_c); });
}

} // namespace zelk
