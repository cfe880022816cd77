// Solves with factors L·D·L' of positive definite tridiagonal matrices.
#include "frame/work.h"
#include "lapack/tridiagonal/columns.h"
#include "zelk_avx2/lapack_tridiagonal.h"

namespace zelk {

namespace {

// How b / d - e·x is rounded: the quotient by itself, the term with x fused onto it; the same with a product in its
// place; or the other way round.
enum class rounds { quotient, product, term };

// Gives one element of the backward pass. The forms of how agree in exact arithmetic and differ in
// their last bits, so swapping them changes results. Complex elements tell only quotient apart;
// product and term share one path.
template <class T> struct backward_step {
  real_of<T> d, inverse;
  T e;
  rounds how;

  T operator()(T b, T x) const {
    if constexpr (is_complex<T>) {
      if (how == rounds::quotient) return minus_product(T{b.re / d, b.im / d}, e, x);
      const T term = times(e, x);
      return {fma(inverse, b.re, -term.re), fma(inverse, b.im, -term.im)};
    } else {
      if (how == rounds::quotient) return fma(-e, x, b / d);
      return how == rounds::product ? fma(-e, x, inverse * b) : fma(inverse, b, -(e * x));
    }
  }
};

} // namespace

// Solves for L going down, then divides by D and solves for L' in one pass going up, overwriting
// b. With upper set the downward pass conjugates e, otherwise the upward pass does.
template <class T>
static void solve(bool upper, int64_t n, int64_t nrhs, const real_of<T> *d, const T *e, T *b, int64_t ldb) {
  using R = real_of<T>;
  if (n < 1 || nrhs < 1) return;
  const right_sides<T> columns{b, ldb, nrhs};
  // Serves the rows that have no neighbour below: the last one, and the only one of order 1.
  const auto divide_row = [&](const right_sides<T> &some, int64_t i) {
    const R value = load<R>(d + i), inverse = 1 / value;
    const bool divides = lacks_reciprocal(value);
    some.each(i, [=](T x, T *, int64_t) {
      if constexpr (is_complex<T>)
        return divides ? T{x.re / value, x.im / value} : T{x.re * inverse, x.im * inverse};
      else
        return divides ? x / value : x * inverse;
    });
  };
  if (n == 1) return divide_row(columns, 0);

  // Four columns or more share one table of reciprocals. If it is empty, each row works out its
  // own reciprocal instead.
  const work<R> table = nrhs >= 4 ? obtain<R>(n) : work<R>();
  for (int64_t i = 0; table && i < n; ++i) store(table.get() + i, 1 / load<R>(d + i));
  const auto off_diagonal = [&](int64_t i, bool conjugates) {
    const T x = load<T>(e + i);
    return conjugates ? conjugate(x) : x;
  };
  // Six columns, for example, go as columns 0 to 3 together, then 4 and 5 alone.
  for (int64_t j = 0; j < nrhs;) {
    const bool is_group = nrhs - j >= 4;
    const right_sides<T> some = columns.some(j, is_group ? 4 : 1);
    // Row i takes the finished row i - 1, so this has to run downwards.
    for (int64_t i = 1; i < n; ++i) some.eliminate(i, off_diagonal(i - 1, upper), i - 1);
    divide_row(some, n - 1);
    // Long real groups round their products first, and so does the last column of a single group without a table.
    const rounds usual = is_complex<T> ? rounds::term
                         : table       ? (is_group && n >= 66 ? rounds::product : rounds::term)
                         : is_group    ? rounds::term
                                       : rounds::quotient;
    // A group implies at least four columns, so this holds only where obtain gave no table.
    const bool last_differs = std::is_same_v<T, float> && is_group && !table;
    // Starts at n - 2 and ends at 0, because row i reads the final values of row i + 1.
    for (int64_t i = n - 1; i-- > 0;) {
      const R value = load<R>(d + i), inverse = table ? table[i] : 1 / value;
      // A pivot without a usable reciprocal overrides the usual rounding, for all columns of the
      // row.
      const rounds how = lacks_reciprocal(value) ? rounds::quotient : usual;
      const T factor = off_diagonal(i, !upper);
      some.each(i, [&](T x, T *row, int64_t column) {
        const bool other = last_differs && column == 3 && how == rounds::term;
        return backward_step<T>{value, inverse, factor, other ? rounds::product : how}(x, load<T>(row + 1));
      });
    }
    j += some.count;
  }
}

} // namespace zelk

void zelk_lapack_ps_avx2_sptts2 ZELK_PTTS2_ARGS(float) { zelk::solve(false, *n, *nrhs, d, e, b, *ldb); }
void zelk_lapack_ps_avx2_dptts2 ZELK_PTTS2_ARGS(double) { zelk::solve(false, *n, *nrhs, d, e, b, *ldb); }
// An iuplo of 1 conjugates e on the way down; other values conjugate it on the way up.
void zelk_lapack_ps_avx2_cptts2 ZELK_COMPLEX_PTTS2_ARGS(float, zelk_complex_float) {
  zelk::solve(*iuplo == 1, *n, *nrhs, d, e, b, *ldb);
}
void zelk_lapack_ps_avx2_zptts2 ZELK_COMPLEX_PTTS2_ARGS(double, zelk_complex_double) {
  zelk::solve(*iuplo == 1, *n, *nrhs, d, e, b, *ldb);
}
