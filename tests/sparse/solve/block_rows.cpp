// Kernels for single block rows: triangles to the last bit, factored blocks by their solutions.
#include "rounding/orders.h"
#include "sparse/solve/blocks.h"
#include "storage/diagonal_inverse.h"
#include "tests/sparse/matrices.h"
#include "tests/support/sums.h"

namespace zelk::test::ZELK_WIDTH {
namespace {

// ---- a number at a time ----

template <class T> T less_product(T sum, T a, T x) {
  // The real part is fused onto the sum twice. The imaginary part is formed first and then
  // subtracted, so it rounds differently, and the two must not be written alike.
  if constexpr (is_complex<T>)
    return {std::fma(-x.re, a.re, std::fma(x.im, a.im, sum.re)), sum.im - std::fma(x.im, a.re, a.im * x.re)};
  else
    return std::fma(-a, x, sum);
}

// Blocks of 2, 3 and 4 sum up each row first.
template <class T> void subtract(const std::vector<T> &block, index_t size, const T *x, T *y) {
  for (index_t i = 0; i < size; ++i) {
    T sum{};
    for (index_t j = 0; j < size; ++j) {
      const T a = block[i * size + j], v = x[j];
      // Size 3 sums three products from zero and changes y once; size 5 changes y five times a
      // row. The last bits depend on which it is.
      if (size < 2 || size > 4)
        y[i] = less_product(y[i], a, v);
      else if constexpr (is_complex<T>)
        sum = {std::fma(-v.im, a.im, std::fma(v.re, a.re, sum.re)), std::fma(v.im, a.re, std::fma(v.re, a.im, sum.im))};
      else
        sum = std::fma(a, v, sum);
    }
    if (size >= 2 && size <= 4) y[i] = sum_of(y[i], negated(sum));
  }
}

// Solves with the diagonal block in place, where y holds the right side at first. The block is by
// rows here whatever the kernel gets; column_major just selects the order in which the kernel
// would add up.
template <class T>
void solve_triangle(const std::vector<T> &block, index_t size, bool lower, bool column_major, bool unit, T *y) {
  // Lower triangles, and upper ones without wide indices, take one product after the other. Upper
  // ones with wide indices add up in lanes, by type and layout.
  row_sum order = rounded_one_by_one;
  if (wide_index && !lower && is_complex<T>)
    order = sizeof(T) == 8 && !column_major ? folded_by_8 : folded_by_4;
  else if (wide_index && !lower && sizeof(T) == 4)
    order = column_major ? folded_by_8 : quarters_32_4;
  else if (wide_index && !lower)
    order = column_major ? folded_pairs : quarters_16_4;
  for (index_t k = 0; k < size; ++k) {
    // Goes down for lower and up for upper, so that the elements used are already solved. Size 5,
    // upper and k = 1 give row 3, whose one product is with column 4.
    const index_t i = lower ? k : size - 1 - k, first = lower ? 0 : i + 1;
    // add_up() asks for product j of the row, counted from the first one used, and says whether it
    // is rounded by itself. Complex products are formed whole and subtracted in either case.
    const auto take_away = [&](T &sum, int64_t j, bool rounded) {
      const T a = block[i * size + first + j], x = y[first + j];
      if constexpr (is_complex<T>)
        sum = {sum.re - std::fma(-a.im, x.im, a.re * x.re), sum.im - std::fma(a.re, x.im, a.im * x.re)};
      else
        sum = rounded ? sum - a * x : std::fma(-a, x, sum);
    };
    y[i] = add_up<T>(order, lower ? i : size - 1 - i, take_away, y[i]);
    // Multiplies by the inverse as the kernels do with their stored ones; a division would round
    // differently.
    if (!unit) y[i] = half_fused_product(diagonal_inverse(block[i * size + i]), y[i]);
  }
}

// ---- the kernels' data ----

// One row of blocks, 3 left of the diagonal one and 3 right of it, with room for what belongs to other rows.
template <class T> struct block_row {
  // Block row 4 of 9, with blocks in columns 0, 1 and 3, the diagonal one as blocks[3], and 5, 6
  // and 8. Columns 2 and 7 have none.
  static constexpr index_t i = 4, rows = 9;
  index_t size;
  bool column_major;
  std::vector<std::vector<T>> blocks; // by rows
  std::vector<index_t> columns;
  T alpha = rough_numbers<T>(1, 5)[0];
  std::vector<T> x, y;

  block_row(index_t size, bool column_major)
      : size(size), column_major(column_major), x(nans<T>(rows * size)), y(nans<T>(rows * size)) {
    for (index_t column : {0, 1, 3, 4, 5, 6, 8}) {
      blocks.push_back(rough_numbers<T>(size * size, 20 + column));
      columns.push_back(column);
    }
    const std::vector<T> numbers = rough_numbers<T>(2 * rows * size, 9);
    for (index_t k = 0; k < rows * size; ++k) {
      // Only the row's own part of x has numbers, and only the others' part of y. A kernel that
      // reads the wrong vector or the unsolved part gets NaNs.
      if (k / size == i)
        x[k] = numbers[k];
      else
        y[k] = numbers[rows * size + k];
    }
  }

  std::vector<T> values() const {
    std::vector<T> all = nans<T>(size * size); // another row's block
    for (const std::vector<T> &block : blocks) {
      // By columns, each block is transposed on the way: for size 3, k = 1 takes element 3, the
      // one in row 1 and column 0.
      for (index_t k = 0; k < size * size; ++k) all.push_back(block[column_major ? k % size * size + k / size : k]);
    }
    return all;
  }

  // The row's solution through a kernel. The diagonal's arrays begin with block row i.
  std::vector<T> solve(bool lower, bool unit, index_t base, sparse_diag_data diag, int32_t type, bool lu_trans) const {
    // Entry 0 belongs to the block of another row. What the kernel shouldn't look up stays -1.
    std::vector<index_t> indices = {0}, bounds(rows, -1), order(rows, -1), positions(rows, -1);
    for (index_t column : columns) indices.push_back(column + base);
    // The diagonal block's position: 1 for the foreign block and 3 for those on the left, without
    // the base.
    positions[i] = 1 + std::count_if(columns.begin(), columns.end(), [](index_t column) { return column < i; });
    // The bound is where a lower row starts but where an upper one ends, and it includes the base.
    bounds[i] = (lower ? 1 : index_t(indices.size())) + base;
    // The kernels are called with 2, which isn't the row but its place in the order.
    order[2] = i;
    // The caller's arrays hold one block's data. Moving the pointers back makes block row i find
    // it at their beginning. diag is a copy, so the caller's pointers stay.
    diag.inverse = static_cast<T *>(diag.inverse) - i * size;
    diag.factors = static_cast<T *>(diag.factors) - i * size * size;
    diag.pivots -= i * size;
    sparse_matrix_side side = {};
    side.diag = &diag;
    const guarded<T> values_array(values()), x_array(x);
    const guarded<index_t> columns_array(indices), bounds_array(bounds), order_array(order), positions_array(positions);
    guarded<T> solution(y);
    using kernels = block_solve_kernels<T>;
    EXPECT_EQ((lower ? kernels::lower_row : kernels::upper_row)(
                  unit, 2, size, column_major, alpha, values_array, columns_array, bounds_array, order_array,
                  positions_array, x_array, solution, base, &side, type, lu_trans),
              0);
    // Returns the other rows, too, so that comparisons notice when a kernel writes to them.
    return solution.values();
  }

  // The same a number at a time, without the diagonal block.
  std::vector<T> reduced(bool lower) const {
    std::vector<T> want = y;
    for (index_t k = 0; k < size; ++k) want[i * size + k] = half_fused_product(alpha, x[i * size + k]);
    for (size_t p = 0; p < blocks.size(); ++p) {
      // Reads solved elements from y and changes only the row's own part of want. Lower takes
      // columns 0, 1 and 3, upper 5, 6 and 8.
      if (lower ? columns[p] < i : columns[p] > i) subtract(blocks[p], size, &y[columns[p] * size], &want[i * size]);
    }
    return want;
  }
};

} // namespace

TEST(sparse_block_rows, round_triangles_as_told) {
  for_each_type([]<class T>(T) {
    // Sizes on both sides of 2 and 4, where subtract() changes its way, and larger ones that fill
    // the lanes of the upper sums.
    for (index_t size : {1, 2, 3, 4, 5, 7, 8, 11, 21, 38}) {
      for (int choice = 0; choice < 8; ++choice) {
        const bool column_major = choice & 1, lower = choice & 2, unit = choice & 4;
        SCOPED_TRACE(testing::Message() << sizeof(T) << " bytes, size " << size << (column_major ? " by columns" : "")
                                        << (lower ? " lower" : " upper") << (unit ? " unit" : ""));
        block_row<T> row(size, column_major);
        // A reference: the changes below end up in the values that the kernel gets.
        std::vector<T> &diagonal = row.blocks[3], inverse;
        for (index_t k = 0; k < size; ++k) {
          for (index_t j = 0; j < size; ++j) {
            T &element = diagonal[k * size + j];
            // NaN goes to the other triangle and, with unit, to the diagonal, so a kernel that
            // reads either of them fails.
            if (j == k ? unit : (j < k) != lower)
              element = nans<T>(1)[0];
            else // solutions don't grow
              element = j == k ? sum_of(element, number<T>(2)) : product_of(element, number<T>(0.125));
          }
          inverse.push_back(diagonal_inverse(diagonal[k * size + k]));
        }
        const guarded<T> inverse_array(inverse);
        sparse_diag_data diag = {};
        diag.inverse = const_cast<T *>(inverse_array.data());
        // First the blocks beside the diagonal, then the triangle in place. Both steps must round
        // like the kernel for the bits to agree.
        std::vector<T> want = row.reduced(lower);
        solve_triangle(diagonal, size, lower, column_major, unit, &want[row.i * size]);
        // Looks at the element solved last, which depends on the others of the row.
        EXPECT_LT(distance(want[row.i * size + (lower ? size - 1 : 0)], T{}), 1e3);
        EXPECT_TRUE(same_bits(row.solve(lower, unit, choice % 2, diag, sparse_triangular, false), want));
      }
    }
  });
}

// Every way to say which factors there are. The diagonal block isn't symmetric.
TEST(sparse_block_rows, solve_with_factors) {
  for_each_type([]<class T>(T) {
    using kernels = block_solve_kernels<T>;
    const double allowed = sizeof(real_of<T>) == 4 ? 1e-4 : 1e-12;
    const auto near = [=](const T &a, const T &b) { return distance(a, b) < allowed; };
    for (const int64_t size : {1, 2, 3, 5, 8}) {
      block_row<T> row(size, false);
      dense_matrix<T> d(size, size);
      d.elements = row.blocks[3];
      // Large elements just right of the diagonal, and in the last row's first column, force rows
      // to be swapped. Without swaps, wrongly used pivots could go unnoticed.
      for (index_t k = 0; k < size; ++k) d(k, (k + 1) % size) = number<T>(size + 2, 1); // not where pivots begin
      row.blocks[3] = d.elements;

      for (const bool of_transposed : {false, true}) {
        // Factors are computed by columns. Elements by rows, read that way, are the transpose, so
        // transposing first gives the factors of D itself.
        std::vector<T> factors = apply(of_transposed ? sparse_as_is : sparse_transposed, d).elements; // by columns
        std::vector<int64_t> pivots(size);
        int64_t info = 0;
        // Replaces the block's elements with the factors.
        kernels::factor(&size, &size, factors.data(), &size, pivots.data(), &info);
        sparse_diag_data diag = {};
        diag.factors = factors.data();
        diag.pivots = pivots.data();
        sparse_matrix_side side = {};
        side.diag = &diag;

        // op(D)·solution, where op makes up for the factors.
        const index_t columns = 3;
        dense_matrix<T> solution(size, columns);
        // The solution is chosen first and the right side computed from it, so no second solver is
        // needed.
        solution.elements = whole_numbers<T>(size * columns, 4);
        const T two = number<T>(2), half = number<T>(0.5);
        for (int32_t operation : {sparse_as_is, sparse_transposed, sparse_conjugate_transposed}) {
          // Relies on the three operations having consecutive values in this order.
          const char op = "NTC"[operation - sparse_as_is];
          const dense_matrix<T> right_side =
              apply(operation, of_transposed ? apply(sparse_transposed, d) : d) * solution;
          std::vector<T> x;
          // Half the right side goes in and alpha = 2 makes up for it, both exact. A kernel that
          // ignores alpha gives half the solution.
          for (index_t k = 0; k < size; ++k) x.push_back(product_of(half, right_side(k, 0)));
          const guarded<T> x_array(x);
          guarded<T> y(size);
          EXPECT_EQ(kernels::diagonal(op, 0, size, two, nullptr, x_array, y, &side), 0);
          for (index_t k = 0; k < size; ++k) EXPECT_TRUE(near(y[k], solution(k, 0))) << op << size;
          if (operation != sparse_as_is) continue;

          // Two block rows, of which the second one is solved.
          diag.factors = factors.data() - size * size;
          diag.pivots = pivots.data() - size;
          for (const int32_t layout : {sparse_row_major, sparse_column_major}) {
            const bool by_rows = layout == sparse_row_major;
            // For size 2, k = 0 and c = 1 this is 2 · 3 + 1 = 7 by rows and 4 + 2 = 6 by columns.
            const auto at = [&](index_t k, index_t c) {
              return by_rows ? (size + k) * columns + c : c * 2 * size + size + k;
            };
            guarded<T> sides(nans<T>(2 * size * columns)), solved(nans<T>(2 * size * columns), 1);
            for (index_t k = 0; k < size; ++k) {
              for (index_t c = 0; c < columns; ++c) sides[at(k, c)] = product_of(half, right_side(k, c));
            }
            EXPECT_EQ(kernels::diagonal_columns(1, 2, size, layout, columns, two, sides, solved, &side), 0);
            const std::vector<T> got = solved.values();
            int kept = 0;
            for (const T &element : got) kept += same_bits(element, nans<T>(1)[0]);
            // Just the first block row may still be NaN: one more would be an element left
            // unsolved, one less a write to the wrong row.
            EXPECT_EQ(kept, size * columns);
            for (index_t k = 0; k < size; ++k) {
              for (index_t c = 0; c < columns; ++c) EXPECT_TRUE(near(got[at(k, c)], solution(k, c))) << by_rows;
            }
          }
          // The next operation solves a single block again and needs the pointers at its
          // beginning.
          diag.factors = factors.data();
          diag.pivots = pivots.data();
        }

        // A row of a block triangle. Factors are of the block as it lies, or with lu_trans of its transpose.
        for (const bool column_major : {false, true}) {
          row.column_major = column_major;
          for (const bool lower : {false, true}) {
            std::vector<T> want = row.reduced(lower);
            // A block of D by rows is the transpose when read by columns. Factors of D then belong
            // to the transpose of what lies there, and lu_trans is true; by columns they fit as
            // they are.
            const bool lu_trans = column_major == of_transposed;
            // With unit the diagonal block plays no part, so the result is exact to the bit.
            EXPECT_TRUE(same_bits(row.solve(lower, true, 1, diag, sparse_block_triangular, lu_trans), want));
            const std::vector<T> got = row.solve(lower, false, 0, diag, sparse_block_triangular, lu_trans);
            dense_matrix<T> part(size, 1);
            std::copy_n(&got[row.i * size], size, part.elements.data());
            // Factored solutions aren't compared by bits: multiplying by D must lead back to the
            // reduced right side.
            part = d * part;
            for (index_t k = 0; k < size; ++k)
              EXPECT_TRUE(near(part(k, 0), want[row.i * size + k])) << size << column_major << of_transposed;
          }
        }

        // The last row without its diagonal block: nothing lies where that would be.
        block_row<T> last(size, false);
        // Keeps the blocks on the left. The diagonal's position is then 4, which is also the end
        // of the row, and an upper solution is alpha · x with nothing subtracted.
        last.blocks.resize(3);
        last.columns.resize(3);
        EXPECT_TRUE(same_bits(last.solve(false, true, 0, diag, sparse_block_triangular, false), last.reduced(false)));
      }
    }
  });
}

} // namespace zelk::test::ZELK_WIDTH
