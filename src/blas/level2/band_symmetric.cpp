// Products with symmetric and Hermitian band matrices, of which one triangle is stored: every column counts for its
// rows and, mirrored, for its own element of y.
#include "blas/level2/band.h"
#include "core/zelk_core.h"
#include "zelk_avx2/level2.h"

namespace zelk {

// ---- real matrices, contiguous vectors: columns in pairs ----

template <class R> struct symmetric_sweep {
  band_triangle<R> a;
  R alpha;
  // Read again by factor() after parts of y have been stored, so the two vectors mustn't overlap.
  const R *x;
  R *y;

  // Takes the column to its rows, and sums up its products with x.
  template <int count> struct both_ways : column_dots<R, count> {
    R t[count], *y;
    template <bool rounded, class V> ZELK_INLINE void add(abreast<V, count> &sum, int64_t i) const {
      column_dots<R, count>::template add<rounded>(sum, i);
      V vy = load<V>(y + i);
#pragma GCC unroll 2
      for (int c = 0; c < count; ++c) vy = fma(load<V>(this->a[c] + i), broadcast<V>(t[c]), vy);
      store(y + i, vy);
    }
  };

  R factor(int64_t j) const { return alpha * load<R>(x + j); }
  void add(int64_t i, R product_a, R product_b) const { store(y + i, fma(product_a, product_b, load<R>(y + i))); }

  R one(int64_t j, int64_t begin, int64_t end) const {
    const both_ways<1> terms{{{a.column(j)}, x}, {factor(j)}, y};
    return sum_row<by_quarters<R>>(begin, end, terms).of[0];
  }
  // Sweeps rows begin to end - 1, which both columns must have. A row that only one of them has is
  // the caller's part: its product with x comes in through start, its share of y through add() or
  // the other column's sum.
  abreast<R, 2> two(int64_t j, int64_t begin, int64_t end, abreast<R, 2> start) const {
    const both_ways<2> terms{
        {{a.column(j), a.column(j + 1)}, x, a.later_pair(j, begin)}, {factor(j), factor(j + 1)}, y};
    return sum_row<two_columns<R>>(begin, end, terms, start);
  }

  // The mirrored sum and the diagonal join y.
  void finish(int64_t j, R sum, bool diagonal_first) const {
    if (diagonal_first) add(j, factor(j), a(j, j));
    add(j, alpha, sum);
    if (!diagonal_first) add(j, factor(j), a(j, j));
  }

  void upper() const {
    // Columns before cut start at row 0, later ones at row j - k. With n = 5 and k = 2, columns 0
    // and 1 go as a short pair, 2 and 3 as a pair with all their rows, and 4 alone.
    const int64_t n = a.rows, k = a.k, cut = std::min(n, k);
    int64_t j = 0;
    // The columns that the upper edge cuts short.
    for (; j + 1 < cut; j += 2) {
      // Column j + 1 has one more row above its diagonal than column j: row j. Mirrored, this
      // element takes x[j + 1] to y[j] through the start of the sum, and x[j] to y[j + 1] as
      // corner * t[0].
      const R corner = a(j, j + 1), t[] = {factor(j), factor(j + 1)};
      const auto [sum] = two(j, 0, j, {{corner * load<R>(x + j + 1), 0}});
      R y0 = load<R>(y + j), y1 = load<R>(y + j + 1);
      // Doubles round alpha * sum[0] before adding it, floats fuse it, and the corner joins y[j +
      // 1] in another order. Merging the branches could change the last bits of the results.
      if constexpr (sizeof(R) == 8) {
        y0 = y0 + alpha * sum[0];
        y1 = y1 + fma(alpha, sum[1], corner * t[0]);
      } else {
        y0 = fma(alpha, sum[0], y0);
        y1 = fma(alpha, sum[1], fma(corner, t[0], y1));
      }
      store(y + j, fma(t[0], a(j, j), y0));
      store(y + j + 1, fma(t[1], a(j + 1, j + 1), y1));
    }
    if (j < cut) {
      finish(j, one(j, 0, j), false);
      ++j;
    }
    for (; j + 1 < n; j += 2) {
      abreast<R, 2> sum{};
      // Column j starts one row above column j + 1. That row and the corner in row j are handled
      // apart, so that the sweep gets just the shared rows top + 1 to j - 1.
      const int64_t top = j - k;
      // With k = 0, top would be the diagonal itself and the corner would lie outside the band.
      if (k > 0) {
        const R corner = a(j, j + 1);
        sum = {{fma(corner, load<R>(x + j + 1), a(top, j) * load<R>(x + top)), corner * load<R>(x + j)}};
        add(top, a(top, j), factor(j));
      }
      sum = two(j, top + 1, j, sum);
      finish(j, sum.of[0], false);
      finish(j + 1, sum.of[1], false);
    }
    if (j < n) finish(j, one(j, j - k, j), true);
  }

  void lower() const {
    const int64_t n = a.rows, k = a.k;
    int64_t j = 0;
    // Pairs need j + 1 + k < n, so that column j + 1 has all its k rows below the diagonal. With n
    // = 6 and k = 2 the pairs start at 0 and 2; columns 4 and 5, which may be cut short by the
    // lower edge, go singly.
    for (; j + 1 < n - k; j += 2) {
      abreast<R, 2> sum{};
      const int64_t bottom = j + 1 + k;
      if (k > 0) {
        const R corner = a(j + 1, j);
        // Column j alone has row j + 1, column j + 1 alone has row bottom; the sweep takes the
        // rows between them.
        sum = {{corner * load<R>(x + j + 1), fma(a(bottom, j + 1), load<R>(x + bottom), corner * load<R>(x + j))}};
        add(bottom, a(bottom, j + 1), factor(j + 1));
      }
      sum = two(j, j + 2, bottom, sum);
      finish(j, sum.of[0], true);
      finish(j + 1, sum.of[1], true);
    }
    for (; j < n; ++j) finish(j, one(j, j + 1, a.end(j)), true);
  }
};

// ---- any matrix, one column after another ----

// How complex products are rounded; the names are those of rounding/.
enum class factor_form { rounded, fused };
enum class update_form { fused, half_fused, mixed, whole };
enum class result_form { fused, half_whole };
// The roundings for one kind of column. The form in blocks counts for registers of several rows,
// that in rest for single rows; diagonal_first tells whether the diagonal product joins y[j]
// before the sum does.
struct hermitian_forms {
  factor_form factor;
  update_form blocks, rest;
  result_form result;
  bool diagonal_first;
};

// The mixed form takes the real part from the whole product and the imaginary part from the fused
// one.
template <update_form how, class S> ZELK_INLINE S updated(S y, S a, S t) {
  if constexpr (how == update_form::fused)
    return plain_step::add<S, false>(y, t, a);
  else if constexpr (how == update_form::half_fused)
    return add_half_fused(y, a, t);
  else if constexpr (how == update_form::whole)
    return add_whole_product(y, t, a);
  else
    return {add_whole_product(y, t, a).re, plain_step::add<S, false>(y, t, a).im};
}

// Increments count for single rows only; registers come from contiguous vectors.
template <class T, hermitian_forms forms> struct hermitian_terms {
  using R = real_of<T>;
  using S = split<R>;
  static constexpr bool packed = true;
  const T *a;
  S t;
  vector_view<const T> x;
  vector_view<T> y;

  template <bool, class V> ZELK_INLINE void add(split<V> &sum, int64_t i) const {
    // Reads as lanes<V> > 1: registers with several rows take the form for blocks, a single row
    // that for the rest.
    constexpr update_form how = lanes < V >> 1 ? forms.blocks : forms.rest;
    // The increment only places the start of a load, so an order that takes several rows at once
    // needs both increments to be 1.
    const auto va = load_split<V>(a + i), vx = load_split<V>(x.first + i * x.inc);
    T *to = y.first + i * y.inc;
    store_split(to, updated<how>(load_split<V>(to), va, {broadcast<V>(t.re), broadcast<V>(t.im)}));
    sum = add_row<T, true, true>(sum, va, vx);
  }
};

// Columns begin to end - 1.
template <hermitian_forms forms, row_sum order, class T>
static void add_hermitian(const band_triangle<T> &a, int64_t begin, int64_t end, T alpha, vector_view<const T> x,
                          vector_view<T> y) {
  using S = split<real_of<T>>;
  for (int64_t j = begin; j < end; ++j) {
    const T xj = x[j], t = forms.factor == factor_form::fused ? times(alpha, xj) : rounded_product(xj, alpha);
    // The imaginary part of a stored diagonal element isn't read; it counts as zero, as the matrix
    // is Hermitian.
    const auto diagonal = a(j, j).re;
    const auto with_diagonal = [=](T v) { return T{fma(diagonal, t.re, v.re), fma(diagonal, t.im, v.im)}; };
    const hermitian_terms<T, forms> terms{a.column(j), {t.re, t.im}, x, y};
    const S sum = sum_row<order>(a.inner_first(j), a.inner_end(j), terms);
    const T s{sum.re, sum.im};
    T result = y[j];
    if (forms.diagonal_first) result = with_diagonal(result);
    result = forms.result == result_form::fused ? plain_step::add<T, false>(result, alpha, s)
                                                : add_half_whole(result, s, alpha);
    if (!forms.diagonal_first) result = with_diagonal(result);
    y[j] = result;
  }
}

static void add_product(const band_triangle<zelk_complex_float> &a, zelk_complex_float alpha,
                        vector_view<const zelk_complex_float> x, vector_view<zelk_complex_float> y) {
  using enum update_form;
  constexpr auto rounded = factor_form::rounded, fused_factor = factor_form::fused;
  constexpr auto result = result_form::fused;
  const int64_t n = a.rows, cut = std::min(n, a.k);
  if (x.inc != 1 || y.inc != 1) {
    // Columns before cut, which start at row 0, round their single rows differently from the later
    // ones, hence two calls.
    if (a.upper) {
      add_hermitian<{fused_factor, fused, fused, result, false}, singly>(a, 0, cut, alpha, x, y);
      add_hermitian<{fused_factor, fused, half_fused, result, false}, singly>(a, cut, n, alpha, x, y);
    } else {
      add_hermitian<{fused_factor, fused, fused, result, true}, singly>(a, 0, n, alpha, x, y);
    }
  } else if (!a.upper) {
    add_hermitian<{fused_factor, fused, fused, result, true}, rounded_by_8>(a, 0, n, alpha, x, y);
  } else if (a.k > 0) {
    add_hermitian<{rounded, fused, half_fused, result, false}, rounded_by_8>(a, 0, n, alpha, x, y);
  } else {
    add_hermitian<{fused_factor, fused, fused, result, false}, singly>(a, 0, n, alpha, x, y);
  }
}

static void add_product(const band_triangle<zelk_complex_double> &a, zelk_complex_double alpha,
                        vector_view<const zelk_complex_double> x, vector_view<zelk_complex_double> y) {
  using enum update_form;
  constexpr auto rounded = factor_form::rounded, fused_factor = factor_form::fused;
  constexpr auto late = result_form::half_whole;
  const int64_t n = a.rows;
  if (x.inc == 1 && y.inc == 1) {
    if (a.upper)
      add_hermitian<{rounded, mixed, whole, late, false}, rounded_by_4>(a, 0, n, alpha, x, y);
    else
      add_hermitian<{fused_factor, mixed, whole, late, true}, rounded_by_4>(a, 0, n, alpha, x, y);
  } else if (a.upper) {
    add_hermitian<{rounded, mixed, half_fused, result_form::fused, false}, singly>(a, 0, n, alpha, x, y);
  } else {
    add_hermitian<{fused_factor, mixed, fused, late, true}, singly>(a, 0, n, alpha, x, y);
  }
}

template <class R>
static void add_product(const band_triangle<R> &a, R alpha, vector_view<const R> x, vector_view<R> y) {
  // The sweep walks plain pointers, so a single increment other than 1 sends both vectors to the
  // loop below.
  if (x.inc == 1 && y.inc == 1) {
    const symmetric_sweep<R> sweep{a, alpha, x.first, y.first};
    return a.upper ? sweep.upper() : sweep.lower();
  }
  // With an upper triangle a(0, 0) = 2, a(0, 1) = 3, a(1, 1) = 4, x = {1, 10}, alpha = 1 and y =
  // 0, column 0 gives y[0] = 2. Column 1 then adds 3 * 10 to y[0], making 32, and sets y[1] to 3 *
  // 1 + 10 * 4 = 43.
  for (int64_t j = 0; j < a.rows; ++j) {
    const R t = alpha * x[j], *column = a.column(j);
    R sum = 0;
    if (!a.upper) y[j] = fma<R>(t, a(j, j), y[j]);
    for (int64_t i = a.inner_first(j); i < a.inner_end(j); ++i) {
      const R element = load<R>(column + i);
      y[i] = fma<R>(element, t, y[i]);
      sum = sum + element * x[i];
    }
    y[j] = fma<R>(alpha, sum, y[j]);
    if (a.upper) y[j] = fma<R>(t, a(j, j), y[j]);
  }
}

template <class T, bool asks_mode> static void multiply(char uplo, int64_t n, int64_t k, T alpha, const T *a,
                                                        int64_t lda, const T *x, int64_t incx, T beta, T *y,
                                                        int64_t incy) {
  // In these cases y keeps its values, and neither a nor x is read.
  if (n <= 0 || (is_zero(alpha) && equals(beta, 1))) return;
  if (asks_mode) zelk_serv_cbwr_get(1); // the results are the same in all modes
  const vector_view<T> result = vector_of(n, y, incy);
  // Has to come before the products: columns add to rows other than their own, so scaling y later
  // would also scale what they had added.
  scale_band_result(n, beta, result);
  // With alpha = 0 the matrix and x aren't read, so a NaN in them can't reach y.
  if (!is_zero(alpha)) add_product(band_triangle<T>(uplo, n, k, a, lda), alpha, vector_of(n, x, incx), result);
}

} // namespace zelk

#define PRODUCT(name, T, asks_mode)                                                                                    \
  void name ZELK_SBMV_ARGS(T) {                                                                                        \
    using zelk::anywhere;                                                                                              \
    zelk::multiply<T, asks_mode>(*uplo, *n, *k, *anywhere(alpha), a, *lda, x, *incx, *anywhere(beta), y, *incy);       \
  }
PRODUCT(zelk_blas_avx2_ssbmv, float, false)
PRODUCT(zelk_blas_avx2_dsbmv, double, true)
PRODUCT(zelk_blas_avx2_chbmv, zelk_complex_float, true)
PRODUCT(zelk_blas_avx2_zhbmv, zelk_complex_double, true)
