// Tridiagonal solves: the solution times the matrix gives the right-hand sides again.
#include <gtest/gtest.h>

#include "core/zelk_core_settings.h"
#include "tests/lapack/wide.h"
#include "tests/support/elements.h"
#include "tests/support/guarded.h"
#include "tests/support/matrix.h"
#include "zelk_avx2/lapack_tridiagonal.h"

using namespace zelk;
using namespace zelk::test;

namespace {

// Solves tridiagonal systems and multiplies the solutions by the matrix again in long double. The
// tests fill a banded matrix in step with what they pass on: from the bands where the routine
// factors them itself, from multiplied-out factors where it expects finished ones. banded::error
// then gives the largest element of op(A)·x - b, which is held against a bound. Routines that may
// want scratch memory run with allocations refused as well, under the same bound.
template <class T> struct solvers;
// both does in one call what factor and solve do in two. general takes factors that were made with
// exchanges.
#define SOLVERS(T, t)                                                                                                  \
  template <> struct solvers<T> {                                                                                      \
    static constexpr auto factor = zelk_lapack_ps_avx2_##t##dttrfb;                                                    \
    static constexpr auto solve = zelk_lapack_ps_avx2_x##t##dttrsb;                                                    \
    static constexpr auto both = zelk_lapack_ps_avx2_##t##dtsvb;                                                       \
    static constexpr auto general = zelk_lapack_ps_avx2_##t##gtts2;                                                    \
  };
SOLVERS(float, s)
SOLVERS(double, d)
SOLVERS(zelk_complex_float, c)
SOLVERS(zelk_complex_double, z)

// A matrix by its bands, and its products in a wider type.
struct banded {
  int64_t n;
  // The matrix in full, zeros included, so error needn't know which bands are filled.
  std::vector<std::vector<wide>> rows;
  explicit banded(int64_t n) : n(n), rows(n, std::vector<wide>(n)) {}
  // An element of op(A). It knows capital letters, and whatever isn't N or T counts as C.
  wide at(int64_t i, int64_t j, char letter) const {
    return letter == 'N' ? rows[i][j] : letter == 'T' ? rows[j][i] : std::conj(rows[j][i]);
  }
  // The largest distance of op(A)·x from b.
  template <class T> double error(char letter, int64_t nrhs, const T *x, const std::vector<T> &b, int64_t ldb) const {
    long double most = 0;
    for (int64_t c = 0; c < nrhs; ++c) {
      for (int64_t i = 0; i < n; ++i) {
        // Starting from -b leaves the residual itself once the row is added up.
        wide sum = -wide_of(b[i + c * ldb]);
        for (int64_t j = 0; j < n; ++j) sum += at(i, j, letter) * wide_of(x[j + c * ldb]);
        if (!(std::abs(sum) <= most)) most = std::abs(sum);
      }
    }
    return most;
  }
};

template <class T> std::vector<T> with_offset(std::vector<T> x, double by) {
  for (T &value : x) value = sum_of(value, zelk::test::number<T>(by));
  return x;
}

} // namespace

TEST(tridiagonal, from_both_ends) {
  for_each_type([](auto type) {
    using T = decltype(type);
    for (const int64_t n : {1, 2, 3, 4, 5, 8, 9, 30}) {
      // The outer bands have n - 1 elements, so none for n = 1. The diagonal is shifted by 4:
      // these routines take no array of exchanges, so the pivots have to serve where they stand.
      const std::vector<T> dl = rough_numbers<T>(n - 1, 1), du = rough_numbers<T>(n - 1, 2),
                           d = with_offset(rough_numbers<T>(n, 3), 4);
      banded a(n);
      for (int64_t i = 0; i < n; ++i) {
        a.rows[i][i] = wide_of(d[i]);
        if (i + 1 < n) a.rows[i + 1][i] = wide_of(dl[i]), a.rows[i][i + 1] = wide_of(du[i]);
      }
      for (const int64_t nrhs : {0, 1, 2, 3, 4, 8, 9, 17}) {
        const int64_t ldb = n + 1;
        const std::vector<T> b = rough_numbers<T>(ldb * nrhs, nrhs);
        int64_t info = 5;
        guarded<T> l(dl), p(d), u(du), x(b);
        // l, p and u come back as factors, and the solves below go on with them.
        solvers<T>::both(&n, &nrhs, l, p, u, x, &ldb, &info);
        EXPECT_EQ(info, 0);
        EXPECT_LE(a.error<T>('N', nrhs, x, b, ldb), 60 * precision<T>()) << n << " " << nrhs;
        // The loop below needs factors, so they are made here.
        if (nrhs == 0) solvers<T>::factor(&n, l, p, u, &info); // nothing was done
        for (const char letter : {'n', 'T', 'C'}) {
          guarded<T> y(b);
          const bool exchanged = letter != 'n';
          info = 5;
          // Transposing a matrix trades its outer bands, so the caller passes the two the other
          // way round.
          solvers<T>::solve(&letter, &n, &nrhs, exchanged ? u : l, p, exchanged ? l : u, y, &ldb, &info);
          EXPECT_EQ(info, 0);
          // Clearing bit 0x20 makes N of n, as banded::at wants it, and leaves T and C alone.
          EXPECT_LE(a.error<T>(letter & ~0x20, nrhs, y, b, ldb), 60 * precision<T>()) << n << " " << nrhs << letter;
        }
      }
      // A zero at the end is met before the second row.
      std::vector<T> bad = d;
      bad[n - 1] = {};
      int64_t info = 0;
      solvers<T>::factor(&n, guarded<T>(dl), guarded<T>(bad), guarded<T>(du), &info);
      // Elimination starts at both ends, so the last pivot is tested early, and info, counted from
      // 1, names it. For one or two rows info isn't compared.
      if (n > 2) {
        EXPECT_EQ(info, n);
      }
    }
  });
  zelk_core_set_verbose(1);
  const int64_t n = 1, none = 0;
  int64_t info;
  double d = 2;
  // With no right-hand sides the null pointers have nothing to supply, but the call still has to
  // leave its line.
  zelk_lapack_ps_avx2_ddtsvb(&n, &none, nullptr, &d, nullptr, nullptr, &n, &info);
  zelk_core_set_verbose(0);
  // The name and the two sizes are 11 characters. What follows them isn't compared.
  EXPECT_EQ(std::string(zelk_core_last_verbose_line()).substr(0, 11), "DDTSVB(1,0,");
}

