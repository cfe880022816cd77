// Products with column-major matrices, as products with row-major ones.
#pragma once

#include "spblas/mm/product.h"
#include "spblas/turned.h"
#include "storage/extent.h"

namespace zelk::ZELK_WIDTH {

template <class T> using mm_function = void (*)(const mm_arguments<T> &);

// A column-major product in terms of row-major ones, which `multiply` finishes.
template <class T> void multiply_turned(mm_arguments<T> in, member me, mm_function<T> multiply) {
  const int64_t first = int64_t(*in.first) - 1, last = *in.last, ldb = *in.ldb, ldc = *in.ldc, m = *in.m;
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
  const index_t one = 1;
  in.first = &one;
  const auto by_rows = [&](int64_t, index_t count, const T *b_rows, T *c_rows, index_t ld) {
    in.last = &count;
    in.b = b_rows;
    in.c = c_rows;
    in.ldb = in.ldc = &ld;
    multiply(in);
  };
  // Few columns at a time keep the buffers of large matrices in the cache.
  const int64_t most = (rows_b + rows_c) * sizeof(T) > 1 << 18 ? 8 : 32;
  if (pays && multiply_side_by_side<T>({0, rows_b}, {0, rows_c}, {b, ldb}, {c, ldc, first, last}, !is_zero(*in.beta),
                                       most, by_rows))
    return;
  // A single column is a matrix with rows of one element.
  for (int64_t j = first; j < last; ++j) by_rows(j, 1, b + j * ldb, c + j * ldc, 1);
}

template <member me, class T> ZELK_INLINE void by_rows(const mm_arguments<T> &in, mm_function<T> multiply) {
  if constexpr (me.layout == layout::row_major)
    multiply(in);
  else
    multiply_turned(in, me, multiply);
}

} // namespace zelk::ZELK_WIDTH

// Defines the members of a list: multiply<member>(arguments) does the work, by rows.
#define ZELK_DEFINE_MMOUT_PAR(T, name)                                                                                 \
  void ZELK_SPBLAS(name##__mmout_par) ZELK_MMOUT_PAR_ARGS(zelk::ZELK_WIDTH::index_t, T) {                              \
    constexpr zelk::member me = zelk::member_named(#name);                                                             \
    zelk::ZELK_WIDTH::by_rows<me, T>({first, last, m, n, k, alpha, val, indx, pntrb, pntre, b, ldb, c, ldc, beta},     \
                                     [](const auto &in) { zelk::ZELK_WIDTH::multiply<me, T>(in); });                   \
  }
