// C := A + beta * B and C := A + beta * transpose(B), sparse: rows of two matrices are merged.
#include <cstdint>

#include "rounding/steps.h"
#include "spblas/arith/block_rows.h"
#include "spblas/arith/sort.h"
#include "zelk_avx2/spblas_arith.h"

namespace zelk::ZELK_WIDTH {

template <class T> inline constexpr bool is_double_complex = std::is_same_v<T, zelk_complex_double>;

// Complex products round by the order of their factors, and not all kernels take beta first.
template <class T, bool transposed> inline constexpr bool beta_first =
    !transposed || (wide_index && !is_double_complex<T>);

template <class T, bool beta_leads> ZELK_INLINE T scaled(T beta, T b) {
  return beta_leads ? times(beta, b) : times(b, beta);
}

// a + beta * b
template <class T, bool beta_leads> ZELK_INLINE T joined(T a, T beta, T b) {
  // Double complex takes the same step whatever beta_leads says. The other types pass their
  // factors on in the order asked for.
  if constexpr (is_double_complex<T>)
    return add_half_whole(a, b, beta);
  else
    return beta_leads ? plain_step::add<T, false>(a, beta, b) : plain_step::add<T, false>(a, b, beta);
}

// The length of the merged row, found without touching values. Both rows must ascend by column. An
// equal pair moves both cursors and is counted once: columns 1, 3, 5 and 3, 4 meet at 3, so the
// result is 3 + 2 - 1 = 4.
template <class T> static int64_t merged_length(csr_row<T> a, csr_row<T> b) {
  int64_t i = a.begin, j = b.begin, both = 0;
  while (i < a.end && j < b.end) {
    const index_t column_a = a.columns[i], column_b = b.columns[j];
    i += column_a <= column_b;
    j += column_b <= column_a;
    both += column_a == column_b;
  }
  return a.end - a.begin + b.end - b.begin - both;
}

// Returns the number of entries written, or -1 when there is no room for all. What is left of one row when the other
// ends is written as a whole or not at all.
template <class T, bool beta_leads> static int64_t
merge(csr_row<T> a, csr_row<T> b, T beta, unaligned<index_t> *columns, unaligned<T> *values, int64_t room) {
  int64_t i = a.begin, j = b.begin, to = 0;
  for (; i < a.end && j < b.end; ++to) {
    // Checked before each write, so nothing lands beyond the room even when the row turns out too
    // long.
    if (to >= room) return -1;
    const index_t column_a = a.columns[i], column_b = b.columns[j];
    if (column_a < column_b) {
      columns[to] = column_a;
      values[to] = a.value(i++);
    } else if (column_b < column_a) {
      columns[to] = column_b;
      values[to] = scaled<T, beta_leads>(beta, b.value(j++));
    } else {
      columns[to] = column_a;
      values[to] = joined<T, beta_leads>(a.value(i++), beta, b.value(j++));
    }
  }
  // At least one of the two rests is empty here, so the sum is the length of the other. With room
  // 5, 3 entries written and 3 left, 3 > 2 ends the merge; a rest of 2 would still fit.
  if (a.end - i + b.end - j > room - to) return -1;
  for (; i < a.end; ++i, ++to) {
    columns[to] = a.columns[i];
    values[to] = a.value(i);
  }
  // Double complex takes the rest of B in fours, which round one way, and single ones, which round the other.
  const int64_t fours = is_double_complex<T> ? j + (b.end - j) / 4 * 4 : beta_leads ? b.end : j;
  // The fours are counted from where A ended, not from the start of B's row. With j = 7 and b.end
  // = 17, fours is 15: entries 7 to 14 take beta first and 15 and 16 take it second. For other
  // types all of the rest goes one way.
  for (; j < b.end; ++j, ++to) {
    columns[to] = b.columns[j];
    values[to] = j < fours ? scaled<T, true>(beta, b.value(j)) : scaled<T, false>(beta, b.value(j));
  }
  return to;
}

// Merges `rows` rows. Returns the row, from 1, that found no room in request 0.
template <class T, bool beta_leads> static int64_t add_rows(index_t request, int64_t rows, const compressed<T> &a,
                                                            const compressed<T> &b, T beta, T *c, index_t *jc,
                                                            unaligned<index_t> *starts, int64_t room) {
  for (int64_t i = 0; i < rows; ++i) {
    // Counting stores the length of row i itself at starts[i + 1], not a position, and touches
    // neither c nor jc.
    if (request == 1) {
      starts[i + 1] = index_t(merged_length(a.line(i), b.line(i)));
      continue;
    }
    // Starts count from 1. Under request 0 the previous row has just written starts[i], so rows
    // must go in ascending order; under request 2 all starts must be there already.
    const int64_t at = starts[i] - 1;
    const int64_t count =
        merge<T, beta_leads>(a.line(i), b.line(i), beta, anywhere(jc) + at, anywhere(c) + at, room - at);
    if (count < 0) return i + 1;
    // The next row begins right behind this one: with starts[i] = 5 and 3 entries written, at is 4
    // and starts[i + 1] becomes 8.
    if (request == 0) starts[i + 1] = index_t(at + count + 1);
  }
  return 0;
}

// Which operands a request sorts first: 1 names A, 2 names B.
static bool sorts(index_t request, index_t sort, index_t which) { return request != 2 && (sort == which || sort == 3); }

// Request 0 writes starts and entries in one pass, 1 only counts, and 2 writes entries at starts
// that are given.
template <class T> static void add ZELK_SPBLAS_ADD_ARGS(index_t, T) {
  *info = 0;
  // An unknown request returns with info 0 and changes nothing else.
  if (*request < 0 || *request > 2) return;
  // Only the number of rows comes from first and last; ia, ib and ic are read from their own
  // beginning.
  const int64_t rows = int64_t(*last) - *first + 1;
  // The merge relies on ascending columns. Under request 2 nothing is sorted, so the rows of both
  // operands must be in order already.
  if (sorts(*request, *sort, 1)) sort_rows(0, rows, ia, ja, a, 1);
  if (sorts(*request, *sort, 2)) sort_rows(0, rows, ib, jb, b, 1);
  auto *starts = anywhere(ic);
  // add_rows reads the first start before it writes any, so this must come first.
  if (*request == 0) starts[0] = 1;
  *info = index_t(add_rows<T, beta_first<T, false>>(*request, rows, {a, ja, ia}, {b, jb, ib}, *beta, c, jc, starts,
                                                    capacity(*request, nzmax)));
}

template <class T> static void add_transposed ZELK_SPBLAS_ADD_TRANSPOSED_ARGS(index_t, T) {
  *info = 0;
  // B has n rows and its transpose m, as many as A. The transpose is made for a band of at most
  // `width` rows at a time and merged with the same rows of A, so it is never held as a whole.
  if (*request < 0 || *request > 2) return;
  const compressed<T> first_operand(a, ja, ia), second_operand(b, jb, ib);
  const bool sorts_b = sorts(*request, *sort, 2);
  const int64_t width = sparse_block_rows(*bs, *m, *n, second_operand, sorts_b);
  transposed_block<T> block;
  if (start_transposing(block, width, *m, *n, second_operand, *request != 1)) { // nothing has changed yet
    *info = refused::work;
    return;
  }
  // Sorting waits until the workspace is there, and must still come before the first band is
  // transposed and merged.
  if (sorts(*request, *sort, 1)) sort_rows(0, *m, ia, ja, a, 1);
  if (sorts_b) sort_rows(0, *n, ib, jb, b, 1);
  auto *starts = anywhere(ic);
  if (*request == 0) starts[0] = 1;
  // With m = 10 and width = 4 the bands are rows 0 to 3, 4 to 7 and 8 to 9. Each band gets `starts
  // + from`, whose first element the band before wrote as its last, so under request 0 the
  // positions run on across bands.
  for (int64_t from = 0; from < *m; from += width) {
    const int64_t to = std::min<int64_t>(from + width, *m);
    transpose(block, {from, to}, *n, second_operand, is_double_complex<T> && *conj);
    const int64_t full = add_rows<T, beta_first<T, true>>(*request, to - from, first_operand.behind(from), block.rows(),
                                                          *beta, c, jc, starts + from, capacity(*request, nzmax));
    // The row is counted from 1 within its band: from = 8 and full = 2 name row 10 of C. Earlier
    // rows stay written.
    if (full) {
      *info = index_t(from + full);
      return;
    }
  }
}

} // namespace zelk::ZELK_WIDTH

