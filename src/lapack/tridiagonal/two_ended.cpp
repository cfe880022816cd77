// Tridiagonal systems without exchanges: elimination runs from both ends and meets in the middle row.
#include <cstdio>

#include "core/zelk_core.h"
#include "lapack/tridiagonal/columns.h"
#include "zelk_avx2/lapack_tridiagonal.h"

namespace zelk {

// Element l of dl and du lies between rows l and l + 1. After factor, d holds the inverted pivots
// and dl the multipliers, while du is unchanged. The middle row is 2 for order 5 and 3 for order
// 6.
template <class T> struct two_ended {
  int64_t n;
  T *dl, *d;
  const T *du;
  int64_t middle() const { return n / 2; }
};

// Calls top(k) and bottom(k) for the rows on both sides of the middle, in turn, then middle(). Even orders have one row
// more on top. Stops when one of them returns false.
template <class Top, class Bottom, class Middle>
static bool from_both_ends(int64_t n, const Top &top, const Bottom &bottom, const Middle &middle) {
  // Order 6 gives two pairs: rows 0, 5, 1, 4, then row 2 on top and row 3 as the middle. Order 5
  // goes 0, 4, 1, 3 and ends with row 2.
  const int64_t pairs = (n - 1) / 2;
  for (int64_t k = 0; k < pairs; ++k) {
    if (!top(k) || !bottom(n - 1 - k)) return false;
  }
  return (n % 2 || top(pairs)) && middle();
}

// Each element type has its own way to round a reciprocal. Double complex pivots near overflow are
// divided into 1 instead of using the ready reciprocal.
template <class T> static T inverse(T pivot) {
  if constexpr (std::is_same_v<T, zelk_complex_double>) {
    const smith_pivot by(pivot);
    return by.is_near_overflow() ? by.apply({1, 0}) : by.reciprocal();
  } else if constexpr (is_complex<T>) {
    return quotient(T{1, 0}, pivot);
  } else {
    return 1 / pivot;
  }
}

// The right-hand sides take each step right after the matrix.
template <class T> static bool factor(const two_ended<T> &x, const right_sides<T> &b, int64_t *info) {
  const auto at = [](const T *p, int64_t i) { return load<T>(p + i); };
  const auto invert = [&](int64_t k) {
    const T pivot = at(x.d, k);
    // A zero or NaN pivot stops the elimination and stays in d as it is. info counts rows from one
    // and names the first failure in the order of the sweeps, so the last row can be reported
    // before row 1 is looked at.
    bool fails = is_zero(pivot);
    if constexpr (is_complex<T>)
      fails = fails || std::isnan(pivot.re) || std::isnan(pivot.im);
    else
      fails = fails || std::isnan(pivot);
    if (fails)
      *info = k + 1;
    else
      store(x.d + k, inverse(pivot));
    return !fails;
  };
  // Row k is taken off its neighbour: element l of dl and du lies between the two.
  const auto take_off = [&](int64_t k, int64_t neighbour, int64_t l) {
    // d[k] has to be inverted already, as it is used here as a factor. du stays unscaled, which is
    // why the two sweeps treat b differently.
    const T factor = times(at(x.d, k), at(x.dl, l));
    store(x.dl + l, factor);
    store(x.d + neighbour, minus_product(at(x.d, neighbour), factor, at(x.du, l)));
  };
  const auto top = [&](int64_t k) {
    if (!invert(k)) return false;
    take_off(k, k + 1, k);
    // Row k itself isn't scaled yet; finish does that once row k + 1 is solved.
    b.eliminate(k + 1, at(x.dl, k), k);
    return true;
  };
  const auto bottom = [&](int64_t k) {
    if (!invert(k)) return false;
    take_off(k, k - 1, k - 1);
    // Scaling comes first because du isn't divided by the pivot. The row then lacks only dl[k - 1]
    // times the row above, which finish subtracts.
    b.scale(k, at(x.d, k));
    b.eliminate(k - 1, at(x.du, k - 1), k);
    return true;
  };
  // The middle pivot comes last, after both neighbours have been taken off it.
  return from_both_ends(x.n, top, bottom, [&] { return invert(x.middle()); });
}

// What is left when both sweeps have met.
template <class T> static void finish(const two_ended<T> &x, const right_sides<T> &b) {
  const auto at = [](const T *p, int64_t i) { return load<T>(p + i); };
  const int64_t middle = x.middle();
  // The middle row depends on no other row by now. From it the solution spreads outwards, each row
  // using the neighbour nearer to the middle.
  b.scale(middle, at(x.d, middle));
  for (int64_t k = middle; k-- > 0;) b.eliminate_and_scale(k, at(x.du, k), k + 1, at(x.d, k));
  // These rows were scaled on the way in, so they need no factor of d.
  for (int64_t k = middle + 1; k < x.n; ++k) b.eliminate(k, at(x.dl, k - 1), k - 1);
}

template <class T> static void solve(const two_ended<T> &x, const right_sides<T> &b) {
  const auto at = [](const T *p, int64_t i) { return load<T>(p + i); };
  // Groups of four columns and more subtract the upper neighbour from the middle row of an even order first.
  const auto together = [&](const right_sides<T> &some) {
    // The same factors in another order: the top sweep runs whole, then one upward pass covers the
    // lower rows, the middle and the upper rows, since all three take the same step. The last loop
    // completes the rows below the middle.
    const int64_t middle = x.middle();
    for (int64_t k = 0; k < middle; ++k) some.eliminate(k + 1, at(x.dl, k), k);
    some.scale(x.n - 1, at(x.d, x.n - 1));
    for (int64_t k = x.n - 1; k-- > 0;) some.eliminate_and_scale(k, at(x.du, k), k + 1, at(x.d, k));
    for (int64_t k = middle + 1; k < x.n; ++k) some.eliminate(k, at(x.dl, k - 1), k - 1);
  };
  // Repeats what factor does to b, from stored factors and in the same order, so a lone column is
  // treated as in a combined call.
  const auto from_ends = [&](const right_sides<T> &some) {
    const auto top = [&](int64_t k) { return some.eliminate(k + 1, at(x.dl, k), k), true; };
    const auto bottom = [&](int64_t k) {
      some.scale(k, at(x.d, k));
      some.eliminate(k - 1, at(x.du, k - 1), k);
      return true;
    };
    from_both_ends(x.n, top, bottom, [&] { return finish(x, some), true; });
  };
  // Eleven columns go as eight and three: the eight use together, the three from_ends.
  for (int64_t j = 0; j < b.count; j += 8) {
    const right_sides<T> some = b.some(j, std::min<int64_t>(8, b.count - j));
    some.count > 3 ? together(some) : from_ends(some);
  }
}

// dl has what is above the diagonal, du the multipliers.
template <class T> static void solve_transposed(bool conjugates, const two_ended<T> &x, const right_sides<T> &b) {
  const auto at = [=](const T *p, int64_t i) { return conjugates ? conjugate(load<T>(p + i)) : load<T>(p + i); };
  const int64_t middle = x.middle();
  // The steps of the plain solve are transposed and reversed: multipliers carry the lower rows
  // towards the middle, one pass scales all rows downwards, and multipliers finish the rows above
  // the middle.
  for (int64_t k = x.n - 1; k > middle; --k) b.eliminate(k - 1, at(x.du, k - 1), k);
  b.scale(0, at(x.d, 0));
  for (int64_t k = 1; k < x.n; ++k) b.eliminate_and_scale(k, at(x.dl, k - 1), k - 1, at(x.d, k));
  for (int64_t k = middle; k-- > 0;) b.eliminate(k, at(x.du, k), k + 1);
}

template <class T> static void solve_with_factors ZELK_DTTRSB_ARGS(T) {
  *info = 0;
  if (*n < 1 || *nrhs < 1) return;
  // Clearing this bit turns lower case into upper case, so 'n' and 'N' are the same. Letters other
  // than N and T select the conjugated solve.
  const char letter = *trans & ~0x20;
  // The casts only fit the struct that factor writes through; both solves just load from dl and d.
  const two_ended<T> x{*n, const_cast<T *>(dl), const_cast<T *>(d), du};
  const right_sides<T> columns{b, *ldb, *nrhs};
  letter == 'N' ? solve(x, columns) : solve_transposed(letter != 'T', x, columns);
}

template <class T> static void factor_and_solve(const char *name, const int64_t *n, const int64_t *nrhs, T *dl, T *d,
                                                const T *du, T *b, const int64_t *ldb, int64_t *info) {
  *info = 0;
  const bool verbose = *zelk_serv_verbose_mode() == 1;
  const double start = verbose ? zelk_serv_dsecnd() : 0;
  if (*n > 0 && *nrhs != 0) {
    const two_ended<T> x{*n, dl, d, du};
    const bool single = *nrhs == 1;
    // A single column is eliminated along with the matrix and needs only finish. Otherwise factor
    // gets a count of 0 and leaves b alone, and solve runs on the finished factors. A failed pivot
    // skips either, with info set.
    if (factor(x, {b, *ldb, single}, info)) {
      if (single)
        finish(x, {b, *ldb, 1});
      else
        solve(x, {b, *ldb, *nrhs});
    }
  }
  // The line is printed after a failed factorization as well, and shows its info.
  if (verbose) {
    char line[300];
    std::snprintf(line, sizeof line, "%s(%lld,%lld,%p,%p,%p,%p,%lld,%lld)", name, (long long)*n, (long long)*nrhs,
                  (void *)dl, (void *)d, (const void *)du, (void *)b, (long long)*ldb, (long long)*info);
    zelk_serv_print_verbose_info(0, line, zelk_serv_dsecnd() - start);
  }
}

} // namespace zelk

// Factoring alone passes right-hand sides with a count of 0, so the null pointer is never read.
#define DEFINE(T, t, name)                                                                                             \
  void zelk_lapack_ps_avx2_##t##dttrfb ZELK_DTTRFB_ARGS(T) {                                                           \
    *info = 0;                                                                                                         \
    if (*n > 0) zelk::factor<T>({*n, dl, d, du}, {nullptr, 0, 0}, info);                                               \
  }                                                                                                                    \
  void zelk_lapack_ps_avx2_x##t##dttrsb ZELK_DTTRSB_ARGS(T) {                                                          \
    zelk::solve_with_factors(trans, n, nrhs, dl, d, du, b, ldb, info);                                                 \
  }                                                                                                                    \
  void zelk_lapack_ps_avx2_##t##dtsvb ZELK_DTSVB_ARGS(T) {                                                             \
    zelk::factor_and_solve(name, n, nrhs, dl, d, du, b, ldb, info);                                                    \
  }
DEFINE(float, s, "SDTSVB")
DEFINE(double, d, "DDTSVB")
DEFINE(zelk_complex_float, c, "CDTSVB")
DEFINE(zelk_complex_double, z, "ZDTSVB")
