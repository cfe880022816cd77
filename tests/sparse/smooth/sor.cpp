// How over-relaxation rounds, and the product on its split form.
#include "sparse/kernels.h"
#include "tests/sparse/smooth/rows.h"
#include "tests/support/bits.h"
#include "tests/support/dense_matrix.h"
#include "tests/support/guarded.h"

namespace zelk::test::ZELK_WIDTH {

using namespace zelk::ZELK_WIDTH;

// One row, with its diagonal at `places`; the last one is divided by.
template <class T> static void check_row(size_t count, const std::vector<size_t> &places, bool unit, index_t base) {
  // Compares a step on one row with x + omega · (b - A·x) / d. The diagonal is no special case in
  // the sum: it is subtracted with the others, in its place, and so takes part in the rounding by
  // eights.
  row_numbers<T> row(count, count, false);
  const T old = rough_numbers<T>(1, 4)[0], b = rough_numbers<T>(1, 5)[0], omega = rough_numbers<T>(1, 6)[0];
  std::vector<index_t> columns;
  std::vector<T> x = {old}, values = row.a;
  for (size_t k = 0; k < count; ++k) {
    // Entry k first refers to x[k + 1]; x[0] is the unknown.
    columns.push_back(x.size() + base);
    x.push_back(row.x[k]);
  }
  T inverse = 1;
  for (size_t k : places) {
    // These entries now refer to the unknown, so the model multiplies them by its old value. What
    // they referred to before stays in x but has no entry any more.
    columns[k] = base;
    row.x[k] = old;
    // A unit diagonal must not be read from the matrix, hence the NaN there, while the model
    // counts it as 1.
    values[k] = unit ? nans<T>(1)[0] : row.a[k] = T(k + 3);
    if (unit)
      row.a[k] = 1;
    else
      inverse = 1 / row.a[k];
  }
  // The factor is a rounded inverse and not a division, and only the last step is fused.
  const T want = std::fma(inverse, omega * subtract_in_order(rounded_by_8, b, row), old);
  const guarded<index_t> start(std::vector<index_t>{base}), end(std::vector<index_t>{index_t(count) + base});
  guarded<T> found(x);
  EXPECT_EQ(smooth_kernels<T>::sor(1, nullptr, 1, omega, unit, base, start, end, guarded<index_t>(columns),
                                   guarded<T>(values), found, guarded<T>(std::vector<T>{b})),
            0);
  // The elements next to the unknown must come back unchanged.
  x[0] = want;
  EXPECT_TRUE(same_bits(found.values(), x)) << count << " entries, unit " << unit << " size " << sizeof(T);
}

TEST(sparse_smooth, rounds_relaxed_rows_as_told) {
  const auto check = []<class T>(T) {
    for (bool unit : {false, true}) {
      for (size_t count : {1, 3, 7, 8, 9, 15, 16, 17}) {
        check_row<T>(count, {0}, unit, 0);
        check_row<T>(count, {count - 1}, unit, 1);
        // From 8 entries on, places 3 and count - 2 are two different ones, the first of them
        // within the first eight.
        if (count > 7) check_row<T>(count, {3, count - 2}, unit, 1);
      }
    }
  };
  check(float{});
  check(double{});
}

// h less a row's products: single precision adds up rounded ones in double.
template <class T> static double subtract_wide(double sum, const row_numbers<T> &row) {
  if constexpr (std::is_same_v<T, double>) {
    return subtract_by_fours(sum, row);
  } else {
    // The product is rounded to single precision before it is widened. Multiplying in double would
    // keep bits that the kernel doesn't have.
    const auto product = [&](size_t k) { return double(row.a[k] * row.x[k]); };
    size_t k = 0;
    // The same order of lanes as for real rows elsewhere: 0 and 2, 1 and 3, then both sums.
    for (; k + 4 <= row.a.size(); k += 4)
      sum = sum - ((product(k) + product(k + 2)) + (product(k + 1) + product(k + 3)));
    for (size_t last = row.a.size(); last-- > k;) sum = sum - product(last);
    return sum;
  }
}

// The first row of a matrix in the split form; the others have no entries.
template <class T> static void check_split_row(size_t upper, size_t outer) {
  // The split form keeps a diagonal of ones implicit, the strict upper triangle by rows and the
  // outer columns apart. The lower triangle is the upper one transposed, so entries of the first
  // row act on the later rows, too.
  const row_numbers<T> row(upper, upper, false), behind(outer, outer + 20, false);
  const auto some = rough_numbers<T>(3, 4), rest = rough_numbers<T>(upper + 1, 8);
  const T old = some[0], omega = some[1], alpha = some[2];
  const index_t n = upper + 1, cols = n + outer;
  // Row pointers from the second on are equal, which leaves the later rows empty.
  std::vector<index_t> row_ptr(n + 1, upper), columns;
  std::vector<int16_t> offsets;
  std::vector<T> x = {old};
  row_ptr[0] = 0;
  for (size_t k = 0; k < upper; ++k) columns.push_back(k + 1);
  // Outer offsets count from column n, where the square part ends.
  for (size_t k = 0; k < outer; ++k) offsets.push_back(k);
  x.insert(x.end(), row.x.begin(), row.x.end());
  x.insert(x.end(), behind.x.begin(), behind.x.end());
  std::vector<uint8_t> counts(n);
  counts[0] = outer;

  const guarded<index_t> starts(row_ptr), indices(columns);
  const guarded<T> values(row.a), outer_values(behind.a), vector(x);
  const guarded<uint8_t> outer_count(counts);
  const guarded<int16_t> places(offsets);
  guarded<T> found(x), b(rest);
  smooth_kernels<T>::sor_split(n, cols, 1, omega, starts, indices, values, outer_count, places, outer_values, found, b);
  // Outer entries go first, then the upper ones, and for single precision the sum stays in double
  // between them.
  const double h = subtract_wide(subtract_wide(double(rest[0]), behind), row);
  // The diagonal is 1, so nothing is divided. Double precision corrects the old value by omega ·
  // (h - old). Single precision mixes h and the old value, where (1 - omega) · old is already
  // rounded to single, and rounds once more at the end.
  const T relaxed = std::is_same_v<T, double> ? T(std::fma(omega, h - old, old))
                                              : T(std::fma(double(omega), h, double((1 - omega) * old)));
  EXPECT_TRUE(same_bits(std::vector<T>{found.data()[0]}, {relaxed})) << upper << " and " << outer;
  std::vector<T> used_up = rest;
  // The step uses up b: as soon as x[0] is known, its share is taken from the right sides of the
  // later rows. This stands in for a stored lower triangle. b[0] itself stays.
  for (size_t k = 0; k < upper; ++k) used_up[k + 1] = std::fma(-row.a[k], relaxed, rest[k + 1]);
  EXPECT_TRUE(same_bits(b.values(), used_up));

  // y := alpha·A·x + beta·y
  guarded<T> y(rest);
  smooth_kernels<T>::multiply_split(n, cols, alpha, omega, starts, indices, values, nullptr, outer_count, places,
                                    outer_values, vector, y);
  // Begins with the unit diagonal's share, then adds upper and outer entries.
  T sum = old;
  for (size_t k = 0; k < upper; ++k) sum = sum + row.a[k] * row.x[k];
  size_t k = 0;
  // Whole fours of outer entries are rounded products in order, the others are fused from the last
  // on: seven entries go 0, 1, 2, 3, 6, 5, 4.
  for (; k < outer / 4 * 4; ++k) sum = sum + behind.a[k] * behind.x[k];
  for (size_t last = outer; last-- > k;) sum = std::fma(behind.a[last], behind.x[last], sum);
  std::vector<T> want = {std::fma(alpha, sum, omega * rest[0])};
  for (size_t j = 0; j < upper; ++j)
    want.push_back(std::fma(alpha, row.x[j], std::fma(row.a[j], alpha * old, omega * rest[j + 1])));
  EXPECT_TRUE(same_bits(y.values(), want)) << upper << " and " << outer;
}

TEST(sparse_smooth, rounds_the_split_form_as_told) {
  for (size_t upper : {0, 3, 4, 7, 8, 9}) {
    for (size_t outer : {0, 1, 4, 7}) {
      check_split_row<float>(upper, outer);
      check_split_row<double>(upper, outer);
    }
  }
}

// All types: [I + U + Uᵀ | E] with U = {2 in (0, 1), 1 in (1, 2)} and E = {3 in (1, 0)}.
TEST(sparse_smooth, multiplies_with_the_split_form_and_starts_from_zero) {
  for_each_type([]<class T>(T) {
    using kernels = smooth_kernels<T>;
    const guarded<index_t> row_ptr(std::vector<index_t>{0, 1, 2, 2}), columns(std::vector<index_t>{1, 2});
    const guarded<T> values(std::vector<T>{number<T>(2, 1), number<T>(1)}), outer(std::vector<T>{number<T>(3)});
    // Only the second row has an outer entry, so its offset 0 means column 3 of the dense matrix.
    const guarded<uint8_t> counts(std::vector<uint8_t>{0, 1, 0});
    const guarded<int16_t> offsets(std::vector<int16_t>{0});
    const guarded<T> x(whole_numbers<T>(4, 3));
    dense_matrix<T> a(3, 4), b(4, 1);
    for (index_t i = 0; i < 3; ++i) a(i, i) = number<T>(1);
    // The lower triangle is transposed without conjugation: both elements are 2 + i for complex
    // types.
    a(0, 1) = a(1, 0) = number<T>(2, 1);
    a(1, 2) = a(2, 1) = number<T>(1);
    a(1, 3) = number<T>(3);
    b.elements = x.values();
    const T alpha = number<T>(2, -1);
    std::vector<T> want;
    for (const T &sum : (a * b).elements) want.push_back(product_of(alpha, sum));
    // beta is zero, so the NaNs in y must not be read, not even to multiply them.
    guarded<T> y(nans<T>(3));
    kernels::multiply_split(3, 4, alpha, T{}, row_ptr, columns, values, nullptr, counts, offsets, outer, x, y);
    for (int i = 0; i < 3; ++i) EXPECT_TRUE(zelk::is_zero(sum_of(y.data()[i], negated(want[i])))) << i;

    // The outer columns are cleared, too, and play no part.
    guarded<T> from_zero(nans<T>(4)), rest(whole_numbers<T>(3, 5));
    // The sweep changes its right side, so a copy is kept for the model.
    const std::vector<T> right_side = rest.values();
    kernels::sor_split(3, 4, T{}, number<T>(1), row_ptr, columns, values, counts, offsets, outer, from_zero, rest);
    std::vector<T> solved = right_side;
    // Starting from zero, entries right of the diagonal contribute nothing, and with omega = 1 the
    // step is a plain forward solution with I + Uᵀ. The last factor is 1 and needs no product.
    solved[1] = sum_of(solved[1], negated(product_of(a(0, 1), solved[0])));
    solved[2] = sum_of(solved[2], negated(solved[1]));
    solved.push_back(T{});
    for (int i = 0; i < 4; ++i) EXPECT_TRUE(zelk::is_zero(sum_of(from_zero.data()[i], negated(solved[i])))) << i;
  });
}

} // namespace zelk::test::ZELK_WIDTH
