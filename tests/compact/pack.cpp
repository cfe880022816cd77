// Ordinary matrices into groups and back.
#include "tests/compact/batches.h"

namespace zelk::test {

template <class T> using packs = each_type<T>;
TYPED_TEST_SUITE(packs, element_types);

// Every number of used lanes in the last group, lines around the blocks that move at once, with and without gaps.
TYPED_TEST(packs, every_format_layout_and_shape) {
  using T = TypeParam;
  using f = functions<T>;
  const int64_t shapes[][2] = {{1, 1}, {2, 2}, {3, 2}, {2, 3}, {4, 4}, {5, 3}, {3, 9}, {8, 8}};
  for (int32_t format : formats) {
    for (int32_t layout : {101, 102, 0}) {
      for (const auto &[rows, columns] : shapes) {
        for (int64_t gap : {0, 1}) {
          // Two whole groups and a part of a third that varies with the shape. At width 4, 1 x 1
          // gives 8 + 1 + 2 = 11 matrices with 3 used lanes, and 2 x 2 gives 9 with just one.
          const int64_t width = width_of<T>(format), count = 2 * width + 1 + (rows + columns) % width;
          const int64_t run = layout == ZELK_COMPACT_COLUMNS ? rows : columns, lda = run + gap;
          // The gap after the last line isn't part of the memory, so touching it there is an
          // access past the end.
          const int64_t size = lda * (layout == ZELK_COMPACT_COLUMNS ? columns : rows) - gap;
          std::vector<guarded<T>> matrices;
          for (int64_t t = 0; t < count; ++t) matrices.emplace_back(rough_numbers<T>(size, t + 1), t % 2);
          std::vector<T *> at;
          // The pointers are collected only when all matrices exist, since a growing vector moves
          // its elements.
          for (auto &matrix : matrices) at.push_back(matrix);
          compact_batch<T> got(layout, format, rows, columns, gap, count), want = got;
          const auto element = [&](int64_t i, int64_t j) {
            return layout == ZELK_COMPACT_COLUMNS ? i + j * lda : j + i * lda;
          };
          for (int64_t t = 0; t < want.matrices(); ++t) {
            for (int64_t i = 0; i < rows; ++i) {
              // Lanes beyond count must be filled with identity matrices, which keeps them
              // harmless in later factorizations and solves.
              for (int64_t j = 0; j < columns; ++j)
                want.set(t, i, j, t < count ? T(anywhere(at[t])[element(i, j)]) : number<T>(i == j));
            }
          }
          const std::string which = told(format, layout, rows, columns, gap);
          f::pack(layout, rows, columns, at.data(), lda, got.numbers, got.ld, format, count);
          ASSERT_TRUE(got == want) << which;

          // Other numbers come back, and those between the lines stay.
          compact_batch<T> others(layout, format, rows, columns, gap, count, 5);
          std::vector<std::vector<T>> back;
          for (int64_t t = 0; t < count; ++t) {
            // Starts from the present contents, so the numbers in the gaps are expected back
            // unchanged.
            back.push_back(matrices[t].values());
            for (int64_t i = 0; i < rows; ++i) {
              for (int64_t j = 0; j < columns; ++j) back[t][element(i, j)] = others.get(t, i, j);
            }
          }
          f::unpack(layout, rows, columns, at.data(), lda, others.numbers, others.ld, format, count);
          for (int64_t t = 0; t < count; ++t) ASSERT_TRUE(same_bits(matrices[t].values(), back[t])) << which << t;
        }
      }
    }
  }
}

// The plain order says which of two writers is the last: an element of all matrices, then the next element.
TYPED_TEST(packs, unpacked_matrices_may_overlap) {
  using T = TypeParam;
  for (int32_t format : formats) {
    for (int32_t layout : layouts) {
      for (int64_t apart : {0, 1, 3, 7, 20}) {
        // One whole group and half of another, because the two are written in different orders.
        const int64_t rows = 7, columns = 3, lda = 9, width = width_of<T>(format), count = width + width / 2;
        const bool by_columns = layout == ZELK_COMPACT_COLUMNS;
        compact_batch<T> from(layout, format, rows, columns, 0, count);
        // The last start is count * apart, and the farthest element of a matrix lies 2 + 6 * 9 =
        // 56 behind it, by rows, so 70 more elements are enough.
        std::vector<T> got = rough_numbers<T>(count * apart + 70, 3), want = got;
        std::vector<T *> at;
        // Odd matrices move up and even ones down, so that neither the first nor the last matrix
        // wins everywhere. With 0 apart they all share one place.
        for (int64_t t = 0; t < count; ++t) at.push_back(got.data() + (t % 2 ? t : count - t) * apart);
        const auto write = [&](int64_t t, int64_t i, int64_t j) {
          want[at[t] - got.data() + (by_columns ? i + j * lda : j + i * lda)] = from.get(t, i, j);
        };
        // The whole group goes along the stored lines: columns outside for a layout by columns,
        // rows outside otherwise, with all lanes of an element written together.
        for (int64_t x = 0; x < (by_columns ? columns : rows); ++x) {
          for (int64_t y = 0; y < (by_columns ? rows : columns); ++y) {
            for (int64_t t = 0; t < width; ++t) write(t, by_columns ? y : x, by_columns ? x : y);
          }
        }
        // The partial group goes row by row in either layout. It comes after the whole group, so
        // it wins wherever the two overlap.
        for (int64_t i = 0; i < rows; ++i) {
          for (int64_t j = 0; j < columns; ++j) {
            for (int64_t t = width; t < count; ++t) write(t, i, j);
          }
        }
        functions<T>::unpack(layout, rows, columns, at.data(), lda, from.numbers, from.ld, format, count);
        ASSERT_TRUE(same_bits(got, want)) << format << " " << layout << " " << apart;
      }
    }
  }
}

TYPED_TEST(packs, nothing_to_do) {
  using T = TypeParam;
  T x = number<T>(3), *at = &x;
  // The 7 and the 3 are marks: neither side may change for an unknown format, for no rows or for a
  // count of 0.
  real_of<T> packed[64] = {7};
  functions<T>::pack(ZELK_COMPACT_COLUMNS, 1, 1, &at, 1, packed, 1, 180, 1);
  functions<T>::pack(ZELK_COMPACT_COLUMNS, 0, 1, &at, 1, packed, 1, ZELK_COMPACT_256, 1);
  functions<T>::pack(ZELK_COMPACT_COLUMNS, 1, 1, &at, 1, packed, 1, ZELK_COMPACT_256, 0);
  // Format 0, which the products take as single matrices, does nothing here.
  functions<T>::unpack(ZELK_COMPACT_COLUMNS, 1, 1, &at, 1, packed, 1, 0, 1);
  EXPECT_EQ(packed[0], 7);
  EXPECT_TRUE(same_bits(x, number<T>(3)));
}

} // namespace zelk::test
