// Products with column-major matrices, as products with row-major ones: some columns at a time go through a buffer,
// where they lie side by side. An entry of A then meets them all in registers, and their cache lines are read once.
#pragma once

#include "dense/copies.h"
#include "frame/work.h"
#include "spblas/mm/product.h"
#include "storage/extent.h"

namespace zelk::ZELK_WIDTH {

// Registers abreast for dense_sides::for_columns(): column-major ones are gathered, which takes some more.
template <layout order, int count> inline constexpr int tile = order == layout::row_major ? count : 1;

template <class T> using mm_function = void (*)(const mm_arguments<T> &, member);

// A product for the columns `first` to `last`, by a function for row-major matrices or one for column-major ones.
template <class T>
void multiply_any(mm_arguments<T> in, member me, mm_function<T> multiply, mm_function<T> multiply_columns) {
  const int64_t first = int64_t(*in.first) - 1, last = *in.last, ldb = *in.ldb, ldc = *in.ldc, m = *in.m;
  if (me.layout == layout::row_major) // a single column may be either
    return (ldb == 1 && ldc == 1 ? multiply_columns : multiply)(in, me);
  if (m < 1 || last - first < (sizeof(T) == 16 ? 4 : 2)) return multiply_columns(in, me);
  const extent a = extent_of(csr_matrix<T>(true, in.val, in.indx, in.pntrb, in.pntre, me.base), 0, m);
  const int64_t columns = a.entries > 0 ? int64_t(a.last) - me.base + 1 : 0;
  const bool meets_own = me.is_mirrored() || me.is_unit() || me.transposes(); // rows of A meet the same rows of B
  const int64_t rows_b = meets_own ? m : columns, rows_c = me.transposes() ? int64_t(*in.k) : m, rows = rows_b + rows_c;
  const bool fits = std::max(columns, me.is_unit() ? m : 0) <= (me.transposes() ? rows_c : rows_b);

  // Lines fill registers, or halves. Few columns at a time keep the buffers of large matrices in the cache. The core
  // library doesn't keep blocks above 64 MB, and the pages of new ones cost more than all the rest.
  const auto filled = [](int64_t columns) {
    constexpr int64_t some = std::max<int64_t>(16 / sizeof(T), 2);
    return (columns + some - 1) / some * some;
  };
  int64_t most = rows * sizeof(T) > 1 << 18 ? 8 : 32;
  while (most * rows * sizeof(T) > 60 << 20) most /= 2;
  const index_t ld = filled(std::min(last - first, most)), one = 1;
  T small[4096 / sizeof(T)];
  const bool pays = fits && most >= 4 && 2 * rows <= a.entries, is_small = rows * ld <= int64_t(std::size(small));
  const work<T> large = pays && !is_small ? obtain<T>(rows * ld) : nullptr;
  T *const b_rows = pays && is_small ? small : large.get();
  if (!b_rows) return multiply_columns(in, me);

  const T *const b = in.b;
  T *const c = in.c;
  index_t count;
  in.first = &one;
  in.last = &count;
  T *const c_rows = b_rows + rows_b * ld;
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
    multiply(in, me);
    copy_block<output::buffer>(rows_c, columns, strided<T>(c + j * ldc, 1, ldc), strided<const T>(c_rows, ld));
  }
}

} // namespace zelk::ZELK_WIDTH

// Defines the members of a list that take a share of the columns: multiply<T, order>(arguments, member) does the work.
#define ZELK_DEFINE_MMOUT_COLUMNS(T, name)                                                                             \
  void ZELK_SPBLAS(name##__mmout_par) ZELK_MMOUT_PAR_ARGS(zelk::ZELK_WIDTH::index_t, T) {                              \
    using namespace zelk;                                                                                              \
    using namespace zelk::ZELK_WIDTH;                                                                                  \
    multiply_any<T>({first, last, m, n, k, alpha, val, indx, pntrb, pntre, b, ldb, c, ldc, beta},                      \
                    member_named(#name), multiply<T, layout::row_major>, multiply<T, layout::column_major>);           \
  }
