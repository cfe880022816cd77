// Products of general block matrices with a vector, with all sums in registers. In row-major blocks the products of an
// element go into one sum for each lane, column by column, and on through all blocks of the row; column-major blocks
// have sums of their own.
#include "rounding/scaling.h"
#include "simd/unrolled.h"
#include "storage/blocks.h"
#include "zelk_avx2/sparse_blocks.h"

namespace zelk::ZELK_WIDTH {

template <class T> struct general_job {
  block_matrix<T> a;
  T alpha, beta;
  const T *x;
  T *y;
  bool overwrites;
};

// The first `count` elements of a register.
template <class T, class V> ZELK_INLINE V load_first(const T *p, int64_t count) {
  return count * parts<T> >= lanes<V> ? load<V>(p) : load_part<V>(p, count * parts<T>);
}

// Zeros in all lanes but the first `count`.
template <int count, class V> ZELK_INLINE V keep_first(V v) {
  return pick_lanes<lanes<V>, [](int i) { return i < count ? i : i + lanes<V>; }>(v, V{});
}

// Element `at` of a block and those behind it. What lies behind the block is replaced by any others.
template <int size, int at, class V, class T> ZELK_INLINE V load_within(const T *block) {
  constexpr int last = size * size - lanes<V> / parts<T>;
  if constexpr (at <= last) {
    return load<V>(block + at);
  } else {
    const V v = load<V>(block + last);
    return pick_lanes<lanes<V>, [](int i) { return (i + (at - last) * parts<T>) % lanes<V>; }>(v, v);
  }
}

// y := alpha·sum + beta·y for them. `apart` rounds both products.
template <bool apart, class T, class V> ZELK_INLINE void finish(const general_job<T> &job, V sum, T *y, int64_t count) {
  const V alpha = broadcast_element<V>(job.alpha);
  if (job.overwrites) {
    sum = times<T>(alpha, sum);
  } else {
    const V old = times<T>(broadcast_element<V>(job.beta), load_first<T, V>(y, count));
    sum = apart ? old + alpha * sum : add_whole_product<T>(old, alpha, sum);
  }
  if (count * parts<T> >= lanes<V>)
    store(y, sum);
  else
    store_part(y, sum, count * parts<T>);
}

// The fifth of five doubles is rounded in its own way, with 64-bit indices.
template <class T, int size, int row> inline constexpr bool is_apart =
    wide_index &&std::is_same_v<T, double> &&size == 5 && row == 4;

// ---- row-major blocks ----

// How partial sums k meet, which lie in register k.
template <class T, class V, int w> ZELK_INLINE V meet(const V (&t)[w]) {
  if constexpr (w == 2)
    return t[0] + t[1];
  else if constexpr (!std::is_same_v<T, float>)
    return (t[0] + t[1]) + (t[2] + t[3]);
  else if constexpr (w == 4)
    return (t[0] + t[2]) + (t[1] + t[3]);
  else
    return ((t[0] + t[2]) + (t[1] + t[3])) + ((t[4] + t[6]) + (t[5] + t[7]));
}

// Rows `row` and up of block row i: as many as a register has elements, or the last `count`. With a known size, all of
// a row's columns have a place of their own.
template <int size, int row, class T>
static ZELK_INLINE void multiply_rows(const general_job<T> &job, int64_t i, int64_t from, int64_t count) {
  constexpr int full = 32 / sizeof(T), w = std::is_same_v<T, float> && (size == 3 || size == 4) ? 4 : full;
  constexpr int rows = size > 0 ? std::min(w, size - row) : w, groups = size > 0 ? (size + w - 1) / w : 1;
  using V = elements<T, w>;
  const block_matrix<T> &a = job.a;
  const int64_t n = size > 0 ? size : a.size;
  V sums[groups][w] = {};
  const auto add = [&](V(&to)[w], const T *block, const T *x, int64_t columns) __attribute__((always_inline)) {
    const V xs = load_first<T, V>(x, columns);
    unrolled<rows>([&]<int r>() __attribute__((always_inline)) {
      // Behind the last row it comes again.
      const int64_t line = size > 0 ? r : std::min<int64_t>(r, count - 1);
      to[r] = add_whole_product<T>(to[r], load_first<T, V>(block + line * n, columns), xs);
    });
  };
  for (int64_t p = a.begin(i), end = a.end(i); p < end; ++p) {
    const T *const block = a.block(p) + from * n, *const x = job.x + a.column(p) * n;
    if (from == 0) prefetch_behind(block, n * n); // for the rows behind these, too
    if constexpr (size > 0) {
      unrolled<groups>([&]<int g>() __attribute__((always_inline)) {
        const V xs = load_first<T, V>(x + g * w, size - g * w);
        unrolled<rows>([&]<int r>() __attribute__((always_inline)) {
          const V line = load_within<size, (row + r) * size + g * w, V>(block - from * n);
          sums[g][r] = add_whole_product<T>(sums[g][r], line, xs);
        });
      });
    } else {
      int64_t k = 0;
      for (; k + w <= n; k += w) add(sums[0], block + k, x + k, w);
      if (k < n) add(sums[0], block + k, x + k, n - k);
    }
  }
  V all[w];
  unrolled<w>([&]<int r>() __attribute__((always_inline)) {
    // Lanes without a column have seen other elements.
    if constexpr (size % w > 0) {
      V &last = sums[groups - 1][r];
      last = keep_first<size % w * parts<T>>(last);
    }
    all[r] = sums[0][r];
    if constexpr (groups > 1) all[r] = all[r] + sums[1][r];
    if constexpr (groups == 3) all[r] = all[r] + sums[2][r];
    if constexpr (groups == 4) all[r] = all[r] + (sums[2][r] + sums[3][r]);
  });
  transpose<parts<T>>(all);
  finish<is_apart<T, size, row>>(job, meet<T>(all), job.y + i * n + from, count);
}

// Blocks of size 2 that fill a register, or half of one.
template <class T> static ZELK_INLINE void multiply_pairs(const general_job<T> &job, int64_t i) {
  using V = elements<T, 4>;
  const block_matrix<T> &a = job.a;
  V sums{};
  for (int64_t p = a.begin(i), end = a.end(i); p < end; ++p) {
    const auto x = load<elements<T, 2>>(job.x + a.column(p) * 2);
    prefetch_behind(a.block(p), 4);
    sums = add_whole_product<T>(sums, load<V>(a.block(p)), join(x, x));
  }
  const partial_sums<real_of<T>, lanes<V>> both{{sums}};
  finish<false>(job, both.template paired<parts<T>>().at[0], job.y + i * 2, 2);
}

template <int size, class T> static void multiply_row_major(const general_job<T> &job, int64_t i) {
  constexpr int w = 32 / sizeof(T);
  if constexpr (size == 2 && sizeof(T) < 16) {
    multiply_pairs(job, i);
  } else if constexpr (size > 0) {
    unrolled<(size + w - 1) / w>([&]<int tile>() __attribute__((always_inline)) {
      multiply_rows<size, tile * w>(job, i, tile * w, std::min(w, size - tile * w));
    });
  } else {
    for (int64_t row = 0; row < job.a.size; row += w)
      multiply_rows<0, 0>(job, i, row, std::min<int64_t>(w, job.a.size - row));
  }
}

// ---- column-major blocks ----

// `count` rows from `row` on, in so many registers, of which the last may be partly filled.
template <int size, int registers, class V, class T>
static ZELK_INLINE void multiply_columns(const general_job<T> &job, int64_t i, int64_t row, int64_t count) {
  constexpr int w = lanes<V> / parts<T>;
  const block_matrix<T> &a = job.a;
  const int64_t n = size > 0 ? size : a.size;
  V sums[registers] = {};
  for (int64_t p = a.begin(i), end = a.end(i); p < end; ++p) {
    const T *const block = a.block(p) + row, *const x = job.x + a.column(p) * n;
    V own[registers] = {};
    if constexpr (size > 0) {
      prefetch_behind(block, n * n);
      unrolled<size>([&]<int k>() __attribute__((always_inline)) {
        const V xk = broadcast_from<V>(x + k);
        unrolled<registers>([&]<int r>() __attribute__((always_inline)) {
          own[r] = add_half_fused<T>(own[r], load_within<size, k * size + r * w, V>(block), xk);
        });
      });
    } else {
      for (int64_t k = 0; k < n; ++k) {
        const V xk = broadcast_from<V>(x + k);
        unrolled<registers>([&]<int r>() __attribute__((always_inline)) {
          const T *const at = block + k * n + r * w;
          const V column = r + 1 < registers ? load<V>(at) : load_first<T, V>(at, count - r * w);
          own[r] = add_half_fused<T>(own[r], column, xk);
        });
      }
    }
    unrolled<registers>([&]<int r>() __attribute__((always_inline)) { sums[r] = sums[r] + own[r]; });
  }
  unrolled<registers>([&]<int r>() __attribute__((always_inline)) {
    finish<is_apart<T, size, r * w>>(job, sums[r], job.y + i * n + row + r * w, count - r * w);
  });
}

template <int size, class T> static void multiply_column_major(const general_job<T> &job, int64_t i) {
  constexpr int full = 32 / sizeof(T), w = size > 0 && size <= full / 2 ? full / 2 : full;
  using V = elements<T, w>;
  if constexpr (size > 0) {
    multiply_columns<size, (size + w - 1) / w, V>(job, i, 0, size);
  } else {
    int64_t row = 0;
    for (; job.a.size - row >= 4 * w; row += 4 * w) multiply_columns<0, 4, V>(job, i, row, 4 * w);
    for (; row < job.a.size; row += w) multiply_columns<0, 1, V>(job, i, row, std::min<int64_t>(w, job.a.size - row));
  }
}

// ---- ranges ----

template <bool column_major, int size, class T>
static void multiply_range(const general_job<T> &job, int64_t begin, int64_t end) {
  for (int64_t i = begin; i < end; ++i) {
    if (job.a.begin(i) == job.a.end(i))
      scale_all(job.a.size, job.beta, job.y + i * job.a.size);
    else if constexpr (column_major)
      multiply_column_major<size>(job, i);
    else
      multiply_row_major<size>(job, i);
  }
}

template <bool column_major, class T>
static void multiply(const block_matrix<T> &a, int64_t begin, int64_t end, T alpha, const T *x, T beta, T *y) {
  const general_job<T> job{a, alpha, beta, x, y, is_zero(beta)};
  switch (a.size) {
  case 2:
    return multiply_range<column_major, 2>(job, begin, end);
  case 3:
    return multiply_range<column_major, 3>(job, begin, end);
  case 4:
    return multiply_range<column_major, 4>(job, begin, end);
  case 5:
    return multiply_range<column_major, 5>(job, begin, end);
  case 6:
    return multiply_range<column_major, 6>(job, begin, end);
  case 7:
    return multiply_range<column_major, 7>(job, begin, end);
  case 8:
    return multiply_range<column_major, 8>(job, begin, end);
  default:
    return multiply_range<column_major, 0>(job, begin, end);
  }
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

#define RANGE(letter, T, name, column_major)                                                                           \
  void ZELK_SPARSE(letter##_##name##_n_mv_ker) ZELK_SPARSE_MV_BLOCKS(index_t, , T) {                                   \
    const auto a = stored_blocks(values, col_indx, rows_start, rows_start + 1, base, size, column_major);              \
    multiply<column_major, T>(a, start, end, alpha, x, beta, y);                                                       \
  }
#define KERNELS(letter, T)                                                                                             \
  RANGE(letter, T, bsr0ng, false)                                                                                      \
  RANGE(letter, T, bsr1ng, true)                                                                                       \
  sparse_status ZELK_SPARSE(letter##_bsr_ng_avx512_sp_mv) ZELK_SPARSE_MV_ALL_BLOCKS(index_t, , T) {                    \
    const auto kernel = block_layout ? ZELK_SPARSE(letter##_bsr1ng_n_mv_ker) : ZELK_SPARSE(letter##_bsr0ng_n_mv_ker);  \
    kernel(0, rows, size, base, beta, alpha, y, x, values, rows_start, col_indx);                                      \
    return sparse_success;                                                                                             \
  }
KERNELS(s, float)
KERNELS(d, double)
KERNELS(c, zelk_complex_float)
KERNELS(z, zelk_complex_double)
