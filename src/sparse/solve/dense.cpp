// Solves with dense triangles of order 8 and 64, whose diagonal comes as reciprocals.
#include "rounding/steps.h"
#include "simd/width.h"
#include "zelk_avx2/sparse_solve.h"

namespace zelk::ZELK_WIDTH {

// y - a·x. The complex product is formed as a whole: rounded with the real part of a and fused with the imaginary one,
// or with all four products rounded.
template <class T, class V> ZELK_INLINE V take_away(V y, V a, V x, bool rounds_all) {
  if constexpr (!is_complex<T>) {
    return fma(-x, a, y);
  } else if constexpr (sizeof(V) == 8) {
    return narrow(take_away<T>(widen(y), widen(a), widen(x), rounds_all));
  } else {
    if (!rounds_all) return taken_whole_step::add<T, false>(y, x, a);
    const V first = real_parts(a) * x, last = imaginary_parts(a) * swap_pairs(x);
    return combine_parts(y + (last - first), y - (last + first));
  }
}

// Column by column: a solved element is taken away at once from all that depend on it.
template <class T, int n, bool lower> ZELK_INLINE void solve_by_columns(const T *block, T *y, const T *inverse) {
  // Then the diagonal's products are rounded, too, and in each column those of the rows behind the last whole four.
  constexpr bool rounds_more = n == 8 && !lower && std::is_same_v<T, zelk_complex_double>;
  constexpr int step = 32 / sizeof(T);
  for (int k = 0; k < n; ++k) {
    const int i = lower ? k : n - 1 - k;
    const T d = anywhere(inverse)[i], solved = rounds_more ? rounded_product(y[i], d) : times(d, y[i]);
    y[i] = solved;
    const auto update = [=]<class V>(V, int64_t j) {
      const V a = load<V>(block + i * n + j);
      store(y + j, take_away<T>(load<V>(y + j), a, broadcast_element<V>(solved), rounds_more && j >= i / 4 * 4));
    };
    // Registers always hold the same elements: a load of what two stores have written would wait for both.
    const int whole = lower ? (i + step) / step * step : 0;
    if (lower) each_register<T>(i + 1, whole, update);
    each_register<T>(whole, lower ? n : i, update);
  }
}

// Real upper triangles of order 8 go row by row. The product with element 6 comes first, then 7, 5, 4 ...
template <class T> ZELK_INLINE void solve_by_rows(const T *block, T *y, const T *inverse) {
  const auto a = [=](int i, int k) -> T { return anywhere(block)[k * 8 + i]; };
  const auto d = [=](int i) -> T { return anywhere(inverse)[i]; };
  y[7] *= d(7);
  y[6] = fma(-y[7], a(6, 7), y[6]) * d(6);
#pragma GCC unroll 6
  for (int i = 5; i >= 0; --i) {
    const int last = i == 5 ? 7 : i + 1;
    T sum = y[6] * a(i, 6);
    if (last != 7) sum = fma(y[7], a(i, 7), sum);
#pragma GCC unroll 4
    for (int k = 5; k > last; --k) sum = fma(y[k], a(i, k), sum);
    y[i] = (y[i] + fma(-y[last], a(i, last), -sum)) * d(i);
  }
}

template <class T, int n, bool lower> static void solve_dense(const T *block, const T *x, T *y, const T *inverse) {
  T solved[n];
  std::memcpy(solved, x, sizeof solved);
  if constexpr (n == 8 && !lower && !is_complex<T>)
    solve_by_rows(block, solved, inverse);
  else
    solve_by_columns<T, n, lower>(block, solved, inverse);
  std::memcpy(static_cast<void *>(y), solved, sizeof solved);
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

#define KERNEL(letter, T, name, n, lower)                                                                              \
  void ZELK_SPARSE(letter##_dense_##name) ZELK_SPARSE_SOLVE_DENSE(index_t, , T) {                                      \
    solve_dense<T, n, lower>(block, x, y, inverse);                                                                    \
  }
#define KERNELS(letter, T)                                                                                             \
  KERNEL(letter, T, l_sv8x8, 8, true)                                                                                  \
  KERNEL(letter, T, u_sv8x8, 8, false)                                                                                 \
  KERNEL(letter, T, l_sv64x64, 64, true)                                                                               \
  KERNEL(letter, T, u_sv64x64, 64, false)
KERNELS(s, float)
KERNELS(d, double)
KERNELS(c, zelk_complex_float)
KERNELS(z, zelk_complex_double)
