/*
 * Multiplies by a 6 by 6 matrix whose columns are all loaded before the first write to C. Each
 * column of C is then a sum of those six columns, weighted by one column of B, and is finished
 * with alpha and beta before the next begins. six_rows hides how many registers a column takes, so
 * that the same arithmetic serves both precisions.
 */
#include "blas/gemm/six.h"

namespace zelk {

namespace {

// The six rows of a column: one register and a part of it, or a register and a half.
template <class R> struct six_rows;
template <> struct six_rows<float> {
  reg<float> v;
  static ZELK_INLINE six_rows read(const float *p) { return {load_repeating<reg<float>>(p, 6)}; }
  ZELK_INLINE void write(float *p) const { store_part(p, v, 6); }
  // Two operands suit sums and fused products; an operation on one passes it twice and ignores the
  // second.
  template <class Op> static ZELK_INLINE six_rows apply(const Op &op, six_rows x, six_rows y) { return {op(x.v, y.v)}; }
};
template <> struct six_rows<double> {
  reg<double> v;
  reg<double, 2> w;
  static ZELK_INLINE six_rows read(const double *p) { return {load<reg<double>>(p), load<reg<double, 2>>(p + 4)}; }
  ZELK_INLINE void write(double *p) const {
    store(p, v);
    store(p + 4, w);
  }
  // The operation meets two register widths, so it has to be generic and broadcast its factors to
  // the type it's given.
  template <class Op> static ZELK_INLINE six_rows apply(const Op &op, six_rows x, six_rows y) {
    return {op(x.v, y.v), op(x.w, y.w)};
  }
};

} // namespace

template <class R>
void gemm_six(int64_t n, R alpha, const R *a, int64_t lda, const R *b, int64_t ldb, R beta, R *c, int64_t ldc) {
  using rows = six_rows<R>;
  rows column[6];
#pragma GCC unroll 6
  for (int p = 0; p < 6; ++p) column[p] = rows::read(a + p * lda);

  const auto times_plus = [](R factor, rows x, rows sum) __attribute__((always_inline)) {
    return rows::apply([=]<class V>(V vx, V vy) { return fma(vx, broadcast<V>(factor), vy); }, x, sum);
  };
  const auto finish = [&](int64_t j, rows sum) __attribute__((always_inline)) {
    R *to = c + j * ldc;
    const auto scaled = [](R factor, rows x) __attribute__((always_inline)) {
      return rows::apply([=]<class V>(V vx, V) { return vx * broadcast<V>(factor); }, x, x);
    };
    // Alpha is applied to the finished sum, not to B's elements, so it costs one multiplication
    // per register.
    if (beta == 0)
      scaled(alpha, sum).write(to);
    else
      times_plus(alpha, sum, scaled(beta, rows::read(to))).write(to);
  };

  int64_t j = 0;
  // For n = 10, columns 0 to 7 go through this loop and 8 and 9 through the next. The two add in
  // different orders, so their last bits can differ for equal input.
  for (; j < n / 4 * 4; ++j) {
    rows sum = {};
#pragma GCC unroll 6
    for (int p = 0; p < 6; ++p) sum = times_plus(load<R>(b + p + j * ldb), column[p], sum);
    finish(j, sum);
  }
  for (; j < n; ++j) { // the last columns keep two sums, for even and odd depths
    rows sum[2] = {};
#pragma GCC unroll 6
    // Depths 0, 2 and 4 go to the first sum, 1, 3 and 5 to the second.
    for (int p = 0; p < 6; ++p) sum[p % 2] = times_plus(load<R>(b + p + j * ldb), column[p], sum[p % 2]);
    finish(j, rows::apply([](auto x, auto y) { return x + y; }, sum[0], sum[1]));
  }
}

template void gemm_six(int64_t, float, const float *, int64_t, const float *, int64_t, float, float *, int64_t);
template void gemm_six(int64_t, double, const double *, int64_t, const double *, int64_t, double, double *, int64_t);

} // namespace zelk
