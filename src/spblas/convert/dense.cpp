// Compressed rows to and from a dense matrix.
#include <algorithm>
#include <cstring>

#include "spblas/compressed.h"
#include "zelk_avx2/spblas_convert.h"

namespace zelk::ZELK_WIDTH {

enum part : int64_t { lower = 0, upper = 1, whole = 2 };

struct range {
  int64_t from, to;
};

// The columns of a row that belong to a part of a matrix with n columns.
static range columns_in(int64_t part, int64_t row, int64_t n) {
  return {part == upper ? row : 0, part == lower ? std::min(row + 1, n) : n};
}

template <class T> static void from_dense ZELK_SPBLAS_DENSE_ARGS(index_t, T) {
  const bool by_rows = job[1] == 0, fills = job[5] != 0;
  const int64_t part = job[3], row_step = by_rows ? *lda : 1, column_step = by_rows ? 1 : *lda;
  const uint64_t capacity = job[4];
  compressed_writer<T> to(fills ? acsr : nullptr, fills ? ja : nullptr, ia, job[2] != 0);
  if (part < lower || part > whole) return;
  for (int64_t i = 0; i < *m; ++i) {
    const range columns = columns_in(part, i, *n);
    const auto *row = anywhere(adns) + i * row_step;
    for (int64_t j = columns.from; j < columns.to; ++j) {
      const T value = row[j * column_step];
      if (is_zero(value)) continue;
      if (fills && uint64_t(to.count) >= capacity) {
        *info = index_t(i + 1);
        return;
      }
      to.add(j, value);
    }
    to.end_line(i);
  }
}

// Clears a part of a matrix whose rows are contiguous.
template <class T> static void clear(int64_t part, int64_t m, int64_t n, T *dense, int64_t ld) {
  for (int64_t i = 0; i < m; ++i) {
    const range columns = columns_in(part, i, n);
    if (columns.from < columns.to)
      std::memset(static_cast<void *>(dense + i * ld + columns.from), 0, (columns.to - columns.from) * sizeof(T));
  }
}

template <class T> static void to_dense ZELK_SPBLAS_DENSE_ARGS(index_t, T) {
  const bool by_rows = job[1] == 0;
  const int64_t part = job[3], row_step = by_rows ? *lda : 1, column_step = by_rows ? 1 : *lda;
  if (part >= lower && part <= whole) {
    if (by_rows)
      clear(part, *m, *n, adns, *lda);
    else // contiguous columns are the rows of the transpose, whose triangles change places
      clear(part == whole ? whole : upper - part, *n, *m, adns, *lda);
  }
  const compressed<T> from(acsr, ja, ia, job[2] != 0);
  for (int64_t i = 0; i < *m; ++i) {
    auto *row = anywhere(adns) + i * row_step;
    for (int64_t p = from.begin(i); p < from.end(i); ++p) {
      const int64_t j = from.index(p);
      if (j < 0 || j >= *n) {
        *info = index_t(i + 1);
        return;
      }
      row[j * column_step] = from.value(p);
    }
  }
}

} // namespace zelk::ZELK_WIDTH

#define DENSE(name, T)                                                                                                 \
  void ZELK_SPBLAS(name) ZELK_SPBLAS_DENSE_ARGS(zelk::ZELK_WIDTH::index_t, T) {                                        \
    using namespace zelk::ZELK_WIDTH;                                                                                  \
    *info = 0;                                                                                                         \
    if (job[0] == 0) from_dense<T>(job, m, n, adns, lda, acsr, ja, ia, info);                                          \
    if (job[0] == 1) to_dense<T>(job, m, n, adns, lda, acsr, ja, ia, info);                                            \
  }
DENSE(zelk_sdnscsr, float)
DENSE(zelk_ddnscsr, double)
DENSE(zelk_cdnscsr, zelk_complex_float)
DENSE(zelk_zdnscsr, zelk_complex_double)
