// The two sweeps of block smoothers, over the matrix itself or over lists of the blocks on each side of the diagonal.
#include "frame/work.h"
#include "sparse/blocks/dense_rows.h"
#include "storage/blocks.h"
#include "zelk_avx2/sparse_blocks.h"

namespace zelk::ZELK_WIDTH {

// to := to + B·x, or to - B·x. `known` is the size, or 0.
template <bool subtracts, int known, class T> static void add_product(const T *block, int64_t size, const T *x, T *to) {
  using E = element_register<T>;
  // A known size above 0 replaces the argument, so after inlining the loops run to a constant. It
  // has to equal the size passed in, for the sweeps space blocks and vector parts by that one.
  if (known > 0) size = known;
  for (int64_t r = 0; r < size; ++r) {
    // Line r goes to memory before line r + 1 reads x, so `to` must not overlap x: later lines
    // would multiply elements that are already changed.
    const E old = load<E>(to + r), product = dense_row(block, size, r, x);
    store(to + r, subtracts ? old - product : old + product);
  }
}

// each_block(i, work) calls work(block, column) for the blocks of row i that count.
template <bool solves, int known, class T, class EachBlock> static void
sweep_down(int64_t begin, int64_t end, const T *inverses, int64_t size, EachBlock &&each_block, T *r, T *x) {
  // Rows go upwards because a block left of the diagonal multiplies x of an earlier row, which
  // this loop has just solved. Columns before `begin` use x as the caller left it.
  for (int64_t i = begin; i < end; ++i) {
    // The row's part of r is reduced in place, so afterwards r holds the right side less the
    // products, not its old values.
    T *const own = r + i * size;
    each_block(i,
               [=](const T *block, int64_t column) { add_product<true, known>(block, size, x + column * size, own); });
    // Without `solves` the sweep only updates r: x is read but not written, and `inverses` stays
    // untouched.
    if (!solves) continue;
    // x gets the inverse diagonal block times the reduced part of r. Each line reads the whole of
    // `own`, so r and x must be separate. Inverses are indexed by the row itself, not by its
    // distance from `begin`.
    for (int64_t k = 0; k < size; ++k) store(x + i * size + k, dense_row(inverses + i * size * size, size, k, own));
  }
}

// `sums` are zeros, before and after.
template <int known, class T, class EachBlock> static void
sweep_up(int64_t begin, int64_t end, const T *inverses, int64_t size, EachBlock &&each_block, T *x, T *y, T *sums) {
  // Rows go downwards, since blocks right of the diagonal need x of later rows in its corrected
  // form. With size 1, x = (5, 2), a block 3 at row 0, column 1 and inverse 0.5 for row 0: row 1
  // keeps 2, row 0 sums 3 · 2 = 6 and becomes 5 - 0.5 · 6 = 2.
  for (int64_t i = end - 1; i >= begin; --i) {
    bool any = false;
    each_block(i, [&](const T *block, int64_t column) {
      // Products of the row are gathered first, so that the inverse is applied once per row and
      // not once per block.
      add_product<false, known>(block, size, x + column * size, sums);
      any = true;
    });
    T *const own = x + i * size, *const to = y + i * size;
    // A row without blocks keeps its x. Multiplying zero sums would cost time and could turn x
    // into NaN if the inverse held an infinity.
    if (any) {
      add_product<true, known>(inverses + i * size * size, size, sums, own);
      // Otherwise this row's sums would leak into the next row that has blocks.
      std::memset(static_cast<void *>(sums), 0, size * sizeof(T));
    }
    // y takes the corrected x on top of what it holds, also for rows without blocks.
    each_register<T>(0, size, [=]<class V>(V, int64_t k) { store(to + k, load<V>(to + k) + load<V>(own + k)); });
  }
}

// Blocks of the matrix itself, by their columns.
template <class T, class Counts> static auto found_blocks(const block_matrix<T> &a, const Counts &counts) {
  return [=](int64_t i, const auto &work) {
    for (int64_t p = a.begin(i), end = a.end(i); p < end; ++p) {
      // Columns needn't be sorted, as each block of the row is tested. Both tests used below are
      // strict, so the diagonal block is left out; it takes part through `inverses`.
      if (const int64_t column = a.column(p); counts(i, column)) work(a.block(p), column);
    }
  };
}

// Blocks from lists, which the sweep walks along.
template <class T>
static auto listed_blocks(const T *values, const index_t *counts, const index_t *columns, index_t base, int64_t size) {
  // p lives on between calls, so the walker must be called once per row in the order of the sweep,
  // and the lists must lie in that order. With counts (1, 2) an upward sweep gives blocks 0 and 1
  // to row 1 and block 2 to row 0.
  return [=, p = int64_t(0)](int64_t i, const auto &work) mutable {
    // `end` is fixed before p moves. A negative count is taken as none, which keeps p from going
    // back.
    for (int64_t end = p + std::max<int64_t>(0, anywhere(counts)[i]); p < end; ++p)
      work(values + p * size * size, int64_t(anywhere(columns)[p]) - base);
  };
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

// Four kernels per element type: two pick blocks from the matrix by column, two follow lists. The
// upper one over the matrix obtains and clears its own sums, and returns early for sizes below 1;
// the fused one uses the caller's, which must be zeros on entry.
#define KERNELS(letter, T)                                                                                             \
  sparse_status ZELK_SPARSE(letter##_bsr_ng_lu_smoother_lower_solve_def) ZELK_SPARSE_LU_LOWER(index_t, , T) {          \
    const auto a =                                                                                                     \
        stored_blocks(values, col_indx, rows_start, rows_start + 1, zelk::anywhere(rows_start)[0], size, false);       \
    const auto is_lower = [](int64_t row, int64_t column) { return column < row; };                                    \
    zelk::with_size(size, [&]<int known>() {                                                                           \
      sweep_down<true, known, T>(start, end, inverses, size, found_blocks(a, is_lower), r, x);                         \
    });                                                                                                                \
    return sparse_success;                                                                                             \
  }                                                                                                                    \
  sparse_status ZELK_SPARSE(letter##_bsr_ng_lu_smoother_upper_solve_def) ZELK_SPARSE_LU_UPPER(index_t, , T) {          \
    if (size < 1) return sparse_success;                                                                               \
    const auto sums = zelk::obtain<T>(size);                                                                           \
    if (!sums) return sparse_alloc_failed;                                                                             \
    std::memset(static_cast<void *>(sums.get()), 0, size * sizeof(T));                                                 \
    const auto a =                                                                                                     \
        stored_blocks(values, col_indx, rows_start, rows_start + 1, zelk::anywhere(rows_start)[0], size, false);       \
    const auto is_upper = [=](int64_t row, int64_t column) { return column > row && column < columns; };               \
    zelk::with_size(size, [&]<int known>() {                                                                           \
      sweep_up<known, T>(start, end, inverses, size, found_blocks(a, is_upper), x, y, sums.get());                     \
    });                                                                                                                \
    return sparse_success;                                                                                             \
  }                                                                                                                    \
  sparse_status ZELK_SPARSE(letter##_bsr_ng_fused_lower_solve) ZELK_SPARSE_FUSED_LOWER(index_t, , T) {                 \
    auto blocks = listed_blocks(values, counts, col_indx, base, size);                                                 \
    zelk::with_size(size, [&]<int known>() {                                                                           \
      sweep_down<!zelk::is_complex<T>, known, T>(start, end, inverses, size, blocks, r, x);                            \
    });                                                                                                                \
    return sparse_success;                                                                                             \
  }                                                                                                                    \
  sparse_status ZELK_SPARSE(letter##_bsr_ng_fused_upper_solve) ZELK_SPARSE_FUSED_UPPER(index_t, , T) {                 \
    auto blocks = listed_blocks(values, counts, col_indx, base, size);                                                 \
    zelk::with_size(size, [&]<int known>() { sweep_up<known, T>(start, end, inverses, size, blocks, x, y, sums); });   \
    return sparse_success;                                                                                             \
  }
// For the two complex types the fused lower kernel runs without `solves`, so it changes r alone.
KERNELS(s, float)
KERNELS(d, double)
KERNELS(c, zelk_complex_float)
KERNELS(z, zelk_complex_double)
