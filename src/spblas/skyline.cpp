// Products with skylines and solves. Lines have no gaps, so the core library's dot products and updates do the work.
#include "zelk_avx2/spblas_skyline.h"

#include "rounding/quotients.h"
#include "rounding/steps.h"
#include "spblas/axpy.h"
#include "storage/csr.h"

namespace zelk::ZELK_WIDTH {

// A line's entries stand beside rows `first` to `first` + below, the last of them on the diagonal.
template <class T> struct skyline_line {
  int64_t first;
  index_t below;
  const T *values;
};
// A view of the caller's arrays, which have to outlive it. For n lines, n + 1 pointers are read.
template <class T> struct skyline {
  const T *values;
  const unaligned<index_t> *pointers;

  skyline(const T *asky, const index_t *pntr) : values(asky), pointers(anywhere(pntr)) {}
  skyline_line<T> line(int64_t i) const {
    const int64_t begin = pointers[i], below = pointers[i + 1] - begin - 1;
    return {i - below, index_t(below), values + (begin - pointers[0])};
  }
};

enum class skyline_kind { triangle, symmetric, skew };

// C + alpha·sum.
template <skyline_kind kind, class T> static T add_dot(T c, T alpha, T sum) {
  if constexpr (kind != skyline_kind::skew)
    return add_half_fused(c, alpha, sum);
  else
    return is_single<T> ? add_half_fused(c, sum, alpha) : add_half_whole(c, sum, alpha);
}
// What a line is multiplied with as a column.
template <skyline_kind kind, class T> static T factor(T alpha, T b) {
  // In a skew matrix, an entry a that adds alpha·a·b[j] to c[i] through its row adds -alpha·a·b[i]
  // to c[j] through its column, hence the negated alpha.
  return kind == skyline_kind::triangle    ? times(alpha, b)
         : kind == skyline_kind::symmetric ? times(b, alpha)
                                           : crossed(negated(alpha), b);
}

// A triangle sets exactly one of as_rows and as_columns. Symmetric and skew matrices set both, so
// that a stored entry also serves as its mirror image.
struct line_use {
  bool as_rows, as_columns, has_diagonal;
};

// Adds to c without scaling it first. b and c must not overlap, because b is still read after
// parts of c have changed.
template <skyline_kind kind, class T> static void multiply(line_use use, int64_t n, int64_t columns, T alpha,
                                                           skyline<T> a, const T *b, int64_t ldb, T *c, int64_t ldc) {
  for (int64_t i = 0; i < n; ++i) {
    const skyline_line<T> line = a.line(i);
    if (kind == skyline_kind::skew && line.below < 1) continue;
    const index_t length = line.below + use.has_diagonal;
    for (int64_t j = 0; j < columns; ++j) {
      const T *const from = b + j * ldb;
      T *const to = c + j * ldc;
      if (use.as_rows) {
        const T sum = dot(length, from + line.first, line.values);
        anywhere(to)[i] = add_dot<kind, T>(anywhere(to)[i], alpha, sum);
      }
      if (use.as_columns) { // of the two, the row has the diagonal
        const T scale = factor<kind, T>(alpha, anywhere(from)[i]);
        // A symmetric line with two entries before its diagonal uses three in the row and two
        // here; with three here the diagonal would count twice.
        axpy(use.as_rows ? line.below : length, scale, line.values, to + line.first);
      }
    }
  }
}

template <class T> static T divide(T x, T d) {
  if constexpr (is_complex<T>)
    return quotient_by_reciprocal(x, d);
  else
    return x / d;
}

// Solves in place, x holding the right-hand side at first. By rows it runs forwards, as a line
// needs the solutions before it; by columns it runs backwards and takes each solution out of the
// elements before it. With lines (2) and (1, 4) and x = (4, 10), rows give x[0] = 2, then (10 - 2)
// / 4 = 2; columns give x[1] = 2.5, then (4 - 2.5) / 2 = 0.75. Diagonals that are used must not be
// zero.
template <class T> static void solve(bool by_rows, bool has_diagonal, int64_t n, skyline<T> a, T *x) {
  for (int64_t k = 0; k < n; ++k) {
    const int64_t i = by_rows ? k : n - 1 - k;
    const skyline_line<T> line = a.line(i);
    const T old = anywhere(x)[i];
    const T left = by_rows ? plus(old, negated(dot(line.below, x + line.first, line.values))) : old;
    const T solved = has_diagonal ? divide<T>(left, anywhere(line.values)[line.below]) : left;
    if (!by_rows) axpy(line.below, negated(solved), line.values, x + line.first);
    anywhere(x)[i] = solved;
  }
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

// A line ends on the diagonal, so it is a row of a lower triangle or a column of an upper one.
// Transposing swaps the two roles, and doing both restores them, so equal flags mean rows.
static bool are_rows(const index_t *trans, const index_t *uplo) { return (*trans == 0) == (*uplo == 0); }

// skymmkk uses the lines both ways whatever the flags say. Where they are columns, the matrix is
// the transpose of the one that multiply() assumes, which for a skew matrix is its negative, so
// alpha changes sign. skymmsk needs no such step, as a symmetric matrix is its own transpose.
#define SKYLINES(letter, T)                                                                                            \
  void ZELK_SPBLAS(letter##skymmgk) ZELK_SKYMMGK_ARGS(index_t, T) {                                                    \
    (void)unused;                                                                                                      \
    const bool by_rows = are_rows(trans, uplo);                                                                        \
    multiply<skyline_kind::triangle, T>({by_rows, !by_rows, *has_diagonal != 0}, *n, *ncol, *alpha, {asky, pointers},  \
                                        b, *ldb, c, *ldc);                                                             \
  }                                                                                                                    \
  void ZELK_SPBLAS(letter##skymmsk) ZELK_SKYMMSK_ARGS(index_t, T) {                                                    \
    (void)unused;                                                                                                      \
    multiply<skyline_kind::symmetric, T>({true, true, *has_diagonal != 0}, *n, *ncol, *alpha, {asky, pointers}, b,     \
                                         *ldb, c, *ldc);                                                               \
  }                                                                                                                    \
  void ZELK_SPBLAS(letter##skymmkk) ZELK_SKYMMKK_ARGS(index_t, T) {                                                    \
    (void)unused;                                                                                                      \
    const T scale = are_rows(trans, uplo) ? *alpha : zelk::negated<T>(*alpha);                                         \
    multiply<skyline_kind::skew, T>({true, true, false}, *n, *ncol, scale, {asky, pointers}, b, *ldb, c, *ldc);        \
  }                                                                                                                    \
  void ZELK_SPBLAS(letter##skysvk) ZELK_SKYSVK_ARGS(index_t, T) {                                                      \
    (void)unused;                                                                                                      \
    solve<T>(are_rows(trans, uplo), *has_diagonal != 0, *n, {asky, pointers}, x);                                      \
  }
SKYLINES(s, float)
SKYLINES(d, double)
SKYLINES(c, zelk_complex_float)
SKYLINES(z, zelk_complex_double)
