// Tiny products of complex matrices, added to C. Rows lie in the lanes, with real and imaginary parts in registers of
// their own, and a part of a sum keeps what it adds apart from what it subtracts.
//
// The real part of a * b has terms of both signs, the imaginary part has equal ones. With one factor conjugated it is
// the other way round: then the parts of A are exchanged first, and those of the sum afterwards.
#include "blas/gemm/small/small.h"
#include "simd/split.h"

namespace zelk {

namespace {
constexpr int most = 10; // rows, columns and depths

struct signs {
  bool exchanged; // one factor is conjugated
  bool negated;   // the first one: the part with terms of both signs changes them
  bool both;      // the part with equal signs has minus signs
};

// Some rows of op(A), in one register for each depth.
template <class V> struct strip {
  int64_t start, count;
  split<V> a[most];
};
} // namespace

template <class V> ZELK_INLINE split<V> exchange(split<V> x, bool really) { return really ? split<V>{x.im, x.re} : x; }

// Elements i, i + 1 ... of a line. Lanes behind the last one repeat it: nothing else is computed there.
template <class V, class T> ZELK_INLINE split<V> load_rows(const unaligned<T> *p, int64_t down, int64_t count) {
  if (down == 1 && count == lanes<V>) return load_split<V>(p);
  return gather_split<V>([=](int i) { return p + std::min<int64_t>(i, count - 1) * down; });
}

template <int cols, bool scales, bool negated, class V, class T>
static void add_columns(const small_product<T> &x, const strip<V> &rows, const signs &has, int64_t j) {
  using R = real_of<T>;
  const int64_t k = x.k, down = x.step(), right = x.b_plain ? x.ldb : 1;
  const unaligned<T> *b = x.factors(j);
  const auto old = [&](int q) { return load_rows<V>(x.result(rows.start, j + q), 1, rows.count); };
  const V none = broadcast<V>(R(-0.0)); // keeps the sign of the first product, even if that is 0
  split<V> sum[cols];
  V minus[cols];
#pragma GCC unroll 4
  for (int q = 0; q < cols; ++q) {
    minus[q] = none;
    sum[q] = {none, none};
    if constexpr (!scales) sum[q] = exchange(old(q), has.exchanged);
    if (has.both) sum[q].im = none;
  }
  const auto add = [&](int64_t l, bool turned) {
    const split<V> a = rows.a[l];
#pragma GCC unroll 4
    for (int q = 0; q < cols; ++q) {
      const T factor = b[l * down + q * right];
      const V re = broadcast<V>(factor.re), im = broadcast<V>(factor.im);
      minus[q] = negated ? fma(a.re, re, minus[q]) : fma(a.im, im, minus[q]);
      if constexpr (!scales) sum[q].re = negated ? fma(a.im, im, sum[q].re) : fma(a.re, re, sum[q].re);
      if (turned)
        sum[q].im = fma(a.im, re, fma(a.re, im, sum[q].im));
      else
        sum[q].im = fma(a.re, im, fma(a.im, re, sum[q].im));
    }
  };
  for (int64_t l = 0; l < k - 1; ++l) add(l, false);
  if (scales && has.both)
    add(k - 1, true);
  else
    add(k - 1, false);

  if constexpr (scales) { // what is subtracted comes first
#pragma GCC unroll 4
    for (int q = 0; q < cols; ++q) sum[q].re = -minus[q];
    for (int64_t l = 0; l < k; ++l) {
#pragma GCC unroll 4
      for (int q = 0; q < cols; ++q) {
        const T factor = b[l * down + q * right];
        sum[q].re = negated ? fma(rows.a[l].im, broadcast<V>(factor.im), sum[q].re)
                            : fma(rows.a[l].re, broadcast<V>(factor.re), sum[q].re);
      }
    }
  }
#pragma GCC unroll 4
  for (int q = 0; q < cols; ++q) {
    split<V> c;
    if constexpr (scales) {
      if (has.both) sum[q].im = -sum[q].im;
      const split<V> s = exchange(sum[q], has.exchanged);
      const V re = broadcast<V>(x.alpha.re), im = broadcast<V>(x.alpha.im);
      c = old(q);
      c = {fma(re, s.re, fma(-im, s.im, c.re)), fma(im, s.re, fma(re, s.im, c.im))};
    } else {
      if (has.both) sum[q].im = old(q).im - sum[q].im;
      c = exchange(split<V>{sum[q].re - minus[q], sum[q].im}, has.exchanged);
    }
    unaligned<T> *to = x.result(rows.start, j + q);
    if (rows.count == lanes<V>)
      store_split(to, c);
    else
      store_part(to, c, rows.count);
  }
}

template <bool scales, bool negated, class T>
static void add_product(const small_product<T> &x, bool a_plain, const signs &has) {
  using V = reg<real_of<T>>;
  const int64_t down = a_plain ? 1 : x.lda, right = a_plain ? x.lda : 1;
  strip<V> rows;
  for (rows.start = 0; rows.start < x.m; rows.start += lanes<V>) {
    rows.count = std::min<int64_t>(lanes<V>, x.m - rows.start);
    const unaligned<T> *a = x.a + rows.start * down;
    for (int64_t l = 0; l < x.k; ++l)
      rows.a[l] = exchange(load_rows<V>(a + l * right, down, rows.count), has.exchanged);
    // Groups of two to four columns, as even as they can be.
    int64_t groups = (x.n + 3) / 4;
    for (int64_t j = 0; groups > 0; --groups) {
      const int64_t cols = (x.n - j + groups - 1) / groups;
      if (cols == 4)
        add_columns<4, scales, negated>(x, rows, has, j);
      else if (cols == 3)
        add_columns<3, scales, negated>(x, rows, has, j);
      else
        add_columns<2, scales, negated>(x, rows, has, j);
      j += cols;
    }
  }
}

template <class T> void gemm_tiny(gemm_operation op_a, gemm_operation op_b, int64_t m, int64_t n, int64_t k,
                                  const T &alpha, const T *a, int64_t lda, const T *b, int64_t ldb, T *c, int64_t ldc) {
  const bool a_conjugated = op_a == gemm_operation::conjugated, b_conjugated = op_b == gemm_operation::conjugated;
  const bool a_plain = op_a == gemm_operation::plain, b_plain = op_b == gemm_operation::plain;
  const small_product<T> x = {m, n, k, alpha, {1, 0}, anywhere(a), lda, anywhere(b), ldb, b_plain, anywhere(c), ldc};
  const signs has = {a_conjugated != b_conjugated, a_conjugated && !b_conjugated, a_conjugated && b_conjugated};
  if (equals(alpha, 1))
    has.negated ? add_product<false, true>(x, a_plain, has) : add_product<false, false>(x, a_plain, has);
  else
    has.negated ? add_product<true, true>(x, a_plain, has) : add_product<true, false>(x, a_plain, has);
}

#define GEMM_TINY(T)                                                                                                   \
  template void gemm_tiny(gemm_operation, gemm_operation, int64_t, int64_t, int64_t, const T &, const T *, int64_t,    \
                          const T *, int64_t, T *, int64_t);
GEMM_TINY(zelk_complex_float)
GEMM_TINY(zelk_complex_double)

} // namespace zelk
