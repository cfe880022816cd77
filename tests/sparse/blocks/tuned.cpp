// The products of optimized block matrices: what they compute, and their roundings.
#include "rounding/products.h"
#include "sparse/blocks/kernels.h"
#include "tests/sparse/blocks/kinds.h"
#include "tests/support/steps.h"

namespace zelk::test::ZELK_WIDTH {

// Everything ends at an unreadable page.
template <class T> static std::vector<T> multiply(const stored_matrix<T> &a, const sparse_descr &descr, T alpha,
                                                  const std::vector<T> &x, T beta, const std::vector<T> &old,
                                                  index_t begin, index_t end) {
  using kernels = block_kernels<T>;
  const bool by_columns = a.how.block_layout == sparse_column_major;
  const guarded<T> values(a.values), xs(x);
  const guarded<index_t> starts(a.starts), columns(a.indices);
  // y starts as a copy of old, so the caller can also see whether elements outside the range were
  // touched.
  guarded<T> y(old);
  // Block diagonal matrices go to the block triangle kernels too, which tell them apart by descr.
  if (descr.type == sparse_general)
    kernels::general(by_columns)(begin, end, a.how.block_size, a.how.base, beta, alpha, y, xs, values, starts, columns);
  else
    (descr.type == sparse_triangular ? kernels::triangle(by_columns) : kernels::block_triangle(by_columns))(
        begin, end, a.how.block_size, a.how.base, beta, alpha, y, xs, values, starts, columns, descr);
  return y.values();
}

constexpr index_t sizes[] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 12, 16, 17, 33};
constexpr sparse_descr kinds[] = {{sparse_general, 0, 0},
                                  {sparse_triangular, sparse_lower, sparse_non_unit},
                                  {sparse_triangular, sparse_upper, sparse_non_unit},
                                  {sparse_block_triangular, sparse_lower, sparse_non_unit},
                                  {sparse_block_triangular, sparse_full, sparse_non_unit},
                                  {sparse_block_diagonal, sparse_upper, sparse_non_unit}};

// Whole numbers make the results independent of the order of summation, so plain dense sums over
// the elements that count are enough to compare with. How the kernels round is left to the tests
// further down.
TEST(tuned_blocks, multiply_what_counts_and_read_nothing_else) {
  const auto test = []<class T>(T, const matrix_kind &me, const storage &how) {
    // General matrices get two more block columns than rows, the other kinds are square. The first
    // and the last block row stay outside the range.
    const index_t rows = 9, columns = rows + (me.descr.type == sparse_general ? 2 : 0), begin = 1, end = rows - 1;
    const auto a = fill_blocks(me, rows, columns, whole_numbers<T>(size_t(rows) * columns * me.size * me.size, me.size),
                               has_block);
    const stored_matrix<T> stored(a, how);
    const auto x = whole_numbers<T>(a.cols, 5);
    const T alpha = number<T>(2, 3);
    // Both zeros must count as zero. The last beta is 3 for real types and i for complex ones, so
    // a beta whose real part alone is zero still has to be applied.
    for (const T beta : {T{}, number<T>(-0.0, -0.0), number<T>(is_complex<T> ? 0 : 3, 1)}) {
      // With a zero beta the old y is NaN, which would stay in the result if it were multiplied
      // instead of overwritten.
      const auto old = zelk::is_zero(beta) ? nans<T>(a.rows) : whole_numbers<T>(a.rows, 6);
      sparse_descr descr = me.descr;
      descr.diag = sparse_unit; // the stored diagonal counts all the same
      const auto got = multiply(stored, descr, alpha, x, beta, old, begin, end);
      for (index_t i = 0; i < a.rows; ++i) {
        // Bits are compared because old may be NaN here, which is not equal to itself.
        if (i < begin * me.size || i >= end * me.size) {
          ASSERT_TRUE(same_bits(got[i], old[i])) << "outside the range, element " << i;
          continue;
        }
        T want{};
        for (index_t j = 0; j < a.cols; ++j) want = sum_of(want, product_of(me.meant(a, i, j), x[j]));
        want = product_of(alpha, want);
        if (!zelk::is_zero(beta)) want = sum_of(want, product_of(beta, old[i]));
        ASSERT_TRUE(zelk::is_zero(sum_of(want, negated(got[i])))) << "element " << i;
      }
    }
  };
  for (const index_t size : sizes) {
    for (const sparse_descr &descr : kinds) {
      for (const bool by_columns : {false, true}) {
        SCOPED_TRACE(testing::Message() << "type " << descr.type << " fill " << descr.fill << " size " << size
                                        << (by_columns ? " by columns" : ""));
        // by_columns also sets the base, so blocks by columns are tested with base 1 and blocks by
        // rows with base 0.
        const storage how{.format = sparse_bsr,
                          .base = by_columns,
                          .block_size = size,
                          .block_layout = by_columns ? sparse_column_major : sparse_row_major,
                          .reversed = !by_columns};
        for_each_type([&](auto element) { test(element, {descr, size}, how); });
      }
    }
  }
}

