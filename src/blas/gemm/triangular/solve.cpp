// The diagonal blocks of triangular solves: what is solved already enters as a product, the rest by substitution in
// registers.
#include "blas/gemm/tile.h"
#include "blas/gemm/triangular/triangular.h"

namespace zelk {

// t + x·p: one rounding, or all products and sums of complex numbers rounded, never a finished product.
template <class T, class V> static ZELK_INLINE V add_to(V t, V x, T p) {
  if constexpr (is_complex<T>)
    return add_alternating(t + x * broadcast<V>(p.re), swap_pairs(x) * broadcast<V>(p.im));
  else
    return fma(broadcast<V>(p), x, t);
}

// Columns from the right-hand triangle: each lies in registers of its own.
template <class T, triangular_case which, int rows, int cols> static ZELK_INLINE void
substitute_columns(int64_t d, T *a, const T *b, typename product_tile<T, rows, cols>::values &x) {
  using tile = product_tile<T, rows, cols>;
  for_constants<cols>([&](auto step) __attribute__((always_inline)) {
    constexpr int j = which.solves_forward() ? step : cols - 1 - step;
    constexpr int from = which.solves_forward() ? j + 1 : 0, to = which.solves_forward() ? cols : j;
    const T *factors = b + (d + j) * cols;
    auto *solution = reinterpret_cast<real_of<T> *>(a + (d + j) * rows);
#pragma GCC unroll 4
    for (int i = 0; i < tile::high; ++i) {
      x[j][i] = rounded_product<T>(x[j][i], load<T>(factors + j));
      tile::write(solution + i * tile::width, x[j][i]);
#pragma GCC unroll 4
      for (int l = from; l < to; ++l) x[l][i] = add_to(x[l][i], x[j][i], load<T>(factors + l));
    }
  });
}

// Rows from the left-hand triangle: a solved element is spread over a register and meets the packed column below or
// above it. Lanes of other rows take zeros whose signs leave them as they are.
template <class T, triangular_case which, int rows, int cols>
static ZELK_INLINE void substitute_rows(int64_t d, const T *a, T *b, typename product_tile<T, rows, cols>::values &x) {
  using tile = product_tile<T, rows, cols>;
  using R = real_of<T>;
  using V = typename tile::V;
  for_constants<rows>([&](auto step) __attribute__((always_inline)) {
    constexpr int r = which.solves_forward() ? step : rows - 1 - step;
    constexpr int from = which.solves_forward() ? r + 1 : 0, to = which.solves_forward() ? rows : r;
    constexpr int home = r * parts<T> / tile::width;
    const T *column = a + (d + r) * rows;
    const T factor = load<T>(column + r);
    V solution[cols];
#pragma GCC unroll 4
    for (int j = 0; j < cols; ++j) {
      V &own = x[j][home];
      if constexpr (rows == 1) {
        own = solution[j] = rounded_product<T>(own, factor);
      } else {
        constexpr detail::one_element element{r * parts<T> - home * tile::width, parts<T>};
        solution[j] = rounded_product<T>(pick_lanes<lanes<V>, element>(own, own), factor);
        own = tile::template rows_from<home, r, r + 1>(solution[j], own);
      }
      T *to_panel = b + (d + r) * cols + j;
      if constexpr (is_complex<T>)
        store(to_panel, pick_lanes<2, detail::one_element{0, 2}>(solution[j], solution[j]));
      else if constexpr (rows == 1)
        store(to_panel, solution[j]);
      else
        store(to_panel, R(solution[j][0]));
    }
    for_constants<tile::high>([&](auto i) __attribute__((always_inline)) {
      if constexpr (tile::holds_any(i, from, to)) {
        const V p = tile::read(reinterpret_cast<const R *>(column) + i * tile::width);
#pragma GCC unroll 4
        for (int j = 0; j < cols; ++j) {
          const V s = tile::template rows_from<i, from, to>(solution[j], V{});
          if constexpr (is_complex<T>) {
            const V re = tile::template rows_from<i, from, to>(real_parts(p), broadcast<V>(-0.0));
            const V im = tile::template rows_from<i, from, to>(imaginary_parts(p), broadcast_pair<V>(0.0, -0.0));
            x[j][i] = add_alternating(x[j][i] + s * re, swap_pairs(s) * im);
          } else {
            x[j][i] = fma(tile::template rows_from<i, from, to>(p, broadcast<V>(-0.0)), s, x[j][i]);
          }
        }
      }
    });
  });
}

template <class T, triangular_case which, int rows, int cols>
[[gnu::noinline]] static void solve_tile(int64_t solved, int64_t k, T *a, T *b, T *c, int64_t ldc, term_order order) {
  using tile = product_tile<T, rows, cols>;
  constexpr int steps = which.left ? rows : cols;
  const int64_t from = which.solves_forward() ? 0 : k - solved, d = which.solves_forward() ? solved : from - steps;
  tile::prefetch(c, ldc);
  typename tile::sums sum = {};
  tile::add(solved, a + from * rows, b + from * cols, sum, order);
  typename tile::values x;
  tile::combine(sum, x);
  tile::add_old(c, ldc, x);
  if constexpr (which.left)
    substitute_rows<T, which, rows, cols>(d, a, b, x);
  else
    substitute_columns<T, which, rows, cols>(d, a, b, x);
  tile::store_all(x, c, ldc);
}

template <class T, triangular_case which, term_order order>
static void kinfo_solve_triangle(const void *, const zelk_gemm_matrix *a_panel, const zelk_gemm_matrix *b_panel,
                                 const void *, const zelk_gemm_matrix *block, const int64_t *offset) {
  constexpr bool backward = !which.solves_forward();
  const int64_t k = a_panel->rows, extent = which.left ? block->rows : block->cols;
  T *a = static_cast<T *>(a_panel->base), *b = static_cast<T *>(b_panel->base);
  for_strips<gemm_tile<T>::rows, which.left && backward>(block->rows, [&](int64_t i, auto rows) {
    for_strips<gemm_tile<T>::cols, !which.left && backward>(block->cols, [&](int64_t j, auto cols) {
      const int64_t start = which.left ? i : j, end = start + (which.left ? rows : cols);
      solve_tile<T, which, rows, cols>(*offset + (backward ? extent - end : start), k, a + i * k, b + j * k,
                                       static_cast<T *>(block->base) + i + j * block->ld, block->ld, order);
    });
  });
}

template <class T> zelk_gemm_multiplier *triangular_solver(triangular_case which, bool reproducible) {
  return for_case(which, [&](auto constant) -> zelk_gemm_multiplier * {
    return reproducible ? kinfo_solve_triangle<T, constant.value, term_order::strict>
                        : kinfo_solve_triangle<T, constant.value, term_order::quick>;
  });
}

template zelk_gemm_multiplier *triangular_solver<float>(triangular_case, bool);
template zelk_gemm_multiplier *triangular_solver<double>(triangular_case, bool);
template zelk_gemm_multiplier *triangular_solver<zelk_complex_float>(triangular_case, bool);
template zelk_gemm_multiplier *triangular_solver<zelk_complex_double>(triangular_case, bool);

} // namespace zelk