TEST(tridiagonal, with_exchanges) {
  for_each_type([](auto type) {
    using T = decltype(type);
    for (const int64_t n : {1, 2, 3, 4, 7, 20}) {
      for (const bool tiny : {false, true}) { // a pivot without reciprocal
        const std::vector<T> dl = rough_numbers<T>(n - 1, 1), du = rough_numbers<T>(n - 1, 2),
                             du2 = rough_numbers<T>(std::max<int64_t>(0, n - 2), 4);
        std::vector<T> d = with_offset(rough_numbers<T>(n, 3), 3);
        // For float this is 2^(-125 - 5) = 2^-130. Its reciprocal 2^130 is beyond float's 2^128,
        // so the routine has to divide by the pivot itself.
        const double least = std::ldexp(1.0, std::numeric_limits<real_of<T>>::min_exponent - 5);
        if (tiny) d[0] = zelk::test::number<T>(least);
        std::vector<int64_t> ipiv(n);
        // Counted from 1: i + 1 leaves row i in place, i + 2 exchanges it with the next. The
        // entries begin 1, 3, 3, 4, 6.
        for (int64_t i = 0; i < n; ++i) ipiv[i] = i + 1 + (i % 3 == 1);
        // The exchanges and the multipliers, applied to U backwards.
        banded a(n);
        // U comes first. It has a second band above the diagonal, which exchanges fill in.
        for (int64_t i = 0; i < n; ++i) {
          a.rows[i][i] = wide_of(d[i]);
          if (i + 1 < n) a.rows[i][i + 1] = wide_of(du[i]);
          if (i + 2 < n) a.rows[i][i + 2] = wide_of(du2[i]);
        }
        // Elimination ran from the first row down, so it is undone from row n - 2 up. In each step
        // the multiplier goes before the exchange, because the elimination exchanged first. For n
        // = 1 nothing happens.
        for (int64_t i = n - 1; i-- > 0;) {
          for (int64_t j = 0; j < n; ++j) a.rows[i + 1][j] += wide_of(dl[i]) * a.rows[i][j];
          if (ipiv[i] != i + 1) std::swap(a.rows[i], a.rows[i + 1]);
        }
        for (const int64_t nrhs : {0, 1, 3, 4, 9}) {
          for (const bool refused : {false, true}) {
            for (const int64_t itrans : {0, 1, 2}) {
              const int64_t ldb = n + 2;
              std::vector<T> b = rough_numbers<T>(ldb * nrhs, nrhs);
              // A right-hand side of ordinary size, divided by the tiny pivot, would overflow, so
              // b shrinks by the same factor.
              if (tiny) {
                for (T &x : b) x = product_of(x, zelk::test::number<T>(least));
              }
              guarded<T> x(b);
              // The result has to hold with and without scratch memory. The switch goes back right
              // after the call, so nothing later is refused.
              zelk_core_refuse_allocations(refused);
              solvers<T>::general(&itrans, &n, &nrhs, guarded<T>(dl), guarded<T>(d), guarded<T>(du), guarded<T>(du2),
                                  ipiv.data(), x, &ldb);
              zelk_core_refuse_allocations(0);
              // Real types have nothing to conjugate, so itrans 2 means the same as 1 for them.
              const char letter = itrans == 0 ? 'N' : itrans == 1 || !is_complex<T> ? 'T' : 'C';
              // Transposed, the tiny row's solution is as large as the matrix.
              const bool by_size = tiny && letter == 'N';
              // Here b is of the order of least, and x = 0 would pass a bound of 1000 epsilon.
              // Dividing by least makes the bound count again.
              EXPECT_LE(a.error<T>(letter, nrhs, x, b, ldb) / (by_size ? least : 1),
                        by_size ? 8 : 1000 * precision<T>())
                  << n << " " << nrhs << letter << refused << tiny;
            }
          }
        }
      }
    }
  });
}

