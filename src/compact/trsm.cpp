// Triangular solves with many right-hand sides, group by group.
#include "compact/terms.h"
#include "rounding/steps.h"

namespace zelk {

// Equation i: the sum of a(i, p)·x(p, side) over the unknowns p. A triangle on the right gives the same with rows and
// columns exchanged.
template <class T> struct group_solve {
  int64_t order, sides, groups;
  T alpha;
  batch<T> a, x;
  bool left, unit, conjugates, forward;
  bool last_first; // a sum takes the unknown that was solved last first
  bool sums_apart; // its terms are added up before they are subtracted: by fours, a pair and a single one
};

// What divides an equation.
template <class T, int bits> struct group_pivot {
  using E = typename compact<T, bits>::element;
  using V = typename compact<T, bits>::V;
  E d;
  V r;

  ZELK_INLINE group_pivot(const group_solve<T> &x, E diagonal) : d(diagonal) {
    if constexpr (is_complex<T>) {
      if (!x.conjugates) d = conjugate<E>(d);
      r = broadcast<V>(1) / fma(d.im, d.im, d.re * d.re);
      if (!x.left) d = {d.re * r, d.im * r};
    } else if (bits <= 128 || !x.left) {
      r = broadcast<V>(1) / d;
    }
  }
  // `single`: a side by itself.
  ZELK_INLINE E divide(const group_solve<T> &x, bool single, E b) const {
    if constexpr (is_complex<T>) {
      if (!x.left) return times<E>(d, b);
      const E q = x.conjugates ? times<E>(b, d) : crossed<E>(d, b);
      return {q.re * r, q.im * r};
    } else {
      return x.left && (bits > 128 || single) ? b / d : b * r;
    }
  }
};

// Group g's sides from `side` on, or the `single` ones of it and the next groups, whose triangles lie so far `apart`. A
// function of its own, or its loops would have to share the registers for addresses.
template <class T, int bits, int width, bool single>
static __attribute__((noinline)) void solve_sides(const group_solve<T> &s, int64_t g, int64_t lane, int64_t side) {
  const auto a = s.a.template at<bits>(g, lane), x = s.x.template at<bits>(g, lane).from(0, side);
  using E = typename compact<T, bits>::element;
  const int64_t apart = s.a.group * compact<T, bits>::numbers;
  const auto take = [=](auto &sums, int64_t count, auto l, auto r, const auto &step) __attribute__((always_inline)) {
    if constexpr (!single) return take_terms(sums, count, l, r, step);
    for (int64_t p = 0; p < count; ++p) {
      each_sum<1, width>([&](int, int j) __attribute__((always_inline)) {
        sums[j][0] = step(sums[j][0], l.beyond(j * apart)(0, p), r(p, j));
      });
    }
  };
  const E alpha = spread<E>(s.alpha);
  const bool scales = !equals(s.alpha, 1);
  for (int64_t i = 0; i < s.order; ++i) {
    E sums[width][1];
    each_sum<1, width>([&](int, int j) __attribute__((always_inline)) {
      sums[j][0] = scales ? times<E>(alpha, x(i, j)) : x(i, j);
    });
    const auto subtract = [&](int64_t count, auto coefficients, auto unknowns) __attribute__((always_inline)) {
      if (is_complex<T> && s.conjugates) {
        take(sums, count, coefficients, unknowns,
             [](E sum, E l, E r) { return crossed_step::add<E, false>(sum, r, negated(conjugate<E>(l))); });
      } else {
        take(sums, count, coefficients, unknowns,
             [](E sum, E l, E r) { return taken_whole_step::add<E, false>(sum, l, r); });
      }
    };
    if (s.last_first && i > 0) {
      auto coefficients = a.from(i, i - 1), unknowns = x.from(i - 1, 0);
      coefficients.column = -coefficients.column;
      unknowns.row = -unknowns.row;
      subtract(i, coefficients, unknowns);
    } else if (!is_complex<T> && s.sums_apart) {
      if constexpr (!is_complex<T>) {
        for (int64_t p = 0, some; p < i; p += some) {
          some = i - p >= 4 ? 4 : i - p >= 2 ? 2 : 1;
          E parts[width][1] = {};
          take(parts, some, a.from(i, p), x.from(p, 0), [](E sum, E l, E r) { return fma(l, r, sum); });
          each_sum<1, width>([&](int, int j) __attribute__((always_inline)) { sums[j][0] = sums[j][0] - parts[j][0]; });
        }
      }
    } else {
      subtract(i, a.from(i, 0), x);
    }
    if (!s.unit) {
      group_pivot<T, bits> pivot(s, a(i, i));
      each_sum<1, width>([&](int, int j) __attribute__((always_inline)) {
        if (single && j > 0) pivot = {s, a.beyond(j * apart)(i, i)};
        sums[j][0] = pivot.divide(s, single || width == 1, sums[j][0]);
      });
    }
    each_sum<1, width>([&](int, int j) __attribute__((always_inline)) { x.set(i, j, sums[j][0]); });
  }
}

template <class T, int bits> static void solve(group_solve<T> &s) {
  if (!s.forward) { // from the last equation up
    const int64_t last = (s.order - 1) * compact<T, bits>::numbers;
    s.a = {s.a.base + last * (s.a.row + s.a.column), -s.a.row, -s.a.column, s.a.group};
    s.x = {s.x.base + last * s.x.row, -s.x.row, s.x.column, s.x.group};
  }
  // Single sides of several groups run side by side, or each would wait for its own quotients. Larger triangles would
  // drive each other out of the cache.
  if (s.sides == 1 && s.order * parts<T> < 24) {
    s.x.column = s.x.group;
    in_pieces<4>(0, s.groups, [&]<int groups>(int64_t g) {
      each_slice<T, bits>(1, [&](int64_t, int64_t lane) { solve_sides<T, bits, groups, true>(s, g, lane, 0); });
    });
  } else {
    each_slice<T, bits>(s.groups, [&](int64_t g, int64_t lane) {
      in_pieces<is_complex<T> ? 4 : 8>(
          0, s.sides, [&]<int width>(int64_t j) { solve_sides<T, bits, width, false>(s, g, lane, j); });
    });
  }
}

template <class T, int bits> static void scale(const group_solve<T> &s) {
  using E = typename compact<T, bits>::element;
  const E alpha = spread<E>(s.alpha);
  const bool clears = is_zero(s.alpha);
  if (equals(s.alpha, 1)) return;
  each_slice<T, bits>(s.groups, [&](int64_t g, int64_t lane) {
    const auto x = s.x.template at<bits>(g, lane);
    for (int64_t j = 0; j < s.sides; ++j) {
      for (int64_t i = 0; i < s.order; ++i) x.set(i, j, clears ? E{} : times<E>(alpha, x(i, j)));
    }
  });
}

template <class T> static void trsm(int32_t layout, int32_t side, int32_t uplo, int32_t transa, int32_t diag, int64_t m,
                                    int64_t n, T alpha, const real_of<T> *a, int64_t lda, real_of<T> *b, int64_t ldb,
                                    int32_t format, int64_t matrix_count) {
  const bool by_rows = layout == ZELK_COMPACT_ROWS; // the same buffers hold the transposed problem by columns
  if (by_rows) std::swap(m, n);
  if (m < 1 || n < 1) return;
  const bool left = side == (by_rows ? ZELK_COMPACT_RIGHT : ZELK_COMPACT_LEFT);
  const bool lower = uplo == (by_rows ? ZELK_COMPACT_UPPER : ZELK_COMPACT_LOWER);
  const bool plain = transa == ZELK_COMPACT_PLAIN, conjugates = transa == ZELK_COMPACT_CONJUGATED;
  const bool solves = (plain || conjugates || transa == ZELK_COMPACT_TRANSPOSED) &&
                      (diag == ZELK_COMPACT_UNIT || diag == ZELK_COMPACT_NON_UNIT);
  const int64_t order = left ? m : n;
  const batch<T> triangle = {const_cast<real_of<T> *>(a), 1, lda, lda * order}, sides = {b, 1, ldb, ldb * n};
  group_solve<T> s = {.order = order,
                      .sides = left ? n : m,
                      .groups = 0,
                      .alpha = alpha,
                      .a = left == plain ? triangle : triangle.transposed(),
                      .x = left ? sides : sides.transposed(),
                      .left = left,
                      .unit = diag == ZELK_COMPACT_UNIT,
                      .conjugates = conjugates,
                      .forward = left ? lower == plain : lower != plain,
                      .last_first = !left && lower && plain,
                      .sums_apart = false};
  with_format(format, [&]<int bits>() {
    s.groups = matrix_count / compact<T, bits>::width;
    s.sums_apart = bits > 128 && !left && !lower && plain;
    if (is_zero(alpha) || !solves)
      scale<T, bits>(s);
    else
      solve<T, bits>(s);
  });
}

} // namespace zelk

#define TRSM(name, T, R, S, value)                                                                                     \
  void name ZELK_TRSM_COMPACT_ARGS(R, S) {                                                                             \
    zelk::trsm<T>(layout, side, uplo, transa, diag, m, n, value alpha, a, lda, b, ldb, format, matrix_count);          \
  }
TRSM(zelk_blas_avx2_xstrsm_compact, float, float, float, )
TRSM(zelk_blas_avx2_xdtrsm_compact, double, double, double, )
TRSM(zelk_blas_avx2_xctrsm_compact, zelk_complex_float, float, zelk_complex_float, )
TRSM(zelk_blas_avx2_xztrsm_compact, zelk_complex_double, double, const zelk_complex_double *, *)
