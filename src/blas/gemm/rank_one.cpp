// Products of inner dimension one: a column times a row. C takes multiples of the column, as in an axpy.
#include <algorithm>

#include "blas/gemm/framework.h"
#include "dense/vectors.h"
#include "rounding/steps.h"

namespace zelk {

template <access how, class T, class Op>
static void update_columns(int64_t m, int64_t n, const T *x, const T *t, T *c, int64_t ldc, const Op &op) {
  for (int64_t j = 0; j < n; ++j, c += ldc) {
    const T by = t[j];
    walk<how>(m, const_cast<T *>(x), 1, c, 1, [=](auto &vx, auto &vc) { vc = op(by, vx, vc); });
  }
}

template <class T> static void rank_one ZELK_GEMMGER_ARGS(T) {
  if (*m < 1 || *n < 1) return;
  const T from_x = load<T>(alpha), from_c = load<T>(beta);
  if (is_zero(from_x)) {
    if (!equals(from_c, 1)) gemm_scale(*m, *n, from_c, c, *ldc);
    return;
  }
  const auto conjugates = [](char letter) {
    return is_complex<T> && !is_letter(letter, 'N') && !is_letter(letter, 'T');
  };
  const bool conjugates_x = conjugates(*transa), conjugates_y = conjugates(*transb);

  // Rows of x that stay in the caches, and few enough columns for their factors to stay as well. Columns of C are cut
  // as seldom as possible: memory serves long runs better.
  constexpr int64_t rows = 65536 / sizeof(T), cols = 64;
  T copy[rows], t[cols];
  for (int64_t i = 0; i < *m; i += rows) {
    const int64_t count = std::min(rows, *m - i);
    const T *x = a + i * *lda;
    if (*lda != 1 || conjugates_x) {
      for (int64_t r = 0; r < count; ++r) {
        copy[r] = load<T>(x + r * *lda);
        if (conjugates_x) copy[r] = conjugate(copy[r]);
      }
      x = copy;
    }
    for (int64_t j = 0; j < *n; j += cols) {
      const int64_t width = std::min(cols, *n - j);
      for (int64_t q = 0; q < width; ++q) {
        const T y = load<T>(b + (j + q) * *ldb);
        t[q] = times(from_x, conjugates_y ? conjugate(y) : y);
      }
      T *to = c + i + j * *ldc;
      if (is_zero(from_c))
        update_columns<access{.reads_y = false}>(count, width, x, t, to, *ldc,
                                                 [](auto by, auto vx, auto) { return scaled_entry(by, vx); });
      else if (equals(from_c, 1))
        update_columns<access{}>(count, width, x, t, to, *ldc,
                                 [](auto by, auto vx, auto vc) { return add_scaled_entry(vc, by, vx); });
      else
        update_columns<access{}>(count, width, x, t, to, *ldc, [from_c](auto by, auto vx, auto vc) {
          return add_scaled_entry(scaled_entry(from_c, vc), by, vx);
        });
    }
  }
}

} // namespace zelk

#define GEMMGER(letter, T)                                                                                             \
  void zelk_blas_avx2_x##letter##gemmger ZELK_GEMMGER_ARGS(T) {                                                        \
    zelk::rank_one<T>(transa, transb, m, n, alpha, a, lda, b, ldb, beta, c, ldc);                                      \
  }
GEMMGER(s, float)
GEMMGER(d, double)
GEMMGER(c, zelk_complex_float)
GEMMGER(z, zelk_complex_double)
