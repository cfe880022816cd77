// Rank-1 and rank-2 updates of a general matrix, or of the stored triangle of a symmetric or Hermitian one.
//
// Every element gets one fused operation for each real term, two for each complex one, x before y. So columns may be
// taken together as they come.
#include "blas/level2/columns.h"
#include "blas/level2/staging.h"
#include "zelk_avx2/level2.h"

namespace zelk {

// What a column multiplies a vector by. For complex elements the imaginary part meets the vector with its parts
// exchanged: `to_re` goes to the real part, `to_im` to the imaginary one.
template <class T> struct coefficient {
  // For a factor t these are t.re, -t.im and t.im; with real elements only `re` counts. With t = 3
  // + 4i and x = 1 + 2i they are 3, -4 and 4: the real part gets 1 * 3 + 2 * -4 = -5, the
  // imaginary one 2 * 3 + 1 * 4 = 10.
  real_of<T> re, to_re, to_im;

  ZELK_INLINE T add(T a, T x) const {
    if constexpr (is_complex<T>)
      return {fma(x.im, to_re, fma(x.re, re, a.re)), fma(x.re, to_im, fma(x.im, re, a.im))};
    else
      return fma(x, re, a);
  }
  // The steps of add() in the same order, for a whole register: first `re` with each part, then
  // the exchanged parts. Both forms must keep this order to round alike.
  template <class V> ZELK_INLINE V add_all(V a, V x) const {
    a = fma(x, broadcast<V>(re), a);
    if constexpr (is_complex<T>) a = fma(swap_pairs(x), broadcast_pair<V>(to_re, to_im), a);
    return a;
  }
  // `to_re` needs no test, being `to_im` with the other sign wherever a coefficient is made. A -0
  // counts as zero too, a NaN doesn't.
  bool is_zero() const { return re == 0 && to_im == 0; }
};

// Negative imaginary parts are 0 - v in Hermitian updates, so that no zero becomes -0.
template <class T> static coefficient<T> hermitian_coefficient(T t) {
  if constexpr (is_complex<T>)
    return {t.re, 0 - t.im, t.im};
  else
    return {t, 0, 0};
}

// Updates `size` columns that share the loads of the vectors: rows begin to end - 1 in whole registers, the others of
// column k in `edges` more from row edge[k] on. These may overlap the rest: they are computed before anything is
// stored.
template <class V, int edges = 1, class T, int terms, int size>
static ZELK_INLINE void update_group(const columns<T> &a, const T *const (&vectors)[terms],
                                     const coefficient<T> (&by)[size][terms], int64_t begin, int64_t end,
                                     const int64_t (&edge)[size]) {
  constexpr int64_t rows = lanes<V> / parts<T>;
  T *column[size];
  coefficient<T> own[size][terms]; // `by` would be read again after every store
  const auto load_vectors = [&](int64_t i, V(&v)[terms]) __attribute__((always_inline)) {
#pragma GCC unroll 2
    for (int t = 0; t < terms; ++t) {
      v[t] = load<V>(vectors[t] + i);
      asm("" : "+x"(v[t])); // or every use would load it again
    }
  };
  const auto updated = [&](int k, int64_t i, const V(&v)[terms]) __attribute__((always_inline)) {
    V sum = load<V>(column[k] + i);
#pragma GCC unroll 2
    for (int t = 0; t < terms; ++t) sum = own[k][t].add_all(sum, v[t]);
    return sum;
  };
  // `last` keeps the results for the edges until the end. A row that is in an edge and in the
  // whole registers is computed twice from its old value, not updated twice. Ten floats in
  // registers of eight: the loop does rows 0 to 7, the edge rows 2 to 9, and rows 2 to 7 get the
  // same value both times.
  V v[terms], last[size][edges];
#pragma GCC unroll 4
  for (int k = 0; k < size; ++k) {
    column[k] = a[k];
#pragma GCC unroll 2
    for (int t = 0; t < terms; ++t) own[k][t] = by[k][t];
#pragma GCC unroll 2
    for (int e = 0; e < edges; ++e) {
      load_vectors(edge[k] + e * rows, v);
      last[k][e] = updated(k, edge[k] + e * rows, v);
    }
  }
  // Each step updates one register in every column and fetches as many bytes in all from `next`,
  // which thus runs down its single column `size` times as fast.
  const auto update_rows = [&](int64_t from, int64_t to, const char *next) __attribute__((always_inline)) {
    for (int64_t i = from; i < to; i += rows) {
      if (next) {
#pragma GCC unroll 4
        for (int line = 0; line < size * int(sizeof(V)); line += 64) _mm_prefetch(next + line, _MM_HINT_T0);
        next += size * sizeof(V);
      }
      load_vectors(i, v);
#pragma GCC unroll 4
      for (int k = 0; k < size; ++k) store(column[k] + i, updated(k, i, v));
    }
  };
  // Four columns of doubles get here with more than 512 rows in whole registers.
  if (size > 1 && (end - begin) * size * sizeof(T) > 16384) {
    // Meanwhile the next columns come closer, one after the other: memory serves one run of addresses far faster than
    // several at once.
    const int64_t share = (end - begin) / size / rows * rows;
    // Part k updates its share of the rows in all columns while column k + size is fetched. With
    // 4096 rows of floats in four columns a share is 1024 rows: 128 steps of 32-byte registers,
    // each fetching 128 bytes, make 16384 bytes, one whole column. The last part also takes the
    // rows that rounding left over. Behind the last group the address may lie past the matrix,
    // where a prefetch doesn't fault.
    for (int k = 0; k < size; ++k)
      update_rows(begin + k * share, k + 1 < size ? begin + (k + 1) * share : end,
                  reinterpret_cast<const char *>(a[k + size] + begin));
  } else {
    update_rows(begin, end, nullptr);
  }
#pragma GCC unroll 4
  // Not before the loop is through: it would load these rows again and add their terms a second
  // time.
  for (int k = 0; k < size; ++k) {
#pragma GCC unroll 2
    for (int e = 0; e < edges; ++e) store(column[k] + edge[k] + e * rows, last[k][e]);
  }
}

// Any rows of one column.
template <class V, class T, int terms> static void update_column(T *column, int64_t begin, int64_t end,
                                                                 const T *const (&vectors)[terms],
                                                                 const coefficient<T> (&by)[1][terms]) {
  // Registers never reach outside rows begin to end - 1. In a packed triangle the elements of
  // other columns lie there.
  constexpr int64_t rows = lanes<V> / parts<T>;
  if (begin == end) return;
  // The - 1 always leaves the last rows to the edge, so that an even count isn't computed twice:
  // 16 floats take one register of eight in the loop and rows 8 to 15 at the edge. Shorter ranges
  // go on to registers of half the size: 5 floats become rows 0 to 3 and 1 to 4 in registers of
  // four. Where a register holds one element, any range fits, and the recursion ends.
  if (end - begin >= rows)
    update_group<V>(columns<T>{column, 0, 0}, vectors, by, begin, begin + (end - begin - 1) / rows * rows,
                    {end - rows});
  else if constexpr (rows > 1)
    update_column<decltype(low_half(V{}))>(column, begin, end, vectors, by);
}

// ---- general matrices ----

template <bool conjugates, class T> static void update_general(int64_t m, int64_t n, T alpha, vector_view<const T> x,
                                                               vector_view<const T> y, const columns<T> &a) {
  using V = reg<real_of<T>>;
  constexpr int64_t whole = lanes<V> / parts<T>;
  // Each contiguous part of x meets all columns before the next part is taken; `part` points to
  // the element for row i, and rows count from there.
  by_contiguous_parts(m, x, [&](int64_t i, int64_t rows, const T *part) {
    const T *const vectors[1] = {part};
    in_groups<4, 1>(0, n, [&]<int size>(std::integral_constant<int, size>, int64_t j) {
      coefficient<T> by[size][1];
      int64_t edge[size];
      bool used[size], together = rows >= whole;
#pragma GCC unroll 4
      for (int k = 0; k < size; ++k) {
        const T own = y[j + k], t = crossed(conjugates ? conjugate(own) : own, alpha);
        // Plain negation, unlike the Hermitian coefficients: a t.im of 0 makes `to_re` -0.
        if constexpr (is_complex<T>)
          by[k][0] = {t.re, -t.im, t.im};
        else
          by[k][0] = {t, 0, 0};
        // The test is on y's element, not on t. A column whose product underflows to 0 is still
        // updated, while one with a zero in y isn't touched, so that an infinity or NaN in x
        // doesn't get into it.
        used[k] = !is_zero(own);
        together &= used[k];
        // Negative where the part is shorter than a register, but then `together` is false and
        // this isn't used.
        edge[k] = rows - whole;
      }
      const columns<T> group = a.from(i, j);
      if (together) {
        update_group<V>(group, vectors, by, 0, (rows - 1) / whole * whole, edge);
        return;
      }
      // A single zero among the four elements of y sends the whole group here, where the other
      // columns are updated one by one. So does a part shorter than a register.
      for (int k = 0; k < size; ++k)
        if (used[k]) update_column<V>(group[k], 0, rows, vectors, {{by[k][0]}});
    });
  });
}

// ---- triangles ----

// How column j of a triangle is multiplied: by alpha * conj(x[j]), alpha being real.
template <class T> struct rank_1 {
  static constexpr int terms = 1;
  real_of<T> alpha;

  bool skips(const T (&v)[1]) const { return is_zero(v[0]); }
  // With alpha = 2 and v[0] = 2 + 3i this gives 4, 6 and -6, which stands for the factor 4 - 6i.
  // The conjugation is all in the signs of `to_re` and `to_im`.
  void multiply(const T (&v)[1], coefficient<T> (&by)[1]) const {
    if constexpr (is_complex<T>) {
      const auto im = v[0].im * alpha;
      by[0] = {v[0].re * alpha, im, 0 - im};
    } else {
      by[0] = {v[0] * alpha, 0, 0};
    }
  }
};
// x by alpha * conj(y[j]), and y by conj(alpha * x[j]).
template <class T> struct rank_2 {
  static constexpr int terms = 2;
  T alpha;

  // With only one of the two at zero the column is still updated, and multiply() makes both
  // coefficients.
  bool skips(const T (&v)[2]) const { return is_zero(v[0]) && is_zero(v[1]); }
  // v holds x[j] and y[j]. With x[j] = 1 + i, y[j] = 2 and alpha = i, x is multiplied by 2i and y
  // by -1 - i. The diagonal element then gets (-2 + 2i) + (-2 - 2i) = -4, a real number, as it
  // must be in a Hermitian matrix.
  void multiply(const T (&v)[2], coefficient<T> (&by)[2]) const {
    T of_y = rounded_product(v[0], alpha);
    if constexpr (is_complex<T>) of_y.im = 0 - of_y.im;
    by[0] = hermitian_coefficient<T>(rounded_product(conjugate(v[1]), alpha));
    by[1] = hermitian_coefficient<T>(of_y);
  }
};

// The updates in registers write both parts of the diagonal element, from whatever was stored
// there. A Hermitian matrix has a real diagonal, so the imaginary part is set afterwards. Real
// elements have nothing to clear.
template <class T> static void clear_imaginary_part(T *diagonal) {
  if constexpr (is_complex<T>) anywhere(reinterpret_cast<real_of<T> *>(diagonal))[1] = 0;
}

// The columns offset to offset + n - 1 of a triangle of order m.
template <class T, class Rank> static void update_triangle(bool upper, int64_t m, int64_t n, int64_t offset,
                                                           const Rank &rank, const T *const (&vectors)[Rank::terms],
                                                           const columns<T> &a) {
  using V = reg<real_of<T>>;
  constexpr int terms = Rank::terms;
  constexpr int64_t rows = lanes<V> / parts<T>;
  // Returns whether the columns could be taken together.
  const auto update = [&]<int size>(std::integral_constant<int, size>, int64_t j) {
    // The rows that all have, but for the triangle on the diagonal: that and what is beside whole registers must fit
    // into the registers at the edge.
    constexpr int edges = size > rows ? size / rows : 1;
    const int64_t common = upper ? j : m - j - size, whole = common / rows * rows;
    // Floats in registers of eight, upper, j = 12: `whole` is 8, and the edge of column 15 takes
    // rows 8 to 15, so nothing is left out. With j = 6 `whole` is 0, and the edge of column 9
    // would begin at row 2 and miss two rows. The second test keeps the edges inside the matrix:
    // above row 0 or below row m - 1 there is nothing to load.
    if (size > 1 && (common % size != 0 || common + 1 < edges * rows)) return false;
    coefficient<T> by[size][terms];
    int64_t edge[size];
#pragma GCC unroll 4
    for (int k = 0; k < size; ++k) {
      T v[terms];
#pragma GCC unroll 2
      for (int t = 0; t < terms; ++t) v[t] = anywhere(vectors[t])[j + k];
      // Nothing has been stored yet, so a group can still be refused, and its columns come again.
      // A column alone counts as done.
      if (rank.skips(v)) return size == 1;
      rank.multiply(v, by[k]);
      // In the upper triangle the edge ends on the diagonal, in the lower one it begins there. The
      // other triangle is neither read nor written.
      edge[k] = upper ? j + k + 1 - edges * rows : j + k;
    }
    if constexpr (size > 1)
      update_group<V, edges>(a.from(0, j), vectors, by, upper ? 0 : m - whole, upper ? whole : m, edge);
    else
      update_column<V>(a[j], upper ? 0 : j, upper ? j + 1 : m, vectors, by);
    return true;
  };
  constexpr int most = is_complex<T> && terms == 2 ? 2 : 4;
  // After a refusal one column goes alone, then a group is tried again from the next. With floats
  // in the upper triangle, columns 6 and 7 go alone, and 8 to 11 together.
  for (int64_t j = offset, end = offset + n; j < end;) {
    int64_t next = j + most;
    if (next > end || !update(std::integral_constant<int, most>{}, j)) {
      next = j + 1;
      update(std::integral_constant<int, 1>{}, j);
    }
    // Also for columns that were skipped. This loop is what moves j on.
    for (; j < next; ++j) clear_imaginary_part(a[j] + j);
  }
}

// Without memory for copies, element by element. Here a coefficient that comes out as 0 drops its term, and Hermitian
// rank-1 updates round otherwise: `late_rest` is the form that full double storage takes for the rows behind the last
// whole group of four.
template <class T, class Rank> static void update_strided(bool upper, int64_t n, const Rank &rank,
                                                          const vector_view<const T> (&vectors)[Rank::terms],
                                                          const columns<T> &a, bool late_rest) {
  for (int64_t j = 0; j < n; ++j) {
    T v[Rank::terms];
    coefficient<T> by[Rank::terms];
    for (int t = 0; t < Rank::terms; ++t) v[t] = vectors[t][j];
    auto *const column = anywhere(a[j]);
    if (!rank.skips(v)) {
      rank.multiply(v, by);
      const int64_t begin = upper ? 0 : j, end = upper ? j + 1 : n;
      // Upper, j = 6: the last group begins at row 4, so `rest` is 4. Lower, n = 10 and j = 2: of
      // the 7 rows below the diagonal 3 are left over, so `rest` is 7.
      const int64_t rest = end - (upper ? j % 4 + 1 : (n - j - 1) % 4);
      for (int64_t i = begin; i < end; ++i) {
        T element = column[i];
        for (int t = 0; t < Rank::terms; ++t) {
          const T x = vectors[t][i];
          if (by[t].is_zero()) continue;
          if constexpr (is_complex<T> && Rank::terms == 1) {
            // Back to the plain factor alpha * conj(x[j]), as `to_re` is its imaginary part with
            // the other sign.
            const T factor{by[0].re, -by[0].to_re};
            // Only the real part is computed on the diagonal. With x = 2 + 3i and alpha = 2 the
            // factor is 4 - 6i, and the element gets 8 + 18 = 26.
            if (i == j)
              element.re = fma(factor.re, x.re, -(x.im * factor.im)) + element.re;
            else if (late_rest && i >= rest)
              element = add_half_whole(element, x, factor);
            else
              element = plain_step::add<T, false>(element, factor, x);
          } else {
            element = by[t].add(element, x);
          }
        }
        column[i] = element;
      }
    }
    // Outside the test, so that a skipped column gets a real diagonal too.
    clear_imaginary_part(a[j] + j);
  }
}

template <class T, class Rank> static void update_triangle(bool upper, int64_t n, const Rank &rank,
                                                           const vector_view<const T> (&vectors)[Rank::terms],
                                                           const columns<T> &a) {
  // With alpha = 0 nothing is written, not even the imaginary parts on the diagonal. The kernels
  // call the other overload directly and don't pass this test.
  if (n < 1 || is_zero(rank.alpha)) return;
  if constexpr (Rank::terms == 1) {
    contiguous_room<const T> x(n, vectors[0]);
    if (x.data) {
      x.fill(n, vectors[0]);
      update_triangle<T>(upper, n, n, 0, rank, {x.data}, a);
      return;
    }
  } else {
    contiguous_room<const T> x(n, vectors[0]), y(n, vectors[1]);
    // Both copies or none: if one of them has no room, both vectors are read in place by
    // update_strided.
    if (x.data && y.data) {
      x.fill(n, vectors[0]);
      y.fill(n, vectors[1]);
      update_triangle<T>(upper, n, n, 0, rank, {x.data, y.data}, a);
      return;
    }
  }
  update_strided<T>(upper, n, rank, vectors, a, std::is_same_v<T, zelk_complex_double> && a.growth == 0);
}

// The upper triangle needs no order, since its column j begins behind j * (j + 1) / 2 elements
// whatever n is. In the lower one the columns get shorter from n on: for n = 3 the diagonal is at
// ap[0], ap[3] and ap[5].
template <class T> static columns<T> whole_triangle(bool upper, T *ap, int64_t n) {
  return packed_columns(upper, ap, upper ? 0 : n);
}

} // namespace zelk

