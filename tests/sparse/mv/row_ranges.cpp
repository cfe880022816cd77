// The kernels for ranges of rows that lie back to back, to the last bit.
#include "rounding/products.h"
#include "sparse/kernels.h"
#include "tests/support/fill.h"
#include "tests/support/guarded.h"
#include "tests/support/steps.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace zelk::test::ZELK_WIDTH {

using namespace zelk::ZELK_WIDTH;

// Checks the kernels for a range of rows against plain models that repeat their order of additions
// and their rounding, and compares bits. rows builds a random matrix; row_sum_of and
// pattern_sum_of add up one row with and without its values, and scaled and scaled_pattern bring
// in alpha, beta and the old y. check runs the plain, dot, pattern and transposed kernels on one
// matrix. long_rows is both the average length above which rows with values are added in lanes and
// the number of those lanes.
constexpr index_t long_rows = wide_index ? 4 : 8;

template <class T> inline constexpr bool is_complex_single = is_complex<T> && sizeof(real_of<T>) == 4;

// The single entries of single complex rows are rounded whole.
template <class T> static T add_one(T sum, T p, T q) {
  return is_complex_single<T> ? sum_of(sum, half_fused_product(p, q)) : add_half_fused(sum, p, q);
}

// The rows first to last - 1 of a matrix with rows of the given lengths, in a vector x of 60.
template <class T> struct rows {
  std::vector<index_t> pointers, columns;
  std::vector<T> values;
  index_t base;
  // The braces make pointers a vector with the single element base; parentheses would make base
  // zeros. Lengths 3, 8, 0 from base 1 give the pointers 1, 4, 12, 12. Columns are drawn at
  // random, so a row may have them out of order or twice.
  rows(const std::vector<index_t> &lengths, index_t base) : pointers{base}, base(base) {
    random_source random(lengths.size());
    for (index_t length : lengths) pointers.push_back(pointers.back() + length);
    for (index_t p = base; p < pointers.back(); ++p) columns.push_back(base + random.below(60));
    values = rough_numbers<T>(columns.size(), 21);
  }
  index_t count() const { return index_t(pointers.size()) - 1; }
  // The division rounds down, so 14 entries in 3 rows count as 4 and still pass as short where
  // long_rows is 4. There must be at least one row.
  index_t average() const { return (pointers.back() - base) / count(); }
};

// The average of the whole range picks the method, not the length of this row: a long row among
// short ones is added in turn, and a short one among long ones goes through the lanes. The factors
// change places between the two, and this order has to be kept for the bits to agree.
template <class T> static T row_sum_of(const rows<T> &a, index_t i, const std::vector<T> &x) {
  const index_t length = a.pointers[i + 1] - a.pointers[i], first = a.pointers[i] - a.base;
  const auto value = [&](index_t p) { return a.values[first + p]; };
  const auto element = [&](index_t p) { return x[a.columns[first + p] - a.base]; };
  T single{};
  if (a.average() <= long_rows) {
    for (index_t p = 0; p < length; ++p) single = add_one(single, value(p), element(p));
    return single;
  }
  std::vector<T> sums(long_rows);
  index_t p = 0;
  // Only whole groups go into the lanes. With 4 lanes and 11 entries, 8 are spread over the lanes
  // and the last 3 are summed up in single, which joins after the lanes have met.
  for (; p < length / long_rows * long_rows; ++p)
    sums[p % long_rows] = add_half_fused(sums[p % long_rows], element(p), value(p));
  for (; p < length; ++p) single = add_one(single, element(p), value(p));
  return sum_of(std::is_same_v<T, float> ? meet_as_neighbours(sums) : meet(sums), single);
}

