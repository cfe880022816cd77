// Compressed rows to and from a dense matrix.
#include <algorithm>
#include <cstring>
#include <limits>

#include "storage/compressed.h"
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

// The same part of the transposed matrix: triangles change places.
static int64_t transposed(int64_t part) { return part == whole ? whole : upper - part; }

// These two return the row, from 1, whose entries found no room.
template <class T> static int64_t from_contiguous_rows(int64_t part, int64_t m, int64_t n, const unaligned<T> *dense,
                                                       int64_t ld, compressed_writer<T> to, int64_t room) {
  for (int64_t i = 0; i < m; ++i) {
    const range columns = columns_in(part, i, n);
    if (!add_row(to, dense + i * ld, columns.from, columns.to, room)) return i + 1;
    to.end_line(i);
  }
  return 0;
}

// The elements of one row lie far apart, but close to those of the next rows. So rows are taken in groups: their
// entries are first counted, then placed.
template <class T> static int64_t from_contiguous_columns(int64_t part, int64_t m, int64_t n, const unaligned<T> *dense,
                                                          int64_t ld, compressed_writer<T> to, int64_t room) {
  constexpr int64_t together = 512 / sizeof(T);
  for (int64_t first = 0; first < m; first += together) {
    const int64_t last = std::min(first + together, m);
    const auto each_entry = [=](const auto &visit) {
      for (int64_t j = 0; j < n; ++j) {
        const range rows = columns_in(transposed(part), j, m);
        each_nonzero(dense + j * ld, std::max(first, rows.from), std::min(last, rows.to), [&](int64_t i, T value) {
          visit(i - first, j, value);
          return true;
        });
      }
    };
    unaligned<index_t> starts[together + 1];
    count_by_line(last - first, 0, starts, each_entry);
    const int64_t before = to.count;
    int64_t full = 0;
    for (int64_t i = first; i < last && !full; ++i) {
      to.count = before + starts[i - first + 1];
      if (to.count > room)
        full = i + 1;
      else
        to.end_line(i);
    }
    if (to.values) {
      place_by_line(last - first, 0, starts, each_entry, [=](int64_t at, int64_t j, T value) {
        if (before + at >= room) return;
        to.indices[before + at] = index_t(j + to.base);
        to.values[before + at] = value;
      });
    }
    if (full) return full;
  }
  return 0;
}

template <class T> static void from_dense ZELK_SPBLAS_DENSE_ARGS(index_t, T) {
  const bool fills = job[5] != 0;
  const int64_t part = job[3], countable = std::numeric_limits<index_t>::max() - (job[2] != 0);
  const int64_t room = fills && job[4] >= 0 ? std::min<int64_t>(job[4], countable) : countable; // negative: no limit
  const compressed_writer<T> to(fills ? acsr : nullptr, fills ? ja : nullptr, ia, job[2] != 0);
  if (part < lower || part > whole) return;
  const auto convert = job[1] == 0 ? from_contiguous_rows<T> : from_contiguous_columns<T>;
  *info = index_t(convert(part, *m, *n, anywhere(adns), *lda, to, room));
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
    else // contiguous columns are the rows of the transpose
      clear(transposed(part), *n, *m, adns, *lda);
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
