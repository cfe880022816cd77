// Products of block matrices with vectors.
#include <gtest/gtest.h>

#include "tests/spblas/bsr/blocks.h"
#include "tests/spblas/bsr/model.h"
#include "zelk_avx2/spblas_bsr.h"

namespace zelk::ZELK_WIDTH::test {

// Runs block matrix kernels over many block sizes and compares y with a scalar model. The checks
// by value draw whole numbers, whose sums don't depend on their order, and put NaN where a kernel
// must not read. The checks by bits draw numbers that round, so their models repeat the kernel's
// grouping of products and its fused steps; a change to either side shows in the last bit. The
// macros at the end run a check for each listed kernel, whose name gives the base and the
// triangle. Two tests with fixed numbers cover alpha = 1 and signed zeros.
static const int64_t sizes[] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 12, 14, 17, 18, 33};

// Block rows 3 to 6 of 7. Nothing else counts, and nothing else changes.
template <class T> void check_symmetric(member me, void(*kernel) ZELK_BSR_MVOUT_PAR_ARGS(index_t, T)) {
  const index_t first = 3, last = 6;
  const T alpha = number<T>(2, -1);
  for (int64_t size : sizes) {
    SCOPED_TRACE(size);
    stored_blocks<T> a = draw_blocks<T>({7, size, me.base});
    // The range counts from 1, so size 4 gives from = 8 and to = 24 of n = 28. A lower row reaches
    // back to column 0, so x and y are passed whole. An upper row has nothing before its own
    // diagonal, and there the kernel expects both vectors to begin at row `from`.
    const int64_t n = a.order(), from = (first - 1) * size, to = last * size, skipped = me.is_lower() ? 0 : from;
    std::vector<T> x = whole_numbers<T>(n, 2), y = whole_numbers<T>(n, 3), want = y;
    // This must run before the values are handed on, since it overwrites each entry that doesn't
    // count. The test goes by single entries and not by blocks, so the unused half of a diagonal
    // block turns to NaN too, and reading it would spoil the sum.
    a.for_entries([&](int64_t i, int64_t j, T &value) {
      const bool is_inside = me.is_lower() ? j <= i : j >= i;
      if (i < from || i >= to || !is_inside) {
        value = nans<T>(1)[0];
        return;
      }
      const T t = product_of(alpha, value);
      want[i] = sum_of(want[i], product_of(t, x[j]));
      // A stored entry stands for its mirror image as well. The diagonal is its own image and must
      // count once.
      if (i != j) want[j] = sum_of(want[j], product_of(t, x[i]));
    });
    const index_t lb = size;
    const guarded<T> values(a.values, 1), vector(x);
    guarded<T> result(y, 1);
    const guarded<index_t> columns(a.columns, 1), begins(a.begins), ends(a.ends, 1);
    kernel(&first, &last, nullptr, &lb, &alpha, values, columns, begins, ends, vector.data() + skipped,
           reinterpret_cast<T *>(reinterpret_cast<char *>(result.data()) + skipped * sizeof(T)));
    EXPECT_EQ(numbers_in(result.values()), numbers_in(want));
    // With first = 3 and last = 2 the range is empty. The kernel has to return before it touches
    // values, columns, ends, x or y, which are all null here.
    const index_t none = 2;
    kernel(&first, &none, nullptr, &lb, &alpha, nullptr, nullptr, begins, nullptr, nullptr, nullptr);
  }
}

// Blocks of 2 to 4, one beside the diagonal and one on it: alpha meets their sums, which are whole numbers here. What a
// row of real numbers adds to itself is rounded before.
template <class T>
void add_small_blocks(T alpha, int64_t size, member me, const T *blocks, const T *x, const T *own_x, T *own_y, T *y) {
  // The first size * size values are the block beside the diagonal, the next ones the diagonal
  // block. `direct` is row i of the first block times x, `image` is row i of its transpose times
  // own_x.
  for (int64_t i = 0; i < size; ++i) {
    T direct{}, image{}, diagonal{};
    for (int64_t k = 0; k < size; ++k) {
      // Blocks lie by rows with base 0 and by columns with base 1, so the two places swap roles
      // with the base.
      const int64_t along = i * size + k, down = k * size + i;
      const bool is_stored = me.is_lower() ? k <= i : k >= i;
      direct = sum_of(direct, product_of(blocks[me.base ? down : along], x[k]));
      image = sum_of(image, product_of(blocks[me.base ? along : down], own_x[k]));
      // A place outside the stored triangle is read from its mirror image. For a lower triangle
      // with base 0, size 2, i = 0 and k = 1, along is 1 and down is 2; the place isn't stored, so
      // entry 2, row 1 of column 0, is taken.
      diagonal =
          sum_of(diagonal, product_of(blocks[size * size + (is_stored == (me.base == 0) ? along : down)], own_x[k]));
    }
    // The two sums are added to own_y one after the other, each with its own product by alpha.
    // Adding them up first would round differently.
    for (const T &sum : {direct, diagonal}) own_y[i] = sum_of(own_y[i], half_fused_product(alpha, sum));
    if constexpr (is_complex<T>)
      y[i] = sum_of(y[i], half_fused_product(alpha, image));
    else
      y[i] = std::fma(alpha, image, y[i]);
  }
}

