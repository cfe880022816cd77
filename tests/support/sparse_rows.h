// Sparse matrices in compressed rows, and their dense models.
#pragma once

#include <algorithm>
#include <vector>

#include "simd/width.h"
#include "storage/member.h"
#include "tests/support/elements.h"
#include "tests/support/fill.h"
#include "tests/support/guarded.h"

namespace zelk::ZELK_WIDTH::test {

using namespace zelk::test;
using zelk::test::conjugate, zelk::test::negated, zelk::test::number; // rather than those of the kernels

// How a matrix is drawn.
struct shape {
  int64_t rows, columns;
  int64_t most = 6;         // entries a row, at most: each row draws its own number
  int base = 0;             // of columns and positions
  bool sorted = false;      // columns ascend in every row
  bool has_diagonal = true; // every row stores its diagonal, somewhere
  int64_t every_row = -1;   // the same number of entries in every row
};

// Compressed rows: row i holds the positions pointers[i] to pointers[i + 1] - 1, both counted from `base`.
template <class T> struct sparse_matrix {
  int64_t rows, columns;
  int base;
  std::vector<T> values;
  std::vector<index_t> indices, pointers;

  const index_t *begins() const { return pointers.data(); }
  const index_t *ends() const { return pointers.data() + 1; }
};

// Columns are distinct within a row. Values are small whole numbers, or rough ones that show the order of a sum.
template <class T> sparse_matrix<T> draw(shape s, uint64_t seed = 1, bool rough = false) {
  random_source random(seed);
  sparse_matrix<T> a{s.rows, s.columns, s.base, {}, {}, {index_t(s.base)}};
  for (int64_t i = 0; i < s.rows; ++i) {
    int64_t wanted = std::min(s.every_row >= 0 ? s.every_row : random.below(s.most + 1), s.columns);
    std::vector<index_t> row;
    std::vector<bool> taken(s.columns);
    const auto take = [&](index_t j) {
      if (!taken[j]) row.push_back(j);
      taken[j] = true;
    };
    if (s.has_diagonal && i < s.columns) take(i);
    while (int64_t(row.size()) < wanted) take(random.below(s.columns));
    if (s.sorted)
      std::sort(row.begin(), row.end());
    else if (row.size() > 1)
      std::swap(row[0], row[random.below(row.size())]);
    for (index_t j : row) a.indices.push_back(j + s.base);
    a.pointers.push_back(a.indices.size() + s.base);
  }
  a.values = rough ? rough_numbers<T>(a.indices.size(), seed + 1) : whole_numbers<T>(a.indices.size(), seed + 1);
  return a;
}

// The four arrays that the kernels take.
template <class T> struct csr_arrays {
  guarded<T> values;
  guarded<index_t> columns, begins, ends;
  explicit csr_arrays(const sparse_matrix<T> &a, size_t odd_bytes = 0)
      : values(a.values, odd_bytes), columns(a.indices, odd_bytes),
        begins(std::vector<index_t>(a.begins(), a.begins() + a.rows), odd_bytes),
        ends(std::vector<index_t>(a.ends(), a.ends() + a.rows), odd_bytes) {}
};

// Row-major, `columns` elements a row. Repeated entries add up.
template <class T> std::vector<T> dense(const sparse_matrix<T> &a) {
  std::vector<T> all(a.rows * a.columns);
  for (int64_t i = 0; i < a.rows; ++i) {
    for (int64_t p = a.pointers[i] - a.base; p < a.pointers[i + 1] - a.base; ++p) {
      T &x = all[i * a.columns + a.indices[p] - a.base];
      x = sum_of(x, a.values[p]);
    }
  }
  return all;
}

inline bool is_used(member m, int64_t i, int64_t j) {
  if (m.kind == matrix_kind::general) return true;
  if (i == j) return m.kind != matrix_kind::skew && !m.is_unit();
  return m.kind != matrix_kind::diagonal && (j < i) == m.is_lower();
}

// The matrix that a member works with when it is given `a`, dense: its part of `a`, completed, transposed, conjugated.
template <class T> std::vector<T> meant(const sparse_matrix<T> &a, member m) {
  const std::vector<T> all = dense(a);
  const int64_t n = a.columns;
  std::vector<T> result(m.transposes() ? n * a.rows : a.rows * n);
  auto put = [&](int64_t i, int64_t j, T value) {
    result[m.transposes() ? j * a.rows + i : i * n + j] = m.conjugates() ? conjugate(value) : value;
  };
  for (int64_t i = 0; i < a.rows; ++i) {
    if (m.is_unit()) put(i, i, number<T>(1));
    for (int64_t j = 0; j < n; ++j) {
      if (!is_used(m, i, j)) continue;
      const T x = all[i * n + j];
      put(i, j, x);
      if (!m.is_mirrored() || i == j) continue;
      put(j, i, m.kind == matrix_kind::skew ? negated(x) : m.kind == matrix_kind::hermitian ? conjugate(x) : x);
    }
  }
  return result;
}

// NaN in every entry that a member must not read.
template <class T> void poison_unused(sparse_matrix<T> &a, member m) {
  for (int64_t i = 0; i < a.rows; ++i) {
    for (int64_t p = a.pointers[i] - a.base; p < a.pointers[i + 1] - a.base; ++p)
      if (!is_used(m, i, a.indices[p] - a.base)) a.values[p] = nans<T>(1)[0];
  }
}

} // namespace zelk::ZELK_WIDTH::test
