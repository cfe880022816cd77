// New values for a matrix that has a handle.
#include "core/zelk_core_sparse.h"
#include "tests/sparse/matrices.h"

namespace zelk::test::ZELK_WIDTH {

TEST(sparse_values, set_one_at_a_time) {
  for_all_matrices([](auto element, const storage &how) {
    using T = decltype(element);
    using api = sparse_api<T>;
    // Long lines take the search through whole vectors.
    auto a = sparse_numbers<T>(12, 60, 5, 2);
    stored_matrix<T> matrix(a, how);
    const sparse_handle *handle = matrix.handle;
    // A form that an earlier operation left behind gets the values, too.
    ZELK_CORE_SPARSE(transposeMatrix)(matrix.handle, sparse_conjugate_transposed);
    // The two parts of a complex value differ, so parts that were swapped or written twice would
    // be noticed.
    const T x = make<T>([n = 40]() mutable { return n++; });
    for (index_t i = 0; i < a.rows; ++i) {
      for (index_t j = 0; j < a.cols; ++j) {
        const bool stored = !same_bits(a(i, j), T{});
        // A stored block can contain zeros, and these have places that may be set. The value alone
        // therefore doesn't tell which answer to expect, and such places are left out.
        if (!stored && how.format == sparse_bsr) continue;
        // A place without an entry is refused, as a new value never adds one to the structure.
        // Indices are passed in the base of the matrix.
        EXPECT_EQ(api::set_value(matrix.handle, i + how.base, j + how.base, x), stored ? 0 : 3);
        if (stored) a(i, j) = x;
      }
    }
    EXPECT_TRUE(dense_of<T>(matrix.handle) == a);
    // These lie just past the edges or further out. With base 1, for example, the first row is 1,
    // so row 0 is already outside, as are row 13 and column 61.
    const std::pair<index_t, index_t> outside[] = {
        {-1, 1}, {1, -1}, {how.base - 1, how.base}, {12 + how.base, 1}, {1, 60 + how.base}};
    for (auto [i, j] : outside)
      EXPECT_EQ(api::set_value(matrix.handle, i, j, x), sparse_invalid_value) << i << " " << j;
    // The refused calls must not have written anything.
    EXPECT_TRUE(dense_of<T>(handle) == a);
    if (how.format == sparse_coo) return;
    // The transposed form was made before the values changed, so it is right only if set_value
    // wrote to it as well.
    EXPECT_TRUE(dense_of_transposed<T>(handle) == apply(sparse_transposed, a));
    if (!is_complex<T>) return;
    const sparse_matrix_data &t = *handle->data_t;
    // nnz counts blocks here, so their elements are nnz times the square of the block size. The
    // conjugated copy must match the values one by one.
    for (index_t i = 0; i < t.nnz * t.block_size * t.block_size; ++i)
      EXPECT_TRUE(same_bits(static_cast<T *>(t.conj_values)[i], conjugate(static_cast<T *>(t.values)[i])));
  });
  EXPECT_EQ(ZELK_SPARSE(d_set_value)(nullptr, 0, 0, 1), sparse_not_initialized);
}

TEST(sparse_values, the_first_of_two_equal_places_changes) {
  index_t pointers[] = {0, 4}, columns[] = {3, 1, 3, 1}, rows[] = {0, 0, 0, 0};
  double values[] = {1, 2, 3, 4};
  sparse_handle *csr, *coo;
  ASSERT_EQ(ZELK_SPARSE(d_create_csr)(&csr, 0, 1, 4, pointers, pointers + 1, columns, values), sparse_success);
  ASSERT_EQ(ZELK_SPARSE(d_create_coo)(&coo, 0, 1, 4, 4, rows, columns, values), sparse_success);
  // Both handles work on the same caller's array. Column 1 is stored at positions 1 and 3, and the
  // CSR call changes position 1; column 3 is at 0 and 2, and the COO call changes position 0. So
  // 1, 2, 3, 4 becomes 8, 7, 3, 4.
  EXPECT_EQ(ZELK_SPARSE(d_set_value)(csr, 0, 1, 7), sparse_success);
  EXPECT_EQ(ZELK_SPARSE(d_set_value)(coo, 0, 3, 8), sparse_success);
  EXPECT_EQ(std::vector<double>(values, values + 4), (std::vector<double>{8, 7, 3, 4}));
  ZELK_SPARSE(destroy)(csr);
  ZELK_SPARSE(destroy)(coo);
}

TEST(sparse_values, of_another_type_are_refused) {
  index_t pointers[] = {0, 1}, column = 0;
  // The matrix has one entry, and the second number stands behind it as a guard: a complex value
  // written by mistake would cover both, and a float would change part of the first.
  double values[] = {1, 2};
  sparse_handle *handle;
  ASSERT_EQ(ZELK_SPARSE(d_create_csr)(&handle, 0, 1, 1, pointers, pointers + 1, &column, values), sparse_success);
  EXPECT_EQ(ZELK_SPARSE(s_set_value)(handle, 0, 0, 7), sparse_invalid_value);
  EXPECT_EQ(ZELK_SPARSE(z_set_value)(handle, 0, 0, {7, 7}), sparse_invalid_value);
  EXPECT_EQ(std::vector<double>(values, values + 2), (std::vector<double>{1, 2}));
  ZELK_SPARSE(destroy)(handle);
}

// Solves with a prepared matrix read the diagonal from copies: these follow, and so does the matrix itself.
TEST(sparse_values, a_new_diagonal_reaches_its_copies) {
  const auto check = [](auto element, int32_t base) {
    using T = decltype(element);
    using R = real_of<T>;
    dense_matrix<T> a(8, 8);
    for (index_t i = 0; i < 8; ++i) a(i, i) = make<T>([] { return 1; });
    const index_t last = 7 + base;
    stored_matrix<T> matrix(a, {.base = base});
    sparse_matrix_data &m = *matrix.handle->data;
    // The record is attached by hand rather than by optimize, so the test itself decides which
    // copies of the diagonal exist at each point.
    m.opt->solve = allocate_record<sparse_solve_data>();
    const T two = make<T>([] { return 2; });
    EXPECT_EQ(sparse_api<T>::set_value(matrix.handle, last, last, two), sparse_invalid_value) << "without copies";
    m.side->diag->diagonal = allocate_zeroed(8 * sizeof(T));
    m.side->diag->inverse = allocate_zeroed(8 * sizeof(T));
    // A dense block of 8 covers the whole matrix, so its last diagonal element is at 7 * 8 + 7 =
    // 63, the place checked below.
    m.opt->solve->dense_block = 8;
    m.opt->solve->dense_diag = allocate_zeroed(8 * 8 * sizeof(T));

    // The square of this value is beyond its range.
    const T large = make<T>([] { return sizeof(R) == 4 ? 0x1p100 : 0x1p700; });
    // For a complex p + pi the reciprocal is (1 - i) / (2p), so both parts have the size 1 / (2p)
    // and the second is negative. With p = 2^100 that is 2^-101 and -2^-101. A real type has one
    // part and gets 2^-100.
    const T inverse = make<T>([sign = 1]() mutable {
      const double part = (sizeof(R) == 4 ? 0x1p-100 : 0x1p-700) / parts<T>;
      return sign-- > 0 ? part : -part;
    });
    EXPECT_EQ(sparse_api<T>::set_value(matrix.handle, last, last, large), sparse_success);
    EXPECT_TRUE(same_bits(static_cast<T *>(m.side->diag->diagonal)[7], large));
    EXPECT_TRUE(same_bits(static_cast<T *>(m.side->diag->inverse)[7], inverse));
    EXPECT_TRUE(same_bits(static_cast<T *>(m.opt->solve->dense_diag)[63], large));
    EXPECT_TRUE(same_bits(dense_of<T>(matrix.handle)(7, 7), large));
    EXPECT_EQ(sparse_api<T>::set_value(matrix.handle, last + 1, last + 1, two), sparse_invalid_value);
  };
  for (int32_t base : {0, 1}) {
    check(double{}, base);
    check(float{}, base);
    check(zelk_complex_float{}, base);
    check(zelk_complex_double{}, base);
  }
}

TEST(sparse_values, replace_them_all) {
  for_all_matrices([](auto element, const storage &how) {
    using T = decltype(element);
    using api = sparse_api<T>;
    const auto a = sparse_numbers<T>(12, 18, 6);
    auto b = a;
    for (T &x : b.elements) x = sum_of(x, x);
    stored_matrix<T> matrix(a, how), other(b, how);
    sparse_handle *handle = matrix.handle, *copy;
    // The count covers every element of every block. COO is expected to be refused whatever the
    // count, so any number does there.
    const index_t count = how.format == sparse_coo ? 1 : handle->data->nnz * how.block_size * how.block_size;
    const bool supported = how.format == sparse_csr || how.format == sparse_bsr;
    // The copy is taken before the update, so it still has the old values when its own turn comes
    // below.
    ASSERT_EQ(ZELK_SPARSE(copy)(handle, {sparse_general, 0, 0}, &copy), sparse_success);
    ZELK_SPARSE(set_mv_hint)(handle, sparse_as_is, {sparse_general, 0, 0}, 10);
    EXPECT_EQ(api::update_values(handle, count, nullptr, nullptr, other.values.data()), supported ? 0 : 6);
    // The address of block_size only serves as a list of rows that isn't null. Updating chosen
    // places is refused with 6 in every format, also in those where replacing all values works.
    EXPECT_EQ(api::update_values(handle, 0, &how.block_size, nullptr, other.values.data()), 6);
    if (supported) {
      // The handle refers to the new array, and has forgotten its hints.
      EXPECT_EQ(handle->data->values, other.values.data());
      EXPECT_FALSE(handle->hints);
      // A count that differs from the number of stored values is refused, and the comparison with
      // b below shows that the handle kept its values.
      EXPECT_EQ(api::update_values(handle, count + 1, nullptr, nullptr, matrix.values.data()), sparse_invalid_value);
      EXPECT_EQ(api::update_values(handle, -1, nullptr, nullptr, matrix.values.data()), sparse_invalid_value);
      EXPECT_TRUE(dense_of<T>(handle) == b);
      // The records that optimizers fill are there again after the next run.
      EXPECT_EQ(ZELK_SPARSE(optimize)(handle), sparse_success);
      EXPECT_TRUE(handle->data->side && handle->data->side->diag && handle->data->opt);
      // One with arrays of its own copies the values.
      EXPECT_EQ(api::update_values(copy, count, nullptr, nullptr, other.values.data()), sparse_success);
      EXPECT_NE(copy->data->values, other.values.data());
      EXPECT_TRUE(dense_of<T>(copy) == b);
    }
    // The test made this handle itself and has to destroy it, whereas the matrices take care of
    // their own.
    ZELK_SPARSE(destroy)(copy);
  });
}

} // namespace zelk::test::ZELK_WIDTH
