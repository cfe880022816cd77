// Products with column-major matrices, as products with row-major ones: some columns at a time go through a buffer,
// where they lie side by side. An entry of A then meets them all in registers, and their cache lines are read once.
#pragma once

#include "spblas/mm/product.h"
#include "storage/extent.h"
#include "storage/turned.h"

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

  // Few columns at a time keep the buffers of large matrices in the cache.
  const int64_t most = rows * sizeof(T) > 1 << 18 ? 8 : 32;
  const auto by_rows = [=](int64_t, index_t count, const T *b, T *c, index_t ld) {
    const index_t one = 1;
    mm_arguments<T> some = in;
    some.first = &one;
    some.last = &count;
    some.b = b;
    some.c = c;
    some.ldb = some.ldc = &ld;
    multiply(some, me);
  };
  const bool pays = fits && 2 * rows <= a.entries;
  if (!pays || !multiply_side_by_side<T>({0, rows_b}, {0, rows_c}, {in.b, ldb}, {in.c, ldc, first, last},
                                         !is_zero(*in.beta), most, by_rows))
    multiply_columns(in, me);
}

} // namespace zelk::ZELK_WIDTH

// Defines the members of a list that take a share of the columns: multiply<T, order>(arguments, member) does the work.
#define ZELK_DEFINE_MMOUT_COLUMNS(T, name)                                                                             \
  void ZELK_SPBLAS(name##__mmout_par) ZELK_MMOUT_PAR_ARGS(zelk::ZELK_WIDTH::index_t, T) {                              \
    using namespace zelk;                                                                                              \
    using namespace zelk::ZELK_WIDTH;                                                                                  \
    multiply_any<T>({first, last, m, n, k, alpha, val, indx, pntrb, pntre, b, ldb, c, ldc, beta}, member_named(#name), \
                    multiply<T, layout::row_major>, multiply<T, layout::column_major>);                                \
  }
