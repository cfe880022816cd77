// Every kind of matrix, against the dense matrix that it stands for.
#include "rounding/products.h"
#include "sparse/kernels.h"
#include "storage/mv_cases.h"
#include "tests/sparse/mv/meant.h"

namespace zelk::test::ZELK_WIDTH {

// Two calls share the lines. What they add to vectors of their own is merged.
template <class T> static void check(const stored_matrix<T> &stored, const dense_matrix<T> &a, int32_t operation,
                                     const sparse_descr &descr, T alpha, T beta) {
  using kernels = mv_kernels<T>;
  const auto op_a = apply(operation, meant(a, descr));
  const guarded<T> x(whole_numbers<T>(op_a.cols, 5), 1);
  const std::vector<T> old = is_zero(beta) ? nans<T>(op_a.rows) : whole_numbers<T>(op_a.rows, 6);
  guarded<T> y(old, 3);
  const bool by_columns = stored.how.format == sparse_csc;
  const bool accumulates = find_mv_case(by_columns, operation, descr).accumulates();
  const index_t lines = stored.lines, middle = lines / 3;
  guarded<T> partials(2 * op_a.rows);
  const sparse_matrix_data &m = *stored.handle->data;
  for (int part = 0; part < 2; ++part) {
    const auto kernel = by_columns ? kernels::by_columns : kernels::by_rows;
    EXPECT_EQ(kernel(part ? middle : 0, part ? lines : middle, m.base, m.rows_start, m.rows_end, m.col_indx,
                     static_cast<const T *>(m.values), alpha, beta, x,
                     accumulates ? partials.data() + part * op_a.rows : y.data(), operation, descr),
              0);
  }
  if (accumulates) {
    EXPECT_EQ(kernels::merge(0, op_a.rows, op_a.rows, 2, alpha, beta, partials, y), y.data());
  }
  const std::vector<T> got = y.values(), xs = x.values();
  for (index_t i = 0; i < op_a.rows; ++i) {
    T sum{};
    for (index_t j = 0; j < op_a.cols; ++j) sum = sum_of(sum, product_of(op_a(i, j), xs[j]));
    sum = product_of(alpha, sum);
    if (!is_zero(beta)) sum = sum_of(sum, product_of(beta, old[i]));
    EXPECT_TRUE(is_zero(sum_of(sum, product_of(zelk::number<T>(-1), got[i])))) << "element " << i;
  }
}

TEST(sparse_mv, is_right_for_every_kind_of_matrix) {
  const storage storages[] = {{.format = sparse_csr},
                              {.format = sparse_csr, .base = 1, .three_array = false, .reversed = true},
                              {.format = sparse_csc, .base = 1},
                              {.format = sparse_csc, .three_array = false, .reversed = true}};
  const auto test = [&]<class T>(T) {
    const auto square = sparse_numbers<T>(43, 43, 3, 2), wide = sparse_numbers<T>(13, 40, 4, 2);
    const T alpha = make<T>([k = 2]() mutable { return k++; }), minus = make<T>([k = -1]() mutable { return k++; });
    for (const storage &how : storages) {
      const stored_matrix<T> stored(square, how), stored_wide(wide, how);
      for (int32_t operation = sparse_as_is; operation <= sparse_conjugate_transposed; ++operation) {
        for (int32_t type = sparse_general; type <= sparse_block_diagonal; ++type) {
          // A matrix that is stored whole has to be what its type says.
          const auto whole = meant(square, {type, sparse_lower, sparse_non_unit});
          const stored_matrix<T> stored_whole(whole, how);
          for (int32_t fill = sparse_lower; fill <= sparse_full; ++fill) {
            for (int32_t diag = sparse_non_unit; diag <= sparse_unit; ++diag) {
              SCOPED_TRACE(testing::Message()
                           << "type " << type << " fill " << fill << " diagonal " << diag << " operation " << operation
                           << " format " << how.format << " base " << how.base << " size " << sizeof(T));
              const bool is_whole = fill == sparse_full && (type == sparse_symmetric || type == sparse_hermitian);
              for (T beta : {minus, T{}})
                check<T>(is_whole ? stored_whole : stored, is_whole ? whole : square, operation, {type, fill, diag},
                         alpha, beta);
            }
          }
        }
        check<T>(stored_wide, wide, operation, {sparse_general, 0, 0}, alpha, minus);
      }
    }
  };
  for_each_type(test);
}

TEST(sparse_mv, takes_the_first_diagonal_entry_and_leaves_unknown_types_alone) {
  const guarded<index_t> starts({0, 3, 3, 5}), columns({0, 0, 1, 1, 0});
  const guarded<double> values({2, 3, 4, 5, 6}), x({1, 10, 100});
  guarded<double> y({7, 8, 9});
  const auto run = [&](int32_t type, int32_t diag, double beta) {
    mv_kernels<double>::by_rows(0, 3, 0, starts, starts + 1, columns, values, 1, beta, x, y, sparse_as_is,
                                {type, sparse_full, diag});
    return y.values();
  };
  EXPECT_EQ(run(19, sparse_unit, 0), (std::vector<double>{7, 8, 9}));
  EXPECT_EQ(run(27, sparse_unit, 0), (std::vector<double>{7, 8, 9}));
  EXPECT_EQ(run(sparse_diagonal, sparse_non_unit, 2), (std::vector<double>{16, 16, 18}));
  EXPECT_EQ(run(sparse_diagonal, sparse_non_unit, -0.0), (std::vector<double>{2, 0, 0}));
}

} // namespace zelk::test::ZELK_WIDTH
