// The sweeps of block smoothers against plain Gauss-Seidel steps by blocks, and the residual of diagonal blocks.
#include "sparse/blocks/kernels.h"
#include "tests/sparse/blocks/system.h"

namespace zelk::test::ZELK_WIDTH {

// One side of the diagonal as lists, from the first row on or from the last one.
template <class T> struct block_list {
  std::vector<T> values;
  std::vector<index_t> counts = std::vector<index_t>(rows), columns;

  // For the upper side the rows are walked from the last to the first, so the blocks lie in the
  // order in which a sweep upwards meets them. counts is still indexed by the row itself.
  block_list(const stored_matrix<T> &a, bool upper) {
    const index_t n = a.how.block_size * a.how.block_size;
    for (index_t k = 0; k < rows; ++k) {
      const index_t i = upper ? rows - 1 - k : k;
      for (index_t p = a.starts[i] - a.how.base; p < a.starts[i + 1] - a.how.base; ++p) {
        const index_t column = a.indices[p] - a.how.base;
        // Diagonal blocks go into neither list, as the sweeps get them inverted in an argument of
        // their own.
        if (upper ? column <= i : column >= i) continue;
        ++counts[i];
        columns.push_back(a.indices[p]);
        values.insert(values.end(), &a.values[p * n], &a.values[p * n] + n);
      }
    }
  }
  // Blocks that come before row i.
  index_t before(index_t i, bool upper) const {
    index_t n = 0;
    // On the upper side these are the blocks of the rows below: before(4, true) adds counts[5] and
    // counts[6].
    for (index_t k = upper ? i + 1 : 0; k < (upper ? rows : i); ++k) n += counts[k];
    return n;
  }
};

// Makes one symmetric step from v in two ways, first with the blocks as the matrix stores them,
// then with a list for either side, and compares both with the dense steps of block_system. The
// way down turns the residual r into x, and the way up brings y from v to the result.
template <class T> static void check_sweeps(index_t size, index_t base, const std::vector<index_t> &cuts) {
  using kernels = block_kernels<T>;
  const block_system<T> system(size);
  const stored_matrix<T> a(system.a,
                           {.format = sparse_bsr, .base = int32_t(base), .block_size = size, .reversed = true});
  const auto b = whole_numbers<T>(rows * size, 3, 2), v = whole_numbers<T>(rows * size, 4, 1);
  const std::vector<T> want = system.smoothed(b, v);

  const guarded<T> values(a.values), inverses(system.inverses);
  const guarded<index_t> starts(a.starts), columns(a.indices);
  // The difference has to be zero instead of the bits being equal, because a zero may come out
  // with either sign.
  const auto equal = [&](const guarded<T> &y) {
    for (index_t i = 0; i < rows * size; ++i)
      ASSERT_TRUE(zelk::is_zero(sum_of(y.data()[i], negated(want[i]))))
          << "element " << i << " size " << size << " ranges " << cuts.size() - 1 << " bytes " << sizeof(T);
  };
  // Rows without upper blocks don't read their inverse on the way up.
  auto needed = system.inverses;
  const block_list<T> lower(a, false), upper(a, true);
  for (index_t i = 0; i < rows; ++i) {
    // The last row can't have upper blocks and row 4 has none by construction, so at least these
    // two get NaN, which would spread to y if it were multiplied.
    if (upper.counts[i] == 0) std::fill_n(needed.begin() + i * size * size, size * size, nans<T>(1)[0]);
  }
  const guarded<T> upper_inverses(needed);
  const size_t ranges = cuts.size() - 1;
  {
    // x starts as NaN, so that reading a row before the sweep has written it shows in the result.
    guarded<T> r(system.residual(b, v)), x(nans<T>(rows * size)), y(v);
    // Ranges go in rising order, because a row needs x of the rows before it. Elements outside the
    // current range must keep their bits.
    for (size_t k = 0; k < ranges; ++k) {
      const std::vector<T> before = x.values();
      EXPECT_EQ(kernels::lower(cuts[k], cuts[k + 1], inverses, size, 0, values, starts, columns, r, x), sparse_success);
      EXPECT_TRUE(same_bits(x.data(), before.data(), cuts[k] * size));
      EXPECT_TRUE(
          same_bits(x.data() + cuts[k + 1] * size, &before[0] + cuts[k + 1] * size, (rows - cuts[k + 1]) * size));
    }
    // Now from the last range to the first. k is unsigned, so it is tested before it is
    // decremented.
    for (size_t k = ranges; k-- > 0;)
      EXPECT_EQ(kernels::upper(cuts[k], cuts[k + 1], rows, upper_inverses, size, 0, values, starts, columns, x, y),
                sparse_success);
    equal(y);
  }
  // With lists complex types leave x to the caller.
  guarded<T> r(system.residual(b, v)), x(nans<T>(rows * size)), y(v), sums(std::vector<T>(size, T{}));
  const guarded<T> lower_values(lower.values), upper_values(upper.values);
  const guarded<index_t> lower_counts(lower.counts), lower_columns(lower.columns), upper_counts(upper.counts),
      upper_columns(upper.columns);
  // Complex types go row by row, because the loop below has to fill x of one row before the next
  // row multiplies with it.
  for (size_t k = 0; k < (is_complex<T> ? rows : ranges); ++k) {
    const index_t begin = is_complex<T> ? k : cuts[k], end = is_complex<T> ? k + 1 : cuts[k + 1];
    // The list pointers start at the first block of the range, while lower_counts is passed from
    // row 0 on.
    const index_t from = lower.before(begin, false);
    EXPECT_EQ(kernels::fused_lower(begin, end, inverses, size, 0, base, lower_values.data() + from * size * size,
                                   lower_counts, lower_columns.data() + from, r, x, nullptr),
              sparse_success);
    for (index_t i = 0; i < size && is_complex<T>; ++i) {
      // Here r of this row is what fused_lower left, and x becomes the inverse of the diagonal
      // block times it.
      T sum{};
      for (index_t c = 0; c < size; ++c)
        sum = sum_of(sum, product_of(system.inverses[(begin * size + i) * size + c], r.data()[begin * size + c]));
      x.data()[begin * size + i] = sum;
    }
  }
  for (size_t k = ranges; k-- > 0;) {
    // The highest row of a range comes first in the upper list. With cuts 0, 2, 3, 7 the range of
    // row 2 skips the blocks of rows 3 to 6.
    const index_t from = upper.before(cuts[k + 1] - 1, true);
    EXPECT_EQ(kernels::fused_upper(cuts[k], cuts[k + 1], upper_inverses, size, 0, base,
                                   upper_values.data() + from * size * size, upper_counts, upper_columns.data() + from,
                                   x, y, sums, nullptr),
              sparse_success);
  }
  // The kernel gets sums as zeros and has to give it back as zeros.
  EXPECT_TRUE(same_bits(sums.values(), std::vector<T>(size)));
  equal(y);
}

TEST(block_sweeps, make_gauss_seidel_steps_in_ranges) {
  for (const index_t size : {1, 2, 3, 4, 5, 8, 9, 17, 33}) {
    for (const std::vector<index_t> &cuts : {std::vector<index_t>{0, rows}, {0, 2, 3, rows}}) {
      for_each_type([&]<class T>(T) { check_sweeps<T>(size, cuts.size() % 2, cuts); });
    }
  }
}

TEST(block_sweeps, leave_everything_when_memory_is_short) {
  const block_system<double> system(4);
  const stored_matrix<double> a(system.a, {.format = sparse_bsr, .block_size = 4});
  const std::vector<double> old(rows * 4, 7);
  std::vector<double> x = old, y = old;
  // The sweep has to report the failed allocation before it has changed x or y.
  zelk_core_fail_allocation(0);
  EXPECT_EQ(block_kernels<double>::upper(0, rows, rows, system.inverses.data(), 4, 0, a.values.data(), a.starts.data(),
                                         a.indices.data(), x.data(), y.data()),
            sparse_alloc_failed);
  zelk_core_fail_allocation(-1);
  EXPECT_EQ(x, old);
  EXPECT_EQ(y, old);
}

TEST(block_residual, adds_what_the_diagonal_leaves) {
  for (const index_t size : {1, 2, 3, 4, 5, 7, 8, 9, 12, 16, 17, 33}) {
    for_each_type([&]<class T>(T) {
      // The first and the last block row lie outside the range and must keep their old elements.
      const index_t n = rows * size, begin = 1, end = rows - 1;
      const guarded<T> blocks(whole_numbers<T>(n * size, 1)), x(whole_numbers<T>(n, 2)), b(whole_numbers<T>(n, 3));
      const auto old = whole_numbers<T>(n, 4);
      guarded<T> y(old);
      EXPECT_EQ(block_kernels<T>::residual(begin, end, size, blocks, x, b, y), sparse_success);
      for (index_t i = 0; i < n; ++i) {
        T want = old[i];
        if (i >= begin * size && i < end * size) {
          want = sum_of(want, b.data()[i]);
          // Blocks lie one after another by rows, so element row i starts at i * size: for size 3,
          // row 7 is row 1 of block 2, at 2 * 9 + 3 = 21.
          for (index_t c = 0; c < size; ++c)
            want = sum_of(want, negated(product_of(blocks.data()[i * size + c], x.data()[i / size * size + c])));
        }
        ASSERT_TRUE(zelk::is_zero(sum_of(want, negated(y.data()[i])))) << "element " << i << " size " << size;
      }
    });
  }
}

// y + (b - a·x) for a row of a block.
static double rest_of_row(const double *a, const double *x, double b, double y, index_t) {
  // The grouping is part of what is tested: y + b first, then the products in two pairs, then one
  // subtraction.
  return (y + b) - ((a[0] * x[0] + a[1] * x[1]) + (a[2] * x[2] + a[3] * x[3]));
}
static zelk_complex_float rest_of_row(const zelk_complex_float *a, const zelk_complex_float *x, zelk_complex_float b,
                                      zelk_complex_float y, index_t size) {
  using C = zelk_complex_float;
  // Takes a[c]·x[c] from sum. The real part rounds both products, the imaginary part only x.re *
  // a.im, as the other one is fused.
  const auto take = [&](C sum, index_t c) {
    return C{a[c].im * x[c].im - (a[c].re * x[c].re - sum.re), sum.im + fma(-x[c].im, a[c].re, -(x[c].re * a[c].im))};
  };
  if (size == 4) {
    // Size 4 keeps what is added to the real part apart from what is taken away, and subtracts
    // only at the end.
    float added = b.re, taken = 0, other = 0;
    for (index_t c = 0; c < 4; ++c) {
      added = fma(a[c].im, x[c].im, added);
      taken = fma(a[c].re, x[c].re, taken);
      other = fma(a[c].im, x[c].re, fma(a[c].re, x[c].im, other));
    }
    return {(added + y.re) - taken, (y.im + b.im) - other};
  }
  index_t c = 0;
  if (size >= 8) {
    C lanes[8] = {};
    // The lanes start at zero and gather negated products. Size 17 puts columns 0 to 15 into them,
    // two to a lane, and leaves column 16 to the last loop.
    for (; c < size / 8 * 8; ++c) lanes[c % 8] = take(lanes[c % 8], c);
    // Folds the upper half onto the lower one, 8 lanes to 4, 2 and 1, which fixes the order of the
    // additions.
    for (int half = 4; half > 0; half /= 2) {
      for (int k = 0; k < half; ++k) lanes[k] = sum_of(lanes[k], lanes[k + half]);
    }
    b = sum_of(b, lanes[0]);
  }
  for (; c < size; ++c) b = take(b, c);
  return sum_of(y, b);
}

TEST(block_residual, rounds_as_agreed) {
  const auto test = []<class T>(T, index_t size) {
    const index_t n = 40 * size;
    const guarded<T> blocks(rough_numbers<T>(n * size, 1)), x(rough_numbers<T>(n, 2)), b(rough_numbers<T>(n, 3));
    const auto old = rough_numbers<T>(n, 4);
    guarded<T> y(old);
    block_kernels<T>::residual(0, 40, size, blocks, x, b, y);
    for (index_t i = 0; i < n; ++i) {
      const T want = rest_of_row(blocks + i * size, x + i / size * size, b.data()[i], old[i], size);
      ASSERT_TRUE(same_bits(y.data()[i], want)) << "element " << i << " size " << size;
    }
  };
  test(double{}, 4);
  // Size 3 takes the plain loop, 4 its own branch, 8 the lanes alone, and 17 the lanes with one
  // column left over.
  for (const index_t size : {3, 4, 8, 17}) test(zelk_complex_float{}, size);
}

} // namespace zelk::test::ZELK_WIDTH
