// Products with a matrix in slices: the sums of a slice's rows lie side by side in registers, and every column step
// adds an entry to each.
#include "rounding/scaling.h"
#include "storage/rows_in_registers.h"
#include "zelk_avx2/sparse_esb.h"

namespace zelk::ZELK_WIDTH {

// A range of slices, as the kernels get it.
template <class T> struct slice_range {
  // The slices are first to end - 1, a shorter last one included; tail_rows is 0 when that is
  // full. The arrays begin with the range's own first slice, and so does y. Only x is given from
  // its beginning, since columns are numbered over the whole matrix.
  index_t first, end, tail_rows;
  const T *values;
  const index_t *columns, *start, *stop;

  // Slices 2 to 5 with 3 rows in the last give 6 - 2 - 1 = 3 full ones, at positions 0 to 2. The
  // result is then also the position of the short slice.
  int64_t full() const { return int64_t(end) - first - (tail_rows != 0); }
  // Entries of slice i.
  int64_t entries(int64_t i) const { return int64_t(load<index_t>(stop + i)) - load<index_t>(start + i); }
};

// ---- slices of 8 and of 4 rows ----

template <class T, int height, bool with_dot>
static void multiply_slices(slice_range<T> a, const T *x, T *y, T *dot, T alpha, T beta) {
  using rows_of = row_registers<T, height>;
  using V = typename rows_of::V;
  // For height 8, float needs one register of 8 rows, double two of 4, and double complex four of
  // 2.
  constexpr int count = rows_of::count, width = rows_of::width;
  const bool reads_y = !is_zero(beta);
  const V factor = broadcast_element<V>(alpha), y_factor = broadcast_element<V>(beta);
  // The dot product pairs each row of y with the element of x of the same number, so this pointer
  // skips the rows before the range.
  const T *x_rows = x + int64_t(a.first) * height;
  V dots[count] = {};

  const auto multiply = [&]<bool partial>(std::bool_constant<partial>, int64_t i, int64_t rows) {
    V sums[count] = {};
    const int64_t entries = a.entries(i);
    // Each step takes one entry from every row of the slice. Values and columns move along with it
    // and stand at the next slice when the loop ends.
    for (int64_t p = 0; p < entries; p += height, a.values += height, a.columns += height) {
      prefetch_ahead<height>(a.values);
      prefetch_ahead<height>(a.columns);
#pragma GCC unroll 4
      for (int r = 0; r < count; ++r) {
        const int at = r * width;
        sums[r] = add_half_fused<T>(sums[r], load_rows<partial, V>(a.values + at, rows - at),
                                    gather_rows<partial, V>(x, a.columns + at, rows - at));
      }
    }
#pragma GCC unroll 4
    for (int r = 0; r < count; ++r) {
      const int at = r * width;
      V fresh = times<T>(factor, sums[r]);
      // Without beta, y isn't read, and what stood there before can't matter.
      if (reads_y) fresh = add_half_fused<T>(fresh, y_factor, load_rows<partial, V>(y + at, rows - at));
      store_rows<partial>(y + at, fresh, rows - at);
      if constexpr (with_dot) {
        // Rows that don't exist must add nothing, also when alpha is infinite.
        if (partial) fresh = load_rows<partial, V>(y + at, rows - at);
        dots[r] = add_half_fused<T>(dots[r], load_rows<partial, V>(x_rows + at, rows - at), fresh);
      }
    }
    y += height;
    x_rows += height;
  };

  const int64_t full = a.full();
  for (int64_t i = 0; i < full; ++i) multiply(std::false_type{}, i, height);
  if (a.tail_rows != 0) multiply(std::true_type{}, full, a.tail_rows);
  // The sums run over the whole range and are folded once. The result replaces what was in dot.
  if constexpr (with_dot) store(dot, fold_rows<T>(dots));
}

// ---- slices of any height ----

// The rows of a slice of double complex that don't fill a group of four.
template <class V> ZELK_INLINE V add_single_row(V sum, V a, V x) {
  // With a = 1 + 2i and x = 3 + 4i the real part gains 3·1 - 4·2 = -5 and the imaginary part 3·2 +
  // 4·1 = 10. The real part joins the sum before the crossed product is taken off, while the
  // imaginary products are added up first; another order would round differently.
  const V real = real_parts(x), crossed = imaginary_parts(x) * swap_pairs(a);
  return combine_parts(fma(real, a, sum) - crossed, fma(real, a, crossed) + sum);
}

// total + x·y over the rows of one slice: whole groups in partial sums that meet crosswise, then row by row.
template <class T> static T add_slice_dot(T total, const T *x, const T *y, int64_t rows, bool reads_y) {
  int64_t i = 0;
  if constexpr (is_complex<T>) {
    using V = reg<real_of<T>>;
    constexpr int width = 32 / sizeof(T);
    // Pairs of registers are only used when at least one pair is full. For 11 rows of float
    // complex, 8 go through them and 3 follow singly.
    if (rows >= 2 * width) {
      V low{}, high{};
      for (; rows - i >= 2 * width; i += 2 * width) {
        low = plain_step::add<T, true>(low, load<V>(y + i), load<V>(x + i));
        high = plain_step::add<T, true>(high, load<V>(y + i + width), load<V>(x + i + width));
      }
      total = plus(total, fold_all<T>(low + high));
    }
    for (; i < rows; ++i) {
      const T a = load<T>(x + i), b = y[i];
      // A plain product: neither factor is conjugated.
      total = {(total.re + a.re * b.re) - a.im * b.im, (total.im + a.re * b.im) + a.im * b.re};
    }
  } else {
    // The two branches group and round the sums differently, so the last bits of a dot product can
    // depend on whether beta is zero.
    if (reads_y) {
      using V = reg<T>;
      V sum{};
      for (; rows - i >= lanes<V>; i += lanes<V>) sum += load<V>(x + i) * load<V>(y + i);
      if (i > 0) total += fold_all<T>(sum);
    } else if (rows >= 16) {
      using V = reg<T, 4>;
      V sum[4] = {};
      for (; rows - i >= 16; i += 16) {
#pragma GCC unroll 4
        for (int q = 0; q < 4; ++q) sum[q] = fma(load<V>(y + i + 4 * q), load<V>(x + i + 4 * q), sum[q]);
      }
      // For float the sums meet as (0 + 1) + (2 + 3), for double as (0 + 2) + (1 + 3).
      constexpr int next = std::is_same_v<T, float> ? 1 : 2; // the first sum's partner
      total += fold_all<T>((sum[0] + sum[next]) + (sum[3 - next] + sum[3]));
    }
    // Takes what the registers left over, or all rows when there were too few to fill them.
    for (; i < rows; ++i) total = total + load<T>(x + i) * y[i];
  }
  return total;
}

// The form for a height known only at run time. Unlike the fixed one, it finishes one register of
// rows over all entries before it turns to the next, so values and columns stay in place until the
// slice is done.
template <class T, bool with_dot>
static void multiply_slices(index_t height, slice_range<T> a, const T *x, T *y, T *dot, T alpha, T beta) {
  using V = reg<real_of<T>>;
  // Only double complex treats rows beyond the last whole group of four in another way; with a
  // group of 1 that case falls away.
  constexpr int width = 32 / sizeof(T), group = std::is_same_v<T, zelk_complex_double> ? 4 : 1;
  const bool reads_y = !is_zero(beta);
  const T *x_rows = x + int64_t(a.first) * height;
  T total{};

  const auto multiply = [&](int64_t i, int64_t rows) {
    // Holds the new y of one slice of up to 32 rows for the dot product. Whole registers are
    // stored here even when only some of their rows exist, hence the extra room.
    T fresh[32 + width];
    const int64_t entries = a.entries(i);
    const auto multiply_rows = [&]<bool partial>(std::bool_constant<partial>, int64_t at) {
      V sum{};
      // Entries of the same row lie height apart, so starting at the register's first row and
      // stepping by height stays in its rows.
      for (int64_t p = at; p < entries; p += height) {
        const V value = load_rows<partial, V>(a.values + p, rows - at);
        const V element = gather_rows<partial, V>(x, a.columns + p, rows - at);
        // With 7 rows the limit is 7 / 4 * 4 = 4: rows 0 to 3 take the plain step, rows 4 to 6 the
        // single one.
        if (group > 1 && at >= rows / group * group)
          sum = add_single_row(sum, value, element);
        else
          sum = plain_step::add<T, false>(sum, value, element);
      }
      V old{};
      if (reads_y) old = load_rows<partial, V>(y + at, rows - at);
      V result = reads_y ? scaled_sum<scaling_order::y_alpha_s>(alpha, sum, beta, old) : scaled_entry(alpha, sum);
      if constexpr (is_complex<T> && with_dot && wide_index) { // real parts put together from two halves
        if (reads_y) {
          const V y_part = times<T>(broadcast_element<V>(beta), old);
          // Only the real parts are replaced by this sum; the imaginary ones stay as scaled_sum
          // gave them.
          result = combine_parts(times<T>(broadcast_element<V>(alpha), sum) + y_part, result);
        }
      }
      store_rows<partial>(y + at, result, rows - at);
      store(fresh + at, result);
    };
    int64_t at = 0;
    for (; rows - at >= width; at += width) multiply_rows(std::false_type{}, at);
    if (at < rows) multiply_rows(std::true_type{}, at);
    // Only the rows that exist are passed, so what lies behind them in the buffer never enters the
    // total.
    if (with_dot) total = add_slice_dot(total, x_rows, fresh, rows, reads_y);
    // Moves on by whole columns: 20 entries at height 6 become (20 + 5) / 6 * 6 = 24. A slice
    // without entries moves nothing.
    const int64_t stored = entries > 0 ? (entries + height - 1) / height * height : 0;
    a.values += stored;
    a.columns += stored;
    y += height;
    x_rows += height;
  };

  const int64_t full = a.full();
  for (int64_t i = 0; i < full; ++i) multiply(i, height);
  if (a.tail_rows > height) return;
  if (a.tail_rows > 0) multiply(full, a.tail_rows);
  if (with_dot) store(dot, total);
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

// Takes the kernel's parameters by name, so it only works in functions that have all of these.
#define RANGE(T)                                                                                                       \
  slice_range<T> { first_slice, end_slice, tail_rows, values, col_indx, slice_start, slice_end }

// The height becomes part of the name and a template argument, so the number of registers for a
// slice is known when this is compiled.
#define FIXED(letter, T, height)                                                                                       \
  void ZELK_SPARSE(letter##_xESB_SpMV_##height) ZELK_SPARSE_ESB_FIXED_MV(index_t, , T) {                               \
    (void)reserved, (void)unused;                                                                                      \
    multiply_slices<T, height, false>(RANGE(T), x, y, nullptr, alpha, beta);                                           \
  }                                                                                                                    \
  void ZELK_SPARSE(letter##_ESB_SpDOTMV_##height) ZELK_SPARSE_ESB_FIXED_DOTMV(index_t, , T) {                          \
    (void)reserved, (void)unused;                                                                                      \
    multiply_slices<T, height, true>(RANGE(T), x, y, dot, alpha, beta);                                                \
  }

// Each element type gets the heights 8 and 4 and the general form, all with and without the dot
// product. Those without pass a null dot, which is never written because with_dot is false.
#define KERNELS(letter, T)                                                                                             \
  FIXED(letter, T, 8)                                                                                                  \
  FIXED(letter, T, 4)                                                                                                  \
  void ZELK_SPARSE(letter##_xESB_SpMV) ZELK_SPARSE_ESB_MV(index_t, , T) {                                              \
    (void)reserved, (void)unused;                                                                                      \
    multiply_slices<T, false>(slice_height, RANGE(T), x, y, nullptr, alpha, beta);                                     \
  }                                                                                                                    \
  void ZELK_SPARSE(letter##_ESB_SpDOTMV) ZELK_SPARSE_ESB_DOTMV(index_t, , T) {                                         \
    (void)reserved, (void)unused;                                                                                      \
    multiply_slices<T, true>(slice_height, RANGE(T), x, y, dot, alpha, beta);                                          \
  }

KERNELS(s, float)
KERNELS(d, double)
KERNELS(c, zelk_complex_float)
KERNELS(z, zelk_complex_double)
