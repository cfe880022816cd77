// The diagonal blocks of triangular solves: what is solved already enters as a product, the rest by substitution in
// registers.
#include "blas/gemm/tile.h"
#include "blas/gemm/triangular/triangular.h"
#include "simd/transpose.h"

namespace zelk {

// t + x·p: one rounding, or all products and sums of complex numbers rounded, never a finished product.
template <class T, class V> static ZELK_INLINE V add_to(V t, V x, T p) {
  // For x = 1 + 2i and p = 3 + 4i the first argument adds (3, 6) to t and the second is (8, 4).
  // Subtracted in real lanes and added in imaginary ones, they give -5 + 10i.
  if constexpr (is_complex<T>)
    return add_alternating(t + x * broadcast<V>(p.re), swap_pairs(x) * broadcast<V>(p.im));
  else
    return fma(broadcast<V>(p), x, t);
}

// Columns from the right-hand triangle: each lies in registers of its own.
template <class T, triangular_case which, int rows, int cols> static ZELK_INLINE void
substitute_columns(int64_t d, T *a, const T *b, typename product_tile<T, rows, cols>::values &x) {
  using tile = product_tile<T, rows, cols>;
  unrolled<cols>([&]<int step>() __attribute__((always_inline)) {
    constexpr int j = which.solves_forward() ? step : cols - 1 - step;
    // The columns still to be solved. Each takes its share of column j as soon as that is known.
    constexpr int from = which.solves_forward() ? j + 1 : 0, to = which.solves_forward() ? cols : j;
    const T *factors = b + (d + j) * cols;
    // The solution also goes into the left panel at its own depth, where add_solved finds it for
    // the next columns of this strip.
    auto *solution = reinterpret_cast<real_of<T> *>(a + (d + j) * rows);
#pragma GCC unroll 4
    for (int i = 0; i < tile::high; ++i) {
      // The packed diagonal is already inverted and the other factors negated. Take a diagonal of
      // 4 and 2 with 3 between them, and right-hand sides 8 and 10: the first solution is 8 * 0.25
      // = 2, the second (10 + 2 * -3) * 0.5 = 2.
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
  unrolled<rows>([&]<int step>() __attribute__((always_inline)) {
    constexpr int r = which.solves_forward() ? step : rows - 1 - step;
    constexpr int from = which.solves_forward() ? r + 1 : 0, to = which.solves_forward() ? rows : r;
    // The register of a column of x that holds row r.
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
        // Row r is spread over all lanes before the multiplication, since the updates below need
        // it in each of them. Just lane r of the tile takes the result; its neighbours still hold
        // unsolved or finished rows.
        solution[j] = rounded_product<T>(pick_lanes<lanes<V>, element>(own, own), factor);
        own = tile::template rows_from<home, r, r + 1>(solution[j], own);
      }
      // The right-hand panel keeps the columns of one depth next to each other, so one element per
      // column is written. Later strips of rows read it from there.
      T *to_panel = b + (d + r) * cols + j;
      if constexpr (is_complex<T>)
        store(to_panel, pick_lanes<2, detail::one_element{0, 2}>(solution[j], solution[j]));
      else if constexpr (rows == 1)
        store(to_panel, solution[j]);
      else
        store(to_panel, R(solution[j][0]));
    }
    unrolled<tile::high>([&]<int i>() __attribute__((always_inline)) {
      if constexpr (tile::holds_any(i, from, to)) {
        const V p = tile::read(reinterpret_cast<const R *>(column) + i * tile::width);
#pragma GCC unroll 4
        for (int j = 0; j < cols; ++j) {
          // Both factors are masked, not just one: an infinity or NaN left in either would turn
          // the product with zero into NaN and spoil a row that is already solved.
          const V s = tile::template rows_from<i, from, to>(solution[j], V{});
          if constexpr (is_complex<T>) {
            const V re = tile::template rows_from<i, from, to>(real_parts(p), broadcast<V>(-0.0));
            // In masked lanes the real product is +0, which is subtracted, and the imaginary one
            // -0, which is added. Neither changes a value, not even the sign of a zero.
            const V im = tile::template rows_from<i, from, to>(imaginary_parts(p), broadcast_pair<V>(0.0, -0.0));
            x[j][i] = add_alternating(x[j][i] + s * re, swap_pairs(s) * im);
          } else {
            // A masked lane computes -0.0 * 0 + x, which is x, with the sign of a zero kept.
            x[j][i] = fma(tile::template rows_from<i, from, to>(p, broadcast<V>(-0.0)), s, x[j][i]);
          }
        }
      }
    });
  });
}

// What is solved already, and the right-hand sides.
template <class T, triangular_case which, int rows, int cols>
static ZELK_INLINE void add_solved(int64_t solved, int64_t k, const T *a, const T *b, const T *c, int64_t ldc,
                                   term_order order, typename product_tile<T, rows, cols>::values &x) {
  using tile = product_tile<T, rows, cols>;
  // Going backward, solved depths lie at the panel's end: with k = 10 and 4 solved they are 6 to
  // 9. With none solved the panel is not read, which is why the driver need not fill it for a
  // first block.
  const int64_t from = which.solves_forward() ? 0 : k - solved;
  tile::prefetch(c, ldc);
  typename tile::sums sum = {};
  tile::add(solved, a + from * rows, b + from * cols, sum, order);
  tile::combine(sum, x);
  // The packed triangle is negated, so adding the old C gives the right-hand side less the solved
  // part. The products are summed on their own first.
  tile::add_old(c, ldc, x);
}

template <class T, triangular_case which, int rows, int cols>
[[gnu::noinline]] static void solve_tile(int64_t solved, int64_t k, T *a, T *b, T *c, int64_t ldc, term_order order) {
  constexpr int steps = which.left ? rows : cols;
  // The depth of the tile's lowest row or column in either direction. For k = 12, 4 solved and 4
  // steps, backward gives 4: the tile covers 4 to 7 and the solved part 8 to 11.
  const int64_t d = which.solves_forward() ? solved : k - solved - steps;
  typename product_tile<T, rows, cols>::values x;
  add_solved<T, which, rows, cols>(solved, k, a, b, c, ldc, order, x);
  if constexpr (which.left)
    substitute_rows<T, which, rows, cols>(d, a, b, x);
  else
    substitute_columns<T, which, rows, cols>(d, a, b, x);
  // The panel got the solution during substitution; this puts it into B.
  product_tile<T, rows, cols>::store_all(x, c, ldc);
}

// ---- whole strips of rows ----

// Each row of a strip waits for the one before it. Columns lie in the lanes here, several registers of them, so that
// there is enough to do meanwhile.
template <class T, triangular_case which, int registers>
[[gnu::noinline]] static void substitute_abreast(int64_t k, const T *a, T *b, T *c, int64_t ldc) {
  // Registers are 32 bytes wide and hold w columns of one row. The number of rows must be a
  // multiple of w, for the square transposes, and of together, for the groups below.
  constexpr int rows = gemm_tile<T>::rows, cols = gemm_tile<T>::cols, w = 32 / sizeof(T), together = rows % 4 ? 3 : 4;
  using V = elements<T, w>;
  V x[rows][registers];
  const auto for_squares = [&](const auto &body) __attribute__((always_inline)) {
    for (int i = 0; i < rows; i += w) {
#pragma GCC unroll 2
      for (int g = 0; g < registers; ++g) body(i, g, c + i + g * w * ldc);
    }
  };
  for_squares([&](int i, int g, const T *from) __attribute__((always_inline)) {
    V tile[w];
#pragma GCC unroll 8
    // Reads w columns of w rows and turns them, so that x[r][g] holds row r of w neighbouring
    // columns.
    for (int j = 0; j < w; ++j) tile[j] = load<V>(from + j * ldc);
    transpose<parts<T>>(tile);
#pragma GCC unroll 8
    for (int j = 0; j < w; ++j) x[i + j][g] = tile[j];
  });

  const auto row = [](int step) { return which.solves_forward() ? step : rows - 1 - step; };
  for (int first = 0; first < rows; first += together) {
    // The group's rows are worked on in local copies, and x gets a row when it is solved.
    V own[together][registers];
    const auto take = [&](int i, const V *solution, const T *column) __attribute__((always_inline)) {
      const T factor = load<T>(column + row(first + i));
#pragma GCC unroll 2
      for (int g = 0; g < registers; ++g) own[i][g] = add_to(own[i][g], solution[g], factor);
    };
#pragma GCC unroll 4
    for (int i = 0; i < together; ++i) {
#pragma GCC unroll 2
      for (int g = 0; g < registers; ++g) own[i][g] = x[row(first + i)][g];
    }
    // First the group catches up with all rows solved by earlier groups. Only after that do its
    // own rows depend on nothing but each other.
    for (int step = 0; step < first; ++step) {
#pragma GCC unroll 4
      for (int i = 0; i < together; ++i) take(i, x[row(step)], a + row(step) * rows);
    }
#pragma GCC unroll 4
    for (int step = 0; step < together; ++step) {
      const int r = row(first + step);
      const T factor = load<T>(a + r * rows + r);
#pragma GCC unroll 2
      for (int g = 0; g < registers; ++g) {
        const V solution = own[step][g] = x[r][g] = rounded_product<T>(own[step][g], factor);
        // One register covers w columns, which take w * k elements of the panel. If w is twice
        // cols, its halves belong to two neighbouring strips, cols * k elements apart.
        T *to = b + r * cols + g * w * k;
        if constexpr (w == cols) {
          store(to, solution);
        } else {
          store(to, low_half(solution));
          store(to + cols * k, high_half(solution));
        }
      }
#pragma GCC unroll 4
      // Rows of the group that are still open take the new solution at once, as the next step
      // solves one of them.
      for (int i = step + 1; i < together; ++i) take(i, own[step], a + r * rows);
    }
  }

  for_squares([&](int i, int g, T *to) __attribute__((always_inline)) {
    V tile[w];
#pragma GCC unroll 8
    for (int j = 0; j < w; ++j) tile[j] = x[i + j][g];
    transpose<parts<T>>(tile);
#pragma GCC unroll 8
    for (int j = 0; j < w; ++j) store(to + j * ldc, tile[j]);
  });
}

template <class T, triangular_case which> [[gnu::noinline]] static void
prepare_tile(int64_t solved, int64_t k, const T *a, const T *b, T *c, int64_t ldc, term_order order) {
  using tile = product_tile<T, gemm_tile<T>::rows, gemm_tile<T>::cols>;
  typename tile::values x;
  add_solved<T, which, gemm_tile<T>::rows, gemm_tile<T>::cols>(solved, k, a, b, c, ldc, order, x);
  // C holds half-finished values from here until substitute_abreast reads them back and replaces
  // them by the solution.
  tile::store_all(x, c, ldc);
}

// Solves as many columns as fill registers, and returns how many.
template <class T, triangular_case which> static int64_t solve_strip(int64_t solved, int64_t n, int64_t k, const T *a,
                                                                     T *b, T *c, int64_t ldc, term_order order) {
  constexpr int rows = gemm_tile<T>::rows, cols = gemm_tile<T>::cols, w = 32 / sizeof(T);
  // Columns that do not fill a register are left to the caller: with n = 11 and w = 4, 8 are
  // solved here and 3 remain.
  const int64_t d = which.solves_forward() ? solved : k - solved - rows, whole = n / w * w;
  for_strips<2>(n / w, [&](int64_t group, auto registers) {
    const int64_t start = group * w;
    // All columns of the group must be prepared before the substitution, which takes them abreast.
    // Stepping by cols matches the strips of the right-hand panel.
    for (int64_t j = start; j < start + registers * w; j += cols)
      prepare_tile<T, which>(solved, k, a, b + j * k, c + j * ldc, ldc, order);
    substitute_abreast<T, which, registers>(k, a + d * rows, b + start * k + d * cols, c + start * ldc, ldc);
  });
  return whole;
}

template <class T, triangular_case which, term_order order>
static void kinfo_solve_triangle(const void *, const zelk_gemm_matrix *a_panel, const zelk_gemm_matrix *b_panel,
                                 const void *, const zelk_gemm_matrix *block, const int64_t *offset) {
  constexpr bool backward = !which.solves_forward();
  const int64_t k = a_panel->rows, extent = which.left ? block->rows : block->cols, ldc = block->ld;
  T *a = static_cast<T *>(a_panel->base), *b = static_cast<T *>(b_panel->base);
  // From the left, strips of rows depend on each other, so a backward solve starts with the last
  // one. From the right they are independent, and the order matters among the columns.
  for_strips<gemm_tile<T>::rows, which.left && backward>(block->rows, [&](int64_t i, auto rows) {
    T *c = static_cast<T *>(block->base) + i;
    // Adds what this triangle has solved to what was solved before it. With extent 10 and offset
    // 0, the strip [4, 8) finds 2 solved going backward and 4 going forward.
    const auto solved = [&](int64_t start, int64_t end) { return *offset + (backward ? extent - end : start); };
    int64_t done = 0;
    // Strips of fewer rows than a full tile skip this and go through solve_tile for all their
    // columns.
    if constexpr (which.left && rows == gemm_tile<T>::rows)
      done = solve_strip<T, which>(solved(i, i + rows), block->cols, k, a + i * k, b, c, ldc, order);
    for_strips<gemm_tile<T>::cols, !which.left && backward>(block->cols - done, [&](int64_t behind, auto cols) {
      // The tile's range along the triangle, which is what the count of solved elements depends
      // on: rows from the left, columns from the right.
      const int64_t j = done + behind, start = which.left ? i : j, end = start + (which.left ? rows : cols);
      solve_tile<T, which, rows, cols>(solved(start, end), k, a + i * k, b + j * k, c + j * ldc, ldc, order);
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
