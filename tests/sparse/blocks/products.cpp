// Block matrices times vectors: to the last bit against single numbers, and as a whole against dense matrices.
#include "core/zelk_core_sparse.h"
#include "sparse/mv/cases.h"
#include "tests/sparse/blocks/model.h"

namespace zelk::test::ZELK_WIDTH {

// ---- a number at a time ----

// What a line of a diagonal block's triangle gives to the line's own element.
template <class T>
static T run_dot(T sum, const T *a, const T *x, int64_t n, bool has_gaps, bool conjugated, bool unit) {
  constexpr bool is_double = std::is_same_v<T, double>;
  if (!conjugated || (is_double && has_gaps))
    return ordered_dot(!has_gaps ? line_order<T> : is_complex<T> ? rounded_by_4 : folded_blocks<T>, sum, a, x, n);
  if (std::is_same_v<T, float> && has_gaps) {
    const auto add = [=](T &to, int64_t k, bool) { to = in_turn(to, a[k], x[k]); };
    return add_up<T>({{{16, 16}}}, n, add, sum);
  }
  const int64_t ordered = std::is_same_v<T, zelk_complex_double> && unit ? n / 4 * 4 : n;
  sum = conjugated_dot(sum, a, x, ordered, false);
  for (int64_t k = ordered; k < n; ++k) sum = product_first(sum, a[k], x[k]);
  return sum;
}

// `lower`: the triangle that is stored.
template <class T> static void add_triangle(const T *block, int64_t n, bool by_columns, bool lower, bool gathers,
                                            bool conjugated, bool unit, const T *x, T *y) {
  for (int64_t k = 0; k < n; ++k) {
    if (unit) y[k] = sum_of(y[k], x[k]);
    std::vector<T> run;
    for (int64_t j = k + unit; j < n; ++j) run.push_back(block[lower == by_columns ? k * n + j : j * n + k]);
    const int64_t from = k + unit, length = n - from;
    if (gathers != lower) y[k] = run_dot(y[k], run.data(), x + from, length, lower != by_columns, conjugated, unit);
    for (int64_t j = 0; j < length && gathers == lower; ++j) {
      T &to = y[from + j];
      if (conjugated)
        to = j < length / 4 * 4 ? in_turn(to, run[j], x[k]) : product_first(to, run[j], x[k]);
      else
        to = unit && std::is_same_v<T, zelk_complex_float> ? add_fused(to, x[k], run[j]) : add_fused(to, run[j], x[k]);
    }
  }
}

template <class T> static std::vector<T> expected(const stored_matrix<T> &stored, const sparse_descr &descr,
                                                  int32_t operation, T alpha, const std::vector<T> &x, T beta,
                                                  std::vector<T> y) {
  const mv_case me = find_mv_case(false, operation, descr);
  const int64_t n = stored.how.block_size, base = stored.how.base;
  const bool gathers = me.form == mv_form::gather, by_columns = stored.how.block_layout == sparse_column_major;
  const bool lower = me.side == mv_side::lower, whole = me.side == mv_side::whole;
  for (int64_t i = 0; i < stored.lines; ++i) {
    std::vector<T> sums(n);
    const T *const own_x = &x[i * n];
    bool lacks_ones = me.unit;
    for (int64_t p = stored.starts[i] - base; p < stored.ends[i] - base; ++p) {
      const int64_t j = stored.indices[p] - base;
      if (!whole && (lower ? j > i : j < i)) continue;
      const T *const block = &stored.values[p * n * n];
      T *const to = gathers ? sums.data() : &y[j * n];
      if (i == j && descr.type == sparse_triangular) {
        add_triangle(block, n, by_columns, lower, gathers, me.conj_spread, me.unit, own_x, to);
        lacks_ones = false;
      } else if (i != j || !me.unit) {
        add_block(block, n, gathers != by_columns, me.conj_spread, gathers ? &x[j * n] : own_x, to, true,
                  !whole && !wide_index && !gathers);
      }
    }
    for (int64_t k = 0; k < n; ++k) {
      T &to = gathers ? sums[k] : y[i * n + k];
      if (lacks_ones) to = sum_of(to, own_x[k]);
      if (gathers) y[i * n + k] = scaled(alpha, to, beta, y[i * n + k]);
    }
  }
  return y;
}

// Whether a product reads element (i, j). Of types that lie here as a whole, ones replace the whole diagonal block.
static bool is_read(const sparse_descr &descr, int64_t i, int64_t j, int64_t size) {
  const bool unit = descr.diag == sparse_unit;
  if (descr.type == sparse_general) return true;
  if (descr.type != sparse_triangular) i /= size, j /= size;
  if (i == j) return !unit;
  if (descr.type == sparse_triangular || descr.type == sparse_block_triangular)
    return descr.fill == sparse_lower ? j < i : j > i;
  return true;
}

constexpr sparse_descr bit_cases[] = {
    {sparse_general, sparse_lower, sparse_unit},          {sparse_symmetric, sparse_full, sparse_non_unit},
    {sparse_symmetric, sparse_full, sparse_unit},         {sparse_hermitian, sparse_full, sparse_non_unit},
    {sparse_hermitian, sparse_full, sparse_unit},         {sparse_triangular, sparse_lower, sparse_non_unit},
    {sparse_triangular, sparse_lower, sparse_unit},       {sparse_triangular, sparse_upper, sparse_non_unit},
    {sparse_triangular, sparse_full, sparse_unit},        {sparse_block_triangular, sparse_lower, sparse_non_unit},
    {sparse_block_triangular, sparse_upper, sparse_unit},
};

TEST(sparse_blocks, add_up_in_their_order) {
  const auto test = [&]<class T>(T) {
    for (index_t size : {1, 4, 5, 6, 7, 8, 9, 12, 13, 16, 17, 32, 35, 39}) {
      const index_t n = 4 * size;
      const auto rough = rough_numbers<T>(n * n, size), nan = nans<T>(1);
      const auto x = rough_numbers<T>(n, 9), y = rough_numbers<T>(n, 10), scalars = rough_numbers<T>(2, 11);
      const guarded<T> vector(x, 1);
      for (const sparse_descr &descr : bit_cases) {
        dense_matrix<T> a(n, n);
        for (index_t i = 0; i < n; ++i) { // the last block row is empty, the second lacks its diagonal block
          for (index_t j = 0; j < n; ++j) {
            if (i / size == 3 || (i / size == 1 && j / size == 1)) continue;
            a(i, j) = is_read(descr, i, j, size) ? rough[i * n + j] : nan[0];
          }
        }
        for (int32_t layout : {sparse_row_major, sparse_column_major}) {
          const stored_matrix<T> stored(
              a,
              {.format = sparse_bsr, .base = layout == sparse_row_major, .block_size = size, .block_layout = layout});
          for (int32_t operation = sparse_as_is; operation <= sparse_conjugate_transposed; ++operation) {
            for (const T beta : {scalars[1], T{}}) {
              guarded<T> result(y, 1);
              EXPECT_EQ(run(stored, descr, operation, scalars[0], vector.data(), beta, result.data(), 4),
                        sparse_success);
              EXPECT_TRUE(same_bits(result.values(), expected(stored, descr, operation, scalars[0], x, beta, y)))
                  << "size " << size << " layout " << layout << " type " << descr.type << " fill " << descr.fill
                  << " diagonal " << descr.diag << " operation " << operation << " element " << sizeof(T)
                  << (is_complex<T> ? " complex" : "");
            }
          }
        }
      }
    }
  };
  for_each_type(test);
}

// ---- the whole road ----

// op(A)·x through the core, in whole numbers. `meant` is what A stands for.
template <class T> static void check_product(const stored_matrix<T> &stored, const sparse_descr &descr,
                                             const dense_matrix<T> &meant, int32_t operation) {
  const T alpha = make<T>([k = 2]() mutable { return k++; });
  const auto op_a = apply(operation, meant);
  const guarded<T> x(whole_numbers<T>(op_a.cols, 5));
  for (T beta : {T{}, alpha}) {
    const std::vector<T> old = is_zero(beta) ? nans<T>(op_a.rows) : whole_numbers<T>(op_a.rows, 6);
    guarded<T> y(old);
    ASSERT_EQ(ZELK_CORE_SPARSE_MV(operation, &alpha, stored.handle, descr, x, &beta, y), sparse_success);
    const std::vector<T> got = y.values();
    for (index_t i = 0; i < op_a.rows; ++i) {
      T sum{};
      for (index_t j = 0; j < op_a.cols; ++j) sum = sum_of(sum, product_of(op_a(i, j), x.data()[j]));
      sum = product_of(alpha, sum);
      if (!is_zero(beta)) sum = sum_of(sum, product_of(beta, old[i]));
      EXPECT_TRUE(is_zero(sum_of(sum, negated(got[i])))) << "element " << i;
    }
  }
}

TEST(sparse_blocks, give_the_product_with_any_number_of_threads) {
  const int64_t live = zelk_core_live_blocks();
  const auto test = [&]<class T>(T) {
    for (const storage &how :
         {storage{.format = sparse_bsr, .block_size = 4},
          {.format = sparse_bsr, .base = 1, .block_size = 5, .three_array = false},
          {.format = sparse_bsr, .block_size = 9, .block_layout = sparse_column_major, .reversed = true}}) {
      const int64_t size = how.block_size;
      for (const sparse_descr &descr : {sparse_descr{sparse_general, 0, 0},
                                        {sparse_triangular, sparse_lower, sparse_unit},
                                        {sparse_triangular, sparse_upper, sparse_non_unit},
                                        {sparse_block_triangular, sparse_lower, sparse_non_unit},
                                        {sparse_block_triangular, sparse_upper, sparse_unit}}) {
        const auto a = sparse_numbers<T>(7 * size, (descr.type == sparse_general ? 10 : 7) * size, 3, 20);
        auto meant = a;
        for (int64_t i = 0; i < a.rows; ++i) {
          for (int64_t j = 0; j < a.cols; ++j) {
            if (!is_read(descr, i, j, size)) meant(i, j) = number<T>(i == j && descr.diag == sparse_unit);
          }
        }
        const stored_matrix<T> stored(a, how);
        for (int threads : {1, 3, 8}) {
          zelk_core_set_threads(threads);
          for (int32_t operation = sparse_as_is; operation <= sparse_conjugate_transposed; ++operation) {
            SCOPED_TRACE(testing::Message() << "size " << size << " type " << descr.type << " fill " << descr.fill
                                            << " operation " << operation << " threads " << threads);
            check_product(stored, descr, meant, operation);
          }
        }
      }
    }
  };
  for_each_type(test);
  zelk_core_set_threads(0);
  EXPECT_EQ(zelk_core_live_blocks(), live);
}

// One thread may get no memory when others have finished their rows.
TEST(sparse_blocks, change_all_of_y_or_nothing_when_memory_is_short) {
  const stored_matrix<double> stored(sparse_numbers<double>(24, 24, 5), {.format = sparse_bsr, .block_size = 4});
  const std::vector<double> x(24, 1), old(24, 7);
  const double one = 1;
  for (int threads : {1, 4}) {
    zelk_core_set_threads(threads);
    for (int32_t operation : {sparse_as_is, sparse_transposed}) {
      std::vector<double> whole;
      for (int successes = -1; successes < 6; ++successes) {
        std::vector<double> y = old;
        zelk_core_fail_allocation(successes);
        const sparse_status status =
            ZELK_CORE_SPARSE_MV(operation, &one, stored.handle, {sparse_general, 0, 0}, x.data(), &one, y.data());
        zelk_core_fail_allocation(-1);
        if (successes < 0) whole = y;
        EXPECT_EQ(y, status == sparse_success ? whole : old) << "after " << successes;
        EXPECT_NE(whole, old);
      }
    }
  }
  zelk_core_set_threads(0);
}

// Two blocks of one place count both, with the ones that stand for their diagonals.
TEST(sparse_blocks, add_ones_with_every_diagonal_block) {
  const guarded<index_t> starts({0, 2, 2}), columns({0, 0, 0});
  std::vector<double> blocks(32);
  blocks[4] = 5, blocks[16 + 4] = 7; // row 1, column 0
  const guarded<double> values(blocks), x({1, 10, 100, 1000});
  for (int32_t operation : {sparse_as_is, sparse_transposed}) {
    guarded<double> y({0, 0, 0, 0});
    mv_kernels<double>::by_blocks(0, 1, 0, starts, starts + 1, columns, values, 1, 0, x, y, operation,
                                  {sparse_triangular, sparse_lower, sparse_unit}, 0, 4);
    const bool transposed = operation == sparse_transposed;
    EXPECT_EQ(y.values(), (std::vector<double>{transposed ? 122. : 2., transposed ? 20. : 32., 200, 2000}));
  }
}

TEST(sparse_blocks, leave_y_alone_without_memory_or_for_unknown_types) {
  const auto a = sparse_numbers<double>(24, 24, 5);
  const std::vector<double> x(24, 1), old(24, 7);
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
