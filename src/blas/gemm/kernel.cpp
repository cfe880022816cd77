#include "blas/gemm/kernel.h"

namespace zelk {

// Sums that an element keeps in tiles too small to keep the processor's multipliers busy with one.
template <class T> constexpr int quick_sums(int rows, int cols) {
  if constexpr (std::is_same_v<T, float>) {
    const bool low = rows == 8 || rows == 4 || rows == 2;
    return (low && cols != 2) || (rows == 1 && cols == 1) ? 2 : 1;
  } else if constexpr (std::is_same_v<T, double>) {
    if ((rows == 8 || rows == 4) && cols == 1) return 4;
    return (rows == 4 && cols == 4) || (rows == 2 && cols == 1) || rows == 1 ? 2 : 1;
  } else {
    return rows * int(sizeof(T)) <= 32 && cols == 2 ? 2 : 1;
  }
}

namespace {

// Registers for a column of `count` real numbers. Two single ones fill half a register, twice.
template <class R, int count> struct column {
  static constexpr int width = count >= lanes<reg<R>> ? lanes<reg<R>> : count;
  static constexpr int registers = count / width;
  static constexpr bool repeated = sizeof(R) * width == 8 && width == 2;
  using V = std::conditional_t<repeated, reg<R, 4>, reg<R, width>>;

  static ZELK_INLINE V read(const R *p) {
    if constexpr (repeated) { // moved, never computed, as one double
      const double both = load<double>(p);
      return V(reg<double, 2>{both, both});
    } else {
      return load<V>(p);
    }
  }
  static ZELK_INLINE void write(R *p, V v) {
    if constexpr (repeated)
      store(p, reg<double, 2>(v)[0]);
    else
      store(p, v);
  }
};

} // namespace

// One tile of C. Complex rows lie in the registers as they do in memory and meet the real and the imaginary part of
// each element of B in a sum of their own; the two are combined at the end.
//
// `coming` points to a share of the next strip of A, which is fetched meanwhile: all tiles of this strip fetch all of
// it.
template <class T, int rows, int cols, int sums> [[gnu::noinline]] static void
tile(int64_t k, const T *a_panel, const T *b_panel, const char *coming, T *c, int64_t ldc, bool adds) {
  using R = real_of<T>;
  using C = column<R, rows * parts<T>>;
  using V = typename C::V;
  constexpr int high = C::registers, factors = cols * parts<T>;
  const R *a = reinterpret_cast<const R *>(a_panel), *b = reinterpret_cast<const R *>(b_panel);

  V sum[sums][factors][high] = {};
  const auto step = [&](V(&s)[factors][high]) __attribute__((always_inline)) {
    V column[high];
#pragma GCC unroll 8
    for (int i = 0; i < high; ++i) column[i] = C::read(a + i * C::width);
#pragma GCC unroll 8
    for (int j = 0; j < factors; ++j) {
      const V factor = broadcast<V>(b[j]);
#pragma GCC unroll 8
      for (int i = 0; i < high; ++i) s[j][i] = fma(column[i], factor, s[j][i]);
    }
    a += high * C::width;
    b += factors;
  };

#pragma GCC unroll 8
  for (int j = 0; j < cols; ++j) {
    __builtin_prefetch(c + j * ldc);
    __builtin_prefetch(c + j * ldc + rows - 1);
  }
  if constexpr (rows == gemm_tile<T>::rows) {
#pragma GCC unroll 6
    for (int line = 0; line < 6; ++line) __builtin_prefetch(coming + 64 * line, 0, 2);
  }
  if constexpr (sums > 1) {
    for (; k >= 4; k -= 4) {
#pragma GCC unroll 4
      for (int p = 0; p < 4; ++p) step(sum[p % sums]);
    }
    const auto gather = [&](int to, int from) __attribute__((always_inline)) {
#pragma GCC unroll 8
      for (int j = 0; j < factors; ++j) {
#pragma GCC unroll 8
        for (int i = 0; i < high; ++i) sum[to][j][i] += sum[from][j][i];
      }
    };
    gather(0, 1);
    if constexpr (sums == 4) {
      gather(2, 3);
      gather(0, 2);
    }
  }
  // Not unrolled: the compiler would mix the steps and run out of registers.
#pragma GCC unroll 1
  for (; k > 0; --k) step(sum[0]);

#pragma GCC unroll 8
  for (int j = 0; j < cols; ++j) {
    R *to = reinterpret_cast<R *>(c + j * ldc);
#pragma GCC unroll 8
    for (int i = 0; i < high; ++i, to += C::width) {
      V product;
      if constexpr (is_complex<T>) {
        // (re·re - im·im, im·re + re·im)
        product = add_alternating(sum[0][2 * j][i], swap_pairs(sum[0][2 * j + 1][i]));
      } else {
        product = sum[0][j][i];
      }
      if (adds) product = C::read(to) + product;
      C::write(to, product);
    }
  }
}

template <class T, term_order order>
static void walk_tiles(int64_t m, int64_t n, int64_t k, const T *a, const T *b, T *c, int64_t ldc, bool adds) {
  for_strips<gemm_tile<T>::rows>(m, [&](int64_t i, auto rows) {
    for_strips<gemm_tile<T>::cols>(n, [&](int64_t j, auto cols) {
      constexpr int sums = order == term_order::strict ? 1 : quick_sums<T>(rows, cols);
      const char *coming = reinterpret_cast<const char *>(a + (i + rows) * k) + j / cols * 6 * 64;
      tile<T, rows, cols, sums>(k, a + i * k, b + j * k, coming, c + i + j * ldc, ldc, adds);
    });
  });
}

template <class T> void gemm_kernel(int64_t m, int64_t n, int64_t k, const T *a, const T *b, T *c, int64_t ldc,
                                    bool adds, term_order order) {
  if (order == term_order::strict)
    walk_tiles<T, term_order::strict>(m, n, k, a, b, c, ldc, adds);
  else
    walk_tiles<T, term_order::quick>(m, n, k, a, b, c, ldc, adds);
}

template void gemm_kernel(int64_t, int64_t, int64_t, const float *, const float *, float *, int64_t, bool, term_order);
template void gemm_kernel(int64_t, int64_t, int64_t, const double *, const double *, double *, int64_t, bool,
                          term_order);
template void gemm_kernel(int64_t, int64_t, int64_t, const zelk_complex_float *, const zelk_complex_float *,
                          zelk_complex_float *, int64_t, bool, term_order);
template void gemm_kernel(int64_t, int64_t, int64_t, const zelk_complex_double *, const zelk_complex_double *,
                          zelk_complex_double *, int64_t, bool, term_order);

} // namespace zelk
