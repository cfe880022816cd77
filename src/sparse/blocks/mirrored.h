// One triangle of a symmetric or Hermitian matrix: each entry off the diagonal counts twice, as it is and as its mirror
// image.
#pragma once

#include "sparse/blocks/job.h"
#include "storage/block_sums.h"

namespace zelk::ZELK_WIDTH {

// Adds x·a, a complex product as a whole.
struct whole_product_step {
  template <class T, bool rounded, class V> static ZELK_INLINE V add(V sum, V a, V x) {
    if constexpr (is_complex<T>)
      return add_whole_product<T>(sum, x, a);
    else
      return plain_step::add<T, rounded>(sum, a, x);
  }
};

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

// y := y + S·x for a diagonal block S of which one triangle is stored.
template <bool above, bool below, class T>
static void add_diagonal_block(const T *block, int64_t size, bool lines_are_rows, bool unit, const T *x, T *y) {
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

// Only plain lines have sums in registers.
template <class Lines, int small, class T> using mirrored_sums =
    block_sums<Lines, T, std::is_same_v<Lines, plain_lines> ? small : 0>;

// Blocks add to the elements of their row by `Own` lines, and to those of their column by `Mirror` lines.
template <class Own, class Mirror, int small, class T>
static sparse_status mirror_rows(const block_mv_job<T> &job, bool above, bool below) {
  auto *add_diagonal = add_diagonal_block<false, false, T>;
  if constexpr (!std::is_same_v<T, double>) {
    if (above && below)
      add_diagonal = add_diagonal_block<true, true, T>;
    else if (above)
      add_diagonal = add_diagonal_block<true, false, T>;
    else if (below)
      add_diagonal = add_diagonal_block<false, true, T>;
  }
  block_matrix<T> a = job.a;
  if (small) a.size = small;
  const int64_t size = a.size;
  const bool lines_are_rows = (job.me.side == mv_side::lower) == a.column_major;
  for (int64_t i = job.begin; i < job.end; ++i) {
    const T *const own_x = job.x + i * size;
    T *const own_y = job.y + i * size;
    mirrored_sums<Own, small, T> row;
    row.take(own_y);
    const auto in_memory = [&](const auto &work) {
      row.put(own_y);
      work();
      row.take(own_y);
    };
    walk_row(
        job, a, i,
        [&](const T *block, int64_t column) {
          row.add(!a.column_major, size, block, job.x + column * size);
          mirrored_sums<Mirror, small, T> sums;
          sums.take(job.y + column * size);
          sums.add(a.column_major, size, block, own_x);
          sums.put(job.y + column * size);
        },
        [&](const T *block) {
          in_memory([&] { add_diagonal(block, size, lines_are_rows, job.me.unit, own_x, own_y); });
        },
        [&] { in_memory([&] { add_vector(size, own_x, own_y); }); });
    row.put(own_y);
  }
  return sparse_success;
}

template <int small, class T> static sparse_status mirror_rows(const block_mv_job<T> &job) {
  const mv_case me = job.me;
  // Below the diagonal a lower triangle counts as it is stored, an upper one as its mirror image.
  const bool lower = me.side == mv_side::lower;
  const bool above = lower ? me.conj_spread : me.conj_own, below = lower ? me.conj_own : me.conj_spread;
  if (me.conj_own && me.conj_spread)
    return mirror_rows<conjugated_single_lines, conjugated_lines, 0>(job, above, below);
  if (me.conj_own) return mirror_rows<conjugated_single_lines, plain_lines, small>(job, above, below);
  // Doubles of a Hermitian matrix take the short forms of plain dot products here, with 32-bit indices.
  const bool short_forms = !wide_index && std::is_same_v<T, double> && job.a.size <= 6;
  if (me.conj_spread && !short_forms) return mirror_rows<plain_lines, conjugated_lines, small>(job, above, below);
  return mirror_rows<plain_lines, plain_lines, small>(job, above, below);
}

} // namespace zelk::ZELK_WIDTH
