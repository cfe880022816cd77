// The whole road of a matrix that is multiplied with vectors: create, hint, optimize, multiply, change, copy, destroy.
#include <numeric>

#include "core/zelk_core_sparse.h"
#include "rounding/products.h"
#include "tests/sparse/matrices.h"

namespace zelk::test::ZELK_WIDTH {

// Takes sparse handles through their life and compares each product with one worked out from a
// dense matrix, with no tolerance for rounding. check_products is the common check: it runs the
// operations for a general and a lower triangular descriptor, with and without the dot product.
// take_the_road calls it after creating, optimizing, changing and copying, and keeps the dense
// matrix in step with the handle in between. The other tests cover transposed forms left by a
// product, matrices without entries, wrong arguments and refused memory. Several tests also
// compare the number of live memory blocks before and after.
constexpr sparse_descr general = {sparse_general, 0, 0}, lower = {sparse_triangular, sparse_lower, sparse_non_unit};

// The matrix comes by value, so the caller keeps its full one while the copy loses all above the
// diagonal.
template <class T> static dense_matrix<T> lower_part(dense_matrix<T> a) {
  for (index_t i = 0; i < a.rows; ++i) {
    for (index_t j = i + 1; j < a.cols; ++j) a(i, j) = T{};
  }
  return a;
}

// Whether the driver's products with the handle are those of `a`, for all operations, with and without the old y.
template <class T> static void check_products(sparse_handle *handle, const dense_matrix<T> &a) {
  // Differences are formed as a sum with minus_one times the other number, so that real and
  // complex types share the same code.
  const T alpha = make<T>([k = 2]() mutable { return k++; }), minus_one = zelk::number<T>(-1);
  for (int32_t operation = sparse_as_is; operation <= sparse_conjugate_transposed; ++operation) {
    for (const sparse_descr &descr : {general, lower}) {
      // A triangle needs a square matrix; reports_what_is_missing checks that others are refused.
      if (descr.type != sparse_general && a.rows != a.cols) continue;
      // The triangle is cut from the matrix as stored, before the operation is applied: a
      // transposed lower triangle acts as an upper one.
      const auto op_a = apply(operation, descr.type == sparse_general ? a : lower_part(a));
      const guarded<T> x(whole_numbers<T>(op_a.cols, 5));
      for (T beta : {T{}, alpha}) {
        // If beta is zero, y must be written without being read, and NaN in the old y would show
        // up in the result.
        const std::vector<T> old = is_zero(beta) ? nans<T>(op_a.rows) : whole_numbers<T>(op_a.rows, 6);
        guarded<T> y(old);
        ASSERT_EQ(ZELK_CORE_SPARSE_MV(operation, &alpha, handle, descr, x, &beta, y), sparse_success);
        const std::vector<T> got = y.values();
        index_t wrong = 0;
        for (index_t i = 0; i < op_a.rows; ++i) {
          T sum{};
          for (index_t j = 0; j < op_a.cols; ++j) sum = sum_of(sum, product_of(op_a(i, j), x.data()[j]));
          sum = product_of(alpha, sum);
          if (!is_zero(beta)) sum = sum_of(sum, product_of(beta, old[i]));
          // Mismatches are counted and reported once for the whole vector, so one broken kernel
          // doesn't flood the output with a message for each row.
          wrong += !is_zero(sum_of(sum, product_of(minus_one, got[i])));
        }
        EXPECT_EQ(wrong, 0) << "operation " << operation << " type " << descr.type << " beta " << !is_zero(beta);

        // The same together with the dot product.
        guarded<T> again(old);
        // The dot starts from alpha, not zero, so a driver that adds to the old value instead of
        // replacing it fails. The shorter dimension bounds the loop, as x and got differ in length
        // if the matrix isn't square.
        T dot = alpha, sum{};
        for (index_t i = 0; i < std::min(a.rows, a.cols); ++i) sum = sum_of(sum, product_of(x.data()[i], got[i]));
        const sparse_status status =
            ZELK_CORE_OF_HANDLE(dotmv)(operation, &alpha, handle, descr, x, &beta, again, &dot);
        EXPECT_EQ(status, a.rows == a.cols ? sparse_success : sparse_invalid_value);
        // The dot and the second y are compared only after success, that is for square matrices; a
        // status other than zero skips both checks.
        EXPECT_TRUE(status || is_zero(sum_of(sum, product_of(minus_one, dot))));
        for (index_t i = 0; i < op_a.rows && !status; ++i)
          EXPECT_TRUE(is_zero(sum_of(got[i], product_of(minus_one, again.data()[i]))));
      }
    }
  }
}

// A matrix that optimize copies into slices, one that it copies into tiles of diagonals, and one that it copies not.
template <class T> static std::vector<dense_matrix<T>> matrices() {
  // Each row of even has exactly five entries: k * (k + 2) % 83 is 0, 3, 24, 68 and 47 for the
  // five k, so no two fall into one column. In diagonals the same k are distances from the main
  // diagonal, and the ends are cut off: row 60 keeps columns 60, 61, 64 and 81 but not 90.
  dense_matrix<T> even(83, 83), diagonals(85, 85);
  const auto values = whole_numbers<T>(85 * 85, 3, 3);
  for (index_t i = 0; i < 85; ++i) {
    for (index_t k : {0, 1, 4, 21, 30}) {
      const T value = sum_of(values[size_t(i) * 85 + k], zelk::number<T>(4)); // never 0
      if (i < 83) even(i, (i * 7 + k * (k + 2)) % 83) = value;
      if (i + k < 85) diagonals(i, i + k) = value;
    }
  }
  return {even, diagonals, sparse_numbers<T>(60, 60, 1), sparse_numbers<T>(31, 70, 2)};
}

// The dense matrix comes by value because it is changed along with the handle. The order of the
// steps matters: products are checked before any hint, again after optimize, and then after each
// change to values that optimize may have copied.
template <class T> static void take_the_road(dense_matrix<T> a, const storage &how, int32_t memory_hint) {
  const stored_matrix<T> stored(a, how);
  sparse_handle *const handle = stored.handle;
  check_products(handle, a);
  ASSERT_EQ(ZELK_SPARSE(set_memory_hint)(handle, memory_hint), sparse_success);
  for (int32_t operation = sparse_as_is; operation <= sparse_conjugate_transposed; ++operation) {
    for (const sparse_descr &descr : {general, lower})
      ASSERT_EQ(ZELK_SPARSE(set_mv_hint)(handle, operation, descr, 1000), sparse_success);
    // The hint must be accepted for a matrix that isn't square, too, although dotmv itself then
    // returns an error.
    ASSERT_EQ(ZELK_SPARSE(set_dotmv_hint)(handle, operation, general, 1000), sparse_success);
  }
  ASSERT_EQ(ZELK_SPARSE(optimize)(handle), sparse_success);
  check_products(handle, a);

  // The first stored element of some row gets a new value.
  index_t i = a.rows / 2, j = 0;
  while (j < a.cols && is_zero(a(i, j))) ++j;
  // The middle row must have a stored element, or set_value below would have nothing to replace
  // and a(i, j) would lie outside the row.
  ASSERT_LT(j, a.cols);
  a(i, j) = zelk::number<T>(9);
  // The dense matrix counts from 0 and the handle from how.base, hence the shift of both indices.
  // The handle is already optimized, so its products must show the new value whatever form they
  // are worked out from.
  ASSERT_EQ(sparse_api<T>::set_value(handle, i + how.base, j + how.base, a(i, j)), sparse_success);
  check_products(handle, a);

  sparse_handle *copy = nullptr;
  ASSERT_EQ(ZELK_SPARSE(copy)(handle, general, &copy), sparse_success);
  // The original changes after the copy was made, while a keeps the 9. The copy must therefore
  // have values of its own. From here on a describes the copy and no longer the handle, until the
  // update below brings them together.
  ASSERT_EQ(sparse_api<T>::set_value(handle, i + how.base, j + how.base, zelk::number<T>(1)), sparse_success);
  check_products(copy, a);
  EXPECT_EQ(ZELK_SPARSE(destroy)(copy), sparse_success);

  // The update needs the values in the order in which the loops below walk through a, row by row
  // with rising columns. That holds for three-array CSR; the other formats end here.
  if (how.format != sparse_csr || !how.three_array) return;
  std::vector<T> doubled;
  for (T value : stored.values) doubled.push_back(sum_of(value, value));
  for (index_t row = 0, p = 0; row < a.rows; ++row) {
    for (index_t col = 0; col < a.cols; ++col) {
      // Nonzero elements of a stand for the stored ones, which is why matrices() must not produce
      // a stored zero. Since a is filled from doubled itself, it doesn't matter whether
      // stored.values has seen the calls of set_value.
      if (!is_zero(a(row, col))) a(row, col) = doubled[p++];
    }
  }
  ASSERT_EQ(sparse_api<T>::update_values(handle, 0, nullptr, nullptr, doubled.data()), sparse_success);
  check_products(handle, a);
}

TEST(sparse_mv, serves_a_matrix_all_its_life) {
  // The count is taken before the first handle exists and compared after the last is gone, so any
  // block that a step leaves behind shows up.
  const int64_t blocks = zelk_core_live_blocks();
  zelk_core_set_threads(3);
  const auto test = [&]<class T>(T) {
    for (const auto &a : matrices<T>()) {
      for (const storage &how : {storage{.format = sparse_csr},
                                 {.format = sparse_csr, .base = 1, .three_array = false},
                                 {.format = sparse_csc, .base = 1}}) {
        for (int32_t memory_hint : {sparse_keep_arrays, sparse_copy_arrays}) {
          SCOPED_TRACE(testing::Message() << a.rows << " x " << a.cols << " format " << how.format << " base "
                                          << how.base << " memory hint " << memory_hint << " size " << sizeof(T));
          take_the_road(a, how, memory_hint);
        }
      }
    }
  };
  for_each_type(test);
  zelk_core_set_threads(0);
  EXPECT_EQ(zelk_core_live_blocks(), blocks);
}

// A product transposes matrices for itself. The form that it leaves behind isn't the caller's, who may change his
// arrays as long as nothing was optimized.
TEST(sparse_mv, leaves_transposed_forms_of_others_alone) {
  auto a = sparse_numbers<double>(20, 20, 4);
  stored_matrix<double> stored(a);
  sparse_handle *square = nullptr;
  ASSERT_EQ(ZELK_SPARSE(spmm)(sparse_transposed, stored.handle, stored.handle, &square), sparse_success);
  // Without this transposed form in the handle the rest of the test would prove nothing.
  EXPECT_TRUE(stored.handle->data_t);
  ZELK_SPARSE(destroy)(square);
  // The caller's array changes in place and the handle isn't told. A transposed product that used
  // the form left by spmm would still give the old values, half of what is expected.
  for (double &value : stored.values) value *= 2;
  for (double &value : a.elements) value *= 2;
  for (int32_t memory_hint : {sparse_keep_arrays, sparse_copy_arrays}) {
    ZELK_SPARSE(set_memory_hint)(stored.handle, memory_hint);
    check_products(stored.handle, a);
    ZELK_SPARSE(set_mv_hint)(stored.handle, sparse_as_is, general, 1);
    ZELK_SPARSE(optimize)(stored.handle);
    check_products(stored.handle, a);
  }
}

// Without entries there need be no arrays for them, and without rows none at all.
TEST(sparse_mv, multiplies_matrices_without_entries) {
  // Three empty rows counting from 1: each row starts and ends at 1.
  guarded<index_t> starts({1, 1, 1, 1});
  const guarded<double> x({1, 2, 3});
  const double two = 2, ten = 10;
  for (bool has_rows : {true, false}) {
    // Hint 0 stands for a handle that gets no hints and isn't optimized, so the plain path is
    // tested as well.
    for (int32_t memory_hint : {0, int(sparse_keep_arrays), int(sparse_copy_arrays)}) {
      sparse_handle *handle = nullptr;
      const index_t n = has_rows ? 3 : 0;
      index_t *const start = has_rows ? starts.data() : nullptr;
      ASSERT_EQ(ZELK_SPARSE(d_create_csr_internal)(&handle, 1, n, n, 0, start, start ? start + 1 : nullptr, nullptr,
                                                   nullptr, true),
                sparse_success);
      if (memory_hint) {
        ZELK_SPARSE(set_memory_hint)(handle, memory_hint);
        ZELK_SPARSE(set_mv_hint)(handle, sparse_as_is, general, 1000);
        ZELK_SPARSE(set_mv_hint)(handle, sparse_transposed, general, 1000);
        EXPECT_EQ(ZELK_SPARSE(optimize)(handle), sparse_success);
      }
      for (int32_t operation : {sparse_as_is, sparse_transposed}) {
        for (int32_t type : {sparse_general, sparse_symmetric, sparse_triangular, sparse_diagonal}) {
          std::vector<double> y = {5, 6, 7};
          const sparse_descr descr = {type, sparse_lower, sparse_unit};
          EXPECT_EQ(ZELK_CORE_SPARSE_MV(operation, &two, handle, descr, x, &ten, y.data()), sparse_success);
          for (index_t i = 0; i < 3; ++i) {
            const double product = type == sparse_general ? 0 : 2 * x.data()[i];
            // A general matrix without entries leaves 10 * y, here 50, 60 and 70. With the other
            // types the unit diagonal counts although nothing is stored, which adds 2 * x and
            // gives 52, 64 and 76. Without rows y must stay 5, 6, 7 and not even be scaled.
            EXPECT_EQ(y[i], i < n ? 10. * (5 + i) + product : 5 + i) << "type " << type << " operation " << operation;
          }
        }
      }
      ZELK_SPARSE(destroy)(handle);
    }
  }
}

TEST(sparse_mv, reports_what_is_missing) {
  const auto a = sparse_numbers<double>(30, 30, 5);
  const stored_matrix<double> stored(a), wide(sparse_numbers<double>(4, 5, 8)), coo(a, {.format = sparse_coo});
  const double one = 1;
  const std::vector<double> x(30, 1), old(30, 7);
  std::vector<double> y = old;
  // Alpha and beta are one and x is all ones, so y stays equal to old as long as no call writes a
  // product.
  const auto run = [&](sparse_handle *handle, int32_t operation, sparse_descr descr) {
    return ZELK_CORE_SPARSE_MV(operation, &one, handle, descr, x.data(), &one, y.data());
  };
  EXPECT_EQ(run(nullptr, sparse_as_is, general), sparse_not_initialized);
  EXPECT_EQ(ZELK_CORE_SPARSE_MV(sparse_as_is, &one, stored.handle, general, nullptr, &one, y.data()),
            sparse_not_initialized);
  EXPECT_EQ(run(stored.handle, 13, general), sparse_invalid_value);
  EXPECT_EQ(run(stored.handle, sparse_as_is, {27, 40, 50}), sparse_invalid_value);
  EXPECT_EQ(run(wide.handle, sparse_as_is, lower), sparse_invalid_value);
  EXPECT_EQ(run(coo.handle, sparse_as_is, general), sparse_not_supported);
  const stored_matrix<double> blocks(a, {.format = sparse_bsr, .block_size = 2});
  // The columns are changed in the handle itself, since no real matrix could be this wide. With
  // blocks of 2 the number of elements no longer fits an index.
  blocks.handle->cols = std::numeric_limits<index_t>::max(); // more elements than indices count
  EXPECT_EQ(run(blocks.handle, sparse_as_is, general), sparse_not_supported);
  EXPECT_EQ(y, old);

  // Row pointers alone are a matrix, too, but values don't make it one that can be multiplied.
  std::vector<double> values(30, 1);
  // The pointers 0 to 30 promise one entry for each row, but there are no column indices to say
  // where it lies.
  std::vector<index_t> pointers(31);
  std::iota(pointers.begin(), pointers.end(), 0);
  sparse_handle *bare = nullptr;
  ASSERT_EQ(ZELK_SPARSE(d_create_csr)(&bare, 0, 30, 30, pointers.data(), pointers.data() + 1, nullptr, nullptr), 0);
  for (const bool has_values : {false, true}) {
    if (has_values) {
      EXPECT_EQ(ZELK_SPARSE(d_update_values)(bare, 0, nullptr, nullptr, values.data()), 0);
    }
    EXPECT_EQ(run(bare, sparse_as_is, general), sparse_internal_error);
    EXPECT_EQ(run(bare, sparse_transposed, lower), sparse_internal_error);
  }
  ZELK_SPARSE(destroy)(bare);

  // Refused memory at every step: the handle stays usable, and nothing is lost.
  const int64_t live = zelk_core_live_blocks();
  for (int successes = 0; successes < 30; ++successes) {
    // Each count from 0 to 14 is tried on both matrices that optimize copies: rounds 0 and 1 pass
    // 0, rounds 28 and 29 pass 14. Refusal is switched on just around optimize, so that building
    // the matrix and checking it aren't hit. The status of optimize isn't looked at; what counts
    // is that the products are right afterwards.
    const stored_matrix<double> matrix(matrices<double>()[successes % 2]);
    ZELK_SPARSE(set_memory_hint)(matrix.handle, sparse_copy_arrays);
    ZELK_SPARSE(set_mv_hint)(matrix.handle, sparse_as_is, general, 1000);
    ZELK_SPARSE(set_mv_hint)(matrix.handle, sparse_transposed, general, 1000);
    zelk_core_fail_allocation(successes / 2);
    ZELK_SPARSE(optimize)(matrix.handle);
    zelk_core_fail_allocation(-1);
    check_products(matrix.handle, matrices<double>()[successes % 2]);
  }
  EXPECT_EQ(zelk_core_live_blocks(), live);
  const auto product = [&] {
    const sparse_status status = run(stored.handle, sparse_transposed, general);
    // Either the product succeeds and y has changed, or it fails and y is untouched. y is then put
    // back for the next try.
    EXPECT_EQ(y == old, status != sparse_success);
    y = old;
    return status;
  };
  with_refused_allocations(product, [] {});
}

} // namespace zelk::test::ZELK_WIDTH
