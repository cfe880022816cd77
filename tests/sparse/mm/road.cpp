// Products with dense matrices through handles.
#include "core/zelk_core_sparse.h"
#include "rounding/products.h"
#include "tests/sparse/matrices.h"
#include "tests/sparse/mm/operands.h"

#include <sys/mman.h>

namespace zelk::test::ZELK_WIDTH {

// Products of a stored sparse matrix and a dense one are computed through a handle and compared
// with the same products worked out from dense matrices, with single matrix-vector products, or
// with the result on one thread. Most calls go through multiply, which takes shape and layout from
// dense_operand; check_products builds the expected result, after read_as has turned the stored
// matrix into the one its descriptor means. The number of threads is shared by the whole process,
// so tests that change it set it to 0 at their end.
constexpr sparse_descr general = {sparse_general, 0, 0};

// check_products compares without tolerance, so the elements have to be numbers whose products and
// sums come out exact.
template <class T> static dense_matrix<T> numbers(int64_t rows, int64_t columns, uint64_t seed) {
  return filled(rows, columns, whole_numbers<T>(rows * columns, seed));
}

// The matrix that a handle's is taken for.
template <class T> static dense_matrix<T> read_as(const sparse_descr &descr, dense_matrix<T> a) {
  if (descr.type == sparse_general) return a;
  // Any fill but lower is read as upper here. The unit diagonal isn't modelled either, so callers
  // pass non-unit descriptors.
  const bool lower = descr.fill == sparse_lower;
  for (index_t i = 0; i < a.rows; ++i) {
    for (index_t j = 0; j < i; ++j) {
      // `other` lies in the triangle that is not read, `own` is its mirror image in the one that
      // is. With lower fill, i = 2 and j = 1, a(1, 2) is replaced from a(2, 1). This needs a
      // square matrix; `a` is a copy, so the caller's stays as it was.
      T &other = lower ? a(j, i) : a(i, j);
      const T own = lower ? a(i, j) : a(j, i);
      other = descr.type == sparse_triangular ? T{} : descr.type == sparse_hermitian ? conjugate(own) : own;
    }
    // A diagonal element of a Hermitian matrix equals its own conjugate, so the product has to
    // ignore an imaginary part stored there.
    if constexpr (is_complex<T>) {
      if (descr.type == sparse_hermitian) a(i, i).im = 0;
    }
  }
  return a;
}

// Layout and number of columns come from `b` alone, so `c` must have been made with the same
// `by_rows` and as many columns.
template <class T> static sparse_status multiply(sparse_handle *a, int32_t operation, const sparse_descr &descr,
                                                 T alpha, const dense_operand<T> &b, T beta, dense_operand<T> &c) {
  return ZELK_CORE_SPARSE_MM(operation, &alpha, a, descr, b.by_rows ? sparse_row_major : sparse_column_major, b.data,
                             b.columns, b.ld, &beta, c.data, c.ld);
}

// All operations and layouts, with a beta and without.
template <class T>
static void check_products(sparse_handle *handle, const dense_matrix<T> &a, const sparse_descr &descr, index_t n) {
  const T alpha = number<T>(2, -1), some_beta = number<T>(-1, 3);
  for (int32_t operation = sparse_as_is; operation <= sparse_conjugate_transposed; ++operation) {
    // The descriptor speaks of the stored matrix, so it is applied before the operation: a lower
    // triangle, transposed, multiplies as an upper one.
    const auto op_a = apply(operation, read_as(descr, a));
    const auto b = numbers<T>(op_a.cols, n, 4), old = numbers<T>(op_a.rows, n, 5);
    for (const bool by_rows : {true, false}) {
      for (const T beta : {some_beta, T{}}) {
        SCOPED_TRACE(testing::Message() << "operation " << operation << " type " << descr.type
                                        << (by_rows ? " by rows" : " by columns") << ", " << n << " columns");
        const dense_operand<T> dense_b(b, by_rows);
        // With beta zero C starts as NaN. A product that read it, even to multiply it by zero,
        // would leave NaN in the result.
        dense_operand<T> c(is_zero(beta) ? filled(old.rows, n, nans<T>(old.rows * n)) : old, by_rows);
        ASSERT_EQ(multiply(handle, operation, descr, alpha, dense_b, beta, c), sparse_success);
        dense_matrix<T> wrong = c.read();
        const auto product = op_a * b;
        // Turns the result into a map of errors: 0 where it agrees with alpha·op(A)·B + beta·C, 1
        // elsewhere. A NaN that was left over doesn't cancel and counts as an error, while zeros
        // of either sign agree.
        for (size_t k = 0; k < wrong.elements.size(); ++k) {
          T want = product_of(alpha, product.elements[k]);
          if (!is_zero(beta)) want = sum_of(want, product_of(beta, old.elements[k]));
          wrong.elements[k] = is_zero(sum_of(wrong.elements[k], negated(want))) ? T{} : number<T>(1);
        }
        EXPECT_TRUE(wrong == dense_matrix<T>(wrong.rows, n));
      }
    }
  }
}

TEST(sparse_mm, multiplies_through_handles) {
  // Compared again once the matrices of all rounds are gone, so a block that a product or a handle
  // fails to release shows.
  const int64_t blocks = zelk_core_live_blocks();
  for_all_matrices([]<class T>(T, const storage &how) {
    if (how.format == sparse_coo) return;
    for (const int threads : {1, 3, 8}) {
      zelk_core_set_threads(threads);
      const auto oblong = sparse_numbers<T>(18, 30, 2), square = sparse_numbers<T>(24, 24, 3);
      stored_matrix<T> a(oblong, how), s(square, how);
      check_products(a.handle, oblong, general, 5);
      // These types need a square matrix. Three threads read the upper triangle, one and eight the
      // lower, which covers both without another loop.
      for (const int32_t type : {sparse_triangular, sparse_symmetric, sparse_hermitian})
        check_products(s.handle, square, {type, threads == 3 ? sparse_upper : sparse_lower, sparse_non_unit}, 11);
    }
  });
  zelk_core_set_threads(0);
  EXPECT_EQ(zelk_core_live_blocks(), blocks);
}

// Arrays that the caller writes into, hints, and an element that changes later.
TEST(sparse_mm, follows_new_values) {
  for_all_matrices([]<class T>(T, const storage &how) {
    if (how.format == sparse_coo) return;
    for (const int32_t memory : {sparse_copy_arrays, sparse_keep_arrays}) {
      auto a = sparse_numbers<T>(12, 18, 6);
      // Not zero, so that the element is among the stored entries when set_value looks for it
      // below.
      a(4, 7) = number<T>(3, 1);
      stored_matrix<T> stored(a, how);
      check_products(stored.handle, a, general, 2);
      // Writes straight into the arrays behind the handle, without telling it. The product before
      // this gave it a chance to keep something derived from the old values, which the next one
      // would reveal.
      for (T &x : stored.values) x = sum_of(x, x);
      for (T &x : a.elements) x = sum_of(x, x);
      check_products(stored.handle, a, general, 2);
      ZELK_SPARSE(set_memory_hint)(stored.handle, memory);
      for (const int32_t operation :
           {sparse_as_is, memory == sparse_copy_arrays ? sparse_transposed : sparse_conjugate_transposed})
        ZELK_SPARSE(set_mm_hint)(stored.handle, operation, general, sparse_row_major, 4, 1000);
      ASSERT_EQ(ZELK_SPARSE(optimize)(stored.handle), sparse_success);
      EXPECT_EQ(stored.handle->data->opt->range_start != nullptr, how.format != sparse_csc);
      check_products(stored.handle, a, general, 2);
      a(4, 7) = number<T>(-5, 2);
      // set_value counts from the handle's base: with base 1 the element (4, 7) is (5, 8).
      // Optimizing came first, so anything it derived from the values has to follow the change
      // too.
      ASSERT_EQ(sparse_api<T>::set_value(stored.handle, 4 + how.base, 7 + how.base, a(4, 7)), sparse_success);
      check_products(stored.handle, a, general, 2);
    }
  });
}

// All short rows lie above all long ones, so threads that cut the rows among themselves would show.
TEST(sparse_mm, gives_the_same_bits_on_any_number_of_threads) {
  for_each_type([]<class T>(T) {
    const index_t rows = 300, n = 7;
    dense_matrix<T> a(rows, 40);
    const auto values = rough_numbers<T>(a.elements.size(), 3);
    for (index_t i = 0; i < rows; ++i) {
      // Rows 0 to 169 have 5 entries, the other 130 have 31: 4880 in 300 rows, about 16 on
      // average. A thread that judged by the first rows alone would find 5, could pick another way
      // to add, and would round differently.
      for (index_t j = 0; j < (i < 170 ? 5 : 31); ++j) a(i, j) = values[i * 40 + j];
    }
    stored_matrix<T> numbers(a), blocks(a, {.format = sparse_bsr, .block_size = 4});
    const auto b = filled(40, n, rough_numbers<T>(40 * n, 4)), old = filled(rows, n, rough_numbers<T>(rows * n, 5));
    // The lowest bit picks the layout, the other one the matrix: 2 is blocks by columns, 3 blocks
    // by rows.
    for (const int which : {0, 1, 2, 3}) {
      const bool by_rows = which % 2;
      sparse_handle *const handle = which < 2 ? numbers.handle : blocks.handle;
      const dense_operand<T> dense_b(b, by_rows);
      std::vector<T> first;
      for (const int threads : {1, 3, 8}) {
        zelk_core_set_threads(threads);
        dense_operand<T> c(old, by_rows);
        ASSERT_EQ(multiply(handle, sparse_as_is, general, number<T>(0.3, 0.7), dense_b, number<T>(1.7, -1), c),
                  sparse_success);
        // The run on one thread comes first and sets the bits that the others must match, gaps
        // between the lines included.
        if (first.empty()) first = c.data.values();
        EXPECT_TRUE(same_bits(c.data.values(), first)) << threads;
      }
    }
  });
  zelk_core_set_threads(0);
}

// Several columns of a symmetric product run side by side. If each were shared out again, every thread would add to as
// many vectors of its own as there are threads.
TEST(sparse_mm, shares_out_symmetric_products_once) {
  const index_t size = 60, n = 5;
  const auto a = filled(size, size, rough_numbers<double>(size * size, 3));
  const auto b = filled(size, n, rough_numbers<double>(size * n, 4));
  const stored_matrix<double> stored(a);
  std::vector<double> first;
  // The number of partial vectors in a symmetric product affects its rounding. Equal bits on 1 and
  // 8 threads therefore mean that each column was added up as on a single thread, even with fewer
  // columns than threads.
  for (const int threads : {1, 8}) {
    zelk_core_set_threads(threads);
    const dense_operand<double> dense_b(b, false);
    dense_operand<double> c(b, false);
    ASSERT_EQ(
        multiply(stored.handle, sparse_as_is, {sparse_symmetric, sparse_lower, sparse_non_unit}, 0.3, dense_b, 1.7, c),
        sparse_success);
    if (first.empty()) first = c.data.values();
    EXPECT_TRUE(same_bits(c.data.values(), first));
  }
  zelk_core_set_threads(0);
}

// Where several columns go side by side, each is rounded like a product with one vector. B may be C then.
TEST(sparse_mm, rounds_columns_as_single_ones) {
  zelk_core_set_threads(1); // sums of a vector's partial results depend on it
  const index_t size = 37, n = 11;
  for_all_matrices([&]<class T>(T, const storage &how) {
    if (how.format != sparse_csr && how.format != sparse_csc) return;
    auto a = sparse_numbers<T>(size, size, 3);
    const auto rough = rough_numbers<T>(size * size, 4);
    for (index_t k = 0; k < size * size; ++k) {
      // Keeps the pattern of entries but gives them values that round. Multiples of size + 1 are
      // the diagonal, such as 38 for (1, 1), which is filled throughout.
      if (!is_zero(a.elements[k]) || k % (size + 1) == 0) a.elements[k] = rough[k];
    }
    const stored_matrix<T> stored(a, how);
    const T alpha = number<T>(0.3, 0.7), beta = number<T>(1.7, -1);
    const auto x = filled(size, n, rough_numbers<T>(size * n, 5));
    // One number encodes 144 combinations, type changing fastest and layout slowest. 100 gives
    // type 0, fill 100 / 4 % 3 = 1, diagonal 100 / 12 % 2 = 0, operation 100 / 24 % 3 = 1, and by
    // rows. The constants of each kind must be consecutive for this.
    for (int choice = 0; choice < 4 * 3 * 2 * 3 * 2; ++choice) {
      const sparse_descr descr = {sparse_symmetric + choice % 4, sparse_lower + choice / 4 % 3,
                                  sparse_non_unit + choice / 12 % 2};
      const int32_t operation = sparse_as_is + choice / 24 % 3;
      const bool by_rows = choice / 72;
      if (descr.type == sparse_triangular && descr.fill == sparse_full) continue;
      SCOPED_TRACE(testing::Message() << "type " << descr.type << " fill " << descr.fill << " diagonal " << descr.diag
                                      << " operation " << operation << (by_rows ? " by rows" : " by columns"));
      // Serves as both B and C, so the product may not read elements of B that it has already
      // overwritten.
      dense_operand<T> c(x, by_rows);
      ASSERT_EQ(multiply(stored.handle, operation, descr, alpha, c, beta, c), sparse_success);
      dense_matrix<T> want(size, n);
      for (index_t j = 0; j < n; ++j) {
        std::vector<T> column(size);
        for (index_t i = 0; i < size; ++i) column[i] = x(i, j);
        // Starts as the same column, because C was B in the call above. Here input and output are
        // separate arrays.
        std::vector<T> y = column;
        ASSERT_EQ(ZELK_CORE_SPARSE_MV(operation, &alpha, stored.handle, descr, column.data(), &beta, y.data()),
                  sparse_success);
        for (index_t i = 0; i < size; ++i) want(i, j) = y[i];
      }
      EXPECT_TRUE(same_bits(c.read().elements, want.elements));
    }
  });
  zelk_core_set_threads(0);
}

// Offsets that don't fit into 32-bit indices, in memory that is only reserved.
TEST(sparse_mm, reaches_far_elements) {
  // By rows, row 2 already starts at element 2^31, one more than a signed 32-bit number holds; by
  // columns, column 2 does. Each array spans 64 GiB, of which only the touched pages take up
  // memory.
  const index_t ld = index_t(1) << 30, n = 3;
  const size_t bytes = sizeof(float) * 16 * ld;
  const auto reserve = [&] {
    return static_cast<float *>(
        mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0));
  };
  float *const b = reserve(), *const c = reserve();
  ASSERT_TRUE(b != MAP_FAILED && c != MAP_FAILED);
  dense_matrix<float> one(16, 16);
  for (index_t i = 0; i < 16; ++i) one(i, i) = 1;
  for (const bool by_rows : {true, false}) {
    // Widened before multiplying, since index_t may have just 32 bits.
    const auto at = [&](index_t i, index_t j) { return by_rows ? int64_t(i) * ld + j : i + int64_t(j) * ld; };
    for (index_t i = 0; i < 16; ++i) {
      for (index_t j = 0; j < n; ++j) b[at(i, j)] = i * n + j + 1;
    }
    // Alpha changes with the block size, so what the previous round left in C can't pass for the
    // new result.
    for (const index_t size : {1, 2, 4}) {
      const stored_matrix<float> a(one, {.format = size == 1 ? sparse_csr : sparse_bsr, .block_size = size});
      const float alpha = size, beta = 0;
      ASSERT_EQ(ZELK_CORE_SPARSE_MM(sparse_as_is, &alpha, a.handle, general,
                                    by_rows ? sparse_row_major : sparse_column_major, b, n, ld, &beta, c, ld),
                sparse_success);
      for (index_t i = 0; i < 16; ++i) {
        for (index_t j = 0; j < n; ++j) EXPECT_EQ(c[at(i, j)], size * b[at(i, j)]) << i << ", " << j;
      }
    }
  }
  munmap(b, bytes);
  munmap(c, bytes);
}

