// Solves with a triangle, its transpose or the diagonal, in place: for one vector, or for some columns of a dense
// matrix.
#include "frame/work.h"
#include "rounding/quotients.h"
#include "spblas/csr/orders.h"
#include "storage/row_terms.h"
#include "zelk_avx2/spblas.h"

namespace zelk::ZELK_WIDTH {

// The right-hand sides of one call, overwritten with the solutions. Their rows count as stored columns do.
template <class T, layout order> using right_sides = dense_columns<T, order>;

// The diagonal entry of a row, the first or the last in storage; 0 if there is none.
template <bool last, class T> static T find_diagonal(const csr_row<T> &row, index_t own) {
  for (int64_t k = row.begin; k < row.end; ++k) {
    const int64_t p = last ? row.begin + row.end - 1 - k : k;
    if (row.columns[p] == own) return row.value(p);
  }
  return 0;
}

template <bool upwards, class Work> ZELK_INLINE void for_rows(int64_t m, const Work &work) {
  for (int64_t i = 0; i < m; ++i) work(upwards ? m - 1 - i : i);
}

enum class solution { of_one, of_many, without_memory };

// Row by row: what the solved rows contribute is added up and taken away.
template <member me, solution how, layout order, class T>
static void substitute(index_t m, const csr_matrix<T> &a, const right_sides<T, order> &sides) {
  constexpr row_sum sum_order =
      how == solution::of_one ? find(solve_orders, me, wide_index) : find(solve_many_orders, me, wide_index);
  // These trust the row to be sorted.
  constexpr bool is_sorted = how == solution::of_many && order == layout::column_major && !me.is_unit();
  constexpr part used = is_sorted ? part::all : strict_part(me);
  for_rows<!me.is_lower()>(m, [=](int64_t i) {
    const index_t own = i + a.first_column;
    csr_row<T> row = a.row(i);
    T diagonal = me.is_unit(); // ones need no division by zero
    if constexpr (is_sorted) {
      while (row.begin < row.end && row.columns[row.begin] < own) ++row.begin;
      if (row.begin < row.end) diagonal = row.value(row.begin++);
    } else if constexpr (!me.is_unit()) {
      diagonal = find_diagonal<how != solution::of_many>(row, own);
    }
    const pivot<T> by(diagonal, how != solution::of_many);
    sides.for_columns([&]<class V>(V, int64_t c) {
      V sum;
      if constexpr (order == layout::row_major)
        sum = sum_row<sum_order>(row.begin, row.end, column_terms<V, used, T, order>{row, sides.from(c), own});
      else
        sum = sum_row<sum_order>(row.begin, row.end, row_terms<T, used>{row, anywhere(sides.element(0, c)), own});
      T *to = sides.element(own, c);
      const V rest = load<V>(to) - sum;
      store(to, me.is_unit() ? rest : by.apply(rest));
    });
  });
}

// The same for many right-hand sides with a row of sums, so that each entry serves all of them at once.
template <member me, layout order, class T>
static void substitute_with_sums(index_t m, const csr_matrix<T> &a, const right_sides<T, order> &sides, T *sums) {
  for_rows<false>(m, [=](int64_t i) {
    const index_t own = i + a.first_column;
    const csr_row<T> row = a.row(i);
    sides.for_columns([=]<class V>(V, int64_t c) { store(sums + c, V{}); });
    for (int64_t p = row.begin; p < row.end; ++p) {
      const index_t column = row.columns[p];
      if (column >= own) continue;
      const T value = row.value(p);
      sides.for_columns([=]<class V>(V, int64_t c) {
        store(sums + c, fma(broadcast<V>(value), load<V>(sides.element(column, c)), load<V>(sums + c)));
      });
    }
    const pivot<T> by(me.is_unit() ? 1 : find_diagonal<true>(row, own), false);
    sides.for_columns([=]<class V>(V, int64_t c) {
      T *to = sides.element(own, c);
      const V rest = load<V>(to) - load<V>(sums + c);
      store(to, me.is_unit() ? rest : by.apply(rest));
    });
  });
}

// With the transpose: a solved row is taken away at once from all that depend on it.
template <member me, solution how, layout order, class T>
static void eliminate(index_t m, const csr_matrix<T> &a, const right_sides<T, order> &sides) {
  constexpr bool is_alone = how == solution::of_one;
  constexpr bool takes_last = is_alone && me.is_lower() && me.base == 1;
  constexpr bool rounds_eights = is_alone && me.is_lower() && me.base == 0 && !me.is_single() && !wide_index;
  for_rows<me.is_lower()>(m, [=](int64_t i) {
    const index_t own = i + a.first_column;
    const csr_row<T> row = a.row(i);
    if (is_alone && row.begin >= row.end) return;
    const pivot<T> by(me.is_unit() ? 1 : find_diagonal<takes_last>(row, own), is_alone);
    const int64_t rounded = rounds_eights ? row.begin + (row.end - row.begin) / 8 * 8 : row.begin;
    sides.for_columns([=]<class V>(V, int64_t c) {
      V x = load<V>(sides.element(own, c));
      if constexpr (!me.is_unit()) {
        x = by.apply(x);
        store(sides.element(own, c), x);
      }
      for (int64_t p = row.begin; p < row.end; ++p) {
        const index_t column = row.columns[p];
        if (!lies_in<strict_part(me)>(column, own)) continue;
        T *to = sides.element(column, c);
        const V value = broadcast<V>(row.value(p)), old = load<V>(to);
        store(to, p < rounded ? old - value * x : fma(-value, x, old));
      }
    });
  });
}

// alpha times the right-hand sides, divided by the diagonal.
template <solution how, layout order, class T>
static void divide(index_t m, T alpha, const csr_matrix<T> &a, const right_sides<T, order> &sides) {
  // In row-major matrices the columns go in fours, which are multiplied once.
  const int64_t fours = order == layout::row_major ? sides.first + (sides.last - sides.first) / 4 * 4 : 0;
  for_rows<false>(m, [=](int64_t i) {
    const index_t own = i + a.first_column;
    const pivot<T> by(find_diagonal<false>(a.row(i), own), how == solution::of_one);
    auto scale = [=]<class V>(V, int64_t c) {
      T *to = sides.element(own, c);
      const V x = load<V>(to);
      store(to, c < fours ? x * broadcast<V>(alpha * by.value) : by.apply(broadcast<V>(alpha) * x));
    };
    int64_t c = sides.first;
    for (; c < fours; c += 4) scale(reg<T, 4>{}, c);
    for (; c < sides.last; ++c) scale(T{}, c);
  });
}

template <member me, class T> static void solve(index_t m, const T *alpha, const csr_matrix<T> &a, T *x) {
  const right_sides<T, layout::column_major> sides{x - a.first_column, 0, 0, 1};
  if constexpr (me.kind == matrix_kind::diagonal)
    divide<solution::of_one>(m, *alpha, a, sides);
  else if constexpr (me.is_transposed())
    eliminate<me, solution::of_one>(m, a, sides);
  else
    substitute<me, solution::of_one>(m, a, sides);
}

template <member me, class T> static void solve_many(index_t first, index_t last, index_t m, const index_t *n,
                                                     const T *alpha, const csr_matrix<T> &a, T *b, int64_t ld) {
  const int64_t shift = me.layout == layout::row_major ? a.first_column * ld : a.first_column;
  const right_sides<T, me.layout> sides{b - shift, ld, int64_t(first) - 1, last};
  if (last < first) return;
  if constexpr (me.kind == matrix_kind::diagonal) {
    divide<solution::of_many>(m, *alpha, a, sides);
  } else if constexpr (me.is_transposed()) {
    eliminate<me, solution::of_many>(m, a, sides);
  } else if constexpr (me.is_lower()) {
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

#define DEFINE_SVOUT(T, name)                                                                                          \
  void ZELK_SPBLAS(name##__svout_seq) ZELK_SVOUT_SEQ_ARGS(index_t, T) {                                                \
    constexpr zelk::member me = zelk::member_named(#name);                                                             \
    solve<me, T>(*m, alpha, {*m > 0, val, indx, pntrb, pntre, me.base}, x);                                            \
  }
ZELK_CSR_REAL_SOLVES(DEFINE_SVOUT)

#define DEFINE_SMOUT(T, name)                                                                                          \
  void ZELK_SPBLAS(name##__smout_par) ZELK_SMOUT_PAR_ARGS(index_t, T) {                                                \
    constexpr zelk::member me = zelk::member_named(#name);                                                             \
    const index_t first_column = me.base ? 1 - *coff : *coff;                                                          \
    solve_many<me, T>(*first, *last, *m, n, alpha, {*m > 0, val, indx, pntrb, pntre, first_column}, b, *ldb);          \
  }
ZELK_CSR_REAL_SOLVES(DEFINE_SMOUT)
