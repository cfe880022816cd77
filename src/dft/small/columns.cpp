// Short transforms of several columns at once, in registers of interleaved numbers. Last bits are part of the contract:
// tests/dft/small has a scalar model.
#include "dft/small/columns.h"

#include "kpx/radix/transform.h"
#include "simd/unrolled.h"

namespace zelk::dft {

// Two groups of five. In the second one the first chain of sines begins with the second pair.
template <kpx_dir dir, class C> static ZELK_INLINE void ten(C (&x)[10]) {
  C group[2][5];
#pragma GCC unroll 5
  for (int m = 0; m < 5; ++m) {
    group[0][m] = x[2 * m];
    group[1][m] = x[(5 + 2 * m) % 10];
  }
  transform_odd<dir>(group[0], fixed_roots<5>());
  transform_odd<dir, false, 1>(group[1], fixed_roots<5>());
#pragma GCC unroll 5
  for (int k = 0; k < 5; ++k) {
    x[6 * k % 10] = group[0][k] + group[1][k];
    x[(6 * k + 5) % 10] = group[0][k] - group[1][k];
  }
}

// A split radix. The odd outputs are sums of cosines, plus or minus a turned sum of sines.
template <kpx_dir dir, class C> static ZELK_INLINE void sixteen(C (&x)[16]) {
  using T = constant_of<C>;
  const T w = root_half<T>, c = T(root_of(16, 1).cosine), s = T(root_of(16, 1).sine);
  C a[8], d[8], p[4], q[4];
#pragma GCC unroll 8
  for (int i = 0; i < 8; ++i) {
    a[i] = x[i] + x[i + 8];
    d[i] = x[i] - x[i + 8];
  }
#pragma GCC unroll 4
  for (int i = 0; i < 4; ++i) {
    p[i] = a[i] + a[i + 4];
    q[i] = a[i] - a[i + 4];
  }
  const auto put = [&](int k, C cosines, C sines) __attribute__((always_inline)) {
    const C turned = turn<dir>(sines);
    x[k] = cosines + turned;
    x[16 - k] = cosines - turned;
  };
  x[0] = (p[0] + p[2]) + (p[1] + p[3]);
  x[8] = (p[0] + p[2]) - (p[1] + p[3]);
  put(4, p[0] - p[2], p[1] - p[3]);
  const C q1 = w * q[1], q3 = w * q[3], u = q1 - q3, v = q1 + q3;
  put(2, q[0] + u, q[2] + v);
  put(10, q[0] - u, q[2] - v);

  const C d2 = w * d[2], d6 = w * d[6], e = d2 - d6, f = d2 + d6;
  const C b1 = fma(c, d[1], -s * d[5]), b2 = fma(c, d[5], s * d[1]);
  const C b3 = fma(-c, d[7], s * d[3]), b4 = fma(c, d[3], s * d[7]);
  put(1, (d[0] + e) + (b1 + b3), (d[4] + f) + (b2 + b4));
  put(7, (d[0] + e) - (b1 + b3), (b2 + b4) - (d[4] + f));
  put(3, (d[0] - e) + (b2 - b4), (b1 - b3) - (d[4] - f));
  put(5, (d[0] - e) - (b2 - b4), (d[4] - f) + (b1 - b3));
}

// Four points across eight groups, then eight points. The registers don't hold all numbers, so each is fetched when its
// turn has come, and put away at once.
template <kpx_dir dir, class C, class Load, class Store>
static ZELK_INLINE void thirty_two(const Load &load, const Store &store) {
  using T = constant_of<C>;
  C y[4][8];
#pragma GCC unroll 8
  for (int j = 0; j < 8; ++j) {
    C x[4] = {load(j), load(j + 8), load(j + 16), load(j + 24)};
    butterfly4<dir>(x[0], x[1], x[2], x[3]);
#pragma GCC unroll 4
    for (int k = 0; k < 4; ++k)
      y[k][j] = j * k == 0 ? x[k] : j * k == 8 ? turn<dir>(x[k]) : rotate<dir>(root_of(32, j * k), x[k]);
  }
#pragma GCC unroll 4
  for (int k = 0; k < 4; ++k) {
    butterfly8<dir, eighths::differences>(y[k], root_half<T>);
#pragma GCC unroll 8
    for (int l = 0; l < 8; ++l) store(k + 4 * l, y[k][l]);
  }
}

template <int n, kpx_dir dir, class C, class Load, class Store>
static ZELK_INLINE void transform_column(const Load &load, const Store &store) {
  if constexpr (n == 32) {
    thirty_two<dir, C>(load, store);
  } else {
    C x[n];
#pragma GCC unroll 16
    for (int k = 0; k < n; ++k) x[k] = load(k);
    if constexpr (n == 8)
      butterfly8<dir, eighths::differences>(x, root_half<constant_of<C>>);
    else if constexpr (n == 10)
      ten<dir>(x);
    else if constexpr (n == 16)
      sixteen<dir>(x);
    else if constexpr (n > 1)
      transform<n, dir>(x);
#pragma GCC unroll 16
    for (int k = 0; k < n; ++k) store(k, x[k]);
  }
}

// Fewer columns than a register has lanes still run in a whole one, or the order of the chains would be another.
template <class T, int n, kpx_dir dir>
static void run(const T *in, int64_t in_stride, T *out, int64_t out_stride, int64_t columns) {
  using V = reg<T>;
  int64_t left = 2 * columns;
  for (; left >= lanes<V>; left -= lanes<V>, in += lanes<V>, out += lanes<V>)
    transform_column<n, dir, inum<V>>(
        ZELK_EACH(int k) { return inum<V>{load<V>(in + 2 * in_stride * k)}; },
        ZELK_EACH(int k, inum<V> x) { store(out + 2 * out_stride * k, x.v); });
  if (left > 0)
    transform_column<n, dir, inum<V>>(
        ZELK_EACH(int k) { return inum<V>{load_part<V>(in + 2 * in_stride * k, left)}; },
        ZELK_EACH(int k, inum<V> x) { store_part(out + 2 * out_stride * k, x.v, left); });
}

template <class T> column_transform<T> *column_kernel(int64_t n, kpx_dir dir) {
  static constexpr auto table = table_of<17>([]<int i>() {
    constexpr int n = i == 16 ? 32 : i + 1;
    return std::array{run<T, n, kpx_dir::fwd>, run<T, n, kpx_dir::inv>};
  });
  return table[n == 32 ? 16 : n - 1][int(dir)];
}
template column_transform<float> *column_kernel<float>(int64_t, kpx_dir);
template column_transform<double> *column_kernel<double>(int64_t, kpx_dir);

} // namespace zelk::dft