// ---- roundings ----

template <class T> static T block_element(const stored_matrix<T> &a, int64_t position, int64_t r, int64_t c) {
  const int64_t n = a.how.block_size;
  // For size 3, element (1, 2) of the block at position 2 is at 18 + 5 = 23 by rows and at 18 + 7
  // = 25 by columns.
  return a.values[position * n * n + (a.how.block_layout == sparse_row_major ? r * n + c : c * n + r)];
}

// Follows the order in which the general kernels add up one element row, since the result is
// compared bit by bit. Indices are used as they are stored, so the matrix must have base 0.
template <class T> static T general_sum(const stored_matrix<T> &a, int64_t row, int64_t r, const std::vector<T> &x) {
  const int64_t n = a.how.block_size, begin = a.starts[row], end = a.starts[row + 1];
  T sum{};
  // By columns, each block is summed from zero on its own and then added to the row's sum.
  if (a.how.block_layout == sparse_column_major) {
    for (int64_t p = begin; p < end; ++p) {
      T own{};
      for (int64_t c = 0; c < n; ++c) own = add_half_fused(own, block_element(a, p, r, c), x[a.indices[p] * n + c]);
      sum = sum_of(sum, own);
    }
    return sum;
  }
  // As many elements as fit in 32 bytes: 8 floats, 4 doubles or single complex numbers, 2 double
  // complex numbers.
  constexpr int w = 32 / sizeof(T);
  // Up to size 8 a column keeps a lane of its own through all blocks of the row. Larger blocks
  // share w lanes, and column c goes to lane c % w.
  const bool apart = n <= 8;
  // Rounds up to whole groups of w: size 5 with w = 4 gives 8 columns, of which the last three are
  // zeros.
  const int64_t whole = (n + w - 1) / w * w; // missing columns are zeros, which turn a lane's -0
  std::vector<T> lanes(apart ? whole : w);
  for (int64_t p = begin; p < end; ++p) {
    for (int64_t c = 0; c < whole; ++c) {
      T &lane = lanes[apart ? c : c % w];
      const T b = c < n ? block_element(a, p, r, c) : T{}, element = c < n ? x[a.indices[p] * n + c] : T{};
      // Complex products are rounded before they are added to the lane, real ones are fused into
      // it.
      if constexpr (is_complex<T>)
        lane = sum_of(lane, half_fused_product(b, element));
      else
        lane = std::fma(b, element, lane);
    }
  }
  const auto group = [&](int g, int k) { return lanes[g * w + k]; };
  const int groups = lanes.size() / w;
  T s[w];
  // Adds the groups lane by lane: three as (0 + 1) + 2, four as (0 + 1) + (2 + 3). With lanes that
  // are shared there is only one group.
  for (int k = 0; k < w; ++k) {
    s[k] = group(0, k);
    if (groups > 1) s[k] = sum_of(s[k], group(1, k));
    if (groups == 3) s[k] = sum_of(s[k], group(2, k));
    if (groups == 4) s[k] = sum_of(s[k], sum_of(group(2, k), group(3, k)));
  }
  // The other lanes hold nothing but zeros for two real columns. Adding them would turn a sum of
  // -0 into +0.
  if (!is_complex<T> && n == 2) return sum_of(s[0], s[1]);
  if constexpr (w == 2) {
    return sum_of(s[0], s[1]);
  } else if constexpr (w == 4) {
    return sum_of(sum_of(s[0], s[1]), sum_of(s[2], s[3]));
  } else {
    // Eight lanes add their even and odd neighbours first, (0 + 2) + (1 + 3). Sizes 3 and 4 stop
    // there, as the upper four lanes are zeros that could change the sign of a zero.
    const T first = sum_of(sum_of(s[0], s[2]), sum_of(s[1], s[3]));
    return n == 3 || n == 4 ? first : sum_of(first, sum_of(sum_of(s[4], s[6]), sum_of(s[5], s[7])));
  }
}

