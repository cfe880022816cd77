// Small products of complex matrices. With A as it is, and with A transposed and B conjugated, elements of C take
// multiples of A's elements; in all other cases each is a dot product.
#include "blas/gemm/small/columns.h"
#include "dense/side_by_side.h"
#include "simd/split.h"
#include "simd/transpose.h"

namespace zelk {

namespace {

// alpha * x, with one product of each part fused into its sum or with both rounded.
template <class R> split<R> times(split<R> alpha, split<R> x, bool fuses) {
  const R re = alpha.re * x.re, im = alpha.re * x.im;
  if (fuses) return {fma(-alpha.im, x.im, re), fma(alpha.im, x.re, im)};
  return {re - alpha.im * x.im, im + alpha.im * x.re};
}

} // namespace

// ---- elements of C take multiples of A's ----

namespace {

// Columns of op(A) over the rows of one register. A as it is: they are contiguous.
template <class V, class T> struct plain_rows {
  const unaligned<T> *a;
  int64_t right;
  ZELK_INLINE split<V> one(int64_t l) const { return load_split<V>(a + l * right); }
  template <int n> ZELK_INLINE void several(int64_t l, split<V> (&x)[n]) const {
#pragma GCC unroll 8
    for (int q = 0; q < n; ++q) x[q] = one(l + q);
  }
};

// A transposed: the rows are contiguous, and turn into columns in registers.
template <class V, class T> struct transposed_rows {
  const unaligned<T> *a;
  int64_t down;
  ZELK_INLINE split<V> one(int64_t l) const {
    return gather_split<V>([&](int i) { return a + l + i * down; });
  }
  template <int n> ZELK_INLINE void several(int64_t l, split<V> (&x)[n]) const {
    constexpr int w = lanes<V>;
#pragma GCC unroll 2
    for (int tile = 0; tile < n; tile += w) {
      V re[w], im[w];
#pragma GCC unroll 8
      for (int i = 0; i < w; ++i) {
        const split<V> row = load_split<V>(a + l + tile + parts_order<V>(i) * down);
        re[i] = row.re;
        im[i] = row.im;
      }
      transpose(re);
      transpose(im);
#pragma GCC unroll 8
      for (int q = 0; q < w; ++q) x[tile + parts_order<V>(q)] = {re[q], im[q]};
    }
  }
};

// One row, which all lanes share: then these are columns of C.
template <class V, class T> struct single_row {
  const unaligned<T> *a;
  int64_t right;
  ZELK_INLINE split<V> one(int64_t l) const {
    const T x = a[l * right];
    return {broadcast<V>(x.re), broadcast<V>(x.im)};
  }
  template <int n> ZELK_INLINE void several(int64_t l, split<V> (&x)[n]) const {
#pragma GCC unroll 8
    for (int q = 0; q < n; ++q) x[q] = one(l + q);
  }
};

// Whether the last product of a group, or of a single term, is rounded by itself in these rows.
struct row_rounding {
  bool group, single;
};

} // namespace

// Adds columns of op(A) times `factor` to one register of rows: `group` columns with one sum for what is subtracted,
// then single ones.
template <int group, class V, class Rows, class F>
static split<V> add_multiples(split<V> sum, int64_t depth, const split<F> *factor, const Rows &a, row_rounding rounds) {
  int64_t l = 0;
  for (; depth - l >= group; l += group) {
    split<V> x[group];
    a.several(l, x);
    V minus = {};
#pragma GCC unroll 8
    for (int q = 0; q < group; ++q) {
      const V re = in_each_lane<V>(factor[l + q].re), im = in_each_lane<V>(factor[l + q].im);
      sum.re = fma(re, x[q].re, sum.re);
      minus = q == 0 ? im * x[q].im : fma(im, x[q].im, minus);
      sum.im = fma(im, x[q].re, sum.im);
      sum.im = q == group - 1 && rounds.group ? sum.im + re * x[q].im : fma(re, x[q].im, sum.im);
    }
    sum.re = sum.re - minus;
  }
  for (; l < depth; ++l) {
    const split<V> x = a.one(l);
    const V re = in_each_lane<V>(factor[l].re), im = in_each_lane<V>(factor[l].im);
    sum = {fma(re, x.re, sum.re), fma(im, x.re, sum.im)};
    if (rounds.single)
      sum = {sum.re - im * x.im, sum.im + re * x.im};
    else
      sum = {fma(-im, x.im, sum.re), fma(re, x.im, sum.im)};
  }
  return sum;
}

// Rows `first` to last - 1 of column j, or of as many columns as C has lanes: these take their rows one by one.
// `group`: 4 with A as it is, 8 with A transposed.
template <int group, class C, class T>
static void update_columns(const small_product<T> &x, bool conjugates_b, int64_t j, int64_t first, int64_t last) {
  using R = real_of<T>;
  using V = reg<R>;
  constexpr bool plain = group == 4, several = lanes < C >> 1;
  constexpr int w = lanes<V>, most = 64; // factors formed at a time
  const auto spread = [](T value) { return split<C>{broadcast<C>(value.re), broadcast<C>(value.im)}; };
  const split<C> alpha = spread(x.alpha);
  const bool clears = equals(x.beta, 0), keeps = equals(x.beta, 1);
  split<C> factor[most];
  // Elements in all columns: place(q) is where that of column j + q lies.
  const auto gather = [](const auto &place) {
    if constexpr (several)
      return gather_split<C>(place);
    else
      return load_split<R>(place(0));
  };

  int64_t start = 0;
  do {
    const int64_t depth = std::min<int64_t>(most, x.k - start);
    for (int64_t l = 0; l < depth; ++l) {
      split<C> element = gather([&](int q) { return x.factors(j + q) + (start + l) * x.step(); });
      if (conjugates_b) element.im = -element.im;
      const bool in_group = l < depth / group * group;
      factor[l] = times(alpha, element, in_group ? !plain || l % group < group - 1 : conjugates_b);
    }
    const auto added = [&]<class W>(split<W> sum, const auto &rows, row_rounding rounds) {
      if (start == 0 && clears) sum = split<W>{};
      if (start == 0 && !clears && !keeps) {
        const W re = broadcast<W>(x.beta.re), im = broadcast<W>(x.beta.im);
        sum = {fma(sum.re, re, -(sum.im * im)), fma(re, sum.im, sum.re * im)};
      }
      return add_multiples<group>(sum, depth, factor, rows, rounds);
    };
    const auto add = [&]<class W>(W, int64_t i, const auto &rows, row_rounding rounds) {
      store_split(x.result(i, j), added(load_split<W>(x.result(i, j)), rows, rounds));
    };
    int64_t i = first;
    if constexpr (several) {
      for (; i < last; ++i) {
        const auto place = [&](int q) { return x.result(i, j + q); };
        T sums[w];
        store_split(sums,
                    added(gather(place), single_row<C, T>{x.column_from(i, start), x.lda}, {true, i >= x.m / 4 * 4}));
        for (int q = 0; q < w; ++q) *place(q) = sums[q];
      }
    } else if constexpr (plain) {
      for (; last - i >= w; i += w) add(V{}, i, plain_rows<V, T>{x.column_from(i, start), x.lda}, {});
      for (; i < last; ++i) add(R{}, i, plain_rows<R, T>{x.column_from(i, start), x.lda}, {true, i >= x.m / 4 * 4});
    } else {
      for (; last - i >= w; i += w) add(V{}, i, transposed_rows<V, T>{x.row_of_transpose(i) + start, x.lda}, {});
      for (; i < last; ++i) add(R{}, i, plain_rows<R, T>{x.row_of_transpose(i) + start, 1}, {});
    }
    start += most;
  } while (start < x.k);
}

template <int group, class T> static void update(const small_product<T> &x, bool conjugates_b) {
  using R = real_of<T>;
  constexpr int w = lanes<reg<R>>;
  const int64_t whole = x.m / w * w;
  int64_t j = 0;
  if (group == 4 && whole < x.m) { // the rows behind whole registers have columns in the lanes
    for (; x.n - j >= w; j += w) {
      for (int64_t q = j; whole > 0 && q < j + w; ++q) update_columns<group, R>(x, conjugates_b, q, 0, whole);
      update_columns<group, reg<R>>(x, conjugates_b, j, whole, x.m);
    }
  }
  for (; j < x.n; ++j) update_columns<group, R>(x, conjugates_b, j, 0, x.m);
}

// ---- dot products ----

// `in_pair`: single precision rounds rows that it computes in pairs unlike others.
template <class T, class R>
static void store_dot(const small_product<T> &x, int64_t i, int64_t j, split<R> sum, bool in_pair) {
  const T alpha = x.alpha, beta = x.beta;
  split<R> u = {fma(alpha.re, sum.re, -(alpha.im * sum.im)), fma(alpha.im, sum.re, alpha.re * sum.im)};
  if (!equals(beta, 0)) {
    const split<R> old = load_split<R>(x.result(i, j));
    u = {fma(beta.re, old.re, u.re), fma(beta.im, old.re, u.im)};
    if (in_pair || std::is_same_v<R, double>)
      u = {u.re - old.im * beta.im, u.im + old.im * beta.re};
    else
      u = {fma(-beta.im, old.im, u.re), fma(beta.re, old.im, u.im)};
  }
  store_split(x.result(i, j), u);
}

// Some rows of column j. The lanes of V take the terms in turn.
template <conjugated_side which, class V, int rows, class T>
static void dots(const small_product<T> &x, int64_t i, int64_t j) {
  using R = real_of<T>;
  constexpr int w = lanes<V>;
  const unaligned<T> *a = x.row_of_transpose(i), *b = x.factors(j);
  const int64_t lda = x.lda, whole = x.k / w * w, paired = x.b_plain ? x.m / 2 * 2 : 0;
  split<V> sum[rows] = {};
  side_by_side(whole, b, x.step(), [&](int64_t start, int64_t count, const unaligned<T> *column) {
    for (int64_t l = 0; l < count; l += w) {
      const split<V> vb = load_split<V>(column + l);
#pragma GCC unroll 4
      for (int p = 0; p < rows; ++p) add_term<which>(sum[p], load_split<V>(a + start + l + p * lda), vb);
    }
  });
#pragma GCC unroll 4
  for (int p = 0; p < rows; ++p) {
    split<R> total = {fold_all(in_order(sum[p].re)), fold_all(in_order(sum[p].im))};
    for (int64_t l = whole; l < x.k; ++l)
      add_term<which>(total, load_split<R>(a + l + p * lda), load_split<R>(b + l * x.step()));
    store_dot(x, i + p, j, total, i + p < paired);
  }
}

template <conjugated_side which, class V, class T> static void dot_products(const small_product<T> &x) {
  for (int64_t j = 0; j < x.n; ++j) for_strips<4>(x.m, [&](int64_t i, auto rows) { dots<which, V, rows>(x, i, j); });
}

template <class T> void gemm_small(gemm_operation op_a, gemm_operation op_b, int64_t m, int64_t n, int64_t k,
                                   const T &alpha, const T *a, int64_t lda, const T *b, int64_t ldb, const T &beta,
                                   T *c, int64_t ldc) {
  using R = real_of<T>;
  const bool a_conjugated = op_a == gemm_operation::conjugated, b_conjugated = op_b == gemm_operation::conjugated;
  const bool b_plain = op_b == gemm_operation::plain;
  const small_product<T> x = {m, n, k, alpha, beta, anywhere(a), lda, anywhere(b), ldb, b_plain, anywhere(c), ldc};
  if (op_a == gemm_operation::plain)
    update<4>(x, b_conjugated);
  else if (b_conjugated)
    a_conjugated ? dot_products<conjugated_side::both, reg<R>>(x) : update<8>(x, true);
  else if (b_plain)
    a_conjugated ? dot_products<conjugated_side::left, reg<R>>(x) : dot_products<conjugated_side::neither, reg<R>>(x);
  else // four lanes in both precisions
    a_conjugated ? dot_products<conjugated_side::left, reg<R, 4>>(x)
                 : dot_products<conjugated_side::neither, reg<R, 4>>(x);
}

#define GEMM_SMALL(T)                                                                                                  \
  template void gemm_small(gemm_operation, gemm_operation, int64_t, int64_t, int64_t, const T &, const T *, int64_t,   \
                           const T *, int64_t, const T &, T *, int64_t);
GEMM_SMALL(zelk_complex_float)
GEMM_SMALL(zelk_complex_double)

} // namespace zelk
