// Factors Q·R by reflectors, column after column. Each reaches the columns to its right before the next one is made.
#include "compact/frame.h"

namespace zelk {

// The sum of the squares of x(p, 0), p < count.
template <class T, int bits, bool native>
static typename compact<T, bits>::V sum_of_squares(int64_t count, const group_matrix<T, bits> &x) {
  constexpr bool rounds = sizeof(real_of<T>) == 8 && bits == 512;
  typename compact<T, bits>::V sum{};
  // Of doubles in the 512-bit format each square is rounded before it is added, elsewhere it is
  // fused into the sum. Complex ones outside native still fuse the last term of an odd count: of 5
  // terms, p = 0 to 3 are rounded and p = 4 is fused. A count of 0 leaves the sum at zero.
  for (int64_t p = 0; p < count; ++p) {
    const auto z = x(p, 0);
    if constexpr (!is_complex<T>)
      sum = rounds ? sum + z * z : fma(z, z, sum);
    else if constexpr (native)
      sum = sum + fma(z.re, z.re, z.im * z.im);
    else if (rounds && !(count % 2 != 0 && p + 1 == count))
      sum = sum + z.re * z.re + z.im * z.im;
    else
      sum = fma(z.im, z.im, fma(z.re, z.re, sum));
  }
  return sum;
}

// The length of (alpha, below) in lanes with a reflector; any number in the others.
template <class T, int bits, bool native, class V, class Lanes>
static ZELK_INLINE V length(typename compact<T, bits>::element alpha, V below, Lanes reflects) {
  const V one = broadcast<V>(1);
  if constexpr (native && is_complex<T>) {
    return square_root(fma(below, below, fma(alpha.re, alpha.re, alpha.im * alpha.im)));
  } else if constexpr (native) {
    return square_root(fma(alpha, alpha, below * below));
  } else if constexpr (!is_complex<T>) {
    const V size = abs(alpha);
    const auto above = size > below; // one comparison for both, or a NaN would get lost
    // For alpha = 3 and below = 4, most is 4 and ratio 0.75, and 4 · sqrt(1.5625) gives 5. A lane
    // without a reflector divides by 1, as its two sizes may both be 0.
    const V most = reflects ? (above ? size : below) : one, ratio = (above ? below : size) / most;
    return most * square_root(fma(ratio, ratio, one));
  } else {
    V re = abs(alpha.re), im = abs(alpha.im), most = re > im ? re : im;
    most = most > below ? most : below;
    most = reflects ? most : one;
    if constexpr (sizeof(real_of<T>) == 4) {
      const V inverse = one / most;
      re = re * inverse;
      im = im * inverse;
      below = below * inverse;
    } else {
      re = re / most;
      im = im / most;
      below = below / most;
    }
    if constexpr (sizeof(real_of<T>) == 4 && bits == 512)
      return square_root(fma(below, below, fma(re, re, im * im))) * most;
    else
      return square_root(fma(im, im, re * re) + below * below) * most;
  }
}

// Turns column j into a reflector and returns tau. Lanes whose column has nothing to turn keep it: their tau is 0.
template <class T, int bits, bool native>
static typename compact<T, bits>::element reflect(int64_t m, int64_t j, const group_matrix<T, bits> &at) {
  using E = typename compact<T, bits>::element;
  using V = typename compact<T, bits>::V;
  if (!is_complex<T> && j + 1 == m) return E{}; // a real number by itself has nothing to turn
  const auto a = at.held();
  const V zero{}, one = broadcast<V>(1);
  const E alpha = a(j, j);
  V re, im = zero;
  if constexpr (is_complex<T>) {
    re = alpha.re;
    im = alpha.im;
  } else {
    re = alpha;
  }
  const V squares = sum_of_squares<T, bits, native>(m - j - 1, a.from(j + 1, j));
  // A NaN differs from 0, so its lane counts as reflecting. For real numbers im stays 0 and the
  // squares decide alone.
  const auto reflects = (squares != zero) | (im != zero);
  const V size = length<T, bits, native>(alpha, square_root(squares), reflects);
  // The sign that adds up; -0 has one natively.
  const V beta = native ? flip_signs(-size, re) : re >= zero ? -size : size;
  // beta has the sign opposite to re, so re - beta adds two sizes and cancels nothing: from 3
  // above 4, beta is -5, apart 8, tau 1.6, and the 4 becomes 0.5. Idle lanes get 1 for both, so
  // that dividing leaves their column as it was.
  const V divisor = reflects ? beta : one, apart = reflects ? re - beta : one;
  const V tau = reflects ? (beta - re) / divisor : zero;
  if constexpr (!is_complex<T>) {
    for (int64_t i = j + 1; i < m; ++i) a.set(i, j, a(i, j) / apart);
    // The diagonal takes the element of R; the reflector's leading 1 is stored nowhere, and apply
    // puts it in by itself.
    a.set(j, j, reflects ? beta : re);
    return tau;
  } else {
    // A complex column may end at its diagonal and still need a reflector, to make that element
    // real; there is then nothing below to scale.
    if (j + 1 < m) {
      // This is alpha - beta; its one reciprocal serves the whole column.
      const E d = {apart, reflects ? im : zero};
      E r;
      if constexpr (native)
        r = conjugate_over(d, fma(d.im, d.im, d.re * d.re));
      else
        r = reciprocal_of<false>(d);
      for (int64_t i = j + 1; i < m; ++i) {
        const E x = a(i, j), scaled = times<E>(x, r);
        a.set(i, j, {reflects ? scaled.re : x.re, reflects ? scaled.im : x.im});
      }
    }
    a.set(j, j, {reflects ? beta : re, reflects ? zero : im});
    // tau is (beta - alpha) / beta: a lone 3 + 4i gives beta -5 and tau 1.6 + 0.8i, and (1 -
    // conj(tau)) · alpha is -5 again.
    return {tau, reflects ? -im / divisor : zero};
  }
}

// Applies the reflector of column j to the columns from q on.
template <class T, int bits, bool native, int width> static void apply(int64_t m, int64_t n, int64_t j, int64_t q,
                                                                       typename compact<T, bits>::element tau,
                                                                       const group_matrix<T, bits> &at) {
  using E = typename compact<T, bits>::element;
  const auto v = at.from(j + 1, j), columns = at.from(j, q);
  const E first = spread<E>(number<T>(1)); // the vector's own
  const auto add = [](E sum, E v, E x) __attribute__((always_inline)) {
    if constexpr (!is_complex<T>) {
      return fma(v, x, sum);
    } else {
      // The complex sum gathers conj(x) · v, the conjugate of what is wanted; the step that scales
      // it by tau conjugates it back.
      const E c = conjugate<E>(x), whole = sum + times<E>(c, v);
      return native ? whole : E{plain_step::add<E, false>(sum, c, v).re, whole.im};
    }
  };
  const auto update = [](E x, E v, E z) __attribute__((always_inline)) {
    if constexpr (native && is_complex<T>)
      return x + times<E>(v, z);
    else
      return plain_step::add<E, false>(x, v, z);
  };
  // Every row of a column has to enter its sum before the first element of that column is written.
  E sums[width][1] = {};
  each_sum<1, width>([&](int, int w)
                         __attribute__((always_inline)) { sums[w][0] = add(sums[w][0], first, columns(0, w)); });
  take_terms(sums, m - j - 1, v.transposed(), columns.from(1, 0), add);
  each_sum<1, width>([&](int, int w) __attribute__((always_inline)) {
    // z refers into sums: the scaled value, -tau times the sum, is what the loop over the rows
    // below multiplies by v. Complex numbers take the conjugate of tau.
    E &z = sums[w][0];
    if constexpr (!is_complex<T>) {
      z = -tau * z;
    } else {
      const E t = negated(conjugate<E>(tau)), c = conjugate<E>(z);
      if constexpr (native)
        z = m == 2 && n == 2 ? crossed<E>(c, t) : times<E>(c, t);
      else
        z = times<E>(t, c);
    }
    columns.set(0, w, update(columns(0, w), first, z));
  });
  for (int64_t i = 0; i < m - j - 1; ++i) {
    const E x = v(i, 0);
    each_sum<1, width>([&](int, int w) __attribute__((always_inline)) {
      columns.set(i + 1, w, update(columns(i + 1, w), x, sums[w][0]));
    });
  }
}

// Column j: its reflector, and what that does to the columns to its right.
template <class T, int bits, bool native> static ZELK_INLINE void
step(int64_t m, int64_t n, int64_t j, const group_matrix<T, bits> &matrix, const group_matrix<T, bits> &taus) {
  // reflect has to come first, as apply reads the vector it leaves below the diagonal. The last
  // column has nothing to its right, and just its tau is stored.
  const auto t = reflect<T, bits, native>(m, j, matrix);
  taus.set(j, 0, t);
  in_pieces<4>(j + 1, n, [&]<int width>(int64_t q) { apply<T, bits, native, width>(m, n, j, q, t, matrix); });
}

template <class T> static void geqrf(int32_t layout, int64_t m, int64_t n, real_of<T> *a, int64_t lda, real_of<T> *tau,
                                     real_of<T> *work, int64_t lwork, int64_t *info, int32_t format,
                                     int64_t matrix_count) {
  *info = 0;
  // The size is reported even for a query with lwork = -1 or an empty matrix; work is not used
  // otherwise.
  store(work, work_size<T>(format, n));
  const int64_t steps = std::min(m, n);
  if (lwork == -1 || steps < 1) return;
  // Each group has its own run of steps scalars, one for each reflector, so those of the next
  // group begin steps elements on.
  const batch<T> all = in_layout<T>(layout, m, n, a, lda), scalars = {tau, 1, 0, steps};
  with_groups<T>(format, matrix_count, [&]<int bits, bool native>(int64_t groups) {
    if constexpr (is_complex<T>) {
      each_slice<T, bits>(groups, [&](int64_t g, int64_t lane) {
        const auto matrix = all.template at<bits>(g, lane), taus = scalars.template at<bits>(g, lane);
        for (int64_t j = 0; j < steps; ++j) step<T, bits, native>(m, n, j, matrix, taus);
      });
    } else { // as many groups as the first cache holds take turns, or each would wait for its own roots and quotients
      // A 4 by 4 matrix gives 512 / 16 = 32 groups a turn, a 30 by 30 one gives 0, raised to 1.
      // The return for steps < 1 keeps the divisor above 0.
      const int64_t together = std::max<int64_t>(1, 512 / (m * n));
      for (int64_t first = 0; first < groups; first += together) {
        const int64_t some = std::min(together, groups - first);
        // j runs outside the groups: all of a turn finish step j before one begins j + 1, which
        // keeps the order within each matrix.
        for (int64_t j = 0; j < steps; ++j) {
          each_slice<T, bits>(some, [&](int64_t g, int64_t lane) {
            const auto matrix = all.template at<bits>(first + g, lane),
                       taus = scalars.template at<bits>(first + g, lane);
            step<T, bits, native>(m, n, j, matrix, taus);
          });
        }
      }
    }
  });
}

} // namespace zelk

#define GEQRF(name, T, R)                                                                                              \
  void name ZELK_GEQRF_COMPACT_ARGS(R) {                                                                               \
    zelk::geqrf<T>(*layout, *m, *n, a, *lda, tau, work, *lwork, info, *format, *matrix_count);                         \
  }
GEQRF(zelk_lapack_ps_avx2_sgeqrf_compact_ps, float, float)
GEQRF(zelk_lapack_ps_avx2_dgeqrf_compact_ps, double, double)
GEQRF(zelk_lapack_ps_avx2_cgeqrf_compact_ps, zelk_complex_float, float)
GEQRF(zelk_lapack_ps_avx2_zgeqrf_compact_ps, zelk_complex_double, double)