TEST(sparse_mm, changes_nothing_when_it_fails) {
  const auto a = sparse_numbers<double>(20, 20, 3), b = numbers<double>(20, 3, 4), old = numbers<double>(20, 3, 5);
  for (const sparse_descr descr : {general, sparse_descr{sparse_symmetric, sparse_lower, sparse_non_unit}}) {
    for (const bool by_rows : {true, false}) {
      const dense_operand<double> dense_b(b, by_rows);
      bool failed = true;
      // Lets one more allocation succeed in each round until the product gets through, so that
      // each of its allocations fails once. The limit of 100 ends the loop if it never does.
      for (int64_t successes = 0; failed; ++successes) {
        ASSERT_LT(successes, 100);
        // Made anew for each round and before failures are switched on: its own allocations don't
        // count, and nothing an earlier product kept in a handle can spare this one an allocation.
        stored_matrix<double> stored(a);
        dense_operand<double> c(old, by_rows);
        zelk_core_fail_allocation(successes);
        const sparse_status status = multiply(stored.handle, sparse_transposed, descr, 1.0, dense_b, 2.0, c);
        // Switched off before the checks, which allocate as well.
        zelk_core_fail_allocation(-1);
        failed = status != sparse_success;
        if (failed) {
          EXPECT_EQ(status, sparse_alloc_failed);
          EXPECT_TRUE(c.read() == old);
        }
      }
    }
  }
}

