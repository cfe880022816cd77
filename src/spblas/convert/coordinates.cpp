// Compressed rows to and from coordinates.
#include <algorithm>

#include "spblas/arith/sort.h"
#include "zelk_avx2/spblas_convert.h"

namespace zelk::ZELK_WIDTH {

// `count` indices with another base.
static void rebase(int64_t count, const index_t *from, index_t *to, index_t shift) {
  const auto *source = anywhere(from);
  auto *target = anywhere(to);
  for (int64_t p = 0; p < count; ++p) target[p] = source[p] + shift;
}

// job[5] tells how much is written: 1 only the row indices, 2 the column indices too, 3 also the
// values.
template <class T> static void to_coordinates ZELK_SPBLAS_COORDINATES_ARGS(index_t, T) {
  const index_t base = job[1], other_base = job[2], fills = job[5];
  const compressed<T> from(acsr, ja, ia, base);
  // The base cancels out: ia = 1 3 4 and ia = 0 2 3 both give 3 entries.
  const int64_t count = from.end(*n - 1) - from.begin(0);
  *info = count > job[4] ? 1 : fills < 1 || fills > 3 ? 2 : 0;
  // Nothing but info has been written yet, nnz included. Too little room (1) goes before a bad
  // job[5] (2).
  if (*info) return;
  if (fills == 3) std::copy_n(anywhere(acsr), count, anywhere(acoo));
  if (fills >= 2) rebase(count, ja, colind, other_base - base);
  auto *rows = anywhere(rowind);
  for (int64_t i = 0; i < *n; ++i) {
    const int64_t begin = from.begin(i), end = from.end(i);
    // A row's number is repeated for each of its entries: starts 0 2 3 with other_base 1 give 1 1
    // 2.
    for (int64_t p = begin; p < end; ++p) rows[p] = index_t(i + other_base);
  }
  *nnz = index_t(count);
}

template <class T> static void from_coordinates ZELK_SPBLAS_COORDINATES_ARGS(index_t, T) {
  const index_t base = job[1], other_base = job[2], shift = base - other_base;
  const int64_t count = *nnz;
  *info = 0;
  // Takes the entries in the order they have, without reading rowind or writing ia. The result is
  // only right if they are already grouped by ascending row and ia is made elsewhere.
  if (job[5] == 2) {
    std::copy_n(anywhere(acoo), count, anywhere(acsr));
    rebase(count, colind, ja, shift);
    return;
  }
  // Passes the row from 0, by which entries are grouped, and the place p in the coordinate arrays.
  // Rows may come in any order.
  const auto each_entry = [=, rows = anywhere(rowind)](const auto &visit) {
    for (int64_t p = 0; p < count; ++p) visit(rows[p] - other_base, p);
  };
  count_by_line(*n, base, anywhere(ia), each_entry);
  if (job[5] == 1) return;
  place_by_line(*n, base, anywhere(ia), each_entry,
                [=, from = anywhere(colind), values = anywhere(acoo), to = anywhere(ja),
                 target = anywhere(acsr)](int64_t at, int64_t p) {
                  to[at] = from[p] + shift;
                  target[at] = values[p];
                });
  // Reached only when all three arrays were filled, so job[0] == 2 sorts nothing if job[5] is 1 or
  // 2.
  if (job[0] == 2) sort_rows(0, *n, ia, ja, acsr, base);
}

} // namespace zelk::ZELK_WIDTH

#define COORDINATES(name, T)                                                                                           \
  void ZELK_SPBLAS(name) ZELK_SPBLAS_COORDINATES_ARGS(zelk::ZELK_WIDTH::index_t, T) {                                  \
    using namespace zelk::ZELK_WIDTH;                                                                                  \
    const auto convert = job[0] == 0 ? to_coordinates<T> : from_coordinates<T>;                                        \
    convert(job, n, acsr, ja, ia, nnz, acoo, rowind, colind, info);                                                    \
  }
COORDINATES(zelk_internal_scsrcoo, float)
COORDINATES(zelk_internal_dcsrcoo, double)
COORDINATES(zelk_internal_ccsrcoo, zelk_complex_float)
COORDINATES(zelk_internal_zcsrcoo, zelk_complex_double)
