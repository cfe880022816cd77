// Kernels for sparse results, against the model of their sums.
#include "tests/sparse/block_products/model.h"

namespace zelk::test::ZELK_WIDTH {

// Block rows as stored, in arrays that end at an unreadable page; the values lie at an odd address.
template <class T> struct block_rows {
  // starts, ends and cols include this base, whereas block() counts from 0.
  index_t base;
  guarded<index_t> starts, ends, cols;
  guarded<T> values;
  int64_t area;

  // With base 1 the rows {3, 0}, {0, 2, 3}, {3, 1} give starts 1, 3, 6, ends 3, 6, 8 and columns
  // 4, 1, 1, 3, 4, 4, 2. The lists have to be complete before the members are made, since the
  // number of values follows from the columns.
  block_rows(index_t base, const std::vector<std::vector<index_t>> &rows, int size, uint64_t seed)
      : block_rows(base, size, seed, [&] {
          std::vector<index_t> all[3];
          for (const auto &row : rows) {
            all[0].push_back(all[2].size() + base);
            for (index_t col : row) all[2].push_back(col + base);
            all[1].push_back(all[2].size() + base);
          }
          return std::vector<std::vector<index_t>>(all, all + 3);
        }()) {}
  // The model reads from an ordinary vector; it has the same numbers as values, because both are
  // drawn from the same seed.
  const T *block(index_t p) const { return copy.data() + p * area; }

private:
  std::vector<T> copy;
  block_rows(index_t base, int size, uint64_t seed, const std::vector<std::vector<index_t>> &all)
      : base(base), starts(all[0]), ends(all[1]), cols(all[2]),
        values(rough_numbers<T>(all[2].size() * size * size, seed), 1), area(int64_t(size) * size),
        copy(rough_numbers<T>(all[2].size() * size * size, seed)) {}
};
// Five arguments in the order in which the kernels take a matrix. m is expanded five times, so it
// should be a plain name.
#define GROUP(m) (m).base, (m).values, (m).cols, (m).starts, (m).ends

// These reach the branches of the model: tables for 2 and 3, the short sums for 4 to 6, rests
// beside eights for 9, 12 and 17, and groups of 32 floats from 32 on.
static const int sizes[] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 12, 16, 17, 32, 33, 36};

// Row 0 makes its blocks by the first block of A, later ones and adds to both kinds. Row 1 of A is empty.
TEST(block_product_rows, of_a_product) {
  for_each_type([](auto element) {
    using T = decltype(element);
    for (int size : sizes) {
      for (index_t b_base : {0, 1}) {
        // C has the base that B does not have, so a kernel that mixes them up gets shifted
        // columns.
        const index_t c_base = 1 - b_base;
        const block_rows<T> a(0, {{2, 0, 1}, {}, {1}}, size, 1), b(b_base, {{3, 0}, {0, 2, 3}, {3, 1}}, size, 2);
        const int64_t area = a.area;
        // Columns stand in the order in which they first turn up, not sorted. Row 0 of A names
        // rows 2, 0 and 1 of B, with columns 3 1, then 3 0, then 0 2 3, so the new ones are 3, 1,
        // 0, 2.
        const std::vector<index_t> pointers = {c_base, c_base + 4, c_base + 4, c_base + 7},
                                   columns = {3, 1, 0, 2, 0, 2, 3};
        // Block of C, of A and of B.
        struct product {
          int to, left, right;
          making how;
        };
        // A block has to be made before it is added to, so the order of this list counts. Block 0
        // of C is made by blocks 0 of A and 5 of B, and then gets the products of 1 and 0 and of 2
        // and 4.
        const product products[] = {{0, 0, 5, making::first}, {1, 0, 6, making::first}, {0, 1, 0, making::there},
                                    {2, 1, 1, making::fresh}, {2, 2, 2, making::there}, {3, 2, 3, making::fresh},
                                    {0, 2, 4, making::there}, {4, 3, 2, making::first}, {5, 3, 3, making::first},
                                    {6, 3, 4, making::first}};
        for (const letters which : {ccc, crr, rcr, rrr}) {
          // The letters stand for A, B and C in turn: crr has A by columns, B and C by rows.
          const bool a_cols = which == ccc || which == crr, b_cols = which == ccc || which == rcr;
          for (const bool values_alone : {false, true}) {
            SCOPED_TRACE(testing::Message() << "size " << size << " letters " << which << " values " << values_alone);
            // In rcr the terms of a sum are contiguous in both factors, in crr in neither, in the
            // others in one. Size 3 fuses onto old values in either case, size 2 just with
            // values_alone.
            const product_model model = {size,   a_cols,
                                         b_cols, which == ccc,
                                         which,  which == rcr ? 2 : which == crr ? 0 : 1,
                                         a_cols, size == 3 || values_alone};
            std::vector<T> want(7 * area);
            for (const product &p : products)
              model.apply(a.block(p.left), b.block(p.right), want.data() + p.to * area, p.how);

            std::vector<index_t> numbered = columns;
            for (index_t &col : numbered) col += c_base;
            // With values_alone the columns are input and have to survive the call; otherwise the
            // kernel must write them over zeros.
            guarded<index_t> marker(std::vector<index_t>(4, -1)),
                cols(values_alone ? numbered : std::vector<index_t>(7));
            // NaN stays visible in a block that is added to without having been made.
            guarded<T> values(nans<T>(7 * area), 1);
            const guarded<index_t> ptr(pointers);
            // Three ranges of rows, the second one empty, share the marker, so a call finds what
            // the one before it left. Arrays go in shifted by their base: column c_base, as stored
            // in C, falls on element 0 of marker.
            for (auto [begin, end] : {std::pair<index_t, index_t>{0, 1}, {1, 1}, {1, 3}})
              block_row_kernels<T>::spmm[a_cols][b_cols][values_alone](
                  0, 0, begin, end, marker - c_base, a.starts, a.ends, a.values, a.cols, b.starts - a.base,
                  b.ends - a.base, b.cols - b_base, b.values - b_base * area, b_base, c_base, ptr,
                  values - c_base * area, cols - c_base, size);
            EXPECT_EQ(cols.values(), numbered);
            EXPECT_EQ(marker.values(), std::vector<index_t>(4, -1));
            EXPECT_TRUE(same_bits(values.values(), want));
          }
        }
      }
    }
  });
}

