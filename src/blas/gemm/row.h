// Products with a single row of op(A). The lanes of a register hold neighbouring depths of some columns of B, which is
// read as it lies. That suits the kernels of blocks, which keep one sum for even and one for odd depths.
#pragma once

#include <algorithm>

#include "blas/gemm/traits.h"

namespace zelk {

// The columns of which a register holds two depths.
template <class T> constexpr int depth_columns = 16 / sizeof(T);

// Depths 0 to 3 of the columns that begin at column(0), column(1) ..., two in each register.
template <class T, class V, class Column> ZELK_INLINE void load_four_depths(V (&x)[2], const Column &column) {
  if constexpr (sizeof(T) == 4) {
    using H = reg<T, 4>;
    const auto pair = [&](int q) { return reg<double>(__m256d(join(load<H>(column(q)), load<H>(column(q + 2))))); };
    const reg<double> even = pair(0), odd = pair(1);
    x[0] = V(alternate_low(even, odd));
    x[1] = V(alternate_high(even, odd));
  } else if constexpr (sizeof(T) == 8) {
    const V first = load<V>(column(0)), second = load<V>(column(1));
    x[0] = low_halves(first, second);
    x[1] = high_halves(first, second);
  } else {
    x[0] = load<V>(column(0));
    x[1] = load<V>(column(0) + 2);
  }
}

// The factors of two depths, for all columns of a register.
template <class T, class V> ZELK_INLINE V load_factors(const real_of<T> *p) {
  using R = real_of<T>;
  if constexpr (sizeof(T) == 4) {
    const double both = load<double>(p); // moved, never computed
    return V(reg<double>{both, both, both, both});
  } else if constexpr (sizeof(T) == 8) {
    const auto half = load<reg<R, lanes<V> / 2>>(p);
    return join(half, half);
  } else {
    return load<V>(p);
  }
}

// Sums of some columns: one for even and one for odd depths. A complex column has them for each part of its factors.
template <class T, int cols> struct depth_sums {
  static constexpr int wide = depth_columns<T>, high = (cols + wide - 1) / wide;
  T of[parts<T>][high * wide][2];
};

// The first `fours` depths, a multiple of four. Both parts of a complex factor lie twice, in an array of their own.
template <class T, int cols, bool rounds = false> static depth_sums<T, cols>
sum_depths(int64_t fours, const real_of<T> *const (&factors)[parts<T>], const T *b, int64_t ldb) {
  using V = reg<real_of<T>>;
  using sums = depth_sums<T, cols>;
  V sum[parts<T>][sums::high] = {};
  for (int64_t p = 0; p < fours; p += 4) {
    const T *coming = b + p + (cols + p / 4 % sums::wide) * ldb; // each of the next columns once a cache line
#pragma GCC unroll 8
    for (int r = 0; r < sums::high; ++r) {
      __builtin_prefetch(coming + r * sums::wide * ldb);
      V x[2]; // lanes behind the last column repeat it
      load_four_depths<T>(x, [=](int q) { return b + p + std::min(r * sums::wide + q, cols - 1) * ldb; });
#pragma GCC unroll 2
      for (int i = 0; i < 2; ++i) {
#pragma GCC unroll 2
        for (int part = 0; part < parts<T>; ++part) {
          const V factor = load_factors<T, V>(factors[part] + (p + 2 * i) * parts<T>);
          V &to = sum[part][r];
          to = rounds ? to + x[i] * factor : fma(x[i], factor, to);
        }
      }
    }
  }
  sums all;
#pragma GCC unroll 2
  for (int part = 0; part < parts<T>; ++part) {
#pragma GCC unroll 8
    for (int r = 0; r < sums::high; ++r) store(all.of[part][r * sums::wide], sum[part][r]);
  }
  return all;
}

// C := alpha * A * B + beta * C for one row of complex elements.
template <class T> void gemm_row(int64_t n, int64_t k, const T &alpha, const T *a, int64_t lda, const T *b, int64_t ldb,
                                 const T &beta, T *c, int64_t ldc);

} // namespace zelk