// A real block of 5 or 6 beside the diagonal: four products of a line meet by themselves.
template <class T> void add_medium_block(T alpha, int64_t size, const T *block, const T *x, T *y, const T *by, T *to) {
  // Each stored line is used twice: as a dot product with x that goes to y[i], and as an update of
  // `to` scaled by by[i].
  for (int64_t i = 0; i < size; ++i) {
    const T *const line = block + i * size;
    const auto entry = [&](int64_t k) { return alpha * line[k]; };
    // Products 0 and 2 form one sum, 1 and 3 the other. Size 6 fuses products 4 and 5 into these
    // sums before they meet, while size 5 fuses its last product straight into y[i] afterwards.
    T even = entry(0) * x[0] + entry(2) * x[2], odd = entry(1) * x[1] + entry(3) * x[3];
    if (size == 6) even = std::fma(entry(4), x[4], even), odd = std::fma(entry(5), x[5], odd);
    y[i] += even + odd;
    if (size == 5) y[i] = std::fma(entry(4), x[4], y[i]);
    // Alpha meets the entry first for size 5, but by[i] first for size 6. Mathematically that is
    // the same, in bits it isn't.
    for (int64_t k = 0; k < size; ++k)
      to[k] = size == 5 ? std::fma(entry(k), by[i], to[k]) : std::fma(line[k], alpha * by[i], to[k]);
  }
}

// One block beside the diagonal and one on it, by the model of lines but for sizes of 2 to 6.
template <class T> void check_symmetric_bits(member me, void(*kernel) ZELK_BSR_MVOUT_PAR_ARGS(index_t, T)) {
  // Neither 0.7 nor 0.3 is a binary fraction, so the place where alpha enters a product shows in
  // the result.
  const T alpha = number<T>(0.7, 0.3);
  for (int64_t size = 1; size <= 40; ++size) {
    const bool is_small = size >= 2 && size <= 4, is_medium = size == 5 || size == 6;
    if (is_medium && is_complex<T>) continue; // compared by value only
    SCOPED_TRACE(size);
    // True where a stored line of the diagonal block runs up to the diagonal: a lower triangle by
    // rows or an upper one by columns. In the other two cases the line starts at the diagonal.
    const bool is_lower = me.is_lower(), ends = is_lower != (me.base == 1);
    // The only row asked for is the second for a lower triangle and the first for an upper one,
    // since just these have a neighbour inside their triangle. The block beside the diagonal comes
    // first in both cases, so an upper row has its columns out of order. The base is added to
    // columns only.
    const index_t own = is_lower ? 2 : 1, lb = size, begins[] = {0, 0}, row_ends[] = {index_t(is_lower ? 0 : 2), 2},
                  columns[] = {index_t((is_lower ? 0 : 1) + me.base), index_t(own - 1 + me.base)};
    // Whole numbers keep the inner sums of small blocks exact, so the model needn't know their
    // order. y is rough for all sizes, so the final additions still round.
    const auto draw = [=](int64_t n, int seed) {
      return is_small ? whole_numbers<T>(n, seed) : rough_numbers<T>(n, seed);
    };
    const std::vector<T> values = draw(2 * size * size, 1), x = draw(2 * size, 2);
    std::vector<T> y = rough_numbers<T>(2 * size, 3), want = y;
    kernel(&own, &own, nullptr, &lb, &alpha, values.data(), columns, begins, row_ends, x.data(), y.data());

    const line_model<T> lines{size, alpha};
    // Finds the two halves of the vectors: for a lower triangle at = size and away = 0, for an
    // upper one at = 0 and away = size.
    const int64_t at = (own - 1) * size, away = size - at;
    const T *const other_x = x.data() + away, *const own_x = x.data() + at;
    T *const other_y = want.data() + away, *const own_y = want.data() + at;
    if (is_small) {
      add_small_blocks(alpha, size, me, values.data(), other_x, own_x, own_y, other_y);
      EXPECT_TRUE(same_bits(y, want));
      continue;
    }
    if (is_medium) {
      if constexpr (!is_complex<T>) {
        // With base 1 the lines are columns. A dot product of a line with own_x then belongs to
        // the other row's y, and the update goes to own_y; with base 0 it is the other way round.
        if (me.base)
          add_medium_block(alpha, size, values.data(), own_x, other_y, other_x, own_y);
        else
          add_medium_block(alpha, size, values.data(), other_x, own_y, own_x, other_y);
      }
    } else if (me.base) {
      lines.updates(values.data(), other_x, own_y);
      lines.dots(values.data(), own_x, other_y);
    } else {
      lines.dots(values.data(), other_x, own_y);
      lines.updates(values.data(), own_x, other_y);
    }
    // The diagonal block has to come last: it adds to own_y, which already holds the rounded share
    // of the first block.
    lines.symmetric(values.data() + size * size, ends, !wide_index && !ends, own_x, own_y);
    EXPECT_TRUE(same_bits(y, want));
  }
}

