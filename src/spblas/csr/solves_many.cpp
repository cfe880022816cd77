// Solves for some columns of a dense matrix.
#include "frame/work.h"
#include "spblas/csr/solves.h"
#include "zelk_avx2/spblas.h"

namespace zelk::ZELK_WIDTH {

// Row by row with a row of sums, so that each entry serves all right-hand sides at once.
template <member me, layout order, class T>
static void substitute_with_sums(index_t m, const csr_matrix<T> &a, const right_sides<T, order> &sides, T *sums) {
  // With 64-bit integers the last columns of a call, fewer than four, round more of their products.
  constexpr bool splits_last = me.is_complex() && wide_index && (!me.is_single() || (me.conjugates() && me.base == 0));
  // With first 0 and last 10, whole is 8, so columns 8 and 9 take the half fused step. The groups
  // of four count from the call's first column, so another split of the columns between calls
  // moves this boundary. Where splits_last is false, whole equals last and no column lies behind
  // it.
  const int64_t whole = splits_last ? sides.first + (sides.last - sides.first) / 4 * 4 : sides.last;
  for_rows<false>(m, [=](int64_t i) {
    const index_t own = i + a.first_column;
    const csr_row<T> row = a.row(i);
    sides.for_columns([=]<class V>(V, int64_t c) { store(sums + c, V{}); });
    for (int64_t p = row.begin; p < row.end; ++p) {
      const index_t column = row.columns[p];
      // The entries needn't be sorted: those on or right of the diagonal are skipped one by one,
      // and the loop goes on behind them. The columns left of it must already hold their
      // solutions, which the store at the end of each earlier row put in place of the right-hand
      // sides.
      if (column >= own) continue;
      const T value = row.value(p);
      sides.for_columns([=]<class V>(V, int64_t c) {
        const V v = broadcast_element<V>(value), x = load<V>(sides.element(column, c)), sum = load<V>(sums + c);
        if (splits_last && c >= whole)
          store(sums + c, half_fused_step<me.conjugates()>::template add<T, false>(sum, v, x));
        else
          store(sums + c, lane_step<me>::template add<T, false>(sum, v, x));
      });
    }
    // A unit member doesn't search the row for its diagonal, so a stored one has no effect, and
    // the rest is the solution without a division.
    const divisor<me, solution::of_many, T> by(me.is_unit() ? number<T>(1) : find_diagonal<true>(row, own));
    sides.for_columns([=]<class V>(V, int64_t c) {
      T *to = sides.element(own, c);
      const V rest = load<V>(to) - load<V>(sums + c);
      store(to, me.is_unit() ? rest : by.apply(rest));
    });
  });
}

template <member me, class T> static void solve_many(index_t first, index_t last, index_t m, const index_t *n,
                                                     const T *alpha, const csr_matrix<T> &a, T *b, int64_t ld) {
  // Moves b back so that stored indices address it directly: with first_column 1 and columns
  // stored one after another, index 1 reaches b[0]; with row-major order the shift is a whole line
  // of ld elements.
  const int64_t shift = me.layout == layout::row_major ? a.first_column * ld : a.first_column;
  const right_sides<T, me.layout> sides{b - shift, ld, int64_t(first) - 1, last};
  if (last < first || m < 1) return;
  if constexpr (me.kind == matrix_kind::diagonal) {
    divide<me, solution::of_many>(m, *alpha, a, sides);
  } else if constexpr (me.is_transposed()) {
    eliminate<me, solution::of_many>(m, a, sides);
  } else if constexpr (me.is_lower()) {
    // The sums are indexed by the column's own number, not from the call's first one, so *n must
    // be at least last. Without the memory the same solve goes through substitute(), which needs
    // no sums.
    if (const work<T> sums = obtain<T>(*n)) {
      substitute_with_sums<me>(m, a, sides, sums.get());
    } else {
      substitute<me, solution::without_memory>(m, a, sides);
    }
  } else {
    substitute<me, solution::of_many>(m, a, sides);
  }
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

#define DEFINE(T, name)                                                                                                \
  void ZELK_SPBLAS(name##__smout_par) ZELK_SMOUT_PAR_ARGS(index_t, T) {                                                \
    constexpr zelk::member me = zelk::member_named(#name);                                                             \
    const index_t first_column = me.base ? 1 - *coff : *coff;                                                          \
    solve_many<me, T>(*first, *last, *m, n, alpha, {*m > 0, val, indx, pntrb, pntre, first_column}, b, *ldb);          \
  }
ZELK_CSR_REAL_SOLVES(DEFINE)
ZELK_CSR_COMPLEX_SOLVES(DEFINE)
