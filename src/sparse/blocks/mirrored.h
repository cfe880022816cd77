// The diagonal blocks of symmetric and Hermitian matrices of which one triangle is stored: each entry off the diagonal
// counts twice, as it is and as its mirror image.
#pragma once

#include "sparse/blocks/job.h"

namespace zelk::ZELK_WIDTH {

// y[i] := y[i] + entry i · x, for i from begin to end - 1
template <class Step, bool rounded = false, class Entries, class T>
static ZELK_INLINE void add_entries(const Entries &entries, int64_t begin, int64_t end, T x, T *y) {
  plain_lines::each_width<T>(begin, end, [=]<class V>(V, int64_t i) {
    store(y + i, Step::template add<T, rounded>(load<V>(y + i), entries.template take<V>(i), broadcast_element<V>(x)));
  });
}

// Column k of a diagonal block, times x[k], onto y. The entries below the diagonal are those of one line of the stored
// triangle, the ones above it come from all lines before. Either may be conjugated.
template <bool above, bool below, class Above, class Below, class T>
static ZELK_INLINE void add_column(int64_t k, int64_t size, const Above &entries_above, const Below &entries_below,
                                   const T *diagonal, const T *x, T *y) {
  using E = element_register<T>;
  constexpr bool plain = !above && !below, hermitian = above != below, in_a_line = std::is_same_v<Below, in_a_row<T>>;
  // Plain real types sum up what a line gives to its own element, and add it last.
  constexpr bool sums_lines = plain && !is_complex<T>;
  using above_step = std::conditional_t<above, conjugated_step, plain_step>;
  using own_step = std::conditional_t<hermitian, plain_step, above_step>;
  using below_step =
      std::conditional_t<below, conjugated_step, std::conditional_t<above, whole_product_step, plain_step>>;

  const T x_k = load<T>(x + k);
  if constexpr (!sums_lines) add_entries<above_step>(entries_above, 0, k, x_k, y);

  E own = load<E>(y + k);
  if (!diagonal)
    own = own + load<E>(x + k);
  else if constexpr (hermitian && is_complex<T>) // the real part alone
    own = fma(real_parts(load<E>(diagonal)), load<E>(x + k), own);
  else
    own = own_step::template add<T, false>(own, load<E>(diagonal), load<E>(x + k));
  store(y + k, own);
  if (k + 1 == size) return;

  // Single precision rounds the products of long lines apart.
  if (std::is_same_v<T, float> && hermitian && above && in_a_line && size - 1 - k > 64)
    add_entries<below_step, true>(entries_below, k + 1, size, x_k, y);
  else
    add_entries<below_step>(entries_below, k + 1, size, x_k, y);

  if constexpr (sums_lines) {
    constexpr row_sum strided = sizeof(T) == 4 ? row_sum{{{16, 16, true}, {4, 4, true}}, rounded_rest} : rounded_by_4;
    constexpr row_sum order = in_a_line ? by_quarters<T> : strided;
    store(y + k, load<T>(y + k) + sum_row<order>(k + 1, size, products_of(entries_below, in_a_row<T>{x})));
  }
}

template <bool above, bool below, class T>
static void add_columns(const block_mv_job<T> &job, const T *block, const T *x, T *y) {
  const int64_t size = job.a.size;
  const bool lines_are_rows = (job.me.side == mv_side::lower) == job.a.column_major, unit = job.me.unit;
  for (int64_t k = 0; k < size; ++k) {
    const in_a_row<T> line{block + k * size};
    const at_steps<T> across{block + k, size};
    const T *const diagonal = unit ? nullptr : block + k * size + k;
    if (lines_are_rows)
      add_column<above, below>(k, size, across, line, diagonal, x, y);
    else
      add_column<above, below>(k, size, line, across, diagonal, x, y);
  }
}

// y := y + S·x for a diagonal block S of which one triangle is stored.
template <class T>
static ZELK_INLINE void add_mirrored_triangle(const block_mv_job<T> &job, const T *block, const T *x, T *y) {
  // Below the diagonal a lower triangle counts as it is stored, an upper one as its mirror image.
  const mv_case me = job.me;
  const bool lower = me.side == mv_side::lower;
  const bool above = lower ? me.conj_spread : me.conj_own, below = lower ? me.conj_own : me.conj_spread;
  constexpr bool differs = !std::is_same_v<T, double>; // where a conjugated element is rounded in another way
  if (differs && above && below) return add_columns<differs, differs>(job, block, x, y);
  if (differs && above) return add_columns<differs, false>(job, block, x, y);
  if (differs && below) return add_columns<false, differs>(job, block, x, y);
  add_columns<false, false>(job, block, x, y);
}

} // namespace zelk::ZELK_WIDTH
