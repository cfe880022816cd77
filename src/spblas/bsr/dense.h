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

// How a term joins C: all products fused, or half of them, with the entry rounded as well; or it is taken away. Eight
// real ones may meet before they join it.
enum class term { fused, half_fused, taken, in_eights };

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
template <class N, term how, bool conjugates> struct term_rules {
  N alpha;
  template <class Old> ZELK_INLINE N start(const Old &old, int) const { return old(); }
  ZELK_INLINE void add(N &sum, N a, N x, int) const {
    sum = add_term(how, sum, coefficient(alpha, a, conjugates, how == term::half_fused), x);
  }
  template <class Old> ZELK_INLINE N finish(N sum, const Old &, int) const { return sum; }
};

template <term how, bool conjugates, class T> ZELK_INLINE auto rules_of_terms(T alpha) {
  return [=]<class N>(N) { return term_rules<N, how, conjugates>{spread<N>(alpha)}; };
}

// Some columns of whole block row i. `size` is that of the blocks, or 0 for any.
template <int size, taking products, int registers, bool partial, class N, class T, layout order, class Rules>
ZELK_INLINE void add_tiles(const block_product<T, order> &p, int64_t i, int64_t column, int64_t count,
                           const Rules &rules) {
  const auto add = [&]<int rows>(int64_t row) __attribute__((always_inline)) {
    p.template multiply_tile<tile_shape{rows, registers, partial, products, size}, N>(i, row, column, count, rules);
  };
  constexpr int rows = std::min(size, 4);
  if constexpr (rows > 0)
    for (int row = 0; row < size; row += rows) add.template operator()<rows>(row);
  else
    each_rows(p.a.size, add);
}

// Adds the blocks `begin` to `end` - 1 of block row i times B to that row of C. Or, if they are transposed, each of
// them times row i of B to the rows of C that its column names. rules(N{}) gives the rules for numbers N.
template <int size, bool transposes, taking products, class T, layout order, class Rules>
__attribute__((noinline)) static void add_by_rules(block_product<T, order> p, int64_t i, int64_t begin, int64_t end,
                                                   const Rules &rules) {
  static constexpr unaligned<index_t> none{0}, single{1};
  const unaligned<index_t> bounds[2] = {{index_t(begin)}, {index_t(end)}};
  if (size > 0) p.a.size = size;
  p.a.column_major = p.a.column_major != transposes;
  p.a.first_position = 0;
  p.template each_columns<2 / parts<T>>([&]<int registers, bool partial, class N>(N, int64_t column, int64_t count) {
    block_product<T, order> some = p;
    const auto add = [&] { add_tiles<size, products, registers, partial, N>(some, 0, column, count, rules(N{})); };
    const int64_t own = i * p.a.size;
    if constexpr (!transposes && size > 0) {
      some.a.begins = bounds, some.a.ends = bounds + 1;
      some.c.at = p.c.element(own, 0);
      add();
    } else { // block by block: the few rows that a size leaves over would have to wait for themselves
      some.a.begins = &none, some.a.ends = &single, some.a.columns = &none;
      some.a.first_column = 0;
      for (int64_t q = begin; q < end; ++q) {
        const int64_t other = p.a.column(q) * p.a.size;
        some.a.values = p.a.block(q);
        some.b.at = p.b.element(transposes ? own : other, 0);
        some.c.at = p.c.element(transposes ? other : own, 0);
        add();
      }
    }
  });
}

// The same for terms: dense.cpp has those in use.
template <term how, bool conjugates, class T, layout order>
void add_blocks(const block_product<T, order> &p, T alpha, bool transposes, int64_t i, int64_t begin, int64_t end);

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