using namespace zelk;

// The early return comes before the vectors and the matrix are looked at, and leaves the matrix as
// it is. x has m elements, one for each row, and y has n, one for each column.
#define GER(name, T, conjugates)                                                                                       \
  void name ZELK_GER_ARGS(T) {                                                                                         \
    const T by = *anywhere(alpha);                                                                                     \
    if (*m < 1 || *n < 1 || is_zero(by)) return;                                                                       \
    update_general<conjugates, T>(*m, *n, by, vector_of(*m, x, *incx), vector_of(*n, y, *incy),                        \
                                  full_columns(a, *lda));                                                              \
  }
// The last argument conjugates y. It makes the difference between the two complex forms and is
// false for real elements, which have nothing to conjugate.
GER(zelk_blas_avx2_xsger, float, false)
GER(zelk_blas_avx2_xdger, double, false)
GER(zelk_blas_avx2_xcgeru, zelk_complex_float, false)
GER(zelk_blas_avx2_xzgeru, zelk_complex_double, false)
GER(zelk_blas_avx2_xcgerc, zelk_complex_float, true)
GER(zelk_blas_avx2_xzgerc, zelk_complex_double, true)

#define SYR(full, packed, R, T)                                                                                        \
  void full ZELK_SYR_ARGS(R, T) {                                                                                      \
    update_triangle<T>(is_letter(*uplo, 'U'), *n, rank_1<T>{*anywhere(alpha)}, {vector_of(*n, x, *incx)},              \
                       full_columns(a, *lda));                                                                         \
  }                                                                                                                    \
  void packed ZELK_SPR_ARGS(R, T) {                                                                                    \
    const bool upper = is_letter(*uplo, 'U');                                                                          \
    update_triangle<T>(upper, *n, rank_1<T>{*anywhere(alpha)}, {vector_of(*n, x, *incx)},                              \
                       whole_triangle(upper, ap, *n));                                                                 \
  }                                                                                                                    \
  void full##_kernel ZELK_SYR_KERNEL_ARGS(R, T) {                                                                      \
    update_triangle<T>(is_letter(*uplo, 'U'), *m, *n, *offset, rank_1<T>{*anywhere(alpha)}, {x},                       \
                       full_columns(a, *lda));                                                                         \
  }                                                                                                                    \
  void packed##_kernel ZELK_SPR_KERNEL_ARGS(R, T) {                                                                    \
    const bool upper = is_letter(*uplo, 'U');                                                                          \
    update_triangle<T>(upper, *m, *n, *offset, rank_1<T>{*anywhere(alpha)}, {x}, whole_triangle(upper, ap, *m));       \
  }
