// Products of blocks with several dense columns. Every element of C takes term after term: alpha times an entry, times
// an element of B.
#pragma once

#include "rounding/steps.h"
#include "spblas/bsr/walk.h"
#include "storage/block_tiles.h"

namespace zelk::ZELK_WIDTH {

// A kernel's arguments as they come: those that a kind doesn't need may point nowhere.
template <class T> struct dense_arguments {
  const index_t *m, *n, *lb;
  const T *alpha, *val;
  const index_t *indx, *pntrb, *pntre;
  const T *b;
  const index_t *ldb;
  T *c;
  const index_t *ldc, *shift;

  // Base 0 has row-major matrices, base 1 column-major ones. A single column is contiguous, whatever ldb and ldc are.
  // The arrays of A may not be there.
  template <int base> static constexpr layout order = base ? layout::column_major : layout::row_major;
  template <int base> block_product<T, order<base>> product(int64_t columns, bool has_matrix = true) const {
    const int64_t b_ld = columns == 1 ? 1 : int64_t(*ldb), c_ld = columns == 1 ? 1 : int64_t(*ldc);
    block_matrix<T> a{};
    a.size = *lb;
    if (has_matrix) a = classic_blocks(val, indx, pntrb, pntre, *lb, base, *shift);
    return {a, {b, b_ld}, {c, c_ld, 0, columns}};
  }
};

template <class T, int base> using product_of_base = block_product<T, dense_arguments<T>::template order<base>>;

// How a term joins C: all products fused, or half of them, with the entry rounded as well; or it is taken away.
enum class term { fused, half_fused, taken };

template <class N> ZELK_INLINE N add_term(term how, N sum, N t, N x) {
  if constexpr (!is_complex<N>)
    return how == term::taken ? fma(-t, x, sum) : fma(t, x, sum);
  else if (how == term::taken)
    return {fma(x.im, t.im, -fma(t.re, x.re, -sum.re)), sum.im + fma(-t.re, x.im, -(x.re * t.im))};
  else
    return how == term::fused ? plain_step::add<N, false>(sum, t, x) : add_half_fused(sum, x, t);
}

// alpha times an entry, with all products rounded if asked.
template <class N> ZELK_INLINE N coefficient(N alpha, N a, bool conjugates, bool rounds) {
  if constexpr (!is_complex<N>)
    return alpha * a;
  else if (rounds)
    return rounded_product(conjugates ? conjugate(a) : a, alpha);
  else
    return conjugates ? crossed(conjugate(a), alpha) : times(alpha, a);
}

// y := y + factor·x for `count` elements of one column. The last count mod 4 may be half fused.
template <class T> static void add_scaled(T factor, int64_t count, const T *x, T *y, term last = term::fused) {
  const int64_t straight = last == term::fused ? count : count / 4 * 4;
  const auto add = [=](term how) {
    return [=]<class N>(N, int64_t i) {
      zelk::store_lanes(y + i,
                        add_term(how, zelk::load_lanes<N>(y + i), spread<N>(factor), zelk::load_lanes<N>(x + i)));
    };
  };
  in_lanes<T, 16 / sizeof(real_of<T>)>(0, straight, add(term::fused));
  in_lanes<T, 16 / sizeof(real_of<T>)>(straight, count, add(last));
}

// For tiles: see storage/block_tiles.h.
template <class T, class N, term how, bool conjugates> struct term_rules {
  N alpha;
  template <class Old> ZELK_INLINE N start(const Old &old, int) const { return old(); }
  ZELK_INLINE void add(N &sum, N a, N x, int) const {
    sum = add_term(how, sum, coefficient(alpha, a, conjugates, how == term::half_fused), x);
  }
  template <class Old> ZELK_INLINE N finish(N sum, const Old &, int) const { return sum; }
};

// Whole block row i, all columns. rules(N{}) gives the rules for numbers N.
template <taking products = taking::singly, class T, layout order, class Rules>
static void add_block_row(const block_product<T, order> &p, int64_t i, const Rules &rules) {
  const auto add = [&]<int registers, bool partial, class N>(N, int64_t column, int64_t count) {
    each_rows(p.a.size, [&]<int rows>(int64_t row) {
      p.template multiply_tile<tile_shape{rows, registers, partial, products}, N>(i, row, column, count, rules(N{}));
    });
  };
  p.template each_columns<2 / parts<T>>(add);
}
template <term how, bool conjugates, class T> ZELK_INLINE auto rules_of_terms(T alpha) {
  return [=]<class N>(N) { return term_rules<T, N, how, conjugates>{spread<N>(alpha)}; };
}

// One block, or its transpose, times the rows of B from `from` on, onto those of C from `to` on.
template <class T, layout order> static block_product<T, order>
single_block(const block_product<T, order> &p, const T *block, bool transposes, int64_t from, int64_t to) {
  static constexpr unaligned<index_t> zero{0}, one{1};
  return {{block, &zero, &zero, &one, 0, 0, p.a.size, p.a.column_major != transposes},
          {p.b.element(from, 0), p.b.ld},
          {p.c.element(to, 0), p.c.ld, p.c.first, p.c.last}};
}
// dense.cpp has those in use: row-major matrices fuse their terms, column-major ones half of them.
template <term how, bool conjugates, class T, layout order>
void add_block(const block_product<T, order> &p, T alpha, const T *block, bool transposes, int64_t from, int64_t to);

// Row `to` of C takes `factor` times row `from` of B.
template <class T, layout order>
static void add_row(const block_product<T, order> &p, term how, T factor, int64_t from, int64_t to) {
  const auto add = [&]<class N>(N, int64_t j) {
    T *const c = p.c.element(to, j);
    const N x = zelk::load_lanes<N>(p.b.element(from, j));
    zelk::store_lanes(c, add_term(how, zelk::load_lanes<N>(c), spread<N>(factor), x));
  };
  if constexpr (order == layout::row_major)
    in_lanes<T, 16 / sizeof(real_of<T>)>(p.c.first, p.c.last, add);
  else
    for (int64_t j = p.c.first; j < p.c.last; ++j) add(lane_number<T>{}, j);
}

} // namespace zelk::ZELK_WIDTH

// A kernel's arguments, for its definition.
#define ZELK_DENSE_ARGUMENTS                                                                                           \
  { m, n, lb, alpha, val, indx, pntrb, pntre, b, ldb, c, ldc, shift }