template <class T> static void check_general(void(*solve) ZELK_GTSV_ARGS(T)) {
  for (const int64_t n : {1, 2, 3, 8, 25}) {
    for (const int64_t nrhs : {0, 1, 2, 4, 9}) {
      const std::vector<T> dl = with_offset(rough_numbers<T>(n - 1, 1), 1),
                           du = with_offset(rough_numbers<T>(n - 1, 2), -1), d = with_offset(rough_numbers<T>(n, 3), 1);
      banded a(n);
      for (int64_t i = 0; i < n; ++i) {
        a.rows[i][i] = d[i];
        if (i + 1 < n) a.rows[i + 1][i] = dl[i], a.rows[i][i + 1] = du[i];
      }
      const int64_t ldb = n + 1;
      const std::vector<T> b = rough_numbers<T>(ldb * nrhs, nrhs);
      guarded<T> x(b);
      int64_t info = 5;
      solve(&n, &nrhs, guarded<T>(dl), guarded<T>(d), guarded<T>(du), x, &ldb, &info);
      EXPECT_EQ(info, 0);
      EXPECT_LE(a.error<T>('N', nrhs, x, b, ldb), 3000 * precision<T>()) << n << " " << nrhs;
    }
  }
  const int64_t two = 2, one = 1;
  // The matrix {0 1; 0 1} has only zeros in its first column, so no exchange finds a pivot and
  // info is 1.
  T dl[] = {0}, d[] = {0, 1}, du[] = {1}, b[] = {1, 1};
  int64_t info = 0;
  solve(&two, &one, dl, d, du, b, &two, &info);
  EXPECT_EQ(info, 1);
}
TEST(tridiagonal, factored_and_solved) {
  check_general<float>(zelk_lapack_ps_avx2_sgtsv_small);
  check_general<double>(zelk_lapack_ps_avx2_dgtsv_small);
}

TEST(tridiagonal, positive_definite) {
  for_each_type([](auto type) {
    using T = decltype(type);
    using R = real_of<T>;
    for (const int64_t n : {1, 2, 5, 65, 66, 140}) {
      const std::vector<T> e = rough_numbers<T>(n - 1, 1);
      const std::vector<R> d = with_offset(rough_numbers<R>(n, 2), 2);
      for (const int64_t iuplo : {0, 1}) {
        // The real routines take no iuplo, so a second round would repeat the first.
        if (iuplo == 1 && !is_complex<T>) continue;
        banded a(n);
        for (int64_t i = 0; i < n; ++i) {
          // L's element left of the diagonal. With iuplo 1, e lies above the diagonal of U and the
          // matrix is U'·D·U, so the conjugate takes this part.
          const wide l = i == 0 ? 0 : iuplo == 1 ? std::conj(wide_of(e[i - 1])) : wide_of(e[i - 1]);
          // L·D·L' multiplied out: with d = {2, 3} and l = 0.5 the rows are {2, 1} and {1, 3 +
          // 0.25 · 2 = 3.5}.
          a.rows[i][i] = wide(d[i]) + (i ? l * std::conj(l) * wide(d[i - 1]) : wide());
          if (i) a.rows[i][i - 1] = l * wide(d[i - 1]), a.rows[i - 1][i] = std::conj(l) * wide(d[i - 1]);
        }
        for (const int64_t nrhs : {0, 1, 2, 4, 7}) {
          for (const bool refused : {false, true}) {
            const int64_t ldb = n;
            const std::vector<T> b = rough_numbers<T>(ldb * nrhs, nrhs);
            guarded<T> x(b);
            zelk_core_refuse_allocations(refused);
            if constexpr (std::is_same_v<T, float>) zelk_lapack_ps_avx2_sptts2(&n, &nrhs, d.data(), e.data(), x, &ldb);
            if constexpr (std::is_same_v<T, double>) zelk_lapack_ps_avx2_dptts2(&n, &nrhs, d.data(), e.data(), x, &ldb);
            if constexpr (std::is_same_v<T, zelk_complex_float>)
              zelk_lapack_ps_avx2_cptts2(&iuplo, &n, &nrhs, d.data(), e.data(), x, &ldb);
            if constexpr (std::is_same_v<T, zelk_complex_double>)
              zelk_lapack_ps_avx2_zptts2(&iuplo, &n, &nrhs, d.data(), e.data(), x, &ldb);
            zelk_core_refuse_allocations(0);
            EXPECT_LE(a.error<T>('N', nrhs, x, b, ldb), 2000 * precision<T>()) << n << " " << nrhs << refused << iuplo;
          }
        }
      }
    }
  });
}