// Marks are reset by the columns that C has, also where A's row is empty.
TEST(block_product_rows, reset_marks_of_empty_rows) {
  // A's only row has no blocks, yet the row of C lists columns 2 and 1. Marks 1 and 2 have to
  // become -1, while mark 0 keeps its -7 and the values stay untouched.
  const index_t none[] = {0, 0}, pointers[] = {0, 2};
  const double *const nothing = nullptr;
  for (const bool values_alone : {false, true}) {
    guarded<index_t> marker(std::vector<index_t>{-7, 5, -7}), cols(std::vector<index_t>{2, 1});
    guarded<double> values(std::vector<double>(8, 77));
    block_row_kernels<double>::spmm[0][0][values_alone](0, 0, 0, 1, marker, none, none + 1, nothing, nullptr, none,
                                                        none, nullptr, nothing, 0, 0, pointers, values, cols, 2);
    EXPECT_EQ(marker.values(), (std::vector<index_t>{-7, -1, -1}));
    EXPECT_EQ(values.values(), std::vector<double>(8, 77));
  }
}

// Of blocks of size 0, C gets the columns.
TEST(block_product_rows, of_blocks_without_elements) {
  for_each_type([](auto element) {
    using T = decltype(element);
    // Both blocks of A name row 0 of B, so columns 1 and 0 turn up twice and must be listed once.
    const index_t pointers[] = {0, 2}, a_cols[] = {0, 0}, b_cols[] = {1, 0};
    const T *const nothing = nullptr;
    for (int form = 0; form < 4; ++form) {
      guarded<index_t> marker(std::vector<index_t>(2, -1)), cols(2);
      block_row_kernels<T>::spmm[form & 1][form >> 1][0](0, 0, 0, 1, marker, pointers, pointers + 1, nothing, a_cols,
                                                         pointers, pointers + 1, b_cols, nothing, 0, 0, pointers,
                                                         nullptr, cols, 0);
      EXPECT_EQ(cols.values(), (std::vector<index_t>{1, 0}));
      EXPECT_EQ(marker.values(), std::vector<index_t>(2, -1));
    }
  });
}

// Blocks that are too large to be turned at once, or at all.
TEST(block_product_rows, of_large_blocks) {
  using T = zelk_complex_double;
  for (int size : {70, 257}) {
    const int64_t area = int64_t(size) * size;
    const guarded<T> a(rough_numbers<T>(area, 6)), b(rough_numbers<T>(area, 7));
    guarded<T> c(nans<T>(area));
    std::vector<T> want(area);
    // contiguous is 2, since A lies by rows and B by columns, matching the indices 0 and 1 of the
    // kernel below.
    const product_model model = {size, false, true, false, rcr, 2, false, false};
    model.apply(a.data(), b.data(), want.data(), making::first);
    // zero serves as the column of both single blocks; marker and column stand in for arrays of
    // one element.
    const index_t zero = 0, pointers[] = {0, 1};
    index_t marker = -1, column;
    block_row_kernels<T>::spmm[0][1][0](0, 0, 0, 1, &marker, pointers, pointers + 1, a, &zero, pointers, pointers + 1,
                                        &zero, b, 0, 0, pointers, c, &column, size);
    EXPECT_TRUE(same_bits(c.values(), want)) << size;
  }
}

