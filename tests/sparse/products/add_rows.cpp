// Rows of alpha·A + B, against a plain model of their order and rounding.
#include <algorithm>

#include "sparse/kernels.h"
#include "tests/sparse/matrices.h"
#include "tests/support/steps.h"

namespace zelk::test::ZELK_WIDTH {

// Columns count from 0, blocks are stored by rows.
template <class T> struct block_row {
  // Each column owns size * size consecutive values, so the block of entry k starts at k * size *
  // size. A column may occur more than once.
  std::vector<index_t> columns;
  std::vector<T> values;
};

template <class T>
static block_row<T> sum_sorted(index_t block, T alpha, const block_row<T> &a, const block_row<T> &b) {
  block_row<T> c;
  for (size_t i = 0, j = 0; i < a.columns.size() || j < b.columns.size();) {
    // The smaller column goes first, and if one row is used up the other is taken. Equal columns
    // are taken together, one from each side: columns 2, 2 in A and 2 in B give one joined entry
    // and one of A alone.
    const bool takes_a = i < a.columns.size() && (j == b.columns.size() || a.columns[i] <= b.columns[j]);
    const bool takes_b = j < b.columns.size() && (i == a.columns.size() || b.columns[j] <= a.columns[i]);
    c.columns.push_back(takes_a ? a.columns[i] : b.columns[j]);
    for (index_t e = 0; e < block; ++e) {
      const T *x = a.values.data() + i * block + e, *y = b.values.data() + j * block + e;
      // Each case rounds differently: a joined entry is fused in one step, an entry of A alone is
      // a rounded product, and one of B alone is copied as it is.
      c.values.push_back(takes_a && takes_b ? add_fused(*y, alpha, *x) : takes_a ? half_fused_product(alpha, *x) : *y);
    }
    i += takes_a, j += takes_b;
  }
  return c;
}

// B's entries go into the last entry of A with their column; those without one are never looked for again.
template <class T>
static block_row<T> sum_unsorted(index_t block, T alpha, const block_row<T> &a, const block_row<T> &b) {
  block_row<T> c = a;
  for (T &value : c.values) value = half_fused_product(alpha, value);
  // The search covers the entries of A and not those appended to c, so a column that B has twice
  // and A hasn't is appended twice. With A's columns 3, 5, 3 and B's 3, 7, 7, the third entry
  // takes B's 3 and the result is 3, 5, 3, 7, 7.
  for (size_t j = 0; j < b.columns.size(); ++j) {
    const T *from = b.values.data() + j * block;
    // i ends one behind the matching entry; 0 means that there is none.
    size_t i = a.columns.size();
    while (i > 0 && a.columns[i - 1] != b.columns[j]) --i;
    for (index_t e = 0; i > 0 && e < block; ++e)
      c.values[(i - 1) * block + e] = sum_of(c.values[(i - 1) * block + e], from[e]);
    if (i > 0) continue;
    c.columns.push_back(b.columns[j]);
    c.values.insert(c.values.end(), from, from + block);
  }
  return c;
}

// As a kernel takes it.
template <class T> struct stored_row {
  // The row's pointers begin at 5 although its arrays begin at element 0, so a kernel passes only
  // if it takes the entries from the start of the arrays and the length from the difference.
  index_t base, by_columns, start, end;
  guarded<index_t> columns;
  guarded<T> values;

  stored_row(const block_row<T> &row, index_t size, index_t base, index_t by_columns)
      : base(base), by_columns(by_columns), start(5), end(5 + row.columns.size()), columns(row.columns),
        values(in_order(row.values, size, by_columns)) {
    for (size_t i = 0; i < columns.size(); ++i) columns.data()[i] += base;
  }
  static std::vector<T> in_order(std::vector<T> values, index_t size, index_t by_columns) {
    for (T *block = values.data(); by_columns && block < values.data() + values.size(); block += size * size) {
      for (index_t i = 0; i < size; ++i) {
        // j stays below i, so each pair is swapped once; a full loop would swap it back.
        for (index_t j = 0; j < i; ++j) std::swap(block[i * size + j], block[j * size + i]);
      }
    }
    return values;
  }
};

TEST(sparse_add_rows, merge_two_rows) {
  for_each_type([](auto type) {
    using T = decltype(type);
    constexpr index_t bound = 12;
    const T alpha = number<T>(0.7, -0.3);
    random_source random(3);
    const auto row = [&](bool sorted, index_t length, index_t block) {
      block_row<T> r;
      for (index_t i = 0; i < length; ++i) r.columns.push_back(random.below(bound)); // some of them twice
      if (sorted) std::sort(r.columns.begin(), r.columns.end());
      r.values = rough_numbers<T>(length * block, random.next());
      return r;
    };
    for (int round = 0; round < 400; ++round) {
      const bool sorted = round & 1;
      // The three bits of orders choose the block order of A, of B and of the sum. Halving round
      // first lets sorted and unsorted rows each meet all eight combinations: round 13 is sorted
      // with orders 6, so A is by rows, B and the sum by columns.
      const index_t size = 1 + random.below(4), block = size * size, orders = round / 2 % 8;
      // Lengths run from 0 to 8, and zero in either factor gives an empty row.
      const auto a = row(sorted, random.below(3) * random.below(5), block);
      const auto b = row(sorted, random.below(3) * random.below(5), block);
      const stored_row<T> x(a, size, round % 3 == 0, orders & 1), y(b, size, round % 5 == 0, orders >> 1 & 1);
      const auto sum = sorted ? sum_sorted(block, alpha, a, b) : sum_unsorted(block, alpha, a, b);
      const stored_row<T> want(sum, size, round % 7 == 0, orders >> 2);
      SCOPED_TRACE(testing::Message() << sizeof(T) << " bytes, round " << round);

      // The results get exactly the room that the model's sum needs.
      guarded<index_t> columns(sum.columns.size()), marker(std::vector<index_t>(bound, 0));
      guarded<T> values(sum.values.size());
      // The sorted kernel takes no further argument, the unsorted one also the marker, with one
      // element for each possible column.
      const auto call = [&](auto kernel, auto... last) {
        kernel(size, bound, x.base, y.base, want.base, x.by_columns, y.by_columns, want.by_columns, &x.start, &x.end,
               x.columns, x.values, &y.start, &y.end, y.columns, y.values, columns, values, alpha, last...);
      };
      if (sorted)
        call(row_kernels<T>::add_sorted);
      else
        call(row_kernels<T>::add_unsorted, marker.data());
      EXPECT_EQ(columns.values(), want.columns.values());
      EXPECT_TRUE(same_bits(values.values(), want.values.values()));
      // The marker must be all zero again afterwards, as it was on entry.
      EXPECT_EQ(marker.values(), std::vector<index_t>(bound, 0));
    }
  });
}

} // namespace zelk::test::ZELK_WIDTH
