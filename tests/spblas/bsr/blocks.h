// Block matrices in all the forms that callers may store, entry by entry.
#pragma once

#include <vector>

#include "simd/width.h"
#include "tests/spblas/matrices.h"

namespace zelk::ZELK_WIDTH::test {

// Block rows in any order, with blocks twice and empty rows; positions begin at 5, and columns may be shifted.
template <class T> struct stored_blocks {
  int64_t rows, size;
  int base;
  index_t shift;
  std::vector<T> values;
  std::vector<index_t> columns, begins, ends;

  int64_t order() const { return rows * size; }

  // Calls work(i, j, value) for every stored entry of the matrix, row i and column j.
  template <class Work> void for_entries(const Work &work) {
    for (int64_t row = 0; row < rows; ++row) {
      for (int64_t p = begins[row] - begins[0]; p < ends[row] - begins[0]; ++p) {
        const int64_t column = columns[p] + (base ? shift - 1 : -shift);
        for (int64_t r = 0; r < size; ++r) {
          for (int64_t c = 0; c < size; ++c)
            work(row * size + r, column * size + c, values[(p * size + (base ? c : r)) * size + (base ? r : c)]);
        }
      }
    }
  }
};

struct block_shape {
  int64_t rows, size;
  int base;
  index_t shift = 0;
  bool rough = false;
  bool sorted = false; // and every row has its diagonal block, once
};

template <class T> stored_blocks<T> draw_blocks(const block_shape &s) {
  stored_blocks<T> a{s.rows, s.size, s.base, s.shift, {}, {}, {}, {}};
  random_source random(s.size);
  for (int64_t i = 0; i < s.rows; ++i) {
    a.begins.push_back(5 + a.columns.size());
    std::vector<int64_t> chosen;
    const int64_t count = i == 1 && !s.sorted ? 0 : 4;
    for (int64_t k = 0; k < count; ++k) chosen.push_back(k == 1 ? i : random.below(s.rows));
    if (s.sorted) {
      std::sort(chosen.begin(), chosen.end());
      chosen.erase(std::unique(chosen.begin(), chosen.end()), chosen.end());
    }
    for (int64_t j : chosen) a.columns.push_back(j + (s.base ? 1 - s.shift : s.shift));
    a.ends.push_back(5 + a.columns.size() - (count == 0)); // may end before it begins
  }
  const int64_t elements = a.columns.size() * s.size * s.size;
  a.values = s.rough ? rough_numbers<T>(elements, 1) : whole_numbers<T>(elements, 1);
  return a;
}

} // namespace zelk::ZELK_WIDTH::test
