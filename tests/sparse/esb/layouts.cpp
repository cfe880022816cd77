// What the optimizers build, and products with it.
#include "core/sparse/layouts.h"

#include <thread>

#include "sparse/kernels.h"
#include "tests/sparse/matrices.h"

namespace zelk::test::ZELK_WIDTH {

// Checks the layouts that optimize builds for matrix-vector products against a dense reference.
// Tests build a matrix, give a hint, call optimize, and then multiply through prepared_layout in
// shares, as several threads would. After that they disturb what the layout was made from, by new
// values, another structure, a product written anew or refused allocations, and look whether it
// follows, goes or stays. The hint has to come before optimize, since its operation, descriptor
// and number of calls decide what is built. Counts of live blocks around a handle's life show
// whether everything was released.
constexpr sparse_descr general = {sparse_general, 0, 0}, lower = {sparse_triangular, sparse_lower, sparse_non_unit};

// `length` entries in every row, or one more; with `diagonals` they are next to each other from the row's number on.
template <class T> static dense_matrix<T> even_rows(index_t rows, index_t cols, index_t length, bool diagonals) {
  dense_matrix<T> a(rows, cols);
  // The seed depends on rows and length, so the same arguments give the same matrix again: holes
  // and even further down start out equal.
  random_source random(rows + length);
  for (index_t i = 0; i < rows; ++i) {
    if (diagonals) {
      // The band begins two columns left of the diagonal and is cut at both edges. With 40 columns
      // and length 5, row 0 has columns 0 to 2, row 10 has 8 to 12 and row 39 has 37 to 39.
      for (index_t j = std::max<index_t>(i - 2, 0); j < std::min(i - 2 + length, cols); ++j)
        a(i, j) = number<T>(1 + random.below(4), -1);
      continue;
    }
    // Rows 3, 19, 35 and so on get the extra entry. The minimum with cols lets the loop end: 9
    // columns can't take the 10 entries that a length of 9 would ask for in row 3.
    for (index_t left = std::min(length + (i % 16 == 3), cols); left > 0;) {
      T &x = a(i, random.below(cols));
      // A column that is taken already is drawn again without counting. Real parts are at least 1,
      // so a written entry never looks free.
      if (!same_bits(x, T{})) continue;
      x = number<T>(1 + random.below(4), random.below(3));
      --left;
    }
  }
  return a;
}

// Checks alpha·op(A)·x + beta·y and x·y on several threads; all numbers are whole.
template <class T>
static void expect_products(const sparse_handle &handle, const dense_matrix<T> &a, int32_t operation, bool with_dot) {
  const dense_matrix<T> op_a = apply(operation, a);
  const vector_layout layout = prepared_layout(handle, operation, with_dot);
  ASSERT_TRUE(bool(layout));
  dense_matrix<T> x(op_a.cols, 1), old(op_a.rows, 1);
  x.elements = whole_numbers<T>(op_a.cols, 1);
  old.elements = whole_numbers<T>(op_a.rows, 2);
  // Small whole numbers keep the sums and products exact, so neither the order of additions nor
  // the split into shares can change a bit, and one expected result does for all thread counts.
  const T alpha = number<T>(2, 1), beta = number<T>(-1, 2);
  std::vector<T> want = (op_a * x).elements;
  T want_dot{};
  for (size_t i = 0; i < want.size(); ++i) {
    want[i] = sum_of(product_of(alpha, want[i]), product_of(beta, old.elements[i]));
    // The dot product takes the new y, not the old one. It pairs x and y by index, which needs a
    // square op(A).
    if (with_dot) want_dot = sum_of(want_dot, product_of(x.elements[i], want[i]));
  }
  // 40 is more than a matrix of 20 or 40 rows has slices, so some shares are empty.
  for (int threads : {1, 3, 40}) {
    const guarded<T> x_array(x.elements);
    guarded<T> y(old.elements);
    T dot{};
    // The shares run one after the other from the last to the first, so none can lean on what a
    // lower-numbered one left in y.
    for (int t = threads - 1; t >= 0; --t) {
      // Left uninitialized: a share has to write its part even when it has no rows, or the sum
      // picks up garbage.
      T part;
      multiply_share<T>(layout, t, threads, alpha, x_array, beta, y, with_dot ? &part : nullptr);
      if (with_dot) dot = sum_of(dot, part);
    }
    EXPECT_TRUE(same_bits(y.values(), want)) << threads << " threads";
    EXPECT_TRUE(same_bits(dot, want_dot)) << threads << " threads";
  }
}

// Every layout, for every operation, before and after a value changes.
TEST(sparse_layouts, multiply_like_the_matrix) {
  for_each_type([](auto type) {
    using T = decltype(type);
    struct request {
      index_t rows, cols, length;
      bool diagonals, with_dot;
      index_t height; // of slices, 0 for tiles
    };
    // Bands go into tiles for a plain product, but the sixth request also wants a dot product and
    // gets slices of 8. The seventh fills all 9 columns of its 64 rows, so it is dense without
    // having a long diagonal.
    const request requests[] = {{40, 40, 5, true, false, 0},   {43, 60, 4, true, false, 0},
                                {60, 57, 9, true, false, 0},   {40, 40, 12, false, false, 8},
                                {77, 31, 15, false, false, 8}, {41, 41, 9, true, true, 8},
                                {64, 9, 9, false, false, 8}, // short diagonals
                                {20, 20, 12, false, true, 4}};
    for (const request &r : requests) {
      const dense_matrix<T> a = even_rows<T>(r.rows, r.cols, r.length, r.diagonals);
      for (int32_t operation : {sparse_as_is, sparse_transposed, sparse_conjugate_transposed}) {
        SCOPED_TRACE(testing::Message() << sizeof(T) << " bytes, request " << &r - requests << ", operation "
                                        << operation);
        // op(matrix) is what has to have even rows.
        const dense_matrix<T> stored = operation == sparse_as_is ? a : apply(sparse_transposed, a);
        // Taken before the inner scope, whose end destroys the handle, so that the comparison
        // behind it covers the matrix and its layout.
        const int64_t blocks = zelk_core_live_blocks();
        {
          // Requests with 43, 77 and 41 rows are one-based, the others zero-based. Only 60 rows
          // are a multiple of three and do without the three-array form.
          const stored_matrix<T> matrix(stored, {.base = int32_t(r.rows % 2), .three_array = r.rows % 3 != 0});
          const auto hint = r.with_dot ? ZELK_SPARSE(set_dotmv_hint) : ZELK_SPARSE(set_mv_hint);
          ASSERT_EQ(hint(matrix.handle, operation, general, 100), sparse_success);
          ASSERT_EQ(ZELK_SPARSE(optimize)(matrix.handle), sparse_success);
          EXPECT_TRUE(r.with_dot ? matrix.handle->applied.dotmv : matrix.handle->applied.mv);
          const vector_layout layout = prepared_layout(*matrix.handle, operation, r.with_dot);
          // Tiles have no esb part and count as height 0. So would an absent layout, but
          // expect_products asserts that there is one.
          EXPECT_EQ(layout.esb ? layout.esb->slice_height : 0, r.height);
          expect_products(*matrix.handle, stored, operation, r.with_dot);

          dense_matrix<T> changed = stored;
          for (index_t i = 0; i < stored.rows; i += 3) {
            index_t j = 0;
            while (j < stored.cols && same_bits(stored(i, j), T{})) ++j;
            // Some lines are empty: transposing the 43 by 60 band leaves nothing in rows 44 to 59.
            if (j == stored.cols) continue;
            // Replaces an entry that is stored already, so the structure stays the same. 7 is
            // outside the 1 to 4 of even_rows, so the value really changes.
            changed(i, j) = number<T>(7, -i);
            sparse_api<T>::set_value(matrix.handle, i + matrix.how.base, j + matrix.how.base, changed(i, j));
            if (i < 9) expect_products(*matrix.handle, changed, operation, r.with_dot); // a single one, or many
          }
          expect_products(*matrix.handle, changed, operation, r.with_dot);
        }
        EXPECT_EQ(zelk_core_live_blocks(), blocks);
      }
    }
  });
}

// Matrices that no layout suits, and hints that don't ask for one, have ranges of equal work.
TEST(sparse_layouts, give_way_to_ranges) {
  dense_matrix<double> uneven = even_rows<double>(600, 50, 3, false), holes = even_rows<double>(600, 50, 8, false);
  // uneven gets 60 full rows of 50 entries among rows of 3 or 4, and holes loses all entries of
  // six rows in 600.
  for (index_t j = 0; j < 50; ++j) {
    for (index_t i = 0; i < 300; i += 5) uneven(i, j) = 1;
    for (index_t i = 0; i < 600; i += 100) holes(i, j) = 0;
  }
  const dense_matrix<double> even = even_rows<double>(600, 50, 8, false);
  struct request {
    const dense_matrix<double> &a;
    int32_t memory_hint;
    sparse_descr descr;
    index_t calls;
    bool laid_out;
  };
  // Each request after the first changes one thing about it: the memory hint, the descriptor, the
  // number of calls or the matrix. Any of these is enough to go without a layout.
  const request requests[] = {{even, 81, general, 100, true},    {even, 80, general, 100, false},
                              {even, 81, lower, 100, false},     {even, 81, general, 1, false},
                              {uneven, 81, general, 100, false}, {holes, 81, general, 100, false}};
  for (const request &r : requests) {
    SCOPED_TRACE(&r - requests);
    const stored_matrix<double> matrix(r.a);
    sparse_handle *handle = matrix.handle;
    ZELK_SPARSE(set_memory_hint)(handle, r.memory_hint);
    ZELK_SPARSE(set_mv_hint)(handle, sparse_as_is, r.descr, r.calls);
    ASSERT_EQ(ZELK_SPARSE(optimize)(handle), sparse_success);
    EXPECT_TRUE(handle->applied.mv);
    EXPECT_EQ(bool(prepared_layout(*handle, sparse_as_is, false)), r.laid_out);
    const index_t entries = handle->data->rows_start[600];
    index_t next = 0;
    for (int t = 0; t < 4; ++t) {
      const line_range lines = line_share(sparse_csr, *handle->data, t, 4);
      // The shares have to join without a gap or an overlap and end at row 600.
      EXPECT_EQ(lines.begin, next);
      next = lines.end;
      const index_t *start = handle->data->rows_start;
      // Work is the entries plus two for each row. For even that is 4838 + 1200 = 6038 in all: a
      // quarter is about 1510, and a share without a layout has to stay below 2012.
      const index_t work = start[lines.end] - start[lines.begin] + 2 * (lines.end - lines.begin);
      EXPECT_TRUE(r.laid_out || work < (entries + 1200) / 3);
    }
    EXPECT_EQ(next, 600);
  }
}

// Whatever is refused, optimize succeeds, nothing is lost, and what there is of a layout works.
TEST(sparse_layouts, survive_refused_allocations) {
  for (const bool diagonals : {false, true}) {
    const auto a = even_rows<zelk_complex_double>(64, 64, 12, diagonals);
    int layouts = 0, ranges = 0;
    for (int successes = 0; successes < 24; ++successes) {
      const int64_t blocks = zelk_core_live_blocks();
      {
        const stored_matrix<zelk_complex_double> matrix(a);
        ZELK_SPARSE(set_mv_hint)(matrix.handle, sparse_as_is, general, 100);
        // Set after the matrix is built and taken back before the checks, so that optimize alone
        // meets the refusal. Each round moves it one allocation further.
        zelk_core_fail_allocation(successes);
        EXPECT_EQ(ZELK_SPARSE(optimize)(matrix.handle), sparse_success);
        zelk_core_fail_allocation(-1);
        const sparse_opt_data &opt = *matrix.handle->data->opt;
        const bool laid_out = bool(prepared_layout(*matrix.handle, sparse_as_is, false));
        // A product is hooked up exactly when there is a layout or there are ranges to share out
        // the rows.
        EXPECT_EQ(matrix.handle->applied.mv != nullptr, laid_out || opt.range_start);
        if (laid_out) expect_products(*matrix.handle, a, sparse_as_is, false);
        layouts += laid_out;
        ranges += !laid_out && opt.range_start;
      }
      EXPECT_EQ(zelk_core_live_blocks(), blocks);
    }
    // Both outcomes have to turn up among the rounds, otherwise the fallback was never tried.
    EXPECT_GT(layouts, 0);
    EXPECT_TRUE(ranges > 0 || diagonals) << "tiles give way to slices first";
  }
}

// A product that is finalized again gives its matrix new values.
TEST(sparse_layouts, go_when_a_product_is_written_anew) {
  const auto a = even_rows<double>(40, 40, 5, true);
  const stored_matrix<double> left(a), right(a);
  for (const bool triple : {false, true}) {
    sparse_handle *c = nullptr;
    // Both kinds of product write to the same c, so the second finalize meets the handle that
    // optimize has worked on.
    const auto product = [&](int32_t request) {
      const sparse_descr symmetric = {sparse_symmetric, sparse_lower, sparse_non_unit};
      return triple ? ZELK_SPARSE(sypr)(sparse_as_is, left.handle, right.handle, symmetric, &c, request)
                    : ZELK_SPARSE(sp2m)(sparse_as_is, general, left.handle, sparse_as_is, general, right.handle,
                                        request, &c);
    };
    ASSERT_EQ(product(sparse_count), sparse_success);
    ASSERT_EQ(product(sparse_finalize), sparse_success);
    ZELK_SPARSE(set_mv_hint)(c, sparse_as_is, general, 100);
    ASSERT_EQ(ZELK_SPARSE(optimize)(c), sparse_success);
    EXPECT_TRUE(bool(prepared_layout(*c, sparse_as_is, false)));
    // A buffer hung where a derived diagonal is kept; finalizing has to release it along with the
    // layout.
    c->data->side->diag->diagonal = allocate(1);
    ASSERT_EQ(product(sparse_finalize), sparse_success);
    EXPECT_FALSE(bool(prepared_layout(*c, sparse_as_is, false))) << triple;
    EXPECT_FALSE(c->hints);
    EXPECT_FALSE(c->data->side->diag->diagonal);
    ZELK_SPARSE(destroy)(c);
  }
}

// A matrix whose arrays stay the caller's gets new values there, and a later transposition takes them over.
TEST(sparse_layouts, follow_a_new_transposition) {
  for (const bool diagonals : {false, true}) {
    const auto a = even_rows<double>(40, 40, 12, diagonals);
    // Stored transposed, so that the transposed operation gives back a, whose rows suit a layout.
    stored_matrix<double> matrix(apply(sparse_transposed, a));
    ZELK_SPARSE(set_mv_hint)(matrix.handle, sparse_transposed, general, 100);
    ASSERT_EQ(ZELK_SPARSE(optimize)(matrix.handle), sparse_success);
    // Written straight into the array that the handle refers to, without a call that tells the
    // library; the next optimize has to pick it up.
    matrix.values[5] += 3;
    ASSERT_EQ(ZELK_SPARSE(optimize)(matrix.handle), sparse_success);
    expect_products(*matrix.handle, dense_of<double>(matrix.handle), sparse_transposed, false);

    // With another structure, there is no layout any more, nor anything else that was derived from the old one.
    matrix.handle->data_t->side->indices->buffers[0] = allocate(1);
    // Columns 4 and 9 would become 9 and 4, and then 4 and 4: the first two entries name the same
    // column. The number of entries stays, but the lengths of the transposed rows change.
    std::swap(matrix.indices[0], matrix.indices[1]);
    matrix.indices[0] = matrix.indices[1];
    ASSERT_EQ(ZELK_SPARSE(optimize)(matrix.handle), sparse_success);
    EXPECT_FALSE(bool(prepared_layout(*matrix.handle, sparse_transposed, false)));
    EXPECT_FALSE(matrix.handle->data_t->side->indices->buffers[0]);
  }
}

// Products of two matrices only read what optimize made, with little memory, too.
TEST(sparse_layouts, stay_when_others_need_the_transposed_form) {
  using T = zelk_complex_double;
  const auto a = even_rows<T>(40, 40, 12, false), stored = apply(sparse_transposed, a);
  const stored_matrix<T> matrix(stored);
  sparse_handle *handle = matrix.handle, *c = nullptr;
  ZELK_SPARSE(set_mv_hint)(handle, sparse_transposed, general, 100);
  ASSERT_EQ(ZELK_SPARSE(optimize)(handle), sparse_success);
  // The addresses of the form and its values are kept to see that no product replaces either.
  const sparse_matrix_data *form = handle->data_t;
  const void *values = form->values;
  const auto multiply = [&] {
    const sparse_status status = ZELK_SPARSE(sp2m)(sparse_transposed, general, handle, sparse_conjugate_transposed,
                                                   general, handle, sparse_full_product, &c);
    EXPECT_TRUE(status || dense_of<T>(c) == a * apply(sparse_conjugate_transposed, stored));
    // c may still be null after a refusal, which destroy answers with a status.
    ZELK_SPARSE(destroy)(c);
    c = nullptr;
    return status;
  };
  for (int successes = 0; successes < 20; ++successes) {
    zelk_core_fail_allocation(successes);
    multiply();
    zelk_core_fail_allocation(-1);
    EXPECT_TRUE(handle->data_t == form && form->values == values);
  }
  EXPECT_EQ(multiply(), sparse_success);
  expect_products(*handle, stored, sparse_transposed, false);
}

// Rows that share their entries can have more of them than an index counts.
TEST(sparse_layouts, leave_what_is_too_large_unprepared) {
  if (wide_index) GTEST_SKIP() << "nobody has the memory";
  const index_t n = 65'600; // its square, wrapped, is a small number
  // Each row runs from 0 to n over the same n entries, so 65'600² = 4'303'360'000 entries need
  // arrays of only n elements. Cut to 32 bits, the count would be 8'392'704, which looks valid.
  std::vector<index_t> starts(n, 0), ends(n, n), columns(n);
  std::vector<float> values(n, 1);
  for (index_t i = 0; i < n; ++i) columns[i] = i;
  sparse_handle *handle = nullptr, *c = nullptr;
  ASSERT_EQ(ZELK_SPARSE(s_create_csr)(&handle, 0, n, n, starts.data(), ends.data(), columns.data(), values.data()), 0);
  // -1 marks a count that doesn't fit an index.
  EXPECT_EQ(handle->data->nnz, -1);
  ZELK_SPARSE(set_mv_hint)(handle, sparse_transposed, general, 100);
  EXPECT_EQ(ZELK_SPARSE(optimize)(handle), sparse_success);
  // optimize does without the transposed form and still succeeds, whereas the product below
  // reports an error.
  EXPECT_FALSE(handle->data_t);
  EXPECT_EQ(ZELK_SPARSE(spmm)(sparse_transposed, handle, handle, &c), sparse_internal_error);
  ZELK_SPARSE(destroy)(c);
  ZELK_SPARSE(destroy)(handle);
}

// New values are filled in by whichever of several products comes first.
TEST(sparse_layouts, serve_products_at_the_same_time) {
  dense_matrix<double> a = even_rows<double>(400, 400, 12, false);
  const stored_matrix<double> matrix(a);
  ZELK_SPARSE(set_mv_hint)(matrix.handle, sparse_as_is, general, 100);
  ASSERT_EQ(ZELK_SPARSE(optimize)(matrix.handle), sparse_success);
  for (int round = 0; round < 20; ++round) {
    const index_t row = 399 - round, col = matrix.indices[matrix.starts[row]];
    // The assignment changes the reference matrix and hands over the same number. Each round takes
    // another row, and 10 or more differs from the 1 to 4 there, so the layout is out of date
    // every time.
    ZELK_SPARSE(d_set_value)(matrix.handle, row, col, a(row, col) = 10 + round);
    std::vector<std::thread> products;
    for (int t = 0; t < 4; ++t) products.emplace_back([&] { expect_products(*matrix.handle, a, sparse_as_is, false); });
    // All of them have to end before the next round writes to a and to the handle, which they
    // read.
    for (std::thread &product : products) product.join();
  }
}

} // namespace zelk::test::ZELK_WIDTH