// ---- general matrices ----

// Block rows 3 to 5 of 7, of which one is empty in the second case. With beta = 0 y holds NaN.
template <class T> void check_general(member me, void(*kernel) ZELK_BSR_GEMVOUT_PAR_ARGS(index_t, T)) {
  for (int64_t size : sizes) {
    for (const T beta : {number<T>(0), number<T>(-3, 1)}) {
      // first = 1 covers block rows 1 to 3 with alpha = 1, first = 3 covers rows 3 to 5 with
      // another alpha. So a kernel that treats alpha = 1 apart is checked both ways.
      for (const index_t first : {1, 3}) {
        SCOPED_TRACE(size);
        const index_t last = first + 2, lb = size;
        const T alpha = number<T>(first == 1 ? 1 : 2, first == 1 ? 0 : 1);
        stored_blocks<T> a = draw_blocks<T>({7, size, me.base});
        const int64_t from = (first - 1) * size, to = last * size;
        const std::vector<T> x = whole_numbers<T>(a.order(), 2);
        std::vector<T> y = whole_numbers<T>(a.order(), 3), want = y;
        for (int64_t i = from; i < to; ++i) {
          // Zero times NaN is NaN, so a kernel passes only if it overwrites y when beta is zero.
          // `want` is scaled from the finite numbers drawn before.
          if (is_zero(beta)) y[i] = nans<T>(1)[0];
          want[i] = product_of(beta, want[i]);
        }
        a.for_entries([&](int64_t i, int64_t j, T &value) {
          if (i < from || i >= to)
            value = nans<T>(1)[0];
          else
            want[i] = sum_of(want[i], product_of(product_of(alpha, value), x[j]));
        });
        const guarded<T> values(a.values, 1), vector(x);
        guarded<T> result(y, 1);
        const guarded<index_t> columns(a.columns, 1), begins(a.begins), ends(a.ends, 1);
        // Unlike the upper symmetric kernels, these take x and y from row 1 on, even when first is
        // 3.
        kernel(&first, &last, nullptr, &lb, &alpha, values, columns, begins, ends, vector, &beta, result);
        EXPECT_EQ(numbers_in(result.values()), numbers_in(want));
      }
    }
  }
}

