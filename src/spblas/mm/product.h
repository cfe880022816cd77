// Products of matrices in compressed rows with dense matrices: what all kinds share. No dense column knows of the
// others, so several lie in the lanes of a register, and each row of A is read once for all of them.
#pragma once

#include "dense/columns.h"
#include "rounding/scaling.h"
#include "rounding/steps.h"
#include "rounding/terms.h"
#include "simd/abreast.h"
#include "storage/csr.h"
#include "storage/member.h"
#include "zelk_avx2/spblas_mm.h"

namespace zelk::ZELK_WIDTH {

// A kernel's arguments as they come: those that a kind doesn't need may point nowhere.
template <class T> struct mm_arguments {
  const index_t *first, *last, *m, *n, *k;
  const T *alpha, *val;
  const index_t *indx, *pntrb, *pntre;
  const T *b;
  const index_t *ldb;
  T *c;
  const index_t *ldc;
  const T *beta;
};

// A product over the columns from `first` to `last` - 1. Rows of B and C count as stored columns of A do.
template <class T, layout order> struct mm_product {
  csr_matrix<T> a;
  T alpha, beta;
  bool reads_c, conjugates;
  dense_columns<const T, order> b;
  dense_columns<T, order> c;

  // `has_rows`: the arrays of A are read.
  mm_product(const mm_arguments<T> &in, member me, int64_t first, int64_t last, bool has_rows)
      : a(has_rows, in.val, in.indx, in.pntrb, in.pntre, me.base), alpha(*in.alpha), beta(*in.beta),
        reads_c(!is_zero(beta)),
        conjugates(me.is_conjugated()), b{in.b - shift(me.base, *in.ldb), int64_t(*in.ldb), first, last},
        c{in.c - shift(me.base, *in.ldc), int64_t(*in.ldc), first, last} {}

  static int64_t shift(int64_t base, int64_t ld) { return order == layout::row_major ? base * ld : base; }

  ZELK_INLINE index_t own_column(int64_t i) const { return i + a.first_column; }

  // Calls work(S{}, j) for all columns: from column j on, as many as S holds. That is `tile` registers abreast, which
  // share the work on each entry, then one, then single elements.
  template <int tile, class Work> ZELK_INLINE void for_columns(const Work &work) const {
    using V = reg<real_of<T>>;
    constexpr int64_t width = 32 / sizeof(T);
    int64_t j = c.first;
    if constexpr (tile > 1) {
      for (; j + tile * width <= c.last; j += tile * width) work(abreast<V, tile>{}, j);
    }
    for (; j + width <= c.last; j += width) work(abreast<V, 1>{}, j);
    for (; j < c.last; ++j) work(abreast<element_register<T>, 1>{}, j);
  }

  // Register r of a row's columns from j on.
  template <class V> ZELK_INLINE V load_b(int64_t row, int64_t j, int r) const {
    return b.template load_row<V>(row, j + r * int64_t(sizeof(V) / sizeof(T)));
  }
  template <class V> ZELK_INLINE V load_c(int64_t row, int64_t j, int r) const {
    return c.template load_row<V>(row, j + r * int64_t(sizeof(V) / sizeof(T)));
  }
  template <class V, int n> ZELK_INLINE void store_c(int64_t row, int64_t j, const abreast<V, n> &v) const {
#pragma GCC unroll 4
    for (int r = 0; r < n; ++r) c.store_row(row, j + r * int64_t(sizeof(V) / sizeof(T)), v.of[r]);
  }

  // beta * C, or 0.
  template <class V, int n> ZELK_INLINE abreast<V, n> scaled_c(int64_t row, int64_t j, abreast<V, n>) const {
    if (!reads_c) return {};
    return each_abreast<V, n>([&](int r) { return times<T>(broadcast_element<V>(beta), load_c<V>(row, j, r)); });
  }

  // The same for the first `rows` rows, in place: the beginning of all products that add to C anywhere.
  void scale_c(int64_t rows) const {
    if constexpr (order == layout::row_major) {
      for (int64_t r = 0; r < rows; ++r) scale_all(c.last - c.first, beta, c.element(own_column(r), c.first));
    } else {
      for (int64_t j = c.first; j < c.last; ++j) scale_all(rows, beta, c.element(a.first_column, j));
    }
  }

  // An entry of A times alpha: an element, or throughout a register.
  template <class V = T> ZELK_INLINE V scaled(T value) const {
    const V a = throughout<V>(value);
    return is_complex<T> && conjugates ? scaled_entry<true>(alpha, a) : scaled_entry(alpha, a);
  }
  // The same with the roundings of what is taken away again.
  template <class V> ZELK_INLINE V scaled_back(T value) const {
    const T a = is_complex<T> && conjugates ? conjugate(value) : value;
    return times<T>(broadcast_element<V>(a), broadcast_element<V>(alpha));
  }

private:
  template <class V> static ZELK_INLINE V throughout(T x) {
    if constexpr (std::is_same_v<V, T>)
      return x;
    else
      return broadcast_element<V>(x);
  }
};

// A part of each row that ends or begins at its diagonal, chosen at run time: a comparison serves both triangles.
struct diagonal_side {
  index_t turn, limit;
  ZELK_INLINE bool has(index_t column, index_t own) const { return ((column - own) ^ turn) >= limit; }
};

// What a triangle leaves out, its stored diagonal included if it is taken as ones.
constexpr diagonal_side outside(bool is_lower, bool is_unit) {
  return {is_lower ? 0 : -1, index_t(is_lower) - is_unit};
}

} // namespace zelk::ZELK_WIDTH

// Defines the members of a list: multiply<member>(arguments) does the work.
#define ZELK_DEFINE_MMOUT_PAR(T, name)                                                                                 \
  void ZELK_SPBLAS(name##__mmout_par) ZELK_MMOUT_PAR_ARGS(zelk::ZELK_WIDTH::index_t, T) {                              \
    zelk::ZELK_WIDTH::multiply<zelk::member_named(#name), T>(                                                          \
        {first, last, m, n, k, alpha, val, indx, pntrb, pntre, b, ldb, c, ldc, beta});                                 \
  }
#define ZELK_DEFINE_MMOUT_SEQ(T, name)                                                                                 \
  void ZELK_SPBLAS(name##__mmout_seq) ZELK_MMOUT_SEQ_ARGS(zelk::ZELK_WIDTH::index_t, T) {                              \
    zelk::ZELK_WIDTH::multiply<zelk::member_named(#name), T>(                                                          \
        {nullptr, nullptr, m, n, k, alpha, val, indx, pntrb, pntre, b, ldb, c, ldc, beta});                            \
  }
