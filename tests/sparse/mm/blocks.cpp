// The kernels of BSR matrices times dense ones.
#include "rounding/products.h"
#include "sparse/kernels.h"
#include "tests/sparse/mm/operands.h"
#include "tests/support/steps.h"
#include "tests/support/sums.h"

namespace zelk::test::ZELK_WIDTH {

using namespace zelk::ZELK_WIDTH;
using zelk::fma; // the compiler turns the sign of a zero in -std::fma(a, b, c)

// Checks the BSR times dense kernels in two ways. With whole numbers the result must equal a plain
// dense product; with rough numbers and signed zeros it must equal a model that repeats the
// kernel's order of operations and roundings. For the model, check_bits gathers the terms that
// each element of the result meets, block by block, and hands them to real_element, or for complex
// types to by_rows or complex_by_columns and then finish_complex. A kernel that fuses or orders
// its operations differently needs the matching branch here changed with it.
template <class T> inline constexpr bool is_c = std::is_same_v<T, zelk_complex_float>;
template <class T> inline constexpr bool is_z = std::is_same_v<T, zelk_complex_double>;

// `size` is the order of a block and `n` the number of columns of the dense matrices; the two
// layouts vary independently.
struct block_case {
  index_t size, n;
  bool blocks_by_columns, dense_by_columns;
  index_t base = 0;
};

// Three block rows, the second one without blocks, and one that has the same block column twice.
template <class T> struct drawn_blocks {
  // Counted in blocks, so the matrix has 3 * size rows and 4 * size columns.
  static constexpr index_t rows = 3, columns = 4;
  index_t size, base;
  // Block row 0 holds block columns 3 and 0, out of order, and row 2 holds 1, 2 and 1 again.
  std::vector<index_t> pointers{0, 2, 2, 5}, indices{3, 0, 1, 2, 1};
  std::vector<T> values;
  bool by_columns;
  drawn_blocks(const block_case &how, std::vector<T> values)
      : size(how.size), base(how.base), values(std::move(values)), by_columns(how.blocks_by_columns) {
    for (index_t &x : pointers) x += base;
    for (index_t &x : indices) x += base;
  }
  static size_t elements(index_t size) { return 5 * size * size; }
  // Element (r, k) of block p, which counts from 0 whatever the base. With size 2, element (0, 1)
  // of block 1 is value 5 when blocks are stored by rows and 6 when by columns.
  T at(index_t p, index_t r, index_t k) const {
    return values[(p * size + (by_columns ? k : r)) * size + (by_columns ? r : k)];
  }
};

template <class T> static dense_matrix<T> multiply(const block_case &how, const drawn_blocks<T> &a, T alpha,
                                                   const dense_matrix<T> &b, T beta, const dense_matrix<T> &old) {
  const guarded<T> values(a.values);
  const guarded<index_t> indices(a.indices), pointers(a.pointers);
  const dense_operand<T> dense_b(b, !how.dense_by_columns);
  dense_operand<T> c(old, !how.dense_by_columns);
  // The kernel gets all three block rows, and its return value must be 0.
  EXPECT_EQ(mm_kernels<T>::blocks(0, a.rows, -1, how.n, how.size, how.blocks_by_columns, pointers, indices, values,
                                  alpha, how.dense_by_columns, dense_b.data, dense_b.ld, beta, c.data, c.ld, how.base),
            0);
  return c.read();
}

static testing::Message name_of(const block_case &how) {
  return testing::Message() << "size " << how.size << ", " << how.n << " columns, blocks by "
                            << (how.blocks_by_columns ? "columns" : "rows") << ", dense by "
                            << (how.dense_by_columns ? "columns" : "rows");
}

template <class Test>
static void for_layouts(std::initializer_list<index_t> sizes, std::initializer_list<index_t> widths, const Test &test) {
  for (const index_t size : sizes) {
    for (const index_t n : widths) {
      for (const int layouts : {0, 1, 2, 3}) {
        // Bit 0 of `layouts` selects the block layout and bit 1 the dense one. The base follows
        // the parity of size + n, so both bases occur without doubling the number of cases.
        const block_case how = {size, n, layouts % 2 == 1, layouts > 1, (size + n) % 2};
        SCOPED_TRACE(name_of(how));
        for_each_type([&]<class T>(T) { test(T{}, how); });
      }
    }
  }
}

// ---- whole numbers ----

TEST(sparse_mm_blocks, multiplies_all_sizes_and_layouts) {
  for_layouts({1, 2, 3, 4, 5, 6, 7, 8, 9, 12, 16, 17}, {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 12, 16, 17, 33},
              []<class T>(T, const block_case &how) {
                const index_t size = how.size, m = 3 * size, k = 4 * size;
                const drawn_blocks<T> a(how, whole_numbers<T>(drawn_blocks<T>::elements(size), 1));
                dense_matrix<T> dense(m, k);
                for (index_t i = 0; i < 3; ++i) {
                  for (index_t p = a.pointers[i] - a.base; p < a.pointers[i + 1] - a.base; ++p) {
                    for (index_t e = 0; e < size * size; ++e) {
                      T &x = dense(i * size + e / size, (a.indices[p] - a.base) * size + e % size);
                      // Added rather than assigned, because the repeated block column puts two
                      // blocks in one place.
                      x = sum_of(x, a.at(p, e / size, e % size));
                    }
                  }
                }
                const auto b = filled(k, how.n, whole_numbers<T>(k * how.n, 2));
                const auto product = dense * b;
                const T alpha = number<T>(2, -1);
                // Zeros of either sign must all count as zero; for complex types the first value
                // is not zero, as its imaginary part is 1.
                for (const T beta : {number<T>(0, 1), number<T>(3), number<T>(0, -0.0), number<T>(-0.0)}) {
                  const auto old =
                      filled(m, how.n, is_zero(beta) ? nans<T>(m * how.n) : whole_numbers<T>(m * how.n, 3));
                  auto c = multiply(how, a, alpha, b, beta, old);
                  for (size_t e = 0; e < c.elements.size(); ++e) {
                    T want = product_of(alpha, product.elements[e]);
                    if (!is_zero(beta)) want = sum_of(want, product_of(beta, old.elements[e]));
                    // Each element becomes 0 if it matches and 1 if not, to be compared with a
                    // zero matrix. Testing the difference lets zeros of opposite sign match, and a
                    // NaN counts as a mismatch.
                    c.elements[e] = is_zero(sum_of(c.elements[e], negated(want))) ? T{} : number<T>(1);
                  }
                  EXPECT_TRUE(c == dense_matrix<T>(m, how.n));
                }
              });
}

// ---- every bit ----

// One row of a block and what it meets in B.
template <class T> struct block_terms { std::vector<T> a, b; };

// Adds a * x with a single rounding per step: first the products with x.re, then those with x.im.
// Swapping a and x can therefore change the last bit.
template <class T> static T add_fused(T sum, T a, T x) {
  if constexpr (is_complex<T>)
    return {fma(-x.im, a.im, fma(x.re, a.re, sum.re)), fma(x.im, a.re, fma(x.re, a.im, sum.im))};
  else
    return fma(a, x, sum);
}
// Fuses the products with a.re into the sum, but rounds those with a.im on their own before adding
// them.
template <class T> static T half_fused(T sum, T a, T b) {
  if constexpr (is_complex<T>)
    return {fma(a.re, b.re, sum.re) - a.im * b.im, fma(a.re, b.im, sum.im) + a.im * b.re};
  else
    return fma(a, b, sum);
}
// Completes the product before any sum sees it: the a.im part is rounded, then the a.re part is
// fused onto it.
template <class T> static T whole_product(T a, T b) {
  if constexpr (is_complex<T>)
    return {fma(a.re, b.re, -(a.im * b.im)), fma(a.re, b.im, a.im * b.re)};
  else
    return a * b;
}

// The running sum after columns k to k + 7 of a complex block: everything fused.
template <class T> static T add_eight(T sum, const block_terms<T> &t, int k, T alpha) {
  using R = real_of<T>;
  // Minus zero is the neutral start: adding a product of -0 to it keeps -0, where a start of +0
  // would give +0.
  R taken = R(-0.0), im = R(-0.0);
  for (int i = k; i < k + 8; ++i) {
    // The last step flips the sign, so `taken` ends as minus the sum of the im * im products, and
    // the re * re products are then fused straight onto it.
    taken = i < k + 7 ? fma(t.a[i].im, t.b[i].im, taken) : fma(-t.a[i].im, t.b[i].im, -taken);
    im = fma(t.a[i].re, t.b[i].im, fma(t.a[i].im, t.b[i].re, im));
  }
  R re = taken;
  for (int i = k; i < k + 8; ++i) re = fma(t.a[i].re, t.b[i].re, re);
  // Scales by alpha and adds the earlier sum: re * alpha.re - im * alpha.im + sum.re for the real
  // part, with the sum joined to the im product first.
  return {fma(re, alpha.re, -fma(im, alpha.im, -sum.re)), fma(re, alpha.im, fma(im, alpha.re, sum.im))};
}

template <class T>
static T by_rows(const block_case &how, index_t j, const std::vector<block_terms<T>> &blocks, T alpha) {
  const index_t size = how.size;
  const bool small = size >= 2 && size <= 4, long_runs = !how.blocks_by_columns && (size == 8 || size == 16);
  // How many columns are summed before alpha is applied. Sizes 2 to 4 take the whole row, others
  // one column at a time, except sizes 8 and 16 stored by rows: at size 16, float takes 16 and the
  // other types 8.
  const index_t run = small ? size : !long_runs ? 1 : std::is_same_v<T, float> ? size : 8;
  // In complex float the last dense column may be rounded differently when it is left over: at
  // size 3 with n = 5 that is j = 4, and at size 5 any odd n has one.
  const bool whole = is_c<T> && j == how.n - 1 && (small ? how.n % 4 == 1 : !long_runs && how.n % 2 == 1);
  const auto add = [&](T sum, T a, T b) { return whole ? sum_of(sum, whole_product(a, b)) : half_fused(sum, a, b); };
  T sum{};
  for (const auto &t : blocks) {
    for (index_t k = 0; k < size; k += run) {
      if constexpr (is_complex<T>) {
        if (run == 8) {
          sum = add_eight(sum, t, k, alpha);
          continue;
        }
      }
      // Size 2 starts from column 1 and adds column 0, the reverse of the other sizes.
      T own = size == 2 ? whole_product(t.a[1], t.b[1]) : whole_product(t.a[k], t.b[k]);
      if (size == 2) own = add(own, t.a[0], t.b[0]);
      for (index_t i = k + 1; i < k + run && size != 2; ++i) own = add(own, t.a[i], t.b[i]);
      sum = add(sum, own, alpha);
    }
  }
  return sum;
}

// A sum of products that are named by their factors, all fused but for the first.
template <class R> static R chain(std::initializer_list<std::pair<R, R>> products) {
  R sum = R(-0.0);
  // The order of the list matters, since each step rounds.
  for (const auto &[p, q] : products) sum = fma(p, q, sum);
  return sum;
}

template <class T> static T small_row(const block_case &how, int r, const block_terms<T> &t) {
  using R = real_of<T>;
  const T a0 = t.a[0], a1 = t.a[1], b0 = t.b[0], b1 = t.b[1];
  // The letters name the parts of a and b that are multiplied, the digit their column.
  const std::pair<R, R> rr0{a0.re, b0.re}, rr1{a1.re, b1.re}, ii0{a0.im, b0.im}, ii1{a1.im, b1.im}, ri0{a0.re, b0.im},
      ri1{a1.re, b1.im}, ir0{a0.im, b0.re}, ir1{a1.im, b1.re};
  if (how.size == 2)
    return {whole_product(a0, b0).re + whole_product(a1, b1).re,
            r == 0 ? chain<R>({ir0, ri0, ir1, ri1}) : chain<R>({ri0, ir0, ri1, ir1})};
  // Must stay below the return for size 2, whose rows have no third term.
  const T a2 = t.a[2], b2 = t.b[2];
  const std::pair<R, R> rr2{a2.re, b2.re}, ii2{a2.im, b2.im}, ri2{a2.re, b2.im}, ir2{a2.im, b2.re};
  const R s = chain<R>({rr0, rr1}), i = chain<R>({ii0, ii1}), rr = a2.re * b2.re, ii = a2.im * b2.im;
  if (r == 2) return {chain<R>({rr0, rr1, rr2}) - chain<R>({ii0, ii1, ii2}), chain<R>({ir2, ir1, ir0, ri0, ri1, ri2})};
  // Row 0 subtracts the im * im sums in two stages, columns 0 and 1 and then column 2; row 1
  // completes both sums before subtracting.
  const R re = r == 0 ? (s - i) + (rr - ii) : (s + rr) - (i + ii);
  if (!how.blocks_by_columns)
    return {re, r == 0 ? chain<R>({ir0, ri0, ir1, ri1, ir2, ri2}) : chain<R>({ri0, ir0, ri1, ir1, ri2, ir2})};
  // Stored by columns, one product of column 1 is rounded by itself before it is added: a1.re *
  // b1.im in row 0, a1.im * b1.re in row 1.
  if (r == 0) return {re, fma(a2.re, b2.im, fma(a2.im, b2.re, chain<R>({ri0, ir0, ir1}) + a1.re * b1.im))};
  return {re, fma(a2.im, b2.re, fma(a2.re, b2.im, chain<R>({ir0, ri0, ri1}) + a1.im * b1.re))};
}

template <class T>
static T complex_by_columns(const block_case &how, int r, const std::vector<block_terms<T>> &blocks, T alpha) {
  T sum{};
  for (const auto &t : blocks) {
    if (how.size == 2 || how.size == 3) {
      // Sizes 2 and 3 finish a block's row before scaling it; the branches below multiply alpha
      // into each element of a first.
      const T own = small_row(how, r, t);
      sum = {fma(alpha.re, own.re, sum.re - own.im * alpha.im), fma(alpha.im, own.re, sum.im + own.im * alpha.re)};
    } else if (how.blocks_by_columns || wide_index) {
      for (index_t k = 0; k < how.size; ++k) sum = add_fused(sum, whole_product(alpha, t.a[k]), t.b[k]);
    } else {
      const row_sum fours{{{4, 4, true}}, {.rounded = sum_rest::all}};
      // Here add_up decides the order in which columns join, starting from the sum of the earlier
      // blocks.
      sum = add_up<T>(
          fours, how.size, [&](T &to, int64_t k, bool) { to = add_rounded(to, whole_product(alpha, t.a[k]), t.b[k]); },
          sum);
    }
  }
  return sum;
}

template <class T> static T finish_complex(const block_case &how, int r, T sum, T beta, T old) {
  // Returns before `old` is used, so a zero beta leaves the sum untouched, down to the sign of a
  // zero.
  if (is_zero(beta)) return sum;
  // Rows past the last full group of four: row 4 at size 5, and every row at size 2 or 3.
  if (is_z<T> && how.dense_by_columns && r >= how.size / 4 * 4)
    return {half_fused(sum, old, beta).re, sum_of(sum, whole_product(old, beta)).im};
  return add_fused(sum, beta, old);
}

template <class T> static T real_element(const block_case &how, int r, index_t j,
                                         const std::vector<block_terms<T>> &blocks, T alpha, T beta, T old) {
  const index_t size = how.size;
  T sum{};
  // Blocks of size 3 stored by rows share the by_rows arithmetic even when the dense matrices are
  // stored by columns.
  if (!how.dense_by_columns || (size == 3 && !how.blocks_by_columns)) {
    sum = by_rows(how, j, blocks, alpha);
  } else if (!how.blocks_by_columns) {
    for (const auto &t : blocks) {
      // Rows in full groups of four multiply alpha into b, the remaining ones into a. At size 7
      // these are rows 0 to 3 and rows 4 to 6.
      for (index_t k = 0; k < size && size != 2; ++k)
        sum = r < size / 4 * 4 ? fma(t.a[k], alpha * t.b[k], sum) : fma(alpha * t.a[k], t.b[k], sum);
      // The off-diagonal product is rounded first and the diagonal one fused onto it, so the two
      // rows differ in which column comes first.
      if (size == 2) sum = fma(alpha, fma(t.a[r], t.b[r], t.a[1 - r] * t.b[1 - r]), sum);
    }
  } else if (size == 2 || size == 3) {
    // For instance row 2 of column 4 when n = 5, where products and sums are rounded separately.
    const bool rounded = !wide_index && r == 2 && how.n % 4 == 1 && j == how.n - 1;
    for (const auto &t : blocks) {
      for (index_t k = 0; k < size; ++k) sum = rounded ? sum + t.a[k] * t.b[k] : fma(t.a[k], t.b[k], sum);
    }
    if (beta == 0) return alpha * sum;
    // Alpha is applied once, after all blocks. Row 2 rounds alpha * sum and fuses the beta term;
    // the other rows do it the other way round.
    return r == 2 ? fma(beta, old, alpha * sum) : fma(alpha, sum, beta * old);
  } else {
    const bool rounded = size % 2 == 1 && r == size - 1;
    // Beta's term opens the sum here, so this branch returns by itself; reaching the last line
    // would add it twice.
    sum = beta == 0 ? 0 : beta * old;
    for (const auto &t : blocks) {
      T own = 0;
      for (index_t k = 0; k < size; ++k) own = rounded ? own + t.a[k] * t.b[k] : fma(t.a[k], t.b[k], own);
      sum = rounded ? alpha * own + sum : fma(alpha, own, sum);
    }
    return sum;
  }
  return beta == 0 ? sum : fma(beta, old, sum);
}

// Rough numbers, or zeros of both signs.
template <class T> static std::vector<T> drawn(size_t count, uint64_t seed, bool zeros) {
  auto all = rough_numbers<T>(count, seed);
  random_source random(seed);
  for (T &x : all) {
    // Replaces every element, so just the signs of zero results are at stake.
    if (zeros) x = make<T>([&] { return random.below(2) ? 0.0 : -0.0; });
  }
  return all;
}

template <class T> static void check_bits(const block_case &how, bool zeros) {
  const index_t size = how.size, n = how.n;
  const drawn_blocks<T> a(how, drawn<T>(drawn_blocks<T>::elements(size), 1, zeros));
  const auto b = filled(4 * size, n, drawn<T>(4 * size * n, 2, zeros));
  // The scales stay rough even in the run with zeros, so that their signs act on the zero
  // products.
  const auto scales = rough_numbers<T>(2, 3);
  for (const T beta : {scales[1], T{}}) {
    const T alpha = scales[0];
    const auto old = filled(3 * size, n, drawn<T>(3 * size * n, 4, zeros));
    auto want = old;
    for (index_t i = 0; i < 3 * size; ++i) {
      for (index_t j = 0; j < n; ++j) {
        const int r = i % size;
        // Stays empty for the middle block row, where the model then starts and ends its sum at +0
        // before beta's term.
        std::vector<block_terms<T>> blocks;
        for (index_t p = a.pointers[i / size] - a.base; p < a.pointers[i / size + 1] - a.base; ++p) {
          blocks.push_back({});
          for (index_t k = 0; k < size; ++k) {
            blocks.back().a.push_back(a.at(p, r, k));
            // Row k of the part of B that this block's column selects.
            blocks.back().b.push_back(b((a.indices[p] - a.base) * size + k, j));
          }
        }
        if constexpr (is_complex<T>) {
          const T sum =
              how.dense_by_columns ? complex_by_columns(how, r, blocks, alpha) : by_rows(how, j, blocks, alpha);
          want(i, j) = finish_complex(how, r, sum, beta, old(i, j));
        } else {
          want(i, j) = real_element(how, r, j, blocks, alpha, beta, old(i, j));
        }
      }
    }
    EXPECT_TRUE(multiply(how, a, alpha, b, beta, old) == want) << (zeros ? "zeros" : "rough") << sizeof(T);
  }
}

TEST(sparse_mm_blocks, rounds_as_agreed) {
  // The sizes reach each run length and leave rows beyond groups of four; widths 1, 5 and 13 leave
  // one column after groups of four, and 7 is odd without doing so.
  for_layouts({1, 2, 3, 4, 5, 7, 8, 9, 16}, {1, 4, 5, 6, 7, 8, 13}, []<class T>(T, const block_case &how) {
    for (const bool zeros : {false, true}) check_bits<T>(how, zeros);
  });
}

} // namespace zelk::test::ZELK_WIDTH
