// Products of any block matrix with a vector, block row by block row.
#include <cstring>

#include "rounding/scaling.h"
#include "simd/abreast.h"
#include "simd/unrolled.h"
#include "spblas/bsr/lines.h"
#include "spblas/bsr/walk.h"
#include "zelk_avx2/spblas_bsr.h"

namespace zelk::ZELK_WIDTH {

// Computes y = beta·y + alpha·A·x over a range of block rows. `multiply` chooses the path by block
// size, element type, layout and alpha. For sizes 2 to 6 it usually sums a whole row before alpha
// and beta are applied; otherwise y's part of the row meets beta first and collects one block
// after another. Each block row i writes just the `size` elements of y from i·size on, so calls
// with disjoint ranges write disjoint parts. x must not overlap the part of y being written,
// because it is still read after y has changed.
template <class T> struct row_arguments {
  // The range is half-open: an entry point called with first 3 and last 5 passes 2 and 5, which
  // covers rows 2, 3 and 4.
  int64_t first, last; // block rows, counted from 0
  T alpha, beta;
  block_matrix<T> a;
  const T *x;
  T *y;
};

// ---- blocks of 2 to 6: a whole row is summed before alpha and beta meet it ----

// The blocks of a row are the terms of its sum.
template <int size, int base, class T> constexpr row_sum order_of_blocks() {
  // Floats use lanes up to size 4, other types only at size 2, and column-major blocks never.
  // Row-major floats of size 3 thus get rounded_by_8, while doubles of size 3 fall through to the
  // last return.
  constexpr bool in_lanes = base == 0 && size <= (std::is_same_v<T, float> ? 4 : 2);
  if constexpr (is_complex<T>)
    return in_lanes ? by_lanes<real_of<T>> : row_sum{{{1, 1}}};
  else if constexpr (in_lanes)
    return size == 2 ? rounded_by_4 : size == 3 ? rounded_by_8 : half_rounded_by_8;
  else
    return {{{1, 1, !(std::is_same_v<T, double> && base == 1 && size == 2)}}};
}

template <int size, int base, class T> struct small_blocks {
  using E = element_register<T>;
  using S = abreast<E, size>;
  static constexpr bool packed = false;
  // The last row of some row-major blocks is summed by itself.
  static constexpr bool has_own_last =
      base == 0 && ((size == 5 && !is_complex<T>) || (size == 3 && std::is_same_v<T, double>));

  const block_matrix<T> &a;
  const T *x;

  template <bool rounded> ZELK_INLINE void add(S &sums, int64_t position) const {
    // Block column j faces x from j·size on: with size 4, column 3 starts at x[12].
    const T *const block = a.block(position), *const part = x + a.column(position) * size;
    prefetch_behind(block, size * size);
#pragma GCC unroll 6
    // Each row of the block has its own running sum, which carries over from block to block. The
    // loop stops one row short when the last row is summed below.
    for (int i = 0; i < size - has_own_last; ++i) {
#pragma GCC unroll 6
      // Column-major blocks are stepped through by k·size, row-major ones by k. Size 3, i = 1, k =
      // 2 reads entry 7 or entry 5.
      for (int k = 0; k < size; ++k)
        sums.of[i] = plain_step::add<T, rounded>(sums.of[i], load<E>(block + (base ? k * size + i : i * size + k)),
                                                 load<E>(part + k));
    }
    if constexpr (has_own_last) {
      const T *const line = block + (size - 1) * size;
      const auto product = [=](int k) { return load<T>(line + k) * load<T>(part + k); };
      T &sum = sums.of[size - 1];
      // The grouping fixes where rounding happens, so regrouping can change the last bits. Size 3
      // fuses product 0 into the running sum, then adds products 1 and 2 as a rounded pair. Size 5
      // completes the block's own sum first and then adds it.
      if constexpr (size == 3)
        sum = fma(load<T>(line), load<T>(part), sum) + (product(1) + product(2));
      else
        sum = sum + fma(load<T>(line + 4), load<T>(part + 4), (product(0) + product(2)) + (product(1) + product(3)));
    }
  }
};

template <int size, int base, class T> static void multiply_small(const row_arguments<T> &in) {
  using E = element_register<T>;
  const block_matrix<T> a = in.a;
  const T alpha = in.alpha, beta = in.beta;
  constexpr bool is_d1 = std::is_same_v<T, double> && base == 1;
  for (int64_t i = in.first; i < in.last; ++i) {
    // A row whose end lies before its begin is clamped to an empty range.
    const auto sums = sum_row<order_of_blocks<size, base, T>()>(a.begin(i), std::max(a.begin(i), a.end(i)),
                                                                small_blocks<size, base, T>{a, in.x});
    T *const y = in.y + i * size;
#pragma GCC unroll 6
    for (int r = 0; r < size; ++r) {
      if constexpr (is_complex<T>) {
        const E t = times<T>(sums.of[r], broadcast_element<E>(alpha));
        // With beta zero the old y is not read, so a NaN or infinity left there can't reach the
        // result.
        store(y + r, is_zero(beta) ? t : add_half_fused<T>(t, load<E>(y + r), broadcast_element<E>(beta)));
      } else if constexpr (is_d1 && size > 2) {
        store(y + r, is_zero(beta) ? alpha * sums.of[r] : alpha * sums.of[r] + beta * load<T>(y + r));
      } else {
        put_sum<is_d1 ? scaling_order::y_s_alpha : scaling_order::alpha_s_y>(alpha, sums.of[r], beta, y + r);
      }
    }
  }
}

// ---- other sizes: y is scaled first, then every block adds to it ----

// Calls add(block, x, y) for all blocks.
template <class T, class Add> static void add_to_scaled(const row_arguments<T> &in, const Add &add) {
  const block_matrix<T> a = in.a;
  for (int64_t i = in.first; i < in.last; ++i) {
    T *const y = in.y + i * a.size;
    // Scaling comes before the blocks and once per row, so beta is applied even when a row has no
    // blocks.
    scale_all(a.size, in.beta, y);
    for_blocks(a, i, [&](const T *block, int64_t j) { add(block, in.x + j * a.size, y); });
  }
}

// Every line is a dot of its own order.
template <row_sum order, class T> static void multiply_in_order(const row_arguments<T> &in) {
  using E = element_register<T>;
  // Alpha enters through `lines`; the loop below adds its products to the scaled y without
  // multiplying again.
  const scaled_lines<T> lines{in.alpha, in.a.size};
  add_to_scaled(in, [=](const T *block, const T *x, T *y) {
    for (int64_t i = 0; i < lines.size; ++i)
      store(y + i, sum_row<order>(0, lines.size, lines.products(block + i * lines.size, x), load<E>(y + i)));
  });
}

// Column-major blocks of doubles, in which nothing is fused.
static void multiply_rounded(const row_arguments<double> &in) {
  const double alpha = in.alpha;
  // Size 10 gives straight = 8, so elements 0 to 7 and elements 8 and 9 take different branches
  // below.
  const int64_t size = in.a.size, straight = size / 4 * 4;
  add_to_scaled(in, [=](const double *block, const double *x, double *y) {
    in_lanes<double>(0, size, [=]<class V>(V, int64_t i) {
      V sum = load<V>(y + i);
      for (int64_t k = 0; k < size; ++k) {
        const V a = load<V>(block + k * size + i);
        const double by = load<double>(x + k);
        // Both forms equal a·alpha·x, but the first rounds alpha·x and the second a·alpha, so they
        // can differ in the last bits.
        sum = sum + (i < straight ? a * broadcast<V>(alpha * by) : a * broadcast<V>(alpha) * broadcast<V>(by));
      }
      store(y + i, sum);
    });
  });
}

// Row-major blocks of doubles with alpha = 1. The products of a line meet before they reach y, which stays in
// registers.
template <int size> [[maybe_unused]] static void multiply_unscaled(const row_arguments<double> &in) {
  // Alpha is never read here, and `size` must equal in.a.size; the caller checks both.
  for (int64_t i = in.first; i < in.last; ++i) {
    double *const y = in.y + i * size, sums[size];
    scale_all(size, in.beta, y);
    // The copy must follow the scaling, since sums start from beta·y and overwrite y after the
    // row's last block.
    std::memcpy(sums, y, sizeof sums);
    for_blocks(
        in.a, i, [&](const double *block, int64_t j) __attribute__((always_inline)) {
          const in_a_row<double> x{in.x + j * size};
#pragma GCC unroll 8
          for (int r = 0; r < size; ++r)
            sums[r] = sums[r] + sum_row<rounded_by_4>(0, size, products_of(in_a_row<double>{block + r * size}, x));
        });
    std::memcpy(y, sums, sizeof sums);
  }
}

// With blocks of 14 and 18 whole fours of them meet beta·y first.
[[maybe_unused]] static void multiply_unscaled(const row_arguments<double> &in) {
  const int64_t size = in.a.size;
  const block_matrix<double> a = in.a;
  for (int64_t i = in.first; i < in.last; ++i) {
    double *const y = in.y + i * size;
    // True means that beta is still owed to y and the first block has to apply it.
    bool is_first = in.beta != 0; // y isn't scaled yet
    // With beta zero, or with no block to apply it, y is scaled right away.
    if (!is_first || a.begin(i) >= a.end(i)) scale_all(size, in.beta, y);
    for_blocks(a, i, [&](const double *block, int64_t j) {
      const double *const x = in.x + j * size;
      for (int64_t r = 0; r < size; ++r) {
        const double *const line = block + r * size;
        // Leaves out the last two products: 12 of 14 or 16 of 18 are summed here, and the
        // remaining pair is added at the store.
        const double sum = sum_row<by_4>(0, size - 2, products_of(in_a_row<double>{line}, in_a_row<double>{x}));
        const auto product = [=](int64_t k) { return load<double>(line + k) * load<double>(x + k); };
        const double old = load<double>(y + r);
        store(y + r, (is_first ? fma(in.beta, old, sum) : sum + old) + (product(size - 2) + product(size - 1)));
      }
      // Cleared only after all lines of the first block, because each line has to apply beta to
      // its own element exactly once.
      is_first = false;
    });
  }
}

template <int base, class T> static void multiply(const row_arguments<T> &in) {
  constexpr bool is_double = std::is_same_v<T, double>, is_float = std::is_same_v<T, float>;
  const int64_t size = in.a.size;
  if constexpr (is_double && base == 0 && !wide_index) {
    // Entry i serves size i + 3, so the six entries cover sizes 3 to 8, and the range check below
    // keeps the index inside the table.
    static constexpr auto unscaled = table_of<6>([]<int i>() { return multiply_unscaled<i + 3>; });
    // Tested before the switch, so that sizes 3 to 6 with alpha = 1 don't reach multiply_small.
    if (in.alpha == 1 && size >= 3 && size <= 8) return unscaled[size - 3](in);
    if (in.alpha == 1 && (size == 14 || size == 18)) return multiply_unscaled(in);
  }
  // Each case returns; what follows sees only size 1 and sizes from 7 up.
  switch (size) {
  case 2:
    return multiply_small<2, base>(in);
  case 3:
    return multiply_small<3, base>(in);
  case 4:
    return multiply_small<4, base>(in);
  case 5:
    return multiply_small<5, base>(in);
  case 6:
    return multiply_small<6, base>(in);
  }
  const scaled_lines<T> lines{in.alpha, size, is_float};
  if constexpr (base == 0) {
    if (size == 10) return multiply_in_order < is_double ? rounded_one_by_one : one_by_one > (in);
    if (size == 14) return multiply_in_order<by_4_2>(in);
    if (size == 18) return multiply_in_order < is_float ? by_8_2 : by_4_2 > (in);
    add_to_scaled(in, [=](const T *block, const T *x, T *y) { lines.dots(block, x, y); });
  } else if constexpr (is_double) {
    multiply_rounded(in);
  } else {
    add_to_scaled(in, [=](const T *block, const T *x, T *y) { lines.updates(block, x, y); });
  }
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

// An empty range or a block size below 1 returns with y untouched. `first` is widened before 1 is
// subtracted, so the subtraction is done in 64 bits. The base is a compile-time constant taken
// from the name, which lets `multiply` drop the branches of the other layout.
#define DEFINE(T, name)                                                                                                \
  void ZELK_SPBLAS(name##__gemvout_par) ZELK_BSR_GEMVOUT_PAR_ARGS(index_t, T) {                                        \
    constexpr int base = zelk::member_named(#name).base;                                                               \
    (void)m;                                                                                                           \
    if (*last < *first || *lb < 1) return;                                                                             \
    multiply<base, T>(                                                                                                 \
        {int64_t(*first) - 1, *last, *alpha, *beta, classic_blocks(val, indx, pntrb, pntre, *lb, base), x, y});        \
  }
ZELK_BSR_GENERAL_PRODUCTS(DEFINE)
