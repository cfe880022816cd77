// Symmetric Gauss-Seidel steps on a CSR matrix as it is stored. One triangle stands for both, so one of the two sweeps
// reads it by rows, and the other one by columns.
#include <algorithm>

#include "frame/work.h"
#include "rounding/quotients.h"
#include "rounding/steps.h"
#include "simd/width.h"
#include "zelk_avx2/sparse_smooth.h"

namespace zelk::ZELK_WIDTH {

// Does one forward and one backward Gauss-Seidel sweep from the start alpha·x, and on request
// multiplies the matrix by the result. Entries come from each_entry, which passes on one strict
// triangle and the diagonal and skips the rest. Each step needing the stored triangle gathers
// along rows; each needing its mirror image scatters along columns. Between the sweeps, `rest`
// carries what the next one needs: first U·x0, then b - L·x1. The diagonal is collected before x
// is changed, so a row without one ends the call with x as it was.
template <class T> struct half_stored_matrix {
  index_t n, base;
  const unaligned<T> *values;
  const unaligned<index_t> *rows_start, *rows_end, *columns;

  // Calls use(value, column) for the entries of row i in the triangle, and on_diagonal(value) for those on the
  // diagonal.
  template <bool lower, class Use, class Diagonal>
  ZELK_INLINE void each_entry(index_t i, const Use &use, const Diagonal &on_diagonal) const {
    const index_t end = rows_end[i] - base;
    for (index_t p = rows_start[i] - base; p < end; ++p) {
      const index_t column = columns[p] - base;
      if (lower ? column < i : column > i)
        use(T(values[p]), column);
      else if (column == i)
        on_diagonal(T(values[p]));
    }
  }
  template <bool lower, class Use> ZELK_INLINE void each_entry(index_t i, const Use &use) const {
    each_entry<lower>(i, use, [](T) {});
  }
};

template <class T> static T difference(T a, T b) { return plus(a, negated(b)); }

// Double complex quotients multiply by a reciprocal.
template <class T> static T divide(T x, T d) {
  return std::is_same_v<T, zelk_complex_double> ? quotient_by_reciprocal(x, d) : quotient(x, d);
}

template <bool lower, class T> static sparse_status smooth(const half_stored_matrix<T> &a, T alpha,
                                                           const unaligned<T> *b, unaligned<T> *x, unaligned<T> *y) {
  const index_t n = std::max<index_t>(a.n, 0);
  // Both are taken before anything is written, so a failed allocation leaves x and y as they were.
  const work<T> rest = obtain<T>(n), diagonal = obtain<T>(n);
  if (!rest || !diagonal) return sparse_alloc_failed;

  // rest := U·x0, and the diagonal. x stays as it is until all of that was found.
  const bool from_zero = is_zero(alpha);
  for (index_t i = 0; i < n; ++i) {
    // A lower triangle scatters U·x0, so alpha goes into the element here; an upper one gathers,
    // and has its sum multiplied by alpha below.
    const T own = lower && !from_zero ? times(alpha, T(x[i])) : T{};
    T sum{};
    bool found = false;
    a.template each_entry<lower>(
        i,
        [&](T value, index_t j) {
          if constexpr (lower)
            rest[j] = add_whole_product(rest[j], value, own);
          else
            sum = add_whole_product(sum, value, T(x[j]));
        },
        [&](T value) {
          diagonal[i] = value;
          found = true;
        });
    if (!found) return sparse_invalid_value;
    // For a lower triangle the sum is still zero, so this clears rest[i] just before later rows
    // begin to add to it. That's why `rest` needs no clearing up front.
    rest[i] = from_zero ? T{} : times(alpha, sum);
  }

  // Forward, which leaves rest := b - L·x1. An upper triangle gathers L·x1 in x.
  if (!lower) std::fill_n(x, n, T{});
  for (index_t i = 0; i < n; ++i) {
    // In an upper triangle, the earlier rows have already added their products for row i to x[i].
    T sum = lower ? T{} : T(x[i]);
    if (lower)
      a.template each_entry<lower>(i, [&](T value, index_t j) { sum = add_whole_product(sum, value, T(x[j])); });
    const T reduced = difference(T(b[i]), sum), solved = divide(difference(reduced, rest[i]), diagonal[i]);
    // Kept without U·x0, because the backward sweep replaces that part by U·x2.
    rest[i] = reduced;
    if (lower)
      x[i] = solved;
    else
      a.template each_entry<lower>(i, [&](T value, index_t j) { x[j] = add_whole_product(T(x[j]), value, solved); });
  }

  // For a lower triangle with rows (2) and (1, 2), b = (4, 5) and alpha = 0, the forward sweep
  // gives x = (2, 1.5) and rest = (4, 3). Backward, x[1] = 3/2 = 1.5, rest[0] falls to 2.5, and
  // x[0] = 1.25.
  for (index_t i = n - 1; i >= 0; --i) {
    T sum = rest[i];
    if (!lower)
      a.template each_entry<lower>(i,
                                   [&](T value, index_t j) { sum = add_whole_product(sum, negated(value), T(x[j])); });
    const T solved = divide(sum, diagonal[i]);
    // Overwrites x1 or the gathered L·x1, neither of which is needed any more.
    x[i] = solved;
    if (lower)
      a.template each_entry<lower>(
          i, [&](T value, index_t j) { rest[j] = add_whole_product(rest[j], negated(value), solved); });
  }

  // Rows come after those that they add to.
  for (index_t k = 0; y && k < n; ++k) {
    const index_t i = lower ? k : n - 1 - k;
    const T own = x[i];
    T sum = times(diagonal[i], own);
    a.template each_entry<lower>(i, [&](T value, index_t j) {
      y[j] = add_whole_product(T(y[j]), value, own);
      sum = add_whole_product(sum, value, T(x[j]));
    });
    // Assigned, not added: what y held before doesn't count, and later rows add their products to
    // this value.
    y[i] = sum;
  }
  return sparse_success;
}

template <class T>
static sparse_status smooth(const half_stored_matrix<T> &a, int32_t fill, T alpha, const T *b, T *x, T *y) {
  // Any fill other than sparse_lower is taken as upper.
  const auto smooth_half = fill == sparse_lower ? smooth<true, T> : smooth<false, T>;
  return smooth_half(a, alpha, anywhere(b), anywhere(x), y ? anywhere(y) : nullptr);
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

#define MATRIX                                                                                                         \
  { n, base, zelk::anywhere(values), zelk::anywhere(rows_start), zelk::anywhere(rows_end), zelk::anywhere(col_indx) }
// Both kernels run the same sweeps; a null y leaves out the product.
#define KERNELS(letter, T)                                                                                             \
  sparse_status ZELK_SPARSE(letter##_csr__g_n_symgs_def) ZELK_SPARSE_SYMGS(index_t, , T) {                             \
    return smooth<T>(MATRIX, descr.fill, alpha, b, x, nullptr);                                                        \
  }                                                                                                                    \
  sparse_status ZELK_SPARSE(letter##_csr__g_n_symgs_mv_def) ZELK_SPARSE_SYMGS_MV(index_t, , T) {                       \
    return smooth<T>(MATRIX, descr.fill, alpha, b, x, y);                                                              \
  }
KERNELS(s, float)
KERNELS(d, double)
KERNELS(c, zelk_complex_float)
KERNELS(z, zelk_complex_double)
