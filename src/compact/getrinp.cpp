// Inverses from the factors L and U: U becomes its inverse X, then X is multiplied by that of L from the right.
#include "compact/frame.h"

namespace zelk {

// Natively, small orders round in ways of their own.
constexpr int64_t small_order = 6;

// X(i, j) is -r(j) times the sum of r(i)·u(i, j) and X(i, p)·u(p, j) for p between i and j; r are the reciprocals on
// the diagonal.
template <class T, int bits, bool native> static void invert_upper(int64_t n, const group_matrix<T, bits> &at) {
  const auto a = at.held();
  using E = typename compact<T, bits>::element;
  const bool small = native && n <= small_order;
  const auto add = [=](E sum, E x, E u) __attribute__((always_inline)) {
    if constexpr (!is_complex<T>)
      return fma(x, u, sum);
    else if constexpr (native)
      return sum + (small ? times<E>(u, x) : times<E>(x, u));
    else if constexpr (std::is_same_v<T, zelk_complex_double> && bits == 128)
      return add_half_whole<E>(sum, x, u);
    else
      return plain_step::add<E, false>(sum, u, x);
  };
  for (int64_t j = 0; j < n; ++j) {
    const E r = reciprocal_of<native>(a(j, j)), minus_r = negated(r);
    a.set(j, j, r);
    const auto finish = [&](int64_t i, E sum) __attribute__((always_inline)) {
      if constexpr (!is_complex<T>)
        sum = minus_r * sum;
      else if constexpr (std::is_same_v<T, zelk_complex_float>)
        sum = native ? crossed<E>(minus_r, sum) : times<E>(sum, minus_r);
      else
        sum = negated(native ? crossed<E>(r, sum) : times<E>(sum, r));
      a.set(i, j, sum);
    };
    if constexpr (native && !is_complex<T>) {
      if (small) { // the product with u(i + 1, j) is the rounded one
        for (int64_t i = 0; i < j; ++i) {
          E sum[1][1] = {{a(i, i) * a(i, j)}};
          if (i + 1 < j) {
            sum[0][0] = fma(a(i, i), a(i, j), a(i, i + 1) * a(i + 1, j));
            take_terms(sum, j - i - 2, a.from(i, i + 2), a.from(i + 2, j), add);
          }
          finish(i, sum[0][0]);
        }
        continue;
      }
    }
    in_pieces<abreast_sums<T>>(0, j, [&]<int height>(int64_t i) {
      E sums[1][height];
      each_sum<height, 1>([&](int h, int) __attribute__((always_inline)) {
        const E first = a(i + h, i + h), u = a(i + h, j);
        sums[0][h] = native && !small ? times<E>(first, u) : times<E>(u, first);
      });
#pragma GCC unroll 8
      for (int p = 1; p < height; ++p) {
        const E u = a(i + p, j);
#pragma GCC unroll 8
        for (int h = 0; h < p; ++h) sums[0][h] = add(sums[0][h], a(i + h, i + p), u);
      }
      take_terms(sums, j - i - height, a.from(i, i + height), a.from(i + height, j), add);
      each_sum<height, 1>([&](int h, int) __attribute__((always_inline)) { finish(i + h, sums[0][h]); });
    });
  }
}

// Solves X·L = U^-1, from the last column back. `l` keeps the column of L whose place X takes.
template <class T, int bits, bool native>
static void multiply_by_lower(int64_t n, const group_matrix<T, bits> &a_at, const group_matrix<T, bits> &l_at) {
  const auto a = a_at.held(), l = l_at.held();
  using E = typename compact<T, bits>::element;
  const bool small = native && n <= small_order;
  const auto subtract = [=](E sum, E x, E l) __attribute__((always_inline)) {
    const E s = negated(l);
    if constexpr (!is_complex<T>)
      return fma(x, s, sum);
    else if constexpr (native)
      return sum + (small ? crossed<E>(s, x) : times<E>(x, s));
    else if constexpr (std::is_same_v<T, zelk_complex_double> && bits == 128)
      return add_half_whole<E>(sum, x, s);
    else
      return plain_step::add<E, false>(sum, s, x);
  };
  for (int64_t j = n - 2; j >= 0; --j) {
    for (int64_t i = j + 1; i < n; ++i) {
      l.set(i, 0, a(i, j));
      a.set(i, j, E{});
    }
    in_pieces<abreast_sums<T>>(0, n, [&]<int height>(int64_t i) {
      E sums[1][height];
      each_sum<height, 1>([&](int h, int) __attribute__((always_inline)) { sums[0][h] = a(i + h, j); });
      take_terms(sums, n - 1 - j, a.from(i, j + 1), l.from(j + 1, 0), subtract);
      each_sum<height, 1>([&](int h, int) __attribute__((always_inline)) { a.set(i + h, j, sums[0][h]); });
    });
  }
}

template <class T> static void getrinp(int32_t layout, int64_t n, real_of<T> *a, int64_t lda, real_of<T> *work,
                                       int64_t lwork, int64_t *info, int32_t format, int64_t matrix_count) {
  *info = 0;
  store(work, work_size<T>(format, n));
  if (lwork == -1 || n < 1) return;
  const batch<T> all = in_layout<T>(layout, n, n, a, lda);
  with_groups<T>(format, matrix_count, [&]<int bits, bool native>(int64_t groups) {
    constexpr int64_t numbers = compact<T, bits>::numbers;
    alignas(32) real_of<T> own[small_order * numbers];
    real_of<T> *column = native && n <= small_order ? own : work;
    each_slice<T, bits>(groups, [&](int64_t g, int64_t lane) {
      const auto matrix = all.template at<bits>(g, lane);
      invert_upper<T, bits, native>(n, matrix);
      multiply_by_lower<T, bits, native>(n, matrix, {column + lane, numbers, 0});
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