// So many elements that their number wraps around: no memory has them.
TEST(sparse_mm, refuses_sizes_beyond_memory) {
  if constexpr (wide_index) {
    // 2^60 rows of C times 16 columns are 2^64 elements, which wrap around to 0 in 64 bits. The
    // inner condition keeps the shift valid with narrow indices, where this branch is still
    // compiled.
    const index_t rows = 2, cols = index_t(1) << (wide_index ? 60 : 0), n = 16;
    index_t starts[] = {0, 1, 2}, columns[] = {0, 1};
    double values[] = {1, 2}, one = 1, b[rows * n] = {}, c = 3;
    sparse_handle *handle;
    ASSERT_EQ(sparse_api<double>::create_csr(&handle, 0, rows, cols, starts, starts + 1, columns, values),
              sparse_success);
    zelk_core_set_threads(4);
    EXPECT_EQ(
        ZELK_CORE_SPARSE_MM(sparse_transposed, &one, handle, general, sparse_column_major, b, n, rows, &one, &c, cols),
        sparse_alloc_failed);
    zelk_core_set_threads(0);
    EXPECT_EQ(c, 3);
    ZELK_SPARSE(destroy)(handle);
  }
}

TEST(sparse_mm, refuses_wrong_arguments) {
  const auto a = numbers<double>(4, 6, 1);
  stored_matrix<double> stored(a);
  const double one = 1;
  std::vector<double> b(100), c(100);
  // A is 4 by 6, and the strides are tried at their smallest and one below. By rows both need n =
  // 5; by columns they need the rows of B and C, 6 and 4, or 4 and 6 when A is transposed.
  struct {
    int32_t operation, layout;
    index_t n, ldb, ldc;
    sparse_status status;
  } const cases[] = {
      {sparse_as_is, sparse_row_major, 5, 5, 5, sparse_success},
      {sparse_as_is, sparse_row_major, 5, 4, 5, sparse_invalid_value},
      {sparse_as_is, sparse_row_major, 5, 5, 4, sparse_invalid_value},
      {sparse_as_is, sparse_column_major, 5, 6, 4, sparse_success},
      {sparse_as_is, sparse_column_major, 5, 5, 4, sparse_invalid_value},
      {sparse_as_is, sparse_column_major, 5, 6, 3, sparse_invalid_value},
      {sparse_transposed, sparse_column_major, 5, 4, 6, sparse_success},
      {sparse_transposed, sparse_column_major, 5, 4, 5, sparse_invalid_value},
      {sparse_as_is, sparse_row_major, -1, 5, 5, sparse_invalid_value},
      {sparse_as_is, 100, 5, 9, 9, sparse_invalid_value},
      {9, sparse_row_major, 5, 9, 9, sparse_invalid_value},
  };
  for (const auto &[operation, layout, n, ldb, ldc, status] : cases) {
    EXPECT_EQ(
        ZELK_CORE_SPARSE_MM(operation, &one, stored.handle, general, layout, b.data(), n, ldb, &one, c.data(), ldc),
        status)
        << operation << " " << layout << " " << n << " " << ldb << " " << ldc;
  }
  // The arguments of the first case, which succeeds, except that beta is missing.
  EXPECT_EQ(ZELK_CORE_SPARSE_MM(sparse_as_is, &one, stored.handle, general, sparse_row_major, b.data(), 5, 5, nullptr,
                                c.data(), 5),
            sparse_not_initialized);
}

} // namespace zelk::test::ZELK_WIDTH
