// Factors Q·R, a column at a time: each makes its reflector and applies it to all columns behind it. Panels that are
// wanted as I - W·Y' are cut in halves down to single columns.
#include <algorithm>

#include "lapack/lu/eliminate.h"
#include "lapack/reflector.h"
#include "rounding/orders.h"
#include "rounding/terms.h"
#include "zelk_avx2/gemm.h"
#include "zelk_avx2/lapack_qr.h"

namespace zelk {

template <class T> static void factor ZELK_GEQRF_ARGS(T) {
  const int64_t rows = *m, cols = *n, ld = *lda, steps = std::min(rows, cols);
  *info = 0;
  const auto report = [&] { store(work, number<T>(std::max<int64_t>(1, cols))); };
  if (*lwork == -1) return report();
  if (rows == cols && rows <= 0) return;
  // Single precision fuses nothing and adds a column's products one by one.
  constexpr bool rounded = std::is_same_v<T, float>;
  constexpr row_sum order = rounded ? rounded_one_by_one : is_complex<T> ? by_4 : by_16_4;
  for (int64_t j = 0; j < steps; ++j) {
    T *column = a + j + j * ld, alpha = load<T>(column);
    const int64_t length = rows - j, behind = cols - j - 1;
    const T factor = make_reflector<T>(length - 1, alpha, column + 1, rounded || (rows == 2 && cols == 2));
    store(tau + j, factor);
    if (behind > 0) {
      store(column, number<T>(1));
      // What every column loses of v.
      for (int64_t c = 0; c < behind; ++c) {
        const in_a_row<T> other{column + (c + 1) * ld}, v{column};
        const auto sum = sum_row<order>(0, length, products_of<conjugating<plain_step>>(other, v));
        store(work + c, conjugate(times(factor, to_element<T>(sum))));
      }
      eliminate<T, rounded>(length, behind, {1, column, 0, work, 0, 1}, column + ld, ld);
    }
    store(column, alpha);
  }
  report();
}

// ---- panels with W and Y ----

// B := B - V·(U'·B) for m rows and n columns of B, k columns of U and V.
static void update(int64_t m, int64_t n, int64_t k, const double *v, int64_t ldv, const double *u, int64_t ldu,
                   double *b, int64_t ldb) {
  constexpr int64_t room = 256;
  double product[room];
  const double one = 1, minus = -1, zero = 0;
  for (int64_t j = 0; j < n;) { // as many columns as fit
    const int64_t cols = std::min(n - j, room / k);
    zelk_blas_avx2_xdgemm("T", "N", &k, &cols, &m, &one, u, &ldu, b + j * ldb, &ldb, &zero, product, &k);
    zelk_blas_avx2_xdgemm("N", "N", &m, &cols, &k, &minus, v, &ldv, product, &k, &one, b + j * ldb, &ldb);
    j += cols;
  }
}

// Q·R factors the first columns first, and the others without their first rows. Q·L begins at the other end.
template <bool right> static void factor_panel ZELK_GEQRWY_ARGS {
  if (n <= 0) return;
  if (n == 1) {
    const int64_t first = right ? 0 : m - 1, rest = right ? 1 : 0;
    double alpha = load<double>(a + first);
    const double tau = make_reflector(m - 1, alpha, a + rest, false);
    store(a + first, alpha);
    for (int64_t i = 0; i < m; ++i) {
      const double v = i == first ? 1 : load<double>(a + i);
      store(y + i, v);
      store(w + i, tau * v);
    }
    return;
  }
  // The halves as they are factored. No product may be deeper than its place on the stack is long.
  const int64_t left = std::min<int64_t>(n / 2, 256), wide = n - left;
  const int64_t done = right ? left : std::min<int64_t>(wide, 256), open = n - done;
  const int64_t at = right ? 0 : open, other = right ? done : 0; // their first columns
  factor_panel<right>(m, done, a + at * lda, lda, w + at * ldw, ldw, y + at * ldy, ldy);
  update(m, open, done, y + at * ldy, ldy, w + at * ldw, ldw, a + other * lda, lda);
  const int64_t gone = right ? 0 : m - done, skipped = right ? done : 0;
  for (int64_t j = other; j < other + open; ++j) {
    std::fill_n(anywhere(y + gone + j * ldy), done, unaligned<double>{0});
    std::fill_n(anywhere(w + gone + j * ldw), done, unaligned<double>{0});
  }
  factor_panel<right>(m - done, open, a + skipped + other * lda, lda, w + skipped + other * ldw, ldw,
                      y + skipped + other * ldy, ldy);
  update(m, open, done, w + at * ldw, ldw, y + at * ldy, ldy, w + other * ldw, ldw);
}

} // namespace zelk

#define DEFINE(T, t)                                                                                                   \
  void zelk_lapack_ps_avx2_##t##geqrf_small ZELK_GEQRF_ARGS(T) { zelk::factor(m, n, a, lda, tau, work, lwork, info); }
DEFINE(float, s)
DEFINE(double, d)
DEFINE(zelk_complex_float, c)
DEFINE(zelk_complex_double, z)

void zelk_lapack_ps_avx2_dgeqrwy ZELK_GEQRWY_ARGS { zelk::factor_panel<true>(m, n, a, lda, w, ldw, y, ldy); }
void zelk_lapack_ps_avx2_dgeqlwy ZELK_GEQRWY_ARGS { zelk::factor_panel<false>(m, n, a, lda, w, ldw, y, ldy); }
