// Products with CSR matrices: all members against a dense product.
#include <gtest/gtest.h>

#include "tests/spblas/matrices.h"
#include "tests/support/guarded.h"
#include "zelk_avx2/spblas.h"

namespace zelk::ZELK_WIDTH::test {

// Members that add whole rows and take the unused part away again read all of it.
static bool reads_everything(member m) {
  return m.kind == matrix_kind::skew || (m.kind == matrix_kind::symmetric && m.is_unit() && m.base == 0);
}

// A square matrix with rows of 0 to 140 entries, in any order and on both sides of the diagonal.
template <class T> sparse_matrix<T> draw_for(member m) {
  sparse_matrix<T> a = draw<T>({.rows = 150, .columns = 150, .most = 140, .base = m.base, .has_diagonal = false}, 7);
  if (!reads_everything(m)) poison_unused(a, m);
  return a;
}

// scale * (matrix * x) + beta * y with whole numbers, in which every order of adding is exact.
template <class T>
std::vector<T> dense_product(const std::vector<T> &matrix, T alpha, const std::vector<T> &x, T beta, std::vector<T> y) {
  for (size_t i = 0; i < y.size(); ++i) {
    T sum = 0;
    for (size_t j = 0; j < x.size(); ++j) sum += matrix[i * x.size() + j] * x[j];
    y[i] = alpha * sum + (beta == 0 ? 0 : beta * y[i]);
  }
  return y;
}

template <class T> struct scalars { T alpha, beta; };
// With beta = 0 the old y is full of NaN.
template <class T> static const scalars<T> both_scalings[] = {{2, -3}, {-1, 0}};

template <class T> std::vector<T> old_y(int64_t n, T beta) { return beta == 0 ? nans<T>(n) : whole_numbers<T>(n, 3); }

template <class T> void check_ranges(member me, void(*kernel) ZELK_MVOUT_PAR_ARGS(index_t, T)) {
  const sparse_matrix<T> a = draw_for<T>(me);
  const index_t n = a.rows;
  guarded<T> val(a.values);
  guarded<index_t> indx(a.indices), pntrb(std::vector<index_t>(a.begins(), a.begins() + n)),
      pntre(std::vector<index_t>(a.ends(), a.ends() + n));
  const bool spreads = me.is_transposed() || me.kind == matrix_kind::symmetric || me.kind == matrix_kind::skew;
  const bool from_first = me.kind == matrix_kind::symmetric && !me.is_lower() && !me.is_unit();
  const std::vector<T> x = whole_numbers<T>(n, 2);
  for (auto [alpha, beta] : both_scalings<T>) {
    const std::vector<T> want = dense_product(meant(a, me), alpha, x, beta, old_y(n, beta));
    std::vector<T> result = old_y(n, beta);
    // Three ranges, the second one empty. Those that spread get a y each, of which the first holds the old one.
    for (auto [first, last] : {std::pair<index_t, index_t>{1, 60}, {61, 60}, {61, n}}) {
      const index_t skipped = from_first ? first - 1 : 0, k = n - skipped;
      guarded<T> part_x(std::vector<T>(x.begin() + skipped, x.end()));
      if (!spreads) {
        guarded<T> y(result);
        kernel(&first, &last, &n, &n, &alpha, val, indx, pntrb, pntre, part_x, y, &beta);
        result = y.values();
        continue;
      }
      const T own_beta = first == 1 ? beta : 0;
      guarded<T> y(first == 1 ? result : nans<T>(k));
      kernel(&first, &last, &n, &k, &alpha, val, indx, pntrb, pntre, part_x, y, &own_beta);
      if (first == 1)
        result = y.values();
      else
        for (index_t i = 0; i < k; ++i) result[skipped + i] += y[i];
    }
    EXPECT_EQ(result, want);
  }
}

template <class T> void check_whole(member me, void(*kernel) ZELK_MVOUT_SEQ_ARGS(index_t, T)) {
  const sparse_matrix<T> a = draw_for<T>(me);
  const index_t n = a.rows;
  guarded<T> val(a.values), x(whole_numbers<T>(n, 2));
  guarded<index_t> indx(a.indices), pntrb(std::vector<index_t>(a.begins(), a.begins() + n)),
      pntre(std::vector<index_t>(a.ends(), a.ends() + n));
  for (auto [alpha, beta] : both_scalings<T>) {
    guarded<T> y(old_y(n, beta));
    kernel(&n, &n, &alpha, val, indx, pntrb, pntre, x, y, &beta);
    EXPECT_EQ(y.values(), dense_product(meant(a, me), alpha, x.values(), beta, old_y(n, beta)));
  }
}

#define CHECK_MVOUT_PAR(T, name)                                                                                       \
  {                                                                                                                    \
    SCOPED_TRACE(#name);                                                                                               \
    check_ranges<T>(member_named(#name), ZELK_SPBLAS(name##__mvout_par));                                              \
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
}

} // namespace zelk::ZELK_WIDTH::test