template <class T> static T pattern_sum_of(const rows<T> &a, index_t i, const std::vector<T> &x) {
  const index_t length = a.pointers[i + 1] - a.pointers[i], lanes = is_complex<T> ? long_rows : 4;
  const auto element = [&](index_t p) { return x[a.columns[a.pointers[i] - a.base + p] - a.base]; };
  T sum{};
  index_t p = 0;
  // For real types the lanes are used from an average of exactly 4 on, without rounding down: 12
  // entries in 3 rows qualify, 11 don't. Complex rows always use them.
  if (is_complex<T> || a.pointers.back() - a.base >= 4 * a.count()) {
    std::vector<T> sums(lanes);
    for (; p < length / lanes * lanes; ++p) sums[p % lanes] = sum_of(sums[p % lanes], element(p));
    sum = std::is_same_v<T, float> ? meet_as_neighbours(sums) : meet(sums);
  }
  // Unlike in row_sum_of, the rest is added straight to the sum of the lanes and has no sum of its
  // own.
  for (; p < length; ++p) sum = sum_of(sum, element(p));
  return sum;
}

// Which product is rounded first depends on the average: beta * y for long rows, alpha * s for
// short ones, the other being added to it. Single complex numbers have both products rounded
// before they are added.
template <class T> static T scaled(const rows<T> &a, T alpha, T s, T beta, T y) {
  if (is_complex_single<T>) return sum_of(half_fused_product(s, alpha), half_fused_product(y, beta));
  if (a.average() > long_rows) return add_half_fused(half_fused_product(y, beta), s, alpha);
  return add_half_fused(half_fused_product(s, alpha), y, beta);
}

// The order of a pattern's products with alpha and beta is that of the default kernels: a row with one entry of value
// one adds up to the same sum.
template <class T> static T scaled_pattern(T alpha, T s, T beta, T y) {
  if constexpr (!is_complex<T>) {
    return is_zero(beta) ? alpha * s : std::fma(alpha, s, beta * y);
  } else {
    const index_t pointers[] = {0, 1}, column = 0;
    const T one = zelk::number<T>(1);
    // The sum s plays the part of x for a matrix with one row and one entry of value one. The
    // kernel writes into y, which is this function's own copy.
    mv_kernels<T>::by_rows(0, 1, 0, pointers, pointers + 1, &column, &one, alpha, beta, &s, &y, sparse_as_is,
                           {sparse_general, 0, 0});
    return y;
  }
}

template <class T> static void check(const std::vector<index_t> &lengths, index_t base) {
  using kernels = mv_kernels<T>;
  SCOPED_TRACE(testing::Message() << lengths.size() << " rows from " << base << ", size " << sizeof(T)
                                  << (is_complex<T> ? " complex" : ""));
  const rows<T> a(lengths, base);
  const auto n = a.count();
  // x has n + 60 elements because it is read in two ways: by column, up to 59, and by row for the
  // dot product and the transposed kernel, from element start on.
  const auto scalars = rough_numbers<T>(2, 22), x = rough_numbers<T>(n + 60, 23), old = rough_numbers<T>(n, 24);
  const T alpha = scalars[0], beta = scalars[1];
  const guarded<T> xs(x, 1), values(a.values, 2);
  const guarded<index_t> columns(a.columns, 1), pointers(a.pointers, 3);
  // Shifted by base, so that a stored column can be used as an index without subtracting it.
  const T *const stored_x = xs.data() - base;
  constexpr index_t start = 11; // in the whole matrix

  for (bool reads_y : {false, true}) {
    // y_dot is copied before any kernel runs, so both kernels start from the same y. NaN stands in
    // it where y mustn't be read.
    guarded<T> y(reads_y ? old : nans<T>(n), 1), y_dot(y);
    T dot = alpha;
    const auto range = reads_y ? kernels::range_beta : kernels::range;
    const auto range_dot = reads_y ? kernels::range_dot_beta : kernels::range_dot;
    EXPECT_EQ(range(start, start + n, base, beta, alpha, y, stored_x, values, pointers, columns), n);
    EXPECT_EQ(range_dot(start, start + n, base, beta, alpha, y_dot, &dot, stored_x, values, pointers, columns), &dot);
    std::vector<T> expected(n);
    T expected_dot{};
    for (index_t i = 0; i < n; ++i) {
      const T s = row_sum_of(a, i, x);
      // The kernels without beta are still handed one, but the expected value leaves it out.
      expected[i] = reads_y ? scaled(a, alpha, s, beta, old[i]) : half_fused_product(s, alpha);
      expected_dot = add_fused(expected_dot, expected[i], x[start + i]);
    }
    EXPECT_TRUE(same_bits(y.values(), expected));
    EXPECT_TRUE(same_bits(y_dot.values(), expected));
    EXPECT_TRUE(same_bits(dot, expected_dot));

    // The pattern's arrays are indexed by the row in the whole matrix.
    guarded<T> y_pattern(reads_y ? old : nans<T>(n));
    // There is one pattern kernel for both cases, and a beta of zero tells it not to read y.
    const T pattern_beta = reads_y ? beta : T{};
    kernels::pattern(start, start + n, base, pattern_beta, alpha, y_pattern.data() - start, stored_x,
                     pointers.data() - start, columns);
    for (index_t i = 0; i < n; ++i) expected[i] = scaled_pattern(alpha, pattern_sum_of(a, i, x), pattern_beta, old[i]);
    EXPECT_TRUE(same_bits(y_pattern.values(), expected));
  }

  for (T scale : {beta, T{}}) {
    std::vector<T> expected = is_zero(scale) ? nans<T>(60) : std::vector<T>(x.begin(), x.begin() + 60);
    guarded<T> y(expected, 1);
    EXPECT_EQ(kernels::transposed(n, 60, base, scale, alpha, y, xs.data() + start, values, pointers, columns),
              y.data());
    // All 60 elements are scaled before anything is added, those without an entry in their column
    // included.
    for (T &e : expected) e = is_zero(scale) ? T{} : half_fused_product(scale, e);
    for (index_t i = 0, p = 0; i < n; ++i) {
      // p runs on from row to row, as the rows lie back to back. The product of alpha and the
      // row's x is rounded once and then used for each entry.
      for (const T h = half_fused_product(alpha, x[start + i]); p < a.pointers[i + 1] - base; ++p) {
        T &to = expected[a.columns[p] - base];
        to = is_complex<T> ? sum_of(to, half_fused_product(h, a.values[p])) : add_fused(to, h, a.values[p]);
      }
    }
    EXPECT_TRUE(same_bits(y.values(), expected));
  }
}

