// How the sweeps of the LU smoother round. A second row shows what the forward sweep made of the first one.
#include "sparse/kernels.h"
#include "tests/sparse/smooth/rows.h"
#include "tests/support/bits.h"
#include "tests/support/guarded.h"

namespace zelk::test::ZELK_WIDTH {

using namespace zelk::ZELK_WIDTH;

// Groups of eight: the first four products are fused onto the others.
template <class T> static T subtract_by_eights(T sum, const row_numbers<T> &row) {
  const auto &[a, x] = row;
  size_t k = 0;
  // Twelve entries make one group of eight here; the four behind it go one at a time below, not as
  // a group of four.
  for (; k + 8 <= a.size(); k += 8) {
    T p[4];
    for (int j = 0; j < 4; ++j) p[j] = zelk::fma(a[k + j], x[k + j], a[k + 4 + j] * x[k + 4 + j]);
    // Lanes 0 and 2 and lanes 1 and 3 are added first, then the two sums; another order would
    // round differently.
    sum = sum - ((p[0] + p[2]) + (p[1] + p[3]));
  }
  // Runs from the last entry down to k. An empty row ends at once, as 0 > 0 fails.
  for (size_t last = a.size(); last-- > k;) sum = zelk::fma(-a[last], x[last], sum);
  return sum;
}

// Solves two rows by lu() and by lu_packed() and compares both with models. The first row has
// count inner and outer further entries, the second one just the first unknown.
template <class T> static void check_rows(size_t count, size_t outer, bool zeros) {
  const row_numbers<T> row(count, 3 + count, zeros), behind(outer, 50 + outer, zeros);
  const T b = zeros ? T(-0.0) : rough_numbers<T>(1, 6)[0], d = rough_numbers<T>(1, 7)[0];
  // x[1] := -0 - 1·x[0], so it is x[0] as the forward sweep left it, negated.
  std::vector<T> x = {9, 9}, values, diagonal = {d, 1}, right_side = {b, T(-0.0)};
  // Here the second row is the single entry behind the count + outer ones of the first row.
  std::vector<index_t> row_ptr = {0, index_t(count + outer), index_t(count + outer + 1)}, columns;
  std::vector<int16_t> offsets;
  const auto add = [&](const row_numbers<T> &numbers, bool is_outer) {
    for (size_t k = 0; k < numbers.a.size(); ++k) {
      columns.push_back(x.size());
      // Packed offsets of outer entries count from behind the two rows, so x[2] has offset 0 as an
      // outer entry but 2 as an inner one.
      offsets.push_back(x.size() - (is_outer ? 2 : 0));
      x.push_back(numbers.x[k]);
      values.push_back(numbers.a[k]);
    }
  };
  add(row, false);
  add(behind, true);
  columns.push_back(0);
  // The packed form counts from the row itself: column 0 seen from row 1 is -1.
  offsets.push_back(-1);
  values.push_back(1);

  const guarded<T> a(values), pivots(diagonal), rhs(right_side);
  guarded<T> plain(x), packed(x);
  using kernels = smooth_kernels<T>;
  EXPECT_EQ(kernels::lu(5, 7, nullptr, pivots, a, guarded<index_t>(row_ptr), guarded<index_t>(columns), plain, rhs), 0);
  row_numbers<T> both = row;
  both.a.insert(both.a.end(), behind.a.begin(), behind.a.end());
  both.x.insert(both.x.end(), behind.x.begin(), behind.x.end());
  // Without packing, inner and outer entries are one row, rounded alike in both sweeps, so x[0]
  // and the negated x[1] must agree.
  const T in_lanes = subtract_in_order(sizeof(T) == 4 ? rounded_by_8 : rounded_by_4, b, both) / d;
  EXPECT_TRUE(same_bits(std::vector<T>{plain.data()[0], -plain.data()[1]}, {in_lanes, in_lanes}));

  const guarded<uint8_t> inner_count(std::vector<uint8_t>{uint8_t(count), 1}),
      outer_count(std::vector<uint8_t>{uint8_t(outer), 0});
  EXPECT_EQ(kernels::lu_packed(2, nullptr, inner_count, outer_count, guarded<int16_t>(offsets), a, pivots, packed, rhs),
            0);
  // The sweeps differ in the inner entries alone: eights forward, fours backward. Outer entries
  // continue the same sum by fours in both.
  const T forward = subtract_by_fours(subtract_by_eights(b, row), behind) / d,
          backward = subtract_by_fours(subtract_by_fours(b, row), behind) / d;
  EXPECT_TRUE(same_bits(std::vector<T>{packed.data()[0], -packed.data()[1]}, {backward, forward}));
}

TEST(sparse_smooth, rounds_factor_sweeps_as_told) {
  // Counts on both sides of the group sizes: 12 is an eight and four single entries forward but
  // three fours backward, and 23 leaves seven.
  for (size_t count : {0, 3, 4, 7, 8, 9, 12, 15, 16, 23}) {
    for (size_t outer : {0, 3, 9}) {
      for (bool zeros : {false, true}) {
        SCOPED_TRACE(testing::Message() << count << " and " << outer << " entries" << (zeros ? ", all zero" : ""));
        check_rows<float>(count, outer, zeros);
        check_rows<double>(count, outer, zeros);
      }
    }
  }
}

// Complex types fix less: whole numbers show the formula. Handles don't reach their packed kernels.
template <class T> static void check_complex() {
  const auto numbers = whole_numbers<T>(9, 5);
  // x[k] is numbers[k - 1] and its factor numbers[k], for k from 1 to 6; x[0] is the unknown.
  std::vector<T> x = {T{}, numbers[0], numbers[1], numbers[2], numbers[3], numbers[4], numbers[5]};
  T rest = numbers[6];
  for (int k = 1; k < 7; ++k) rest = sum_of(rest, negated(product_of(numbers[k], x[k])));
  const guarded<T> a(std::vector<T>(numbers.begin() + 1, numbers.begin() + 7)), d(std::vector<T>{number<T>(0, 2)}),
      b(std::vector<T>{numbers[6]});
  guarded<T> found(x);
  // Five inner entries, then an outer one: its 5 counts from behind the only row, which makes it
  // x[6].
  const std::vector<int16_t> offsets = {1, 2, 3, 4, 5, 5};
  const uint8_t inner = 5, outer = 1;
  smooth_kernels<T>::lu_packed(1, nullptr, &inner, &outer, guarded<int16_t>(offsets), a, d, found, b);
  // The diagonal is 2i, and (re + i·im) / 2i = im / 2 - i·re / 2. Whole numbers keep this exact.
  EXPECT_EQ(found.data()[0].re, rest.im / 2);
  EXPECT_EQ(found.data()[0].im, -rest.re / 2);
}
TEST(sparse_smooth, sweeps_packed_complex_rows) {
  check_complex<zelk_complex_float>();
  check_complex<zelk_complex_double>();
}

} // namespace zelk::test::ZELK_WIDTH
