// Rough matrices, which show the order of sums and what is rounded, and their rows for scalar models.
#pragma once

#include <vector>

#include "tests/spblas/matrices.h"

namespace zelk::ZELK_WIDTH::test {

template <class T> struct entry {
  int64_t column;
  T value;
};
template <class T> using row_of = std::vector<entry<T>>;

static constexpr int64_t order = 131;

// Long products take rows side by side, short ones don't. Both are tried: empty rows make a matrix long.
static const int64_t row_counts[] = {order, 5000};
template <class T> void lengthen(sparse_matrix<T> &a, int64_t rows) {
  a.rows = rows;
  a.pointers.resize(rows + 1, index_t(a.pointers.back()));
}

// One triangle alone, every second diagonal of it, with or without the main one: most rows are equally long.
template <class T> sparse_matrix<T> draw_triangle(int64_t length, int base, bool lower, bool has_diagonal) {
  sparse_matrix<T> a{order, order, base, {}, {}, {index_t(base)}};
  for (int64_t i = 0; i < order; ++i) {
    for (int64_t k = 0; k < length; ++k) {
      const int64_t away = 2 * (lower ? length - 1 - k : k) + !has_diagonal, j = lower ? i - away : i + away;
      if (j >= 0 && j < order) a.indices.push_back(j + base);
    }
    if (int64_t(a.indices.size()) + base == a.pointers[i]) a.indices.push_back(i + base); // no row is empty
    a.pointers.push_back(a.indices.size() + base);
  }
  a.values = rough_numbers<T>(a.indices.size(), length);
  return a;
}

// A square matrix whose rows all have the same length, or any length up to it, small enough off the diagonal for solves
// to stay finite.
template <class T> struct rough_matrix {
  sparse_matrix<T> a;
  std::vector<row_of<T>> rows;
  rough_matrix(int64_t length, int base, bool sorted, bool even)
      : rough_matrix(draw<T>({.rows = order,
                              .columns = order,
                              .most = length,
                              .base = base,
                              .sorted = sorted,
                              .every_row = even ? length : -1},
                             length, true)) {}
  explicit rough_matrix(sparse_matrix<T> drawn) : a(std::move(drawn)), rows(order) {
    const int base = a.base;
    for (int64_t i = 0; i < order; ++i) {
      for (int64_t p = a.pointers[i] - base; p < a.pointers[i + 1] - base; ++p) {
        const int64_t j = a.indices[p] - base;
        a.values[p] = i == j ? plus(a.values[p], number<T>(2, 0)) : times(a.values[p], number<T>(1 / 32., 0));
        rows[i].push_back({j, a.values[p]});
      }
    }
  }
};

// matrix(length) for lengths around the edges of all blocks.
template <class T, class Work> void for_lengths(int base, bool sorted, const Work &work) {
  for (int64_t length : {1, 2, 3, 4, 5, 7, 8, 9, 11, 15, 16, 17, 31, 33, 38, 63, 64, 65, 70, 79, 130}) {
    SCOPED_TRACE(length);
    for (bool even : {true, false}) work(rough_matrix<T>(length, base, sorted, even));
  }
}

} // namespace zelk::ZELK_WIDTH::test
