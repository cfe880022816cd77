// Small updates of one triangle of C by one product. With A as it is, columns of C take multiples of A's columns; else
// every element is a dot product.
#include "blas/gemm/small/columns.h"

namespace zelk {

// ---- dot products ----

// alpha * sum + beta * C.
template <class T> static void store_sum(const small_triangle<T> &x, T *c, T sum, bool in_block) {
  const T alpha = x.alpha, beta = x.beta;
  // With beta = 0 the old element is never loaded, so a NaN or an unset value in C can't reach the
  // result.
  const bool stores = is_zero(beta);
  if constexpr (!is_complex<T>) {
    const T product = alpha * sum;
    store(c, stores ? product : fma(beta, load<T>(c), product));
  } else if (stores) {
    const T product = times(alpha, sum);
    // The two kinds of row share the real part. In a block the imaginary part rounds alpha.re *
    // sum.im first and fuses the other product onto it.
    store(c, T{product.re, in_block ? fma(alpha.im, sum.re, alpha.re * sum.im) : product.im});
  } else {
    const T old = load<T>(c);
    // Each part is one chain from the inside out, and its order fixes the bits. The real part
    // rounds beta.im * old.im, then fuses in alpha.im * sum.im, beta.re * old.re and alpha.re *
    // sum.re. Blocks make no difference here.
    store(c, T{fma(alpha.re, sum.re, fma(beta.re, old.re, fma(-alpha.im, sum.im, -(beta.im * old.im)))),
               fma(beta.re, old.im, fma(beta.im, old.re, fma(alpha.re, sum.im, alpha.im * sum.re)))});
  }
}

// Picks the order of summation from where the row stands and how B lies. In a block it also
// depends on whether beta is 0, so the same data can round differently in another place.
template <class T>
static T real_dot(int64_t k, const T *a, const T *b, int64_t step, bool b_plain, bool in_block, bool stores) {
  const in_a_row<T> row{a};
  if (b_plain && !in_block) return sum_row<by_quarters<T>>(0, k, products_of(row, in_a_row<T>{b}));
  const auto terms = products_of(row, at_steps<T>{b, step});
  if (!in_block) return sum_row<folded_blocks<T>>(0, k, terms);
  return stores ? sum_row<by_lanes<T>>(0, k, terms) : sum_row<half_rounded_by_lanes<T>>(0, k, terms);
}

// Rows in blocks fuse what single rows round. Those take a register of terms a step, or four if B is transposed and A
// or B isn't conjugated.
template <conjugated_side which, class T>
static T one_dot(int64_t k, const T *a, const T *b, int64_t step, bool b_plain, bool in_block) {
  using R = real_of<T>;
  if (in_block) return complex_dot<which, half_rounded_by_lanes<R>>(k, a, b, step);
  if (b_plain || which == conjugated_side::both) return complex_dot<which, rounded_by_lanes<R>>(k, a, b, step);
  return complex_dot<which, rounded_by_4>(k, a, b, step);
}

// Needs an op(A) that isn't plain: row i of it is then column i of A, which lies in one piece.
// Only B may have to be read in steps of ldb.
template <class T> static void dot_products(gemm_operation op_a, gemm_operation op_b, const small_triangle<T> &x) {
  const bool b_plain = op_b == gemm_operation::plain, stores = is_zero(x.beta);
  const int64_t step = b_plain ? 1 : x.ldb;
  const auto dot = [&](const T *a, const T *b, bool in_block) {
    if constexpr (is_complex<T>) {
      const bool left = op_a == gemm_operation::conjugated, right = op_b == gemm_operation::conjugated;
      if (left && right) return one_dot<conjugated_side::both>(x.k, a, b, step, b_plain, in_block);
      if (left) return one_dot<conjugated_side::left>(x.k, a, b, step, b_plain, in_block);
      if (right) return one_dot<conjugated_side::right>(x.k, a, b, step, b_plain, in_block);
      return one_dot<conjugated_side::neither>(x.k, a, b, step, b_plain, in_block);
    } else {
      return real_dot(x.k, a, b, step, b_plain, in_block, stores);
    }
  };
  for (int64_t j = 0; j < x.n; ++j) {
    // Blocks count from the first stored row of the column, not from row 0 of C. Of 13 rows the
    // first 8 are in a block and the last 5 are single. Complex columns with beta other than 0
    // have no blocks.
    const int64_t first = x.first(j), rows = x.rows(j), blocks = is_complex<T> && !stores ? 0 : rows / 8 * 8;
    const T *b = x.b + (b_plain ? j * x.ldb : j);
    for (int64_t i = 0; i < rows; ++i)
      store_sum(x, x.c + first + i + j * x.ldc, dot(x.a + (first + i) * x.lda, b, i < blocks), i < blocks);
  }
}

template <class T> void gemmt_small(gemm_operation op_a, gemm_operation op_b, const small_triangle<T> &x) {
  if (x.keeps()) return;
  const bool adds = !is_zero(x.alpha);
  // With alpha = 0 even a transposed A goes on to the loop below, which then only scales C and
  // reads neither A nor B.
  if (adds && op_a != gemm_operation::plain) return dot_products(op_a, op_b, x);
  const bool b_plain = op_b == gemm_operation::plain;
  for (int64_t j = 0; j < x.n; ++j) {
    const int64_t first = x.first(j), rows = x.rows(j);
    T *c = x.c + first + j * x.ldc;
    // Scaling must come first, because add_columns adds its products to what C holds by then.
    scale_column(rows, x.beta, c);
    if (!adds) continue;
    const T *factors = x.b + (b_plain ? j * x.ldb : j);
    add_columns(rows, x.k, x.a + first, x.lda,
                column_factors<T>{x.alpha, factors, b_plain ? 1 : x.ldb, op_b == gemm_operation::conjugated}, c);
  }
}

// ---- a matrix times its own transpose ----

// Complex columns of C take the columns of A one by one, and skip zeros.
template <class T> static void rank_k_columns(bool hermitian, const small_triangle<T> &x) {
  for (int64_t j = 0; j < x.n; ++j) {
    const int64_t first = x.first(j), rows = x.rows(j);
    T *c = x.c + first + j * x.ldc, *diagonal = x.c + j + j * x.ldc;
    const auto make_real = [&](real_of<T> value) { store(diagonal, T{value, 0}); };
    scale_column(rows, x.beta, c, hermitian);
    // Done before any product is added, so the diagonal becomes real even when alpha or k is 0.
    if (hermitian) make_real(load<T>(diagonal).re);
    for (int64_t l = 0; l < x.k && !is_zero(x.alpha); ++l) {
      const T *a = x.a + l * x.lda, own = load<T>(a + j);
      // A skipped column adds nothing to the whole column j, so a NaN in its other rows doesn't
      // get there either.
      if (is_zero(own)) continue;
      // The Hermitian factor is alpha times the conjugate of A's element in row j. For alpha = 2
      // and 3 + 4i it is 6 - 8i.
      const T factor = hermitian ? T{x.alpha.re * own.re, -x.alpha.re * own.im} : times(x.alpha, own);
      // Has to be read before the loop, which overwrites the diagonal along with the other rows.
      const real_of<T> before = load<T>(diagonal).re;
      for (int64_t i = 0; i < rows; ++i)
        store(c + i, plain_step::add<T, false>(load<T>(c + i), factor, load<T>(a + first + i)));
      if (!hermitian) continue;
      // The upper triangle keeps the real part that the loop left. The lower one forms the whole
      // product first and adds it to the earlier value, which rounds differently: with the factor
      // 6 - 8i and the element 3 + 4i it adds 18 + 32 = 50.
      if (x.upper)
        make_real(load<T>(diagonal).re);
      else
        make_real(before + fma(factor.re, own.re, -(own.im * factor.im)));
    }
  }
}

// The diagonal of A' * A: a sum of squares.
template <class R, class T> static R squares(int64_t k, const T *a) {
  constexpr row_sum order = sizeof(R) == 4 ? by_16_4 : by_4;
  return sum_row<order>(0, k, one_at_a_time<R>([a](R &sum, int64_t l, bool) {
                          const T x = load<T>(a + l);
                          sum = (sum + x.re * x.re) + x.im * x.im;
                        }));
}

template <class T> static void hermitian_dots(const small_triangle<T> &x) {
  using R = real_of<T>;
  const R alpha = x.alpha.re, beta = x.beta.re;
  const auto scaled = [&](R sum, R old) { return beta == 0 ? alpha * sum : fma(beta, old, alpha * sum); };
  for (int64_t j = 0; j < x.n; ++j) {
    const T *b = x.a + j * x.lda;
    // The diagonal is left out here and follows after the loop. Blocks of eight are therefore
    // counted over the other rows only, and unlike in dot_products they stay in use when beta
    // isn't 0.
    const int64_t first = x.upper ? 0 : j + 1, rows = x.rows(j) - 1;
    for (int64_t i = 0; i < rows; ++i) {
      T *c = x.c + first + i + j * x.ldc;
      const T sum = one_dot<conjugated_side::left>(x.k, x.a + (first + i) * x.lda, b, 1, true, i < rows / 8 * 8);
      const T old = beta == 0 ? T{} : load<T>(c);
      store(c, T{scaled(sum.re, old.re), scaled(sum.im, old.im)});
    }
    T *c = x.c + j + j * x.ldc;
    // The sum of squares is real from the start, so the imaginary part is stored as 0 whatever C
    // held.
    store(c, T{scaled(squares<R>(x.k, b), beta == 0 ? 0 : load<T>(c).re), 0});
  }
}

template <class T> void rank_k_small(bool plain, bool hermitian, const small_triangle<T> &x) {
  if constexpr (is_complex<T>) {
    small_triangle<T> y = x;
    // Must precede the tests below: a Hermitian update with alpha = 2i counts as one with alpha =
    // 0.
    if (hermitian) y.alpha.im = y.beta.im = 0;
    if (y.keeps()) return;
    // alpha = 0 goes this way for a transposed A too: the columns are scaled, and a Hermitian
    // diagonal still becomes real.
    if (plain || is_zero(y.alpha)) return rank_k_columns(hermitian, y);
    if (hermitian) return hermitian_dots(y);
  }
  // Real matrices and complex symmetric products with A transposed first get here. A serves as
  // both factors, with exactly one of them transposed.
  small_triangle<T> y = x;
  y.b = x.a;
  y.ldb = x.lda;
  const gemm_operation as_it_is = gemm_operation::plain, turned = gemm_operation::transposed;
  gemmt_small(plain ? as_it_is : turned, plain ? turned : as_it_is, y);
}

#define INSTANTIATE(T)                                                                                                 \
  template void gemmt_small(gemm_operation, gemm_operation, const small_triangle<T> &);                                \
  template void rank_k_small(bool, bool, const small_triangle<T> &);
INSTANTIATE(float)
INSTANTIATE(double)
INSTANTIATE(zelk_complex_float)
INSTANTIATE(zelk_complex_double)

} // namespace zelk
