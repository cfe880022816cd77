// A sparse matrix, beyond the caches unless its size is given.
#pragma once

#include "bench/support/machine.h"

namespace zelk::bench {

// A square matrix with `length` entries in every row, or, mixed, half as many to half as many more, near the diagonal,
// which comes last.
template <class I, class T> struct band {
  I rows, base;
  int64_t entries;
  std::shared_ptr<T> values;
  std::shared_ptr<I> columns, pointers;

  band(I length, I base, bool mixed = false, int64_t size = 256 << 20)
      : rows(size / (length * (sizeof(T) + sizeof(I)))), base(base), entries(0) {
    values = buffer<T>(int64_t(rows) * length * 2, 0.01);
    // Not a power of two away from the values: some processors take such addresses for one.
    columns = {new I[int64_t(rows) * length * 2 + (1 << 18)], std::default_delete<I[]>()};
    pointers = {new I[rows + 1], std::default_delete<I[]>()};
    uint64_t state = 1;
    for (I i = 0; i < rows; ++i) {
      pointers.get()[i] = entries + base;
      I column = std::max<I>(0, i - 80 * length);
      state = state * 6364136223846793005u + 1442695040888963407u;
      const I count = mixed ? length / 2 + I((state >> 33) % (length + 1)) : length;
      for (I p = 1; p < count && column < i; ++p) {
        state = state * 6364136223846793005u + 1442695040888963407u;
        columns.get()[entries++] = column + base;
        column += 1 + (state >> 33) % 79;
      }
      columns.get()[entries++] = i + base;
    }
    pointers.get()[rows] = entries + base;
  }

  // The matrix, a vector read, and one read or written.
  double bytes() const {
    return double(entries) * (sizeof(T) + sizeof(I)) + double(rows) * (sizeof(I) + 2 * sizeof(T));
  }
};

} // namespace zelk::bench
