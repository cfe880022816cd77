// Products with a matrix in tiles of diagonals: an entry multiplies eight neighbouring elements of x.
#include "rounding/products.h"
#include "storage/rows_in_registers.h"
#include "zelk_avx2/sparse_esb.h"

namespace zelk::ZELK_WIDTH {

// Computes y = alpha·A·x + beta·y for tiles of eight rows whose entries are pieces of diagonals.
// The pointers to first columns and values run on from tile to tile, so the tiles have to be taken
// in order, from the first entry on. Full tiles and the shorter last one share one body, which is
// compiled once for each case.
constexpr int tile_rows = 8;

template <class T> struct tile_range {
  index_t tiles, tail_rows, cols;
  const index_t *tile_start, *first_col;
  const T *values;
};

template <class T> static void multiply_tiles(tile_range<T> a, T alpha, T beta, const T *x, T *y) {
  using rows_of = row_registers<T, tile_rows>;
  using V = typename rows_of::V;
  constexpr int count = rows_of::count, width = rows_of::width;
  // When beta is zero, y is only written, so a NaN left in it can't reach the result.
  const bool reads_y = !is_zero(beta);
  const V factor = broadcast_element<V>(alpha), y_factor = broadcast_element<V>(beta);

  const auto multiply = [&]<bool partial>(std::bool_constant<partial>, int64_t i, int64_t rows) {
    V sums[count] = {};
    const int64_t entries = int64_t(load<index_t>(a.tile_start + i + 1)) - load<index_t>(a.tile_start + i);
    for (int64_t p = 0; p < entries; ++p, ++a.first_col, a.values += tile_rows) {
      prefetch_ahead<tile_rows>(a.values);
      const int64_t column = load<index_t>(a.first_col);
      const T *elements = x + column;
      T inside[tile_rows];
      // With 10 columns, column 2 is the last that can be loaded directly, for it reaches element
      // 9. Column 3 goes through the buffer, and its eighth row gets zero.
      if (partial || column < 0 || column > int64_t(a.cols) - tile_rows) {
        // Rows whose column lies outside the matrix, or that don't exist, get zeros.
        for (int64_t r = 0; r < tile_rows; ++r)
          inside[r] = r < rows && column + r >= 0 && column + r < a.cols ? load<T>(x + (column + r)) : T{};
        elements = inside;
      }
#pragma GCC unroll 4
      for (int r = 0; r < count; ++r) {
        // In the last tile rows - at may be negative: 3 rows of double leave -1 for the second
        // register, which is then loaded as zeros and not stored.
        const int at = r * width;
        sums[r] = add_half_fused<T>(sums[r], load_rows<partial, V>(a.values + at, rows - at), load<V>(elements + at));
      }
    }
#pragma GCC unroll 4
    for (int r = 0; r < count; ++r) {
      const int at = r * width;
      const V fresh =
          reads_y ? add_half_fused<T>(times<T>(load_rows<partial, V>(y + at, rows - at), y_factor), factor, sums[r])
                  : times<T>(factor, sums[r]);
      store_rows<partial>(y + at, fresh, rows - at);
    }
    y += tile_rows;
  };

  for (int64_t i = 0; i < a.tiles; ++i) multiply(std::false_type{}, i, tile_rows);
  // The shorter tile follows the full ones and isn't counted in tiles.
  if (a.tail_rows > 0) multiply(std::true_type{}, std::max<int64_t>(a.tiles, 0), a.tail_rows);
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

#define KERNEL(letter, T)                                                                                              \
  void ZELK_SPARSE(letter##_dia_mv_ker) ZELK_SPARSE_DIA_MV(index_t, , T) {                                             \
    multiply_tiles<T>({tiles, tail_rows, cols, tile_start, first_col, values}, alpha, beta, x, y);                     \
  }
KERNEL(s, float)
KERNEL(d, double)
KERNEL(c, zelk_complex_float)
KERNEL(z, zelk_complex_double)
