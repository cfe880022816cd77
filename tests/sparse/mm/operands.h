// Dense matrices as the kernels of sparse products take them.
#pragma once

#include "tests/support/dense_matrix.h"
#include "tests/support/guarded.h"

namespace zelk::test {

// By rows or by columns, with NaN between its lines. The last element touches an unreadable page.
template <class T> struct dense_operand {
  int64_t rows, columns;
  bool by_rows;
  int64_t ld;
  guarded<T> data;
  dense_operand(const dense_matrix<T> &a, bool by_rows, int64_t gap = 3)
      : rows(a.rows), columns(a.cols), by_rows(by_rows), ld((by_rows ? columns : rows) + gap),
        data(nans<T>(rows && columns ? at(rows - 1, columns - 1) + 1 : 0)) {
    for (int64_t i = 0; i < rows; ++i) {
      for (int64_t j = 0; j < columns; ++j) data.data()[at(i, j)] = a(i, j);
    }
  }
  int64_t at(int64_t i, int64_t j) const { return by_rows ? i * ld + j : i + j * ld; }
  // What became of it; elements between its lines must still be NaN.
  dense_matrix<T> read() const {
    dense_matrix<T> a(rows, columns);
    std::vector<T> rest = data.values();
    for (int64_t i = 0; i < rows; ++i) {
      for (int64_t j = 0; j < columns; ++j) std::swap(a(i, j), rest[at(i, j)]), rest[at(i, j)] = nans<T>(1)[0];
    }
    EXPECT_TRUE(same_bits(rest, nans<T>(rest.size())));
    return a;
  }
};

template <class T> dense_matrix<T> filled(int64_t rows, int64_t columns, std::vector<T> values) {
  dense_matrix<T> a(rows, columns);
  a.elements = std::move(values);
  return a;
}

} // namespace zelk::test