// Row r of a block row, by the rules of small blocks: the blocks are the terms of a sum.
template <class T> T small_row(int base, int64_t size, int64_t r, int64_t blocks, const T *values, const T *x) {
  constexpr bool is_s = std::is_same_v<T, float>, is_d = std::is_same_v<T, double>;
  // Adds the share of block b in row r to a running sum. `add_up` decides in which order the
  // blocks come and which sums they join.
  const auto add = [&](T &sum, int64_t b, bool rounds) {
    const auto entry = [&](int64_t k) { return values[b * size * size + (base ? k * size + r : r * size + k)]; };
    const T *const part = x + b * size;
    if constexpr (!is_complex<T>) {
      const auto product = [&](int64_t k) { return entry(k) * part[k]; };
      // The last row of a 3 by 3 block fuses its first product into the sum, then adds the other
      // two as a pair.
      if (base == 0 && is_d && size == 3 && r == 2) {
        sum = std::fma(entry(0), part[0], sum) + (product(1) + product(2));
        return;
      }
      // The last row of a 5 by 5 block is summed completely, as (0 + 2) + (1 + 3) with product 4
      // fused in, before it meets the running sum in one addition.
      if (base == 0 && size == 5 && r == 4) {
        sum += std::fma(entry(4), part[4], (product(0) + product(2)) + (product(1) + product(3)));
        return;
      }
    }
    for (int64_t k = 0; k < size; ++k)
      sum = rounds ? add_rounded(sum, entry(k), part[k]) : add_fused(sum, entry(k), part[k]);
  };
  row_sum how = is_complex<T> || (is_d && base == 1 && size == 2) ? one_by_one : rounded_one_by_one;
  // This and the next two lines override the choice above for blocks by rows, so they must stay
  // below it. For size 2, single complex numbers go by_8, double complex ones by_4 and real ones
  // rounded_by_4.
  if (base == 0 && size == 2) how = is_complex<T> ? (is_single<T> ? by_8 : by_4) : rounded_by_4;
  if (base == 0 && is_s && size == 3) how = rounded_by_8;
  if (base == 0 && is_s && size == 4) how = half_rounded_by_8;
  return add_up<T>(how, blocks, add);
}

// Takes one block row with all its blocks side by side and models it in two ways. For sizes 2 to 6
// the row is summed first, and alpha and beta meet the finished sum. For the others y is scaled by
// beta first, and alpha goes into the single terms.
template <class T> void check_general_bits(member me, void(*kernel) ZELK_BSR_GEMVOUT_PAR_ARGS(index_t, T)) {
  constexpr bool is_s = std::is_same_v<T, float>, is_d = std::is_same_v<T, double>;
  const T alpha = number<T>(0.7, 0.3), beta = number<T>(-0.4, 0.9);
  // Eleven is no multiple of 4 or 8, so groups of either size leave three blocks over.
  const index_t one = 1, blocks = 11, begin = 0;
  std::vector<index_t> columns(blocks);
  for (index_t b = 0; b < blocks; ++b) columns[b] = b + me.base;
  for (int64_t size = 1; size <= 40; ++size) {
    SCOPED_TRACE(size);
    const index_t lb = size;
    const std::vector<T> values = rough_numbers<T>(blocks * size * size, 1), x = rough_numbers<T>(blocks * size, 2);
    std::vector<T> y = rough_numbers<T>(size, 3), want = y;
    kernel(&one, &one, nullptr, &lb, &alpha, values.data(), columns.data(), &begin, &blocks, x.data(), &beta, y.data());

    if (size >= 2 && size <= 6) {
      for (int64_t r = 0; r < size; ++r) {
        const T sum = small_row(me.base, size, r, blocks, values.data(), x.data()), old = want[r];
        // Which product is rounded before the fused step depends on the kernel. Doubles by columns
        // round beta * old first for size 2 and round both products for sizes 3 to 6; other real
        // kernels round alpha * sum and fuse beta * old.
        if constexpr (is_complex<T>)
          want[r] = test::add_half_fused(half_fused_product(sum, alpha), old, beta);
        else if (is_d && me.base)
          want[r] = size == 2 ? std::fma(alpha, sum, beta * old) : alpha * sum + beta * old;
        else
          want[r] = std::fma(beta, old, alpha * sum);
      }
    } else {
      const line_model<T> lines{size, alpha, false, is_s};
      // Must precede the loop over blocks, which adds to the scaled y.
      for (T &v : want) v = half_fused_product(beta, v);
      for (int64_t b = 0; b < blocks; ++b) {
        const T *const block = values.data() + b * size * size, *const part = x.data() + b * size;
        const bool is_special = size == 10 || size == 14 || size == 18;
        if (me.base && is_d) {
          for (int64_t k = 0; k < size; ++k) {
            for (int64_t i = 0; i < size; ++i) {
              const T a = block[k * size + i];
              // Rows in whole groups of four multiply the entry by alpha * part[k]; the rows left
              // over multiply alpha into the entry first. With size 10 that means rows 0 to 7 and
              // rows 8 and 9.
              want[i] = add_rounded(want[i], i < size / 4 * 4 ? a : product_of(a, alpha),
                                    i < size / 4 * 4 ? product_of(alpha, part[k]) : part[k]);
            }
          }
        } else if (me.base) {
          lines.updates(block, part, want.data());
        } else if (!is_special) {
          lines.dots(block, part, want.data());
        } else {
          // Size 10 adds term by term, rounding each product for doubles. Size 14 goes by_4_2, and
          // so does size 18 except for floats, which go by_8_2.
          const row_sum how = size == 10           ? (is_d ? rounded_one_by_one : one_by_one)
                              : size == 18 && is_s ? by_8_2
                                                   : by_4_2;
          for (int64_t i = 0; i < size; ++i) {
            const auto add = [&](T &sum, int64_t k, bool rounds) {
              const T t = lines.scaled(block[i * size + k]);
              sum = rounds ? add_rounded(sum, t, part[k]) : add_fused(sum, t, part[k]);
            };
            // The sum starts from the scaled y instead of being added to it at the end.
            want[i] = add_up<T>(how, size, add, want[i]);
          }
        }
      }
    }
    EXPECT_TRUE(same_bits(y, want));
  }
}

