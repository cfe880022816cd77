// Products with a square of order 8 or 64, stored by columns: whole, or one triangle of it. Eight rows at a time lie
// side by side in registers.
#pragma once

#include "storage/solved_slices.h"

namespace zelk::ZELK_WIDTH {

enum class dense_part { whole, upper, lower };

// y := B·x, or U·x without the diagonal, or y + (L + D)·x. x and y may be the same.
template <dense_part what, int n, class T> static void multiply_dense(const T *block, const T *x, T *y) {
  using rows_of = row_registers<T, slice_rows>;
  using V = typename rows_of::V;
  constexpr int count = rows_of::count, width = rows_of::width;
  // Complex rows take the products behind the first column of their own eight as a whole.
  constexpr bool adds_whole = is_complex<T> && n == 64 && what == dense_part::lower;
  T result[n];
  for (int first = 0; first < n; first += slice_rows) {
    V sums[count] = {};
    if (what == dense_part::lower) {
      for (int r = 0; r < count; ++r) sums[r] = load<V>(y + first + r * width);
    }
    const auto add_column = [&](int j, auto &&add) {
      const V element = broadcast_element<V>(load<T>(x + j));
      unrolled<count>([&]<int r>() {
        add.template operator()<r * width>(sums[r], load<V>(block + j * n + first + r * width), element);
      });
    };
    const auto add_all = []<int>(V &sum, V a, V element) { sum = add_half_fused<T>(sum, a, element); };

    const int begin = what == dense_part::upper ? first + slice_rows : 0;
    const int end = what == dense_part::lower ? first + 1 : n;
    // Columns that cross the diagonal count for some of the rows.
    const auto add_crossing = [&] {
      for (int k = 1; k < slice_rows; ++k) {
        const int64_t above = (int64_t(1) << k) - 1, rows = what == dense_part::upper ? above : ~above;
        add_column(first + k, [&]<int at>(V &sum, V a, V element) {
          const V fresh = adds_whole ? sum + times<T>(a, element) : add_half_fused<T>(sum, a, element);
          sum = replace_rows<T, at>(sum, fresh, rows);
        });
      }
    };
    if (what == dense_part::upper) add_crossing();
    for (int j = begin; j < end; ++j) add_column(j, add_all);
    if (what == dense_part::lower) add_crossing();
    for (int r = 0; r < count; ++r) store(result + first + r * width, sums[r]);
  }
  std::memcpy(static_cast<void *>(y), result, sizeof result);
}

} // namespace zelk::ZELK_WIDTH
