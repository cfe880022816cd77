// Norms of general matrices, and of symmetric ones that are given by a triangle.
#include "core/zelk_core_vectors.h"
#include "lapack/scalars.h"
#include "rounding/orders.h"
#include "simd/element_register.h"
#include "zelk_avx2/lapack_norms.h"

namespace zelk {

enum class norm_kind { none, largest, columns, rows, squares };
static norm_kind kind_of(char letter) {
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
  template <class V> ZELK_INLINE V at(int64_t i) const {
    if constexpr (!is_complex<T>)
      return abs(load<V>(a + i));
    else
      return from_elements<V, S>([=, this](int l) { return of(load<T>(a + i + l)); });
  }
  template <bool rounded, class V> ZELK_INLINE void add(V &sum, int64_t i) const {
    const V size = at<V>(i);
    if (rows) store(rows + i, size + load<V>(rows + i));
    sum = sum + size;
  }
};

// A NaN stays; nothing else does beside it.
template <class R> void raise(R &most, R value) {
  if (most < value || std::isnan(value)) most = value;
}

} // namespace

// Their sums meet in neighbouring pairs down to a register.
template <class T>
static constexpr row_sum column_order = is_complex<T>    ? row_sum{}
                                        : sizeof(T) == 4 ? row_sum{{{64, 64, false, meeting::neighbours}, {8, 8}}}
                                                         : row_sum{{{32, 32, false, meeting::neighbours}, {4, 4}}};

template <class T> static real_of<T> largest_of(int64_t count, const moduli<T, false> &column) {
  real_of<T> most = 0, sum = 0; // the sum finds a NaN
  for (int64_t i = 0; i < count; ++i) {
    const auto size = column.template at<real_of<T>>(i);
    most = std::max(most, size);
    sum += size;
  }
  return std::isnan(sum) ? sum : most;
}

template <class T, class Length> static real_of<T> norm_of(const char *norm, int64_t m, int64_t n, const T *a,
                                                           int64_t lda, real_of<T> *work, const Length &length) {
  using R = real_of<T>;
  const norm_kind kind = kind_of(*norm);
  if (m <= 0 || n <= 0 || kind == norm_kind::none) return 0;
  R most = 0, nan = 0;
  scaled_squares<R> all;
  if (kind == norm_kind::rows) std::fill_n(anywhere(work), m, unaligned<R>{0});
  for (int64_t j = 0; j < n; ++j) {
    moduli<T, false> column{a + j * lda};
    if (kind == norm_kind::largest) {
      const R size = largest_of(m, column);
      if (!std::isnan(most)) raise(most, size);
    } else if (kind == norm_kind::squares) {
      const int64_t one = 1;
      const R size = length(&m, column.a, &one);
      if (std::isnan(size))
        nan = size;
      else
        all.add(size);
    } else {
      if (kind == norm_kind::rows) column.rows = work;
      const R sum = sum_row<column_order<T>>(0, m, column);
      if (kind == norm_kind::columns) raise(most, sum);
    }
  }
  if (kind == norm_kind::squares) return std::isnan(nan) ? nan : all.root();
  for (int64_t i = 0; i < m && kind == norm_kind::rows; ++i) raise(most, load<R>(work + i));
  return most;
}

// ---- one triangle ----

// Adds the moduli of a piece of a column to `sum`.
template <class T> static real_of<T> add_moduli(int64_t count, const moduli<T, true> &column, real_of<T> sum) {
  if constexpr (std::is_same_v<T, zelk_complex_double>) {
    int64_t i = 0;
    const auto next = [&] {
      double size = 0;
      column.template add<false>(size, i++);
      return size;
    };
    while (count - i >= 8) {
      double x[8];
      for (double &size : x) size = next();
      sum = (((sum + x[0]) + (x[1] + x[2])) + ((x[3] + x[4]) + x[5])) + (x[6] + x[7]);
    }
    while (i < count) sum = sum + next();
    return sum;
  } else {
    constexpr row_sum order = is_complex<T> ? by_16_4 : by_quarters<T>;
    return sum_row<order>(0, count, column, sum);
  }
}

template <class T, bool hermitian> static real_of<T> symmetric_norm ZELK_LANSY_ARGS(real_of<T>, T) {
  using R = real_of<T>;
  const norm_kind kind = kind_of(*norm);
  const int64_t order = *n, ld = *lda;
  if (order <= 0 || kind == norm_kind::none) return 0;
  const bool upper = (*uplo & ~0x20) == 'U';
  const auto diagonal = [&](int64_t j) {
    const T x = load<T>(a + j + j * ld);
    if constexpr (hermitian)
      return std::fabs(x.re);
    else
      return moduli<T, true>::of(x);
  };
  // The column beside the diagonal.
  const auto first = [&](int64_t j) { return upper ? 0 : j + 1; };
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
    all.sum *= 2;
    for (int64_t j = 0; j < order; ++j) {
      T x = load<T>(a + j + j * ld);
      if constexpr (hermitian) x.im = 0;
      add(x);
    }
    return all.root();
  }

  R most = 0;
  const auto raise_to = [&](R value) {
    if (!std::isnan(most)) raise(most, value);
  };
  if (kind != norm_kind::largest && !upper) std::fill_n(anywhere(work), order, unaligned<R>{0});
  for (int64_t j = 0; j < order; ++j) {
    moduli<T, true> column{a + first(j) + j * ld};
    if (kind == norm_kind::largest) {
      for (int64_t i = 0; i < count(j); ++i) raise_to(column.template at<R>(i));
      raise_to(diagonal(j));
      continue;
    }
    column.rows = work + first(j);
    if (upper)
      store(work + j, diagonal(j) + add_moduli(count(j), column, R(0)));
    else
      raise_to(add_moduli(count(j), column, diagonal(j) + load<R>(work + j)));
  }
  for (int64_t i = 0; i < order && upper && kind != norm_kind::largest; ++i) raise_to(load<R>(work + i));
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
