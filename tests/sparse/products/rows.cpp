// The row kernels of sparse products, against plain models of their order and rounding.
#include <cmath>
#include <map>

#include "sparse/kernels.h"
#include "tests/sparse/matrices.h"

namespace zelk::test::ZELK_WIDTH {

// Runs the row kernels on small matrices and compares their output bit by bit with slow models
// that do the same operations in the same order. For sparse results, row_of reads a row of A,
// add_rows multiplies it out through another matrix into a model_row, and expected_result strings
// the rows together. The kernels then count the rows, fill them at the expected pointers, and get
// their work arrays handed on from one range of rows to the next. For dense results, add_entry
// models the rounding of a single entry. Real products are fused into the sum here, complex ones
// only in part.
template <class T> static T fused(T a, T b, T sum) {
  if constexpr (is_complex<T>)
    return sum_of(sum, half_fused_product(a, b));
  else
    return std::fma(a, b, sum);
}

// A matrix as the kernels take it, in arrays that end at an unreadable page. The values lie at an odd address.
template <class T> struct csr_arrays {
  index_t base;
  guarded<index_t> starts, ends, cols;
  guarded<T> values;
  // The stored matrix has one start more than it has rows. The last one is dropped, since the
  // kernels take the ends in an array of their own.
  csr_arrays(const stored_matrix<T> &m)
      : base(m.how.base), starts(std::vector<index_t>(m.starts.begin(), m.starts.end() - 1)), ends(m.ends),
        cols(m.indices), values(m.values, 1) {}
  // Takes a position that counts from zero, and goes through anywhere because the values aren't
  // aligned.
  T value(index_t p) const { return anywhere(values.data())[p]; }
};
// Expands to five arguments in the order in which the kernels take a matrix. It names m five
// times, so m should be a plain variable.
#define GROUP(m) (m).base, (m).values, (m).cols, (m).starts, (m).ends

// Replaces the nonzero values and keeps the pattern, so that rounding shows in the results while
// zeros remain unstored.
template <class T> static dense_matrix<T> rough(dense_matrix<T> a, uint64_t seed) {
  const auto values = rough_numbers<T>(a.elements.size(), seed);
  for (size_t i = 0; i < values.size(); ++i) {
    if (!same_bits(a.elements[i], T{})) a.elements[i] = values[i];
  }
  return a;
}

// One row of a result: its entries in the order in which products first reach their column.
template <class T> struct model_row {
  std::vector<index_t> cols;
  std::vector<T> values;
  // Leads from a column to its place in cols and values.
  std::map<index_t, size_t> slots;
  // Counts each product, also one that falls on a column that is already there, so it can exceed
  // the number of entries.
  int64_t products = 0;

  template <class Sum> void add_product(index_t col, T a, T b, T start, const Sum &sum) {
    ++products;
    // The insertion does nothing if the column is known. Products for columns 5, 2 and 5 give 5
    // place 0 and 2 place 1, and the third is added at place 0: two entries, three products.
    const auto [slot, is_new] = slots.insert({col, cols.size()});
    if (is_new) {
      cols.push_back(col);
      values.push_back(start);
    }
    // The reference is taken after the push, which may move the values.
    T &to = values[slot->second];
    // The first product is stored, not added to zero, since 0 + -0 would lose the sign that the
    // bitwise comparison sees.
    to = is_new && same_bits(start, T{}) ? half_fused_product(a, b) : sum(a, b, to);
  }
};

// row += row i of A times B, from column `first` on.
template <class T, class Sum> static void add_rows(const std::vector<index_t> &cols, const std::vector<T> &values,
                                                   const csr_arrays<T> &b, index_t first, model_row<T> &row,
                                                   const Sum &sum) {
  for (size_t p = 0; p < cols.size(); ++p) {
    for (index_t q = b.starts[cols[p]] - b.base; q < b.ends[cols[p]] - b.base; ++q) {
      // Columns before the first one are neither stored nor counted as products.
      if (b.cols[q] - b.base >= first) row.add_product(b.cols[q] - b.base, values[p], b.value(q), T{}, sum);
    }
  }
}

// Gives the columns from zero and in their stored order. It fills the lists directly and leaves
// the slots empty, so the row serves as a left factor and not as a sum to add to.
template <class T> static model_row<T> row_of(const csr_arrays<T> &a, index_t i) {
  model_row<T> row;
  for (index_t p = a.starts[i] - a.base; p < a.ends[i] - a.base; ++p) {
    row.cols.push_back(a.cols[p] - a.base);
    row.values.push_back(a.value(p));
  }
  return row;
}

// The columns and values of all rows, with what the counting kernel says of them.
template <class T> struct expected_result {
  // The counts and products begin with a zero, so the numbers of row i stand at i + 1. They aren't
  // summed up: rows of 2 and 3 entries give counts 0, 2, 3, and with base 1 the pointers 1, 3 and,
  // once the caller has appended the end, 6.
  std::vector<index_t> counts = {0}, pointers, cols;
  std::vector<int64_t> products = {0};
  std::vector<T> values;
  void add(const model_row<T> &row, index_t base) {
    counts.push_back(row.cols.size());
    products.push_back(row.products);
    // The pointer has to be noted before the row's columns are appended, as it is the row's start.
    pointers.push_back(cols.size() + base);
    for (index_t col : row.cols) cols.push_back(col + base);
    values.insert(values.end(), row.values.begin(), row.values.end());
  }
};

// Together these cover 13 rows. The empty range in between must change neither the result nor the
// work arrays.
static const std::pair<index_t, index_t> two_ranges[] = {{0, 5}, {5, 5}, {5, 13}};

TEST(sparse_rows, of_a_product) {
  for_each_type([](auto element) {
    using T = decltype(element);
    using kernels = row_kernels<T>;
    for (int32_t b_base : {0, 1}) {
      const stored_matrix<T> stored_a(rough(sparse_numbers<T>(13, 20, 40), 41), {.reversed = true});
      const stored_matrix<T> stored_b(rough(sparse_numbers<T>(20, 17, 42), 43), {.base = b_base, .three_array = false});
      const csr_arrays<T> a(stored_a), b(stored_b);
      const index_t c_base = 1 - b_base;
      for (bool branch_free : {false, true}) {
        expected_result<T> want;
        for (index_t i = 0; i < 13; ++i) {
          const model_row<T> left = row_of(a, i);
          model_row<T> row;
          add_rows(left.cols, left.values, b, 0, row, [&](T x, T y, T sum) {
            // The flag changes the rounding for real types: the product is either fused into the
            // sum or rounded first and then added.
            return branch_free ? fused(x, y, sum) : sum_of(sum, half_fused_product(x, y));
          });
          want.add(row, c_base);
        }
        want.pointers.push_back(want.cols.size() + c_base);

        // The marker needs no care between the calls.
        guarded<index_t> marker(std::vector<index_t>(17, -1)), counts(std::vector<index_t>(14, 0));
        const guarded<index_t> pointers(want.pointers);
        const index_t nnz = want.cols.size();
        guarded<index_t> cols(nnz), pattern(nnz);
        guarded<T> values(nnz), values_alone(nnz);
        // Moving the pointers back by the base lets the one-based starts and columns of B serve as
        // indices without a correction in the kernel.
        const index_t *b_cols = b.cols.data() - b_base;
        const T *b_values = b.values.data() - b_base;
        for (auto [begin, end] : two_ranges)
          kernels::count_spmm(begin, end, marker - b_base, a.starts, a.ends, nullptr, a.cols, b.starts, b.ends, b_cols,
                              counts);
        EXPECT_EQ(counts.values(), want.counts);
        // Runs one kernel over all ranges, and checks after each that the marker is back at -1 for
        // the next.
        const auto fill = [&](auto *kernel, index_t *to_cols, T *to_values) {
          for (auto [begin, end] : two_ranges)
            kernel(0, branch_free, begin, end, marker - b_base, a.starts, a.ends, a.values, a.cols, b.starts, b.ends,
                   b_cols, b_values, b_base, c_base, pointers, to_values, to_cols);
          EXPECT_EQ(marker.values(), std::vector<index_t>(17, -1));
        };
        fill(kernels::spmm, cols - c_base, values - c_base);
        fill(kernels::spmm_pattern, pattern - c_base, nullptr);
        // This kernel reads the columns that the call before it wrote, so the order of these two
        // matters.
        fill(kernels::spmm_values, pattern - c_base, values_alone - c_base);
        EXPECT_EQ(cols.values(), want.cols);
        EXPECT_EQ(pattern.values(), want.cols);
        EXPECT_TRUE(same_bits(values.values(), want.values));
        EXPECT_TRUE(same_bits(values_alone.values(), want.values));
      }
    }
  });
}

TEST(sparse_rows, of_products_with_a_transpose) {
  for_each_type([](auto element) {
    using T = decltype(element);
    using kernels = row_kernels<T>;
    const auto sum = [](T x, T y, T to) { return sum_of(to, half_fused_product(x, y)); };
    const auto dense_a = rough(sparse_numbers<T>(13, 20, 44), 45);
    const stored_matrix<T> stored_a(dense_a, {.base = 1, .reversed = true});
    const stored_matrix<T> stored_b(rough(sparse_numbers<T>(20, 20, 46), 47), {.three_array = false});
    const stored_matrix<T> stored_r(apply(sparse_transposed, dense_a));
    const csr_arrays<T> a(stored_a), b(stored_b), r(stored_r);
    // First A times R, where R is the transpose of A, then A times B times R.
    for (bool with_middle : {false, true}) {
      const index_t c_base = with_middle;
      expected_result<T> want;
      for (index_t i = 0; i < 13; ++i) {
        model_row<T> left = row_of(a, i), row;
        if (with_middle) {
          model_row<T> middle;
          add_rows(left.cols, left.values, b, 0, middle, sum);
          // The row of A times B, with its columns in the order they were reached, becomes the
          // left factor of the second step. The products of the first step stay in the count.
          left = middle;
          row.products = middle.products;
        }
        // Only columns from i on are kept, which gives the upper triangle.
        add_rows(left.cols, left.values, r, i, row, sum);
        want.add(row, c_base);
      }
      want.pointers.push_back(want.cols.size() + c_base);

      guarded<index_t> marker(std::vector<index_t>(20, -1)), skip(std::vector<index_t>(20, 0)), mid_cols(20),
          counts(std::vector<index_t>(14, 0));
      guarded<T> mid_values(20);
      guarded<int64_t> products(std::vector<int64_t>(14, 0));
      const guarded<index_t> pointers(want.pointers);
      guarded<index_t> cols(want.cols.size()), pattern(want.cols.size());
      guarded<T> values(want.values.size()), values_alone(want.values.size());
      for (auto [begin, end] : two_ranges) {
        if (with_middle)
          kernels::count_sypr(marker, mid_cols, skip, begin, end, GROUP(a), GROUP(b), GROUP(r), counts, products);
        else
          kernels::count_syrk(marker, skip, begin, end, GROUP(a), GROUP(r), counts, products);
      }
      EXPECT_EQ(counts.values(), want.counts);
      EXPECT_EQ(products.values(), want.products);

      // Filling wants the marker at -2 where counting began at -1, and the skip array at zero.
      // Neither is reset between the ranges of one pass, since the kernels carry them along.
      const auto restart = [&] {
        std::fill_n(marker.data(), 20, -2);
        std::fill_n(skip.data(), 20, 0);
      };
      restart();
      for (auto [begin, end] : two_ranges) {
        if (with_middle)
          kernels::sypr(marker, mid_cols, mid_values, skip, begin, end, 0, GROUP(a), GROUP(b), GROUP(r), c_base, values,
                        cols, pointers);
        else
          kernels::syrk(marker, skip, begin, end, GROUP(a), GROUP(r), c_base, values, cols, pointers);
      }
      EXPECT_EQ(marker.values(), std::vector<index_t>(20, -2));
      EXPECT_EQ(cols.values(), want.cols);
      EXPECT_TRUE(same_bits(values.values(), want.values));
      if (!with_middle) continue;
      restart();
      kernels::sypr_pattern(marker, mid_cols, nullptr, skip, 0, 13, 0, GROUP(a), GROUP(b), GROUP(r), c_base, nullptr,
                            pattern, pointers);
      // The pattern pass has moved through all rows, so the work arrays start over before the
      // values go into its columns.
      restart();
      kernels::sypr_values(marker, mid_cols, mid_values, skip, 0, 13, 0, GROUP(a), GROUP(b), GROUP(r), c_base,
                           values_alone, pattern, pointers);
      EXPECT_EQ(pattern.values(), want.cols);
      EXPECT_TRUE(same_bits(values_alone.values(), want.values));
    }
  });
}

// How a kernel for dense rows rounds: the entries of a row of B that come in whole groups fuse both products of an
// imaginary part into the sum; for the others one of the two products is rounded.
template <class T> static T add_entry(T s, T b, T sum, bool in_group, bool crossed) {
  if constexpr (is_complex<T>) {
    const auto re = sum.re + std::fma(s.re, b.re, -(s.im * b.im));
    if (in_group) return {re, std::fma(s.re, b.im, std::fma(s.im, b.re, sum.im))};
    // One of the two products is rounded before the other is fused with it, and the flag says
    // which.
    return {re, sum.im + (crossed ? std::fma(s.im, b.re, s.re * b.im) : std::fma(s.re, b.im, s.im * b.re))};
  } else {
    return std::fma(s, b, sum);
  }
}

TEST(sparse_rows, of_a_dense_result) {
  for_each_type([](auto element) {
    using T = decltype(element);
    using kernels = row_kernels<T>;
    constexpr bool z = std::is_same_v<T, zelk_complex_double>;
    // Rows of B of all lengths around a group.
    dense_matrix<T> lengths(20, 23);
    // Row i gets i entries, in columns 2 to i + 1, so the number of a row is also its length.
    for (index_t i = 0; i < 20; ++i) {
      for (index_t j = 0; j < i; ++j) lengths(i, j + 2) = make<T>([] { return 1; });
    }
    const stored_matrix<T> stored_b(rough(lengths, 48), {.three_array = false, .reversed = true});
    const csr_arrays<T> b(stored_b);
    // Picks lengths just below, at and above groups of four and eight, an empty row, and one row
    // twice.
    const guarded<index_t> cols(std::vector<index_t>{19, 0, 7, 8, 9, 4, 3, 8});
    const guarded<T> row(rough_numbers<T>(8, 49), 1);
    const std::vector<T> scalars = rough_numbers<T>(2, 50), old = rough_numbers<T>(23 * 3, 51);
    // The parts become 1e-30 and 2e-30: tiny, but not to be taken for a zero beta.
    const T zero = {}, not_zero = make<T>([x = 0.0]() mutable { return x += 1e-30; });

    for (bool by_rows : {false, true}) {
      for (bool with_alpha : {false, true}) {
        for (T beta : {scalars[0], zero, not_zero}) {
          const index_t stride = by_rows ? 1 : 3, group = by_rows && !z ? 8 : 4;
          std::vector<T> want(old.begin(), old.begin() + 23 * stride);
          if (by_rows) {
            // All but the first two columns are scaled.
            for (index_t j = 2; j < 23; ++j) want[j] = same_bits(beta, zero) ? zero : half_fused_product(beta, want[j]);
          }
          for (index_t i = 0; i < 8; ++i) {
            T s = row.values()[i];
            if (with_alpha) {
              const T alpha = scalars[1], x = s;
              s = half_fused_product(alpha, x);
              // For double complex numbers the imaginary part of the scaled factor rounds the
              // other product first, so it is worked out again.
              if constexpr (z) s.im = std::fma(alpha.im, x.re, alpha.re * x.im);
            }
            const index_t start = b.starts[cols[i]], length = b.ends[cols[i]] - start;
            for (index_t p = 0; p < length; ++p) {
              T &to = want[b.cols[start + p] * stride];
              // Of 19 entries, 19 / 8 * 8 = 16 come in groups and the last 3 are added singly with
              // the other rounding.
              to = add_entry(s, b.value(start + p), to, p < length / group * group, z && !with_alpha);
            }
          }
          guarded<T> c(std::vector<T>(old.begin(), old.begin() + 23 * stride), 1);
          int64_t result;
          if (by_rows && with_alpha)
            result =
                kernels::by_rows_alpha(8, cols, row, 21, 2, b.values, b.starts, b.ends, b.cols, c, beta, scalars[1]);
          else if (by_rows)
            result = kernels::by_rows(8, cols, row, 21, 2, b.values, b.starts, b.ends, b.cols, c, beta);
          else if (with_alpha)
            result = kernels::by_columns_alpha(8, cols, row, b.values, b.starts, b.ends, b.cols, c, 3, scalars[1]);
          else
            result = kernels::by_columns(8, cols, row, b.values, b.starts, b.ends, b.cols, c, 3);
          EXPECT_EQ(result, 0);
          // This also covers places that must stay as they were: the first two columns by rows,
          // and the gaps of the stride by columns.
          EXPECT_TRUE(same_bits(c.values(), want)) << by_rows << with_alpha;
        }
      }
    }

    // Without entries the row is still prepared, and a zero beta doesn't read it.
    guarded<T> c(nans<T>(11));
    // A negative zero counts as zero too. Multiplying the old NaN by it would give NaN again, but
    // plain zeros are expected.
    const T minus_zero = make<T>([] { return -0.0; });
    kernels::by_rows(0, nullptr, nullptr, 11, 0, b.values, b.starts, b.ends, b.cols, c, minus_zero);
    EXPECT_TRUE(same_bits(c.values(), std::vector<T>(11)));
    kernels::by_columns(0, nullptr, nullptr, b.values, b.starts, b.ends, b.cols, c, 1);
    EXPECT_TRUE(same_bits(c.values(), std::vector<T>(11)));
  });
}

} // namespace zelk::test::ZELK_WIDTH
