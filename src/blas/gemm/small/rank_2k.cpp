// Small updates of one triangle of C by two products, each the other's transpose.
#include "blas/gemm/small/columns.h"

namespace zelk {

// ---- A and B as they are: one column of each at a time, skipped where both have a zero ----

template <class T> static void rank_2k_columns(bool hermitian, const small_triangle<T> &x) {
  for (int64_t j = 0; j < x.n; ++j) {
    // With n = 5 and j = 2, the upper triangle gives rows 0 to 2 and the lower one rows 2 to 4.
    // All row indices below count from `first`.
    const int64_t first = x.first(j), rows = x.rows(j);
    T *c = x.c + first + j * x.ldc, *diagonal = x.c + j + j * x.ldc;
    scale_column(rows, x.beta, c, hermitian);
    if constexpr (is_complex<T>) {
      // Done before the depths are added, so the diagonal is real even if alpha is zero or each
      // depth is skipped.
      if (hermitian) store(diagonal, T{load<T>(diagonal).re, 0});
    }
    for (int64_t l = 0; l < x.k && !is_zero(x.alpha); ++l) {
      const T *a = x.a + l * x.lda, *b = x.b + l * x.ldb, own_a = load<T>(a + j), own_b = load<T>(b + j);
      // The skip also affects results: an infinity or NaN elsewhere in these two columns isn't
      // multiplied by the zeros and doesn't reach C.
      if (is_zero(own_a) && is_zero(own_b)) continue;
      if constexpr (!is_complex<T>) {
        each_rows<T>(rows, [&]<class V>(V, int64_t i) {
          const V va = load<V>(a + first + i), vb = load<V>(b + first + i);
          // The two products meet before alpha is applied, so alpha times their sum joins C in a
          // single rounding.
          const V both = fma(broadcast<V>(own_a), vb, broadcast<V>(own_b) * va);
          store(c + i, fma(broadcast<V>(x.alpha), both, load<V>(c + i)));
        });
      } else if (hermitian) {
        T t = column_factors<T>{x.alpha, b + j, 0, true}.at(0, true);
        // The same value, the imaginary part of alpha times the conjugate of own_b, with the other
        // product fused. Column 0 of an upper triangle is just its diagonal element, so this
        // touches its real part through t.im below.
        if (std::is_same_v<T, zelk_complex_float> && x.upper && j == 0 && !is_zero(x.beta))
          t.im = fma(-own_b.im, x.alpha.re, x.alpha.im * own_b.re);
        const T u = times(x.alpha, own_a);
        // Must be read before the loop, which also updates the diagonal element. Its real part is
        // then computed afresh from this value with its own roundings, and replaces what the loop
        // stored.
        const real_of<T> before = load<T>(diagonal).re;
        for (int64_t i = 0; i < rows; ++i)
          store(c + i, plain_step::add<T, false>(plain_step::add<T, false>(load<T>(c + i), t, load<T>(a + first + i)),
                                                 conjugate(u), load<T>(b + first + i)));
        const auto sum = fma(own_a.re, t.re, fma(own_b.re, u.re, own_b.im * u.im));
        store(diagonal, T{before + fma(-own_a.im, t.im, sum), 0});
      } else {
        const T t = crossed(x.alpha, own_b), u = crossed(x.alpha, own_a);
        for (int64_t i = 0; i < rows; ++i) {
          const T va = load<T>(a + first + i), vb = load<T>(b + first + i), old = load<T>(c + i);
          // The two negative products of the real part are gathered apart and added last. Folding
          // them into the chain would change the rounding.
          const auto minus = fma(-vb.im, u.im, -(va.im * t.im));
          store(c + i, T{fma(vb.re, u.re, fma(va.re, t.re, old.re)) + minus,
                         fma(u.re, vb.im, fma(u.im, vb.re, fma(t.re, va.im, fma(t.im, va.re, old.im))))});
        }
      }
    }
  }
}

// ---- A and B transposed: two dot products an element ----

// Column a of one matrix times column b of the other.
template <class T> static T real_dot(int64_t k, const T *a, const T *b, bool in_block, bool stores) {
  const auto terms = products_of(in_a_row<T>{a}, in_a_row<T>{b});
  if (!in_block) return sum_row<rounded_by_lanes<T>>(0, k, terms);
  constexpr bool fuses = sizeof(T) == 8; // the rest, too
  // Inside a block, single precision with a nonzero beta takes the half rounded order; double
  // precision, or a zero beta, takes by_lanes.
  return fuses || stores ? sum_row<by_lanes<T>>(0, k, terms) : sum_row<half_rounded_by_lanes<T>>(0, k, terms);
}

// Gives alpha * first + alpha * second + beta * c. With beta zero, c is left out and each part is
// the sum of two separately rounded products; otherwise the imaginary part is one chain of fused
// steps that ends with c.
template <class T> static T with_beta(T alpha, T first, T second, T beta, T c) {
  // alpha times a sum, its imaginary part begun by the part of alpha
  const auto re = [&](T sum) { return fma(alpha.re, sum.re, -(alpha.im * sum.im)); };
  if (is_zero(beta))
    return {re(first) + re(second),
            fma(alpha.im, first.re, alpha.re * first.im) + fma(alpha.im, second.re, alpha.re * second.im)};
  const auto im = fma(alpha.re, second.im, fma(alpha.im, second.re, fma(alpha.re, first.im, first.re * alpha.im)));
  return {fma(-beta.im, c.im, fma(c.re, beta.re, re(second) + re(first))), fma(beta.re, c.im, fma(beta.im, c.re, im))};
}

template <class T> static void rank_2k_dots(bool hermitian, const small_triangle<T> &x) {
  constexpr int block = is_complex<T> ? 4 : 8;
  const T alpha = x.alpha, beta = x.beta;
  const bool stores = is_zero(beta);
  for (int64_t j = 0; j < x.n; ++j) {
    const T *a = x.a + j * x.lda, *b = x.b + j * x.ldb;
    // Blocks count from the triangle's first row in this column, not from row 0 of C. For real
    // elements, n = 20 and j = 3 in the lower triangle, 17 rows remain: C's rows 3 to 18 are in
    // blocks, row 19 isn't. Complex elements have blocks just in the symmetric case with beta
    // zero.
    const int64_t rows = x.rows(j), blocks = is_complex<T> && (hermitian || !stores) ? 0 : rows / block * block;
    for (int64_t row = 0; row < rows; ++row) {
      const int64_t i = x.first(j) + row;
      const T *own_a = x.a + i * x.lda, *own_b = x.b + i * x.ldb;
      T *c = x.c + i + j * x.ldc;
      const T old = stores ? T{} : load<T>(c);
      const bool in_block = row < blocks;
      if constexpr (!is_complex<T>) {
        const T sum = alpha * (real_dot(x.k, own_a, b, in_block, stores) + real_dot(x.k, own_b, a, in_block, stores));
        store(c, stores ? sum : fma(beta, old, sum));
      } else {
        const auto both = [&]<conjugated_side which>() {
          using R = real_of<T>;
          const auto dot = [&](const T *p, const T *q) {
            return in_block ? complex_dot<which, half_rounded_by_lanes<R>>(x.k, p, q, 1)
                            : complex_dot<which, rounded_by_lanes<R>>(x.k, p, q, 1);
          };
          return std::pair{dot(own_a, b), dot(own_b, a)};
        };
        if (!hermitian) {
          const auto [first, second] = both.template operator()<conjugated_side::neither>();
          store(c, with_beta(alpha, first, second, beta, old));
          continue;
        }
        const auto [first, second] = both.template operator()<conjugated_side::left>();
        const T p = times(alpha, first),
                q = {fma(second.im, alpha.im, second.re * alpha.re), fma(alpha.re, second.im, -(second.re * alpha.im))};
        T sum = plus(q, p);
        if (!stores) sum = {fma(beta.re, old.re, sum.re), fma(beta.re, old.im, sum.im)};
        // On the diagonal p and q are conjugates in exact arithmetic, but their roundings may
        // differ. Setting the part to zero removes that remainder and whatever C held there.
        if (i == j) sum.im = 0;
        store(c, sum);
      }
    }
  }
}

template <class T> void rank_2k_small(bool plain, bool hermitian, const small_triangle<T> &x) {
  small_triangle<T> y = x;
  if constexpr (is_complex<T>) {
    // Comes before the test of keeps(): a Hermitian beta of 1 + 2i counts as 1, so an update with
    // k = 0 or alpha = 0 returns with C untouched.
    if (hermitian) y.beta.im = 0;
  }
  if (y.keeps()) return;
  // A zero alpha goes to the columns whatever `plain` says, as that loop scales C without reading
  // A or B; the dot products would read both.
  if (plain || is_zero(y.alpha))
    rank_2k_columns(hermitian, y);
  else
    rank_2k_dots(hermitian, y);
}

template void rank_2k_small(bool, bool, const small_triangle<float> &);
template void rank_2k_small(bool, bool, const small_triangle<double> &);
template void rank_2k_small(bool, bool, const small_triangle<zelk_complex_float> &);
template void rank_2k_small(bool, bool, const small_triangle<zelk_complex_double> &);

} // namespace zelk
