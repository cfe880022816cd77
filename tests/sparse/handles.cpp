// Handles from their creation to their end.
#include "tests/sparse/matrices.h"

namespace zelk::test::ZELK_WIDTH {

// Follows handles from creation over copying, exporting and updating to their destruction.
// Matrices are compared in dense form, and counts of live blocks before and after show whether a
// handle released what it held. A created handle refers to the caller's arrays, which have to
// outlive it, while a copy owns its arrays and may outlive its source. Argument checks are tested
// with the exact status, as the order of the checks decides which one a call with several bad
// arguments returns.
constexpr sparse_descr general = {sparse_general, 0, 0};

TEST(sparse_handles, describe_the_callers_arrays) {
  for_all_matrices([](auto element, const storage &how) {
    using T = decltype(element);
    const auto a = sparse_numbers<T>(12, 18, 1);
    const stored_matrix<T> matrix(a, how);
    ASSERT_TRUE(matrix.handle);
    EXPECT_EQ(matrix.handle->data_type, sparse_api<T>::data_type);
    EXPECT_EQ(matrix.handle->format, how.format);
    // Dimensions count blocks: with size 2, the 12 by 18 matrix has 6 rows and 9 columns.
    EXPECT_EQ(matrix.handle->rows, 12 / how.block_size);
    EXPECT_EQ(matrix.handle->cols, 18 / how.block_size);
    EXPECT_TRUE(dense_of<T>(matrix.handle) == a);
    if (how.format == sparse_coo) return;
    // Entries in gaps between the lines aren't counted.
    const index_t gaps = how.three_array ? 0 : matrix.lines;
    // Without the three-array form, the arrays hold one unused entry for each line, which the size
    // of indices includes.
    EXPECT_EQ(matrix.handle->data->nnz, index_t(matrix.indices.size()) - gaps);
    EXPECT_EQ(matrix.handle->data->three_array, how.three_array);
  });
}

TEST(sparse_handles, copies_outlive_their_source) {
  const int64_t blocks = zelk_core_live_blocks();
  for_all_matrices([](auto element, const storage &how) {
    using T = decltype(element);
    const auto a = sparse_numbers<T>(12, 18, 2);
    sparse_handle *copy = nullptr, *second = nullptr;
    {
      stored_matrix<T> matrix(a, how);
      matrix.handle->memory_hint = sparse_keep_arrays;
      ASSERT_EQ(ZELK_SPARSE(copy)(matrix.handle, general, &copy), sparse_success);
      // Zeros go in before the arrays are freed, so a copy that shared them would fail the
      // comparison below.
      std::fill(matrix.values.begin(), matrix.values.end(), T{});
    }
    EXPECT_EQ(copy->memory_hint, sparse_keep_arrays);
    EXPECT_TRUE(dense_of<T>(copy) == a);
    // A copy of a copy has to stand on its own as well, so the first one is destroyed before the
    // second is read.
    ASSERT_EQ(ZELK_SPARSE(copy)(copy, general, &second), sparse_success);
    ZELK_SPARSE(destroy)(copy);
    EXPECT_TRUE(dense_of<T>(second) == a);
    ZELK_SPARSE(destroy)(second);
  });
  EXPECT_EQ(zelk_core_live_blocks(), blocks);
}

TEST(sparse_handles, lines_may_lie_in_any_order) {
  // Row 0 lies behind row 1.
  index_t starts[] = {2, 0}, ends[] = {4, 2}, columns[] = {0, 1, 0, 2};
  // Row 0 takes entries 2 and 3 and row 1 takes 0 and 1, so the matrix is 3 0 4 over 1 2 0.
  double values[] = {1, 2, 3, 4};
  sparse_handle *handle, *copy;
  ASSERT_EQ(ZELK_SPARSE(d_create_csr)(&handle, 0, 2, 3, starts, ends, columns, values), sparse_success);
  const auto a = dense_of<double>(handle);
  ASSERT_EQ(ZELK_SPARSE(copy)(handle, general, &copy), sparse_success);
  ZELK_SPARSE(destroy)(handle);
  EXPECT_TRUE(dense_of<double>(copy) == a);
  ZELK_SPARSE(destroy)(copy);
}

// The creator that all compressed ones end in, with one argument wrong at a time.
TEST(sparse_handles, refuse_bad_arguments) {
  // pointers with pointers + 1 as ends, and pointers with the array ends, describe the same two
  // rows of one entry; the creator tells the two forms apart by the address.
  index_t pointers[] = {0, 1, 2}, ends[] = {1, 2}, indices[] = {0, 1};
  double values[] = {1, 2};
  struct request {
    int32_t indexing = 0, layout = sparse_row_major;
    // The defaults fit a valid 2 by 2 matrix, so a request names only what differs. An nnz of -1
    // has the entries counted, while 7 is taken as it is.
    index_t rows = 2, cols = 2, nnz = -1, size = 1;
    index_t *start, *end, *indx;
    double *values;
    int32_t allow_empty = 0;
    sparse_status status;
    index_t entries = -1;
  };
  // Null values are accepted next to indices. With both null, the matrix counts as empty if the
  // ends are pointers + 1 and is refused with separate ends. A bad dimension comes before a null
  // pointer: no rows and a null start give 3, not 1. With allow_empty, a matrix of 0 by 0 passes
  // whatever its nnz and block size, but only without a start array.
  const request requests[] = {
      {.start = pointers, .end = pointers + 1, .indx = indices, .values = values, .status = 0, .entries = 2},
      {.start = pointers, .end = ends, .indx = indices, .values = values, .status = 0, .entries = 2},
      {.nnz = 7, .start = pointers, .end = ends, .indx = indices, .values = values, .status = 0, .entries = 7},
      {.start = pointers, .end = ends, .indx = indices, .values = nullptr, .status = 0, .entries = 2},
      {.start = pointers, .end = pointers + 1, .indx = nullptr, .values = nullptr, .status = 0, .entries = 0},
      {.start = pointers, .end = ends, .indx = nullptr, .values = nullptr, .status = 1},
      {.start = pointers, .end = pointers + 1, .indx = nullptr, .values = values, .status = 1},
      {.start = pointers, .end = nullptr, .indx = indices, .values = values, .status = 1},
      {.rows = 0, .start = nullptr, .end = ends, .indx = indices, .values = values, .status = 3},
      {.cols = -1, .start = pointers, .end = ends, .indx = indices, .values = values, .status = 3},
      {.size = 0, .start = pointers, .end = ends, .indx = indices, .values = values, .status = 3},
      {.indexing = 2, .start = pointers, .end = ends, .indx = indices, .values = values, .status = 3},
      {.indexing = -1, .start = pointers, .end = ends, .indx = indices, .values = values, .status = 3},
      {.layout = 100, .start = pointers, .end = ends, .indx = indices, .values = values, .status = 3},
      {.rows = 0, .cols = 0, .start = nullptr, .end = nullptr, .indx = nullptr, .values = nullptr, .status = 3},
      {.rows = 0,
       .cols = 0,
       .nnz = -4,
       .size = 0,
       .start = nullptr,
       .end = nullptr,
       .indx = nullptr,
       .values = nullptr,
       .allow_empty = 1,
       .status = 0,
       .entries = -1},
      {.rows = 0,
       .cols = 0,
       .start = pointers,
       .end = nullptr,
       .indx = nullptr,
       .values = nullptr,
       .allow_empty = 1,
       .status = 3},
  };
  for (const request &r : requests) {
    SCOPED_TRACE(&r - requests);
    sparse_handle *handle = nullptr;
    const sparse_status status = ZELK_SPARSE(d_create_bsr_internal)(
        &handle, r.indexing, r.layout, r.rows, r.cols, r.nnz, r.size, r.start, r.end, r.indx, r.values, r.allow_empty);
    EXPECT_EQ(status, r.status);
    // A refused call must leave the pointer null, not give back a handle that is half made.
    EXPECT_EQ(handle != nullptr, r.status == 0);
    if (handle) {
      EXPECT_EQ(handle->data->nnz, r.entries);
    }
    ZELK_SPARSE(destroy)(handle);
  }
  // The null handle is reported although the indexing of 9 and the dimensions are wrong, too, so
  // it is checked first.
  EXPECT_EQ(ZELK_SPARSE(d_create_csr)(nullptr, 9, 0, 0, nullptr, nullptr, nullptr, nullptr), sparse_not_initialized);

  // An empty coordinate matrix is told by one of its arrays.
  sparse_handle *handle = nullptr;
  EXPECT_EQ(ZELK_SPARSE(d_create_coo)(&handle, 0, 2, 2, 0, indices, indices, values), sparse_invalid_value);
  EXPECT_EQ(ZELK_SPARSE(d_create_coo)(&handle, 0, 2, 2, 2, nullptr, indices, values), sparse_not_initialized);
  EXPECT_EQ(ZELK_SPARSE(d_create_coo_internal)(&handle, 0, 0, 0, 0, nullptr, nullptr, nullptr, 1),
            sparse_invalid_value);
  // Differs from the refused call before it only in values, which isn't null.
  ASSERT_EQ(ZELK_SPARSE(d_create_coo_internal)(&handle, 0, 0, 0, 0, nullptr, nullptr, values, 1), sparse_success);
  sparse_handle *copy = nullptr;
  EXPECT_EQ(ZELK_SPARSE(copy)(handle, general, &copy), sparse_invalid_value);
  EXPECT_FALSE(copy);
  ZELK_SPARSE(destroy)(handle);
}

TEST(sparse_handles, copy_and_export_check_their_arguments) {
  const stored_matrix<float> csr(sparse_numbers<float>(6, 6, 3));
  sparse_handle *copy = nullptr;
  // Types 20 to 26 are accepted, 19 and 27 are not. Type 20 does with zeros in the other two
  // fields and type 26 with a zero in the second, whereas 43 there and 49 in the third are
  // refused.
  const std::pair<sparse_descr, sparse_status> descriptors[] = {
      {{19, 40, 50}, 3}, {{27, 40, 50}, 3}, {{21, 43, 50}, 3}, {{23, 40, 49}, 3}, {{24, 0, 52}, 3},
      {{20, 0, 0}, 0},   {{22, 42, 51}, 0}, {{25, 40, 50}, 0}, {{26, 0, 51}, 0},
  };
  for (const auto &[descr, status] : descriptors) {
    EXPECT_EQ(ZELK_SPARSE(copy)(csr.handle, descr, &copy), status) << descr.type;
    if (status == sparse_success) ZELK_SPARSE(destroy)(copy);
  }
  EXPECT_EQ(ZELK_SPARSE(copy)(csr.handle, general, nullptr), sparse_not_initialized);
  EXPECT_EQ(ZELK_SPARSE(destroy)(nullptr), sparse_not_initialized);

  int32_t base, layout;
  index_t m, n, size, *starts, *ends, *indices;
  void *values;
  auto *handle = csr.handle;
  // A matrix in compressed rows can be exported as one with blocks of size 1, but not as
  // compressed columns or coordinates.
  EXPECT_EQ(ZELK_SPARSE(s_export_bsr)(handle, &base, &layout, &m, &n, &size, &starts, &ends, &indices, &values), 0);
  EXPECT_EQ(layout, sparse_row_major);
  EXPECT_EQ(size, 1);
  // The ends are the starts moved by one, not an array of their own, as the matrix has the
  // three-array form.
  EXPECT_EQ(ends, starts + 1);
  EXPECT_EQ(ZELK_SPARSE(s_export_csc)(handle, &base, &m, &n, &starts, &ends, &indices, &values), sparse_invalid_value);
  EXPECT_EQ(ZELK_SPARSE(s_export_coo)(handle, &base, &m, &n, &size, &starts, &indices, &values), sparse_invalid_value);
  // The same call as for compressed columns above, but the null output is reported before the
  // wrong format.
  EXPECT_EQ(ZELK_SPARSE(s_export_csc)(handle, &base, &m, nullptr, &starts, &ends, &indices, &values),
            sparse_not_initialized);
}

static int destroyed_kernels;
// Adds up what it is passed, so a total of 1 means one call with a 1, and a second call would
// show.
static void destroy_kernel(zelk_jit_gemm_generator *, int how) { destroyed_kernels += how; }
static void (*const kernel_functions[])(zelk_jit_gemm_generator *, int) = {destroy_kernel};

// Whatever optimizers and the QR routines may hang on a handle goes with it, and new values drop what depends on them.
TEST(sparse_handles, release_all_that_hangs_on_them) {
  const auto check = [](auto element) {
    using T = decltype(element);
    const int64_t blocks = zelk_core_live_blocks();
    // Lives on the stack, so it has to outlast the handle, whose end calls its function from the
    // table.
    zelk_jit_gemm_generator kernel = {};
    kernel.functions = kernel_functions;
    kernel.kind = 202;
    // Puts a small block into every slot of a record; one that is forgotten on release shows in
    // the count of live blocks.
    const auto fill = [](auto *record) {
      for (void *&buffer : record->buffers) buffer = allocate(1);
    };
    // Takes the pointer by reference, so the new record hangs on the handle at once.
    const auto add = [&]<class Record>(Record *&record) { fill(record = allocate_record<Record>()); };
    destroyed_kernels = 0;
    {
      stored_matrix<T> matrix(sparse_numbers<T>(6, 6, 16));
      sparse_handle *handle = matrix.handle;
      handle->data_t = alloc_matrix_data(is_complex<T>);
      handle->data_aux[0] = alloc_matrix_data(is_complex<T>);
      handle->data_aux[1] = alloc_matrix_data(is_complex<T>);
      sparse_matrix_data &m = *handle->data;
      m.conj_values = allocate(1);
      fill(m.side->indices);
      fill(m.side->diag);
      if (m.side->diag2) fill(m.side->diag2);
      sparse_opt_data &opt = *m.opt;
      add(opt.esb[0]), add(opt.esb[1]), add(opt.solve), add(opt.kernel), add(opt.packed);
      // symgs hangs on solve, so solve has to be there already.
      add(opt.dia[0]), add(opt.dia[1]), add(opt.split), add(opt.solve->symgs);
      for (void *&buffer : opt.plain) buffer = allocate(1);
      opt.range_start = static_cast<index_t *>(allocate(1));
      opt.kernel->kernel = &kernel;
      ASSERT_EQ(ZELK_SPARSE(set_qr_hint)(handle, 1), sparse_success);
      // The last of the slots that hold a pointer depends on the precision of the element type: 64
      // for double, 63 for float.
      const int last = sizeof(real_of<T>) == 8 ? 64 : 63;
      for (int word : {27, 35, 51, 60, last - 1, last}) handle->qr->words[word] = allocate(1);

      ASSERT_EQ(sparse_api<T>::update_values(handle, 0, nullptr, nullptr, matrix.values.data()), sparse_success);
      // These hold values of the matrix or were made from them, so an update has to drop them.
      EXPECT_FALSE(handle->data_t || m.side || opt.esb[0] || opt.solve || opt.dia[1] || opt.split);
      // These outlive an update. The kernel and the packed form are marked instead, and the kernel
      // isn't destroyed before the handle goes.
      ASSERT_TRUE(opt.kernel && opt.packed && opt.range_start);
      EXPECT_TRUE(opt.kernel->values_changed && opt.packed->values_changed);
      EXPECT_EQ(destroyed_kernels, 0);
    }
    EXPECT_EQ(destroyed_kernels, 1);
    EXPECT_EQ(zelk_core_live_blocks(), blocks);
  };
  for_each_type(check);
  zelk_jit_gemm_generator other = {};
  other.functions = kernel_functions;
  other.kind = 200;
  EXPECT_EQ(zelk_blas_avx2_zelk_jit_destroy(&other), 2);
  EXPECT_EQ(zelk_blas_avx2_zelk_jit_destroy(nullptr), 0);
}

// Creation may leave a handle without a matrix, which every other function must cope with.
TEST(sparse_handles, survive_refused_allocations) {
  for_all_matrices([](auto element, const storage &how) {
    using T = decltype(element);
    using api = sparse_api<T>;
    stored_matrix<T> matrix(sparse_numbers<T>(12, 12, 4), how);
    sparse_handle *handle = nullptr;
    // Runs after every attempt, whether it gave a handle or not. A handle without data has to
    // answer calls with an error and still be destroyed without one.
    const auto destroy = [&] {
      if (handle && !handle->data) {
        EXPECT_EQ(api::set_value(handle, 1, 1, T{}), sparse_internal_error);
        EXPECT_EQ(ZELK_SPARSE(optimize)(handle), sparse_internal_error);
        EXPECT_EQ(dense_of<T>(handle).rows, 0);
      }
      if (handle) {
        EXPECT_EQ(ZELK_SPARSE(destroy)(handle), sparse_success);
      }
      // Otherwise the next round could meet the address of a handle that is gone.
      handle = nullptr;
    };
    with_refused_allocations([&] { return ZELK_SPARSE(copy)(matrix.handle, general, &handle); }, destroy);
    if (how.format == sparse_coo) {
      with_refused_allocations(
          [&] {
            return api::create_coo(&handle, how.base, 12, 12, matrix.rows.size(), matrix.rows.data(),
                                   matrix.indices.data(), matrix.values.data());
          },
          destroy);
    } else {
      with_refused_allocations(
          [&] {
            // Arrays of each compressed format go in as rows. That works for compressed columns
            // because the matrix is square, and its contents don't matter here, only the
            // allocations.
            return api::create_csr(&handle, how.base, matrix.lines, 12, matrix.starts.data(), matrix.ends.data(),
                                   matrix.indices.data(), matrix.values.data());
          },
          destroy);
    }
  });
}

} // namespace zelk::test::ZELK_WIDTH
