// Factors of real matrices.
#include <algorithm>

#include "lapack/cholesky/factor.h"
#include "lapack/lu/eliminate.h"
#include "rounding/orders.h"
#include "rounding/terms.h"
#include "simd/abreast.h"
#include "simd/unrolled.h"

namespace zelk {

// ---- U: a row takes dot products of columns ----

// Products of a column with n others, abreast.
template <class T, int n, bool subtracts> struct column_products {
  using S = abreast<T, n>;
  static constexpr bool packed = true;
  const T *x, *y;
  int64_t lda;
  template <bool rounded, class V> ZELK_INLINE void add(abreast<V, n> &sum, int64_t i) const {
    const V own = subtracts ? -load<V>(x + i) : load<V>(x + i);
#pragma GCC unroll 4
    for (int q = 0; q < n; ++q) sum.of[q] = plain_step::add<T, rounded>(sum.of[q], own, load<V>(y + i + q * lda));
  }
};

// Takes column k's products with columns `from` to `end` - 1 from the elements of row k there, n at a time. Their sum
// is subtracted as a `whole`, or the element begins a sum of negative products.
template <row_sum order, bool whole, int n, class T>
static void minus_dots(const square<T> &a, int64_t k, int64_t from, int64_t end) {
  for (; from + n <= end; from += n) {
    using S = abreast<T, n>;
    const column_products<T, n, !whole> products{a.at(0, k), a.at(0, from), a.lda};
    S row = each_abreast<T, n>([&](int q) { return load<T>(a.at(k, from + q)); });
    if constexpr (whole) {
      const S sum = sum_row<order>(0, k, products);
      row = each_abreast<T, n>([&](int q) { return row.of[q] - sum.of[q]; });
    } else {
      row = sum_row<order>(0, k, products, row);
    }
    for (int q = 0; q < n; ++q) store(a.at(k, from + q), row.of[q]);
  }
  if constexpr (n > 1) minus_dots<order, whole, 1>(a, k, from, end);
}

// ---- L: rows lie in the lanes ----

// v - a(0)·b(0) - a(1)·b(1) ...: a group of products meets before it is subtracted.
template <int group, class V, class A, class B> ZELK_INLINE V minus_group(V v, const A &a, const B &b) {
  // Two and eight begin with the second product.
  constexpr auto place = [](int q) { return group != 4 && q < 2 ? 1 - q : q; };
  if constexpr (group == 1) {
    return fma(a(0), -b(0), v);
  } else {
    V sum = a(place(0)) * b(place(0));
#pragma GCC unroll 8
    for (int q = 1; q < group - 1; ++q) sum = fma(a(place(q)), b(place(q)), sum);
    return v + fma(a(place(group - 1)), -b(place(group - 1)), -sum);
  }
}

// The same for any number of products. Those behind the last group follow one by one, behind eights from the end.
template <int group, class V, class A, class B> ZELK_INLINE V minus_groups(int64_t count, V v, const A &a, const B &b) {
  const int64_t rest = count % group, whole = count - rest;
#pragma GCC unroll 8
  for (int64_t k = 0; k < whole; k += group)
    v = minus_group<group>(
        v, [&](int q) { return a(k + q); }, [&](int q) { return b(k + q); });
#pragma GCC unroll 8
  for (int64_t q = 0; q < rest; ++q) {
    const int64_t k = group == 8 ? count - 1 - q : whole + q;
    v = fma(a(k), -b(k), v);
  }
  return v;
}

// Takes the columns before k, each times its element of row k, from `rows` rows of column k.
template <int group, class T> static void minus_columns(const square<T> &x, int64_t k, int64_t rows) {
  each_register<T>(k, k + rows, [&](auto v, int64_t i) {
    using V = decltype(v);
    const auto own = [&](int64_t l) { return broadcast<V>(load<T>(x.at(k, l))); };
    const auto others = [&](int64_t l) { return load<V>(x.at(i, l)); };
    store(x.at(i, k), minus_groups<group>(k, others(k), own, others));
  });
}

// Eight columns, from number k on, whose pivots pass: the square on the diagonal by columns, and what scales them.
template <int group, class T> struct eight_columns {
  using V = reg<T>;
  static constexpr int count = lanes<V>;
  const square<T> &x;
  int64_t k;
  T corner[8][8] = {}, scale[8] = {};

  // Takes the columns before k, a multiple of the group, from the rows from i on, of which c holds what was there.
  template <int in = group> ZELK_INLINE void reduce(int64_t i, const T *c, int64_t ldc, T *to) const {
    V sum[8];
#pragma GCC unroll 8
    for (int j = 0; j < 8; ++j) sum[j] = load<V>(c + j * ldc);
    for (int64_t l = 0; l < k; l += in) {
      V rows[in];
#pragma GCC unroll 8
      for (int q = 0; q < in; ++q) rows[q] = load<V>(x.at(i, l + q));
#pragma GCC unroll 8
      for (int j = 0; j < 8; ++j)
        sum[j] = minus_group<in>(
            sum[j], [&](int q) { return broadcast<V>(load<T>(x.at(k + j, l + q))); }, [&](int q) { return rows[q]; });
    }
#pragma GCC unroll 8
    for (int j = 0; j < 8; ++j) store(to + j * 8, sum[j]);
  }

  // Column j of reduced rows, less the finished ones of c before it, and scaled.
  template <int in = group> ZELK_INLINE V finished(const T *column, const T *c, int j) const {
    const auto own = [&](int64_t l) { return broadcast<V>(corner[l][j]); };
    const auto others = [&](int64_t l) { return load<V>(c + l * 8); };
    return minus_groups<in>(j, load<V>(column), own, others) * broadcast<V>(scale[j]);
  }

  // Pivots take their products in groups of their own. Nothing is stored before all have passed.
  template <int pivot_group> bool factor_corner() {
    T pivots[8];
    for (int j = 0; j < 8; ++j) {
      std::copy_n(anywhere(x.at(k + j, k + j)), 8 - j, corner[j] + j);
      pivots[j] = corner[j][j];
    }
    for (int i = 0; i < 8; i += count) {
      const auto row = [&](int64_t l) { return load<V>(x.at(k + i, l)); };
      if (pivot_group != group) store(pivots + i, minus_groups<pivot_group>(k, load<V>(pivots + i), row, row));
      reduce(k + i, corner[0] + i, 8, corner[0] + i);
    }
    for (int j = 0; j < 8; ++j) {
      const auto own = [&](int64_t l) { return corner[l][j]; };
      const T left = minus_groups<pivot_group>(j, pivot_group != group ? pivots[j] : corner[j][j], own, own);
      if (!(left > 0)) return false;
      const T root = std::sqrt(left);
      scale[j] = 1 / root;
      for (int i = 0; i < 8; i += count) store(corner[j] + i, finished(corner[j] + i, corner[0] + i, j));
      corner[j][j] = root;
    }
    for (int j = 0; j < 8; ++j) std::copy(corner[j] + j, corner[j] + 8, anywhere(x.at(k + j, k + j)));
    return true;
  }

  // A register of rows, which ends with row end - 1: rows before i are finished. In the `mixed` ones, each column
  // counts the rows below its pivot in eights, and those left over take their products in eights.
  void finish_rows(int64_t i, int64_t end, bool mixed) const {
    const int64_t from = end - count, done = i - from;
    T c[8][8], others[8][8];
    const T *before = x.at(i, k);
    int64_t step = x.lda;
    if (done > 0) {
      for (int j = 0; j < 8; ++j) {
        std::fill_n(c[j], done, 0);
        std::copy_n(anywhere(x.at(i, k + j)), end - i, c[j] + done);
      }
      before = c[0];
      step = 8;
    }
    reduce(from, before, step, c[0]);
    if (mixed) reduce<8>(from, before, step, others[0]);
    unrolled<8>([&]<int j>() __attribute__((always_inline)) {
      V rows = finished(c[j], c[0], j);
      if (mixed) {
        const auto in_whole_eights = decltype(rows < rows)(lane_mask<T>(8 - (x.n - k - j) % 8));
        rows = in_whole_eights ? rows : finished<8>(others[j], c[0], j);
      }
      store(c[j], rows);
      if (done == 0)
        store(x.at(i, k + j), rows);
      else
        std::copy(c[j] + done, c[j] + count, anywhere(x.at(i, k + j)));
    });
  }
};

// Columns of L, eight at a time, as long as no pivot fails. Returns how many are done.
template <int group, int pivot_group, bool in_eights = false, class T>
static int64_t factor_eights(const square<T> &x) {
  constexpr int count = lanes<reg<T>>;
  int64_t k = 0;
  for (; x.n - k >= (in_eights ? 16 : 8); k += 8) {
    eight_columns<group, T> columns{x, k};
    if (!columns.template factor_corner<pivot_group>()) break;
    const int64_t last = in_eights ? x.n - 8 : x.n;
    for (int64_t i = k + 8; i < last; i += count) columns.finish_rows(i, std::min(i + count, last), false);
    if (in_eights) columns.finish_rows(last, x.n, true);
  }
  return k;
}

template <class T> static void factor_small(const square<T> &x, bool upper, int64_t *info) {
  if (upper) {
    const auto reduce = [&](int64_t k, int64_t from, int64_t end) {
      minus_dots<by_quarters<T>, false, 2>(x, k, from, end);
      return x.diagonal(k);
    };
    factor(
        x, true, info, [&](int64_t k) { return reduce(k, k, k + 1); }, [&](int64_t k) { reduce(k, k + 1, x.n); });
  } else {
    const auto reduce = [&](int64_t k) {
      const auto own = [&](int64_t l) { return load<T>(x.at(k, l)); };
      return minus_groups<8>(k, own(k), own, own);
    };
    const auto finish = [&](int64_t k) {
      eliminate<T>(x.n - k - 1, 1, {k, x.at(k + 1, 0), x.lda, x.at(k, 0), x.lda, 0}, x.at(k + 1, k), 0);
    };
    factor(x, false, info, reduce, finish, factor_eights<1, 8>(x));
  }
}

template <class T> static void factor_lower(const square<T> &x, int64_t *info) {
  // Row k is among those reduced: its diagonal element comes first and isn't read again.
  const auto reduce = [&](int64_t k) {
    minus_columns<4>(x, k, x.n - k);
    return x.diagonal(k);
  };
  // Rows below a pivot are counted in eights. Those left over take eight products at a time.
  const auto reduce_in_pairs = [&](int64_t k) {
    const int64_t rest = (x.n - k) % 8;
    minus_columns<2>(x, k, x.n - k - rest);
    if (rest > 0) {
      using V = reg<T>;
      const auto own = [&](int64_t l) { return broadcast<V>(load<T>(x.at(k, l))); };
      const auto others = [&](int64_t l) { return load_part<V>(x.at(x.n - rest, l), rest); };
      store_part(x.at(x.n - rest, k), minus_groups<8>(k, others(k), own, others), rest);
    }
    return x.diagonal(k);
  };
  const auto nothing = [](int64_t) {};
  if constexpr (sizeof(T) == 4) {
    if (x.n >= 50) return factor(x, false, info, reduce_in_pairs, nothing, factor_eights<2, 2, true>(x));
  }
  factor(x, false, info, reduce, nothing, factor_eights<4, 4>(x));
}

template <class T> static void factor_upper(const square<T> &x, int64_t *info) {
  const auto reduce = [&](int64_t k) {
    const int64_t grouped = k + (x.n - k) / 4 * 4;
    minus_dots<by_lanes<T>, true, 4>(x, k, k, grouped);
    minus_dots<by_quarters<T>, false, 2>(x, k, grouped, x.n);
    return x.diagonal(k);
  };
  factor(x, true, info, reduce, [](int64_t) {});
}

} // namespace zelk

ZELK_DEFINE_POTRF(float, s)
ZELK_DEFINE_POTRF(double, d)
