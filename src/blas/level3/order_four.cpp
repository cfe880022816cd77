// Updates of a real triangle of order 4 by a matrix times its own transpose, in one pass over the matrix.
#include "blas/gemm/small/small.h"
#include "blas/level3/calls.h"

namespace zelk {

template <class R> using four_by_four = R[4][4];

// A has four rows: what a column adds to a column of C is one register. The whole square costs no more than a triangle.
template <class R> static void sum_columns(int64_t k, const R *a, int64_t lda, four_by_four<R> &sum) {
  using V = reg<R, 4>;
  V column[4];
  const V first = load<V>(a);
#pragma GCC unroll 4
  for (int j = 0; j < 4; ++j) column[j] = first * broadcast<V>(first[j]);
  for (int64_t l = 1; l < k; ++l) {
    const V x = load<V>(a + l * lda);
#pragma GCC unroll 4
    for (int j = 0; j < 4; ++j) column[j] = fma(x, broadcast<V>(x[j]), column[j]);
  }
  for (int j = 0; j < 4; ++j) store(sum[j], column[j]);
}

// A has four columns: dot products, whose lanes take the rows behind the first one in turn.
template <class R> static void sum_rows(int64_t k, const R *a, int64_t lda, four_by_four<R> &sum) {
  using V = reg<R>;
  constexpr int w = lanes<V>;
  constexpr int row[] = {0, 0, 1, 0, 1, 2, 0, 1, 2, 3}, column[] = {0, 1, 1, 2, 2, 2, 3, 3, 3, 3};
  V lane_sums[10] = {};
  int64_t l = 1;
  for (; k - l >= w; l += w) {
    V x[4];
#pragma GCC unroll 4
    for (int i = 0; i < 4; ++i) x[i] = load<V>(a + l + i * lda);
#pragma GCC unroll 10
    for (int s = 0; s < 10; ++s) lane_sums[s] = fma(x[row[s]], x[column[s]], lane_sums[s]);
  }
  for (int s = 0; s < 10; ++s) {
    const auto factors = [&](int64_t at) {
      return std::pair{load<R>(a + at + row[s] * lda), load<R>(a + at + column[s] * lda)};
    };
    const auto [x, y] = factors(0);
    R total = x * y;
    if (l > 1) total = total + fold_all(lane_sums[s]);
    for (int64_t at = l; at < k; ++at) {
      const auto [p, q] = factors(at);
      total = fma(p, q, total);
    }
    sum[column[s]][row[s]] = sum[row[s]][column[s]] = total;
  }
}

template <class R> static void update_order_four ZELK_SYRK_ARGS(R, R) {
  const R alpha_value = load<R>(alpha), beta_value = load<R>(beta);
  const bool adds = alpha_value != 0 && *k > 0;
  if (*n < 1 || (beta_value == 1 && !adds)) return;
  four_by_four<R> sum;
  if (adds) (is_letter(trans, 'N') ? sum_columns<R> : sum_rows<R>)(*k, a, *lda, sum);

  const bool upper = is_letter(uplo, 'U');
  for (int j = 0; j < 4; ++j) {
    for (int i = upper ? 0 : j; i < (upper ? j + 1 : 4); ++i) {
      R *to = c + i + j * *ldc;
      R x = 0;
      if (!adds) {
        if (beta_value != 0) x = beta_value * load<R>(to);
      } else if (beta_value == 0) {
        x = alpha_value * sum[j][i];
      } else if (beta_value == 1) {
        x = fma(alpha_value, sum[j][i], load<R>(to));
      } else {
        x = fma(beta_value, load<R>(to), alpha_value * sum[j][i]);
      }
      store(to, x);
    }
  }
}

} // namespace zelk

void zelk_blas_avx2_ssyrk_4k ZELK_SYRK_ARGS(float, float) {
  zelk::update_order_four<float>(uplo, trans, n, k, alpha, a, lda, beta, c, ldc);
}
void zelk_blas_avx2_dsyrk_4k ZELK_SYRK_ARGS(double, double) {
  zelk::update_order_four<double>(uplo, trans, n, k, alpha, a, lda, beta, c, ldc);
}
