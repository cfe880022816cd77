// Factors of positive definite matrices, a row of U or a column of L at a time. Each is reduced by those before it,
// closed by the root of its pivot, and scaled.
#pragma once

#include <cmath>

#include "frame/text.h"
#include "rounding/products.h"
#include "zelk_avx2/lapack.h"

namespace zelk {

template <class T> struct square {
  int64_t n;
  T *a;
  int64_t lda;
  T *at(int64_t i, int64_t j) const { return a + i + j * lda; }
  real_of<T> diagonal(int64_t k) const {
    if constexpr (is_complex<T>)
      return load<T>(at(k, k)).re;
    else
      return load<T>(at(k, k));
  }
};

// From pivot k on. reduce(k) gives what is left of it. What `finish` does is left undone when the pivot fails.
template <class T, class Reduce, class Finish> static void
factor(const square<T> &x, bool upper, int64_t *info, const Reduce &reduce, const Finish &finish, int64_t k = 0) {
  for (; k < x.n; ++k) {
    const real_of<T> left = reduce(k);
    const bool passes = left > 0; // a NaN doesn't
    const real_of<T> root = passes ? std::sqrt(left) : left;
    store(x.at(k, k), number<T>(root));
    if (!passes) {
      *info = k + 1;
      return;
    }
    if (k + 1 == x.n) return;
    finish(k);
    const real_of<T> scale = 1 / root;
    const int64_t rest = x.n - k - 1, step = upper ? x.lda : 1;
    T *entry = upper ? x.at(k, k + 1) : x.at(k + 1, k);
    for (int64_t i = 0; i < rest; ++i, entry += step) {
      const T value = load<T>(entry);
      if constexpr (is_complex<T>)
        store(entry, T{value.re * scale, value.im * scale});
      else
        store(entry, value * scale);
    }
  }
}

} // namespace zelk

// The exported functions of a type, which call factor_small(), factor_lower() and factor_upper().
#define ZELK_DEFINE_POTRF(T, t)                                                                                        \
  void zelk_lapack_ps_avx2_##t##potrf_small ZELK_POTRF_ARGS(T) {                                                       \
    *info = 0;                                                                                                         \
    zelk::factor_small<T>({*n, a, *lda}, zelk::is_letter(uplo, 'U'), info);                                            \
  }                                                                                                                    \
  void zelk_lapack_ps_avx2_##t##potrf_l_small ZELK_POTRF_ARGS(T) {                                                     \
    (void)uplo;                                                                                                        \
    zelk::factor_lower<T>({*n, a, *lda}, info);                                                                        \
  }                                                                                                                    \
  void zelk_lapack_ps_avx2_##t##potrf_u_small ZELK_POTRF_ARGS(T) {                                                     \
    (void)uplo;                                                                                                        \
    zelk::factor_upper<T>({*n, a, *lda}, info);                                                                        \
  }
