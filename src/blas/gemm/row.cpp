/*
 * Works through the depth in blocks. For each block, gemm_row packs that part of A's row, spreads
 * its real and imaginary parts over two arrays, and passes these with strips of B's columns to
 * multiply_columns, which updates one element of C per column. Beta has to be applied before the
 * first block, because later blocks add to what earlier ones stored.
 */
#include "blas/gemm/row.h"

#include "blas/gemm/framework.h"
#include "blas/gemm/pack.h"

namespace zelk {

// Some columns over one block of the depth. Only whole groups of four depths have two sums, and none in the last, odd
// column.
template <class T, int cols> static void multiply_columns(int64_t k, const real_of<T> *const (&factors)[2], const T *b,
                                                          int64_t ldb, bool adds, T *c, int64_t ldc) {
  const int64_t fours = cols == 1 ? 0 : k / 4 * 4;
  const depth_sums<T, cols> sums = sum_depths<T, cols>(fours, factors, b, ldb);
  for (int q = 0; q < cols; ++q, b += ldb, c += ldc) {
    T total[2];
    for (int part = 0; part < 2; ++part) {
      T sum = plus(sums.of[part][q][0], sums.of[part][q][1]);
      // With k = 10 and several columns, depths 8 and 9 come here; a single column has fours = 0
      // and takes all its depths here.
      for (int64_t l = fours; l < k; ++l) {
        const T x = load<T>(b + l);
        const auto factor = factors[part][2 * l];
        sum = {fma(factor, x.re, sum.re), fma(factor, x.im, sum.im)};
      }
      total[part] = sum;
    }
    // For factor 2+3i and x = 4+5i the totals are (8, 10) and (12, 15), which gives 8-15 = -7 and
    // 10+12 = 22.
    const T product = {total[0].re - total[1].im, total[0].im + total[1].re};
    store(c, adds ? plus(load<T>(c), product) : product);
  }
}

template <class T> void gemm_row(int64_t n, int64_t k, const T &alpha, const T *a, int64_t lda, const T *b, int64_t ldb,
                                 const T &beta, T *c, int64_t ldc) {
  constexpr int64_t deepest = 256;
  // No block exceeds `deepest`, the size of the buffers: k = 300 gives 150 and 150, k = 500 gives
  // 192, 192 and 116.
  const int64_t block = k <= deepest ? k : k < 384 ? (k + 1) / 2 : 192; // as the packed panels
  T row[deepest];
  real_of<T> re[2 * deepest], im[2 * deepest];
  if (!equals(beta, 0) && !equals(beta, 1)) gemm_scale(1, n, beta, c, ldc);
  for (int64_t p = 0; p < k; p += block) {
    const int64_t depth = std::min(block, k - p);
    gemm_pack<T, lie::side_by_side, gemm_tile<T>::rows>(depth, 1, a + p * lda, lda, alpha, false, row);
    for (int64_t l = 0; l < depth; ++l) {
      re[2 * l] = re[2 * l + 1] = row[l].re;
      im[2 * l] = im[2 * l + 1] = row[l].im;
    }
    for_strips<4 * depth_columns<T>>(n, [&](int64_t j, auto cols) {
      // With beta = 0 the first block overwrites C unread; the others must add.
      multiply_columns<T, cols>(depth, {re, im}, b + p + j * ldb, ldb, p > 0 || !equals(beta, 0), c + j * ldc, ldc);
    });
  }
}

#define INSTANTIATE(T)                                                                                                 \
  template void gemm_row(int64_t, int64_t, const T &, const T *, int64_t, const T *, int64_t, const T &, T *, int64_t);
INSTANTIATE(zelk_complex_float)
INSTANTIATE(zelk_complex_double)

} // namespace zelk