// Three rows of full matrices, in two ranges: block column j of row i is made by the first term, and added to by
// others.
TEST(block_product_rows, of_products_with_a_transpose) {
  const std::vector<std::vector<index_t>> full(3, {0, 1, 2});
  for_each_type([&](auto element) {
    using T = decltype(element);
    for (int size : sizes) {
      // r has numbers of its own and is not the transpose of a, so a kernel that read A in its
      // place would be noticed.
      const block_rows<T> a(1, full, size, 3), b(0, full, size, 4), r(1, full, size, 5);
      const int64_t area = a.area;
      for (int form = 0; form < 10; ++form) {
        // Forms 0 to 7 are products of three matrices, one for each mix of the three flags. Forms
        // 8 and 9 leave out the middle one, and inner then equals outer.
        const bool with_middle = form < 8, outer = form & 1, inner = with_middle ? form >> 1 & 1 : outer;
        const bool values_alone = form >> 2 & 1 && with_middle;
        SCOPED_TRACE(testing::Message() << "size " << size << " form " << form);
        // Between the products blocks lie in any order: the model takes them as a product's letters say.
        const int first_rows = outer == inner ? 1 : outer ? 0 : 2, last_rows = outer && !inner ? 2 : 1;
        // The result of this step has the inner layout, in which the next model reads it as its
        // left factor.
        const product_model first = {size, outer, inner, inner, none, first_rows, outer, false};
        const product_model last = {size,
                                    with_middle ? inner : outer,
                                    outer,
                                    inner,
                                    with_middle ? none
                                    : outer     ? own_cc
                                                : own_rr,
                                    last_rows,
                                    outer,
                                    with_middle ? !values_alone : size == 3};
        std::vector<T> want(6 * area);
        // at is the place of the diagonal block of row i in C: 0, 3 and 5, the same as in pointers
        // below.
        for (int i = 0, at = 0; i < 3; at += 3 - i++) {
          // With a middle matrix, the whole row of the first product is finished before r comes
          // in. It needs all three block columns, also those below the diagonal.
          std::vector<T> row(3 * area);
          for (int k = 0; k < 3; ++k) {
            for (int j = 0; j < 3 && with_middle; ++j)
              first.apply(a.block(3 * i + k), b.block(3 * k + j), row.data() + j * area,
                          k ? making::there : making::fresh);
          }
          // j begins at i, so blocks below the diagonal are not formed. The first term counts as
          // fresh, because the tables for own_rr and own_cc have their exceptions there and none
          // under first.
          for (int k = 0; k < 3; ++k) {
            for (int j = i; j < 3; ++j)
              last.apply(with_middle ? row.data() + k * area : a.block(3 * i + k), r.block(3 * k + j),
                         want.data() + (at + j - i) * area, k ? making::there : making::fresh);
          }
        }

        const std::vector<index_t> columns = {0, 1, 2, 1, 2, 2};
        guarded<index_t> marker(std::vector<index_t>(3, -7)), skip(std::vector<index_t>(3, 0)), mid_cols(3),
            cols(values_alone ? columns : std::vector<index_t>(6));
        guarded<T> mid(nans<T>(3 * area), 1), values(nans<T>(6 * area), 1);
        const guarded<index_t> pointers(std::vector<index_t>{0, 3, 5, 6});
        // marker, mid and skip are not reset between the two ranges, so the second call has to
        // cope with what the first one left.
        for (auto [begin, end] : {std::pair<index_t, index_t>{0, 1}, {1, 3}}) {
          if (with_middle)
            block_row_kernels<T>::sypr[outer][inner][values_alone](marker, mid_cols, mid, skip, begin, end, GROUP(a),
                                                                   GROUP(b), GROUP(r), 0, values, cols, pointers, size);
          else
            block_row_kernels<T>::syrk[outer](marker, skip, begin, end, GROUP(a), GROUP(r), 0, values, cols, pointers,
                                              size);
        }
        EXPECT_EQ(cols.values(), columns);
        // The marks began as -7 and must end as -2, unlike those of spmm, which end as -1.
        EXPECT_EQ(marker.values(), std::vector<index_t>(3, -2));
        EXPECT_TRUE(same_bits(values.values(), want));
      }
    }
  });
}

} // namespace zelk::test::ZELK_WIDTH
