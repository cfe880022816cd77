// Products of handles with block matrices, in whole numbers.
#include "core/zelk_core_sparse.h"
#include "tests/sparse/matrices.h"

namespace zelk::test::ZELK_WIDTH {

// A general matrix has no triangle or diagonal to choose, so those fields stay 0.
constexpr sparse_descr general = {sparse_general, 0, 0};

// Whole blocks of a matrix, some of them empty.
template <class T> static dense_matrix<T> blocks_of(index_t rows, index_t cols, index_t size, uint64_t seed) {
  // One number per block decides whether the block is there. Values are drawn for all positions,
  // so a missing block does not shift those of the others.
  const auto there = sparse_numbers<double>(rows, cols, seed, 2);
  dense_matrix<T> a(rows * size, cols * size);
  const auto values = whole_numbers<T>(a.elements.size(), seed);
  for (index_t i = 0; i < a.rows; ++i) {
    for (index_t j = 0; j < a.cols; ++j) {
      if (there(i / size, j / size) != 0) a(i, j) = values[size_t(i) * a.cols + j];
    }
  }
  return a;
}

// three_array and reversed are always opposite, so one flag switches between two kinds of storage.
static storage blocks(index_t size, bool by_columns, index_t base, bool plain = true) {
  return {.format = sparse_bsr,
          .base = int32_t(base),
          .block_size = size,
          .block_layout = by_columns ? sparse_column_major : sparse_row_major,
          .three_array = plain,
          .reversed = !plain};
}

// Each list is one complete way to a product: its requests go in this order to the same handle c,
// which is null before the first.
static const std::vector<int32_t> request_lists[] = {{90}, {91, 92}, {93, 92}, {91, 94, 92}};

TEST(block_products, of_all_operations_and_layouts) {
  // Matrices and results have to be released by the end of the test, so the count must come back
  // to this value.
  const int64_t live = zelk_core_live_blocks();
  for_each_type([](auto element) {
    using T = decltype(element);
    for (index_t size : {2, 3, 4, 5, 7, 8, 17}) {
      const bool large = size > 8;
      for (int32_t op_a : {10, 11, 12}) {
        for (int32_t op_b : {10, 11, 12}) {
          // Size 17 runs for three pairs of operations instead of nine.
          if (large && op_a != op_b) continue;
          // What gets stored is already op_a of a matrix of 4 x 5 blocks, so applying op_a again
          // restores that shape, and likewise 5 x 6 for B. The inner sizes thus fit for all nine
          // pairs, and the result has 4 x 6 blocks.
          const auto a = apply(op_a, blocks_of<T>(4, 5, size, 1)), b = apply(op_b, blocks_of<T>(5, 6, size, 2));
          const auto want = apply(op_a, a) * apply(op_b, b);
          for (int form = 0; form < 16; ++form) {
            SCOPED_TRACE(testing::Message() << size << ": " << op_a << " " << op_b << " form " << form);
            const bool a_cols = form & 1, b_cols = form & 2, a_base = form & 4, b_base = form & 8;
            // Each matrix takes its plain flag from the base bit of the other, which mixes the
            // kinds of storage without further forms.
            const stored_matrix<T> left(a, blocks(size, a_cols, a_base, b_base)),
                right(b, blocks(size, b_cols, b_base, a_base));
            sparse_handle *c = nullptr;
            // The lists rotate with form and size: for size 2, form 0 takes list 2, form 1 list 3
            // and form 2 list 0.
            for (int32_t request : request_lists[(form + size) % 4])
              ASSERT_EQ(ZELK_SPARSE(sp2m)(op_a, general, left.handle, op_b, general, right.handle, request, &c), 0);
            EXPECT_TRUE(dense_of<T>(c) == want);
            EXPECT_EQ(c->format, sparse_bsr);
            // The blocks of C lie by columns only if those of both factors do.
            EXPECT_EQ(c->data->block_col_major, a_cols && b_cols);
            ZELK_SPARSE(destroy)(c);
            // spmmd() takes an operation for its left factor only.
            if (op_b != sparse_as_is) continue;

            for (int32_t layout : {sparse_row_major, sparse_column_major}) {
              const bool by_rows = layout == sparse_row_major;
              // length is the number of elements in one contiguous line of the result, and so the
              // least ldc that can work.
              const index_t length = by_rows ? want.cols : want.rows, lines = by_rows ? want.rows : want.cols;
              const T untouched = number<T>(77);
              guarded<T> dense(std::vector<T>((length + 3) * lines, untouched));
              const auto run = [&](index_t ldc) {
                return sparse_api<T>::spmmd(op_a, left.handle, right.handle, layout, dense, ldc);
              };
              // Row-major blocks have to come with base 0 and column-major ones with base 1, in
              // both factors. Forms 0, 5, 10 and 15 meet this; the other twelve must be refused.
              if (a_cols != a_base || b_cols != b_base) {
                EXPECT_EQ(run(length + 3), sparse_not_supported);
                continue;
              }
              EXPECT_EQ(run(length - 1), sparse_invalid_value);
              ASSERT_EQ(run(length + 3), 0);
              for (index_t i = 0; i < lines; ++i) {
                // The three elements behind each line must still hold the 77 from before the call.
                for (index_t j = 0; j < length + 3; ++j)
                  ASSERT_TRUE(same_bits(dense[i * (length + 3) + j], j >= length ? untouched
                                                                     : by_rows   ? want(i, j)
                                                                                 : want(j, i)));
              }
            }
          }
        }
      }
    }
  });
  EXPECT_EQ(zelk_core_live_blocks(), live);
}

// The results compared here hold blocks on and above the diagonal. With size 3, row 4 loses
// columns 0 to 2 but keeps column 3, which is below the diagonal yet inside a diagonal block.
template <class T> static void expect_upper_blocks(const sparse_handle *c, const dense_matrix<T> &want, index_t size) {
  dense_matrix<T> upper = want;
  for (index_t i = 0; i < want.rows; ++i) {
    for (index_t j = 0; j < i / size * size; ++j) upper(i, j) = T{};
  }
  EXPECT_TRUE(dense_of<T>(c) == upper);
}

// B has something else in its other triangle, also within the blocks on its diagonal.
TEST(block_products, with_the_own_transpose) {
  for_each_type([](auto element) {
    using T = decltype(element);
    for (index_t size : {2, 3, 4, 6, 9, 17}) {
      const auto a = blocks_of<T>(4, 5, size, 3);
      for (int32_t op : {10, 11, 12}) {
        // left has 5 or 4 block columns, depending on op, and the middle matrix is square with
        // that many.
        const auto left = apply(op, a), right = apply(sparse_conjugate_transposed, left);
        const index_t k = left.cols;
        const auto whole = blocks_of<T>(k / size, k / size, size, 4);
        for (int form = 0; form < 16; ++form) {
          SCOPED_TRACE(testing::Message() << size << ": " << op << " form " << form);
          const bool a_cols = form & 1, b_cols = form & 2, lower = form & 4, hermitian = form & 8;
          const stored_matrix<T> matrix(a, blocks(size, a_cols, lower, hermitian));
          sparse_handle *c = nullptr;
          // syrk() has no middle matrix, so b_cols plays no part here.
          if (form < 8) {
            ASSERT_EQ(ZELK_SPARSE(syrk)(op, matrix.handle, &c), 0);
            expect_upper_blocks(c, left * right, size);
            ZELK_SPARSE(destroy)(c);
          }

          dense_matrix<T> triangle = whole, full = whole;
          for (index_t i = 0; i < k; ++i) {
            for (index_t j = 0; j < i; ++j) {
              // Blocks on both sides are there or not; only one side's elements count.
              const T x = lower ? whole(i, j) : whole(j, i), mirrored = hermitian ? conjugate(x) : x;
              full(i, j) = lower ? x : mirrored;
              full(j, i) = lower ? mirrored : x;
              // The triangle that descr excludes is filled with NaN, so a single element read from
              // it spoils the result.
              triangle(lower ? j : i, lower ? i : j) = nans<T>(1)[0];
            }
            if constexpr (is_complex<T>) {
              // The diagonal of a Hermitian matrix counts as real. triangle keeps its imaginary
              // parts there, and the product has to ignore them.
              if (hermitian) full(i, i).im = 0;
            }
          }
          // The base is the opposite of the one that matrix has, so the two never share it.
          const stored_matrix<T> middle(triangle, blocks(size, b_cols, !lower, hermitian));
          const sparse_descr descr = {hermitian ? sparse_hermitian : sparse_symmetric,
                                      lower ? sparse_lower : sparse_upper, sparse_non_unit};
          c = nullptr;
          // form / 4 shifts the choice; by form % 4 alone, each list would be tied to one pair of
          // layouts.
          for (int32_t request : request_lists[(form + form / 4) % 4])
            ASSERT_EQ(ZELK_SPARSE(sypr)(op, matrix.handle, middle.handle, descr, &c, request), 0);
          expect_upper_blocks(c, left * full * right, size);
          ZELK_SPARSE(destroy)(c);
        }
      }
    }
  });
}

// Two blocks in one place count as their sum.
TEST(block_products, of_blocks_in_parts) {
  for_each_type([](auto element) {
    using T = decltype(element);
    for (index_t size : {2, 3, 5}) {
      const index_t area = size * size;
      // Row 0 has columns 1, 0, 1 and row 1 has column 0 twice, so place (1, 1) stays empty.
      // starts + 1 serves as the array of ends.
      index_t starts[] = {0, 3, 5}, cols[] = {1, 0, 1, 0, 0};
      auto values = whole_numbers<T>(5 * area, 6);
      sparse_handle *matrix = nullptr, *c = nullptr;
      ASSERT_EQ(
          sparse_api<T>::create_bsr(&matrix, 0, sparse_row_major, 2, 2, size, starts, starts + 1, cols, values.data()),
          0);
      const auto a = dense_of<T>(matrix);
      for (int32_t op : {10, 11, 12}) {
        const auto left = apply(op, a);
        ASSERT_EQ(ZELK_SPARSE(syrk)(op, matrix, &c), 0);
        expect_upper_blocks(c, left * apply(sparse_conjugate_transposed, left), size);
        ZELK_SPARSE(destroy)(c);
        std::vector<T> dense(4 * area);
        ASSERT_EQ(sparse_api<T>::spmmd(op, matrix, matrix, sparse_row_major, dense.data(), 2 * size), 0);
        EXPECT_TRUE(same_bits(dense, (left * a).elements));
      }
      // The arrays given to create_bsr() belong to the test and outlive the handle.
      ZELK_SPARSE(destroy)(matrix);
    }
  });
}

} // namespace zelk::test::ZELK_WIDTH
