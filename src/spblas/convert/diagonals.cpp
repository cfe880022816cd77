// Compressed rows to and from diagonals.
#include <algorithm>
#include <cstring>

#include "frame/work.h"
#include "storage/compressed.h"
#include "zelk_avx2/spblas_convert.h"

namespace zelk::ZELK_WIDTH {

// Converts between compressed rows and an array that holds one diagonal after another, `lval`
// elements apart, with element i of each belonging to row i. One direction gathers each row across
// the diagonals. The other takes the diagonals given in `distance` or chooses them by their number
// of entries, then looks up for each entry whether its diagonal is stored, and if not can move it
// to a remainder in compressed rows. The sign and size of `distance` are column minus row in both
// directions.
template <class T> static void from_diagonals ZELK_SPBLAS_DIAGONALS_ARGS(index_t, T) {
  (void)acsr_rem, (void)ja_rem, (void)ia_rem;
  const bool keeps_zeros = job[5] != 0;
  const int64_t order = *n, diagonals = *idiag, stride = *lval;
  const auto *offset = anywhere(distance);
  compressed_writer<T> to(acsr, ja, ia, job[1]);
  for (int64_t i = 0; i < order; ++i) {
    const auto *row = anywhere(adia) + i;
    // Entries of a row come out in the order of `distance`, which need not be that of the columns.
    for (int64_t d = 0; d < diagonals; ++d) {
      const int64_t j = i + offset[d];
      // Diagonals are shorter than the matrix: with distance -1, row 0 would have column -1, so
      // that element of adia is ignored.
      if (j < 0 || j >= order) continue;
      const T value = row[d * stride];
      if (!keeps_zeros && is_zero(value)) continue;
      // Tested before the entry is added. The row, from 1, is reported and not ended.
      if (to.is_full()) {
        *info = index_t(i + 1);
        return;
      }
      to.add(j, value);
    }
    to.end_line(i);
  }
}

// All diagonals that hold an entry, the fullest first, the lower of equal ones first. `counts` has an item for every
// diagonal of the matrix, from the lowest on. Returns how many there are.
template <class T>
static int64_t choose_diagonals(int64_t n, compressed<T> from, index_t *counts, unaligned<index_t> *distance) {
  // The main diagonal's place in `counts`. With n = 3, distances -2 to 2 have places 0 to 4.
  const int64_t main = n - 1;
  std::fill_n(counts, 2 * main + 1, 0);
  for (int64_t i = 0; i < n; ++i) {
    for (int64_t p = from.begin(i), end = from.end(i); p < end; ++p) ++counts[from.index(p) - i + main];
  }
  int64_t chosen = 0;
  for (int64_t d = -main; d <= main; ++d) {
    if (counts[d + main]) distance[chosen++] = index_t(d);
  }
  // Comparing distances on a tie makes the order unique, though std::sort is not stable: counts 2,
  // 3, 2 for distances -1, 0, 1 give 0, -1, 1.
  std::sort(distance, distance + chosen, [=](index_t a, index_t b) {
    const index_t in_a = counts[a + main], in_b = counts[b + main];
    return in_a != in_b ? in_a > in_b : a < b;
  });
  return chosen;
}

template <class T> static void to_diagonals ZELK_SPBLAS_DIAGONALS_ARGS(index_t, T) {
  const int64_t order = std::max<int64_t>(*n, 0), main = order - 1, stride = *lval, mode = job[5];
  const index_t rest_base = job[2];
  // The last digit of the mode decides on the remainder, and a size of 10 or more on choosing: 11
  // chooses and keeps the rest, 10 chooses and drops it, 1 uses the given distances and keeps it.
  const bool keeps_rest = mode % 10 != 0;
  const compressed<T> from(acsr, ja, ia, job[1]);
  auto *offset = anywhere(distance);

  const int64_t possible = std::max<int64_t>(2 * order - 1, 0);
  const work<index_t> column = obtain<index_t>(possible + 1); // a diagonal's place in adia, from 1
  if (!column) {
    *info = -1;
    return;
  }
  int64_t diagonals = *idiag;
  if (mode <= -10 || mode >= 10) diagonals = order ? choose_diagonals(order, from, column.get(), offset) : 0;
  // choose_diagonals used the same memory for its counts. From here on, 0 means that a diagonal is
  // not stored.
  std::fill_n(column.get(), possible, 0);
  for (int64_t d = diagonals - 1; d >= 0; --d) { // of equal ones the first counts
    std::memset(static_cast<void *>(adia + d * stride), 0, stride * sizeof(T));
    // A distance outside the matrix keeps its cleared diagonal in adia but gets no place in the
    // table.
    if (offset[d] >= -main && offset[d] <= main) column[offset[d] + main] = index_t(d + 1);
  }

  // The remainder may take the place of the matrix: nothing is read behind what it writes.
  auto *rest_values = anywhere(acsr_rem);
  auto *rest_columns = anywhere(ja_rem), *rest_starts = anywhere(ia_rem);
  // `rest` never gets ahead of p, as each entry read adds at most one to it.
  int64_t rest = 0, p = order ? from.begin(0) : 0;
  if (keeps_rest) rest_starts[0] = rest_base;
  for (int64_t i = 0; i < order; ++i) {
    // Read before rest_starts[i + 1] is written, which may be the same element. For that reason p
    // is also carried from row to row instead of being read from ia again.
    const int64_t end = from.end(i);
    for (; p < end; ++p) {
      const int64_t j = from.index(p);
      const T value = from.value(p);
      // With n = 3, row 2 and column 1 look at place 1. If it holds 2, the value goes to adia[2 +
      // stride].
      if (const int64_t d = column[j - i + main]) {
        anywhere(adia)[i + (d - 1) * stride] = value;
      } else if (keeps_rest) {
        rest_values[rest] = value;
        rest_columns[rest++] = index_t(j + rest_base);
      }
    }
    p = end;
    if (keeps_rest) rest_starts[i + 1] = index_t(rest + rest_base);
  }
  *idiag = index_t(diagonals);
}

} // namespace zelk::ZELK_WIDTH

#define DIAGONALS(name, T)                                                                                             \
  void ZELK_SPBLAS(name) ZELK_SPBLAS_DIAGONALS_ARGS(zelk::ZELK_WIDTH::index_t, T) {                                    \
    using namespace zelk::ZELK_WIDTH;                                                                                  \
    const auto convert = job[0] == 0 ? to_diagonals<T> : from_diagonals<T>;                                            \
    convert(job, n, acsr, ja, ia, adia, lval, distance, idiag, acsr_rem, ja_rem, ia_rem, info);                        \
  }
DIAGONALS(zelk_internal_scsrdia, float)
DIAGONALS(zelk_internal_dcsrdia, double)
DIAGONALS(zelk_internal_ccsrdia, zelk_complex_float)
DIAGONALS(zelk_internal_zcsrdia, zelk_complex_double)
