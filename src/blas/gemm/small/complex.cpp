// Small products of complex matrices. With A as it is, and with A transposed and B conjugated, elements of C take
// multiples of A's elements; in all other cases each is a dot product.
#include <algorithm>

#include "blas/gemm/small/small.h"

namespace zelk {

namespace {

// Complex numbers with their parts in registers of their own, or in scalars.
template <class V> struct split { V re, im; };
template <class V> ZELK_INLINE split<V> operator+(split<V> x, split<V> y) { return {x.re + y.re, x.im + y.im}; }
template <class R> ZELK_INLINE split<R> splitted(const complex_of<R> &x) { return {x.re, x.im}; }

// As many elements as V has lanes, the first `count` of them at least. The lanes of full registers are in an order of
// their own, the same for all; in_order() gives them the order of memory.
template <class V, class T> ZELK_INLINE split<V> read(const T *p, int64_t count = lanes<V>) {
  if constexpr (lanes<V> == 1) {
    const T x = load<T>(p);
    return {x.re, x.im};
  } else {
    constexpr int half = lanes<V> / 2;
    V low, high = {};
    if (count == lanes<V>) {
      low = load<V>(p);
      high = load<V>(p + half);
    } else {
      low = load_part<V>(p, 2 * std::min<int64_t>(count, half));
      if (count > half) high = load_part<V>(p + half, 2 * (count - half));
    }
    if constexpr (lanes<V> == 8)
      return {__builtin_shufflevector(low, high, 0, 2, 8, 10, 4, 6, 12, 14),
              __builtin_shufflevector(low, high, 1, 3, 9, 11, 5, 7, 13, 15)};
    else
      return {__builtin_shufflevector(low, high, 0, 4, 2, 6), __builtin_shufflevector(low, high, 1, 5, 3, 7)};
  }
}
template <class V, class T> ZELK_INLINE void write(T *p, split<V> x) {
  if constexpr (lanes<V> == 1) {
    store(p, T{x.re, x.im});
  } else if constexpr (lanes<V> == 8) {
    store(p, __builtin_shufflevector(x.re, x.im, 0, 8, 1, 9, 4, 12, 5, 13));
    store(p + 4, __builtin_shufflevector(x.re, x.im, 2, 10, 3, 11, 6, 14, 7, 15));
  } else {
    store(p, __builtin_shufflevector(x.re, x.im, 0, 4, 2, 6));
    store(p + 2, __builtin_shufflevector(x.re, x.im, 1, 5, 3, 7));
  }
}
template <class V> ZELK_INLINE V in_order(V v) {
  if constexpr (lanes<V> == 8)
    return __builtin_shufflevector(v, v, 0, 1, 4, 5, 2, 3, 6, 7);
  else
    return __builtin_shufflevector(v, v, 0, 2, 1, 3);
}

// alpha * x, with one product of each part fused into its sum or with both rounded.
template <class R> split<R> times(split<R> alpha, split<R> x, bool fuses) {
  const R re = alpha.re * x.re, im = alpha.re * x.im;
  if (fuses) return {fma(-alpha.im, x.im, re), fma(alpha.im, x.re, im)};
  return {re - alpha.im * x.im, im + alpha.im * x.re};
}

} // namespace

// ---- elements of C take multiples of A's ----

// op(A)'s element (i, l) at p[i * down + l * right], op(B)'s (l, j) at p[l * down + j * right].
namespace {
template <class T> struct strided {
  const T *p;
  int64_t down, right;
  const T *at(int64_t i, int64_t j) const { return p + i * down + j * right; }
};
} // namespace

// Whether the last product of a group, or of a single term, is rounded by itself in these rows.
struct row_rounding {
  bool group, single;
};

// Adds columns of A times `factor` to one register of rows: `group` columns with one sum for what is subtracted, then
// single ones.
template <int group, class V, class T, class R> static split<V>
add_multiples(split<V> sum, int64_t depth, const split<R> *factor, const T *a, int64_t step, row_rounding rounds) {
  int64_t l = 0;
  for (; depth - l >= group; l += group) {
    V minus = {};
#pragma GCC unroll 8
    for (int q = 0; q < group; ++q) {
      const split<V> x = read<V>(a + (l + q) * step);
      const V re = broadcast<V>(factor[l + q].re), im = broadcast<V>(factor[l + q].im);
      sum.re = fma(re, x.re, sum.re);
      minus = q == 0 ? im * x.im : fma(im, x.im, minus);
      sum.im = fma(im, x.re, sum.im);
      sum.im = q == group - 1 && rounds.group ? sum.im + re * x.im : fma(re, x.im, sum.im);
    }
    sum.re = sum.re - minus;
  }
  for (; l < depth; ++l) {
    const split<V> x = read<V>(a + l * step);
    const V re = broadcast<V>(factor[l].re), im = broadcast<V>(factor[l].im);
    sum = {fma(re, x.re, sum.re), fma(im, x.re, sum.im)};
    if (rounds.single)
      sum = {sum.re - im * x.im, sum.im + re * x.im};
    else
      sum = {fma(-im, x.im, sum.re), fma(re, x.im, sum.im)};
  }
  return sum;
}

template <int group, class T> static void update(int64_t m, int64_t n, int64_t k, const T &alpha, strided<T> a,
                                                 strided<T> b, bool conjugates_b, const T &beta, T *c, int64_t ldc) {
  using R = real_of<T>;
  constexpr int w = lanes<reg<R>>, most = 64; // factors formed at a time
  const bool contiguous = a.down == 1;
  const split<R> scale = splitted<R>(alpha), b_scale = splitted<R>(beta);
  split<R> factor[most];

  for (int64_t j = 0; j < n; ++j, c += ldc) {
    int64_t start = 0;
    do {
      const int64_t depth = std::min<int64_t>(most, k - start);
      for (int64_t l = 0; l < depth; ++l) {
        split<R> x = read<R>(b.at(start + l, j));
        if (conjugates_b) x.im = -x.im;
        const bool in_group = l < depth / group * group;
        factor[l] = times(scale, x, in_group ? group == 8 || l % group < group - 1 : conjugates_b);
      }
      const auto rows = [&]<class V>(V, int64_t i, row_rounding rounds) {
        split<V> sum = {};
        if (start > 0 || !equals(beta, 0)) sum = read<V>(c + i);
        if (start == 0 && !equals(beta, 0) && !equals(beta, 1)) {
          const V re = broadcast<V>(b_scale.re), im = broadcast<V>(b_scale.im);
          sum = {fma(sum.re, re, -(sum.im * im)), fma(re, sum.im, sum.re * im)};
        }
        write(c + i, add_multiples<group>(sum, depth, factor, a.at(i, start), a.right, rounds));
      };
      int64_t i = 0;
      if (contiguous) {
        for (; m - i >= w; i += w) rows(reg<R>{}, i, {false, false});
      }
      for (; i < m; ++i) rows(R{}, i, {contiguous, contiguous && i >= m / 4 * 4});
      start += most;
    } while (start < k);
  }
}

// ---- dot products ----

enum class conjugated { neither, left, both };

template <conjugated which, class V> ZELK_INLINE void add_term(split<V> &sum, split<V> a, split<V> b) {
  if constexpr (which == conjugated::left) {
    sum.re = (sum.re + a.re * b.re) + a.im * b.im;
    sum.im = sum.im + fma(a.re, b.im, -(a.im * b.re));
  } else {
    sum.re = sum.re + fma(a.re, b.re, -(a.im * b.im));
    if constexpr (which == conjugated::both)
      sum.im = sum.im - fma(a.im, b.re, a.re * b.im);
    else
      sum.im = (sum.im + a.im * b.re) + a.re * b.im;
  }
}

template <class T, class R> static void store_dot(split<R> sum, const T &alpha, const T &beta, T *c, bool in_pair) {
  split<R> u = {fma(alpha.re, sum.re, -(alpha.im * sum.im)), fma(alpha.im, sum.re, alpha.re * sum.im)};
  if (!equals(beta, 0)) {
    const split<R> old = read<R>(c);
    u = {fma(beta.re, old.re, u.re), fma(beta.im, old.re, u.im)};
    if (in_pair || std::is_same_v<R, double>)
      u = {u.re - old.im * beta.im, u.im + old.im * beta.re};
    else
      u = {fma(-beta.im, old.im, u.re), fma(beta.re, old.im, u.im)};
  }
  write(c, u);
}

// B as it is: both factors are contiguous, and the lanes take the terms in turn.
template <conjugated which, int rows, class T>
static void dot_in_lanes(int64_t k, const T &alpha, const T *a, int64_t lda, const T *b, const T &beta, T *c) {
  using R = real_of<T>;
  using V = reg<R>;
  constexpr int w = lanes<V>;
  split<V> sum[rows] = {};
  int64_t l = 0;
  for (; k - l >= w; l += w) {
    const split<V> vb = read<V>(b + l);
#pragma GCC unroll 2
    for (int i = 0; i < rows; ++i) add_term<which>(sum[i], read<V>(a + l + i * lda), vb);
  }
#pragma GCC unroll 2
  for (int i = 0; i < rows; ++i) {
    split<R> total = {fold_all(in_order(sum[i].re)), fold_all(in_order(sum[i].im))};
    for (int64_t rest = l; rest < k; ++rest) add_term<which>(total, read<R>(a + rest + i * lda), read<R>(b + rest));
    store_dot(total, alpha, beta, c + i, rows == 2);
  }
}

template <conjugated which, class T> static void dots_with_columns(int64_t m, int64_t n, int64_t k, const T &alpha,
                                                                   const T *a, int64_t lda, const T *b, int64_t ldb,
                                                                   const T &beta, T *c, int64_t ldc) {
  for (int64_t j = 0; j < n; ++j, b += ldb, c += ldc) {
    for (int64_t i = 0; i < m / 2 * 2; i += 2) dot_in_lanes<which, 2>(k, alpha, a + i * lda, lda, b, beta, c + i);
    if (m % 2 == 1) dot_in_lanes<which, 1>(k, alpha, a + (m - 1) * lda, lda, b, beta, c + m - 1);
  }
}

// B transposed: the lanes are columns of C, each with `sums` sums that take the terms in turn.
template <conjugated which, int sums, class T>
static void dots_with_rows(int64_t m, int64_t n, int64_t k, const T &alpha, const T *a, int64_t lda, const T *b,
                           int64_t ldb, const T &beta, T *c, int64_t ldc) {
  using R = real_of<T>;
  using V = reg<R>;
  for (int64_t j = 0; j < n; j += lanes<V>) {
    const int64_t count = std::min<int64_t>(lanes<V>, n - j);
    for (int64_t i = 0; i < m; ++i) {
      split<V> sum[sums] = {};
      const auto add = [&](split<V> & to, int64_t l) __attribute__((always_inline)) {
        const split<R> x = read<R>(a + l + i * lda);
        add_term<which>(to, {broadcast<V>(x.re), broadcast<V>(x.im)}, read<V>(b + j + l * ldb, count));
      };
      int64_t l = 0;
      for (; k - l >= sums; l += sums) {
#pragma GCC unroll 8
        for (int r = 0; r < sums; ++r) add(sum[r], l + r);
      }
#pragma GCC unroll 3
      for (int half = sums / 2; half > 0; half /= 2) {
#pragma GCC unroll 4
        for (int r = 0; r < half; ++r) sum[r] = sum[r] + sum[r + half];
      }
      for (; l < k; ++l) add(sum[0], l);
      const V re = in_order(sum[0].re), im = in_order(sum[0].im);
      for (int64_t r = 0; r < count; ++r) store_dot(split<R>{re[r], im[r]}, alpha, beta, c + i + (j + r) * ldc, false);
    }
  }
}

template <class T> void gemm_small(operation op_a, operation op_b, int64_t m, int64_t n, int64_t k, const T &alpha,
                                   const T *a, int64_t lda, const T *b, int64_t ldb, const T &beta, T *c, int64_t ldc) {
  constexpr int most = lanes<reg<real_of<T>>>;
  const bool a_transposed = op_a == operation::transposed, b_conjugated = op_b == operation::conjugated;
  const strided<T> right = op_b == operation::plain ? strided<T>{b, 1, ldb} : strided<T>{b, ldb, 1};
  if (op_a == operation::plain)
    update<4, T>(m, n, k, alpha, {a, 1, lda}, right, b_conjugated, beta, c, ldc);
  else if (a_transposed && b_conjugated)
    update<8, T>(m, n, k, alpha, {a, lda, 1}, right, true, beta, c, ldc);
  else if (op_b == operation::plain)
    (a_transposed ? dots_with_columns<conjugated::neither, T>
                  : dots_with_columns<conjugated::left, T>)(m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
  else if (b_conjugated)
    dots_with_rows<conjugated::both, most>(m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
  else
    (a_transposed ? dots_with_rows<conjugated::neither, 4, T>
                  : dots_with_rows<conjugated::left, 4, T>)(m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
}

#define GEMM_SMALL(T)                                                                                                  \
  template void gemm_small(operation, operation, int64_t, int64_t, int64_t, const T &, const T *, int64_t, const T *,  \
                           int64_t, const T &, T *, int64_t);
GEMM_SMALL(zelk_complex_float)
GEMM_SMALL(zelk_complex_double)

} // namespace zelk