// Enough short rows to be added up side by side.
static std::vector<index_t> short_lengths(index_t count, index_t longest) {
  random_source random(longest);
  std::vector<index_t> lengths(count);
  for (index_t &length : lengths) length = random.below(longest + 1);
  return lengths;
}

TEST(sparse_mv, works_ranges_of_rows) {
  // Rows of all lengths; averages on both sides of each threshold: 3, 4, 5, 8 and 9.
  const std::vector<index_t> shapes[] = {{0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 25, 33},
                                         {3, 8, 0},
                                         {12, 0, 0},
                                         {11, 1, 2},
                                         {15, 0, 0},
                                         {9, 5, 12, 0},
                                         {8, 9},
                                         {9, 9},
                                         {0, 27},
                                         {7},
                                         {0},
                                         short_lengths(49, 7),
                                         short_lengths(49, 20),
                                         short_lengths(4129, 7),
                                         short_lengths(4129, 20)};
  for (const auto &lengths : shapes) {
    for (index_t base : {0, 1}) {
      check<float>(lengths, base);
      check<double>(lengths, base);
      check<zelk_complex_float>(lengths, base);
      check<zelk_complex_double>(lengths, base);
    }
  }
  // Without rows only the dot product is written, and the transposed product's y scaled.
  const index_t pointer = 0;
  double y[] = {1, 2}, dot = 5;
  // Beta is 3 and alpha 2. The null arrays may not be touched, also where the range is reversed as
  // in 4 to 3. The last call scales y from 1, 2 to 3, 6 although there are no rows.
  mv_kernels<double>::range_beta(4, 4, 0, 3, 2, y, nullptr, nullptr, &pointer, nullptr);
  mv_kernels<double>::pattern(4, 4, 0, 3, 2, y, nullptr, nullptr, nullptr);
  mv_kernels<double>::range_dot(4, 3, 0, 3, 2, y, &dot, nullptr, nullptr, nullptr, nullptr);
  EXPECT_TRUE(dot == 0 && y[0] == 1 && y[1] == 2);
  mv_kernels<double>::transposed(0, 2, 0, 3, 2, y, nullptr, nullptr, &pointer, nullptr);
  EXPECT_TRUE(y[0] == 3 && y[1] == 6);
}

} // namespace zelk::test::ZELK_WIDTH
