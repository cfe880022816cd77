// The blocks of direct.h: tiles of one or two registers of rows by up to six columns.
#include <algorithm>

#include "blas/gemm/direct.h"
#include "blas/gemm/row.h"
#include "simd/transpose.h"

namespace zelk {

namespace {

// Some rows of op(A) and C, one or two registers high. A depth's rows lie side by side: in A itself, or in a copy.
template <class R> struct strip {
  const R *a;
  int64_t step; // from depth to depth
  R *c;
  int64_t last_rows; // in the last register; the copy repeats a row behind them
};

} // namespace

// What a block makes of its sums.
template <direct_update update, bool rounds, class V> ZELK_INLINE V updated(V c, V beta, V x) {
  // Only the scaling update depends on `rounds`: x + c * beta rounds twice, the fused form once.
  if constexpr (update == direct_update::stores)
    return x;
  else if constexpr (update == direct_update::adds)
    return c + x;
  else
    return rounds ? x + c * beta : fma(c, beta, x);
}

template <class V, int registers, int cols, class R>
static void tile(const direct_product<R> &x, const strip<R> &rows, int64_t j) {
  // Two registers by four or more columns already keep 8 to 12 accumulators busy. Smaller tiles
  // have two sums, so that an odd depth needn't wait for the even one's addition.
  constexpr int w = lanes<V>, sums = registers == 2 && cols > 3 ? 1 : 2;
  constexpr bool rounds = cols < 3;
  const int64_t down = x.b_transposed ? x.ldb : 1, right = x.b_transposed ? 1 : x.ldb, a_step = rows.step;
  const R *a = rows.a, *b = x.b + j * right;

  V sum[sums][cols][registers] = {};
  const auto step = [&](V(&s)[cols][registers]) __attribute__((always_inline)) {
    V column[registers];
#pragma GCC unroll 2
    for (int r = 0; r < registers; ++r) column[r] = load<V>(a + r * w);
#pragma GCC unroll 6
    for (int q = 0; q < cols; ++q) {
      const V factor = broadcast<V>(load<R>(b + q * right));
#pragma GCC unroll 2
      for (int r = 0; r < registers; ++r) {
        V &to = s[q][r];
        to = rounds ? to + column[r] * factor : fma(column[r], factor, to);
      }
    }
    __builtin_prefetch(a + 4 * w - 1); // the next strip: a line in each column is no stream that the processor sees
    a += a_step;
    b += down;
  };
  int64_t k = x.k;
  if constexpr (sums == 2) {
    // With k = 5, depths 0 and 2 go into sum[0], 1 and 3 into sum[1]; the two are added, and depth
    // 4 joins the total. The order decides the bits, and multiply_columns follows it.
    for (; k >= 2; k -= 2) {
      step(sum[0]);
      step(sum[1]);
    }
#pragma GCC unroll 6
    for (int q = 0; q < cols; ++q) {
#pragma GCC unroll 2
      for (int r = 0; r < registers; ++r) sum[0][q][r] += sum[1][q][r];
    }
  }
#pragma GCC unroll 1
  for (; k > 0; --k) step(sum[0]);

  const V alpha = broadcast<V>(x.alpha), beta = broadcast<V>(x.beta);
  const auto finish = [&]<direct_update update>(std::integral_constant<direct_update, update>)
      __attribute__((always_inline)) {
#pragma GCC unroll 6
    for (int q = 0; q < cols; ++q) {
#pragma GCC unroll 2
      for (int r = 0; r < registers; ++r) {
        R *to = rows.c + (j + q) * x.ldc + r * w;
        const V product = sum[0][q][r] * alpha;
        V old = {};
        // Half registers come here only for exactly as many rows as they have lanes. Whole ones
        // may reach past the last row, where the surplus lanes hold repeated rows that don't
        // belong in C.
        if constexpr (w == full_lanes<R>) {
          if (r == registers - 1 && rows.last_rows < w) {
            if constexpr (update != direct_update::stores) old = load_repeating<V>(to, rows.last_rows);
            store_part(to, updated<update, rounds>(old, beta, product), rows.last_rows);
            continue;
          }
        }
        if constexpr (update != direct_update::stores) old = load<V>(to);
        store(to, updated<update, rounds>(old, beta, product));
      }
    }
  };
  if (x.update == direct_update::stores)
    finish(std::integral_constant<direct_update, direct_update::stores>{});
  else if (x.update == direct_update::adds)
    finish(std::integral_constant<direct_update, direct_update::adds>{});
  else
    finish(std::integral_constant<direct_update, direct_update::scales>{});
}

template <class V, int registers, class R> static void all_columns(const direct_product<R> &x, const strip<R> &rows) {
  // Indexed by the columns left, less one: 14 columns take two tiles of six, then entry 1, a tile
  // of two, at j = 12. With none left, the index would be -1, hence the check.
  constexpr void (*last_columns[])(const direct_product<R> &, const strip<R> &,
                                   int64_t) = {tile<V, registers, 1>, tile<V, registers, 2>, tile<V, registers, 3>,
                                               tile<V, registers, 4>, tile<V, registers, 5>};
  int64_t j = 0;
  for (; x.n - j >= 6; j += 6) tile<V, registers, 6>(x, rows, j);
  if (j < x.n) last_columns[x.n - j - 1](x, rows, j);
}

// Some columns of a single row.
template <class R, int cols, bool rounds>
static void multiply_columns(const direct_product<R> &x, const R *row, int64_t j, R *c) {
  const int64_t fours = x.k / 4 * 4;
  const R *b = x.b + j * x.ldb;
  depth_sums<R, cols> sums = sum_depths<R, cols, rounds>(fours, {row}, b, x.ldb);
  for (int q = 0; q < cols; ++q, b += x.ldb) {
    const auto add = [=](R to, int64_t l) {
      const R factor = load<R>(b + l);
      return rounds ? to + row[l] * factor : fma(row[l], factor, to);
    };
    // The pair holds the sums of even and odd depths. With k = 11, sum_depths covers 0 to 7, then
    // 8 goes to the even sum and 9 to the odd one, and 10 is added after they meet.
    auto [sum, odd] = sums.of[0][q];
    int64_t l = fours;
    if (x.k - l >= 2) {
      sum = add(sum, l);
      odd = add(odd, l + 1);
      l += 2;
    }
    sum += odd;
    if (l < x.k) sum = add(sum, l);
    R *to = c + (j + q) * x.ldc;
    if (x.update == direct_update::stores)
      store(to, sum * x.alpha);
    else if (x.update == direct_update::adds)
      store(to, load<R>(to) + sum * x.alpha);
    else
      store(to, updated<direct_update::scales, rounds>(load<R>(to), x.beta, sum * x.alpha));
  }
}

template <class R> [[gnu::noinline]] static void multiply_row(const direct_product<R> &x, int64_t i, R *row) {
  for (int64_t p = 0; p < x.k; ++p) row[p] = load<R>(x.a + (x.a_transposed ? p + i * x.lda : i + p * x.lda));
  // Matches all_columns, whose last tile rounds if it has one or two columns: n = 14 gives 12
  // fused columns and 2 rounded ones, n = 9 gives 9 fused.
  const int64_t rounded = x.n % 6 < 3 ? x.n % 6 : 0; // columns in the last group
  for_strips<4 * depth_columns<R>>(x.n - rounded,
                                   [&](int64_t j, auto cols) { multiply_columns<R, cols, false>(x, row, j, x.c + i); });
  if (rounded == 2)
    multiply_columns<R, 2, true>(x, row, x.n - 2, x.c + i);
  else if (rounded == 1)
    multiply_columns<R, 1, true>(x, row, x.n - 1, x.c + i);
}

// Copies `count` rows of op(A), from row i on, side by side for each depth, and repeats one of them up to `width`.
template <class R> static void copy_strip(const direct_product<R> &x, int64_t i, int64_t count, int width, R *to) {
  using V = reg<R>;
  constexpr int w = lanes<V>;
  if (!x.a_transposed) {
    const R *from = x.a + i;
    for (int64_t p = 0; p < x.k; ++p, from += x.lda, to += width) {
      for (int r = 0; r < width; r += w) {
        if (count - r >= w)
          store(to + r, load<V>(from + r));
        else
          store(to + r, load_repeating<V>(from + r, count - r));
      }
    }
    return;
  }
  for (int r = 0; r < width; r += w) {
    const R *row[w];
    // Rows of op(A) are columns of A here. The index stops at the last row: with w = 8 and count =
    // 11, the second round takes rows 8 and 9, then 10 six times.
    for (int q = 0; q < w; ++q) row[q] = x.a + (i + std::min<int64_t>(r + q, count - 1)) * x.lda;
    int64_t p = 0;
    for (; x.k - p >= w; p += w) {
      V square[w];
#pragma GCC unroll 8
      for (int q = 0; q < w; ++q) __builtin_prefetch(row[q] + p + 2 * w * x.lda); // for the next strip
#pragma GCC unroll 8
      for (int q = 0; q < w; ++q) square[q] = load<V>(row[q] + p);
      // Turns w depths of each row into w rows of each depth, so that square[q] is one register of
      // the strip at depth p + q.
      transpose(square);
#pragma GCC unroll 8
      for (int q = 0; q < w; ++q) store(to + (p + q) * width + r, square[q]);
    }
    for (; p < x.k; ++p) {
      for (int q = 0; q < w; ++q) to[p * width + r + q] = load<R>(row[q] + p);
    }
  }
}

template <class R> void gemm_direct_kernel(const direct_product<R> &x) {
  constexpr int w = lanes<reg<R>>, deepest = 256;
  // Room for 256 depths of two registers; a deeper block would write past it. gemm_direct keeps to
  // this limit, and so must any other caller.
  alignas(64) R copy[deepest * 2 * w];
  // Columns that lie a multiple of this apart meet in a few places of the caches, and are gone when they are read
  // again.
  const bool collide = x.lda * sizeof(R) % 4096 == 0;
  for (int64_t i = 0; i < x.m; i += 2 * w) {
    const int64_t count = std::min<int64_t>(x.m - i, 2 * w);
    // A single row can only be the last strip, so returning ends the block. B must not be
    // transposed, because multiply_columns reads each column's depths as neighbours.
    if (count == 1 && !x.b_transposed && x.k >= 8) return multiply_row(x, i, copy);
    const int registers = count > w ? 2 : 1, width = registers * w;
    // With w = 8, 11 rows take two registers and leave last_rows = 3; 5 rows take one register and
    // leave 5.
    strip<R> rows{x.a + i, x.lda, x.c + i, count - (width - w)};
    if (count == w / 2 && !x.a_transposed && x.n <= (collide ? 6 : 24)) return all_columns<reg<R, w / 2>, 1>(x, rows);
    // Reading A in place needs rows side by side and full registers, or loads would run past the
    // block's rows. Colliding columns are copied when C has more than 18 columns, as each tile of
    // six reads the strip again.
    if (x.a_transposed || count < width || (collide && x.n > 18)) {
      copy_strip(x, i, count, width, copy);
      rows.a = copy;
      rows.step = width;
    }
    if (registers == 2)
      all_columns<reg<R>, 2>(x, rows);
    else
      all_columns<reg<R>, 1>(x, rows);
  }
}

// direct.h only declares the kernel and names it as gemm_direct's default, so both element types
// must be instantiated here for callers to link.
template void gemm_direct_kernel(const direct_product<float> &);
template void gemm_direct_kernel(const direct_product<double> &);

} // namespace zelk
