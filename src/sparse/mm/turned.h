// Products with column-major matrices, as products with row-major ones: some columns at a time go through buffers,
// where they lie side by side. An entry of A then meets them all in registers.
#pragma once

#include "dense/columns.h"
#include "dense/copies.h"
#include "frame/work.h"
#include "storage/extent.h"

namespace zelk::ZELK_WIDTH {

// What rows start to end - 1 of A add to C, each `height` rows high: 1, or the size of its blocks. `used` tells their
// columns. Calls multiply(begin, end, b, c) for parts of the rows and columns, with b and c by rows. Returns false, and
// does nothing, where turning B and C would cost more than the entries gain, or without memory.
template <class T, class Multiply> bool multiply_turned(int64_t start, int64_t end, int64_t height, const extent &used,
                                                        const dense_columns<const T, layout::column_major> &b,
                                                        const dense_columns<T, layout::column_major> &c, bool reads_c,
                                                        const Multiply &multiply) {
  const int64_t n = c.last, columns = used.entries > 0 ? used.columns() : 0;
  if (n < 4 || columns == 0 || columns + end - start > used.entries) return false;
  const int64_t lines = columns * height, first = used.first * height;
  const int64_t at_once = std::max<int64_t>(1, 64 / height); // rows of C that wait until they are written by columns
  // The core library doesn't keep blocks above 64 MB, and the pages of new ones cost more than all the rest.
  int64_t ld = std::min<int64_t>(n, lines * sizeof(T) > 1 << 18 ? 8 : 32);
  if (ld * lines * sizeof(T) > 60 << 20) ld = 4;
  if (ld * lines * sizeof(T) > 60 << 20) return false;
  const work<T> buffer = obtain<T>((lines + at_once * height) * ld);
  if (!buffer) return false;
  T *const b_rows = buffer.get(), *const c_rows = b_rows + lines * ld;
  for (int64_t j = 0; j < n; j += ld) {
    const int64_t count = std::min(ld, n - j);
    copy_block<output::buffer>(lines, count, strided<T>(b_rows, ld), strided<const T>(b.element(first, j), 1, b.ld));
    for (int64_t i = start; i < end; i += at_once) {
      const int64_t next = std::min(i + at_once, end), top = i * height, rows = (next - i) * height;
      const strided<T> to(c.element(top, j), 1, c.ld);
      if (reads_c) copy_block<output::buffer>(rows, count, strided<T>(c_rows, ld), to);
      multiply(i, next, dense_columns<const T, layout::row_major>{b_rows - first * ld, ld},
               dense_columns<T, layout::row_major>{c_rows - top * ld, ld, 0, count});
      copy_block<output::buffer>(rows, count, to, strided<const T>(c_rows, ld));
    }
  }
  return true;
}

} // namespace zelk::ZELK_WIDTH
