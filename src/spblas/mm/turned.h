// Products with column-major matrices, as products with row-major ones: some columns at a time go through a buffer,
// where they lie side by side. An entry of A then meets them all in registers, and their cache lines are read once.
#pragma once

#include "dense/copies.h"
#include "frame/work.h"
#include "spblas/mm/product.h"
#include "storage/extent.h"

namespace zelk::ZELK_WIDTH {

// Registers abreast for dense_sides::for_columns(). Column-major matrices come with one column at a time.
template <layout order, int count> inline constexpr int tile = order == layout::row_major ? count : 0;

template <class T> using mm_function = void (*)(const mm_arguments<T> &);

// A product for the columns `first` to `last`. `multiply` takes all of a row-major one, `multiply_column` a single
// column whose elements lie side by side.
template <class T>
void multiply_any(mm_arguments<T> in, member me, mm_function<T> multiply, mm_function<T> multiply_column) {
  const bool by_rows = me.layout == layout::row_major;
  const int64_t first = int64_t(*in.first) - 1, last = *in.last, ldb = *in.ldb, ldc = *in.ldc, m = *in.m;
  if (by_rows && (ldb != 1 || ldc != 1)) return multiply(in);
  const T *const b = in.b;
  T *const c = in.c;
  int64_t rows_b = m, rows_c = m;
  bool pays = last - first > 1 && m > 0;
  if (pays && me.transposes()) {
    rows_c = *in.k;
  } else if (pays) {
    const extent a = extent_of(csr_matrix<T>(true, in.val, in.indx, in.pntrb, in.pntre, me.base), 0, m);
    const int64_t columns = a.entries > 0 ? int64_t(a.last) - me.base + 1 : 0;
    if (!me.is_mirrored() && !me.is_unit()) rows_b = columns; // otherwise rows of A meet their own rows of B, too
    pays = columns <= rows_b && rows_b <= m + a.entries;
  }
  // Lines fill registers, or halves. Few columns at a time keep the buffers of large matrices in the cache.
  const auto filled = [](int64_t columns) {
    constexpr int64_t some = std::max<int64_t>(16 / sizeof(T), 2);
    return (columns + some - 1) / some * some;
  };
  const int64_t rows = rows_b + rows_c, most = rows * sizeof(T) > 1 << 18 ? 8 : 32;
  const index_t ld = filled(std::min(last - first, most)), one = 1;
  index_t count = 1;
  in.first = &one;
  in.last = &count;
  const work<T> buffer = pays ? obtain<T>(rows * ld) : nullptr;
  if (!buffer) {
    for (int64_t j = first; j < last; ++j) {
      in.b = b + j * ldb;
      in.c = c + j * ldc;
      multiply_column(in);
    }
    return;
  }

  T *const b_rows = buffer.get(), *const c_rows = b_rows + rows_b * ld;
  in.ldb = in.ldc = &ld;
  in.b = b_rows;
  in.c = c_rows;
  for (int64_t j = first; j < last; j += most) {
    const int64_t columns = std::min(most, last - j);
    count = filled(columns);
    // The last column also stands for those that are missing: other numbers might raise flags.
    const auto turn = [=](int64_t lines, T *to, const T *from, int64_t ld_from) {
      copy_block<output::buffer>(lines, columns, strided<T>(to, ld), strided<const T>(from, 1, ld_from));
      from += (columns - 1) * ld_from;
      for (int64_t i = columns; i < count; ++i)
        copy_block<output::buffer>(lines, 1, strided<T>(to + i, ld), strided<const T>(from, 1));
    };
    turn(rows_b, b_rows, b + j * ldb, ldb);
    if (!is_zero(*in.beta)) turn(rows_c, c_rows, c + j * ldc, ldc);
    multiply(in);
    copy_block<output::buffer>(rows_c, columns, strided<T>(c + j * ldc, 1, ldc), strided<const T>(c_rows, ld));
  }
}

} // namespace zelk::ZELK_WIDTH
