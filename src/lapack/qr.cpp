// Factors Q·R, a column at a time: each makes its reflector and applies it to all columns behind it. Panels that are
// wanted as I - W·Y' are cut in halves down to single columns.
#include <algorithm>

#include "lapack/lu/eliminate.h"
#include "lapack/reflector.h"
#include "rounding/orders.h"
#include "simd/abreast.h"
#include "simd/transpose.h"
#include "zelk_avx2/gemm.h"
#include "zelk_avx2/lapack_qr.h"

namespace zelk {

// Two reflectors, one after the other. Column c still has to lose loss[c] times the last vector when it meets the next
// one: so every step goes through the matrix once. `first`: there is no last vector yet.
template <class T> struct reflection {
  int64_t rows; // of the next vector
  const T *last, *next;
  int64_t lda;
};

template <class V, class W> ZELK_INLINE V first_lanes(W w) {
  if constexpr (std::is_same_v<V, W>)
    return w;
  else
    return first_lanes<V>(low_half(w));
}

// The products of some columns with the next vector.
template <class T, bool first, int cols> struct reflected_terms {
  using S = abreast<element_register<T>, cols>;
  static constexpr bool packed = true;
  reflection<T> by;
  T *a;
  reg<real_of<T>> loss[cols]; // each throughout its register

  template <bool rounded, class V> ZELK_INLINE void add(abreast<V, cols> &sum, int64_t i) const {
    const V next = load<V>(by.next + i), last = first ? next : load<V>(by.last + i);
#pragma GCC unroll 8
    for (int c = 0; c < cols; ++c) {
      T *to = a + i + c * by.lda;
      V x = load<V>(to);
      if constexpr (!first) {
        const V lost = first_lanes<V>(loss[c]);
        store(to, x = rounded ? x - last * lost : minus_fused<T>(x, last, lost));
      }
      if constexpr (is_complex<T>) // the vector bears the signs of conj(x): once for all columns
        sum.of[c] = fma(imaginary_parts(next), swap_pairs(x), fma(negate_imaginary(real_parts(next)), x, sum.of[c]));
      else
        sum.of[c] = plain_step::add<T, rounded>(sum.of[c], x, next);
    }
  }
};

// Single precision fuses nothing and adds a column's products one by one: eight columns go into the lanes. Where there
// are fewer, the last one is taken several times.
template <bool first>
static reg<float> reflect_eight(const reflection<float> &by, int64_t cols, float *a, const float *loss) {
  using V = reg<float>;
  float *column[8], lost[8];
  for (int c = 0; c < 8; ++c) {
    const int64_t from = std::min<int64_t>(c, cols - 1);
    column[c] = a + from * by.lda;
    lost[c] = load<float>(loss + from);
  }
  V sum{};
  const auto some = [&](int64_t i, int64_t rows, auto whole) __attribute__((always_inline)) {
    const auto take = [=](const float *p) { return whole ? load<V>(p + i) : load_part<V>(p + i, rows); };
    V x[8];
#pragma GCC unroll 8
    for (int c = 0; c < 8; ++c) x[c] = take(column[c]);
    if constexpr (!first) {
      const V last = take(by.last);
#pragma GCC unroll 8
      for (int c = 0; c < 8; ++c) x[c] = minus_product<float, true>(x[c], last, lost + c);
#pragma GCC unroll 8
      for (int c = 0; c < 8; ++c) whole ? store(column[c] + i, x[c]) : store_part(column[c] + i, x[c], rows);
    }
    transpose(x);
#pragma GCC unroll 8
    for (int r = 0; r < 8; ++r) {
      if (whole || r < rows) sum = sum + x[r] * broadcast<V>(load<float>(by.next + i + r));
    }
  };
  int64_t i = 0;
  for (; i + 8 <= by.rows; i += 8) some(i, 8, std::true_type{});
  if (i < by.rows) some(i, by.rows - i, std::false_type{});
  return sum;
}

template <class T, bool first, int cols>
static int reflect_abreast(const reflection<T> &by, T *a, const T *loss, T *sums) {
  reflected_terms<T, first, cols> terms{by, a, {}};
  for (int c = 0; c < cols && !first; ++c) terms.loss[c] = load_everywhere<reg<real_of<T>>>(loss + c);
  constexpr row_sum order = std::is_same_v<T, float> ? rounded_one_by_one : is_complex<T> ? by_4 : by_16_4;
  const auto all = sum_row<order>(0, by.rows, terms);
  for (int c = 0; c < cols; ++c) sums[c] = to_element<T>(all.of[c]);
  return cols;
}

// The sums of the next columns, as many as go together. Their number comes back.
template <bool first, class T>
static int64_t reflect_some(const reflection<T> &by, int64_t cols, T *a, const T *loss, T *sums) {
  if constexpr (std::is_same_v<T, float>) {
    if (by.rows >= 8 && cols >= 3) {
      const int64_t some = std::min<int64_t>(cols, 8);
      store(sums, reflect_eight<first>(by, some, a, loss));
      return some;
    }
  }
  constexpr int wide = std::is_same_v<T, double> ? 3 : 4;
  return cols < wide ? reflect_abreast<T, first, 1>(by, a, loss, sums)
                     : reflect_abreast<T, first, wide>(by, a, loss, sums);
}

// Then loss[c] becomes what column c will lose of the next vector.
template <bool first, class T> static void reflect(const reflection<T> &by, T factor, int64_t cols, T *a, T *loss) {
  constexpr bool rounded = std::is_same_v<T, float>;
  for (int64_t c = 0; c < cols && !first; ++c) {
    using E = element_register<T>;
    T *above = a - 1 + c * by.lda; // where the last vector has its 1
    store(above, minus_product<T, rounded>(load<E>(above), to_register(number<T>(1)), loss + c));
  }
  while (cols > 0) {
    T sums[8];
    const int64_t some = reflect_some<first>(by, cols, a, loss, sums);
    for (int64_t c = 0; c < some; ++c) store(loss + c, conjugate(times(factor, sums[c])));
    cols -= some, a += some * by.lda, loss += some;
  }
}

template <class T> static void factor ZELK_GEQRF_ARGS(T) {
  const int64_t rows = *m, cols = *n, ld = *lda, steps = std::min(rows, cols);
  *info = 0;
  const auto report = [&] { store(work, number<T>(std::max<int64_t>(1, cols))); };
  if (*lwork == -1) return report();
  if (rows == cols && rows <= 0) return;
  constexpr bool rounded = std::is_same_v<T, float>;
  T diagonal{}; // of the last column, in whose place its vector has a 1
  for (int64_t j = 0; j < steps; ++j) {
    T *column = a + j + j * ld, *last = column - ld;
    if (j > 0) { // the next vector's own column comes first
      each_register<T>(-1, rows - j, [=]<class V>(V, int64_t i) {
        store(column + i, minus_product<T, rounded>(load<V>(column + i), load<V>(last + i), work + j));
      });
    }
    T alpha = load<T>(column);
    const T factor = make_reflector<T>(rows - j - 1, alpha, column + 1, rounded || (rows == 2 && cols == 2));
    store(tau + j, factor);
    store(column, number<T>(1));
    const reflection<T> by = {rows - j, last, column, ld};
    if (j == 0) {
      reflect<true>(by, factor, cols - 1, column + ld, work + 1);
    } else {
      reflect<false>(by, factor, cols - j - 1, column + ld, work + j + 1);
      store(last - 1, diagonal);
    }
    diagonal = alpha;
  }
  if (steps > 0) {
    T *last = a + (steps - 1) * (ld + 1);
    if (cols > steps)
      eliminate<T, rounded>(rows - steps + 1, cols - steps, {1, last, 0, work + steps, 0, 1}, last + ld, ld);
    store(last, diagonal);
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
