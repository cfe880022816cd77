// The products of a row's entries with a vector, restricted to a part of the matrix, as terms of a row_sum.
#pragma once

#include "rounding/steps.h"
#include "spblas/csr.h"
#include "spblas/member.h"
#include "spblas/row_sum.h"

namespace zelk {

// A part of a matrix, by an entry's column and the column of its row's diagonal.
enum class part { all, lower, below, upper, above, diagonal, off_diagonal };

template <part which, class I> ZELK_INLINE auto lies_in(I column, I diagonal) {
  if constexpr (which == part::lower)
    return column <= diagonal;
  else if constexpr (which == part::below)
    return column < diagonal;
  else if constexpr (which == part::upper)
    return column >= diagonal;
  else if constexpr (which == part::above)
    return column > diagonal;
  else if constexpr (which == part::off_diagonal)
    return column != diagonal;
  else
    return column == diagonal;
}

// The entries strictly inside the triangle that a kernel uses.
constexpr part strict_part(member m) { return m.is_lower() ? part::below : part::above; }
// The entries that a triangular kernel reads: the diagonal as well, unless it is taken as ones.
constexpr part read_part(member m) { return m.is_unit() ? strict_part(m) : m.is_lower() ? part::lower : part::upper; }

} // namespace zelk

namespace zelk::ZELK_WIDTH {

// Words of T's length for some stored columns, one each, set where a column lies in the part. own(indices{}, lane)
// gives the columns of their rows' diagonals, for as many lanes as `indices` has, from a lane on.
template <part which, class R, int count, class Own>
ZELK_INLINE auto words_where(const unaligned<index_t> *columns, const Own &own) {
  if constexpr (count * sizeof(index_t) > 32) { // the compiler would compare one by one
    using half = reg<index_t, count / 2>;
    using words = reg<int32_t, count>;
    const auto low = lies_in<which>(load<half>(columns), own(half{}, 0));
    const auto high = lies_in<which>(load<half>(columns + count / 2), own(half{}, count / 2));
    return __builtin_shufflevector(words(low), words(high), 0, 2, 4, 6, 8, 10, 12, 14);
  } else {
    using indices = reg<index_t, count>;
    using word = std::conditional_t<sizeof(R) == 8, int64_t, int32_t>;
    return __builtin_convertvector(lies_in<which>(load<indices>(columns), own(indices{}, 0)), reg<word, count>);
  }
}

// Lanes of V set where the stored columns lie in the part, one column an element of T.
template <part which, class V, class T = lane_type<V>>
ZELK_INLINE auto lanes_in(const unaligned<index_t> *columns, index_t diagonal) {
  const auto words =
      words_where<which, lane_type<V>, lanes<V> / parts<T>>(columns, [=](auto none, int) { return none + diagonal; });
  if constexpr (is_complex<T>)
    return alternate(words, words);
  else
    return words;
}

// x[columns[0]], x[columns[1]] ... Single loads: gather instructions are slower on many processors. Outside the part
// the diagonal's element is read in place of the column's, so that nothing else is touched.
template <part which, class V, class T>
ZELK_INLINE V gather(const unaligned<T> *x, const unaligned<index_t> *columns, index_t diagonal) {
  auto element = [=](int lane) {
    index_t column;
    if constexpr (wide_index) {
      column = columns[lane];
    } else { // a load for two
      const int64_t pair = load<int64_t>(columns + lane / 2 * 2);
      column = lane % 2 ? pair >> 32 : pair;
    }
    if constexpr (which == part::lower || which == part::below) column = std::min(column, diagonal);
    if constexpr (which == part::upper || which == part::above) column = std::max(column, diagonal);
    return load<reg<real_of<T>, parts<T>>>(x + column);
  };
  if constexpr (std::is_same_v<T, zelk_complex_float>) // moved like doubles
    return V(
        gather<which, reg<double, lanes<V> / 2>>(reinterpret_cast<const unaligned<double> *>(x), columns, diagonal));
  else if constexpr (is_complex<T>)
    return join(element(0), element(1));
  else if constexpr (lanes<V> == 8)
    return V{element(0), element(1), element(2), element(3), element(4), element(5), element(6), element(7)};
  else if constexpr (lanes<V> == 4)
    return V{element(0), element(1), element(2), element(3)};
  else
    return V{element(0), element(1)};
}

// Values times elements of x. `x` points to the element of stored column 0, `diagonal` is the row's own column as it
// would be stored.
template <class T, part which, class Step = plain_step> struct row_terms {
  using S = element_register<T>;
  static constexpr bool packed = true;
  csr_row<T> row;
  const unaligned<T> *x;
  index_t diagonal;

  template <bool rounded, class V> ZELK_INLINE void add(V &sum, int64_t i) const {
    if constexpr (sizeof(V) == sizeof(S)) {
      const index_t column = row.columns[i];
      if (which != part::all && !lies_in<which>(column, diagonal)) return;
      sum = Step::template add<T, rounded>(sum, load<V>(row.values + i), load<V>(x + column));
    } else {
      const V a = load<V>(row.values + i), b = gather<which, V>(x, row.columns + i, diagonal);
      const V next = Step::template add<T, rounded>(sum, a, b);
      if constexpr (which == part::all)
        sum = next;
      else
        sum = lanes_in<which, V, T>(row.columns + i, diagonal) ? next : sum;
    }
  }
};

} // namespace zelk::ZELK_WIDTH
