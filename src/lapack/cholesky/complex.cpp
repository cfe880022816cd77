// Factors of complex matrices: v - Σ conj(x)·y, with the parts of elements in registers of their own.
#include "core/zelk_core_level2.h"
#include "core/zelk_core_vectors.h"
#include "lapack/cholesky/factor.h"
#include "rounding/orders.h"
#include "rounding/terms.h"
#include "simd/lanes.h"
#include "simd/transpose.h"

namespace zelk {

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

// The same for columns from `from` to `end`, of which the elements in row k are reduced: every column's four sums lie
// in lanes, then the columns do.
template <imaginary how, class T> static void minus_dots(const square<T> &a, int64_t k, int64_t from, int64_t end) {
  if (k == 0) return;
  using R = real_of<T>;
  using V = reg<R>;
  constexpr int count = lanes<V>, far = sizeof(R) == 8 ? 1 : 2;
  const auto fours = [](const T *first, const T *second) {
    if constexpr (count == 4) {
      return load_split<V>(first);
    } else {
      using half = reg<R, 4>;
      const V low = join(load<half>(first), load<half>(second)),
              high = join(load<half>(first + 2), load<half>(second + 2));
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
    for (; l < k; ++l) subtract<how>(value, spread_parts<V>(own + l), across(l));
    T each[count];
    store_split(each, value);
#pragma GCC unroll 8
    for (int q = 0; q < count; ++q) store(column(parts_order<V>(q)) + k, each[q]);
  }
}

// A register of rows, or as many as there are.
template <class V, class T> ZELK_INLINE split<V> load_rows(const T *p, int64_t rows) {
  if constexpr (lanes<V> != 1) {
    if (rows < lanes<V>) return load_part<split<V>>(p, rows);
  }
  return load_split<V>(p);
}
template <class V, class T> ZELK_INLINE void store_rows(T *p, split<V> x, int64_t rows) {
  if constexpr (lanes<V> != 1) {
    if (rows < lanes<V>) return store_part(p, x, rows);
  }
  store_split(p, x);
}

// Takes columns times their element of a row from c, `high` registers of rows at a time: rule(sum, element, column, r)
// for register r of them.
template <int high, class V, class T, class Rule>
static void minus_strip(int64_t rows, int64_t steps, const T *row, const T *l, int64_t lda, T *c, const Rule &rule) {
  constexpr int64_t count = lanes<V>;
  if (high > 1) rows = count;
  split<V> sum[high];
#pragma GCC unroll 4
  for (int r = 0; r < high; ++r) sum[r] = load_rows<V>(c + r * count, rows);
  for (int64_t s = 0; s < steps; ++s, row += lda, l += lda) {
    const split<V> element = spread_parts<V>(row);
#pragma GCC unroll 4
    for (int r = 0; r < high; ++r) rule(sum[r], element, load_rows<V>(l + r * count, rows), r);
  }
#pragma GCC unroll 4
  for (int r = 0; r < high; ++r) store_rows(c + r * count, sum[r], rows);
}
template <int high, class T, class Rule>
static void minus_columns(int64_t rows, int64_t steps, const T *row, const T *l, int64_t lda, T *c, const Rule &rule) {
  using V = reg<real_of<T>>;
  constexpr int64_t step = high * lanes<V>;
  if (steps == 0) return;
  for (; high == 1 ? rows > 0 : rows >= step; rows -= step, l += step, c += step)
    minus_strip<high, V>(rows, steps, row, l, lda, c, rule);
  if constexpr (high > 1) minus_columns<high / 2>(rows, steps, row, l, lda, c, rule);
}

// Not worth a register.
template <class T> static bool is_tiny(const square<T> &x) { return x.n < 8; }

template <class T> static void factor_small(const square<T> &x, bool upper, int64_t *info) {
  using enum imaginary;
  if (upper) {
    factor(
        x, true, info, [&](int64_t k) { return pivot_left<rounded>(x, k, x.at(0, k), 1); },
        [&](int64_t k) { minus_dots<rounded>(x, k, k + 1, x.n); });
  } else {
    const auto reduce = [&](int64_t k) { return pivot_left<apart, rounded>(x, k, x.at(k, 0), x.lda); };
    const auto rule = [](auto &sum, auto own, auto other, int) { subtract<apart>(sum, own, other); };
    const auto finish = [&](int64_t k) {
      for (int64_t i = k + 1; is_tiny(x) && i < x.n; ++i)
        minus_strip<1, real_of<T>>(1, k, x.at(k, 0), x.at(i, 0), x.lda, x.at(i, k), rule);
      if (!is_tiny(x)) minus_columns<4>(x.n - k - 1, k, x.at(k, 0), x.at(k + 1, 0), x.lda, x.at(k + 1, k), rule);
    };
    factor(x, false, info, reduce, finish);
  }
}

template <class T> static void factor_lower(const square<T> &x, int64_t *info) {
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
    const auto reduce_rows = [&]<class V>(V, int64_t i) {
      const auto own = [&](int64_t l) { return spread_parts<V>(x.at(k, l)); };
      const auto rows = [&](int64_t l) { return load_rows<V>(x.at(i, l), x.n - i); };
      store_rows(x.at(i, k), minus_in_turn<rounded>(k, rows(k), own, rows), x.n - i);
      return i + lanes<V>;
    };
    for (int64_t i = k + grouped; i < x.n;)
      i = is_tiny(x) ? reduce_rows(real_of<T>{}, i) : reduce_rows(reg<real_of<T>>{}, i);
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

template <class T> static void factor_upper(const square<T> &x, int64_t *info) {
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

ZELK_DEFINE_POTRF(zelk_complex_float, c)
ZELK_DEFINE_POTRF(zelk_complex_double, z)
