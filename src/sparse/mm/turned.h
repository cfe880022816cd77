// Where products with column-major matrices gain from a buffer by rows.
#pragma once

#include "storage/extent.h"
#include "storage/turned.h"

namespace zelk::ZELK_WIDTH {

// What rows start to end - 1 of A add to C, each `height` rows high: 1, or the size of its blocks. `used` tells their
// columns. Calls multiply(b, c) for some columns at a time, with b and c by rows. Returns false, and does nothing,
// where turning B and C would cost more than the entries gain, or without memory.
template <class T, class Multiply> bool multiply_turned(int64_t start, int64_t end, int64_t height, const extent &used,
                                                        const dense_columns<const T, layout::column_major> &b,
                                                        const dense_columns<T, layout::column_major> &c, bool reads_c,
                                                        const Multiply &multiply) {
  const int64_t n = c.last, columns = used.entries > 0 ? used.columns() : 0;
  if (n < 4 || columns == 0 || columns + end - start > used.entries) return false;
  const index_range rows_b = {used.first * height, (int64_t(used.last) + 1) * height};
  const index_range rows_c = {start * height, end * height};
  const int64_t most = columns * height * sizeof(T) > 1 << 18 ? 8 : 32;
  return multiply_side_by_side<T>(
      rows_b, rows_c, b, c, reads_c, most, [&](int64_t j, int64_t count, const T *b_rows, T *c_rows, int64_t ld) {
        multiply(dense_columns<const T, layout::row_major>{b_rows - rows_b.begin * ld, ld},
                 dense_columns<T, layout::row_major>{c_rows - rows_c.begin * ld, ld, 0, std::min(count, n - j)});
      });
}

} // namespace zelk::ZELK_WIDTH
