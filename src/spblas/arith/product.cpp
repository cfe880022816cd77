// C := A * B and C := transpose(A) * B, sparse: every row of C gathers the rows of B that its row of A names.
#include <algorithm>
#include <cstdint>

#include "rounding/steps.h"
#include "spblas/arith/block_rows.h"
#include "spblas/arith/counts.h"
#include "spblas/arith/sort.h"
#include "zelk_avx2/spblas_arith.h"

namespace zelk::ZELK_WIDTH {

// Where C's entries go: position p, from 1, at [p - 1].
template <class T> struct product_entries {
  unaligned<T> *values;
  unaligned<index_t> *columns;
  int64_t capacity; // positions
};

// How a product joins an entry that is there already: fused into it, or rounded first.
enum class merging { fused, rounded };

// One row of A * B behind position `filled`. Returns the last position filled, or -1 when the capacity ran out. `place`
// has an item for each column of C: the position of its entry in this row, or 0. It is left as zeros.
template <class T, merging how>
static int64_t multiply_row(csr_row<T> row, compressed<T> b, index_t *place, int64_t filled, product_entries<T> c) {
  const int64_t before = filled;
  for (int64_t i = row.begin; i < row.end; ++i) {
    const T x = row.value(i);
    const csr_row<T> factor = b.line(row.columns[i] - 1);
    for (int64_t j = factor.begin; j < factor.end; ++j) {
      const index_t column = factor.columns[j];
      const T y = factor.value(j);
      const int64_t at = place[column - 1];
      if (at) {
        const T sum = c.values[at - 1];
        c.values[at - 1] = how == merging::fused ? plain_step::add<T, false>(sum, x, y) : plus(sum, times(x, y));
      } else {
        if (filled >= c.capacity) return -1;
        c.columns[filled] = column;
        c.values[filled] = times(x, y);
        place[column - 1] = index_t(++filled);
      }
    }
  }
  for (int64_t p = before; p < filled; ++p) place[c.columns[p] - 1] = 0;
  return filled;
}

// The number of entries in one row of A * B. `seen` has an item for each column, all zero before and after; `columns`
// has room for as many.
template <class T> static int64_t count_row(csr_row<T> row, compressed<T> b, index_t *seen, index_t *columns) {
  int64_t count = 0;
  for (int64_t i = row.begin; i < row.end; ++i) {
    const csr_row<T> factor = b.line(row.columns[i] - 1);
    for (int64_t j = factor.begin; j < factor.end; ++j) {
      const index_t column = factor.columns[j] - 1;
      columns[count] = column; // stays when it is new
      count += !seen[column];
      seen[column] = 1;
    }
  }
  for (int64_t p = 0; p < count; ++p) seen[columns[p]] = 0;
  return count;
}

// Markers for the columns of C, and a list of as many for counting. Null when memory is refused.
static work<index_t> column_markers(int64_t columns, index_t request) {
  columns = std::max<int64_t>(columns, 0);
  if (columns >= INT64_MAX / int64_t(2 * sizeof(index_t))) return nullptr;
  work<index_t> markers = obtain<index_t>(request == 1 ? 2 * columns + 1 : columns);
  if (markers) std::fill_n(markers.get(), columns, 0);
  return markers;
}

// `rows` rows of A * B with a request. Returns the row, from 1, that found no room in request 0.
template <class T> static int64_t multiply_rows(index_t request, merging how, int64_t rows, const compressed<T> &a,
                                                const compressed<T> &b, int64_t columns, index_t *markers,
                                                const product_entries<T> &c, unaligned<index_t> *starts) {
  for (int64_t i = 0; i < rows; ++i) {
    const csr_row<T> row = a.line(i);
    if (request == 1) {
      starts[i + 1] = index_t(count_row(row, b, markers, markers + columns));
      continue;
    }
    const int64_t before = starts[i] - 1;
    const int64_t filled = how == merging::fused ? multiply_row<T, merging::fused>(row, b, markers, before, c)
                                                 : multiply_row<T, merging::rounded>(row, b, markers, before, c);
    if (filled < 0) return i + 1;
    if (request == 0) starts[i + 1] = index_t(filled + 1);
  }
  return 0;
}

template <class T> static product_entries<T> entries(index_t request, T *c, index_t *jc, const index_t *nzmax) {
  return {anywhere(c), anywhere(jc), capacity(request, nzmax)};
}

template <class T> static void multiply ZELK_SPBLAS_MULTIPLY_ARGS(index_t, T) {
  (void)sort, (void)unused;
  const work<index_t> markers = column_markers(*n, *request);
  if (!markers) {
    *info = refused::work;
    return;
  }
  const int64_t before = int64_t(*first) - 1;
  auto *starts = anywhere(ic) + before;
  if (*request == 0) starts[0] = *start + 1;
  const int64_t full = multiply_rows<T>(*request, *request == 0 ? merging::fused : merging::rounded, *last - before,
                                        compressed<T>(a, ja, ia).behind(before), {b, jb, ib}, *n, markers.get(),
                                        entries(*request, c, jc, nzmax), starts);
  *info = index_t(full ? before + full : 0);
}

template <class T> static void multiply_by_copy ZELK_SPBLAS_MULTIPLY_BY_COPY_ARGS(index_t, T) {
  *info = 0;
  if (*request < 0 || *request > 2) return;
  const compressed<T> left(a, ja, ia), right(b, jb, ib);
  const int64_t width = sparse_block_rows(*bs, *k, *m, left);
  *threads = std::min(*threads, std::max<index_t>(*k / std::max<index_t>(*bs, 1), 1)); // as many blocks as asked for

  transposed_block<T> block;
  if ((*info = start_transposing(block, width, *k, *m, left, *request != 1))) return;
  const work<index_t> markers = column_markers(*n, *request);
  if (!markers) {
    *info = refused::work;
    return;
  }
  auto *starts = anywhere(ic);
  starts[0] = 1;
  const merging how = *request == 0 && (*threads < 4 || *m <= 8000) ? merging::fused : merging::rounded;
  for (int64_t from = 0; from < *k; from += width) {
    const int64_t to = std::min<int64_t>(from + width, *k);
    transpose(block, {from, to}, *m, left, is_complex<T> && *conj == 1);
    const int64_t full = multiply_rows<T>(*request, how, to - from, block.rows(), right, *n, markers.get(),
                                          entries(*request, c, jc, nzmax), starts + from);
    if (full) {
      *info = index_t(from + full);
      return;
    }
    if (*request != 1 && *sort >= 0 && *sort < 4) sort_rows(from, to, ic, jc, c, 1);
  }
  if (*request == 1) *info = sum_counts(*k, starts);
}

} // namespace zelk::ZELK_WIDTH