// Scales the sum and joins it with the old element. Real types fuse alpha * s into beta * old,
// unless apart asks for both products to be rounded before the addition. Complex types round both
// in any case.
template <class T> static T general_result(T alpha, T s, T beta, T old, bool apart) {
  if (zelk::is_zero(beta)) return half_fused_product(alpha, s);
  const T kept = half_fused_product(beta, old);
  if constexpr (!is_complex<T>) {
    if (!apart) return std::fma(alpha, s, kept);
  }
  return sum_of(kept, half_fused_product(alpha, s));
}

// A block row of so many blocks. Some lie in the same column.
template <class T> static void check_general(index_t size, index_t blocks, bool by_columns, real_of<T> unit) {
  // Starts from a matrix of zeros, which stores no blocks, and then puts in a single block row by
  // hand.
  stored_matrix<T> a(dense_matrix<T>(size, size), {.format = sparse_bsr, .block_size = size});
  a.how.block_layout = by_columns ? sparse_column_major : sparse_row_major;
  a.starts = {0, blocks};
  // Gives columns 0, 2, 1, 0, 2 and so on, so they are out of order and repeat from the fourth
  // block on. x therefore needs three blocks of elements.
  for (index_t p = 0; p < blocks; ++p) a.indices.push_back(p * 5 % 3);
  a.values = rough_numbers<T>(size_t(blocks) * size * size, size + blocks);
  auto x = rough_numbers<T>(3 * size, 7);
  const auto scale = [=](T &element) { element = product_of(element, number<T>(unit)); };
  for (T &element : a.values) scale(element);
  for (T &element : x) scale(element);
  const auto old = rough_numbers<T>(size, 8);
  for (const T beta : {T{}, number<T>(0.7, -0.3)}) {
    // Tiny units go with an alpha of 1, so that the sum itself, down to the sign of a zero,
    // reaches the result.
    const T alpha = unit == 1 ? number<T>(1.1, 0.4) : number<T>(1);
    const auto got = multiply(a, {sparse_general, 0, 0}, alpha, x, beta, old, 0, 1);
    for (index_t r = 0; r < size; ++r) {
      // With wide indices, the last row of size 5 in double is the one case here that doesn't fuse
      // alpha * s.
      const bool apart = wide_index && std::is_same_v<T, double> && size == 5 && r == 4;
      ASSERT_TRUE(same_bits(got[r], general_result(alpha, general_sum(a, 0, r, x), beta, old[r], apart)))
          << "row " << r << " size " << size << " blocks " << blocks << " beta " << !zelk::is_zero(beta)
          << (by_columns ? " by columns" : "") << " bytes " << sizeof(T) << " unit " << unit;
    }
  }
}

TEST(tuned_blocks, round_general_products_in_their_order) {
  for (const index_t size : sizes) {
    for (const index_t blocks : {1, 4, 8, 9, 17}) {
      for (const bool by_columns : {false, true}) {
        for_each_type([&]<class T>(T) { check_general<T>(size, blocks, by_columns, 1); });
        // Products that are too small leave a zero, and its sign.
        check_general<float>(size, blocks, by_columns, 1e-30f);
        // For numbers near one, both factors scaled by 1e-200 have a product near 1e-400, below
        // the smallest double of about 4.9e-324. With 1e-30 the product of 1e-60 is below the
        // smallest float in the same way.
        check_general<double>(size, blocks, by_columns, 1e-200);
      }
    }
  }
}

