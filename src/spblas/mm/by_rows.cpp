// General matrices times row-major ones: a row of C stays in registers while all entries of its row of A pass.
#include "simd/lanes.h"
#include "spblas/mm/turned.h"

namespace zelk::ZELK_WIDTH {

// What is rounded follows from the number of columns. Entries go in eights, and the rest one by one.
enum class row_rounding {
  fused,
  rounded,        // real products before they are added, and complex ones' imaginary parts in whole eights
  rounded_eights, // real products in whole eights only
  met             // whole eights add up by themselves
};

// Columns side by side, complex ones in two parts: as many as a register holds, or the first `count` of them.
template <class T, int width, bool is_part = false> struct some_columns {
  using V = reg<real_of<T>, width>;
  using N = reg<lane_number<T>, width>;
  int64_t count = width;

  ZELK_INLINE N load(const T *p) const {
    if constexpr (!is_part)
      return load_lanes<N>(p);
    else if constexpr (is_complex<T>)
      return load_split_part<V>(p, count);
    else
      return load_part<V>(p, count);
  }
  ZELK_INLINE void store(T *p, N v) const {
    if constexpr (!is_part)
      store_lanes(p, v);
    else if constexpr (is_complex<T>)
      store_split_part<V>(p, v, count);
    else
      store_part(p, v, count);
  }
};

// Adds eight entries to `tile` registers of sums: value[e] is the number, and x(e, r) the columns of B that it meets.
template <row_rounding how, int tile, class V, class X>
ZELK_INLINE void add_eight(V (&c)[tile], const lane_type<V> (&value)[8], const X &x) {
  if constexpr (how == row_rounding::met) {
#pragma GCC unroll 8
    for (int r = 0; r < tile; ++r) {
      V sum[4];
#pragma GCC unroll 4
      for (int e = 0; e < 4; ++e)
        sum[e] = fma(broadcast<V>(value[e]), x(e, r), broadcast<V>(value[e + 4]) * x(e + 4, r));
      c[r] = ((sum[0] + sum[2]) + (sum[1] + sum[3])) + c[r];
    }
  } else {
#pragma GCC unroll 8
    for (int e = 0; e < 8; ++e) {
      const V a = broadcast<V>(value[e]);
#pragma GCC unroll 8
      for (int r = 0; r < tile; ++r) c[r] = how == row_rounding::fused ? fma(a, x(e, r), c[r]) : c[r] + a * x(e, r);
    }
  }
}
// The products of imaginary parts are added up by themselves, then subtracted.
template <row_rounding how, int tile, class V, class T, class X>
ZELK_INLINE void add_eight(split<V> (&c)[tile], const T (&value)[8], const X &x) {
  V apart[tile];
  const V first = broadcast<V>(value[0].im);
#pragma GCC unroll 8
  for (int e = 0; e < 8; ++e) {
    const V re = broadcast<V>(value[e].re), im = broadcast<V>(value[e].im);
#pragma GCC unroll 8
    for (int r = 0; r < tile; ++r) {
      const split<V> b = x(e, r);
      c[r].re = fma(re, b.re, c[r].re);
      c[r].im = how == row_rounding::fused ? fma(re, b.im, fma(im, b.re, c[r].im)) : (c[r].im + im * b.re) + re * b.im;
      if (e == 0)
        apart[r] = b.im;
      else if (e == 1)
        apart[r] = fma(first, apart[r], im * b.im);
      else if (e < 7)
        apart[r] = fma(im, b.im, apart[r]);
      else
        c[r].re = c[r].re + fma(-im, b.im, -apart[r]);
    }
  }
}

template <row_rounding how, class V> ZELK_INLINE void add_one(V &c, lane_type<V> scaled, V x) {
  const V a = broadcast<V>(scaled);
  c = how == row_rounding::rounded ? c + a * x : fma(a, x, c);
}
template <row_rounding, class V, class T> ZELK_INLINE void add_one(split<V> &c, T scaled, split<V> x) {
  const V re = broadcast<V>(scaled.re), im = broadcast<V>(scaled.im);
  c = {fma(-im, x.im, fma(re, x.re, c.re)), fma(re, x.im, fma(im, x.re, c.im))};
}

// Finishes `tile` registers of columns of a row.
template <row_rounding how, int tile, class T, class Columns>
ZELK_INLINE void multiply_tile(const mm_product<T> &p, const csr_row<T> &row, index_t own, int64_t j,
                               Columns columns) {
  constexpr int width = lanes<typename Columns::V>;
  T *const to = p.c.element(own, j);
  typename Columns::N c[tile];
#pragma GCC unroll 8
  for (int r = 0; r < tile; ++r) {
    c[r] = typename Columns::N{};
    if (p.reads_c) c[r] = scaled_entry(p.beta, columns.load(to + r * width));
  }
  int64_t k = row.begin;
  for (; k <= row.end - 8; k += 8) {
    T value[8];
    const T *line[8];
#pragma GCC unroll 8
    for (int e = 0; e < 8; ++e) {
      value[e] = p.scaled(row.value(k + e));
      line[e] = p.b.element(row.columns[k + e], j);
    }
    add_eight<how>(
        c, value, [&](int e, int r) __attribute__((always_inline)) { return columns.load(line[e] + r * width); });
  }
  for (; k < row.end; ++k) {
    const T value = p.scaled(row.value(k));
    const T *const line = p.b.element(row.columns[k], j);
#pragma GCC unroll 8
    for (int r = 0; r < tile; ++r) add_one<how>(c[r], value, columns.load(line + r * width));
  }
#pragma GCC unroll 8
  for (int r = 0; r < tile; ++r) columns.store(to + r * width, c[r]);
}

// `rest` is for the last columns, fewer than four.
template <row_rounding how, row_rounding rest, class T>
static void multiply_rows(int64_t first, int64_t last, int64_t n, const mm_product<T> p) {
  constexpr int width = 32 / sizeof(real_of<T>), tile = is_complex<T> ? 2 : 4;
  for (int64_t i = first; i < last; ++i) {
    const index_t own = p.own_column(i);
    const csr_row<T> row = p.a.row(i);
    p.prefetch_behind(row, own);
    int64_t j = 0;
    for (; j <= n - tile * width; j += tile * width) multiply_tile<how, tile>(p, row, own, j, some_columns<T, width>{});
    if (tile > 2 && j <= n - 2 * width) {
      multiply_tile<how, 2>(p, row, own, j, some_columns<T, width>{});
      j += 2 * width;
    }
    if (j <= n - width) {
      multiply_tile<how, 1>(p, row, own, j, some_columns<T, width>{});
      j += width;
    }
    if (width > 4 && j <= n - 4) {
      multiply_tile<how, 1>(p, row, own, j, some_columns<T, 4>{});
      j += 4;
    }
    if (j < n) multiply_tile<rest, 1>(p, row, own, j, some_columns<T, 4, true>{n - j});
  }
}

template <class T>
static void multiply_by_rows(int64_t first, int64_t last, int64_t n, const mm_product<T> &p) {
  using enum row_rounding;
  constexpr bool is_single = sizeof(real_of<T>) == 4;
  bool rounds = n == 4 || n == 8 || (is_single && n == 16);
  if constexpr (std::is_same_v<T, zelk_complex_double>) rounds = rounds && p.reads_c;
  if (rounds) return multiply_rows<rounded, rounded>(first, last, n, p);
  if constexpr (std::is_same_v<T, float>) {
    if (n == 24) return multiply_rows<rounded_eights, rounded_eights>(first, last, n, p);
    if (wide_index || p.a.first_column == 0) return multiply_rows<fused, fused>(first, last, n, p);
  }
  multiply_rows<fused, is_complex<T> ? fused : met>(first, last, n, p);
}

template <member me, class T> ZELK_INLINE void multiply(const mm_arguments<T> &in) {
  const int64_t first = int64_t(*in.first) - 1, last = *in.last, n = *in.n;
  if (last <= first || n < 1) return;
  multiply_by_rows(first, last, n, mm_product<T>(in, me, 0, n, true));
}

} // namespace zelk::ZELK_WIDTH

ZELK_CSR_MM_ROWS(ZELK_DEFINE_MMOUT_PAR)
