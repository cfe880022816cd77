// Norms of general matrices, and of symmetric ones that are given by a triangle.
#include "core/zelk_core_vectors.h"
#include "frame/text.h"
#include "lapack/scalars.h"
#include "rounding/orders.h"
#include "rounding/vector_sum.h"
#include "simd/lanes.h"
#include "zelk_avx2/lapack_norms.h"

namespace zelk {

// Computes four norms of a matrix: the largest modulus, the largest column sum, the largest row
// sum and the root of the sum of squares. norm_of reads a full matrix, symmetric_norm one triangle
// whose elements also stand for their mirror images. Both walk through the columns, take the sizes
// from moduli and keep a running maximum, or hand the numbers to scaled squares. Row sums grow in
// the caller's work array, whose elements must be set before columns add to them. An empty matrix
// or an unknown letter gives 0.
enum class norm_kind { none, largest, columns, rows, squares };
static norm_kind kind_of(char letter) {
  // Clearing bit 0x20 turns a lower-case letter into upper case: 'm' is 0x6D and becomes 0x4D,
  // 'M'. A digit loses the bit as well, so '1' has to be compared as it came.
  const char upper = letter & ~0x20;
  if (upper == 'M') return norm_kind::largest;
  if (upper == 'O' || letter == '1') return norm_kind::columns;
  if (upper == 'I') return norm_kind::rows;
  return upper == 'F' || upper == 'E' ? norm_kind::squares : norm_kind::none;
}

namespace {

// The moduli of a column as terms of a sum. On their way they can be added to `rows`, too. In a matrix that is given by
// a triangle, single complex ones come from a root in double.
template <class T, bool triangle> struct moduli {
  using S = real_of<T>;
  static constexpr bool packed = true;
  const T *a;
  S *rows = nullptr;

  static S of(T x) {
    if constexpr (std::is_same_v<T, zelk_complex_float> && triangle)
      return float(std::sqrt(fma<double>(x.im, x.im, double(x.re) * x.re)));
    else if constexpr (is_complex<T>)
      return modulus(x);
    else
      return std::fabs(x);
  }

  // Four at once, or none where one of them takes another way.
  ZELK_INLINE bool take_four(int64_t i, reg<S, 4> &sizes) const requires is_complex<T> {
    using D = reg<double>;
    const split<D> x = load_lanes<split<D>>(a + i);
    D size;
    if constexpr (sizeof(S) == 4) {
      size = square_root(fma(x.im, x.im, x.re * x.re));
      // Next to the middle between two floats, the last bits count.
      constexpr int64_t below = (1 << 29) - 1, middle = 1 << 28, near = 64;
      // A double has 29 bits more than a float, with their middle at 2^28. The addition moves 2^28
      // - 64 to 2^28 + 64 onto 0 to 128: 2^28 + 10 becomes 74 and is refused, 0 becomes 2^28 + 64
      // and passes. A NaN fails size == size. A triangle needs no test, as its single elements
      // take their root in double, too.
      if (!triangle && !all_set((size == size) & (((bits_of(size) + (middle + near)) & below) > 2 * near)))
        return false;
    } else {
      const D re = abs(x.re), im = abs(x.im), larger = re > im ? re : im, smaller = re > im ? im : re;
      // Between 2^-341 and 2^341 squares neither overflow nor vanish. A NaN fails these
      // comparisons and so goes to the single path. Numbers that pass are large enough to swallow
      // the 2^-1000 added below; it changes only a zero.
      const auto fits = [](D v) { return (v >= 0x1p-341) | (v == 0); };
      if (!all_set((re + im <= 0x1p341) & fits(larger) & fits(smaller))) return false;
      // No 0 divides, lest it leave a flag.
      size = lie_apart(larger, smaller) ? hypot_apart(larger + 0x1p-1000, smaller) : hypot_close(re, im);
    }
    sizes = convert<reg<S, 4>>(in_order(size));
    return true;
  }
  // Comparisons fill a lane with ones or zeros, so its sign bit speaks for all of it; 15 means
  // that all four are set.
  static ZELK_INLINE bool all_set(reg<int64_t> lanes) { return _mm256_movemask_pd(__m256d(lanes)) == 15; }

  template <class V> ZELK_INLINE V at(int64_t i) const {
    if constexpr (!is_complex<T>) {
      return abs(load<V>(a + i));
    } else if constexpr (lanes<V> == 8) {
      return join(at<reg<S, 4>>(i), at<reg<S, 4>>(i + 4));
    } else if constexpr (lanes<V> == 4) {
      V sizes;
      return take_four(i, sizes)
                 ? sizes
                 : V{of(load<T>(a + i)), of(load<T>(a + i + 1)), of(load<T>(a + i + 2)), of(load<T>(a + i + 3))};
    } else {
      return of(load<T>(a + i));
    }
  }
  template <class V> ZELK_INLINE V add_to_rows(int64_t i) const {
    const V size = at<V>(i);
    // The size is also returned, so one pass over a column serves its own sum and those of the
    // rows.
    if (rows) store(rows + i, size + load<V>(rows + i));
    return size;
  }
  template <bool rounded, class V> ZELK_INLINE void add(V &sum, int64_t i) const { sum = sum + add_to_rows<V>(i); }
};

// A NaN stays; nothing else does beside it.
template <class R> void raise(R &most, R value) {
  if (most < value || std::isnan(value)) most = value;
}

// The largest of all numbers added. Their sum finds a NaN.
template <class V> struct largest {
  V most = {}, sum = {};
  ZELK_INLINE void add(V size) {
    // A NaN in size compares false and leaves most as it was, so it would be lost without the sum.
    // Sizes aren't negative, so infinite ones can't cancel to a NaN there.
    most = size > most ? size : most;
    sum = sum + size;
  }
  lane_type<V> value() const {
    if constexpr (lanes<V> == 1) {
      return std::isnan(sum) ? sum : most;
    } else {
      largest<decltype(low_half(most))> half{low_half(most), fold(sum)};
      half.most = high_half(most) > half.most ? high_half(most) : half.most;
      return half.value();
    }
  }
};

// The largest modulus in columns.
template <class T, bool triangle> struct largest_modulus {
  using R = real_of<T>;
  using V = reg<R>;
  largest<V> all[4];
  R limit = 0; // a complex element whose square stays below isn't the largest

  ZELK_INLINE void add_columns(int64_t count, const T *a) requires(!is_complex<T>) {
    constexpr int64_t w = lanes<V>;
    int64_t i = 0;
    // With eight lanes and 45 elements, 32 go through the four separate maxima, 8 through the
    // first alone and the last 5 through a partial load.
    for (; count - i >= 4 * w; i += 4 * w) {
#pragma GCC unroll 4
      for (int r = 0; r < 4; ++r) all[r].add(abs(load<V>(a + i + r * w)));
    }
    for (; count - i >= w; i += w) all[0].add(abs(load<V>(a + i)));
    if (i < count) all[1].add(abs(load_part<V>(a + i, count - i)));
  }

  ZELK_INLINE void add_columns(int64_t count, const T *a) requires is_complex<T> {
    int64_t i = 0;
    for (; count - i >= lanes<V>; i += lanes<V>) add_elements<V>(a + i);
    for (; i < count; ++i) add_elements<R>(a + i);
  }
  template <class N> ZELK_INLINE void add_elements(const T *a) {
    const split<N> x = load_split<N>(a);
    // Elements below the limit need no root. A NaN compares false and so reaches raise_to, where
    // the sum keeps it.
    const auto below = fma(x.im, x.im, x.re * x.re) < broadcast<N>(limit);
    if constexpr (lanes<N> == 1) {
      if (!below) raise_to<N>(a);
    } else {
      if (_mm256_movemask_epi8(__m256i(below)) != -1) raise_to<N>(a);
    }
  }
  template <class N> __attribute__((noinline)) void raise_to(const T *a) {
    const N sizes = moduli<T, triangle>{a}.template at<N>(0);
    if constexpr (lanes<N> == 1)
      add(sizes);
    else
      all[0].add(sizes);
    // Computed moduli can be a little smaller than others whose square is. Where squares vanish, all are looked at.
    using L = std::numeric_limits<R>;
    // With most = 5 the limit is a little under 25: 3 + 3i has the square 18 and is skipped, 5i
    // has 25 and is looked at. If the square of most overflows, the limit stays just below the
    // largest finite number, and elements with an infinite square still come here.
    const R most = all[0].value();
    limit = std::min(most * most, L::max()) * (1 - 16 * L::epsilon()) - L::min();
  }
  // The value goes into all lanes and is summed several times, which doesn't matter as the sum
  // only tells of a NaN. The limit isn't raised here; a low one costs roots, but changes no
  // result.
  void add(R size) { all[0].add(broadcast<V>(size)); }

  R value() const {
    largest<R> total;
#pragma GCC unroll 4
    for (int r = 0; r < 4; ++r) total.add(all[r].value());
    return total.value();
  }
};

} // namespace

template <class T> static real_of<T> sum_of(int64_t count, const moduli<T, false> &column) {
  using R = real_of<T>;
  if constexpr (is_complex<T>) { // one after another
    R sum = 0;
    int64_t i = 0;
    for (; count - i >= 4; i += 4) {
      const auto size = column.template add_to_rows<reg<R, 4>>(i);
      // The same order as in the loop for the rest, so where the fours end doesn't change the
      // rounding.
      sum = (((sum + size[0]) + size[1]) + size[2]) + size[3];
    }
    for (; i < count; ++i) sum = sum + column.template add_to_rows<R>(i);
    return sum;
  } else { // in neighbouring pairs down to a register
    constexpr int w = lanes<reg<R>>;
    return sum_row<row_sum{{{8 * w, 8 * w, false, meeting::neighbours}, {w, w}}}>(0, count, column);
  }
}

// Adds the sizes of columns to those of the rows, eight at a time.
template <int together = 8, class R>
static void add_to_rows(int64_t m, int64_t n, const R *a, int64_t lda, R *rows) requires(!is_complex<R>) {
  // Each row's sum is loaded and stored once for eight columns, which are still added in order. Of
  // 19 columns, two groups of eight go here and three go through the call with together = 1.
  for (; n >= together; n -= together, a += together * lda) {
    in_lanes<R>(0, m, [&](auto v, int64_t i) {
      using V = decltype(v);
      V sum = load<V>(rows + i);
#pragma GCC unroll 8
      for (int q = 0; q < together; ++q) sum = sum + abs(load<V>(a + i + q * lda));
      store(rows + i, sum);
    });
  }
  if constexpr (together > 1) add_to_rows<1>(m, n, a, lda, rows);
}
template <class T> static void add_to_rows(int64_t m, int64_t n, const T *a, int64_t lda, real_of<T> *rows) {
  for (int64_t j = 0; j < n; ++j) sum_of(m, moduli<T, false>{a + j * lda, rows});
}

template <class T, class Length> static real_of<T> norm_of(const char *norm, int64_t m, int64_t n, const T *a,
                                                           int64_t lda, real_of<T> *work, const Length &length) {
  using R = real_of<T>;
  const norm_kind kind = kind_of(*norm);
  if (m <= 0 || n <= 0 || kind == norm_kind::none) return 0;
  R most = 0;
  if (kind == norm_kind::largest) {
    largest_modulus<T, false> found;
    for (int64_t j = 0; j < n; ++j) found.add_columns(m, a + j * lda);
    return found.value();
  } else if (kind == norm_kind::columns) {
    for (int64_t j = 0; j < n; ++j) raise(most, sum_of(m, moduli<T, false>{a + j * lda}));
    return most;
  } else if (kind == norm_kind::rows) {
    // Only this norm uses work, which must hold m numbers.
    std::fill_n(anywhere(work), m, unaligned<R>{0});
    add_to_rows(m, n, a, lda, work);
    for (int64_t i = 0; i < m; ++i) raise(most, load<R>(work + i));
    return most;
  }
  // A NaN is kept out of the scaled squares and returned in the end, whatever the other columns
  // hold.
  R nan = 0;
  scaled_squares<R> all;
  for (int64_t j = 0; j < n; ++j) {
    const int64_t one = 1;
    const R size = length(&m, a + j * lda, &one);
    if (std::isnan(size))
      nan = size;
    else
      all.add(size);
  }
  return std::isnan(nan) ? nan : all.root();
}

// ---- one triangle ----

// Adds the moduli of a piece of a column to `sum`.
template <class T> static real_of<T> add_moduli(int64_t count, const moduli<T, true> &column, real_of<T> sum) {
  if constexpr (std::is_same_v<T, zelk_complex_double>) {
    int64_t i = 0;
    for (; count - i >= 8; i += 8) {
      const auto x = column.template add_to_rows<reg<double>>(i), y = column.template add_to_rows<reg<double>>(i + 4);
      // This grouping decides the rounding, so the last bits of a norm depend on it.
      sum = (((sum + x[0]) + (x[1] + x[2])) + ((x[3] + y[0]) + y[1])) + (y[2] + y[3]);
    }
    for (; i < count; ++i) sum = sum + column.template add_to_rows<double>(i);
    return sum;
  } else {
    constexpr row_sum order = is_complex<T> ? by_16_4 : by_quarters<T>;
    return sum_row<order>(0, count, column, sum);
  }
}

// Rows and columns have the same sums here, so the letters for both end in the last part. Only
// that part uses work, with n numbers.
template <class T, bool hermitian> static real_of<T> symmetric_norm ZELK_LANSY_ARGS(real_of<T>, T) {
  using R = real_of<T>;
  const norm_kind kind = kind_of(*norm);
  const int64_t order = *n, ld = *lda;
  if (order <= 0 || kind == norm_kind::none) return 0;
  const bool upper = is_letter(uplo, 'U');
  const auto diagonal = [&](int64_t j) {
    const T x = load<T>(a + j + j * ld);
    // The diagonal of a Hermitian matrix is real; an imaginary part in storage is ignored.
    if constexpr (hermitian)
      return std::fabs(x.re);
    else
      return moduli<T, true>::of(x);
  };
  // The column beside the diagonal.
  const auto first = [&](int64_t j) { return upper ? 0 : j + 1; };
  // For order 4 and column 1, the upper piece is row 0 alone, the lower one rows 2 and 3.
  const auto count = [&](int64_t j) { return upper ? j : order - j - 1; };

  if (kind == norm_kind::squares) {
    scaled_squares<R> all;
    const auto add = [&](T x) {
      if constexpr (is_complex<T>) {
        all.add(x.re);
        all.add(x.im);
      } else {
        all.add(x);
      }
    };
    for (int64_t j = 0; j < order; ++j) {
      for (int64_t i = 0; i < count(j); ++i) add(load<T>(a + first(j) + i + j * ld));
    }
    // Each square off the diagonal counts twice, for its mirror image, so the doubling must come
    // before the diagonal is added: rows 1, 2 and 2, 3 give 2 * 4 + 1 + 9 = 18 under the root.
    all.sum *= 2;
    for (int64_t j = 0; j < order; ++j) {
      T x = load<T>(a + j + j * ld);
      if constexpr (hermitian) x.im = 0;
      add(x);
    }
    return all.root();
  }

  if (kind == norm_kind::largest) {
    largest_modulus<T, true> found;
    for (int64_t j = 0; j < order; ++j) {
      if constexpr (hermitian) {
        found.add_columns(count(j), a + first(j) + j * ld);
        found.add(diagonal(j));
      } else {
        found.add_columns(count(j) + 1, a + std::min(first(j), j) + j * ld);
      }
    }
    return found.value();
  }

  R most = 0;
  const auto raise_to = [&](R value) {
    if (!std::isnan(most)) raise(most, value);
  };
  // An upper triangle needs no clearing: work[j] is stored at column j, before later columns add
  // to it.
  if (!upper) std::fill_n(anywhere(work), order, unaligned<R>{0});
  for (int64_t j = 0; j < order; ++j) {
    moduli<T, true> column{a + first(j) + j * ld};
    // In a lower triangle work[j] already holds the share of all columns before j, so each sum is
    // complete at once. For rows 1, 2 and 2, 3, column 0 gives 1 + 2 = 3 and leaves 2 in work[1];
    // column 1 gives 3 + 2 = 5.
    column.rows = work + first(j);
    if (upper)
      store(work + j, diagonal(j) + add_moduli(count(j), column, R(0)));
    else
      raise_to(add_moduli(count(j), column, diagonal(j) + load<R>(work + j)));
  }
  // In an upper triangle later columns still add to work[j], so the sums are compared only after
  // the last one.
  for (int64_t i = 0; i < order && upper; ++i) raise_to(load<R>(work + i));
  return most;
}

} // namespace zelk

#define GENERAL(R, T, t, length)                                                                                       \
  R zelk_lapack_ps_avx2_x##t##lange ZELK_LANGE_ARGS(R, T) { return zelk::norm_of(norm, *m, *n, a, *lda, work, length); }
GENERAL(float, float, s, zelk_blas_xsnrm2)
GENERAL(double, double, d, zelk_blas_xdnrm2)
GENERAL(float, zelk_complex_float, c, zelk_blas_xscnrm2)
GENERAL(double, zelk_complex_double, z, zelk_blas_xdznrm2)

#define TRIANGLE(R, T, name, hermitian)                                                                                \
  R zelk_lapack_ps_avx2_x##name ZELK_LANSY_ARGS(R, T) {                                                                \
    return zelk::symmetric_norm<T, hermitian>(norm, uplo, n, a, lda, work);                                            \
  }
TRIANGLE(float, float, slansy, false)
TRIANGLE(double, double, dlansy, false)
TRIANGLE(float, zelk_complex_float, clansy, false)
TRIANGLE(double, zelk_complex_double, zlansy, false)
TRIANGLE(float, zelk_complex_float, clanhe, true)
TRIANGLE(double, zelk_complex_double, zlanhe, true)
