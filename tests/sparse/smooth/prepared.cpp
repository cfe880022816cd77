// Products with matrices that were prepared for Gauss-Seidel steps: by tasks, whole, and as dense blocks.
#include "rounding/products.h"
#include "sparse/kernels.h"
#include "tests/sparse/matrices.h"

namespace zelk::test::ZELK_WIDTH {

// The order is that of the descriptors below, which are indexed with int(part). The last one, a
// triangle said to be full, is expected to leave y and the dot product as they are.
enum class half { whole, upper, lower, none };
constexpr sparse_descr descriptors[] = {{sparse_symmetric, sparse_lower, sparse_unit},
                                        {sparse_triangular, sparse_upper, sparse_unit},
                                        {sparse_triangular, sparse_lower, sparse_unit},
                                        {sparse_triangular, sparse_full, sparse_unit}};

// Whole numbers in slices of 8 rows, some of them empty.
template <class T> struct slices {
  // Starts count columns of 8 entries, not single entries, so slice s begins at entry start[s] *
  // 8.
  std::vector<index_t> start = {0}, columns;
  std::vector<T> values;

  slices(index_t count, index_t cols, uint64_t seed) {
    random_source random(seed);
    for (index_t s = 0; s < count; ++s) {
      // Widths go round from 0 to 3: seed 1 and five slices give 1, 2, 3, 0, 1 and the starts 0,
      // 1, 3, 6, 6, 7.
      start.push_back(start.back() + (s + seed) % 4);
      for (index_t p = start[s] * 8; p < start[s + 1] * 8; ++p) columns.push_back(random.below(cols));
    }
    values = whole_numbers<T>(columns.size(), seed);
  }
  T add(T sum, index_t slice, index_t r, const T *x) const {
    // A slice lies column by column, so the entries of row r are 8 apart, the first one r behind
    // the start of the slice.
    for (index_t p = start[slice] * 8 + r; p < start[slice + 1] * 8; p += 8)
      sum = sum_of(sum, product_of(values[p], x[columns[p]]));
    return sum;
  }
};

// Looks at the difference, which is exact for the whole numbers used here. The order in which a
// kernel adds up therefore doesn't matter.
template <class T> static bool equal(const T &a, const T &b) { return zelk::is_zero(sum_of(a, negated(b))); }

// Three independent sets of slices, so that a kernel which takes the wrong one gives other
// numbers. The structs hold pointers into the members, so the object has to stay where it is while
// they are in use.
template <class T> struct sliced_matrix {
  static constexpr index_t rows = 36, count = 5;
  slices<T> lower{count, rows, 1}, upper{count, rows, 2}, reversed{count, rows, 3};
  // The five slices span 40 rows, four more than the matrix has. The vectors are long enough for
  // whole slices.
  std::vector<T> diagonal = whole_numbers<T>(rows + 4, 4), x = whole_numbers<T>(rows + 4, 5),
                 old = whole_numbers<T>(rows + 4, 6);
  sparse_diag_data buffers = {};
  sparse_matrix_side side = {};
  sparse_symgs_data opt = {};

  sliced_matrix() {
    buffers.diagonal = diagonal.data();
    side.diag = &buffers;
    opt.slice_height = 8;
    opt.lower_slice_ptr = lower.start.data();
    opt.lower_col_idx = lower.columns.data();
    opt.lower_values = lower.values.data();
    opt.upper_slice_ptr = upper.start.data();
    opt.upper_col_idx = upper.columns.data();
    opt.upper_values = upper.values.data();
    opt.upper_rev_slice_ptr = reversed.start.data();
    opt.upper_rev_col_idx = reversed.columns.data();
    opt.upper_rev_values = reversed.values.data();
  }
  // What a row of y should be. The upper part overwrites y, the lower one adds itself and the
  // diagonal to what y holds, so upper and then lower make the whole product. Slice and r find the
  // entries; row finds the diagonal, x and the old y, as slices needn't follow the order of the
  // rows.
  T element(half part, index_t slice, index_t r, index_t row) const {
    if (part == half::upper) return upper.add(T{}, slice, r, x.data());
    const T sum = part == half::whole ? upper.add(T{}, slice, r, x.data()) : old[row];
    return sum_of(lower.add(sum, slice, r, x.data()), product_of(diagonal[row], x[row]));
  }
};

template <class T> static real_of<T> real_part(const T &x) {
  if constexpr (is_complex<T>)
    return x.re;
  else
    return x;
}

// Blocks of 13, 0, 8 and 5 rows, in this order, among rows that no task has.
TEST(sparse_smooth, multiplies_by_tasks) {
  for_each_type([]<class T>(T) {
    sliced_matrix<T> a;
    // Block 5 is rows 20 to 32, block 1 is empty, block 3 is rows 8 to 15 and block 2 rows 3 to 7.
    // Task 0 has no blocks, task 1 the first two of the list and task 2 the others.
    index_t block_ptr[] = {0, 3, 3, 8, 16, 20, 33, 36}, block_list[] = {5, 1, 3, 2}, task_ptr[] = {0, 0, 2, 4},
            task_slice_start[] = {0, 0, 2};
    a.opt.block_ptr = block_ptr;
    a.opt.block_list = block_list;
    a.opt.task_ptr = task_ptr;
    a.opt.task_slice_start = task_slice_start;
    // Slices are numbered along the list: 13 rows take slices 0 and 1, the empty block none, so
    // blocks 3 and 2 have slices 2 and 3.
    const index_t first_slice[] = {0, 2, 2, 3};
    for (half part : {half::whole, half::upper, half::lower, half::none}) {
      for (bool with_dot : {false, true}) {
        std::vector<T> want = a.old;
        // The tasks add to the dot product they are given, so both begin with the same 3.
        real_of<T> sum = 3, dot = 3;
        for (int b = 0; b < 4 && part != half::none; ++b) {
          const index_t first = block_ptr[block_list[b]], end = block_ptr[block_list[b] + 1];
          for (index_t i = first; i < end; ++i) {
            // A block begins with a new slice wherever its rows are: row 30 of the block from 20
            // on is row 2 of its second slice.
            want[i] = a.element(part, first_slice[b] + (i - first) / 8, (i - first) % 8, i);
            sum += real_part(product_of(want[i], a.x[i]));
          }
        }
        guarded<T> y(a.old);
        for (index_t task = 0; task < 3; ++task) {
          using kernels = smooth_kernels<T>;
          if (with_dot)
            kernels::multiply_task_dot(&a.side, &a.opt, descriptors[int(part)], a.x.data(), y, task, &dot);
          else
            kernels::multiply_task(&a.side, &a.opt, descriptors[int(part)], a.x.data(), y, task);
        }
        index_t wrong = 0;
        // Compares the whole vector, so writing to rows between the blocks, or behind the matrix
        // in a slice filled in part, counts as wrong.
        for (size_t i = 0; i < want.size(); ++i) wrong += !equal(y.data()[i], want[i]);
        EXPECT_EQ(wrong, 0) << "part " << int(part) << " dot " << with_dot << " size " << sizeof(T);
        // Halves don't touch the dot product, even through the kernel that takes one.
        EXPECT_EQ(dot, with_dot && part == half::whole ? sum : 3);
      }
    }
  });
}

// Runs the product with and without a dot product and expects the same y of both, also behind the
// rows that were computed.
template <class T> static void check_whole(const sparse_matrix_side &side, const sparse_symgs_data &opt, half part,
                                           const std::vector<T> &x, const std::vector<T> &old,
                                           const std::vector<T> &want, index_t rows) {
  // Unlike with tasks, the dot product is set and not added to: the 7 must be gone after a whole
  // product and still be there after a half.
  T dot = number<T>(7), sum{};
  for (index_t i = 0; i < rows; ++i) sum = sum_of(sum, product_of(x[i], want[i]));
  guarded<T> plain(old), with_dot(old);
  smooth_kernels<T>::multiply_whole(&side, &opt, descriptors[int(part)], x.data(), plain);
  smooth_kernels<T>::multiply_whole_dot(&side, &opt, descriptors[int(part)], x.data(), with_dot, &dot);
  index_t wrong = 0;
  for (size_t i = 0; i < want.size(); ++i)
    wrong += !equal(plain.data()[i], want[i]) + !equal(with_dot.data()[i], want[i]);
  EXPECT_EQ(wrong, 0) << "part " << int(part) << " order " << opt.nrows << " size " << sizeof(T);
  EXPECT_TRUE(equal(dot, part == half::whole ? sum : number<T>(7)));
}

TEST(sparse_smooth, multiplies_whole_slices_on_one_thread) {
  for_each_type([]<class T>(T) {
    sliced_matrix<T> a;
    for (index_t count : {0, 1, 4}) {
      a.opt.nslices = count;
      a.opt.nrows = count == 4 ? 32 : 9; // an order of 8 would ask for a dense block
      // A count of 0 is expected to do the same 8 rows as a count of 1.
      const index_t rows = std::max<index_t>(count, 1) * 8;
      for (half part : {half::whole, half::upper, half::lower, half::none}) {
        std::vector<T> want = a.old;
        for (index_t i = 0; i < rows && part != half::none; ++i) {
          // The reversed slices run from the end of the matrix. With an order of 32, i = 10 is row
          // 2 of the second slice from the end, which is 32 - 8 - 8 + 2 = 18. With an order of 9,
          // row 0 keeps its old value.
          if (part == half::upper)
            want[a.opt.nrows - 8 - i / 8 * 8 + i % 8] = a.reversed.add(T{}, i / 8, i % 8, a.x.data());
          else
            want[i] = a.element(part, i / 8, i % 8, i);
        }
        check_whole(a.side, a.opt, part, a.x, a.old, want, rows);
      }
    }
  });
}

// What a triangle doesn't have is NaN.
TEST(sparse_smooth, multiplies_dense_blocks) {
  for_each_type([]<class T>(T) {
    for (index_t n : {8, 64}) {
      for (half part : {half::whole, half::upper, half::lower}) {
        std::vector<T> block = whole_numbers<T>(n * n, n), x = whole_numbers<T>(n, 2), old = whole_numbers<T>(n, 3);
        // As with slices, the lower half adds to y while the others overwrite it.
        std::vector<T> want = part == half::lower ? old : std::vector<T>(n);
        for (index_t j = 0; j < n; ++j) {
          for (index_t i = 0; i < n; ++i) {
            // Blocks lie by columns. The diagonal has i == j and so belongs to the lower half; the
            // upper one is strict.
            if (part == half::whole || (part == half::upper) == (i < j))
              want[i] = sum_of(want[i], product_of(block[j * n + i], x[j]));
            else
              block[j * n + i] = nans<T>(1)[0];
          }
        }
        sparse_symgs_data opt = {};
        opt.nrows = n;
        opt.dense_block = block.data();
        // No side is needed, as the diagonal is in the block.
        check_whole({}, opt, part, x, old, want, n);

        // An infinite element of x stays with the rows that have its column.
        x[n - 1] = number<T>(INFINITY);
        guarded<T> y(old);
        smooth_kernels<T>::multiply_whole(nullptr, &opt, descriptors[int(half::lower)], x.data(), y);
        // Row n - 2 ends just before the infinite column. A kernel that filled up its last eight
        // with zeros would get 0·∞, a NaN, there. For the other halves, want isn't the lower
        // product.
        if (part == half::lower) {
          EXPECT_TRUE(equal(y.data()[n - 2], want[n - 2]));
        }
      }
    }
  });
}

// One chain a row, of which complex ones add whole products behind the first column of the row's own eight.
TEST(sparse_smooth, rounds_dense_triangles_as_told) {
  for_each_type([]<class T>(T) {
    constexpr index_t n = 64;
    // want begins as the old y, as the lower half adds to it.
    std::vector<T> block = rough_numbers<T>(n * n, 1), x = rough_numbers<T>(n, 2), want = rough_numbers<T>(n, 3);
    guarded<T> y(want);
    for (index_t i = 0; i < n; ++i) {
      for (index_t j = 0; j <= i; ++j) {
        const T a = block[j * n + i];
        // Complex row 13 has its own eight from column 8 on: columns 0 to 8 are fused onto the
        // sum, 9 to 13 are added as finished products. Real types fuse throughout.
        want[i] = is_complex<T> && j > i / 8 * 8 ? sum_of(want[i], half_fused_product(a, x[j]))
                                                 : add_half_fused(want[i], a, x[j]);
      }
    }
    sparse_symgs_data opt = {};
    opt.nrows = n;
    opt.dense_block = block.data();
    smooth_kernels<T>::multiply_whole(nullptr, &opt, descriptors[int(half::lower)], x.data(), y);
    EXPECT_TRUE(same_bits(y.values(), want)) << sizeof(T);
  });
}

} // namespace zelk::test::ZELK_WIDTH
