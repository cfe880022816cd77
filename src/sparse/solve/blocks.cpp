// Solves with triangular, block-triangular and block-diagonal matrices of square blocks.
#include "sparse/solve/blocks.h"

#include <algorithm>

#include "frame/work.h"
#include "rounding/quotients.h"
#include "sparse/handle.h"
#include "storage/blocks.h"

namespace zelk::ZELK_WIDTH {

// ---- blocks beside the diagonal ----

// How a product leaves an element when it is taken away by itself.
struct taken_step {
  // Has the same form as the other steps, so that kernels can swap them by type. The unnamed flag
  // has no effect here.
  template <class T, bool, class V> static ZELK_INLINE V add(V sum, V a, V x) {
    return subtract_product<T, true>(sum, a, x);
  }
};

// y := alpha·x
template <class T> ZELK_INLINE void scale(int64_t n, T alpha, const T *x, T *y) {
  each_register<T>(0, n,
                   [=]<class V>(V, int64_t i) { store(y + i, times<T>(broadcast_element<V>(alpha), load<V>(x + i))); });
}

// What is left of block row i's right-hand side behind the blocks at these positions, whose part of y is solved.
template <class T>
static void reduce_row(const block_matrix<T> &a, int64_t i, int64_t begin, int64_t end, T alpha, const T *x, T *y) {
  // Once scaled, the right-hand side lives in y, and all that follows works there in place. With
  // blocks of 2, row 3 covers elements 6 and 7.
  T *const to = y + i * a.size;
  scale(a.size, alpha, x + i * a.size, to);
  for (int64_t p = begin; p < end; ++p)
    add_by_columns<taken_step>(a.block(p), a.size, a.column_major, y + a.column(p) * a.size, to);
}

// ---- diagonal blocks that are triangles ----

// Upper triangles with 64-bit indices take their products in groups.
template <class T, bool lower, bool column_major> constexpr row_sum inner_order() {
  // The result is a template argument of sum_row, so it has to be known at compile time. Order
  // decides rounding, which is why layout, type and index width each have a say.
  if (lower || !wide_index) return rounded_one_by_one;
  if (is_complex<T>) return is_single<T> && !column_major ? folded_by_8 : folded_by_4;
  return column_major ? folded_blocks<T> : by_quarters<T>;
}

// Solves T·y = y for one triangle of a block. Without reciprocals its diagonal is 1.
template <bool lower, class T>
static void solve_triangle(const block_matrix<T> &a, const T *block, const T *inverse, T *y) {
  using E = element_register<T>;
  const int64_t size = a.size;
  for (int64_t k = 0; k < size; ++k) {
    // Covers just the elements solved before i. An upper triangle of size 4 starts at i = 3 with
    // an empty range, then takes 3 for i = 2, and 2 and 3 for i = 1.
    const int64_t i = lower ? k : size - 1 - k, begin = lower ? 0 : i + 1, end = lower ? i : size;
    // Reads y itself, where every solved element has replaced its right-hand side.
    const in_a_row<T> solved{y};
    E sum = load<E>(y + i);
    if (a.column_major)
      sum = sum_row<inner_order<T, lower, true>()>(
          begin, end, products_of<taken_whole_step>(at_steps<T>{block + i, size}, solved), sum);
    else
      sum = sum_row<inner_order<T, lower, false>()>(
          begin, end, products_of<taken_whole_step>(in_a_row<T>{block + i * size}, solved), sum);
    // The diagonal in the block is never read: its reciprocals come from `inverse`, or it counts
    // as 1.
    store(y + i, inverse ? times<T>(load<E>(inverse + i), sum) : sum);
  }
}

// ---- small blocks ----

// Reduces a row of small blocks and solves it, all in registers. Without a `triangle` it is only reduced. Up to size 4,
// every row of a block is summed up by itself before it is taken away.
template <bool lower, int size, class T> static void solve_short(const block_matrix<T> &a, int64_t row, int64_t begin,
                                                                 int64_t end, T alpha, const T *x, T *y,
                                                                 const T *triangle, const T *inverse) {
  using E = element_register<T>;
  // Element (i, j) is at i·row_step + j·step in both layouts. For size 3, (1, 2) is at 5 by rows
  // and at 7 by columns.
  const int64_t row_step = a.column_major ? 1 : size, step = a.column_major ? size : 1;
  E sums[size];
#pragma GCC unroll 8
  for (int i = 0; i < size; ++i) sums[i] = times<T>(to_register(alpha), load<E>(x + row * size + i));
  for (int64_t p = begin; p < end; ++p) {
    const T *const block = a.block(p), *const solved = y + a.column(p) * size;
#pragma GCC unroll 8
    for (int i = 0; i < size; ++i) {
      // Negative zero is the neutral start: -0 + p is p even if p is -0, while +0 would turn that
      // into +0.
      E sum = size > 4 ? sums[i] : -E{}; // which leaves the first product as it is
#pragma GCC unroll 8
      for (int j = 0; j < size; ++j) {
        using step_of = std::conditional_t<(size > 4), taken_step, plain_step>;
        sum = step_of::template add<T, false>(sum, load<E>(block + i * row_step + j * step), load<E>(solved + j));
      }
      // For a right-hand side of 10 and products 2 and 3, small sizes compute 10 - (2 + 3), larger
      // ones (10 - 2) - 3. The value is the same, but not always the rounding.
      sums[i] = size > 4 ? sum : sums[i] - sum;
    }
  }
  if (triangle) {
#pragma GCC unroll 8
    for (int k = 0; k < size; ++k) {
      const int i = lower ? k : size - 1 - k;
#pragma GCC unroll 8
      // sums[j] is already a solution here, since k walks towards i from the side that was solved
      // first.
      for (int j = lower ? 0 : i + 1; j < (lower ? i : size); ++j)
        sums[i] = taken_whole_step::add<T, true>(sums[i], load<E>(triangle + i * row_step + j * step), sums[j]);
      if (inverse) sums[i] = times<T>(load<E>(inverse + i), sums[i]);
    }
  }
#pragma GCC unroll 8
  // Nothing is stored before this point, so a call without a triangle leaves the reduced
  // right-hand side in y for whoever solves it next.
  for (int i = 0; i < size; ++i) store(y + row * size + i, sums[i]);
}

// Calls work.operator()<size>() for blocks that gain by it, which columns of 8 don't: they fill registers. False for
// others.
template <int size = 2, class T, class Work>
ZELK_INLINE bool with_short_size(const block_matrix<T> &a, const Work &work) {
  // Tries sizes from 2 upwards until one matches, up to 4 for complex elements and 8 for real
  // ones. Size 1 matches none and returns false, as do larger blocks.
  if (a.size == size && !(size == 8 && a.column_major)) return work.template operator()<size>(), true;
  if constexpr (size < (is_complex<T> ? 4 : 8)) return with_short_size<size + 1>(a, work);
  return false;
}

// ---- whole diagonal blocks ----

static const sparse_diag_data &diagonal_of(const void *side) {
  // `side` has to point to a sparse_matrix_side whose diag is set; the cast can't check it.
  return *static_cast<const sparse_matrix_side *>(side)->diag;
}

template <class T>
static void solve_factored(char op, int64_t row, int64_t size, int64_t columns, const void *side, T *y, int64_t ld) {
  const sparse_diag_data &diag = diagonal_of(side);
  int64_t info = 0;
  // Each block row owns size² factors and size pivots, so row 3 with blocks of 2 begins at factor
  // 12 and pivot 6. LAPACK takes every argument by address and leaves the solution in y.
  block_solve_kernels<T>::solve_factored(&op, &size, &columns, static_cast<const T *>(diag.factors) + row * size * size,
                                         &size, diag.pivots + row * size, y, &ld, &info);
}

// The same for right-hand sides that lie by rows: exchanges and eliminations then take whole rows.
template <class T> static void solve_factored_rows(int64_t row, int64_t size, int64_t columns, const void *side, T *y) {
  const sparse_diag_data &diag = diagonal_of(side);
  const T *const factors = static_cast<const T *>(diag.factors) + row * size * size;
  const int64_t *const pivots = diag.pivots + row * size;
  const auto take_away = [=](int64_t i, int64_t j) { // row j times the factors' element (i, j)
    // The factors lie by columns, as LAPACK stores them, although the right-hand sides lie by
    // rows.
    const T factor = factors[j * size + i];
    each_register<T>(0, columns, [=]<class V>(V, int64_t c) {
      T *const to = y + i * columns + c;
      store(to, taken_step::add<T, false>(load<V>(to), broadcast_element<V>(factor), load<V>(y + j * columns + c)));
    });
  };
  for (int64_t i = 0; i < size; ++i) {
    // LAPACK's pivots count from 1. They have to be applied in rising order and before any
    // elimination, because each exchange builds on those before it.
    T *const here = y + i * columns, *const other = y + (pivots[i] - 1) * columns;
    // A row that stays in place is left out, as swap_ranges must not get overlapping ranges.
    if (here != other) std::swap_ranges(anywhere(here), anywhere(here + columns), anywhere(other));
  }
  // L has ones on its diagonal that aren't stored, so this pass only subtracts.
  for (int64_t i = 1; i < size; ++i) {
    for (int64_t j = 0; j < i; ++j) take_away(i, j);
  }
  // U is solved from the last row up; row i first loses its products with the rows below, which
  // are final by then.
  for (int64_t i = size - 1; i >= 0; --i) {
    for (int64_t j = i + 1; j < size; ++j) take_away(i, j);
    // The diagonal lies size + 1 elements apart: for size 4, that of row 2 is factor 10.
    const pivot<T> diagonal(factors[i * (size + 1)], true);
    each_register<T>(0, columns, [=]<class V>(V, int64_t c) {
      T *const to = y + i * columns + c;
      store(to, diagonal.apply(load<V>(to)));
    });
  }
}

// ---- the kernels ----

template <bool lower, class T> static void solve_row(const block_matrix<T> &a, int64_t i, int64_t diagonal, bool unit,
                                                     T alpha, const T *x, T *y, const void *side, int32_t type,
                                                     bool lu_trans) {
  // An upper row may lack its diagonal block; `diagonal` is then the first position behind the
  // place where it would be. The bound is tested first, so that no column is read beyond the row.
  const bool is_stored = lower || (diagonal < a.end(i) && a.column(diagonal) == i);
  // Relies on blocks left of the diagonal being in front of that position and the others behind
  // it. An upper row at positions 10 to 12 with its diagonal block at 10 is reduced by 11 and 12;
  // without one, by all three.
  const int64_t begin = lower ? a.begin(i) : diagonal + is_stored, end = lower ? diagonal : a.end(i);
  T *const to = y + i * a.size;
  const bool whole_block = type == sparse_block_triangular || type == sparse_block_diagonal;
  const T *const triangle = whole_block ? nullptr : a.block(diagonal);
  // Null for a unit diagonal, for which `side` isn't read at all.
  const T *const inverse =
      unit || whole_block ? nullptr : static_cast<const T *>(diagonal_of(side).inverse) + i * a.size;
  constexpr bool in_turn = lower || !wide_index; // else triangles take their products in groups
  // Where triangles take their products in groups, short sizes only reduce the row here, and
  // solve_triangle does the rest.
  const bool is_short = with_short_size(a, [&]<int size>() {
    solve_short<lower, size>(a, i, begin, end, alpha, x, y, in_turn ? triangle : nullptr, inverse);
  });
  if (!is_short) reduce_row(a, i, begin, end, alpha, x, y);
  if (triangle && !(is_short && in_turn)) solve_triangle<lower>(a, triangle, inverse, to);
  // A whole block with a unit diagonal counts as the identity, so the reduced right-hand side is
  // already the solution.
  if (triangle || unit) return;
  // Changing either flag alone switches between the factors and their transpose: by rows without
  // lu_trans gives 'T', by columns without it gives 'N'.
  solve_factored(a.column_major == lu_trans ? 'T' : 'N', i, a.size, 1, side, to, a.size);
}

template <class T> static void solve_columns(int64_t row, int64_t ld_blocks, int64_t size, int32_t layout,
                                             int64_t columns, T alpha, const T *x, T *y, const void *side) {
  const int64_t ld = ld_blocks * size, first = row * size;
  // By rows, the right-hand sides of a block row are one unbroken piece: for row 2, size 3 and 4
  // columns, the 12 elements from 24 on. A single column lies the same way in both layouts and
  // takes the other branch.
  if (layout == sparse_row_major && columns > 1) {
    scale(size * columns, alpha, x + first * columns, y + first * columns);
    solve_factored_rows(row, size, columns, side, y + first * columns);
  } else {
    for (int64_t c = 0; c < columns; ++c) scale(size, alpha, x + first + c * ld, y + first + c * ld);
    solve_factored('N', row, size, columns, side, y + first, ld);
  }
}

template <class T> static sparse_status solve_whole(const block_matrix<T> &a, int64_t rows, T alpha, const T *x, T *y,
                                                    bool unit, char triangle) {
  using kernels = block_solve_kernels<T>;
  const int64_t size = a.size, one = 1;
  // One block's worth of space, used again for every row: nothing is prepared beforehand, so each
  // diagonal block is factored when its row comes.
  const work<T> factors = obtain<T>(size * size, 4096);
  const work<int64_t> pivots = obtain<int64_t>(size, 4096);
  if (!factors || !pivots) return sparse_alloc_failed;
  for (int64_t k = 0; k < rows; ++k) {
    // 'U' goes from the last row up, anything else from the first row down. If `triangle` is
    // neither 'U' nor 'L', blocks beside the diagonal are passed over.
    const int64_t i = triangle == 'U' ? rows - 1 - k : k;
    T *const to = y + i * size;
    const T *diagonal = nullptr;
    scale(size, alpha, x + i * size, to);
    // Looks at every block of the row, so they may be stored in any order.
    for (int64_t p = a.begin(i); p < a.end(i); ++p) {
      const int64_t column = a.column(p);
      if (column == i)
        diagonal = a.block(p);
      else if ((triangle == 'L' && column < i) || (triangle == 'U' && column > i))
        add_by_columns<taken_step>(a.block(p), size, a.column_major, y + column * size, to);
    }
    // Without a diagonal block, or with a unit one, the row keeps its reduced right-hand side.
    if (!diagonal || unit) continue;
    // The factors are those of the transposed block, whatever the layout.
    for (int64_t r = 0; r < size; ++r) {
      // The copy lies by rows, which LAPACK reads as columns. For a block with rows (1, 2) and (3,
      // 4) it sees the transpose, and the "T" below turns that back. Copying also keeps the matrix
      // intact, since factoring overwrites its input.
      for (int64_t c = 0; c < size; ++c)
        factors[r * size + c] = anywhere(diagonal)[a.column_major ? c * size + r : r * size + c];
    }
    int64_t info = 0;
    kernels::factor(&size, &size, factors.get(), &size, pivots.get(), &info);
    kernels::solve_factored("T", &size, &one, factors.get(), &size, pivots.get(), to, &size, &info);
  }
  return sparse_success;
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

// The bounds are those that the kernel doesn't read as well.
#define ROW_KERNEL(letter, T, name, lower, ARGS, bounds)                                                               \
  int64_t ZELK_SPARSE(letter##_bsr_##name##_sv_ker) ARGS(index_t, , T) {                                               \
    const block_matrix<T> a = stored_blocks(values, col_indx, bounds, bounds, base, size, column_major);               \
    const int64_t i = zelk::anywhere(row_order)[step];                                                                 \
    solve_row<lower, T>(a, i, zelk::anywhere(diag_pos)[i], unit_diag, alpha, x, y, side, type, lu_trans);              \
    return 0;                                                                                                          \
  }
// The first kernel factors the diagonal blocks itself; the others rely on reciprocals or factors
// that `side` already holds, and solve one block row per call. A caller has to order those calls
// so that the rows a row depends on come first.
#define KERNELS(letter, T)                                                                                             \
  sparse_status ZELK_SPARSE(letter##_bsr_nt_sv_noopt) ZELK_SPARSE_SOLVE_BLOCKS(index_t, , T) {                         \
    const block_matrix<T> a = stored_blocks(values, col_indx, rows_start, rows_end, base, size, column_major);         \
    return solve_whole<T>(a, rows, alpha, x, y, diag == sparse_unit, triangle);                                        \
  }                                                                                                                    \
  ROW_KERNEL(letter, T, ntl, true, ZELK_SPARSE_SOLVE_LOWER_BLOCK_ROW, rows_start)                                      \
  ROW_KERNEL(letter, T, ntu, false, ZELK_SPARSE_SOLVE_UPPER_BLOCK_ROW, rows_end)                                       \
  int64_t ZELK_SPARSE(letter##_bsr_ntd_sv_ker) ZELK_SPARSE_SOLVE_DIAGONAL_BLOCK(index_t, , T) {                        \
    const int64_t first = int64_t(row) * size;                                                                         \
    scale<T>(size, alpha, x + first, y + first);                                                                       \
    solve_factored<T>(op, row, size, 1, side, y + first, size);                                                        \
    return 0;                                                                                                          \
  }                                                                                                                    \
  int64_t ZELK_SPARSE(letter##_bsr_ntd_sm_ker) ZELK_SPARSE_SOLVE_DIAGONAL_BLOCK_COLUMNS(index_t, , T) {                \
    solve_columns<T>(row, ld_blocks, size, layout, columns, alpha, x, y, side);                                        \
    return 0;                                                                                                          \
  }
KERNELS(s, float)
KERNELS(d, double)
KERNELS(c, zelk_complex_float)
KERNELS(z, zelk_complex_double)
