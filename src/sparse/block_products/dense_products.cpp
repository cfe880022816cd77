// Products of two blocks for dense results. The sums of eight neighbouring columns follow another order than those of
// single ones.
#include "simd/unrolled.h"
#include "sparse/block_products/dense.h"
#include "sparse/block_products/sums.h"

namespace zelk {

// Rounded products, the last of which is fused.
struct rounded_but_last {
  using step = plain_step;
  // Zero stands for a size known only at run time; add_columns() then takes it from `how`.
  static constexpr int fixed = 0;
  template <class Terms> static ZELK_INLINE typename Terms::S sum(int64_t size, const Terms &terms) {
    // add_product() takes this order for odd sizes from 9 on. At size 9, products 0 to 7 are
    // summed first, and product 8 is added by itself.
    auto sum = sum_row<rounded_one_by_one>(0, size - 1, terms);
    terms.template add<false>(sum, size - 1);
    return sum;
  }
};

// Below eight, real products are all rest.
template <int size> struct fused_last_first {
  using step = plain_step;
  static constexpr int fixed = size;
  template <class Terms> static ZELK_INLINE typename Terms::S sum(int64_t, const Terms &terms) {
    typename Terms::S sum{};
#pragma GCC unroll 8
    // From the last product down to the first: at size 5 the order is 4, 3, 2, 1, 0. Rounding
    // depends on it, so the loop can't be turned round.
    for (int m = size - 1; m >= 0; --m) terms.template add<false>(sum, m);
    return sum;
  }
};

// Complex products in fours, and the rest one by one, the last one first.
template <bool grouped, bool half_fused, int fixed_size = 0> struct complex_fours {
  using step = plain_step;
  static constexpr int fixed = fixed_size;

  // Adds four complex products to s. In both forms the real products are fused onto the running
  // sum one by one, while the products of two imaginary parts make a sum of their own, which is
  // subtracted at the end.
  template <class N> static ZELK_INLINE N add_four(N s, const N *a, const N *b) {
    auto re = s.re;
#pragma GCC unroll 4
    for (int j = 0; j < 4; ++j) re = fma(a[j].re, b[j].re, re);
    if constexpr (grouped) {
      // Product 1 is the one that starts the sum apart; 0 and 2 are fused onto it, and 3 is fused
      // with both signs turned, so that adding the result subtracts all four.
      const auto other = fma(a[2].im, b[2].im, fma(a[0].im, b[0].im, a[1].im * b[1].im));
      auto im = s.im;
#pragma GCC unroll 4
      for (int j = 0; j < 4; ++j) im = (im + a[j].im * b[j].re) + a[j].re * b[j].im;
      return {re + fma(-a[3].im, b[3].im, -other), im};
    } else {
      // Here the sum apart runs in turn from 0 to 3. The imaginary part is gathered from two
      // sides: `inner` holds products 1 and 2, `outer` one half each of products 0 and 3, and the
      // last line brings in the two halves left over.
      const auto other = fma(a[3].im, b[3].im, fma(a[2].im, b[2].im, fma(a[1].im, b[1].im, a[0].im * b[0].im)));
      const auto inner = (a[1].im * b[1].re + a[2].im * b[2].re) + (a[1].re * b[1].im + a[2].re * b[2].im);
      const auto outer = fma(a[0].re, b[0].im, a[3].im * b[3].re);
      return {re - other, ((s.im + a[3].re * b[3].im) + outer) + fma(a[0].im, b[0].re, inner)};
    }
  }

  template <class Terms> static ZELK_INLINE typename Terms::S sum(int64_t size, const Terms &terms) {
    // A fixed size replaces the argument, so the compiler knows the number of rounds. At 4 the
    // second loop has nothing to do.
    if (fixed) size = fixed;
    typename Terms::S sum{};
    int64_t m = 0;
    for (; m + 4 <= size; m += 4)
      terms.each_four(
          sum, m,
          [](auto s, const auto *a, const auto *b) __attribute__((always_inline)) { return add_four(s, a, b); });
    // At size 7 the four takes products 0 to 3, and then come 6, 5 and 4. B's factor stands before
    // A's in add_half_fused(), as in add_small(); the two don't play the same part there.
    for (int64_t k = size - 1; k >= m; --k) {
      if constexpr (half_fused)
        terms.each(
            sum, k, [](auto s, auto a, auto b) __attribute__((always_inline)) { return add_half_fused(s, b, a); });
      else
        terms.template add<false>(sum, k);
    }
    return sum;
  }
};

// c + sum * alpha. Real numbers take one fused step. Grouped complex ones finish the real part of
// the product before c is added, but fuse the imaginary part onto c.
template <bool grouped, class N> static ZELK_INLINE N add_scaled(N c, N sum, N alpha) {
  if constexpr (!is_complex<N>)
    return fma(alpha, sum, c);
  else if constexpr (grouped)
    return {c.re + fma(sum.re, alpha.re, -(sum.im * alpha.im)), fma(sum.re, alpha.im, fma(sum.im, alpha.re, c.im))};
  else
    return add_whole_product(c, sum, alpha);
}

// Small blocks, element by element: all their products are rest, wherever they lie.
template <class T, int size, bool grouped>
static void add_small(const T *a, const T *b, const dense_place<T> &c, T alpha, const dense_case &how) {
  constexpr bool half_fused = is_complex<T> && !is_single<T> && !grouped;
  // Element (row, m) of A lies at row * down + m * along. For size 3, element (2, 1) is number 5
  // by columns and 7 by rows.
  const int64_t down = how.a_by_columns ? 1 : size, along = how.a_by_columns ? size : 1;
  const int64_t b_down = how.b_by_columns ? 1 : size, b_along = how.b_by_columns ? size : 1;
  // Each column of B is loaded once and serves all rows of A.
  unrolled<size>([&]<int column>() __attribute__((always_inline)) {
    T x[size];
    unrolled<size>([&]<int m>() __attribute__((always_inline)) { x[m] = load<T>(b + m * b_down + column * b_along); });
    unrolled<size>([&]<int row>() __attribute__((always_inline)) {
      T sum{};
      unrolled<size>([&]<int k>() __attribute__((always_inline)) {
        // The last product comes first, as in fused_last_first and in the rest of complex_fours.
        constexpr int m = size - 1 - k;
        const T factor = load<T>(a + row * down + m * along);
        sum = half_fused ? add_half_fused(sum, x[m], factor) : plain_step::add<T, false>(sum, factor, x[m]);
      });
      T *const to = c.at + (c.by_columns ? column * c.ld + row : row * c.ld + column);
      store(to, add_scaled<grouped>(load<T>(to), sum, alpha));
    });
  });
}

// Columns `first` to end - 1 of the product.
template <class Order, bool grouped, int together, class T>
static void add_columns(const T *a, const T *b, const dense_place<T> &c, T alpha, const dense_case &how, int64_t first,
                        int64_t end) {
  // An empty range is common: add_product() splits size 7 into no eights and 7 single columns, and
  // size 16 into eights alone.
  if (first == end) return;
  const int64_t size = Order::fixed ? Order::fixed : how.size;
  // The numbers of a line lie in a row, or one in each row; the lanes side by side, or across.
  const bool in_a_row = c.by_columns ? how.b_by_columns : !how.a_by_columns;
  // With C by columns, a line is a column of B and the lanes are rows of A. With C by rows, a line
  // is a row of A and the lanes are columns of B. So the two blocks change places in `factors`.
  const bool across = c.by_columns ? !how.a_by_columns : how.b_by_columns;
  line_factors<T> factors{c.by_columns ? b : a, in_a_row ? size : 1, in_a_row ? 1 : size, c.by_columns ? a : b, size};
  // The range counts columns of the product. They are lines if C lies by columns and lanes if it
  // lies by rows; the other direction is always taken whole.
  const int64_t first_line = c.by_columns ? first : 0, end_line = c.by_columns ? end : size;
  const int64_t first_lane = c.by_columns ? 0 : first, end_lane = c.by_columns ? size : end;
  const auto run = [&]<bool turned>(const line_factors<T> &f, int64_t begin, int64_t stop) {
    sum_lines<Order, turned, together>(
        f, line_results<T>{c.at, c.ld}, size, first_line, end_line, begin,
        stop, [=]<class N>(const T *old, N sum) __attribute__((always_inline)) {
          return add_scaled<grouped>(load_lanes<N>(old), sum, spread<N>(alpha));
        });
  };
  // With C by columns, B is handed over where A stands otherwise. Complex sums treat their two
  // factors differently, so `turned` has to tell sum_lines(). A real product is the same either
  // way round.
  const auto run_all = [&](const line_factors<T> &f, int64_t begin, int64_t stop) __attribute__((always_inline)) {
    if (is_complex<T> && c.by_columns)
      run.template operator()<is_complex<T>>(f, begin, stop);
    else
      run.template operator()<false>(f, begin, stop);
  };
  // These lanes don't lie side by side, so the factors and ranges for run_all() come from
  // turned_runs(). The shift below is only for lanes that do.
  if (across) return turned_runs(factors, size, first_lane, end_lane, run_all);
  // The factors start at the first lane wanted, while the range still counts lanes from the
  // block's edge. With C by columns this adds 0.
  factors.rows += first_lane;
  run_all(factors, first_lane, end_lane);
}

template <class T, bool grouped>
static void add_product(const T *a, const T *b, const dense_place<T> &c, T alpha, const dense_case &how) {
  // The columns in whole eights: 16 of 21, and none below size 8 or where `eights` is off.
  const int64_t size = how.size, eights = how.eights ? size / 8 * 8 : 0;
  if (size == 2) return add_small<T, 2, grouped>(a, b, c, alpha, how);
  if (size == 3) return add_small<T, 3, grouped>(a, b, c, alpha, how);
  const auto add = [&]<class Order, int together>(int64_t first, int64_t end) {
    add_columns<Order, grouped, together>(a, b, c, alpha, how, first, end);
  };
  if constexpr (is_complex<T>) {
    // The same condition as in add_small(), so that double complex blocks outside groups take
    // their rest alike at every size.
    constexpr bool half_fused = !grouped && !is_single<T>;
    if (size == 4) return add.template operator()<complex_fours<grouped, half_fused, 4>, 2>(0, 4);
    // Without `eights` the first range is empty, and complex_fours takes all columns.
    add.template operator()<summed<one_by_one>, 2>(0, eights);
    add.template operator()<complex_fours<grouped, half_fused>, 1>(eights, size);
  } else if (size == 4) {
    add.template operator()<fused_last_first<4>, 4>(0, 4);
  } else if (size == 5) {
    add.template operator()<fused_last_first<5>, 4>(0, 5);
  } else if (size == 6) {
    add.template operator()<fused_last_first<6>, 3>(0, 6);
  } else {
    // Real blocks of size 1, 7 and above get here. The order of the eights hangs on the group, the
    // layouts and, for double, on whether the size is odd; the columns behind them choose anew
    // below.
    if (grouped || (c.by_columns && how.b_by_columns))
      add.template operator()<summed<one_by_one>, 4>(0, eights);
    else if (!is_single<T> && !how.b_by_columns && size % 2)
      add.template operator()<rounded_but_last, 4>(0, eights);
    else
      add.template operator()<summed<rounded_one_by_one>, 4>(0, eights);
    if (grouped || (how.a_by_columns && !how.b_by_columns))
      add.template operator()<summed<running_eights>, 4>(eights, size);
    else
      add.template operator()<folded_eights<>, 4>(eights, size);
  }
}

// Turns the flag into a template argument, so that the order of a sum is settled before its loops
// run.
template <class T>
void add_block_product(const T *a, const T *b, const dense_place<T> &c, T alpha, const dense_case &how) {
  (how.grouped ? add_product<T, true> : add_product<T, false>)(a, b, c, alpha, how);
}
// The template's body stands only in this source, so each element type that callers link against
// has to be named here.
template void add_block_product(const float *, const float *, const dense_place<float> &, float, const dense_case &);
template void add_block_product(const double *, const double *, const dense_place<double> &, double,
                                const dense_case &);
template void add_block_product(const zelk_complex_float *, const zelk_complex_float *,
                                const dense_place<zelk_complex_float> &, zelk_complex_float, const dense_case &);
template void add_block_product(const zelk_complex_double *, const zelk_complex_double *,
                                const dense_place<zelk_complex_double> &, zelk_complex_double, const dense_case &);

} // namespace zelk
