// Matrices in compressed rows, as callers pass them.
#pragma once

#include "simd/reg.h"
#include "simd/width.h"

namespace zelk::ZELK_WIDTH {

// The entries of one row, in storage order. `columns` holds indices as they are stored.
template <class T> struct csr_row {
  int64_t count;
  const T *values;
  const unaligned<index_t> *columns;
};

// Four arrays: values, columns and the positions where each row begins and ends. Positions count from that of the first
// row, whatever the base of the columns. A row that ends where it begins, or earlier, is empty.
template <class T> struct csr_matrix {
  const T *values;
  const unaligned<index_t> *columns, *begins, *ends;
  index_t first_column; // the index that stands for column 0

  csr_matrix(const T *val, const index_t *indx, const index_t *pntrb, const index_t *pntre, index_t first_column)
      : values(val), columns(anywhere(indx)), begins(anywhere(pntrb)), ends(anywhere(pntre)),
        first_column(first_column) {}

  // Rows count from 0.
  ZELK_INLINE csr_row<T> row(int64_t i) const {
    const int64_t begin = begins[i], end = ends[i], from = begin - begins[0];
    return {end > begin ? end - begin : 0, values + from, columns + from};
  }
};

} // namespace zelk::ZELK_WIDTH
