// Sparse products: their entries, the order of these and every bit, in all requests.
#include <gtest/gtest.h>

#include "core/zelk_core_settings.h"
#include "tests/spblas/arith/rounding.h"
#include "zelk_avx2/spblas_arith.h"

namespace zelk::ZELK_WIDTH::test {

// The kernels for one element type, gathered so that typed tests can call them through zelk<T>
// without knowing the letter in their names.
template <class T> struct product_kernels {
  void(*multiply) ZELK_SPBLAS_MULTIPLY_ARGS(index_t, T);
  void(*transposed) ZELK_SPBLAS_MULTIPLY_TRANSPOSED_ARGS(index_t, T);
  void(*by_copy) ZELK_SPBLAS_MULTIPLY_BY_COPY_ARGS(index_t, T);
  void(*to_dense) ZELK_SPBLAS_MULTIPLY_TO_DENSE_ARGS(index_t, T);
  void(*transposed_to_dense) ZELK_SPBLAS_MULTIPLY_TRANSPOSED_TO_DENSE_ARGS(index_t, T);
};
template <class T> const product_kernels<T> zelk;
// The letter is pasted into five kernel names, which must stand in the order of the fields above,
// since the initializer goes by position.
#define PRODUCTS(letter, T)                                                                                            \
  template <> const product_kernels<T> zelk<T> = {                                                                     \
      ZELK_SPBLAS(letter##mcsr_notr), ZELK_SPBLAS(letter##multcsr_tr), ZELK_SPBLAS(letter##multcsr_trom),              \
      ZELK_SPBLAS(letter##csrmultd_ker), ZELK_SPBLAS(letter##csrmultd_ker_t)};
PRODUCTS(s, float)
PRODUCTS(d, double)
PRODUCTS(c, zelk_complex_float)
PRODUCTS(z, zelk_complex_double)

template <class T> struct products : testing::Test {};
TYPED_TEST_SUITE(products, elements);

// A * B with entries in the order in which the product meets them. A new entry is a product, or a sum that starts at 0.
template <class T>
sparse_matrix<T> product(const sparse_matrix<T> &a, const sparse_matrix<T> &b, rounds how, bool from_zero = false) {
  // Pointers are one-based and begin with 1. Each finished row appends the position behind its
  // last entry, so an empty row repeats the pointer before it.
  sparse_matrix<T> c{a.rows, b.columns, 1, {}, {}, {1}};
  for (int64_t i = 0; i < a.rows; ++i) {
    const int64_t row = c.values.size();
    for (int64_t p = a.pointers[i] - 1; p < a.pointers[i + 1] - 1; ++p) {
      const int64_t j = a.indices[p] - 1;
      for (int64_t q = b.pointers[j] - 1; q < b.pointers[j + 1] - 1; ++q) {
        // The search starts at the first entry of the current row, so equal columns of earlier
        // rows aren't found. A column that is new to the row gives the end of the list, and is
        // appended there.
        int64_t at = std::find(c.indices.begin() + row, c.indices.end(), b.indices[q]) - c.indices.begin();
        if (at < int64_t(c.indices.size())) {
          c.values[at] = add(how, a.values[p], b.values[q], c.values[at]);
        } else {
          c.indices.push_back(b.indices[q]);
          c.values.push_back(from_zero ? add(how, a.values[p], b.values[q], T{})
                                       : half_fused_product(a.values[p], b.values[q]));
        }
      }
    }
    c.pointers.push_back(c.values.size() + 1);
  }
  return c;
}

// Rough one-based matrices with empty rows and a column that one row repeats.
template <class T> sparse_matrix<T> operand(int64_t rows, int64_t columns, uint64_t seed, bool ascending = false) {
  auto a = draw<T>({.rows = rows, .columns = columns, .most = 5, .base = 1, .has_diagonal = false}, seed, true);
  for (int64_t i = 0; i < rows; ++i) {
    if (a.pointers[i + 1] - a.pointers[i] < 3) continue;
    // The first row with at least three entries gets its third column in its first place too. With
    // a pointer of 4, index 3 takes the value of index 5. Later rows stay as drawn.
    a.indices[a.pointers[i] - 1] = a.indices[a.pointers[i] + 1];
    break;
  }
  return ascending ? sorted(a) : a;
}

// The last row with entries, from 1.
template <class T> int64_t last_filled(const sparse_matrix<T> &a) {
  // With pointers 1, 3, 3 the second row is empty and the answer is 1. A matrix without entries
  // gives 0.
  int64_t i = a.rows;
  while (i > 0 && a.pointers[i - 1] == a.pointers[i]) --i;
  return i;
}

TYPED_TEST(products, rows_in_all_requests) {
  using T = TypeParam;
  for (uint64_t seed : {1, 2, 3}) {
    const auto a = operand<T>(9, 7, seed), b = operand<T>(7, 11, seed + 9);
    const auto one_pass = product(a, b, rounds::fused), filled = product(a, b, rounds::product);
    // The kernel gets unread where its argument must have no effect on these requests.
    const index_t count = one_pass.values.size(), n = 11, m = 9, split = 4, unread = -1;
    three_arrays<T> x(a), y(b), c(count, m);
    const auto run = [&](index_t first, index_t last, index_t request, const index_t *nzmax, index_t start) {
      // The start value differs from every result checked here, so a kernel that forgot to report
      // would be noticed.
      index_t info = -55;
      zelk<T>.multiply(&first, &last, &n, &request, &unread, x.values, x.indices, x.pointers, y.values, y.indices,
                       y.pointers, c.values, c.indices, c.pointers, nzmax, &start, &unread, &info);
      return info;
    };

    // In two ranges, the second behind the entries of the first.
    EXPECT_EQ(run(1, split, 0, &count, 0), 0);
    // The last argument is the number of entries already in place. Pointers are one-based, so if
    // the first range ended with a pointer of 11, ten entries stand before the second.
    EXPECT_EQ(run(split + 1, m, 0, &count, c.start(split) - 1), 0);
    EXPECT_TRUE(same(c.matrix(m, n, 1), one_pass));
    // With room for one entry less, the row that no longer fits is the last one with entries. Its
    // one-based number is the result.
    const index_t tight = count - 1, last = last_filled(one_pass);
    ASSERT_GT(last, split);
    EXPECT_EQ(run(split + 1, m, 0, &tight, c.start(split) - 1), last);
    EXPECT_EQ(run(5, 4, 0, &count, 3), 0); // an empty range only sets its start
    EXPECT_EQ(c.start(4), 4);

    // Request 1 leaves the length of each row in the place behind it, and the loop adds these up
    // from the 1 set here. Lengths 2, 0, 3 turn into pointers 1, 3, 3, 6.
    c.start(0) = 1;
    EXPECT_EQ(run(1, m, 1, nullptr, 0), 0);
    for (int64_t i = 0; i < m; ++i) {
      EXPECT_EQ(c.start(i + 1), one_pass.pointers[i + 1] - one_pass.pointers[i]);
      c.start(i + 1) = c.start(i + 1) + c.start(i);
    }
    // The pointers are complete by now, so request 2 knows where each row belongs and the ranges
    // may run in any order, here the second one first.
    EXPECT_EQ(run(split + 1, m, 2, nullptr, 0), 0);
    EXPECT_EQ(run(1, split, 7, nullptr, 0), 0); // taken as 2
    EXPECT_TRUE(same(c.matrix(m, n, 1), filled));

    // A mark that must survive: when a row doesn't fit, the pointers before it are written, but
    // not the one behind it.
    c.start(last) = -77;
    EXPECT_EQ(run(1, m, 0, &tight, 0), last);
    EXPECT_EQ(c.start(last - 1), one_pass.pointers[last - 1]);
    EXPECT_EQ(c.start(last), -77);
    // Without a capacity there is room for nothing, so a row number comes back instead of 0.
    EXPECT_GT(run(1, m, 0, nullptr, 0), 0);
    zelk_core_refuse_allocations(1);
    EXPECT_EQ(run(1, m, 0, &count, 0), -1);
    zelk_core_refuse_allocations(0);
    EXPECT_EQ(zelk_core_live_blocks(), 0);
  }
}

// Both ways to the product with a transposed matrix, behind one face.
template <class T> struct transposed_call {
  // The flag picks the kernel. Only by_copy gets sort and threads, so setting these has no effect
  // on the other one.
  bool copies;
  three_arrays<T> a, b;
  // a has m rows and k columns and b has m rows and n columns, so the product has k rows and n
  // columns.
  index_t m, k, n, conj = 0, sort = 0, threads = 1;

  index_t operator()(three_arrays<T> &c, index_t request, index_t bs, const index_t *nzmax) {
    index_t info = -55;
    const index_t *conjugates = is_complex<T> ? &conj : nullptr; // real types don't read it
    if (copies)
      zelk<T>.by_copy(conjugates, &m, &k, &n, &request, &sort, &bs, a.values, a.indices, a.pointers, b.values,
                      b.indices, b.pointers, c.values, c.indices, c.pointers, nzmax, &threads, &info);
    else
      zelk<T>.transposed(conjugates, &m, &k, &n, &request, &bs, a.values, a.indices, a.pointers, b.values, b.indices,
                         b.pointers, c.values, c.indices, c.pointers, nzmax, &info);
    return info;
  }
};

TYPED_TEST(products, transposed_in_all_requests) {
  using T = TypeParam;
  const rounds in_block = wide_index && std::is_same_v<T, zelk_complex_float> ? rounds::fused : rounds::second_part;
  const index_t m = 9, k = 8, n = 75; // wide enough for long gaps
  for (bool copies : {false, true}) {
    for (index_t conj : {0, 1, 2}) {
      for (index_t bs : {1, 3, 8, 20}) {
        for (bool ascending : {true, false}) {
          SCOPED_TRACE(testing::Message()
                       << "copies " << copies << " conj " << conj << " bs " << bs << " ascending " << ascending);
          const auto a = operand<T>(m, k, 5 + bs, ascending), b = operand<T>(m, n, 6);
          // by_copy conjugates for 1 alone, the other kernel for any value but 0. With 2 the two
          // therefore give different complex products.
          const auto left = transposed(a, copies ? conj == 1 : conj != 0);
          // by_copy keeps entries in the order in which they are met, while the other kernel
          // delivers ascending columns and sums that start at 0. The reference is built to match,
          // down to the rounding.
          const auto one_pass = copies ? product(left, b, rounds::fused) : sorted(product(left, b, in_block, true));
          const auto filled = copies ? product(left, b, rounds::product) : one_pass;
          const index_t count = one_pass.values.size(), tight = count - 1;
          transposed_call<T> run{copies, a, b, m, k, n, conj};
          // With 4 the entries stay in the order in which they were met, and with 3, further down,
          // their columns ascend.
          run.sort = 4;

          three_arrays<T> c(count, k), d(count, k);
          EXPECT_EQ(run(c, 0, bs, &count), 0);
          EXPECT_TRUE(same(c.matrix(k, n, 1), one_pass));
          // Unlike multiply, which leaves the row lengths, these kernels deliver finished pointers
          // from request 1, so request 2 can follow at once.
          EXPECT_EQ(run(d, 1, bs, nullptr), 0);
          EXPECT_EQ(d.pointers.values(), one_pass.pointers);
          EXPECT_EQ(run(d, 2, bs, nullptr), 0);
          EXPECT_TRUE(same(d.matrix(k, n, 1), filled));
          run.sort = 3;
          EXPECT_EQ(run(c, 0, bs, &count), 0);
          EXPECT_TRUE(same(c.matrix(k, n, 1), sorted(one_pass)));
          EXPECT_EQ(run(d, 2, bs, nullptr), 0);
          EXPECT_TRUE(same(d.matrix(k, n, 1), sorted(filled)));

          const index_t last = last_filled(one_pass);
          // One entry too few makes the last row with entries fail. The pointer in front of that
          // row must be right, and the one behind it must be left alone.
          three_arrays<T> short_of_one(tight, k);
          EXPECT_EQ(run(short_of_one, 0, bs, &tight), last);
          EXPECT_EQ(short_of_one.start(last - 1), one_pass.pointers[last - 1]);
          EXPECT_EQ(short_of_one.start(last), -77);
          EXPECT_GT(run(short_of_one, 0, bs, nullptr), 0);
        }
      }
    }
  }
}

TYPED_TEST(products, transposed_zeros_and_refusals) {
  using T = TypeParam;
  // Row 1 of the product cancels in its first column: 1 * 1 + 1 * -1.
  const T one = make<T>([] { return 1; }), minus = make<T>([] { return -1; });
  auto a = with_entries<T>(2, 2, 1, {{0, 0}, {1, 0}}), b = with_entries<T>(2, 3, 1, {{0, 0}, {1, 0}, {1, 2}});
  a.values = {one, one}, b.values = {one, minus, one};
  for (bool copies : {false, true}) {
    transposed_call<T> run{copies, a, b, 2, 2, 3};
    three_arrays<T> c(2, 2);
    const index_t count = 2;
    // Request 1 looks at the structure alone and counts two entries in row 1, though one of them
    // adds up to zero.
    EXPECT_EQ(run(c, 1, 2, nullptr), 0);
    EXPECT_EQ(c.pointers.values(), (std::vector<index_t>{1, 3, 3}));
    EXPECT_EQ(run(c, 2, 2, nullptr), 0);
    // The kernels differ here: by_copy keeps the entry that cancelled, so its first column is 1,
    // while the other drops it, which leaves one entry, in column 3, and shorter pointers.
    EXPECT_EQ(c.pointers.values(), (copies ? std::vector<index_t>{1, 3, 3} : std::vector<index_t>{1, 2, 2}));
    EXPECT_EQ(c.index(0), copies ? 1 : 3);

    // Every allocation refused in turn: reported, and nothing kept.
    int64_t refusals = 0;
    // Each round lets one more allocation succeed, until the call gets through. That last round is
    // counted too, so more than two rounds mean that at least two allocations were refused.
    for (index_t info = -1; info != 0; ++refusals) {
      zelk_core_fail_allocation(refusals);
      info = run(c, 0, 1, &count);
      EXPECT_TRUE(info == 0 || info == -1 || (copies && info == -3));
      EXPECT_EQ(zelk_core_live_blocks(), 0);
    }
    zelk_core_fail_allocation(-1);
    EXPECT_GT(refusals, 2);
  }
}

// Memory for so many columns has a size that no integer holds.
TYPED_TEST(products, more_columns_than_memory) {
  using T = TypeParam;
  if (!wide_index) GTEST_SKIP() << "32-bit sizes all fit";
  const auto a = with_entries<T>(1, 1, 1, {{0, 0}}), b = with_entries<T>(1, 9, 1, {{0, 8}});
  // With 64-bit indices n is 2^61. At 8 bytes a column that makes 2^64 bytes, which wraps to 0 in
  // a 64-bit size, so a plain multiplication would ask for far too little.
  const index_t one = 1, n = index_t(1) << (sizeof(index_t) * 8 - 3), none = 0, count = 1;
  for (index_t request : {0, 1}) {
    three_arrays<T> x(a), y(b), c(1, 1);
    index_t info = -55;
    zelk<T>.multiply(&one, &one, &n, &request, &none, x.values, x.indices, x.pointers, y.values, y.indices, y.pointers,
                     c.values, c.indices, c.pointers, &count, &none, &none, &info);
    // A size that can't be computed is reported like memory that can't be had, with -1.
    EXPECT_EQ(info, -1);
    for (bool copies : {false, true}) {
      transposed_call<T> run{copies, a, b, 1, 1, n};
      EXPECT_EQ(run(c, request, 1, &count), -1);
    }
  }
  EXPECT_EQ(zelk_core_live_blocks(), 0);
}

// Many rows and threads: one pass rounds as two do, and still minds the capacity.
TYPED_TEST(products, transposed_with_threads) {
  using T = TypeParam;
  const index_t m = 8001, k = 12, n = 5;
  const auto a =
      draw<T>({.rows = m, .columns = k, .most = 1, .base = 1, .sorted = true, .has_diagonal = false}, 1, true);
  const auto b = draw<T>({.rows = m, .columns = n, .most = 2, .base = 1, .has_diagonal = false}, 2, true);
  const auto want = product(transposed(a), b, rounds::product);
  const index_t count = want.values.size(), tight = count - 1;
  transposed_call<T> run{true, a, b, m, k, n};
  run.sort = -1, run.threads = 9;
  three_arrays<T> c(count, k);
  EXPECT_EQ(run(c, 0, 3, &count), 0);
  // The number of threads is written back: 9 went in and 4 come out.
  EXPECT_EQ(run.threads, 4);
  EXPECT_TRUE(same(c.matrix(k, n, 1), want));
  three_arrays<T> short_of_one(tight, k);
  EXPECT_EQ(run(short_of_one, 0, 3, &tight), k);
}

TYPED_TEST(products, dense_results) {
  using T = TypeParam;
  const index_t m = 7, k = 5, n = 6, ldc = 9;
  for (index_t conj : {0, 2}) {
    // Conjugation changes which part of each product is rounded first, so the reference has to
    // change along with it to match every bit.
    const rounds how = conj ? rounds::first_part : rounds::second_part;
    for (bool turned : {false, true}) {
      SCOPED_TRACE(testing::Message() << "conj " << conj << " transposed " << turned);
      // The transposed product pairs the rows of a with those of b, so b needs m rows there
      // instead of k.
      const auto a = operand<T>(m, k, 3), b = operand<T>(turned ? m : k, n, 4);
      auto left = turned ? transposed(a) : a;
      if (conj)
        for (T &x : left.values) x = conjugate(x);
      const auto c = product(left, b, how, true);

      // Rows that the call doesn't own stay.
      const index_t first = turned ? 1 : 3, last = turned ? k : 6;
      // The array ends with the last owned row of the last column: 9 * 5 + 6 = 51 elements for
      // rows 3 to 6. A write past that row in the last column would leave the array.
      std::vector<T> want(ldc * (n - 1) + last, make<T>([] { return 5; }));
      guarded<T> got(want, 1);
      for (int64_t i = first - 1; i < last; ++i) {
        // Owned rows are cleared before the entries go in, so places without an entry must become
        // 0 and not keep the 5. Columns are ldc apart: row 2 of column 1, counted from 0, is
        // element 11.
        for (int64_t j = 0; j < n; ++j) want[i + j * ldc] = T{};
        for (int64_t p = c.pointers[i] - 1; p < c.pointers[i + 1] - 1; ++p)
          want[i + (c.indices[p] - 1) * ldc] = c.values[p];
      }
      three_arrays<T> x(a), y(b);
      if (turned)
        zelk<T>.transposed_to_dense(&conj, &m, &k, &n, x.values, x.indices, x.pointers, y.values, y.indices, y.pointers,
                                    got, &ldc);
      else
        zelk<T>.to_dense(&conj, &first, &last, &n, x.values, x.indices, x.pointers, y.values, y.indices, y.pointers,
                         got, &ldc);
      EXPECT_TRUE(same_bits(got.values(), want));

      if (turned) continue;
      const index_t none = 0; // rows: nothing is touched
      zelk<T>.to_dense(&conj, &first, &none, &n, x.values, x.indices, x.pointers, y.values, y.indices, y.pointers, got,
                       &ldc);
      EXPECT_TRUE(same_bits(got.values(), want));
    }
  }
}

TYPED_TEST(products, all_roundings_are_products) {
  using T = TypeParam;
  // Small whole numbers make every product and sum exact, so the ways of rounding have nothing to
  // round and must agree with the plain formula. This checks the reference that the other tests
  // rely on.
  const auto x = whole_numbers<T>(3, 8);
  T want = x[2];
  if constexpr (is_complex<T>)
    want = {x[2].re + x[0].re * x[1].re - x[0].im * x[1].im, x[2].im + x[0].re * x[1].im + x[0].im * x[1].re};
  else
    want += x[0] * x[1];
  for (rounds how : {rounds::fused, rounds::second_part, rounds::first_part, rounds::product})
    EXPECT_TRUE(same_bits(add(how, x[0], x[1], x[2]), want));
}

} // namespace zelk::ZELK_WIDTH::test
