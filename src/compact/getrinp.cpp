// Inverses from the factors L and U: U becomes its inverse X, then X is multiplied by that of L from the right.
#include "compact/frame.h"

namespace zelk {

// Natively, small orders stay in registers and round in ways of their own.
enum class inverse { small, large, generic };
// The chain of orders in getrinp ends with this one for all that is left, so a higher value needs
// a branch for each order below it.
constexpr int small_order = 6;

// r·u, u above the diagonal and r the reciprocal beside it.
template <inverse way, class E> static ZELK_INLINE E first_term(E r, E u) {
  // The order of the factors changes no exact result, but may change how a complex product rounds.
  return way == inverse::large ? times<E>(r, u) : times<E>(u, r);
}

// sum + x·u
template <class T, int bits, inverse way, class E> static ZELK_INLINE E add(E sum, E x, E u) {
  if constexpr (!is_complex<T>)
    return fma(x, u, sum);
  else if constexpr (way != inverse::generic)
    return sum + (way == inverse::small ? times<E>(u, x) : times<E>(x, u));
  else if constexpr (std::is_same_v<T, zelk_complex_double> && bits == 128)
    return add_half_whole<E>(sum, x, u);
  else
    return plain_step::add<E, false>(sum, u, x);
}

// -r·sum
template <class T, inverse way, class E> static ZELK_INLINE E finished(E sum, E r) {
  constexpr bool native = way != inverse::generic;
  if constexpr (!is_complex<T>)
    return -r * sum;
  else if constexpr (std::is_same_v<T, zelk_complex_float>)
    return native ? crossed<E>(negated(r), sum) : times<E>(sum, negated(r));
  else
    return negated(native ? crossed<E>(r, sum) : times<E>(sum, r));
}

// sum - x·l
template <class T, int bits, inverse way, class E> static ZELK_INLINE E subtract(E sum, E x, E l) {
  const E s = negated(l);
  if constexpr (!is_complex<T>)
    return fma(x, s, sum);
  else if constexpr (way != inverse::generic)
    return sum + (way == inverse::small ? crossed<E>(s, x) : times<E>(x, s));
  else if constexpr (std::is_same_v<T, zelk_complex_double> && bits == 128)
    return add_half_whole<E>(sum, x, s);
  else
    return plain_step::add<E, false>(sum, s, x);
}

// X(i, j) is -r(j) times the sum of r(i)·u(i, j) and X(i, p)·u(p, j) for p between i and j; r are the reciprocals on
// the diagonal.
template <class T, int bits, inverse way> static void invert_upper(int64_t n, const group_matrix<T, bits> &at) {
  using E = typename compact<T, bits>::element;
  const auto a = at.held();
  const auto take = [](E sum, E x, E u) __attribute__((always_inline)) { return add<T, bits, way>(sum, x, u); };
  for (int64_t j = 0; j < n; ++j) {
    // The reciprocal replaces the pivot before anything else in column j. From U with rows (2, 1)
    // and (0, 4), the diagonal becomes 0.5 and 0.25, and X(0, 1) is -0.25 · (0.5 · 1) = -0.125.
    const E r = reciprocal_of<way != inverse::generic>(a(j, j));
    a.set(j, j, r);
    // X replaces U in place, from the top down: row i needs u(p, j) only for p >= i, and those
    // below the piece are still untouched.
    in_pieces<abreast_sums<T>>(0, j, [&]<int height>(int64_t i) {
      E sums[1][height];
      each_sum<height, 1>([&](int h, int) __attribute__((always_inline)) {
        sums[0][h] = first_term<way>(a(i + h, i + h), a(i + h, j));
      });
#pragma GCC unroll 8
      // Terms between the rows of one piece form a triangle, taken here by hand: with height 4, p
      // = 1, 2 and 3 add 1, 2 and 3 products. a(i + p, j) is still U, as the piece is stored last.
      for (int p = 1; p < height; ++p) {
        const E u = a(i + p, j);
#pragma GCC unroll 8
        for (int h = 0; h < p; ++h) sums[0][h] = take(sums[0][h], a(i + h, i + p), u);
      }
      // The remaining p, from i + height up to j - 1, are common to all rows of the piece; a piece
      // that ends at the diagonal has none.
      take_terms(sums, j - i - height, a.from(i, i + height), a.from(i + height, j), take);
      each_sum<height, 1>([&](int h, int)
                              __attribute__((always_inline)) { a.set(i + h, j, finished<T, way>(sums[0][h], r)); });
    });
  }
}

// Solves X·L = U^-1, from the last column back. `l` keeps the column of L whose place X takes.
template <class T, int bits, inverse way>
static void multiply_by_lower(int64_t n, const group_matrix<T, bits> &a_at, const group_matrix<T, bits> &l_at) {
  using E = typename compact<T, bits>::element;
  const auto a = a_at.held(), l = l_at.held();
  // The last column of L is a unit vector, so column n - 1 of X is final already, and for n = 1
  // nothing happens. Each column j needs those to its right finished, hence the way back.
  for (int64_t j = n - 2; j >= 0; --j) {
    // Below the diagonal U^-1 is zero, but L lies there until it is saved to l. The zeros are what
    // the sums of these rows start from.
    for (int64_t i = j + 1; i < n; ++i) {
      l.set(i, 0, a(i, j));
      a.set(i, j, E{});
    }
    in_pieces<abreast_sums<T>>(0, n, [&]<int height>(int64_t i) {
      E sums[1][height];
      each_sum<height, 1>([&](int h, int) __attribute__((always_inline)) { sums[0][h] = a(i + h, j); });
      // X(i, j) loses X(i, p) · L(p, j) for p > j. With L(1, 0) = 0.5 and U^-1 of rows (0.5,
      // -0.125) and (0, 0.25), X(0, 0) = 0.5 + 0.125 · 0.5 = 0.5625 and X(1, 0) = -0.25 · 0.5 =
      // -0.125.
      take_terms(
          sums, n - 1 - j, a.from(i, j + 1), l.from(j + 1, 0),
          [](E sum, E x, E l) __attribute__((always_inline)) { return subtract<T, bits, way>(sum, x, l); });
      each_sum<height, 1>([&](int h, int) __attribute__((always_inline)) { a.set(i + h, j, sums[0][h]); });
    });
  }
}

// Both for a small order.
template <class T, int bits, int n> static void invert_small(const group_matrix<T, bits> &at) {
  using E = typename compact<T, bits>::element;
  constexpr inverse way = inverse::small;
  const auto a = at.held();
  E x[n][n], line[n]; // a column of U, then of L
  each_sum<n, n>([&](int i, int j) __attribute__((always_inline)) { x[i][j] = a(i, j); });
#pragma GCC unroll 8
  for (int j = 0; j < n; ++j) {
    const E r = x[j][j] = reciprocal_of<true>(x[j][j]);
#pragma GCC unroll 8
    for (int i = 0; i < j; ++i) line[i] = x[i][j];
#pragma GCC unroll 8
    for (int i = 0; i < j; ++i) {
      E sum = first_term<way>(x[i][i], line[i]);
      int p = i + 1;
      if constexpr (!is_complex<T>) { // the second product is the rounded one
        // The row just above the diagonal, i = j - 1, has a single product and skips this.
        if (p < j) {
          sum = fma(x[i][i], line[i], x[i][p] * line[p]);
          ++p;
        }
      }
#pragma GCC unroll 8
      for (; p < j; ++p) sum = add<T, bits, way>(sum, x[i][p], line[p]);
      x[i][j] = finished<T, way>(sum, r);
    }
  }
#pragma GCC unroll 8
  for (int j = n - 2; j >= 0; --j) {
#pragma GCC unroll 8
    for (int i = j + 1; i < n; ++i) {
      // Just line[j + 1] onward is refilled; what lies before is left from earlier columns and is
      // not read, as p > j.
      line[i] = x[i][j];
      x[i][j] = E{};
    }
    each_sum<n, n>([&](int i, int p) __attribute__((always_inline)) {
      if (p > j) x[i][j] = subtract<T, bits, way>(x[i][j], x[i][p], line[p]);
    });
  }
  each_sum<n, n>([&](int i, int j) __attribute__((always_inline)) { a.set(i, j, x[i][j]); });
}

template <class T> static void getrinp(int32_t layout, int64_t n, real_of<T> *a, int64_t lda, real_of<T> *work,
                                       int64_t lwork, int64_t *info, int32_t format, int64_t matrix_count) {
  *info = 0;
  // lwork = -1 asks for this size and leaves the matrices alone.
  store(work, work_size<T>(format, n));
  if (lwork == -1 || n < 1) return;
  const batch<T> all = in_layout<T>(layout, n, n, a, lda);
  with_groups<T>(format, matrix_count, [&]<int bits, bool native>(int64_t groups) {
    if constexpr (native) {
      if (n <= small_order) {
        const auto run = n == 1   ? invert_small<T, bits, 1>
                         : n == 2 ? invert_small<T, bits, 2>
                         : n == 3 ? invert_small<T, bits, 3>
                         : n == 4 ? invert_small<T, bits, 4>
                         : n == 5 ? invert_small<T, bits, 5>
                                  : invert_small<T, bits, small_order>;
        return each_slice<T, bits>(groups, [&](int64_t g, int64_t lane) { run(all.template at<bits>(g, lane)); });
      }
    }
    // Natively only orders above small_order get here, otherwise every order does.
    constexpr inverse way = native ? inverse::large : inverse::generic;
    each_slice<T, bits>(groups, [&](int64_t g, int64_t lane) {
      const auto matrix = all.template at<bits>(g, lane);
      invert_upper<T, bits, way>(n, matrix);
      // invert_upper must have run, as this reads U^-1 above the diagonal with L still below it.
      // work serves as one column of n elements, and every group uses it again, since each column
      // of L is saved there before it is read.
      multiply_by_lower<T, bits, way>(n, matrix, {work + lane, compact<T, bits>::numbers, 0});
    });
  });
}

} // namespace zelk

#define GETRINP(name, T, R)                                                                                            \
  void name ZELK_GETRINP_COMPACT_ARGS(R) {                                                                             \
    zelk::getrinp<T>(*layout, *n, a, *lda, work, *lwork, info, *format, *matrix_count);                                \
  }
GETRINP(zelk_lapack_ps_avx2_sgetrinp_compact_ps, float, float)
GETRINP(zelk_lapack_ps_avx2_dgetrinp_compact_ps, double, double)
GETRINP(zelk_lapack_ps_avx2_cgetrinp_compact_ps, zelk_complex_float, float)
GETRINP(zelk_lapack_ps_avx2_zgetrinp_compact_ps, zelk_complex_double, double)
