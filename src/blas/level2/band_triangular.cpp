// Products and solves with a triangular band matrix, in place.
#include "blas/level2/band.h"
#include "core/zelk_core.h"
#include "rounding/quotients.h"
#include "zelk_avx2/level1.h"
#include "zelk_avx2/level2.h"

namespace zelk {

// A triangular band matrix whose diagonal may stand for ones. Diagonal elements have to be reached
// through the two methods below or after a test of has_diagonal, since the stored ones don't count
// otherwise.
template <class T> struct triangular_operand : band_triangle<T> {
  bool has_diagonal; // or ones, which aren't read

  T times_diagonal(int64_t j, T x) const { return has_diagonal ? times(x, (*this)(j, j)) : x; }
  T over_diagonal(int64_t j, T x) const { return has_diagonal ? quotient(x, (*this)(j, j)) : x; }
};

// ---- one column after another: complex elements, and real ones with increments ----

enum class task { multiply, solve };

// x[j] with the sum over the column's inner rows added, or taken away.
template <task what, bool conjugates, class T>
static T with_sum(const triangular_operand<T> &a, int64_t j, T start, vector_view<T> x) {
  constexpr bool subtracts = what == task::solve;
  const int64_t first = a.inner_first(j), end = a.inner_end(j), rows = end - first, unit = 1;
  const T *column = a.column(j);
  if constexpr (is_complex<T>) {
    constexpr bool single = std::is_same_v<T, zelk_complex_float>;
    // The dot products take the lowest address together with the signed increment, and with a
    // negative increment the last row lies lowest: for inc = -2 and rows 0 to 2 that is x[2]. The
    // column is passed first, as the conjugating variants conjugate their first operand.
    const T *lowest = x.from(x.inc < 0 ? end - 1 : first).first;
    T sum;
    if constexpr (single)
      (conjugates ? zelk_blas_avx2_xcdotc : zelk_blas_avx2_xcdotu)(&sum, &rows, column + first, &unit, lowest, &x.inc);
    else
      (conjugates ? zelk_blas_avx2_xzdotc : zelk_blas_avx2_xzdotu)(&sum, &rows, column + first, &unit, lowest, &x.inc);
    return subtracts ? T{start.re - sum.re, start.im - sum.im} : plus(start, sum);
  } else {
    using step = std::conditional_t<subtracts, subtracted<plain_step>, plain_step>;
    // A solve with an upper triangle and a product with a lower one run from the first row to the
    // last, the other two from the last to the first. The order decides how the sum is rounded.
    if (a.upper == subtracts) {
      const in_a_row<T> rows_of_a{column + first};
      const at_steps<T> rows_of_x{x.from(first).first, x.inc};
      int64_t i = 0;
      if constexpr (subtracts) { // Eight rows are taken away as a whole, or sums of zeros would end with another sign.
        // Of 19 rows, two blocks of eight are summed on their own and subtracted here; rows 16 to
        // 18 are left to the subtracting step below. Starting at -0.0 keeps a sum of negative
        // zeros negative.
        for (; i + 8 <= rows; i += 8)
          start = start - sum_row<folded_blocks<T>>(i, i + 8, products_of(rows_of_a, rows_of_x), T(-0.0));
      }
      return sum_row<folded_blocks<T>>(i, rows, products_of<step>(rows_of_a, rows_of_x), start);
    }
    return sum_row<rounded_by_8>( // the last row first
        0, rows, products_of<step>(at_steps<T>{column + end - 1, -1}, at_steps<T>{x.from(end - 1).first, -x.inc}),
        start);
  }
}

// The column's inner rows of x gain t times the column.
template <class T> static void add_column(const triangular_operand<T> &a, int64_t j, T t, vector_view<T> x) {
  const int64_t first = a.inner_first(j), end = a.inner_end(j);
  T *lowest = x.from(x.inc < 0 ? end - 1 : first).first;
  walk<access{}>(end - first, const_cast<T *>(a.column(j) + first), 1, lowest, x.inc,
                 [t](auto &element, auto &sum) { sum = add_scaled_entry(sum, t, element); });
}

template <class T> static T negative(T x) {
  if constexpr (is_complex<T>)
    return {-x.re, -x.im};
  else
    return -x;
}

template <task what, bool conjugates, class T>
static void by_columns(const triangular_operand<T> &a, bool plain, vector_view<T> x) {
  // In place, a product may only use elements that still hold their input, a solve only those
  // already solved. In a product with a plain upper triangle, column j changes just the rows above
  // j, so going up leaves x[j + 1] untouched until its turn. Transposing reverses the direction,
  // and so does solving instead of multiplying.
  const bool forward = (a.upper == plain) == (what == task::multiply);
  for (int64_t step = 0; step < a.rows; ++step) {
    const int64_t j = forward ? step : a.rows - 1 - step;
    const T old = x[j];
    if constexpr (what == task::solve) {
      if (plain) {
        const T solved = a.over_diagonal(j, old);
        x[j] = solved;
        add_column(a, j, negative(solved), x);
      } else {
        // Transposed, column j acts as row j of the system: the solved elements are taken off
        // first, and the division comes last.
        const T rest = with_sum<what, conjugates>(a, j, old, x);
        x[j] = a.has_diagonal ? quotient(rest, conjugates ? conjugate(a(j, j)) : a(j, j)) : rest;
      }
    } else if (plain) {
      add_column(a, j, old, x);
      x[j] = a.times_diagonal(j, old);
    } else {
      // Conjugates the diagonal only if it counts; for ones, times_diagonal() returns old without
      // reading a(j, j).
      const T own = conjugates && a.has_diagonal ? times(conjugate(a(j, j)), old) : a.times_diagonal(j, old);
      x[j] = with_sum<what, conjugates>(a, j, own, x);
    }
  }
}

// ---- contiguous real vectors: columns in pairs ----

template <class R> struct contiguous_triangle {
  triangular_operand<R> a;
  R *x;

  void add(int64_t i, int64_t j, R t) const { store(x + i, fma(t, a(i, j), load<R>(x + i))); }
  R at(int64_t i) const { return load<R>(x + i); }

  // Columns j and j + 1 go to their rows.
  void multiply_two(int64_t j) const {
    const R t[] = {at(j), at(j + 1)};
    const R *columns[] = {a.column(j), a.column(j + 1)};
    const int64_t k = a.k;
    // Column j starts one row above column j + 1, unless the upper edge makes both start at row 0.
    if (a.upper && k > 0 && j >= k) add(j - k, j, t[0]);
    if (a.upper)
      add_columns(a.first(j + 1), j, columns, t, x, a.later_pair(j, a.first(j + 1)));
    else
      add_columns(j + 2, a.end(j), columns, t, x, a.later_pair(j, j + 2, false));
    // These stores replace x[j] and x[j + 1], so the products that go from one column of the pair
    // to the other's row must be added afterwards.
    for (int64_t c = 0; c < 2; ++c) store(x + j + c, a.times_diagonal(j + c, t[c]));
    if (k == 0) return;
    if (a.upper) {
      add(j, j + 1, t[1]);
    } else {
      add(j + 1 + k, j + 1, t[1]);
      add(j + 1, j, t[0]);
    }
  }
  void multiply_one(int64_t j) const {
    const R t[] = {at(j)}, *column[] = {a.column(j)};
    add_columns(a.inner_first(j), a.inner_end(j), column, t, x);
    store(x + j, a.times_diagonal(j, t[0]));
  }
  void multiply() const {
    if (a.upper) {
      int64_t j = 0;
      for (; j + 1 < a.rows; j += 2) multiply_two(j);
      if (j < a.rows) multiply_one(j);
    } else {
      // The last k columns are cut short by the lower edge and go singly, since multiply_two()
      // writes to row j + 1 + k. With n = 5 and k = 2, columns 4 and 3 go singly, 2 and 1 as a
      // pair, then 0.
      int64_t j = a.rows; // columns from here on are done
      while (j > 0 && j > a.rows - a.k) multiply_one(--j);
      for (; j >= 2; j -= 2) multiply_two(j - 2);
      if (j > 0) multiply_one(0);
    }
  }

  // Columns j and j + 1, which have all their k inner rows, and their sums.
  void sum_two(int64_t j) const {
    const int64_t begin = a.inner_first(j);
    const column_dots<R, 2, {.shift = 1}> terms{{a.column(j), a.column(j + 1)}, x, a.later_pair(j, begin, !a.upper)};
    const abreast<R, 2> own{{a.times_diagonal(j, at(j)), a.times_diagonal(j + 1, at(j + 1))}};
    const auto sum = sum_row<two_columns<R>>(begin, a.inner_end(j), terms, own);
    // Column j + 1 of an upper triangle needs the old x[j], column j of a lower one the old x[j +
    // 1], so both sums must be complete before either is stored.
    store(x + j, sum.of[0]);
    store(x + j + 1, sum.of[1]);
  }
  template <bool subtracts> R with_sum(int64_t j, R start) const {
    const column_dots<R, 1, {.subtracts = subtracts}> terms{{a.column(j)}, x};
    return sum_row<by_quarters<R>>(a.inner_first(j), a.inner_end(j), terms, abreast<R, 1>{{start}}).of[0];
  }
  void sum_one(int64_t j) const { store(x + j, with_sum<false>(j, a.times_diagonal(j, at(j)))); }
  void multiply_transposed() const {
    if (a.upper) {
      int64_t j = a.rows;
      // The condition gives column j - 2 all its k rows above the diagonal, as sum_two() requires.
      // Going down leaves the elements above as input for the columns still to come.
      for (; j - 2 >= a.k; j -= 2) sum_two(j - 2);
      while (j > 0) sum_one(--j);
    } else {
      int64_t j = 0;
      for (; j + 1 < a.rows - a.k; j += 2) sum_two(j);
      for (; j < a.rows; ++j) sum_one(j);
    }
  }

  // Solves for element p, then for its neighbour q, and takes both columns off their rows. Of the two products, that of
  // the first column is rounded.
  void solve_two(int64_t p, int64_t q) const {
    const R t = a.over_diagonal(p, at(p));
    store(x + p, t);
    // The share of x[p] has to leave x[q] before that is divided by its own diagonal.
    if (a.k > 0) add(q, p, -t);
    const R u = a.over_diagonal(q, at(q));
    store(x + q, u);
    if (a.k == 0) return;
    const R *first = a.column(p), *second = a.column(q), *rows = x;
    // The rows that both columns reach. Column q goes one further, to q - k or q + k, which is
    // updated at the end unless the edge cuts it off. In an upper triangle with k = 2, p = 4 and q
    // = 3 share row 2, and q alone has row 1.
    const int64_t begin = a.upper ? a.first(p) : q + 1, end = a.upper ? q : a.end(p);
    const R *later_pair = a.later_pair(std::min(p, q), begin, !a.upper);
    in_lanes<R>(begin, end, [=, x = x]<class V>(V, int64_t i) {
      fetch_pair<V>(later_pair, i);
      const V both = fma(-load<V>(second + i), broadcast<V>(u), -(broadcast<V>(t) * load<V>(first + i)));
      store(x + i, load<V>(rows + i) + both);
    });
    if (a.upper && q >= a.k) add(q - a.k, q, -u);
    if (!a.upper && q + a.k < a.rows) add(q + a.k, q, -u);
  }
  void solve() const {
    // The element that an odd n leaves over, the last in solving order; its column has no rows
    // left to update.
    const int64_t n = a.rows, last = a.upper ? 0 : n - 1;
    for (int64_t done = 0; done + 1 < n; done += 2) {
      if (a.upper)
        solve_two(n - 1 - done, n - 2 - done);
      else
        solve_two(done, done + 1);
    }
    if (n % 2 != 0) store(x + last, a.over_diagonal(last, at(last)));
  }

  // The same with the transposed matrix. The columns have k inner rows each, and share all but one.
  void solve_two_transposed(int64_t p, int64_t q) const {
    // The sweep covers the k - 1 shared rows. Column p alone has the row farthest from the
    // diagonal, column q alone has row p.
    const int64_t k = a.k, begin = a.upper ? q - k : p + 1, end = a.upper ? p : p + k;
    R t = at(p);
    if (k > 0 && !a.upper) t = fma(-at(p + k), a(p + k, p), t);
    const R *later_pair = a.later_pair(std::min(p, q), begin, a.upper);
    const column_dots<R, 2, {.subtracts = true}> terms{{a.column(p), a.column(q)}, x, later_pair};
    const auto rest = sum_row<two_columns<R>>(begin, end, terms, abreast<R, 2>{{t, at(q)}});
    t = rest.of[0];
    if (k > 0 && a.upper) t = fma(-at(p - k), a(p - k, p), t);
    t = a.over_diagonal(p, t);
    store(x + p, t);
    // Needs the final t: x[q] depends on the solved x[p], so this product can't join the sweep.
    store(x + q, a.over_diagonal(q, k > 0 ? fma(-t, a(p, q), rest.of[1]) : rest.of[1]));
  }
  void solve_one_transposed(int64_t j) const { store(x + j, a.over_diagonal(j, with_sum<true>(j, at(j)))); }
  void solve_transposed() const {
    const int64_t n = a.rows;
    const auto element = [&](int64_t i) { return a.upper ? i : n - 1 - i; };
    int64_t done = 0;
    // With n = 6 and k = 3, an upper triangle solves 0, 1 and 2 singly, since their columns have
    // fewer than k inner rows, then 3 and 4 as a pair, then 5.
    for (; done < std::min(n, a.k); ++done) solve_one_transposed(element(done));
    for (; done + 1 < n; done += 2) solve_two_transposed(element(done), element(done + 1));
    if (done < n) solve_one_transposed(element(done));
  }
};

template <task what, bool asks_mode, class T> static void run(char uplo, char trans, char diag, int64_t n, int64_t k,
                                                              const T *a_at, int64_t lda, T *x, int64_t incx) {
  if (n <= 0) return;
  if (asks_mode) zelk_serv_cbwr_get(1); // the results are the same in all modes
  const triangular_operand<T> a{band_triangle<T>(uplo, n, k, a_at, lda), is_letter(diag, 'N')};
  const bool plain = is_letter(trans, 'N');
  if constexpr (!is_complex<T>) {
    if (incx == 1) {
      const contiguous_triangle<T> all{a, x};
      if (what == task::multiply) return plain ? all.multiply() : all.multiply_transposed();
      return plain ? all.solve() : all.solve_transposed();
    }
  }
  const vector_view<T> view = vector_of(n, x, incx);
  // For complex elements, a letter other than N and T selects the conjugate transpose; for real
  // ones it is the same as T.
  if (is_complex<T> && !plain && !is_letter(trans, 'T'))
    by_columns<what, is_complex<T>>(a, plain, view);
  else
    by_columns<what, false>(a, plain, view);
}

} // namespace zelk

#define TRIANGULAR(name, T, what, asks_mode)                                                                           \
  void name ZELK_TBMV_ARGS(T) {                                                                                        \
    zelk::run<zelk::task::what, asks_mode>(*uplo, *trans, *diag, *n, *k, a, *lda, x, *incx);                           \
  }
TRIANGULAR(zelk_blas_avx2_stbmv, float, multiply, false)
TRIANGULAR(zelk_blas_avx2_dtbmv, double, multiply, true)
TRIANGULAR(zelk_blas_avx2_ctbmv, zelk_complex_float, multiply, false)
TRIANGULAR(zelk_blas_avx2_ztbmv, zelk_complex_double, multiply, false)
TRIANGULAR(zelk_blas_avx2_stbsv, float, solve, false)
TRIANGULAR(zelk_blas_avx2_dtbsv, double, solve, true)
TRIANGULAR(zelk_blas_avx2_ctbsv, zelk_complex_float, solve, false)
TRIANGULAR(zelk_blas_avx2_ztbsv, zelk_complex_double, solve, false)
