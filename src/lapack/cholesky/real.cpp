// Factors of real matrices.
#include <algorithm>

#include "lapack/cholesky/factor.h"
#include "lapack/lu/eliminate.h"
#include "rounding/orders.h"
#include "rounding/terms.h"
#include "simd/abreast.h"
#include "simd/transpose.h"
#include "simd/unrolled.h"

namespace zelk {

// ---- U: a row takes dot products of columns ----

template <class T> static T minus_dot(int64_t count, const T *x, const T *y, T v) {
  return sum_row<by_quarters<T>>(0, count, products_of<subtracted<plain_step>>(in_a_row<T>{x}, in_a_row<T>{y}), v);
}

// Products of a column with n others, abreast. They are added, or taken away.
template <class T, int n, bool subtracts> struct column_products {
  using S = abreast<T, n>;
  static constexpr bool packed = true;
  const T *x, *const *others;
  template <bool rounded, class V> ZELK_INLINE void add(abreast<V, n> &sum, int64_t i) const {
    const V own = subtracts ? -load<V>(x + i) : load<V>(x + i);
#pragma GCC unroll 4
    for (int q = 0; q < n; ++q) sum.of[q] = plain_step::add<T, rounded>(sum.of[q], own, load<V>(others[q] + i));
  }
};

// Four rows, from number k on. Columns pass through them by fours: first their sums lie in the lanes, then they do
// themselves.
template <row_sum order, bool whole, class T> struct four_rows {
  using V = reg<T, 4>;
  const square<T> &x;
  int64_t k;
  T own[4][4] = {}, scale[4] = {}; // the triangle on the diagonal, by rows, and the reciprocals of its pivots

  // Rows i to i + 3 of four columns, and back.
  static ZELK_INLINE void load_rows(const T *const (&columns)[4], int64_t i, V (&rows)[4]) {
#pragma GCC unroll 4
    for (int q = 0; q < 4; ++q) rows[q] = load<V>(columns[q] + i);
    transpose(rows);
  }
  static ZELK_INLINE void store_rows(T *const (&columns)[4], int64_t i, V (&rows)[4]) {
    transpose(rows);
#pragma GCC unroll 4
    for (int q = 0; q < 4; ++q) store(columns[q] + i, rows[q]);
  }

  // One more product in the sum: it is added, or taken away.
  static ZELK_INLINE V take(V sum, T element, V row) {
    return plain_step::add<T, !whole>(sum, broadcast<V>(whole ? element : -element), row);
  }

  // The sum of row k + r's products with the rows before k. What isn't subtracted as a whole begins with the row
  // itself.
  ZELK_INLINE V sum_before(int r, const T *const (&columns)[4], V row) const {
    constexpr int together = whole ? 4 : 2; // columns whose sums stay in registers
    using terms = column_products<T, together, !whole>;
    V sum = whole ? V{} : row;
    int64_t i = 0;
    if (k >= order.smallest().entries) {
      V parts[4];
#pragma GCC unroll 4
      for (int q = 0; q < 4; q += together) {
        detail::sums_of<terms, order.stages[0].sums> first;
        first.clear();
        i = 0;
        const auto last = detail::fill_stages<order, 0>(first, i, k, terms{x.at(0, k + r), columns + q});
        const auto four = last.template met<meeting::halves, 4>();
#pragma GCC unroll 4
        for (int c = 0; c < together; ++c) parts[q + c] = four.at[0].of[c];
      }
      transpose(parts);
      const V total = (parts[0] + parts[2]) + (parts[1] + parts[3]);
      sum = whole ? total : row + total;
    }
    for (; i < k; i += 4) {
      V rows[4];
      load_rows(columns, i, rows);
#pragma GCC unroll 4
      for (int q = 0; q < 4; ++q) sum = take(sum, load<T>(x.at(i + q, k + r)), rows[q]);
    }
    return sum;
  }

  // Finishes what four columns have in these rows. On the diagonal, it gives up where a pivot fails.
  template <bool on_diagonal> ZELK_INLINE bool finish(const T *const (&columns)[4], V (&rows)[4]) {
#pragma GCC unroll 4
    for (int r = 0; r < 4; ++r) {
      V left = sum_before(r, columns, rows[r]);
#pragma GCC unroll 4
      for (int q = 0; q < r; ++q) left = take(left, own[q][r], rows[q]);
      if (whole) left = rows[r] - left;
      if constexpr (on_diagonal) {
        const T pivot = left[r];
        if (!(pivot > 0)) return false;
        const T root = std::sqrt(pivot);
        scale[r] = 1 / root;
        rows[r] = left * broadcast<V>(scale[r]);
        store(own[r], rows[r]);
        own[r][r] = root;
      } else {
        rows[r] = left * broadcast<V>(scale[r]);
      }
    }
    return true;
  }
};

// Rows of U, four at a time, as long as no pivot fails. Returns how many are done. Where sums are subtracted as a
// whole, finish_last(k, scale) takes row k in the last three columns, some of which round otherwise.
template <row_sum order, bool whole, class T, class Finish>
static int64_t factor_fours(const square<T> &x, const Finish &finish_last) {
  using V = reg<T, 4>;
  if (x.n < (whole ? 32 : 16)) return 0;
  int64_t k = 0;
  for (; x.n - k >= 8; k += 4) {
    four_rows<order, whole, T> four{x, k};
    V rows[4];
    T *columns[4], corner[4][4] = {}; // the other triangle isn't read
#pragma GCC unroll 4
    for (int q = 0; q < 4; ++q) {
      columns[q] = x.at(0, k + q);
      std::copy_n(anywhere(columns[q] + k), q + 1, corner[q]);
    }
    four.load_rows({corner[0], corner[1], corner[2], corner[3]}, 0, rows);
    if (!four.template finish<true>(columns, rows)) break;
    for (int i = 0; i < 4; ++i) {
      for (int j = i; j < 4; ++j) store(columns[j] + k + i, four.own[i][j]);
    }

    const int64_t end = whole ? x.n - 3 : x.n;
    for (int64_t p = k + 4; p < end; p += 4) {
#pragma GCC unroll 4
      for (int q = 0; q < 4; ++q) columns[q] = x.at(0, std::min(p + q, end - 1));
      four.load_rows(columns, k, rows);
      four.template finish<false>(columns, rows);
      four.store_rows(columns, k, rows);
    }
    for (int r = 0; r < 4; ++r) finish_last(k + r, four.scale[r]);
  }
  return k;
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

// Columns of L, eight at a time, as long as no pivot fails. Returns how many are done. Small matrices spend too much on
// their diagonal.
template <int group, int pivot_group, bool in_eights = false, class T>
static int64_t factor_eights(const square<T> &x) {
  constexpr int count = lanes<reg<T>>;
  if (x.n < 40) return 0;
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
    const auto reduced = [&](int64_t k, int64_t p) {
      return minus_dot(k, x.at(0, k), x.at(0, p), load<T>(x.at(k, p)));
    };
    const auto finish = [&](int64_t k) {
      for (int64_t p = k + 1; p < x.n; ++p) store(x.at(k, p), reduced(k, p));
    };
    factor(
        x, true, info, [&](int64_t k) { return reduced(k, k); }, finish,
        factor_fours<by_quarters<T>, false>(x, [](int64_t, T) {}));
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
  const auto reduce_from = [&](int64_t k, int64_t from) {
    const int64_t grouped = k + (x.n - k) / 4 * 4;
    for (int64_t p = from; k > 0 && p < x.n; ++p) {
      const in_a_row<T> own{x.at(0, k)}, other{x.at(0, p)};
      const T value = load<T>(x.at(k, p));
      store(x.at(k, p), p < grouped ? value - sum_row<by_lanes<T>>(0, k, products_of(own, other))
                                    : minus_dot(k, own.at, other.at, value));
    }
  };
  const auto reduce = [&](int64_t k) {
    reduce_from(k, k);
    return x.diagonal(k);
  };
  const auto finish_last = [&](int64_t k, T scale) {
    reduce_from(k, x.n - 3);
    for (int64_t p = x.n - 3; p < x.n; ++p) store(x.at(k, p), load<T>(x.at(k, p)) * scale);
  };
  factor(
      x, true, info, reduce, [](int64_t) {}, factor_fours<by_lanes<T>, true>(x, finish_last));
}

} // namespace zelk

ZELK_DEFINE_POTRF(float, s)
ZELK_DEFINE_POTRF(double, d)