#define MULTIPLY(name, T)                                                                                              \
  void ZELK_SPBLAS(name) ZELK_SPBLAS_MULTIPLY_ARGS(zelk::ZELK_WIDTH::index_t, T) {                                     \
    zelk::ZELK_WIDTH::multiply<T>(first, last, n, request, sort, a, ja, ia, b, jb, ib, c, jc, ic, nzmax, start,        \
                                  unused, info);                                                                       \
  }
MULTIPLY(smcsr_notr, float)
MULTIPLY(dmcsr_notr, double)
MULTIPLY(cmcsr_notr, zelk_complex_float)
MULTIPLY(zmcsr_notr, zelk_complex_double)

#define MULTIPLY_BY_COPY(name, T)                                                                                      \
  void ZELK_SPBLAS(name) ZELK_SPBLAS_MULTIPLY_BY_COPY_ARGS(zelk::ZELK_WIDTH::index_t, T) {                             \
    zelk::ZELK_WIDTH::multiply_by_copy<T>(conj, m, k, n, request, sort, bs, a, ja, ia, b, jb, ib, c, jc, ic, nzmax,    \
                                          threads, info);                                                              \
  }
MULTIPLY_BY_COPY(smultcsr_trom, float)
MULTIPLY_BY_COPY(dmultcsr_trom, double)
MULTIPLY_BY_COPY(cmultcsr_trom, zelk_complex_float)
MULTIPLY_BY_COPY(zmultcsr_trom, zelk_complex_double)
