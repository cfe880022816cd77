// Conversions to diagonals, skylines and blocks: there and back, and the cases that a round trip doesn't show.
#include "tests/spblas/convert/conversions.h"

namespace zelk::ZELK_WIDTH::test {

// Converts sparse matrices, held as values, indices and row pointers, to diagonal, skyline and
// block storage and back, and compares the outcome with expectations built by plain loops. The
// round trips take a drawn matrix through mixes of index bases, check the target arrays, then
// convert them back into fresh arrays and compare with the entries that the format can hold.
// Smaller cases fix places, order and error codes with matrices written out by hand. Calls within
// a test share a job array and reuse earlier results, so their order matters: the way back reads
// what the way there wrote.
template <class T> struct convert_layouts : testing::Test {};
TYPED_TEST_SUITE(convert_layouts, elements);

// ---- diagonals ----

template <class T> struct diagonals {
  // Each diagonal gets n + 2 places, two more than its longest needs, so a conversion that took n
  // for the distance between diagonals would miss its places.
  guarded<T> values;
  std::vector<index_t> distance;
  index_t lval, count;

  // Members are initialized in the order of their declaration, values first. Its size therefore
  // comes from the parameter distance, which hides the member of the same name; that member
  // doesn't exist yet at this point.
  diagonals(index_t n, std::vector<index_t> distance, index_t count)
      : values(nans<T>((n + 2) * distance.size()), 1), distance(distance), lval(n + 2), count(count) {}
};

TYPED_TEST(convert_layouts, diagonals_there_and_back) {
  using T = TypeParam;
  const index_t n = 8;
  // Variants 0 to 3 let the call choose the diagonals, 4 to 7 name them and ask for a remainder, 8
  // to 11 name them without one. The two low bits are the bases: variant 6 is base 0, other 1,
  // mode 3.
  for (int variant = 0; variant < 12; ++variant) {
    const int base = variant & 1, other = variant >> 1 & 1;
    const index_t mode = variant < 4 ? -11 : variant < 8 ? 3 : 0;
    // A matrix of order 8 has 2 · 8 - 1 = 15 diagonals, so distance has room for all when the call
    // chooses. The 4 passed as count is no limit then, since the remainder is expected to be
    // empty.
    const bool chooses = mode == -11;
    SCOPED_TRACE(testing::Message() << "base " << base << " other " << other << " mode " << mode);
    const auto a = draw<T>({.rows = n, .columns = n, .most = 3, .base = base}, variant + 7);
    const int64_t count = a.values.size();
    // The named diagonals: one twice, one outside the matrix.
    diagonals<T> d(n, chooses ? std::vector<index_t>(2 * n - 1, -77) : std::vector<index_t>{1, 0, 1, n}, 4);

    three_arrays<T> matrix(a), rest(count, n);
    // Slots 3 and 4 hold a filler on which the conversion must not depend. So does info, because
    // this conversion leaves it alone on success, unlike the one to blocks, which writes 0.
    index_t job[] = {0, base, other, untouched, untouched, mode}, info = untouched;
    zelk<T>.diagonals(job, &n, matrix.values, matrix.indices, matrix.pointers, d.values, &d.lval, d.distance.data(),
                      &d.count, rest.values, rest.indices, rest.pointers, &info);
    EXPECT_EQ(info, untouched);
    // Distance 8 lies outside, as columns reach at most row + 7, so the named diagonals keep just
    // the main one and the one above it.
    const auto kept = [&](int64_t i, int64_t j) { return chooses || j == i || j == i + 1; };
    auto left = filtered(a, [&](int64_t i, int64_t j, T) { return !kept(i, j); });
    // The filtered matrix still has the base of a, while the remainder is written in the other
    // base.
    for (index_t &j : left.indices) j += other - base;
    for (index_t &p : left.pointers) p += other - base;
    if (mode == 0)
      EXPECT_TRUE(rest == three_arrays<T>(count, n)); // what lies on no diagonal is dropped
    else
      EXPECT_TRUE(same(rest.matrix(n, n, other), left));

    // Back, without zeros: the rows are those of the kept entries, once sorted.
    three_arrays<T> back(count, n);
    // On the way back slot 5 decides about zeros: 0 drops them, 1 makes entries of them.
    job[0] = 1, job[5] = 0;
    zelk<T>.diagonals(job, &n, back.values, back.indices, back.pointers, d.values, &d.lval, d.distance.data(), &d.count,
                      nullptr, nullptr, nullptr, &info);
    // A stored zero can't be told from an empty place on a diagonal, so zeros that were drawn
    // don't return. Rows come out in the order of the diagonals rather than of the columns, hence
    // the sorting on both sides. Diagonal 1 was named twice, yet its entries are expected once.
    EXPECT_TRUE(same(sorted(back.matrix(n, n, base)),
                     sorted(filtered(a, [&](int64_t i, int64_t j, T x) { return kept(i, j) && not_zero(x); }))));
    if (!chooses) continue;

    // The remainder may lie in the matrix's own arrays; here it is empty but for its pointers.
    d.count = 1, d.distance[0] = 0;
    job[0] = 0, job[5] = 1;
    // The remainder is a part of the entries in their old order, so packing it to the front never
    // overtakes the reading. The arrays change from the matrix's base to the other one in the same
    // pass, which is why they are read with other afterwards.
    zelk<T>.diagonals(job, &n, matrix.values, matrix.indices, matrix.pointers, d.values, &d.lval, d.distance.data(),
                      &d.count, matrix.values, matrix.indices, matrix.pointers, &info);
    left = filtered(a, [&](int64_t i, int64_t j, T) { return i != j; });
    for (index_t &j : left.indices) j += other - base;
    for (index_t &p : left.pointers) p += other - base;
    EXPECT_TRUE(same(matrix.matrix(n, n, other), left));
  }
}

TYPED_TEST(convert_layouts, diagonals_are_chosen_by_their_entries) {
  using T = TypeParam;
  const index_t n = 3;
  auto a = with_entries<T>(3, 3, 1, {{0, 0}, {0, 1}, {1, 0}, {1, 1}, {1, 2}, {2, 1}, {2, 2}});
  // Entries are counted from 1 as listed above, and x(0) is the zero of a place that no entry
  // fills.
  const auto x = [&](int i) { return i ? a.values[i - 1] : T{}; };
  diagonals<T> d(n, std::vector<index_t>(3, -77), untouched);
  d.lval = 3;
  index_t job[] = {0, 1, 1, 0, 0, 10}, info = untouched;
  zelk<T>.diagonals(job, &n, a.values.data(), a.indices.data(), a.pointers.data(), d.values, &d.lval, d.distance.data(),
                    &d.count, nullptr, nullptr, nullptr, &info);
  EXPECT_EQ(d.count, 3);
  // The main diagonal holds three entries and its two neighbours two each; between those two the
  // lower distance comes first.
  EXPECT_EQ(d.distance, (std::vector<index_t>{0, -1, 1}));
  // Place row + 3 · diagonal holds the element (row, row + distance). The line for -1 therefore
  // starts with a zero, because row 0 has no column -1, and the line for 1 ends with one, because
  // row 2 has no column 3.
  std::vector<T> want = {x(1), x(4), x(7), x(0), x(3), x(6), x(2), x(5), x(0)}, got = d.values.values();
  // The arrays were made for five places per diagonal, but lval is now 3, so only the first 3 · 3
  // = 9 values are in use.
  got.resize(9);
  EXPECT_TRUE(same_bits(got, want));

  // With zeros kept, everything inside the matrix becomes an entry, in the order of the diagonals.
  three_arrays<T> back(7, n);
  job[0] = 1, job[5] = 1;
  zelk<T>.diagonals(job, &n, back.values, back.indices, back.pointers, d.values, &d.lval, d.distance.data(), &d.count,
                    nullptr, nullptr, nullptr, &info);
  // Of the nine places two lie outside the matrix, which leaves seven entries. The middle row
  // takes distances 0, -1, 1 and so gets columns 2, 1, 3 with base 1.
  EXPECT_EQ(back.indices.values(), (std::vector<index_t>{1, 2, 2, 1, 3, 3, 2}));

  // No entries, no diagonals; and no memory, no change.
  auto none = with_entries<T>(3, 3, 1, {});
  job[0] = 0, job[5] = 10;
  zelk<T>.diagonals(job, &n, none.values.data(), none.indices.data(), none.pointers.data(), d.values, &d.lval,
                    d.distance.data(), &d.count, nullptr, nullptr, nullptr, &info);
  EXPECT_EQ(d.count, 0);
  EXPECT_EQ(info, untouched);
  zelk_core_refuse_allocations(1);
  zelk<T>.diagonals(job, &n, a.values.data(), a.indices.data(), a.pointers.data(), d.values, &d.lval, d.distance.data(),
                    &d.count, nullptr, nullptr, nullptr, &info);
  zelk_core_refuse_allocations(0);
  EXPECT_EQ(info, -1);
  // This is the 0 of the call before; a call that succeeded would have made it 3.
  EXPECT_EQ(d.count, 0);
  EXPECT_EQ(zelk_core_live_blocks(), 0);
}

// ---- skyline ----

TYPED_TEST(convert_layouts, skyline_there_and_back) {
  using T = TypeParam;
  // Bits 0 and 1 are the bases, bit 2 picks the triangle, and variants from 8 on repeat it all
  // with an empty matrix, for which a single pointer is left.
  for (int variant = 0; variant < 16; ++variant) {
    const int base = variant & 1, other = variant >> 1 & 1;
    const index_t upper = variant >> 2 & 1, n = variant < 8 ? 10 : 0;
    SCOPED_TRACE(testing::Message() << "base " << base << " other " << other << " upper " << upper << " n " << n);
    const auto a = draw<T>({.rows = n, .columns = n, .base = base, .has_diagonal = false}, variant + 2);
    const auto triangle = filtered(a, [&](int64_t i, int64_t j, T x) { return in_part(upper, i, j) && not_zero(x); });

    // Every line from its first entry to the diagonal.
    std::vector<int64_t> length(n, 1);
    // A line is a row of the lower triangle or a column of the upper one, and has at least the
    // place of its diagonal even if no entry lies there. Row 5 with its first entry in column 2
    // takes 5 - 2 + 1 = 4 places. Stored zeros lengthen a line too, since the walk is over a and
    // not over the triangle without zeros.
    for (int64_t i = 0; i < n; ++i) {
      for (int64_t p = a.pointers[i] - base; p < a.pointers[i + 1] - base; ++p) {
        const int64_t j = a.indices[p] - base, line = upper ? j : i;
        if (in_part(upper, i, j)) length[line] = std::max(length[line], std::abs(i - j) + 1);
      }
    }
    std::vector<index_t> want = {index_t(other)};
    for (int64_t l : length) want.push_back(want.back() + l);
    const index_t size = want[n] - other;

    // The arrays for the way back have room for exactly the triangle's entries that aren't zero.
    three_arrays<T> from(a), line(size, n), back(triangle.values.size(), n);
    index_t job[] = {0, base, other, upper, size, 1}, info = untouched;
    // The lambda refers to job, so changes made to it between the calls take effect.
    const auto convert = [&] {
      zelk<T>.skyline(job, &n, from.values, from.indices, from.pointers, line.values, line.pointers, &info);
    };
    // With slot 5 set only the pointers are wanted: the values keep their filler and info stays as
    // it was.
    convert();
    EXPECT_EQ(info, untouched);
    EXPECT_EQ(line.pointers.values(), want);
    EXPECT_TRUE(same_bits(line.values.values(), nans<T>(size)));

    // One place less than needed must be refused before a value is written. The pointers still
    // tell the size, so a caller can make room and call again.
    job[4] = size - 1, job[5] = 0;
    convert();
    EXPECT_EQ(info, 1);
    EXPECT_EQ(line.pointers.values()[n] - line.pointers.values()[0], size);
    // After a refusal the first pointer may be 1 whatever the base asked for, so the size is read
    // above as a difference of pointers and not from the last one alone.
    EXPECT_EQ(line.pointers.values()[0], wide_index && !upper ? 1 : other);
    EXPECT_TRUE(same_bits(line.values.values(), nans<T>(size)));

    job[4] = size;
    convert();
    EXPECT_EQ(info, 0);
    EXPECT_EQ(line.pointers.values(), want);

    job[0] = 1;
    zelk<T>.skyline(job, &n, back.values, back.indices, back.pointers, line.values, line.pointers, &info);
    // Only the expectation is sorted: the rows read back from a skyline must already ascend.
    EXPECT_TRUE(same(back.matrix(n, n, base), sorted(triangle)));
  }
}

// Few entries can span more than 32-bit pointers count. No room is enough then, and the pointers still ascend.
TEST(convert_sizes, skyline_longer_than_integers) {
  const index_t n = 70'000;
  const std::vector<float> values(n, 1);
  for (index_t upper : {0, 1}) {
    for (index_t only_pointers : {0, 1}) {
      SCOPED_TRACE(testing::Message() << "upper " << upper << " only pointers " << only_pointers);
      std::vector<index_t> indices(n, 1), starts(n + 1, n + 1), pointers(n + 1);
      // For the upper triangle the first row holds an entry in every column and the other rows are
      // empty. For the lower one each row has a single entry, in column 1.
      for (index_t i = 0; i < n; ++i) upper ? indices[i] = i + 1 : starts[i] = i + 1;
      starts[0] = 1; // the upper triangle has its first row, the lower one its first column
      float untouched_value = 5;
      index_t job[] = {0, 1, 1, upper, 1, only_pointers}, info = untouched;
      zelk<float>.skyline(job, &n, const_cast<float *>(values.data()), indices.data(), starts.data(), &untouched_value,
                          pointers.data(), &info);
      // The room given is 1, so asking for values fails at either width. Asking for pointers alone
      // succeeds with 64-bit integers, which can hold the sum.
      EXPECT_EQ(info, only_pointers && wide_index ? untouched : 1);
      EXPECT_EQ(untouched_value, 5);
      EXPECT_TRUE(std::is_sorted(pointers.begin(), pointers.end()));
    }
  }
}

// ---- blocks ----

TYPED_TEST(convert_layouts, blocks_there_and_back) {
  using T = TypeParam;
  for (auto [rows, columns, width] :
       {std::tuple{6, 6, 2}, {7, 7, 3}, {5, 5, 1}, {5, 5, 8}, {4, 13, 3}, {9, 2, 2}, {0, 0, 2}}) {
    for (int variant = 0; variant < 4; ++variant) {
      const int base = variant & 1, other = variant >> 1;
      SCOPED_TRACE(testing::Message() << rows << 'x' << columns << " width " << width << " bases " << base << other);
      // A stride of one more than the square leaves a gap after each block. Rows are rounded up to
      // full blocks: 7 rows of width 3 make 3 block rows, which stand for 9 rows.
      const index_t m = rows, w = width, stride = width * width + 1, block_rows = (rows + width - 1) / width;
      const auto a =
          draw<T>({.rows = rows, .columns = columns, .most = 3, .base = base, .has_diagonal = false}, rows + variant);
      three_arrays<T> from(a);

      index_t job[] = {0, base, other, untouched, untouched, -1}, info = untouched, count = untouched;
      // Slot 5 at -1 only counts. The number of blocks goes to the first place of the pointers, so
      // one integer is enough there, and the other arrays may be null.
      zelk<T>.blocks(job, &m, &w, &stride, from.values, from.indices, from.pointers, nullptr, nullptr, &count, &info);
      EXPECT_EQ(info, 0);

      three_arrays<T> blocks(count, block_rows);
      guarded<T> values(nans<T>(count * stride), 1);
      // Structure only: indices and pointers are written, while the values must keep their filler.
      job[5] = 0;
      zelk<T>.blocks(job, &m, &w, &stride, from.values, from.indices, from.pointers, values, blocks.indices,
                     blocks.pointers, &info);
      EXPECT_EQ(info, 0);
      EXPECT_EQ(blocks.start(block_rows), count + other);
      EXPECT_TRUE(same_bits(values.values(), nans<T>(count * stride)));

      // Blocks lie in the order in which the rows enter them.
      std::vector<index_t> entered;
      // Begin marks where the current block row starts in entered, so a block column counts as new
      // again in the next block row. Column 5 of base 1 with width 3 lies in block (5 - 1) / 3 =
      // 1.
      for (int64_t i = 0, begin = 0; i < rows; ++i) {
        if (i % width == 0) begin = entered.size();
        for (int64_t p = a.pointers[i] - base; p < a.pointers[i + 1] - base; ++p) {
          const index_t at = (a.indices[p] - base) / width + other;
          if (std::find(entered.begin() + begin, entered.end(), at) == entered.end()) entered.push_back(at);
        }
      }
      EXPECT_EQ(blocks.indices.values(), entered);

      job[5] = 1;
      zelk<T>.blocks(job, &m, &w, &stride, from.values, from.indices, from.pointers, values, blocks.indices,
                     blocks.pointers, &info);
      const auto filled = values.values();
      // The gap after each block is neither filled nor cleared.
      for (int64_t q = 0; q < count; ++q) EXPECT_TRUE(same_bits(filled[q * stride + w * w], nans<T>(1)[0]));

      // Back without zeros; the rows that fill the last block are empty.
      three_arrays<T> back(a.values.size(), block_rows * width), all(count * w * w, block_rows * width);
      // Slot 3 set to 1 drops the zeros that fill up the blocks. The row count passed is now that
      // of block rows.
      job[0] = 1, job[3] = 1;
      zelk<T>.blocks(job, &block_rows, &w, &stride, back.values, back.indices, back.pointers, values, blocks.indices,
                     blocks.pointers, &info);
      auto got = sorted(back.matrix(block_rows * width, columns, base));
      for (int64_t i = rows; i < got.rows; ++i) EXPECT_EQ(got.pointers[i + 1], got.pointers[rows]);
      // The rows added by rounding up have just been found empty, so their pointers can be cut off
      // before the comparison with a.
      got.pointers.resize(rows + 1);
      EXPECT_TRUE(same(got, sorted(filtered(a, [](int64_t, int64_t, T x) { return not_zero(x); }))));

      // Back with them, structure only.
      job[3] = 0, job[5] = 0;
      zelk<T>.blocks(job, &block_rows, &w, &stride, all.values, all.indices, all.pointers, values, blocks.indices,
                     blocks.pointers, &info);
      // With zeros kept, every place of every block is an entry, whatever it holds.
      EXPECT_EQ(all.start(block_rows * width), count * w * w + base);
      EXPECT_TRUE(same_bits(all.values.values(), nans<T>(count * w * w)));
    }
  }
}

TYPED_TEST(convert_layouts, blocks_layout_and_refusals) {
  using T = TypeParam;
  const index_t m = 4;
  for (index_t base : {0, 1}) {
    auto a = with_entries<T>(4, 4, base, {{0, 3}, {1, 0}});
    const T x = a.values[0], y = a.values[1], o{};
    // Squares that wrap around look harmless: 65536² is 0 in 32 bits and 2147483647² is 1, both
    // below the stride of 4. The same holds for 64-bit integers, so the conversion has to notice
    // the overflow itself.
    struct {
      index_t width, stride;
      bool refused;
      index_t info;
    } cases[] = {{2, 4, false, 0},
                 {0, 4, false, 1},
                 {2, 3, false, 2},
                 {2, 4, true, -1},
                 // Widths whose squares, or sums, are beyond the integers.
                 {index_t(1) << 4 * sizeof(index_t), 4, false, 2},
                 {std::numeric_limits<index_t>::max(), 4, false, 2}};
    for (auto c : cases) {
      std::vector<T> values = nans<T>(8);
      std::vector<index_t> columns(2, -77), pointers(3, -77);
      index_t job[] = {0, base, base, 0, 0, 1}, info = untouched;
      zelk_core_refuse_allocations(c.refused);
      zelk<T>.blocks(job, &m, &c.width, &c.stride, a.values.data(), a.indices.data(), a.pointers.data(), values.data(),
                     columns.data(), pointers.data(), &info);
      zelk_core_refuse_allocations(0);
      EXPECT_EQ(info, c.info);
      EXPECT_EQ(zelk_core_live_blocks(), 0);
      // A refusal must come before the first write to the values and pointers.
      if (c.info) {
        EXPECT_TRUE(same_bits(values, nans<T>(8)));
        EXPECT_EQ(pointers, std::vector<index_t>(3, -77));
        continue;
      }
      // Both entries lie in the first block row. Row 0 enters block column 1 before row 1 enters
      // block column 0, so the blocks aren't in ascending order.
      EXPECT_EQ(pointers, (std::vector<index_t>{base, base + 2, base + 2}));
      EXPECT_EQ(columns, (std::vector<index_t>{base + 1, base}));
      // The base also sets the order inside a block: rows first for 0, columns first for 1.
      // Element (0, 3) is (0, 1) in its block, thus place 1 by rows and place 2 by columns.
      const std::vector<T> by_rows = {o, x, o, o, o, o, y, o}, by_columns = {o, o, x, o, o, y, o, o};
      EXPECT_TRUE(same_bits(values, base ? by_columns : by_rows));
    }
  }
}

// Rows may end before they begin, and positions may lie in no row: such a matrix has the blocks of its other rows.
TYPED_TEST(convert_layouts, blocks_of_rows_out_of_order) {
  using T = TypeParam;
  auto a = with_entries<T>(4, 6, 0, {{0, 0}, {0, 5}, {0, 1}, {0, 4}, {0, 2}, {0, 3}});
  a.pointers = {4, 2, 3, 6, 5}; // rows 0 and 3 are empty
  // Positions 0 and 1 belong to no row. Their columns are far outside the matrix, so a conversion
  // that walked all positions instead of the rows would go astray.
  a.indices[0] = a.indices[1] = 1'000'000;
  const index_t m = 4, width = 2, stride = 4;
  for (index_t what : {-1, 1}) {
    three_arrays<T> from(a), blocks(3, 2);
    guarded<T> values(nans<T>(3 * stride));
    index_t job[] = {0, 0, 0, 0, 0, what}, info = untouched;
    zelk<T>.blocks(job, &m, &width, &stride, from.values, from.indices, from.pointers, values, blocks.indices,
                   blocks.pointers, &info);
    EXPECT_EQ(info, 0);
    EXPECT_EQ(blocks.start(0), what < 0 ? 3 : 0);
    if (what < 0) continue;
    // Row 1 has only position 2, in column 1, which gives block 0. Row 2 has positions 3 to 5 with
    // columns 4, 2, 3 and gives blocks 2 and 1.
    EXPECT_EQ(blocks.pointers.values(), (std::vector<index_t>{0, 1, 3}));
    EXPECT_EQ(blocks.indices.values(), (std::vector<index_t>{0, 2, 1}));
    const T o{}, *x = a.values.data();
    EXPECT_TRUE(same_bits(values.values(), {o, o, o, x[2], x[3], o, o, o, x[4], x[5], o, o}));
  }
}

// A base near the end of the integers leaves room for few positions: more are refused, and none written.
TYPED_TEST(convert_layouts, positions_beyond_the_integers) {
  using T = TypeParam;
  const index_t n = 2, one = 1, two = 2, four = 4, greatest = std::numeric_limits<index_t>::max();
  // Four positions are needed, so the end pointer is base + 4. With room 4 that is exactly the
  // greatest integer; with room 3 it would be one more, and the call must return 2.
  for (index_t room : {3, 4}) {
    const index_t want = room == 4 ? 0 : 2, base = greatest - room;
    index_t block = 0, starts[] = {0, 1}, info = 0, job[] = {1, base, 0, 0, 0, 0};
    std::vector<index_t> columns(room), pointers(3);
    // Only the structure is asked for, so the blocks may be missing.
    zelk<T>.blocks(job, &one, &two, &four, nullptr, columns.data(), pointers.data(), nullptr, &block, starts, &info);
    EXPECT_EQ(info, want);

    // The arrays have only room places, so in the refused case writing all four entries would run
    // past their end.
    std::vector<T> values(room);
    // Order 2 has two places on the main diagonal and one on each neighbour, again four positions
    // with zeros kept.
    index_t distance[] = {0, 1, -1}, count = 3;
    // Info must be reset, since this conversion doesn't write it on success and the 2 from the
    // blocks would remain.
    job[5] = 1, info = 0;
    std::vector<T> diagonals = whole_numbers<T>(6, 1);
    zelk<T>.diagonals(job, &n, values.data(), columns.data(), pointers.data(), diagonals.data(), &two, distance, &count,
                      nullptr, nullptr, nullptr, &info);
    EXPECT_EQ(info, want);
  }
}

} // namespace zelk::ZELK_WIDTH::test
