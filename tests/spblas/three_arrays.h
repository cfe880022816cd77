// A sparse matrix in guarded arrays, as the classic kernels take and fill it.
#pragma once

#include "tests/spblas/matrices.h"
#include "tests/support/guarded.h"

namespace zelk::ZELK_WIDTH::test {

template <class T> struct three_arrays {
  guarded<T> values;
  guarded<index_t> indices, pointers;

  // Room for `count` entries, filled with what no result holds.
  three_arrays(int64_t count, int64_t lines)
      : values(nans<T>(count), 1), indices(std::vector<index_t>(count, -77), 1),
        pointers(std::vector<index_t>(lines + 1, -77), 1) {}
  three_arrays(const sparse_matrix<T> &a) : values(a.values, 1), indices(a.indices, 1), pointers(a.pointers, 1) {}

  // Single items: the arrays are aligned to nothing.
  unaligned<index_t> &start(int64_t line) { return anywhere(pointers.data())[line]; }
  index_t index(int64_t p) const { return anywhere(indices.data())[p]; }

  // What the arrays hold, without the room behind the last entry.
  sparse_matrix<T> matrix(int64_t rows, int64_t columns, int base) const {
    sparse_matrix<T> a{rows, columns, base, values.values(), indices.values(), pointers.values()};
    a.values.resize(a.pointers[rows] - base);
    a.indices.resize(a.pointers[rows] - base);
    return a;
  }
  testing::AssertionResult operator==(const three_arrays &other) const {
    return both(both(same_bits(pointers.values(), other.pointers.values()),
                     same_bits(indices.values(), other.indices.values())),
                same_bits(values.values(), other.values.values()));
  }
};

template <class T> testing::AssertionResult same(const sparse_matrix<T> &a, const sparse_matrix<T> &b) {
  return both(both(same_bits(a.pointers, b.pointers), same_bits(a.indices, b.indices)), same_bits(a.values, b.values));
}

// A matrix from its entries as they shall lie, (row, column) from 0; values 1, 2, 3 ...
template <class T>
sparse_matrix<T> with_entries(int64_t rows, int64_t columns, int base, std::vector<std::pair<int, int>> places) {
  sparse_matrix<T> a{rows, columns, base, {}, {}, std::vector<index_t>(rows + 1, base)};
  for (auto [i, j] : places) {
    const double value = a.values.size() + 1;
    a.values.push_back(make<T>([=] { return value; }));
    a.indices.push_back(j + base);
    for (int64_t next = i + 1; next <= rows; ++next) ++a.pointers[next];
  }
  return a;
}

// The same matrix with every row sorted by column; of equal columns the first stays first.
template <class T> sparse_matrix<T> sorted(const sparse_matrix<T> &a) {
  sparse_matrix<T> b = a;
  for (int64_t i = 0; i < a.rows; ++i) {
    std::vector<int64_t> order;
    for (int64_t p = a.pointers[i] - a.base; p < a.pointers[i + 1] - a.base; ++p) order.push_back(p);
    std::stable_sort(order.begin(), order.end(), [&](auto p, auto q) { return a.indices[p] < a.indices[q]; });
    for (size_t k = 0; k < order.size(); ++k) {
      b.values[a.pointers[i] - a.base + k] = a.values[order[k]];
      b.indices[a.pointers[i] - a.base + k] = a.indices[order[k]];
    }
  }
  return b;
}

// The entries that keep(row, column, value) accepts, in their order.
template <class T, class Keep> sparse_matrix<T> filtered(const sparse_matrix<T> &a, const Keep &keep) {
  sparse_matrix<T> b{a.rows, a.columns, a.base, {}, {}, {index_t(a.base)}};
  for (int64_t i = 0; i < a.rows; ++i) {
    for (int64_t p = a.pointers[i] - a.base; p < a.pointers[i + 1] - a.base; ++p) {
      if (!keep(i, int64_t(a.indices[p]) - a.base, a.values[p])) continue;
      b.values.push_back(a.values[p]);
      b.indices.push_back(a.indices[p]);
    }
    b.pointers.push_back(b.values.size() + a.base);
  }
  return b;
}

template <class T> bool not_zero(T x) {
  if constexpr (is_complex<T>)
    return !(x.re == 0 && x.im == 0);
  else
    return !(x == 0);
}

} // namespace zelk::ZELK_WIDTH::test
