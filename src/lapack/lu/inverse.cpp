// Inverses from the factors: the inverse of U in place, then X·L = inv(U) column by column from the last, then the
// exchanges, in columns.
#include "lapack/lu/sides.h"
#include "rounding/quotients.h"
#include "zelk_avx2/lapack_lu.h"

namespace zelk {

// With exchanges nothing is fused; without them real types fuse.
template <class T, bool exchanged> static void eliminate_one(int64_t rows, const elimination<T> &e, T *column) {
  // Both settings go together: `way` picks how complex parts are subtracted, and the second
  // template argument is true wherever every product is rounded. multiply_upper derives the same
  // pair, so that a column gets the same roundings in a group as alone.
  constexpr leaving way = exchanged ? leaving::negated : leaving::by_parts;
  eliminate<T, exchanged || is_complex<T>, way>(rows, 1, e, column, 0);
}

// The reciprocal of a diagonal element of U. Only complex types without exchanges take Smith's
// method, which matches the division that the factorization without exchanges uses.
template <class T, bool exchanged> static T inverse_pivot(T d) {
  if constexpr (exchanged || !is_complex<T>)
    return divided_reciprocal(d);
  else
    return smith_factor<T>(d).reciprocal();
}

// Columns go in groups, up to an order that their copies on the stack have room for.
constexpr int64_t group = 8, longest = 512;

// Takes the first n steps for `cols` columns behind them, whose upper parts lie in the lanes.
template <class T, bool exchanged> static void multiply_upper(int64_t n, int64_t cols, T *a, int64_t lda) {
  // The first n columns already hold their part of inv(U), and the result is inv(U)·columns, in
  // place. The sign and the pivot of each new column are still missing: invert_upper supplies them
  // with its last scaling. n is a multiple of 8 and at most `longest`, so the steps of `high` rows
  // leave no rest and x has room.
  constexpr leaving way = exchanged ? leaving::negated : leaving::by_parts;
  constexpr bool rounded = exchanged || is_complex<T>;
  constexpr int high = is_complex<T> ? 4 : 8;
  constexpr int64_t count = lanes<reg<real_of<T>>>;
  for (int64_t c = 0; c < cols; c += count) {
    const int64_t some = std::min(cols - c, count);
    T *columns = a + (n + c) * lda;
    lu::row<T> x[longest];
    load_columns(n, some, columns, lda, x);
    // Goes from the top down, because row i of the product needs only the old rows from i on.
    // Those below are still untouched in x, so one copy is enough.
    for (int64_t i = 0; i < n; i += high) {
      lu::row<T> own[high];
#pragma GCC unroll 8
      for (int s = 0; s < high; ++s) {
        const T *column = a + i + (i + s) * lda;
        // minus_product can only subtract, so the negated factor makes it add.
        const lu::row<T> u = x[i + s], factor = negated(u);
#pragma GCC unroll 8
        for (int r = 0; r < s; ++r) own[r] = lu::minus_product<rounded, way>(own[r], load<T>(column + r), factor);
        own[s] = lu::product(u, load<T>(column + s));
      }
      // Columns behind the tile follow in ascending order. Their rows of x are still the old ones.
      for (int64_t k = i + high; k < n; ++k) {
        const T *column = a + i + k * lda;
        const lu::row<T> factor = negated(x[k]);
#pragma GCC unroll 8
        for (int r = 0; r < high; ++r) own[r] = lu::minus_product<rounded, way>(own[r], load<T>(column + r), factor);
      }
#pragma GCC unroll 8
      for (int r = 0; r < high; ++r) x[i + r] = own[r];
    }
    store_columns(n, some, columns, lda, x);
  }
}

template <class T, bool exchanged> static void invert_upper(int64_t n, T *a, int64_t lda) {
  for (int64_t j = 0; j < n; ++j) {
    // Up to column 519 a group starts at a multiple of 8, and the rows above it are handled by
    // multiply_upper in one go. From column 520 on `from` is 0: each column then goes through all
    // earlier ones alone, since x in multiply_upper holds only 512 rows.
    const int64_t first = j / group * group, from = first <= longest ? first : 0;
    if (j == from && j > 0) multiply_upper<T, exchanged>(j, std::min(group, n - j), a, lda);
    T *x = a + j * lda;
    // Column j becomes -inv(U)·u / d, with inv(U) that of the columns before it. For U = [2 3; 0
    // 4] column 0 gives 0.5; column 1 takes 3·0.5 = 1.5 and then 1.5·(-0.25) = -0.375.
    const T inverse = inverse_pivot<T, exchanged>(load<T>(x + j)), negative = negated(inverse);
    store(x + j, inverse);
    // Element k is read before it is replaced by its product with the diagonal, and it reaches
    // only the rows above it. Ascending k therefore still finds the old value in each x[k].
    for (int64_t k = from; k < j; ++k) {
      const T u = load<T>(x + k), factor = negated(u);
      eliminate_one<T, exchanged>(k, {1, a + k * lda, 0, &factor, 0, 0}, x);
      store(x + k, rounded_product(u, load<T>(a + k + k * lda)));
    }
    each_register<T>(0, j, [=]<class V>(V, int64_t k) { store(x + k, rounded_product<T>(load<V>(x + k), negative)); });
  }
}

// Small real matrices without exchanges add up an element's products before they meet its old value.
template <class T> static void multiply_small(int64_t n, T *a, int64_t lda) {
  // n is at most 6, which is what l has room for. Column j of L is copied first, because its place
  // takes the result while later rows still need the multipliers.
  const auto at = [&](int64_t i, int64_t j) -> unaligned<T> & { return anywhere(a)[i + j * lda]; };
  for (int64_t j = n - 2; j >= 0; --j) {
    T l[6];
    for (int64_t k = j + 1; k < n; ++k) l[k] = at(k, j);
    for (int64_t i = 0; i < n; ++i) {
      T sum = at(i, j + 1) * l[j + 1];
      for (int64_t k = j + 2; k < n; ++k) sum = fma<T>(at(i, k), l[k], sum);
      // Below the diagonal inv(U) is zero and the storage still holds L, so the old value must not
      // enter.
      if (i > j)
        at(i, j) = -sum;
      else
        at(i, j) = j == n - 2 ? fma<T>(-at(i, j + 1), l[j + 1], at(i, j)) : at(i, j) - sum;
    }
  }
}

// X·L = inv(U), the last columns first. A group goes through a strip of rows while it is in the cache.
template <class T, bool exchanged> static void multiply_lower(int64_t n, T *a, int64_t lda, T *work) {
  // A strip is 256 bytes of each column: 64 rows of float, 32 of double or single complex, 16 of
  // double complex.
  constexpr int64_t strip = 8 * 32 / sizeof(T);
  T kept[group * longest];
  const bool fits = n <= longest;
  // Beyond 512 rows a group shrinks to one column, whose multipliers fit into n elements of
  // `work`. They start at index 1 or later, so the size that invert stored in work[0] survives.
  T *multipliers = fits ? kept : work;
  for (int64_t end = n - 1, first; end > 0; end = first) {
    // For n = 20 the groups are columns 11 to 18, 3 to 10 and 0 to 2. Column 19 is complete from
    // the start, as L has a unit diagonal.
    first = std::max<int64_t>(end - (fits ? group : 1), 0);
    const auto multiplier = [=](int64_t k, int64_t j) { return multipliers + k + (j - first) * n; };
    for (int64_t j = first; j < end; ++j) {
      for (int64_t k = j + 1; k < n; ++k) {
        store(multiplier(k, j), load<T>(a + k + j * lda));
        // The place of L now belongs to X, which starts as inv(U) and so as zero below the
        // diagonal.
        store(a + k + j * lda, T{});
      }
    }
    for (int64_t i = 0; i < n; i += strip) {
      // Column j needs all columns behind it finished, within the strip at least; hence the
      // descending order. Rows do not depend on each other, which is why strips are possible.
      for (int64_t j = end - 1; j >= first; --j) {
        T *x = a + i + j * lda;
        eliminate_one<T, exchanged>(std::min(strip, n - i), {n - j - 1, x + lda, lda, multiplier(j + 1, j), 1, 0}, x);
      }
    }
  }
}

template <class T, bool exchanged>
static void invert(int64_t n, T *a, int64_t lda, const int64_t *ipiv, T *work, int64_t lwork, int64_t *info) {
  // Comes before the return below, so that a call with lwork = -1 learns the size.
  store(work, number<T>(real_of<T>(std::max<int64_t>(1, n))));
  if (lwork == -1 || n == 0) return;
  *info = 0;
  // Every pivot is checked before anything is written: a singular U leaves the matrix as it was,
  // with the one-based index of the first zero in `info`.
  for (int64_t j = 0; j < n; ++j) {
    if (!is_zero(load<T>(a + j * (lda + 1)))) continue;
    *info = j + 1;
    return;
  }
  if (n < 1) return;

  invert_upper<T, exchanged>(n, a, lda);
  if constexpr (!exchanged && !is_complex<T>) {
    if (n <= 6) return multiply_small(n, a, lda);
  }
  multiply_lower<T, exchanged>(n, a, lda, work);
  if constexpr (exchanged) {
    // The row exchanges of the factorization come back as column exchanges, last one first. Step n
    // - 1 had only itself to choose from, so it is left out. `ipiv` counts from one.
    for (int64_t j = n - 2; j >= 0; --j) {
      const int64_t other = load<int64_t>(ipiv + j) - 1;
      if (other == j) continue;
      T *x = a + j * lda, *y = a + other * lda;
      each_register<T>(0, n, [=]<class V>(V, int64_t i) {
        const V kept = load<V>(x + i);
        store(x + i, load<V>(y + i));
        store(y + i, kept);
      });
    }
  }
}

} // namespace zelk

// Without exchanges `ipiv` is null; invert reads it only when `exchanged` is set.
#define DEFINE(T, t)                                                                                                   \
  void zelk_lapack_ps_avx2_##t##getri_small ZELK_GETRI_ARGS(T) {                                                       \
    zelk::invert<T, true>(*n, a, *lda, ipiv, work, *lwork, info);                                                      \
  }                                                                                                                    \
  void zelk_lapack_ps_avx2_##t##getrinp_small ZELK_GETRINP_ARGS(T) {                                                   \
    zelk::invert<T, false>(*n, a, *lda, nullptr, work, *lwork, info);                                                  \
  }
DEFINE(float, s)
DEFINE(double, d)
DEFINE(zelk_complex_float, c)
DEFINE(zelk_complex_double, z)
