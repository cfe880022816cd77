// Diagonal and block-diagonal matrices times vectors, to the last bit against single numbers.
#include "tests/sparse/blocks/model.h"

namespace zelk::test::ZELK_WIDTH {

// Zero beta, of either sign, gives a plain zero without looking at y, so NaN in y can't get
// through.
template <class T> static T old_part(T beta, T y) { return is_zero(beta) ? T{} : half_fused_product(beta, y); }

// sum + (alpha·conj(a))·x in double, rounded once.
template <class T> static T add_scaled_in_double(T sum, T alpha, T a, T x) {
  using W = double_of<T>;
  // Alpha meets the element before x. Another grouping may round differently, even in double.
  const W factor = product_of(as<W>(alpha), conjugate(as<W>(a)));
  return as<T>(sum_of(as<W>(sum), product_of(factor, as<W>(x))));
}

// For real types, and for single complex under operation 12: elsewhere the rounding is open.
template <class T> static T scaled_by_diagonal(bool conjugates, T alpha, T d, T x, T beta, T y) {
  if (conjugates && is_single<T>) return add_scaled_in_double(old_part(beta, y), alpha, d, x);
  if constexpr (is_complex<T>) {
    const T product = half_fused_product(half_fused_product(alpha, conjugates ? conjugate(d) : d), x);
    return is_zero(beta) ? product : sum_of(old_part(beta, y), product);
  } else {
    // Under conjugation the whole product with alpha is rounded and beta·y is fused. Otherwise
    // beta·y is rounded first and the last product with x is fused.
    return conjugates ? std::fma(beta, y, alpha * d * x) : std::fma(alpha * d, x, old_part(beta, y));
  }
}

// alpha·(line · x) + beta·y
template <class T> static T dot_element(bool conjugates, const T *line, const T *x, int64_t n, T alpha, T beta, T y) {
  constexpr bool is_z = std::is_same_v<T, zelk_complex_double>;
  // `rounded` comes from add_up and matters only without conjugation. For double complex, the
  // terms after the last multiple of four take their operands the other way round: with n = 10,
  // terms 8 and 9.
  const auto add = [=](T &sum, int64_t j, bool rounded) {
    using W = double_of<T>;
    if (conjugates && is_single<T>)
      sum = as<T>(add_rounded(as<W>(sum), conjugate(as<W>(line[j])), as<W>(x[j])));
    else if (conjugates)
      sum = add_rounded(sum, conjugate(line[j]), x[j]);
    else if (is_z && j >= n / 4 * 4)
      sum = add_half_fused(sum, x[j], line[j]);
    else
      sum = rounded ? add_rounded(sum, line[j], x[j]) : add_fused(sum, line[j], x[j]);
  };
  const row_sum order = conjugates || is_z ? rounded_by_4
                        : is_complex<T>    ? rounded_by_8
                        : is_single<T>     ? quarters_32_4
                                           : quarters_16_4;
  // The sum is finished without alpha, which is applied once afterwards; update_element brings
  // alpha into each term instead.
  const T s = add_up<T>(order, n, add);
  if constexpr (!is_complex<T>) {
    return is_zero(beta) ? alpha * s : std::fma(beta, y, alpha * s);
  } else {
    const bool half = is_z && !conjugates;
    // The two branches differ in the order of their operands too, which has to stay as it is for
    // the bits to match.
    const T t = half ? half_fused_product(alpha, s) : half_fused_product(s, alpha);
    if (is_zero(beta)) return t;
    return half ? add_half_fused(t, y, beta) : add_fused(t, beta, y);
  }
}

// Element i of alpha·(line 0 · x[0] + line 1 · x[1] ...) + beta·y
template <class T>
static T update_element(bool conjugates, const T *block, const T *x, int64_t n, int64_t i, T alpha, T beta, T y) {
  // Element i of line j. With n = 3 and i = 1 these are places 1, 4 and 7 of the block.
  const auto a = [=](int64_t j) { return block[j * n + i]; };
  // Column 0 is taken apart where it joins beta·y. The branches that treat all columns alike set j
  // back to 0.
  int64_t j = 1;
  if (conjugates && is_single<T>) {
    y = old_part(beta, y);
    for (j = 0; j < n; ++j) y = add_scaled_in_double(y, alpha, a(j), x[j]);
  } else if constexpr (is_complex<T>) {
    // Alpha times the element or its conjugate. Single complex has left through the branch above,
    // so the conjugated form serves double complex alone.
    const auto w = [=](int64_t j) -> T {
      const T e = a(j);
      if (!conjugates) return half_fused_product(alpha, e);
      return {std::fma(e.im, alpha.im, e.re * alpha.re), std::fma(alpha.im, e.re, -(e.im * alpha.re))};
    };
    const T c = w(0), v = x[0];
    if (is_zero(beta))
      y = half_fused_product(c, v);
    else
      y = {std::fma(c.re, v.re, std::fma(beta.re, y.re, -std::fma(c.im, v.im, beta.im * y.im))),
           std::fma(c.re, v.im, std::fma(c.im, v.re, std::fma(beta.re, y.im, beta.im * y.re)))};
    // Groups of eight begin after column 0: n = 10 takes columns 1 to 8 together and 9 alone,
    // while n = 8 has no full group.
    for (; j + 8 <= n; j += 8) {
      // Within a group the real part is kept in two sums: `real` goes on from y, `apart` collects
      // the products of imaginary parts and is subtracted at the end. It starts with the product
      // of k = 1, which the loop must then skip.
      auto real = y.re, apart = w(j + 1).im * x[j + 1].im;
      for (int k = 0; k < 8; ++k) {
        real = std::fma(x[j + k].re, w(j + k).re, real);
        if (k != 1) apart = std::fma(x[j + k].im, w(j + k).im, apart);
        // Only the imaginary part of this survives the group; the real part is replaced below.
        y = add_fused(y, w(j + k), x[j + k]);
      }
      y.re = real - apart;
    }
    for (; j < n; ++j) y = add_fused(y, w(j), x[j]);
  } else if (i < n / 4 * 4) {
    // Rows up to the last multiple of four multiply alpha by x first, the rows after it mostly
    // alpha by the element. With n = 10 these are rows 0 to 7, and rows 8 and 9.
    y = old_part(beta, y);
    for (j = 0; j < n; ++j) y = std::fma(alpha * x[j], a(j), y);
  } else {
    y = std::fma(alpha * a(0), x[0], old_part(beta, y));
    for (; j + 8 <= n; j += 8) {
      // Joins columns k and k + 4, with alpha on the element in one and on x in the other. In
      // double, four such pairs are summed before y is added; single adds its eight columns one by
      // one.
      const auto pair = [=](int64_t k) { return std::fma(alpha * a(k), x[k], a(k + 4) * (alpha * x[k + 4])); };
      if (is_single<T>)
        for (int k = 0; k < 8; ++k) y = std::fma(alpha * x[j + k], a(j + k), y);
      else
        y = ((pair(j) + pair(j + 2)) + (pair(j + 1) + pair(j + 3))) + y;
    }
    for (; j < n; ++j) y = std::fma(alpha * a(j), x[j], y);
  }
  return y;
}

// Five block rows, of which the second has no diagonal block and the third is empty. Whatever doesn't count is NaN:
// other blocks, and a second diagonal block.
template <class T> struct diagonal_rows {
  index_t size;
  // Counted from 1. Row 0 has its diagonal block second, at position 1; row 3 has two, of which
  // the first, at position 3, counts; row 4 has its own at position 6.
  std::vector<index_t> starts{1, 3, 4, 4, 7, 8}, columns{3, 1, 1, 4, 4, 3, 5};
  std::vector<T> values;
  diagonal_rows(const std::vector<T> &numbers, index_t size, bool whole_blocks)
      : size(size), values(nans<T>(numbers.size())) {
    for (const int p : {1, 3, 6}) {
      for (index_t k = 0; k < size * size; ++k) {
        // For a diagonal matrix only every (size + 1)th number is filled in, 0, 4 and 8 for size
        // 3, so reading an element beside the diagonal brings in NaN.
        if (whole_blocks || k % (size + 1) == 0) values[p * size * size + k] = numbers[p * size * size + k];
      }
    }
  }
  const T *block(int row) const { // none: null
    constexpr int positions[] = {1, -1, -1, 3, 6};
    return positions[row] < 0 ? nullptr : &values[positions[row] * size * size];
  }
};

TEST(sparse_block_diagonals, add_up_in_their_order) {
  const auto test = [&]<class T>(T, int32_t type, int32_t operation, index_t size) {
    // Unknown operations conjugate blocks, but no single elements.
    const bool conjugated =
        type == sparse_diagonal ? operation == sparse_conjugate_transposed : operation >= sparse_conjugate_transposed;
    // Conjugation changes nothing for double. Real single stays in, because there the conjugating
    // kernels compute in double.
    const bool conjugates = conjugated && !std::is_same_v<T, double>;
    const bool open = is_complex<T> && type == sparse_diagonal && !(conjugates && is_single<T>);
    // Where the rounding is open, whole numbers make the comparison by bits possible all the same.
    const auto numbers = [=](size_t n, int seed) {
      return open ? whole_numbers<T>(n, seed) : rough_numbers<T>(n, seed);
    };
    const int64_t n = 5 * size;
    const auto x = numbers(n, 9), y = numbers(n, 10), scalars = numbers(2, 11);
    const diagonal_rows<T> a(numbers(7 * size * size, 12), size, type == sparse_block_diagonal);
    const guarded<T> values(a.values, 1), vector(x, 1);
    const guarded<index_t> columns(a.columns, 1);
    const T alpha = scalars[0];
    for (const int layout : {0, 7}) {
      for (const T beta : {scalars[1], zelk::number<T>(-0.0)}) {
        guarded<T> result(is_zero(beta) ? nans<T>(n) : y, 1);
        EXPECT_EQ(mv_kernels<T>::by_blocks(0, 5, 1, a.starts.data(), a.starts.data() + 1, columns, values, alpha, beta,
                                           vector, result, operation, {type, sparse_lower, 52}, layout, size),
                  sparse_success);
        std::vector<T> expected(n);
        for (int64_t k = 0; k < n; ++k) {
          // x is cut at the block row: for size 3 and k = 7 the row is 2, `own` starts at x[6] and
          // i is 1. Rows without a block still expect beta·y.
          const T *const block = a.block(k / size), *const own = &x[k / size * size];
          const int64_t i = k % size;
          if (!block)
            expected[k] = old_part(beta, y[k]);
          else if (type == sparse_diagonal)
            expected[k] = scaled_by_diagonal(conjugated, alpha, block[i * (size + 1)], x[k], beta, y[k]);
          else if ((operation == sparse_as_is) == (layout == 0))
            expected[k] = dot_element(conjugates, block + i * size, own, size, alpha, beta, y[k]);
          else
            expected[k] = update_element(conjugates, block, own, size, i, alpha, beta, y[k]);
        }
        EXPECT_TRUE(same_bits(result.values(), expected)) << "layout " << layout;
      }
    }
  };
  for (const index_t size : {1, 2, 3, 4, 5, 7, 8, 9, 10, 13, 17, 19, 34, 37}) {
    for (const int32_t type : {sparse_diagonal, sparse_block_diagonal}) {
      // One step past the last known operation, to cover the unknown one.
      for (int32_t operation = sparse_as_is; operation <= sparse_conjugate_transposed + 1; ++operation) {
        for_each_type([&]<class T>(T element) {
          SCOPED_TRACE(testing::Message() << "size " << size << " type " << type << " operation " << operation
                                          << " element " << sizeof(T) << (is_complex<T> ? " complex" : ""));
          test(element, type, operation, size);
        });
      }
    }
  }
}

// The identity needs no matrix. Real types fuse it under every operation, complex ones round it as they like.
TEST(sparse_block_diagonals, scale_by_the_identity) {
  const auto test = []<class T>(T, int32_t type, int32_t operation, index_t size) {
    const auto numbers = [](size_t n, int seed) {
      return is_complex<T> ? whole_numbers<T>(n, seed) : rough_numbers<T>(n, seed);
    };
    const auto x = numbers(5 * size, 9), y = numbers(5 * size, 10), scalars = numbers(2, 11);
    for (const T beta : {scalars[1], T{}}) {
      guarded<T> result(is_zero(beta) ? nans<T>(5 * size) : y, 1);
      // The null arrays hold the kernel to its word: reading starts, columns or values would
      // crash.
      mv_kernels<T>::by_blocks(0, 5, 0, nullptr, nullptr, nullptr, nullptr, scalars[0], beta, guarded<T>(x, 1), result,
                               operation, {type, 0, sparse_unit}, 0, size);
      std::vector<T> expected;
      for (index_t k = 0; k < 5 * size; ++k) expected.push_back(add_fused(old_part(beta, y[k]), scalars[0], x[k]));
      EXPECT_TRUE(same_bits(result.values(), expected)) << "type " << type << " operation " << operation;
    }
  };
  for (const int32_t type : {sparse_diagonal, sparse_block_diagonal}) {
    for (int32_t operation = sparse_as_is; operation <= sparse_conjugate_transposed; ++operation) {
      for (const index_t size : {1, 2, 3, 9})
        for_each_type([&](auto element) { test(element, type, operation, size); });
    }
  }
}

} // namespace zelk::test::ZELK_WIDTH
