// Block matrices times vectors: to the last bit against single numbers, and as a whole against dense matrices.
#include "core/zelk_core_sparse.h"
#include "sparse/mv/cases.h"
#include "tests/sparse/blocks/model.h"

namespace zelk::test::ZELK_WIDTH {

template <class T> static std::vector<T> expected(const stored_matrix<T> &stored, const mv_case &me, T alpha,
                                                  const std::vector<T> &x, T beta, std::vector<T> y) {
  const int64_t n = stored.how.block_size, base = stored.how.base;
  const bool gathers = me.form == mv_form::gather, by_columns = stored.how.block_layout == sparse_column_major;
  for (int64_t i = 0; i < stored.lines; ++i) {
    std::vector<T> sums(n);
    for (int64_t p = stored.starts[i] - base; p < stored.ends[i] - base; ++p) {
      const int64_t j = stored.indices[p] - base;
      if (me.unit && i == j) continue;
      add_block(&stored.values[p * n * n], n, gathers != by_columns, me.conj_spread, &x[(gathers ? j : i) * n],
                gathers ? sums.data() : &y[j * n]);
    }
    for (int64_t k = 0; k < n; ++k) {
      T &to = y[i * n + k];
      const T own = me.unit ? x[i * n + k] : T{};
      if (gathers)
        to = scaled(alpha, me.unit ? sum_of(sums[k], own) : sums[k], beta, to);
      else if (me.unit)
        to = sum_of(to, own);
    }
  }
  return y;
}

TEST(sparse_blocks, add_up_in_their_order) {
  const auto test = [&]<class T>(T) {
    for (index_t size : {1, 4, 5, 6, 7, 8, 9, 12, 13, 16, 17, 32, 35, 39}) {
      dense_matrix<T> a(4 * size, 4 * size);
      const auto rough = rough_numbers<T>(a.elements.size(), size);
      for (index_t i = 0; i < a.rows; ++i) { // the last block row is empty, the second lacks its diagonal block
        for (index_t j = 0; j < a.cols; ++j) {
          if (i / size != 3 && (i / size != 1 || j / size != 1)) a(i, j) = rough[size_t(i) * a.cols + j];
        }
      }
      const auto x = rough_numbers<T>(a.cols, 9), y = rough_numbers<T>(a.rows, 10), scalars = rough_numbers<T>(2, 11);
      const guarded<T> vector(x, 1);
      for (int32_t layout : {sparse_row_major, sparse_column_major}) {
        const stored_matrix<T> stored(
            a, {.format = sparse_bsr, .base = layout == sparse_row_major, .block_size = size, .block_layout = layout});
        for (int32_t operation = sparse_as_is; operation <= sparse_conjugate_transposed; ++operation) {
          for (const sparse_descr &descr : {sparse_descr{sparse_general, sparse_lower, sparse_unit},
                                            {sparse_symmetric, sparse_full, sparse_non_unit},
                                            {sparse_symmetric, sparse_full, sparse_unit},
                                            {sparse_hermitian, sparse_full, sparse_non_unit},
                                            {sparse_hermitian, sparse_full, sparse_unit}}) {
            for (const T beta : {scalars[1], T{}}) {
              guarded<T> result(y, 1);
              EXPECT_EQ(run(stored, descr, operation, scalars[0], vector.data(), beta, result.data(), 4),
                        sparse_success);
              const mv_case me = find_mv_case(false, operation, descr);
              EXPECT_TRUE(same_bits(result.values(), expected(stored, me, scalars[0], x, beta, y)))
                  << "size " << size << " layout " << layout << " type " << descr.type << " diagonal " << descr.diag
                  << " operation " << operation << " element " << sizeof(T) << (is_complex<T> ? " complex" : "");
            }
          }
        }
      }
    }
  };
  for_each_type(test);
}

// ---- the whole road ----

TEST(sparse_blocks, give_the_product_with_any_number_of_threads) {
  const int64_t live = zelk_core_live_blocks();
  const auto test = [&]<class T>(T) {
    const T alpha = make<T>([k = 2]() mutable { return k++; });
    for (const storage &how :
         {storage{.format = sparse_bsr, .block_size = 4},
          {.format = sparse_bsr, .base = 1, .block_size = 5, .three_array = false},
          {.format = sparse_bsr, .block_size = 9, .block_layout = sparse_column_major, .reversed = true}}) {
      const auto a = sparse_numbers<T>(7 * how.block_size, 10 * how.block_size, 3, 20);
      const stored_matrix<T> stored(a, how);
      for (int threads : {1, 3, 8}) {
        zelk_core_set_threads(threads);
        for (int32_t operation = sparse_as_is; operation <= sparse_conjugate_transposed; ++operation) {
          const auto op_a = apply(operation, a);
          const guarded<T> x(whole_numbers<T>(op_a.cols, 5));
          for (T beta : {T{}, alpha}) {
            const std::vector<T> old = is_zero(beta) ? nans<T>(op_a.rows) : whole_numbers<T>(op_a.rows, 6);
            guarded<T> y(old);
            ASSERT_EQ(ZELK_CORE_SPARSE_MV(operation, &alpha, stored.handle, {sparse_general, 0, 0}, x, &beta, y),
                      sparse_success);
            const std::vector<T> got = y.values();
            for (index_t i = 0; i < op_a.rows; ++i) {
              T sum{};
              for (index_t j = 0; j < op_a.cols; ++j) sum = sum_of(sum, product_of(op_a(i, j), x.data()[j]));
              sum = product_of(alpha, sum);
              if (!is_zero(beta)) sum = sum_of(sum, product_of(beta, old[i]));
              EXPECT_TRUE(is_zero(sum_of(sum, negated(got[i])))) << "element " << i << " operation " << operation;
            }
          }
        }
      }
    }
  };
  for_each_type(test);
  zelk_core_set_threads(0);
  EXPECT_EQ(zelk_core_live_blocks(), live);
}

// Whatever is refused leaves y as it was.
TEST(sparse_blocks, refuse_what_they_cannot_do) {
  const auto a = sparse_numbers<double>(24, 24, 5);
  const std::vector<double> x(24, 1), old(24, 7);
  const double one = 1;
  for (index_t size : {2, 3, 4}) {
    const stored_matrix<double> stored(a, {.format = sparse_bsr, .block_size = size});
    for (int32_t type = sparse_general; type <= sparse_block_diagonal; ++type) {
      for (int32_t operation : {sparse_as_is, sparse_transposed}) {
        std::vector<double> y = old;
        const sparse_status status = ZELK_CORE_SPARSE_MV(operation, &one, stored.handle,
                                                         {type, sparse_lower, sparse_unit}, x.data(), &one, y.data());
        const bool is_built = type == sparse_general || type == sparse_symmetric || type == sparse_hermitian ||
                              type == sparse_block_triangular;
        EXPECT_EQ(status, size == 4 && is_built ? sparse_success : sparse_not_supported);
        EXPECT_EQ(y == old, status != sparse_success) << "size " << size << " type " << type;
      }
    }
  }
  const stored_matrix<double> stored(a, {.format = sparse_bsr, .block_size = 4});
  const sparse_descr general = {sparse_general, 0, 0};
  for (const index_t lines : {0, 6}) {
    std::vector<double> y = old;
    zelk_core_fail_allocation(0);
    EXPECT_EQ(run(stored, general, sparse_as_is, 1., x.data(), 1., y.data(), lines), sparse_alloc_failed);
    zelk_core_fail_allocation(-1);
    EXPECT_EQ(y, old);
  }
  std::vector<double> y = old;
  EXPECT_EQ(run(stored, {27, 0, 0}, sparse_as_is, 1., x.data(), 1., y.data(), 6), sparse_success);
  EXPECT_EQ(y, old);
}

} // namespace zelk::test::ZELK_WIDTH
