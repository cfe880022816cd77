// Solves with whole matrices of blocks, and with many right-hand sides, through their handles.
#include "core/zelk_core_sparse.h"
#include "rounding/products.h"
#include "tests/sparse/matrices.h"

namespace zelk::test::ZELK_WIDTH {
namespace {

// A matrix that solves as `descr` says, in blocks: what they take of it, and the same with NaN where they mustn't look.
template <class T> struct system {
  sparse_descr descr;
  index_t size;
  dense_matrix<T> taken, shown;

  // Initialising shown from taken relies on taken being declared first. Both then get every
  // element through set, so they differ just where the description leaves a place out.
  system(const sparse_descr &descr, index_t size, index_t blocks, uint64_t seed)
      : descr(descr), size(size), taken(size * blocks, size * blocks), shown(taken) {
    const auto numbers = sparse_numbers<T>(taken.rows, taken.rows, seed);
    for (index_t i = 0; i < taken.rows; ++i) {
      for (index_t j = 0; j < taken.rows; ++j) {
        // An eighth of the number keeps these elements down against the 2 or -4 that each row gets
        // once, which holds the growth of rounding errors in check.
        T element = product_of(numbers(i, j), number<T>(0.125));
        // Within blocks that are taken whole the largest elements lie beside the diagonal.
        const index_t large = takes_blocks() ? i / size * size + (i + 1) % size : i;
        // With blocks of size 3, rows 3, 4 and 5 have it in columns 4, 5 and 3. A solve within
        // such a block that divides by the diagonal as it comes would divide by the smaller
        // elements, so exchanging rows matters here.
        if (j == large) element = number<T>(i % 2 ? 2 : -4, i % 3);
        set(i, j, element);
      }
    }
  }

  // Relies on the numbering of the types: the block types come after the plain triangular and
  // diagonal ones.
  bool takes_blocks() const { return descr.type >= sparse_block_triangular; }

  // Compares blocks or single elements, as the type asks. With size 2, element (2, 3) lies in
  // diagonal block (1, 1) for a block type and counts unless the diagonal is unit; for a plain
  // triangle it lies above the diagonal and counts for an upper fill alone.
  void set(index_t i, index_t j, T element) {
    const index_t whole = takes_blocks() ? size : 1, row = i / whole, column = j / whole;
    // The triangular types have odd values and the diagonal ones even values, so for the latter
    // nothing beside the diagonal counts.
    const bool on_diagonal = row == column, is_triangle = descr.type % 2; // block by block, or not
    const bool counts =
        on_diagonal ? descr.diag != sparse_unit : is_triangle && (column < row) == (descr.fill == sparse_lower);
    taken(i, j) = counts ? element : number<T>(on_diagonal && i == j);
    // Two of three such places hold NaN, which would spread into a solution that used them. The
    // third holds zero, so the pattern of what is left out isn't uniform either.
    shown(i, j) = counts ? element : (i + j) % 3 ? nans<T>(1)[0] : T{};
  }

  // Takes a diagonal block out of the matrix, which makes it the identity.
  void drop_block(index_t block) {
    for (index_t i = block * size; i < (block + 1) * size; ++i) {
      for (index_t j = block * size; j < (block + 1) * size; ++j) {
        // taken describes the solve correctly only if the description lets a diagonal block that
        // isn't there stand for the identity, as block types and unit diagonals do.
        taken(i, j) = number<T>(i == j);
        shown(i, j) = T{};
      }
    }
  }
};

// Lays out the first columns of a matrix as right-hand sides or solutions, where a line is a row
// or a column according to the layout.
template <class T> struct dense_sides {
  int32_t layout;
  index_t columns, gap; // between the lines
  index_t ld(index_t n) const { return (layout == sparse_row_major ? columns : n) + gap; }
  std::vector<T> store(const dense_matrix<T> &a, T other) const {
    const bool by_rows = layout == sparse_row_major;
    // The last line has no gap after it, so the array ends where the last element does. With 18
    // rows, 3 columns, storage by rows and a gap of 1, ld is 4 and the size is 4 * 17 + 3 = 71.
    std::vector<T> stored(ld(a.rows) * ((by_rows ? a.rows : columns) - 1) + (by_rows ? columns : a.rows), other);
    for (index_t i = 0; i < a.rows; ++i) {
      for (index_t c = 0; c < columns; ++c) stored[by_rows ? i * ld(a.rows) + c : c * ld(a.rows) + i] = a(i, c);
    }
    return stored;
  }
};

template <class T> void check(sparse_handle *handle, const system<T> &s, const char *state) {
  const index_t n = s.taken.rows, columns = 3;
  // inverse is 1 / alpha: 2 * 0.5 = 1 for real types, 2i * -0.5i = 1 for complex ones. An
  // imaginary alpha also shows whether it is multiplied as a complex number.
  const T alpha = is_complex<T> ? number<T>(0, 2) : number<T>(2), inverse = number<T>(is_complex<T> ? 0 : 0.5, -0.5);
  dense_matrix<T> solution(n, columns);
  solution.elements = whole_numbers<T>(n * columns, 8);
  const double allowed = sizeof(real_of<T>) == 4 ? 1e-3 : 1e-11;
  // Needs the three operations to have consecutive values.
  for (int32_t operation = sparse_as_is; operation <= sparse_conjugate_transposed; ++operation) {
    SCOPED_TRACE(testing::Message() << state << ", operation " << operation);
    // Works backwards from a known solution: the sides are op(taken) times whole numbers, divided
    // by alpha, so that solving for alpha times the sides gives those numbers again.
    dense_matrix<T> sides = apply(operation, s.taken) * solution;
    for (T &x : sides.elements) x = product_of(x, inverse);
    const auto expect = [&](std::vector<T> got, std::vector<T> want) {
      double worst = 0;
      for (size_t i = 0; i < got.size(); ++i) worst = std::max(worst, distance(got[i], want[i]));
      EXPECT_LT(worst, allowed);
    };
    // With one column, store takes just the first of the three sides, for the solves with a single
    // vector.
    const dense_sides<T> one = {sparse_column_major, 1, 0};
    const guarded<T> x(one.store(sides, T{}));
    guarded<T> y(nans<T>(n)), in_place(x);
    ASSERT_EQ(ZELK_CORE_SPARSE_TRSV(operation, &alpha, handle, s.descr, x, y), sparse_success);
    expect(y.values(), one.store(solution, T{}));
    ASSERT_EQ(ZELK_CORE_SPARSE_TRSV(operation, &alpha, handle, s.descr, in_place, in_place), sparse_success);
    // Both calls must do the same arithmetic, so this comparison allows no rounding difference,
    // unlike the one with the known solution.
    EXPECT_TRUE(same_bits(in_place.values(), y.values()));

    for (const int32_t layout : {sparse_row_major, sparse_column_major}) {
      for (const index_t gap : {0, 1}) {
        const dense_sides<T> from = {layout, columns, 0}, to = {layout, columns, gap};
        const guarded<T> right_sides(from.store(sides, T{}));
        const T other = number<T>(7);
        // Starts with the sides in place of a solution and 7 in the gaps. The wanted array has 7
        // there too, so a solve that writes between the lines fails the comparison.
        guarded<T> solved(to.store(sides, other));
        ASSERT_EQ(ZELK_CORE_SPARSE_TRSM(operation, &alpha, handle, s.descr, layout, right_sides, columns, from.ld(n),
                                        solved, to.ld(n)),
                  sparse_success);
        expect(solved.values(), to.store(solution, other));
      }
    }
  }
}

std::vector<sparse_descr> types_of(int32_t format) {
  std::vector<sparse_descr> all;
  std::vector<int32_t> types = {sparse_triangular, sparse_diagonal};
  // Blocks are solved with as plain or block triangles, or by their diagonal blocks; a plain
  // diagonal type isn't supported for this format, nor are block types for the others.
  if (format == sparse_bsr) types = {sparse_triangular, sparse_block_triangular, sparse_block_diagonal};
  for (const int32_t type : types) {
    for (const int32_t diag : {sparse_non_unit, sparse_unit}) {
      for (const int32_t fill : {sparse_lower, sparse_upper}) all.push_back({type, fill, diag});
    }
  }
  return all;
}

} // namespace

TEST(sparse_blocks_solve, follow_the_matrix) {
  // Taken before any handle exists and compared after the last one is gone, so memory that a
  // handle keeps too long shows as a difference.
  const int64_t blocks = zelk_core_live_blocks();
  const storage all[] = {
      {},
      {.format = sparse_bsr, .block_size = 2},
      {.format = sparse_bsr, .base = 1, .block_size = 3, .block_layout = sparse_column_major, .reversed = true},
      {.format = sparse_bsr, .base = 1, .block_size = 5, .three_array = false},
      {.format = sparse_bsr, .block_size = 8, .block_layout = sparse_column_major},
  };
  for_each_type([&]<class T>(T) {
    for (const storage &how : all) {
      for (const sparse_descr &descr : types_of(how.format)) {
        SCOPED_TRACE(testing::Message() << sizeof(T) << " bytes, size " << how.block_size << ", type " << descr.type
                                        << ", fill " << descr.fill << ", diagonal " << descr.diag);
        system<T> s(descr, how.block_size, 9, how.block_size);
        // Block 4 of 9 lies in the middle, with rows before and after it. A plain triangle with a
        // non-unit diagonal is left whole, because a missing diagonal block is an error there.
        if (s.takes_blocks() || descr.diag == sparse_unit) s.drop_block(4);
        stored_matrix<T> stored(s.shown, how);
        check(stored.handle, s, "as it came");

        // Sizes 3 and 5 get a hint for storage by rows, 2 and 8 for columns. check then runs both
        // layouts and the three operations, so calls that no hint announced must give right
        // results too.
        const bool row_wise = how.block_size % 2;
        ZELK_SPARSE(set_sv_hint)(stored.handle, sparse_as_is, descr, 100);
        ZELK_SPARSE(set_sm_hint)
        (stored.handle, sparse_transposed, descr, row_wise ? sparse_row_major : sparse_column_major, 3, 1);
        ASSERT_EQ(ZELK_SPARSE(optimize)(stored.handle), sparse_success);
        if (how.format == sparse_bsr) {
          // Shows that the hints were acted upon; otherwise the next check would just repeat the
          // unprepared solves.
          EXPECT_NE(stored.handle->applied.sv, nullptr);
          EXPECT_NE(stored.handle->applied.sm, nullptr);
        }
        check(stored.handle, s, "prepared");

        // An element of a diagonal block, one that the solve takes if there is any.
        const index_t i = 2 * how.block_size, j = i + s.takes_blocks();
        if (descr.diag == sparse_non_unit) {
          // The row 2 * size is even, so the constructor put -4 here, plus an imaginary part for
          // complex types. For block types that is one column beside the diagonal, where the large
          // element lies. Replacing it with -3 keeps the matrix well suited to solving.
          s.set(i, j, number<T>(-3));
          ASSERT_EQ(sparse_api<T>::set_value(stored.handle, i + how.base, j + how.base, number<T>(-3)), sparse_success);
          // Runs without another optimize, so whatever was prepared from the old value must have
          // been renewed or dropped by set_value.
          check(stored.handle, s, "with another value");
        }
        const sparse_matrix_data &m = *stored.handle->data;
        const T *const values = static_cast<const T *>(m.values);
        // Copies from the handle's own array and not from stored, in the order in which entries
        // are kept, with as many values per entry as a block has. It already holds the -3.
        std::vector<T> doubled(values, values + extent(how.format, m) * entry_values(m));
        for (T &x : doubled) x = sum_of(x, x);
        for (dense_matrix<T> *a : {&s.taken, &s.shown}) {
          for (index_t k = 0; k < a->rows; ++k) {
            for (index_t l = 0; l < a->rows; ++l) {
              // The ones that set and drop_block put on the diagonal of taken aren't stored
              // anywhere, so doubling the stored values leaves them as they are.
              const bool stays = a == &s.taken && k == l && same_bits((*a)(k, l), number<T>(1));
              if (!stays) (*a)(k, l) = sum_of((*a)(k, l), (*a)(k, l));
            }
          }
        }
        // A count of 0 without indices replaces the values of the whole matrix, so doubled must be
        // as long as the stored array.
        ASSERT_EQ(sparse_api<T>::update_values(stored.handle, 0, nullptr, nullptr, doubled.data()), sparse_success);
        check(stored.handle, s, "with other values");
        ZELK_SPARSE(set_sv_hint)(stored.handle, sparse_conjugate_transposed, descr, 100);
        ASSERT_EQ(ZELK_SPARSE(optimize)(stored.handle), sparse_success);
        check(stored.handle, s, "prepared again");
      }
    }
  });
  EXPECT_EQ(zelk_core_live_blocks(), blocks);
}

TEST(sparse_blocks_solve, report_what_is_missing) {
  constexpr sparse_descr triangle = {sparse_triangular, sparse_lower, sparse_non_unit};
  system<zelk_complex_double> s(triangle, 2, 9, 1), gap = s;
  // Only gap.shown is used below. With a non-unit triangle, its missing diagonal block leaves
  // nothing to divide by.
  gap.drop_block(4);
  const stored_matrix<zelk_complex_double> whole(s.shown, {.format = sparse_bsr, .block_size = 2}),
      reversed(s.shown, {.format = sparse_bsr, .block_size = 2, .reversed = true}),
      without(gap.shown, {.format = sparse_bsr, .block_size = 2}), rows(s.shown);
  const zelk_complex_double one = {1, 0};
  const std::vector<zelk_complex_double> x = whole_numbers<zelk_complex_double>(3 * 18, 1);
  std::vector<zelk_complex_double> y = x;
  const auto solve = [&](const auto &m, int32_t operation, const sparse_descr &descr, int32_t layout, index_t columns,
                         index_t ld) {
    return ZELK_CORE_SPARSE_TRSM(operation, &one, m.handle, descr, layout, x.data(), columns, ld, y.data(), ld);
  };
  EXPECT_EQ(solve(whole, sparse_as_is, triangle, 100, 3, 18), sparse_invalid_value);
  // The matrix has 2 * 9 = 18 rows, so lines of 17 are too short by columns; by rows, the limit is
  // the 3 columns, which the next call falls below.
  EXPECT_EQ(solve(whole, sparse_as_is, triangle, sparse_column_major, 3, 17), sparse_invalid_value);
  EXPECT_EQ(solve(whole, sparse_as_is, triangle, sparse_row_major, 3, 2), sparse_invalid_value);
  EXPECT_EQ(solve(whole, sparse_as_is, triangle, sparse_row_major, -1, 3), sparse_invalid_value);
  for (const int32_t operation : {sparse_as_is, sparse_conjugate_transposed}) {
    for (const index_t columns : {1, 3})
      EXPECT_EQ(solve(without, operation, triangle, sparse_column_major, columns, 18), sparse_invalid_value);
  }
  // Holds for the missing block too: it must be noticed before the first element of y is written,
  // though rows ahead of it could be solved.
  EXPECT_TRUE(same_bits(y, x));

  for (const auto *m : {&whole, &reversed, &rows}) {
    for (const int32_t type : {sparse_triangular, sparse_block_triangular, sparse_block_diagonal}) {
      if (m == &rows && type != sparse_triangular) continue;
      for (const index_t columns : {1, 3}) {
        const auto call = [&] {
          const sparse_status status =
              solve(*m, sparse_as_is, {type, sparse_lower, sparse_non_unit}, sparse_column_major, columns, 18);
          // A call that fails must leave y as it was, and one that succeeds must change it. y is
          // put back afterwards, so each try starts alike.
          EXPECT_EQ(bool(same_bits(y, x)), status != sparse_success);
          y = x;
          return status;
        };
        with_refused_allocations(call, [] {});
      }
    }
  }
}

// Rows that need one far away: threads share them, also where copies aren't welcome.
TEST(sparse_blocks_solve, do_not_depend_on_threads) {
  constexpr index_t rows = 8400, distance = 4200, n = 2 * rows, columns = 3;
  std::vector<index_t> starts = {0}, indices;
  for (index_t i = 0; i < rows; ++i) {
    // Rows below 4200 have the columns i and i + 4200, the others i - 4200 and i. A lower solve
    // therefore falls into two halves: rows 0 to 4199 need no other row, and each later one needs
    // a single row of the first half.
    for (const index_t column : {i - distance, i, i + distance}) {
      if (column >= 0 && column < rows) indices.push_back(column);
    }
    starts.push_back(indices.size());
  }
  std::vector<double> values = rough_numbers<double>(4 * indices.size(), 3), x = rough_numbers<double>(columns * n, 4);
  const double one = 1;
  for (const int32_t memory_hint : {sparse_copy_arrays, sparse_keep_arrays}) {
    sparse_handle *handle = nullptr;
    ASSERT_EQ(ZELK_SPARSE(d_create_bsr)(&handle, 0, sparse_row_major, rows, rows, 2, starts.data(), &starts[1],
                                        indices.data(), values.data()),
              sparse_success);
    ZELK_SPARSE(set_memory_hint)(handle, memory_hint);
    std::vector<double> alone(n), all(columns * n);
    for (const sparse_descr &descr : types_of(sparse_bsr)) {
      ZELK_SPARSE(set_sv_hint)(handle, sparse_as_is, descr, 100);
      ASSERT_EQ(ZELK_SPARSE(optimize)(handle), sparse_success);
      // One thread has to come first, because its results are what the others are compared with.
      for (const int threads : {1, 2, 8}) {
        zelk_core_set_threads(threads);
        std::vector<double> y(n), several(columns * n);
        EXPECT_EQ(ZELK_CORE_SPARSE_TRSV(sparse_as_is, &one, handle, descr, x.data(), y.data()), sparse_success);
        EXPECT_EQ(ZELK_CORE_SPARSE_TRSM(sparse_as_is, &one, handle, descr, sparse_row_major, x.data(), columns, columns,
                                        several.data(), columns),
                  sparse_success);
        if (threads == 1) alone = y, all = several;
        // Bits must agree, since a row adds up the same products in the same order whichever
        // thread takes it.
        EXPECT_TRUE(same_bits(y, alone)) << threads;
        EXPECT_TRUE(same_bits(several, all)) << threads;
      }
    }
    EXPECT_TRUE(handle->data->opt->solve->lower.order && handle->data->opt->solve->upper.order);
    // Keeps the 8 threads of the last round from carrying over to the solves below and to other
    // tests.
    zelk_core_set_threads(0);

    // A matrix that stays with the caller has the values that he writes.
    const auto solve = [&] {
      std::vector<double> y(n);
      const sparse_descr descr = {sparse_triangular, sparse_lower, sparse_non_unit};
      EXPECT_EQ(ZELK_CORE_SPARSE_TRSV(sparse_as_is, &one, handle, descr, x.data(), y.data()), sparse_success);
      return y;
    };
    std::vector<double> want = solve();
    for (double &value : values) value *= 2;
    if (memory_hint == sparse_keep_arrays) {
      // Doubling the matrix halves the solution, and powers of two change no rounding, so even the
      // bits can be foretold. With sparse_copy_arrays the handle solves from its own copy, and the
      // old solution stands.
      for (double &element : want) element /= 2;
    }
    EXPECT_TRUE(same_bits(solve(), want));
    ZELK_SPARSE(destroy)(handle);
  }
}

// So many rows that their products with sizes need more than 32 bits.
TEST(sparse_blocks_solve, take_large_matrices) {
  constexpr index_t rows = 300000, area = 9;
  std::vector<index_t> starts(rows + 1), columns(rows);
  std::vector<float> values(rows * area), x(3 * rows, 2), y(3 * rows);
  for (index_t i = 0; i < rows; ++i) {
    starts[i + 1] = i + 1;
    columns[i] = i;
    // Places 0, 4 and 8 are the diagonal of a block of 3 by 3, so the matrix is twice the identity
    // and sides of 2 give exactly 1 for either fill.
    for (int k = 0; k < 3; ++k) values[i * area + 4 * k] = 2;
  }
  sparse_handle *handle = nullptr;
  ASSERT_EQ(ZELK_SPARSE(s_create_bsr)(&handle, 0, sparse_row_major, rows, rows, 3, starts.data(), &starts[1],
                                      columns.data(), values.data()),
            sparse_success);
  const float one = 1;
  for (const int32_t fill : {sparse_lower, sparse_upper}) {
    const sparse_descr descr = {sparse_triangular, fill, sparse_non_unit};
    EXPECT_EQ(ZELK_CORE_SPARSE_TRSV(sparse_as_is, &one, handle, descr, x.data(), y.data()), sparse_success);
    EXPECT_EQ(y, std::vector<float>(3 * rows, 1));
  }
  ZELK_SPARSE(destroy)(handle);
}

// Right-hand sides of -0 end as +0 where the products that leave them are zero.
TEST(sparse_blocks_solve, tell_zeros_apart) {
  const auto check = [](index_t size, auto factor, auto first, auto want) {
    using T = decltype(factor);
    dense_matrix<T> a(3 * size, 3 * size);
    for (index_t i = 1; i < a.rows; ++i) {
      // Real solutions are zero throughout, so the whole triangle can be filled. The complex ones
      // are -2 after the first, and further columns would add to the sums; column 0 alone gives
      // each row one product.
      for (index_t j = 0; j < (is_complex<T> ? 1 : i); ++j) a(i, j) = factor;
    }
    const stored_matrix<T> stored(a, {.format = sparse_bsr, .block_size = size});
    const T one = number<T>(1);
    std::vector<T> x(a.rows, negated(T{})), y(a.rows);
    x[0] = first;
    EXPECT_EQ(ZELK_CORE_SPARSE_TRSV(sparse_as_is, &one, stored.handle, {sparse_triangular, sparse_lower, sparse_unit},
                                    x.data(), y.data()),
              sparse_success);
    EXPECT_TRUE(same_bits(std::vector<T>(y.begin() + 1, y.end()), std::vector<T>(a.rows - 1, want))) << size;
  };
  // Taking -1 * 0 = -0 away from -0 gives -0 + 0 = +0. Skipping the product because its factor is
  // zero would leave -0.
  for (const index_t size : {2, 3, 4, 5}) check(size, -1.0, 0.0, 0.0);
  // (1 - i) * (1 + i) is 2, with an imaginary part of 1 - 1 = +0. It must reach the sum as +0 and
  // not negated, as -0 + -0 would stay -0.
  check(5, zelk_complex_double{1, -1}, zelk_complex_double{1, 1}, zelk_complex_double{-2, 0});
  check(5, zelk_complex_float{1, -1}, zelk_complex_float{1, 1}, zelk_complex_float{-2, 0});
}

// Of several diagonal blocks the last one counts, prepared or not.
TEST(sparse_blocks_solve, take_the_last_diagonal_block) {
  std::vector<index_t> starts = {0, 2, 5}, columns = {0, 0, 1, 0, 1};
  // Row 0 has two blocks in column 0, and row 1 has two in column 1 around the identity in column
  // 0. With the last ones, the diagonal is 2, 4, 4, 2, and the blocks of nines are singular.
  std::vector<double> values = {9, 9, 9, 9, /**/ 2, 0, 0, 4, /**/ 9, 9, 9, 9, /**/ 1, 0, 0, 1, /**/ 4, 0, 0, 2};
  sparse_handle *handle = nullptr;
  ASSERT_EQ(ZELK_SPARSE(d_create_bsr)(&handle, 0, sparse_row_major, 2, 2, 2, starts.data(), &starts[1], columns.data(),
                                      values.data()),
            sparse_success);
  const double one = 1;
  const std::vector<double> solution = {1, 2, 3, 4};
  for (const bool prepared : {false, true}) {
    for (const int32_t type : {sparse_triangular, sparse_block_triangular}) {
      const sparse_descr descr = {type, sparse_lower, sparse_non_unit};
      if (prepared) ZELK_SPARSE(set_sv_hint)(handle, sparse_as_is, descr, 100);
      if (prepared) ZELK_SPARSE(optimize)(handle);
      // From the solution 1, 2, 3, 4: 2 * 1 = 2, 4 * 2 = 8, 1 + 4 * 3 = 13 and 2 + 2 * 4 = 10.
      // Divisions by 2 and 4 are exact, so equality can be asked for.
      std::vector<double> x = {2, 8, 13, 10}, two = {2, 8, 13, 10, 2, 8, 13, 10};
      EXPECT_EQ(ZELK_CORE_SPARSE_TRSV(sparse_as_is, &one, handle, descr, x.data(), x.data()), sparse_success);
      EXPECT_EQ(x, solution);
      EXPECT_EQ(ZELK_CORE_SPARSE_TRSM(sparse_as_is, &one, handle, descr, sparse_column_major, two.data(), 2, 4,
                                      two.data(), 4),
                sparse_success);
      EXPECT_EQ(std::vector<double>(two.begin() + 4, two.end()), solution);
    }
  }
  ZELK_SPARSE(destroy)(handle);
}

} // namespace zelk::test::ZELK_WIDTH
