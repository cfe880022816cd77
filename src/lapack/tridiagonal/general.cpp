// Tridiagonal systems whose neighbouring rows may be exchanged.
#include <utility>

#include "frame/work.h"
#include "lapack/tridiagonal/columns.h"
#include "zelk_avx2/lapack_tridiagonal.h"

namespace zelk {

namespace {

// How rows are divided by their pivots: by a table of reciprocals, by one reciprocal a row, or one column after the
// other, when only the first two rows have a reciprocal. Complex columns without a table are always divided.
enum class scaling { table, row, quotient };

// A view of the three diagonals of U, which it doesn't own. Element i of du and du2 belongs to row
// i, one and two columns right of the pivot d[i].
template <class T> struct upper_triangle {
  int64_t n;
  const T *d, *du, *du2;
  // Read only with scaling::table. The entries are made from pivots that went through at, so they
  // are conjugated already and divide uses them as they are.
  const T *reciprocals;
  bool conjugates;

  T at(const T *p, int64_t i) const { return conjugates ? conjugate(load<T>(p + i)) : load<T>(p + i); }

  // A pivot that lacks a reciprocal is divided by even if there is a table. is_early matters only
  // for scaling::quotient, where it lets a row use its reciprocal.
  ZELK_INLINE void divide(const right_sides<T> &b, int64_t i, scaling how, bool is_early) const {
    const T pivot = at(d, i);
    const bool divides = lacks_reciprocal(pivot) || (how == scaling::quotient && !is_early);
    if (how == scaling::table && !divides) {
      const T by = load<T>(reciprocals + i);
      b.each(i, [=](T x, T *, int64_t) { return times(x, by); });
    } else {
      const zelk::pivot<T> by(pivot, is_complex<T> ? std::is_same_v<T, zelk_complex_float> : divides);
      b.each(i, [=](T x, T *, int64_t) { return by.apply(x); });
    }
  }

  // Row i without what the two rows solved before it contribute: that at i + step times a, that behind it times b2.
  ZELK_INLINE void reduce(const right_sides<T> &b, int64_t i, int64_t step, T a, T b2) const {
    // A step of 1 reads the rows below and -1 those above; the caller makes sure that row i + 2 *
    // step exists. Real elements add up both contributions before x joins them, while complex ones
    // subtract them in turn, so the order affects rounding.
    b.each(i, [=](T x, T *row, int64_t) {
      const T near = load<T>(row + step), far = load<T>(row + 2 * step);
      if constexpr (is_complex<T>)
        return minus_product(minus_product(x, a, near), b2, far);
      else
        return fma(-b2, far, -(a * near)) + x;
    });
  }
};

// Works from the last row up. The last row has no neighbour to take off and the one before it has
// one, so both are handled ahead of the loop, which needs two solved rows.
template <class T> void solve_upper(const upper_triangle<T> &x, const right_sides<T> &b, scaling how) {
  const int64_t last = x.n - 1;
  // A system of order 1 doesn't count as early, so scaling::quotient divides its row.
  x.divide(b, last, how, last > 0);
  if (last < 1) return;
  b.eliminate(last - 1, x.at(x.du, last - 1), last);
  x.divide(b, last - 1, how, true);
  for (int64_t i = last - 1; i-- > 0;) {
    x.reduce(b, i, 1, x.at(x.du, i), x.at(x.du2, i));
    x.divide(b, i, how, false);
  }
}

// U transposed is lower triangular, so this runs from the top. Row i then needs column i of U,
// which is du[i - 1] and du2[i - 2].
template <class T> void solve_transposed(const upper_triangle<T> &x, const right_sides<T> &b, scaling how) {
  x.divide(b, 0, how, true);
  if (x.n < 2) return;
  b.eliminate(1, x.at(x.du, 0), 0);
  x.divide(b, 1, how, true);
  for (int64_t i = 2; i < x.n; ++i) {
    x.reduce(b, i, -1, x.at(x.du, i - 1), x.at(x.du2, i - 2));
    x.divide(b, i, how, false);
  }
}

// The step stores the old row i one row down and returns the old row i + 1, which each writes to
// row i.
template <class T> void exchange(const right_sides<T> &b, int64_t i) {
  b.each(i, [](T x, T *row, int64_t) {
    const T other = load<T>(row + 1);
    store(row + 1, x);
    return other;
  });
}

// Calls body for groups of `unit` columns, then for the others one by one.
template <class T, class Body> void for_groups(const right_sides<T> &b, int64_t unit, const Body &body) {
  // With a unit of 4, seven columns make one group and three single calls.
  int64_t j = 0;
  for (; b.count - j >= unit; j += unit) body(b.some(j, unit), true);
  for (; j < b.count; ++j) body(b.some(j, 1), false);
}

} // namespace

// An itrans of 0 solves with the matrix itself, 1 with its transpose, and for complex elements any
// other value with its conjugate transpose.
template <class T> static void solve_general ZELK_GTTS2_ARGS(T) {
  if (*n < 1 || *nrhs < 1) return;
  const bool transposed = *itrans != 0, conjugates = is_complex<T> && transposed && *itrans != 1;
  upper_triangle<T> x{*n, d, du, du2, nullptr, conjugates};
  const work<T> table = *nrhs >= 4 ? obtain<T>(*n) : work<T>();
  if (table) {
    // Pivots are read through x.at, so a conjugated solve gets conjugated reciprocals.
    for (int64_t i = 0; i < *n; ++i) {
      const T pivot = x.at(d, i);
      store(table.get() + i, std::is_same_v<T, zelk_complex_float> ? quotient(number<T>(1), pivot) : reciprocal(pivot));
    }
    x.reciprocals = table.get();
  }
  const right_sides<T> columns{b, *ldb, *nrhs};
  for_groups(columns, *n == 1 && !transposed ? 8 : 4, [&](const right_sides<T> &some, bool is_group) {
    // Groups without a table have reciprocals in transposed solves, and in those of order 1.
    const bool by_row = is_group ? transposed || *n == 1 : transposed && *n == 1;
    const scaling how = table ? scaling::table : by_row ? scaling::row : scaling::quotient;
    // ipiv counts from one. Any entry but i + 1 exchanges rows i and i + 1, whatever its value.
    const auto stays = [&](int64_t i) { return load<int64_t>(ipiv + i) == i + 1; };
    if (!transposed) {
      // L is undone downwards, each exchange before its elimination, in the order in which a
      // factorization makes them.
      for (int64_t i = 0; i + 1 < *n; ++i) {
        if (!stays(i)) exchange(some, i);
        some.eliminate(i + 1, load<T>(dl + i), i);
      }
      solve_upper(x, some, how);
    } else {
      solve_transposed(x, some, how);
      // The transpose reverses all of that: U comes first, then L from the bottom up, with each
      // exchange after its elimination.
      for (int64_t i = *n - 1; i-- > 0;) {
        some.eliminate(i, x.at(dl, i), i + 1);
        if (!stays(i)) exchange(some, i);
      }
    }
  });
}

// Factors and carries b along in one sweep, so no multipliers are kept. d, du and dl end up as the
// three diagonals of U, and b as the solution.
template <class T> static void factor_and_solve ZELK_GTSV_ARGS(T) {
  *info = 0;
  if (*n < 1) return;
  const auto at = [](T *p, int64_t i) -> unaligned<T> & { return anywhere(p)[i]; };
  const right_sides<T> columns{b, *ldb, *nrhs};
  const int64_t last = *n - 1;
  for (int64_t i = 0; i < last; ++i) {
    T factor;
    if (std::fabs(at(d, i)) >= std::fabs(at(dl, i))) {
      // The diagonal is the larger of the two here, so a zero means that both are zero and no
      // pivot exists. Rows before it stay changed.
      if (at(d, i) == 0) {
        *info = i + 1;
        return;
      }
      factor = at(dl, i) / at(d, i);
      at(d, i + 1) = fma<T>(-at(du, i), factor, at(d, i + 1));
      // dl[i] is free once its factor is known and takes the second diagonal of U, which is zero
      // without an exchange. The last step has no such element.
      if (i + 1 < last) at(dl, i) = 0;
    } else { // a NaN is exchanged, too
      // Row i + 1 becomes the pivot row. With d = 1, 3, dl = 2 and du = 4 the factor is 0.5, d
      // becomes 2 and 4 - 3 * 0.5 = 2.5, and du becomes 3.
      factor = at(d, i) / at(dl, i);
      const T below = at(d, i + 1);
      at(d, i) = T(at(dl, i));
      at(d, i + 1) = fma<T>(-below, factor, at(du, i));
      if (i + 1 < last) {
        at(dl, i) = T(at(du, i + 1));
        at(du, i + 1) = at(du, i + 1) * -factor;
      }
      at(du, i) = below;
      exchange(columns, i);
    }
    // b has been exchanged by now if the matrix was, so both cases share this elimination.
    columns.eliminate(i + 1, factor, i);
  }
  // The loop tests a pivot before dividing by it and never reaches the last one, which solve_upper
  // divides by.
  if (at(d, last) == 0) {
    *info = *n;
    return;
  }
  // dl is passed as du2, since the sweep has put the second diagonal there.
  const upper_triangle<T> x{*n, d, du, dl, nullptr, false};
  for_groups(columns, 4, [&](const right_sides<T> &some, bool is_group) {
    solve_upper(x, some, is_group || *n == 1 ? scaling::row : scaling::quotient);
  });
}

} // namespace zelk

#define DEFINE(T, t)                                                                                                   \
  void zelk_lapack_ps_avx2_##t##gtts2 ZELK_GTTS2_ARGS(T) {                                                             \
    zelk::solve_general(itrans, n, nrhs, dl, d, du, du2, ipiv, b, ldb);                                                \
  }
DEFINE(float, s)
DEFINE(double, d)
DEFINE(zelk_complex_float, c)
DEFINE(zelk_complex_double, z)

void zelk_lapack_ps_avx2_sgtsv_small ZELK_GTSV_ARGS(float) { zelk::factor_and_solve(n, nrhs, dl, d, du, b, ldb, info); }
void zelk_lapack_ps_avx2_dgtsv_small ZELK_GTSV_ARGS(double) {
  zelk::factor_and_solve(n, nrhs, dl, d, du, b, ldb, info);
}
