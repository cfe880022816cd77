// Products of matrices in compressed rows with dense matrices: what all kinds share.
#pragma once

#include "rounding/steps.h"
#include "rounding/terms.h"
#include "spblas/dense_sides.h"
#include "storage/csr.h"
#include "storage/parts.h"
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

// A product over the columns from `first` to `last` - 1.
template <class T, layout order = layout::row_major> struct mm_product : dense_sides<T, order> {
  csr_matrix<T> a;
  bool conjugates;

  // `has_rows`: the arrays of A are read.
  mm_product(const mm_arguments<T> &in, member me, int64_t first, int64_t last, bool has_rows)
      : dense_sides<T, order>(*in.alpha, in.b, *in.ldb, in.c, *in.ldc, *in.beta, me.base, first, last),
        a(has_rows, in.val, in.indx, in.pntrb, in.pntre, me.base), conjugates(me.is_conjugated()) {}

  ZELK_INLINE index_t own_column(int64_t i) const { return i + a.first_column; }

  // Asks for what comes next: entries of A, and the rows that belong to the diagonal some rows further on, since most
  // matrices have their entries near it.
  template <bool updates_c = false> ZELK_INLINE void prefetch_behind(const csr_row<T> &row, index_t own) const {
    a.prefetch_behind(row);
    if constexpr (order == layout::column_major) return;
    constexpr int64_t line = 64 / sizeof(T); // shorter rows come by themselves
    for (int64_t j = this->c.first; j + line <= this->c.last; j += line) {
      __builtin_prefetch(this->b.element(int64_t(own) + 16, j));
      if (updates_c) __builtin_prefetch(this->c.element(int64_t(own) + 16, j));
    }
  }

  // An entry of A times alpha: an element, or throughout a register.
  template <class V = T> ZELK_INLINE V scaled(T value) const { return scaled_all(throughout<V>(value)); }
  // Several entries, or their parts apart.
  template <class V> ZELK_INLINE V scaled_all(V a) const {
    return is_complex<T> && conjugates ? scaled_entry<true>(this->alpha, a) : scaled_entry(this->alpha, a);
  }
  // The same with the roundings of what is taken away again.
  template <class V> ZELK_INLINE V scaled_back(T value) const {
    const T a = is_complex<T> && conjugates ? conjugate(value) : value;
    return times<T>(throughout<V>(a), throughout<V>(this->alpha));
  }

private:
  template <class V> static ZELK_INLINE V throughout(T x) {
    if constexpr (std::is_same_v<V, T>)
      return x;
    else
      return broadcast_element<V>(x);
  }
};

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