// A selected element of single complex matrices, from all its products in turn.
using single = zelk_complex_float;
// Sizes 2 and 3 add up the plain products and apply alpha and beta at the end. The other sizes
// start from beta * old and multiply alpha into each element of a block before it meets x. The
// matrix must have base 0.
static single selected_result(const stored_matrix<single> &a, const matrix_kind &me, index_t row, index_t r,
                              single alpha, const std::vector<single> &x, single beta, single old) {
  const index_t n = me.size;
  const bool sums_first = n == 2 || n == 3, by_columns = a.how.block_layout == sparse_column_major;
  single s = sums_first || zelk::is_zero(beta) ? single{} : half_fused_product(beta, old);
  for (index_t p = a.starts[row]; p < a.starts[row + 1]; ++p) {
    const index_t column = a.indices[p];
    // cut marks a diagonal block of which only one triangle counts. Any fill other than
    // sparse_lower is taken as upper, sparse_full included.
    const bool cut = column == row && me.by_elements(), lower = me.descr.fill == sparse_lower;
    // Skips blocks on the other side of the diagonal: with a lower fill, row 1 takes columns 0 and
    // 1 and passes over 2 and 3.
    if (column != row && (column < row) != lower) continue;
    const auto counts = [=](index_t c) { return !cut || (lower ? c <= r : c >= r); };
    const auto b = [&](index_t c) { return block_element(a, p, r, c); };
    const single *const xs = &x[column * n];
    if (sums_first) {
      // Products of imaginary parts are gathered for one block and subtracted once at its end. The
      // start is -0 because adding to it leaves any first product as it is, even a zero with its
      // sign.
      float apart = -0.0f;
      for (index_t c = 0; c < n; ++c) {
        if (!counts(c)) continue;
        apart = std::fma(b(c).im, xs[c].im, apart);
        s = {std::fma(b(c).re, xs[c].re, s.re), std::fma(b(c).im, xs[c].re, std::fma(b(c).re, xs[c].im, s.im))};
      }
      s.re -= apart;
      continue;
    }
    float real = s.re;
    for (index_t c = 0; c < n; ++c) {
      if (!counts(c)) continue;
      const single t = half_fused_product(alpha, b(c));
      real = std::fma(t.re, xs[c].re, real);
      // Only the last row of size 5, stored by rows and not cut, uses add_rounded here.
      s = n == 5 && r == 4 && !by_columns && !cut ? add_rounded(s, t, xs[c]) : add_fused(s, t, xs[c]);
    }
    // Whole blocks of size 4 replace the real part that the loop has made: the products of real
    // parts are summed in real, those of imaginary parts in apart, in the column order 1, 0, 2, 3.
    // The imaginary part stays as the loop left it.
    if (n == 4 && !cut) {
      float apart = -0.0f;
      for (const int c : {1, 0, 2, 3}) apart = std::fma(half_fused_product(alpha, b(c)).im, xs[c].im, apart);
      s.re = real - apart;
    }
  }
  if (!sums_first) return s;
  if (zelk::is_zero(beta)) return half_fused_product(alpha, s);
  const float yr = old.re, yi = old.im, p = alpha.re, q = alpha.im, u = beta.re, v = beta.im;
  // The innermost product is rounded and the others are fused around it, so the nesting is the
  // order of summation. Size 2 starts the real part with yi * v and ends with yr * u, while size 3
  // below starts with s.im * q and ends with s.re * p.
  if (n == 2)
    return {std::fma(yr, u, std::fma(s.re, p, std::fma(-s.im, q, -(yi * v)))),
            std::fma(yi, u, std::fma(yr, v, std::fma(s.re, q, s.im * p)))};
  return {std::fma(s.re, p, std::fma(yr, u, std::fma(-yi, v, -(s.im * q)))),
          std::fma(s.im, p, std::fma(s.re, q, std::fma(yi, u, yr * v)))};
}

