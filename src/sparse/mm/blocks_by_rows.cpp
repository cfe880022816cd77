// General BSR matrices times dense ones by rows. A block's columns are taken in runs, whose products add up before
// alpha meets them.
#include "sparse/mm/blocks.h"

namespace zelk::ZELK_WIDTH {

// Longer runs of real numbers: column after column, for all rows of a tile.
template <class N> struct rules_for_runs {
  static constexpr taking products = taking::apart;
  N alpha, beta;
  bool reads_c;

  template <class Old> ZELK_INLINE N start(const Old &, int) const { return N{}; }
  // With +0.0 a first product of -0.0 would become +0.0; -0.0 leaves each product as it is.
  ZELK_INLINE N begin(int) const { return broadcast<N>(lane_type<N>(-0.0)); } // the first product is rounded
  ZELK_INLINE void add(N &own, N a, N x, int) const { own = fma(a, x, own); }
  ZELK_INLINE void join(N &sum, N own, int) const { sum = fma(own, alpha, sum); }
  // The sum has alpha in it already. When beta is 0, old() isn't called, so a NaN in C can't reach
  // the result.
  template <class Old> ZELK_INLINE N finish(N sum, const Old &old, int) const {
    return reads_c ? fma(beta, old(), sum) : sum;
  }
};

// All others. The last column of single complex matrices may add products as a whole.
template <class T, class N, int run, bool whole> struct rules_by_rows {
  static constexpr taking products = taking::at_once;
  N alpha, beta;
  bool reads_c;

  static ZELK_INLINE N add_one(N sum, N a, N b) {
    return whole ? add_whole_product<N>(sum, a, b) : add_half_fused<N>(sum, a, b);
  }

  template <class Old> ZELK_INLINE N start(const Old &, int) const { return N{}; }
  template <class A, class X> ZELK_INLINE void add(N &sum, const A &a, const X &x, int) const {
    // Real runs here have 1 or 2 columns, as multiply_tile gives longer ones to rules_for_runs.
    if constexpr (is_complex<T> && run == 8) {
      add_eight(sum, a, x);
    } else {
      // A run of 2 begins with its second product and then adds the first; longer runs go upwards
      // from 0. The order decides how the sum rounds.
      constexpr int first = run == 2 ? 1 : 0;
      N t = times<N>(a(first), x(first));
      unrolled<run>([&]<int k>() __attribute__((always_inline)) {
        if constexpr (k != first) t = add_one(t, a(k), x(k));
      });
      // Alpha meets the finished sum of the run once, not each product.
      sum = add_one(sum, t, alpha);
    }
  }
  template <class Old> ZELK_INLINE N finish(N sum, const Old &old, int) const {
    return reads_c ? plain_step::add<N, false>(sum, beta, old()) : sum;
  }

private:
  // Complex products, all fused. Zeros keep their signs if the sums begin with -0.
  template <class A, class X> ZELK_INLINE void add_eight(N &sum, const A &a, const X &x) const {
    using V = real_of<N>;
    const V none = broadcast<V>(lane_type<V>(-0.0));
    V taken = none, im = none;
    unrolled<8>([&]<int k>() __attribute__((always_inline)) {
      const N p = a(k), q = x(k);
      // The last step also flips the sign: if each product of imaginary parts is 1, seven steps
      // give 7 and the eighth gives -1 - 7 = -8. The real products below can then simply be added.
      if constexpr (k < 7)
        taken = fma(p.im, q.im, taken);
      else
        taken = fma(-p.im, q.im, -taken);
      im = fma(p.re, q.im, fma(p.im, q.re, im));
    });
    V t = taken;
    unrolled<8>([&]<int k>() __attribute__((always_inline)) { t = fma(a(k).re, x(k).re, t); });
    // Adds (t + i·im)·alpha. With t = 8, im = 2, alpha = 1 + 3i and a sum of 0, the parts are 8 -
    // 6 = 2 and 24 + 2 = 26.
    sum = {fma(t, alpha.re, -fma(im, alpha.im, -sum.re)), fma(t, alpha.im, fma(im, alpha.re, sum.im))};
  }
};

template <class T, class N, int rows, int registers, int run, bool partial>
__attribute__((noinline)) static void multiply_tile(const block_product<T, layout::row_major> &p, scalars<T> by,
                                                    int64_t i, int64_t row, int64_t column, int64_t count) {
  using rules_of =
      std::conditional_t<!is_complex<T> && (run > 2), rules_for_runs<N>, rules_by_rows<T, N, run, lanes<N> == 1>>;
  // Filled by position, so both kinds of rules must keep alpha, beta and reads_c in this order.
  const rules_of rules{spread<N>(by.alpha), spread<N>(by.beta), !is_zero(by.beta)};
  p.template multiply_tile<tile_shape{rows, registers, partial, rules_of::products, run}, N>(i, row, column, count,
                                                                                             rules);
}

// Block rows whose blocks are taken in tiles of so many rows, and in runs of so many columns.
template <int rows, int run, class T> static void multiply_tiles(int64_t start, int64_t end,
                                                                 const block_product<T, layout::row_major> &p,
                                                                 scalars<T> by, bool last_apart) {
  for (int64_t i = start; i < end; ++i) {
    const auto multiply = [&]<int registers, bool partial, class N>(N, int64_t column, int64_t count) {
      // With rows at 0, each_rows picks the heights for any block size. A fixed height must divide
      // the size, or the last tile would reach past the block: 16 in fours gives rows 0, 4, 8 and
      // 12.
      if constexpr (rows == 0)
        each_rows(p.a.size, [&]<int some>(int64_t row) {
          multiply_tile<T, N, some, registers, run, partial>(p, by, i, row, column, count);
        });
      else
        for (int64_t row = 0; row < p.a.size; row += rows)
          multiply_tile<T, N, rows, registers, run, partial>(p, by, i, row, column, count);
    };
    // Without a fixed height, registers are chosen as for tiles of 4 rows.
    p.template each_columns<registers_for<T>(rows > 0 ? rows : 4), std::is_same_v<T, zelk_complex_float> && run != 8>(
        multiply, last_apart);
  }
}

template <class T>
void multiply_blocks_by_rows(int64_t start, int64_t end, const block_product<T, layout::row_major> &p, scalars<T> by) {
  const int64_t n = p.c.last, size = p.a.size;
  // The flag is set when one column is left behind the fours, as with n = 5 or 9.
  if (size == 2) return multiply_tiles<2, 2>(start, end, p, by, n % 4 == 1);
  if (size == 3) return multiply_tiles<3, 3>(start, end, p, by, n % 4 == 1);
  if (size == 4) return multiply_tiles<4, 4>(start, end, p, by, n % 4 == 1);
  // Blocks of 8 or 16 stored by columns skip these long runs and end up in the general case below.
  if (!p.a.column_major) {
    // For float a row of 16 is one run and meets alpha once; other types take it as two runs of 8.
    if constexpr (std::is_same_v<T, float>) {
      if (size == 16) return multiply_tiles<4, 16>(start, end, p, by, false);
    }
    if (size == 8 || size == 16) return multiply_tiles<4, 8>(start, end, p, by, false);
  }
  // Any other size, such as 1, 5 or 7, goes one column at a time, so alpha meets every single
  // product.
  multiply_tiles<0, 1>(start, end, p, by, n % 2 == 1);
}

#define INSTANCE(T)                                                                                                    \
  template void multiply_blocks_by_rows(int64_t, int64_t, const block_product<T, layout::row_major> &, scalars<T>);
INSTANCE(float)
INSTANCE(double)
INSTANCE(zelk_complex_float)
INSTANCE(zelk_complex_double)

} // namespace zelk::ZELK_WIDTH