SYR(zelk_blas_avx2_xssyr, zelk_blas_avx2_xsspr, float, float)
SYR(zelk_blas_avx2_xdsyr, zelk_blas_avx2_xdspr, double, double)
SYR(zelk_blas_avx2_xcher, zelk_blas_avx2_xchpr, float, zelk_complex_float)
SYR(zelk_blas_avx2_xzher, zelk_blas_avx2_xzhpr, double, zelk_complex_double)

#define SYR2(full, packed, T)                                                                                          \
  void full ZELK_SYR2_ARGS(T) {                                                                                        \
    update_triangle<T>(is_letter(*uplo, 'U'), *n, rank_2<T>{*anywhere(alpha)},                                         \
                       {vector_of(*n, x, *incx), vector_of(*n, y, *incy)}, full_columns(a, *lda));                     \
  }                                                                                                                    \
  void packed ZELK_SPR2_ARGS(T) {                                                                                      \
    const bool upper = is_letter(*uplo, 'U');                                                                          \
    update_triangle<T>(upper, *n, rank_2<T>{*anywhere(alpha)}, {vector_of(*n, x, *incx), vector_of(*n, y, *incy)},     \
                       whole_triangle(upper, ap, *n));                                                                 \
  }                                                                                                                    \
  void full##_kernel ZELK_SYR2_KERNEL_ARGS(T) {                                                                        \
    update_triangle<T>(is_letter(*uplo, 'U'), *m, *n, *offset, rank_2<T>{*anywhere(alpha)}, {x, y},                    \
                       full_columns(a, *lda));                                                                         \
  }                                                                                                                    \
  void packed##_kernel ZELK_SPR2_KERNEL_ARGS(T) {                                                                      \
    const bool upper = is_letter(*uplo, 'U');                                                                          \
    update_triangle<T>(upper, *m, *n, *offset, rank_2<T>{*anywhere(alpha)}, {x, y}, whole_triangle(upper, ap, *m));    \
  }
SYR2(zelk_blas_avx2_xssyr2, zelk_blas_avx2_xsspr2, float)
SYR2(zelk_blas_avx2_xdsyr2, zelk_blas_avx2_xdspr2, double)
SYR2(zelk_blas_avx2_xcher2, zelk_blas_avx2_xchpr2, zelk_complex_float)
SYR2(zelk_blas_avx2_xzher2, zelk_blas_avx2_xzhpr2, zelk_complex_double)
