// The kernels of CSR matrices times dense ones, to the last bit.
#include "rounding/products.h"
#include "rounding/row_sum.h"
#include "sparse/kernels.h"
#include "tests/sparse/mm/operands.h"
#include "tests/support/steps.h"
#include "tests/support/sums.h"

namespace zelk::test::ZELK_WIDTH {

using namespace zelk::ZELK_WIDTH;

// The kernels are called directly and compared with a scalar model that repeats their order of
// additions and their choice of fused or rounded products. check draws the operands, runs a kernel
// on part of the rows and hands the terms of each element to a callback, which returns the
// expected number. check_by_rows and check_by_columns supply these callbacks; the latter depends
// on the group of columns an element falls into and on whether the rows count as long.
template <class T> inline constexpr bool is_c = std::is_same_v<T, zelk_complex_float>;
template <class T> inline constexpr bool is_z = std::is_same_v<T, zelk_complex_double>;

// Rows of so many entries each, with any columns of 0 to `columns` - 1; a row may meet one twice.
template <class T> struct drawn_rows {
  index_t columns, base;
  // All three count from `base`. Lengths 3, 0, 1 with base 1 give starts 1, 4, 4 and ends 4, 4, 5;
  // an empty row has equal ones.
  std::vector<index_t> starts, ends, indices;
  std::vector<T> values;
  drawn_rows(const std::vector<index_t> &lengths, index_t columns, index_t base) : columns(columns), base(base) {
    // Seeded by the number of rows, so a failure can be repeated.
    random_source random(lengths.size());
    for (index_t length : lengths) {
      starts.push_back(indices.size() + base);
      for (index_t k = 0; k < length; ++k) indices.push_back(random.below(columns) + base);
      ends.push_back(indices.size() + base);
    }
    values = rough_numbers<T>(indices.size(), 5);
  }
  index_t rows() const { return starts.size(); }
};

// C after a call for the rows `first` and up, where `expected` gives each of its elements from the terms of its sum.
template <bool by_rows, class T, class Expected>
static void check(const drawn_rows<T> &a, index_t first, index_t n, T alpha, T beta, const Expected &expected) {
  SCOPED_TRACE(testing::Message() << (is_complex<T> ? "complex " : "") << sizeof(T) << ", " << n << " columns from row "
                                  << first << " of " << a.rows() << ", beta " << !is_zero(beta));
  const auto b = filled(a.columns, n, rough_numbers<T>(a.columns * n, 7));
  const auto old = filled(a.rows(), n, is_zero(beta) ? nans<T>(a.rows() * n) : rough_numbers<T>(a.rows() * n, 8));
  const dense_operand<T> dense_b(b, by_rows);
  dense_operand<T> c(old, by_rows);
  // Copies whose ends touch an unreadable page, so a kernel that loads past the last entry
  // crashes.
  const guarded<T> values(a.values);
  const guarded<index_t> indices(a.indices), starts(a.starts), ends(a.ends);
  const auto kernel = by_rows ? mm_kernels<T>::by_rows : mm_kernels<T>::by_columns;
  // By columns, the kernel expects B moved back by the base, so that an index of 1 in a one-based
  // matrix reaches the first row. By rows it gets B as it is.
  const T *const from = dense_b.data.data() - (by_rows ? 0 : a.base);
  EXPECT_EQ(
      kernel(first, a.rows(), n, alpha, values, indices, starts, ends, from, dense_b.ld, c.data, c.ld, beta, a.base),
      0);
  // Rows before `first` keep their old elements here, so writing to them is an error.
  dense_matrix<T> want = old;
  for (index_t i = first; i < a.rows(); ++i) {
    for (index_t j = 0; j < n; ++j) {
      std::vector<term<T>> terms;
      // Kept in stored order, since the order of additions decides the last bits.
      for (index_t p = a.starts[i] - a.base; p < a.ends[i] - a.base; ++p)
        terms.push_back({a.values[p], b(a.indices[p] - a.base, j)});
      want(i, j) = expected(terms, j, old(i, j));
    }
  }
  EXPECT_TRUE(c.read() == want);
}

// ---- by rows ----

template <class T> static void check_by_rows(index_t n) {
  const drawn_rows<T> a({3, 0, 1, 2, 3, 4, 5, 6, 7, 8, 9}, 13, n % 2);
  const T alpha = number<T>(1.1, 0.3), some_beta = number<T>(-0.7, 0.9);
  // A beta of -0.0 has to count as zero too: C then holds NaN and may not be read.
  for (const T beta : {some_beta, number<T>(-0.0, 0)}) {
    check<true>(a, 1, n, alpha, beta, [=](const std::vector<term<T>> &terms, index_t j, T old) {
      // In single-precision complex, the last column of an odd number gets each product rounded as
      // a whole before it is added. With n = 5 that is column 4; the others fuse one half of it
      // into the sum.
      const bool whole = is_c<T> && n % 2 == 1 && j == n - 1;
      const auto add = [=](T sum, T p, T q) {
        return whole ? sum_of(sum, half_fused_product(p, q)) : add_half_fused(sum, p, q);
      };
      T sum{};
      for (const auto &t : terms) sum = add(sum, t.a, t.b);
      const T scaled = half_fused_product(alpha, sum);
      return is_zero(beta) ? scaled : add(scaled, beta, old);
    });
  }
}

TEST(sparse_mm, multiplies_rows_by_rows) {
  for (index_t n = 0; n <= 41; n = n == 40 ? 130 : n + 1) for_each_type([=]<class T>(T) { check_by_rows<T>(n); });
}

// ---- by columns ----

enum class way { fused, half, rounded };

// sum + a·b: all products fused, those of a.im·b.im and a.re·b.im rounded, or all.
template <class T> static T add_by(way how, T sum, T a, T b) {
  // The half-fused sum takes its factors swapped, unlike the model by rows, because their order
  // decides which of the cross products is rounded.
  return how == way::half    ? add_half_fused(sum, b, a)
         : how == way::fused ? add_fused(sum, a, b)
                             : add_rounded(sum, a, b);
}

// How short rows add up in the column `k` of a group.
template <class T> static way short_way(int group, int k, bool reads_c) {
  // `group` is how many columns are computed together: 4, or the 1 to 3 left over. With 7 columns
  // the first four are one group and the last three another, and real numbers are fused in both.
  if (!is_complex<T>) return group > 2 ? way::fused : way::rounded;
  if (is_c<T>) return group > 2 ? way::fused : group == 2 ? way::half : way::rounded;
  if (!reads_c) return group == 4 ? way::rounded : group == 3 ? way::fused : way::half;
  // Double-precision complex that also reads C: a pair has its first column half fused and its
  // second rounded; a group of four has its first half fused and the other three fused.
  if (group == 3 || k == 0) return way::half;
  return group == 4 ? way::fused : way::rounded;
}

// Long rows: four partial sums, then two, then one; exceptions are whole groups that keep theirs to the end.
template <class T> static T long_sum(int group, const std::vector<term<T>> &terms) {
  const bool rounds = group <= 2;
  row_sum how{{{4, 4, rounds}, {2, 2}}, {.rounded = rounds ? sum_rest::all : 0}};
  // Real numbers with wide indices keep two partial sums in groups of 3 and 4, and what is left at
  // the end goes into those rather than into a sum of its own.
  if (!rounds && !is_complex<T> && wide_index)
    how = {{{2, 2}}, {.rounded = sum_rest::all, .goes = rest_place::into_partial_sums}};
  if (group == 4 && is_z<T>) how = {{{4, 4}}, {.goes = rest_place::into_partial_sums}};
  return add_up<T>(how, terms.size(), [&](T &sum, int64_t i, bool rounded) {
    const auto [a, b, counts] = terms[i];
    const T added = rounded ? add_rounded(sum, a, b) : add_fused(sum, a, b);
    // The real part of the product is completed first and then added, whichever way was asked for;
    // only the imaginary part follows `rounded`.
    if constexpr (is_complex<T>)
      sum = {sum.re + std::fma(a.re, b.re, -(a.im * b.im)), added.im};
    else
      sum = added;
  });
}

// p·q + r·t, with the products of r and t rounded first and most of those of p and q fused onto
// them. Swapping the pairs gives the same number in exact arithmetic but other last bits.
template <class T> static T joined(T p, T q, T r, T t) {
  return {std::fma(p.re, q.re, r.re * t.re) - std::fma(p.im, q.im, r.im * t.im),
          std::fma(p.re, q.im, std::fma(r.re, t.im, r.im * t.re)) + p.im * q.re};
}

// alpha·s + beta·c, rounded as the kernel does it. With beta zero `c` is left out altogether, as
// it may be NaN. In double-precision complex the first column of a group joins the two products in
// another order than the rest.
template <class T> static T finished(T alpha, T s, T beta, T c, bool is_long, bool is_first) {
  using std::fma;
  if constexpr (!is_complex<T>) {
    return is_zero(beta) ? alpha * s : fma(beta, c, alpha * s);
  } else if (is_zero(beta)) {
    return is_c<T> ? half_fused_product(alpha, s) : half_fused_product(s, alpha);
  } else if (is_c<T>) {
    return {fma(c.re, beta.re, fma(alpha.re, s.re, fma(-c.im, beta.im, -(alpha.im * s.im)))),
            fma(beta.re, c.im, fma(beta.im, c.re, fma(alpha.re, s.im, alpha.im * s.re)))};
  } else if (!is_first) {
    return joined(c, beta, s, alpha);
  } else if (!is_long) {
    return joined(alpha, s, beta, c);
  } else {
    return {fma(alpha.re, s.re, fma(beta.re, c.re, fma(-alpha.im, s.im, -(c.im * beta.im)))),
            fma(alpha.im, s.re, fma(alpha.re, s.im, fma(beta.re, c.im, c.re * beta.im)))};
  }
}

template <class T> static void check_by_columns(const std::vector<index_t> &lengths, bool is_long, index_t n) {
  const drawn_rows<T> a(lengths, 62, n % 2); // the first two cases have enough entries to turn B
  const T alpha = number<T>(1.1, 0.3), some_beta = number<T>(-0.7, 0.9);
  for (const T beta : {some_beta, number<T>(0, -0.0)}) {
    check<false>(a, 1, n, alpha, beta, [=](const std::vector<term<T>> &terms, index_t j, T old) {
      // Groups start at multiples of 4, so j % 4 is the place within one. With n = 23, column 21
      // is the second in a group of 3.
      const int group = j < n / 4 * 4 ? 4 : n % 4, k = j % 4;
      T sum{};
      if (is_long) {
        sum = long_sum<T>(group, terms);
      } else {
        for (const auto &t : terms) sum = add_by(short_way<T>(group, k, !is_zero(beta)), sum, t.a, t.b);
      }
      return finished(alpha, sum, beta, old, is_long, k == 0);
    });
  }
}

TEST(sparse_mm, multiplies_rows_by_columns) {
  // Rows are long if those asked for average more than 8 entries. The third case has (3 + 13) / 2
  // = 8 and stays short, the fourth (4 + 13) / 2 = 8.5 and is long. Counting the first row as well
  // would turn both around, to 12 and about 5.7.
  struct {
    std::vector<index_t> lengths;
    bool is_long;
  } const cases[] = {{{5, 0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 13, 8, 8, 8, 8, 8}, false}, // the first row isn't asked for
                     {{5, 0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 13, 60}, true},
                     {{20, 3, 13}, false},
                     {{0, 4, 13}, true}};
  for (const auto &[lengths, is_long] : cases) {
    for (index_t n : {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 23, 45}) {
      SCOPED_TRACE(is_long ? "long rows" : "short rows");
      for_each_type([&]<class T>(T) { check_by_columns<T>(lengths, is_long, n); });
    }
  }
}

// Their mean is above 8 by less than a single-precision number can tell.
TEST(sparse_mm, measures_rows_in_double_precision) {
  // (2^24 + 1) / 2^21 is 8 + 2^-21, but a float rounds 2^24 + 1 to 2^24 and would find exactly 8.
  // All rows except the first are empty, so the entries that the offsets span are never read.
  const index_t rows = 1 << 21, spanned = (1 << 24) + 1;
  std::vector<index_t> starts(rows, spanned), indices = {0, 1, 2, 3};
  starts[0] = 0;
  std::vector<index_t> ends = starts;
  // One after another, 1 swallows the first 2^-25, -1 cancels it, and 2^-25 remains. In partial
  // sums 1 meets -1 and the small ones meet each other, which gives 2^-24.
  ends[0] = 4;
  // What is left of them tells in which order they were added.
  const std::vector<float> values = {1, 0x1p-25f, -1, 0x1p-25f}, ones(4 * 3, 1);
  std::vector<float> c(size_t(rows) * 3);
  mm_kernels<float>::by_columns(0, rows, 3, 1, values.data(), indices.data(), starts.data(), ends.data(), ones.data(),
                                4, c.data(), rows, 0, 0);
  EXPECT_EQ(c[0], 0x1p-24f);
  // The same row alone has 4 entries on average, so it is added as a short one.
  mm_kernels<float>::by_columns(0, 1, 3, 1, values.data(), indices.data(), starts.data(), ends.data(), ones.data(), 4,
                                c.data(), rows, 0, 0);
  EXPECT_EQ(c[0], 0x1p-25f);
}

// A row without entries is multiplied like any other, and an empty range isn't looked at.
TEST(sparse_mm, treats_zeros_as_numbers) {
  for (const bool by_rows : {true, false}) {
    const index_t pointer = 0;
    const double inf = std::numeric_limits<double>::infinity(), nan = std::numeric_limits<double>::quiet_NaN();
    zelk_complex_double c = {1, 1};
    const auto kernel =
        by_rows ? mm_kernels<zelk_complex_double>::by_rows : mm_kernels<zelk_complex_double>::by_columns;
    // No rows at all: the null arrays may not be touched, and C keeps its 1 although beta is zero.
    kernel(0, 0, 1, {1, 0}, nullptr, nullptr, nullptr, nullptr, nullptr, 1, &c, 1, {0, 0}, 0);
    EXPECT_EQ(c.re, 1);
    // The empty row sums to 0, and infinity times 0 is NaN; a kernel that skipped such rows would
    // miss it.
    kernel(0, 1, 1, {inf, 0}, nullptr, nullptr, &pointer, &pointer, nullptr, 1, &c, 1, {2, 0}, 0);
    EXPECT_TRUE(std::isnan(c.re) && std::isnan(c.im));
    // Reset, or the NaN from the call before would satisfy the next check by itself.
    c = {1, 1};
    // Beta is zero only if both its parts are, so a NaN in the imaginary part has to reach C.
    kernel(0, 1, 1, {1, 0}, nullptr, nullptr, &pointer, &pointer, nullptr, 1, &c, 1, {0, nan}, 0);
    EXPECT_TRUE(std::isnan(c.re) && std::isnan(c.im));
  }
}

} // namespace zelk::test::ZELK_WIDTH
