// General matrices times row-major ones: a row of C stays in registers while all entries of its row of A pass.
#include "spblas/mm/row_pairs.h"
#include "spblas/mm/single_column.h"

namespace zelk::ZELK_WIDTH {

// Columns side by side, complex ones in two parts: as many as a register holds, or the first `count` of them.
template <class T, int width, bool is_part = false> struct some_columns {
  using N = reg<lane_number<T>, width>;
  // Looked at only when is_part is set; whole registers go by their width.
  int64_t count = width;

  // The last columns of a line must not be read or written past their count, so they take the
  // partial load and store.
  ZELK_INLINE N load(const T *p) const { return is_part ? load_part<N>(p, count) : load_lanes<N>(p); }
  ZELK_INLINE void store(T *p, N v) const { is_part ? store_part(p, v, count) : store_lanes(p, v); }
};

// Finishes `tile` registers of columns of a row.
template <row_rounding how, int tile, class T, class Columns>
ZELK_INLINE void multiply_tile(const mm_product<T> &p, const csr_row<T> &row, index_t own, int64_t j, Columns columns) {
  // A tile covers tile * width columns. Its registers hold the row of C from the first entry of A
  // to the last, so C is loaded at most once and stored once.
  constexpr int width = lanes<typename Columns::N>;
  T *const to = p.c.element(own, j);
  typename Columns::N c[tile];
#pragma GCC unroll 8
  for (int r = 0; r < tile; ++r) {
    // Without a C to read the sums start from zero, and its old contents have no influence.
    c[r] = typename Columns::N{};
    if (p.reads_c) c[r] = scaled_entry(p.beta, columns.load(to + r * width));
  }
  int64_t k = row.begin;
  // Where all entries round alike, one loop is faster than two.
  constexpr bool has_eights = is_complex<T> || how == row_rounding::met || how == row_rounding::rounded_eights;
  // A row of 20 entries passes as two eights and then four single ones. Roundings without eights
  // leave all entries to the loop below.
  for (; has_eights && k <= row.end - 8; k += 8) {
    T value[8];
    const T *line[8];
#pragma GCC unroll 8
    // Each entry of A selects a row of B. Real values are scaled by alpha right here, complex ones
    // a register at a time further down.
    for (int e = 0; e < 8; ++e) {
      if constexpr (!is_complex<T>) value[e] = p.scaled(row.value(k + e));
      line[e] = p.b.element(row.columns[k + e], j);
    }
    if constexpr (is_complex<T>) { // by way of memory, from where a part reaches all lanes at once
      using V = reg<real_of<T>>;
#pragma GCC unroll 4
      for (int e = 0; e < 8; e += sizeof(V) / sizeof(T)) store(value + e, p.scaled_all(load<V>(row.values + k + e)));
      // Tells the compiler that the array is read and changed in memory, so it has to store the
      // values and load them again rather than shuffle them out of registers.
      asm("" : "+m"(value));
    }
    add_eight<how>(
        c, [&](int e) __attribute__((always_inline)) { return value[e]; },
        [&](int e, int r) __attribute__((always_inline)) { return columns.load(line[e] + r * width); });
  }
  // Takes up where the eights stopped, with k unchanged, so no entry is skipped or taken twice.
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
  // Eight columns of singles or four of doubles, real or complex. The widest tile is thus 32
  // columns for float, 16 for double and single complex, and 8 for double complex.
  constexpr int width = 32 / sizeof(real_of<T>), tile = is_complex<T> ? 2 : 4;
  if constexpr (std::is_same_v<T, zelk_complex_float>) {
    // Narrow single complex products take two rows at a time. `first` moves along, so an odd last
    // row is left to the loop below.
    for (; n == 4 && first + 2 <= last; first += 2) multiply_two_rows<how, false>(p, first, n);
    for (; n < 4 && first + 2 <= last; first += 2) multiply_two_rows<rest, true>(p, first, n);
  }
  for (int64_t i = first; i < last; ++i) {
    const index_t own = p.own_column(i);
    const csr_row<T> row = p.a.row(i);
    p.prefetch_behind(row, own);
    int64_t j = 0;
    // Widths shrink from here on, and each later step is needed at most once. For 45 columns of
    // float: 32 by the full tile, 8 by one register, 4 by half a register, and the last one in
    // part with `rest`.
    for (; j <= n - tile * width; j += tile * width) multiply_tile<how, tile>(p, row, own, j, some_columns<T, width>{});
    // Real types alone need this step: complex tiles are already two registers wide.
    if (tile > 2 && j <= n - 2 * width) {
      multiply_tile<how, 2>(p, row, own, j, some_columns<T, width>{});
      j += 2 * width;
    }
    if (j <= n - width) {
      multiply_tile<how, 1>(p, row, own, j, some_columns<T, width>{});
      j += width;
    }
    // Half a register exists only for singles, whose registers are eight columns wide.
    if (width > 4 && j <= n - 4) {
      multiply_tile<how, 1>(p, row, own, j, some_columns<T, 4>{});
      j += 4;
    }
    if (j < n) multiply_tile<rest, 1>(p, row, own, j, some_columns<T, 4, true>{n - j});
  }
}

// A single column. `how` is for all entries.
template <row_rounding how, class T> static void multiply_column(int64_t first, int64_t last, const mm_product<T> &p) {
  // The usual way, row by row. With one column multiply_rows gets no further than its narrowest
  // steps, so both roundings are the same.
  const auto in_turn = [&](int64_t i, int64_t end) { multiply_rows<how, how>(i, end, 1, p); };
  using together = single_column<how, T>;
  // Unless taking rows together pays for any number of them, short ranges skip the attempt.
  if (!together::pays_always && last - first <= foreseen_rows) return in_turn(first, last);
  together run;
  // A refusal by `take` is passed on as false before anything is multiplied.
  const auto at_once = [&](int64_t i) {
    if (!run.take(p, i)) return false;
    run.multiply(p, i);
    return true;
  };
  walk_runs(first, last, run.rows, at_once, in_turn);
}

// Picks the rounding from the number of columns, the type and the index base, so the same matrix
// can give different last bits for another n.
template <class T> static void multiply_by_rows(int64_t first, int64_t last, int64_t n, const mm_product<T> &p) {
  using enum row_rounding;
  constexpr bool is_single = sizeof(real_of<T>) == 4;
  // These widths round each product. Double complex joins them only when C is read.
  bool rounds = n == 4 || n == 8 || (is_single && n == 16);
  if constexpr (std::is_same_v<T, zelk_complex_double>) rounds = rounds && p.reads_c;
  if (rounds) return multiply_rows<rounded, rounded>(first, last, n, p);
  if constexpr (std::is_same_v<T, float>) {
    if (n == 24) return multiply_rows<rounded_eights, rounded_eights>(first, last, n, p);
    // Singles with wide indices or base 0 fuse in all columns, the last few included.
    if (wide_index || p.a.first_column == 0)
      return n == 1 ? multiply_column<fused>(first, last, p) : multiply_rows<fused, fused>(first, last, n, p);
  }
  // Real types treat the columns behind the last four differently: of 10 columns of doubles, 8 are
  // fused and 2 take `met`.
  constexpr row_rounding rest = is_complex<T> ? fused : met;
  n == 1 ? multiply_column<rest>(first, last, p) : multiply_rows<fused, rest>(first, last, n, p);
}

template <member me, class T> ZELK_INLINE void multiply(const mm_arguments<T> &in) {
  // Here the caller's range is one of rows, from 1 with both ends included; all n columns are
  // computed for them.
  const int64_t first = int64_t(*in.first) - 1, last = *in.last, n = *in.n;
  if (last <= first || n < 1) return;
  multiply_by_rows(first, last, n, mm_product<T>(in, me, 0, n, true));
}

} // namespace zelk::ZELK_WIDTH

ZELK_CSR_MM_ROWS(ZELK_DEFINE_MMOUT_PAR)
