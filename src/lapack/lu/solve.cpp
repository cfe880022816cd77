// Solves op(A)·X = B with the factors of A. Small orders, the general path, the three forms and the element types each
// fix how products are rounded and how quotients are formed.
#include <algorithm>

#include "core/zelk_core.h"
#include "lapack/lu/block.h"
#include "lapack/lu/side_by_side.h"
#include "rounding/terms.h"
#include "zelk_avx2/lapack_lu.h"

namespace zelk::lu {

namespace {

// x(i, j) := x(i, j) / u(i, i) for every column j.
template <class T> void divide_row(const factors<T> &lu, int64_t i, const right_sides<T> &x, form f) {
  T d = lu.at(i, i);
  if constexpr (is_complex<T>) {
    // The conjugate is taken here once, so the quotient below needs no form of its own.
    if (f == form::conjugated) d = conjugate(d);
    const scaled_divisor<T> by(d);
    for (int64_t j = 0; j < x.count; ++j) {
      T *to = x.b + i + j * x.ldb;
      store(to, by.apply(load<T>(to), rounding_of<T>(f, lu.n, j, x.count, by.is_real_or_imaginary)));
    }
  } else {
    // Order 3 takes two columns at a time, and divides in a last single one.
    const bool multiplies = lu.n < 8 || (f == form::plain && i == lu.n - 1);
    // The second argument asks for true division. The choice has to agree with backward_block and,
    // from order 8 on, with solve_in_lanes: otherwise a right side's result would depend on how
    // many others come with it.
    const divisor<T> by(d, !multiplies);
    for (int64_t j = 0; j < x.count; ++j) {
      T *to = x.b + i + j * x.ldb;
      // With 5 right sides of order 3, columns 0 to 3 form two pairs and column 4 is divided.
      // backward_small makes the same distinction.
      const bool alone = lu.n == 3 && x.count % 2 && j == x.count - 1;
      store(to, alone ? load<T>(to) / d : by.apply(load<T>(to)));
    }
  }
}

// ---- A·X = B ----

// Single complex rows of orders 3 to 6, and double ones, take the real part term after term, the imaginary part from
// one chain.
template <class T> void forward_by_rows(const factors<T> &lu, T *y) {
  using R = real_of<T>;
  // Row 0 is already its own solution, because L has a unit diagonal that is not stored; for the
  // same reason no row is divided.
  for (int64_t i = 1; i < lu.n; ++i) {
    T sum = load<T>(y + i);
    R chain = 0;
    for (int64_t k = 0; k < i; ++k) {
      const T l = lu.at(i, k), v = load<T>(y + k);
      // Each term meets the sum at once here, while the imaginary products gather in `chain` and
      // are subtracted together after the loop.
      sum.re += fma(l.im, v.im, -(l.re * v.re));
      chain = fma(l.im, v.re, k == 0 ? l.re * v.im : fma(l.re, v.im, chain));
    }
    sum.im -= chain;
    store(y + i, sum);
  }
}

template <class T> void forward(const factors<T> &lu, const right_sides<T> &y) {
  if constexpr (is_complex<T>) {
    // These orders must not go through the blocks below, whose products are rounded and added in
    // another way.
    if (lu.n >= 3 && lu.n <= 6) {
      for (int64_t j = 0; j < y.count; ++j) forward_by_rows(lu, y.b + j * y.ldb);
      return;
    }
  }
  // Solves the rows of one diagonal block, then removes their share from all rows below. The last
  // block has no rows below it, and the second call then has nothing to do.
  for (int64_t from = 0; from < lu.n; from += block) {
    const int64_t end = std::min(from + block, lu.n);
    solve_lower<T, is_complex<T>>(end - from, y.count, lu.column(from) + from, lu.lda, y.b + from, y.ldb);
    eliminate<T, is_complex<T>>(lu.n - end, y.count, {end - from, lu.column(from) + end, lu.lda, y.b + from, 1, y.ldb},
                                y.b + end, y.ldb);
  }
}

// Small real orders collect a row's terms apart from its value, the last but one first.
template <class T> void backward_small(const factors<T> &lu, const right_sides<T> &x) {
  const int64_t n = lu.n;
  // Room for orders up to 7; backward sends nothing larger here.
  divisor<T> by[7];
  for (int64_t i = 0; i < n; ++i) by[i] = divisor<T>(lu.at(i, i), false);
  for (int64_t j = 0; j < x.count; ++j) {
    if (n == 3 && x.count % 2 && j == x.count - 1) {
      // The pivots are replaced for good, which is fine because this is the last column.
      for (int64_t i = 0; i < n; ++i) by[i] = divisor<T>(lu.at(i, i), true);
    }
    T *b = x.b + j * x.ldb, v[7];
    for (int64_t i = 0; i < n; ++i) v[i] = load<T>(b + i);
    v[n - 1] = by[n - 1].apply(v[n - 1]);
    // The row above the last has a single term, fused straight into its value. All rows further up
    // go through the loop below.
    if (n > 1) v[n - 2] = by[n - 2].apply(fma(-lu.at(n - 2, n - 1), v[n - 1], v[n - 2]));
    for (int64_t i = n - 3; i >= 0; --i) {
      T sum = lu.at(i, n - 2) * v[n - 2];
      int64_t k = n - 1;
      // The index k trails one step behind, so that the term left over at the end is the nearest
      // one, fused with the negated sum. For n = 5 and i = 0 the columns come in the order 3, 4,
      // 2, and column 1 is the one left for the last line.
      for (int64_t next = n - 3; next > i; --next) {
        sum = fma(lu.at(i, k), v[k], sum);
        k = next;
      }
      v[i] = by[i].apply(v[i] + fma(-lu.at(i, k), v[k], -sum));
    }
    for (int64_t i = 0; i < n; ++i) store(b + i, v[i]);
  }
}

// Rows `from` to end - 1, without those behind them. Complex rows go in groups from the top; those behind the last
// whole group round every product.
template <class T> void backward_block(const factors<T> &lu, const right_sides<T> &x, int64_t from, int64_t end) {
  const int64_t n = lu.n;
  // Only whole blocks have a kernel of fixed size. The rest at the bottom goes row by row below.
  if (end - from == block) {
    constexpr auto how = is_complex<T> ? block_rounding::in_fours : block_rounding::fused;
    const auto pivot = [&](int64_t k) {
      const T d = lu.at(from + k, from + k);
      if constexpr (is_complex<T>) {
        const auto rounding = rounding_of<T>(form::plain, n, 0, 1, false);
        return [by = scaled_divisor<T>(d), rounding](T v) { return by.apply(v, rounding); };
      } else {
        // Divides in all rows but the last of the matrix, as divide_row does for orders from 8 on.
        return [by = divisor<T>(d, from + k < n - 1)](auto v) { return by.apply(v); };
      }
    };
    return solve_block<T, true, how>(x.count, lu.column(from) + from, lu.lda, x.b + from, x.ldb, pivot);
  }
  const int64_t group = !is_complex<T> || n == 2 ? 1 : n <= 4 ? 2 : 4;
  for (int64_t k = end - 1; k >= from; --k) {
    divide_row(lu, k, x, form::plain);
    // The first row of the group that k belongs to. With groups of 4, from = 0 and k = 6 it is 4:
    // rows 0 to 3 take the first elimination, rows 4 and 5 the second, which for complex types
    // rounds differently.
    const int64_t whole = std::max(from, k / group * group);
    const T *u = lu.column(k);
    eliminate<T>(whole - from, x.count, {1, u + from, 0, x.b + k, 0, x.ldb}, x.b + from, x.ldb);
    eliminate<T, is_complex<T>>(k - whole, x.count, {1, u + whole, 0, x.b + k, 0, x.ldb}, x.b + whole, x.ldb);
  }
}

template <class T> void backward(const factors<T> &lu, const right_sides<T> &x) {
  if constexpr (!is_complex<T>) {
    if (lu.n < 8) return backward_small(lu, x);
  }
  for (int64_t end = lu.n; end > 0;) {
    // Blocks are aligned to the top, so the incomplete one comes first, at the bottom. With n =
    // 2·block + 3 it has 3 rows, and two whole blocks follow.
    const int64_t from = (end - 1) / block * block;
    backward_block(lu, x, from, end);
    // Negative strides take the columns of U from the last to the first, the order in which the
    // rows were solved.
    eliminate<T>(from, x.count, {end - from, lu.column(end - 1), -lu.lda, x.b + end - 1, -1, x.ldb}, x.b, x.ldb);
    end = from;
  }
}

// ---- Aᵀ·X = B and Aᴴ·X = B ----

template <row_sum order, class Step, class T> T subtract_row(int64_t m, const T *e, const T *v, T start) {
  // `start` goes into the sum as its starting value; the step subtracts, so the result is start -
  // Σ e·v.
  return to_element<T>(sum_row<order>(0, m, products_of<Step>(in_a_row<T>{e}, in_a_row<T>{v}), to_register(start)));
}

constexpr row_sum small_real_order{{{4, 4, true, meeting::halves, true}}, rounded_rest}, by_2{{{2, 2}}};

// value - the sum of m products, for real types.
template <class T> T subtract_products(int64_t n, bool upper, int64_t m, const T *e, const T *v, T value) {
  // `upper` tells the pass with U from the one with L, as order 7 sums differently in the two.
  // From order 8 on both end at by_quarters, the order that solve_in_lanes takes for real types.
  const auto a = anywhere(e), x = anywhere(v);
  if (n <= 4) { // at most three terms
    if (m == 0) return value;
    if (m == 1) return fma<T>(-a[0], x[0], value);
    // Products are added up among themselves before the value joins. With m = 3 the second is
    // rounded, the first fused onto it, then the third.
    const T second = a[1] * x[1];
    if (m == 2) return fma<T>(-a[0], x[0], -second) + value;
    return fma<T>(-a[2], x[2], -fma<T>(a[0], x[0], second)) + value;
  }
  if (n < 7 || (n == 7 && upper)) return subtract_row<small_real_order, taken_by_parts_step>(m, e, v, value);
  return subtract_row<by_quarters<T>, taken_by_parts_step>(m, e, v, value);
}

// The same for complex types.
template <form f, class T> T subtract_complex(int64_t n, bool upper, int64_t m, const T *e, const T *v, T value) {
  using Step = std::conditional_t<f == form::conjugated, minus_conjugated_step, taken_by_parts_step>;
  constexpr bool conjugated = f == form::conjugated, single = is_single<T>;
  const auto a = anywhere(e), x = anywhere(v);
  // Subtracts the single product k, conjugated if the form asks for it.
  const auto one = [&](int64_t k, T sum) {
    return to_element<T>(Step::template add<T, false>(to_register(sum), to_register(T(a[k])), to_register(T(x[k]))));
  };
  if (n == 2 && m == 1) {
    // One part comes from the usual step, the other from two nested fused operations on the value:
    // the imaginary part if conjugated, else the real part.
    const T p = a[0], q = x[0], usual = one(0, value);
    if constexpr (conjugated)
      return {usual.re, fma(-p.re, q.im, fma(p.im, q.re, value.im))};
    else
      return {fma(p.im, q.im, -fma(p.re, q.re, -value.re)), usual.im};
  }
  // In these cases the first two products are formed negated, added to each other and only then to
  // the value. A third occurs only in order 4 and follows alone.
  const bool pairs = single ? n == 3 || (n == 4 && !upper) : n == 3 && !upper;
  if (pairs) {
    if (m == 0) return value;
    if (m == 1) return one(0, value);
    T d[2];
    for (int k = 0; k < 2; ++k) {
      const T p = a[k], q = x[k];
      if constexpr (conjugated)
        d[k] = {fma(-p.im, q.im, -(p.re * q.re)), fma(p.im, q.re, -(p.re * q.im))};
      else
        d[k] = {fma(p.im, q.im, -(p.re * q.re)), fma(-p.re, q.im, -(p.im * q.re))};
    }
    value = plus(plus(d[0], d[1]), value);
    return m == 3 ? one(2, value) : value;
  }
  if (n <= 4) return subtract_row<by_2, Step>(m, e, v, value);
  if (n < 8 || !single) return subtract_row<by_4, Step>(m, e, v, value);
  return subtract_row<by_8, Step>(m, e, v, value);
}

template <form f, class T> void solve_transposed(const factors<T> &lu, const right_sides<T> &all) {
  // What was solved in the lanes is already stored; x is the remainder, which may be empty.
  const right_sides<T> x = solve_side_by_side<f>(lu, all);
  if (x.count == 0) return;
  const auto subtract = [&](bool upper, int64_t m, const T *e, const T *v, T *to) {
    if constexpr (is_complex<T>)
      store(to, subtract_complex<f>(lu.n, upper, m, e, v, load<T>(to)));
    else
      store(to, subtract_products(lu.n, upper, m, e, v, load<T>(to)));
  };
  // First Uᵀ·Y = B from the top. Row i needs column i of the factors above the diagonal, which is
  // contiguous, and the elements of b already solved. The division must come before the next row,
  // which reads b[i].
  for (int64_t i = 0; i < lu.n; ++i) {
    for (int64_t j = 0; j < x.count; ++j) {
      T *b = x.b + j * x.ldb;
      subtract(true, i, lu.column(i), b, b + i);
    }
    divide_row(lu, i, x, f);
  }
  // Then Lᵀ·X = Y from the bottom. Its diagonal is one, so the last row is finished and no row is
  // divided.
  for (int64_t i = lu.n - 2; i >= 0; --i) {
    for (int64_t j = 0; j < x.count; ++j) {
      T *b = x.b + j * x.ldb;
      subtract(false, lu.n - i - 1, lu.column(i) + i + 1, b + i + 1, b + i);
    }
  }
}

template <class T> void solve(const char *name, char letter, int64_t n, int64_t nrhs, const T *a, int64_t lda,
                              const int64_t *ipiv, T *b, int64_t ldb, int64_t *info) {
  // Clears the bit that separates lower from upper case: 't' (0x74) becomes 'T' (0x54).
  letter &= ~0x20;
  // The first wrong argument wins, by its place in the argument list. The strides must be at least
  // 1 even for n = 0, as they are checked before the early return.
  const int64_t position = letter != 'N' && letter != 'T' && letter != 'C' ? 1
                           : n < 0                                         ? 2
                           : nrhs < 0                                      ? 3
                           : lda < std::max<int64_t>(1, n)                 ? 5
                           : ldb < std::max<int64_t>(1, n)                 ? 8
                                                                           : 0;
  *info = -position;
  // `position` is reported positive, `info` holds it negated. 6 is the length of the names in the
  // definitions at the end.
  if (position) return zelk_serv_xerbla(name, &position, 6);
  if (n == 0 || nrhs == 0) return;

  const factors<T> lu = {n, a, lda};
  const right_sides<T> x = {nrhs, b, ldb};
  if (letter == 'N') {
    // A = P·L·U, so B is permuted before the solve, with the exchanges in the order in which they
    // were made. In the transposed forms P comes last, and its exchanges run backwards over X.
    exchange_rows(0, n - 1, nrhs, ipiv, b, ldb);
    right_sides<T> left = x;
    // The lanes may take all right sides; `left` is then empty and both passes below have no
    // columns to work on.
    if constexpr (!std::is_same_v<T, double>) left = solve_side_by_side<form::plain>(lu, x); // no gain for doubles
    forward(lu, left);
    backward(lu, left);
  } else {
    // For real types 'C' means the same as 'T' and takes the transposed form.
    if (is_complex<T> && letter == 'C')
      solve_transposed<form::conjugated>(lu, x);
    else
      solve_transposed<form::transposed>(lu, x);
    exchange_rows(n - 1, 0, nrhs, ipiv, b, ldb);
  }
}

} // namespace

} // namespace zelk::lu

// `reported` is the name handed to the error handler, and has to keep its six letters.
#define DEFINE(T, name, reported)                                                                                      \
  void zelk_lapack_ps_avx2_##name ZELK_GETRS_ARGS(T) {                                                                 \
    zelk::lu::solve(reported, *trans, *n, *nrhs, a, *lda, ipiv, b, *ldb, info);                                        \
  }
DEFINE(float, sgetrs_small, "SGETRS")
DEFINE(double, dgetrs_small, "DGETRS")
DEFINE(zelk_complex_float, cgetrs_small, "CGETRS")
DEFINE(zelk_complex_double, zgetrs_small, "ZGETRS")
