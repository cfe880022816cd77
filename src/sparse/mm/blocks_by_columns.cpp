// General BSR matrices times dense ones by columns. Where alpha enters and what is rounded depends on the size of the
// blocks, on the way they lie, and on an element's row.
#include "rounding/orders.h"
#include "sparse/blocks/small_complex.h"
#include "sparse/mm/blocks.h"
#include "sparse/mm/turned.h"

namespace zelk::ZELK_WIDTH {

// ---- what most have in common ----

// Sums begin with 0, alpha enters on the way, and beta comes last. `rows` is the height of the tile: rows behind the
// last four of a block are in lower ones.
template <class T, class N, int rows> struct ending_with_beta {
  N alpha, beta;
  bool reads_c;

  template <class Old> ZELK_INLINE N start(const Old &, int) const { return N{}; }
  template <class Old> ZELK_INLINE N finish(N sum, const Old &old, int) const {
    if (!reads_c) return sum;
    if constexpr (std::is_same_v<T, zelk_complex_double> && rows < 4)
      return add_half_whole<N>(sum, old(), beta);
    else
      return plain_step::add<N, false>(sum, beta, old());
  }
};

// Blocks of any size, one column after the other. They may be scaled: alpha is on them already.
template <class T, class N, int rows, bool scaled = false> struct by_single_columns : ending_with_beta<T, N, rows> {
  static constexpr taking products = taking::singly;
  static constexpr int run = 0;
  ZELK_INLINE void add(N &sum, N a, N x, int) const {
    if constexpr (!is_complex<T> && rows == 4)
      sum = fma(a, this->alpha * x, sum);
    else
      sum = plain_step::add<N, false>(sum, scaled ? a : times<N>(this->alpha, a), x);
  }
};

// ---- real numbers ----

// Blocks of 2 and 3 by rows: alpha meets the sum of a block's row.
template <class T, class N, int rows> struct by_real_rows : ending_with_beta<T, N, rows> {
  static constexpr taking products = taking::at_once;
  static constexpr int run = rows;
  template <class A, class X> ZELK_INLINE void add(N &sum, const A &a, const X &x, int r) const {
    const int first = rows == 2 ? 1 - r : 0, second = rows == 2 ? r : 1;
    N t = fma(a(second), x(second), a(first) * x(first));
    if constexpr (rows == 3) t = fma(a(2), x(2), t);
    sum = fma(this->alpha, t, sum);
  }
};

// Blocks of 2 and 3 by columns: one sum for the whole block row, which alpha meets at the end.
template <class T, class N, int rows> struct running_through {
  static constexpr taking products = taking::singly;
  static constexpr int run = rows;
  N alpha, beta;
  bool reads_c;

  template <class Old> ZELK_INLINE N start(const Old &, int) const { return N{}; }
  ZELK_INLINE void add(N &sum, N a, N x, int r) const {
    const bool rounded = lanes<N> == 1 && r == 2; // in a last column by itself
    sum = rounded ? sum + a * x : fma(a, x, sum);
  }
  template <class Old> ZELK_INLINE N finish(N sum, const Old &old, int r) const {
    if (!reads_c) return alpha * sum;
    return r == 2 ? fma(beta, old(), alpha * sum) : fma(alpha, sum, beta * old());
  }
};

// Other blocks by columns: each adds a sum of its own to beta·C. In the last row of an odd number all is rounded.
template <class T, class N, int rows> struct by_whole_blocks {
  static constexpr taking products = taking::apart;
  static constexpr int run = 0;
  N alpha, beta;
  bool reads_c;

  template <class Old> ZELK_INLINE N start(const Old &old, int) const { return reads_c ? beta * old() : N{}; }
  ZELK_INLINE N begin(int) const { return N{}; }
  ZELK_INLINE void add(N &own, N a, N x, int) const { own = rows == 1 ? own + a * x : fma(a, x, own); }
  ZELK_INLINE void join(N &sum, N own, int) const { sum = rows == 1 ? alpha * own + sum : fma(alpha, own, sum); }
  template <class Old> ZELK_INLINE N finish(N sum, const Old &, int) const { return sum; }
};

// ---- complex numbers ----

// Blocks of 2 and 3. The imaginary part has two kinds of products, and every row an order of its own.
template <class T, class N, int rows, bool blocks_by_columns> struct by_complex_rows : ending_with_beta<T, N, rows> {
  static constexpr taking products = taking::at_once;
  static constexpr int run = rows;
  using V = real_of<N>;

  template <class A, class X> ZELK_INLINE void add(N &sum, const A &a, const X &x, int r) const {
    V re[run], im[run], x_re[run], x_im[run];
    unrolled<run>([&]<int k>() __attribute__((always_inline)) {
      const N p = a(k), q = x(k);
      re[k] = p.re, im[k] = p.im, x_re[k] = q.re, x_im[k] = q.im;
    });
    const N t = {real_part(re, im, x_re, x_im, r),
                 r == 0 ? imaginary_part(im, x_re, re, x_im, r) : imaginary_part(re, x_im, im, x_re, r)};
    sum = {fma(t.re, this->alpha.re, sum.re - t.im * this->alpha.im),
           fma(t.re, this->alpha.im, sum.im + t.im * this->alpha.re)};
  }

private:
  static ZELK_INLINE V real_part(const V *re, const V *im, const V *x_re, const V *x_im, int r) {
    if constexpr (rows == 2) {
      return fma(re[0], x_re[0], -(im[0] * x_im[0])) + fma(re[1], x_re[1], -(im[1] * x_im[1]));
    } else {
      const V added = add_up<2>(no_sum<V>(), re, x_re), taken = add_up<2>(no_sum<V>(), im, x_im);
      if (r == 2) return fma(re[2], x_re[2], added) - fma(im[2], x_im[2], taken);
      const V last_added = re[2] * x_re[2], last_taken = im[2] * x_im[2];
      return r == 0 ? (added - taken) + (last_added - last_taken) : (added + last_added) - (taken + last_taken);
    }
  }
  // In row 0 the two kinds come exchanged.
  static ZELK_INLINE V imaginary_part(const V *p, const V *q, const V *s, const V *t, int r) {
    const V none = no_sum<V>();
    if (r == 2) return add_both<addition::back_and_forth, run>(none, p, q, s, t);
    if constexpr (rows == 3 && blocks_by_columns) {
      const V sum = fma(p[1], q[1], fma(p[0], q[0], s[0] * t[0])) + s[1] * t[1];
      return fma(s[2], t[2], fma(p[2], q[2], sum));
    } else {
      return add_both<addition::in_turn, run>(none, p, q, s, t);
    }
  }
};

// Other blocks by rows, with 32-bit indices: a row's terms are rounded, and meet in fours.
template <class T, class N, int rows, bool scaled = false> struct by_rounded_fours : ending_with_beta<T, N, rows> {
  static constexpr taking products = taking::at_once;
  static constexpr int run = 0;
  int64_t size;

  template <class A, class X> ZELK_INLINE void add(N &sum, const A &a, const X &x, int) const {
    const auto add_term = [&](N & to, int64_t k, bool) __attribute__((always_inline)) {
      to = plain_step::add<N, true>(to, scaled ? a(k) : times<N>(this->alpha, a(k)), x(k));
    };
    sum = sum_row<rounded_by_4>(0, size, one_at_a_time<N>(add_term), sum);
  }
};

// ---- the product ----

template <class Rules, int rows, int registers, bool partial, class N, class T, layout order>
__attribute__((noinline)) static void multiply_tile(const block_product<T, order> &p, scalars<T> by, int64_t i,
                                                    int64_t row, int64_t column, int64_t count) {
  Rules rules{};
  rules.alpha = spread<N>(by.alpha);
  rules.beta = spread<N>(by.beta);
  rules.reads_c = !is_zero(by.beta);
  if constexpr (requires { rules.size; }) rules.size = p.a.size;
  p.template multiply_tile<tile_shape{rows, registers, partial, Rules::products, Rules::run}, N>(i, row, column, count,
                                                                                                 rules);
}

// Blocks of `rows` rows, or of any number if that is 0.
template <template <class, class, int> class Rules, int rows, bool parts_last = false, class T, layout order>
static void multiply_tiles(int64_t start, int64_t end, const block_product<T, order> &p, scalars<T> by,
                           bool last_apart = false) {
  for (int64_t i = start; i < end; ++i) {
    const auto multiply = [&]<int registers, bool partial, class N>(N, int64_t column, int64_t count) {
      const auto multiply_rows = [&]<int some>(int64_t row) {
        multiply_tile<Rules<T, N, some>, some, registers, partial, N>(p, by, i, row, column, count);
      };
      if constexpr (rows == 0)
        each_rows(p.a.size, multiply_rows);
      else
        multiply_rows.template operator()<rows>(0);
    };
    p.template each_columns<registers_for<T>(rows > 0 ? rows : 4), parts_last>(multiply, last_apart);
  }
}

template <class T, class N, int rows> using by_scaled_columns = by_single_columns<T, N, rows, true>;
template <class T, class N, int rows> using by_scaled_fours = by_rounded_fours<T, N, rows, true>;

// The same with alpha on the blocks first, a block row at a time: to multiply them anew for all columns takes as long
// as the product.
template <template <class, class, int> class Rules, template <class, class, int> class Scaled, class T, layout order>
static void multiply_scaled(int64_t start, int64_t end, block_product<T, order> p, scalars<T> by) {
  const T *const values = p.a.values;
  const int64_t area = p.a.size * p.a.size;
  int64_t most = 0; // elements of a block row
  for (int64_t i = start; i < end; ++i) most = std::max(most, (p.a.end(i) - p.a.begin(i)) * area);
  const bool is_small = most < 16 || most * (end - start) < 256; // memory would take longer
  const work<T> scaled = is_small ? nullptr : obtain<T>(most);
  if (!scaled) return multiply_tiles<Rules, 0>(start, end, p, by);
  for (int64_t i = start; i < end; ++i) {
    const int64_t first = p.a.begin(i) * area;
    in_lanes<T>(0, p.a.end(i) * area - first, [&]<class N>(N, int64_t k) {
      zelk::store_lanes(scaled.get() + k, times<N>(spread<N>(by.alpha), zelk::load_lanes<N>(values + first + k)));
    });
    p.a.values = scaled.get() - first;
    multiply_tiles<Scaled, 0>(i, i + 1, p, by);
  }
}

template <class T, class N, int rows> using by_complex_block_rows = by_complex_rows<T, N, rows, false>;
template <class T, class N, int rows> using by_complex_block_columns = by_complex_rows<T, N, rows, true>;

template <class T, layout order>
static void multiply(int64_t start, int64_t end, const block_product<T, order> &p, scalars<T> by) {
  const int64_t size = p.a.size;
  if constexpr (is_complex<T>) {
    if (size == 2) return multiply_tiles<by_complex_block_rows, 2>(start, end, p, by);
    if (size == 3 && p.a.column_major) return multiply_tiles<by_complex_block_columns, 3>(start, end, p, by);
    if (size == 3) return multiply_tiles<by_complex_block_rows, 3>(start, end, p, by);
    if constexpr (!wide_index) {
      if (!p.a.column_major) return multiply_scaled<by_rounded_fours, by_scaled_fours>(start, end, p, by);
    }
    multiply_scaled<by_single_columns, by_scaled_columns>(start, end, p, by);
  } else if (p.a.column_major) {
    if (size == 2) return multiply_tiles<running_through, 2>(start, end, p, by);
    if (size == 3) return multiply_tiles<running_through, 3, !wide_index>(start, end, p, by, p.c.last % 4 == 1);
    multiply_tiles<by_whole_blocks, 0>(start, end, p, by);
  } else {
    if (size == 2) return multiply_tiles<by_real_rows, 2>(start, end, p, by);
    if (size == 3) return multiply_tiles<by_real_rows, 3>(start, end, p, by);
    multiply_tiles<by_single_columns, 0>(start, end, p, by);
  }
}

template <class T> void multiply_blocks_by_columns(int64_t start, int64_t end,
                                                   const block_product<T, layout::column_major> &p, scalars<T> by) {
  if constexpr (std::is_same_v<T, float>) { // the others fill registers quickly as they lie
    const auto by_rows = [&](const auto &b, const auto &c) {
      multiply(start, end, block_product<T, layout::row_major>{p.a, b, c}, by);
    };
    extent used = extent_of(p.a.columns - p.a.first_position, p.a.begins, p.a.ends, start, end);
    if (used.entries > 0) used.first -= p.a.first_column, used.last -= p.a.first_column;
    if (multiply_turned(start, end, p.a.size, used, p.b, p.c, !is_zero(by.beta), by_rows)) return;
  }
  multiply(start, end, p, by);
}

#define INSTANCE(T)                                                                                                    \
  template void multiply_blocks_by_columns(int64_t, int64_t, const block_product<T, layout::column_major> &,           \
                                           scalars<T>);
INSTANCE(float)
INSTANCE(double)
INSTANCE(zelk_complex_float)
INSTANCE(zelk_complex_double)

} // namespace zelk::ZELK_WIDTH
