// Factors of positive definite matrices, a row of U or a column of L at a time. Each is reduced by those before it,
// closed by the root of its pivot, and scaled.
#include <cmath>

#include "core/zelk_core_level2.h"
#include "core/zelk_core_vectors.h"
#include "lapack/lu/eliminate.h"
#include "rounding/orders.h"
#include "rounding/terms.h"
#include "simd/abreast.h"
#include "simd/lanes.h"
#include "simd/transpose.h"
#include "simd/unrolled.h"
#include "zelk_avx2/lapack.h"

namespace zelk {

template <class T> struct square {
  int64_t n;
  T *a;
  int64_t lda;
  T *at(int64_t i, int64_t j) const { return a + i + j * lda; }
  real_of<T> diagonal(int64_t k) const {
    if constexpr (is_complex<T>)
      return load<T>(at(k, k)).re;
    else
      return load<T>(at(k, k));
  }
};

// From pivot k on. reduce(k) gives what is left of it. What `finish` does is left undone when the pivot fails.
template <class T, class Reduce, class Finish> static void factor(const square<T> &x, bool upper, int64_t *info,
                                                                  const Reduce &reduce, const Finish &finish,
                                                                  int64_t k = 0) {
  for (; k < x.n; ++k) {
    const real_of<T> left = reduce(k);
    const bool passes = left > 0; // a NaN doesn't
    const real_of<T> root = passes ? std::sqrt(left) : left;
    store(x.at(k, k), number<T>(root));
    if (!passes) {
      *info = k + 1;
      return;
    }
    if (k + 1 == x.n) return;
    finish(k);
    const real_of<T> scale = 1 / root;
    const int64_t rest = x.n - k - 1, step = upper ? x.lda : 1;
    T *entry = upper ? x.at(k, k + 1) : x.at(k + 1, k);
    for (int64_t i = 0; i < rest; ++i, entry += step) {
      const T value = load<T>(entry);
      if constexpr (is_complex<T>)
        store(entry, T{value.re * scale, value.im * scale});
      else
        store(entry, value * scale);
    }
  }
}

// ---- real: v - Σ x·y in three orders ----

// Products of a column with n others, abreast.
template <class T, int n, bool subtracts> struct column_products {
  using S = abreast<T, n>;
  static constexpr bool packed = true;
  const T *x, *y;
  int64_t lda;
  template <bool rounded, class V> ZELK_INLINE void add(abreast<V, n> &sum, int64_t i) const {
    const V own = subtracts ? -load<V>(x + i) : load<V>(x + i);
#pragma GCC unroll 4
    for (int q = 0; q < n; ++q)
      sum.of[q] = plain_step::add<T, rounded>(sum.of[q], own, load<V>(y + i + q * lda));
  }
};

// Takes the products of the columns above row k from that row's elements in columns from `from` to `end`. Their sums are
// subtracted as a whole, or negative products added.
template <row_sum order, bool whole, int n = 4, class T>
static void minus_dots(const square<T> &a, int64_t k, int64_t from, int64_t end) {
  for (; from + n <= end; from += n) {
    using S = abreast<T, n>;
    const column_products<T, n, !whole> products{a.at(0, k), a.at(0, from), a.lda};
    const S before = each_abreast<T, n>([&](int q) { return load<T>(a.at(k, from + q)); });
    S after;
    if constexpr (whole) {
      const S sum = sum_row<order>(0, k, products);
      after = each_abreast<T, n>([&](int q) { return before.of[q] - sum.of[q]; });
    } else {
      after = sum_row<order>(0, k, products, before);
    }
    for (int q = 0; q < n; ++q) store(a.at(k, from + q), after.of[q]);
  }
  if constexpr (n > 1) minus_dots<order, whole, 1>(a, k, from, end);
}

// `group` products that meet before they are subtracted: a(0)·b(0) ...
template <int group, class V, class A, class B> ZELK_INLINE V minus_group(V v, const A &a, const B &b) {
  if constexpr (group == 1) {
    return fma(a(0), -b(0), v);
  } else {
    V sum = a(group == 4 ? 0 : 1) * b(group == 4 ? 0 : 1);
    if constexpr (group != 2) sum = fma(a(group == 4 ? 1 : 0), b(group == 4 ? 1 : 0), sum);
#pragma GCC unroll 8
    for (int q = 2; q < group - 1; ++q) sum = fma(a(q), b(q), sum);
    constexpr int last = group == 2 ? 0 : group - 1;
    return v + fma(a(last), -b(last), -sum);
  }
}

// v - Σ a(k)·b(k) in such groups. The rest follows one by one, behind eights from its end.
template <int group, class V, class A, class B> ZELK_INLINE V minus_groups(int64_t count, V v, const A &a, const B &b) {
  int64_t k = 0;
#pragma GCC unroll 8
  for (; count - k >= group; k += group)
    v = minus_group<group>(
        v, [&](int q) { return a(k + q); }, [&](int q) { return b(k + q); });
  if constexpr (group == 8) {
    for (int64_t l = count; l-- > k;) v = fma(a(l), -b(l), v);
  } else {
#pragma GCC unroll 8
    for (; k < count; ++k) v = fma(a(k), -b(k), v);
  }
  return v;
}

// c -= columns of the rows from row y on, each times its element of row x.
template <int group, class T>
static void minus_columns(int64_t rows, int64_t count, const T *x, const T *y, int64_t lda, T *c) {
  each_register<T>(0, rows, [&](auto v, int64_t i) {
    using V = decltype(v);
    const auto a = [=](int64_t k) { return broadcast<V>(load<T>(x + k * lda)); };
    store(c + i, minus_groups<group>(count, load<V>(c + i), a, [=](int64_t k) { return load<V>(y + i + k * lda); }));
  });
}

// Eight columns c, from column k on, of a register of rows, less the columns before them: their number is a multiple of
// the group. The result goes elsewhere.
template <int group, class T>
ZELK_INLINE void reduce_eight(const square<T> &x, int64_t k, int64_t i, const T *c, int64_t ldc, T *to) {
  using V = reg<T>;
  V sum[8];
#pragma GCC unroll 8
  for (int j = 0; j < 8; ++j) sum[j] = load<V>(c + j * ldc);
  for (int64_t l = 0; l < k; l += group) {
    V rows[group];
#pragma GCC unroll 8
    for (int q = 0; q < group; ++q) rows[q] = load<V>(x.at(i, l + q));
#pragma GCC unroll 8
    for (int j = 0; j < 8; ++j)
      sum[j] = minus_group<group>(
          sum[j], [&](int q) { return broadcast<V>(load<T>(x.at(k + j, l + q))); }, [&](int q) { return rows[q]; });
  }
#pragma GCC unroll 8
  for (int j = 0; j < 8; ++j) store(to + j * 8, sum[j]);
}

// Columns of L, eight at a time, as long as no pivot fails. Returns how many are done. Where rows are reduced in eights,
// what is left of them behind each column takes its products in eights, too.
template <int group, int pivot_group, bool in_eights = false, class T>
static int64_t factor_eights(const square<T> &x) {
  using V = reg<T>;
  constexpr int count = lanes<V>;
  int64_t k = 0;
  for (; x.n - k >= (in_eights ? 16 : 8); k += 8) {
    // The square on the diagonal, in a copy: all eight pivots must pass.
    T block[8][8] = {}, pivots[8], scale[8]; // by columns
    for (int j = 0; j < 8; ++j) {
      for (int i = j; i < 8; ++i) block[j][i] = load<T>(x.at(k + i, k + j));
      pivots[j] = block[j][j];
    }
    for (int i = 0; i < 8; i += count) {
      if constexpr (pivot_group != group) {
        const auto row = [&](int64_t l) { return load<V>(x.at(k + i, l)); };
        store(pivots + i, minus_groups<pivot_group>(k, load<V>(pivots + i), row, row));
      }
      reduce_eight<group>(x, k, k + i, block[0] + i, 8, block[0] + i);
    }
    // Column j of some rows, less those in c before it, and scaled.
    const auto finished = [&]<int in>(std::integral_constant<int, in>, const T *column, const T *c, int j) {
      return minus_groups<in>(
                 j, load<V>(column), [&](int64_t l) { return broadcast<V>(block[l][j]); },
                 [&](int64_t l) { return load<V>(c + l * 8); }) *
             broadcast<V>(scale[j]);
    };
    constexpr std::integral_constant<int, group> in_groups;
    for (int j = 0; j < 8; ++j) {
      const auto own = [&](int64_t l) { return block[l][j]; };
      const T left = minus_groups<pivot_group>(j, pivot_group != group ? pivots[j] : block[j][j], own, own);
      if (!(left > 0)) return k;
      const T root = std::sqrt(left);
      scale[j] = 1 / root;
      for (int i = 0; i < 8; i += count) store(block[j] + i, finished(in_groups, block[j] + i, block[0] + i, j));
      block[j][j] = root;
    }
    for (int j = 0; j < 8; ++j) std::copy(block[j] + j, block[j] + 8, anywhere(x.at(k + j, k + j)));

    const int64_t last = in_eights ? x.n - 8 : x.n;
    for (int64_t i = k + 8, next; i < x.n; i = next) {
      next = std::min(i + count, i < last ? last : x.n);
      const int64_t from = next - count, done = i - from;
      T c[8][8], others[8][8];
      const T *before = x.at(i, k);
      int64_t step = x.lda;
      if (done > 0) {
        for (int j = 0; j < 8; ++j) {
          std::fill_n(c[j], done, 0);
          std::copy_n(anywhere(x.at(i, k + j)), count - done, c[j] + done);
        }
        before = c[0];
        step = 8;
      }
      reduce_eight<group>(x, k, from, before, step, c[0]);
      if (in_eights && i == last) reduce_eight<8>(x, k, from, before, step, others[0]);
      unrolled<8>([&]<int j>() {
        V left = finished(in_groups, c[j], c[0], j);
        if (in_eights && i == last) {
          const auto in_whole_eights = decltype(left < left)(lane_mask<T>(8 - (x.n - k - j) % 8));
          left = in_whole_eights ? left : finished(std::integral_constant<int, 8>{}, others[j], c[0], j);
        }
        store(c[j], left);
        if (done == 0)
          store(x.at(i, k + j), left);
        else
          std::copy(c[j] + done, c[j] + count, anywhere(x.at(i, k + j)));
      });
    }
  }
  return k;
}

template <class T> static void factor_small(const square<T> &x, bool upper, int64_t *info) requires(!is_complex<T>) {
  if (upper) {
    const auto reduce = [&](int64_t k, int64_t from, int64_t end) {
      minus_dots<by_quarters<T>, false, 2>(x, k, from, end);
      return x.diagonal(k);
    };
    factor(
        x, true, info, [&](int64_t k) { return reduce(k, k, k + 1); }, [&](int64_t k) { reduce(k, k + 1, x.n); });
  } else {
    factor(
        x, false, info,
        [&](int64_t k) {
          const auto own = [=](int64_t l) { return load<T>(x.at(k, l)); };
          return minus_groups<8>(k, x.diagonal(k), own, own);
        },
        [&](int64_t k) {
          eliminate<T>(x.n - k - 1, 1, {k, x.at(k + 1, 0), x.lda, x.at(k, 0), x.lda, 0}, x.at(k + 1, k), 0);
        },
        factor_eights<1, 8>(x));
  }
}

template <class T> static void factor_lower(const square<T> &x, int64_t *info) requires(!is_complex<T>) {
  const bool in_pairs = sizeof(T) == 4 && x.n >= 50;
  const auto reduce = [&](int64_t k) {
    const int64_t rows = x.n - k, together = in_pairs ? rows / 8 * 8 : rows;
    const T *row = x.at(k, 0);
    // The row itself is among those reduced: its diagonal element comes first and isn't read again.
    if (in_pairs)
      minus_columns<2>(together, k, row, row, x.lda, x.at(k, k));
    else
      minus_columns<4>(together, k, row, row, x.lda, x.at(k, k));
    if (const int64_t rest = rows - together; rest > 0) {
      using V = reg<T>;
      const auto others = [=](int64_t l) { return load_part<V>(x.at(k + together, l), rest); };
      const auto own = [=](int64_t l) { return broadcast<V>(load<T>(x.at(k, l))); };
      store_part(x.at(k + together, k), minus_groups<8>(k, others(k), own, others), rest);
    }
    return x.diagonal(k);
  };
  factor(
      x, false, info, reduce, [](int64_t) {}, in_pairs ? factor_eights<2, 2, true>(x) : factor_eights<4, 4>(x));
}

template <class T> static void factor_upper(const square<T> &x, int64_t *info) requires(!is_complex<T>) {
  const auto reduce = [&](int64_t k) {
    const int64_t grouped = k + (x.n - k) / 4 * 4;
    minus_dots<by_lanes<T>, true>(x, k, k, grouped);
    minus_dots<by_quarters<T>, false, 2>(x, k, grouped, x.n);
    return x.diagonal(k);
  };
  factor(x, true, info, reduce, [](int64_t) {});
}

// ---- complex: v - Σ conj(x)·y ----

// How the imaginary part v - x.re·y.im + x.im·y.re is rounded. The real part fuses one product onto the other, which is
// rounded; `apart` rounds both, and their sum.
enum class imaginary { fused, half_fused, rounded, apart };
template <imaginary how, class R> ZELK_INLINE void subtract(split<R> &v, split<R> x, split<R> y) {
  if constexpr (how == imaginary::apart) {
    v = {v.re - (x.re * y.re + x.im * y.im), v.im + (x.im * y.re - x.re * y.im)};
  } else {
    v.re = v.re + fma(-x.im, y.im, -(x.re * y.re));
    if constexpr (how == imaginary::fused)
      v.im = fma(x.im, y.re, -fma(x.re, y.im, -v.im));
    else if constexpr (how == imaginary::half_fused)
      v.im = fma(-x.re, y.im, v.im) + x.im * y.re;
    else
      v.im = x.im * y.re - (x.re * y.im - v.im);
  }
}

// An element in all lanes. The compiler must not see that, or it negates and spreads both parts once more.
template <class V, class T> ZELK_INLINE split<V> spread_parts(const T *p) {
  using R = real_of<T>;
  const auto *const numbers = reinterpret_cast<const R *>(p);
  V re = broadcast<V>(load<R>(numbers)), im = broadcast<V>(load<R>(numbers + 1));
  asm("" : "+x"(re), "+x"(im));
  return {re, im};
}

// Four sums take the terms in turn; what is left over follows one by one. x(k) and y(k) give the factors.
template <imaginary in_turn, imaginary rest = in_turn, class N, class X, class Y>
static N minus_in_turn(int64_t count, N value, const X &x, const Y &y) {
  constexpr row_sum order{{{4, 4}}, rounded_rest};
  const auto add = [=](N &sum, int64_t k, bool is_rest) {
    is_rest ? subtract<rest>(sum, x(k), y(k)) : subtract<in_turn>(sum, x(k), y(k));
  };
  return sum_row<order>(0, count, one_at_a_time<N>(add), value);
}
// What is left of a pivot.
template <imaginary in_turn, imaginary rest = in_turn, class T>
static real_of<T> pivot_left(const square<T> &a, int64_t k, const T *x, int64_t step) {
  const auto factor = [=](int64_t l) { return load_split<real_of<T>>(x + l * step); };
  return minus_in_turn<in_turn, rest>(k, load_split<real_of<T>>(a.at(k, k)), factor, factor).re;
}

// The same for columns from `from` to `end`, of which the elements in row k are reduced: every column's four sums lie in
// lanes, then the columns do.
template <imaginary how, class T> static void minus_dots(const square<T> &a, int64_t k, int64_t from, int64_t end) {
  using R = real_of<T>;
  using V = reg<R>;
  constexpr int count = lanes<V>, far = sizeof(R) == 8 ? 1 : 2;
  const auto fours = [](const T *first, const T *second) {
    if constexpr (count == 4) {
      return load_split<V>(first);
    } else {
      using half = reg<R, 4>;
      const V low = join(load<half>(first), load<half>(second)), high = join(load<half>(first + 2), load<half>(second + 2));
      return split<V>{real_parts(low, high), imaginary_parts(low, high)};
    }
  };
  for (; from < end; from += count) {
    const auto column = [&](int q) { return a.at(0, std::min(from + q, end - 1)); };
    // Element i of those columns, in order.
    const auto across = [&](int64_t i) {
      return gather_split<V>([&](int q) { return column(parts_order<V>(q)) + i; });
    };
    const T *own = a.at(0, k);
    split<V> value = across(k);
    int64_t l = 0;
    if (k >= 4) {
      V re[4] = {}, im[4] = {};
      for (; k - l >= 4; l += 4) {
        const split<V> x = fours(own + l, own + l);
#pragma GCC unroll 4
        for (int q = 0; q < 4; ++q) {
          split<V> sum{re[q], im[q]};
          subtract<how>(sum, x, fours(column(q) + l, column(q + count / 2) + l));
          re[q] = sum.re, im[q] = sum.im;
        }
      }
      const auto total = [](V(&sum)[4]) {
        if constexpr (count == 4)
          transpose(sum);
        else
          transpose_in_halves(sum);
        return (sum[0] + sum[far]) + (sum[3 - far] + sum[3]);
      };
      value = value + split<V>{total(re), total(im)};
    }
    for (; l < k; ++l) {
      subtract<how>(value, spread_parts<V>(own + l), across(l));
    }
    T each[count];
    store_split(each, value);
    for (int q = 0; q < count; ++q) store(column(parts_order<V>(q)) + k, each[q]);
  }
}

// Takes columns times their element of a row from c, several registers of rows at a time: rule(sum, element, column, r)
// for register r of them.
template <int high, class T, class Rule>
static void minus_strip(int64_t rows, int64_t steps, const T *row, const T *l, int64_t lda, T *c, const Rule &rule) {
  using V = reg<real_of<T>>;
  constexpr int64_t count = lanes<V>;
  const bool whole = rows >= high * count;
  split<V> sum[high];
#pragma GCC unroll 4
  for (int r = 0; r < high; ++r) sum[r] = whole ? load_split<V>(c + r * count) : load_split_part<V>(c, rows);
  for (int64_t s = 0; s < steps; ++s, row += lda, l += lda) {
    const split<V> element = spread_parts<V>(row);
#pragma GCC unroll 4
    for (int r = 0; r < high; ++r)
      rule(sum[r], element, whole ? load_split<V>(l + r * count) : load_split_part<V>(l, rows), r);
  }
#pragma GCC unroll 4
  for (int r = 0; r < high; ++r) whole ? store_split(c + r * count, sum[r]) : store_split_part(c, sum[r], rows);
}
template <int high, class T, class Rule>
static void minus_columns(int64_t rows, int64_t steps, const T *row, const T *l, int64_t lda, T *c, const Rule &rule) {
  constexpr int64_t step = high * lanes<reg<real_of<T>>>;
  for (; high == 1 ? rows > 0 : rows >= step; rows -= step, l += step, c += step)
    minus_strip<high>(rows, steps, row, l, lda, c, rule);
  if constexpr (high > 1) minus_columns<high / 2>(rows, steps, row, l, lda, c, rule);
}

template <class T> static void factor_small(const square<T> &x, bool upper, int64_t *info) requires is_complex<T> {
  using enum imaginary;
  if (upper) {
    factor(
        x, true, info, [&](int64_t k) { return pivot_left<rounded>(x, k, x.at(0, k), 1); },
        [&](int64_t k) { minus_dots<rounded>(x, k, k + 1, x.n); });
  } else {
    const auto reduce = [&](int64_t k) { return pivot_left<apart, rounded>(x, k, x.at(k, 0), x.lda); };
    factor(x, false, info, reduce, [&](int64_t k) {
      minus_columns<4>(x.n - k - 1, k, x.at(k, 0), x.at(k + 1, 0), x.lda, x.at(k + 1, k),
                    [](auto &sum, auto own, auto other, int) { subtract<apart>(sum, own, other); });
    });
  }
}

template <class T> static void factor_lower(const square<T> &x, int64_t *info) requires is_complex<T> {
  using enum imaginary;
  const auto reduce = [&](int64_t k) {
    const int64_t grouped = (x.n - k) / 8 * 8;
    // Of eight rows, the second to the fifth round one product more.
    minus_columns<4>(grouped, k, x.at(k, 0), x.at(k, 0), x.lda, x.at(k, k), [](auto &sum, auto own, auto other, int r) {
      using V = decltype(sum.re);
      V place;
#pragma GCC unroll 8
      for (int l = 0; l < lanes<V>; ++l) place[l] = (r * lanes<V> + parts_order<V>(l)) % 8;
      split<V> more = sum;
      subtract<half_fused>(more, own, other);
      subtract<fused>(sum, own, other);
      sum.im = (place >= 1) & (place <= 4) ? more.im : sum.im;
    });
    using V = reg<real_of<T>>;
    for (int64_t i = k + grouped; i < x.n; i += lanes<V>) {
      const auto rows = [=](int64_t l) {
        return x.n - i < lanes<V> ? load_split_part<V>(x.at(i, l), x.n - i) : load_split<V>(x.at(i, l));
      };
      const auto own = [=](int64_t l) { return spread_parts<V>(x.at(k, l)); };
      const split<V> left = minus_in_turn<rounded>(k, rows(k), own, rows);
      x.n - i < lanes<V> ? store_split_part(x.at(i, k), left, x.n - i) : store_split(x.at(i, k), left);
    }
    return x.diagonal(k);
  };
  if constexpr (std::is_same_v<T, zelk_complex_double>) {
    // Every column is taken off all later ones as soon as it is complete.
    if (x.n >= 40) {
      const auto update = [&](int64_t k) {
        if (k > 0) {
          const int64_t left = x.n - k, one = 1;
          const double minus = -1;
          zelk_blas_zher("L", &left, &minus, x.at(k, k - 1), &one, x.at(k, k), &x.lda);
        }
        return x.diagonal(k);
      };
      return factor(x, false, info, update, [](int64_t) {});
    }
  }
  factor(x, false, info, reduce, [](int64_t) {});
}

template <class T> static void factor_upper(const square<T> &x, int64_t *info) requires is_complex<T> {
  using enum imaginary;
  const auto reduce = [&](int64_t k) {
    const int64_t grouped = k + (x.n - k) / 8 * 8;
    minus_dots<fused>(x, k, k, grouped);
    minus_dots<rounded>(x, k, grouped, x.n);
    return x.diagonal(k);
  };
  if constexpr (std::is_same_v<T, zelk_complex_double>) {
    if (x.n >= 40) {
      const auto update = [&](int64_t k) {
        if (k == 0) return x.diagonal(0);
        T *column = x.at(0, k), squares, minus = {-1, -0.0}, plus = {1, 0};
        const int64_t one = 1, rest = x.n - k - 1;
        const auto turn = [&] {
          for (int64_t i = 0; i < k; ++i) store(column + i, conjugate(load<T>(column + i)));
        };
        turn(); // in place, as there is no other memory
        zelk_blas_zdotc(&squares, &k, column, &one, column, &one);
        if (rest > 0)
          zelk_blas_zgemv("T", &k, &rest, &minus, x.at(0, k + 1), &x.lda, column, &one, &plus, x.at(k, k + 1), &x.lda);
        turn();
        return x.diagonal(k) - squares.re;
      };
      return factor(x, true, info, update, [](int64_t) {});
    }
  }
  factor(x, true, info, reduce, [](int64_t) {});
}

} // namespace zelk

#define DEFINE(T, t)                                                                                                   \
  void zelk_lapack_ps_avx2_##t##potrf_small ZELK_POTRF_ARGS(T) {                                                       \
    *info = 0;                                                                                                         \
    zelk::factor_small<T>({*n, a, *lda}, (*uplo & ~0x20) == 'U', info);                                                \
  }                                                                                                                    \
  void zelk_lapack_ps_avx2_##t##potrf_l_small ZELK_POTRF_ARGS(T) {                                                     \
    (void)uplo;                                                                                                        \
    zelk::factor_lower<T>({*n, a, *lda}, info);                                                                        \
  }                                                                                                                    \
  void zelk_lapack_ps_avx2_##t##potrf_u_small ZELK_POTRF_ARGS(T) {                                                     \
    (void)uplo;                                                                                                        \
    zelk::factor_upper<T>({*n, a, *lda}, info);                                                                        \
  }
DEFINE(float, s)
DEFINE(double, d)
DEFINE(zelk_complex_float, c)
DEFINE(zelk_complex_double, z)
