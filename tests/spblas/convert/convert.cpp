// Conversions to dense matrices, coordinates and columns: there and back over drawn matrices, and the cases that a
// round trip doesn't show.
#include "tests/spblas/convert/conversions.h"

namespace zelk::ZELK_WIDTH::test {

// Converts drawn matrices from compressed rows to another form and back for four element types,
// and compares each step with a plain model. The output of one call is the input of the next, and
// the same job array is changed between them, so the calls within a test can't be reordered.
// Job[0] sets the direction, and job[5], where it matters, how much is written. Arrays start out
// with NaN or -77, which shows what a call left alone. Smaller tests cover lack of room, bad
// columns and refused arguments.
template <class T> struct convert : testing::Test {};
TYPED_TEST_SUITE(convert, elements);

// For complex numbers only the imaginary part is NaN and the real part is zero, so a test for zero
// that looks at the real part alone would drop the entry.
template <class T> T nan_in_one_part() {
  T x = nans<T>(1)[0];
  if constexpr (is_complex<T>) x.re = 0;
  return x;
}
template <class T> T negative_zero() {
  return make<T>([] { return -0.0; });
}

// ---- dense ----

TYPED_TEST(convert, dense_there_and_back) {
  using T = TypeParam;
  for (auto [rows, columns] : {std::pair{5, 5}, {7, 3}, {3, 40}, {4, 0}, {0, 3}, {150, 6}}) {
    // 24 is 2 orders by 2 bases by 3 parts by 2 modes. Variant 17, for instance, is by columns,
    // base 0, part 1, counting only.
    for (int variant = 0; variant < 24; ++variant) {
      const index_t by_columns = variant & 1, base = variant >> 1 & 1, part = variant / 4 % 3, counts = variant / 12;
      SCOPED_TRACE(testing::Message() << rows << 'x' << columns << " columns " << by_columns << " base " << base
                                      << " part " << part << " counts " << counts);
      const auto a = draw<T>({.rows = rows, .columns = columns, .most = 4, .base = int(base), .sorted = true}, variant);
      // A dense matrix can't tell a stored zero from a missing entry, so zeros are taken out of
      // what is expected, as is all outside the part.
      const auto want = filtered(a, [&](int64_t i, int64_t j, T x) { return in_part(part, i, j) && not_zero(x); });
      const int64_t count = want.values.size();
      const index_t m = rows, n = columns, ld = (by_columns ? rows : columns) + 2;
      const auto at = [&](int64_t i, int64_t j) { return by_columns ? i + j * ld : i * ld + j; };

      // Gaps between lines hold what must not be read, and stay.
      const int64_t lines = by_columns ? columns : rows;
      // The last line has no gap behind it, so the array ends with its last entry: 7 by 3 by rows
      // has ld = 5 and 33 values, not 35. Reading a full last line would run past the end.
      std::vector<T> x = nans<T>(lines ? lines * ld - 2 : 0);
      const std::vector<T> all = dense(a);
      for (int64_t i = 0; i < rows; ++i)
        for (int64_t j = 0; j < columns; ++j) x[at(i, j)] = all[i * columns + j];

      guarded<T> from(x, 1);
      three_arrays<T> to(counts ? 0 : count, rows);
      // Job[4] is the room for entries, here exactly enough. Job[5] = 0 asks for row pointers
      // only, and then the arrays for values and indices are empty.
      index_t info = untouched, job[] = {0, by_columns, base, part, counts ? 0 : index_t(count), !counts};
      zelk<T>.dense(job, &m, &n, from, &ld, to.values, to.indices, to.pointers, &info);
      EXPECT_EQ(info, 0);
      EXPECT_TRUE(same_bits(from.values(), x));
      EXPECT_EQ(to.pointers.values(), want.pointers);
      if (counts) continue;
      EXPECT_TRUE(same(to.matrix(rows, columns, base), want));

      // Back: what lies outside the part stays.
      const T old = make<T>([] { return 9; });
      std::vector<T> back = nans<T>(x.size());
      for (int64_t i = 0; i < rows; ++i)
        for (int64_t j = 0; j < columns; ++j) back[at(i, j)] = old;
      // Has to be made before the next loop turns `back` from the starting state into the expected
      // one.
      guarded<T> target(back, 1);
      for (int64_t i = 0; i < rows; ++i)
        for (int64_t j = 0; j < columns; ++j)
          if (in_part(part, i, j)) back[at(i, j)] = all[i * columns + j];
      job[0] = 1;
      zelk<T>.dense(job, &m, &n, target, &ld, to.values, to.indices, to.pointers, &info);
      EXPECT_EQ(info, 0);
      EXPECT_TRUE(same_bits(target.values(), back));

      if (count == 0) continue; // one entry too few
      // Finds the row, counted from 1, that holds the last entry, by stepping back over empty
      // rows. With pointers 0, 2, 3, 3 it goes from 3 to 2, as row 3 is empty. This is the row in
      // which the room runs out.
      int64_t last = rows;
      while (want.pointers[last - 1] == want.pointers[rows]) --last;
      three_arrays<T> tight(count - 1, rows);
      job[0] = 0, job[4] = count - 1;
      zelk<T>.dense(job, &m, &n, from, &ld, tight.values, tight.indices, tight.pointers, &info);
      EXPECT_EQ(info, last);
      EXPECT_EQ(tight.start(last - 1), want.pointers[last - 1]);
      // The pointer behind the failing row isn't written, though the entries that did fit are, as
      // the next line checks.
      EXPECT_EQ(tight.start(last), -77);
      EXPECT_TRUE(std::equal(want.indices.begin(), want.indices.end() - 1, tight.indices.values().begin()));
    }
  }
}

TYPED_TEST(convert, dense_special_cases) {
  using T = TypeParam;
  const index_t m = 2, n = 2, ld = 2;
  index_t info;

  // -0 is dropped, a NaN stays, in whatever part.
  std::vector<T> x = {negative_zero<T>(), nan_in_one_part<T>(), T{}, make<T>([] { return 1; })};
  three_arrays<T> to(2, 2);
  index_t job[] = {0, 0, 0, 2, 2, 1};
  zelk<T>.dense(job, &m, &n, x.data(), &ld, to.values, to.indices, to.pointers, &info);
  EXPECT_EQ(info, 0);
  EXPECT_EQ(to.indices.values(), (std::vector<index_t>{1, 1}));
  EXPECT_TRUE(same_bits(to.values.values(), {x[1], x[3]}));

  // To dense all entries are written, also those outside the part that is cleared, up to a column that doesn't exist.
  for (int bad : {-1, 2}) {
    // The third entry gets a column just below or just above the valid 0 and 1. It lies in the
    // second row, which is the number that info returns.
    auto a = with_entries<T>(2, 2, 0, {{0, 1}, {1, 0}, {1, 0}});
    a.indices[2] = bad;
    // Job[3] = 0 names the lower triangle, so (0, 0) and (1, 1) are cleared. The entry at (0, 1)
    // is outside it and written all the same, and so is the one that precedes the bad column.
    std::vector<T> y = whole_numbers<T>(4, 5), want = {T{}, a.values[0], a.values[1], T{}};
    job[0] = 1, job[3] = 0;
    zelk<T>.dense(job, &m, &n, y.data(), &ld, a.values.data(), a.indices.data(), a.pointers.data(), &info);
    EXPECT_EQ(info, 2);
    EXPECT_TRUE(same_bits(y, want));
  }
}

// ---- coordinates ----

TYPED_TEST(convert, coordinates_there_and_back) {
  using T = TypeParam;
  // Bit 0 is the base of the rows, bit 1 that of the coordinates, and bit 2 chooses whether the
  // way back sorts.
  for (int variant = 0; variant < 8; ++variant) {
    const int base = variant & 1, other = variant >> 1 & 1;
    const bool sorts = variant >> 2;
    SCOPED_TRACE(testing::Message() << "base " << base << " other " << other << " sorts " << sorts);
    const index_t n = 9;
    const auto a = draw<T>({.rows = n, .columns = 12, .base = base, .has_diagonal = false}, variant + 1);
    const index_t count = a.values.size();

    three_arrays<T> from(a);
    guarded<T> values(nans<T>(count), 1);
    guarded<index_t> rows(count, 1), columns(count, 1);
    index_t job[] = {0, base, other, untouched, count, 3}, written = untouched, info = untouched;
    zelk<T>.coordinates(job, &n, from.values, from.indices, from.pointers, &written, values, rows, columns, &info);
    EXPECT_EQ(info, 0);
    EXPECT_EQ(written, count);
    EXPECT_TRUE(same_bits(values.values(), a.values));
    for (int64_t i = 0; i < n; ++i) {
      for (int64_t p = a.pointers[i] - base; p < a.pointers[i + 1] - base; ++p) {
        EXPECT_EQ(rows.values()[p], i + other);
        EXPECT_EQ(columns.values()[p], a.indices[p] - base + other);
      }
    }

    // The last row first: rows come back in order, and keep their entries' order unless they are sorted.
    const int64_t moved = a.pointers[n] - a.pointers[n - 1];
    const auto rotated = [&](auto all) {
      std::rotate(all.begin(), all.end() - moved, all.end());
      return all;
    };
    guarded<T> mixed_values(rotated(values.values()), 1);
    guarded<index_t> mixed_rows(rotated(rows.values()), 1), mixed_columns(rotated(columns.values()), 1);
    three_arrays<T> to(count, n);
    // Job[0] = 1 keeps the order of entries within a row, 2 sorts them by column. Job[5] = 0 does
    // the whole conversion in one call, whereas on the way out 3 asked for all arrays.
    job[0] = sorts ? 2 : 1, job[5] = 0;
    zelk<T>.coordinates(job, &n, to.values, to.indices, to.pointers, &written, mixed_values, mixed_rows, mixed_columns,
                        &info);
    EXPECT_EQ(info, 0);
    EXPECT_TRUE(same(to.matrix(n, 12, base), sorts ? sorted(a) : a));

    // The same in two steps, for entries in row order; the first writes only pointers, also when it is to sort.
    three_arrays<T> steps(count, n), before(steps);
    job[5] = 1;
    zelk<T>.coordinates(job, &n, steps.values, steps.indices, steps.pointers, &written, values, rows, columns, &info);
    EXPECT_TRUE(same_bits(steps.indices.values(), before.indices.values()));
    // The second step relies on the pointers that the first one left in `steps`. It is compared
    // with `a` in its own order even when job[0] is 2, so this step doesn't sort.
    job[5] = 2;
    zelk<T>.coordinates(job, &n, steps.values, steps.indices, steps.pointers, &written, values, rows, columns, &info);
    EXPECT_TRUE(same(steps.matrix(n, 12, base), a));
  }
}

TYPED_TEST(convert, coordinates_refusals) {
  using T = TypeParam;
  auto a = with_entries<T>(3, 3, 1, {{0, 1}, {2, 0}, {2, 2}});
  const index_t n = 3;
  // Three entries need a capacity of 3, and fills must be 1 to 3. The case with capacity 2 and
  // fills 0 breaks both rules and expects 1, so the lack of room is reported first.
  struct {
    index_t capacity, fills, info;
  } cases[] = {{2, 3, 1}, {2, 0, 1}, {3, 0, 2}, {3, 4, 2}, {3, 2, 0}, {3, 1, 0}};
  for (auto c : cases) {
    std::vector<T> values = nans<T>(3);
    std::vector<index_t> rows(3, -77), columns(3, -77);
    index_t job[] = {0, 1, 0, 0, c.capacity, c.fills}, written = untouched, info = untouched;
    zelk<T>.coordinates(job, &n, a.values.data(), a.indices.data(), a.pointers.data(), &written, values.data(),
                        rows.data(), columns.data(), &info);
    EXPECT_EQ(info, c.info);
    EXPECT_EQ(written, c.info ? untouched : 3);
    // The accepted cases have fills of 1 or 2, which write rows, or rows and columns. Values would
    // need 3, so they stay NaN in all cases.
    EXPECT_TRUE(same_bits(values, nans<T>(3)));
    EXPECT_EQ(rows, c.info ? std::vector<index_t>(3, -77) : std::vector<index_t>({0, 2, 2}));
    EXPECT_EQ(columns, c.info || c.fills < 2 ? std::vector<index_t>(3, -77) : std::vector<index_t>({1, 0, 2}));
  }
}

// ---- compressed columns ----

TYPED_TEST(convert, columns_there_and_back) {
  using T = TypeParam;
  // Variants 4 to 7 repeat the bases with an empty matrix, n = 0.
  for (int variant = 0; variant < 8; ++variant) {
    const int base = variant & 1, other = variant >> 1 & 1;
    const index_t n = variant < 4 ? 11 : 0;
    SCOPED_TRACE(testing::Message() << "base " << base << " other " << other << " n " << n);
    auto a = draw<T>({.rows = n, .columns = n, .base = base, .has_diagonal = false}, variant + 3);
    // Gives the first two entries of the fifth row the same column, so that row must hold at least
    // two. Both have to survive, as the count stays the same.
    if (n) a.indices[a.pointers[4] - base] = a.indices[a.pointers[4] - base + 1]; // one repeated place
    const int64_t count = a.values.size();

    three_arrays<T> from(a), columns(count, n), back(count, n), structure(count, n);
    index_t job[] = {0, base, other, untouched, untouched, 1}, info = untouched;
    zelk<T>.columns(job, &n, from.values, from.indices, from.pointers, columns.values, columns.indices,
                    columns.pointers, &info);
    EXPECT_EQ(info, 0);
    const auto got = columns.matrix(n, n, other);
    // Within each column the rows must come out ascending, so sorting the result may not change
    // it.
    EXPECT_TRUE(same(got, sorted(got)));
    const auto straight = dense(a), turned = dense(got);
    for (int64_t i = 0; i < n; ++i)
      for (int64_t j = 0; j < n; ++j) EXPECT_TRUE(same_bits(straight[i * n + j], turned[j * n + i]));

    // The way back goes through the columns in order, so each row comes out sorted even where `a`
    // wasn't. That is why it is compared with sorted(a).
    job[0] = 1;
    zelk<T>.columns(job, &n, back.values, back.indices, back.pointers, columns.values, columns.indices,
                    columns.pointers, &info);
    EXPECT_TRUE(same(back.matrix(n, n, base), sorted(a)));

    // Job[0] must be set back to 0 after the return trip. With job[5] = 0 only the structure is
    // written: the indices match the full conversion and the values stay NaN.
    job[0] = 0, job[5] = 0;
    zelk<T>.columns(job, &n, from.values, from.indices, from.pointers, structure.values, structure.indices,
                    structure.pointers, &info);
    EXPECT_EQ(structure.indices.values(), columns.indices.values());
    EXPECT_TRUE(same_bits(structure.values.values(), nans<T>(count)));
  }
}

} // namespace zelk::ZELK_WIDTH::test
