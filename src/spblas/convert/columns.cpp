// Compressed rows to and from compressed columns: both ways it is a transposition.
#include "storage/compressed.h"
#include "zelk_avx2/spblas_convert.h"

namespace zelk::ZELK_WIDTH {

// Turns compressed rows into compressed columns by running over the entries twice: one pass counts
// the entries of each column to make the starts, the next puts every entry in its column. The same
// function serves both directions, since the columns of a matrix are the rows of its transpose.
// For rows {a b} and {0 c}, ja = 0 1 1 and ia = 0 2 3 become ja1 = 0 0 1 and ia1 = 0 1 3.
template <class T>
static void transpose(int64_t n, compressed<T> from, T *values, index_t *indices, index_t *starts, index_t base) {
  const auto each_entry = [=](const auto &visit) {
    for (int64_t i = 0; i < n; ++i) {
      for (int64_t p = from.begin(i), end = from.end(i); p < end; ++p) visit(from.index(p), i, p);
    }
  };
  // Must come first: placing relies on the starts made here, and both passes must meet the same
  // entries.
  count_by_line(n, base, anywhere(starts), each_entry);
  place_by_line(n, base, anywhere(starts), each_entry,
                [=, to = anywhere(indices), target = anywhere(values)](int64_t at, int64_t i, int64_t p) {
                  to[at] = index_t(i + base);
                  // Without a target, from.value is not called either, so the source values may be
                  // missing.
                  if (target) target[at] = from.value(p);
                });
}

} // namespace zelk::ZELK_WIDTH

#define COLUMNS(name, T)                                                                                               \
  void ZELK_SPBLAS(name) ZELK_SPBLAS_COLUMNS_ARGS(zelk::ZELK_WIDTH::index_t, T) {                                      \
    using namespace zelk::ZELK_WIDTH;                                                                                  \
    *info = 0;                                                                                                         \
    if (job[0] == 0)                                                                                                   \
      transpose<T>(*n, {acsr, ja, ia, job[1]}, job[5] ? acsc : nullptr, ja1, ia1, job[2]);                             \
    else                                                                                                               \
      transpose<T>(*n, {acsc, ja1, ia1, job[2]}, job[5] ? acsr : nullptr, ja, ia, job[1]);                             \
  }
COLUMNS(zelk_internal_scsrcsc, float)
COLUMNS(zelk_internal_dcsrcsc, double)
COLUMNS(zelk_internal_ccsrcsc, zelk_complex_float)
COLUMNS(zelk_internal_zcsrcsc, zelk_complex_double)