// The name serves twice, as text to look up the member and as part of the kernel's own name. The
// braces end the trace with each kernel, so a failure names only the one that ran.
#define CHECK(check, name, form)                                                                                       \
  {                                                                                                                    \
    SCOPED_TRACE(#name);                                                                                               \
    check(member_named(#name), ZELK_SPBLAS(name##form));                                                               \
  }
#define CHECK_SYMMETRIC(T, name) CHECK(check_symmetric<T>, name, __mvout_par)
#define CHECK_SYMMETRIC_BITS(T, name) CHECK(check_symmetric_bits<T>, name, __mvout_par)

#define CHECK_GENERAL(T, name) CHECK(check_general<T>, name, __gemvout_par)
#define CHECK_GENERAL_BITS(T, name) CHECK(check_general_bits<T>, name, __gemvout_par)

// clang-format off
TEST(bsr_vectors, symmetric) { ZELK_BSR_SYMMETRIC_PRODUCTS(CHECK_SYMMETRIC) }
TEST(bsr_vectors, symmetric_bits) { ZELK_BSR_SYMMETRIC_PRODUCTS(CHECK_SYMMETRIC_BITS) }
TEST(bsr_vectors, general) { ZELK_BSR_GENERAL_PRODUCTS(CHECK_GENERAL) }
TEST(bsr_vectors, general_bits) { ZELK_BSR_GENERAL_PRODUCTS(CHECK_GENERAL_BITS) } // clang-format on

// With alpha = 1 some sizes round beta·y before anything is added to it, but only with 32-bit indices.
TEST(bsr_vectors, general_without_alpha) {
  const index_t one = 1, size = 3, column = 0, begin = 0;
  // beta * beta is 1 + 2^-29 + 2^-60, and a double near 1 loses the last term. Rounded first, the
  // result is 2^-29; fused, it keeps the 2^-60. `next` is the double right after 1, so it shows
  // that only an alpha of exactly 1 takes the other way.
  const double beta = 1 + 0x1p-30, next = 1 + 0x1p-52, alpha = 1;
  const std::vector<double> values(9, 1), x{-1, 0, 0};
  for (const double *by : {&alpha, &next}) {
    std::vector<double> y(3, beta);
    ZELK_SPBLAS(dbsr0ng__c__gemvout_par)
    (&one, &one, nullptr, &size, by, values.data(), &column, &begin, &one, x.data(), &beta, y.data());
    const bool scales_first = !wide_index && by == &alpha;
    EXPECT_EQ(y[0], scales_first ? beta * beta - 1 : std::fma(beta, beta, -*by));
  }
}

// A whole row that adds nothing leaves y alone, but only where a row is summed apart.
TEST(bsr_vectors, symmetric_zeros) {
  for (int64_t size : {3, 5}) {
    const index_t one = 1, lb = size, column = 0, begin = 0, end = 1;
    const double alpha = 1;
    // All products are +0, and -0 plus +0 gives +0. So the sign of y tells whether anything was
    // added: it stays for size 3 and is lost for size 5.
    const std::vector<double> values(size * size, 1.), x(size);
    std::vector<double> y(size, -0.);
    ZELK_SPBLAS(dbsr0nslnc__mvout_par)
    (&one, &one, nullptr, &lb, &alpha, values.data(), &column, &begin, &end, x.data(), y.data());
    for (double v : y) EXPECT_EQ(std::signbit(v), size == 3);
  }
}

} // namespace zelk::ZELK_WIDTH::test
