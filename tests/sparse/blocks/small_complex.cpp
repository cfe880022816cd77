// Complex matrices with blocks of size 2 and 3 times vectors, to the last bit.
#include "storage/mv_cases.h"
#include "tests/sparse/blocks/complex_formulas.h"
#include "tests/sparse/blocks/kinds.h"
#include "tests/sparse/blocks/model.h"

namespace zelk::test::ZELK_WIDTH {

// Blocks are taken side by side in rows that one call works, and in a row where their columns ascend. That changes no
// bit: in rows of many lengths, and in groups of rows that are alike.
template <class T> static void check_rows(const matrix_kind &me, int32_t operation, int32_t layout) {
  constexpr index_t rows = 12;
  const index_t n = rows * me.size;
  // The matrix is filled as a general one whatever kind is tested, so no block holds NaN. Rows 0
  // to 7 differ in length and row 5 is empty; rows 8 to 11 all store columns 5 to 11 and so form a
  // group that is alike.
  const auto a =
      fill_blocks({{sparse_general, 0, 0}, me.size}, rows, rows, rough_numbers<T>(size_t(n) * n, me.size),
                  [](index_t row, index_t column) { return row < 8 ? has_block(row, column) : column >= 5; });
  storage how{.format = sparse_bsr, .block_size = me.size, .block_layout = layout};
  const stored_matrix<T> stored(a, how);
  // Blocks of a gathered row add onto the same elements, so their order must stay as it is.
  // Scattered blocks of a row go to the elements of their own columns, where another order within
  // the row changes nothing.
  how.reversed = find_mv_case(false, operation, me.descr).form == mv_form::scatter;
  const stored_matrix<T> maybe_reversed(a, how);
  const auto x = rough_numbers<T>(n, 9), old = rough_numbers<T>(n, 10);
  std::vector<T> together = old, apart = old;
  // x[0] and x[1] serve as alpha and beta. Both layouts and all kinds use the same x and the same
  // old y.
  const auto multiply = [&](const stored_matrix<T> &m, index_t begin, index_t end, std::vector<T> &y) {
    mv_kernels<T>::by_blocks(begin, end, 0, m.starts.data(), m.ends.data(), m.indices.data(), m.values.data(), x[0],
                             x[1], x.data(), y.data(), operation, me.descr, layout != sparse_row_major, me.size);
  };
  // One call sees all twelve rows and may work several at once. The calls below see a single row
  // each, in ascending order, so rows can't be combined there.
  multiply(stored, 0, rows, together);
  for (index_t i = 0; i < rows; ++i) multiply(maybe_reversed, i, i + 1, apart);
  EXPECT_TRUE(same_bits(together, apart)) << "element " << sizeof(T);
}

TEST(small_complex_blocks, give_the_same_bits_side_by_side) {
  const auto test = [](const matrix_kind &me) {
    for (int32_t operation = sparse_as_is; operation <= sparse_conjugate_transposed; ++operation) {
      for (const int32_t layout : {sparse_row_major, sparse_column_major}) {
        check_rows<zelk_complex_float>(me, operation, layout);
        check_rows<zelk_complex_double>(me, operation, layout);
      }
    }
  };
  // Every type, fill and diagonal is run, those with one triangle included.
  for_each_kind(2, test), for_each_kind(3, test);
}

// One formula for a block, and for its mirror image if that counts, too.
struct formula_case {
  // Only names the case in the message of a failure.
  const char *name;
  sparse_descr descr;
  int32_t operation;
  index_t size;
  int layout; // -1: both
  // The block lies on the diagonal, so x and y come from the same block row.
  bool diagonal;
  // y + op(B)·x, from the block by rows
  using formula = fresh_elements (*)(const std::vector<zelk_complex_float> &numbers);
  // `own` gives what the block adds to its row, `spread` what it adds to the elements of its
  // column. nullptr means that it adds nothing there.
  formula own, spread;
};

// The formula `name` of a family. The numbers are the block by rows or, transposed, by columns, x and y.
template <class Family, fresh_elements (Family::*name)() const, bool transposed = false>
static fresh_elements by(const std::vector<zelk_complex_float> &numbers) {
  using R = std::conditional_t<std::is_base_of_v<block_numbers<float>, Family>, float, double>;
  // Fifteen complex numbers as thirty real ones: nine of the block, three of x, three of y. This
  // must match block_numbers in size and order, as the bits are taken over as they are.
  std::array<R, 30> all{};
  for (int k = 0; k < 15; ++k) {
    // Only the nine numbers of the block are transposed, x and y stay in place. Index 1 takes
    // number 3 and index 5 takes number 7.
    const auto x = numbers[k < 9 && transposed ? k % 3 * 3 + k / 3 : k];
    all[2 * k] = x.re, all[2 * k + 1] = x.im;
  }
  // A family that isn't built on float gets its numbers in double. They come from float, so that
  // step is exact.
  return (Family{std::bit_cast<block_numbers<R>>(all)}.*name)();
}

using P = plain_formulas;
using C = conjugated_formulas;
using H = hermitian_formulas;
using U = triangle_formulas;
// Short names for the table below. `any` is no layout of its own: the test then takes both in
// turn.
constexpr int32_t N = sparse_as_is, T = sparse_transposed, CT = sparse_conjugate_transposed;
constexpr int rows = sparse_row_major, columns = sparse_column_major, any = -1;
constexpr sparse_descr general{sparse_general, sparse_full, sparse_non_unit},
    block_lower{sparse_block_triangular, sparse_lower, sparse_non_unit},
    lower{sparse_triangular, sparse_lower, sparse_non_unit}, lower_ones{sparse_triangular, sparse_lower, sparse_unit},
    upper_ones{sparse_triangular, sparse_upper, sparse_unit},
    symmetric_ones{sparse_symmetric, sparse_lower, sparse_unit};
constexpr sparse_descr hermitian(int32_t fill, int32_t diag) { return {sparse_hermitian, fill, diag}; }
constexpr int32_t L = sparse_lower, R = sparse_upper, D = sparse_non_unit, I = sparse_unit;

// Scattered blocks have only a `spread`, read transposed, since the formulas expect the block by
// rows. Hermitian blocks off the diagonal have both, the plain block for the row and the
// conjugated mirror image for the column. Conjugate transposing such a matrix changes nothing, so
// both operations share one set of formulas. Diagonal blocks use `own` even when scattered, as row
// and column are the same.
const formula_case formula_cases[] = {
    {"block-triangular", block_lower, N, 2, any, false, by<P, &P::two_on_and_on>, nullptr},
    {"block-triangular", block_lower, N, 3, any, false, by<P, &P::three_on_and_on>, nullptr},
    {"block-triangular", block_lower, T, 2, any, false, nullptr, by<P, &P::two, true>},
    {"block-triangular", block_lower, T, 3, any, false, nullptr, by<P, &P::three, true>},
    {"block-triangular", block_lower, CT, 2, rows, false, nullptr, by<C, &C::two_by_rows, true>},
    {"block-triangular", block_lower, CT, 2, columns, false, nullptr, by<C, &C::two_by_columns, true>},
    {"block-triangular", block_lower, CT, 3, any, false, nullptr, by<C, &C::three, true>},
    {"general", general, T, 3, any, false, nullptr, by<P, &P::three, true>},
    {"general", general, CT, 3, any, false, nullptr, by<C, &C::three, true>},
    {"triangular", lower, N, 3, any, false, by<P, &P::three>, nullptr},
    {"triangular with ones", lower_ones, N, 3, any, true, by<P, &P::lower_with_ones>, nullptr},
    {"triangular with ones", lower_ones, CT, 2, any, true, by<U, &U::lower_two>, nullptr},
    {"triangular with ones", lower_ones, CT, 3, any, true, by<U, &U::lower_three>, nullptr},
    {"triangular with ones", upper_ones, CT, 2, any, true, by<U, &U::upper_two>, nullptr},
    {"triangular with ones", upper_ones, CT, 3, any, true, by<U, &U::upper_three>, nullptr},
    {"symmetric with ones", symmetric_ones, CT, 2, any, true, by<U, &U::symmetric_two>, nullptr},
    {"symmetric with ones", symmetric_ones, CT, 3, any, true, by<U, &U::symmetric_three>, nullptr},
    {"Hermitian", hermitian(L, D), N, 2, any, false, by<P, &P::two>, by<C, &C::two, true>},
    {"Hermitian", hermitian(R, D), CT, 3, any, false, by<P, &P::three>, by<C, &C::three, true>},
    {"Hermitian", hermitian(L, D), N, 2, any, true, by<H, &H::lower_two>, nullptr},
    {"Hermitian", hermitian(L, D), CT, 3, any, true, by<H, &H::lower_three>, nullptr},
    {"Hermitian", hermitian(L, I), N, 2, any, true, by<H, &H::lower_two_with_ones>, nullptr},
    {"Hermitian", hermitian(L, I), CT, 3, any, true, by<H, &H::lower_three_with_ones>, nullptr},
    {"Hermitian", hermitian(R, D), N, 2, any, true, by<H, &H::upper_two>, nullptr},
    {"Hermitian", hermitian(R, D), CT, 3, any, true, by<H, &H::upper_three>, nullptr},
    {"Hermitian", hermitian(R, I), N, 2, any, true, by<H, &H::upper_two_with_ones>, nullptr},
    {"Hermitian", hermitian(R, I), CT, 3, any, true, by<H, &H::upper_three_with_ones>, nullptr},
};

// Rough numbers, or few of very different size: their products cancel, so that sums in double show their order, too.
static std::vector<zelk_complex_float> telling_numbers(size_t n, int seed) {
  // Even seeds draw from ±1 and ±2^60. In double 2^60 + 1 is 2^60 again, so (2^60 + 1) - 2^60
  // gives 0 but (2^60 - 2^60) + 1 gives 1. A product of two is at most 2^120 and still fits a
  // float.
  if (seed % 2) return rough_numbers<zelk_complex_float>(n, seed);
  random_source random(seed);
  std::vector<zelk_complex_float> all(n);
  for (auto &x : all)
    x = make<zelk_complex_float>([&] { return std::array{1., -1., 0x1p60, -0x1p60}[random.below(4)]; });
  return all;
}

// alpha·s + beta·y, for most elements and for the first two of a triangle with ones in blocks of size 3.
static zelk_complex_float finished(bool apart, zelk_complex_float alpha, zelk_complex_float s, zelk_complex_float beta,
                                   zelk_complex_float y) {
  if (!apart) return scaled(alpha, s, beta, y);
  if (is_zero(beta)) return product_of(alpha, s);
  // Apart means that alpha.re·s.re meets y.re·beta.re and the two negative products meet each
  // other, before one addition joins the pairs. scaled nests all four in one chain instead, which
  // can round differently.
  return {std::fma(y.re, beta.re, alpha.re * s.re) + std::fma(-y.im, beta.im, -(alpha.im * s.im)),
          std::fma(beta.re, y.im, std::fma(beta.im, y.re, alpha.re * s.im + alpha.im * s.re))};
}

// Block row 1 of three stores a block twice, so that the second meets the sum of the first.
TEST(small_complex_blocks, are_summed_by_their_formulas) {
  using E = zelk_complex_float;
  for (const formula_case &me : formula_cases) {
    for (int seed = 1; seed <= 200; ++seed) {
      // The middle row has a neighbour on each side: column 0 for lower and full fills, 2 for
      // upper ones, 1 for the diagonal.
      const index_t n = me.size, column = me.diagonal ? 1 : me.descr.fill == sparse_upper ? 2 : 0;
      // seed % 2 already picks the sort of numbers, so the layout goes by the next bit. Seeds 1 to
      // 4 give 0, 1, 1, 0, and each sort meets both layouts.
      const int layout = me.layout == any ? seed / 2 % 2 : me.layout == columns;
      // Nine numbers are drawn per block even for size 2, which uses 0, 1, 3 and 4 of them. The
      // offsets of the seeds are even, so blocks, x and y are of the same sort.
      const auto blocks = telling_numbers(18, seed), x = telling_numbers(3 * n, seed + 100);
      const auto old = telling_numbers(3 * n, seed + 200), scalars = rough_numbers<E>(2, seed);
      // Every third seed tests a beta of zero.
      const E alpha = scalars[0], beta = seed % 3 ? scalars[1] : E{};
      const bool gathers = find_mv_case(false, me.operation, me.descr).form == mv_form::gather;
      // Gathered sums start from zero and are scaled at the end, anything else adds onto the old
      // y.
      auto want = gathers ? std::vector<E>(3 * n) : old, got = old;
      // Rows 0 and 2 are empty and row 1 holds both blocks, in the same column. The call passes
      // `starts` and `starts + 1` as the begins and ends of the rows.
      const index_t starts[] = {0, 0, 2, 2}, indices[] = {column, column};
      std::vector<E> values(2 * n * n);
      for (int p = 0; p < 2; ++p) {
        for (int r = 0; r < n; ++r) {
          for (int c = 0; c < n; ++c) values[p * n * n + (layout ? c * n + r : r * n + c)] = blocks[9 * p + 3 * r + c];
        }
        const auto add = [&](formula_case::formula formula, index_t from, index_t to) {
          if (!formula) return;
          std::vector<E> numbers(blocks.begin() + 9 * p, blocks.begin() + 9 * p + 9);
          // The nine numbers grow to fifteen with zeros. x goes to 9 and y to 12, so for size 2
          // the places 11 and 14 stay zero.
          numbers.resize(15);
          std::copy_n(&x[from * n], n, &numbers[9]), std::copy_n(&want[to * n], n, &numbers[12]);
          // The result replaces what it was computed from, and the next formula reads it as its y.
          std::copy_n(formula(numbers).y.begin(), n, &want[to * n]);
        };
        add(me.own, column, 1), add(me.spread, 1, column);
      }
      // The call covers row 1 only, so the other rows must keep their old numbers and are not even
      // multiplied by beta.
      for (index_t i = 0; gathers && i < 3 * n; ++i) {
        // With n = 3 and ones, elements 3 and 4 of y are finished apart and element 5 like all
        // others.
        const bool own = i / n == 1, apart = n == 3 && i % n < 2 && me.descr.diag == sparse_unit;
        want[i] = own ? finished(apart, alpha, want[i], beta, old[i]) : old[i];
      }
      EXPECT_EQ(mv_kernels<E>::by_blocks(1, 2, 0, starts, starts + 1, indices, values.data(), alpha, beta, x.data(),
                                         got.data(), me.operation, me.descr, layout, n),
                sparse_success);
      EXPECT_TRUE(same_bits(got, want)) << me.name << " fill " << me.descr.fill << " diagonal " << me.descr.diag
                                        << " operation " << me.operation << " size " << n << " layout " << layout
                                        << (me.diagonal ? " diagonal block" : "") << " seed " << seed;
    }
  }
}

// Matrices that are used whole sum every other block apart, and the last of an odd number onto both. Double complex
// blocks of size 2 do so with 32-bit indices only.
TEST(small_complex_blocks, take_turns_in_general_matrices) {
  const auto test = []<class E>(E, bool takes_turns, index_t n) {
    using R = real_of<E>;
    // Added to 1 one at a time, each of these is lost. Taking turns gives 1 + small = 1 and small
    // + small = 2·small, together 1 + 2·small. The fifth then makes a tie that goes to 1 +
    // 4·small.
    const R small = std::numeric_limits<R>::epsilon() / 2; // a tie, which goes to the even neighbour
    std::vector<E> values(5 * n * n);
    for (index_t p = 0; p < 5; ++p) {
      // All five blocks are multiples of the identity in column 0, so with x = 1 each element of y
      // sums the same five numbers: one 1 and four small ones.
      for (index_t r = 0; r < n; ++r) values[(p * n + r) * n + r] = {p ? small : 1, 0};
    }
    const index_t starts[] = {0, 5}, indices[5] = {};
    const std::vector<E> x(n, E{1, 0});
    std::vector<E> y(n);
    mv_kernels<E>::by_blocks(0, 1, 0, starts, starts + 1, indices, values.data(), {1, 0}, {}, x.data(), y.data(),
                             sparse_as_is, {sparse_general, 0, 0}, 0, n);
    // alpha is 1 and beta 0, so y is the bare sum and shows the order directly.
    EXPECT_EQ(y[n - 1].re, takes_turns ? 1 + 4 * small : 1);
  };
  for (const index_t n : {2, 3}) {
    test(zelk_complex_float{}, true, n);
    test(zelk_complex_double{}, n == 3 || !wide_index, n);
  }
}

// Double complex sums take the products of a column one after another, but for the negative ones, which meet before.
TEST(small_complex_blocks, add_conjugated_products_of_doubles_in_turn) {
  using E = zelk_complex_double;
  const index_t starts[] = {0, 1}, column = 0;
  for (int seed = 0; seed < 40; ++seed) {
    // Sizes 2 and 3 alternate, twenty seeds each.
    const index_t n = 2 + seed % 2;
    const auto block = rough_numbers<E>(n * n, seed), x = rough_numbers<E>(n, seed + 100);
    auto want = rough_numbers<E>(n, seed + 200), got = want;
    for (index_t c = 0; c < n; ++c) {
      // conj(a)·x has the imaginary part x.im·a.re - x.re·a.im. The first products go onto y one
      // by one; the second ones gather here from zero and are subtracted once, after the last row.
      double negative = 0;
      for (index_t r = 0; r < n; ++r) {
        const E a = block[c * n + r];
        want[c].re = std::fma(x[r].im, a.im, std::fma(x[r].re, a.re, want[c].re));
        want[c].im = std::fma(x[r].im, a.re, want[c].im);
        negative = std::fma(x[r].re, a.im, negative);
      }
      want[c].im -= negative;
    }
    // Both scalars are zero, yet the result must build on the old y: this form doesn't scale.
    mv_kernels<E>::by_blocks(0, 1, 0, starts, starts + 1, &column, block.data(), {}, {}, x.data(), got.data(), CT,
                             block_lower, columns, n);
    EXPECT_TRUE(same_bits(got, want)) << "size " << n;
  }
}

// Imaginary products that cancel join a sum as +0, which turns a -0 positive.
TEST(small_complex_blocks, add_what_cancels_in_conjugated_products) {
  using E = zelk_complex_double;
  const index_t starts[] = {0, 1}, column = 0;
  // Column 0 holds i and -i, so the imaginary products for y[0] are -1 and 1 and cancel to +0. The
  // -0 in x keeps the remaining products from turning the sum positive by themselves.
  const E block[4] = {{0, 1}, {}, {0, -1}, {}}, x[2] = {{1, -0.0}, {1, -0.0}};
  std::vector<E> y = {{0, -0.0}, {}};
  mv_kernels<E>::by_blocks(0, 1, 0, starts, starts + 1, &column, block, {}, {}, x, y.data(), CT, block_lower, 0, 2);
  // -0 + 0 is +0, while -0 - 0 would stay -0. The bits therefore tell whether the cancelled
  // products are added or subtracted, which no sum other than zero could show.
  EXPECT_TRUE(same_bits(y, std::vector<E>(2)));
}

} // namespace zelk::test::ZELK_WIDTH
