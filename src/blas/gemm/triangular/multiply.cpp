// The diagonal blocks of triangular products.
#include "blas/gemm/tile.h"
#include "blas/gemm/triangular/triangular.h"

namespace zelk {

// The terms of one depth, with a and b in each other's place: the two imaginary products join each other's sums.
template <class T, int cols, int from, int to>
static ZELK_INLINE void add_crossed(const T *a_element, const T *b_row, typename product_tile<T, 1, cols>::sums &sum) {
  using tile = product_tile<T, 1, cols>;
  using V = typename tile::V;
  const T a = load<T>(a_element);
#pragma GCC unroll 2
  for (int j = from; j < to; ++j) {
    // Here b fills the register and a is spread, the reverse of the usual tile. For a = 1 + 2i and
    // b = 3 + 4i the sums gain (3, 4) and (6, 8), where the usual way gives (3, 6) and (4, 8). The
    // imaginary part is 4 + 6 either way, but added in another order.
    const V b = tile::read(reinterpret_cast<const real_of<T> *>(b_row + j));
    sum[2 * j][0] = fma(b, broadcast<V>(a.re), sum[2 * j][0]);
    sum[2 * j + 1][0] = fma(b, broadcast<V>(a.im), sum[2 * j + 1][0]);
  }
}

// Panels are k deep; the tile meets the diagonal at depth d.
template <class T, triangular_case which, int rows, int cols> [[gnu::noinline]] static void
multiply_tile(int64_t d, int64_t k, const T *a, const T *b, T *c, int64_t ldc, term_order order) {
  using tile = product_tile<T, rows, cols>;
  constexpr int steps = which.left ? rows : cols;
  constexpr bool crossed = is_complex<T> && rows == 1 && (which.left || sizeof(T) == 16);
  typename tile::sums sum;
  const auto across_diagonal = [&]() __attribute__((always_inline)) {
    unrolled<steps>([&]<int t>() __attribute__((always_inline)) {
      // The rows, or columns from the right, that own an element at depth d + t. With four steps
      // and t = 1 these are 0 and 1 if the diagonal comes first, else 1 to 3. The panel's other
      // places in this square hold no part of the triangle and must stay out of the sums.
      constexpr int from = which.diagonal_first() ? 0 : t, to = which.diagonal_first() ? t + 1 : steps;
      const T *a_step = a + (d + t) * rows, *b_step = b + (d + t) * cols;
      const auto *a_parts = reinterpret_cast<const real_of<T> *>(a_step),
                 *b_parts = reinterpret_cast<const real_of<T> *>(b_step);
      if constexpr (crossed)
        add_crossed<T, cols, which.left ? 0 : from, which.left ? cols : to>(a_step, b_step, sum);
      else if constexpr (which.left)
        tile::template add_part<from, to, 0, cols>(a_parts, b_parts, sum);
      else
        tile::template add_part<0, rows, from, to>(a_parts, b_parts, sum);
    });
  };

  tile::prefetch(c, ldc);
  if constexpr (which.diagonal_first()) {
    // A sum begins with its first product, and not with +0: the two differ in the sign of a zero. From the left, every
    // third and fourth row of single complex numbers begins at +0 all the same.
    using V = typename tile::V;
    // Adding x to -0.0 gives x even when x is -0.0, whereas +0.0 would turn that into +0.0.
    const V first = broadcast<V>(-0.0);
    if constexpr (std::is_same_v<T, zelk_complex_float> && which.left && rows >= 4)
      tile::start(sum, tile::template rows_from<0, 0, 2>(first, V{}));
    else
      tile::start(sum, first);
    across_diagonal();
    // Past the square all rows and columns of the tile take part, so the ordinary loop finishes
    // the remaining k - d - steps depths.
    tile::add(k - d - steps, a + (d + steps) * rows, b + (d + steps) * cols, sum, order);
  } else {
    tile::start(sum, typename tile::V{});
    // Depths before the diagonal are full as well; the square comes last here, which keeps the
    // terms in order of depth.
    tile::add(d, a, b, sum, order);
    across_diagonal();
  }
  typename tile::values product;
  tile::combine(sum, product);
  // Overwrites C without reading it. The old values that the product needs were packed beforehand,
  // and what lies beside the diagonal block is added by later calls.
  tile::store_all(product, c, ldc);
}

template <class T, triangular_case which, term_order order>
static void kinfo_multiply_triangle(const void *, const zelk_gemm_matrix *a_panel, const zelk_gemm_matrix *b_panel,
                                    const void *, const zelk_gemm_matrix *block, const int64_t *offset) {
  const int64_t k = a_panel->rows;
  const T *a = static_cast<const T *>(a_panel->base), *b = static_cast<const T *>(b_panel->base);
  for_strips<gemm_tile<T>::rows>(block->rows, [&](int64_t i, auto rows) {
    for_strips<gemm_tile<T>::cols>(block->cols, [&](int64_t j, auto cols) {
      // A strip of the panel takes its width times k elements, so the one for row i starts at i *
      // k: with k = 100, row 8 starts at 800. The depth of the diagonal moves on with i or j,
      // whichever runs along the triangle.
      multiply_tile<T, which, rows, cols>(*offset + (which.left ? i : j), k, a + i * k, b + j * k,
                                          static_cast<T *>(block->base) + i + j * block->ld, block->ld, order);
    });
  });
}

template <class T> zelk_gemm_multiplier *triangular_multiplier(triangular_case which, bool reproducible) {
  return for_case(which, [&](auto constant) -> zelk_gemm_multiplier * {
    return reproducible ? kinfo_multiply_triangle<T, constant.value, term_order::strict>
                        : kinfo_multiply_triangle<T, constant.value, term_order::quick>;
  });
}

template zelk_gemm_multiplier *triangular_multiplier<float>(triangular_case, bool);
template zelk_gemm_multiplier *triangular_multiplier<double>(triangular_case, bool);
template zelk_gemm_multiplier *triangular_multiplier<zelk_complex_float>(triangular_case, bool);
template zelk_gemm_multiplier *triangular_multiplier<zelk_complex_double>(triangular_case, bool);

} // namespace zelk
