// C := transpose(A) * B, sparse, by way of a dense block: some rows of C are computed in full and searched for entries.
#include <algorithm>
#include <cstdint>
#include <cstring>

#include "rounding/steps.h"
#include "spblas/arith/block_rows.h"
#include "spblas/arith/counts.h"
#include "zelk_avx2/spblas_arith.h"

namespace zelk::ZELK_WIDTH {

// Here a is an entry of A and b one of B. In the half fused form the products with a's real part
// are fused and those with its imaginary part rounded. Only single complex with wide indices fuses
// all four; for real elements it is one fused step.
template <class T> ZELK_INLINE T add_to_block(T a, T b, T sum) {
  constexpr bool all_fused = wide_index && std::is_same_v<T, zelk_complex_float>;
  return all_fused ? plain_step::add<T, false>(sum, a, b) : add_half_fused(sum, b, a);
}

// Rows of C, one behind the other, `columns` items each. Item is T for values; a byte marks where an entry arises.
template <class Item, class T> static void fill_block(column_block rows_of_c, int64_t m, compressed<T> a,
                                                      compressed<T> b, index_t *cursors, bool conjugated,
                                                      int64_t columns, Item *block) {
  // The block is used again for each group of rows, so old sums or marks must go first.
  std::memset(static_cast<void *>(block), 0, (rows_of_c.last - rows_of_c.first) * columns * sizeof(Item));
  walk_columns(rows_of_c, m, a, cursors, [=](int64_t row_of_c, int64_t i, int64_t p) {
    // Columns of B count from 1. The pointer is set back by one, so that column 1 meets the first
    // item of the row.
    Item *row = block + row_of_c * columns - 1;
    const csr_row<T> factor = b.line(i);
    if constexpr (std::is_same_v<Item, T>) {
      T x = a.value(p);
      if constexpr (is_complex<T>) x.im = conjugated ? -x.im : x.im;
      for (int64_t j = factor.begin; j < factor.end; ++j) {
        T &sum = row[factor.columns[j]];
        sum = add_to_block(x, factor.value(j), sum);
      }
    } else {
      // Set, not added: several terms for one position leave a single mark, and the bytes stay 0
      // or 1 as marked() needs.
      for (int64_t j = factor.begin; j < factor.end; ++j) row[factor.columns[j]] = 1;
    }
  });
}

// How many of `count` bytes are 1; the others are 0.
static int64_t marked(const uint8_t *marks, int64_t count) {
  // A byte of value 1 has a single bit set, so the bits set in eight bytes are the marks among
  // them. For 20 bytes that is two words and four single bytes.
  int64_t result = 0, j = 0;
  for (; j + 8 <= count; j += 8) result += _mm_popcnt_u64(load<uint64_t>(marks + j));
  for (; j < count; ++j) result += marks[j];
  return result;
}

// The two requests, block by block. Item is T to fill C, and a byte to count.
template <class Item, class T> static index_t multiply_in_blocks(bool conjugated, int64_t m, int64_t k, int64_t n,
                                                                 index_t width, compressed<T> a, compressed<T> b, T *c,
                                                                 index_t *jc, index_t *ic, int64_t room) {
  const int64_t rows = block_rows(width, n, k, m, a);
  // Keeps the block's size in bytes within int64_t before rows * n is formed. For 8-byte items and
  // 4 rows, n must be below 2^58 - 1.
  if (n >= INT64_MAX / int64_t(sizeof(Item)) / rows) return refused::work;
  // If either workspace can't be had, the call ends before C, jc or ic is written.
  const work<index_t> cursors = cursors_of(m, a);
  const work<Item> block = cursors ? obtain<Item>(rows * n) : nullptr;
  if (!block) return refused::work;

  compressed_writer<T> to(c, jc, ic, 1);
  for (int64_t first = 0; first < k; first += rows) {
    const int64_t last = std::min(first + rows, k);
    fill_block(column_block{first, last}, m, a, b, cursors.get(), conjugated, n, block.get());
    const Item *row = block.get();
    for (int64_t i = first; i < last; ++i, row += n) {
      if constexpr (std::is_same_v<Item, T>) {
        // The row that finds no room is reported from 1, and the rows before it stay in C.
        if (!add_row(to, anywhere(row), 0, n, room)) return index_t(i + 1);
        to.end_line(i);
      } else {
        // Lengths go in first, one place behind their row; sum_counts runs over them after the
        // last block. A position counts by its mark, even if its terms would cancel.
        to.starts[i + 1] = index_t(marked(row, n));
      }
    }
  }
  // After filling, 0 tells of success; after counting, the result of sum_counts goes to info.
  return std::is_same_v<Item, T> ? 0 : sum_counts(k, to.starts);
}

// Any request but 0 and 2 counts. Item isn't among the parameters of multiply_in_blocks, so both
// versions have one type and a single pointer can hold either. A negative n is taken as no
// columns, and conj has no effect on real elements.
template <class T> static void multiply_transposed ZELK_SPBLAS_MULTIPLY_TRANSPOSED_ARGS(index_t, T) {
  const bool fills = *request == 0 || *request == 2;
  const int64_t columns = std::max<int64_t>(*n, 0);
  const auto run = fills ? multiply_in_blocks<T, T> : multiply_in_blocks<uint8_t, T>;
  *info =
      run(is_complex<T> && *conj, *m, *k, columns, *bs, {a, ja, ia}, {b, jb, ib}, c, jc, ic, capacity(*request, nzmax));
}

} // namespace zelk::ZELK_WIDTH

#define MULTIPLY_TRANSPOSED(name, T)                                                                                   \
  void ZELK_SPBLAS(name) ZELK_SPBLAS_MULTIPLY_TRANSPOSED_ARGS(zelk::ZELK_WIDTH::index_t, T) {                          \
    zelk::ZELK_WIDTH::multiply_transposed<T>(conj, m, k, n, request, bs, a, ja, ia, b, jb, ib, c, jc, ic, nzmax,       \
                                             info);                                                                    \
  }
MULTIPLY_TRANSPOSED(smultcsr_tr, float)
MULTIPLY_TRANSPOSED(dmultcsr_tr, double)
MULTIPLY_TRANSPOSED(cmultcsr_tr, zelk_complex_float)
MULTIPLY_TRANSPOSED(zmultcsr_tr, zelk_complex_double)
