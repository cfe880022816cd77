// Transposed matrices, whole or one triangle of them: every entry adds to the row of C that its column names.
#include "spblas/mm/turned.h"

namespace zelk::ZELK_WIDTH {

// The entries of a row that come in whole groups round differently from those behind. Real ones meet alpha * B, the
// others are scaled themselves. Complex ones fuse all their products, the others only half of them.
enum class groups { none, of_32_bytes, of_8, whole_row };

// Position behind the last whole group. A row of 10 doubles in groups of 32 bytes has 4 to a
// group, so 8 entries are grouped and 2 remain. Rows shorter than a group give row.begin, as does
// a negative count, which the division would otherwise carry to before the row.
template <class T> ZELK_INLINE int64_t end_of_groups(const csr_row<T> &row, groups in) {
  const int64_t count = row.end - row.begin, size = in == groups::of_8 ? 8 : 32 / sizeof(T);
  if (in == groups::whole_row) return row.end;
  return in == groups::none || count < size ? row.begin : row.begin + count / size * size;
}

// Picks the rounding for the whole call. Behind the first return, complex numbers are single ones,
// and real ones belong to matrices that aren't triangular.
template <class T> static groups groups_of(member me, bool reads_c) {
  const bool is_triangle = me.kind == matrix_kind::triangular;
  if (std::is_same_v<T, zelk_complex_double> || (is_triangle && !is_complex<T>)) return groups::whole_row;
  if (is_complex<T>)
    return is_triangle && me.is_conjugated() && (reads_c || !me.is_unit()) ? groups::whole_row : groups::of_8;
  return reads_c || me.layout == layout::row_major || (wide_index && me.base == 1) ? groups::none : groups::of_32_bytes;
}

// Row i of A takes row i of B and spreads it over the rows of C that its columns name. Several
// rows of A may reach the same row of C, so beta must have been applied before. Triangles add the
// whole row first, then take away what is outside.
template <bool is_triangle, class T, layout order> static void
multiply_transposed(int64_t m, const mm_product<T, order> p, groups in, diagonal_side left_out, bool is_unit) {
  constexpr int wanted = std::is_same_v<T, double> ? 4 : 2, some = tile<order, wanted>;
  for (int64_t i = 0; i < m; ++i) {
    const index_t own = p.own_column(i);
    const csr_row<T> row = p.a.row(i);
    // A unit diagonal still adds its one where nothing is stored.
    if (row.begin >= row.end && !is_unit) continue;
    p.template prefetch_behind<true>(row, own);
    const int64_t grouped = end_of_groups(row, in);
    p.template for_columns<some>([&]<class V, int n>(abreast<V, n>, int64_t j) __attribute__((always_inline)) {
      const V alpha = broadcast_element<V>(p.alpha);
      V x[n], scaled_x[n]{};
#pragma GCC unroll 4
      // Real numbers put alpha into B once per row. Complex ones put it into the entries, and
      // scaled_x stays unused.
      for (int r = 0; r < n; ++r) {
        x[r] = p.template load_b<V>(own, j, r);
        if constexpr (!is_complex<T>) scaled_x[r] = alpha * x[r];
      }
      // C := change(C, r) for register r of a row.
      const auto update = [&](int64_t to, const auto &change) __attribute__((always_inline)) {
        // Loads and stores C for one entry at a time, so that a column that occurs twice in a row
        // finds what the first one added.
        p.store_c(to, j, each_abreast<V, n>([&](int r) __attribute__((always_inline)) {
                    return change(p.template load_c<V>(to, j, r), r);
                  }));
      };
      int64_t k = row.begin;
      for (; k < grouped; ++k) {
        V a;
        if constexpr (is_complex<T>)
          a = p.template scaled<V>(row.value(k));
        else
          a = broadcast<V>(row.value(k));
        update(
            row.columns[k], [&](V c, int r) __attribute__((always_inline)) {
              return plain_step::add<T, false>(c, a, is_complex<T> ? x[r] : scaled_x[r]);
            });
      }
      // Goes on where the groups ended. alpha is multiplied into the entry and rounded first, for
      // real numbers too, so scaled_x has no part in it. The conjugation that scaled() includes
      // has to be done by hand.
      for (; k < row.end; ++k) {
        const T value = is_complex<T> && p.conjugates ? conjugate(row.value(k)) : row.value(k);
        const V a = broadcast_element<V>(rounded_product(value, p.alpha));
        update(
            row.columns[k], [&](V c, int r) __attribute__((always_inline)) { return add_half_fused<T>(c, x[r], a); });
      }
      if constexpr (is_triangle) {
        // In a lower triangle, an entry in row 2 and column 5 has added to row 5 of C above and is
        // subtracted there again. Left-out entries are therefore read and multiplied like the
        // others.
        for (k = row.begin; k < row.end; ++k) {
          const index_t column = row.columns[k];
          if (!left_out.has(column, own)) continue;
          const T value = row.value(k);
          V a;
          if constexpr (is_complex<T>)
            a = p.conjugates ? p.template scaled<V>(value) : p.template scaled_back<V>(value);
          else
            a = broadcast<V>(value);
          update(
              column, [&](V c, int r) __attribute__((always_inline)) {
                return subtract_product<T, true>(c, a, is_complex<T> ? x[r] : scaled_x[r]);
              });
        }
        // left_out includes the diagonal in this case, so stored diagonal entries are gone by now,
        // and alpha * x takes their place.
        if (is_unit) {
          update(
              own, [&](V c, int r) __attribute__((always_inline)) {
                if constexpr (is_complex<T>)
                  return plain_step::add<T, false>(c, alpha, x[r]);
                else
                  return c + scaled_x[r];
              });
        }
      }
    });
  }
}

template <class T, layout order> static void multiply(const mm_arguments<T> &in, member me) {
  const int64_t first = int64_t(*in.first) - 1, last = *in.last, m = *in.m;
  // Only a lack of columns ends the call here. With m = 0 the rows of C, of which there are k,
  // must still be scaled, while the arrays of A aren't read.
  if (last <= first) return;
  const mm_product<T, order> p(in, me, first, last, m > 0);
  p.scale_c(*in.k);
  const groups in_groups = groups_of<T>(me, p.reads_c);
  const diagonal_side left_out = outside(me.is_lower(), me.is_unit());
  // left_out means nothing to the general case. Its is_unit is false, so that empty rows are
  // skipped.
  if (me.kind == matrix_kind::triangular)
    multiply_transposed<true>(m, p, in_groups, left_out, me.is_unit());
  else
    multiply_transposed<false>(m, p, in_groups, left_out, false);
}

} // namespace zelk::ZELK_WIDTH

ZELK_CSR_MM_TRANSPOSED(ZELK_DEFINE_MMOUT_COLUMNS)
