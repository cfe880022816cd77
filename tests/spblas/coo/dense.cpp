// Products of coordinate matrices with dense ones, to the last bit.
#include <gtest/gtest.h>

#include "tests/spblas/coo/model.h"
#include "zelk_avx2/spblas_coo.h"

namespace zelk::ZELK_WIDTH::test {

// Checks kernels that scale a range of dense columns by beta and add alpha times a coordinate
// matrix times another dense matrix. A scalar model repeats the work column by column: scale, add
// the entries in their order, then add the implied unit diagonal if there is one. The roundings it
// applies depend on layout, matrix kind, element type, entry count and column position, because
// results are compared bit by bit. A last test runs a long entry list and compares columns
// computed together with the same columns computed alone.
template <class T> using kernel_of = void(*) ZELK_COO_MMOUT_ARGS(index_t, T);

// Twice the rows lie above the 64 entries from which on real products are rounded.
static constexpr index_t order = 35;
template <class T> static const T alpha = make<T>([x = 0.7]() mutable { return x -= 1.1; });

// Such a matrix has no entries to read: the product is just beta·c + alpha·b.
static bool is_identity(member me) { return me.kind == matrix_kind::diagonal && me.is_unit(); }

// For column j of n, counted from the call's first.
template <class T> static rounding rounding_of(member me, int64_t count, int64_t j, int64_t n) {
  // Two columns are a case of their own above 70 entries. With 65 entries a real general product
  // by columns is rounded for any n; with 71 it is rounded too, except for n = 2.
  const bool by_columns = me.layout == layout::column_major, is_pair = n == 2 && count > 2 * order;
  const bool is_hermitian = me.kind == matrix_kind::hermitian, is_stored = !me.is_unit();
  const char image = me.kind == matrix_kind::skew ? '-' : 'F';
  if (!is_complex<T>) {
    if (by_columns && me.kind == matrix_kind::general && count > 64 && !is_pair) return {'Q', '+'};
    if (by_columns && me.kind == matrix_kind::symmetric && is_stored) return {'Q', '+', 'F', 'Q', '+'};
    return {'Q', 'F', image};
  }
  const rounding plain{is_hermitian ? 'P' : 'Q', 'F', image, is_hermitian ? 'R' : 'Q'};
  if (!is_z<T> || !by_columns) return plain;
  // True for the first column of each full group and for all columns left over: with groups of 8
  // and n = 12 these are 0 and 8 to 11.
  const auto is_first = [=](int64_t group) { return j % group == 0 || j >= n / group * group; };
  switch (me.kind) {
  case matrix_kind::general:
    return {'P', is_first(is_pair ? 2 : 8) ? 'H' : 'F'};
  case matrix_kind::diagonal:
    return is_first(4) ? rounding{'P', 'H'} : rounding{'Q', 'F'};
  case matrix_kind::triangular:
  case matrix_kind::skew:
    return {'P', 'H', image};
  case matrix_kind::symmetric:
    if (is_stored) return wide_index ? plain : rounding{'P', 'F', 'H'};
    return {'P', 'H', 'F'};
  default:
    return is_stored ? plain : rounding{'P', 'H', 'F'};
  }
}

// For element (i, j) of what a unit diagonal adds.
template <class T> static char unit_form(member me, bool has_entries, int64_t i, int64_t j, int64_t n) {
  // Order 35 leaves rows 32 to 34 outside the groups of four, so both forms occur by columns.
  const bool last_rows = i >= order / 4 * 4;
  if (!is_z<T>) return 'F';
  if (me.layout == layout::row_major) {
    // Whether entries were added matters even for the same place: by rows with n = 12, column 0 of
    // row 0 has form F without entries and H with them.
    if (!has_entries) return j < n / 4 * 4 ? 'F' : 'H';
    return j < n / 8 * 8 || last_rows ? 'H' : 'F';
  }
  if (!last_rows) return 'F';
  if (!has_entries) return j < n / 8 * 8 && j % 8 ? 'F' : 'H';
  return me.kind == matrix_kind::triangular && j < n / 4 * 4 && (j % 4 == 1 || j % 4 == 2) ? 'F' : 'H';
}

// beta·c; the last elements of each line, fewer than four, turn the imaginary part's product round.
template <class T> static T scaled(T beta, T c, bool turned) {
  // A zero beta must not be multiplied, as a NaN in c would survive it.
  if (is_zero(beta)) return {};
  if constexpr (!is_complex<T>)
    return beta * c;
  else
    return {std::fma(c.re, beta.re, -(c.im * beta.im)),
            turned ? std::fma(beta.im, c.re, c.im * beta.re) : std::fma(beta.re, c.im, c.re * beta.im)};
}

template <class T> static void check(member me, kernel_of<T> kernel, int64_t count, index_t n, T beta, bool in_rows) {
  SCOPED_TRACE(testing::Message() << count << " entries, " << n << " columns" << (is_zero(beta) ? ", beta 0" : ""));
  const bool by_rows = me.layout == layout::row_major, is_triangular = me.kind == matrix_kind::triangular;
  // One column in front of the call's and one behind it, and a gap between lines.
  const index_t columns = n + 2, ld = (by_rows ? columns : order) + 3, lines = by_rows ? order : columns;
  const auto at = [=](int64_t i, int64_t j) { return by_rows ? i * ld + j + 1 : (j + 1) * ld + i; };
  // Triangular kernels get the number of rows to scale as an argument of its own. Here it is two
  // short of the order, so the last two rows keep their c, to which entries may still be added.
  const index_t scaled_rows = is_triangular ? order - 2 : order;

  entry_list<T> all = rough_entries<T>(me, order, count, in_rows);
  if constexpr (is_complex<T>) {
    for (auto &e : all) {
      // The diagonal of a Hermitian matrix is real. A NaN in its imaginary part would spread to
      // the result if it were used.
      if (me.kind == matrix_kind::hermitian && e.row == e.column) e.value.im = NAN;
    }
  }
  std::vector<T> b = rough_numbers<T>(ld * lines, 2), c = rough_numbers<T>(ld * lines, 3);
  // The columns beside the call's are NaN in b, so reading one of them by mistake shows in the
  // result.
  for (int64_t i = 0; i < order; ++i) b[at(i, -1)] = b[at(i, n)] = nans<T>(1)[0];
  // For a zero beta the old c is NaN wherever it must be overwritten instead of scaled.
  for (int64_t i = 0; i < scaled_rows && is_zero(beta); ++i) {
    for (int64_t j = 0; j < n; ++j) c[at(i, j)] = nans<T>(1)[0];
  }
  std::vector<T> want = c;
  for (int64_t j = 0; j < n; ++j) {
    std::vector<T> x(order), y(order);
    const int64_t length = by_rows ? n : scaled_rows;
    for (int64_t i = 0; i < order; ++i) {
      x[i] = b[at(i, j)];
      // Lines run along the layout: by columns a triangular product scales 33 rows, so only row 32
      // is turned; other kinds turn rows 32 to 34.
      y[i] = i < scaled_rows ? scaled(beta, c[at(i, j)], is_z<T> && (by_rows ? j : i) >= length / 4 * 4) : c[at(i, j)];
    }
    for (const auto &e : all) add_entry(me, rounding_of<T>(me, count, j, n), e, alpha<T>, x, y);
    for (int64_t i = 0; i < order; ++i) {
      const char form = unit_form<T>(me, count > 0 && !is_identity(me), i, j, n);
      // The unit diagonal comes after all entries. Adding it earlier would round differently.
      want[at(i, j)] = me.is_unit() ? add(form, y[i], alpha<T>, x[i]) : y[i];
    }
  }

  const stored_entries<T> a(all, me.base);
  const guarded<T> in(b, 1);
  guarded<T> out(c, 1);
  const index_t first = 2, last = n + 1, entries = count;
  const bool reads_m = !is_triangular || me.is_unit(), reads_a = !is_identity(me);
  // Arguments that a kind of matrix has no use for are null, so a kernel that reads one fails at
  // once.
  kernel(&first, &last, reads_m ? &order : nullptr, is_triangular ? &scaled_rows : nullptr, &alpha<T>,
         reads_a ? a.values.data() : nullptr, reads_a ? a.rows.data() : nullptr, reads_a ? a.columns.data() : nullptr,
         reads_a ? &entries : nullptr, in, &ld, out, &ld, &beta);
  // Elements of the call are compared one by one to name the place of a difference. The whole
  // array follows, which catches writes to the neighbouring columns and the gaps between lines.
  const std::vector<T> got = out.values();
  for (int64_t i = 0; i < order; ++i) {
    for (int64_t j = 0; j < n; ++j) ASSERT_TRUE(same_bits(got[at(i, j)], want[at(i, j)])) << i << ", " << j;
  }
  ASSERT_TRUE(same_bits(got, want)) << "beside the call's columns";
}

template <class T> static void check_all(member me, kernel_of<T> kernel) {
  const T beta = make<T>([x = 0.6]() mutable { return x -= 0.9; }), none = make<T>([] { return -0.0; });
  // The column counts lie on both sides of full groups of 4 and 8. Odd ones ask for entries
  // ordered by rows, even ones don't.
  for (const index_t n : {1, 2, 3, 4, 5, 6, 7, 8, 9, 12, 17}) check<T>(me, kernel, 300, n, beta, n % 2);
  // These counts stand at the two limits of the model: 64 and 65 for rounding, 70 and 71 for the
  // case of two columns. The odd ones run with a beta of -0.0, which has to count as zero.
  for (const int count : {0, 64, 65, 2 * int(order), 2 * int(order) + 1}) {
    for (const index_t n : {1, 2, 11}) check<T>(me, kernel, count, n, count % 2 ? none : beta, false);
  }
  const index_t one = 1, zero = 0;
  // Last is below first, so the call has to return without touching the null arrays.
  kernel(&one, &zero, &one, &one, &alpha<T>, nullptr, nullptr, nullptr, &one, nullptr, &one, nullptr, &one, &none);
}

#define CHECK(T, name)                                                                                                 \
  {                                                                                                                    \
    SCOPED_TRACE(#name);                                                                                               \
    check_all<T>(member_named(#name), ZELK_SPBLAS(name##__mmout_par));                                                 \
  }
TEST(coo_mm, shares) {
  ZELK_COO_PRODUCTS(CHECK);
  ZELK_COO_DIAGONALS(CHECK);
}

// So many entries that they are taken in several blocks. Each column of a matrix is what it is alone.
TEST(coo_mm, many_entries) {
  constexpr index_t rows = 20000, n = 9, count = 5 * rows, one = 1;
  random_source random(1);
  entry_list<double> all;
  const auto values = rough_numbers<double>(count, 1);
  for (int64_t e = 0; e < count; ++e) {
    const int64_t i = e / 5;
    // Five entries per row lie near the diagonal, and the clamping at the edges may repeat a
    // place.
    all.push_back({i, std::min<int64_t>(rows - 1, std::max<int64_t>(0, i + random.below(61) - 30)), values[e]});
  }
  const stored_entries<double> a(all, 1);
  const std::vector<double> b = rough_numbers<double>(rows * n, 2), c = rough_numbers<double>(rows * n, 3);
  const double beta = 0.3;
  for (const kernel_of<double> kernel :
       {ZELK_SPBLAS(dcoo1ng__f__mmout_par), ZELK_SPBLAS(dcoo1nslnf__mmout_par), ZELK_SPBLAS(dcoo1ntlnf__mmout_par)}) {
    const auto multiply = [&](index_t first, index_t last, std::vector<double> &to) {
      kernel(&first, &last, &rows, &rows, &alpha<double>, a.values.data(), a.rows.data(), a.columns.data(), &count,
             b.data(), &rows, to.data(), &rows, &beta);
    };
    std::vector<double> together = c, alone = c;
    multiply(one, n, together);
    // Each call changes column j only, so after nine calls the array is complete. This can hold to
    // the bit because the rounding of doubles doesn't depend on a column's position, and neither 1
    // nor 9 columns is the special case of two.
    for (index_t j = 1; j <= n; ++j) multiply(j, j, alone);
    EXPECT_TRUE(same_bits(together, alone));
  }
}

} // namespace zelk::ZELK_WIDTH::test
