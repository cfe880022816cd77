// Products with CSR matrices: all members against a dense product.
#include <gtest/gtest.h>

#include <cfenv>

#include "tests/spblas/matrices.h"
#include "zelk_avx2/spblas.h"

namespace zelk::ZELK_WIDTH::test {

// Members that add whole rows and take the unused part away again read all of it.
static bool reads_everything(member m) {
  // An entry that is added and taken away again cancels only if it is finite. draw_for() therefore
  // leaves the unused entries of these members as drawn and poisons them for all others.
  if (!m.is_mirrored()) return false;
  const bool is_plain = m.kind == matrix_kind::symmetric && m.operation == operation::plain;
  return m.kind == matrix_kind::skew || (m.base == 0 && (m.is_unit() || !is_plain));
}

// A square matrix with rows of 0 to `most` entries, in any order and on both sides of the diagonal.
template <class T> sparse_matrix<T> draw_for(member m, int64_t most) {
  sparse_matrix<T> a = draw<T>({.rows = 150, .columns = 150, .most = most, .base = m.base, .has_diagonal = false}, 7);
  if (!reads_everything(m)) poison_unused(a, m);
  return a;
}

// scale * (matrix * x) + beta * y with whole numbers, in which every order of adding is exact.
template <class T>
std::vector<T> dense_product(const std::vector<T> &matrix, T alpha, const std::vector<T> &x, T beta, std::vector<T> y) {
  for (size_t i = 0; i < y.size(); ++i) {
    T sum{};
    for (size_t j = 0; j < x.size(); ++j) sum = plus(sum, times(matrix[i * x.size() + j], x[j]));
    // A zero beta replaces y and doesn't multiply it: 0·NaN would be NaN, and old_y() fills y with
    // NaN for just this case.
    y[i] = plus(times(alpha, sum), is_zero(beta) ? T{} : times(beta, y[i]));
  }
  return y;
}

template <class T> struct run {
  T alpha, beta;
  size_t odd_bytes; // in the addresses of all arrays
};
// With beta = 0, of either sign, the old y is full of NaN.
template <class T> static const run<T> runs[] = {{number<T>(2, 1), number<T>(-3, 2), 0},
                                                 {number<T>(-1, 0), number<T>(-0.0, 0), 0},
                                                 {number<T>(1, -1), number<T>(1, 0), 1}};

template <class T> std::vector<T> old_y(int64_t n, T beta) {
  return is_zero(beta) ? nans<T>(n) : whole_numbers<T>(n, 3);
}

// Rows are counted from 1 and both ends belong to the range, so 150 rows are covered by 1 to 60
// and 61 to 150, and 61 to 60 is empty. Members that write only their own rows share one y; the
// results of the others are added up.
template <class T> void check_ranges(member me, void(*kernel) ZELK_MVOUT_PAR_ARGS(index_t, T), int64_t most) {
  const sparse_matrix<T> a = draw_for<T>(me, most);
  const index_t n = a.rows;
  const bool spreads = me.transposes() || me.is_mirrored();
  // For these members x and y begin at the first row of the range. With first = 61, 60 elements
  // are skipped, k is 90, and part[0] belongs to result[60].
  const bool from_first =
      me.kind == matrix_kind::symmetric && me.operation == operation::plain && !me.is_lower() && !me.is_unit();
  const std::vector<T> x = whole_numbers<T>(n, 2);
  const std::vector<T> matrix = meant(a, me);
  for (auto [alpha, beta, odd] : runs<T>) {
    const csr_arrays<T> in(a, odd);
    const std::vector<T> want = dense_product(matrix, alpha, x, beta, old_y(n, beta));
    std::vector<T> result = old_y(n, beta);
    // Three ranges, the second one empty. Those that spread get a y each, of which the first holds the old one.
    for (auto [first, last] : {std::pair<index_t, index_t>{1, 60}, {61, 60}, {61, n}}) {
      const index_t skipped = from_first ? first - 1 : 0, k = n - skipped;
      guarded<T> part_x(std::vector<T>(x.begin() + skipped, x.end()), odd);
      if (!spreads) {
        guarded<T> y(result, odd);
        // beta goes to every range here, since each must scale just its own rows. The empty one
        // must leave y alone, or the rows would be scaled twice.
        kernel(&first, &last, &n, &n, &alpha, in.values, in.columns, in.begins, in.ends, part_x, y, &beta);
        result = y.values();
        continue;
      }
      // The old y must be counted once, so only the first range gets beta. The others get zero and
      // a y full of NaN: they have to write all k elements, the empty range included, or NaN ends
      // up in the sum.
      const T own_beta = first == 1 ? beta : T{};
      guarded<T> y(first == 1 ? result : nans<T>(k), odd);
      kernel(&first, &last, &n, &k, &alpha, in.values, in.columns, in.begins, in.ends, part_x, y, &own_beta);
      const std::vector<T> part = y.values();
      if (first == 1) {
        result = part;
      } else {
        for (index_t i = 0; i < k; ++i) result[skipped + i] = plus(result[skipped + i], part[i]);
      }
    }
    // All numbers are whole, so splitting the rows changes no rounding and the results must be
    // equal, not just close.
    EXPECT_EQ(numbers_in(result), numbers_in(want));
  }
}

// These kernels take no range: one call covers all rows and applies beta itself.
template <class T> static void check_whole(member me, void(*kernel) ZELK_MVOUT_SEQ_ARGS(index_t, T)) {
  const sparse_matrix<T> a = draw_for<T>(me, 140);
  const index_t n = a.rows;
  const std::vector<T> x = whole_numbers<T>(n, 2);
  const std::vector<T> matrix = meant(a, me);
  for (auto [alpha, beta, odd] : runs<T>) {
    const csr_arrays<T> in(a, odd);
    guarded<T> y(old_y(n, beta), odd);
    // With null arrays any look at the matrix would crash. The guarded x is a temporary that lives
    // until the call has returned.
    if (me.kind == matrix_kind::diagonal && me.is_unit()) // doesn't look at the matrix
      kernel(&n, &n, &alpha, nullptr, nullptr, nullptr, nullptr, guarded<T>(x, odd), y, &beta);
    else
      kernel(&n, &n, &alpha, in.values, in.columns, in.begins, in.ends, guarded<T>(x, odd), y, &beta);
    EXPECT_EQ(numbers_in(y.values()), numbers_in(dense_product(matrix, alpha, x, beta, old_y(n, beta))));
  }
}

#define CHECK_MVOUT_PAR(T, name)                                                                                       \
  {                                                                                                                    \
    SCOPED_TRACE(#name);                                                                                               \
    for (int64_t most : {12, 140}) check_ranges<T>(member_named(#name), ZELK_SPBLAS(name##__mvout_par), most);         \
  }
#define CHECK_MVOUT_SEQ(T, name)                                                                                       \
  {                                                                                                                    \
    SCOPED_TRACE(#name);                                                                                               \
    check_whole<T>(member_named(#name), ZELK_SPBLAS(name##__mvout_seq));                                               \
  }

TEST(csr_products, match_dense_ones) {
  ZELK_CSR_REAL_ROW_PRODUCTS(CHECK_MVOUT_PAR)
  ZELK_CSR_REAL_SPREAD_PRODUCTS(CHECK_MVOUT_PAR)
  ZELK_CSR_REAL_WHOLE_PRODUCTS(CHECK_MVOUT_SEQ)
  ZELK_CSR_COMPLEX_ROW_PRODUCTS(CHECK_MVOUT_PAR)
  ZELK_CSR_COMPLEX_SPREAD_PRODUCTS(CHECK_MVOUT_PAR)
  ZELK_CSR_COMPLEX_WHOLE_PRODUCTS(CHECK_MVOUT_SEQ)
}

// x ends behind the last column that counts, and infinities that don't count raise no flag.
template <class T> void check_unused(member me, void(*kernel) ZELK_MVOUT_PAR_ARGS(index_t, T)) {
  // Unit members and other kinds are left out; this is about the unused side of a triangle.
  if (me.kind != matrix_kind::triangular || me.is_unit()) return;
  // Either shape needs just 60 elements of x. A lower matrix of 60 rows uses no column beyond 59,
  // although it stores up to 150; an upper one has only 60 columns.
  const index_t m = me.is_lower() ? 60 : 150, n = me.is_lower() ? 150 : 60, one = 1;
  for (int64_t most : {5, 12, 50}) {
    sparse_matrix<T> a = draw<T>({.rows = m, .columns = n, .most = most, .base = me.base, .has_diagonal = false}, 7);
    const std::vector<T> x = whole_numbers<T>(n, 2),
                         want = dense_product<T>(meant(a, me), number<T>(1, 0), x, T{}, std::vector<T>(m));
    poison_unused(a, me);
    using R = real_of<T>;
    for (T &value : a.values) {
      // A value minus itself is zero unless it is NaN or infinite, which finds the poisoned
      // entries. They become infinities because a quiet NaN passes through arithmetic without a
      // flag, while 0·∞ raises FE_INVALID.
      if (!is_zero(plus(value, negated(value)))) value = make<T>([] { return std::numeric_limits<R>::infinity(); });
    }
    const csr_arrays<T> in(a);
    const guarded<T> read(std::vector<T>(x.begin(), x.begin() + 60));
    guarded<T> y(nans<T>(m));
    const T alpha = number<T>(1, 0), beta{};
    // The search for poisoned values may have raised the flag itself, so it is cleared right
    // before the kernel runs.
    std::feclearexcept(FE_INVALID);
    kernel(&one, &m, &m, &n, &alpha, in.values, in.columns, in.begins, in.ends, read, y, &beta);
    EXPECT_FALSE(std::fetestexcept(FE_INVALID)) << most;
    EXPECT_EQ(numbers_in(y.values()), numbers_in(want)) << most;
  }
}
#define CHECK_UNUSED(T, name)                                                                                          \
  {                                                                                                                    \
    SCOPED_TRACE(#name);                                                                                               \
    check_unused<T>(member_named(#name), ZELK_SPBLAS(name##__mvout_par));                                              \
  }
TEST(csr_products,
     leave_unused_entries_alone){ZELK_CSR_REAL_ROW_PRODUCTS(CHECK_UNUSED) ZELK_CSR_COMPLEX_ROW_PRODUCTS(CHECK_UNUSED)}

// A row whose diagonal adds nothing leaves its element alone: a negative zero stays one.
TEST(csr_products, diagonal_leaves_other_rows_alone) {
  // A row may lack its diagonal entry, and those rows are the point of the test.
  const sparse_matrix<double> a = draw<double>({.rows = 30, .columns = 30, .most = 29, .has_diagonal = false});
  const std::vector<double> all = dense(a), x(30, 1);
  std::vector<double> y(30, -0.0);
  const index_t n = 30;
  const double one = 1;
  ZELK_SPBLAS(dcsr0nd_nc__mvout_seq)
  (&n, &n, &one, a.values.data(), a.indices.data(), a.begins(), a.ends(), x.data(), y.data(), &one);
  // In 30 columns the diagonal entry of row i lies at i * 30 + i = i * 31. Adding +0.0 to -0.0
  // gives +0.0, so a kernel that adds a zero for a missing entry fails the comparison of bits.
  for (int i = 0; i < 30; ++i) EXPECT_TRUE(same_bits(y[i], all[i * 31] == 0 ? -0.0 : all[i * 31])) << i;
}

// x needs no element for a row without a diagonal entry.
TEST(csr_products, diagonal_reads_x_where_it_counts) {
  using T = zelk_complex_double;
  // x has one element for two rows, so reading x[1] would go past its end.
  const guarded<T> x(std::vector<T>{{2, 1}});
  const std::vector<T> values = {{1, 3}, {5, 5}, {7, 7}};
  // Row 0 holds one entry, on the diagonal. Row 1 holds two, both in column 0, so none of them
  // counts.
  const index_t columns[] = {0, 0, 0}, begins[] = {0, 1}, ends[] = {1, 3}, n = 2;
  const T one = {1, 0};
  T y[2] = {};
  ZELK_SPBLAS(zcsr0cd_nc__mvout_seq)(&n, &n, &one, values.data(), columns, begins, ends, x, y, &one);
  // conj(1 + 3i)·(2 + i) = 2 + i - 6i + 3 = 5 - 5i, and the second row keeps its zero.
  EXPECT_EQ(numbers_in<T>({y[0], y[1]}), (std::vector<double>{5, -5, 0, 0}));
}

TEST(csr_products, plain_product_ignores_scalars_and_row_ends) {
  const sparse_matrix<double> a =
      draw<double>({.rows = 40, .columns = 60, .most = 13, .base = 1, .has_diagonal = false});
  const guarded<double> val(a.values), x(whole_numbers<double>(60));
  const guarded<index_t> indx(a.indices), pointers(a.pointers);
  // NaN equals nothing, so the comparison at the end also shows that the ranges together have
  // written all 40 rows.
  guarded<double> y(nans<double>(40));
  for (auto [first, last] : {std::pair<index_t, index_t>{1, 23}, {24, 23}, {24, 40}})
    ZELK_SPBLAS(dcsr1ng__f__gemvout_par)
  (&first, &last, nullptr, nullptr, nullptr, val, indx, pointers, nullptr, x, y);
  // No scalars are applied, which means alpha = 1 and beta = 0: the old y is replaced. The end of
  // a row is the next row's pointer.
  EXPECT_EQ(y.values(), dense_product<double>(dense(a), 1, x.values(), 0, std::vector<double>(40)));
}

// The diagonal stands last in lower rows and first in upper ones; one row in three has none.
TEST(csr_products, one_triangle_stands_for_both) {
  const int64_t n = 50;
  for (bool lower : {false, true}) {
    for (index_t base : {0, 1}) {
      // The member only tells which entries count and what they mean. The routine itself learns
      // the triangle from a flag.
      const member me = lower ? member_named("dcsr0nslnc") : member_named("dcsr0nsunc");
      const sparse_matrix<double> full = draw<double>({.rows = n, .columns = n, .most = 40, .sorted = true});
      sparse_matrix<double> a{n, n, 0, {}, {}, {0}};
      for (int64_t i = 0; i < n; ++i) {
        for (index_t p = full.pointers[i]; p < full.pointers[i + 1]; ++p) {
          const index_t j = full.indices[p];
          // Keeps the one triangle and drops the diagonal entry in rows 0, 3, 6 and so on. The
          // rows are drawn sorted and copied in that order, which puts the diagonal at the end or
          // the start.
          if (!is_used(me, i, j) || (i == j && i % 3 == 0)) continue;
          a.values.push_back(full.values[p]);
          a.indices.push_back(j);
        }
        a.pointers.push_back(a.indices.size());
      }
      const std::vector<double> x = whole_numbers<double>(n, 2), old = whole_numbers<double>(n, 3);
      // Both scalars are 1: the routine adds the product to the old y. This must be worked out
      // before the shift below, while columns still count from 0.
      const std::vector<double> want = dense_product(meant(a, me), 1.0, x, 1.0, old);
      // Only the column numbers move with the base; the pointers go on counting from 0.
      for (index_t &j : a.indices) j += base;
      const guarded<index_t> indx(a.indices), pointers(a.pointers);
      guarded<double> y(old);
      const index_t flag = lower, order = n;
      ZELK_SPBLAS(dcsrsymmvs)
      (&flag, &order, guarded<double>(a.values), indx, pointers, guarded<double>(x), y, nullptr, &base);
      EXPECT_EQ(y.values(), want) << "lower " << lower << " base " << base;
    }
  }
}

} // namespace zelk::ZELK_WIDTH::test