TEST(tuned_blocks, round_single_complex_triangles_in_their_order) {
  const single alpha = {1.1f, 0.4f};
  for (const sparse_descr &descr : kinds) {
    if (descr.type == sparse_general || descr.type == sparse_block_diagonal) continue;
    for (index_t size = 1; size <= 9; ++size) {
      const matrix_kind me{descr, size};
      for (const int32_t layout : {sparse_row_major, sparse_column_major}) {
        // All 16 blocks are stored, also those outside the triangle, which the kernels have to
        // pass over.
        const auto all =
            fill_blocks({{sparse_general, 0, 0}, size}, 4, 4, rough_numbers<single>(16 * size * size, size),
                        [](index_t, index_t) { return true; });
        const stored_matrix<single> a(all, {.format = sparse_bsr, .block_size = size, .block_layout = layout});
        const auto x = rough_numbers<single>(4 * size, 2), old = rough_numbers<single>(4 * size, 3);
        for (const single beta : {single{}, single{0.7f, -0.3f}}) {
          const auto got = multiply(a, descr, alpha, x, beta, old, 0, 4);
          for (index_t i = 0; i < 4 * size; ++i)
            ASSERT_TRUE(same_bits(got[i], selected_result(a, me, i / size, i % size, alpha, x, beta, old[i])))
                << "element " << i << " size " << size << " type " << descr.type << " fill " << descr.fill << " layout "
                << layout << " beta " << beta.re;
        }
      }
    }
  }
}

// ---- rows that have nothing to multiply, types that don't fit, memory ----

TEST(tuned_blocks, keep_alpha_from_rows_without_blocks) {
  // Infinity times an empty sum of zero is NaN, so the result shows whether alpha was applied to a
  // row without blocks.
  const double infinity = std::numeric_limits<double>::infinity();
  for (const index_t size : {2, 3, 4, 9}) {
    const stored_matrix<double> a(dense_matrix<double>(size, size), {.format = sparse_bsr, .block_size = size});
    const std::vector<double> x(size, 1), old(size, 3), twice(size, 6);
    for (const sparse_descr &descr : kinds) {
      const auto got = multiply(a, descr, infinity, x, 2.0, old, 0, 1);
      // Kernels for the selected kinds multiply the sum by alpha at the end up to size 3 and so
      // give NaN. In the other cases just beta * old is left, 2 * 3 = 6.
      if (descr.type != sparse_general && size <= 3)
        EXPECT_TRUE(std::isnan(got[0]) && std::isnan(got[size - 1])) << size;
      else
        EXPECT_EQ(got, twice) << "type " << descr.type << " size " << size;
    }
    // Here the kernel is called directly with a type that it isn't made for, which multiply would
    // not do. It must return without touching y; with beta 2 even an empty product would turn 3
    // into 6.
    for (const auto &[type, other] : {std::pair{sparse_triangular, sparse_block_triangular},
                                      {sparse_block_triangular, sparse_triangular},
                                      {sparse_block_triangular, sparse_symmetric}}) {
      auto y = old;
      const auto kernel = type == sparse_triangular ? block_kernels<double>::triangle(false)
                                                    : block_kernels<double>::block_triangle(true);
      kernel(0, 1, size, 0, 2, 1, y.data(), x.data(), a.values.data(), a.starts.data(), a.indices.data(),
             {other, sparse_lower, sparse_non_unit});
      EXPECT_EQ(y, old);
    }
  }
}

TEST(tuned_blocks, multiply_whole_matrices_by_layout_without_memory) {
  const dense_matrix<double> dense = sparse_numbers<double>(27, 27, 3);
  const auto x = whole_numbers<double>(27, 4);
  std::vector<double> want(27);
  for (index_t i = 0; i < 27; ++i) {
    for (index_t j = 0; j < 27; ++j) want[i] += 2 * dense(i, j) * x[j];
  }
  for (const int32_t layout : {sparse_row_major, sparse_column_major}) {
    const stored_matrix<double> a(dense, {.format = sparse_bsr, .base = 1, .block_size = 9, .block_layout = layout});
    // NaN in y shows any element that is read or left out, as the product has to overwrite all 27.
    auto y = nans<double>(27);
    // The product has to succeed although allocations fail, so it must not depend on getting
    // memory.
    zelk_core_fail_allocation(0);
    EXPECT_EQ(block_kernels<double>::whole(3, -1, 9, a.starts.data(), a.indices.data(), a.values.data(), 2, x.data(), 0,
                                           y.data(), 1, layout == sparse_row_major ? 0 : -1),
              sparse_success);
    zelk_core_fail_allocation(-1);
    EXPECT_EQ(y, want);
  }
}

} // namespace zelk::test::ZELK_WIDTH
