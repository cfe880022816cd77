// Products with matrices in tiles of diagonals, to the last bit.
#include "sparse/kernels.h"
#include "tests/sparse/matrices.h"

namespace zelk::test::ZELK_WIDTH {

// Entries that begin before the first column and end behind the last one, tiles without entries, and a matrix that is
// narrower than a tile.
TEST(sparse_diagonals, multiply_to_the_last_bit) {
  for_each_type([](auto type) {
    using T = decltype(type);
    for (index_t cols : {1, 5, 8, 9, 30}) {
      for (index_t tail = 0; tail < 8; ++tail) {
        // Four whole tiles of 8 rows, and one more for the tail if there is one: a tail of 3 gives
        // 5 tiles and 35 rows.
        const index_t tiles = 4, all_tiles = tiles + (tail > 0), rows = tiles * 8 + tail;
        random_source random(cols * 8 + tail);
        std::vector<index_t> tile_start = {3}, first_col; // only differences count
        std::vector<T> values;
        for (index_t t = 0; t < all_tiles; ++t) {
          // Tile 1 stays empty, the others have at least one entry.
          const index_t entries = t == 1 ? 0 : 1 + random.below(9);
          tile_start.push_back(tile_start.back() + entries);
          for (index_t p = 0; p < entries; ++p) {
            // An entry from column -7 on meets the matrix only in its last row, at column 0, and
            // one from cols - 1 on only in its first row. The random ones lie between these two.
            first_col.push_back(p == 0 ? -7 : p == 1 ? cols - 1 : random.below(cols + 7) - 7);
            // Rows of the last tile behind the tail hold NaN, which must not reach y.
            for (index_t r = 0; r < 8; ++r)
              values.push_back(t < tiles || r < tail ? make<T>([&] { return random.rough(); }) : nans<T>(1)[0]);
          }
        }
        const guarded<index_t> starts(tile_start), columns(first_col);
        const std::vector<T> elements = rough_numbers<T>(cols, 3);
        const guarded<T> x(elements, 1), a(values, 3);
        const T alpha = number<T>(0.7, -0.3);
        for (const T beta : {number<T>(-0.0, 0), number<T>(0.9, 1.3)}) {
          SCOPED_TRACE(testing::Message() << sizeof(T) << " bytes, " << cols << " columns, tail " << tail);
          // A beta of -0 means that y is only written, so it starts as NaN then.
          const bool reads_y = !same_bits(beta, number<T>(-0.0, 0));
          guarded<T> y(reads_y ? rough_numbers<T>(rows, 4) : nans<T>(rows), 1);
          std::vector<T> want = y.values();
          for (index_t i = 0; i < rows; ++i) {
            T sum{};
            for (index_t p = tile_start[i / 8] - 3; p < tile_start[i / 8 + 1] - 3; ++p) {
              const index_t column = first_col[p] + i % 8;
              const bool inside = column >= 0 && column < cols;
              // Outside the columns a product with zero is still added instead of being skipped,
              // since that can turn a sum of -0 into +0.
              sum = add_half_fused(sum, values[p * 8 + i % 8], inside ? elements[column] : T{});
            }
            want[i] = reads_y ? add_half_fused(half_fused_product(want[i], beta), alpha, sum)
                              : half_fused_product(alpha, sum);
          }
          // Whole tiles and the rows of the tail are passed apart, so tiles doesn't count the
          // last, partial one.
          mv_kernels<T>::diagonals(tiles, tail, cols, starts, columns, a, alpha, beta, x, y);
          EXPECT_TRUE(same_bits(y.values(), want));
        }
      }
    }
  });
}

} // namespace zelk::test::ZELK_WIDTH
