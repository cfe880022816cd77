/*
 * Multiplies two packed panels into a block of C, tile by tile. The outer loop goes through the
 * strips of A and the inner one through those of B, so a strip of A is used again for each strip
 * of B. A tile is summed over the whole depth k before C is read or written; only then do the old
 * values join, if asked for. Tile sizes arrive from for_strips as constants and become template
 * arguments.
 */
#include "blas/gemm/tile.h"

namespace zelk {

// `coming` points to a share of the next strip of A, which is fetched meanwhile: all tiles of this strip fetch all of
// it.
template <class T, int rows, int cols> [[gnu::noinline]] static void
multiply_tile(int64_t k, const T *a, const T *b, const char *coming, T *c, int64_t ldc, bool adds, term_order order) {
  using tile = product_tile<T, rows, cols>;
  tile::prefetch(c, ldc);
  if constexpr (rows == gemm_tile<T>::rows) {
#pragma GCC unroll 6
    for (int line = 0; line < 6; ++line) __builtin_prefetch(coming + 64 * line, 0, 2);
  }
  typename tile::sums sum = {};
  tile::add(k, a, b, sum, order);
  typename tile::values product;
  tile::combine(sum, product);
  if (adds) tile::add_old(c, ldc, product);
  tile::store_all(product, c, ldc);
}

template <class T> void gemm_kernel(int64_t m, int64_t n, int64_t k, const T *a, const T *b, T *c, int64_t ldc,
                                    bool adds, term_order order) {
  for_strips<gemm_tile<T>::rows>(m, [&](int64_t i, auto rows) {
    for_strips<gemm_tile<T>::cols>(n, [&](int64_t j, auto cols) {
      // Strips of A have no gaps, so the next one begins rows * k elements after this one. Each
      // tile fetches six lines of 64 bytes of it: the tile with j / cols = 2 starts 768 bytes in.
      const char *coming = reinterpret_cast<const char *>(a + (i + rows) * k) + j / cols * 6 * 64;
      multiply_tile<T, rows, cols>(k, a + i * k, b + j * k, coming, c + i + j * ldc, ldc, adds, order);
    });
  });
}

template void gemm_kernel(int64_t, int64_t, int64_t, const float *, const float *, float *, int64_t, bool, term_order);
template void gemm_kernel(int64_t, int64_t, int64_t, const double *, const double *, double *, int64_t, bool,
                          term_order);
template void gemm_kernel(int64_t, int64_t, int64_t, const zelk_complex_float *, const zelk_complex_float *,
                          zelk_complex_float *, int64_t, bool, term_order);
template void gemm_kernel(int64_t, int64_t, int64_t, const zelk_complex_double *, const zelk_complex_double *,
                          zelk_complex_double *, int64_t, bool, term_order);

} // namespace zelk