#define ADD(name, T)                                                                                                   \
  void ZELK_SPBLAS(name) ZELK_SPBLAS_ADD_ARGS(zelk::ZELK_WIDTH::index_t, T) {                                          \
    zelk::ZELK_WIDTH::add<T>(first, last, request, sort, a, ja, ia, beta, b, jb, ib, c, jc, ic, nzmax, info);          \
  }
ADD(smcsradd_notr, float)
ADD(dmcsradd_notr, double)
ADD(cmcsradd_notr, zelk_complex_float)
ADD(zmcsradd_notr, zelk_complex_double)

#define ADD_TRANSPOSED(name, T)                                                                                        \
  void ZELK_SPBLAS(name) ZELK_SPBLAS_ADD_TRANSPOSED_ARGS(zelk::ZELK_WIDTH::index_t, T) {                               \
    zelk::ZELK_WIDTH::add_transposed<T>(conj, m, n, request, sort, a, ja, ia, beta, b, jb, ib, c, jc, ic, nzmax, bs,   \
                                        info);                                                                         \
  }
ADD_TRANSPOSED(smcsradd_tr, float)
ADD_TRANSPOSED(dmcsradd_tr, double)
ADD_TRANSPOSED(cmcsradd_tr, zelk_complex_float)
ADD_TRANSPOSED(zmcsradd_tr, zelk_complex_double)
